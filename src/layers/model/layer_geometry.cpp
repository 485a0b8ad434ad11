// Position, size, rotation and proportions.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/points_list.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "layers/model/layer_limits.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"

namespace pixolan {

// Runs Settle from const code and returns the layer, so that a field can be read in the same
// expression, as SetWidthD does with fResizedHeight.
const TPXLayer& TPXLayer::Settled() const {
    // No layer is created as const, and settling changes nothing that callers have already seen.
    const_cast<TPXLayer*>(this)->Settle();
    return *this;
}

// Position

int TPXLayer::PosX() const {
    return TruncCoordinate(PosXD());
}

int TPXLayer::PosY() const {
    return TruncCoordinate(PosYD());
}

// Values below AlignNear are plain coordinates, and the three alignment codes from AlignNear to
// AlignFar place the layer relative to layer 0. With layer 0 at 10 and 100 wide and this layer 40
// wide, room is 60, so centring gives 40 and AlignFar gives 70. Larger values are ignored if there
// is an owner.
void TPXLayer::SetPosX(int x) {
    if (x < AlignNear) {
        SetPosXD(x);
    } else if (!fOwner) {
        SetPosXD(0);
    } else if (x <= AlignFar) {
        const TPXLayer& below = fOwner->GetLayer(0);
        const int room = below.Width() - Width();
        SetPosXD(below.PosX() + (x == AlignNear ? 0 : x == AlignCentered ? room / 2 : room));
    }
}

void TPXLayer::SetPosY(int y) {
    if (y < AlignNear) {
        SetPosYD(y);
    } else if (!fOwner) {
        SetPosYD(0);
    } else if (y <= AlignFar) {
        const TPXLayer& below = fOwner->GetLayer(0);
        const int room = below.Height() - Height();
        SetPosYD(below.PosY() + (y == AlignNear ? 0 : y == AlignCentered ? room / 2 : room));
    }
}

void TPXLayer::SetPosXD(double x) {
    MoveTo(x, PosYD());
}

void TPXLayer::SetPosYD(double y) {
    MoveTo(PosXD(), y);
}

void TPXLayer::MoveTo(double x, double y) {
    // NaN and infinity become 0 and large values are clamped, so the differences below stay
    // finite.
    x = UsableCoordinate(x);
    y = UsableCoordinate(y);
    const double dx = x - PosXD();
    const double dy = y - PosYD();
    fPosX = x;
    fPosY = y;
    Moved(dx, dy);
    if (RoundCoordinate(dx) == 0 && RoundCoordinate(dy) == 0)
        return;
    LayerChanged(false, true);
    // The cached rendering of the layer below contains this mask, so it is outdated once the mask
    // has moved. A mask at index 0 has no such layer.
    if (const int index = LayerIndex(); fIsMask && index > 0)
        fOwner->GetLayer(index - 1).InvalidateCache();
}

// Size

int TPXLayer::Width() const {
    return std::max(1, RoundCoordinate(WidthD()));
}

int TPXLayer::Height() const {
    return std::max(1, RoundCoordinate(HeightD()));
}

void TPXLayer::SetWidthD(double width) {
    ResizeTo(width, Settled().fResizedHeight);
}

void TPXLayer::SetHeightD(double height) {
    ResizeTo(Settled().fResizedWidth, height);
}

void TPXLayer::ResizeTo(double width, double height) {
    // The differences are taken from the stored size, which therefore has to be settled first.
    Settle();
    width = UsableCoordinate(width);
    height = UsableCoordinate(height);
    const double dw = width - fResizedWidth;
    const double dh = height - fResizedHeight;
    fResizedWidth = width;
    fResizedHeight = height;
    // Even a change of a fraction of a pixel goes on to drop the cached shape and looks, but
    // LayerChanged is called just for changes that round to a whole pixel.
    if (dw == 0 && dh == 0)
        return;
    fCachedShapePoints->Clear(); // rounded parts depend on the proportions of the box
    fKeptLooks.clear();
    Resized(dw, dh);
    if (RoundCoordinate(dw) != 0 || RoundCoordinate(dh) != 0)
        LayerChanged(false, true);
}

TRect TPXLayer::LayerRect() const {
    return Bounds(PosX(), PosY(), Width(), Height());
}

void TPXLayer::SetLayerRect(const TRect& rect) {
    SetBounds(rect.Left, rect.Top, rect.Width(), rect.Height());
}

void TPXLayer::SetBounds(double posX, double posY, double width, double height) {
    MoveTo(posX, posY);
    ResizeTo(width, height);
}

TDPoint TPXLayer::Flipped(TDPoint point) const {
    // Points are pixel indices, hence the - 1. A layer at 10 that is 4 wide has the columns 10 to
    // 13, and 10 becomes 20 + 4 - 1 - 10 = 13.
    if (fFlip == fdHorizontal)
        point.X = 2 * PosX() + Width() - 1 - point.X;
    else if (fFlip == fdVertical)
        point.Y = 2 * PosY() + Height() - 1 - point.Y;
    return point;
}

// Rotation

void TPXLayer::SetRotate(double degrees) {
    // The sign is kept: -450 becomes -90, and 720 becomes 0.
    degrees = std::isfinite(degrees) ? std::fmod(degrees, 360) : 0;
    if (degrees == Rotate())
        return;
    fRotate = degrees;
    LayerChanged(true, true);
    Rotated();
}

TDPoint TPXLayer::Stretch() const {
    if (IsOriginalSize())
        return {1, 1};
    // The lower limit of 1 avoids a division by zero for layers without an original size.
    return {WidthD() / std::max(OriginalWidth(), 1), HeightD() / std::max(OriginalHeight(), 1)};
}

void TPXLayer::StoreUnrotatedSize() {
    // The box may have grown with the last rotation. Starting from this size, it would grow again.
    if (CalcRotatedExtent(fUnrotatedSize.Width, fUnrotatedSize.Height, GetRotationForInteraction(false)) ==
        TSize{Width(), Height()})
        return;
    fUnrotatedSize = CalcRotatedExtent(Width(), Height(), fAspectRatioLocked ? -ProportionsAngle() : 0);
}

void TPXLayer::RotateByDelta(bool alternate, double delta) {
    TurnBy(alternate, delta);
    if (!TurnsInsideBox() || fAspectRatioLocked || !fOwner || !fOwner->LayerOptions().Has(loResizeOnRotate) ||
        fUnrotatedSize.Width < 1 || fUnrotatedSize.Height < 1)
        return;
    // Measures from the stored size and not from the current box, so many small turns don't add up
    // to a larger box.
    const TSize turned =
        CalcRotatedExtent(fUnrotatedSize.Width, fUnrotatedSize.Height, GetRotationForInteraction(alternate));
    ResizeTo(turned.Width, turned.Height);
}

// Proportions

void TPXLayer::UpdateOriginalAspectRatio() {
    const int width = OriginalWidth();
    const int height = OriginalHeight();
    // A ratio of 0 stands for unknown proportions. SetAspectRatioLocked then leaves the box as it
    // is.
    const double ratio = width > 0 && height > 0 ? double(width) / height : 0;
    fOriginalAspectRatio = CalcRotatedAspectRatio(ratio, NormalizeAngleDeg(ProportionsAngle()));
}

void TPXLayer::FitToAspectRatio(TSize proportions) {
    if (proportions.Width < 1 || proportions.Height < 1)
        return;
    TFitOptions inside;
    inside.CenterH = inside.CenterV = true;
    const TRect place = CalcFitRect(proportions, {Width(), Height()}, {}, inside);
    // The fitted rectangle is relative to the box, so the position of the layer is added.
    SetBounds(PosXD() + place.Left, PosYD() + place.Top, place.Width(), place.Height());
}

void TPXLayer::RestoreAspectRatio(bool preferredOnly) {
    // A stored size would keep the layer from following the size of its bitmap, for example when a change is
    // undone.
    if (OwnBitmap() && IsOriginalSize())
        return;
    TSize proportions{OriginalWidth(), OriginalHeight()};
    if (!OwnBitmap()) {
        double ratio = PreferredAspectRatio();
        if (ratio == 0 && !preferredOnly)
            ratio = fOriginalAspectRatio;
        if (ratio != 0)
            fOriginalAspectRatio = ratio;
        // Expresses the ratio in whole numbers: 1.5 becomes 1500 by 1000. An unknown ratio of 0
        // gives a width of 0 and ends at the check below.
        proportions = {RoundCoordinate(ratio * 1000), 1000};
    }
    if (proportions.Width < 1 || proportions.Height < 1)
        return;
    FitToAspectRatio(proportions);
    LayerChanged(true, true);
}

void TPXLayer::SetAspectRatioLocked(bool locked) {
    if (fAspectRatioLocked == locked)
        return;
    // Locking records the proportions, and unlocking fits the box to the recorded ones. The flag
    // changes last, so the move and resize run under the old setting.
    if (locked)
        UpdateOriginalAspectRatio();
    else if (fOriginalAspectRatio != 0)
        FitToAspectRatio({RoundCoordinate(fOriginalAspectRatio * 1000), 1000});
    fAspectRatioLocked = locked;
    LayerChanged(TurnsInsideBox(), true); // these figures depend on the setting
}

}
