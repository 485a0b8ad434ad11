// Text layers with formatted text, which can only be painted upright. Quarter turns rotate the finished
// rendering, other angles only the text.
#include <algorithm>
#include <cmath>

#include <QCoreApplication>
#include <QPainter>
#include <QTextBlock>
#include <QThread>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "layers/rich_text/formatted_text.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rtf/rtf.h"

namespace pixolan {

namespace {

// Negative, so that `quarters > 0` and `quarters >= 1` in RenderRichText leave out free angles as
// well as upright text.
constexpr int FreeRotation = -1;

// The angle is cut to whole degrees before the test, so 90.4 still counts as one quarter turn,
// while 89.6 becomes 89 and is a free angle. The last `% 4` turns 360 into 0.
int QuartersOf(double degrees) {
    const int angle = TruncCoordinate(NormalizeAngleDeg(degrees));
    return angle % 90 == 0 ? angle / 90 % 4 : FreeRotation;
}

TSize Upright(TSize size, int quarters) {
    return quarters == 1 || quarters == 3 ? TSize{size.Height, size.Width} : size;
}

// Returns the transform that moves an upright text into its box. Both begin at (0, 0).
QTransform IntoBox(TSize box, int quarters) {
    const TSize upright = Upright(box, quarters);
    // QTransform applies the last call first: the text's middle goes to the origin, is rotated
    // there and then moves to the middle of the box. With a box of 100 x 40 and one quarter, the
    // upright text is 40 x 100 and its corner (0, 0) lands at (0, 40), so its lines run upwards.
    return QTransform::fromTranslate(box.Width / 2.0, box.Height / 2.0)
        .rotate(-90 * quarters)
        .translate(-upright.Width / 2.0, -upright.Height / 2.0);
}

// Returns the size of a bitmap after its rotation, and where its middle lies then: the fast rotation moves it
// by up to a pixel.
std::pair<TSize, TDPoint> TurnedArea(TSize size, double degrees) {
    TPXBitmap area(size.Width, size.Height, clWhite);
    area.Rotate(degrees, pxrFast, clNone);
    const TPXBitmap& alpha = *area.AlphaChannel();
    double all = 0;
    TDPoint middle;
    for (int y = 0; y < area.Height(); ++y)
        for (int x = 0; x < area.Width(); ++x) {
            const double share = alpha.Scanline(y)[x];
            all += share;
            middle.Offset(share * x, share * y);
        }
    return {{area.Width(), area.Height()}, {middle.X / all, middle.Y / all}};
}

struct TTurnedText {
    std::unique_ptr<TPXBitmap> Letters;
    TRect Lines; // the part of the bitmap that decides where it lies; letters may reach out of it
};

// `placement` is at (0, 0).
TTurnedText Turned(TPXRichText& text, TPXTextPlacement placement, int longest, double degrees) {
    const TSize room{std::min(placement.Rect.Width(), longest), std::min(placement.Rect.Height(), longest)};
    const TRect painted = text.PaintedRect(placement);
    // The largest overhang of the letters on one side is added on all four, so that the lines'
    // area and the whole bitmap share the same middle. The comparison of the two middles below
    // depends on this.
    const int reach = std::max({-painted.Left, -painted.Top, painted.Right - placement.Rect.Right,
                                painted.Bottom - placement.Rect.Bottom});
    auto letters = std::make_unique<TPXBitmap>(room.Width + 2 * reach, room.Height + 2 * reach, clWhite, 0);
    placement.Rect.Offset(reach, reach);
    text.Paint(*letters, placement);
    TPXBitmap lines(*letters, {reach, reach, reach + room.Width - 1, reach + room.Height - 1});
    // `seen` is relative to `lines`, which begins at `reach` in `letters`. Keeping a border of
    // `reach` cancels this on the left and doubles it on the right: with a reach of 5, a left edge
    // of 10 is at 15 in `letters`, and the crop begins at 10.
    if (TRect seen; lines.CropAlpha(0, &seen))
        letters->Crop(seen.Left, seen.Top, seen.Right + 2 * reach, seen.Bottom + 2 * reach);
    if (reach == 0) {
        letters->Rotate(degrees, pxrFast, clWhite);
        const TRect all = Bounds(0, 0, letters->Width(), letters->Height());
        return {std::move(letters), all};
    }
    // Both areas turn about the same middle, so the distance between the middles in the two
    // rotated bitmaps is the place of the lines. If it is at 60 in the larger bitmap and at 50 in
    // the smaller one, the lines begin at 10.
    const auto [size, middle] = TurnedArea({lines.Width(), lines.Height()}, degrees);
    const TDPoint among = TurnedArea({letters->Width(), letters->Height()}, degrees).second;
    letters->Rotate(degrees, pxrFast, clWhite);
    return {std::move(letters), Bounds(RoundCoordinate(among.X - middle.X),
                                       RoundCoordinate(among.Y - middle.Y), size.Width, size.Height)};
}

// Returns the size of a text that still fits into the box after it is turned by any angle.
TSize RoomBeforeTurning(TSize box, double degrees) {
    const TSize turned = CalcRotatedExtent(box.Width, box.Height, -degrees);
    return {RoundCoordinate(double(box.Width) * box.Width / turned.Width),
            RoundCoordinate(double(box.Height) * box.Height / turned.Height)};
}

}

// A document belongs to one thread, but a layer may be used by several. So only the GUI thread keeps the
// document.
std::shared_ptr<TPXRichText> TPXTextLayer::EnsureRichEditor() {
    // Without an application object there is no GUI thread to compare with, and nothing is kept.
    // Other threads parse the text at each call and don't touch the kept members.
    const bool keeps =
        QCoreApplication::instance() && QCoreApplication::instance()->thread() == QThread::currentThread();
    TPXCharStyle plain;
    plain.SetFont(*fFont);
    // Text and font are compared at each use, so AlignParagraphs can simply replace fRichText
    // without discarding the kept document.
    if (keeps && fRichEditor && fRichEditorText == fRichText && fRichEditor->DefaultStyle() == plain)
        return fRichEditor;
    const auto text = std::make_shared<TPXRichText>();
    text->SetDefaultStyle(plain);
    text->SetRTFText(fRichText);
    if (keeps) {
        fRichEditor = text;
        fRichEditorText = fRichText;
    }
    return text;
}

std::shared_ptr<TPXRichText> TPXTextLayer::FormattedText() {
    return IsFormatted() ? EnsureRichEditor() : nullptr;
}

void TPXTextLayer::SetTypedRichText(const QString& rtf) {
    // Has to be asked before the new text is set, as EachParagraphIs looks at the current one. If
    // all paragraphs of a centered layer were centered and one is now right-aligned, the layer
    // returns to left, the value with which AlignmentOfLines asks the paragraphs themselves.
    const bool followed = fAlignment != pxjLeft && EachParagraphIs(fAlignment);
    SetRichText(rtf);
    if (followed && !EachParagraphIs(fAlignment)) {
        fAlignment = pxjLeft;
        Restyled();
    }
}

// Paragraphs that the user has aligned in another way stay as they are. Left-aligned ones always change:
// every paragraph begins so, and it isn't known whether the user wanted it.
void TPXTextLayer::AlignParagraphs(TPXAlignment before) {
    // fAlignment must already be the new alignment. When it changes from right to centered,
    // paragraphs that are left, right or unset become centered, and justified ones stay. The two
    // alignment types are compared and cast by number, so their values have to agree.
    const std::shared_ptr<TPXRichText> text = EnsureRichEditor();
    TPXTextContent content = ContentOf(text->Document(), 0, text->Length());
    for (TPXTextBlock& block : content.Blocks)
        if (const int own = block.Style.Alignment.value_or(paLeftJustify);
            own == paLeftJustify || own == before)
            block.Style.Alignment = TPXParaAlignment(fAlignment);
    content.EndsParagraph = true;
    fRichText = QString::fromLatin1(WriteRTF(content));
}

bool TPXTextLayer::EachParagraphIs(TPXAlignment alignment) {
    const QTextDocument& text = EnsureRichEditor()->Document();
    for (QTextBlock block = text.begin(); block.isValid(); block = block.next())
        if (!block.text().isEmpty() && TPXAlignment(SeenAlignmentOf(block)) != alignment)
            return false;
    return true;
}

TPXAlignment TPXTextLayer::AlignmentOfLines() {
    // Left comes first because EachParagraphIs skips empty paragraphs, so a text without letters
    // matches all four. Mixed alignments match none, and the layer's own value is returned.
    for (const TPXAlignment alignment : {pxjLeft, pxjRight, pxjCenter, pxjJustify})
        if (fAlignment == pxjLeft && IsFormatted() && EachParagraphIs(alignment))
            return alignment;
    return fAlignment;
}

// The average is weighted by length: 10 letters of 240 twips and 30 of 480 give 16800 / 40 = 420
// twips. Plain text, and formatted text without letters, use the height of the layer's font.
double TPXTextLayer::LetterHeight() {
    const std::shared_ptr<TPXRichText> text = FormattedText();
    double letters = 0, twips = 0;
    for (QTextBlock block = text ? text->Document().begin() : QTextBlock(); block.isValid();
         block = block.next())
        for (auto part = block.begin(); !part.atEnd(); ++part) {
            letters += part.fragment().length();
            twips += part.fragment().length() * CharStyleOf(part.fragment().charFormat()).Size;
        }
    return letters > 0 ? twips / letters / TwipsPerPixel : std::abs(fFont->Height());
}

TPXTextRoom TPXTextLayer::FormattedTextRoom(const std::function<TSize(int wrapWidth)>& measure) const {
    return RoomIn({Width(), Height()}, measure);
}

TPXTextRoom TPXTextLayer::RoomIn(TSize box, const std::function<TSize(int wrapWidth)>& measure) const {
    TPXTextStyle style = Style();
    style.WrapWidth = GetWrapWidth();
    // In a box of fixed size, a freely turned text gets only the room that remains for it before
    // the turn. With fAutoSize the box is used whole, as NeededFormattedSize has already allowed
    // for the rotation.
    const int quarters = QuartersOf(fRotate);
    if (quarters != FreeRotation)
        box = Upright(box, quarters);
    else if (!fAutoSize)
        box = RoomBeforeTurning(box, fRotate);
    TPXTextRoom room = RoomForText(box, measure, style, Frame(), false);
    room.Text.Offset(RoundCoordinate(box.Width * fTextOffsetX), RoundCoordinate(box.Height * fTextOffsetY));
    return room;
}

// The result is empty for plain text and for free angles, which need the bitmap that
// RenderRichText makes. Otherwise the function shares the document and holds copies of the other
// values, so it doesn't read the layer when it runs.
std::function<void(QPainter&)> TPXTextLayer::FormattedDrawing() {
    const int quarters = QuartersOf(fRotate);
    if (!IsFormatted() || quarters == FreeRotation)
        return {};
    const std::shared_ptr<TPXRichText> text = EnsureRichEditor();
    const TRect place = FormattedTextRoom([&](int wrapWidth) { return text->TextSize(wrapWidth); }).Text;
    // The text is laid out upright from (0, 0), then rotated into the box, and finally flipped.
    const QRectF box = LayerRect().ToQt(), drawn = DrawnRect(*this).ToQt();
    // The factors apply from left to right. The flip has to follow the rotation: before it, a
    // horizontal flip would swap top and bottom of a text that is turned by a quarter.
    const QTransform map =
        IntoBox({Width(), Height()}, quarters) *
        QTransform::fromTranslate(-box.width() / 2, -box.height() / 2) *
        QTransform::fromScale(fFlip == fdHorizontal ? -1 : 1, fFlip == fdVertical ? -1 : 1) *
        QTransform::fromTranslate(box.center().x(), box.center().y());
    return [=, wordWrap = fWordWrap](QPainter& painter) {
        painter.save();
        painter.setClipRect(drawn, painter.hasClipping() ? Qt::IntersectClip : Qt::ReplaceClip);
        painter.setTransform(map, true);
        text->Paint(painter, {.Rect = place, .WordWrap = wordWrap, .LineWidth = place.Width()});
        painter.restore();
    };
}

TPXTextLayer::TSeenText TPXTextLayer::SeenFormattedText() {
    const std::shared_ptr<TPXRichText> text = EnsureRichEditor();
    const TSize box{Width(), Height()};
    const TRect place = FormattedTextRoom([&](int wrapWidth) { return text->TextSize(wrapWidth); }).Text;
    const int quarters = QuartersOf(fRotate);
    if (quarters == FreeRotation) {
        // Letters reach out of rotated lines by as much as out of upright ones, but in any direction.
        const int width = place.Width();
        const QRectF lines(0, 0, width, text->TextSize(width).Height), ink = text->InkRect(width);
        // If ink reaches 3 pixels beyond the right edge and 4 above the top, a corner of it can be
        // 5 away from the lines after the turn, so the box grows by 5 on each side.
        const double reach =
            std::hypot(std::max({lines.left() - ink.left(), ink.right() - lines.right(), 0.0}),
                       std::max({lines.top() - ink.top(), ink.bottom() - lines.bottom(), 0.0}));
        const QRectF whole(0, 0, box.Width, box.Height);
        return {whole, whole.adjusted(-reach, -reach, reach, reach)};
    }
    const QTransform map = IntoBox(box, quarters);
    return {map.mapRect(QRectF(place.ToQt())),
            map.mapRect(text->InkRect(place.Width()).translated(place.Left, place.Top))};
}

TSize TPXTextLayer::NeededFormattedSize(TPXRichText& text, TPXCanvas& canvas, const TPXTextStyle& style) {
    const TSize size = DrawTextBox(canvas, {}, text, style, Frame(), {.Mode = pxdmMeasureLabel}).Size;
    const int quarters = QuartersOf(fRotate);
    return quarters == FreeRotation ? CalcRotatedExtent(size.Width, size.Height, fRotate)
                                    : Upright(size, quarters);
}

// The corner of the box in which the text begins moves around the box with the angle.
TPoint TPXTextLayer::PlaceOfTurnedText(TSize text, TSize room) const {
    // The text begins at the top left at 0 degrees, at the bottom left at 90, the bottom right at
    // 180 and the top right at 270. In between, one coordinate moves and the other rests: at 45
    // degrees, x is 0 and y is 0.5.
    const double quarters = NormalizeAngleDeg(fRotate) / 90;
    const auto share = [](double from) { return std::clamp(std::min(from, 3 - from), 0.0, 1.0); };
    const double x = fAlignment == pxjCenter || fAutoSize ? 0.5 : share(quarters - 1);
    const double y = fLayout == pxlCenter || fAutoSize ? 0.5 : share(quarters);
    const auto place = [this](int length, int all, double part, double margin) {
        // With 50 free pixels in a length of 200, a margin of 0.1 moves a text from the near edge
        // by 20, but one of 0.4 only by 50. If the text is longer than the box, `free` is negative
        // and the margin has no effect.
        const double free = all - length, from = free * part;
        // A margin doesn't push the text out of its box.
        return RoundCoordinate(fAutoSize ? from : std::min(from + all * margin, std::max(from, free)));
    };
    return {place(text.Width, room.Width, x, fHorzMargin), place(text.Height, room.Height, y, fVertMargin)};
}

bool TPXTextLayer::CanDrawPart() const {
    return (!IsFormatted() || QuartersOf(fRotate) == 0) && TPXVectorLayer::CanDrawPart();
}

void TPXTextLayer::RenderRichText(TPXRichText& text, std::unique_ptr<TPXBitmap>& dest, TSize size,
                                  bool fastDrawing, bool enableAlpha, bool useDisplayAR,
                                  TPXLayerRenderMode mode) {
    const int quarters = QuartersOf(fRotate);
    const TSize unzoomed = Upright({Width(), Height()}, quarters);
    // The drawn part is given in coordinates of the turned layer, but everything before the last
    // rotation is upright. At a size of 100 x 40 and one quarter, the lower left corner becomes
    // the upper left one.
    const QRect part = IntoBox(size, quarters).inverted().mapRect(QRectF(fDrawnPart.ToQt())).toRect();
    const TTemporarily upright(fDrawnPart, Bounds(part.x(), part.y(), part.width(), part.height()),
                               quarters > 0 && !fDrawnPart.IsEmpty());
    TPXTextStyle style = Style();
    style.WrapWidth = GetWrapWidth();
    int lineWidth = 0;
    const auto layOut = [&](TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) {
        const TPXTextBoxLayout layout = DrawTextBox(canvas, box, text, style, Frame(), drawing);
        const TRect place = layout.TextRect;
        lineWidth = layout.LineWidth;
        if (mode != pxlrCopy)
            fTextDrawPos = {quarters >= 2 ? place.Right : place.Left,
                            quarters == 1 || quarters == 2 ? place.Bottom : place.Top};
        fTextDrawFontH = RoundCoordinate(double(text.DefaultStyle().Size) / TwipsPerPixel);
        return place;
    };
    if (mode == pxlrGeometryOnly) {
        Measure([&](TPXCanvas& canvas) {
            layOut(canvas, Bounds(0, 0, unzoomed.Width, unzoomed.Height), {.Mode = pxdmCalculate});
        });
        return;
    }

    auto [canvas, box, drawing, whole] =
        BeginRendering(dest, Upright(size, quarters), unzoomed, fastDrawing, enableAlpha, useDisplayAR, mode);
    TRect place;
    if (quarters == FreeRotation) {
        // The frame fills the box. The text gets the part of it that still fits after the rotation.
        DrawShapeOnCanvas(canvas, box, Frame(), drawing);
        const TSize room = RoomBeforeTurning({box.Width(), box.Height()}, fRotate);
        TPXDrawing unseen = drawing;
        unseen.Mode = pxdmCalculate;
        place = layOut(canvas, Bounds(0, 0, room.Width, room.Height), unseen);
    } else {
        place = layOut(canvas, box, drawing);
    }
    // The text goes straight into the bitmap and not through the canvas, so the frame has to be
    // finished first.
    EndRendering(*dest, enableAlpha);

    if (!place.IsEmpty()) {
        const TPoint offset{RoundCoordinate(whole.Width * fTextOffsetX) - fDrawnPart.Left,
                            RoundCoordinate(whole.Height * fTextOffsetY) - fDrawnPart.Top};
        TPXTextPlacement placement{.Rect = place,
                                   .ScaleX = drawing.ZoomX,
                                   .ScaleY = drawing.ZoomY,
                                   .WordWrap = fWordWrap,
                                   .LineWidth = lineWidth};
        if (quarters == FreeRotation) {
            const int longest = whole.Width + whole.Height; // anything longer can't be seen
            placement.Rect.Offset(-place.Left, -place.Top);
            const auto [letters, lines] = Turned(text, placement, longest, fRotate);
            // The lines are placed, not the whole bitmap, so overhanging letters don't shift the
            // text. With a corner at 40 and lines that begin at 6, the bitmap goes to 34.
            const TPoint corner = PlaceOfTurnedText({lines.Width(), lines.Height()}, whole);
            dest->MergeWithAlpha(*letters, corner.X + offset.X - lines.Left, corner.Y + offset.Y - lines.Top);
        } else {
            placement.Rect.Offset(offset.X, offset.Y);
            text.Paint(*dest, placement);
        }
        if (!enableAlpha)
            dest->RemoveAlphaChannel();
    }
    // Turns frame and text together. The direction has to match IntoBox, or the drawn part would
    // come from the wrong side.
    if (quarters >= 1)
        dest->Rotate(90 * quarters, pxrFast, clWhite);
    DoBeforeDrawLayer(*dest);
}

}
