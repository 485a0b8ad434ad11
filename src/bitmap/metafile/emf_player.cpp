// The 32-bit kind of metafile. Records begin with their type and size; offsets below count from there.
#include <numeric>

#include "bitmap/metafile/metafile_device.h"
#include "bitmap/metafile/metafile_players.h"
#include "bitmap/metafile/metafile_record.h"
#include "bitmap/metafile/metafile_shapes.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr uint32_t kSignature = 0x464D4520;     // " EMF"
constexpr uint32_t kPlusSignature = 0x2B464D45; // "EMF+"

enum TEmfRecord : uint32_t {
    emfHeader = 1,
    emfPolyBezier = 2,
    emfPolygon,
    emfPolyline,
    emfPolyBezierTo,
    emfPolylineTo,
    emfPolyPolyline,
    emfPolyPolygon,
    emfSetWindowExt,
    emfSetWindowOrg,
    emfSetViewportExt,
    emfSetViewportOrg,
    emfEnd = 14,
    emfSetPixel,
    emfSetMapMode = 17,
    emfSetBkMode,
    emfSetPolyFillMode,
    emfSetROP2,
    emfSetTextAlign = 22,
    emfSetTextColor = 24,
    emfSetBkColor,
    emfMoveTo = 27,
    emfExcludeClipRect = 29,
    emfIntersectClipRect,
    emfScaleViewportExt,
    emfScaleWindowExt,
    emfSaveDC,
    emfRestoreDC,
    emfSetWorldTransform,
    emfModifyWorldTransform,
    emfSelectObject,
    emfCreatePen,
    emfCreateBrush,
    emfDeleteObject,
    emfAngleArc,
    emfEllipse,
    emfRectangle,
    emfRoundRect,
    emfArc,
    emfChord,
    emfPie,
    emfCreatePalette = 49,
    emfLineTo = 54,
    emfArcTo,
    emfSetArcDirection = 57,
    emfBeginPath = 59,
    emfEndPath,
    emfCloseFigure,
    emfFillPath,
    emfStrokeAndFillPath,
    emfStrokePath,
    emfSelectClipPath = 67,
    emfAbortPath,
    emfComment = 70,
    emfSelectClipRegion = 75,
    emfBitBlt,
    emfStretchBlt,
    emfSetDIBitsToDevice = 80,
    emfStretchDIBits,
    emfCreateFont,
    emfExtTextOutA,
    emfExtTextOutW,
    emfPolyBezier16,
    emfPolygon16,
    emfPolyline16,
    emfPolyBezierTo16,
    emfPolylineTo16,
    emfPolyPolyline16,
    emfPolyPolygon16,
    emfCreateMonoBrush = 93,
    emfCreateDIBPatternBrush,
    emfExtCreatePen,
    emfSmallTextOut = 108,
    emfAlphaBlend = 114,
    emfGradientFill = 118
};

class TEmfPlayer {
public:
    TEmfPlayer(QPainter& painter, const QTransform& toTarget) : fDevice(painter, toTarget) {}

    TMetafileDevice& Device() { return fDevice; }
    void Play(uint32_t type, const TMetafileRecord& r);

private:
    bool PlayState(uint32_t type, const TMetafileRecord& r);
    bool PlayObjects(uint32_t type, const TMetafileRecord& r);
    bool PlayPaths(uint32_t type, const TMetafileRecord& r);
    bool PlayShapes(uint32_t type, const TMetafileRecord& r);
    void PlayPictures(uint32_t type, const TMetafileRecord& r);
    template <typename T>
    void PlayPoints(uint32_t wideType, const TMetafileRecord& r);
    void PlayText(const TMetafileRecord& r, bool wide);
    void PlaySmallText(const TMetafileRecord& r);
    void PlayGradient(const TMetafileRecord& r);
    void SelectClipRegion(const TMetafileRecord& r);

    static QList<qreal> ReadDashes(const TMetafileRecord& r, uint32_t count);
    static QTransform Matrix(const TMetafileRecord& r);
    static QImage PictureAt(const TMetafileRecord& r, int64_t offset);
    static TMetafileDevice::TObject ReadFont(const TMetafileRecord& r);

    TMetafileDevice fDevice;
    bool fCounterClockwise = true;
};

