// text_layer.cpp: properties and plain text. text_size.cpp: the size of the box.
// rich_text/formatted_layer.cpp: formatted text.
#pragma once

#include <algorithm>
#include <climits>
#include <optional>

#include <QRectF>

#include "layers/kinds/vector_layer.h"

class QPainter;

namespace pixolan {

class TPXRichText;
struct TPXTextRoom;

struct TPXTextLayerFields {
    QString fText;
    QString fRichText;
    bool fEnableFormatting = false;
    bool fAutoSize = false;
    bool fKeepsLines = false;
    TPXShape fBorderShape = pxsRectangle;
    TPXAlignment fAlignment = pxjLeft;
    TPXLayout fLayout = pxlTop;
    bool fReadOnly = false;
    TPXTextOverflow fTextOverflow = pxoTruncate;
    bool fWordWrap = true;
    double fHorzMargin = 0;
    double fVertMargin = 0;
    double fBorderRotate = 0;
    int fMaxWidth = -1;
    double fTextOffsetX = 0;
    double fTextOffsetY = 0;
    TPoint fTextDrawPos;
    int fTextDrawFontH = 0;
};

// Longer formatted texts can't be loaded from files. Nothing can stop their layout, which would keep the
// window busy for many seconds. See ReadRTF for what counts.
inline constexpr int64_t MostLettersInLayer = 5'000'000;

// Plain or formatted text inside a shape. Rotate turns the text; border and fill belong to the shape.
class TPXTextLayer : public TPXVectorLayer, private TPXTextLayerFields {
public:
    explicit TPXTextLayer(TPXLayerHost* owner);
    ~TPXTextLayer() override;

    // ---- The text. Lines end in CR LF ---------------------------------------------------------------------

    const QString& Text() const { return fText; }
    void SetText(const QString& text);                    // replaces the formatted text, too
    const QString& RichText() const { return fRichText; } // RTF
    void SetRichText(const QString& rtf);
    // Takes the text from an editor. If the user has aligned a paragraph in another way than the layer, the
    // paragraphs get the whole width of the box.
    void SetTypedRichText(const QString& rtf);
    bool EnableFormatting() const { return fEnableFormatting; }
    void SetEnableFormatting(bool enable) { Reshape(fEnableFormatting, enable); }
    bool IsFormatted() const { return fEnableFormatting && !fRichText.isEmpty() && !IsRuler(); }
    // The text, or the measure when the layer is a ruler.
    QString ShownText();
    // Reads plain text, ".rtf", ".doc" or ".docx". Raises if that gives no text.
    void LoadTextFromFile(const QString& fileName);
    void SetFont(const TFont& font) { *fFont = font; }
    void SetTextStyling(const TPXCanvasTextStyling& styling);
    bool ReadOnly() const { return fReadOnly; } // for the editor in the view
    void SetReadOnly(bool readOnly);
    void ActivateEditor();

    // ---- Its place in the box -----------------------------------------------------------------------------

    TPXAlignment Alignment() const { return fAlignment; }
    void SetAlignment(TPXAlignment alignment); // also changes paragraphs with the old alignment
    // Where the text stands in its box. In a left-aligned layer, each paragraph has its own alignment: this
    // is the one that they share, or else left.
    TPXAlignment AlignmentOfLines();
    TPXLayout Layout() const { return fLayout; }
    void SetLayout(TPXLayout layout);
    bool WordWrap() const { return fWordWrap; }
    void SetWordWrap(bool wrap);
    TPXTextOverflow TextOverflow() const { return fTextOverflow; } // of plain text that isn't wrapped
    void SetTextOverflow(TPXTextOverflow overflow);
    // Fractions of the box. Margins outside 0 to 1 are ignored.
    double HorzMargin() const { return fHorzMargin; }
    double VertMargin() const { return fVertMargin; }
    void SetHorzMargin(double margin);
    void SetVertMargin(double margin);
    double TextOffsetX() const { return fTextOffsetX; }
    double TextOffsetY() const { return fTextOffsetY; }
    void SetTextOffsetX(double offset) { Restyle(fTextOffsetX, offset); }
    void SetTextOffsetY(double offset) { Restyle(fTextOffsetY, offset); }
    bool HasFrame() const { return Frame().IsVisible(); }
    TPXShape BorderShape() const { return fBorderShape; }
    void SetBorderShape(TPXShape shape) { Reshape(fBorderShape, shape); }
    double BorderRotate() const { return fBorderRotate; }
    void SetBorderRotate(double degrees) { Restyle(fBorderRotate, degrees); }
    // Plain text with the line breaks that it has in the box, the point of the picture about which its lines
    // are rotated, and their size before rotation. Flipping comes after rotation.
    struct TLines {
        QString Text;
        TDPoint Middle;
        TSize Size;
        bool IsCut;      // by the box
        bool IsFrameCut; // the frame is larger than the box, as a line has no room in it
    };
    TLines ShownLines();
    // The place of the text, relative to the layer's position, and its font height when it was last drawn
    // unzoomed.
    TPoint TextDrawPos() const { return fTextDrawPos; }
    int TextDrawFontHeight() const { return fTextDrawFontH; }
    // Returns the place of a formatted text before rotation. `measure` returns its size.
    TPXTextRoom FormattedTextRoom(const std::function<TSize(int wrapWidth)>& measure) const;
    // Returns a function that draws formatted text in its place in the picture, without the frame. Empty for
    // plain text, and for an angle that isn't a multiple of 90 degrees: such text can only be rendered as
    // pixels.
    std::function<void(QPainter&)> FormattedDrawing();

