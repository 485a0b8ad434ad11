/*
 * Paints a histogram into a bitmap, with optional count and level labels and a colour ramp below
 * the plot. DrawHistogram creates a drawing object that merges deep histograms into 256 levels and
 * asks HistogramLimit which count reaches the top. Its steps then shrink the plot through the
 * shared fLeft and fHeight, and the bars and lines are drawn into what is left. The resulting left
 * edge goes back to the caller, who needs it to relate columns to levels.
 */
#include "dialogs/colors/histogram_drawing.h"

#include <algorithm>

#include "foundation/colors/color_spaces.h"
#include "foundation/text/numbers.h"
#include "platform/graphics/bitmap.h"
#include "platform/graphics/canvas.h"

namespace pixolan {

namespace {

// Also the order of drawing: where components overlap, a later one covers an earlier one.
constexpr THistogramKindItem Components[] = {hkRed, hkGreen, hkBlue, hkGray, hkHue};

int64_t CountOf(const THistogramItem& item, THistogramKindItem component) {
    // Indexed by the value of the component, so the order must match the enumeration. The colours
    // in ColorAt depend on it too.
    const uint32_t counts[] = {item.R, item.G, item.B, item.Gray, item.Hue};
    return counts[component];
}

// Combines the entries of a 16-bit histogram, most of which would otherwise hold only a few pixels.
TPXHistogram InLevels(const TPXHistogram& histogram) {
    // With these sizes, entries 512 to 767 add up to level 2. Histograms of other sizes stay as
    // they are.
    constexpr size_t Deep = 65536, Levels = 256;
    if (histogram.size() != Deep)
        return histogram;
    TPXHistogram levels(Levels);
    for (size_t i = 0; i < Deep; ++i) {
        THistogramItem& level = levels[i * Levels / Deep];
        for (uint32_t THistogramItem::*count : {&THistogramItem::R, &THistogramItem::G, &THistogramItem::B,
                                                &THistogramItem::Gray, &THistogramItem::Hue})
            level.*count += histogram[i].*count;
    }
    return levels;
}

// Spreads the hues over the places: place 128 of 256 gives hue 180. `place` must stay below
// `places` to keep the hue under 360.
TRGB HueColor(int64_t place, int64_t places) {
    return HSVToTRGB({int(place * 360 / places), 99, 50});
}

// Each step takes its room from the plot, so their order matters.
class THistogramDrawing {
public:
    THistogramDrawing(TBitmap& bitmap, const TPXHistogram& histogram, const THistogramLook& look)
        : fBitmap(bitmap), fCanvas(bitmap.Canvas()), fEntries(std::ssize(histogram)),
          fLevels(InLevels(histogram)), fLook(look), fLimit(HistogramLimit(fLevels, look.Kind, look.Scale)),
          fHeight(bitmap.Height()) {}

    int Draw() {
        fCanvas.Brush().SetColor(fLook.Background);
        fCanvas.FillRect({0, 0, fBitmap.Width(), fBitmap.Height()});
        if (fLevels.empty())
            return 0;
        fCanvas.Brush().SetStyle(bsClear);
        // DrawCounts later changes the pen to the text colour. Without the vertical labels,
        // DrawLevels draws its axes in the background colour, so they do not show.
        fCanvas.Pen().SetColor(fLook.Background);
        fCanvas.Font() = fLook.Font;
        const int barHeight = FontHeight() * 6 / 5;
        // The bar's room is taken before the labels are placed, so that they end up above it. The
        // bar itself is drawn after them, because DrawCounts decides where its left edge is.
        if (fLook.CompBar)
            fHeight -= barHeight + 2;
        if (fLook.Labels.Has(hlVertical))
            DrawCounts();
        if (fLook.Labels.Has(hlHorizontal))
            DrawLevels();
        if (fLook.CompBar)
            DrawComponentBar(barHeight);
        // HeightOf divides by the limit or its logarithm, so an empty histogram must not get
        // further than this.
        if (fLimit == 0 || fHeight < 1)
            return fLeft;
        // Filled lines pass both tests: the fill is drawn first, then the line on top of it.
        if (fLook.Style != hsLines)
            EachComponent(&THistogramDrawing::DrawBars);
        if (fLook.Style != hsBars)
            EachComponent(&THistogramDrawing::DrawLine);
        return fLeft;
    }

private:
    int FontHeight() const { return std::abs(fLook.Font.Height()); }
    // Can be zero or negative when the count label is wider than the bitmap. The loops over the
    // columns then do nothing, and LevelAt, which divides by this, may only be called inside them.
    int Width() const { return fBitmap.Width() - fLeft; }
    int64_t LevelAt(int column) const { return column * std::ssize(fLevels) / Width(); }