void TEmfPlayer::Play(uint32_t type, const TMetafileRecord& r) {
    if (type >= emfPolyBezier16 && type <= emfPolyPolygon16)
        PlayPoints<int16_t>(type - emfPolyBezier16 + emfPolyBezier, r);
    else if (type >= emfPolyBezier && type <= emfPolyPolygon)
        PlayPoints<int32_t>(type, r);
    else if (!PlayState(type, r) && !PlayObjects(type, r) && !PlayPaths(type, r) && !PlayShapes(type, r))
        PlayPictures(type, r);
}

// ---- State ----

QTransform TEmfPlayer::Matrix(const TMetafileRecord& r) {
    double m[6];
    for (int i = 0; i < 6; ++i) {
        m[i] = r.Get<float>(8 + 4 * i);
        if (!std::isfinite(m[i]))
            throw EPXException(FormatPXError(pxerStreamCorrupt));
    }
    return {m[0], m[1], m[2], m[3], m[4], m[5]};
}

bool TEmfPlayer::PlayState(uint32_t type, const TMetafileRecord& r) {
    TMetafileDevice::TState& state = fDevice.State;
    const auto scale = [&r](QPointF& extent) {
        const double numX = r.Get<int32_t>(8), denX = r.Get<int32_t>(12), numY = r.Get<int32_t>(16),
                     denY = r.Get<int32_t>(20);
        if (numX != 0 && denX != 0 && numY != 0 && denY != 0)
            extent = {extent.x() * numX / denX, extent.y() * numY / denY};
    };
    switch (type) {
    case emfSetWindowExt:
        state.WindowExt = r.Point<int32_t>(8);
        return true;
    case emfSetWindowOrg:
        state.WindowOrg = r.Point<int32_t>(8);
        return true;
    case emfSetViewportExt:
        state.ViewportExt = r.Point<int32_t>(8);
        return true;
    case emfSetViewportOrg:
        state.ViewportOrg = r.Point<int32_t>(8);
        return true;
    case emfScaleViewportExt:
        scale(state.ViewportExt);
        return true;
    case emfScaleWindowExt:
        scale(state.WindowExt);
        return true;
    case emfSetMapMode:
        state.MapMode = r.Get<int32_t>(8);
        return true;
    case emfSetBkMode:
        state.OpaqueBack = r.Get<uint32_t>(8) == 2;
        return true;
    case emfSetPolyFillMode:
        state.FillRule = r.Get<uint32_t>(8) == 2 ? Qt::WindingFill : Qt::OddEvenFill;
        return true;
    case emfSetROP2:
        state.Draws = r.Get<uint32_t>(8) != 11;
        return true;
    case emfSetTextAlign:
        state.TextAlign = int(r.Get<uint32_t>(8) & 31);
        return true;
    case emfSetTextColor:
        state.TextColor = ColorFromRef(r.Get<uint32_t>(8));
        return true;
    case emfSetBkColor:
        state.BackColor = ColorFromRef(r.Get<uint32_t>(8));
        return true;
    case emfSetArcDirection:
        fCounterClockwise = r.Get<uint32_t>(8) != 2;
        return true;
    case emfSaveDC:
        fDevice.Save();
        return true;
    case emfRestoreDC:
        fDevice.Restore(r.Get<int32_t>(8));
        return true;
    case emfSetWorldTransform:
        state.World = Matrix(r);
        return true;
    case emfModifyWorldTransform: {
        const uint32_t mode = r.Get<uint32_t>(32);
        state.World = mode == 1   ? QTransform()
                      : mode == 2 ? Matrix(r) * state.World
                      : mode == 3 ? state.World * Matrix(r)
                                  : Matrix(r);
        return true;
    }
    case emfExcludeClipRect:
        fDevice.ClipRect(r.Rect<int32_t>(8), TMetafileDevice::cmDiff);
        return true;
    case emfIntersectClipRect:
        fDevice.ClipRect(r.Rect<int32_t>(8), TMetafileDevice::cmAnd);
        return true;
    case emfSelectClipRegion:
        SelectClipRegion(r);
        return true;
    }
    return false;
}

void TEmfPlayer::SelectClipRegion(const TMetafileRecord& r) {
    // The rectangles of a region are in device units.
    constexpr int64_t rectangles = 48, rectangleSize = 16;
    QPainterPath area;
    if (r.Get<uint32_t>(8) > 0) {
        const int64_t count = r.Get<uint32_t>(24);
        r.Part(rectangles, count * rectangleSize);
        for (int64_t i = 0; i < count; ++i)
            area.addRect(r.Rect<int32_t>(rectangles + i * rectangleSize));
    }
    fDevice.Clip(fDevice.DeviceToTarget().map(area), r.Get<int32_t>(12));
}

