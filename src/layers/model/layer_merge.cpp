/*
 * Flattens layers into one picture with an alpha channel. MergedLayer works out the box and the
 * scale of the result, has MergePartOf render each layer as a placed bitmap with its opacity and
 * operation, and lays these parts over each other from the bottom up. MergeParts builds a new
 * picture from two parts, while MergeInto changes an earlier result where the upper part lies
 * within it. Both split the rows into bands, and each band has its own TRowMerger. MergeWithLayer
 * does this for just two layers, and the mask functions at the end join two masks into one.
 */
#include "layers/model/layer_merge.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>

#include "bitmap/color_profile/icc.h"
#include "foundation/colors/blending.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/colors/compositing.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/thread_pool.h"
#include "layers/model/layer_work.h"
#include "platform/budget.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

// Compositing

// Converts the alpha of a layer's bitmap with the layer's transparency and opacity.
struct TAlphaTables {
    explicit TAlphaTables(const TMergePart& part) {
        const double opacity = std::clamp(part.Opacity, 0.0, 1.0);
        for (int alpha = 0; alpha < 256; ++alpha) {
            // Transparency is an upper limit for alpha and not a factor, whereas opacity is a
            // factor. With a transparency of 200 and an opacity of 0.5, an alpha of 255 becomes
            // 100 and an alpha of 120 becomes 60.
            const double value = std::clamp(part.Transparency, 0, alpha) * opacity;
            Alone[size_t(alpha)] = uint8_t(TruncCoordinate(value));
            Shares[size_t(alpha)] = float(value / 255);
        }
    }
    std::array<uint8_t, 256> Alone; // for pixels that only this layer covers
    TAlphaShares Shares;
};

// Merges two layers row by row. Each thread has its own.
class TRowMerger {
public:
    // Holds references to the bitmaps, and the merger in turn refers to this struct, so the parts
    // and the struct must outlive all bands.
    struct TLayers {
        const TPlacedBitmap& Lower;
        const TPlacedBitmap& Upper;
        TAlphaTables LowerAlpha;
        TAlphaTables UpperAlpha;
        TPXRenderOperation Operation;
        TRGB Background;
        TRect Result;
        int FirstRow; // the row of the picture from which blending counts
        double Scale;
    };

    explicit TRowMerger(const TLayers& layers)
        : fLayers(layers), fOpaque(size_t(layers.Result.Width()), 255), fBlended(fOpaque.size()) {}

    // `y` is a row of the picture.
    void MergeRow(int y, TRGB* colors, uint8_t* alphas) {
        const int width = fLayers.Result.Width();
        const TSpan lower = SpanOf(fLayers.Lower, y);
        const TSpan upper = SpanOf(fLayers.Upper, y);
        // If one layer fills the whole width, the steps below write every pixel and the background
        // isn't needed. Otherwise there may be gaps beside or between the layers, which get the
        // background colour with an alpha of 0.
        if (lower.Count < width && upper.Count < width) {
            std::fill_n(colors, width, fLayers.Background);
            std::fill_n(alphas, width, 0);
        }
        // The columns that both layers have. If the lower one has columns 0 to 10 and the upper
        // one 6 to 15, they share 6 to 10, and 0 to 6 and 10 to 15 are copied alone. If they don't
        // meet, `to` equals `from`, and each layer is copied whole by the two calls below.
        const int from = std::max(lower.First, upper.First);
        const int to = std::max(from, std::min(lower.End(), upper.End()));
        for (const auto& [span, table] :
             {std::pair(lower, &fLayers.LowerAlpha), std::pair(upper, &fLayers.UpperAlpha)}) {
            CopyAlone(span.Part(span.First, from), *table, colors, alphas);
            CopyAlone(span.Part(to, span.End()), *table, colors, alphas);
        }
        if (from < to)
            Overlay(lower.Part(from, to), upper.Part(from, to), y, colors + from, alphas + from);
    }

