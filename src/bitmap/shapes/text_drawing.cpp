// Styled text boxes of the drawing engine.
#include <algorithm>
#include <cmath>

#include "bitmap/canvas/canvas_quality.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/measuring.h"

namespace pixolan {

namespace {

constexpr int SmallestFont = 7;
constexpr int UnboundedHeight = 1000000;
const QLatin1String Ellipsis("...");

bool IsBlank(QChar c) {
    // Control characters such as tabs and line breaks count as blanks too; a no-break space
    // doesn't.
    return c <= QLatin1Char(' ');
}

// Returns the last position up to `end` that doesn't split a character, without trailing blanks.
qsizetype TrimmedEnd(const QString& text, qsizetype end) {
    // An end after a high surrogate would cut off the low one that completes the character.
    if (end > 0 && text.at(end - 1).isHighSurrogate())
        --end;
    while (end > 0 && IsBlank(text.at(end - 1)))
        --end;
    return end;
}

// Returns the part of a box that a frame with the proportions `ratio`, turned by `angle`, leaves for the
// text.
TRect FrameBox(const TRect& box, double ratio, int angle) {
    TRect frame =
        CalcFitRectInBox({RoundCoordinate(ratio * 1000), 1000}, box, {.CenterH = true, .CenterV = true});
    if (angle == 0)
        return frame;
    // The corners are turned, fitted into the box with their proportions kept, and turned back
    // around its middle. What is left is the upright rectangle that fits into the box once it is
    // turned by `angle`.
    std::array<TPoint, 4> corners{TPoint{frame.Left, frame.Top}, TPoint{frame.Right, frame.Top},
                                  TPoint{frame.Right, frame.Bottom}, TPoint{frame.Left, frame.Bottom}};
    RotateIntPoints(corners, {frame.Left + frame.Width() / 2, frame.Top + frame.Height() / 2}, angle);
    FitPointsToRect(corners, box, true);
    RotateIntPoints(corners, {box.Left + box.Width() / 2, box.Top + box.Height() / 2}, -angle);
    return {corners[0].X, corners[1].Y, corners[1].X, corners[3].Y};
}

// A text box while it is measured, fitted and placed.
class TTextBox {
public:
    // The canvas, style, frame and drawing are kept as references and must outlive this object.
    // Text and box are copies, as both change on the way.
    TTextBox(TPXCanvas& canvas, const TRect& box, const QString& text, const TPXTextStyle& style,
             const TPXFrameStyle& frame, const TPXDrawing& drawing)
        : fCanvas(canvas), fText(text), fStyle(style), fFrame(frame), fDrawing(drawing), fBox(box),
          fIsLabel(drawing.Mode == pxdmMeasureLabel), fAlign(TurnsAsItStands() ? pxjCenter : style.Align),
          fLayout(style.Layout), fAngle(NormalizeAngleInt(style.Angle)) {
        double zoom = std::min(drawing.ZoomX, drawing.ZoomY);
        // Only a font that comes with the style is zoomed; one already set on the canvas keeps its
        // size.
        fFontScale = style.ScaleFont && style.Font ? zoom : 1;
        double frameScale = frame.Border.ScaleWidth ? zoom : 1;
        // A border of 2 at a zoom of 2 gives (2 + 3) * 2 = 10 pixels on the canvas, or 5 at the
        // text's own size if the font is zoomed as well.
        const double inset = frame.HasBorder() ? (frame.Border.Width + 3) * frameScale : 0;
        fInset = RoundCoordinate(inset);
        fInsetOfText = RoundCoordinate(inset / fFontScale);
        fPad = fIsLabel              ? RoundCoordinate(2 * fFontScale)
               : fAlign == pxjCenter ? 0
                                     : RoundCoordinate(2 - style.Styling.BorderWidth() * fFontScale);
    }

