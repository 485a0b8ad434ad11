// polyline_layer.cpp: the box, drawing, measuring, fewer points. polyline_points.cpp: setting and adding
// points. path_points.cpp: the lines between them, and editing those of a path.
#pragma once

#include <optional>

#include "layers/kinds/point_runs.h"
#include "layers/kinds/vector_layer.h"

namespace pixolan {

// These convert a coordinate in the text of a property: a number, or "MoveTo" and "Closed" for the markers.
QString PointValueToStr(int value);
int StrToPointValue(const QString& text); // raises EPXException "Not a valid point: ..."

struct TPXPolylineLayerFields {
    TPXDPointsList fPoints{true}; // in pixels of the picture
    bool fPolylineClosed = false;
    TPXGPPenStyle fLineStyle = pxgpSolid;
    bool fAutoSize = true;
    bool fUpdatePending = false; // the box may not match the points
    bool fScalePending = false;  // the box was resized, and the points have to follow
    int fAutoCurving = 0;
    std::optional<int> fBoxedRoom; // the LineRoom of the box; empty if the box wasn't made for these points
    double fTurned = 0;            // degrees by which the points were rotated since they were set
};

// An open line or a polygon through any number of points, or a complex path with curves and arcs. Markers
// (foundation/geometry/geometry.h) separate sub-paths.
//
// pxpbRange spans the layer's box as it was last returned, so that several points can be set in the same
// range.
class TPXPolylineLayer : public TPXVectorLayer, private TPXPolylineLayerFields {
public:
    explicit TPXPolylineLayer(TPXLayerHost* owner);
    // Copies `source`, or takes the outline of a layer of another kind.
    TPXPolylineLayer(TPXLayerHost* owner, TPXLayer& source);

    // ---- The look -----------------------------------------------------------------------------------------

    TColor LineColor() const { return fBorderColor; }
    void SetLineColor(TColor color) { SetBorderColor(color); }
    int LineWidth() const { return fBorderWidth; }
    void SetLineWidth(int width) { SetBorderWidth(width); }
    TPXGPPenStyle LineStyle() const { return fLineStyle; }
    void SetLineStyle(TPXGPPenStyle style) { Reshape(fLineStyle, style); }
    bool PolylineClosed() const { return fPolylineClosed; }
    void SetPolylineClosed(bool closed);
    int AutoCurving() const { return fAutoCurving; } // rounds the corners: 0 to 100
    void SetAutoCurving(int curving);
    // Whether the box follows the points. Otherwise they are scaled into the box.
    bool AutoSize() const { return fAutoSize; }
    void SetAutoSize(bool autoSize);
    // Whether each point has a format, which describes the line or curve that leads to it.
    bool EnableComplexPath() const { return fPoints.PointFormattingActive(); }
    void SetEnableComplexPath(bool enable);

    // ---- Reading points -----------------------------------------------------------------------------------

    int PointCount() const { return fPoints.PointCount(); }
    TDPoint GetPoints(int index, TPXPointBase base) const; // (-1, -1) for an index outside
    TPXDPointArray GetPoints(TPXPointBase base) const;
    TPXPointFormatArray GetPointFormats(TPXPointBase base) const; // "line to" where the path isn't complex
    TPoint GetPointR(int index);

    // ---- Replacing all points -----------------------------------------------------------------------------

    void SetPointsD(std::span<const TDPoint> points, TPXPointBase base);
    void SetPoints(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats,
                   TPXPointBase base);
    // Leaves out points that repeat the one before.
    void SetPoints(std::span<const TPoint> points, TPXPointBase base);
    void SetPoints(std::span<const TPoint> points, bool closePolyline, TPXPointBase base);
    // `coordinates` are x0, y0, x1, y1, ... Raises if their number is odd or less than four.
    void SetPoints(std::span<const int> coordinates, bool closePolyline, TPXPointBase base);
    // The same from a text with commas, in pxpbRange. Raises for a malformed text and then changes nothing.
    void SetPoints(const QString& coordinates, bool closePolyline, bool scalePoints);
    void SetPoints(TPXShape shape, bool closePolyline); // fills the box
    // Copies the points of `source`, which may be this layer, to the places that `way` returns. The figure
    // still counts as rotated by the same angle.
    void SetPointsOf(const TPXPolylineLayer& source, const std::function<TDPoint(TDPoint)>& way);
    void ClearAllPoints();

    // ---- Single points. Indexes outside the list are ignored ----------------------------------------------

    // `snapAngles` turns the point about the one before it, to a multiple of the view's rotation step.
    void SetPoint(int index, double x, double y, TPXPointBase base, bool snapAngles = false);
    void SetPoint(int index, double x, double y, const TPXPointFormat& format, TPXPointBase base,
                  bool snapAngles = false);
    void SetPointR(int index, TPoint point) { SetPoint(index, point.X, point.Y, pxpbRange); }
    // The first point moves the layer there, unless it is in pxpbRange. A point that repeats the last one
    // isn't added, unless it has a format.
    void AddPoint(double x, double y, TPXPointBase base, bool snapAngles = false);
    void AddPoint(TPoint point, TPXPointBase base, bool snapAngles = false);
    void AddPoint(double x, double y, const TPXPointFormat& format, TPXPointBase base,
                  bool snapAngles = false);
    void InsertPoint(int afterIndex, double x, double y, TPXPointBase base);
    void RemovePoint(int index) { RemovePoint(index, index); }
    void RemovePoint(int fromIndex, int toIndex);
    void SetPointCount(int count); // can only shorten the list

