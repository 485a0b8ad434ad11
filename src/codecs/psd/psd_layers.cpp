/*
 * Converts between layers and the pixels of a document, in both directions. For reading,
 * CompletePsdPicture stacks the layers when there is no merged picture, RestoreTransparency finds
 * the colours that were mixed with white, and ClippingMask or MergeIntoBase apply the limits of a
 * base layer. For writing, RenderPsdLayer must come before RenderPsdMask, which needs the alpha
 * channel of its result. In the document a mask multiplies the alpha, while in the program the
 * smaller of both values counts; RenderPsdMask and FitMaskToView convert between these rules.
 */
#include "codecs/psd/psd_layers.h"

#include <span>

#include "bitmap/pxxBitmaps.h"
#include "codecs/picture_form.h"
#include "codecs/psd/psd.h"
#include "codecs/psd/psd_format.h"
#include "layers/model/layer_export.h"
#include "layers/model/layer_look.h"
#include "layers/model/layer_merge.h"
#include "layers/pxxLayers.h"
#include "processing/rows/allocation.h"
#include "processing/rows/pixel_rows.h"

namespace pixolan {

// ---- From layers to a picture ----

// Returns a plane of the size of `size`, with `source` at `place` and 0 elsewhere.
static std::unique_ptr<TPXBitmap> PlacePlane(const TPXBitmap& source, TPoint place, const TPXBitmap& size) {
    std::unique_ptr<TPXBitmap> plane = TPXBitmap::CreateAsAlphaChannel(size.Width(), size.Height());
    plane->Fill(0);
    plane->SetFull(false);
    source.CopyRectTo(*plane, 0, 0, place.X, place.Y, source.Width(), source.Height());
    return plane;
}

static int Product(int alpha, int mask) {
    // Adding 127 rounds to the nearest value, and 255 on one side returns the other side
    // unchanged. 200 and 100 give 20127 / 255 = 78.
    return (alpha * mask + 127) / 255;
}

// Multiplies the plane by `mask`, which lies at `place` and counts as 0 around it.
static void ApplyMask(TPXBitmap& plane, const TPXBitmap& mask, TPoint place) {
    const std::unique_ptr<TPXBitmap> weights = PlacePlane(mask, place, plane);
    plane.SetFull(false);
    for (int y = 0; y < plane.Height(); ++y)
        std::transform(plane.Scanline(y), plane.Scanline(y) + plane.Width(), weights->Scanline(y),
                       plane.Scanline(y), Product);
}

static void MergeLayers(TPXBitmap& bitmap, TSize size, const TPsdLayers& layers) {
    AllocateBitmap(bitmap, size.Width, size.Height, px24RGB, clNone);
    for (size_t i = 0; i < layers.size(); ++i) {
        TPXLayer& layer = *layers[i];
        if (layer.IsMask() || !layer.Visible())
            continue;
        // Works on a copy, because the conversion and the mask change pixels and the layers must
        // stay as they are.
        TPXBitmap picture(*layer.Bitmap());
        picture.SetPixelFormat(px24RGB);
        // A mask is found only by its place right after the layer. Its position is made relative
        // to the layer, since ApplyMask works in the coordinates of the plane.
        if (i + 1 < layers.size() && layers[i + 1]->IsMask()) {
            TPXLayer& mask = *layers[i + 1];
            ApplyMask(*picture.AlphaChannel(), *mask.Bitmap(),
                      {mask.PosX() - layer.PosX(), mask.PosY() - layer.PosY()});
        }
        // The first layer has nothing below it to blend with, so its own operation is ignored.
        bitmap.MergeWithAlpha(picture, layer.PosX(), layer.PosY(), -1, -1, 255, rfNone,
                              i == 0 ? pxlNormal : layer.Operation(), false, 0, 0, layer.Opacity());
    }
    bitmap.HasAlphaChannel(true);
}

// Whether both look the same where `alpha` is above 0, or everywhere without it. Values may differ by two, as
// other programs round differently.
static bool LooksLike(const TPXBitmap& one, const TPXBitmap& other, const TPXBitmap* alpha) {
    const auto isSame = [](uint8_t a, uint8_t b) { return std::abs(a - b) <= 2; };
    // Both bitmaps must have the same size, as the rows and columns of the first are used for
    // both. One differing pixel settles the answer.
    TColorRows ones(one), others(other);
    for (int y = 0; y < one.Height(); ++y) {
        const TRGB *a = ones[y], *b = others[y];
        for (int x = 0; x < one.Width(); ++x)
            if ((!alpha || alpha->Scanline(y)[x] > 0) &&
                !(isSame(a[x].r, b[x].r) && isSame(a[x].g, b[x].g) && isSame(a[x].b, b[x].b)))
                return false;
    }
    return true;
}

// Removes the white on which transparent colours lie. Does nothing when a colour is too dark to have lain on
// white; where all is transparent, only white is possible.
template <typename TSample>
static void TakeOffWhite(TPXBitmap& picture, const TPXBitmap& alpha) {
    // Mixing with white gave White - (White - colour) * opacity / 255, and the steps below invert
    // this. Rounding is one 8-bit step in the sample's own range: 1 for bytes and 257 for 16 bits.
    constexpr int64_t White = std::numeric_limits<TSample>::max(), Opaque = 255, Rounding = White / Opaque;
    const int channels = picture.ChannelCount();
    const auto forAll = [&](const auto& visit) {
        for (int y = 0; y < picture.Height(); ++y) {
            TSample* sample = picture.Row<TSample>(y);
            for (const uint8_t opacity : std::span(alpha.Scanline(y), size_t(picture.Width())))
                for (int channel = 0; channel < channels; ++channel, ++sample)
                    if (opacity < Opaque && !visit(*sample, opacity))
                        return false;
        }
        return true;
    };
    // The whole picture is tested before anything changes, so it is never converted in part. At
    // opacity 128 a byte of 100 is too dark, since (155 - 1) * 255 is more than 255 * 128. At
    // opacity 0 only white, or one step below it, passes.
    const bool isOnWhite = forAll([](TSample& sample, int64_t opacity) {
        return (White - sample - Rounding) * Opaque <= White * opacity;
    });
    if (isOnWhite)
        forAll([](TSample& sample, int64_t opacity) {
            // At opacity 128 a byte of 191 becomes 255 - (64 * 255 + 64) / 128 = 127. The
            // tolerance of the test can lead below 0, as for 154 at opacity 100, which would give
            // -3; hence the maximum. Where opacity is 0 there is no colour to recover, and the
            // division must be avoided.
            if (opacity > 0)
                sample = TSample(
                    std::max<int64_t>(White - ((White - sample) * Opaque + opacity / 2) / opacity, 0));
            return true;
        });
}

// Places the layer on a white canvas of the document's size, and cuts it off there.
static std::unique_ptr<TPXBitmap> PlaceLayer(TPXLayer& layer, const TPXBitmap& canvas) {
    auto placed = std::make_unique<TPXBitmap>();
    // The canvas is made white in RGB and then converted, so that it is white in the merged
    // picture's format too.
    AllocateBitmap(*placed, canvas.Width(), canvas.Height(), px24RGB, clWhite);
    placed->SetPixelFormat(canvas.PixelFormat());
    const TPXBitmap& picture = *layer.Bitmap();
    const TPoint corner{layer.PosX(), layer.PosY()};
    picture.CopyRectTo(*placed, 0, 0, corner.X, corner.Y, picture.Width(), picture.Height(), false);
    // The alpha is placed separately with 0 around it, so the white canvas beside the layer is
    // transparent.
    placed->ReplaceAlphaChannel(PlacePlane(*picture.FittedAlphaChannel(), corner, canvas));
    return placed;
}

void RestoreTransparency(TPXBitmap& merged, TPXLayer* onlyLayer) {
    const std::shared_ptr<const TPXBitmap> own = merged.FittedAlphaChannel();
    if (onlyLayer) {
        const std::unique_ptr<TPXBitmap> layer = PlaceLayer(*onlyLayer, merged);
        // If the document has its own alpha channel, it takes the place of the layer's, so the
        // comparisons below mix and judge with the same transparency as the merged picture.
        if (own)
            layer->ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*own));
        TPXBitmap onWhite(*layer);
        LayOverWhite(onWhite);
        // A match proves that the merged picture is this layer on white. The layer still has the
        // unmixed colours, so taking it over is exact, while dividing by the opacity loses
        // precision.
        if (LooksLike(merged, onWhite, own.get()))
            return layer->SwitchTo(merged);
        // Some programs don't mix translucent colours with white.
        if (LooksLike(merged, *layer, own.get()))
            return own ? void() : layer->SwitchTo(merged);
    }
    // Reached when no layer was given or it looks different. Lab is left out because the largest
    // sample isn't white in its a and b channels.
    if (own && merged.PixelFormat() != pxCIELab) {
        const bool isDeep = merged.PixelFormat() == px16g || merged.PixelFormat() == px48RGB;
        (isDeep ? TakeOffWhite<uint16_t> : TakeOffWhite<uint8_t>)(merged, *own);
    }
}

