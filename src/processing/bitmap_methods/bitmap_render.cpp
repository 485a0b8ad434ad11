#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "processing/bitmap_methods/shown_part.h"
#include "processing/resample/resample_means.h"
#include "processing/resample/resampling.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

bool HasArea(const TPXRectangle& r) {
    return r.width > 0 && r.height > 0;
}

// One direction of a stretch: `DstSize` target pixels from `DstStart` on show `SrcSize` source pixels from
// `SrcStart` on.
struct TAxis {
    int DstStart, DstSize, SrcStart, SrcSize;

    double Ratio() const { return double(SrcSize) / DstSize; }
    // Calculates with whole numbers, as a rounded ratio could miss the first pixel of a block.
    int SourceOf(int dst) const {
        int64_t offset = int64_t(dst - DstStart) * SrcSize;
        return SrcStart + int(offset >= 0 ? offset / DstSize : -((-offset + DstSize - 1) / DstSize));
    }
    // Returns the first target pixel that shows source pixel `src` or a later one.
    int64_t TargetOf(int64_t src) const {
        int64_t offset = (src - SrcStart) * DstSize;
        return DstStart + (offset >= 0 ? (offset + SrcSize - 1) / SrcSize : -(-offset / SrcSize));
    }
};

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
    TInterval part{0, dstSize - 1};
    part.Limit(axis.DstStart, int64_t(axis.DstStart) + axis.DstSize - 1);
    part.Limit(axis.TargetOf(0), axis.TargetOf(srcSize) - 1);
    return part;
}

// Returns the source pixels for the interval, which shrinks where the caller's table leads out of the image.
std::vector<int> MakeTable(const TAxis& axis, TInterval& part, int srcSize, std::span<const int> given) {
    int givenStart = std::max(axis.DstStart, 0);
    if (!given.empty()) {
        part.Limit(givenStart, givenStart + int64_t(given.size()) - 1);
        while (!part.IsEmpty() && given[part.Last - givenStart] >= srcSize)
            --part.Last;
    }
    std::vector<int> table;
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

// Reduces a stretch to the piece that a filter resamples. Whole source pixels stay on the same target pixels
// wherever the piece begins, so that a picture doesn't tremble while it is scrolled.
void TakePiece(TAxis& axis, TInterval visible, int srcSize) {
    double ratio = axis.Ratio();
    int margin = int(std::ceil(3 * std::max(1.0, 1 / ratio))) + 1;
    TInterval src{axis.SourceOf(visible.First - margin), axis.SourceOf(visible.Last + margin)};
    src.Limit(std::max(axis.SrcStart, 0),
              std::min<int64_t>(int64_t(axis.SrcStart) + axis.SrcSize, srcSize) - 1);

    auto distanceToPixel = [&](int source) {
        double target = (source - axis.SrcStart) / ratio;
        return std::abs(target - std::nearbyint(target));
    };
    int best = src.First;
    for (int i = 1; i <= 16 && src.First - i >= std::max(axis.SrcStart, 0); ++i)
        if (distanceToPixel(src.First - i) < distanceToPixel(best) - 1e-9)
            best = src.First - i;
    int dstStart = axis.DstStart + int(std::nearbyint((best - axis.SrcStart) / ratio));
    int dstEnd = axis.DstStart + int(std::nearbyint((src.Last + 1 - axis.SrcStart) / ratio));
    axis = {dstStart, std::max(dstEnd - dstStart, 1), best, src.Last + 1 - best};
}

// Returns a rectangle for the resamplers, which read several rows at once and on several threads. It is a
// view if the rows are stored, and a copy if they are computed.
std::unique_ptr<const TPXBitmap> PieceOf(const TPXBitmap& image, const TRect& box) {
    if (image.IsVirtual())
        return std::make_unique<TPXBitmap>(image, box);
    auto view = std::make_unique<TPXVirtualClippedBitmap>(const_cast<TPXBitmap&>(image), box); // read only
    view->SetAlphaLocation(image.AlphaLocation());
    return view;
}

// Whether the filters keep the pixel format. They make px24RGB of others, where the image's settings would
// have another meaning.
bool KeepsFormatWhenScaled(const TPXBitmap& image) {
    return TPXPixelFormats{px24RGB, px8g, px16g}.Has(image.PixelFormat()) || image.AlphaLocation() == iaRGBA;
}

// Stretches the pixels of `box` as they are stored, with the alpha `channel` if there is one.
void StretchStored(const TPXBitmap& image, const TPXBitmap* channel, const TRect& box, TPXBitmap& scaled,
                   TResampleFilter filter, const TRect& part) {
    const auto alpha = channel ? PieceOf(*channel, box) : nullptr;
    const bool isMixed = MixesPixels(filter);
    if (image.AlphaLocation() == iaRGBA || (channel && !channel->Full() && isMixed)) {
        ResampleTranslucent(*PieceOf(image, box), alpha.get(), scaled, isMixed ? filter : rfWICFant, &part);
    } else {
        ResampleFiltered(*PieceOf(image, box), scaled, filter, &part);
        if (alpha)
            ResampleGray8(*alpha, *scaled.AlphaChannel(), filter, &part);
    }
}

}