// ---- Objects ----

TMetafileDevice::TObject TEmfPlayer::ReadFont(const TMetafileRecord& r) {
    TMetafileDevice::TObject object{TMetafileDevice::TObject::Font};
    TMetafileFont& font = object.FontValue;
    font.Height = r.Get<int32_t>(12);
    font.Angle = r.Get<int32_t>(20) / 10.0;
    font.Weight = r.Get<int32_t>(28) ? r.Get<int32_t>(28) : 400;
    font.Italic = r.Get<uint8_t>(32);
    font.Underline = r.Get<uint8_t>(33);
    font.StrikeOut = r.Get<uint8_t>(34);
    constexpr int faceLength = 32;
    for (int i = 0; i < faceLength; ++i) {
        const char16_t c = r.Get<char16_t>(40 + 2 * i);
        if (c == 0)
            break;
        font.Face += QChar(c);
    }
    return object;
}

// Lengths of dashes and gaps, for a painter that counts them in pen widths.
QList<qreal> TEmfPlayer::ReadDashes(const TMetafileRecord& r, uint32_t count) {
    const double width = std::max(1u, r.Get<uint32_t>(32));
    QList<qreal> dashes;
    for (uint32_t i = 0; i + 1 < count; i += 2)
        for (uint32_t part : {i, i + 1})
            dashes.push_back(std::max(0.1, r.Get<uint32_t>(52 + 4 * part) / width));
    return dashes;
}

bool TEmfPlayer::PlayObjects(uint32_t type, const TMetafileRecord& r) {
    const auto index = [&r] { return size_t(r.Get<uint32_t>(8)); };
    switch (type) {
    case emfCreatePen:
        fDevice.SetObject(
            index(), TMetafileDevice::MakePen(r.Get<uint32_t>(12), r.Get<int32_t>(16), r.Get<uint32_t>(24)));
        return true;
    case emfExtCreatePen: {
        auto pen = TMetafileDevice::MakePen(r.Get<uint32_t>(28), r.Get<uint32_t>(32), r.Get<uint32_t>(40));
        constexpr uint32_t hollow = 1, ownDashes = 7, mostDashes = 16;
        if (r.Get<uint32_t>(36) == hollow)
            pen.PenValue = Qt::NoPen;
        else if ((r.Get<uint32_t>(28) & 15) == ownDashes)
            pen.PenValue.setDashPattern(ReadDashes(r, std::min(r.Get<uint32_t>(48), mostDashes)));
        fDevice.SetObject(index(), pen);
        return true;
    }
    case emfCreateBrush:
        fDevice.SetObject(index(), TMetafileDevice::MakeBrush(r.Get<uint32_t>(12), r.Get<uint32_t>(16),
                                                              r.Get<uint32_t>(20)));
        return true;
    case emfCreateMonoBrush:
    case emfCreateDIBPatternBrush: {
        TMetafileDevice::TObject brush{TMetafileDevice::TObject::Brush};
        brush.BrushValue = QBrush(PictureAt(r, 16));
        fDevice.SetObject(index(), brush);
        return true;
    }
    case emfCreateFont:
        fDevice.SetObject(index(), ReadFont(r));
        return true;
    case emfCreatePalette:
        fDevice.SetObject(index(), {TMetafileDevice::TObject::Other});
        return true;
    case emfSelectObject:
        fDevice.SelectObject(index());
        return true;
    case emfDeleteObject:
        fDevice.DeleteObject(index());
        return true;
    }
    return false;
}

// ---- Paths and figures ----

bool TEmfPlayer::PlayPaths(uint32_t type, const TMetafileRecord& r) {
    switch (type) {
    case emfBeginPath:
        fDevice.BeginPath();
        return true;
    case emfEndPath:
        fDevice.EndPath();
        return true;
    case emfCloseFigure:
        fDevice.CloseFigure();
        return true;
    case emfFillPath:
        fDevice.DrawPath(true, false);
        return true;
    case emfStrokeAndFillPath:
        fDevice.DrawPath(true, true);
        return true;
    case emfStrokePath:
        fDevice.DrawPath(false, true);
        return true;
    case emfSelectClipPath:
        fDevice.Clip(fDevice.Path(), r.Get<int32_t>(8));
        return true;
    case emfAbortPath:
        fDevice.BeginPath();
        fDevice.EndPath();
        return true;
    }
    return false;
}

