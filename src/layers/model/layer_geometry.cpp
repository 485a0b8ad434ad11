// Position, size, rotation and proportions.
#include <algorithm>
#include <cmath>

#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/geometry/measuring.h"
#include "layers/pxxLayers.h"

namespace pixolan {

namespace {

// Files hold positions and sizes too, and those may be anything.
constexpr double LargestCoordinate = 1 << 28;

double Usable(double value) {
    return std::isfinite(value) ? std::clamp(value, -LargestCoordinate, LargestCoordinate) : 0;
}

}

// Position

int TPXLayer::PosX() const {
    return TruncCoordinate(PosXD());
}

int TPXLayer::PosY() const {
    return TruncCoordinate(PosYD());
}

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
    x = Usable(x);
    y = Usable(y);
    const int dx = RoundCoordinate(x - PosXD());
    const int dy = RoundCoordinate(y - PosYD());
    fPosX = x;
    fPosY = y;
    if (dx == 0 && dy == 0)
        return;
    Moved(dx, dy);
    LayerChanged(false, true);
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
    ResizeTo(width, fResizedHeight);
}

void TPXLayer::SetHeightD(double height) {
    ResizeTo(fResizedWidth, height);
}

void TPXLayer::ResizeTo(double width, double height) {
    width = Usable(width);
    height = Usable(height);
    const int dw = RoundCoordinate(width - fResizedWidth);
    const int dh = RoundCoordinate(height - fResizedHeight);
    fResizedWidth = width;
    fResizedHeight = height;
    if (dw == 0 && dh == 0)
        return;
    Resized(dw, dh);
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

bool TPXLayer::IsOriginalSize() const {
    return fKind != pxlkImage || (fResizedWidth == 0 && fResizedHeight == 0);
}

// Rotation

void TPXLayer::SetRotate(double degrees) {
    degrees = std::isfinite(degrees) ? std::fmod(degrees, 360) : 0;
    if (degrees == Rotate())
        return;
    fRotate = degrees;
    LayerChanged(true, true);
    Rotated();
}

void TPXLayer::StoreUnrotatedSize() {
    fUnrotatedSize = {Width(), Height()};
}

double TPXLayer::GetRotationForInteraction(bool) const {
    return Rotate();
}

void TPXLayer::RotateByDelta(bool, double delta) {
    SetRotate(Rotate() + delta);
}

// Proportions

void TPXLayer::UpdateOriginalAspectRatio() {
    const int width = OriginalWidth();
    const int height = OriginalHeight();
    fOriginalAspectRatio = width > 0 && height > 0 ? double(width) / height : 0;
}

void TPXLayer::FitToAspectRatio(TSize proportions) {
    if (proportions.Width < 1 || proportions.Height < 1)
        return;
    TFitOptions inside;
    inside.CenterH = inside.CenterV = true;
    const TRect place = CalcFitRect(proportions, {Width(), Height()}, {}, inside);
    fPosX = PosXD() + place.Left;
    fPosY = PosYD() + place.Top;
    fResizedWidth = place.Width();
    fResizedHeight = place.Height();
}

void TPXLayer::RestoreAspectRatio(bool preferredOnly) {
    TSize proportions{OriginalWidth(), OriginalHeight()};
    if (fKind != pxlkImage) {
        double ratio = PreferredAspectRatio();
        if (ratio == 0 && !preferredOnly)
            ratio = fOriginalAspectRatio;
        fOriginalAspectRatio = ratio;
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
    if (locked)
        UpdateOriginalAspectRatio();
    else if (fOriginalAspectRatio != 0)
        FitToAspectRatio({RoundCoordinate(fOriginalAspectRatio * 1000), 1000});
    fAspectRatioLocked = locked;
    LayerChanged(false, true);
}

}
