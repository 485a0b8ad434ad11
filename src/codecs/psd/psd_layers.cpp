#include "codecs/psd/psd_layers.h"

#include "bitmap/pxxBitmaps.h"
#include "codecs/psd/psd.h"
#include "codecs/psd/psd_format.h"
#include "codecs/written_picture.h"
#include "layers/model/layer_export.h"
#include "layers/model/layer_look.h"
#include "layers/model/layer_merge.h"
#include "layers/pxxLayers.h"
#include "processing/rows/allocation.h"

namespace pixolan {

// ---- From layers to a picture ----

// A plane of the size with `source` at a place in it, and 0 elsewhere.
static std::unique_ptr<TPXBitmap> PlacePlane(const TPXBitmap& source, TPoint place, const TPXBitmap& size) {
    std::unique_ptr<TPXBitmap> plane = TPXBitmap::CreateAsAlphaChannel(size.Width(), size.Height());
    plane->Fill(0);
    plane->SetFull(false);
    source.CopyRectTo(*plane, 0, 0, place.X, place.Y, source.Width(), source.Height());
    return plane;
}

// What `mask`, which lies at a place in the plane, lets through of it.
static void ApplyMask(TPXBitmap& plane, const TPXBitmap& mask, TPoint place) {
    const std::unique_ptr<TPXBitmap> weights = PlacePlane(mask, place, plane);
    plane.SetFull(false);
    for (int y = 0; y < plane.Height(); ++y)
        std::transform(plane.Scanline(y), plane.Scanline(y) + plane.Width(), weights->Scanline(y),
                       plane.Scanline(y), [](int value, int weight) { return (value * weight + 127) / 255; });
}

static void MergeLayers(TPXBitmap& bitmap, TSize size, const TPsdLayers& layers) {
    AllocateBitmap(bitmap, size.Width, size.Height, px24RGB, clNone);
    for (size_t i = 0; i < layers.size(); ++i) {
        TPXLayer& layer = *layers[i];
        if (layer.IsMask() || !layer.Visible())
            continue;
        TPXBitmap picture(*layer.Bitmap());
        picture.SetPixelFormat(px24RGB);
        if (i + 1 < layers.size() && layers[i + 1]->IsMask()) {
            TPXLayer& mask = *layers[i + 1];
            ApplyMask(*picture.AlphaChannel(), *mask.Bitmap(),
                      {mask.PosX() - layer.PosX(), mask.PosY() - layer.PosY()});
        }
        bitmap.MergeWithAlpha(picture, layer.PosX(), layer.PosY(), -1, -1, 255, rfNone,
                              i == 0 ? pxlNormal : layer.Operation(), false, 0, 0, layer.Opacity());
    }
    bitmap.HasAlphaChannel(true);
}

// Then the layer has the colours as they were before they were mixed with white. Deep samples that are
// reduced here may differ by one.
static bool IsLayerOverWhite(const TPXBitmap& merged, TPXLayer& layer) {
    TPXBitmap picture(*layer.Bitmap());
    const TPoint corner{layer.PosX(), layer.PosY()};
    if (corner.X < 0 || corner.Y < 0 || corner.X + picture.Width() > merged.Width() ||
        corner.Y + picture.Height() > merged.Height())
        return false;
    TPXBitmap covered(picture.Width(), picture.Height(), merged.PixelFormat());
    merged.CopyRectTo(covered, corner.X, corner.Y, 0, 0, picture.Width(), picture.Height());
    LayOverWhite(picture);
    picture.SetPixelFormat(px24RGB);
    covered.SetPixelFormat(px24RGB);
    const auto isSame = [](uint8_t one, uint8_t other) { return std::abs(one - other) <= 1; };
    for (int y = 0; y < picture.Height(); ++y)
        if (const uint8_t* row = picture.Scanline(y);
            !std::equal(row, row + picture.Width() * int64_t(sizeof(TRGB)), covered.Scanline(y), isSame))
            return false;
    return true;
}

void TakeTransparency(TPXBitmap& merged, TPXLayer& layer) {
    const TPXBitmap& picture = *layer.Bitmap();
    if (IsLayerOverWhite(merged, layer))
        picture.CopyRectTo(merged, 0, 0, layer.PosX(), layer.PosY(), picture.Width(), picture.Height());
    merged.ReplaceAlphaChannel(PlacePlane(*picture.AlphaChannelOpt(), {layer.PosX(), layer.PosY()}, merged));
}

void CompletePsdPicture(TPXBitmap& bitmap, TSize documentSize, const TPsdLayers& layers) {
    if (bitmap.IsEmpty() && !layers.empty())
        MergeLayers(bitmap, documentSize, layers);
}

std::unique_ptr<TPXBitmap> ClippingMask(TPXLayer& layer, TPXLayer* mask, TPXLayer& base, TPXLayer* baseMask) {
    TPXBitmap& picture = *layer.Bitmap();
    auto seen = TPXBitmap::CreateAsAlphaChannel(picture.Width(), picture.Height());
    const auto limit = [&](TPXBitmap& plane, const TPXLayer& place) {
        ApplyMask(*seen, plane, {place.PosX() - layer.PosX(), place.PosY() - layer.PosY()});
    };
    limit(*base.Bitmap()->AlphaChannel(), base);
    if (baseMask)
        limit(*baseMask->Bitmap(), *baseMask);
    bool hides = false;
    const TPXBitmap& alpha = *picture.AlphaChannel();
    for (int y = 0; y < picture.Height() && !hides; ++y)
        hides = !std::equal(seen->Scanline(y), seen->Scanline(y) + picture.Width(), alpha.Scanline(y),
                            [](uint8_t share, uint8_t own) { return share == 255 || own == 0; });
    if (!hides)
        return nullptr;
    if (mask)
        limit(*mask->Bitmap(), *mask);
    return seen;
}

// ---- From a layer to pixels for the file ----

TRect TPsdPicture::Bounds() const {
    return Bitmap ? TRect{Position.X, Position.Y, Position.X + Bitmap->Width(), Position.Y + Bitmap->Height()}
                  : TRect{};
}

bool IsMaskedApart(const TPXLayer& layer) {
    return !HasEffects(layer) && (layer.Kind() != pxlkImage || layer.ScaledBorderWidth(1) == 0);
}

// Keeps the depth and the colour mode that its bitmap has.
static TPsdPicture RenderPicture(TPXImageLayer& layer) {
    TPsdPicture picture{std::make_unique<TPXBitmap>(*layer.Bitmap()), {layer.PosX(), layer.PosY()}};
    TPXBitmap& bitmap = *picture.Bitmap;
    if (bitmap.PixelFormat() == px32RGB && !bitmap.HasAlphaChannel())
        bitmap.SynchronizeRGBA(true, true);
    if (!bitmap.IsSize(layer.Width(), layer.Height()))
        bitmap.Resample(layer.Width(), layer.Height(),
                        layer.UseResampleFilter() ? layer.ResampleFilter() : rfLanczos3);
    if (layer.Rotate() != 0) {
        bitmap.AlphaChannel();
        bitmap.Rotate(layer.Rotate(), pxrBicubic, clWhite);
        const TRect place = TurnedPlace(layer, {bitmap.Width(), bitmap.Height()});
        picture.Position = {place.Left, place.Top};
    }
    if (layer.Flip() != fdNone)
        bitmap.Flip(layer.Flip());
    return picture;
}

// Documents have no name for some of our blend modes.
static bool BlendsUnnamed(const TPXLayer& layer) {
    return layer.Owner() && layer.LayerIndex() > 0 && layer.Operation() != pxlNormal &&
           OperationToPsdBlendKey(layer.Operation()) == OperationToPsdBlendKey(pxlNormal);
}

static TPsdPicture RenderLook(TPXLayer& layer, TPXLayer* mask) {
    TPlacedBitmap look = LookOf(layer, mask, {1, 1}, {.Filter = rfLanczos3});
    if (BlendsUnnamed(layer))
        BlendWithStack(look, layer);
    const TPoint corner{look.Rect().Left, look.Rect().Top};
    look.Change();
    return {look.Release(), corner};
}

TPsdPicture RenderPsdLayer(TPXLayer& layer, TPXLayer* mask, const TPXBitmap& merged) {
    auto* image = dynamic_cast<TPXImageLayer*>(&layer);
    if (image && image->Bitmap()->IsEmpty())
        return {};
    TPsdPicture picture = image && !mask && IsMaskedApart(layer) && !BlendsUnnamed(layer)
                              ? RenderPicture(*image)
                              : RenderLook(layer, mask);
    picture.Bitmap->SetPixelFormat(merged.PixelFormat());
    picture.Bitmap->SyncAlphaChannel();
    return picture;
}

TPsdPicture RenderPsdMask(TPXLayer& mask) {
    const TRect area = CoveredRect(mask);
    return {MaskOver(area, mask), {area.Left, area.Top}};
}

}
