// Writes each kind of layer as SVG, and layers with their whole look. No layer is changed.
#include "bitmap/color_profile/color_matching.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/curves.h"
#include "foundation/geometry/geometry.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_export.h"
#include "layers/model/layer_look.h"
#include "layers/svg/svg_writer.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// The distance between a text and the border around it.
constexpr int LeastTextMargin = 3;

// The title becomes the layer's name when the file is read.
TSvgLook SvgLookOf(const TPXLayer& layer) {
    // The values follow the order of the fields in TSvgLook. A hint takes precedence over the name
    // as the title, while the id is the name in either case. Pictures get a fill opacity of 1, so
    // the one of the layer has no effect on them.
    return {layer.BorderWidth(),
            layer.BorderColor(),
            layer.FillColor(),
            layer.CombinedOpacity(),
            layer.Hint().isEmpty() ? layer.Name() : layer.Hint(),
            layer.Name(),
            layer.Kind() == pxlkImage ? 1 : layer.FillOpacity()};
}

// Works on a copy, so the caller's look keeps its id. Layers that consist of several elements use
// this for all but one of them, as an id may occur only once in a document.
TSvgLook WithoutId(TSvgLook look) {
    look.Id.clear();
    return look;
}

// A layer fades as a whole, so that its parts don't shine through each other.
QString Faded(const QString& elements, double opacity) {
    // Callers that pass the layer's opacity here first set the one in the look to 1. Otherwise it
    // would be applied twice, and 0.5 would be seen as 0.25.
    return opacity >= 1 || elements.isEmpty()
               ? elements
               : FormatTextDot("<g%s>%s</g>", SvgOpacityAttr(opacity), elements);
}

// The reverse of what KeepBetweenPixels does on reading: the middle of the first pixel is 0 in a
// layer, but half a pixel from the edge in a document.
TDPoint InDocument(TDPoint point) {
    return OffsetDPointXY(point, PixelMiddle, PixelMiddle);
}

// A border of width 2 gives a margin of 5. Without a border colour, the width doesn't matter.
int TextMargin(TColor borderColor, int borderWidth) {
    return borderColor == clNone ? 0 : borderWidth + LeastTextMargin;
}

// Takes the points of the layer, not of the document, as it moves them itself. Without formats,
// the flag decides whether the polygon is closed; with them, the formats do.
QString OutlineAsSVG(TPXLayerOutline outline, const TSvgLook& look) {
    ChangePoints(outline.Points, outline.Formats, InDocument);
    return outline.Formats.empty() ? SvgPolyPoints(outline.Points, outline.Closed, look)
                                   : SvgPath(outline.Points, outline.Formats, look);
}

// A curved line is part of a circle. It is written as one arc, which stays smooth.
QString LineAsSVG(const TPXDPointArray& points, TSvgLook look) {
    const TDPoint from = InDocument(points.front()), middle = InDocument(points[points.size() / 2]),
                  to = InDocument(points.back());
    // Twice the area of the three, positive when they run clockwise on the screen.
    const double area = (middle.X - from.X) * (to.Y - from.Y) - (middle.Y - from.Y) * (to.X - from.X);
    // Nearly straight lines end here, and so do those with coinciding points, whose area is 0.
    // Thus neither of the divisions below has a divisor of zero.
    if (std::abs(area) < 1)
        return SvgLine(from, to, look);
    // The radius of the circle through three points is the product of their distances, divided by
    // four times the area of their triangle. For (0, 0), (5, 5) and (10, 0), the doubled area is
    // -50 and the product 500, so the radius is 500 / 100 = 5.
    const double exactRadius = DPointDistance(from, middle) * DPointDistance(middle, to) *
                               DPointDistance(from, to) / (2 * std::abs(area));
    look.FillColor = clNone;
    // The radius is rounded down. Rounded up, it would flatten a half circle, while readers enlarge one that
    // is too small.
    const double radius = std::floor(exactRadius * 100) / 100;
    // The doubled area divided by the chord is the height of the middle point above the chord. It
    // exceeds the radius only if the arc is more than a half circle. This needs the exact radius:
    // compared with the rounded one, a half circle could count as more.
    const bool isMoreThanHalf = std::abs(area) / DPointDistance(from, to) > exactRadius;
    const TPXPointFormat formats[] = {
        {pxpaMoveTo}, CreatePointFormat(pxpaArcTo, false, radius, radius, 0, 0, isMoreThanHalf, area > 0)};
    return SvgPath(std::array{from, to}, formats, look);
}

