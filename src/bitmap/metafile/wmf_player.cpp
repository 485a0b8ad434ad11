// The 16-bit kind of metafile. Its records list the parameters of the drawing calls from the last to the
// first.
#include "bitmap/metafile/metafile_device.h"
#include "bitmap/metafile/metafile_players.h"
#include "bitmap/metafile/metafile_record.h"
#include "bitmap/metafile/metafile_shapes.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

constexpr int kPlaceableHeaderSize = 22;
constexpr int kHeaderSize = 18;
constexpr uint32_t kPlaceableKey = 0x9AC6CDD7;

enum TWmfRecord : uint16_t {
    wmfEnd = 0x0000,
    wmfSaveDC = 0x001E,
    wmfCreatePalette = 0x00F7,
    wmfSetBkMode = 0x0102,
    wmfSetROP2 = 0x0104,
    wmfSetPolyFillMode = 0x0106,
    wmfRestoreDC = 0x0127,
    wmfSelectClipRegion = 0x012C,
    wmfSelectObject = 0x012D,
    wmfSetTextAlign = 0x012E,
    wmfDibCreatePatternBrush = 0x0142,
    wmfDeleteObject = 0x01F0,
    wmfCreatePatternBrush = 0x01F9,
    wmfSetBkColor = 0x0201,
    wmfSetTextColor = 0x0209,
    wmfSetWindowOrg = 0x020B,
    wmfSetWindowExt = 0x020C,
    wmfOffsetWindowOrg = 0x020F,
    wmfLineTo = 0x0213,
    wmfMoveTo = 0x0214,
    wmfCreatePen = 0x02FA,
    wmfCreateFont = 0x02FB,
    wmfCreateBrush = 0x02FC,
    wmfPolygon = 0x0324,
    wmfPolyline = 0x0325,
    wmfScaleWindowExt = 0x0410,
    wmfExcludeClipRect = 0x0415,
    wmfIntersectClipRect = 0x0416,
    wmfEllipse = 0x0418,
    wmfRectangle = 0x041B,
    wmfSetPixel = 0x041F,
    wmfTextOut = 0x0521,
    wmfPolyPolygon = 0x0538,
    wmfRoundRect = 0x061C,
    wmfPatBlt = 0x061D,
    wmfCreateRegion = 0x06FF,
    wmfArc = 0x0817,
    wmfPie = 0x081A,
    wmfChord = 0x0830,
    wmfDibBitBlt = 0x0940,
    wmfExtTextOut = 0x0A32,
    wmfDibStretchBlt = 0x0B41,
    wmfSetDibToDevice = 0x0D33,
    wmfStretchDib = 0x0F43
};

// The parameters of a record, in 16-bit words.
class TParameters : public TMetafileRecord {
public:
    using TMetafileRecord::TMetafileRecord;
    int Int(int word) const { return Get<int16_t>(2 * word); }
    int Count(int word) const { return Get<uint16_t>(2 * word); }
    uint32_t Long(int word) const { return Get<uint32_t>(2 * word); }
    // Stored as y, x.
    QPointF PointYX(int word) const { return {double(Int(word + 1)), double(Int(word))}; }
    // Stored as bottom, right, top, left.
    QRectF RectReversed(int word) const { return {PointYX(word + 2), PointYX(word)}; }
    // Stored as height, width, y, x.
    QRectF BoxReversed(int word) const { return {PointYX(word + 2), QSizeF(Int(word + 1), Int(word))}; }
};

TMetafileDevice::TObject ReadFont(const TParameters& p) {
    TMetafileDevice::TObject object{TMetafileDevice::TObject::Font};
    TMetafileFont& font = object.FontValue;
    font.Height = p.Int(0);
    font.Angle = p.Int(2) / 10.0;
    font.Weight = p.Int(4) ? p.Int(4) : 400;
    font.Italic = p.Get<uint8_t>(10);
    font.Underline = p.Get<uint8_t>(11);
    font.StrikeOut = p.Get<uint8_t>(12);
    font.Face = AnsiFieldToText(p.Part(18, std::min<int64_t>(32, p.Size() - 18)));
    return object;
}

void DrawExtendedText(const TParameters& p, TMetafileDevice& device) {
    constexpr int opaque = 2, clipped = 4;
    const int length = p.Count(2), options = p.Count(3);
    int word = 4;
    const bool hasRect = options & (opaque | clipped);
    if (hasRect) {
        const QRectF rect(QPointF(p.Int(4), p.Int(5)), QPointF(p.Int(6), p.Int(7)));
        if (options & opaque)
            device.FillArea(rect, QBrush(device.State.BackColor));
        word += 4;
    }
    const QByteArrayView text = p.Part(2 * word, length);
    word += (length + 1) / 2;
    std::vector<double> advances;
    if (p.Size() >= 2 * (int64_t(word) + length))
        for (int i = 0; i < length; ++i)
            advances.push_back(p.Int(word + i));
    const QString characters = AnsiToText(text);
    // The distances are those of bytes.
    if (characters.size() != length)
        advances.clear();
    device.Text(p.PointYX(0), characters, advances);
}

