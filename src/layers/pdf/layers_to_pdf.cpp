// Draws each kind of layer on a PDF page.
#include <cmath>

#include <QPainter>

#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_export.h"
#include "layers/model/layer_look.h"
#include "layers/pdf/pdf_canvas.h"
#include "layers/rich_text/rich_text.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Degrees. Text that is rotated by this much or more is written as a picture.
constexpr double FlatTextLimit = 10;

// Draws one layer, in pixels of the picture. The layer fades as a whole, so its opacity is left to the code
// that puts it on the page.
class TPage {
public:
    // The page keeps a reference to the canvas and the layer's font as a pointer, so it must not
    // outlive either. The font is dereferenced only when text is written; figures alone don't need
    // one.
    TPage(TPXPDFCanvas& canvas, const TPXPDFPlacement& placement, const TPXLayer& layer)
        : fCanvas(canvas), fPlacement(placement), fFont(layer.Font()) {}

    // The whole border lies inside the box.
    void Shape(const TRect& box, const TPXFrameStyle& figure) {
        // An empty path means that the shape has no upright form of its own, and its outline is
        // used instead. If the border is so thick that it fills the shape, a figure from
        // FilledByLine is drawn in its place. That figure must not meet the condition again, or
        // the calls would not end.
        const QPainterPath upright = UprightShapePath(box, figure);
        if (!upright.isEmpty() && LineFillsShape(figure.Border, box))
            return Shape(box, FilledByLine(figure, box));
        Figure(!upright.isEmpty() ? TFigurePaths{upright, {}} : PathsOf(ShapeOutline(box, figure)),
               figure.Border, figure.Fill, figure.Shape == pxsRectangle && figure.Curving == 0);
    }
    void Figure(const TFigurePaths& paths, const TPXLineStyle& line, const TPXFillStyle& fill,
                bool hasMitredCorners) {
        // A width of 0 has to switch the line off by its colour. Widths are in pixels and are
        // scaled with the picture: 4 pixels at a scale of 0.75 become 3 units on the page.
        TPXPDFPaint paint{.LineColor = line.Width > 0 ? line.Color : clNone,
                          .LineWidth = line.Width * fPlacement.Scale,
                          .LineOpacity = line.Opacity,
                          .FillColor = fill.Color,
                          .FillOpacity = fill.Opacity,
                          .RoundCorners = !hasMitredCorners};
        const TDPoint origin = fPlacement.OnPage(TDPoint(0, 0));
        // Points are scaled first and then moved. With the origin at 20,30 and a scale of 0.5, the
        // point 100,40 lands at 70,50.
        const QTransform onPage =
            QTransform::fromTranslate(origin.X, origin.Y).scale(fPlacement.Scale, fPlacement.Scale);
        if (!paths.Closed.isEmpty())
            fCanvas.AddPath(onPage.map(paths.Closed), paint);
        // Open paths share the paint but get no fill, so the closed ones have to be added before
        // the fill colour is removed.
        paint.FillColor = clNone;
        if (!paths.Open.isEmpty())
            fCanvas.AddPath(onPage.map(paths.Open), paint);
    }
    // Callers fill this by position, as in {pxjCenter, pxlCenter, rotation}, so the order of the
    // members matters. The defaults stand for level text that starts at its top left corner and
    // isn't cut.
    struct TPlacing {
        TPXAlignment Alignment = pxjLeft;
        TPXLayout Layout = pxlTop;
        double Rotation = 0;
        std::optional<TDRect> Cut = {};
    };
    void Text(const TDRect& box, const QString& text, const TPlacing& placing) {
        // The alignment picks the point of the box to which the text is tied: in a box from 10 to
        // 110, left gives 10, centre 60 and right 110. The text is aligned to this point on the
        // page as well.
        const double across = placing.Alignment == pxjCenter ? 0.5 : placing.Alignment == pxjRight ? 1 : 0;
        const double down = placing.Layout == pxlCenter ? 0.5 : placing.Layout == pxlBottom ? 1 : 0;
        const TDPoint anchor{box.Left + across * box.Width(), box.Top + down * box.Height()};
        fCanvas.AddText(fPlacement.OnPage(anchor), Styled(text, placing));
    }
    void Text(TDPoint corner, const QString& text) {
        // In a box without size, each alignment gives the same point, so the corner itself is the
        // anchor.
        Text({corner.X, corner.Y, corner.X, corner.Y}, text, {});
    }

private:
    TPXPDFText Styled(const QString& text, const TPlacing& placing) const {
        return {.Text = text,
                .Font = *fFont,
                .FontSize = ToQFont(*fFont).pixelSize() * fPlacement.Scale,
                .Rotation = placing.Rotation,
                .Alignment = placing.Alignment,
                .Layout = placing.Layout,
                .Cut = placing.Cut ? std::optional(fPlacement.OnPage(*placing.Cut)) : std::nullopt};
    }