// SVG has elements of its own for three shapes, as long as they fill their box upright.
QString ShapeAsSVG(TPXLayer& layer, TPXShape shape, int modifier, bool isPlain, TSvgLook look) {
    // A text without a frame gets an empty string here, so that only its letters are written.
    if (layer.ScaledBorderWidth(1) == 0 && look.FillColor == clNone)
        return {};
    const TPXLayerOutline outline = layer.Outline();
    const TDRect bounds = GetDPointsBounds(outline.Points);
    // The outline may be smaller than the box by this much and still count as filling it. With a
    // border of 4, a box of 100 needs an outline of at least 94.
    const int slack = layer.ScaledBorderWidth(1) + 2;
    const bool fillsBox =
        bounds.Width() >= layer.Width() - slack && bounds.Height() >= layer.Height() - slack;
    if (isPlain && fillsBox && (shape == pxsEllipse || shape == pxsRectangle || shape == pxsRoundRect))
        return SvgShape(shape, layer.LayerRect(), look, 0, modifier);
    look.RoundCorners = shape != pxsRectangle;
    return OutlineAsSVG(outline, look);
}

}

QString TPXImageLayer::GetAsSVG() {
    if (fOwner)
        fOwner->WaitForImageReady();
    TSvgLook look = SvgLookOf(*this);
    // Transparency may be in the pixels themselves or in a separate channel, which must be full.
    const bool isOpaque = fBitmap->AlphaLocation() != iaRGBA &&
                          (!fBitmap->HasAlphaChannel() || fBitmap->AlphaChannel()->SyncFull());
    // An opaque picture of a single colour becomes a rectangle, without an embedded bitmap. Its
    // opacity stays in the look, as Faded isn't used for it.
    if (!fBitmap->IsEmpty() && Rotate() == 0 && isOpaque && fBitmap->IsBlank()) {
        look.FillColor = InSRGB(*fBitmap)->Pixels(0, 0).ToColor();
        if (ScaledBorderWidth(1) == 0)
            look.LineWidth = 0;
        return SvgLink(SvgShape(pxsRectangle, LayerRect(), look), URL());
    }
    std::optional<TPXBitmap> flipped;
    if (Flip() != fdNone)
        flipped.emplace(*fBitmap).Flip(Flip());
    const TIOFileType format = fOwner ? fOwner->LayersIOParams().SVG_ImageCompression : ioPNG;
    // On the screen, the layer is rotated before it is flipped, and lies at the nearest whole pixel.
    TDRect box = LayerRect();
    const TDPoint way = DSub(MiddleOf(CoveredRect(*this)), MiddleOf(box));
    box.Offset(way.X, way.Y);
    const double opacity = std::exchange(look.Opacity, 1);
    // The bitmap is flipped before SVG rotates it, the opposite order to the layer's. A mirror
    // reverses the direction of a turn, so the angle changes its sign: turning by 30 and then
    // flipping equals flipping and then turning by -30.
    return SvgLink(
        Faded(SvgImage(flipped ? *flipped : *fBitmap, format, box, look, flipped ? -Rotate() : Rotate()),
              opacity),
        URL());
}

QString TPXShapeLayer::GetAsSVG() {
    TSvgLook look = SvgLookOf(*this);
    look.LineWidth = Figure().Border.Width;
    // Half a turn leaves the three plain shapes as they are. Other angles and curved shapes are
    // written as outlines.
    return SvgLink(
        ShapeAsSVG(*this, Shape(), ShapeModifier(), Figure().Angle % 180 == 0 && AutoCurving() == 0, look),
        URL());
}

QString TPXLineLayer::GetAsSVG() {
    const TPXLineExport layout = ExportLayout();
    TSvgLook look = SvgLookOf(*this);
    const double opacity = std::exchange(look.Opacity, 1);
    // Later elements cover earlier ones, so the line comes first, then its ends, then the label.
    QString svg = LineAsSVG(Outline().Points, look);
    for (const TPXLineExport::TEnd& end : layout.Ends) {
        const TSvgLook endLook{.LineWidth = end.IsEllipse && !end.Closed ? 0 : LineWidth(),
                               .LineColor = LineColor(),
                               .FillColor = end.FillColor,
                               .RoundCorners = Curve() != 0};
        const double outset = endLook.Inset();
        const TRect box = GetPointsBounds(end.Points);
        const TDPoint from = InDocument({box.Left - outset, box.Top - outset}),
                      to = InDocument({box.Right + outset, box.Bottom + outset});
        // Only the ellipse needs converted corners. OutlineAsSVG converts the points itself, and
        // doing it here as well would move them twice.
        svg += end.IsEllipse
                   ? SvgShape(pxsEllipse, {from.X, from.Y, to.X, to.Y}, endLook)
                   : OutlineAsSVG({{end.Points.begin(), end.Points.end()}, {}, end.Closed}, endLook);
    }
    if (const auto& label = layout.Label) {
        const TSvgLook frame{.LineWidth = label->BorderWidth,
                             .LineColor = LabelBorderColor(),
                             .FillColor = label->FillColor,
                             .Title = Hint(),
                             .FillOpacity = FillOpacity()};
        // The width is tested too, since TextMargin would return 3 for a border that has a colour
        // but no width.
        const int margin = label->BorderWidth > 0 ? TextMargin(LabelBorderColor(), label->BorderWidth) : 0;
        svg += SvgShape(LabelShape(), label->Rect, frame);
        TSvgTextPlace place{label->Rect, label->Alignment, pxlCenter, label->Rotation, margin};
        // A level label starts at its exact text position, moved up by the margin that is also
        // passed on. A rotated one is centred in its rectangle.
        if (label->IsLevel()) {
            place.Box.Top = label->TextPos.Y - margin;
            place.Layout = pxlTop;
        }
        svg += SvgTextBox(label->Text, LabelFont(), place, {}, false);
    }
    return SvgLink(Faded(svg, opacity), URL());
}

