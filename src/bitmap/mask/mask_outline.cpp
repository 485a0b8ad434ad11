/*
 * Shows a rectangle of a mask stretched over a rectangle of a canvas or bitmap: as a dashed
 * outline, as a wash over what isn't selected, or by inverting what is. Each way checks the sizes
 * with IsShown, finds the visible part and has StretchMaskRect render it into fTmpBmp, with a byte
 * of 0 or 255 per pixel. That buffer belongs to the mask and holds the latest rendering only, so
 * it has to be used before the next one. Pixels are counted from the corner of destRect, the
 * buffer begins at the visible part, and TSide converts between shown pixels and mask pixels.
 */
#include <algorithm>

#include "bitmap/mask/mask.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/rectangles.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

namespace {

constexpr int Shift = 14;

// A side of a rectangle of the mask, stretched over `Shown` pixels.
struct TSide {
    int64_t Begin, Size; // in pixels of the mask
    int64_t Shown;
    int64_t Step; // from pixel to pixel, in 1/16384 of a mask pixel

    // A Step of at least 1 keeps LastShown and FirstShown from dividing by 0, however far the mask
    // is enlarged.
    TSide(int begin, int size, int shown)
        : Begin(begin), Size(size), Shown(shown),
          Step(std::max<int64_t>(int64_t(double(size) / shown * (1 << Shift)), 1)) {}

    // With 100 mask pixels shown over 200, Step is 8192, so pixel 5 shows mask pixel 5 * 8192 >>
    // 14 = 2.
    int64_t MaskAt(int64_t i) const { return Begin + (i * Step >> Shift); }
    // The last pixel that can show a mask pixel up to `last`.
    int LastShown(int last) const {
        // This is an upper limit. With 100 mask pixels over 200, mask pixel 9 gives 10 * 2 + 1 =
        // 21, though pixel 19 is the last to show it, so callers still look at the mask itself.
        // The result can be negative if `last` lies before Begin, which leaves the callers' loops
        // empty.
        return int(std::min((int64_t(last) - Begin + 1) * (1 << Shift) / Step + 1, Shown - 1));
    }
    int FirstShown(int first) const {
        // The clamp gives an existing pixel even when `first` lies outside the rectangle.
        return int(std::clamp<int64_t>((int64_t(first) - Begin) * (1 << Shift) / Step, 0, Shown - 1));
    }
};

// The sizes become divisors later, so a side of 0 must be turned away first.
bool IsShown(const TPXRectangle& destRect, const TPXRectangle& maskRect) {
    return destRect.width >= 1 && destRect.height >= 1 && maskRect.width >= 1 && maskRect.height >= 1;
}

// Returns the part of `destRect` that lies in `area`, counted from the left and top of `destRect`.
TRect VisiblePart(const TPXRectangle& destRect, const TRect& area) {
    // Right and Bottom of the result are one past the end, unlike X2 and Y2 of the mask's box.
    TRect part = Intersection(Bounds(destRect.x, destRect.y, destRect.width, destRect.height), area);
    part.Offset(-destRect.x, -destRect.y);
    return part;
}

}

bool TPXMask::StretchMaskRect(const TPXRectangle& destRect, const TPXRectangle& maskRect,
                              const TRect& visible) {
    if (visible.IsEmpty())
        return false;
    // Rows follow each other without padding, each visible.Width() bytes long. The callers rely on
    // this when they step from row to row.
    fTmpBmp.assign(size_t(visible.Area()), 0);

    // Nothing outside the box is selected.
    auto first = [](int start, int begin, int shown, int size, int visibleStart) {
        return std::max(int((int64_t(start) - begin) * shown / size), visibleStart);
    };
    auto last = [](int end, int begin, int shown, int size, int visibleEnd) {
        return std::min(int((int64_t(end) - begin + 1) * shown / size), visibleEnd - 1);
    };
    // If the box spans the mask columns 10 to 19 and 100 columns are shown over 200 pixels, this
    // gives the pixels 20 to 40. Pixel 40 is one too many, but it is looked up in the mask like
    // the others and comes out as not selected.
    int left = first(X1, maskRect.x, destRect.width, maskRect.width, visible.Left);
    int right = last(X2, maskRect.x, destRect.width, maskRect.width, visible.Right);
    int top = first(Y1, maskRect.y, destRect.height, maskRect.height, visible.Top);
    int bottom = last(Y2, maskRect.y, destRect.height, maskRect.height, visible.Bottom);

    TSide across(maskRect.x, maskRect.width, destRect.width),
        down(maskRect.y, maskRect.height, destRect.height);
    // The mask column behind a pixel is the same in each row, so it is worked out once.
    std::vector<int> columns;
    for (int x = left; x <= right; ++x)
        columns.push_back(int(std::clamp<int64_t>(across.MaskAt(x), 0, fWidth - 1)));
    // No mask row has the number -1, so the first row is always rendered from the mask.
    int previous = -1;
    for (int y = top; y <= bottom && !columns.empty(); ++y) {
        uint8_t* target = fTmpBmp.data() + int64_t(y - visible.Top) * visible.Width() + left - visible.Left;
        int maskRow = int(std::clamp<int64_t>(down.MaskAt(y), 0, fHeight - 1));
        if (maskRow == previous) {
            // When the mask is enlarged, several rows show the same mask row, and the row above
            // already has the result.
            std::copy_n(target - visible.Width(), columns.size(), target);
            continue;
        }
        const uint8_t* row = GetScanline(maskRow);
        for (size_t i = 0; i < columns.size(); ++i) {
            int x = columns[i];
            // Any alpha above 0 counts as selected, so soft edges are shown at their full extent.
            target[i] = (fBitsPerPixel == 8 ? row[x] != 0 : (row[x / 8] << (x % 8) & 0x80) != 0) ? 255 : 0;
        }
        previous = maskRow;
    }
    return true;
}

