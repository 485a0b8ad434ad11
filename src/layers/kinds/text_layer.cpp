/*
 * Holds a text with its font, frame and placement, and turns these into the styles with which it
 * is measured and drawn. Plain text in fText stands beside the RTF in fRichText: SetRichText
 * derives the first from the second, and SetText drops the RTF when the text differs. RenderLayer
 * sends formatted text to RenderRichText and other text through the base class. Draw and the
 * measuring in ShownLines share DrawText, so both see the same style. DrawnBox caches the area
 * that text and ink cover until the change count or the size differs.
 */
#include "layers/kinds/text_layer.h"

#include <climits>
#include <cmath>

#include <QTransform>

#include "bitmap/canvas/text_align.h"
#include "bitmap/pxgdiplus.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "layers/rich_text/formatted_text.h"
#include "layers/rich_text/rich_text.h"
#include "layers/rich_text/word_processor.h"
#include "layers/rtf/rtf.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

// Line width used by Style when the lines are fixed but LongestLine has no value yet, wide enough
// not to wrap ordinary text.
constexpr int UnboundedWidth = 1000000;

// Ends each line in CR LF, including the last.
QString AsLines(QString text) {
    // Pairs are reduced before single CRs; the other way round, each CR LF would become two line
    // ends. Text without a final line end gains one: "a" becomes "a" with CR LF.
    text.replace(QLatin1String("\r\n"), QLatin1String("\n")).replace(u'\r', u'\n');
    if (!text.endsWith(u'\n'))
        text += u'\n';
    return text.replace(u'\n', QLatin1String("\r\n"));
}

}

TPXTextLayer::TPXTextLayer(TPXLayerHost* owner) : TPXVectorLayer(owner, pxlkText) {
    Initialize();
}

TPXTextLayer::~TPXTextLayer() = default;

void TPXTextLayer::SetKindDefaults() {
    Fields() = {};
    InitLayerFont(14);
    fText = PXGlobalSettings().DefaultLayerText();
    fEnableFormatting = PXGlobalSettings().DefaultLayerEnableFormatting();
    fResizedWidth = fResizedHeight = 100;
    fBorderColor = fFillColor = fFillColor2 = clNone;
    fBorderWidth = 1;
    fFillGradient = gpgVertical;
}

void TPXTextLayer::AssignKind(TPXLayer& source) {
    if (auto* text = dynamic_cast<TPXTextLayer*>(&source))
        Fields() = text->Fields();
}

void TPXTextLayer::SwapKind(TPXLayer& other) {
    std::swap(Fields(), static_cast<TPXTextLayer&>(other).Fields());
}

// The text

void TPXTextLayer::SetText(const QString& text) {
    // Setting the same text again keeps its formatting. The comparison has to come before Reshape,
    // which is handed fText to change.
    if (fText != text)
        fRichText.clear();
    Reshape(fText, text);
}

void TPXTextLayer::SetRichText(const QString& rtf) {
    if (fRichText == rtf)
        return;
    fRichText = rtf;
    fText = EnsureRichEditor()->ReadableText().replace(u'\n', QLatin1String("\r\n"));
    Reshaped();
}

QString TPXTextLayer::ShownText() {
    return IsRuler() ? FormatRulerValue(RulerValue(pxrDefault), true) : fText;
}

