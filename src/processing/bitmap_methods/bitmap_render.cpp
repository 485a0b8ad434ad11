/*
 * Draws a rectangle of a bitmap into a rectangle of a px24RGB bitmap, clipped, scaled and with
 * alpha. Both directions work alike: an axis describes the stretch, an interval the visible target
 * pixels, and a table names the source pixel for each of them. Copying without a filter passes
 * these tables straight to RenderSpan. With a filter, the visible part is first scaled into a
 * temporary bitmap, which then takes the unscaled way through the same entry method. StretchRectTo
 * differs in that it replaces the target's alpha instead of blending.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "processing/bitmap_methods/shown_part.h"
#include "processing/resample/resample_bilevel.h"
#include "processing/resample/resampling.h"
#include "processing/resample/stretched_part.h"
#include "processing/rows/allocation.h"

namespace pixolan {

namespace {

// TAxis divides by its sizes, so drawing methods turn away rectangles without area before they
// build one.
bool HasArea(const TPXRectangle& r) {
    return r.width > 0 && r.height > 0;
}

// One direction of a stretch: `DstSize` target pixels from `DstStart` on show `SrcSize` source pixels from
// `SrcStart` on.
struct TAxis {
    int DstStart, DstSize, SrcStart, SrcSize;

    // Calculates with whole numbers, as a rounded ratio could miss the first pixel of a block.
    int SourceOf(int dst) const {
        // Rounds down on both sides of the start. If 10 target pixels show 5 source pixels, target
        // 3 shows 15 / 10 = 1, and target -1 shows -1. Plain division would round towards 0 and
        // return 0 there, a pixel too far right.
        int64_t offset = int64_t(dst - DstStart) * SrcSize;
        return SrcStart + int(offset >= 0 ? offset / DstSize : -((-offset + DstSize - 1) / DstSize));
    }
    // Returns the first target pixel that shows source pixel `src` or a later one.
    int64_t TargetOf(int64_t src) const {
        // Rounds up, as the counterpart of SourceOf. In the same example source pixel 1 begins at
        // target 2. When reducing 10 pixels to 4, source pixel 1 isn't shown itself, and the
        // result is target 1, which shows pixel 2.
        int64_t offset = (src - SrcStart) * DstSize;
        return DstStart + (offset >= 0 ? (offset + SrcSize - 1) / SrcSize : -(-offset / SrcSize));
    }
};

// A range of target pixels. Limit can make it smaller but not larger, so limits may be applied in
// any order.
struct TInterval {
    int First, Last; // included
    bool IsEmpty() const { return Last < First; }
    void Limit(int64_t first, int64_t last) {
        First = int(std::max<int64_t>(First, first));
        Last = int(std::min<int64_t>(Last, last));
    }
};

// Returns the target pixels that lie in the target and show a pixel of the source.
TInterval VisiblePart(const TAxis& axis, int srcSize, int dstSize) {
    // For a target 100 wide and a source of 10 pixels stretched to 20 from -5 on, the limits are 0
    // to 99, -5 to 14 and again -5 to 14, which leaves 0 to 14. The third limit matters if the
    // source rectangle reaches beyond the image.
    TInterval part{0, dstSize - 1};
    part.Limit(axis.DstStart, int64_t(axis.DstStart) + axis.DstSize - 1);
    part.Limit(axis.TargetOf(0), axis.TargetOf(srcSize) - 1);
    return part;
}

// Returns the source pixels for the interval, which shrinks where the caller's table leads out of the image.
std::vector<int> MakeTable(const TAxis& axis, TInterval& part, int srcSize, std::span<const int> given) {
    // A given table begins at the first stretched pixel that isn't left of the target, so a start
    // of -5 still means entry 0 for pixel 0.
    int givenStart = std::max(axis.DstStart, 0);
    if (!given.empty()) {
        part.Limit(givenStart, givenStart + int64_t(given.size()) - 1);
        // Entries beyond the image are dropped at the end of the table. Elsewhere they are clamped
        // to the edge below. As `part` belongs to the caller and may become empty here, it has to
        // be checked again after this call.
        while (!part.IsEmpty() && given[part.Last - givenStart] >= srcSize)
            --part.Last;
    }
    std::vector<int> table;
    // Entry 0 of the result belongs to `part.First` and not to the start of the stretch.
    for (int i = part.First; i <= part.Last; ++i)
        table.push_back(std::clamp(given.empty() ? axis.SourceOf(i) : given[i - givenStart], 0, srcSize - 1));
    return table;
}

TAxis Columns(const TPXRectangle& dst, const TPXRectangle& src) {
    return {dst.x, dst.width, src.x, src.width};
}
TAxis Rows(const TPXRectangle& dst, const TPXRectangle& src) {
    return {dst.y, dst.height, src.y, src.height};
}

// Leaves out what the source doesn't have.
void CutToSource(TAxis& axis, int srcSize) {
    // Take 10 source pixels from -2 on, shown on 20 target pixels from 0 on, in an image 6 wide.
    // Source pixels 0 to 5 remain, and the target becomes 12 pixels from 4 on, so the scale is
    // still 2.
    const int first = std::max(axis.SrcStart, 0);
    const int end = int(std::min<int64_t>(int64_t(axis.SrcStart) + axis.SrcSize, srcSize));
    if (first == axis.SrcStart && end == axis.SrcStart + axis.SrcSize)
        return;
    // Both ends come from the old values of the axis, so they are calculated before it is
    // overwritten.
    const int dstStart = int(axis.TargetOf(first));
    axis = {dstStart, int(axis.TargetOf(end)) - dstStart, first, end - first};
}

// Returns a rectangle for the resamplers, which read several rows at once and on several threads. It is a
// view if the rows are stored, and a copy if they are computed.
std::unique_ptr<const TPXBitmap> PieceOf(const TPXBitmap& image, const TPXRectangle& part) {
    // The box includes its right and bottom, hence the - 1.
    const TRect box{part.x, part.y, part.x + part.width - 1, part.y + part.height - 1};
    if (image.IsVirtual())
        return std::make_unique<TPXBitmap>(image, box);
    auto view = std::make_unique<TPXVirtualClippedBitmap>(const_cast<TPXBitmap&>(image), box); // read only
    view->SetAlphaLocation(image.AlphaLocation());
    return view;
}

}

TShownPart ShownPart(TSize picture, TSize target, const TPXRectangle& place, TResampleFilter filter) {
    const TPXRectangle whole{0, 0, picture.Width, picture.Height};
    const TInterval x = VisiblePart(Columns(place, whole), picture.Width, target.Width);
    const TInterval y = VisiblePart(Rows(place, whole), picture.Height, target.Height);
    if (x.IsEmpty() || y.IsEmpty())
        return {};
    // The third rectangle is the visible part in coordinates of the target. If the place is as
    // large as the picture there is nothing to mix, so the filter is dropped.
    return {place,
            whole,
            {x.First, y.First, x.Last - x.First + 1, y.Last - y.First + 1},
            TSize{place.width, place.height} == picture ? rfNone : filter};
}

// Returns a px24RGB bitmap of the size of the visible part. The picture has to be px24RGB itself,
// since its rows are read as TRGB without a conversion. A full alpha channel is treated like none,
// which saves scaling it.
std::unique_ptr<TPXBitmap> PixelsShown(const TPXBitmap& picture, const TShownPart& part, bool enableAlpha) {
    const auto& [place, whole, to, filter] = part;
    const TPXBitmap* channel = enableAlpha ? picture.AlphaChannelOpt() : nullptr;
    if (channel && channel->Full())
        channel = nullptr;
    auto shown = std::make_unique<TPXBitmap>(to.width, to.height, px24RGB);
    if (HasArea(to) && MixesPixels(filter)) {
        // The position inside the stretched picture: if it is placed at -30, the target's column 0
        // shows its column 30. The resampler gets the full sizes along with it, so the part looks
        // as if cut from the whole.
        const int x = to.x - place.x, y = to.y - place.y;
        const TStretchedPart stretched({whole.width, whole.height}, {place.width, place.height},
                                       {x, y, x + to.width, y + to.height}, filter);
        const auto alpha = channel ? PieceOf(*channel, stretched.Needed()) : nullptr;
        stretched.DrawTo(*shown, *PieceOf(picture, stretched.Needed()), alpha.get());
    } else if (HasArea(to)) {
        TInterval x{to.x, to.x + to.width - 1}, y{to.y, to.y + to.height - 1};
        const std::vector<int> columns = MakeTable(Columns(place, whole), x, whole.width, {});
        const std::vector<int> rows = MakeTable(Rows(place, whole), y, whole.height, {});
        // Colours and alpha go through the same columns and so can't shift against each other.
        const auto take = [&](auto* target, const auto* source) {
            for (const int column : columns)
                *target++ = source[column];
        };
        for (int row = 0; row < to.height; ++row) {
            take(shown->Row<TRGB>(row), picture.Row<TRGB>(rows[row]));
            if (channel)
                take(shown->AlphaChannel()->Scanline(row), channel->Scanline(rows[row]));
        }
    }
    // The samples were written straight to the rows, which doesn't touch the flag. If it still
    // said full, the alpha would be ignored when drawing.
    if (channel)
        shown->AlphaChannel()->SetFull(false);
    return shown;
}

// Clips first and then chooses between copying by tables and scaling with a filter. The target has
// to be px24RGB, otherwise it throws. Rectangles without area or without a visible pixel do
// nothing, and the target isn't reported as changed.
void TPXBitmap::RenderToTPXBitmap(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                  const TPXRenderOptions& options) const {
    if (!HasArea(dst) || !HasArea(src))
        return;
    if (dest.PixelFormat() != px24RGB)
        throw EPXException("Dest bitmap must be px24RGB");
    if (IsEmpty() && !fIsVirtual)
        return;

    TAxis columns = Columns(dst, src), rows = Rows(dst, src);
    TInterval x = VisiblePart(columns, Width(), dest.Width());
    TInterval y = VisiblePart(rows, Height(), dest.Height());
    if (options.UpdRect) {
        x.Limit(options.UpdRect->Left, options.UpdRect->Right);
        y.Limit(options.UpdRect->Top, options.UpdRect->Bottom);
    }
    if (x.IsEmpty() || y.IsEmpty())
        return;
    const bool isCopied = options.Filter == rfNone || options.Filter == rfWICNearestNeighbor;
    // Filtering is needed if a size differs. The rectangles are cut to the image first, because
    // RenderFiltered expects a source inside it. The caller's tables have no effect on this way.
    if (!isCopied && (dst.width != src.width || dst.height != src.height)) {
        CutToSource(columns, Width());
        CutToSource(rows, Height());
        RenderFiltered(dest, {columns.DstStart, rows.DstStart, columns.DstSize, rows.DstSize},
                       {columns.SrcStart, rows.SrcStart, columns.SrcSize, rows.SrcSize}, options);
        return;
    }

    std::vector<int> columnTable = MakeTable(columns, x, Width(), options.XLUT);
    std::vector<int> rowTable = MakeTable(rows, y, Height(), options.YLUT);
    // The given tables may have shrunk the intervals to nothing, and RenderSpan would get empty
    // tables.
    if (x.IsEmpty() || y.IsEmpty())
        return;
    // A channel that is full changes nothing, so the drawing is done without alpha then.
    bool hasOwnAlpha = AlphaLocation() == iaRGBA || (AlphaChannelOpt() && !AlphaChannelOpt()->Full());
    try {
        RenderSpan({.Dest = dest,
                    .X1 = x.First,
                    .Y1 = y.First,
                    .X2 = x.Last,
                    .Y2 = y.Last,
                    .Columns = columnTable.data(),
                    .Rows = rowTable.data(),
                    .SolidBackground = options.SolidBackground,
                    .RenderOperation = options.RenderOperation,
                    .Transparency = options.Transparency,
                    .UseAlpha = options.EnableAlpha && hasOwnAlpha,
                    .Opacity = options.Opacity},
                   fColorMap);
    } catch (const std::exception&) {
        // A picture that can't be drawn must not keep the window from being painted.
    }
    // This also runs after an exception, as some rows may have been drawn by then.
    dest.Changed();
}

// Copies the colours in which `src` is painted, before the colour map is applied, as px24RGB.
void TPXBitmap::CopyAsShown(const TPXRectangle& src, TPXBitmap& colors) const {
    if (!colors.Allocate(src.width, src.height, px24RGB))
        throw std::bad_alloc();
    // The tables name each source pixel once: x 10 and width 3 give 10, 11, 12. Nothing is
    // clipped, so `src` has to lie inside the image. Alpha is off and the transparency is 255,
    // which keeps the colours free of what `colors` held before.
    std::vector<int> columns(src.width), rows(src.height);
    std::iota(columns.begin(), columns.end(), src.x);
    std::iota(rows.begin(), rows.end(), src.y);
    RenderSpan({.Dest = colors,
                .X1 = 0,
                .Y1 = 0,
                .X2 = src.width - 1,
                .Y2 = src.height - 1,
                .Columns = columns.data(),
                .Rows = rows.data(),
                .SolidBackground = false,
                .RenderOperation = pxlNormal,
                .Transparency = 255,
                .UseAlpha = false,
                .Opacity = 1},
               {});
}

// `src` lies inside the image.
void TPXBitmap::RenderFiltered(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                               const TPXRenderOptions& options) const {
    const TAxis columns = Columns(dst, src), rows = Rows(dst, src);
    TInterval x = VisiblePart(columns, Width(), dest.Width());
    TInterval y = VisiblePart(rows, Height(), dest.Height());
    // A mask of adjustments is stretched for what is visible, so that its edge stays where it is.
    if (options.UpdRect && !fAdjustmentsMask) {
        x.Limit(options.UpdRect->Left, options.UpdRect->Right);
        y.Limit(options.UpdRect->Top, options.UpdRect->Bottom);
    }
    const TPXRectangle to{x.First, y.First, x.Last - x.First + 1, y.Last - y.First + 1};
    const TSize stretchedSize{dst.width, dst.height};
    // The first visible pixel, counted from the corner of the stretched picture. Scaling starts
    // there, so a repaint of a small part costs little and fits the pixels around it.
    const TPoint corner{x.First - dst.x, y.First - dst.y};

    const TPXPixelFormat format = PixelFormat();
    const bool hasAlphaInPixels = AlphaLocation() == iaRGBA;
    // Alpha in the pixels takes precedence over a channel, and a full channel isn't worth scaling.
    const bool usesChannel =
        options.EnableAlpha && !hasAlphaInPixels && HasAlphaChannel() && !AlphaChannelOpt()->Full();
    const auto channel = usesChannel ? FittedAlphaChannel() : nullptr;
    // The projecting filters yield px1g, which has no room for alpha, and read stored rows. With a
    // channel, a virtual bitmap or another format, the general way below is taken.
    const bool isProjected = (options.Filter == rfProjectBW || options.Filter == rfProjectWB) && !channel &&
                             !IsVirtual() && (format == px1g || format == px24RGB);
    const bool isOfBits = format == px1g && !channel && !IsVirtual();
    const TStretch stretch{src, stretchedSize, corner};
    TPXBitmap scaled;
    bool isAsStored = false;
    if (isProjected) {
        AllocateBitmap(scaled, to.width, to.height, px1g);
        ProjectResample(*this, stretch, scaled, options.Filter == rfProjectWB);
    } else if (isOfBits && options.Filter == rfFastLinear && dst.width <= src.width) {
        // The means of single bits are fast, but some letters of a scan are paler than others.
        AllocateBitmap(scaled, to.width, to.height, px24RGB);
        Resample1BitToGray24(*this, stretch, scaled);
    } else if (isOfBits) {
        // The mean of black and white pixels is a grey, for which px8g suffices.
        AllocateBitmap(scaled, to.width, to.height, px8g);
        Resample1BitToGray8(*this, stretch, options.Filter, scaled);
    } else {
        const TStretchedPart part({src.width, src.height}, stretchedSize,
                                  {corner.X, corner.Y, corner.X + to.width, corner.Y + to.height},
                                  options.Filter);
        // The resampler counts from the corner of `src`: if that is at 100, its column 5 is column
        // 105 of the image. Colours and alpha are both cut with this rectangle and have to stay
        // aligned.
        TPXRectangle needed = part.Needed();
        needed.x += src.x;
        needed.y += src.y;
        // Inks take long to convert, and a reduced picture has fewer pixels.
        const bool isReduced = dst.width <= src.width && dst.height <= src.height;
        // Says whether the resampler gets the stored pixels or the colours as shown. Next to a
        // separate channel, px24RGB is the one format taken as stored. px8p depends on whether the
        // resampler takes palettes for this part.
        isAsStored = format == px24RGB || hasAlphaInPixels ||
                     (!channel && (format == px8g || format == px16g || (format == pxCMYK && isReduced) ||
                                   (format == px8p && part.TakesPalettes())));
        std::unique_ptr<const TPXBitmap> colors;
        if (isAsStored) {
            colors = PieceOf(*this, needed);
        } else {
            auto shown = std::make_unique<TPXBitmap>();
            CopyAsShown(needed, *shown);
            colors = std::move(shown);
        }
        // The mean of two palette colours is rarely in the palette, so px8p is scaled to px24RGB.
        // The other stored formats keep theirs.
        AllocateBitmap(scaled, to.width, to.height, isAsStored && format != px8p ? format : px24RGB);
        // The piece of the channel is a temporary that lives until the end of this statement,
        // which covers the whole of DrawTo.
        part.DrawTo(scaled, *colors, channel ? PieceOf(*channel, needed).get() : nullptr);
        // Its inks are still to be converted when the scaled part is drawn, and that needs the
        // profile.
        if (scaled.PixelFormat() == pxCMYK)
            scaled.fColorProfile = fColorProfile;
    }
    if (channel) // the picture is translucent somewhere, though perhaps not in this part
        scaled.AlphaChannel()->SetFull(false);
    // The source rectangle that the scaled part stands for. When 100 pixels are reduced to 50 and
    // targets 10 to 19 are visible, it begins at 20 and ends with 38, so it is 19 wide.
    const int left = columns.SourceOf(x.First), top = rows.SourceOf(y.First);
    CarrySettings(scaled, {left, top, columns.SourceOf(x.Last) + 1 - left, rows.SourceOf(y.Last) + 1 - top},
                  isAsStored);

    // The part already has its final size, so the call below copies it and can't come back here.
    // The tables were made for the original stretch and don't fit it. `UpdRect` stays, as it may
    // not have been applied yet.
    TPXRenderOptions drawing = options;
    drawing.Filter = rfNone;
    drawing.XLUT = drawing.YLUT = {};
    scaled.RenderToTPXBitmap(dest, to, {0, 0, to.width, to.height}, drawing);
}

void TPXBitmap::RenderToTPXBitmapEx(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                    bool enableAlpha, int transparency, TResampleFilter filter,
                                    TPXRenderOperation operation, double opacity) const {
    RenderToTPXBitmap(dest, dst, src,
                      {.EnableAlpha = enableAlpha,
                       .Transparency = transparency,
                       .Filter = filter,
                       .RenderOperation = operation,
                       .Opacity = opacity});
}

void TPXBitmap::DrawToTPXBitmap(TPXBitmap& dest, int x, int y) const {
    RenderToTPXBitmap(dest, {x, y, Width(), Height()}, {0, 0, Width(), Height()});
}

void TPXBitmap::DrawToTPXBitmap(TPXBitmap& dest, int x, int y, const TPXRectangle& src) const {
    // The position isn't considered here. From column 50 of an image 100 wide, a width of 80 stays
    // 80, and the later clipping draws the 50 columns that exist.
    int width = std::min(src.width, Width()), height = std::min(src.height, Height());
    RenderToTPXBitmap(dest, {x, y, width, height}, {src.x, src.y, width, height});
}

void TPXBitmap::DrawToTPXBitmap(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                TResampleFilter filter) const {
    TPXRectangle inside = src;
    // The source is cut but the target keeps its size, so the rest is stretched over all of `dst`:
    // from column 60 of 100, a width of 80 becomes 40. A start beyond the image gives no area, and
    // nothing is drawn.
    inside.width = std::min(src.width, Width() - src.x);
    inside.height = std::min(src.height, Height() - src.y);
    RenderToTPXBitmap(dest, dst, inside, {.Filter = filter});
}

void TPXBitmap::DrawToTPXBitmap(TPXBitmap& dest, int x, int y, int transparency,
                                TPXRenderOperation operation) const {
    RenderToTPXBitmap(dest, {x, y, Width(), Height()}, {0, 0, Width(), Height()},
                      {.Transparency = transparency, .RenderOperation = operation});
}

// Copies the colours unmixed and writes the resulting alpha to the target. If the sizes differ
// under a filter, it prepares a scaled bitmap and calls itself with that.
void TPXBitmap::StretchRectTo(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                              TResampleFilter filter, int transparency, double opacity) const {
    if (!HasArea(dst) || !HasArea(src))
        return;
    if (filter != rfNone && (dst.width != src.width || dst.height != src.height)) {
        // The resampler below takes the whole bitmap, so a part is cut out first and the call
        // repeated with a source from 0, 0 on.
        if (src.x != 0 || src.y != 0 || !IsSize(src.width, src.height))
            return TPXBitmap(*this, {src.x, src.y, src.x + src.width - 1, src.y + src.height - 1})
                .StretchRectTo(dest, dst, {0, 0, src.width, src.height}, filter, transparency, opacity);
        const bool keepsFormat =
            TPXPixelFormats{px24RGB, px8g, px16g}.Has(PixelFormat()) || AlphaLocation() == iaRGBA;
        TPXBitmap scaled(dst.width, dst.height, keepsFormat ? PixelFormat() : px24RGB);
        if (keepsFormat || PixelFormat() == px1g) {
            ResampleBitmap(*this, scaled, filter);
        } else {
            TPXBitmap shown;
            CopyAsShown(src, shown);
            // CopyAsShown leaves the alpha out, so a copy of the channel is attached to be scaled
            // along with the colours.
            if (const auto channel = FittedAlphaChannel())
                shown.ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*channel));
            ResampleBitmap(shown, scaled, filter);
        }
        CarrySettings(scaled, src, keepsFormat);
        // Source and target are now equal in size and the filter is rfNone, so this call goes
        // straight to the copying below.
        scaled.StretchRectTo(dest, dst, {0, 0, dst.width, dst.height}, rfNone, transparency, opacity);
        return;
    }

    // Alpha is off here because it goes into the target's alpha below. Blending as well would
    // apply it twice.
    RenderToTPXBitmap(dest, dst, src, {.EnableAlpha = false});
    TAxis columns = Columns(dst, src), rows = Rows(dst, src);
    TInterval x = VisiblePart(columns, Width(), dest.Width());
    TInterval y = VisiblePart(rows, Height(), dest.Height());
    // The transparency caps the alpha before the opacity scales it: 255 with a transparency of 200
    // and an opacity of 0.5 gives 100. Fractions are cut off, so 50.5 becomes 50.
    auto alphaOf = [&](int alpha) {
        return uint8_t(std::clamp(std::min(transparency, alpha) * opacity, 0.0, 255.0));
    };
    const bool hasAlphaInPixels = AlphaLocation() == iaRGBA;
    const auto channel = FittedAlphaChannel();
    // Without varying alpha, one value serves the whole rectangle.
    if (!hasAlphaInPixels && (!channel || channel->Full())) {
        dest.AlphaFillRect(x.First, y.First, x.Last, y.Last, alphaOf(255));
        return;
    }
    // The distance between two alpha samples in bytes. `from` points to the alpha of column 0, so
    // the same loop reads whole pixels and a channel.
    const int64_t step = hasAlphaInPixels ? sizeof(TRGBA) : 1;
    TPXBitmap& target = *dest.AlphaChannel();
    for (int row = y.First; row <= y.Last; ++row) {
        const int sourceRow = rows.SourceOf(row);
        const uint8_t* from = hasAlphaInPixels ? &Row<TRGBA>(sourceRow)->a : channel->Scanline(sourceRow);
        uint8_t* to = target.Scanline(row);
        for (int column = x.First; column <= x.Last; ++column)
            to[column] = alphaOf(from[columns.SourceOf(column) * step]);
    }
    // The samples were written straight to the rows, so the channel's flag has to be brought up to
    // date.
    target.SyncFull();
    dest.Changed();
}

}