    // Does the same where `colors` and `alphas` already have the row of the lower layer, and both layers
    // cover the whole result. Passes over the empty ends of the upper row, which are most of the box around a
    // thin figure.
    void MergeOver(int y, TRGB* colors, uint8_t* alphas) {
        const TSpan lower = SpanOf(fLayers.Lower, y), upper = SpanOf(fLayers.Upper, y);
        const auto isSeen = [](uint8_t alpha) { return alpha != 0; };
        const uint8_t *const begin = upper.Alphas, *const end = begin + upper.Count,
                             *const first = std::find_if(begin, end, isSeen);
        // Searches backwards, but no further than `first`. The base of the reverse iterator is one
        // past the last visible pixel: alphas of 0 0 9 7 0 give the columns 2 to 4. In a row
        // without visible pixels both ends are equal and nothing is drawn. The indexes are columns
        // of the result only because the upper span starts at column 0.
        const auto last = std::find_if(std::reverse_iterator(end), std::reverse_iterator(first), isSeen);
        const int from = int(first - begin), to = int(last.base() - begin);
        if (from < to)
            Overlay(lower.Part(from, to), upper.Part(from, to), y, colors + from, alphas + from);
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
        // Cuts the range down to the columns that the span has, so callers may ask for more. The
        // pointers move along with the first column. An empty part has a count of 0 and null
        // pointers.
        TSpan Part(int from, int to) const {
            from = std::max(from, First);
            to = std::min(to, End());
            return from < to ? TSpan{from, to - from, Colors + (from - First), Alphas + (from - First)}
                             : TSpan{};
        }
    };

    TSpan SpanOf(const TPlacedBitmap& picture, int y) const {
        const TRect& result = fLayers.Result;
        const TRect part = Intersection(picture.Seen(), {result.Left, y, result.Right, y + 1});
        if (part.IsEmpty())
            return {};
        // Pixels are counted from the whole rectangle of the bitmap, even if only a part of it is
        // seen. With a rectangle from 10, a seen part from 14 and a result from 12, reading starts
        // at column 4 of the bitmap and writing at column 2 of the result.
        const int column = part.Left - picture.Rect().Left, row = y - picture.Rect().Top;
        const TPXBitmap* alpha = picture.Alpha();
        // A bitmap without an alpha channel borrows the row of 255s. It needs no column offset,
        // since its values are all the same.
        return {part.Left - result.Left, part.Width(), picture->Row<TRGB>(row) + column,
                alpha ? alpha->Scanline(row) + column : fOpaque.data()};
    }

    // The colours are copied as they are. Only the alpha takes up the layer's transparency and
    // opacity.
    static void CopyAlone(const TSpan& span, const TAlphaTables& table, TRGB* colors, uint8_t* alphas) {
        std::copy_n(span.Colors, span.Count, colors + span.First);
        for (int x = 0; x < span.Count; ++x)
            alphas[span.First + x] = table.Alone[span.Alphas[x]];
    }

    // Both spans must be cut to the same columns, since the count of the lower one is used for
    // both.
    void Overlay(const TSpan& lower, const TSpan& upper, int y, TRGB* colors, uint8_t* alphas) {
        const TRGB* blended = upper.Colors;
        if (fLayers.Operation != pxlNormal) {
            // Counts in rows of the document if the result is enlarged: at scale 2, rows 0 and 1
            // both give 0, and rows 2 and 3 give 1. Smaller scales count the rows of the result.
            // The count starts at FirstRow and not at the band, so the division into bands doesn't
            // show.
            const int row = int((y - fLayers.FirstRow) / std::max(fLayers.Scale, 1.0));
            // Blends in a copy, because CompositeRow still needs the lower colours as they were.
            std::copy_n(lower.Colors, lower.Count, fBlended.begin());
            BlendRow(upper.Colors, fBlended.data(), lower.Count, fLayers.Operation, row);
            blended = fBlended.data();
        }
        CompositeRow({lower.Colors, lower.Alphas, fLayers.LowerAlpha.Shares},
                     {upper.Colors, upper.Alphas, fLayers.UpperAlpha.Shares}, blended, lower.Count, colors,
                     alphas);
    }

    const TLayers& fLayers;
    // One row of 255s as wide as the result. It stands in for missing alpha channels and is what
    // IsOpaque compares with. It is declared before fBlended, which takes its size from it.
    std::vector<uint8_t> fOpaque;
    // Scratch space that each blended row overwrites, which is why threads can't share a merger.
    std::vector<TRGB> fBlended;
};

}