    // The order matters: measuring needs the font, wrapping needs the box, growing and fitting
    // need the size of the wrapped text, and drawing needs the corner that Place() finds. Place()
    // also runs when nothing is drawn, as it makes the result.
    TPXTextResult Run() {
        if (fStyle.Font)
            fCanvas.Font() = *fStyle.Font;
        SetBox();
        if (fStyle.WordWrap)
            BreakLines();
        SetTextSize(Measured(fText));
        if (fStyle.AutoSize)
            GrowToText();
        else if (fStyle.AutoHeight)
            GrowToTextHeight();
        if (!fIsLabel && !fStyle.WordWrap)
            Fit();
        TPXTextResult result = Place();
        if (fDrawing.Draws())
            Draw();
        return result;
    }

private:
    // Whether the text lies in the middle of the box, however its lines are aligned.
    bool TurnsAsItStands() const { return fStyle.LineWidth > 0 && !fFrame.IsVisible(); }
    // The text is always measured and wrapped at its own size, and enlarged when it is drawn, so that its
    // lines are the same at every zoom.
    TSize Measured(const QString& text) {
        const TSize size = OwnSize(text);
        return {RoundUp(size.Width * fFontScale), RoundUp(size.Height * fFontScale)};
    }
    // Keeps the last size, as a long text takes long to measure.
    TSize OwnSize(const QString& text) {
        // Text and font height are the whole key, since Shrink() changes nothing else about the
        // font. Any other change to the font during a run would get an outdated size from here.
        if (const int height = fCanvas.Font().Height(); fLast.Height != height || fLast.Text != text)
            fLast = {text, height, fCanvas.MeasureText(text)};
        return fLast.Size;
    }
    // The small deduction keeps rounding errors of the multiplication from adding a pixel:
    // 30.0000000004 stays 30, while 30.01 becomes 31.
    static int RoundUp(double value) { return int(std::ceil(value - 1e-6)); }

    // Returns the room between border and margins, in pixels of the text at its own size.
    TSize RoomForText() const {
        // Finds the side before zooming, so that lines break alike at every zoom. With 101 pixels
        // at 1.5, 67 is taken, as 67 * 1.5 is within a pixel of 101. If the font isn't zoomed, 67
        // is far from 101 and the side stays 101.
        const auto unzoomed = [this](int side, double zoom) {
            const int own = RoundCoordinate(side / zoom);
            return std::abs(own * fFontScale - side) <= 1 ? own : int(side / fFontScale);
        };
        const TSize box{unzoomed(fWidth, fDrawing.ZoomX), unzoomed(fHeight, fDrawing.ZoomY)};
        const bool hasMargins = fFrame.IsVisible();
        const auto side = [&](int length, double margin) {
            return length - 2 * (fInsetOfText + (hasMargins ? RoundCoordinate(length * margin) : 0));
        };
        // The width stays at least 1 to wrap in. The height may drop below 1, which
        // BreakLinesInBox() takes as unlimited.
        return {std::max(side(box.Width, fStyle.HorzMargin), 1), side(box.Height, fStyle.VertMargin)};
    }

    // A fixed line width comes first, for labels as well, and wraps as if the text were upright. A
    // label without any width keeps its lines, as it has no box to fill.
    void BreakLines() {
        if (fStyle.LineWidth > 0)
            fText = fCanvas.WrapText(fText, {fStyle.LineWidth, UnboundedHeight}, 0);
        else if (!fIsLabel)
            BreakLinesInBox();
        else if (fStyle.WrapWidth > 0)
            fText = fCanvas.WrapText(fText, {fStyle.WrapWidth, UnboundedHeight}, -fAngle);
    }

    void BreakLinesInBox() {
        TSize room = RoomForText();
        if (fStyle.AutoHeight || room.Height < 1)
            room.Height = UnboundedHeight;
        QString lines = fCanvas.WrapText(fText, room, -fAngle);
        // When not even one line fits, the frame grows to the text.
        if (lines.isEmpty() && !fText.isEmpty()) {
            lines = fCanvas.WrapText(fText, {room.Width, UnboundedHeight}, -fAngle);
            // The room was in pixels of the text's own size, but fHeight is in canvas pixels,
            // hence Measured(). fBox has to follow each change of fHeight, as Place() reads the
            // box.
            fHeight = std::max(fHeight, Measured(lines).Height);
            fBox.Bottom = fBox.Top + fHeight;
        }
        fText = lines;
    }

    void SetBox() {
        fWidth = std::max(0, fBox.Width());
        fHeight = std::max(0, fBox.Height());
        // Only text centred both ways moves into the inner box. The given box is kept in
        // fFrameBox, because the frame is still drawn there.
        if (fFrame.AspectRatio != 0 && fAlign == pxjCenter && fLayout == pxlCenter) {
            TRect inner =
                FrameBox(Bounds(fBox.Left, fBox.Top, fWidth, fHeight), fFrame.AspectRatio, fFrame.Angle);
            fFrameBox = fBox;
            fBox = inner;
            fWidth = inner.Width();
            fHeight = inner.Height();
        }
        // These margins are shares of the box, so they come after the inner box is known. A label
        // takes its margins from the text in Place().
        if (!fIsLabel && fFrame.IsVisible()) {
            fMarginX = RoundCoordinate(fWidth * fStyle.HorzMargin);
            fMarginY = RoundCoordinate(fHeight * fStyle.VertMargin);
        }
    }

