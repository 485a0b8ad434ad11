/*
 * Reads single SVG tags, with the styles and transforms of their containers, into outlines,
 * shapes, texts and pictures for layers. The reading functions use a TTagReader, which parses the
 * tag and settles its style and transform, and they return false for a tag of another type.
 * Outlines end up with transformed points, while shapes, texts and pictures keep their own box
 * together with the transform. ReadSVGFigure stands above the readers of paths, lines, polygons
 * and shapes and turns what they return into a path, with common rules for dots and dashes.
 */
#include "layers/svg/svg_tags.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include <QFontMetricsF>
#include <QScopedValueRollback>

#include "bitmap/pxgdiplus.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/point_runs.h"
#include "layers/svg/svg_document.h"
#include "layers/svg/svg_fill_rules.h"
#include "layers/svg/svg_values.h"
#include "platform/graphics/text_layout.h"
#include "platform/text/direction_marks.h"

namespace pixolan {

namespace {

// The position of a name is its TPXSVGTagType, so both must have the same order; the assertion
// checks only the number.
constexpr QStringView TagNames[] = {
    u"svg",      u"image",         u"path",    u"rect",   u"circle",         u"ellipse",
    u"line",     u"polyline",      u"polygon", u"text",   u"marker",         u"desc",
    u"metadata", u"foreignObject", u"a",       u"g",      u"title",          u"!--",
    u"?xml",     u"defs",          u"style",   u"switch", u"linearGradient", u"radialGradient",
    u"use",      u"symbol"};
static_assert(std::size(TagNames) == pxstOther);

// A rectangle with smaller corners doesn't become a rounded layer.
constexpr double LeastRoundCorner = 3;

// Returns what is left of the transform after a figure was moved to its place and reduced evenly, by the
// smaller of the transform's two scales. Without that, the coordinates of maps would exceed the limit, as
// they are metres from a distant point.
QTransform AfterPlacing(const QTransform& m) {
    // Scales of 0.1 and 0.2 leave 1 and 2, as 0.1 is taken out. Enlargement isn't taken out, so 2
    // and 3 stay. The lower bound prevents a division by zero for a figure squeezed flat.
    const TSVGScale scale = GetSVGTransformScale(m);
    const double reduced = std::clamp(std::min(std::abs(scale.X), std::abs(scale.Y)), 1e-9, 1.0);
    return {m.m11() / reduced, m.m12() / reduced, m.m21() / reduced, m.m22() / reduced, 0, 0};
}

// A tag's element, with its final style and transform.
class TTagReader {
public:
    TTagReader(const TPXSVGTag& tag, const TSVGContext& context)
        : fDocument(tag.Content), fContext(context), Element(fDocument.Root()),
          Type(SVGTagTypeOf(Element.Name)), Style(ReadSVGStyle(tag.InheritedStyles).For(Element)) {
        Transform = ApplySVGTransformList(tag.ActiveTransforms,
                                          QTransform::fromScale(context.ScaleX, context.ScaleY));
        Transform = ApplySVGTransformList(Element.Attribute(u"transform"), Transform);
        // Undoes what AfterPlacing returns, so scales of 0.1 and 0.2 become 0.1 and 0.1. Mapping
        // the result by AfterPlacing gives the full transform again, on which ReadPaintedOutline
        // relies.
        if (!context.Stretches)
            Transform *= AfterPlacing(Transform).inverted();
    }

    double Across(QStringView name, double absent = 0) const {
        return ParseSVGLength(Element.Attribute(name), fContext.ViewBox.width(), absent);
    }
    double Down(QStringView name, double absent = 0) const {
        return ParseSVGLength(Element.Attribute(name), fContext.ViewBox.height(), absent);
    }
    // For lengths without a direction, such as the width of a line, which can't follow two
    // different scales.
    double Scaled(double length) const {
        return LimitSVGCoordinate(length * GetSVGTransformScale(Transform).Mean());
    }

