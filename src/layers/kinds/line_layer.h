#pragma once

#include <optional>
#include <vector>

#include "layers/kinds/vector_layer.h"

namespace pixolan {

using TPXLinePoints = std::array<TDPoint, 2>;
using TPXLineIPoints = std::array<TPoint, 2>;

// The parts of a line layer besides the line itself, for export to documents. In pixels of the picture.
struct TPXLineExport {
    // An end shape, outlined with the line's colour and width.
    struct TEnd {
        bool IsEllipse = false; // `Points` are then the corners of its box
        TPXArrayOfTPoint Points;
        bool Closed = true;
        TColor FillColor = clNone;
    };
    // The label. It has the layer's LabelShape, LabelBorderColor and LabelFont.
    struct TLabel {
        QString Text;
        TRect Rect;
        TPoint TextPos;
        TColor FillColor = clNone;
        int BorderWidth = 0;
        TPXAlignment Alignment = pxjCenter;
        double Rotation = 0; // of the text

        // Whether the text is horizontal. It then starts at the height of TextPos; otherwise it is centred in
        // the rectangle.
        bool IsLevel() const;
    };
    std::vector<TEnd> Ends;
    std::optional<TLabel> Label;
};

struct TPXLineLayerFields {
    TPXLinePoints fPoints{{{0, 0}, {100, 0}}};
    QString fLabelText;
    TPXLineEndShape fStartShape = pxesNone;
    TPXLineEndShape fEndShape = pxesNone;
    int fShapeSize = 20;
    double fCurve = 0;
    TPXLineLabelPos fLabelPosition = pxlpAtEnd;
    TPXShape fLabelShape = pxsRectangle;
    TPXAlignment fLabelAlignment = pxjCenter;
    bool fReadOnly = false;
    TPXTextOverflow fTextOverflow = pxoTruncate;
    bool fUpdatePending = true;
    bool fPendingRotate = false;
    double fPendingRotateVal = 0;
    TColor fLineColor = clBlack;
    int fLineWidth = 1;
    TPXGPPenStyle fLineStyle = pxgpSolid;
    TColor fLineFillColor = clWhite;
    double fLabelHorzMargin = 0;
    double fLabelVertMargin = 0;

    // Results of measuring the geometry, unzoomed and relative to the layer's position.
    TRect fLabelDrawRect;
    QString fShownLabel; // shortened if the line is too short for it
    TDPoint fLabelDpi;   // the resolution with which the length in a ruler's label was measured
    TPXEndShapeDrawInfo fStartShapePoints;
    TPXEndShapeDrawInfo fEndShapePoints;
    TPoint fTextDrawPos;
    int fTextDrawFontH = 0;
    TRect fOffset; // the room that label and end shapes need on each side of the points
};

// A straight or curved line with shapes at its ends and a label, which may show the line's length. The box
// follows the two points. The border and fill fields of TPXLayer belong to the label.
class TPXLineLayer : public TPXVectorLayer, private TPXLineLayerFields {
public:
    explicit TPXLineLayer(TPXLayerHost* owner);

    // ---- The points. pxpbRange spans the box around the two -----------------------------------------------

    // `snapAngles` turns one point about the other, to a multiple of the view's rotation step.
    void SetPointsD(std::span<const TDPoint> points, TPXPointBase base = pxpbBitmap, bool snapAngles = false,
                    bool fixToStartPt = true);
    void SetPoints(std::span<const TPoint> points, TPXPointBase base = pxpbBitmap, bool snapAngles = false,
                   bool fixToStartPt = true);
    void SetPoints(double startX, double startY, double endX, double endY, TPXPointBase base = pxpbBitmap,
                   bool snapAngles = false, bool fixToStartPt = true);
    void SetPoints(int index, int x, int y, TPXPointBase base, bool snapAngles);
    TDPoint GetPoints(int index, TPXPointBase base) const;
    TPXLinePoints GetPoints(TPXPointBase base) const;
    void GetPoints(std::span<TPoint> points, TPXPointBase base) const; // raises unless there are two
    TPoint GetPointR(int index) const { return GetPoints(index, pxpbRange).ToPoint(); }
    void SetPointR(int index, TPoint point) { SetPoints(index, point.X, point.Y, pxpbRange, false); }
    TPoint LinePoint1() const { return fPoints[0].ToPoint(); }
    TPoint LinePoint2() const { return fPoints[1].ToPoint(); }
    void SetLinePoint1(TPoint point) { SetPoints(0, point.X, point.Y, pxpbBitmap, false); }
    void SetLinePoint2(TPoint point) { SetPoints(1, point.X, point.Y, pxpbBitmap, false); }
    int LineLength() const;
    void SetLineLength(int length); // moves the second point

    // The direction from the first point to the second. SetRotate takes effect on the points when the layer
    // is next measured, copied or updated.
    double Rotate() const override;
    // `fixedPoint` 1 keeps the first point in place, 2 the second, any other value the middle.
    void RotateLine(double angle, int fixedPoint);

    // ---- The line and its ends ----------------------------------------------------------------------------

