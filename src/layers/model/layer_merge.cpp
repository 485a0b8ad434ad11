// Two layers into one bitmap, in pixels of the picture. All work is done on copies.
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/blending.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"
#include "layers/model/layer_border.h"
#include "layers/model/layer_shadows.h"
#include "layers/pxxLayers.h"

namespace pixolan {

namespace {

// A layer's pixels at their place in the picture: px24RGB, or px8g of a mask.
class TPlacedBitmap {
public:
    TPlacedBitmap(const TPXBitmap& bitmap, TPoint position) : Position(position), fBitmap(&bitmap) {}

    const TPXBitmap& operator*() const { return *fBitmap; }
    const TPXBitmap* operator->() const { return fBitmap; }
    // The layer's own bitmap is copied when the first change comes.
    TPXBitmap& Change() {
        if (!fCopy)
            Take(std::make_unique<TPXBitmap>(*fBitmap));
        return *fCopy;
    }
    void Take(std::unique_ptr<TPXBitmap> bitmap) {
        fCopy = std::move(bitmap);
        fBitmap = fCopy.get();
    }
    TRect Rect() const { return Bounds(Position.X, Position.Y, fBitmap->Width(), fBitmap->Height()); }

    TPoint Position;

private:
    const TPXBitmap* fBitmap;
    std::unique_ptr<TPXBitmap> fCopy;
};

TRect Union(const TRect& a, const TRect& b) {
    return {std::min(a.Left, b.Left), std::min(a.Top, b.Top), std::max(a.Right, b.Right),
            std::max(a.Bottom, b.Bottom)};
}

std::unique_ptr<TPXBitmap> FilledBitmap(TSize size, TPXPixelFormat format, double fill, int alpha) {
    auto bitmap = std::make_unique<TPXBitmap>();
    if (!bitmap->Allocate(size.Width, size.Height, format, fill, alpha))
        throw std::bad_alloc();
    return bitmap;
}

// Preparing

void DrawBorder(TPXBitmap& bitmap, TColor color, int width) {
    const TRect whole = Bounds(0, 0, bitmap.Width(), bitmap.Height());
    DrawLayerBorder(bitmap, whole, color, width);
    // On the screen, the border runs past transparent pixels too.
    if (bitmap.HasAlphaChannel())
        DrawLayerBorder(*bitmap.AlphaChannel(), whole, clWhite, width);
}

void Turn(TPlacedBitmap& picture, TPXImageLayer& layer) {
    TPXBitmap& bitmap = picture.Change();
    bitmap.AlphaChannel();
    bitmap.Rotate(layer.Rotate(), pxrBilinear, clNone);
    const TDRect bounds = GetDPointsBounds(layer.Outline().Points);
    picture.Position = {TruncCoordinate(bounds.Left), TruncCoordinate(bounds.Top)};
}

// `scale` is the size that the layer is shown at, over its bitmap's.
void ApplyEffects(TPlacedBitmap& picture, const TPXImageLayer& layer, bool castsShadow, double scale) {
    if (layer.Flip() != fdNone)
        picture.Change().Flip(layer.Flip());
    if (layer.AlphaEdgeFeathering() >= 1)
        picture.Change().FeatherAlphaEdges(TruncCoordinate(layer.AlphaEdgeFeathering() * scale), false);
    if (layer.InnerGlow.Enabled)
        ApplyInnerShadow(picture.Change(), ScaledShadow(layer.InnerGlow, scale));
    if (layer.SoftShadow.Enabled && castsShadow) {
        const TRect before = picture.Rect();
        ApplySoftShadow(picture.Change(), ScaledShadow(layer.SoftShadow, scale),
                        {.Intensity = layer.SoftShadow.Intensity,
                         .AlphaThreshold = PXGlobalSettings().LayerShadowAlphaThreshold()});
        picture.Position.X -= (picture->Width() - before.Width()) / 2;
        picture.Position.Y -= (picture->Height() - before.Height()) / 2;
    } else if (layer.ApplySmoothing() != clNone) {
        ApplyInnerShadow(picture.Change(), {0, 0, std::trunc(scale), ColorToTRGB(layer.ApplySmoothing())});
    }
}

TPlacedBitmap PrepareMergeBitmap(TPXImageLayer& layer, bool castsShadow, TResampleFilter filter) {
    TPlacedBitmap picture(*layer.Bitmap(), {layer.PosX(), layer.PosY()});
    const TSize size{layer.Width(), layer.Height()};
    if (!layer.Visible() || picture->IsEmpty() || (size.Width < 2 && size.Height < 2)) {
        picture.Take(FilledBitmap(size, px24RGB, clWhite, 0));
        return picture;
    }
    if (picture->PixelFormat() != px24RGB || picture->IsVirtual()) {
        picture.Change().SetAlphaLocation(iaAlphaChannel);
        picture.Change().SetPixelFormat(px24RGB);
    }
    if (const TPXBitmap* alpha = picture->AlphaChannelOpt();
        alpha && !alpha->IsSize(picture->Width(), picture->Height(), px8g))
        picture.Change().SyncAlphaChannel();
    const double scale =
        (double(size.Width) / picture->Width() + double(size.Height) / picture->Height()) / 2;
    if (!picture->IsSize(size.Width, size.Height))
        picture.Change().Resample(size.Width, size.Height,
                                  layer.UseResampleFilter() ? layer.ResampleFilter() : filter);
    if (const int border = layer.ScaledBorderWidth(1); border > 0)
        DrawBorder(picture.Change(), layer.BorderColor(), border);
    if (layer.Rotate() != 0)
        Turn(picture, layer);
    ApplyEffects(picture, layer, castsShadow, scale);
    return picture;
}

TPlacedBitmap Prepare(TPXLayer& layer, TResampleFilter filter, const TPXBitmap& dest) {
    const bool castsShadow = layer.LayerIndex() != 0;
    std::optional<TPXImageLayer> converted;
    auto* image = dynamic_cast<TPXImageLayer*>(&layer);
    if (!image)
        image = &converted.emplace(layer.Owner(), layer, 1, false);
    TPlacedBitmap picture = PrepareMergeBitmap(*image, castsShadow, filter);
    if (converted || &*picture == &dest)
        picture.Change();
    return picture;
}

// A copy: a drawn mask's bitmap lasts only until the next layer renders.
TPlacedBitmap PrepareMask(TPXLayer& layer, TResampleFilter filter) {
    TPlacedBitmap mask(*layer.Bitmap(), {layer.PosX(), layer.PosY()});
    if (mask->IsEmpty())
        mask.Take(FilledBitmap({layer.Width(), layer.Height()}, px8g, 255, 255));
    TPXBitmap& grey = mask.Change();
    grey.RemoveAlphaChannel();
    grey.SetPixelFormat(px8g);
    if (!grey.IsSize(layer.Width(), layer.Height()))
        grey.Resample(layer.Width(), layer.Height(), filter);
    return mask;
}

// Compositing

// What each alpha of a layer's bitmap comes to under the layer's transparency and opacity.
struct TAlphaTables {
    explicit TAlphaTables(const TPXLayer& layer) {
        const double opacity = std::clamp(layer.Opacity(), 0.0, 1.0);
        for (int alpha = 0; alpha < 256; ++alpha) {
            const double value = std::clamp(layer.Transparency(), 0, alpha) * opacity;
            Alone[size_t(alpha)] = uint8_t(TruncCoordinate(value));
            Share[size_t(alpha)] = float(value / 255);
        }
    }
    std::array<uint8_t, 256> Alone; // where the other layer isn't
    std::array<float, 256> Share;   // 0 to 1
};

// A colour with room above each channel, so that one multiplication weighs all three.
constexpr int WeightBits = 13;
constexpr int FullWeight = 1 << WeightBits;
constexpr int LaneBits = 8 + WeightBits;

inline uint64_t Weighted(TRGB color, int weight) {
    return (color.b | uint64_t(color.g) << LaneBits | uint64_t(color.r) << 2 * LaneBits) * uint64_t(weight);
}

// Of a sum whose weights add up to FullWeight.
inline TRGB ColorOf(uint64_t sum) {
    sum = (sum + Weighted({1, 1, 1}, FullWeight / 2)) >> WeightBits;
    return {uint8_t(sum), uint8_t(sum >> LaneBits), uint8_t(sum >> 2 * LaneBits)};
}

// Makes rows of the result; each thread has one.
class TRowMerger {
public:
    struct TLayers {
        const TPlacedBitmap& Lower;
        const TPlacedBitmap& Upper;
        const TPlacedBitmap* Mask;
        TAlphaTables LowerAlpha;
        TAlphaTables UpperAlpha;
        TPXRenderOperation Operation;
        TRGB Background;
        TRect Result;
    };