    void Read(TSVGShapeStyle& style) const {
        if (fContext.Reset)
            style = {};
        ReadSVGShapeStyle(Style, fContext, style);
        // A width of 0 stays 0, as raising it would show an outline where the file wants none.
        if (style.StrokeWidth > 0)
            style.StrokeWidth = std::max(Scaled(style.StrokeWidth), fContext.RaisesThinLines ? 1.0 : 0.0);
        for (qreal& length : style.Dashes)
            length = Scaled(length);
        style.DashOffset = Scaled(style.DashOffset);
    }

    void Read(TSVGOutline& outline, TSVGPathData path) const {
        Read(outline.Style);
        outline.Path = std::move(path);
        outline.IsStretched = IsStretching(Transform);
        TransformSVGPoints(outline.Path, Transform);
    }

private:
    TSVGDocument fDocument;
    const TSVGContext& fContext;

public:
    // Refers into fDocument. Members are initialised in the order of their declaration, so the
    // document has to stay above, and Element above Type and Style, which are made from it.
    const TSVGElement& Element;
    const TPXSVGTagType Type;
    const TSVGStyle Style;
    QTransform Transform;
};

// Recognises the format by the first bytes. Only the raster formats that SVG viewers have in common are
// allowed, as other types may contain documents again or start other programs.
bool ReadEmbeddedPicture(const QByteArray& file, TPXBitmap& bitmap) {
    constexpr std::pair<const char*, TIOFileType> signatures[] = {
        {"\x89PNG", ioPNG}, {"\xFF\xD8", ioJPEG}, {"GIF8", ioGIF}, {"BM", ioBMP},
        {"II", ioTIFF},     {"MM", ioTIFF},       {"RIFF", ioWEBP}};
    for (const auto& [signature, type] : signatures)
        if (file.startsWith(signature))
            return bitmap.Read(file.constData(), file.size(), type);
    return false;
}

bool LoadPicture(const QString& address, TPXBitmap& bitmap) {
    if (address.startsWith(u"data:")) {
        // The type before the comma isn't looked at, and the data are taken as base64. Percent
        // signs are decoded first, since decoding base64 would skip the sign and take the two
        // digits after it for data.
        const QByteArray text = QStringView(address).sliced(address.indexOf(u',') + 1).toLatin1();
        return ReadEmbeddedPicture(
            QByteArray::fromBase64(text.contains('%') ? QByteArray::fromPercentEncoding(text) : text),
            bitmap);
    }
    // The picture may be a drawing again, even this one, so references in it aren't followed.
    thread_local bool isLoading = false;
    // Without permission for downloads, only embedded pictures are loaded.
    if (isLoading || !PXGlobalSettings().SVGParams().AllowWebDownload)
        return false;
    // Restored even if reading throws; this thread would otherwise refuse such pictures from then
    // on.
    const QScopedValueRollback loading(isLoading, true);
    return bitmap.Read(address);
}

// Returns the place of the picture in its frame. Crops a picture that is larger than the frame.
QRectF FitPicture(TPXBitmap& picture, const QRectF& frame, QStringView fit) {
    const QSizeF own(picture.Width(), picture.Height());
    const QRectF place = FitSVGViewBox(own, frame.size(), fit).translated(frame.topLeft());
    const QRectF seen = place & frame;
    if (seen == place || seen.isEmpty())
        return place;
    // Converts lengths in the frame to pixels of the picture. If 200 x 100 pixels are placed at
    // -50 over a frame of 100 x 100, the scale is 1, and the part begins at 50 and is 100 wide.
    // Rounding could pass the edge, so the part is limited to the picture.
    const double scale = own.width() / place.width();
    const QRect part = QRectF((seen.topLeft() - place.topLeft()) * scale, seen.size() * scale).toRect() &
                       QRect({}, own.toSize());
    picture.Crop(part.left(), part.top(), part.right(), part.bottom());
    return seen;
}

}

// An unknown name gives the position after the last one, which is pxstOther.
TPXSVGTagType SVGTagTypeOf(QStringView name) {
    return TPXSVGTagType(std::find(std::begin(TagNames), std::end(TagNames), name) - TagNames);
}

TPXSVGTagType SVGTagTypeOfText(const QString& text) {
    // Text before the first tag is skipped. Without a "<", the position is -1 and the whole text
    // is read.
    const TSVGDocument document(text.mid(std::max<qsizetype>(text.indexOf(u'<'), 0)));
    if (document.Nodes().empty())
        throw EPXException("Tag not found");
    return SVGTagTypeOf(document.Nodes().front().Name);
}

TPXLayerKind LayerKindOfSVGFigure(TPXSVGTagType figure) {
    switch (figure) {
    case pxstImage:
        return pxlkImage;
    case pxstRect:
    case pxstCircle:
    case pxstEllipse:
        return pxlkShape;
    case pxstLine:
        return pxlkLine;
    case pxstText:
        return pxlkText;
    default:
        return pxlkPolyline;
    }
}

TPXSVGTag MakeSVGTag(TPXSVGTagType type, const QString& content, const QString& inheritedStyles,
                     const QString& title, const QString& link, const QString& activeTransforms) {
    // The fields have another order than the arguments, and all after the type are strings, so the
    // compiler wouldn't notice two that are swapped.
    return {type, content.trimmed(), inheritedStyles, activeTransforms, link, title};
}

TPXLayerKind LayerKindOfSVGTag(const TPXSVGTag& tag, const TSVGContext& context) {
    const TPXLayerKind kind = LayerKindOfSVGFigure(tag.TagType);
    if (context.Part == TSVGContext::PaintedOutline)
        return pxlkPolyline;
    if (kind != pxlkShape)
        return kind;
    // The engine draws round shapes up to a pixel smaller than their box.
    TSVGShape shape;
    // Only a rectangle with sharp corners and edges on whole pixels stays a shape. So does a tag
    // that ReadSVGShapeTag can't read.
    const bool isRound = tag.TagType != pxstRect;
    return ReadSVGShapeTag(tag, context, shape) &&
                   (isRound || !shape.CornerRadius.isEmpty() || !shape.FillsWholePixels())
               ? pxlkPolyline
               : pxlkShape;
}

bool TSVGOutline::HasTooManyPoints(TPXSVGTagType type) const {
    const size_t most = size_t(std::max(PXGlobalSettings().SVGParams().MaxPointCount, 0));
    return Path.Points.size() > (type == pxstPath ? most : 2 * most);
}

bool TSVGOutline::IsPolylineOnPixels() const {
    constexpr double nearly = 0.1, widestWithoutCorners = 1;
    // The first format begins the figure and is skipped, so Formats mustn't be empty here. A
    // second subpath or a curve rules the figure out.
    if (Path.Points.size() < 3 || std::any_of(Path.Formats.begin() + 1, Path.Formats.end(),
                                              [](const auto& format) { return format.Action != pxpaLineTo; }))
        return false;
    const TDRect range = GetDPointsBounds(Path.Points);
    const auto isMiddle = [](double edge) {
        return std::abs(edge - std::floor(edge) - PixelMiddle) < nearly;
    };
    // The join matters only for lines wider than 1. A filled figure must also be closed, and the
    // even-odd rule must be set or make no difference.
    const bool hasCorners = Style.IsOutlined() && Style.StrokeWidth > widestWithoutCorners;
    return isMiddle(range.Left) && isMiddle(range.Top) && isMiddle(range.Right) && isMiddle(range.Bottom) &&
           (!hasCorners || Style.Corners == Qt::RoundJoin) &&
           (!Style.IsFilled() ||
            (Path.Formats.back().ClosePath && (Style.EvenOdd || !DependsOnFillRule(Path))));
}

QRectF TSVGBox::Unturned() const {
    // Keeps the centre and drops the rotation: a source of 10 x 20, enlarged by 2 and turned, with
    // its centre at (50, 50), gives a box of 20 x 40 at (40, 30).
    const TSVGScale scale = Scale();
    const TDPoint center = TransformSVGPoint(Source.center(), Transform);
    const double width = LimitSVGCoordinate(std::abs(Source.width() * scale.X)),
                 height = LimitSVGCoordinate(std::abs(Source.height() * scale.Y));
    return {center.X - width / 2, center.Y - height / 2, width, height};
}

bool TSVGShape::FillsWholePixels() const {
    constexpr double leastLean = 1e-3, nearly = 0.1;
    const QTransform& m = Box.Transform;
    // The product of the two axes is 0 at a right angle. Comparing it with the product of their
    // lengths makes the limit the same at every scale.
    const double lean = std::abs(m.m11() * m.m21() + m.m12() * m.m22()),
                 sides = std::hypot(m.m11(), m.m12()) * std::hypot(m.m21(), m.m22());
    // The outline reaches half its width beyond the box: a left edge at 10.5 with a width of 1
    // ends at 10, a whole pixel.
    const double reach = Style.IsOutlined() ? Style.StrokeWidth / 2 : 0;
    const QRectF box = m.mapRect(Box.Source).adjusted(-reach, -reach, reach, reach);
    const auto isWhole = [](double edge) { return std::abs(edge - std::round(edge)) < nearly; };
    return lean <= leastLean * sides && std::abs(std::remainder(Box.Scale().Rotation, 90)) < nearly &&
           isWhole(box.left()) && isWhole(box.right()) && isWhole(box.top()) && isWhole(box.bottom());
}

QPainterPath TSVGShape::Outline() const {
    QPainterPath outline;
    if (Shape == pxsEllipse)
        outline.addEllipse(Box.Source);
    else if (CornerRadius.isEmpty())
        outline.addRect(Box.Source);
    else {
        // Dashes begin after the first corner.
        const QSizeF corner = 2 * CornerRadius.boundedTo(Box.Source.size() / 2);
        // These place the boxes of the arcs at the right and at the bottom. The radius was limited
        // to half the box, so 8 in a box 10 wide becomes 5 and the arcs meet.
        const double right = Box.Source.right() - corner.width(),
                     bottom = Box.Source.bottom() - corner.height();
        outline.moveTo(Box.Source.left() + corner.width() / 2, Box.Source.top());
        // Qt counts angles anticlockwise, so -90 goes clockwise. arcTo also draws the straight
        // side from the end of the previous arc.
        outline.arcTo({{right, Box.Source.top()}, corner}, 90, -90);
        outline.arcTo({{right, bottom}, corner}, 0, -90);
        outline.arcTo({{Box.Source.left(), bottom}, corner}, 270, -90);
        outline.arcTo({Box.Source.topLeft(), corner}, 180, -90);
        outline.closeSubpath();
    }
    return outline;
}

bool ReadSVGPathTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& path) {
    const TTagReader reader(tag, context);
    if (reader.Type != pxstPath)
        return false;
    reader.Read(path, ReadSVGPath(reader.Element.Attribute(u"d")));
    return !path.Path.Points.empty();
}

