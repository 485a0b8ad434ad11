/*
 * Keeps a picture as a layer and draws it at a requested size. The constructors lead to the first
 * one, which sets the defaults; one of them renders another layer into a fresh bitmap. Pixels are
 * reached through fBitmap, which points either to fOwnedBitmap or to a bitmap that the caller
 * lends through BorrowBitmap. A value of 0 in fResizedWidth or fResizedHeight stands for the
 * bitmap's own size. Methods that rebuild or render the pixels first wait for the owner's image if
 * there is an owner, and most changes end in LayerChanged.
 */
#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "foundation/tasks/occupancy.h"
#include "foundation/text/texts.h"
#include "layers/model/layer_border.h"
#include "layers/model/layer_look.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "platform/graphics/bitmap.h"
#include "processing/geometry/cropping.h"

namespace pixolan {

namespace {

// For layers with fewer pixels, a `qualityFactor` above 1 has no effect.
constexpr int64_t LeastPixelsForQuality = 1'000'000;

}

// Creation

TPXImageLayer::TPXImageLayer(TPXLayerHost* owner, std::unique_ptr<TPXBitmap> bitmap)
    : TPXLayer(owner), fOwnedBitmap(std::move(bitmap)), fBitmap(fOwnedBitmap.get()) {
    // The initializer above reads fOwnedBitmap after the parameter has been moved from, so that
    // member has to be declared before fBitmap.
    fKind = pxlkImage;
    fUpdating = true;
    SetDefaults();
    fUpdating = false;
}

TPXImageLayer::TPXImageLayer(TPXLayerHost* owner, const TPXBitmap* templateBitmap)
    : TPXImageLayer(owner, std::make_unique<TPXBitmap>()) {
    if (!templateBitmap)
        return;
    // Location, size and pixel format come from the template, but not its pixels.
    fBitmap->SetLocation(templateBitmap->Location());
    fBitmap->Allocate(templateBitmap->Width(), templateBitmap->Height(), templateBitmap->PixelFormat());
}

TPXImageLayer::TPXImageLayer(TPXLayerHost* owner, int width, int height)
    : TPXImageLayer(owner, std::make_unique<TPXBitmap>(width, height, px24RGB)) {}

TPXImageLayer::TPXImageLayer(TPXLayerHost* owner, TPXLayer& source, double qualityFactor, bool cropAlpha)
    : TPXImageLayer(owner, std::make_unique<TPXBitmap>()) {
    // A layer of 800 x 600 has 480,000 pixels, so a factor of 2 becomes 1, while factors below 1
    // pass unchanged. The cast keeps the product from overflowing an int.
    if (qualityFactor > 1 && int64_t(source.Width()) * source.Height() < LeastPixelsForQuality)
        qualityFactor = 1;
    const TSize size{TruncCoordinate(source.Width() * qualityFactor),
                     TruncCoordinate(source.Height() * qualityFactor)};
    // A source without a bitmap of its own may draw over another area than its box. Then the drawn
    // area is rendered instead, and the bounds are corrected below.
    const TRect box = source.LayerRect(), drawn = source.OwnBitmap() ? box : DrawnRect(source);
    std::unique_ptr<TPXBitmap> rendering;
    if (drawn == box)
        source.CopyToBitmap(rendering, size.Width, size.Height, true, false);
    else
        rendering = source.Drawn(size, PartToDraw(source, {qualityFactor, qualityFactor}, {}), {}).Release();
    // AssignKind overwrites fBitmap when the source is an image, so the rendering goes in after
    // this call.
    Assign(source);
    fBitmap->Swap(*rendering);
    fUpdating = true;
    // With box.Left at 100 and drawn.Left at 95, the layer starts 5 pixels further left. Adding
    // the difference to PosXD keeps any fraction of the position.
    if (drawn != box)
        SetBounds(PosXD() + drawn.Left - box.Left, PosYD() + drawn.Top - box.Top, drawn.Width(),
                  drawn.Height());
    fRotate = 0;
    fApplySmoothing = source.EdgeSmoothingColor();
    if (!source.OwnBitmap()) { // an inverted picture holds its inverted values already
        if (fIsMask)
            fBitmap->RemoveAlphaChannel(true, clWhite);
        // Clearing the flag first lets SetMaskInverted see a change and turn the new pixels
        // negative. With the flag already set it would leave them as rendered.
        fMaskInverted = false;
        SetMaskInverted(source.MaskInverted());
    }
    // RenderLayer draws the border of an image source into the pixels, so keeping the colour would
    // draw it twice.
    fBorderColor = clNone;
    if (qualityFactor == 1)
        RestoreSize();
    if (cropAlpha)
        CropAlpha();
    fUpdating = false;
}

TPXImageLayer::~TPXImageLayer() {
    // A borrowed bitmap is left to its lender; just the owned one is given up.
    FreeAfterUse(std::move(fOwnedBitmap));
}

void TPXImageLayer::SetKindDefaults() {
    fBorderColor = clNone;
    fBorderWidth = 1;
    fResampleFilter = rfFastLinear;
    fUseResampleFilter = false;
    Magnify = {false, 2, pxmRectangle, pxmCanvas};
}

void TPXImageLayer::AssignKind(TPXLayer& source) {
    if (source.Kind() != pxlkImage)
        return;
    auto& image = static_cast<TPXImageLayer&>(source);
    // The source's owner is the one to wait for, since the source's pixels are about to be read.
    if (source.Owner())
        source.Owner()->WaitForImageReady();
    fBitmap->Assign(*image.fBitmap);
    Magnify = image.Magnify;
    fResampleFilter = image.fResampleFilter;
    fUseResampleFilter = image.fUseResampleFilter;
    fApplySmoothing = image.fApplySmoothing;
}

void TPXImageLayer::SwapKind(TPXLayer& other) {
    auto& image = static_cast<TPXImageLayer&>(other);
    // Contents are exchanged rather than pointers, so each layer keeps its own or borrowed bitmap
    // object. The cast above is unchecked: the other layer must be an image layer.
    fBitmap->Swap(*image.fBitmap);
    fBitmap->SwapSettings(*image.fBitmap);
    std::swap(Magnify, image.Magnify);
    std::swap(fResampleFilter, image.fResampleFilter);
    std::swap(fUseResampleFilter, image.fUseResampleFilter);
    std::swap(fApplySmoothing, image.fApplySmoothing);
}

// Size

double TPXImageLayer::WidthD() const {
    return fResizedWidth == 0 ? fBitmap->Width() : fResizedWidth;
}

double TPXImageLayer::HeightD() const {
    return fResizedHeight == 0 ? fBitmap->Height() : fResizedHeight;
}

int TPXImageLayer::OriginalWidth() const {
    return fBitmap->Width();
}

int TPXImageLayer::OriginalHeight() const {
    return fBitmap->Height();
}

double TPXImageLayer::PreferredAspectRatio() const {
    // A picture of 400 x 200 gives 2. The result 0 means no preference, for an empty bitmap or a
    // magnifying layer.
    return OriginalHeight() > 0 && !Magnify.Enabled ? double(OriginalWidth()) / OriginalHeight() : 0;
}

void TPXImageLayer::RestoreSize() {
    fResizedWidth = fResizedHeight = 0;
}

bool TPXImageLayer::IsRotatedImageLayer() const {
    return fOwner && Visible() && fRotate != 0 && !fBitmap->IsEmpty();
}

bool TPXImageLayer::PointOverLayer(int x, int y, bool canSelectAlpha, int tolerance) {
    if (!IsRotatedImageLayer())
        return TPXLayer::PointOverLayer(x, y, canSelectAlpha, tolerance);
    // Inside the turned outline, a mask is hit even where it is transparent; other layers need a
    // visible pixel nearby unless canSelectAlpha is set.
    return PointInPolygon(x, y, RotatedClientAreaPts()) &&
           (canSelectAlpha || fIsMask || IsSeenAt({x, y}, tolerance));
}

std::array<TDPoint, 4> TPXImageLayer::Corners() const {
    // The order of the corners follows the mirrored picture: with a width of 100 and a horizontal
    // flip, left is 100 and right is 0.
    const double left = fFlip == fdHorizontal ? OriginalWidth() : 0, right = OriginalWidth() - left;
    const double top = fFlip == fdVertical ? OriginalHeight() : 0, bottom = OriginalHeight() - top;
    return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

std::array<TPoint, 4> TPXImageLayer::RotatedClientAreaPts() const {
    std::array<TPoint, 4> points;
    std::ranges::transform(Corners(), points.begin(),
                           [this](TDPoint corner) { return ExactBitmapToScreen(corner).ToPoint(); });
    return points;
}

TPXLayerOutline TPXImageLayer::Outline() {
    TPXLayerOutline outline{{}, {}, true};
    for (const TDPoint corner : Corners())
        outline.Points.push_back(BitmapToPicture(corner));
    return outline;
}

// The bitmap

void TPXImageLayer::SetMaskInverted(bool inverted) {
    // A layer that is no mask counts as not inverted. The inversion lives in the pixels, so they
    // are turned negative just when the state changes.
    inverted = inverted && fIsMask;
    if (inverted != fMaskInverted)
        fBitmap->Negative();
    TPXLayer::SetMaskInverted(inverted);
}

void TPXImageLayer::SetResampleFilter(TResampleFilter filter) {
    fResampleFilter = filter;
    LayerChanged(true, true);
}

void TPXImageLayer::SetUseResampleFilter(bool use) {
    fUseResampleFilter = use;
    LayerChanged(true, true);
}

void TPXImageLayer::SetBitmapEx(const TPXBitmap& source) {
    fBitmap->AssignEx(source, false);
}

void TPXImageLayer::ReplaceBitmap(std::unique_ptr<TPXBitmap> bitmap) {
    // Borrowing comes first, because it gives up whatever fOwnedBitmap holds; storing the new
    // bitmap earlier would free that one. The argument must not be null.
    BorrowBitmap(*bitmap);
    fOwnedBitmap = std::move(bitmap);
}

void TPXImageLayer::BorrowBitmap(TPXBitmap& bitmap) {
    if (&bitmap == fBitmap)
        return;
    // Keeps the old bitmap alive while the owner is told about the exchange. If the old one was
    // borrowed, this pointer is empty and the lender must keep it valid until then.
    const std::shared_ptr<TPXBitmap> owned = std::move(fOwnedBitmap);
    TPXBitmap* old = std::exchange(fBitmap, &bitmap);
    if (fOwner)
        fOwner->ReplaceCurrentBitmap(*old, bitmap);
    FreeAfterUse(owned);
    LayerChanged(true, true);
}

void TPXImageLayer::Clear(TColor fillColor, int width, int height) {
    if (fOwner)
        fOwner->WaitForImageReady();
    fBitmap->Allocate(std::max(width, 1), std::max(height, 1), fillColor);
    RestoreSize();
    if (width <= 1)
        fPosX = 1;
    if (height <= 1)
        fPosY = 1;
    LayerChanged(true, true);
}

// The remaining pixels stay in place, even if the layer is rotated or flipped.
bool TPXImageLayer::CropAlpha() {
    if (fOwner)
        fOwner->WaitForImageReady();
    const TRect opaque = GetAlphaBoundingRect(*fBitmap, 0);
    // Negative edges mean that nothing visible was found, so the bitmap stays whole.
    if (opaque.Right < 0 || opaque.Bottom < 0)
        return false;
    const TSize before{fBitmap->Width(), fBitmap->Height()};
    // Remembers where the middle of the kept part appears before cropping. Right and Bottom are
    // inclusive, hence the added 1: columns 10 to 19 have their middle at 15.
    const TDPoint seen =
        BitmapToPicture({(opaque.Left + opaque.Right + 1) / 2.0, (opaque.Top + opaque.Bottom + 1) / 2.0});
    fBitmap->Crop(opaque, clWhite);
    // Keeps the scale of a resized layer: 200 shown for 100 pixels becomes 100 after cropping to
    // 50. A size of 0 stays 0.
    fResizedWidth *= double(fBitmap->Width()) / before.Width;
    fResizedHeight *= double(fBitmap->Height()) / before.Height;
    // Cropping changes the middle about which the layer maps its points, so the same spot is
    // located again and the position moves by the difference.
    const TDPoint shown = BitmapToPicture({fBitmap->Width() / 2.0, fBitmap->Height() / 2.0});
    fPosX += seen.X - shown.X;
    fPosY += seen.Y - shown.Y;
    LayerChanged(true, true);
    return true;
}

bool TPXImageLayer::ExecuteOpenDialog() {
    if (!fOwner)
        return false;
    fOwner->WaitForImageReady();
    // The check below must work after the layer is gone, when fOwner can no longer be read. It
    // compares addresses without touching the layer.
    TPXLayerHost& owner = *fOwner;
    const QString fileName = owner.ChooseImageFile();
    // The program may remove the layer while the dialog is open, or when it is told about the undo step.
    const auto isThere = [&owner, layer = this] {
        for (int index = 0; index < owner.LayersCount(); ++index)
            if (&owner.GetLayer(index) == layer)
                return true;
        return false;
    };
    if (fileName.isEmpty() || !isThere())
        return false;
    // Reading into a local bitmap leaves the layer and the undo steps untouched if the file cannot
    // be loaded.
    TPXBitmap picture;
    TIOParams params;
    if (!owner.ReadFromElsewhere(fileName, picture, params))
        throw EPXException(NotLoadedText(fileName));
    owner.LayerImageWillChange(*this);
    if (!isThere())
        return false;
    fBitmap->Assign(picture);
    LayerChanged(true, true);
    RestoreAspectRatio(true);
    fOwner->Update();
    return true;
}

void TPXImageLayer::Update(bool forceUpdate) {
    // With forceUpdate set, the bitmap's flag is not queried at all.
    if (forceUpdate || (fBitmap->Modified_UpdateLayer() && fOwner && fOwner->IsLayerEditingMode()))
        LayerChanged(true, true);
}

// Rendering

void TPXImageLayer::CopyToBitmap(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool enableAlpha,
                                 bool useDisplayAR) {
    RenderLayer(dest, width, height, fOwner && fOwner->LayersFastOutput(), enableAlpha, useDisplayAR,
                pxlrCopy);
}

void TPXImageLayer::RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool,
                                bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) {
    // An image has no text or geometry to report, so dest stays as it was, even null.
    if (mode == pxlrMeasureText || mode == pxlrGeometryOnly)
        return;
    if (fOwner)
        fOwner->WaitForImageReady();
    if (width < 1)
        width = fBitmap->Width();
    if (height < 1)
        height = fBitmap->Height();
    if (!dest)
        dest = std::make_unique<TPXBitmap>(1, 1, clWhite);
    if (fBitmap->IsEmpty()) {
        dest->Allocate(0, 0, px24RGB);
        return;
    }
    dest->Assign(*fBitmap);
    const TSize size =
        useDisplayAR ? CalcFitSize({Width(), Height()}, {width, height}, false, true) : TSize{width, height};
    if (!dest->IsSize(size.Width, size.Height))
        dest->Resample(size.Width, size.Height, fResampleFilter);
    // A layer of 400 x 100 drawn at 200 x 100 gives 0.5, the smaller ratio, for the border width.
    // The lower limit of 1 prevents a division by zero.
    const double scale =
        std::min(double(size.Width) / std::max(Width(), 1), double(size.Height) / std::max(Height(), 1));
    // Drawn before the margins are added, so that the border frames the picture and not all of
    // dest.
    DrawLayerBorder(*dest, {0, 0, size.Width, size.Height}, fBorderColor, ScaledBorderWidth(scale));
    if (useDisplayAR) {
        if (enableAlpha)
            dest->AlphaChannel();
        dest->Resize(width, height, double(clWhite), 0, pxhCenter, pxvCenter);
    }
    if (!enableAlpha)
        dest->RemoveAlphaChannel(false, clWhite);
    DoBeforeDrawLayer(*dest);
}

}