bool TEmfPlayer::PlayShapes(uint32_t type, const TMetafileRecord& r) {
    switch (type) {
    case emfMoveTo:
        fDevice.MoveTo(r.Point<int32_t>(8));
        return true;
    case emfLineTo:
        fDevice.LineTo(r.Point<int32_t>(8));
        return true;
    case emfRectangle:
        fDevice.Figure(RectanglePath(r.Rect<int32_t>(8)), true);
        return true;
    case emfEllipse:
        fDevice.Figure(EllipsePath(r.Rect<int32_t>(8)), true);
        return true;
    case emfRoundRect:
        fDevice.Figure(RoundRectPath(r.Rect<int32_t>(8), r.Point<int32_t>(24)), true);
        return true;
    case emfArc:
    case emfChord:
    case emfPie:
    case emfArcTo: {
        const TArcKind kind = type == emfPie     ? TArcKind::Pie
                              : type == emfChord ? TArcKind::Chord
                                                 : TArcKind::Open;
        const QPainterPath arc =
            ArcPath(r.Rect<int32_t>(8), r.Point<int32_t>(24), r.Point<int32_t>(32), fCounterClockwise, kind);
        if (type != emfArcTo) {
            fDevice.Figure(arc, kind != TArcKind::Open);
            return true;
        }
        QPainterPath joined(fDevice.State.Position);
        joined.connectPath(arc);
        fDevice.Continue(joined);
        return true;
    }
    case emfAngleArc: {
        const QPointF center = r.Point<int32_t>(8);
        const double radius = r.Get<uint32_t>(16), start = r.Get<float>(20), sweep = r.Get<float>(24);
        if (!std::isfinite(start) || !std::isfinite(sweep))
            return true;
        QPainterPath path(fDevice.State.Position);
        path.arcTo(QRectF(center.x() - radius, center.y() - radius, 2 * radius, 2 * radius),
                   std::fmod(start, 360), std::clamp(sweep, -360.0, 360.0));
        fDevice.Continue(path);
        return true;
    }
    case emfSetPixel:
        fDevice.FillArea(QRectF(r.Point<int32_t>(8), QSizeF(1, 1)),
                         QBrush(ColorFromRef(r.Get<uint32_t>(16))));
        return true;
    }
    return false;
}

// Curves come as triples of two control points and an end.
template <typename T>
static QPainterPath CurveThroughPoints(const TMetafileRecord& r, int64_t offset, int64_t count,
                                       QPainterPath path) {
    constexpr int64_t pointSize = 2 * sizeof(T);
    r.Part(offset, count * pointSize);
    for (int64_t i = 0; i + 3 <= count; i += 3)
        path.cubicTo(r.Point<T>(offset + i * pointSize), r.Point<T>(offset + (i + 1) * pointSize),
                     r.Point<T>(offset + (i + 2) * pointSize));
    return path;
}

template <typename T>
void TEmfPlayer::PlayPoints(uint32_t wideType, const TMetafileRecord& r) {
    constexpr int64_t pointSize = 2 * sizeof(T);
    const int64_t count = r.Get<uint32_t>(24);
    switch (wideType) {
    case emfPolyBezier:
        if (count > 0)
            fDevice.Figure(CurveThroughPoints<T>(r, 28 + pointSize, count - 1, QPainterPath(r.Point<T>(28))),
                           false);
        return;
    case emfPolygon:
        return fDevice.Figure(PathThroughPoints<T>(r, 28, count, true), true);
    case emfPolyline:
        return fDevice.Figure(PathThroughPoints<T>(r, 28, count, false), false);
    case emfPolyBezierTo:
        return fDevice.Continue(CurveThroughPoints<T>(r, 28, count, QPainterPath(fDevice.State.Position)));
    case emfPolylineTo: {
        QPainterPath path(fDevice.State.Position);
        path.connectPath(PathThroughPoints<T>(r, 28, count, false));
        return fDevice.Continue(path);
    }
    default: {
        // Many lines or polygons: first how many points each has, then all points.
        const bool closed = wideType == emfPolyPolygon;
        QPainterPath path;
        int64_t offset = 32 + 4 * count;
        r.Part(32, 4 * count);
        for (int64_t i = 0; i < count; ++i) {
            const int64_t points = r.Get<uint32_t>(32 + 4 * i);
            path.addPath(PathThroughPoints<T>(r, offset, points, closed));
            offset += points * pointSize;
        }
        fDevice.Figure(path, closed);
    }
    }
}

// ---- Text ----