bool ReadSVGPolyTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& polyline) {
    const TTagReader reader(tag, context);
    if (reader.Type != pxstPolyline && reader.Type != pxstPolygon)
        return false;
    const QStringView numbers = reader.Element.Attribute(u"points");
    if (numbers.isEmpty())
        throw EPXException("Points not found");
    TPXDPointArray points;
    for (qsizetype position = 0; const std::optional<double> x = ReadSVGNumber(numbers, position);)
        points.push_back({*x, ReadSVGNumbers(numbers, position, 1)[0]});
    // A polyline that ends where it began counts as closed. This is settled before the points are
    // moved away.
    polyline.Closed = reader.Type == pxstPolygon || (points.size() > 2 && points.front() == points.back());
    reader.Read(polyline, {std::move(points), {}});
    return polyline.Path.Points.size() > 1;
}

bool ReadSVGLineTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& line) {
    const TTagReader reader(tag, context);
    if (reader.Type != pxstLine)
        return false;
    reader.Read(
        line, {{{reader.Across(u"x1"), reader.Down(u"y1")}, {reader.Across(u"x2"), reader.Down(u"y2")}}, {}});
    line.Closed = false;
    // Has to follow Read, which sets the colour from the style.
    line.Style.FillColor = clNone; // nothing is inside
    return true;
}