    TColor LineColor() const { return fLineColor; }
    void SetLineColor(TColor color);
    int LineWidth() const { return fLineWidth; }
    void SetLineWidth(int width) { Reshape(fLineWidth, width); }
    TPXGPPenStyle LineStyle() const { return fLineStyle; }
    void SetLineStyle(TPXGPPenStyle style) { Reshape(fLineStyle, style); }
    // 0 is a straight line, 1 a half circle; larger values up to 10 are flatter. The sign selects the side.
    double Curve() const { return fCurve; }
    void SetCurve(double curve);
    TPXLineEndShape StartShape() const { return fStartShape; } // at the second point, where a drag ends
    void SetStartShape(TPXLineEndShape shape) { Reshape(fStartShape, shape); }
    TPXLineEndShape EndShape() const { return fEndShape; } // at the first point
    void SetEndShape(TPXLineEndShape shape) { Reshape(fEndShape, shape); }
    int ShapeSize() const { return fShapeSize; }
    void SetShapeSize(int size) { Reshape(fShapeSize, size); }
    TColor ShapeFillColor() const { return fLineFillColor; }
    void SetShapeFillColor(TColor color);

    // These return the values of the line. The setters change those of the label, too.
    TColor BorderColor() const override { return fLineColor; }
    void SetBorderColor(TColor color) override;
    int BorderWidth() const override { return fLineWidth; }
    void SetBorderWidth(int width) override;
    int ScaledBorderWidth(double factor) const override { return RoundCoordinate(fLineWidth * factor); }
    TColor FillColor() const override { return fLineFillColor; }
    void SetFillColor(TColor color) override;

    // ---- The label ----------------------------------------------------------------------------------------

    const QString& LabelText() const { return fLabelText; }
    void SetLabelText(const QString& text) { Reshape(fLabelText, text); }
    TPXLineLabelPos LabelPosition() const { return fLabelPosition; }
    void SetLabelPosition(TPXLineLabelPos position) { Reshape(fLabelPosition, position); }
    TPXShape LabelShape() const { return fLabelShape; }
    void SetLabelShape(TPXShape shape) { Reshape(fLabelShape, shape); }
    TPXAlignment LabelAlignment() const { return fLabelAlignment; }
    void SetLabelAlignment(TPXAlignment alignment) { Reshape(fLabelAlignment, alignment); }
    double LabelHorzMargin() const { return fLabelHorzMargin; } // fractions of the text's size
    double LabelVertMargin() const { return fLabelVertMargin; }
    void SetLabelHorzMargin(double margin) { Reshape(fLabelHorzMargin, margin); }
    void SetLabelVertMargin(double margin) { Reshape(fLabelVertMargin, margin); }
    TPXTextOverflow TextOverflow() const { return fTextOverflow; }
    void SetTextOverflow(TPXTextOverflow overflow) { Reshape(fTextOverflow, overflow); }
    TColor LabelBorderColor() const { return fBorderColor; }
    void SetLabelBorderColor(TColor color) { TPXLayer::SetBorderColor(color); }
    int LabelBorderWidth() const { return fBorderWidth; }
    void SetLabelBorderWidth(int width) { TPXLayer::SetBorderWidth(width); }
    TColor LabelFillColor() const { return fFillColor; }
    void SetLabelFillColor(TColor color) { TPXLayer::SetFillColor(color); }
    TColor LabelFillColor2() const { return fFillColor2; }
    void SetLabelFillColor2(TColor color) { SetFillColor2(color); }
    TPXGDIPlusGradient LabelFillGradient() const { return fFillGradient; }
    void SetLabelFillGradient(TPXGDIPlusGradient gradient) { SetFillGradient(gradient); }
    TFont& LabelFont() const { return *fFont; }
    void SetLabelFont(const TFont& font) { *fFont = font; }
    TPXCanvasTextStyling& LabelTextStyling() { return TextStyling(); }
    void SetLabelTextStyling(const TPXCanvasTextStyling& styling);
    bool ReadOnly() const { return fReadOnly; } // for the editor in the view
    void SetReadOnly(bool readOnly);

    // Relative to the layer's position; all zeros without a label.
    TRect LabelRect();
    int TextDrawFontHeight() const { return fTextDrawFontH; }
    void ActivateEditor();

    // ---- As a layer ---------------------------------------------------------------------------------------

    TPXLayerOutline Outline() override; // the line alone
    TPXLineExport ExportLayout();
    bool SupportsFeature(TPXLayerFeatures feature) override;
    void SetTextProperties(TPXTextAdjustment adjust, int value) override;
    QString GetDescription() override;
    double RulerValue(TPXRulerAspect aspect) override;
    QString RulerHint() override;
    QString GetAsSVG() override;
    void LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) override;
    bool AddToPDF(TPXPDFCanvas& dest) override;

protected:
    void SetKindDefaults() override;
    void AssignKind(TPXLayer& source) override;
    void SwapKind(TPXLayer& other) override;
    void ContentChanged() override { fUpdatePending = true; }
    void Settle() override;
    void Moved(double dx, double dy) override;
    void ResizeTo(double width, double height) override;
    void Resized(double dw, double dh) override;
    void Rotated() override;
    void Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) override;
    TSize BoxMargin() const override;
    bool CanShowMeasure() const override { return true; }
    TColor KindEdgeSmoothingColor() const override;
    void TransferFields(TPXLayerRecord& record) override;

private:
    friend class TPXLayerVocabulary;
    TPXLineLayerFields& Fields() { return *this; }
    TRect PointsBounds() const;
    void TurnPoints(double angle, int fixedPoint);
    void ApplyPendingRotation();
    bool HasLabelText() const { return IsRuler() || !fLabelText.isEmpty(); }
    bool LabelIsAtAnEnd() const { return fLabelPosition == pxlpAtStart || fLabelPosition == pxlpAtEnd; }
    // `corner` is the top left corner of the box around the points, unzoomed.
    TPXLineResult DrawLine(TPXCanvas& canvas, const TRect& box, TDPoint corner, const TPXDrawing& drawing);
    void ExportEnd(const TPXEndShapeDrawInfo& shape, TDPoint tip, TPXLineExport& layout) const;
};

}