    TPXPDFCanvas& fCanvas;
    TPXPDFPlacement fPlacement;
    const TFont* fFont;
};

}

TPXPDFPlacement TPXLayer::GetPDFPlacement() const {
    if (!fOwner)
        return {};
    const TPXRectangle all = fOwner->LayersRect(false, false);
    const TIOParams& params = fOwner->LayersIOParams();
    const int margin = params.PDF_PageMargin;
    // The margin is taken off on both sides. Paper of 600 by 800 with a margin of 50 leaves 500 by
    // 700, and layers that cover 1000 by 1000 get the smaller scale, 0.5, so that they fit both
    // ways. Without a paper size, the room is the picture's own size in points.
    TSize room{params.PDF_PaperWidth - 2 * margin, params.PDF_PaperHeight - 2 * margin};
    if (params.PDF_PaperWidth <= 0 || params.PDF_PaperHeight <= 0)
        room = InchesToPDFPoints(params.InchesOf({all.width, all.height}));
    const double scale =
        std::min(double(room.Width) / std::max(all.width, 1), double(room.Height) / std::max(all.height, 1));
    return {scale, margin, -all.x, -all.y};
}

// Adds the parts of the layer that a page can't draw, as a picture. Returns false if the figure itself still
// has to be drawn.
bool TPXLayer::AddLookToPDF(TPXPDFCanvas& dest) {
    auto* text = dynamic_cast<TPXTextLayer*>(this);
    // Plain text becomes a picture if it is flipped or turned by at least FlatTextLimit in either
    // direction: 9 degrees stays text, -10 doesn't. Formatted text becomes one only if it can't
    // supply a drawing.
    const bool isRendered =
        text && (text->IsFormatted() ? !text->FormattedDrawing()
                                     : fFlip != fdNone || std::abs(fRotate) >= FlatTextLimit);
    const bool isFramed = OwnBitmap() && ScaledBorderWidth(1) > 0;
    const TLayerExport parts = ExportOf(*this, isFramed || isRendered);
    // The picture is placed by its own extent, without rotation and at full opacity. The
    // parameters come from the owner, so callers have to make sure that there is one.
    if (parts.Picture)
        dest.AddImage(GetPDFPlacement().OnPage(parts.Picture->Extent()), **parts.Picture, 0, 1,
                      fOwner->LayersIOParams());
    return !parts.HasFigure;
}

bool TPXImageLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        throw EPXException("Owner not assigned");
    // The wait has to come before anything reads the bitmap of the layer.
    fOwner->WaitForImageReady();
    if (AddLookToPDF(dest))
        return true;
    const TDRect place = GetPDFPlacement().OnPage(BoxTurnedAboutItsMiddle(*this));
    std::optional<TPXBitmap> flipped;
    // The flip is applied to a second bitmap, which leaves the one of the layer as it is. As it
    // comes before the rotation here, the angle changes its sign: a flipped layer at 30 degrees is
    // written at -30.
    if (fFlip != fdNone)
        flipped.emplace(*fBitmap).Flip(fFlip);
    // On the screen, the layer is rotated before it is flipped.
    dest.AddImage(place, flipped ? *flipped : *fBitmap, flipped ? -fRotate : fRotate, 1,
                  fOwner->LayersIOParams());
    return true;
}

bool TPXShapeLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage page(dest, GetPDFPlacement(), *this);
    // Without a flip, the figure is built from the upright box. A flipped shape is drawn from its
    // outline instead. Either way, only a rectangle without curving keeps mitred corners.
    if (fFlip == fdNone)
        page.Shape(LayerRect(), Figure());
    else
        page.Figure(PathsOf(Outline()), Figure().Border, FillStyle(),
                    fShape == pxsRectangle && fAutoCurving == 0);
    return true;
}