TShownPart ShownPart(TSize picture, TSize target, const TPXRectangle& place, TResampleFilter filter) {
    const TPXRectangle whole{0, 0, picture.Width, picture.Height};
    TAxis columns = Columns(place, whole), rows = Rows(place, whole);
    const TInterval x = VisiblePart(columns, picture.Width, target.Width);
    const TInterval y = VisiblePart(rows, picture.Height, target.Height);
    if (x.IsEmpty() || y.IsEmpty())
        return {};
    if (filter == rfNone || TSize{place.width, place.height} == picture)
        return {place, {}, {x.First, y.First, x.Last - x.First + 1, y.Last - y.First + 1}, rfNone};
    TakePiece(columns, x, picture.Width);
    TakePiece(rows, y, picture.Height);
    return {place,
            {columns.SrcStart, rows.SrcStart, columns.SrcSize, rows.SrcSize},
            {columns.DstStart, rows.DstStart, columns.DstSize, rows.DstSize},
            filter};
}

std::unique_ptr<TPXBitmap> PixelsShown(const TPXBitmap& picture, const TShownPart& part, bool enableAlpha) {
    const auto& [place, from, to, filter] = part;
    const TPXBitmap* channel = enableAlpha ? picture.AlphaChannelOpt() : nullptr;
    auto shown = std::make_unique<TPXBitmap>(to.width, to.height, px24RGB);
    if (filter != rfNone) {
        const TRect box{from.x, from.y, from.x + from.width - 1, from.y + from.height - 1};
        StretchStored(picture, channel, box, *shown, filter, {0, 0, -1, -1});
    } else if (HasArea(to)) {
        const TPXRectangle whole{0, 0, picture.Width(), picture.Height()};
        TInterval x{to.x, to.x + to.width - 1}, y{to.y, to.y + to.height - 1};
        const std::vector<int> columns = MakeTable(Columns(place, whole), x, whole.width, {});
        const std::vector<int> rows = MakeTable(Rows(place, whole), y, whole.height, {});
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
    if (channel)
        shown->AlphaChannel()->SetFull(channel->Full());
    return shown;
}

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
    const TInterval visibleX = x, visibleY = y;
    if (options.UpdRect) {
        x.Limit(options.UpdRect->Left, options.UpdRect->Right);
        y.Limit(options.UpdRect->Top, options.UpdRect->Bottom);
    }
    if (x.IsEmpty() || y.IsEmpty())
        return;
    if (options.Filter != rfNone && (dst.width != src.width || dst.height != src.height)) {
        TakePiece(columns, visibleX, Width());
        TakePiece(rows, visibleY, Height());
        RenderFiltered(dest, {columns.DstStart, rows.DstStart, columns.DstSize, rows.DstSize},
                       {columns.SrcStart, rows.SrcStart, columns.SrcSize, rows.SrcSize}, options);
        return;
    }

    std::vector<int> columnTable = MakeTable(columns, x, Width(), options.XLUT);
    std::vector<int> rowTable = MakeTable(rows, y, Height(), options.YLUT);
    if (x.IsEmpty() || y.IsEmpty())
        return;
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
    dest.Changed();
}

// Copies the colours in which `src` is painted, before the colour map is applied, as px24RGB.
void TPXBitmap::CopyAsShown(const TPXRectangle& src, TPXBitmap& colors) const {
    if (!colors.Allocate(src.width, src.height, px24RGB))
        throw std::bad_alloc();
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
    const TRect srcBox{src.x, src.y, src.x + src.width - 1, src.y + src.height - 1};
    TRect part{0, 0, -1, -1};
    if (options.UpdRect) {
        part = *options.UpdRect;
        part.Offset(-dst.x, -dst.y);
    }
    const TPXPixelFormat format = PixelFormat();
    const bool hasAlphaInPixels = AlphaLocation() == iaRGBA;
    const bool usesChannel =
        options.EnableAlpha && !hasAlphaInPixels && HasAlphaChannel() && !AlphaChannelOpt()->Full();
    const bool keepsFormat = KeepsFormatWhenScaled(*this);
    const bool staysBilevel = options.Filter == rfProjectBW || options.Filter == rfProjectWB;
    const auto channel = usesChannel ? FittedAlphaChannel() : nullptr;
    const bool isTranslucent = !keepsFormat && channel && MixesPixels(options.Filter);

    TPXBitmap scaled(dst.width, dst.height,
                     keepsFormat                      ? format
                     : format == px1g && staysBilevel ? px1g
                                                      : px24RGB);
    if (keepsFormat) {
        StretchStored(*this, channel.get(), srcBox, scaled, options.Filter, part);
    } else if (isTranslucent) {
        TPXBitmap shown;
        CopyAsShown(src, shown);
        ResampleTranslucent(shown, PieceOf(*channel, srcBox).get(), scaled, options.Filter, &part);
    } else if (format != px1g) {
        const auto piece =
            format == px8p && options.Filter == rfFastLinear ? PieceOf(*this, srcBox) : nullptr;
        if (piece && CanTakeMeans(*piece, scaled)) {
            TakeMeans(*piece, scaled, NeededPart(scaled, &part));
        } else {
            TPXBitmap shown;
            CopyAsShown(src, shown);
            ResampleFiltered(shown, scaled, options.Filter, &part);
        }
    } else if (dst.width <= src.width && !usesChannel && !staysBilevel) {
        Resample1BitToGray24(*this, srcBox, scaled, &part);
    } else {
        TPXBitmap bits(src.width, src.height, px1g);
        CopyRectTo(bits, src.x, src.y, 0, 0, src.width, src.height);
        Resample1BitBitmap(bits, scaled, options.Filter);
    }
    if (channel && !keepsFormat && !isTranslucent)
        ResampleGray8(*PieceOf(*channel, srcBox), *scaled.AlphaChannel(), options.Filter, &part);
    if (channel) // the picture is translucent somewhere, though perhaps not in this part
        scaled.AlphaChannel()->SetFull(false);
    CarrySettings(scaled, src, keepsFormat);

    TPXRenderOptions drawing = options;
    drawing.Filter = rfNone;
    drawing.XLUT = drawing.YLUT = {};
    scaled.RenderToTPXBitmap(dest, dst, {0, 0, dst.width, dst.height}, drawing);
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
    int width = std::min(src.width, Width()), height = std::min(src.height, Height());
    RenderToTPXBitmap(dest, {x, y, width, height}, {src.x, src.y, width, height});
}