// The outline is as wide as the canvas's pen.
void TPXMask::DrawOutline(TCanvas& dest, const TPXRectangle& destRect, const TPXRectangle& maskRect,
                          int aniCounter, TColor color1, TColor color2, TRect* actualRect) {
    if (!IsShown(destRect, maskRect) || IsEmpty())
        return;
    TSide across(maskRect.x, maskRect.width, destRect.width),
        down(maskRect.y, maskRect.height, destRect.height);
    TRect drawn{across.FirstShown(X1), down.FirstShown(Y1), across.LastShown(X2), down.LastShown(Y2)};
    // Reports the place of the whole outline, one pixel further in on each side, before it is cut
    // down to the visible part.
    if (actualRect)
        *actualRect = {destRect.x + drawn.Left + 1, destRect.y + drawn.Top + 1, destRect.x + drawn.Right - 1,
                       destRect.y + drawn.Bottom - 1};

    // The outline at the edges of the visible part depends on the pixels around it.
    TRect area = dest.ClipRect();
    TRect part = VisiblePart(destRect, Inflated(area, 1));
    if (!StretchMaskRect(destRect, maskRect, part))
        return;
    drawn = {std::max(drawn.Left, part.Left), std::max(drawn.Top, part.Top),
             std::min(drawn.Right, part.Right - 1), std::min(drawn.Bottom, part.Bottom - 1)};

    // There is no outline where the mask goes on beyond what is shown.
    bool leftIsEdge = maskRect.x <= X1, topIsEdge = maskRect.y <= Y1;
    int lastColumn = across.LastShown(X2), lastRow = down.LastShown(Y2);
    // When 100 mask pixels are shrunk to 30, the last pixel shows mask pixel 96 and not 99.
    // Showing the full width therefore counts as reaching the edge, and likewise the full height
    // below.
    bool rightIsEdge = across.MaskAt(lastColumn) >= X2 || maskRect.width == fWidth;
    bool bottomIsEdge = down.MaskAt(lastRow) >= Y2 || maskRect.height == fHeight;

    const int width = part.Width(), thickness = std::max(dest.Pen().Width(), 1);
    std::vector<uint8_t> inside(size_t(width) + 2); // in all three rows, with one more pixel on each side
    std::vector<QPoint> points[2];
    for (int y = drawn.Top; y <= drawn.Bottom; ++y) {
        const uint8_t* row = fTmpBmp.data() + int64_t(y - part.Top) * width;
        // A row beyond the rendered part is taken to be like this one, so that the end of the
        // buffer doesn't look like an edge of the selection. The same is done for the columns
        // below.
        const uint8_t* above = y > part.Top ? row - width : row;
        const uint8_t* below = y + 1 < part.Bottom ? row + width : row;
        for (int i = 0; i < width; ++i)
            inside[size_t(i) + 1] = row[i] & above[i] & below[i];
        inside.front() = inside[1];
        inside.back() = inside[size_t(width)];
        const uint8_t* around = inside.data() + 1;
        for (int x = drawn.Left; x <= drawn.Right; ++x) {
            int i = x - part.Left;
            if (row[i] == 0)
                continue;
            // In the first and last column and row, the flags alone decide. Elsewhere a selected
            // pixel belongs to the outline if one of the eight around it isn't selected.
            bool isOutline = x == 0            ? leftIsEdge
                             : x == lastColumn ? rightIsEdge
                             : y == 0          ? topIsEdge
                             : y == lastRow    ? bottomIsEdge
                                               : !(around[i - 1] & around[i] & around[i + 1]);
            if (isOutline) {
                QPoint p(destRect.x + x, destRect.y + y);
                // Dashes are four pens long and run diagonally. With a thickness of 1 and a
                // counter of 0, pixels whose x + y is 0 to 3 get color2 and 4 to 7 get color1.
                // Raising aniCounter by one moves the dashes by one pen width.
                points[((p.x() + p.y()) / thickness + aniCounter) % 8 < 4].push_back(p);
            }
        }
    }
    const QRect painted(destRect.x + part.Left, destRect.y + part.Top, width, part.Height());
    // A dot of a wide pen covers pixels around its point, so the painted area is extended on each
    // side.
    const int more = thickness - 1;
    TPainting painting(dest, painted.adjusted(-more, -more, more, more));
    for (int i : {0, 1}) {
        painting->setPen(QPen(ToQColor(i == 0 ? color1 : color2), thickness));
        painting->drawPoints(points[i].data(), int(points[i].size()));
    }
}