    void DrawCounts() {
        const auto label = [&](int divisor) -> QString {
            // From 2000 on, the label at half height also reaches at least 1k. A limit of 24000
            // gives 24 at the top and 12 in the middle, each followed by the k.
            if (fLook.TruncateLabels && fLimit >= 2000)
                return FormatIntRounded(RoundCoordinate(fLimit / (1000.0 * divisor)), 0) + QLatin1Char('k');
            return FormatIntRounded(RoundCoordinate(double(fLimit / divisor)), 3);
        };
        if (fLimit > 0)
            fCanvas.TextOut(0, fHeight / 2 - fCanvas.TextHeight(label(2)) / 2, label(2));
        fCanvas.TextOut(0, 0, label(1));
        fCanvas.Pen().SetColor(fLook.Font.Color());
        fLeft = fCanvas.TextWidth(label(1)) + 4;
    }

    void DrawLevels() {
        const int y = fHeight - FontHeight() - 1;
        const QString last = QString::number(fEntries - 1);
        const int lastLeft = fBitmap.Width() - fCanvas.TextWidth(last);
        fCanvas.TextOut(lastLeft, y, last);
        // Leaves out labels for which long numbers leave no room.
        for (int quarter = 0, free = fLeft; quarter < 4; ++quarter) {
            // 256 entries give labels at 0, 64, 128 and 192, besides the last entry at the right
            // edge. Fewer than four entries make the step 0, and the repeated zeros are left out
            // because they begin before `free`.
            const int64_t level = quarter * (fEntries / 4);
            const QString label = QString::number(level);
            const int left = fLeft + RoundCoordinate(double(level) / fEntries * Width()),
                      right = left + fCanvas.TextWidth(label);
            if (left < free || right >= lastLeft)
                continue;
            fCanvas.TextOut(left, y, label);
            free = right + 1;
        }
        // Only now does the plot lose the room of the labels. The axes lie just outside it, in the
        // column before fLeft and the row fHeight.
        fHeight -= fCanvas.TextHeight(last) + 2;
        fCanvas.MoveTo(fLeft - 1, 0);
        fCanvas.LineTo(fLeft - 1, fHeight);
        fCanvas.LineTo(fBitmap.Width(), fHeight);
    }

    void DrawComponentBar(int height) {
        for (int i = 0; i < Width(); ++i) {
            // Rounding can reach 256 in a wide plot, for example in column 1023 of 1024, hence the
            // clamp to 255.
            const uint8_t level = ClampByte(RoundCoordinate(256.0 * i / Width()));
            const auto channel = [&](THistogramKindItem component) -> uint8_t {
                // Gray raises all three channels together. Red and green without gray give a ramp
                // from black to yellow.
                return fLook.Kind.Has(component) || fLook.Kind.Has(hkGray) ? level : 0;
            };
            const TRGB color = fLook.Kind == THistogramKind{hkHue}
                                   ? HueColor(i, Width())
                                   : CreateTRGB(channel(hkRed), channel(hkGreen), channel(hkBlue));
            FillColumn(i, fBitmap.Height() - height, fBitmap.Height(), color);
        }
    }

    void FillColumn(int column, int top, int bottom, TRGB color) {
        // Bars above the limit can begin above the picture, so the top is cut off here. The column
        // and the bottom are not checked and must lie within the bitmap, whose rows are written
        // directly as 24-bit pixels.
        for (int y = std::max(top, 0); y < bottom; ++y)
            reinterpret_cast<TRGB*>(fBitmap.ScanLine(y))[fLeft + column] = color;
    }

    void EachComponent(void (THistogramDrawing::*draw)(THistogramKindItem)) {
        for (const THistogramKindItem component : Components)
            if (fLook.Kind.Has(component))
                (this->*draw)(component);
    }

    TColor ColorAt(int column, THistogramKindItem component) const {
        const TColor colors[] = {clRed, clGreen, clBlue, fLook.GrayColor};
        return component == hkHue ? HueColor(LevelAt(column), std::ssize(fLevels)).ToColor()
                                  : colors[component];
    }