    // ---- The size of the box ------------------------------------------------------------------------------

    // Whether the box follows the text, which is then centred in it.
    bool AutoSize() const { return fAutoSize; }
    void SetAutoSize(bool autoSize);
    // The width at which text wraps when the box is fitted to it. -1: no wrapping. 0: the layer's width.
    // A positive value: this many pixels, or less if the view ends before that. Other negative values hold a
    // LineLimit.
    int MaxWidth() const { return fMaxWidth; }
    void SetMaxWidth(int width);
    // The width that lines may reach before they break, in a box that becomes wider with its words. Without
    // KeepsLines, the text never gets narrower than the layer. 0: the box keeps its width. Files have no room
    // for a MaxWidth beside it, so it replaces that.
    int LineLimit() const { return fMaxWidth < -1 ? -std::max(fMaxWidth, -INT_MAX) : 0; }
    void SetLineLimit(int width) { SetMaxWidth(width > 1 ? -width : -1); }
    // The MaxWidth or the LineLimit, whichever the text has. 0: lines have no width of their own.
    int LongestLine() const { return std::max(fMaxWidth, LineLimit()); }
    void SetLongestLine(int width) { LineLimit() > 0 ? SetLineLimit(width) : SetMaxWidth(width); }
    // Whether the text keeps its lines when it is rotated. They then wrap at LongestLine, wherever the view
    // ends, keep their alignment, and rotate about the middle of the text. Needs AutoSize and a MaxWidth that
    // isn't 0.
    bool KeepsLines() const { return fKeepsLines; }
    void SetKeepsLines(bool keep) { Reshape(fKeepsLines, keep); }
    // `lengthenOnly`: wrapped text keeps the layer's current width, unless it grows to all sides.
    void SizeToText(bool enlargeOnly = false, bool lengthenOnly = false);
    TSize SizeOfText(bool lengthenOnly = false); // the size that the box would get
    // Whether a box of fixed size also becomes wider when its text needs room: a circle has to stay round,
    // and rotated lines lead to all sides.
    bool GrowsToAllSides() const;
    double LetterHeight(); // in pixels; the average when letters differ
    int LongestWord();     // the width of a line that has room for it
    int WidthForWords();   // the width of a box whose lines have room for each word

    // ---- As a layer ---------------------------------------------------------------------------------------

    void RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                     bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) override;
    bool CanDrawPart() const override;
    TRect DrawnBox() override;
    TPXLayerOutline Outline() override { return OutlineOf(Frame()); } // of the border
    double PreferredAspectRatio() const override;
    bool TurnsInsideBox() const override { return true; }
    double GetRotationForInteraction(bool alternate) const override;
    bool SupportsFeature(TPXLayerFeatures feature) override;
    void SetTextProperties(TPXTextAdjustment adjust, int value) override;
    QString GetDescription() override;
    void SetRulerMode(TPXRulerMode mode) override;
    QString RulerHint() override;
    QString GetAsSVG() override;
    void LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) override;
    bool AddToPDF(TPXPDFCanvas& dest) override;

protected:
    void SetKindDefaults() override;
    void AssignKind(TPXLayer& source) override;
    void SwapKind(TPXLayer& other) override;
    void ContentChanged() override;
    void Rotated() override;
    void TurnBy(bool alternate, double delta) override;
    void Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) override;
    double ProportionsAngle() const override { return fAspectRatioLocked ? fBorderRotate : 0; }
    bool CanShowMeasure() const override { return true; }
    bool IsElliptical() const override { return fBorderShape == pxsEllipse; }
    TColor KindEdgeSmoothingColor() const override;
    QString DescribedName(const QString& name) const override;
    void TransferFields(TPXLayerRecord& record) override;

private:
    friend class TPXLayerVocabulary;
    TPXTextLayerFields& Fields() { return *this; }
    void Restyle(double& field, double value);
    TPXFrameStyle Frame() const;
    TPXTextStyle Style() const;
    bool HasFixedLines() const;
    TPXAlignment LineAlignment() const;
    int GetWrapWidth() const;
    TSize NeededSize(int wrapWidth);
    TSize SizeOfShape();
    TSize SizeAroundTurned();
    // FormattedTextRoom for another size of the layer.
    TPXTextRoom RoomIn(TSize box, const std::function<TSize(int wrapWidth)>& measure) const;
    TPXTextResult DrawText(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing);

    std::shared_ptr<TPXRichText> EnsureRichEditor();
    std::shared_ptr<TPXRichText> FormattedText(); // null for a layer that isn't formatted
    void AlignParagraphs(TPXAlignment before);
    bool EachParagraphIs(TPXAlignment alignment); // the empty ones don't count
    TSize NeededFormattedSize(TPXRichText& text, TPXCanvas& canvas, const TPXTextStyle& style);
    void RenderRichText(TPXRichText& text, std::unique_ptr<TPXBitmap>& dest, TSize size, bool fastDrawing,
                        bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode);
    TPoint PlaceOfTurnedText(TSize text, TSize room) const;
    // The boxes around the lines and around their letters, from the corner of the layer.
    struct TSeenText {
        QRectF Lines;
        QRectF Ink;
    };
    TSeenText SeenPlainText();
    TSeenText SeenFormattedText();

    std::shared_ptr<TPXRichText> fRichEditor;
    QString fRichEditorText; // the RTF that `fRichEditor` holds
    // The last result of DrawnBox, and the state of the layer for which it is valid.
    struct TDrawnBox {
        unsigned Changes;
        TSize Size;
        TRect Box;
    };
    std::optional<TDrawnBox> fDrawnBox;
};

}