// Returns the pixels of the result that the rectangle of the picture covers. Neighbours stay neighbours.
static TRect InResult(const TDRect& rect, double scale) {
    // Rounds the edges and not the size. At scale 0.3, rectangles from 0 to 4 and from 4 to 9
    // become 0 to 1 and 1 to 3, without a gap. A side that would vanish keeps one pixel: 10 to 11
    // becomes 3 to 4.
    const int left = RoundCoordinate(rect.Left * scale), top = RoundCoordinate(rect.Top * scale);
    return {left, top, std::max(RoundCoordinate(rect.Right * scale), left + 1),
            std::max(RoundCoordinate(rect.Bottom * scale), top + 1)};
}

// Renders a layer that is far larger than its visible part: draws it with fewer pixels, and stretches those
// in `area` of the result.
static TPlacedBitmap PartOfLook(const TMaskedLayer& layer, double scale, double detail,
                                const TLookOptions& how, const TRect& area) {
    const TPlacedBitmap look = LookOf(*layer.Layer, layer.Mask, {scale * detail, scale * detail}, how);
    const TDRect extent = look.Extent();
    // Where the whole look would lie in the result, and after the next two lines, in relation to
    // the corner of `area`. The return statement adds that corner again.
    TPXRectangle place = DRectToRectangle(
        {extent.Left * scale, extent.Top * scale, extent.Right * scale, extent.Bottom * scale});
    place.x -= area.Left;
    place.y -= area.Top;
    const TShownPart part =
        ShownPart({look->Width(), look->Height()}, {area.Width(), area.Height()}, place, rfFastLinear);
    // Nothing of the layer falls into the area. A single transparent pixel in its corner keeps the
    // part from being empty.
    if (part.To.width < 1 || part.To.height < 1)
        return {std::make_unique<TPXBitmap>(1, 1, clWhite, 0), Bounds(area.Left, area.Top, 1, 1)};
    return {PixelsShown(*look, part, true),
            Bounds(area.Left + part.To.x, area.Top + part.To.y, part.To.width, part.To.height)};
}

// Without a `background` nothing is cropped. The place of the returned part is in pixels of the
// result, that is, already multiplied by `scale`.
TMergePart MergePartOf(const TMaskedLayer& masked, const TMergeSettings& settings, bool castsShadow,
                       const std::optional<TRect>& background, double scale) {
    TPXLayer& layer = *masked.Layer;
    if (layer.Owner())
        layer.Owner()->WaitForImageReady();
    const TPXBitmap* bitmap = layer.Kind() == pxlkImage ? layer.Bitmap() : nullptr;
    const bool isNothing = !layer.Visible() || (bitmap && bitmap->IsEmpty()),
               isCropped = background && (layer.Cropped() || settings.Cropped);
    TLookOptions how{.Filter = settings.Filter,
                     .RotationFilter = settings.RotationFilter,
                     .CastsShadow = castsShadow,
                     .Colors = settings.Colors};
    // The edges of scanned letters stay black and white, as printers turn greys into a raster.
    if (scale > 1 && bitmap && !bitmap->HasAlphaChannel() && bitmap->IsBlackAndWhite())
        how.Filter = rfNone;
    // The visible range is counted from the layer's own corner. Layers that can't draw a part are
    // rendered whole, and the crop at the end cuts them.
    if (isCropped && layer.CanDrawPart()) {
        how.Seen = *background;
        how.Seen->Offset(-layer.PosX(), -layer.PosY());
    }
    const TRect box = InResult(layer.LayerRect(), scale),
                area = background ? InResult(*background, scale) : TRect();
    const auto look = [&]() -> TPlacedBitmap {
        if (isNothing) {
            // A hidden or empty layer still yields a transparent part of its size, so callers need
            // no special case. If it is cropped away entirely, one pixel in the corner of the area
            // remains.
            TRect place = isCropped ? Intersection(box, area) : box;
            if (place.IsEmpty())
                place = Bounds(area.Left, area.Top, 1, 1);
            return {NewBitmap(place.Width(), place.Height(), px24RGB, clWhite, 0), place};
        }
        // Taken from the rounded box and not from `scale`, so that the drawn pixels fill the box:
        // a layer 103 pixels wide that starts at 0 gets 31 pixels at scale 0.3, which makes the
        // factor 31/103.
        const TDPoint fitting(double(box.Width()) / layer.Width(), double(box.Height()) / layer.Height());
        // For a layer that isn't cropped, `most` is at least four times `own`, so the shortcut
        // below is taken only for cropped ones, for which `area` is set. Scales below 1 lower the
        // limit with the number of pixels, while scales above 1 don't raise it.
        const double own = double(PartToDraw(layer, fitting, how).Area()),
                     seen = isCropped ? std::max(double(area.Area()), StoredPixels(layer)) : own,
                     most = std::max(MostRenderedPixels * std::min(scale * scale, 1.0), 4 * seen);
        // The root turns a ratio of areas into one of sides: a layer with 16 times the permitted
        // pixels is drawn at a quarter of the width and height.
        if (own > most)
            return PartOfLook(masked, scale, std::sqrt(most / own), how, area);
        // Feathering leaves the less of thin letters the more pixels they have.
        const bool isFeathered = scale > 1 && layer.AlphaEdgeFeathering() > 0;
        TPlacedBitmap drawn = LookOf(layer, masked.Mask, isFeathered ? TDPoint(1, 1) : fitting, how);
        if (isFeathered)
            drawn.Stretch(fitting.X, fitting.Y, settings.Filter);
        // Only the corner is taken from the rounded place. The size has to be that of the bitmap,
        // or rows and columns would be looked up outside it.
        const TRect place = InResult(drawn.Place, scale);
        drawn.Place = Bounds(place.Left, place.Top, drawn.Own.Width(), drawn.Own.Height());
        return drawn;
    };
    TMergePart part{look(), layer.Transparency(), layer.Opacity(), layer.Operation(), scale};
    if (isCropped)
        part.Look.Crop(area);
    return part;
}

