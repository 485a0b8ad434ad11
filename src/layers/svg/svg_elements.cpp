// Attributes and figures.
#include "bitmap/color_profile/color_matching.h"
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxCanvasUtils.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/geometry.h"
#include "foundation/text/numbers.h"
#include "layers/kinds/point_runs.h"
#include "layers/svg/svg_fill_rules.h"
#include "layers/svg/svg_values.h"
#include "layers/svg/svg_writer.h"
#include "params/format_table.h"
#include "platform/files/streams.h"
#include "platform/text/direction_marks.h"
#include "platform/text/text.h"

namespace pixolan {

// ---- Attributes ----

QString SvgEscape(const QString& text) {
    QString escaped;
    for (qsizetype i = 0; i < text.size(); ++i) {
        char32_t c = text[i].unicode();
        // Joins the halves of a pair into one character: D83D and DE00 become 1F600, which is
        // written as &#x1f600; below.
        if (text[i].isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate())
            c = QChar::surrogateToUcs4(char16_t(c), text[++i].unicode());
        const bool isBreak = c == u'\t' || c == u'\n' || c == u'\r';
        // XML doesn't allow these characters even as references, so they are dropped. A surrogate
        // that is still here has no partner.
        if ((c < u' ' && !isBreak) || QChar::isSurrogate(c) || c == 0xFFFE || c == 0xFFFF)
            continue;
        // Qt's toHtmlEscaped leaves the apostrophe alone. Line breaks and tabs are written as
        // numbers below, as a reader would turn them into spaces in an attribute.
        if (c == u'\'')
            escaped += QLatin1String("&apos;");
        else if (c == u'°' || isBreak)
            escaped += FormatTextDot("&#%d;", int(c));
        else if (c > 255)
            escaped += FormatTextDot("&#x%.4x;", int(c));
        else
            escaped += QString(text[i]).toHtmlEscaped();
    }
    return escaped;
}

// The marks are added before the escaping, so they go through it like the rest of the text.
QString SvgWords(const QString& text, bool isRightToLeft) {
    return SvgEscape(isRightToLeft ? RightToLeftStart + text + RightToLeftEnd : text);
}

QString SvgColor(TColor color) {
    return color == clNone ? QStringLiteral("none") : ColorToHtml(ColorToRGB(color), false);
}

QString SvgTitle(const QString& title) {
    return title.isEmpty() ? QString() : FormatTextDot("<title>%s</title>", SvgEscape(title));
}

QString SvgIdAttr(const QString& id) {
    return id.isEmpty() ? QString() : FormatTextDot(R"( id="%s")", SvgEscape(id));
}

// Rounds to three places and writes no trailing zeros: 12.34567 becomes 12.346, and 5.0 becomes 5.
// The decimal sign is a point in any locale.
QString SvgNumber(double value) {
    return QString::number(std::round(value * 1000) / 1000, 'g', 12);
}

// Positive angles turn clockwise in SVG and the other way here, so 30 is written as -30.
QString SvgRotateAttr(TDPoint center, double angle) {
    if (angle == 0)
        return {};
    return FormatTextDot(" transform=\"rotate(%s %s %s)\"", SvgNumber(-angle), SvgNumber(center.X),
                         SvgNumber(center.Y));
}

// Accepts two scales: a value from 10 upwards is a part of 255, so 128 gives about 0.5, and a
// smaller one is used as it is. An opacity of 1 is the default of SVG and needs no attribute.
static QString OpacityAttr(const char* name, double opacity) {
    if (opacity == 1)
        return {};
    QString number = FormatFloatPlaces(opacity >= 10 ? opacity / 255 : opacity, 2, true);
    // SVG needs a point, but the number was formatted with the decimal sign of the user's locale.
    return FormatTextDot(R"( %s="%s")", name, number.replace(QLocale().decimalPoint(), QStringLiteral(".")));
}

QString SvgOpacityAttr(double opacity) {
    return OpacityAttr("opacity", opacity);
}

QString SvgLink(const QString& element, const QString& url) {
    return url.isEmpty() || element.isEmpty()
               ? element
               : FormatTextDot(R"(<a href="%s">%s</a>)", SvgEscape(url), element);
}

// Only an inner document clips its content.
QString SvgCut(const QString& elements, const TDRect& box) {
    // The view box equals the place, so the elements inside keep their coordinates and size.
    const QString x = SvgNumber(box.Left), y = SvgNumber(box.Top), width = SvgNumber(box.Width()),
                  height = SvgNumber(box.Height());
    return FormatTextDot(R"(<svg x="%s" y="%s" width="%s" height="%s" viewBox="%s %s %s %s">%s</svg>)", x, y,
                         width, height, x, y, width, height, elements);
}

// ---- Figures ----

namespace {

constexpr char EvenOddRule[] = R"( fill-rule="evenodd")";

// `geometry` contains the attributes for place and size. Without `fill`, the element has no such attribute.
QString Element(const char* name, const QString& geometry, const TSvgLook& look, std::optional<TColor> fill,
                QString extras = {}) {
    // Without a filling, its opacity would have no effect and is left out.
    if (fill.value_or(clNone) != clNone)
        extras += OpacityAttr("fill-opacity", look.FillOpacity);
    extras += OpacityAttr("stroke-opacity", look.LineOpacity);
    if (look.RoundCorners && look.LineColor != clNone && look.LineWidth > 1)
        extras += QLatin1String(R"( stroke-linejoin="round")");
    // A filling of clNone is written as "none", since SVG fills with black if the attribute is
    // missing. Only an element without an inside can do without it. The extras bring their own
    // leading spaces.
    return FormatTextDot(R"(<%s%s %s stroke="%s" stroke-width="%dpx"%s%s%s>%s</%s>)", name,
                         SvgIdAttr(look.Id), geometry, SvgColor(look.LineColor), look.LineWidth,
                         fill ? FormatTextDot(R"( fill="%s")", SvgColor(*fill)) : QString(), extras,
                         SvgOpacityAttr(look.Opacity), SvgTitle(look.Title), name);
}

// Ends with a space, so that points can be joined. Callers trim the whole text.
QString PointText(TDPoint point) {
    return FormatTextDot("%s,%s ", SvgNumber(point.X), SvgNumber(point.Y));
}

QString SvgPolyText(const TPointRun& run, const TSvgLook& look) {
    QString points;
    for (TDPoint point : run.Points)
        points += PointText(point);
    // An open run isn't filled, though SVG would fill a polyline. The rule is written only where
    // it makes a difference.
    const TColor fill = run.Closed ? look.FillColor : clNone;
    return Element(run.Closed ? "polygon" : "polyline", FormatTextDot(R"(points="%s")", points.trimmed()),
                   look, fill,
                   QLatin1String(fill != clNone && DependsOnFillRule({run.Points, {}}) ? EvenOddRule : ""));
}

// Puts all runs of one kind into a single path, so that closed ones cut holes into each other: a
// square inside another leaves a ring. Open runs need a path of their own, as they aren't filled.
QString PathOfRuns(const TPointRuns& runs, bool closed, const TSvgLook& look) {
    QString data;
    for (const TPointRun& run : runs) {
        if (run.Closed != closed)
            continue;
        for (size_t i = 0; i < run.Points.size(); ++i)
            data += QLatin1String(i == 0 ? "M " : "L ") + PointText(run.Points[i]);
        if (closed)
            data += QLatin1String("Z ");
    }
    if (data.isEmpty())
        return {};
    return Element("path", FormatTextDot(R"(d="%s")", data.trimmed()), look, closed ? look.FillColor : clNone,
                   QLatin1String(EvenOddRule));
}

// For an arc, the first pair holds the two radii and CurveX2 the rotation of its axes, as in "A
// 50,30 0 0 1 100,20". No space follows the arc, as the next letter of a path may come at once.
QString SegmentText(TDPoint end, const TPXPointFormat& format) {
    const TDPoint first(format.CurveX1, format.CurveY1), second(format.CurveX2, format.CurveY2);
    switch (format.Action) {
    case pxpaMoveTo:
        return QLatin1String("M ") + PointText(end);
    case pxpaLineTo:
        return QLatin1String("L ") + PointText(end);
    case pxpaBezierCurveTo:
        return QLatin1String("C ") + PointText(first) + PointText(second) + PointText(end);
    case pxpaQuadraticCurveTo:
        return QLatin1String("Q ") + PointText(first) + PointText(end);
    case pxpaArcTo:
        return FormatTextDot("A %s%s %d %d %s", PointText(first), SvgNumber(format.CurveX2),
                             int(format.ArcLarge), int(format.ArcSweepCW), PointText(end).trimmed());
    }
    return {};
}

QString BoxText(const TDRect& box) {
    return FormatTextDot(R"(x="%spx" y="%spx" width="%spx" height="%spx")", SvgNumber(box.Left),
                         SvgNumber(box.Top), SvgNumber(box.Width()), SvgNumber(box.Height()));
}

// Leaves at least one unit of width and height: in a box of 10 x 4, an inset of 3 becomes 1.5,
// which leaves 7 x 1. A box smaller than one unit isn't changed.
TDRect Inside(const TDRect& box, double inset) {
    inset = std::max(0.0, std::min({inset, (box.Width() - 1) / 2, (box.Height() - 1) / 2}));
    return {box.Left + inset, box.Top + inset, box.Right - inset, box.Bottom - inset};
}

QString DataAddress(const TPXBitmap& bitmap, TIOFileType format) {
    TPXBitmap copy(*InSRGB(bitmap)); // few programs look for a profile there
    // Alpha inside the pixels is brought into the channel, since the test below looks only there.
    if (copy.AlphaLocation() == iaRGBA)
        copy.SynchronizeRGBA(true, true);
    // A format of 0 or less leaves the choice to this code: JPEG for an opaque picture, PNG for
    // any other. A wish for JPEG also becomes PNG if there is transparency; other formats are
    // kept.
    const bool isOpaque = !copy.HasAlphaChannel() || copy.AlphaChannel()->SyncFull();
    // JPEG would lose the transparency.
    const TIOFileType type = format > 0 && (isOpaque || format != ioJPEG) ? format
                             : isOpaque                                   ? ioJPEG
                                                                          : ioPNG;
    TMemoryStream file;
    if (!copy.Write(file, type))
        throw EPXException(FormatPXError(pxerWrite));
    // The first extension in the table serves as the name of the media type. JPEG is named here,
    // as its type is "jpeg" even where files end in "jpg".
    const QString kind = type == ioJPEG ? "jpeg" : QString(FormatRow(type).Extensions).section(';', 0, 0);
    return "data:image/" + kind.toLower() + ";base64," + QLatin1String(file.Bytes().toBase64());
}

}

QString SvgLine(TDPoint from, TDPoint to, const TSvgLook& look) {
    return Element("line",
                   FormatTextDot(R"(x1="%s" y1="%s" x2="%s" y2="%s")", SvgNumber(from.X), SvgNumber(from.Y),
                                 SvgNumber(to.X), SvgNumber(to.Y)),
                   look, std::nullopt);
}

QString SvgPolyPoints(std::span<const TDPoint> source, bool closed, const TSvgLook& look, double angle) {
    TPXDPointArray points(source.begin(), source.end());
    if (angle != 0) {
        // The figure is rotated inside a square and then stretched to its old bounds, so the box
        // stays the same. A triangle that fills 200 x 100 and points to the right points up after
        // 90 degrees, and fills 200 x 100 again.
        const TDRect bounds = GetDPointsBounds(points);
        FitDPointsToRect(points, {0, 0, 1000, 1000}, false);
        RotateDPointsAroundCenter(points, angle);
        FitDPointsToRect(points, bounds, false);
    }
    // A single run becomes a polygon or polyline. Of several, the closed ones come first, so that
    // open lines lie on top of the fillings.
    const TPointRuns runs = SplitIntoRuns({std::move(points), {}, closed});
    return runs.size() == 1 ? SvgPolyText(runs[0], look)
                            : PathOfRuns(runs, true, look) + PathOfRuns(runs, false, look);
}

// Unlike in SvgPolyPoints, each run becomes an element of its own, so closed runs cover each other
// instead of cutting holes. The rotation is made in the figure's own proportions, and the result
// is then fitted to the old bounds.
QString SvgPolyRuns(std::span<const TPoint> source, bool closed, const TSvgLook& look, double angle) {
    TPXArrayOfTPoint points(source.begin(), source.end());
    if (angle != 0) {
        const TRect bounds = GetPointsBounds(points);
        RotateIntPoints(points, MiddleOf(bounds).ToPoint(), angle);
        FitPointsToRect(points, bounds, false);
    }
    QString elements;
    for (const TPointRun& run : SplitIntoRuns({{points.begin(), points.end()}, {}, closed}))
        elements += SvgPolyText(run, look);
    return elements;
}

// Points and formats belong together by index, and a surplus in either list is ignored. A marker
// is no place but ends a figure. So a move to A, a line to B, a closing marker and lines to C and
// D give "M A L B Z M C L D".
QString SvgPath(std::span<const TDPoint> points, std::span<const TPXPointFormat> formats,
                const TSvgLook& look) {
    QString data;
    bool startsFigure = true;
    for (size_t i = 0; i < std::min(points.size(), formats.size()); ++i) {
        const bool isMarker = IsDPointPathMarker(points[i]);
        // Of several moves in a row, only the last one counts. A marker is kept even then, as it
        // may have to close the figure before it.
        const bool drawsNothing =
            formats[i].Action == pxpaMoveTo && i + 1 < formats.size() && formats[i + 1].Action == pxpaMoveTo;
        if (drawsNothing && !isMarker)
            continue;
        // The first point after a marker is written as a move, whatever its format says, since
        // path data has to begin a figure that way.
        if (!isMarker)
            data += SegmentText(points[i], startsFigure ? TPXPointFormat{pxpaMoveTo} : formats[i]);
        // A marker closes only a figure that has a point, so two in a row don't give a second Z.
        // Any other point closes by its own flag.
        if (isMarker ? points[i].X == PathClose && !startsFigure : formats[i].ClosePath)
            data += QLatin1String("Z ");
        startsFigure = isMarker;
    }
    if (points.size() < 2 || data.isEmpty())
        return {};
    return Element("path", FormatTextDot(R"(d="%s")", data.trimmed()), look, look.FillColor);
}

QString SvgShape(TPXShape shape, const TDRect& box, TSvgLook look, double angle, int shapeModifier) {
    if ((look.LineWidth == 0 || look.LineColor == clNone) && look.FillColor == clNone)
        return {};
    // Only these three shapes have an element in SVG that fits them, and only while they are
    // upright. The others are written as points.
    if (angle != 0 || (shape != pxsEllipse && shape != pxsRectangle && shape != pxsRoundRect)) {
        const TPXFrameStyle figure{.Shape = shape,
                                   .ShapeModifier = shapeModifier,
                                   .Angle = RoundCoordinate(angle),
                                   .Border = {.Color = look.LineColor, .Width = look.LineWidth}};
        TPXDPointArray outline = PlaceShape(box.ToRect(), figure);
        // Whole coordinates of the outline mean the middle of a pixel, but in SVG they mean its
        // corner.
        ChangePoints(outline, {}, [](TDPoint p) { return OffsetDPointXY(p, PixelMiddle, PixelMiddle); });
        return SvgPolyPoints(outline, IsShapeClosed(shape), look);
    }
    // A line that leaves no room for a filling is replaced by a filling in its colour and opacity.
    // This comes before the inset, which then belongs to a line of width 0.
    if (const TPXLineStyle line{look.LineColor, look.LineWidth}; LineFillsShape(line, box)) {
        shapeModifier = FilledByLine({.ShapeModifier = shapeModifier, .Border = line}, box).ShapeModifier;
        look.FillColor = std::exchange(look.LineColor, clNone);
        look.FillOpacity = look.LineOpacity;
        look.LineWidth = 0;
    }
    // SVG centres a line on the outline, so the outline is moved inwards to keep the line within
    // the box.
    const TDRect inner = Inside(box, look.Inset());
    if (shape == pxsEllipse)
        return Element("ellipse",
                       FormatTextDot(R"(cx="%spx" cy="%spx" rx="%spx" ry="%spx")",
                                     SvgNumber(MiddleOf(inner).X), SvgNumber(MiddleOf(inner).Y),
                                     SvgNumber(inner.Width() / 2), SvgNumber(inner.Height() / 2)),
                       look, look.FillColor);
    // The modifier may have been changed above for a shape that its line fills.
    const int radius = TPXFrameStyle{.ShapeModifier = shapeModifier}.CornerRadius();
    const QString corners =
        shape == pxsRoundRect ? FormatTextDot(R"( rx="%dpx" ry="%dpx")", radius, radius) : QString();
    return Element("rect", BoxText(inner) + corners, look, look.FillColor);
}

QString SvgImage(const TPXBitmap& bitmap, TIOFileType format, const TDRect& box, const TSvgLook& look,
                 double angle) {
    if (bitmap.IsEmpty())
        return {};
    const QString rotation = SvgRotateAttr(MiddleOf(box), angle);
    // Compares the proportions without a division: 200 x 100 pixels in a box of 100 x 50 give
    // 10000 on both sides. If they differ, SVG would keep the picture's proportions and leave part
    // of the box empty.
    const bool isStretched = box.Width() * bitmap.Height() != box.Height() * bitmap.Width();
    const QString image = FormatTextDot(
        R"(<image%s %s%s xlink:href="%s"%s%s alt="%s">%s</image>)", SvgIdAttr(look.Id), BoxText(box),
        isStretched ? R"( preserveAspectRatio="none")" : "", DataAddress(bitmap, format), rotation,
        SvgOpacityAttr(look.Opacity), SvgEscape(look.Title), SvgTitle(look.Title));
    // The frame is a second element with a new look, so it doesn't repeat the id and title of the
    // picture. It has no filling, which would hide the picture.
    if (look.LineWidth == 0 || look.LineColor == clNone)
        return image;
    // The frame rotates with the picture, and not inside its box as a shape does.
    return image + Element("rect", BoxText(Inside(box, look.Inset())),
                           {look.LineWidth, look.LineColor, clNone, look.Opacity}, clNone, rotation);
}

}