    explicit TRowMerger(const TLayers& layers)
        : fLayers(layers), fOpaque(size_t(layers.Result.Width()), 255), fMasked(fOpaque.size()),
          fBlended(fOpaque.size()) {}

    // `y` is a row of the picture.
    void MergeRow(int y, TRGB* colors, uint8_t* alphas) {
        const int width = fLayers.Result.Width();
        const TSpan lower = SpanOf(fLayers.Lower, y);
        TSpan upper = SpanOf(fLayers.Upper, y);
        if (fLayers.Mask && upper.Count > 0)
            upper.Alphas = Masked(upper, y);
        if (lower.Count < width && upper.Count < width) {
            std::fill_n(colors, width, fLayers.Background);
            std::fill_n(alphas, width, 0);
        }
        const int from = std::max(lower.First, upper.First);
        const int to = std::max(from, std::min(lower.End(), upper.End()));
        for (const auto& [span, table] :
             {std::pair(lower, &fLayers.LowerAlpha), std::pair(upper, &fLayers.UpperAlpha)}) {
            CopyAlone(span.Part(span.First, from), *table, colors, alphas);
            CopyAlone(span.Part(to, span.End()), *table, colors, alphas);
        }
        if (from < to)
            Overlay(lower.Part(from, to), upper.Part(from, to), y - fLayers.Result.Top, colors + from,
                    alphas + from);
    }

