/*
 * Finds where formatted text lies in its frame, and how large a frame it needs. RoomForText works
 * in unzoomed pixels: it takes border and margins from the box, picks the width for wrapping, has
 * the text measured at it and aligns the result. DrawTextBox divides the box by the zoom before
 * that and scales the result back. Then it either draws the frame or, when measuring, lets
 * FrameSize add the room around the text.
 */
#include "layers/rich_text/formatted_text.h"

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/fitting.h"
#include "layers/rich_text/rich_text.h"

namespace pixolan {

// The size of a frame around `content`, which is the text with its insets.
static TSize FrameSize(TPXCanvas& canvas, TSize content, const TPXTextStyle& style,
                       const TPXFrameStyle& frame) {
    if (!IsTextBox(frame.Shape)) {
        if (style.Font)
            canvas.Font() = *style.Font;
        const TSize letter = canvas.MeasureText(QStringLiteral("W"));
        content = {content.Width + letter.Width, content.Height + letter.Height};
    }
    if (!frame.IsVisible())
        return content;
    return {content.Width + RoundCoordinate(2 * style.HorzMargin * (content.Width + 1)),
            content.Height + RoundCoordinate(2 * style.VertMargin * (content.Height + 1))};
}

TPXTextRoom RoomForText(TSize box, const TPXTextMeasure& measure, const TPXTextStyle& style,
                        const TPXFrameStyle& frame, bool measuring) {
    const bool centered = style.Align == pxjCenter && !measuring;
    TRect area = Bounds(0, 0, box.Width, box.Height);
    if (frame.AspectRatio != 0 && centered && style.Layout == pxlCenter)
        area = CalcFitRectInBox({RoundCoordinate(frame.AspectRatio * 1000), 1000}, area,
                                {.CenterH = true, .CenterV = true});
    // A left-aligned text in a border of 2 gets 2 + 2 + 3 = 7 pixels, a centered one 5.
    const int inset = (centered ? 0 : 2) + (frame.HasBorder() ? RoundCoordinate(frame.Border.Width + 3) : 0);
    const bool fillsBox = !style.AutoSize && !measuring;
    TPoint space{inset, inset};
    if (fillsBox && frame.IsVisible()) {
        space.X += RoundCoordinate(area.Width() * style.HorzMargin);
        space.Y += RoundCoordinate(area.Height() * style.VertMargin);
    }
    // At least 1, because a width of 0 would turn wrapping off. With a width of 200, an inset of 7
    // and a margin of 0.1, the space is 27 on each side, and 146 remain.
    const int available = std::max(area.Width() - 2 * space.X, 1);
    const int wrapWidth = !style.WordWrap ? 0 : fillsBox ? available : style.WrapWidth;
    TSize size = measure(wrapWidth);
    // The lines get the full width, so that a paragraph with an alignment of its own can reach the
    // other edge.
    if (fillsBox && style.Align == pxjLeft)
        size.Width = available;

    // In a box that was fitted to its text, the room around the text already contains the margins.
    const auto place = [&](int from, int to, int length, int gap, bool isNear, bool isFar) {
        // A text larger than its box sticks out equally on both sides: 140 in 100 begins at -20.
        if (style.AutoSize || !(isNear || isFar))
            return from + (to - from - length) / 2;
        return isNear ? from + gap : to - gap - length;
    };
    const int left =
        place(area.Left, area.Right, size.Width, space.X, style.Align == pxjLeft, style.Align == pxjRight);
    const int top =
        place(area.Top, area.Bottom, size.Height, space.Y, style.Layout == pxlTop, style.Layout == pxlBottom);
    return {space, wrapWidth, Bounds(left, top, size.Width, size.Height)};
}

TPXTextBoxLayout DrawTextBox(TPXCanvas& canvas, const TRect& box, TPXRichText& text,
                             const TPXTextStyle& style, const TPXFrameStyle& frame,
                             const TPXDrawing& drawing) {
    const bool measuring = drawing.Mode == pxdmMeasureLabel;
    const TPXTextRoom room = RoomForText(
        {RoundCoordinate(box.Width() / drawing.ZoomX), RoundCoordinate(box.Height() / drawing.ZoomY)},
        [&](int wrapWidth) { return text.TextSize(wrapWidth); }, style, frame, measuring);
    // The size is rounded up so that scaling doesn't cut off the text: 33 at a zoom of 1.5 gives
    // 50.
    const TRect place = Bounds(box.Left + RoundCoordinate(room.Text.Left * drawing.ZoomX),
                               box.Top + RoundCoordinate(room.Text.Top * drawing.ZoomY),
                               RoundCoordinate(std::ceil(room.Text.Width() * drawing.ZoomX)),
                               RoundCoordinate(std::ceil(room.Text.Height() * drawing.ZoomY)));
    TPXTextBoxLayout layout{{place.Width() + 2 * RoundCoordinate(room.Space.X * drawing.ZoomX),
                             place.Height() + 2 * RoundCoordinate(room.Space.Y * drawing.ZoomY)},
                            place,
                            room.Text.Width()};
    if (measuring)
        layout.Size = FrameSize(canvas, layout.Size, style, frame);
    else
        DrawShapeOnCanvas(canvas, box, frame, drawing);
    return layout;
}

}
