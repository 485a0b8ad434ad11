/*
 * Turns the state, objects and figures of a metafile into painter operations. Figures arrive in
 * logical units and are mapped to pixels at once, with the State of that moment; while a path is
 * being collected they gather in fPath, otherwise Draw fills and strokes them. The constructor
 * clears the painter's own transform, so Fill and the strokes work in pixels only. Pens, brushes,
 * fonts and regions wait in a numbered table until SelectObject puts them into State. fPainted and
 * fWork can refuse an operation, which is then left out or simplified.
 */
#include "bitmap/metafile/metafile_device.h"

#include <algorithm>
#include <cmath>

#include "bitmap/canvas/figure_painting.h"

namespace pixolan {

namespace {

// The painter refuses wider pens.
constexpr double WidestPen = 32767;

// More objects than any drawing uses.
constexpr size_t MostObjects = 65536;

// Counted from 0x80000000, these are the numbers of objects that no record creates. Object
// compares them by range, so their order matters.
enum TStockObject : size_t {
    soWhiteBrush,
    soLightGrayBrush,
    soGrayBrush,
    soDarkGrayBrush,
    soBlackBrush,
    soNullBrush,
    soWhitePen,
    soBlackPen,
    soNullPen,
    soFirstFont = 10,
    soPalette = 15
};

// A window extent of 0 thus gives a scale of 0 and no infinity that would spread through the
// transform.
double SafeDivide(double a, double b) {
    return b == 0 ? 0 : a / b;
}

}

// Red is in the lowest byte: 0x00336699 has red 0x99, green 0x66 and blue 0x33. The top byte is
// ignored.
QColor ColorFromRef(uint32_t color) {
    return QColor(int(color & 255), int(color >> 8 & 255), int(color >> 16 & 255));
}

TMetafileDevice::TMetafileDevice(QPainter& painter, const QTransform& toTarget, const QRectF& target,
                                 int64_t fileBytes)
    : fPainter(painter), fToPixels(toTarget * painter.worldTransform()),
      fPicture(painter.worldTransform().mapRect(target)),
      fBounds((fPicture & QRectF(painter.window())).toAlignedRect()),
      fPainted(fBounds.boundingRect(), fileBytes) {
    // The transform is already part of fToPixels and fPicture. Clearing it before the clip is read
    // makes the painter give its clip region in pixels, as fBounds needs.
    painter.setWorldTransform({});
    if (painter.hasClipping())
        fBounds &= painter.clipRegion();
    painter.setClipRegion(fBounds);
}

// ---- State and objects ----

void TMetafileDevice::Restore(int index) {
    const int count = int(fSaved.size());
    // With 3 saved states, -1 means the last (place 2) and 1 the first (place 0); 0 and numbers
    // beyond the list are ignored. The restored state and those saved after it leave the list.
    const int target = index < 0 ? count + index : index - 1;
    if (target < 0 || target >= count)
        return;
    State = fSaved[size_t(target)];
    fSaved.resize(size_t(target));
}

void TMetafileDevice::SetObject(size_t index, TObject object) {
    // The index can come straight from a record and the table grows up to it, so without the limit
    // one large number could claim gigabytes.
    if (index >= MostObjects)
        return;
    if (index >= fObjects.size())
        fObjects.resize(index + 1);
    fObjects[index] = std::move(object);
}

// Takes the lowest free slot. The slots below fFirstFree are in use, so the search starts there,
// and DeleteObject lowers it again.
void TMetafileDevice::AddObject(TObject object) {
    while (fFirstFree < fObjects.size() && fObjects[fFirstFree].Kind != TObject::Free)
        ++fFirstFree;
    SetObject(fFirstFree, std::move(object));
}

TMetafileDevice::TObject TMetafileDevice::Object(size_t index) const {
    constexpr size_t stock = 0x80000000;
    if (index < stock)
        return index < fObjects.size() ? fObjects[index] : TObject();
    const size_t number = index - stock;
    constexpr Qt::GlobalColor brushes[] = {Qt::white, Qt::lightGray, Qt::gray, Qt::darkGray, Qt::black};
    if (number <= soNullBrush)
        return {.Kind = TObject::Brush, .BrushValue = number == soNullBrush ? QBrush() : brushes[number]};
    if (number <= soBlackPen)
        return {.Kind = TObject::Pen, .PenValue = QPen(number == soWhitePen ? Qt::white : Qt::black, 0)};
    if (number == soNullPen)
        return {.Kind = TObject::Pen, .PenValue = Qt::NoPen};
    return {number >= soFirstFont && number != soPalette ? TObject::Font : TObject::Other};
}

void TMetafileDevice::SelectObject(size_t index) {
    // The state gets a copy, so deleting the object later doesn't change what is selected. A
    // region replaces the clip at once.
    const TObject object = Object(index);
    if (object.Kind == TObject::Pen)
        State.Pen = object.PenValue;
    else if (object.Kind == TObject::Brush)
        State.Brush = object.BrushValue;
    else if (object.Kind == TObject::Font)
        State.Font = object.FontValue;
    else if (object.Kind == TObject::Region)
        ClipArea(object.RegionValue, cmCopy);
}

void TMetafileDevice::DeleteObject(size_t index) {
    if (index >= fObjects.size())
        return;
    fObjects[index] = {};
    fFirstFree = std::min(fFirstFree, index);
}

TMetafileDevice::TObject TMetafileDevice::MakePen(uint32_t style, double width, uint32_t color) {
    constexpr Qt::PenStyle styles[] = {Qt::SolidLine,      Qt::DashLine, Qt::DotLine,  Qt::DashDotLine,
                                       Qt::DashDotDotLine, Qt::NoPen,    Qt::SolidLine};
    constexpr Qt::PenCapStyle caps[] = {Qt::RoundCap, Qt::SquareCap, Qt::FlatCap};
    constexpr Qt::PenJoinStyle joins[] = {Qt::RoundJoin, Qt::BevelJoin, Qt::SvgMiterJoin};
    const uint32_t line = style & 15, cap = style >> 8 & 15, join = style >> 12 & 15;
    TObject object{TObject::Pen};
    object.PenValue = QPen(ColorFromRef(color), std::abs(width), line < 7 ? styles[line] : Qt::SolidLine,
                           caps[std::min(cap, 2u)], joins[std::min(join, 2u)]);
    return object;
}

TMetafileDevice::TObject TMetafileDevice::MakeBrush(uint32_t style, uint32_t color, uint32_t hatch) {
    constexpr Qt::BrushStyle hatches[] = {Qt::HorPattern,   Qt::VerPattern,   Qt::FDiagPattern,
                                          Qt::BDiagPattern, Qt::CrossPattern, Qt::DiagCrossPattern};
    TObject object{TObject::Brush};
    object.BrushValue = style == 1   ? QBrush(Qt::NoBrush)
                        : style == 2 ? QBrush(ColorFromRef(color), hatches[std::min(hatch, 5u)])
                                     : QBrush(ColorFromRef(color));
    return object;
}

TMetafileDevice::TObject TMetafileDevice::MakePatternBrush(const QImage& pattern, bool isInTextColors) {
    // A pattern in text colours stays in its 1-bit form, by which Colored knows it. Others are
    // converted, even 1-bit ones, so they keep their own colours.
    return {.Kind = TObject::Brush,
            .BrushValue =
                isInTextColors ? pattern : pattern.convertToFormat(QImage::Format_ARGB32_Premultiplied)};
}

// ---- Mapping ----

QTransform TMetafileDevice::ToPixels() const {
    // The size of a logical unit in millimetres. In these modes y grows upwards.
    constexpr double units[] = {0, 0, 0.1, 0.01, 0.254, 0.0254, 25.4 / 1440};
    double scaleX = 1, scaleY = 1;
    if (State.MapMode >= mmLoMetric && State.MapMode <= mmTwips) {
        scaleX = units[State.MapMode] * UnitsPerMillimeter.x();
        scaleY = -units[State.MapMode] * UnitsPerMillimeter.y();
    } else if (State.MapMode >= mmIsotropic) {
        scaleX = SafeDivide(State.ViewportExt.x(), State.WindowExt.x());
        scaleY = SafeDivide(State.ViewportExt.y(), State.WindowExt.y());
        if (State.MapMode == mmIsotropic) {
            // The smaller factor serves both axes and each keeps its direction: 2 and -3 become 2
            // and -2.
            double smaller = std::min(std::abs(scaleX), std::abs(scaleY));
            scaleX = std::copysign(smaller, scaleX);
            scaleY = std::copysign(smaller, scaleY);
        }
    }
    const QTransform page(scaleX, 0, 0, scaleY, State.ViewportOrg.x() - State.WindowOrg.x() * scaleX,
                          State.ViewportOrg.y() - State.WindowOrg.y() * scaleY);
    return State.World * page * fToPixels;
}

QPointF TMetafileDevice::Nearby(QPointF p) {
    auto limited = [](double v) { return std::isfinite(v) ? std::clamp(v, -Farthest, Farthest) : 0; };
    return {limited(p.x()), limited(p.y())};
}

QPainterPath TMetafileDevice::Mapped(const QPainterPath& path, const QTransform& transform) {
    QPainterPath mapped = transform.map(path);
    for (int i = 0; i < mapped.elementCount(); ++i) {
        QPointF p = mapped.elementAt(i), near = Nearby(p);
        if (near != p)
            mapped.setElementPositionAt(i, near.x(), near.y());
    }
    return mapped;
}

QPen TMetafileDevice::ScaledPen() const {
    QPen pen = State.Pen;
    // The root of the area factor makes one width out of unequal scales: 2 and 8 give 4, so a
    // width of 3 becomes 12. A pen of width 0 is drawn one pixel wide.
    const double scale = std::sqrt(std::abs(ToPixels().determinant()));
    pen.setWidthF(std::clamp(pen.widthF() * scale, 1.0, WidestPen));
    return pen;
}

// ---- Figures ----

void TMetafileDevice::LineTo(QPointF p) {
    QPainterPath line(State.Position);
    line.lineTo(p);
    Continue(line);
}

// Goes on from State.Position. Outside a path the line is drawn at once without a fill; in a path,
// fPathOpen decides whether it is joined to the last piece or starts a new one. The position stays
// in logical units, although fPath holds pixels.
void TMetafileDevice::Continue(const QPainterPath& figure) {
    if (figure.isEmpty())
        return;
    if (!fInPath) {
        Draw(Mapped(figure), false, true);
    } else if (fPathOpen) {
        fPath.connectPath(Mapped(figure));
    } else {
        fPath.addPath(Mapped(figure));
        fPathOpen = true;
    }
    State.Position = figure.currentPosition();
}

void TMetafileDevice::Figure(const QPainterPath& figure, bool filled) {
    // Within a path `filled` has no effect, as DrawPath decides about filling later.
    if (fInPath)
        fPath.addPath(Mapped(figure));
    else
        Draw(Mapped(figure), filled, true);
}

void TMetafileDevice::BeginPath() {
    fPath = {};
    fInPath = true;
    fPathOpen = false;
}

void TMetafileDevice::CloseFigure() {
    fPath.closeSubpath();
    fPathOpen = false;
}

void TMetafileDevice::DrawPath(bool fill, bool stroke) {
    // Takes the path out of the device, so a second call finds it empty.
    Draw(std::exchange(fPath, {}), fill, stroke);
}

void TMetafileDevice::Draw(const QPainterPath& mapped, bool fill, bool stroke) {
    CountPlace(mapped.controlPointRect().adjusted(-1, -1, 1, 1)); // lines have no area
    if (fill) {
        QPainterPath area = mapped;
        area.setFillRule(State.FillRule);
        Fill(area, State.Brush);
    }
    if (stroke && State.Draws && State.Pen.style() != Qt::NoPen)
        if (const QPen pen = ScaledPen(); fPainted.TakeStroke(mapped, pen))
            StrokeFigure(Painter(), mapped, pen);
}

QBrush TMetafileDevice::Colored(const QBrush& brush) {
    // In a 1-bit pattern 0 gets the text colour and 1 the background colour. A brush without such
    // a picture is returned as it is, and so is a pattern whose pixels fWork refuses.
    QImage pattern = brush.textureImage();
    if (pattern.format() != QImage::Format_Mono || !fWork.Take(int64_t(pattern.width()) * pattern.height()))
        return brush;
    pattern.setColorTable({State.TextColor.rgb(), State.BackColor.rgb()});
    return pattern.convertToFormat(QImage::Format_RGB32);
}

void TMetafileDevice::Fill(const QPainterPath& mapped, const QBrush& brush) {
    // Inverting isn't a plain fill.
    const bool isPlain = brush.style() == Qt::SolidPattern &&
                         fPainter.compositionMode() == QPainter::CompositionMode_SourceOver;
    if (!State.Draws || brush.style() == Qt::NoBrush ||
        !(isPlain ? fPainted.TakeFill(mapped) : fPainted.TakeShades(mapped)))
        return;
    // A hatch leaves the space between its lines open. With an opaque background that space is
    // painted first and the lines go over it.
    if (State.OpaqueBack && brush.style() >= Qt::HorPattern && brush.style() <= Qt::DiagCrossPattern)
        FillFigure(Painter(), mapped, State.BackColor);
    FillFigure(Painter(), mapped, Colored(brush));
}

}