    // ---- As a user edits them -----------------------------------------------------------------------------

    // The index of the first point that is drawn. The points before it only fix the place of a path (see
    // TPXDPointsList::BeginsWithCorners).
    int FirstPoint() const;
    // The index of the point to which the line from this point leads; -1 if there is no line.
    int PointAfter(int index) const;
    std::vector<TPoint> DrawnLineAfter(int index); // in client pixels; empty without a line
    // For the first point of a closed curve, the index of its last one, and the other way round; -1 for other
    // points. Both lie in the same place, and are to be moved and removed together.
    int OtherEnd(int index) const;
    // Inserts a point into the line after `afterIndex`, where the line is nearest to (x, y). A path keeps its
    // shape.
    void InsertIntoLine(int afterIndex, double x, double y, TPXPointBase base);
    // Moves a point together with the curves on both sides.
    void MovePoint(int index, double x, double y, TPXPointBase base, bool snapAngles);

    // ---- Arcs, as points. A `count` of 0 takes one for each LayerCurveQuality degrees ---------------------

    // Appends a part of the ellipse that fills the box.
    void SetPoints(double startAngle, double sweepAngle, int count);
    // Appends an arc to the last point. Sizes and points are in pxpbRange. For `radiusMult` see
    // CalcArcThroughPoints.
    void AddCurvePoints(double startAngle, double sweepAngle, int ellipseWidth, int ellipseHeight,
                        int count = 0);
    void AddCurvePoints(double radiusMult, TPoint endPoint, int count = 0);
    // Bends the line from this point to the next.
    void InsertCurvePoints(int afterIndex, double radiusMult, int count = 0);

    // ---- All points at once. Curves of complex paths count as the lines that they are drawn with ----------

    // Moves the points to where they are drawn, and sets the rotation to 0.
    void FixRotation();
    void SimplifyPolygon(int maxPoints);
    void SimplifyPolygon2(double tolerance);
    // Replaces staircases of pixels by straight lines. Returns false if that saves no points or leaves no
    // figure.
    bool SmoothJaggedEdges();
    double CalculateLength(TPXUnits units);
    // These three treat the line as closed, and don't count holes.
    double CalculateArea(TPXUnits units);
    TPoint CalculateCentroid(TPXPointBase base);
    bool PointInPolygon(int x, int y, TPXPointBase base);

    // ---- As a layer ---------------------------------------------------------------------------------------

    // Mouse and commands rotate the points and leave `Rotate` at 0, as that would squeeze the rotated figure
    // into its box. Files don't store this angle, so it counts from 0 again after loading.
    double GetRotationForInteraction(bool alternate) const override;
    // Moves the whole figure, for example when the picture is rotated or mirrored. `way` converts its points;
    // `rotation` is its angle afterwards.
    void MoveFigure(const std::function<TDPoint(TDPoint)>& way, double rotation);
    void Update(bool forceUpdate) override;
    TPXLayerOutline Outline() override;
    bool TurnsInsideBox() const override { return true; }
    bool SupportsFeature(TPXLayerFeatures feature) override;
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
    void Resized(double dw, double dh) override;
    void TurnBy(bool alternate, double delta) override;
    void Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) override;
    TSize BoxMargin() const override { return {ScaledBorderWidth(1) + 2, ScaledBorderWidth(1) + 2}; }
    double ProportionsAngle() const override { return fRotate; }
    TColor KindEdgeSmoothingColor() const override;
    void TransferFields(TPXLayerRecord& record) override;

private:
    friend class TPXLayerVocabulary;
    TPXPolylineLayerFields& Fields() { return *this; }
    TDRect StoredBox() const { return {fPosX, fPosY, fPosX + fResizedWidth, fPosY + fResizedHeight}; }
    TDRect BoxInside(double inset) const;
    double ScalingInset() const;
    int LineRoom() const; // both sides together
    bool IsOneLine() const;
    bool PointsFill(const TDRect& room, double tolerance) const;
    void RenewCorners();
    void PointsChanged();
    bool EndsSubPath(int index) const;
    int SubPathStart(int index) const;
    // `isExact`: the figure is drawn exactly where its points are. Others are drawn one pixel smaller.
    void FitBox(bool isExact);
    void GrowBox(bool isExact, int border);
    void KeepLineInside(bool isExact, int border);
    void Reconcile();
    bool IsDot() const; // as small as its line is wide
    TPXPolylineStyle Style() const;
    bool LiesAsStored(const TPXPolylineStyle& style) const;
    TPXLayerOutline PlacedPoints();
    void TakeFigure(const TPXLayerOutline& figure, bool mayFillBox);
    TPointRuns Runs(TPXUnits units = pxuPixels);
    void SetRuns(const TPointRuns& runs);

    TDPoint InPicture(TDPoint point, TPXPointBase base) const;
    TPXPointFormat InPicture(TPXPointFormat format, TPXPointBase base) const;
    TDPoint NextPoint(TDPoint point, TPXPointBase base, bool snapAngles);
    TDPoint SnappedAfter(int previous, TDPoint point) const;
};

}