void DrawPolygons(const TParameters& p, TMetafileDevice& device) {
    const int count = p.Count(0);
    QPainterPath path;
    int64_t offset = 2 + 2 * int64_t(count);
    for (int i = 0; i < count; ++i) {
        const int points = p.Count(1 + i);
        path.addPath(PathThroughPoints<int16_t>(p, offset, points, true));
        offset += 4 * int64_t(points);
    }
    device.Figure(path, true);
}

void Play(uint16_t function, const TParameters& p, TMetafileDevice& device) {
    TMetafileDevice::TState& state = device.State;
    switch (function) {
    case wmfSaveDC:
        return device.Save();
    case wmfRestoreDC:
        return device.Restore(p.Int(0));
    case wmfSetBkMode:
        state.OpaqueBack = p.Count(0) == 2;
        return;
    case wmfSetROP2:
        state.Draws = p.Count(0) != 11;
        return;
    case wmfSetPolyFillMode:
        state.FillRule = p.Count(0) == 2 ? Qt::WindingFill : Qt::OddEvenFill;
        return;
    case wmfSetTextAlign:
        state.TextAlign = p.Count(0);
        return;
    case wmfSetBkColor:
        state.BackColor = ColorFromRef(p.Long(0));
        return;
    case wmfSetTextColor:
        state.TextColor = ColorFromRef(p.Long(0));
        return;
    case wmfSetWindowOrg:
        state.WindowOrg = p.PointYX(0);
        return;
    case wmfSetWindowExt:
        state.WindowExt = p.PointYX(0);
        return;
    case wmfOffsetWindowOrg:
        state.WindowOrg += p.PointYX(0);
        return;
    case wmfScaleWindowExt:
        if (p.Int(0) && p.Int(2))
            state.WindowExt = {state.WindowExt.x() * p.Int(3) / p.Int(2),
                               state.WindowExt.y() * p.Int(1) / p.Int(0)};
        return;

    case wmfCreatePen:
        return device.AddObject(TMetafileDevice::MakePen(uint32_t(p.Count(0)), p.Int(1), p.Long(3)));
    case wmfCreateBrush:
        return device.AddObject(
            TMetafileDevice::MakeBrush(uint32_t(p.Count(0)), p.Long(1), uint32_t(p.Count(3))));
    case wmfCreateFont:
        return device.AddObject(ReadFont(p));
    case wmfDibCreatePatternBrush: {
        TMetafileDevice::TObject object{TMetafileDevice::TObject::Brush};
        object.BrushValue = QBrush(TMetafileRecord::PackedPicture(p.Part(4, p.Size() - 4)));
        return device.AddObject(object);
    }
    case wmfCreatePalette:
    case wmfCreatePatternBrush:
    case wmfCreateRegion:
        // They take a number like every other object.
        return device.AddObject({TMetafileDevice::TObject::Other});
    case wmfSelectObject:
        return device.SelectObject(size_t(p.Count(0)));
    case wmfDeleteObject:
        return device.DeleteObject(size_t(p.Count(0)));

    case wmfExcludeClipRect:
        return device.ClipRect(p.RectReversed(0), TMetafileDevice::cmDiff);
    case wmfIntersectClipRect:
        return device.ClipRect(p.RectReversed(0), TMetafileDevice::cmAnd);

    case wmfMoveTo:
        return device.MoveTo(p.PointYX(0));
    case wmfLineTo:
        return device.LineTo(p.PointYX(0));
    case wmfPolyline:
        return device.Figure(PathThroughPoints<int16_t>(p, 2, p.Count(0), false), false);
    case wmfPolygon:
        return device.Figure(PathThroughPoints<int16_t>(p, 2, p.Count(0), true), true);
    case wmfPolyPolygon:
        return DrawPolygons(p, device);
    case wmfRectangle:
        return device.Figure(RectanglePath(p.RectReversed(0)), true);
    case wmfEllipse:
        return device.Figure(EllipsePath(p.RectReversed(0)), true);
    case wmfRoundRect:
        return device.Figure(RoundRectPath(p.RectReversed(2), {double(p.Int(1)), double(p.Int(0))}), true);
    case wmfArc:
    case wmfPie:
    case wmfChord:
        return device.Figure(ArcPath(p.RectReversed(4), p.PointYX(2), p.PointYX(0), true,
                                     function == wmfArc   ? TArcKind::Open
                                     : function == wmfPie ? TArcKind::Pie
                                                          : TArcKind::Chord),
                             function != wmfArc);
    case wmfSetPixel:
        return device.FillArea(QRectF(p.PointYX(2), QSizeF(1, 1)), QBrush(ColorFromRef(p.Long(0))));

    case wmfTextOut: {
        const int length = p.Count(0), position = 1 + (length + 1) / 2;
        return device.Text(p.PointYX(position), AnsiToText(p.Part(2, length)), {});
    }
    case wmfExtTextOut:
        return DrawExtendedText(p, device);

    case wmfPatBlt:
        return device.FillArea(p.BoxReversed(2), p.Long(0));
    case wmfDibBitBlt: {
        constexpr int sizeWithoutPicture = 18;
        if (p.Size() <= sizeWithoutPicture)
            return device.FillArea(p.BoxReversed(5), p.Long(0));
        const QRectF target = p.BoxReversed(4);
        return device.Picture(TMetafileRecord::PackedPicture(p.Part(16, p.Size() - 16)), target,
                              QRectF(p.PointYX(2), target.size()), p.Long(0));
    }
    case wmfDibStretchBlt:
        return device.Picture(TMetafileRecord::PackedPicture(p.Part(20, p.Size() - 20)), p.BoxReversed(6),
                              p.BoxReversed(2), p.Long(0));
    case wmfStretchDib:
        return device.Picture(TMetafileRecord::PackedPicture(p.Part(22, p.Size() - 22)), p.BoxReversed(7),
                              p.BoxReversed(3), p.Long(0));
    case wmfSetDibToDevice: {
        const QRectF target = p.BoxReversed(5);
        return device.Picture(TMetafileRecord::PackedPicture(p.Part(18, p.Size() - 18)), target,
                              QRectF(p.PointYX(3), target.size()), TMetafileDevice::ropCopy);
    }
    }
}