ELayersTooLarge::ELayersTooLarge()
    : EPXException("The layers are too large for one picture, or lie too far apart") {}

// Throws only if both limits are exceeded. A box of 20000 by 20000 pixels is above 2^28, but
// passes if the layers store at least 25 million pixels. The edges become doubles before the
// subtraction, so layers that lie very far apart can't overflow an int.
void CheckMergedArea(const TRect& all, double storedPixels) {
    constexpr double large = 1 << 28, mostEmpty = 16; // a sheet of A0 with 400 dots per inch passes
    const double area = (double(all.Right) - all.Left) * (double(all.Bottom) - all.Top);
    if (area > large && area > mostEmpty * storedPixels)
        throw ELayersTooLarge();
}

// Only image layers count. Other kinds give 0, so they don't raise the limit in CheckMergedArea.
double StoredPixels(const TPXLayer& layer) {
    return layer.Kind() == pxlkImage ? double(layer.OriginalWidth()) * layer.OriginalHeight() : 0;
}

// The result covers both parts and `document`, and its place is returned. Only the operation of
// the upper part is used.
TRect MergeParts(TMergePart lower, TMergePart upper, TColor background, TPXBitmap& dest,
                 const TRect& document) {
    const TRect below = lower.Look.Seen(), above = upper.Look.Seen();
    const TRect result = BoxAround(BoxAround(below, above), document);
    // `dest` may be the very bitmap that a part shows. Such a part must be separated from it
    // before `dest` is allocated anew, or its pixels would be lost.
    for (TMergePart* part : {&lower, &upper})
        if (&*part->Look == &dest)
            part->Look.Change();

    dest.RemoveAlphaChannel();
    AllocateBitmap(dest, result.Width(), result.Height(), px24RGB);
    TPXBitmap& alpha = *dest.AlphaChannel();
    const TRowMerger::TLayers layers{lower.Look,
                                     upper.Look,
                                     TAlphaTables(lower),
                                     TAlphaTables(upper),
                                     upper.Operation,
                                     ColorToTRGB(background),
                                     result,
                                     result.Top,
                                     upper.Scale};
    // Shared by all bands. It only ever goes from true to false, so the order in which they write
    // doesn't matter, and once it is false the remaining rows skip the comparison.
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

// Does the same as MergeParts with an earlier result at `place`, but only for the pixels that `upper` covers.
// Returns false and changes nothing if `upper` reaches beyond `place`.
static bool MergeInto(TPXBitmap& picture, const TRect& place, const TMergePart& upper) {
    const TRect part = upper.Look.Seen();
    // Checked before anything is written, so that the caller can still fall back on MergeParts.
    if (Intersection(part, place) != part)
        return false;
    TPXBitmap* const alpha = picture.AlphaChannelOpt();
    const TMergePart lower{TPlacedBitmap(picture, place)};
    // The result is just the upper part, which lies within `place`. Both layers therefore cover it
    // completely, as MergeOver requires. Blending still counts its rows from the top of the whole
    // picture, so it gives the same as a full merge. The background colour stays empty because
    // MergeOver doesn't use it.
    const TRowMerger::TLayers layers{
        lower.Look, upper.Look, TAlphaTables(lower), TAlphaTables(upper), upper.Operation,
        {},         part,       place.Top,           upper.Scale};
    RunInBands(part.Width(), part.Height(), [&](int, int first, int end) {
        TRowMerger merger(layers);
        // Takes the alpha values if the picture has no alpha channel. They are dropped, since an
        // opaque picture stays opaque whatever is laid over it.
        std::vector<uint8_t> opaque(size_t(part.Width()));
        const int column = part.Left - place.Left;
        for (int y = part.Top + first; y < part.Top + end; ++y)
            merger.MergeOver(y, picture.Row<TRGB>(y - place.Top) + column,
                             alpha ? alpha->Scanline(y - place.Top) + column : opaque.data());
    });
    picture.Changed();
    return true;
}

void TakeWhatIsSaidOf(TPXLayer& lowest, const TRect& covered, TPXBitmap& merged) {
    // Pictures that are added later are converted to this profile.
    if (const TPXICC* const profile = DocumentProfileOf(lowest))
        merged.ColorProfile().Assign(*profile);
    const TPXBitmap* const picture = lowest.Kind() == pxlkImage ? lowest.Bitmap() : nullptr;
    if (!picture)
        return;
    TPXTurns turns = picture->Turns();
    // Only quarter turns can be noted, so other angles are rounded to the nearest one: 100 degrees
    // count as one turn and 40 as none.
    turns.Turn(int(std::lround(lowest.Rotate() / 90)));
    if (lowest.Flip() != fdNone)
        turns.Mirror(lowest.Flip());
    turns.Place *= lowest.OntoPicture();
    // Moves the picture to where it lies in the merged one. If the result starts at column -20,
    // the offset is 20.
    turns.PutOnCanvas({-covered.Left, -covered.Top}, {covered.Width(), covered.Height()});
    merged.SetTurns(turns);
}

// Returns the scale at which layers that cover `all` are merged for a thumbnail. They are drawn with up to
// four times as many pixels as the thumbnail has on each side, so that small things look right, but with
// fewer if there are hundreds of large ones.
static double ScaleForThumbnail(std::span<const TMaskedLayer> layers, const TRect& all, TSize thumbnail) {
    constexpr double Finest = 4, ManyPixels = 50e6;
    // Starts at 1 so that the division below is defined even if no layer meets the box.
    double pixels = 1;
    for (const TMaskedLayer& each : layers)
        pixels += double(Intersection(CoveredRect(*each.Layer), all).Area());
    const double own =
        std::min(double(thumbnail.Width) / all.Width(), double(thumbnail.Height) / all.Height());
    // For a box of 4000 by 3000 and a thumbnail of 200 by 150, `own` is 0.05. One layer of that
    // size is merged at the finest scale, 0.2. With 400 of them the root gives about 0.1, which
    // keeps the sum near ManyPixels. The scale doesn't fall below the thumbnail's own unless that
    // exceeds 1, as pictures aren't enlarged.
    return std::min(std::clamp(std::sqrt(ManyPixels / pixels), own, Finest * own), 1.0);
}

// `layers` must not be empty and is ordered from the bottom up. If the first one is the
// background, the others are cropped to the document. Otherwise the result is cut to what the
// layers cover.
std::unique_ptr<TPXImageLayer> MergedLayer(TPXLayerHost* owner, std::span<const TMaskedLayer> layers,
                                           bool firstIsBackground, const TMergeSettings& settings,
                                           const std::function<void(int)>& onProgress) {
    TPXLayer& first = *layers.front().Layer;
    std::optional<TRect> background;
    double stored = 0;
    if (firstIsBackground) {
        background = CroppingRect(first);
    } else if (first.Owner()) {
        const TPXLayer& picture = first.Owner()->GetLayer(0);
        background = CroppingRect(picture);
        stored = StoredPixels(picture); // figures may be as large as what they lie on
    }

    TMergeSettings how = settings;
    // Cropping every layer is asked for only together with the background. Without it, layers are
    // cropped by their own setting.
    how.Cropped = settings.Cropped && firstIsBackground;
    how.Colors = DocumentColorsOf(first);

    // The picture has room for all layers from the start. Otherwise it would be copied each time that it
    // grows.
    TRect room = settings.Room;
    for (const TMaskedLayer& each : layers) {
        const bool isBackground = firstIsBackground && each.Layer == &first;
        room = BoxAround(room, isBackground ? CoveredRect(first)
                               : background ? CroppedRect(*each.Layer, *background, how.Cropped)
                                            : DrawnRect(*each.Layer));
        stored += StoredPixels(*each.Layer);
    }
    if (room.IsEmpty()) // all of them are cropped away
        room = Bounds(first.PosX(), first.PosY(), 1, 1);
    const double scale =
        settings.Thumbnail == TSize{} ? settings.Scale : ScaleForThumbnail(layers, room, settings.Thumbnail);
    if (scale != 1)
        how.Filter = PXGlobalSettings().DefaultResampleFilter();
    // From here on `room` is in pixels of the result, while `shown` keeps the box in pixels of the
    // document. Scaling back wouldn't always restore it: a width of 101 becomes 30 at scale 0.3,
    // and 30 becomes 100.
    const TRect shown = std::exchange(room, InResult(room, scale));
    CheckMergedArea(room, stored);
    TRect seen;
    const auto partOf = [&](const TMaskedLayer& layer) {
        const bool isBackground = firstIsBackground && layer.Layer == &first;
        TMergePart part =
            MergePartOf(layer, how, !isBackground, isBackground ? std::nullopt : background, scale);
        // An empty background becomes invisible but keeps its place, so the result still has the
        // size of the document.
        if (isBackground && IsEmptyBackground(first, layers.size() == 1))
            part.Opacity = 0;
        // The result ends with the document. Shadows beyond it aren't visible in the view either, and neither
        // is the extra row that a rotated picture may get.
        if (firstIsBackground)
            part.Look.Crop(Intersection(part.Look.Seen(), room));
        // Gathers what the layers really cover, which may be less than `room`. The crop after the
        // loop relies on it, so every part has to come through here.
        seen = BoxAround(seen, part.Look.Seen());
        return part;
    };
    TMergePart merged = partOf(layers.front());
    std::unique_ptr<TPXBitmap> bitmap;
    TRect place;
    // The new picture is finished before it replaces `bitmap`, because the lower part may still
    // show the old one.
    const auto layOver = [&](TMergePart lower, TMergePart upper) {
        auto both = std::make_unique<TPXBitmap>();
        place = MergeParts(std::move(lower), std::move(upper), settings.Background, *both, room);
        bitmap = std::move(both);
    };
    if (layers.size() == 1) // merged with nothing, to apply its opacity
        layOver({TPlacedBitmap(std::make_unique<TPXBitmap>(1, 1, clBlack, 0),
                               Bounds(merged.Look.Seen().Left, merged.Look.Seen().Top, 1, 1))},
                std::move(merged));
    for (size_t i = 1; i < layers.size(); ++i) {
        // Reports the share of layers that are done before each further one: four layers give 25,
        // 50 and 75. The end isn't reported.
        if (onProgress)
            onProgress(int(i * 100 / layers.size()));
        TMergePart upper = partOf(layers[i]);
        // The first pair makes a new picture with room for all layers. Later parts are normally
        // drawn into it, and only one that reaches beyond it causes another full merge.
        if (!bitmap || !MergeInto(*bitmap, place, upper))
            layOver(bitmap ? TMergePart{TPlacedBitmap(*bitmap, place)} : std::move(merged), std::move(upper));
    }
    // Crop takes the last column and row inclusively, hence the -1: a part from 10 to 30 in a
    // picture that starts at 10 ends with column 19.
    if (!firstIsBackground && !seen.IsEmpty() && seen != place) {
        bitmap->Crop(seen.Left - place.Left, seen.Top - place.Top, seen.Right - place.Left - 1,
                     seen.Bottom - place.Top - 1);
        place = seen;
    }
    bitmap->HasAlphaChannel(true); // removes an alpha channel that has become opaque
    const TRect covered = place == room ? shown : InResult(place, 1 / scale);
    TakeWhatIsSaidOf(first, covered, *bitmap);
    auto result = std::make_unique<TPXImageLayer>(owner, std::move(bitmap));
    // A result merged at another scale has fewer or more pixels than it covers, so it gets its
    // size in the document explicitly.
    const TSize stretched = scale != 1 ? TSize{covered.Width(), covered.Height()} : TSize();
    result->SetBounds(covered.Left, covered.Top, stretched.Width, stretched.Height);
    // The merged layer is cropped only if all its sources were. A single one that reaches beyond
    // the picture would otherwise lose its outer part.
    result->SetCropped(!firstIsBackground && std::ranges::all_of(layers, [](const TMaskedLayer& each) {
        return each.Layer->Cropped();
    }));
    result->SetLocked(first.Locked());
    result->SetVisibleBox(first.VisibleBox() && !firstIsBackground);
    result->SetSelectable(first.Selectable());
    return result;
}

TRect TPXLayer::MergeWithLayer(TPXLayer& upper, TPXLayer* mask, bool cropToLower, bool lowerIsNotBackground,
                               TColor backgroundColor, TResampleFilter filter, TPXBitmap& dest) {
    const TMergeSettings settings{
        .Filter = filter, .RotationFilter = pxrBilinear, .Colors = DocumentColorsOf(*this)};
    // Both parts are rendered whole, without a background to crop to. The upper one is cut below,
    // once the rectangle of the lower one is known.
    TMergePart below = MergePartOf({this}, settings, true, std::nullopt);
    TMergePart above = MergePartOf({&upper, mask}, settings, true, std::nullopt);
    if (IsEmptyBackground(*this))
        below.Opacity = 0;
    if (cropToLower || (upper.Cropped() && !lowerIsNotBackground))
        above.Look.Crop(below.Look.Rect());
    // Read before the parts are moved away. Their areas stand for the stored pixels, so this
    // throws mainly for layers that lie far apart: two of 1000 by 1000 in a box of 30000 by 10000
    // are refused.
    const TRect lowerSeen = below.Look.Seen(), upperSeen = above.Look.Seen();
    CheckMergedArea(BoxAround(lowerSeen, upperSeen), double(lowerSeen.Area()) + double(upperSeen.Area()));
    return MergeParts(std::move(below), std::move(above), backgroundColor, dest);
}

// Applies the mask to a plain white layer that fills the area, and returns the alpha that this
// leaves. Callers must expect null, which is returned if the look has no alpha channel.
std::unique_ptr<TPXBitmap> MaskOver(const TRect& area, TPXLayer& mask) {
    TPXImageLayer plain(nullptr, NewBitmap(area.Width(), area.Height(), px24RGB, clWhite));
    plain.SetBounds(area.Left, area.Top, 0, 0);
    const TPlacedBitmap seen = LookOf(plain, &mask, {1, 1}, {});
    return seen.Alpha() ? std::make_unique<TPXBitmap>(*seen.Alpha()) : nullptr;
}

// The joined mask replaces the bitmap of `mask`, and `other` is only read. The checks for kind and
// size come before the first change, so `mask` is unaffected if they throw.
void MergeMaskBitmaps(TPXLayer& mask, TPXLayer& other) {
    auto* image = dynamic_cast<TPXImageLayer*>(&mask);
    if (!image)
        throw EPXException(FormatPXError(pxerImageLayersOnly));
    const TRect both = BoxAround(CoveredRect(mask), CoveredRect(other));
    CheckMergedArea(both, double(mask.LayerRect().Area()) + double(other.LayerRect().Area()));
    const auto joined = NewBitmap(both.Width(), both.Height(), px8g, 0);
    // Each pixel takes the larger of the two values, so 80 and 200 give 200. Both masks must be
    // drawn before the image below gets its new bitmap, as one of them is that image.
    for (TPXLayer* each : {&mask, &other})
        if (const auto seen = MaskOver(both, *each))
            seen->MergeRectTo(*joined, 0, 0, 0, 0, both.Width(), both.Height(), pxmmMax);
    image->SetBitmapEx(*joined);
    // Rotation and flip are already part of the joined pixels, and would be applied twice if they
    // stayed.
    image->SetRotate(0);
    image->SetFlip(fdNone);
    image->SetBounds(both.Left, both.Top, 0, 0);
    image->Update(true);
}

}