    // Returns the highest count in a column, so that no peak is lost.
    int64_t CountAt(int column, THistogramKindItem component) const {
        // With 256 levels in 128 columns, column 10 covers levels 20 and 21. In 512 columns it
        // begins and ends at level 5, and the maximum makes sure that this one level is read.
        const int64_t first = LevelAt(column), end = std::max(LevelAt(column + 1), first + 1);
        int64_t highest = 0;
        for (int64_t level = first; level < end; ++level)
            highest = std::max(highest, CountOf(fLevels[size_t(level)], component));
        return highest;
    }

    int HeightOf(int64_t count) const {
        // For a limit of 1000 and a height of 100, a count of 250 is 25 pixels high on a linear
        // scale and 80 on the logarithmic one. Adding 1 keeps the logarithm of an empty level at
        // 0.
        const double share = fLook.Scale == pxhsLogarithmic ? std::log(count + 1.0) / std::log(fLimit + 1.0)
                                                            : double(count) / fLimit;
        // Clipped columns end above the picture.
        return RoundCoordinate(std::min(share, 2.0) * fHeight);
    }

    void DrawBars(THistogramKindItem component) {
        for (int i = 0; i < Width(); ++i) {
            const int64_t count = CountAt(i, component);
            // Even the rarest level stays visible with one pixel.
            const int height = std::max(HeightOf(count), count > 0 ? 1 : 0);
            const TColor color = ColorAt(i, component);
            if (fLook.Style == hsBars)
                FillColumn(i, fHeight - height, fHeight, ColorToTRGB(color));
            else
                FillColumn(i, fHeight - height + 1, fHeight,
                           ColorToTRGB(AverageColors(color, fLook.Background)));
        }
    }

    void DrawLine(THistogramKindItem component) {
        fCanvas.MoveTo(fLeft, fHeight - 1);
        for (int i = 0; i < Width(); ++i) {
            fCanvas.Pen().SetColor(ColorAt(i, component));
            fCanvas.LineTo(fLeft + i, fHeight - HeightOf(CountAt(i, component)));
        }
    }

    TBitmap& fBitmap;
    TCanvas& fCanvas;
    const int64_t fEntries; // of the original histogram, for the labels
    const TPXHistogram fLevels;
    const THistogramLook& fLook;
    // Computed from fLevels and fLook in the constructor, so it must be declared after them.
    int64_t fLimit;
    int fLeft = 0; // the plot begins here and ends at the right edge
    int fHeight;   // it begins at the top
};

}

int64_t HistogramLimit(const TPXHistogram& histogram, THistogramKind kind, THistogramScale scale) {
    // Holds the highest count of each entry over the chosen components. It has at least four
    // elements, because the sort below needs them even for a shorter histogram.
    std::vector<int64_t> peaks(std::max<size_t>(histogram.size(), 4));
    int64_t total = 0, used = 0;
    for (const THistogramKindItem component : Components) {
        if (!kind.Has(component))
            continue;
        int64_t sum = 0, entries = 0;
        for (size_t i = 0; i < histogram.size(); ++i) {
            const int64_t count = CountOf(histogram[i], component);
            peaks[i] = std::max(peaks[i], count);
            sum += count;
            entries += count > 0;
        }
        total = std::max(total, sum);
        used = std::max(used, entries);
    }
    std::ranges::partial_sort(peaks, peaks.begin() + 4, std::greater());
    // A total of 0 has to return here, since both `total` and `used` are divisors below.
    if (scale != pxhsLinearClipped || total == 0)
        return peaks[0];
    // The smallest multiple of the mean, but at least three times, that includes the fourth highest entry.
    const int64_t multiple = std::max<int64_t>(3, (peaks[3] * used + total - 1) / total);
    // Take a total of 10000 in 100 used entries, a mean of 100, with a highest entry of 3000 and a
    // fourth highest of 320. The multiple is 4 and the limit 400.
    const int64_t limit = std::min(peaks[0], multiple * total / used);
    // Clipping must be worth it: if the highest entry exceeds the limit by less than 5% of the
    // total, nothing is clipped. In the example 3000 exceeds 400 by 26%, but a highest entry of
    // 700 would exceed it by only 3% and become the limit itself.
    return double(peaks[0] - limit) / total < 0.05 ? peaks[0] : limit;
}

int DrawHistogram(TBitmap& bitmap, const TPXHistogram& histogram, const THistogramLook& look) {
    return bitmap.Empty() ? 0 : THistogramDrawing(bitmap, histogram, look).Draw();
}

}