void TEmfPlayer::PlayText(const TMetafileRecord& r, bool wide) {
    constexpr uint32_t opaque = 2;
    const int64_t length = r.Get<uint32_t>(44), options = r.Get<uint32_t>(52),
                  distances = r.Get<uint32_t>(72);
    const QByteArrayView bytes = r.Part(r.Get<uint32_t>(48), length * (wide ? 2 : 1));
    QString text;
    if (wide) {
        text.resize(length);
        std::memcpy(text.data(), bytes.data(), size_t(bytes.size()));
    } else {
        text = AnsiToText(bytes);
    }
    if (options & opaque)
        fDevice.FillArea(r.Rect<int32_t>(56), QBrush(fDevice.State.BackColor));
    std::vector<double> advances;
    if (distances > 0 && text.size() == length) {
        r.Part(distances, 4 * length);
        for (int64_t i = 0; i < length; ++i)
            advances.push_back(r.Get<int32_t>(distances + 4 * i));
    }
    fDevice.Text(r.Point<int32_t>(36), text, advances);
}

void TEmfPlayer::PlaySmallText(const TMetafileRecord& r) {
    constexpr uint32_t withoutRect = 0x100, bytesOnly = 0x200;
    const int64_t length = r.Get<uint32_t>(16), options = r.Get<uint32_t>(20);
    const int64_t offset = options & withoutRect ? 36 : 52;
    QString text;
    if (options & bytesOnly) {
        text = AnsiToText(r.Part(offset, length));
    } else {
        const QByteArrayView units = r.Part(offset, 2 * length);
        text.resize(length);
        std::memcpy(text.data(), units.data(), size_t(units.size()));
    }
    fDevice.Text(r.Point<int32_t>(8), text, {});
}

// ---- Pictures ----

// Offset and size of the header and of the pixels stand in four numbers.
QImage TEmfPlayer::PictureAt(const TMetafileRecord& r, int64_t offset) {
    return TMetafileRecord::Picture(r.Part(r.Get<uint32_t>(offset), r.Get<uint32_t>(offset + 4)),
                                    r.Part(r.Get<uint32_t>(offset + 8), r.Get<uint32_t>(offset + 12)));
}

void TEmfPlayer::PlayPictures(uint32_t type, const TMetafileRecord& r) {
    const auto box = [&r](int64_t position, int64_t size) {
        const QPointF extent = r.Point<int32_t>(size);
        return QRectF(r.Point<int32_t>(position), QSizeF(extent.x(), extent.y()));
    };
    switch (type) {
    case emfExtTextOutA:
    case emfExtTextOutW:
        return PlayText(r, type == emfExtTextOutW);
    case emfSmallTextOut:
        return PlaySmallText(r);
    case emfBitBlt:
    case emfStretchBlt:
    case emfAlphaBlend: {
        const QRectF target = box(24, 32);
        const uint32_t operation = r.Get<uint32_t>(40);
        if (r.Get<uint32_t>(88) == 0)
            return type == emfAlphaBlend ? void() : fDevice.FillArea(target, operation);
        const QRectF source = type == emfBitBlt ? QRectF(r.Point<int32_t>(44), target.size()) : box(44, 100);
        QImage image = PictureAt(r, 84);
        if (type != emfAlphaBlend)
            return fDevice.Picture(image, target, source, operation);
        constexpr uint32_t pixelAlpha = 1;
        if (operation >> 24 == pixelAlpha && image.depth() == 32)
            image.reinterpretAsFormat(QImage::Format_ARGB32_Premultiplied);
        return fDevice.Picture(image, target, source, TMetafileDevice::ropCopy,
                               (operation >> 16 & 255) / 255.0);
    }
    case emfSetDIBitsToDevice: {
        const QRectF source = box(32, 40);
        return fDevice.Picture(PictureAt(r, 48), QRectF(r.Point<int32_t>(24), source.size()), source,
                               TMetafileDevice::ropCopy);
    }
    case emfStretchDIBits:
        return fDevice.Picture(PictureAt(r, 48), box(24, 72), box(32, 40), r.Get<uint32_t>(68));
    case emfGradientFill:
        return PlayGradient(r);
    }
}

