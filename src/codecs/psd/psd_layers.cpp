#include "codecs/psd/psd_layers.h"

#include <QTransform>

#include "bitmap/pxxBitmaps.h"
#include "codecs/psd/psd.h"
#include "codecs/written_picture.h"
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

static void ApplyMask(TPXBitmap& bitmap, const TPXBitmap& mask, TPoint place) {
    const std::unique_ptr<TPXBitmap> weights = PlacePlane(mask, place, bitmap);
    TPXBitmap& alpha = *bitmap.AlphaChannel();
    alpha.SetFull(false);
    for (int y = 0; y < alpha.Height(); ++y)
        std::transform(alpha.Scanline(y), alpha.Scanline(y) + alpha.Width(), weights->Scanline(y),
                       alpha.Scanline(y), [](int value, int weight) { return (value * weight + 127) / 255; });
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
            ApplyMask(picture, *mask.Bitmap(), {mask.PosX() - layer.PosX(), mask.PosY() - layer.PosY()});
        }
        bitmap.MergeWithAlpha(picture, layer.PosX(), layer.PosY(), -1, -1, 255, rfNone,
                              i == 0 ? pxlNormal : layer.Operation(), false, 0, 0, layer.Opacity());
    }
    bitmap.HasAlphaChannel(true);
}

// Then the layer has the colours as they were before they were mixed with white. Deep samples that were
// reduced since may differ by one.
static bool IsLayerOverWhite(const TPXBitmap& merged, TPXLayer& layer) {
    TPXBitmap picture(*layer.Bitmap());
    LayOverWhite(picture);
    const int64_t pixelBytes = picture.BitCount() / 8;
    const auto isSame = [](uint8_t one, uint8_t other) { return std::abs(one - other) <= 1; };
    if (picture.PixelFormat() != merged.PixelFormat() || pixelBytes == 0 || layer.PosX() < 0 ||
        layer.PosY() < 0 || layer.PosX() + picture.Width() > merged.Width() ||
        layer.PosY() + picture.Height() > merged.Height())
        return false;
    for (int y = 0; y < picture.Height(); ++y)
        if (const uint8_t* row = picture.Scanline(y);
            !std::equal(row, row + picture.Width() * pixelBytes,
                        merged.Scanline(layer.PosY() + y) + layer.PosX() * pixelBytes, isSame))
            return false;
    return true;
}

void CompletePsdPicture(TPXBitmap& bitmap, TSize documentSize, const TPsdLayers& layers) {
    if (bitmap.IsEmpty() && !layers.empty()) {
        MergeLayers(bitmap, documentSize, layers);
    } else if (layers.size() == 1 && layers[0]->Bitmap()->HasAlphaChannel()) {
        TPXLayer& layer = *layers[0];
        if (IsLayerOverWhite(bitmap, layer))
            layer.Bitmap()->CopyRectTo(bitmap, 0, 0, layer.PosX(), layer.PosY(), layer.Bitmap()->Width(),
                                       layer.Bitmap()->Height());
        bitmap.ReplaceAlphaChannel(
            PlacePlane(*layer.Bitmap()->AlphaChannel(), {layer.PosX(), layer.PosY()}, bitmap));
    }
}

// ---- From a layer to pixels for the file ----

TRect TPsdPicture::Bounds() const {
    return Bitmap ? TRect{Position.X, Position.Y, Position.X + Bitmap->Width(), Position.Y + Bitmap->Height()}
                  : TRect{};
}

// The middle of the picture goes round the layer's centre of rotation.
static void Turn(TPsdPicture& picture, const TPXLayer& layer) {
    TPXBitmap& bitmap = *picture.Bitmap;
    const QPointF center(bitmap.Width() * layer.RotateCenterX(), bitmap.Height() * layer.RotateCenterY());
    const QPointF middle =
        center +
        QTransform().rotate(-layer.Rotate()).map(QPointF(bitmap.Width(), bitmap.Height()) / 2 - center);
    bitmap.AlphaChannel();
    bitmap.Rotate(layer.Rotate(), pxrBicubic, layer.IsMask() ? clBlack : clWhite);
    picture.Position.X += qRound(middle.x() - bitmap.Width() / 2.0);
    picture.Position.Y += qRound(middle.y() - bitmap.Height() / 2.0);
}

static TPsdPicture Render(TPXLayer& layer) {
    if (layer.Kind() != pxlkImage) {
        TPXImageLayer rendered(nullptr, layer, 1, false);
        return {std::make_unique<TPXBitmap>(*rendered.Bitmap()), {layer.PosX(), layer.PosY()}};
    }
    auto& image = static_cast<TPXImageLayer&>(layer);
    TPsdPicture picture{std::make_unique<TPXBitmap>(*image.Bitmap()), {layer.PosX(), layer.PosY()}};
    TPXBitmap& bitmap = *picture.Bitmap;
    if (bitmap.IsEmpty())
        return picture;
    if (bitmap.PixelFormat() == px32RGB && !bitmap.HasAlphaChannel())
        bitmap.SynchronizeRGBA(true, true);
    if (!bitmap.IsSize(layer.Width(), layer.Height()))
        bitmap.Resample(layer.Width(), layer.Height(),
                        image.UseResampleFilter() ? image.ResampleFilter() : rfNone);
    if (layer.Rotate() != 0)
        Turn(picture, layer);
    if (layer.Flip() != fdNone)
        bitmap.Flip(layer.Flip());
    return picture;
}

TPsdPicture RenderPsdLayer(TPXLayer& layer, const TPXBitmap& merged) {
    TPsdPicture picture = Render(layer);
    TPXBitmap& bitmap = *picture.Bitmap;
    if (bitmap.IsEmpty())
        return {};
    if (layer.IsMask()) {
        bitmap.SetPixelFormat(px8g);
        return picture;
    }
    bitmap.SetPixelFormat(merged.PixelFormat());
    bitmap.SyncAlphaChannel();
    return picture;
}

}
