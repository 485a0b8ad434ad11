#include "io/printing/picture_drawing.h"

#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "foundation/tasks/progress.h"
#include "platform/desktop/printer.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

bool IsGreyOrColored(const uint8_t* pixel) {
    const int sum = pixel[0] + pixel[1] + pixel[2];
    return sum > 0 && sum < 3 * 255;
}

bool IsBlackAndWhite(const TBitmap& bitmap) {
    for (int y = 0; y < bitmap.Height(); ++y) {
        const uint8_t* row = bitmap.ScanLine(y);
        for (int x = 0; x < bitmap.Width(); ++x)
            if (IsGreyOrColored(row + 3 * x))
                return false;
    }
    return true;
}

// Whether areas of greys or colours make up most of what lies on a white or black page. Letters and lines
// have an edge towards the page nearly everywhere. The noise of a scanner makes no areas on white paper,
// while that of a camera does in the night.
bool ShowsPhotographs(const TBitmap& sample) {
    constexpr int Side = 3; // of the squares whose corners are compared
    constexpr int White = 3 * 255, MostNoise = 3 * 32;
    constexpr int Paper = 3 * 247; // noise leaves few of its pixels quite white
    int64_t areas = 0, edges = 0;
    for (int y = Side; y < sample.Height(); ++y) {
        const uint8_t *pixel = sample.ScanLine(y), *above = sample.ScanLine(y - Side);
        for (int x = Side; x < sample.Width(); ++x, pixel += 3, above += 3) {
            const auto sum = [](const uint8_t* corner) { return corner[0] + corner[1] + corner[2]; };
            const auto [darkest, lightest] =
                std::minmax({sum(pixel), sum(pixel + 3 * Side), sum(above), sum(above + 3 * Side)});
            if ((darkest == 0 || lightest >= Paper) && lightest - darkest > MostNoise)
                ++edges;
            else
                areas += lightest > 0 && darkest < White - MostNoise;
        }
    }
    return areas > 2 * edges;
}

struct TPrintedForm {
    TSize Pixels; // of the whole picture, at least one for each dot of the canvas
    TResampleFilter Filter;
};

// Decides with which pixels a picture is drawn. Photographs get one for each dot, also on a white page or in
// a black frame. On paper, scans and drawings in black and white keep their own: printers turn the grey edges
// of reduced letters into a raster.
TPrintedForm FormOf(const TPXBitmap& picture, TSize dots, bool isOnPaper, TResampleFilter filter) {
    constexpr int SampleSide = 1000;
    TBitmap sample(std::min(picture.Width(), SampleSide), std::min(picture.Height(), SampleSide), pf24bit);
    picture.RenderToCanvas(sample.Canvas(), Bounds(0, 0, sample.Width(), sample.Height()));
    const bool isBlackAndWhite = IsBlackAndWhite(sample);
    const bool keepsPixels = isOnPaper && !ShowsPhotographs(sample);

    const auto pixelsAlong = [&](int own, int dotCount) {
        constexpr int64_t MostPixelsOfDot = 4;
        if (!keepsPixels)
            return dotCount;
        if (own < dotCount) // lines of equal width stay equal in a multiple of the own pixels
            return isBlackAndWhite ? (dotCount + own - 1) / own * own : dotCount;
        // One dot more, as their number was rounded down
        return own <= (dotCount + 1) * MostPixelsOfDot ? own : 2 * dotCount;
    };
    const TSize pixels{pixelsAlong(picture.Width(), dots.Width), pixelsAlong(picture.Height(), dots.Height)};
    // An icon that fills a page should show its pixels, too.
    const int64_t leastZoom = isBlackAndWhite ? 1 : 64;
    const bool showsPixels =
        pixels.Width >= picture.Width() * leastZoom && pixels.Height >= picture.Height() * leastZoom;
    return {pixels, showsPixels ? rfNone : filter};
}

}

void DrawPicture(TCanvas& canvas, double dpi, const TRect& box, const TPXBitmap& picture,
                 TResampleFilter filter, double gammaCorrection) {
    const TRect seen = Intersection(box, canvas.ClipRect());
    if (picture.IsEmpty() || seen.IsEmpty())
        return;
    const TPrintedForm form =
        FormOf(picture, {box.Width(), box.Height()}, TPrinter::OfCanvas(canvas), filter);
    WriteDebugLog(form.Filter != rfNone
                      ? "TPixolanIO.PrintImagePosEx: calling RenderToCanvas with subsampling filter"
                      : "TPixolanIO.PrintImagePosEx: calling RenderToCanvas without subsampling filter");

    // Only the visible part is drawn, in strips, as a page can have many more pixels than a screen.
    const double pixelsPerColumn = double(form.Pixels.Width) / box.Width(),
                 pixelsPerRow = double(form.Pixels.Height) / box.Height();
    const auto columnAt = [&](int x) { return RoundCoordinate((x - box.Left) * pixelsPerColumn); };
    const auto rowAt = [&](int y) { return RoundCoordinate((y - box.Top) * pixelsPerRow); };
    const int left = columnAt(seen.Left), width = columnAt(seen.Right) - left;
    constexpr double MaxStripSize = 40 << 20;
    // Otherwise PDF viewers show the page between the strips. In a thumbnail, a pixel can be a tenth of an
    // inch.
    const int overlap = RoundCoordinate(dpi / 10);
    const int stripHeight =
        int(std::clamp(MaxStripSize / (3.0 * width * pixelsPerRow), 1.0, double(seen.Height())));
    for (int y = seen.Top; y < seen.Bottom; y += stripHeight) {
        const int begin = std::max(y - overlap, seen.Top), end = std::min(y + stripHeight, seen.Bottom);
        const int top = rowAt(begin);
        TBitmap strip(width, rowAt(end) - top, pf24bit);
        picture.RenderToCanvas(strip.Canvas(), Bounds(-left, -top, form.Pixels.Width, form.Pixels.Height),
                               form.Filter, gammaCorrection);
        if (IsBlackAndWhite(strip))
            strip.SetPixelFormat(pf1bit); // so that PDF files stay small
        canvas.StretchDraw({seen.Left, begin, seen.Right, end}, strip);
    }
}

}
