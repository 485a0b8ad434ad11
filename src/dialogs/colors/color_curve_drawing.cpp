/*
 * Draws the curve control in layers. DrawBackground prepares fBackground with the histogram, the
 * guidelines and the frames; DrawCurve copies it to fPicture and adds the curve and its points;
 * Paint copies that to the screen and puts the cursor sight on top. A change of the curve thus
 * needs no new background, and a mouse move no new picture. LevelsToPixel and PixelToLevels
 * convert between levels of 0 to 255 and client pixels, both relative to PlotFrame.
 */
#include "bitmap/pxgdiplus.h"
#include "dialogs/pxxColorCurve.h"
#include "foundation/colors/color_spaces.h"

namespace pixolan {

namespace {

void Line(TCanvas& canvas, TPoint from, TPoint to) {
    canvas.MoveTo(from.X, from.Y);
    canvas.LineTo(to.X, to.Y);
}

void Frame(TCanvas& canvas, const TRect& rect, TColor color) {
    canvas.Pen().SetColor(color);
    canvas.Brush().SetStyle(bsClear);
    canvas.Rectangle(rect);
}

void Fill(TCanvas& canvas, const TRect& rect, TColor color) {
    canvas.Brush().SetColor(color);
    canvas.FillRect(rect);
}

// Integer levels turn a slope into steps. To smooth it, a point that continues in the last direction replaces
// the previous one.
void AppendSmoothed(std::vector<TPoint>& line, TPoint point) {
    if (line.size() >= 2) {
        const TPoint last = line.back(), before = line[line.size() - 2];
        const int dx1 = point.X - last.X, dy1 = point.Y - last.Y;
        const int dx0 = last.X - before.X, dy0 = last.Y - before.Y;
        // The last point goes if the new one repeats it, if both steps differ by at most 2 pixels
        // on each axis, or if their slopes are equal. After (0, 0) and (2, 1), the point (4, 3)
        // has the step (2, 2) against (2, 1), so (2, 1) is dropped. As the merged step grows,
        // later short steps differ more from it, which limits how far a bend is straightened. The
        // slopes are compared by cross-multiplication, without a division.
        if ((dx1 == 0 && dy1 == 0) || (std::abs(dx1 - dx0) <= 2 && std::abs(dy1 - dy0) <= 2) ||
            (dx1 != 0 && dx0 != 0 && dy1 * dx0 == dy0 * dx1))
            line.pop_back();
    }
    line.push_back(point);
}

}

TRect TPXColorCurve::PlotFrame() const {
    const int margin = Scaled(fMargin);
    const TRect frame{margin, margin, ClientWidth() - margin, ClientHeight() - margin};
    // The outermost pixel on each side belongs to the frame line, so 2 pixels or fewer leave no
    // room. Callers test for the empty rectangle before they convert coordinates.
    return frame.Width() > 2 && frame.Height() > 2 ? frame : TRect{};
}

// Level 0 is at the bottom, so Y is flipped. In a frame at (0, 0) of 512 by 512 pixels a level
// takes 510 / 255 = 2 pixels, and the levels (100, 100) land on (201, 311).
TPoint TPXColorCurve::LevelsToPixel(TPoint levels) const {
    const TRect frame = PlotFrame();
    return {ClampInt(frame.Left + 1 + RoundCoordinate(levels.X * ((frame.Width() - 2) / 255.0)), 0,
                     ClientWidth()),
            ClampInt(frame.Top + 1 + RoundCoordinate((255 - levels.Y) * ((frame.Height() - 2) / 255.0)), 0,
                     ClientHeight())};
}

// The inverse of LevelsToPixel: in the same frame (201, 311) gives (100, 100) again. Pixels
// outside the frame are clamped to 0 or 255, so a point dragged past the edge stops there. The
// frame must not be empty, or the scale is meaningless.
TPoint TPXColorCurve::PixelToLevels(TPoint pixel) const {
    const TRect frame = PlotFrame();
    return {ClampByte(RoundCoordinate((pixel.X - frame.Left - 1) / ((frame.Width() - 2) / 255.0))),
            255 - ClampByte(RoundCoordinate((pixel.Y - frame.Top - 1) / ((frame.Height() - 2) / 255.0)))};
}

void TPXColorCurve::DrawBackground() {
    fBackground.SetSize(ClientWidth(), ClientHeight());
    if (fBackground.Empty())
        return;
    TCanvas& canvas = fBackground.Canvas();
    const bool enabled = isEnabled();
    Fill(canvas, ClientRect(),
         fParentColor         ? FromQRgb(palette().window().color().rgb())
         : Color == clBtnFace ? Themed(clBtnFace)
         : enabled            ? Color
                              : clBtnFace);
    const TRect frame = PlotFrame();
    if (frame.IsEmpty())
        return;
    const TColor inside = Themed(BackgroundColor, tcrEdit);
    if (fParentColor || (fMargin > 0 && inside != Color))
        Fill(canvas, frame, enabled ? inside : clBtnFace);
    if (fDisplayOptions.Has(coHistogram))
        DrawHistogram(canvas, inside);

    // Set after the histogram, which leaves its own colour in the pen.
    canvas.Pen().SetColor(Themed(GuidelineColor));
    if (enabled && fDisplayOptions.Has(coGuidelines)) {
        canvas.Pen().SetStyle(psDot);
        for (const int level : {64, 128, 191}) {
            const TPoint at = LevelsToPixel({level, level});
            Line(canvas, {frame.Left + 1, at.Y}, {frame.Right - 1, at.Y});
            Line(canvas, {at.X, frame.Top + 1}, {at.X, frame.Bottom - 1});
        }
        // The diagonal and the frames use the same pen and would be dotted too.
        canvas.Pen().SetStyle(psSolid);
    }
    // The diagonal is the curve that changes nothing, with each output level equal to its input.
    if (enabled && fDisplayOptions.Has(coDiagonal))
        Line(canvas, {frame.Left + 1, frame.Bottom - 2}, {frame.Right - 1, frame.Top});
    // Without a margin the border would lie exactly on the frame.
    if (fDisplayOptions.Has(coBorder) && fMargin > 0)
        Frame(canvas, ClientRect(),
              !enabled                       ? cl3DDkShadow
              : BorderColor == clWindowFrame ? Themed(BorderColor)
                                             : BorderColor);
    if (fDisplayOptions.Has(coFrame))
        Frame(canvas, frame, enabled ? FrameColor : cl3DDkShadow);
}

void TPXColorCurve::DrawHistogram(TCanvas& canvas, TColor background) const {
    const TLevelHistogram& counts = fHistograms[fChannel];
    const int64_t highest = std::ranges::max(counts);
    // Nothing has been counted, and the heights below would be divided by zero.
    if (highest == 0)
        return;
    // Indexed by channel, so the order must match TPXCurveChannel. The low byte of a TColor is
    // red: 0xBEBEFF is a light red.
    constexpr TColor Colors[] = {0xC0C0C0, 0xBEBEFF, 0xBEDCBE, 0xFFDCBE};
    const TColor color = isEnabled() ? Colors[fChannel] : 0x808080;
    // HistogramHeight is a percentage of the 255 levels. At 80 the highest count reaches level
    // 204, and half that count reaches 102.
    const double fullHeight = std::round(2.55 * HistogramHeight);
    const auto top = [&](int level) {
        return LevelsToPixel({0, int(std::lround(counts[level] * fullHeight / highest))}).Y;
    };
    // Returns the level with the highest count in a column.
    const auto levelAt = [&](int x) {
        // In a narrow plot a column covers several levels. If the column before ends at level 10
        // and this one at 13, the highest of 11 to 13 is taken, so that no peak is lost. In a wide
        // plot both may give 10; the minimum then keeps the range from being empty.
        const int last = PixelToLevels({x, 0}).X, first = std::min(PixelToLevels({x - 1, 0}).X + 1, last);
        const auto begin = counts.begin();
        return int(std::max_element(begin + first, begin + last + 1) - begin);
    };
    const TRect frame = PlotFrame();
    const int bottom = LevelsToPixel({0, 0}).Y;
    std::vector<TPoint> outline{{frame.Left + 1, top(0)}};
    canvas.Pen().SetColor(AverageColors(color, background));
    for (int x = frame.Left + 2; x < frame.Right; ++x) {
        outline.push_back({x, top(levelAt(x))});
        Line(canvas, {x, bottom}, outline.back());
    }
    // The outline comes last and in the full colour, over columns drawn in a mix with the
    // background.
    canvas.Pen().SetColor(color);
    canvas.Polyline(outline);
}

// The curve is flat outside its first and last points. With points from (20, 0) to (230, 255) it
// runs level to 20, follows the table up to 230 and goes straight on to 255. There must be at
// least one point.
std::vector<TPoint> TPXColorCurve::CurveLine() const {
    const std::vector<TPoint>& points = fCurves.Points(fChannel);
    std::vector<TPoint> line;
    if (points.front().X > 0)
        line.push_back(LevelsToPixel({0, points.front().Y}));
    line.push_back(LevelsToPixel(points.front()));
    // Stops at 254, because level 255 is added below in any case, without smoothing, so that the
    // line reaches the edge.
    for (int x = points.front().X; x <= std::min(points.back().X, 254); ++x)
        AppendSmoothed(line, LevelsToPixel({x, fCurves.Table(fChannel)[x]}));
    line.push_back(LevelsToPixel({255, points.back().Y}));
    return line;
}

void TPXColorCurve::DrawCurve() {
    // Paint can get here through RebuildCurve, and invalidating then would ask for another paint.
    if (!IsPainting())
        Invalidate();
    fPicture = fBackground;
    if (fPicture.Empty() || PlotFrame().IsEmpty())
        return;
    TCanvas& canvas = fPicture.Canvas();
    canvas.Pen().SetColor(Themed(isEnabled() ? CurveColor : cl3DDkShadow));
    canvas.Pen().SetWidth(Scaled(1));
    canvas.Polyline(CurveLine());
    if (!isEnabled())
        return;
    // The box is 2 * half + 1 pixels wide, which centres it on the point: a scaled size of 6 gives
    // 7 pixels.
    const int half = Scaled(PointSize) / 2;
    for (const TPoint levels : fCurves.Points(fChannel)) {
        const TPoint at = LevelsToPixel(levels);
        const TRect box{at.X - half, at.Y - half, at.X + half + 1, at.Y + half + 1};
        canvas.Pen().SetColor(PointColor);
        canvas.Brush().SetColor(PointFill);
        canvas.Brush().SetStyle(PointFill == clNone ? bsClear : bsSolid);
        if (PointShape == pxsRectangle)
            canvas.Rectangle(box);
        else if (PointShape == pxsEllipse)
            canvas.Ellipse(box);
        else
            TPXCanvas(canvas).AdvancedDrawShape(
                box.Left, box.Top, box.Width(), box.Height(),
                {.Shape = PointShape, .Border = {.Color = PointColor}, .Fill = {.Color = PointFill}});
    }
}

void TPXColorCurve::Paint() {
    try {
        if (!fCurveValid)
            RebuildCurve();
    } catch (const std::exception&) {
        // A faulty preview would otherwise be reported at every paint.
    }
    CopyFrom(fPicture, ClientRect());
    const TRect frame = PlotFrame();
    // Shifted by one pixel, so that the left and top frame lines don't count as inside.
    if (!isEnabled() || !fDisplayOptions.Has(coCursorSight) ||
        !frame.Contains({fMousePos.X - 1, fMousePos.Y - 1}))
        return;
    Canvas().Pen().SetColor(SightColor);
    Line(Canvas(), {frame.Left + 1, fMousePos.Y}, {frame.Right, fMousePos.Y});
    Line(Canvas(), {fMousePos.X, frame.Top + 1}, {fMousePos.X, frame.Bottom});
}

}