bool ReadSVGShapeTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGShape& shape) {
    const TTagReader reader(tag, context);
    if (reader.Type != pxstRect && reader.Type != pxstCircle && reader.Type != pxstEllipse)
        return false;
    reader.Read(shape.Style);
    shape.Box.Transform = reader.Transform;
    // A missing radius is the same as the other one.
    const QSizeF radius = reader.Type == pxstCircle ? QSizeF(reader.Across(u"r"), reader.Across(u"r"))
                                                    : QSizeF(reader.Across(u"rx", reader.Down(u"ry")),
                                                             reader.Down(u"ry", reader.Across(u"rx")));
    if (reader.Type == pxstRect) {
        // The limit applies to the scaled radius: 2 at a scale of 2 is 4 and counts as round.
        // CornerRadius is kept in any case, so Outline still draws smaller corners.
        shape.Shape = reader.Scaled(radius.width()) > LeastRoundCorner ? pxsRoundRect : pxsRectangle;
        shape.Box.Source = ReadSVGBounds(reader.Element, context.ViewBox);
        shape.CornerRadius = radius;
    } else {
        shape.Shape = pxsEllipse;
        shape.Box.Source = {
            QPointF(reader.Across(u"cx") - radius.width(), reader.Down(u"cy") - radius.height()), 2 * radius};
    }
    return true;
}

