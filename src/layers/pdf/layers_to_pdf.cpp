// Each kind of layer on a PDF page.
#include <cmath>

#include <QPainter>

#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/fitting.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_export.h"
#include "layers/pdf/pdf_canvas.h"
#include "layers/rich_text/rich_text.h"
#include "params/io_params.h"

namespace pixolan {

namespace {

// Text that is turned less than this is written flat, and so stays text.
constexpr double FlatTextLimit = 10;

// One layer's drawing, in pixels of the picture.
class TPage {
public:
    TPage(TPXPDFCanvas& canvas, const TPXPDFPlacement& placement, const TPXLayer& layer)
        : fCanvas(canvas), fPlacement(placement), fOpacity(layer.CombinedOpacity()), fFont(layer.Font()) {}

    struct TLook {
        TColor LineColor;
        int LineWidth;
        TColor FillColor = clNone;
        double FillOpacity = 1;
        double LineOpacity = 1;
    };

    // The whole border lies inside the box.
    void Shape(const TRect& box, TPXShape shape, double rotation, const TLook& look) {
        const double half = look.LineColor == clNone ? 0 : std::max(look.LineWidth, 0) / 2.0;
        const TDRect line(box.Left + half, box.Top + half, std::max(box.Right - half, box.Left + half),
                          std::max(box.Bottom - half, box.Top + half));
        fCanvas.AddShape(fPlacement.OnPage(line), shape, -RoundCoordinate(rotation), Paint(look));
    }
    void Ellipse(const TRect& box, const TLook& look) {
        fCanvas.AddEllipse(fPlacement.OnPage(box), Paint(look));
    }
    void Path(TPXDPointArray points, bool closed, const TLook& look) {
        ChangePoints(points, {}, [this](TDPoint p) { return fPlacement.OnPage(p); });
        fCanvas.AddLinePath(DPointsToPoints(points), closed, Paint(look));
    }
    struct TPlacing {
        TPXAlignment Alignment = pxjLeft;
        TPXLayout Layout = pxlTop;
        double Rotation = 0;
    };
    void Text(const TDRect& box, const QString& text, const TPlacing& placing) {
        const double across = placing.Alignment == pxjCenter ? 0.5 : placing.Alignment == pxjRight ? 1 : 0;
        const double down = placing.Layout == pxlCenter ? 0.5 : placing.Layout == pxlBottom ? 1 : 0;
        const TDPoint anchor{box.Left + across * box.Width(), box.Top + down * box.Height()};
        fCanvas.AddText(fPlacement.OnPage(anchor), Styled(text, placing));
    }
    void Text(TDPoint corner, const QString& text) {
        Text({corner.X, corner.Y, corner.X, corner.Y}, text, {});
    }

private:
    TPXPDFPaint Paint(const TLook& look) const {
        return {look.LineWidth > 0 ? look.LineColor : clNone, look.LineWidth * fPlacement.Scale,
                fOpacity * look.LineOpacity, look.FillColor, fOpacity * look.FillOpacity};
    }
    TPXPDFText Styled(const QString& text, const TPlacing& placing) const {
        return {text,
                *fFont,
                std::abs(fFont->Size()) * fPlacement.Scale * 96 / 72,
                placing.Rotation,
                fOpacity,
                placing.Alignment,
                placing.Layout};
    }

    TPXPDFCanvas& fCanvas;
    TPXPDFPlacement fPlacement;
    double fOpacity;
    const TFont* fFont;
};

}

TPXPDFPlacement TPXLayer::GetPDFPlacement() const {
    if (!fOwner)
        return {};
    const TPXRectangle all = fOwner->LayersRect(false, false);
    const TIOParams& params = fOwner->LayersIOParams();
    const int margin = params.PDF_PageMargin;
    TSize room{params.PDF_PaperWidth - 2 * margin, params.PDF_PaperHeight - 2 * margin};
    if (params.PDF_PaperWidth <= 0 || params.PDF_PaperHeight <= 0)
        room = {ScaleToPDFPoints(all.width), ScaleToPDFPoints(all.height)};
    const double scale =
        std::min(double(room.Width) / std::max(all.width, 1), double(room.Height) / std::max(all.height, 1));
    return {scale, margin, -all.x, -all.y};
}

// Adds what a page can't draw of the layer. False when the figure itself is still to come.
bool TPXLayer::AddLookToPDF(TPXPDFCanvas& dest) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(this);
    const bool isTurned =
        fFlip != fdNone || std::abs(fRotate) >= (text && text->IsFormatted() ? 1 : FlatTextLimit);
    const bool isFramed = OwnBitmap() && ScaledBorderWidth(1) > 0;
    const TLayerExport parts = ExportOf(*this, isFramed || (text && isTurned));
    if (parts.Picture)
        dest.AddImage(GetPDFPlacement().OnPage(parts.Picture->Extent()), **parts.Picture, 0,
                      CombinedOpacity(), fOwner->LayersIOParams());
    return !parts.HasFigure;
}