    bool IsOpaque(const uint8_t* alphas) const { return std::equal(fOpaque.begin(), fOpaque.end(), alphas); }

private:
    // The pixels that a layer has in one row of the result, from column `First` on.
    struct TSpan {
        int First = 0;
        int Count = 0;
        const TRGB* Colors = nullptr;
        const uint8_t* Alphas = nullptr;

        int End() const { return First + Count; }
        TSpan Part(int from, int to) const {
            from = std::max(from, First);
            to = std::min(to, End());
            return from < to ? TSpan{from, to - from, Colors + (from - First), Alphas + (from - First)}
                             : TSpan{};
        }
    };

    TSpan SpanOf(const TPlacedBitmap& picture, int y) const {
        const TRect& result = fLayers.Result;
        const TRect part = Intersection(picture.Rect(), {result.Left, y, result.Right, y + 1});
        if (part.IsEmpty())
            return {};
        const int column = part.Left - picture.Position.X, row = y - picture.Position.Y;
        const TPXBitmap* alpha = picture->AlphaChannelOpt();
        return {part.Left - result.Left, part.Width(), picture->Row<TRGB>(row) + column,
                alpha ? alpha->Scanline(row) + column : fOpaque.data()};
    }

    const uint8_t* Masked(const TSpan& upper, int y) {
        const TPlacedBitmap& mask = *fLayers.Mask;
        const int left = fLayers.Result.Left + upper.First;
        const TRect open = Intersection(mask.Rect(), Bounds(left, y, upper.Count, 1));
        std::fill_n(fMasked.begin(), upper.Count, 0);
        const uint8_t* values = open.IsEmpty() ? nullptr : mask->Scanline(y - mask.Position.Y);
        for (int x = open.Left; x < open.Right; ++x)
            fMasked[size_t(x - left)] = std::min(upper.Alphas[x - left], values[x - mask.Position.X]);
        return fMasked.data();
    }

    static void CopyAlone(const TSpan& span, const TAlphaTables& table, TRGB* colors, uint8_t* alphas) {
        std::copy_n(span.Colors, span.Count, colors + span.First);
        for (int x = 0; x < span.Count; ++x)
            alphas[span.First + x] = table.Alone[span.Alphas[x]];
    }

    void Overlay(const TSpan& lower, const TSpan& upper, int row, TRGB* colors, uint8_t* alphas) {
        if (fLayers.Operation == pxlNormal) {
            Composite<false>(lower, upper, upper.Colors, colors, alphas);
            return;
        }
        std::copy_n(lower.Colors, lower.Count, fBlended.begin());
        BlendRow(upper.Colors, fBlended.data(), lower.Count, fLayers.Operation, row);
        Composite<true>(lower, upper, fBlended.data(), colors, alphas);
    }