    void SetTextSize(TSize size) {
        fTextWidth = size.Width + 2 * fPad;
        fTextHeight = size.Height;
    }

    void GrowToText() {
        // Both margins are shares of the shorter side of the text: at 200 by 40 with 0.1 each,
        // they are 4 pixels. The box grows to the right and downwards, with its top left corner
        // fixed.
        int side = std::min(fTextWidth - 2 * fPad, fTextHeight);
        fMarginX = RoundCoordinate(side * fStyle.HorzMargin);
        fMarginY = RoundCoordinate(side * fStyle.VertMargin);
        fWidth = std::max(fWidth, fTextWidth) + 2 * fMarginX;
        fHeight = std::max(fHeight, fTextHeight) + 2 * fMarginY;
        fBox.Right = fBox.Left + fWidth;
        fBox.Bottom = fBox.Top + fHeight;
        fAlign = pxjCenter;
        fLayout = pxlCenter;
    }

    void GrowToTextHeight() {
        // Replaces the margin taken from the box. An upright text 40 high with a margin of 0.1 and
        // an inset of 5 gives 40 + 2 * (5 + 4) = 58, even if the box was higher before.
        fMarginY = RoundCoordinate(fTextHeight * fStyle.VertMargin);
        fHeight = CalcRotatedExtent(fTextWidth, fTextHeight, fAngle).Height + 2 * (fInset + fMarginY);
        fBox.Bottom = fBox.Top + fHeight;
    }

    int AvailableWidth() const {
        int width = fWidth;
        if (fStyle.MaxLineWidth >= 1) {
            width = fStyle.MaxLineWidth;
        } else if (fAngle % 180 != 0) {
            // A turned text runs along a slanted line, so its room is the length of that line
            // inside the box, at the angle between text and frame.
            auto [from, to] =
                CalcLineInRect(Bounds(fBox.Left, fBox.Top, fWidth, fHeight), fAngle - fFrame.Angle);
            width = int(PointDistance(from, to));
        }
        return width - 2 * fInset - fMarginX;
    }

    void Fit() {
        int width = AvailableWidth();
        bool isTooLarge = width < fTextWidth || fTextHeight > fHeight;
        // Truncating only looks at the width, as an ellipsis can't make the text lower. Shrinking
        // and hiding also react to the height.
        if (fStyle.Overflow == pxoTruncate && width < fTextWidth)
            Truncate(width);
        else if (fStyle.Overflow == pxoShrink && isTooLarge)
            Shrink(width);
        else if (fStyle.Overflow == pxoHide && isTooLarge && !fStyle.AutoSize)
            fText.clear();
    }

    // Keeps the longest beginning that fits together with an ellipsis.
    void Truncate(int width) {
        // `fits` characters are known to fit, `tooLong` are not, and the search narrows the gap to
        // one. In a text of 10000 characters that fits well, it tries 64, 192 and 448 instead of
        // starting at 5000.
        qsizetype fits = 0, tooLong = fText.size();
        TSize size;
        while (fits + 1 < tooLong) {
            // Begins with a short part, as a long text takes long to measure.
            qsizetype middle = std::min((fits + tooLong) / 2, 2 * fits + 64);
            TSize measured = Measured(fText.left(TrimmedEnd(fText, middle)) + Ellipsis);
            if (measured.Width + 2 * fPad <= width) {
                fits = middle;
                size = measured;
            } else {
                tooLong = middle;
            }
        }
        fText.truncate(TrimmedEnd(fText, fits));
        // When nothing but blanks would remain, the text is left empty rather than reduced to a
        // lone ellipsis.
        if (fText.isEmpty())
            return;
        fText += Ellipsis;
        // `size` belongs to exactly this text, since the search measured the same trimmed part
        // with its ellipsis.
        SetTextSize(size);
    }

