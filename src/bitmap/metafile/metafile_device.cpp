#include "bitmap/metafile/metafile_device.h"

#include <algorithm>
#include <cmath>

#include <QFontMetricsF>

namespace pixolan {

namespace {

// Files may hold any number. Farther out nothing is visible, and dashes would take for ever.
constexpr double kFarthest = 100000;

// More objects than any drawing uses.
constexpr size_t kMostObjects = 65536;

enum TStockObject : int {
    soWhiteBrush,
    soLightGrayBrush,
    soGrayBrush,
    soDarkGrayBrush,
    soBlackBrush,
    soNullBrush,
    soWhitePen,
    soBlackPen,
    soNullPen,
    soFirstFont = 10
};

double SafeDivide(double a, double b) {
    return b == 0 ? 0 : a / b;
}

QPointF Nearby(QPointF p) {
    auto limited = [](double v) { return std::isfinite(v) ? std::clamp(v, -kFarthest, kFarthest) : 0; };
    return {limited(p.x()), limited(p.y())};
}

}

QColor ColorFromRef(uint32_t color) {
    return QColor(int(color & 255), int(color >> 8 & 255), int(color >> 16 & 255));
}

TMetafileDevice::TMetafileDevice(QPainter& painter, const QTransform& toTarget)
    : fPainter(painter), fToTarget(toTarget) {
    if (painter.hasClipping())
        fBounds = painter.clipPath();
}

// ---- State and objects ----

void TMetafileDevice::Restore(int index) {
    const int count = int(fSaved.size());
    const int target = index < 0 ? count + index : index - 1;
    if (target < 0 || target >= count)
        return;
    State = fSaved[size_t(target)];
    fSaved.resize(size_t(target));
    ApplyClip();
}

void TMetafileDevice::SetObject(size_t index, TObject object) {
    if (index >= kMostObjects)
        return;
    if (index >= fObjects.size())
        fObjects.resize(index + 1);
    fObjects[index] = std::move(object);
}

void TMetafileDevice::AddObject(TObject object) {
    auto free = std::find_if(fObjects.begin(), fObjects.end(),
                             [](const TObject& o) { return o.Kind == TObject::Free; });
    SetObject(size_t(free - fObjects.begin()), std::move(object));
}

void TMetafileDevice::SelectObject(size_t index) {
    constexpr size_t stock = 0x80000000;
    if (index >= stock) {
        const int number = int(index - stock);
        constexpr Qt::GlobalColor brushes[] = {Qt::white, Qt::lightGray, Qt::gray, Qt::darkGray, Qt::black};
        if (number <= soBlackBrush)
            State.Brush = QBrush(brushes[number]);
        else if (number == soNullBrush)
            State.Brush = Qt::NoBrush;
        else if (number <= soBlackPen)
            State.Pen = QPen(number == soWhitePen ? Qt::white : Qt::black, 0);
        else if (number == soNullPen)
            State.Pen = Qt::NoPen;
        else if (number >= soFirstFont)
            State.Font = {};
        return;
    }
    if (index >= fObjects.size())
        return;
    const TObject& object = fObjects[index];
    if (object.Kind == TObject::Pen)
        State.Pen = object.PenValue;
    else if (object.Kind == TObject::Brush)
        State.Brush = object.BrushValue;
    else if (object.Kind == TObject::Font)
        State.Font = object.FontValue;
}

void TMetafileDevice::DeleteObject(size_t index) {
    if (index < fObjects.size())
        fObjects[index] = {};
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

// ---- Mapping ----

QTransform TMetafileDevice::ToTarget() const {
    // What one logical unit is in millimetres; y grows upwards in these modes.
    constexpr double units[] = {0, 0, 0.1, 0.01, 0.254, 0.0254, 25.4 / 1440};
    double scaleX = 1, scaleY = 1;
    if (State.MapMode >= mmLoMetric && State.MapMode <= mmTwips) {
        scaleX = units[State.MapMode] * UnitsPerMillimeter.x();
        scaleY = -units[State.MapMode] * UnitsPerMillimeter.y();
    } else if (State.MapMode >= mmIsotropic) {
        scaleX = SafeDivide(State.ViewportExt.x(), State.WindowExt.x());
        scaleY = SafeDivide(State.ViewportExt.y(), State.WindowExt.y());
        if (State.MapMode == mmIsotropic) {
            double smaller = std::min(std::abs(scaleX), std::abs(scaleY));
            scaleX = std::copysign(smaller, scaleX);
            scaleY = std::copysign(smaller, scaleY);
        }
    }
    const QTransform page(scaleX, 0, 0, scaleY, State.ViewportOrg.x() - State.WindowOrg.x() * scaleX,
                          State.ViewportOrg.y() - State.WindowOrg.y() * scaleY);
    return State.World * page * fToTarget;
}

QPainterPath TMetafileDevice::Mapped(const QPainterPath& path) const {
    QPainterPath mapped = ToTarget().map(path);
    for (int i = 0; i < mapped.elementCount(); ++i) {
        QPointF p = mapped.elementAt(i), near = Nearby(p);
        if (near != p)
            mapped.setElementPositionAt(i, near.x(), near.y());
    }
    return mapped;
}

QPen TMetafileDevice::ScaledPen() const {
    QPen pen = State.Pen;
    const double scale = std::sqrt(std::abs(ToTarget().determinant()));
    pen.setWidthF(std::clamp(pen.widthF() * scale, 1.0, kFarthest));
    return pen;
}

// ---- Figures ----

void TMetafileDevice::LineTo(QPointF p) {
    QPainterPath line(State.Position);
    line.lineTo(p);
    Continue(line);
}

void TMetafileDevice::Continue(const QPainterPath& figure) {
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
    Draw(std::exchange(fPath, {}), fill, stroke);
}

void TMetafileDevice::Draw(const QPainterPath& mapped, bool fill, bool stroke) {
    if (!State.Draws)
        return;
    if (fill && State.Brush.style() != Qt::NoBrush) {
        QPainterPath area = mapped;
        area.setFillRule(State.FillRule);
        if (State.OpaqueBack && State.Brush.style() >= Qt::HorPattern &&
            State.Brush.style() <= Qt::DiagCrossPattern)
            fPainter.fillPath(area, State.BackColor);
        fPainter.fillPath(area, State.Brush);
    }
    if (stroke && State.Pen.style() != Qt::NoPen)
        fPainter.strokePath(mapped, ScaledPen());
}

// ---- Clipping ----

void TMetafileDevice::Clip(const QPainterPath& area, int mode) {
    const bool had = State.HasClip;
    switch (mode) {
    case cmAnd:
        State.Clip = had ? State.Clip.intersected(area) : area;
        break;
    case cmOr:
        State.Clip = had ? State.Clip.united(area) : area;
        break;
    case cmXor:
        State.Clip = had ? State.Clip.united(area).subtracted(State.Clip.intersected(area)) : area;
        break;
    case cmDiff: {
        QPainterPath everything;
        everything.addRect(-kFarthest, -kFarthest, 2 * kFarthest, 2 * kFarthest);
        State.Clip = (had ? State.Clip : everything).subtracted(area);
        break;
    }
    default:
        State.Clip = area;
    }
    // Copying nothing takes the clip away.
    State.HasClip = mode != cmCopy || !area.isEmpty();
    ApplyClip();
}

void TMetafileDevice::ClipRect(const QRectF& rect, int mode) {
    QPainterPath area;
    area.addRect(rect.normalized());
    Clip(Mapped(area), mode);
}

void TMetafileDevice::ApplyClip() {
    if (State.HasClip)
        fPainter.setClipPath(fBounds.isEmpty() ? State.Clip : State.Clip.intersected(fBounds));
    else if (!fBounds.isEmpty())
        fPainter.setClipPath(fBounds);
    else
        fPainter.setClipping(false);
}

// ---- Text and pictures ----

void TMetafileDevice::Text(QPointF position, const QString& text, const std::vector<double>& advances) {
    const bool atPosition = State.TextAlign & taUpdatePosition;
    if (atPosition)
        position = State.Position;
    const QTransform map = ToTarget();
    const double scaleX = std::hypot(map.m11(), map.m12()), scaleY = std::hypot(map.m21(), map.m22());
    const double size = std::abs(State.Font.Height) * scaleY;
    if (!State.Draws || text.isEmpty() || !(size >= 0.5) || size > kFarthest)
        return;

    QFont font(State.Font.Face.isEmpty() ? QStringLiteral("Liberation Sans") : State.Font.Face);
    font.setPixelSize(std::max(1, int(std::lround(size))));
    if (State.Font.Height > 0) {
        // The height of the whole line was asked for.
        double line = QFontMetricsF(font).height();
        font.setPixelSize(std::max(1, int(std::lround(size * size / std::max(line, 1.0)))));
    }
    font.setWeight(QFont::Weight(std::clamp(State.Font.Weight, 1, 1000)));
    font.setItalic(State.Font.Italic);
    font.setUnderline(State.Font.Underline);
    font.setStrikeOut(State.Font.StrikeOut);
    font.setStyleStrategy(QFont::NoSubpixelAntialias);
    const QFontMetricsF metrics(font);

    double width = 0;
    for (double advance : advances)
        width += advance * scaleX;
    if (advances.empty())
        width = metrics.horizontalAdvance(text);
    const int horizontal = State.TextAlign & taCenter;
    const double x = horizontal == taCenter ? -width / 2 : horizontal == taRight ? -width : 0;
    const int vertical = State.TextAlign & taBaseline;
    const double y = vertical == taBaseline ? 0
                     : vertical == taBottom ? -metrics.descent()
                                            : metrics.ascent();

    fPainter.save();
    fPainter.translate(Nearby(map.map(position)));
    // Turned with the drawing, but never mirrored by a y axis that points up.
    fPainter.rotate(std::atan2(map.m12(), map.m11()) * 180 / M_PI - State.Font.Angle);
    if (State.OpaqueBack)
        fPainter.fillRect(QRectF(x, y - metrics.ascent(), width, metrics.height()), State.BackColor);
    fPainter.setFont(font);
    fPainter.setPen(State.TextColor);
    if (advances.empty()) {
        fPainter.drawText(QPointF(x, y), text);
    } else {
        double at = x;
        for (qsizetype i = 0; i < text.size(); ++i) {
            if (!text[i].isLowSurrogate())
                fPainter.drawText(QPointF(at, y), text.mid(i, text[i].isHighSurrogate() ? 2 : 1));
            at += size_t(i) < advances.size() ? advances[size_t(i)] * scaleX : 0;
        }
    }
    fPainter.restore();
    if (atPosition)
        State.Position.rx() += SafeDivide(width, scaleX);
}

void TMetafileDevice::Picture(const QImage& image, const QRectF& target, const QRectF& source,
                              uint32_t rasterOp, double opacity) {
    if (!State.Draws || image.isNull() || rasterOp == ropNothing)
        return;
    fPainter.save();
    fPainter.setOpacity(opacity);
    fPainter.setRenderHint(QPainter::SmoothPixmapTransform);
    if (rasterOp == ropAnd)
        fPainter.setCompositionMode(QPainter::CompositionMode_Multiply);
    else if (rasterOp == ropOr)
        fPainter.setCompositionMode(QPainter::CompositionMode_Plus);
    else if (rasterOp == ropXor)
        fPainter.setCompositionMode(QPainter::CompositionMode_Difference);
    const QTransform map = ToTarget();
    if (map.isAffine() && map.type() <= QTransform::TxScale) {
        const QPointF a = Nearby(map.map(target.topLeft())), b = Nearby(map.map(target.bottomRight()));
        // A negative side turns the picture over.
        const bool flipX = b.x() < a.x(), flipY = b.y() < a.y();
        fPainter.drawImage(QRectF(a, b).normalized(), flipX || flipY ? image.mirrored(flipX, flipY) : image,
                           source);
    } else {
        fPainter.setTransform(map, true);
        fPainter.drawImage(target, image, source);
    }
    fPainter.restore();
}

void TMetafileDevice::FillArea(const QRectF& area, uint32_t rasterOp) {
    if (rasterOp == ropBlack || rasterOp == ropWhite)
        FillArea(area, QBrush(rasterOp == ropBlack ? Qt::black : Qt::white));
    else if (rasterOp == ropPattern)
        FillArea(area, State.Brush);
}

void TMetafileDevice::FillArea(const QRectF& area, const QBrush& brush) {
    QPainterPath path;
    path.addRect(area.normalized());
    if (State.Draws && brush.style() != Qt::NoBrush)
        fPainter.fillPath(Mapped(path), brush);
}

}