void TPXTextLayer::LoadTextFromFile(const QString& fileName) {
    const QString extension = GetFileExtLower(fileName, false);
    QByteArray bytes;
    if (extension == u"doc" || extension == u"docx") {
        bytes = ImportWordDocument(fileName).value_or(QByteArray());
        if (bytes.isEmpty())
            throw EPXException(QLatin1String("Cannot load Word document: ") + fileName);
    } else {
        TFileStream file(fileName, fmOpenRead);
        bytes = file.ReadBytes(file.Size());
    }
    if (extension != u"doc" && extension != u"docx" && extension != u"rtf") {
        // Any other extension means plain text, even if the content looks like RTF. A file that
        // decodes to nothing, such as an empty one, counts as a failure and leaves the layer's
        // text alone.
        const QString text = DecodeTextFile(bytes);
        if (text.isEmpty())
            throw EPXException(QLatin1String("Cannot load text file: ") + fileName);
        return SetText(AsLines(text));
    }
    TPXCharStyle plain;
    plain.SetFont(*fFont);
    TPXTextContent content;
    // From here the content decides, not the extension: a file named rtf without RTF inside is
    // read as plain text in the layer's font.
    if (IsRTF(bytes)) {
        content = ReadRTF(bytes, plain, MostLettersInLayer);
        if (content.IsShortened)
            throw EPXException(QLatin1String("The text is too long for a layer: ") + fileName);
    } else {
        TPXRichText document;
        document.SetDefaultStyle(plain);
        document.SetText(DecodeTextFile(bytes));
        content = ContentOf(document.Document(), 0, document.Length());
    }
    content.EndsParagraph = true;
    SetEnableFormatting(true);
    // fromLatin1 maps each byte to one character, so the RTF passes through without being decoded.
    SetRichText(QString::fromLatin1(WriteRTF(content)));
}

void TPXTextLayer::SetTextStyling(const TPXCanvasTextStyling& styling) {
    fTextStyling->Assign(styling);
    Reshaped();
}

void TPXTextLayer::SetReadOnly(bool readOnly) {
    fReadOnly = readOnly;
    LayerChanged(false, true);
}

void TPXTextLayer::ActivateEditor() {
    if (fOwner)
        fOwner->LayersActivateTextEditor(LayerIndex());
}

// Its place in the box

void TPXTextLayer::Restyle(double& field, double value) {
    // NaN and infinities are ignored, and an unchanged value causes no redrawing.
    if (std::isfinite(value) && std::exchange(field, value) != value)
        Restyled();
}

void TPXTextLayer::SetAlignment(TPXAlignment alignment) {
    // Must be read before fAlignment changes, as AlignParagraphs needs to know which alignment the
    // lines had.
    const TPXAlignment before = AlignmentOfLines();
    fAlignment = alignment;
    if (before != alignment && !fRichText.isEmpty())
        AlignParagraphs(before);
    Restyled();
}

void TPXTextLayer::SetLayout(TPXLayout layout) {
    fLayout = layout;
    Restyled();
}

void TPXTextLayer::SetWordWrap(bool wrap) {
    fWordWrap = wrap;
    Restyled();
}

void TPXTextLayer::SetTextOverflow(TPXTextOverflow overflow) {
    fTextOverflow = overflow;
    Restyled();
}

void TPXTextLayer::SetHorzMargin(double margin) {
    if (margin >= 0 && margin <= 1)
        Reshape(fHorzMargin, margin);
}

void TPXTextLayer::SetVertMargin(double margin) {
    if (margin >= 0 && margin <= 1)
        Reshape(fVertMargin, margin);
}

double TPXTextLayer::PreferredAspectRatio() const {
    return fAspectRatioLocked ? GetShapeAspectRatio(fBorderShape) : 0;
}

// In a flipped layer the angle is reported with its sign reversed, and TurnBy reverses the delta
// to match: at fRotate 30 it reports -30, and a turn by 10 gives fRotate 20, reported as -20.
double TPXTextLayer::GetRotationForInteraction(bool) const {
    const double angle = fOwner && fOwner->LayersTextRotateMode() == pxrmShapeOnly ? fBorderRotate : fRotate;
    return fFlip == fdNone ? angle : -angle;
}

void TPXTextLayer::TurnBy(bool alternate, double delta) {
    const TPXTextRotateMode mode = fOwner ? fOwner->LayersTextRotateMode() : pxrmTextOnly;
    if (fFlip != fdNone)
        delta = -delta;
    if (mode == pxrmShapeOnly) {
        SetBorderRotate(fBorderRotate + delta);
        return;
    }
    SetRotate(fRotate + delta);
    // The frame takes over the angle of the text instead of turning by the same delta. Text at 10
    // and frame at 40, turned by 5, both end at 15.
    if (alternate || mode == pxrmBoth)
        SetBorderRotate(fRotate);
}