QString TPXPolylineLayer::GetAsSVG() {
    Update(false);
    TSvgLook look = SvgLookOf(*this);
    look.RoundCorners = !EnableComplexPath();
    return SvgLink(OutlineAsSVG(Outline(), look), URL());
}

QString TPXAngleLayer::GetAsSVG() {
    Update(false);
    // Point 1 is the vertex, from which both lines start, so fewer than three points make no
    // angle.
    if (PointCount() < 3)
        return {};
    const TPXDPointArray points = Outline().Points;
    const TSvgLook look = SvgLookOf(*this);
    const TPoint label = TextDrawPos();
    return SvgLink(SvgLine(InDocument(points[1]), InDocument(points[0]), WithoutId(look)) +
                       SvgLine(InDocument(points[1]), InDocument(points[2]), WithoutId(look)) +
                       SvgTextBox(FormattedLabel(), LabelFont(), {Bounds(label.X, label.Y, 200, 100)}, look),
                   URL());
}

QString TPXTextLayer::GetAsSVG() {
    Update(false);
    TSvgLook look = SvgLookOf(*this);
    look.LineOpacity = FillOpacity(); // the frame fades with its fill
    const double opacity = std::exchange(look.Opacity, 1);
    QString text;
    if (const auto draw = FormattedDrawing()) {
        text = SvgPainting(draw, look);
    } else {
        const auto [lines, middle, size, isCut, isFrameCut] = ShownLines();
        // The lines are placed around their own middle, which may differ from that of the layer.
        const TDPoint reach(size.Width / 2.0, size.Height / 2.0);
        const TSvgTextPlace place{
            .Box = {middle.X - reach.X, middle.Y - reach.Y, middle.X + reach.X, middle.Y + reach.Y},
            .Alignment = LineAlignment(),
            .Angle = double(RoundCoordinate(Rotate())),
            .Flip = Flip(),
            .FlipBox = LayerRect()};
        text = SvgTextLines(lines.split(u'\n'), *Font(), place, look);
        // Only the letters are cut. The frame is added afterwards and stays whole.
        if (isCut)
            text = SvgCut(text, LayerRect());
    }
    return SvgLink(
        Faded(ShapeAsSVG(*this, BorderShape(), 0, BorderRotate() == 0, WithoutId(look)) + text, opacity),
        URL());
}

QString SvgLayer(TPXLayer& layer) {
    NameDocumentProfile(layer);
    auto* text = dynamic_cast<TPXTextLayer*>(&layer);
    // The lowest layer has nothing beneath it to blend with. Without a mode, the result gets no
    // group.
    const TBlendModeName* mode = layer.LayerIndex() > 0 ? BlendModeName(layer.Operation()) : nullptr;
    // Readers without support for groups would blend the parts with each other.
    const bool blendsInParts = mode && (layer.SoftShadow.Enabled || (text && text->HasFrame()));
    // Formatted text without a drawing is included because GetAsSVG would write its lines in the
    // layer's one font.
    const TLayerExport parts =
        ExportOf(layer, blendsInParts || (text && text->IsFormatted() && !text->FormattedDrawing()));
    QString svg = parts.HasFigure ? layer.GetAsSVG() : QString();
    if (parts.Picture) {
        TSvgLook look = SvgLookOf(layer);
        look.LineWidth = 0; // the picture contains it
        const TIOFileType format =
            layer.Owner() ? layer.Owner()->LayersIOParams().SVG_ImageCompression : ioPNG;
        const QString picture = SvgImage(**parts.Picture, format, parts.Picture->Extent(), look);
        // The picture goes beneath the figure. GetAsSVG has already put the link around the
        // figure, so the picture gets one only when it stands alone.
        svg.prepend(parts.HasFigure ? picture : SvgLink(picture, layer.URL()));
    }
    return mode && !svg.isEmpty() ? FormatTextDot(R"(<g style="mix-blend-mode:%s">%s</g>)", mode->Svg, svg)
                                  : svg;
}

}