void TPXBitmap::DrawToTPXBitmap(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                                TResampleFilter filter) const {
    TPXRectangle inside = src;
    inside.width = std::min(src.width, Width() - src.x);
    inside.height = std::min(src.height, Height() - src.y);
    RenderToTPXBitmap(dest, dst, inside, {.Filter = filter});
}

void TPXBitmap::DrawToTPXBitmap(TPXBitmap& dest, int x, int y, int transparency,
                                TPXRenderOperation operation) const {
    RenderToTPXBitmap(dest, {x, y, Width(), Height()}, {0, 0, Width(), Height()},
                      {.Transparency = transparency, .RenderOperation = operation});
}

void TPXBitmap::StretchRectTo(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                              TResampleFilter filter, int transparency, double opacity) const {
    if (!HasArea(dst) || !HasArea(src))
        return;
    if (filter != rfNone && (dst.width != src.width || dst.height != src.height)) {
        const TRect box{src.x, src.y, src.x + src.width - 1, src.y + src.height - 1};
        if (src.x != 0 || src.y != 0 || !IsSize(src.width, src.height))
            return TPXBitmap(*this, box)
                .StretchRectTo(dest, dst, {0, 0, src.width, src.height}, filter, transparency, opacity);
        const bool keepsFormat = KeepsFormatWhenScaled(*this);
        const auto channel = AlphaLocation() == iaRGBA ? nullptr : FittedAlphaChannel();
        TPXBitmap scaled(dst.width, dst.height, keepsFormat ? PixelFormat() : px24RGB);
        if (keepsFormat) {
            StretchStored(*this, channel.get(), box, scaled, filter, {0, 0, -1, -1});
            if (channel)
                scaled.AlphaChannel()->SetFull(channel->Full());
        } else if (PixelFormat() == px1g) {
            ResampleBitmap(*this, scaled, filter);
        } else {
            TPXBitmap shown;
            CopyAsShown(src, shown);
            if (channel)
                shown.ReplaceAlphaChannel(std::make_unique<TPXBitmap>(*channel));
            ResampleBitmap(shown, scaled, filter);
        }
        CarrySettings(scaled, src, keepsFormat);
        scaled.StretchRectTo(dest, dst, {0, 0, dst.width, dst.height}, rfNone, transparency, opacity);
        return;
    }

    RenderToTPXBitmap(dest, dst, src, {.EnableAlpha = false});
    TAxis columns = Columns(dst, src), rows = Rows(dst, src);
    TInterval x = VisiblePart(columns, Width(), dest.Width());
    TInterval y = VisiblePart(rows, Height(), dest.Height());
    auto alphaOf = [&](int alpha) {
        return uint8_t(std::clamp(std::min(transparency, alpha) * opacity, 0.0, 255.0));
    };
    const bool hasAlphaInPixels = AlphaLocation() == iaRGBA;
    const auto channel = FittedAlphaChannel();
    if (!hasAlphaInPixels && (!channel || channel->Full())) {
        dest.AlphaFillRect(x.First, y.First, x.Last, y.Last, alphaOf(255));
        return;
    }
    const int64_t step = hasAlphaInPixels ? sizeof(TRGBA) : 1;
    TPXBitmap& target = *dest.AlphaChannel();
    for (int row = y.First; row <= y.Last; ++row) {
        const int sourceRow = rows.SourceOf(row);
        const uint8_t* from = hasAlphaInPixels ? &Row<TRGBA>(sourceRow)->a : channel->Scanline(sourceRow);
        uint8_t* to = target.Scanline(row);
        for (int column = x.First; column <= x.Last; ++column)
            to[column] = alphaOf(from[columns.SourceOf(column) * step]);
    }
    target.SyncFull();
    dest.Changed();
}

}