// Reads the area that a pen covers when it draws the outline before the figure is stretched. So its lines
// are stretched, too.
static bool ReadPaintedOutline(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& outline) {
    TSVGContext unstretched = context;
    // With PaintedOutline, ReadSVGFigure would call this function again without end. The figure is
    // read with even scaling only, and `left` below holds the rest of the transform.
    unstretched.Part = TSVGContext::Outline;
    unstretched.Stretches = unstretched.RaisesThinLines = false;
    if (!ReadSVGFigure(tag, unstretched, outline) || !outline.Style.IsOutlined())
        return false;
    // The stroker needs sizes of at least some pixels.
    const QTransform left = AfterPlacing(TTagReader(tag, context).Transform);
    const double scale = std::max(GetSVGTransformScale(left).Mean(), 1e-9);
    constexpr double leastWidth = 1e-3;
    // The pen is made for the figure as it was read and then enlarged with it. Its dashes count in
    // widths, so they grow along. Dividing the least width first makes it 0.001 after enlarging.
    QPen pen = outline.Style.Pen(leastWidth / scale);
    pen.setWidthF(pen.widthF() * scale);
    const QPainterPath line =
        QTransform::fromScale(scale, scale).map(FormattedPath(outline.Path.Points, outline.Path.Formats));
    outline.Path = PathDataOf(QPainterPathStroker(pen).createStroke(line));
    // Takes back the enlargement, then stretches the area, and with it the width of the lines.
    TransformSVGPoints(outline.Path, QTransform::fromScale(1 / scale, 1 / scale) * left);
    const TSVGShapeStyle& style = outline.Style;
    // The area is now a filled figure, so the colour and opacity of the outline become those of
    // the filling. `style` refers to the object being replaced, but is read before the assignment.
    outline.Style = {
        .Opacity = style.Opacity, .FillOpacity = style.StrokeOpacity, .FillColor = style.StrokeColor};
    return !outline.Path.Points.empty();
}

// A line without length is visible as a dot if its caps extend it, but a pen leaves it out.
static void LengthenDots(TSVGPathData& path, double length) {
    for (TSVGPathData& part : SubPathsOf(std::exchange(path, {}))) {
        const TDPoint first = part.Points.front();
        // A part is a dot if it has a line or is closed, and all its points coincide. A lone
        // starting point stays as it is.
        if ((part.Points.size() > 1 || part.Formats.front().ClosePath) &&
            FormattedPath(part.Points, part.Formats).controlPointRect().isNull())
            part = AsStraightPath({first, {first.X + length, first.Y}}, false);
        path.Points.insert(path.Points.end(), part.Points.begin(), part.Points.end());
        path.Formats.insert(path.Formats.end(), part.Formats.begin(), part.Formats.end());
    }
}