bool IsPlaceable(const QByteArray& file) {
    return file.size() >= kPlaceableHeaderSize + kHeaderSize &&
           TMetafileRecord(file).Get<uint32_t>(0) == kPlaceableKey;
}

// Calls `play` for each record until it returns false.
template <typename F>
void ForEachRecord(const QByteArray& file, F play) {
    const TMetafileRecord whole(file);
    int64_t position = kHeaderSize + (IsPlaceable(file) ? kPlaceableHeaderSize : 0);
    while (position + 6 <= file.size()) {
        const int64_t size = 2 * int64_t(whole.Get<uint32_t>(position));
        const uint16_t function = whole.Get<uint16_t>(position + 4);
        if (size < 6 || position + size > file.size() || function == wmfEnd)
            return;
        if (!play(function, TParameters(whole.Part(position + 6, size - 6))))
            return;
        position += size;
    }
}

}

TMetafileHeader ReadWmfHeader(const QByteArray& file) {
    TMetafileHeader header;
    if (IsPlaceable(file)) {
        const TMetafileRecord record(file);
        header.Bounds = record.Rect<int16_t>(6).normalized();
        header.UnitsPerMillimeter *= record.Get<uint16_t>(14) / 25.4 / 4;
        header.Kind = TMetafileHeader::PlaceableWmf;
    } else if (file.size() > kHeaderSize && TMetafileRecord(file).Get<uint16_t>(2) == kHeaderSize / 2 &&
               (file.startsWith(QByteArray("\1\0", 2)) || file.startsWith(QByteArray("\2\0", 2)))) {
        header.Kind = TMetafileHeader::Wmf;
        // Without a header of its own, the picture is as large as its first window.
        ForEachRecord(file, [&](uint16_t function, const TParameters& p) {
            if (function == wmfSetWindowOrg && p.Size() >= 4)
                header.Bounds.moveTopLeft(p.PointYX(0));
            if (function != wmfSetWindowExt || p.Size() < 4)
                return true;
            header.Bounds.setSize({std::abs(p.PointYX(0).x()), std::abs(p.PointYX(0).y())});
            return false;
        });
    }
    if (header.Bounds.isEmpty())
        return {};
    return header;
}

void PlayWmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target) {
    // The window always fills the target: what the file says of the device's viewport was true of another
    // one.
    TMetafileDevice device(painter, QTransform::fromTranslate(target.x(), target.y()));
    device.State.MapMode = TMetafileDevice::mmAnisotropic;
    device.State.ViewportExt = {target.width(), target.height()};
    device.State.WindowOrg = header.Bounds.topLeft();
    device.State.WindowExt = {header.Bounds.width(), header.Bounds.height()};
    ForEachRecord(file, [&](uint16_t function, const TParameters& p) {
        try {
            Play(function, p, device);
        } catch (const EPXException&) {
        }
        return true;
    });
}

}
