#include "layers/rich_text/formatted_text.h"

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/fitting.h"
#include "layers/rich_text/rich_text.h"

namespace pixolan {

// The size of a frame around `content`, which is the text with its insets.
static TSize FrameSize(TPXCanvas& canvas, TSize content, const TPXTextStyle& style,
                       const TPXFrameStyle& frame) {
    if (frame.Shape != pxsRectangle && frame.Shape != pxsRoundRect) {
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

TPXTextRoom RoomForText(TSize box, const TPXTextStyle& style, const TPXFrameStyle& frame, bool measuring) {
    const int inset = frame.HasBorder() ? RoundCoordinate(frame.Border.Width + 3) : 0;
    const int padding = style.Align == pxjCenter && !measuring ? 0 : 2;
    TPoint space{padding + inset, padding + inset};
    if (!measuring && frame.IsVisible() && !style.AutoSize) {
        space.X += RoundCoordinate(box.Width * style.HorzMargin);
        space.Y += RoundCoordinate(box.Height * style.VertMargin);
    }
    const int width = style.AutoSize || measuring ? style.WrapWidth : std::max(box.Width - 2 * space.X, 1);
    return {space, style.WordWrap ? width : 0};
}

TPXTextBoxLayout DrawTextBox(TPXCanvas& canvas, const TRect& box, TPXRichText& text,
                             const TPXTextStyle& style, const TPXFrameStyle& frame,
                             const TPXDrawing& drawing) {
    const bool measuring = drawing.Mode == pxdmMeasureLabel;
    const bool centered = style.Align == pxjCenter;

    TRect area = box;
    if (frame.AspectRatio != 0 && centered && style.Layout == pxlCenter && !measuring)
        area = CalcFitRectInBox({RoundCoordinate(frame.AspectRatio * 1000), 1000}, box,
                                {.CenterH = true, .CenterV = true});
    const TSize unzoomed{RoundCoordinate(area.Width() / drawing.ZoomX),
                         RoundCoordinate(area.Height() / drawing.ZoomY)};
    const TPXTextRoom room = RoomForText(unzoomed, style, frame, measuring);
    const int spaceX = RoundCoordinate(room.Space.X * drawing.ZoomX);
    const int spaceY = RoundCoordinate(room.Space.Y * drawing.ZoomY);

    TSize natural = text.TextSize(room.WrapWidth);
    if (!style.AutoSize && !measuring && style.Align == pxjLeft)
        natural.Width = std::max(unzoomed.Width - 2 * room.Space.X, 1);
    const TSize size{RoundCoordinate(std::ceil(natural.Width * drawing.ZoomX)),
                     RoundCoordinate(std::ceil(natural.Height * drawing.ZoomY))};

    // A box that was sized to its text has its margins in what is left around it.
    const auto place = [&](int from, int to, int length, int space, bool isNear, bool isFar) {
        if (style.AutoSize || !(isNear || isFar))
            return from + (to - from - length) / 2;
        return isNear ? from + space : to - space - length;
    };
    const int left =
        place(area.Left, area.Right, size.Width, spaceX, style.Align == pxjLeft, style.Align == pxjRight);
    const int top =
        place(area.Top, area.Bottom, size.Height, spaceY, style.Layout == pxlTop, style.Layout == pxlBottom);

    TPXTextBoxLayout layout{{size.Width + 2 * spaceX, size.Height + 2 * spaceY},
                            Bounds(left, top, size.Width, size.Height),
                            natural.Width};
    if (measuring)
        layout.Size = FrameSize(canvas, layout.Size, style, frame);
    else
        DrawShapeOnCanvas(canvas, box, frame, drawing);
    return layout;
}

}