bool ReadSVGFigure(const TPXSVGTag& tag, const TSVGContext& context, TSVGOutline& outline) {
    if (context.Part == TSVGContext::PaintedOutline)
        return ReadPaintedOutline(tag, context, outline);
    if (tag.TagType == pxstRect || tag.TagType == pxstCircle || tag.TagType == pxstEllipse) {
        // The caller's style goes in and comes out again, as it provides the values that a context
        // without Reset keeps.
        TSVGShape shape{outline.Style};
        if (!ReadSVGShapeTag(tag, context, shape) || shape.Box.Source.isEmpty())
            return false;
        outline = {shape.Style, PathDataOf(shape.Outline()), true, IsStretching(shape.Box.Transform)};
        TransformSVGPoints(outline.Path, shape.Box.Transform);
    } else {
        const auto read = tag.TagType == pxstPath   ? ReadSVGPathTag
                          : tag.TagType == pxstLine ? ReadSVGLineTag
                                                    : ReadSVGPolyTag;
        if (!read(tag, context, outline))
            return false;
        if (outline.Path.Formats.empty())
            outline.Path = AsStraightPath(outline.Path.Points, outline.Closed);
    }
    constexpr double dotInWidths = 0.002;
    if (outline.Style.IsOutlined() && outline.Style.Caps != Qt::FlatCap)
        LengthenDots(outline.Path, dotInWidths * outline.Style.StrokeWidth);
    // Too many dashes are replaced by a solid line. Up to 1000 points, 5000 repetitions are
    // allowed, so a pattern of 4 pixels is given up beyond a length of 20000.
    const double mostDashes = std::max(5000.0, 5.0 * double(outline.Path.Points.size()));
    QList<qreal>& dashes = outline.Style.Dashes;
    if (!dashes.isEmpty() && FormattedPath(outline.Path.Points, outline.Path.Formats).length() >
                                 mostDashes * std::accumulate(dashes.begin(), dashes.end(), 0.0))
        dashes.clear();
    return true;
}

// Whether the order of the letters depends on the direction of the line. A line of an SVG text runs from left
// to right unless the file says otherwise, but that of a layer takes the direction of its first letter.
static bool DependsOnDirection(const QString& text) {
    // Right-to-left letters, their marks and blanks keep their order in either direction; a digit
    // or a full stop can change its place.
    return std::ranges::any_of(text, [](QChar c) {
        return c.direction() != QChar::DirR && c.direction() != QChar::DirAL &&
               c.direction() != QChar::DirNSM && c.direction() != QChar::DirWS;
    });
}

bool ReadSVGTextTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGText& text) {
    const TTagReader reader(tag, context);
    if (reader.Type != pxstText)
        return false;
    if (context.Reset)
        text.Style = {};
    ReadSVGTextStyle(reader.Style, context, text.Style);
    text.Text = SVGBlanks(reader.Element.InnerText(), reader.Style);
    if (!reader.Style.KeepsBlanks())
        text.Text = text.Text.trimmed();
    // The marks aren't needed if the letters already show the direction.
    if (text.Text.startsWith(RightToLeftStart) && text.Text.endsWith(RightToLeftEnd) &&
        text.Text.isRightToLeft())
        text.Text = text.Text.sliced(1, text.Text.size() - 2);
    else if (text.Text.isRightToLeft() != reader.Style.IsRightToLeft() && DependsOnDirection(text.Text))
        text.Text.prepend(reader.Style.IsRightToLeft() ? RightToLeftMark : LeftToRightMark);

    // If there is a position for each letter, only the first one is used.
    const auto first = [&](QStringView name, double whole) {
        return ParseSVGLength(FirstOfSVGList(reader.Element.Attribute(name)), whole, 0, text.Style.FontSize);
    };
    // Blanks at the end count for the anchor, but a layer doesn't show them.
    const double size = std::max(text.Style.FontSize, 0.0), whole = SVGTextWidth(text.Text, text.Style);
    // Chopped after `whole` was measured and before `width`, which covers only what is shown.
    while (text.Text.endsWith(u' '))
        text.Text.chop(1);
    const double width = SVGTextWidth(text.Text, text.Style);
    const double x = first(u"x", context.ViewBox.width()) + first(u"dx", context.ViewBox.width());
    const double y = first(u"y", context.ViewBox.height()) + first(u"dy", context.ViewBox.height());
    const QString& baseline = reader.Style[TSVGStyle::DominantBaseline];
    const QFontMetricsF metrics(ToQFont(text.Style.Font(SVGLayoutSize), true));
    const double ascent = metrics.ascent() * size / SVGLayoutSize,
                 height = metrics.height() * size / SVGLayoutSize;
    // With an ascent of 12 and a height of 16, "middle" puts the baseline 4 below y. For values
    // other than these two, y is the baseline itself.
    text.Baseline = baseline == u"text-before-edge" ? y + ascent
                    : baseline == u"middle"         ? y + ascent - height / 2
                                                    : y;
    // In a right-to-left text, blanks at the end are on the left. If 90 of 100 units are shown,
    // such a text anchored at its start begins at x - 90 and ends at x.
    const double left = x - reader.Style.AnchorIn(whole) + (reader.Style.IsRightToLeft() ? whole - width : 0);
    // A layer has more room for high and low marks than the font.
    const TTextLayout lines(text.Text, ToQFont(text.Style.Font(SVGLayoutSize), true));
    text.Box = {QRectF(left, text.Baseline - lines.Baseline() * size / SVGLayoutSize, width,
                       lines.Size().height() * size / SVGLayoutSize),
                reader.Transform};
    // With a width of 1, this is a fraction: 0 for the left end, 0.5 for the middle, 1 for the
    // right end.
    text.Anchor = reader.Style.AnchorIn(1);
    // Comes last, as everything above is measured in the units of the tag, before its transform.
    text.Style.FontSize = reader.Scaled(size);
    return !text.Text.isEmpty();
}