void CompletePsdPicture(TPXBitmap& bitmap, TSize documentSize, const TPsdLayers& layers) {
    if (bitmap.IsEmpty() && !layers.empty())
        MergeLayers(bitmap, documentSize, layers);
}

std::unique_ptr<TPXBitmap> ClippingMask(TPXLayer& layer, TPXLayer* mask, TPXLayer& base, TPXLayer* baseMask) {
    TPXBitmap& picture = *layer.Bitmap();
    auto seen = TPXBitmap::CreateAsAlphaChannel(picture.Width(), picture.Height());
    const auto limit = [&](TPXBitmap& plane, const TPXLayer& place) {
        // Planes may lie anywhere, so each is shifted into the coordinates of the layer; where it
        // doesn't reach, the layer is hidden.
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
    // The layer's own mask is multiplied in only after that test, since alone it is no reason for
    // a new one. The result then stands for both masks.
    if (mask)
        limit(*mask->Bitmap(), *mask);
    return seen;
}

// Whether more pixels are partly transparent than the smooth edges of an opaque figure.
static bool IsSeenThrough(const TPXBitmap& plane) {
    int64_t covered = 0, partly = 0;
    for (int y = 0; y < plane.Height(); ++y)
        for (const uint8_t value : std::span(plane.Scanline(y), size_t(plane.Width()))) {
            covered += value > 0;
            partly += value > 0 && value < 255;
        }
    // Of 800 covered pixels, 100 may be partly transparent, but not 101. Below 8 covered pixels a
    // single one is enough, and an empty plane gives false.
    return partly > covered / 8;
}

bool FadesWithBase(TPXLayer& base, TPXLayer* baseMask) {
    // ClippingMask takes over the base's alpha and mask, but neither its opacity nor its
    // operation, so these are asked for here as well.
    return base.Opacity() < 1 || base.Operation() != pxlNormal ||
           IsSeenThrough(*base.Bitmap()->AlphaChannel()) || (baseMask && IsSeenThrough(*baseMask->Bitmap()));
}

void MergeIntoBase(TPXLayer& layer, TPXLayer* mask, TPXLayer& base) {
    TPXBitmap picture(*layer.Bitmap());
    if (mask)
        ApplyMask(*picture.AlphaChannel(), *mask->Bitmap(),
                  {mask->PosX() - layer.PosX(), mask->PosY() - layer.PosY()});
    // Only the part below the layer is copied, as a document may have thousands of small layers.
    TPXBitmap& ground = *base.Bitmap();
    // From here on, coordinates count from the corner of the base. A layer at 50 on a base at 60
    // gives -10; if the base is 40 wide and the layer 100, the part runs from 0 to 40, and the
    // picture is drawn into it at -10.
    const TPoint corner{layer.PosX() - base.PosX(), layer.PosY() - base.PosY()};
    const TRect part = Intersection(Bounds(corner.X, corner.Y, picture.Width(), picture.Height()),
                                    Bounds(0, 0, ground.Width(), ground.Height()));
    // A layer completely beside its base leaves no trace in it.
    if (part.IsEmpty())
        return;
    // Having the format of the base, the part can be copied back without a change of colours.
    TPXBitmap changed(part.Width(), part.Height(), ground.PixelFormat());
    ground.CopyRectTo(changed, part.Left, part.Top, 0, 0, part.Width(), part.Height());
    changed.MergeWithAlpha(picture, corner.X - part.Left, corner.Y - part.Top, -1, -1, 255, rfNone,
                           layer.Operation(), false, 0, 0, layer.Opacity());
    changed.CopyRectTo(ground, 0, 0, part.Left, part.Top, part.Width(), part.Height());
}

// ---- From a layer to pixels for the file ----

TRect TPsdPicture::Bounds() const {
    return Bitmap ? TRect{Position.X, Position.Y, Position.X + Bitmap->Width(), Position.Y + Bitmap->Height()}
                  : TRect{};
}

bool IsMaskedApart(const TPXLayer& layer) {
    return !HasEffects(layer) && (layer.Kind() != pxlkImage || layer.ScaledBorderWidth(1) == 0);
}

// Renders the layer in the depth and the colour mode of its bitmap.
static TPsdPicture RenderPicture(TPXImageLayer& layer) {
    TPsdPicture picture{std::make_unique<TPXBitmap>(*layer.Bitmap()), {layer.PosX(), layer.PosY()}};
    TPXBitmap& bitmap = *picture.Bitmap;
    if (bitmap.PixelFormat() == px32RGB && !bitmap.HasAlphaChannel())
        bitmap.SynchronizeRGBA(true, true);
    if (!bitmap.IsSize(layer.Width(), layer.Height()))
        bitmap.Resample(layer.Width(), layer.Height(),
                        layer.UseResampleFilter() ? layer.ResampleFilter() : rfWICCubicHQ);
    if (layer.Rotate() != 0) {
        bitmap.Rotate(layer.Rotate(), pxrBicubic, clNone);
        // The turned bitmap usually has another size than the layer, so its corner must be worked
        // out from the new size. Scaling comes first, because Width and Height are those before
        // turning.
        const TRect place = TurnedPlace(layer, {bitmap.Width(), bitmap.Height()});
        picture.Position = {place.Left, place.Top};
    }
    if (layer.Flip() != fdNone)
        bitmap.Flip(layer.Flip());
    return picture;
}

// Whether the layer has a blend mode for which documents have no name.
static bool BlendsUnnamed(const TPXLayer& layer) {
    // A layer without an owner, or the lowest one, has nothing below it to blend with. The normal
    // operation must be excluded, because it gives the same key as the unnamed ones.
    return layer.Owner() && layer.LayerIndex() > 0 && layer.Operation() != pxlNormal &&
           OperationToPsdBlendKey(layer.Operation()) == OperationToPsdBlendKey(pxlNormal);
}

static TPsdPicture RenderLook(TPXLayer& layer, TPXLayer* mask) {
    TPlacedBitmap look =
        LookOf(layer, mask, {1, 1},
               {.Filter = rfWICCubicHQ, .RotationFilter = pxrBicubic, .Colors = DocumentColorsOf(layer)});
    // As the document can't name this mode, its effect on the layers below is put into the pixels.
    if (BlendsUnnamed(layer))
        BlendWithStack(look, layer);
    // The corner is read before Release gives the bitmap away.
    const TPoint corner{look.Rect().Left, look.Rect().Top};
    look.Change();
    return {look.Release(), corner};
}

// Rendering reduces colours to eight bits. Where they still match the picture itself, this restores its
// sixteen bits. Scaled pixels may differ by two.
static void RestoreDepth(TPsdPicture& look, const TPsdPicture& plain) {
    const int channels = look.Bitmap->ChannelCount();
    const TRect both = Intersection(look.Bounds(), plain.Bounds());
    const auto rowOf = [&](const TPsdPicture& picture, int y) {
        // Both pictures must have 16-bit samples and equally many channels. The offsets lead to
        // the same point of the document in each, though their corners differ.
        return picture.Bitmap->Row<uint16_t>(y - picture.Position.Y) +
               int64_t(both.Left - picture.Position.X) * channels;
    };
    // Only the high bytes count: 8080 and 817F differ by one there, so the sample counts as equal.
    // A pixel is replaced only if this holds for all its channels.
    const auto isSame = [](uint16_t one, uint16_t other) { return std::abs((one >> 8) - (other >> 8)) <= 2; };
    for (int y = both.Top; y < both.Bottom; ++y) {
        uint16_t* shown = rowOf(look, y);
        const uint16_t* deep = rowOf(plain, y);
        for (int x = both.Left; x < both.Right; ++x, shown += channels, deep += channels)
            if (std::equal(shown, shown + channels, deep, isSame))
                std::copy_n(deep, channels, shown);
    }
}

TPsdPicture RenderPsdLayer(TPXLayer& layer, TPXLayer* mask, const TPXBitmap& merged) {
    auto* image = dynamic_cast<TPXImageLayer*>(&layer);
    // The result then has no bitmap, which callers must expect.
    if (image && image->Bitmap()->IsEmpty())
        return {};
    // A plain layer skips the general rendering and so keeps its full depth. RenderPicture gets
    // *image here, which relies on ShowsPlainBitmap being true for image layers only.
    const bool isPlain = !mask && ShowsPlainBitmap(layer) && layer.IsOriginalSize() && !BlendsUnnamed(layer);
    TPsdPicture picture = isPlain ? RenderPicture(*image) : RenderLook(layer, mask);
    picture.Bitmap->SetPixelFormat(merged.PixelFormat());
    const auto isDeep = [](const TPXBitmap& bitmap) {
        return bitmap.PixelFormat() == px48RGB || bitmap.PixelFormat() == px16g;
    };
    // The second rendering is worth its time only if the picture and the document both have
    // sixteen bits. It must be in the same format, since RestoreDepth compares sample by sample.
    if (image && !isPlain && isDeep(merged) && isDeep(*image->Bitmap())) {
        TPsdPicture plain = RenderPicture(*image);
        plain.Bitmap->SetPixelFormat(merged.PixelFormat());
        RestoreDepth(picture, plain);
    }
    picture.Bitmap->SyncAlphaChannel();
    MakeUpForFading(*picture.Bitmap->AlphaChannel(), layer.Transparency());
    return picture;
}

// Replaces each mask value that lies over the layer by `fit(alpha, value)`.
template <typename TFit>
static void FitMask(TPXBitmap& mask, TPoint place, const TPXBitmap& alpha, TFit fit) {
    // The rectangle is in the coordinates of the mask. With the mask at 10 and the layer at 30,
    // `place` is -20, so the alpha begins in column 20 of the mask. Values outside it stay.
    const TRect both = Intersection(Bounds(0, 0, mask.Width(), mask.Height()),
                                    Bounds(-place.X, -place.Y, alpha.Width(), alpha.Height()));
    for (int y = both.Top; y < both.Bottom; ++y) {
        const uint8_t* alphas = alpha.Scanline(y + place.Y) + place.X;
        uint8_t* values = mask.Scanline(y);
        for (int x = both.Left; x < both.Right; ++x)
            values[x] = uint8_t(fit(alphas[x], values[x]));
    }
}

// Values that look the same either way stay as they are, so that a mask doesn't change with every save.
TPsdPicture RenderPsdMask(TPXLayer& mask, const TPXLayer& layer, const TPsdPicture& picture) {
    const TRect area = CoveredRect(mask);
    TPsdPicture values{MaskOver(area, mask), {area.Left, area.Top}};
    if (!values.Bitmap)
        return values;
    MakeUpForFading(*values.Bitmap, layer.Transparency());
    const TPoint place{area.Left - picture.Position.X, area.Top - picture.Position.Y};
    // Finds the value whose product with the alpha gives the smaller of both. For alpha 128 and
    // value 64 the product would be 32, so (64 * 255 + 64) / 128 = 128 is stored. Alpha 0 makes
    // product and minimum equal, so there is no division by it.
    FitMask(*values.Bitmap, place, *picture.Bitmap->AlphaChannel(), [](int own, int value) {
        const int shown = std::min(own, value);
        return Product(own, value) == shown ? value : (shown * 255 + own / 2) / own;
    });
    return values;
}

void FitMaskToView(TPXLayer& mask, TPXLayer& layer) {
    const TPoint place{mask.PosX() - layer.PosX(), mask.PosY() - layer.PosY()};
    // Without an alpha channel there is nothing to convert, as for full alpha the product and the
    // minimum are equal.
    if (const auto alpha = layer.Bitmap()->FittedAlphaChannel())
        FitMask(*mask.Bitmap(), place, *alpha, [](int own, int value) {
            // Reverses the step in RenderPsdMask: alpha 128 and value 128 have the product 64, so
            // the mask gets 64, which is then also the minimum.
            const int shown = Product(own, value);
            return std::min(own, value) == shown ? value : shown;
        });
}

}
