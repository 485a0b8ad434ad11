/*
 * Paints single list items: a small sample of a shape, gradient, line end or icon, with a caption
 * beside it. Every drawing routine fills the item first, then places the sample and hands the text
 * to DrawCaption. They share the caller's canvas, so a changed brush or font colour is put back
 * afterwards. The name lists at the end follow the enumerations, and DrawLineEndComboItem relies
 * on that when it looks up a caption.
 */
#include "dialogs/forms/list_items.h"

#include "bitmap/pxgdiplus.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/text/texts.h"

namespace pixolan {

namespace {

// The square at the left of an item.
TRect SampleBox(const TRect& item) {
    // Leaves a margin of 3 on the tighter sides: an item of 100 by 22 gives a square of 16. An
    // item no higher than 6 has no room for one, hence the IsEmpty tests in the callers.
    const int side = std::min(item.Width(), item.Height()) - 6;
    return Bounds(item.Left + 3, item.Top + (item.Height() - side) / 2, side, side);
}

// Centres the text vertically but doesn't shorten it; a caller with long text must do that first.
void DrawCaption(TCanvas& canvas, const TRect& item, int left, bool enabled, const QString& text) {
    const TColor color = canvas.Font().Color();
    const TBrush brush = canvas.Brush();
    if (!enabled)
        canvas.Font().SetColor(clGrayText);
    // Otherwise the text could stand on a block in the brush's colour.
    canvas.Brush().SetStyle(bsClear);
    canvas.TextOut(left, item.Top + (item.Height() - canvas.TextHeight(text)) / 2, text);
    canvas.Brush() = brush;
    canvas.Font().SetColor(color);
}

}

void DrawShapeComboItem(TCanvas& canvas, const TRect& rect, bool enabled, bool showText, TColor color,
                        TPXShape shape) {
    canvas.FillRect(rect);
    const TRect box = SampleBox(rect);
    // Comes before the test for an empty box, so that a very low item still shows its name.
    if (showText)
        DrawCaption(canvas, rect, box.Right + 5, enabled, GetShapeName(shape));
    if (box.IsEmpty())
        return;
    if (!enabled)
        color = clGrayText;
    // These shapes have open lines, which a fill alone doesn't show.
    const bool outlined = shape >= pxsBalloon && shape <= pxsZoomOut;
    // Corners of the usual radius would make such a small rectangle a circle.
    const int modifier = shape == pxsRoundRect ? -box.Width() / 4 : 0;
    // A box 16 wide gives the rounded rectangle a modifier of -4.
    TPXCanvas(canvas).AdvancedDrawShape(box.Left, box.Top, box.Width(), box.Height(),
                                        {.Shape = shape,
                                         .ShapeModifier = modifier,
                                         .Border = {.Color = color, .Width = outlined ? 1 : 0},
                                         .Fill = {.Color = color}});
}

void DrawGradientComboItem(TCanvas& canvas, const TRect& rect, bool enabled, const QString& text,
                           TColor toColor, TColor fromColor, TPXGDIPlusGradient direction) {
    canvas.FillRect(rect);
    const TRect box = SampleBox(rect);
    DrawCaption(canvas, rect, box.Right + 5, enabled, text);
    if (!enabled) {
        toColor = clSilver;
        fromColor = clGrayText;
    }
    const TBrush brush = canvas.Brush();
    // This flat fill is the whole sample for gpgNone; otherwise the gradient is painted over it.
    canvas.Brush().SetColor(fromColor);
    canvas.FillRect(box);
    if (direction != gpgNone && !box.IsEmpty()) {
        // The gradient is a pixel larger than the visible box, so that its smoothed edge is clipped.
        const TCanvas::TState state = canvas.SaveState();
        canvas.IntersectClip(box);
        TPXCanvas(canvas).GradientFillRect(Inflated(box, 1), fromColor, toColor, direction);
        canvas.RestoreState(state);
    }
    canvas.Brush() = brush;
}

void DrawLineEndComboItem(TCanvas& canvas, const TRect& rect, bool enabled, bool atStart, bool showText,
                          TColor brushColor, TColor penColor, TPXLineEndShape endShape) {
    canvas.FillRect(rect);
    // With text, an item of 120 by 22 gives a length of 44: the line spans 6 to 40 before any
    // adjustment below, and the caption starts at 48.
    const int length = std::min(2 * rect.Height(), rect.Width() - 10);
    const int y = rect.Top + rect.Height() / 2;
    int other = rect.Left + 6;
    int tip = showText ? rect.Left + length - 4 : rect.Right - 6;
    if (!atStart)
        std::swap(other, tip);
    // These shapes extend beyond the tip.
    const int inwards = atStart ? -1 : 1;
    if (endShape == pxesCircle || endShape == pxesDiamond)
        tip += inwards * (length / 4);
    else if (endShape == pxesDecorative)
        tip = RoundCoordinate(tip + inwards * length / 2.5);
    if (showText)
        DrawCaption(canvas, rect, rect.Left + length + 4, enabled, LineEndNames().at(endShape).Text());
    TPXCanvas(canvas).AdvancedDrawLine(
        {other, y}, {tip, y}, {.Color = penColor},
        {.Starting = endShape, .Size = length / 2 - 2, .FillColor = enabled ? brushColor : clGrayText});
}

void DrawImageListComboItem(TCanvas& canvas, const TRect& rect, bool enabled, int imageIndex,
                            const TPXImageList* images, const QString& text) {
    canvas.FillRect(rect);
    // Keeps the low 16 bits as a signed number, so 65535 becomes -1 and means no image.
    imageIndex = int16_t(imageIndex);
    if (!images || imageIndex < 0 || imageIndex >= std::ssize(*images)) {
        DrawCaption(canvas, rect, rect.Left + 4, enabled, text);
        return;
    }
    const QImage& icon = (*images)[size_t(imageIndex)];
    {
        TPainting painter(canvas);
        painter->setOpacity(enabled ? 1 : 0.4);
        painter->drawImage(rect.Left + 2, rect.Top + (rect.Height() - icon.height()) / 2, icon);
    }
    // Leaves 4 free at the right: in an item 120 wide, an icon of 16 puts the text at 21 and
    // allows it 95.
    DrawCaption(canvas, rect, rect.Left + icon.width() + 5, enabled,
                ShortenTextToWidth(text, pxshEnd, canvas, rect.Width() - icon.width() - 9));
}

std::vector<TPXWording> GradientNames() {
    return {PXMsg_None,
            PXMsg_Horizontal,
            PXMsg_Vertical,
            PXMsg_HorzCenter,
            PXMsg_VertCenter,
            PXMsg_Diagonal,
            {PXMsg_Diagonal, " 2"},
            PXMsg_DiagCenter,
            {PXMsg_DiagCenter, " 2"},
            PXMsg_Left,
            PXMsg_Right,
            PXMsg_Top,
            PXMsg_Bottom,
            PXMsg_TopLeft,
            PXMsg_TopRight,
            PXMsg_BottomLeft,
            PXMsg_BottomRight};
}

// The position is the enumerator's value. An entry inserted out of order would shift the captions
// after it, and `at` throws for a value beyond the end.
std::vector<TPXWording> LineEndNames() {
    return {PXMsg_None,         PXMsg_Arrow, PXMsg_Circle, PXMsg_Diamond,     {PXMsg_Arrow, " 2"},
            PXMsg_ReverseArrow, PXMsg_Bar,   PXMsg_Dot,    PXMsg_ArrowAndBar, PXMsg_Decorative};
}

std::vector<TPXWording> ShapeNames() {
    std::vector<TPXWording> names;
    // The bound is inclusive; a shape numbered after pxsPan would be left out.
    for (int shape = 0; shape <= pxsPan; ++shape)
        names.emplace_back(GetShapeName(TPXShape(shape)));
    return names;
}

}
