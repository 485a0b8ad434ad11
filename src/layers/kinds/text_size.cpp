// The size of the box around a text.
#include <climits>
#include <cmath>

#include <QTextOption>

#include "bitmap/pxgdiplus.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/text_layer.h"
#include "layers/rich_text/formatted_text.h"
#include "layers/rich_text/rich_text.h"

namespace pixolan {

static constexpr int SmallestSize = 10;
static constexpr int NarrowestWrap = 20;

int TPXTextLayer::GetWrapWidth() const {
    if (HasFixedLines())
        return LongestLine();
    if (fMaxWidth == -1 || !fWordWrap || !fOwner)
        return 0;
    constexpr int gap = 20; // to the view's edge
    const int edge = fOwner->XScr2Bmp(fOwner->LayersClientWidth() - gap - RoundCoordinate(fHorzMargin));
    const int room = int(std::min<int64_t>(int64_t(edge) - PosX(), LongestLine()));
    return fMaxWidth == 0 || (LineLimit() > 0 && room < Width()) ? Width() : std::max(room, NarrowestWrap);
}

TSize TPXTextLayer::NeededSize(int wrapWidth) {
    TPXTextStyle style = Style();
    style.WrapWidth = wrapWidth;
    if (!fAutoSize) {
        style.LineWidth = wrapWidth; // of plain text, too, before it is rotated
        // Here margins are fractions of the box, and belong to its frame. The engine would add fractions of
        // the text.
        style.HorzMargin = style.VertMargin = 0;
    }
    TSize size;
    Measure([&](TPXCanvas& canvas) {
        if (const std::shared_ptr<TPXRichText> formatted = FormattedText()) {
            size = NeededFormattedSize(*formatted, canvas, style);
            return;
        }
        // With locked proportions, the frame would begin somewhere inside the current box.
        TPXFrameStyle frame = Frame();
        frame.AspectRatio = 0;
        size = DrawTextOnCanvas(canvas, {}, ShownText(), style, frame, {.Mode = pxdmMeasureLabel}).Size;
    });
    const auto around = [hasMargins = !fAutoSize && HasFrame()](int side, double margin) {
        return hasMargins ? RoundCoordinate(side / std::max(1 - 2 * margin, 0.2)) : side;
    };
    return {around(size.Width, fHorzMargin), around(size.Height, fVertMargin)};
}

int TPXTextLayer::LongestWord() {
    TPXCharStyle plain;
    plain.SetFont(*fFont);
    TPXRichText words;
    words.SetDefaultStyle(plain);
    words.SetRTFText(IsFormatted() ? RichText() : Text());
    QTextOption option = words.Document().defaultTextOption();
    option.setWrapMode(QTextOption::WordWrap);
    words.Document().setDefaultTextOption(option);
    return words.TextSize(1).Width + (IsFormatted() ? 4 : std::abs(fFont->Height()) / 2);
}

int TPXTextLayer::WidthForWords() {
    return fWordWrap ? NeededSize(LongestWord()).Width : 0;
}

bool TPXTextLayer::GrowsToAllSides() const {
    return !fAutoSize && (!IsTextBox(fBorderShape) || fRotate != 0);
}

// Returns the size of the smallest ellipse around the text, however its lines are wrapped. It is a good size
// for other shapes, too. A flat shape becomes higher before it becomes wider.
TSize TPXTextLayer::SizeOfShape() {
    const double width = std::max(WidthD(), 1.0),
                 ratio = std::clamp(width / std::max(HeightD(), 1.0), 0.5, 2.0);
    const TTemporarily rectangle(fBorderShape, pxsRectangle);
    double height = INT_MAX;
    for (int wrap = LongestWord(); wrap < std::max(width, height * ratio); wrap += wrap / 10 + 1) {
        const TSize text = NeededSize(fWordWrap ? wrap : 0);
        const double share = std::min(text.Width / width, 1.0);
        height = std::min({height, std::hypot(text.Width / ratio, text.Height),
                           text.Height / std::sqrt(1 - share * share)}); // at the current width
    }
    height = std::ceil(height); // the next call gets the same ratio then
    return {RoundCoordinate(height * ratio), RoundCoordinate(height)};
}

// Returns the size of a box around rotated text. Its lines may be much shorter than the box is wide.
TSize TPXTextLayer::SizeAroundTurned() {
    const bool isBox = IsTextBox(fBorderShape);
    const TSize shape = isBox ? TSize() : SizeOfShape();
    const TTemporarily rectangle(fBorderShape, pxsRectangle);
    // Between wider margins, words would have hardly any room in the largest box.
    const TTemporarily margin(fHorzMargin, std::min(fHorzMargin, 0.4));
    const int word = fWordWrap ? LongestWord() : 0;
    const auto lineIn = [this](TSize box) { return RoomIn(box, [](int) { return TSize(); }).WrapWidth; };
    TSize box{Width(), Height()};
    const TSize least = isBox ? NeededSize(std::max(lineIn(box), word)) : shape;
    box = {std::max(box.Width, least.Width), std::max(box.Height, least.Height)};
    while (true) {
        const int line = lineIn(box);
        const TSize needed = NeededSize(std::max(line, word));
        const int more =
            std::max({needed.Width - box.Width, needed.Height - box.Height, (word - line + 3) / 4});
        if (more <= 0)
            return box;
        box = {box.Width + more, box.Height + more};
    }
}

TSize TPXTextLayer::SizeOfText(bool lengthenOnly) {
    if (lengthenOnly && GrowsToAllSides())
        return fRotate != 0 ? SizeAroundTurned() : SizeOfShape();
    int wrapWidth = lengthenOnly && fWordWrap && !HasFixedLines() ? Width() : GetWrapWidth();
    // Border and margins are taken out of the layer's width. Otherwise the layer would grow with each call.
    const bool keepsWidth = wrapWidth == Width() && fRotate == 0;
    const int line = keepsWidth && !fAutoSize ? FormattedTextRoom([](int) { return TSize(); }).WrapWidth : 0,
              letter = std::max(std::abs(fFont->Height()), NarrowestWrap);
    TSize size = NeededSize(line > letter ? line : wrapWidth);
    if (line > letter) // border and margins are whole pixels, so the sum may be a little wider
        size.Width = std::min(size.Width, Width());
    for (int tries = 0; keepsWidth && size.Width > Width() && wrapWidth > NarrowestWrap && tries < 8;
         ++tries) {
        wrapWidth =
            std::max(std::min(wrapWidth - (size.Width - Width()), wrapWidth * 19 / 20), NarrowestWrap);
        size = NeededSize(wrapWidth);
    }
    // A frame that keeps its proportions must still enclose the text.
    if (const double ratio = Frame().AspectRatio; ratio > 0)
        size = {std::max(size.Width, RoundCoordinate(size.Height * ratio)),
                std::max(size.Height, RoundCoordinate(size.Width / ratio))};
    return size;
}

void TPXTextLayer::SizeToText(bool enlargeOnly, bool lengthenOnly) {
    const TSize size = SizeOfText(lengthenOnly);
    fTextDrawFontH = 0;
    ResizeTo(std::max(size.Width, enlargeOnly ? Width() : SmallestSize),
             std::max(size.Height, enlargeOnly ? Height() : SmallestSize));
}

}