void TPXTextLayer::Rotated() {
    const TDPoint before(WidthD(), HeightD());
    ContentChanged();
    // Sizing to the turned text changes the box, so the layer is moved to keep its middle in
    // place. From 100 by 40 to 60 by 80 it moves 20 to the right and 20 up.
    if (HasFixedLines())
        MoveTo(PosXD() + (before.X - WidthD()) / 2, PosYD() + (before.Y - HeightD()) / 2);
}

// The size

void TPXTextLayer::SetAutoSize(bool autoSize) {
    Reshape(fAutoSize, autoSize);
}

void TPXTextLayer::SetMaxWidth(int width) {
    if (std::exchange(fMaxWidth, width) != width)
        LayerChanged(false, true);
}

void TPXTextLayer::ContentChanged() {
    if (fAutoSize && !fUpdating)
        SizeToText();
}

bool TPXTextLayer::HasFixedLines() const {
    return fKeepsLines && fAutoSize && fMaxWidth != 0;
}

// A box sized to its text leaves no room for aligning, so the text is centred. Fixed lines keep
// the chosen alignment, as it still decides where the shorter ones stand.
TPXAlignment TPXTextLayer::LineAlignment() const {
    return fAutoSize && !HasFixedLines() ? pxjCenter : fAlignment;
}

// Drawing

TPXFrameStyle TPXTextLayer::Frame() const {
    TPXFrameStyle frame{.Shape = fBorderShape,
                        .Angle = RoundCoordinate(std::fmod(fBorderRotate, 360)),
                        .AspectRatio = fRulerMode == pxrmNone ? LockedAspectRatio(fBorderShape) : 0,
                        .Border = BorderStyle(),
                        .Fill = FillStyle()};
    frame.Border.Opacity = fFillOpacity;
    return frame;
}

TPXTextStyle TPXTextLayer::Style() const {
    return {.Font = fFont.get(),
            .ScaleFont = !fScaleLocking.Has(pxslFont),
            .Align = fAlignment,
            .Layout = fLayout,
            .Angle = RoundCoordinate(fRotate),
            .Overflow = OverflowOfText(fTextOverflow),
            .WordWrap = fWordWrap,
            .LineWidth = !HasFixedLines()    ? 0
                         : LongestLine() > 0 ? LongestLine()
                                             : UnboundedWidth,
            .AutoSize = fAutoSize,
            .HorzMargin = fHorzMargin,
            .VertMargin = fVertMargin,
            .OffsetX = fTextOffsetX,
            .OffsetY = fTextOffsetY,
            .Styling = *fTextStyling};
}

TPXTextLayer::TLines TPXTextLayer::ShownLines() {
    TLines lines;
    Measure([&](TPXCanvas& canvas) {
        const TPXTextResult text = DrawText(canvas, LayerRect(), {.Mode = pxdmCalculate});
        const TSize turned =
            CalcRotatedExtent(text.UprightSize.Width, text.UprightSize.Height, RoundCoordinate(fRotate));
        const TRect box = LayerRect();
        // The middle of a line may lie between two pixels.
        const auto leaves = [](double middle, int length, int from, int to) {
            // One pixel of overhang on either side is allowed. In a box from 0 to 100 with its
            // middle at 50, a length of 102 reaches from -1 to 101 and still fits; 103 doesn't.
            return middle - length / 2.0 < from - 1 || middle + length / 2.0 > to + 1;
        };
        lines = {text.Lines, text.Middle, text.UprightSize,
                 leaves(text.Middle.X, turned.Width, box.Left, box.Right) ||
                     leaves(text.Middle.Y, turned.Height, box.Top, box.Bottom),
                 HasFrame() && text.OuterRect.Bottom > box.Bottom + 1};
    });
    return lines;
}

void TPXTextLayer::RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                               bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) {
    fastDrawing = fastDrawing && PXGlobalSettings().LayerFastDrawingEffects().Has(pxleNoTextSmoothing);
    // The shared pointer keeps the formatted text alive until rendering ends. With pxlrMeasureText
    // only the size is updated and dest stays untouched.
    const std::shared_ptr<TPXRichText> formatted = FormattedText();
    if (mode == pxlrMeasureText)
        SizeToText();
    else if (formatted)
        RenderRichText(*formatted, dest, {width, height}, fastDrawing, enableAlpha, useDisplayAR, mode);
    else
        TPXVectorLayer::RenderLayer(dest, width, height, fastDrawing, enableAlpha, useDisplayAR, mode);
}

