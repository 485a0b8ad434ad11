#include <algorithm>
#include <cmath>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxVirtualBitmaps.h"
#include "processing/resample/resampling.h"

namespace pixolan {

namespace {

bool HasArea(const TPXRectangle& r) {
    return r.width > 0 && r.height > 0;
}

// One direction of a stretch: `dstSize` target pixels from `dstStart` on show `srcSize` source pixels from
// `srcStart` on.
struct TAxis {
    int DstStart, DstSize, SrcStart, SrcSize;

    double Ratio() const { return double(SrcSize) / DstSize; }
    // Exact where the ratio is: a rounded ratio could miss the first pixel of a block.
    int SourceOf(int dst) const {
        int64_t offset = int64_t(dst - DstStart) * SrcSize;
        return SrcStart + int(offset >= 0 ? offset / DstSize : -((-offset + DstSize - 1) / DstSize));
    }
    // The first target pixel that shows source pixel `src` or a later one.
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

// The target pixels that lie in the target and show a pixel of the source.
TInterval VisiblePart(const TAxis& axis, int srcSize, int dstSize) {
    TInterval part{0, dstSize - 1};
    part.Limit(axis.DstStart, int64_t(axis.DstStart) + axis.DstSize - 1);
    part.Limit(axis.TargetOf(0), axis.TargetOf(srcSize) - 1);
    return part;
}

// Source pixels for the interval, which shrinks where the caller's table leads out of the image.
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

// For a filter: the piece of the stretch that is resampled. Whole source pixels stay on the same target
// pixels wherever the piece begins, so that a picture does not tremble while it is scrolled.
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
    if (x.IsEmpty() || y.IsEmpty())
        return;
    if (options.Filter != rfNone && (dst.width != src.width || dst.height != src.height)) {
        TakePiece(columns, x, Width());
        TakePiece(rows, y, Height());
        RenderFiltered(dest, {columns.DstStart, rows.DstStart, columns.DstSize, rows.DstSize},
                       {columns.SrcStart, rows.SrcStart, columns.SrcSize, rows.SrcSize}, options);
        return;
    }

    if (options.UpdRect) {
        x.Limit(options.UpdRect->Left, options.UpdRect->Right);
        y.Limit(options.UpdRect->Top, options.UpdRect->Bottom);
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
                    .Opacity = options.Opacity});
    } catch (const std::exception&) {
        // A picture that cannot be drawn must not keep the window from being painted.
    }
    dest.Changed();
}

// `src` lies inside the image.
void TPXBitmap::RenderFiltered(TPXBitmap& dest, const TPXRectangle& dst, const TPXRectangle& src,
                               const TPXRenderOptions& options) const {
    TPXRenderOptions drawing = options;
    drawing.Filter = rfNone;
    drawing.XLUT = drawing.YLUT = {};
    TRect srcBox{src.x, src.y, src.x + src.width - 1, src.y + src.height - 1};
    bool isBilevel = PixelFormat() == px1g;
    bool staysBilevel = options.Filter == rfProjectBW || options.Filter == rfProjectWB;
    bool usesAlpha = options.EnableAlpha && HasAlphaChannel() && AlphaLocation() != iaRGBA;

    TPXBitmap scaled;
    if (isBilevel && dst.width <= src.width && !usesAlpha && !staysBilevel) {
        scaled.Allocate(dst.width, dst.height, px24RGB);
        Resample1BitToGray24(*this, srcBox, scaled);
        scaled.RenderToTPXBitmap(dest, dst, {0, 0, dst.width, dst.height}, drawing);
        return;
    }

    TRect part{0, 0, -1, -1};
    if (options.UpdRect) {
        part = *options.UpdRect;
        part.Offset(-dst.x, -dst.y);
    }
    TPXVirtualClippedBitmap view(const_cast<TPXBitmap&>(*this), srcBox); // read only
    if (isBilevel) {
        TPXBitmap copy(src.width, src.height, px1g);
        CopyRectTo(copy, src.x, src.y, 0, 0, src.width, src.height);
        scaled.Allocate(dst.width, dst.height, staysBilevel ? px1g : px24RGB);
        Resample1BitBitmap(copy, scaled, options.Filter);
    } else {
        scaled.Allocate(dst.width, dst.height, PixelFormat());
        ResampleFiltered(view, scaled, AlphaLocation() == iaRGBA ? rfWICFant : options.Filter, nullptr,
                         &part);
        scaled.SetAlphaLocation(AlphaLocation());
    }
    if (usesAlpha) {
        ResampleGray8(*view.AlphaChannel(), *scaled.AlphaChannel(), options.Filter, &part);
        scaled.AlphaChannel()->SetFull(AlphaChannelOpt()->Full());
    }

    bool isAdjusted = true;
    if (fAdjustmentsMask && !fAdjustmentsMask->IsEmpty()) {
        TPXMask mask;
        mask.Assign(fAdjustmentsMask.get());
        mask.TranslateBitmap(-src.x, -src.y, true);
        mask.Resize(src.width, src.height);
        scaled.fAdjustmentsMask = mask.CreateResampledMask(dst.width, dst.height);
        isAdjusted = !scaled.fAdjustmentsMask->IsEmpty();
    }
    if (isAdjusted) {
        scaled.fChannelOffset = fChannelOffset;
        scaled.fEnableChannelOffset = fEnableChannelOffset;
        scaled.fContrast = fContrast;
        scaled.fBlackValue = fBlackValue;
        scaled.fWhiteValue = fWhiteValue;
        scaled.fColorMap = fColorMap;
    }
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
        TPXBitmap piece(src.width, src.height, PixelFormat());
        CopyRectTo(piece, src.x, src.y, 0, 0, src.width, src.height, true);
        TPXBitmap scaled(dst.width, dst.height, px24RGB);
        ResampleBitmap(piece, scaled, filter);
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
    const TPXBitmap* channel = AlphaChannelOpt();
    if (!channel || channel->Full()) {
        dest.AlphaFillRect(x.First, y.First, x.Last, y.Last, alphaOf(255));
        return;
    }
    channel = &channel->GetAtSize(Width(), Height(), px8g);
    TPXBitmap& target = *dest.AlphaChannel();
    for (int row = y.First; row <= y.Last; ++row) {
        const uint8_t* from = channel->Scanline(rows.SourceOf(row));
        uint8_t* to = target.Scanline(row);
        for (int column = x.First; column <= x.Last; ++column)
            to[column] = alphaOf(from[columns.SourceOf(column)]);
    }
    target.SyncFull();
    dest.Changed();
}

}