void TEmfPlayer::PlayGradient(const TMetafileRecord& r) {
    constexpr uint32_t horizontal = 0, triangles = 2;
    constexpr int64_t vertices = 36, vertexSize = 16;
    const int64_t vertexCount = r.Get<uint32_t>(24), count = r.Get<uint32_t>(28);
    const uint32_t mode = r.Get<uint32_t>(32);
    r.Part(vertices, vertexCount * vertexSize);
    const auto position = [&](uint32_t index) { return r.Point<int32_t>(vertices + index * vertexSize); };
    const auto color = [&](uint32_t index) {
        const int64_t at = vertices + index * vertexSize + 8;
        return QColor(r.Get<uint16_t>(at) >> 8, r.Get<uint16_t>(at + 2) >> 8, r.Get<uint16_t>(at + 4) >> 8);
    };
    if (mode == triangles)
        return;
    const int64_t rectangles = vertices + vertexCount * vertexSize;
    r.Part(rectangles, 8 * count);
    for (int64_t i = 0; i < count; ++i) {
        const uint32_t first = r.Get<uint32_t>(rectangles + 8 * i),
                       second = r.Get<uint32_t>(rectangles + 8 * i + 4);
        const QRectF area(position(first), position(second));
        const QTransform map = fDevice.ToTarget();
        QLinearGradient gradient(map.map(area.topLeft()),
                                 map.map(mode == horizontal ? area.topRight() : area.bottomLeft()));
        gradient.setColorAt(0, color(first));
        gradient.setColorAt(1, color(second));
        fDevice.FillArea(area, QBrush(gradient));
    }
}

// Calls `play` for each record until it returns false.
template <typename F>
void ForEachRecord(const QByteArray& file, F play) {
    const TMetafileRecord whole(file);
    int64_t position = 0;
    while (position + 8 <= file.size()) {
        const uint32_t type = whole.Get<uint32_t>(position);
        const int64_t size = whole.Get<uint32_t>(position + 4);
        if (size < 8 || position + size > file.size() || type == emfEnd ||
            !play(type, TMetafileRecord(whole.Part(position, size))))
            return;
        position += size;
    }
}

// Newer drawings keep their records in comments, with or without a copy in the older form.
TMetafileHeader::TKind KindOf(const QByteArray& file) {
    TMetafileHeader::TKind kind = TMetafileHeader::Emf;
    int records = 0;
    ForEachRecord(file, [&](uint32_t type, const TMetafileRecord& r) {
        constexpr qsizetype plusHeaderSize = 24;
        if (type == emfComment && r.Size() >= plusHeaderSize && r.Get<uint32_t>(12) == kPlusSignature) {
            constexpr uint16_t dual = 1;
            kind = r.Get<uint16_t>(18) & dual ? TMetafileHeader::EmfPlusDual : TMetafileHeader::EmfPlus;
            return false;
        }
        return ++records < 4;
    });
    return kind;
}

}

TMetafileHeader ReadEmfHeader(const QByteArray& file) {
    constexpr qsizetype headerSize = 88;
    const TMetafileRecord r(file);
    if (file.size() < headerSize || r.Get<uint32_t>(0) != emfHeader || r.Get<uint32_t>(40) != kSignature)
        return {};
    TMetafileHeader header;
    const QPointF pixels = r.Point<int32_t>(72), millimeters = r.Point<int32_t>(80);
    if (pixels.x() > 0 && pixels.y() > 0 && millimeters.x() > 0 && millimeters.y() > 0)
        header.UnitsPerMillimeter = {pixels.x() / millimeters.x(), pixels.y() / millimeters.y()};
    // The frame is in hundredths of a millimetre.
    const QRectF frame = r.Rect<int32_t>(24);
    const double scaleX = header.UnitsPerMillimeter.x() / 100, scaleY = header.UnitsPerMillimeter.y() / 100;
    header.Bounds =
        QRectF(frame.x() * scaleX, frame.y() * scaleY, frame.width() * scaleX, frame.height() * scaleY);
    if (header.Bounds.isEmpty())
        header.Bounds = r.Rect<int32_t>(8);
    if (header.Bounds.isEmpty())
        return {};
    header.Kind = KindOf(file);
    return header;
}

void PlayEmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target) {
    QTransform toTarget = QTransform::fromTranslate(-header.Bounds.x(), -header.Bounds.y());
    toTarget *= QTransform::fromScale(target.width() / header.Bounds.width(),
                                      target.height() / header.Bounds.height());
    toTarget *= QTransform::fromTranslate(target.x(), target.y());
    TEmfPlayer player(painter, toTarget);
    player.Device().UnitsPerMillimeter = header.UnitsPerMillimeter;
    ForEachRecord(file, [&](uint32_t type, const TMetafileRecord& r) {
        try {
            player.Play(type, r);
        } catch (const EPXException&) {
        }
        return true;
    });
}

}