TRect TPXTextLayer::DrawnBox() {
    const TSize size{Width(), Height()};
    if (fOwner && fOwner->HasBeforeDrawLayer()) // the handler gets a picture of the layer's size
        return Bounds(0, 0, size.Width, size.Height);
    if (!fDrawnBox || fDrawnBox->Changes != fChanges || fDrawnBox->Size != size) {
        // The box is relative to the layer's own corner and may start at negative coordinates.
        // toAlignedRect rounds outwards, so partly covered pixels are included.
        const auto [lines, ink] = IsFormatted() ? SeenFormattedText() : SeenPlainText();
        const QRect drawn = WithInk(QRectF(0, 0, size.Width, size.Height), lines, ink).toAlignedRect();
        fDrawnBox = {fChanges, size, Bounds(drawn.x(), drawn.y(), drawn.width(), drawn.height())};
    }
    return fDrawnBox->Box;
}

TPXTextLayer::TSeenText TPXTextLayer::SeenPlainText() {
    const TLines lines = ShownLines();
    const TPXAlignment alignment = LineAlignment();
    const TTextLayout text(lines.Text, ToQFont(*fFont), 0, ToTextAlign(alignment));
    // The middle of the text is the origin here, while the ink is measured from the point of
    // alignment. For a text 80 wide that point lies at -40 if aligned left, at 0 if centred and at
    // 40 if aligned right.
    const double across = alignment == pxjCenter  ? 0
                          : alignment == pxjRight ? 0.5
                                                  : -0.5,
                 outline = fTextStyling->BorderWidth();
    const QRectF box(-lines.Size.Width / 2.0, -lines.Size.Height / 2.0, lines.Size.Width, lines.Size.Height);
    const QRectF ink = text.Ink()
                           .translated(across * text.Size().width(), box.top())
                           .adjusted(-outline, -outline, outline, outline);
    // Qt applies the rotation to the points first and the shift second, so the text turns about
    // its own middle. The angle is negated because Qt turns clockwise on screen for positive
    // values.
    const QTransform map = QTransform::fromTranslate(lines.Middle.X - PosX(), lines.Middle.Y - PosY())
                               .rotate(-RoundCoordinate(fRotate));
    return {map.mapRect(box), map.mapRect(ink)};
}

TPXTextResult TPXTextLayer::DrawText(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) {
    TPXTextStyle style = Style();
    // The box already has its size. With AutoSize, the engine would let it grow once more, beyond the bitmap.
    if (std::exchange(style.AutoSize, false)) {
        // The box was fitted to the text, so margins would take away room that it doesn't have,
        // and the large MaxLineWidth keeps lines from being wrapped anew.
        style.Align = LineAlignment();
        style.Layout = pxlCenter;
        style.HorzMargin = style.VertMargin = 0;
        style.Overflow = pxoTruncate;
        style.MaxLineWidth = INT_MAX;
    }
    return DrawTextOnCanvas(canvas, box, ShownText(), style, Frame(), drawing);
}

void TPXTextLayer::Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& asked) {
    TPXDrawing drawing = asked;
    drawing.AntiAliasText = drawing.AntiAlias;
    const TRect text = DrawText(canvas, box, drawing).TextRectUnzoomed;
    // A pass in pxdmDraw mode leaves the position and font height recorded by an earlier pass as
    // they are.
    if (drawing.Mode != pxdmDraw && (drawing.ZoomX == 1 || drawing.ZoomY == 1)) {
        fTextDrawPos = {text.Left, text.Top};
        fTextDrawFontH = canvas.Font().Height();
    }
}

TColor TPXTextLayer::KindEdgeSmoothingColor() const {
    if (!HasSolidFill() || fBorderShape == pxsRectangle) // letters need none, and emoji have other colours
        return clNone;
    if (ScaledBorderWidth(1) <= 0)
        return fFillColor;
    // Letters may lie across the border, so its colour serves only if they share it.
    return fBorderColor == fFont->Color() ? fBorderColor : clNone;
}

}
