// text_layer.cpp: properties, size, plain text. rich_text/formatted_layer.cpp: formatted text.
#pragma once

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

// Plain or formatted text inside a shape. Rotate turns the text; border and fill belong to the shape.
class TPXTextLayer : public TPXVectorLayer, private TPXTextLayerFields {
public:
    explicit TPXTextLayer(TPXLayerHost* owner);
    ~TPXTextLayer() override;

    // ---- The text. Lines end in CR LF ---------------------------------------------------------------------

    const QString& Text() const { return fText; }
    void SetText(const QString& text);                    // takes the place of the formatted text
    const QString& RichText() const { return fRichText; } // RTF
    void SetRichText(const QString& rtf);
    bool EnableFormatting() const { return fEnableFormatting; }
    void SetEnableFormatting(bool enable) { Reshape(fEnableFormatting, enable); }
    bool IsFormatted() const { return fEnableFormatting && !fRichText.isEmpty() && !IsRuler(); }
    // The text, or the measure when the layer is a ruler.
    QString ShownText();
    // Plain text, ".rtf", ".doc" or ".docx". Raises when there is no text to be had.
    void LoadTextFromFile(const QString& fileName);
    void SetFont(const TFont& font) { *fFont = font; }
    void SetTextStyling(const TPXCanvasTextStyling& styling);
    bool ReadOnly() const { return fReadOnly; } // for the editor in the view
    void SetReadOnly(bool readOnly);
    void ActivateEditor();

    // ---- Its place in the box -----------------------------------------------------------------------------

    TPXAlignment Alignment() const { return fAlignment; }
    void SetAlignment(TPXAlignment alignment); // takes along the paragraphs that have none of their own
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
    // Plain text as it is broken in the box, the point of the picture that its lines are turned about, and
    // their size before that. The layer is flipped afterwards.
    struct TLines {
        QString Text;
        TDPoint Middle;
        TSize Size;
        bool IsCut;      // by the box
        bool IsFrameCut; // which has grown beyond the box for a line that has no room there
    };
    TLines ShownLines();
    // Where, from the layer's position, and how large the text was last drawn at its own size.
    TPoint TextDrawPos() const { return fTextDrawPos; }
    int TextDrawFontHeight() const { return fTextDrawFontH; }
    // Where a formatted text of that measure would stand, upright.
    TPXTextRoom FormattedTextRoom(const std::function<TSize(int wrapWidth)>& measure) const;
    // Draws formatted text where it stands in the picture, without the frame. Empty for plain text, and for
    // one that is turned by less than a quarter: that has no other form than its rendering.
    std::function<void(QPainter&)> FormattedDrawing();

    // ---- The size of the box ------------------------------------------------------------------------------

    // The box follows the text, which then stands in its middle.
    bool AutoSize() const { return fAutoSize; }
    void SetAutoSize(bool autoSize);
    // Where text wraps when the box is sized to it. -1: nowhere. 0: at the layer's width. Others: at so many
    // pixels, or at the view's edge if that comes first; a negative one never before the layer's width.
    int MaxWidth() const { return fMaxWidth; }
    void SetMaxWidth(int width);
    // With AutoSize and a MaxWidth that is -1 or positive: the text turns as it stands. That is around its
    // middle, aligned as ever, and with lines that end at MaxWidth, wherever the view does.
    bool KeepsLines() const { return fKeepsLines; }
    void SetKeepsLines(bool keep) { Reshape(fKeepsLines, keep); }
    // `lengthenOnly`: wrapped text keeps the width that the layer has.
    void SizeToText(bool enlargeOnly = false, bool lengthenOnly = false);
    TSize SizeOfText(bool lengthenOnly = false); // that the box would get

    // ---- As a layer ---------------------------------------------------------------------------------------

    void RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                     bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) override;
    bool CanDrawPart() const override;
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
    TPXTextResult DrawText(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing);

    std::shared_ptr<TPXRichText> EnsureRichEditor();
    std::shared_ptr<TPXRichText> FormattedText(); // null for a layer that isn't formatted
    void AlignParagraphs(TPXAlignment before);
    TSize NeededFormattedSize(TPXRichText& text, TPXCanvas& canvas, const TPXTextStyle& style);
    void RenderRichText(TPXRichText& text, std::unique_ptr<TPXBitmap>& dest, TSize size, bool fastDrawing,
                        bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode);
    TPoint PlaceOfTurnedText(TSize text, TSize room) const;

    std::shared_ptr<TPXRichText> fRichEditor;
    QString fRichEditorText; // the RTF that it was last given
};

}