    void Shrink(int width) {
        TFont& font = fCanvas.Font();
        // The sign of a font height tells how it is meant, so the search runs on the absolute
        // value and each attempt gets the sign back.
        int sign = font.Height() < 0 ? -1 : 1, oldTextHeight = fTextHeight;
        int fits = 0, tooLarge = std::abs(font.Height());
        auto measure = [&](int height) {
            font.SetHeight(sign * height);
            SetTextSize(Measured(fText));
        };
        // Searches from 7 up to one below the present height, which is known to be too large. From
        // 20, the first attempt is 13. A font of 7 or less is never tried, so its text is removed
        // below.
        for (int smallest = SmallestFont; smallest < tooLarge;) {
            int middle = (smallest + tooLarge) / 2;
            measure(middle);
            if (width < fTextWidth || fTextHeight > fHeight) {
                tooLarge = middle;
            } else {
                fits = middle;
                smallest = middle + 1;
            }
        }
        if (fits == 0) {
            fText.clear();
            return;
        }
        // The last attempt may have been too large, so the font is set again to the height that
        // fits. Draw() uses it from the canvas.
        measure(fits);
        if (!fDrawing.Draws() || fStyle.ShrinkShift == 0)
            return;
        double angle = DegreesToRadians(fAngle);
        int direction = fStyle.ShrinkShift == 1 ? 1 : -1;
        // Only the left and top edges move, by the height that was lost. When an upright text
        // shrinks from 40 to 24, the top moves by 16 pixels, and a text centred between top and
        // bottom by 8.
        fBox.Left += direction * int(std::sin(angle) * (oldTextHeight - fTextHeight));
        fBox.Top += direction * int(std::cos(angle) * (oldTextHeight - fTextHeight));
    }

    TPXTextResult Place() {
        double angle = DegreesToRadians(-fAngle);
        double turnedWidth = std::abs(std::cos(angle) * fTextWidth) + std::abs(std::sin(angle) * fTextHeight);
        double turnedHeight =
            std::abs(std::sin(angle) * fTextWidth) + std::abs(std::cos(angle) * fTextHeight);
        int x = fBox.Left, y = fBox.Top, right = fBox.Right, bottom = fBox.Bottom;
        // The size of a label follows from its text, so the right and bottom of the given box are
        // ignored here.
        if (fIsLabel) {
            fMarginX = RoundCoordinate(fTextWidth * fStyle.HorzMargin);
            fMarginY = RoundCoordinate(fTextHeight * fStyle.VertMargin);
            right = int(x + turnedWidth) + 3 * fInset + 2 * fMarginX;
            bottom = int(y + turnedHeight) + 2 * fInset + 2 * fMarginY;
        }

        int left = x + int(right - x - turnedWidth) / 2, top = y + int(bottom - y - turnedHeight) / 2;
        if (fAlign == pxjLeft) {
            left = x + fInset + fMarginX;
        } else if (fAlign == pxjRight) {
            left = x;
            if (!fIsLabel)
                right = fBox.Right - fInset - fMarginX;
        }
        if (fLayout == pxlTop)
            top = y + fInset + fMarginY;
        else if (fLayout == pxlBottom)
            top = int(bottom - turnedHeight) - fInset - fMarginY;

        TSize extra;
        // This room for a letter only enlarges the reported size; the text isn't moved by it.
        if (fIsLabel && !IsTextBox(fFrame.Shape)) {
            extra = Measured(QStringLiteral("W"));
            if (fFrame.IsVisible()) {
                extra.Width += RoundCoordinate(2 * fStyle.HorzMargin * (right + 1 + extra.Width));
                extra.Height += RoundCoordinate(2 * fStyle.VertMargin * (bottom + 1 + extra.Height));
            }
        }
        // A single line that is right-aligned keeps twice the distance from its edge when it can.
        if (!fIsLabel && fAlign == pxjRight && !fStyle.WordWrap) {
            right -= fInset + fMarginX;
            // With a box from 0 to 100 and an inset of 5, `right` is 90 by now. A text 50 wide
            // ends there, but one of 93 gets 93, so that it isn't pushed out on the left.
            if (fAngle == 0)
                right = std::max(right, std::min(left + fTextWidth, fBox.Right));
        }

        fTextRect = {left, top, right, bottom};
        // Leaves the same gap on the right as on the left: a text 40 wide in a box from 0 to 100
        // starts at 30 and ends at 70. The height is treated alike below.
        if (fAlign == pxjCenter || fAlign == pxjJustify)
            fTextRect.Right = right - left + x;
        if (fLayout == pxlCenter)
            fTextRect.Bottom = bottom - top + y;
        if (fAngle == 0)
            fTextRect.Bottom += fTextHeight;

        const TSize size = Measured(fText), turned = CalcRotatedExtent(size.Width, size.Height, fAngle);
        fCorner = {fTextRect.Left + RoundCoordinate(fBox.Width() * fStyle.OffsetX),
                   fTextRect.Top + RoundCoordinate(fBox.Height() * fStyle.OffsetY)};
        if (fAlign == pxjRight)
            fCorner.X += fTextRect.Width() + 1 - turned.Width;
        else if (fAlign != pxjLeft)
            fCorner.X += (fTextRect.Width() + 1 - turned.Width) / 2;

        TPXTextResult result{.Lines = fText, .UprightSize = OwnSize(fText)};
        result.Middle = {(fCorner.X + turned.Width / 2.0) / fDrawing.ZoomX,
                         (fCorner.Y + turned.Height / 2.0) / fDrawing.ZoomY};
        // `right` and `bottom` are coordinates, so the size counts from the origin of the canvas
        // and includes the position of the box.
        result.Size = {right + 1 + extra.Width, bottom + 1 + extra.Height};
        result.TextRectUnzoomed = {RoundCoordinate(fTextRect.Left / fDrawing.ZoomX),
                                   RoundCoordinate(fTextRect.Top / fDrawing.ZoomY),
                                   RoundCoordinate(fTextRect.Right / fDrawing.ZoomX),
                                   RoundCoordinate(fTextRect.Bottom / fDrawing.ZoomY)};
        TRect outer = fFrameBox.value_or(fBox);
        result.OuterRect = fFrame.IsVisible()
                               ? TRect{outer.Left, outer.Top, outer.Right + 1, outer.Bottom + 1}
                           : fText.isEmpty() ? NoTextRect
                                             : fTextRect;
        return result;
    }