    // Each layer shows where the other doesn't, and they blend only where both do.
    template <bool Blends>
    void Composite(TSpan lower, TSpan upper, const TRGB* blended, TRGB* colors, uint8_t* alphas) const {
        const float* lowerShares = fLayers.LowerAlpha.Share.data();
        const float* upperShares = fLayers.UpperAlpha.Share.data();
        for (int x = 0; x < lower.Count; ++x) {
            const float below = lowerShares[lower.Alphas[x]], above = upperShares[upper.Alphas[x]];
            if (below == 1) {
                const int weight = int(above * FullWeight);
                colors[x] = weight == FullWeight ? blended[x]
                                                 : ColorOf(Weighted(blended[x], weight) +
                                                           Weighted(lower.Colors[x], FullWeight - weight));
                alphas[x] = 255;
                continue;
            }
            const float shared = above * below, lowerAlone = below - shared, both = above + lowerAlone;
            const float scale = FullWeight / std::max(both, 1e-9f);
            const int ofLower = int(lowerAlone * scale), ofBlend = Blends ? int(shared * scale) : 0;
            colors[x] = ColorOf(Weighted(lower.Colors[x], ofLower) + Weighted(blended[x], ofBlend) +
                                Weighted(upper.Colors[x], FullWeight - ofLower - ofBlend));
            alphas[x] = uint8_t(both * 255 + 0.5f);
        }
    }

    const TLayers& fLayers;
    std::vector<uint8_t> fOpaque;
    std::vector<uint8_t> fMasked;
    std::vector<TRGB> fBlended;
};

}

TRect TPXLayer::MergeWithLayer(TPXLayer& upper, TPXLayer* mask, bool cropToLower, bool lowerIsNotBackground,
                               TColor backgroundColor, TResampleFilter filter, TPXBitmap& dest) {
    if (fOwner)
        fOwner->WaitForImageReady();
    const TPlacedBitmap below = Prepare(*this, filter, dest);
    const TPlacedBitmap above = Prepare(upper, filter, dest);
    const std::optional<TPlacedBitmap> opening =
        mask ? std::optional(PrepareMask(*mask, filter)) : std::nullopt;
    const bool crop = cropToLower || (upper.Cropped() && !lowerIsNotBackground);
    const TRect result = crop ? below.Rect() : Union(below.Rect(), above.Rect());

    dest.RemoveAlphaChannel();
    if (!dest.Allocate(result.Width(), result.Height(), px24RGB))
        throw std::bad_alloc();
    TPXBitmap& alpha = *dest.AlphaChannel();
    const TRowMerger::TLayers layers{below,
                                     above,
                                     opening ? &*opening : nullptr,
                                     TAlphaTables(*this),
                                     TAlphaTables(upper),
                                     upper.Operation(),
                                     ColorToTRGB(backgroundColor),
                                     result};
    std::atomic<bool> opaque = true;
    RunInBands(result.Width(), result.Height(), [&](int, int first, int end) {
        TRowMerger merger(layers);
        for (int y = first; y < end; ++y) {
            merger.MergeRow(result.Top + y, dest.Row<TRGB>(y), alpha.Scanline(y));
            if (opaque && !merger.IsOpaque(alpha.Scanline(y)))
                opaque = false;
        }
    });
    alpha.SetFull(opaque);
    if (opaque)
        dest.RemoveAlphaChannel();
    dest.Changed();
    return result;
}

void MergeMaskBitmaps(TPXLayer& mask, TPXLayer& other) {
    auto* image = dynamic_cast<TPXImageLayer*>(&mask);
    if (!image)
        throw EPXException(FormatPXError(pxerImageLayersOnly));
    const TPlacedBitmap parts[] = {PrepareMask(mask, rfFastLinear), PrepareMask(other, rfFastLinear)};
    const TRect both = Union(parts[0].Rect(), parts[1].Rect());
    const std::unique_ptr<TPXBitmap> joined = FilledBitmap({both.Width(), both.Height()}, px8g, 0, 255);
    for (const TPlacedBitmap& part : parts)
        part->MergeRectTo(*joined, 0, 0, part.Position.X - both.Left, part.Position.Y - both.Top,
                          part->Width(), part->Height(), pxmmMax);
    image->SetBitmapEx(*joined);
    image->SetBounds(both.Left, both.Top, 0, 0);
    image->Update(true);
}

}
