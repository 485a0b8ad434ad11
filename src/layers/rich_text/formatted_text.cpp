#include "layers/rich_text/formatted_text.h"

#include <atomic>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxCanvasUtils.h"
#include "foundation/geometry/fitting.h"

namespace pixolan {

static std::atomic<TPXFormattedTextFactory> formattedTextFactory;

void SetFormattedTextFactory(TPXFormattedTextFactory factory) {
    formattedTextFactory = factory;
}

std::unique_ptr<IPXFormattedText> CreateFormattedText() {
    const TPXFormattedTextFactory factory = formattedTextFactory;
    return factory ? factory() : nullptr;
}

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

TPXTextBoxLayout DrawTextBox(TPXCanvas& canvas, const TRect& box, IPXFormattedText& text,
                             const TPXTextStyle& style, const TPXFrameStyle& frame,
                             const TPXDrawing& drawing) {
    const bool measuring = drawing.Mode == pxdmMeasureLabel;
    const bool centered = style.Align == pxjCenter;
    const double scale = std::min(drawing.ZoomX, drawing.ZoomY);
    const double penScale = frame.Border.ScaleWidth ? scale : 1;
    const int inset = frame.HasBorder() ? RoundCoordinate((frame.Border.Width + 3) * penScale) : 0;
    const int padding = centered && !measuring ? 0 : RoundCoordinate(2 * scale);

    TRect area = box;
    if (frame.AspectRatio != 0 && centered && style.Layout == pxlCenter && !measuring)
        area = CalcFitRectInBox({RoundCoordinate(frame.AspectRatio * 1000), 1000}, box,
                                {.CenterH = true, .CenterV = true});
    int spaceX = padding + inset, spaceY = padding + inset;
    if (!measuring && frame.IsVisible() && !style.AutoSize) {
        spaceX += RoundCoordinate(area.Width() * style.HorzMargin);
        spaceY += RoundCoordinate(area.Height() * style.VertMargin);
    }

    const bool ownSize = style.AutoSize || measuring;
    const int roomWidth = std::max(area.Width() - 2 * spaceX, 1);
    const int wrapWidth = !style.WordWrap ? 0
                          : ownSize       ? style.WrapWidth
                                          : std::max(RoundCoordinate(roomWidth / drawing.ZoomX), 1);
    const TSize natural = text.TextSize(wrapWidth);
    TSize size{RoundCoordinate(natural.Width * drawing.ZoomX),
               RoundCoordinate(natural.Height * drawing.ZoomY)};
    if (!ownSize && style.Align == pxjLeft)
        size.Width = roomWidth;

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
                            Bounds(left, top, size.Width, size.Height)};
    if (measuring)
        layout.Size = FrameSize(canvas, layout.Size, style, frame);
    else
        DrawShapeOnCanvas(canvas, box, frame, drawing);
    return layout;
}

}