    void Draw() {
        TPXFrameStyle frame = fFrame;
        frame.Curving = 0;
        DrawShapeOnCanvas(fCanvas, fFrameBox.value_or(fBox), frame, fDrawing);
        // A text that lies in the middle as a block still has its lines aligned by the style,
        // which fAlign no longer tells. The frame is drawn first, to lie beneath.
        if (!fText.isEmpty())
            fCanvas.DrawTextLines(fText, fCorner, -fAngle, TurnsAsItStands() ? fStyle.Align : fAlign,
                                  fFontScale);
    }

    struct TMeasured {
        QString Text;
        int Height = 0; // of the font
        TSize Size;
    };

    TPXCanvas& fCanvas;
    TMeasured fLast;
    QString fText;
    const TPXTextStyle& fStyle;
    const TPXFrameStyle& fFrame;
    const TPXDrawing& fDrawing;
    TRect fBox;
    std::optional<TRect> fFrameBox; // the box of a frame that keeps its proportions
    bool fIsLabel;
    // Its initial value comes from TurnsAsItStands(), which reads fStyle and fFrame, so both must
    // stay declared before it.
    TPXAlignment fAlign;
    TPXLayout fLayout;
    int fAngle;
    double fFontScale = 1;
    int fInset = 0;
    int fInsetOfText = 0; // at the text's own size
    int fPad = 0;
    int fWidth = 0;
    int fHeight = 0;
    int fMarginX = 0;
    int fMarginY = 0;
    int fTextWidth = 0;
    int fTextHeight = 0;
    TRect fTextRect;
    TPoint fCorner; // the corner of the turned lines
};

}

TPXTextResult DrawTextOnCanvas(TPXCanvas& canvas, const TRect& box, const QString& text,
                               const TPXTextStyle& style, const TPXFrameStyle& frame,
                               const TPXDrawing& drawing) {
    TKeepQuality keep(canvas);
    SetTextSmoothing(canvas, drawing.AntiAliasText);
    // Takes the outline off the canvas again on every way out, exceptions included, so that later
    // texts don't get it. The other styling stays set.
    struct TNoOutline {
        TPXCanvasTextStyling& Styling;
        ~TNoOutline() { Styling.SetBorderWidth(0); }
    } noOutline{canvas.TextStyling()};
    canvas.TextStyling() = style.Styling;
    return TTextBox(canvas, box, text, style, frame, drawing).Run();
}

}