bool TPXLineLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage page(dest, GetPDFPlacement(), *this);
    const TPXLineStyle line{fLineColor, fLineWidth};
    page.Figure(PathsOf(Outline()), line, {}, false);
    const TPXLineExport layout = ExportLayout();
    for (const TPXLineExport::TEnd& end : layout.Ends) {
        TFigurePaths paths =
            PathsOf({{end.Points.begin(), end.Points.end()}, {}, end.IsEllipse || end.Closed});
        // The points of an elliptical end serve only for their bounding box, into which the
        // ellipse is drawn. Such an end is always passed as closed above, so its path is found in
        // Closed.
        if (end.IsEllipse) {
            const QRectF box = paths.Closed.boundingRect();
            paths.Closed.clear();
            paths.Closed.addEllipse(box);
        }
        // An ellipse that isn't marked as closed gets a line of width 0, so only its fill is
        // drawn.
        page.Figure(paths, end.IsEllipse && !end.Closed ? TPXLineStyle{fLineColor, 0} : line,
                    {.Color = end.FillColor}, fCurve == 0);
    }
    // The label comes after the line and its ends, so that it covers them where they overlap, and
    // its frame comes before its text.
    if (const auto& label = layout.Label) {
        page.Shape(label->Rect, {.Shape = fLabelShape,
                                 .Border = {fBorderColor, label->BorderWidth},
                                 .Fill = {.Color = label->FillColor, .Opacity = FillOpacity()}});
        const TDRect box = label->Rect;
        // A turned label is tied to the middle of its box. A level, centred one takes its height
        // from TextPos and its middle from the box; the others start at TextPos.
        if (!label->IsLevel())
            page.Text(box, label->Text, {pxjCenter, pxlCenter, label->Rotation});
        else if (label->Alignment == pxjCenter)
            page.Text({box.Left, double(label->TextPos.Y), box.Right, box.Bottom}, label->Text, {pxjCenter});
        else
            page.Text(label->TextPos, label->Text);
    }
    return true;
}

bool TPXPolylineLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage(dest, GetPDFPlacement(), *this)
        .Figure(PathsOf(Outline()), BorderStyle(), FillStyle(), EnableComplexPath());
    return true;
}

// An angle is written as a picture because of its arc.
bool TPXAngleLayer::AddToPDF(TPXPDFCanvas& dest) {
    // With fewer than three points, nothing is added and the result is false.
    return fOwner && PointCount() >= 3 && AddLookToPDF(dest);
}

bool TPXTextLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage page(dest, GetPDFPlacement(), *this);
    const TRect box = LayerRect();
    // The frame is drawn first, or its fill would cover the text.
    if (Frame().IsVisible())
        page.Shape(box, Frame());
    if (const auto draw = FormattedDrawing()) {
        // The function holds its own copies of the drawing and the placement, so it doesn't depend
        // on this method still running when it is called. The painter is moved before it is
        // scaled, which gives the same mapping as in TPage::Figure.
        const auto drawOnPage = [draw, onPage = GetPDFPlacement()](QPainter& painter) {
            const TDPoint corner = onPage.OnPage(TDPoint(0, 0));
            painter.translate(corner.X, corner.Y);
            painter.scale(onPage.Scale, onPage.Scale);
            draw(painter);
        };
        dest.AddDrawing(drawOnPage);
        return true;
    }
    // Rotated lines turn about their middle in the layer, but about their anchor on a page.
    const auto [text, middle, size, isCut, isFrameCut] = ShownLines();
    const TPXAlignment alignment = LineAlignment();
    // The anchor is the point at the top of the lines that fits their alignment, turned about the
    // middle. Lines of 80 by 20 around 100,50 have it at 60,40 if left-aligned, 100,40 if centred
    // and 140,40 if right-aligned, before the turn.
    const double side = alignment == pxjLeft ? -0.5 : alignment == pxjRight ? 0.5 : 0;
    const TDPoint anchor = RotateDPointXY({middle.X + side * size.Width, middle.Y - size.Height / 2.0},
                                          middle, RoundCoordinate(fRotate));
    page.Text({anchor.X, anchor.Y, anchor.X, anchor.Y}, text,
              {alignment, pxlTop, fRotate, isCut ? std::optional<TDRect>(box) : std::nullopt});
    return true;
}

}
