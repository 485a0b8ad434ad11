#pragma once

#include <optional>

#include "layers/kinds/vector_layer.h"

namespace pixolan {

// The end of the first arm, the vertex, the end of the second arm.
using TPXAnglePoints = std::array<TPoint, 3>;

struct TPXAngleLayerFields {
    QString fLabelText = QStringLiteral("%s°");
    // In pixels of the picture. A point that isn't set is empty.
    std::array<std::optional<TDPoint>, 3> fPoints{TDPoint{0, 0}, TDPoint{0, 100}, TDPoint{100, 100}};
    int fLabelDecimalPlaces = 1;
    TPXAngleMode fAngleMode = pxaNormal;
    std::optional<double> fSweepAngle; // as SweepAngle reports it; files round the points
    // The inner box, around the points.
    double fRealPosX = 0;
    double fRealPosY = 0;
    double fRealWidth = 100;
    double fRealHeight = 100;
    TRect fOffset; // the room that label and arc need on each side of it
    bool fUpdatePending = true;
    double fWasRotate = 0; // the rotation that is already applied to the arms
};

// Measures an angle: two arms, an arc between them and a label. The box follows the three points.
class TPXAngleLayer : public TPXVectorLayer, private TPXAngleLayerFields {
public:
    explicit TPXAngleLayer(TPXLayerHost* owner);
    TPXAngleLayer(TPXLayerHost* owner, TPXLayer& source);

    // ---- The points. pxpbRange spans the inner box; a point that isn't set has UndefinedPoint ------------

    int PointCount() const; // up to the first that isn't set
    void Clear();
    void SetPoints(std::span<const TPoint> points, TPXPointBase base); // raises unless there are three
    // Sets the points in pixels of the picture, with fractions. `sweep` is the value for SweepAngle; if it is
    // empty, the angle is measured.
    void SetPointsD(std::span<const TDPoint> points, std::optional<double> sweep);
    // `snapAngles` turns the point about its neighbour, to a multiple of the view's rotation step.
    void SetPoints(int index, int x, int y, TPXPointBase base, bool snapAngles);
    TDPoint GetPoints(int index, TPXPointBase base) const;
    TPXAnglePoints GetPoints(TPXPointBase base) const;
    TPXDPointArray LeadingPoints() const; // in the picture, up to the first that isn't set
    TPoint GetPointR(int index) const { return GetPoints(index, pxpbRange).ToPoint(); }
    void SetPointR(int index, TPoint point) { SetPoints(index, point.X, point.Y, pxpbRange, false); }
    void InvertAngle(); // exchanges the arms

    // ---- Angles, from 0 to below 360; 0 while points are missing. Arms keep their length ------------------

    double StartAngle() const { return ArmAngle(0); }
    void SetStartAngle(double angle) { TurnArm(0, angle); }
    double EndAngle() const { return ArmAngle(2); }
    void SetEndAngle(double angle) { TurnArm(2, angle); }
    // The angle from the first arm to the second, or the rest of the circle if the mode asks for it.
    double SweepAngle() const;
    void SetSweepAngle(double angle);
    // The same angle as it is seen in the picture, whose pixels may not be square.
    double TrueSweep() const;
    TPXAngleMode AngleMode() const { return fAngleMode; }
    void SetAngleMode(TPXAngleMode mode);

    // ---- The look -----------------------------------------------------------------------------------------

    TColor LineColor() const { return fBorderColor; }
    void SetLineColor(TColor color) { SetBorderColor(color); }
    int LineWidth() const { return fBorderWidth; }
    void SetLineWidth(int width) { SetBorderWidth(width); }
    const QString& LabelText() const { return fLabelText; } // "%s" stands for the number
    void SetLabelText(const QString& text) { Reshape(fLabelText, text); }
    int LabelDecimalPlaces() const { return fLabelDecimalPlaces; }
    void SetLabelDecimalPlaces(int places) { Reshape(fLabelDecimalPlaces, places); }
    TFont& LabelFont() const { return *fFont; }
    void SetLabelFont(const TFont& font) { *fFont = font; }
    TPXCanvasTextStyling& LabelTextStyling() { return TextStyling(); }
    void SetLabelTextStyling(const TPXCanvasTextStyling& styling);
    // The label with its number, and the vertex of the angle, from which the label hangs, in the picture.
    QString FormattedLabel(bool stripZeros = true) const;
    TPoint TextDrawPos() const { return Flipped(GetPoints(1, pxpbBitmap)).ToPoint(); }

    // ---- As a layer ---------------------------------------------------------------------------------------

    TPXLayerOutline Outline() override; // the arms
    void RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                     bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) override;
    double PreferredAspectRatio() const override;
    double GetRotationForInteraction(bool alternate) const override { return ArmAngle(alternate ? 0 : 2); }
    bool SupportsFeature(TPXLayerFeatures feature) override;
    QString GetDescription() override { return FormattedLabel(false); }
    // By default TrueSweep, or the direction of the first arm, from its start to the vertex, while that is
    // drawn.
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
    void Resized(double dw, double dh) override;
    void Rotated() override;
    void TurnBy(bool alternate, double delta) override;
    void Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) override;
    TSize BoxMargin() const override;
    bool CanShowMeasure() const override { return true; }
    TColor KindEdgeSmoothingColor() const override;
    void TransferFields(TPXLayerRecord& record) override;

private:
    friend class TPXLayerVocabulary;
    TPXAngleLayerFields& Fields() { return *this; }
    TDRect InnerBox() const;
    void SetInnerBox(const TDRect& box); // moves and scales the points, too
    void NormalizePoints();
    void StorePoint(size_t index, std::optional<TDPoint> point);
    std::optional<TDPoint> InPicture(TPoint point, TPXPointBase base) const;
    // `pixelHeight` is the height of a pixel whose width is 1.
    double ArmAngle(size_t end, double pixelHeight = 1) const;
    double PixelHeight() const;
    void TurnArm(size_t end, double angle);
    void CompletePoints(size_t count);
    double AsReported(double angle) const;
    TRect RenderAngle(TPXCanvas& canvas, const TPXDrawing& drawing);
};

}
