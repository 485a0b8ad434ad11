// Loads each kind of layer from an SVG tag.
#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "layers/svg/svg_document.h"
#include "layers/svg/svg_fill_rules.h"
#include "layers/svg/svg_tags.h"
#include "layers/svg/svg_writer.h"

namespace pixolan {

namespace {

constexpr int SmallestPolyline = 3;

void Require(bool holds, const char* message) {
    if (!holds)
        throw EPXException(message);
}

void RequireRead(bool wasRead) {
    Require(wasRead, "Unable to read this SVG Tag");
}

void RequireSize(double width, double height) {
    if (std::max(width, height) > PXGlobalSettings().SVGParams().MaxLayerSize)
        throw ESVGBeyondLayers("Layer exceeds maximum size");
}

TSVGShapeStyle StyleOf(const TPXLayer& layer) {
    return {.Opacity = layer.Opacity(),
            .FillOpacity = layer.FillOpacity(),
            .FillColor = layer.FillColor(),
            .StrokeColor = layer.BorderColor(),
            .StrokeWidth = double(layer.BorderWidth())};
}

// The fill of a layer has an opacity of its own, but its border has only that of the layer.
void TakeStyle(TPXLayer& layer, const TSVGShapeStyle& style) {
    const double fill = style.IsFilled() ? style.FillOpacity : 0,
                 outline = style.IsOutlined() ? style.StrokeOpacity : 0, most = std::max(fill, outline);
    layer.SetOpacity(style.Opacity * (most > 0 ? most : 1));
    layer.SetFillOpacity(fill > 0 ? fill / most : 1);
    layer.SetFillColor(fill > 0 ? style.FillColor : clNone);
    layer.SetFillColor2(clNone);
    layer.SetBorderColor(style.StrokeOpacity > 0 ? style.StrokeColor : clNone);
    layer.SetBorderWidth(style.StrokeWidth > 0 ? std::max(RoundCoordinate(style.StrokeWidth), 1) : 0);
}

void TakeTitleAndLink(TPXLayer& layer, const TPXSVGTag& tag) {
    if (!tag.Title.isEmpty())
        layer.SetName(tag.Title);
    if (!tag.Link.isEmpty())
        layer.SetURL(tag.Link);
}

// A layer's points are the middles of pixels, but its box begins at a whole pixel. So the points move by half
// a pixel where that brings them closer to their place.
void MoveIntoLayer(TSVGPathData& path) {
    const TDRect bounds = GetDPointsBounds(path.Points);
    const auto shift = [](double first) {
        return first - std::floor(first) > PixelMiddle - 1e-3 ? PixelMiddle : 0;
    };
    const double dx = -shift(bounds.Left), dy = -shift(bounds.Top);
    ChangePoints(path.Points, path.Formats, [=](TDPoint p) { return OffsetDPointXY(p, dx, dy); });
}

void RequireKindOfTag(TPXLayerKind kind, TPXSVGTagType type) {
    Require(IsSVGFigure(type), "Cannot assign this tag type to a layer");
    const TPXLayerKind needed = LayerKindOfSVGFigure(type);
    Require(kind == needed,
            needed == pxlkImage   ? "Image tags must be assigned to a TPXImageLayer"
            : needed == pxlkShape ? "Rect and ellipse tags must be assigned to a TPXShapeLayer"
            : needed == pxlkLine  ? "Line tags must be assigned to a TPXLineLayer"
            : needed == pxlkText  ? "Text tags must be assigned to a TPXTextLayer"
                                  : "Path, Polygon and Polyline tags must be assigned to a TPXPolylineLayer");
}

// If this takes too long for a figure, it can't become a layer.
TSVGPathData WoundForLayer(const TSVGPathData& path, const TSVGContext& context) try {
    return WoundAsEvenOdd(path, context.Work);
} catch (const EPlatformError& error) {
    throw ESVGBeyondLayers(error.Text());
}

// The range of a layer's points is drawn between whole pixels, even if it lies elsewhere. Two more points,
// which draw nothing, keep the others in the place that they have in the file.
void KeepBetweenPixels(TSVGPathData& path) {
    // Drawing programs write 5.4989 for 5.5.
    const auto place = [](double edge) {
        constexpr double nearly = 0.01;
        const double inLayer = edge - PixelMiddle, whole = std::round(inLayer);
        return std::abs(inLayer - whole) < nearly ? whole : inLayer;
    };
    ChangePoints(path.Points, path.Formats, [&](TDPoint p) { return TDPoint(place(p.X), place(p.Y)); });
    path.Points.insert(path.Points.begin(), TPXDPointsList::CornerCount, {});
    path.Formats.insert(path.Formats.begin(), TPXDPointsList::CornerCount, {pxpaMoveTo});
}

}

void TPXLayer::SetAsSVG(const QString& element) {
    if (element.isEmpty())
        return;
    // The result of GetAsSVG may be inside a link, a translucent group, and a document that clips it.
    const auto isWrapping = [](const TSVGElement& node) {
        return node.Name == u"a" || node.Name == u"g" || node.Name == u"svg";
    };
    const TSVGDocument document(element);
    const TSVGElement* figure = &document.Root();
    TSVGStyle inherited;
    QString link;
    while (isWrapping(*figure)) {
        inherited = inherited.For(*figure);
        if (figure->Name == u"a")
            link = figure->Href().toString();
        const auto inner = std::ranges::find_if(figure->Children, [&](const TSVGElement& node) {
            const TPXSVGTagType type = SVGTagTypeOf(node.Name);
            return isWrapping(node) || (IsSVGFigure(type) && LayerKindOfSVGFigure(type) == Kind());
        });
        if (inner == figure->Children.end())
            break;
        figure = &*inner;
    }
    const QString content = figure->Name.isEmpty() ? element : document.Content(*figure);
    const TPXSVGTagType type = SVGTagTypeOfText(content);
    RequireKindOfTag(Kind(), type);
    LoadFromSVGTag(MakeSVGTag(type, content, NormalizeSVGStyle(inherited), figure->Title(), link), {});
}

void TPXImageLayer::LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) {
    if (tag.Content.isEmpty())
        return;
    Require(tag.TagType == pxstImage, "Cannot assign this tag type to an image layer");
    TSVGImage image{Opacity()};
    TPXBitmap bitmap;
    RequireRead(ReadSVGImageTag(tag, context, image, &bitmap));
    const QRectF box = image.Box.Unturned();
    RequireSize(box.width(), box.height());
    const TSVGScale scale = image.Box.Scale();
    bitmap.Flip(scale.X < 0 ? fdHorizontal : scale.Y < 0 ? fdVertical : fdNone);
    bitmap.SwitchTo(*fBitmap);
    LayerChanged(true, true);
    SetOpacity(image.Opacity);
    SetRotateCenterX(0.5);
    SetRotateCenterY(0.5);
    SetRotate(-scale.Rotation);
    SetAspectRatioLocked(false);
    SetBounds(box.x(), box.y(), std::max(box.width(), 1.0), std::max(box.height(), 1.0));
    if (Rotate() != 0) { // a rotated picture is shown at a whole pixel, which may not be the nearest
        const TDPoint seen = MiddleOf(CoveredRect(*this));
        MoveTo(PosXD() + std::nearbyint(box.center().x() - seen.X),
               PosYD() + std::nearbyint(box.center().y() - seen.Y));
    }
    TakeTitleAndLink(*this, tag);
}

