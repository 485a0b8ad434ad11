// Each kind of layer as SVG, and a layer with all of its look. No layer is changed by it.
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_export.h"
#include "layers/svg/svg_writer.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// What a text keeps free of a border, besides its width.
constexpr int kTextMargin = 3;

// A layer that is read back takes its name from the title.
TSvgLook LookOf(const TPXLayer& layer) {
    return {layer.BorderWidth(),
            layer.BorderColor(),
            layer.FillColor(),
            layer.CombinedOpacity(),
            layer.Hint().isEmpty() ? layer.Name() : layer.Hint(),
            layer.Name(),
            layer.Kind() == pxlkImage ? 1 : layer.FillOpacity()};
}

TSvgLook WithoutId(TSvgLook look) {
    look.Id.clear();
    return look;
}

int TextMargin(TColor borderColor, int borderWidth) {
    return borderColor == clNone ? 0 : borderWidth + kTextMargin;
}

QString OutlineAsSVG(const TPXLayerOutline& outline, const TSvgLook& look) {
    return outline.Formats.empty() ? SvgPolyPoints(outline.Points, outline.Closed, look)
                                   : SvgPath(outline.Points, outline.Formats, look);
}

// A curved line is a part of a circle. As one arc it stays smooth, which its points in whole pixels would
// not.
QString LineAsSVG(const TPXDPointArray& points, TSvgLook look) {
    const TDPoint from = points.front(), middle = points[points.size() / 2], to = points.back();
    // Twice the area of the three, positive when they run clockwise on the screen.
    const double area = (middle.X - from.X) * (to.Y - from.Y) - (middle.Y - from.Y) * (to.X - from.X);
    if (std::abs(area) < 1)
        return SvgLine(from.ToPoint(), to.ToPoint(), look);
    const double radius = DPointDistance(from, middle) * DPointDistance(middle, to) *
                          DPointDistance(from, to) / (2 * std::abs(area));
    look.FillColor = clNone;
    // Rounded up, the radius of a half circle would flatten it; one that is too small is stretched to fit.
    const TPXPointFormat formats[] = {
        {pxpaMoveTo},
        CreatePointFormat(pxpaArcTo, false, std::floor(radius), std::floor(radius), 0, 0, false, area > 0)};
    return SvgPath(std::array{from, to}, formats, look);
}

// SVG has elements of its own for three shapes, as long as they fill their box upright.
QString ShapeAsSVG(TPXLayer& layer, TPXShape shape, bool isPlain, const TSvgLook& look) {
    if (layer.ScaledBorderWidth(1) == 0 && look.FillColor == clNone)
        return {};
    const TPXLayerOutline outline = layer.Outline();
    const TDRect bounds = GetDPointsBounds(outline.Points);
    const int slack = layer.ScaledBorderWidth(1) + 2;
    const bool fillsBox =
        bounds.Width() >= layer.Width() - slack && bounds.Height() >= layer.Height() - slack;
    if (isPlain && fillsBox && (shape == pxsEllipse || shape == pxsRectangle || shape == pxsRoundRect))
        return SvgShape(shape, layer.LayerRect(), look);
    return SvgPolyPoints(outline.Points, outline.Closed, look);
}

}

QString TPXImageLayer::GetAsSVG() {
    if (fOwner)
        fOwner->WaitForImageReady();
    TSvgLook look = LookOf(*this);
    const bool isOpaque = fBitmap->AlphaLocation() != iaRGBA &&
                          (!fBitmap->HasAlphaChannel() || fBitmap->AlphaChannel()->SyncFull());
    if (!fBitmap->IsEmpty() && Rotate() == 0 && isOpaque && fBitmap->IsBlank()) {
        look.FillColor = fBitmap->Pixels(0, 0).ToColor();
        if (ScaledBorderWidth(1) == 0)
            look.LineWidth = 0;
        return SvgLink(SvgShape(pxsRectangle, LayerRect(), look), URL());
    }
    // The element turns about its middle, wherever the layer's centre of rotation is.
    const TDPoint middle(PosXD() + Width() / 2.0, PosYD() + Height() / 2.0);
    const TDPoint turned = RotateDPointXY(
        middle, {PosXD() + Width() * RotateCenterX(), PosYD() + Height() * RotateCenterY()}, Rotate());
    TRect box = LayerRect();
    box.Offset(RoundCoordinate(turned.X - middle.X), RoundCoordinate(turned.Y - middle.Y));

    std::optional<TPXBitmap> flipped;
    if (Flip() != fdNone)
        flipped.emplace(*fBitmap).Flip(Flip());
    const TIOFileType format = fOwner ? fOwner->LayersIOParams().SVG_ImageCompression : ioPNG;
    return SvgLink(SvgImage(flipped ? *flipped : *fBitmap, format, box, look, Rotate()), URL());
}