void TPXMask::DrawOuter(TBitmap& dest, const TPXRectangle& destRect, const TPXRectangle& maskRect,
                        int alphaBlend, TColor color) {
    // Pixels are written directly as TRGB, so the bitmap must have 24 bits per pixel.
    if (!IsShown(destRect, maskRect) || IsEmpty() || dest.PixelFormat() != pf24bit)
        return;
    TRect part = VisiblePart(destRect, dest.Canvas().ClipRect());
    if (!StretchMaskRect(destRect, maskRect, part))
        return;
    // Marks only what belongs to the image.
    TSide across(maskRect.x, maskRect.width, destRect.width),
        down(maskRect.y, maskRect.height, destRect.height);
    TRect covered{std::max(across.FirstShown(0), part.Left), std::max(down.FirstShown(0), part.Top),
                  std::min(across.LastShown(fWidth - 1), part.Right - 1),
                  std::min(down.LastShown(fHeight - 1), part.Bottom - 1)};

    // An alphaBlend of -1 asks for a grey chequered pattern. Other values give the share of
    // `color`, with 0 for none and 255 for nothing else.
    constexpr int Pattern = -1;
    constexpr TRGB PatternGrey{97, 97, 97};
    double share = std::clamp(alphaBlend, 0, 255) / 255.0;
    TRGB wash = ColorToTRGB(color);
    // A channel has just 256 values, so each mix is computed once here and then looked up per
    // pixel.
    TRGB washed[256];
    for (int i = 0; i < 256; ++i) {
        // The conversion cuts off fractions. The small addend keeps a sum that should be whole
        // from falling to the number below, as with 0 and a channel of 255 at an alphaBlend of
        // 128, which make 128.
        auto mix = [&](uint8_t channel) { return uint8_t(i * (1 - share) + channel * share + 1e-9); };
        washed[i] = {mix(wash.b), mix(wash.g), mix(wash.r)};
    }

    for (int y = covered.Top; y <= covered.Bottom; ++y) {
        // Moved back by part.Left, so that the same x works for the buffer and for `pixels`.
        const uint8_t* selected = fTmpBmp.data() + int64_t(y - part.Top) * part.Width() - part.Left;
        TRGB* pixels = reinterpret_cast<TRGB*>(dest.ScanLine(destRect.y + y)) + destRect.x;
        for (int x = covered.Left; x <= covered.Right; ++x) {
            if (selected[x] != 0)
                continue;
            TRGB& pixel = pixels[x];
            if (alphaBlend != Pattern)
                pixel = {washed[pixel.b].b, washed[pixel.g].g, washed[pixel.r].r};
            else if ((x + y) % 2 == 0)
                pixel = PatternGrey;
        }
    }
}

void TPXMask::InvertCanvas(TCanvas& dest, const TPXRectangle& destRect, const TPXRectangle& maskRect) {
    if (!IsShown(destRect, maskRect) || IsEmpty() || fBitsPerPixel != 1)
        return;
    TRect part = VisiblePart(destRect, dest.ClipRect());
    if (!StretchMaskRect(destRect, maskRect, part))
        return;
    TBitmap selection;
    // The buffer has 255 where the mask is selected and 0 elsewhere. Combined by exclusive or, 0
    // leaves a pixel of the canvas as it is.
    selection.Wrap(fTmpBmp.data(), part.Width(), part.Height(), pf8bit, part.Width());
    // The canvas belongs to the caller, so its copy mode is put back afterwards.
    TCopyMode mode = dest.CopyMode();
    dest.SetCopyMode(cmSrcInvert);
    dest.Draw(destRect.x + part.Left, destRect.y + part.Top, selection);
    dest.SetCopyMode(mode);
}

}