void TPXShapeLayer::LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) {
    if (tag.Content.isEmpty())
        return;
    Require(tag.TagType == pxstRect || tag.TagType == pxstCircle || tag.TagType == pxstEllipse,
            "Cannot assign this tag type to a shape layer");
    TSVGShape shape{StyleOf(*this)};
    RequireRead(ReadSVGShapeTag(tag, context, shape));
    const QRectF figure = shape.Box.Unturned();
    const double rotation = shape.Box.Scale().Rotation;
    const double radius =
        shape.Shape == pxsRoundRect ? shape.CornerRadius.width() * shape.Box.Scale().Mean() : 0;
    // The layer's box contains the rotated figure and all of its border.
    const QTransform turn = QTransform().rotate(rotation);
    QSizeF size = turn.mapRect(figure).size();
    if (shape.Shape == pxsEllipse)
        size = {std::hypot(figure.width() * turn.m11(), figure.height() * turn.m21()),
                std::hypot(figure.width() * turn.m12(), figure.height() * turn.m22())};
    const double reach = std::abs(turn.m11()) + std::abs(turn.m12()); // of a corner, relative to a side
    size -= QSizeF(2, 2) * radius * (reach - 1);
    const int border = shape.Style.IsOutlined() ? RoundCoordinate(shape.Style.StrokeWidth) : 0;
    // After a quarter turn, these three shapes fill their box again.
    const bool isLevel = std::abs(std::remainder(rotation, 90)) < 0.01;
    const double room = border * (shape.Shape == pxsRectangle ? reach : 1);
    size += QSizeF(1, 1) * (isLevel ? room : std::ceil(room) + 1); // points are the middles of pixels
    RequireSize(size.width(), size.height());

    SetAspectRatioLocked(false);
    SetShape(shape.Shape);
    SetShapeModifier(-RoundCoordinate(radius));
    TakeStyle(*this, shape.Style);
    SetRotate(isLevel ? 0 : -rotation);
    // Drawing programs write 5.4989 for 5.5, and a layer begins at the pixel that contains its position.
    const bool isOnPixels = shape.FillsWholePixels();
    const auto place = [&](double edge) { return isOnPixels ? std::round(edge) : edge; };
    SetBounds(place(figure.center().x() - size.width() / 2), place(figure.center().y() - size.height() / 2),
              size.width(), size.height());
    if (!isLevel && !figure.isEmpty()) {
        fAspectRatioLocked = true; // the setter would change the box
        SetOriginalAspectRatio((figure.width() + border) / (figure.height() + border));
    }
    TakeTitleAndLink(*this, tag);
}