bool TPXImageLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        throw EPXException("Owner not assigned");
    fOwner->WaitForImageReady();
    if (AddLookToPDF(dest))
        return true;
    const TPXPDFPlacement placement = GetPDFPlacement();
    const TDPoint corner = placement.OnPage(TPoint{PosX(), PosY()});
    const TDRect place(corner.X, corner.Y, corner.X + RoundCoordinate(Width() * placement.Scale),
                       corner.Y + RoundCoordinate(Height() * placement.Scale));
    std::optional<TPXBitmap> flipped;
    if (fFlip != fdNone)
        flipped.emplace(*fBitmap).Flip(fFlip);
    // On the screen it is turned first and flipped then.
    dest.AddImage(place, flipped ? *flipped : *fBitmap, flipped ? -fRotate : fRotate, CombinedOpacity(),
                  fOwner->LayersIOParams());
    return true;
}

bool TPXShapeLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage page(dest, GetPDFPlacement(), *this);
    const TPage::TLook look{fBorderColor, fBorderWidth, fFillColor, fFillOpacity};
    // A page knows shapes only as they come, filling their box.
    if (fShapeModifier == 0 && fAutoCurving == 0 && fFlip == fdNone && Figure().AspectRatio == 0) {
        page.Shape(LayerRect(), fShape, fRotate, look);
    } else {
        const TPXLayerOutline outline = Outline();
        page.Path(outline.Points, outline.Closed, look);
    }
    return true;
}

bool TPXLineLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage page(dest, GetPDFPlacement(), *this);
    page.Path(Outline().Points, false, {fLineColor, fLineWidth});
    const TPXLineExport layout = ExportLayout();
    for (const TPXLineExport::TEnd& end : layout.Ends) {
        const TPage::TLook look{fLineColor, fLineWidth, end.FillColor};
        if (end.IsEllipse)
            page.Ellipse(GetPointsBounds(end.Points), look);
        else
            page.Path({end.Points.begin(), end.Points.end()}, end.Closed, look);
    }
    if (const auto& label = layout.Label) {
        page.Shape(label->Rect, fLabelShape, 0, {fBorderColor, label->BorderWidth, label->FillColor});
        // The rectangle of a level label along the line reaches further down than its text.
        const TDRect box = label->Rect;
        if (NormalizeAngleInt(RoundCoordinate(label->Rotation)) != 0)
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
    FixRotation();
    const TPointRuns runs = SplitIntoRuns(Outline());
    const bool closed =
        std::all_of(runs.begin(), runs.end(), [](const TPointRun& run) { return run.Closed; });
    const bool filled = EnableComplexPath() || std::any_of(runs.begin(), runs.end(),
                                                           [](const TPointRun& run) { return run.Closed; });
    if (!runs.empty())
        TPage(dest, GetPDFPlacement(), *this)
            .Path(JoinRuns(runs, closed), closed,
                  {fBorderColor, fBorderWidth, filled ? fFillColor : clNone, fFillOpacity});
    return true;
}

bool TPXAngleLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner || PointCount() < 3)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage page(dest, GetPDFPlacement(), *this);
    const TPXDPointArray points = Outline().Points;
    page.Path({points[1], points[0]}, false, {fBorderColor, fBorderWidth});
    page.Path({points[1], points[2]}, false, {fBorderColor, fBorderWidth});
    if (const QString label = FormattedLabel(); !label.isEmpty())
        page.Text(TextDrawPos(), label);
    return true;
}

bool TPXTextLayer::AddToPDF(TPXPDFCanvas& dest) {
    if (!fOwner)
        return false;
    if (AddLookToPDF(dest))
        return true;
    TPage page(dest, GetPDFPlacement(), *this);
    const TRect box = LayerRect();
    if (fBorderColor != clNone || fFillColor != clNone)
        page.Shape(box, fBorderShape, fBorderRotate,
                   {fBorderColor, fBorderWidth, fFillColor, fFillOpacity, fFillOpacity});
    if (const std::shared_ptr<TPXRichText> formatted = FormattedText()) {
        dest.AddDrawing([formatted, box, place = FormattedPlacement(), onPage = GetPDFPlacement(),
                         opacity = CombinedOpacity()](QPainter& painter) {
            const TDPoint corner = onPage.OnPage(TDPoint(0, 0));
            painter.translate(corner.X, corner.Y);
            painter.scale(onPage.Scale, onPage.Scale);
            painter.setOpacity(opacity);
            painter.setClipRect(box.ToQt());
            formatted->Paint(painter, place);
        });
        return true;
    }
    // Turned lines turn about the middle of their bounds, and on a page about the point that they are aligned
    // at.
    const auto [text, place, size] = ShownLines();
    const TPXAlignment alignment = fAutoSize ? pxjCenter : fAlignment;
    const double side = alignment == pxjLeft ? -0.5 : alignment == pxjRight ? 0.5 : 0;
    const TSize turned = CalcRotatedExtent(size.Width, size.Height, fRotate);
    const TDPoint middle(place.Left + (side + 0.5) * place.Width() - side * turned.Width,
                         place.Top + turned.Height / 2.0);
    const TDPoint anchor = RotateDPointXY({middle.X + side * size.Width, middle.Y - size.Height / 2.0},
                                          middle, RoundCoordinate(fRotate));
    page.Text({anchor.X, anchor.Y, anchor.X, anchor.Y}, text, {alignment, pxlTop, fRotate});
    return true;
}

}
