/*
 * Declares the layer that fits one library shape into its box. Its own values sit in a struct that
 * the class inherits privately, so that they can be reset, copied and swapped as one. Outline and
 * drawing both start from Figure, which combines these values with the border, fill and rotation
 * of the layer.
 */
#pragma once

#include "layers/kinds/vector_layer.h"

namespace pixolan {

// A value added here takes part in AssignKind, SwapKind and SetKindDefaults by itself. The
// defaults below hold where SetKindDefaults names no other, as it does for fShape.
struct TPXShapeLayerFields {
    TPXShape fShape = pxsEllipse;
    int fShapeModifier = 0;
    int fAutoCurving = 0;
};

// One of the library's shapes, fitted into the layer's box.
class TPXShapeLayer : public TPXVectorLayer, private TPXShapeLayerFields {
public:
    explicit TPXShapeLayer(TPXLayerHost* owner);

    TPXShape Shape() const { return fShape; }
    void SetShape(TPXShape shape);
    // The sweep of an ellipse segment, the count of a custom shape.
    int ShapeModifier() const { return fShapeModifier; }
    void SetShapeModifier(int modifier);
    int AutoCurving() const { return fAutoCurving; } // rounds the corners: 0 to 100
    void SetAutoCurving(int curving);
    bool PointInShape(int x, int y, TPXPointBase base);

    TPXLayerOutline Outline() override { return OutlineOf(Figure()); }
    double PreferredAspectRatio() const override;
    bool TurnsInsideBox() const override { return true; }
    bool SupportsFeature(TPXLayerFeatures feature) override;
    QString GetDescription() override;
    QString GetAsSVG() override;
    void LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) override;
    bool AddToPDF(TPXPDFCanvas& dest) override;

protected:
    void SetKindDefaults() override;
    void AssignKind(TPXLayer& source) override;
    void SwapKind(TPXLayer& other) override;
    void Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) override;
    double ProportionsAngle() const override { return fRotate; }
    bool IsElliptical() const override { return fShape == pxsEllipse; }
    TColor KindEdgeSmoothingColor() const override;
    QString DescribedName(const QString& name) const override;
    void TransferFields(TPXLayerRecord& record) override;

private:
    friend class TPXLayerVocabulary;
    TPXShapeLayerFields& Fields() { return *this; }
    TPXFrameStyle Figure() const;
};

}