void TPXLineLayer::LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) {
    if (tag.Content.isEmpty())
        return;
    Require(tag.TagType == pxstLine, "Cannot assign this tag type to a line layer");
    TSVGOutline line{StyleOf(*this)};
    RequireRead(ReadSVGLineTag(tag, context, line));
    RequireSize(DPointDistance(line.Path.Points[0], line.Path.Points[1]), line.Style.StrokeWidth);
    SetOpacity(line.Style.Opacity * line.Style.StrokeOpacity);
    SetLineColor(line.Style.StrokeColor);
    SetLineWidth(RoundCoordinate(line.Style.StrokeWidth));
    MoveIntoLayer(line.Path);
    SetPointsD(line.Path.Points);
    TakeTitleAndLink(*this, tag);
}

void TPXPolylineLayer::LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) {
    if (tag.Content.isEmpty())
        return;
    Require(IsSVGFigure(tag.TagType) && tag.TagType != pxstImage && tag.TagType != pxstText &&
                (tag.TagType != pxstLine || context.Part == TSVGContext::PaintedOutline),
            "Cannot assign this tag type to a polyline layer");
    TSVGOutline outline{StyleOf(*this)};
    RequireRead(ReadSVGFigure(tag, context, outline));
    TSVGPathData& path = outline.Path;
    if (outline.HasTooManyPoints(tag.TagType) && context.Part != TSVGContext::PaintedOutline)
        throw ESVGBeyondLayers("Point count exceeded");

    // Polylines that this program has written are restored exactly.
    const bool isPolyline = tag.TagType == pxstPolyline || tag.TagType == pxstPolygon;
    if (isPolyline && outline.IsPolylineOnPixels()) {
        SetPolylineClosed(path.Formats.back().ClosePath);
        path.Formats.clear();
        MoveIntoLayer(path);
        const auto [left, top, right, bottom] = GetDPointsBounds(path.Points);
        for (TDPoint& point : path.Points)
            point = {point.X - left + std::round(left), point.Y - top + std::round(top)};
    } else {
        // Layers fill a path by the winding rule.
        if (outline.Style.IsFilled() && outline.Style.EvenOdd && DependsOnFillRule(path))
            path = WoundForLayer(path, context);
        KeepBetweenPixels(path);
    }
    TakeStyle(*this, outline.Style);
    SetRotate(0);
    SetPoints(path.Points, path.Formats, pxpbBitmap);
    TakeTitleAndLink(*this, tag);
    Update(false);
    FitBox(/*isExact=*/true);
    fResizedWidth = std::max<double>(fResizedWidth, SmallestPolyline);
    fResizedHeight = std::max<double>(fResizedHeight, SmallestPolyline);
    RequireSize(Width(), Height());
}

void TPXAngleLayer::LoadFromSVGTag(const TPXSVGTag&, const TSVGContext&) {
    throw EPXException("Cannot assign tags to an angle layer");
}

void TPXTextLayer::LoadFromSVGTag(const TPXSVGTag& tag, const TSVGContext& context) {
    if (tag.Content.isEmpty())
        return;
    Require(tag.TagType == pxstText, "Cannot assign this tag type to a text layer");
    const TFont& font = *Font();
    TSVGText text{{Opacity(), font.Color(), font.Name(), double(std::abs(font.Height())), font.Style()}};
    RequireRead(ReadSVGTextTag(tag, context, text));
    const QRectF box = text.Box.Unturned();
    RequireSize(box.width(), box.height());

    SetFont(text.Style.Font(std::max(RoundCoordinate(text.Style.FontSize), 1)));
    SetText(text.Text);
    SetOpacity(text.Style.Opacity);
    // The element contains only letters, without a frame.
    SetBorderColor(clNone);
    SetFillColor(clNone);
    // The element is mirrored before it is rotated, a layer afterwards.
    const auto scale = text.Box.Scale();
    SetFlip(scale.X < 0 ? fdHorizontal : scale.Y < 0 ? fdVertical : fdNone);
    SetRotate(Flip() == fdNone ? -scale.Rotation : scale.Rotation);
    // Lines end as they do in the file, even if the letters become larger.
    SetMaxWidth(-1);
    SetKeepsLines(true);
    SetAutoSize(true);
    TakeTitleAndLink(*this, tag);
    SizeToText();
    RequireSize(Width(), Height());
    // Moves the letters to their place in the file. They may not be in the middle of the layer.
    const TRect own = LayerRect();
    const TLines lines = ShownLines();
    TDPoint middle = lines.Middle;
    if (Flip() == fdHorizontal)
        middle.X = own.Left + own.Right - middle.X;
    else if (Flip() == fdVertical)
        middle.Y = own.Top + own.Bottom - middle.Y;
    // The letters may be a little larger or smaller than in the file, which mustn't move the end by which
    // lines are aligned.
    const QTransform& m = text.Box.Transform;
    const double growth = (box.width() - lines.Size.Width) / std::max(std::hypot(m.m11(), m.m12()), 1e-9),
                 shift = (text.Anchor - 0.5) * growth;
    SetPosX(own.Left + RoundCoordinate(box.center().x() + shift * m.m11() - middle.X));
    SetPosY(own.Top + RoundCoordinate(box.center().y() + shift * m.m12() - middle.Y));
}

}