QString TPXShapeLayer::GetAsSVG() {
    return SvgLink(ShapeAsSVG(*this, Shape(), Rotate() == 0 && AutoCurving() == 0, LookOf(*this)), URL());
}

QString TPXLineLayer::GetAsSVG() {
    const TPXLineExport layout = ExportLayout();
    const TSvgLook look = LookOf(*this);
    QString svg = LineAsSVG(Outline().Points, look);
    for (const TPXLineExport::TEnd& end : layout.Ends) {
        const TSvgLook endLook{LineWidth(), LineColor(), end.FillColor, look.Opacity};
        const int outset = endLook.Inset();
        const TRect box = GetPointsBounds(end.Points);
        svg += end.IsEllipse
                   ? SvgShape(pxsEllipse,
                              {box.Left - outset, box.Top - outset, box.Right + outset, box.Bottom + outset},
                              endLook)
                   : SvgPolyRuns(end.Points, end.Closed, endLook);
    }
    if (const auto& label = layout.Label) {
        const TSvgLook frame{label->BorderWidth, LabelBorderColor(), label->FillColor, look.Opacity, Hint()};
        const int margin = label->BorderWidth > 0 ? TextMargin(LabelBorderColor(), label->BorderWidth) : 0;
        svg += SvgShape(LabelShape(), label->Rect, frame);
        svg += SvgTextBox(label->Text, LabelFont(),
                          {label->Rect, label->Alignment, pxlCenter, label->Rotation, margin},
                          {.Opacity = look.Opacity}, false);
    }
    return SvgLink(svg, URL());
}

QString TPXPolylineLayer::GetAsSVG() {
    Update(false);
    return SvgLink(OutlineAsSVG(Outline(), LookOf(*this)), URL());
}

QString TPXAngleLayer::GetAsSVG() {
    Update(false);
    if (PointCount() < 3)
        return {};
    const TPXArrayOfTPoint points = DPointsToPoints(Outline().Points);
    const TSvgLook look = LookOf(*this);
    const TPoint label = TextDrawPos();
    return SvgLink(SvgLine(points[1], points[0], WithoutId(look)) +
                       SvgLine(points[1], points[2], WithoutId(look)) +
                       SvgTextBox(FormattedLabel(), LabelFont(), {Bounds(label.X, label.Y, 200, 100)}, look),
                   URL());
}

QString TPXTextLayer::GetAsSVG() {
    Update(false);
    TSvgLook look = LookOf(*this);
    look.LineOpacity = FillOpacity(); // the frame fades as a whole
    // Formatted text turns in quarters only.
    const double angle = EnableFormatting() ? std::trunc((Rotate() + 45) / 90) * 90 : Rotate();
    TSvgTextPlace place{
        LayerRect(), AutoSize() ? pxjCenter : Alignment(),     AutoSize() ? pxlCenter : Layout(),
        angle,       TextMargin(BorderColor(), BorderWidth()), Flip(),
        LayerRect()};
    QString text = ShownText();
    if (!IsFormatted()) {
        const TLines lines = ShownLines();
        text = lines.Text;
        place.Box = lines.Box;
        place.Layout = pxlTop;
        place.Margin = 0;
    }
    return SvgLink(ShapeAsSVG(*this, BorderShape(), BorderRotate() == 0, WithoutId(look)) +
                       SvgTextBox(text, *Font(), place, look, WordWrap() && IsFormatted()),
                   URL());
}

QString SvgLayer(TPXLayer& layer) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(&layer);
    const TLayerExport parts = ExportOf(layer, text && text->IsFormatted());
    QString svg = parts.HasFigure ? layer.GetAsSVG() : QString();
    if (parts.Picture) {
        TSvgLook look = LookOf(layer);
        look.LineWidth = 0; // the picture has it
        const TIOFileType format =
            layer.Owner() ? layer.Owner()->LayersIOParams().SVG_ImageCompression : ioPNG;
        const QString picture = SvgImage(**parts.Picture, format, parts.Picture->Extent(), look);
        svg.prepend(parts.HasFigure ? picture : SvgLink(picture, layer.URL()));
    }
    const TBlendModeName* mode = layer.LayerIndex() > 0 ? BlendModeName(layer.Operation()) : nullptr;
    return mode && !svg.isEmpty() ? FormatTextDot(R"(<g style="mix-blend-mode:%s">%s</g>)", mode->Svg, svg)
                                  : svg;
}

}