bool ReadSVGImageTag(const TPXSVGTag& tag, const TSVGContext& context, TSVGImage& image, TPXBitmap* bitmap) {
    const TTagReader reader(tag, context);
    if (reader.Type != pxstImage)
        return false;
    // Opacity is the only inherited property that affects a picture.
    TSVGStyle style = TSVGStyle().For(reader.Element);
    // The style begins empty because ReadSVGOpacity also multiplies by fill-opacity, which would
    // otherwise be inherited. The opacity taken here includes that of the containers.
    style.Take(TSVGStyle::Opacity, reader.Style);
    image.Opacity = ReadSVGOpacity(style, context.Reset ? 1 : image.Opacity);
    image.Box = {ReadSVGBounds(reader.Element, context.ViewBox), reader.Transform};
    image.MaintainAspect = reader.Element.Attribute(u"preserveAspectRatio") != u"none";
    image.Href = reader.Element.Href().toString();
    // Without a bitmap, only the address is checked and nothing is loaded.
    if (image.Href.isEmpty() || (bitmap && !LoadPicture(image.Href, *bitmap)))
        return false;
    // A missing size is that of the picture itself. It has to be known before FitPicture, which
    // may crop the picture and shrink the box to match.
    if (bitmap && image.Box.Source.width() == 0)
        image.Box.Source.setWidth(bitmap->Width());
    if (bitmap && image.Box.Source.height() == 0)
        image.Box.Source.setHeight(bitmap->Height());
    if (bitmap && !bitmap->IsEmpty())
        image.Box.Source =
            FitPicture(*bitmap, image.Box.Source, reader.Element.Attribute(u"preserveAspectRatio"));
    return true;
}

double SVGTextWidth(const QString& text, const TSVGTextStyle& style) {
    // Measuring at one fixed size makes the width grow evenly with FontSize.
    return QFontMetricsF(ToQFont(style.Font(SVGLayoutSize), true)).horizontalAdvance(text) * style.FontSize /
           SVGLayoutSize;
}

QString SVGBlanks(QStringView text, const TSVGStyle& style) {
    constexpr int mostMarks = 100; // the time to place them grows with the square of their number
    int marks = 0;
    QString shown;
    for (char32_t c : text.toUcs4()) {
        // Counts the marks in a row after a letter; those beyond the hundredth are dropped.
        marks = QChar::isMark(c) ? marks + 1 : 0;
        // Control characters, such as tabs and line breaks, become blanks. Unless blanks are kept,
        // one that follows another is dropped: "a", a line break, two blanks and "b" give "a b".
        // One at the beginning remains, so ReadSVGTextTag trims the text.
        if (marks <= mostMarks && (c > U' ' || style.KeepsBlanks() || !shown.endsWith(u' ')))
            shown += QStringView(QChar::fromUcs4(std::max(c, U' ')));
    }
    return shown;
}

}
