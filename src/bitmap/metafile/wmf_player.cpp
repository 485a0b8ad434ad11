// Plays the 16-bit kind of metafile.
#include "bitmap/metafile/metafile_device.h"
#include "bitmap/metafile/metafile_players.h"
#include "bitmap/metafile/metafile_shapes.h"
#include "bitmap/metafile/wmf_records.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

using TObject = TMetafileDevice::TObject;

constexpr double PixelsPerInch = 96;

// Returns whether the function belongs to this group, like the three players after it. Parameters
// are read only inside a matching case, so after a false the next player finds `r` still at its
// beginning.
bool PlayState(uint16_t function, TMetafileRecord& r, TMetafileDevice& device) {
    TMetafileDevice::TState& state = device.State;
    switch (function) {
    case wmfSaveDC:
        device.Save();
        break;
    case wmfRestoreDC:
        device.Restore(r.Next<int16_t>());
        break;
    case wmfSetBkMode:
        device.SetBackMode(r.Next<uint16_t>());
        break;
    case wmfSetROP2:
        device.SetMixMode(r.Next<uint16_t>());
        break;
    case wmfSetPolyFillMode:
        device.SetFillMode(r.Next<uint16_t>());
        break;
    case wmfSetTextAlign:
        state.TextAlign = r.Next<uint16_t>();
        break;
    case wmfSetBkColor:
        state.BackColor = ColorFromRef(r.Next<uint32_t>());
        break;
    case wmfSetTextColor:
        state.TextColor = ColorFromRef(r.Next<uint32_t>());
        break;
    case wmfSetWindowOrg:
        state.WindowOrg = r.Next<TWmfPoint>();
        break;
    case wmfSetWindowExt:
        state.WindowExt = r.Next<TWmfPoint>();
        break;
    case wmfOffsetWindowOrg:
        state.WindowOrg += r.Next<TWmfPoint>();
        break;
    case wmfScaleWindowExt:
        // Each extent is multiplied before it is divided: 1000 with 3/4 becomes 750. If either
        // denominator is zero, both extents stay as they are.
        if (const auto scale = r.Next<TWmfScale>(); scale.DenominatorX && scale.DenominatorY)
            state.WindowExt = {state.WindowExt.x() * scale.NumeratorX / scale.DenominatorX,
                               state.WindowExt.y() * scale.NumeratorY / scale.DenominatorY};
        break;
    case wmfSelectObject:
        device.SelectObject(r.Next<uint16_t>());
        break;
    case wmfDeleteObject:
        device.DeleteObject(r.Next<uint16_t>());
        break;
    default:
        return false;
    }
    return true;
}

// ---- Objects and regions ----

QPainterPath ReadWmfRegion(TMetafileRecord& r) {
    QPainterPath area;
    // One winding path made of separate rectangles is the form that FillRectangles recognises, so
    // a region of many bands can be turned into pixels without the painter.
    area.setFillRule(Qt::WindingFill);
    const auto region = r.Next<TWmfRegion>();
    for (int i = 0; i < region.BandCount; ++i) {
        const auto band = r.Next<TWmfRegionBand>();
        // One value more than the edges is read, because another word follows them in the record.
        // Without it the next band would start in the wrong place.
        const auto edges = r.NextArray<int16_t>(band.EdgeCount + 1);
        // Edges come in pairs of left and right: 10, 20, 30, 40 give two rectangles, from 10 to 20
        // and from 30 to 40. An edge without a partner is left out.
        for (size_t k = 0; k + 1 < band.EdgeCount; k += 2)
            area.addRect(QRectF(QPointF(edges[k], band.Top), QPointF(edges[k + 1], band.Bottom)));
    }
    // A region without bands is taken to be its bounding rectangle.
    return region.BandCount > 0 ? area : RectanglePath(region.Bounds);
}

// Returns nothing for a record that makes no object.
std::optional<TObject> ReadObject(uint16_t function, TMetafileRecord& r) {
    switch (function) {
    case wmfCreatePen: {
        const auto pen = r.Next<TWmfPen>();
        return TMetafileDevice::MakePen(pen.Style, pen.Width.X, pen.Color);
    }
    case wmfCreateBrush: {
        const auto brush = r.Next<TWmfBrush>();
        return TMetafileDevice::MakeBrush(brush.Style, brush.Color, brush.Hatch);
    }
    case wmfCreateFont: {
        const auto font = r.Next<TWmfFont>();
        // The name takes up to 32 bytes, but the record may end sooner, so the length is limited
        // to what is left.
        const QByteArrayView face = r.Rest().first(std::min<qsizetype>(32, r.Rest().size()));
        return TObject{.Kind = TObject::Font, .FontValue = TMetafileFont::From(font, AnsiFieldToText(face))};
    }
    case wmfDibCreatePatternBrush: {
        constexpr uint16_t ofDevice = 3; // other styles are pictures with colours of their own
        const auto brush = r.Next<TWmfPatternBrush>();
        return TMetafileDevice::MakePatternBrush(ReadPackedDib(r.Rest()), brush.Style == ofDevice);
    }
    case wmfCreateRegion:
        return TObject{.Kind = TObject::Region, .RegionValue = ReadWmfRegion(r)};
    // These yield an object without content, so that AddObject still gives it a number and the
    // later ones stay in step.
    case wmfCreatePalette:
    case wmfCreatePatternBrush:
        return TObject{TObject::Other};
    }
    return std::nullopt;
}

bool PlayObject(uint16_t function, TMetafileRecord& r, TMetafileDevice& device) {
    std::optional<TObject> object;
    // Errors are caught here and not left to PlayWmf, whose handler would go on to the next record
    // without calling AddObject.
    try {
        object = ReadObject(function, r);
    } catch (const EPXException&) {
        // The object takes its number nevertheless, or every later number would be wrong.
        object = TObject{TObject::Other};
        device.IsPartial = true;
    }
    if (object)
        device.AddObject(*object);
    // True also for an object that couldn't be read, since the record has been dealt with and no
    // other player should try it.
    return object.has_value();
}

bool PlayRegion(uint16_t function, TMetafileRecord& r, TMetafileDevice& device) {
    switch (function) {
    case wmfExcludeClipRect:
        device.ClipArea(RectanglePath(r.Next<TWmfRect>()), TMetafileDevice::cmDiff);
        break;
    case wmfIntersectClipRect:
        device.ClipArea(RectanglePath(r.Next<TWmfRect>()), TMetafileDevice::cmAnd);
        break;
    case wmfOffsetClip:
        device.OffsetClip(r.Next<TWmfPoint>());
        break;
    case wmfSelectClipRegion:
        // A region replaces the current clip. A number that belongs to anything else removes the
        // clip altogether, and drawing is again limited only by the bounds.
        if (const TObject region = device.Object(r.Next<uint16_t>()); region.Kind == TObject::Region)
            device.ClipArea(region.RegionValue, TMetafileDevice::cmCopy);
        else
            device.State.Clip.reset();
        break;
    case wmfPaintRegion:
        device.FillArea(device.Object(r.Next<uint16_t>()).RegionValue, device.State.Brush);
        break;
    case wmfInvertRegion:
        device.InvertArea(device.Object(r.Next<uint16_t>()).RegionValue);
        break;
    case wmfFillRegion:
    case wmfFrameRegion: {
        const auto filled = r.Next<TWmfFilledRegion>();
        const QPainterPath area = device.Object(filled.Region).RegionValue;
        const QBrush brush = device.Object(filled.Brush).BrushValue;
        // Both records begin with the numbers of region and brush. Only the frame has a thickness
        // behind them, so it is read in that branch alone and after `filled`.
        if (function == wmfFillRegion)
            device.FillArea(area, brush);
        else
            device.FrameArea(area, brush, r.Next<TWmfPoint>());
        break;
    }
    default:
        return false;
    }
    return true;
}

// ---- Drawing ----

QPainterPath ReadPoints(TMetafileRecord& r, int count, bool closed) {
    return PathThroughPoints(r.NextArray<TStoredPoint<int16_t>>(count), closed);
}

bool PlayFigure(uint16_t function, TMetafileRecord& r, TMetafileDevice& device) {
    switch (function) {
    case wmfMoveTo:
        device.MoveTo(r.Next<TWmfPoint>());
        break;
    case wmfLineTo:
        device.LineTo(r.Next<TWmfPoint>());
        break;
    case wmfPolyline:
    case wmfPolygon:
        // The inner Next runs before ReadPoints is entered, so the points are read from right
        // behind their count.
        device.Figure(ReadPoints(r, r.Next<uint16_t>(), function == wmfPolygon), function == wmfPolygon);
        break;
    case wmfPolyPolygon: {
        QPainterPath path;
        // The counts of all polygons come before the first point, so the whole array is read
        // before the loop takes any points. The polygons share one path, so that one inside
        // another can make a hole.
        for (uint16_t count : r.NextArray<uint16_t>(r.Next<uint16_t>()))
            path.addPath(ReadPoints(r, count, true));
        device.Figure(path, true);
        break;
    }
    case wmfRectangle:
        device.Figure(RectanglePath(r.Next<TWmfRect>()), true);
        break;
    case wmfEllipse:
        device.Figure(EllipsePath(r.Next<TWmfRect>()), true);
        break;
    case wmfRoundRect: {
        const auto rect = r.Next<TWmfRoundRect>();
        device.Figure(RoundRectPath(rect.Box, rect.Corner), true);
        break;
    }
    case wmfArc:
    case wmfPie:
    case wmfChord: {
        const auto arc = r.Next<TWmfArc>();
        const TArcKind kind = function == wmfArc   ? TArcKind::Open
                              : function == wmfPie ? TArcKind::Pie
                                                   : TArcKind::Chord;
        // The arc runs counterclockwise from Start to End: from 90 degrees to 0, the sweep of -90
        // becomes 270. If both lie on the same ray, the result is the full ellipse.
        device.Figure(ArcPath(arc.Box, arc.Start, arc.End, true, kind), kind != TArcKind::Open);
        break;
    }
    case wmfSetPixel: {
        const auto pixel = r.Next<TWmfPixel>();
        // The pixel is a square of one logical unit, so it grows and shrinks with the mapping like
        // other figures.
        device.FillArea(RectanglePath(BoxAt(pixel.Position, {1, 1})), ColorFromRef(pixel.Color));
        break;
    }
    default:
        return false;
    }
    return true;
}

// Texts are padded to whole words.
QString ReadText(TMetafileRecord& r, int length, const TMetafileFont& font) {
    // For a length of 5, six bytes are consumed and five decoded. If the padding were left unread,
    // the values behind the text would be off by a byte.
    return font.Decode(r.NextBytes(length + length % 2).first(length));
}

void PlayExtendedText(TMetafileRecord& r, TMetafileDevice& device) {
    constexpr int opaque = 2, clipped = 4;
    const auto stored = r.Next<TWmfText>();
    TMetafileText text{stored.Position};
    // The rectangle is in the record only if one of the two options is set. Reading it in other
    // cases would swallow the beginning of the text.
    if (stored.Options & (opaque | clipped)) {
        const QRectF rect = r.Next<TStoredRect<int16_t>>();
        if (stored.Options & opaque)
            text.Background = rect;
        if (stored.Options & clipped)
            text.Clip = rect;
    }
    text.Text = ReadText(r, stored.Length, device.State.Font);
    // The advances belong to bytes, so they are used only when every byte is a character.
    if (text.Text.size() == stored.Length && r.Rest().size() >= 2 * stored.Length)
        for (int16_t advance : r.NextArray<int16_t>(stored.Length))
            text.Advances.push_back(advance);
    device.Text(text);
}

// `source` has no size when the record can't stretch.
void PlayBlit(TMetafileRecord& r, TMetafileDevice& device, uint32_t operation, QRectF source, bool isDib) {
    // The caller must have read the fixed part already. If no more than one word and the target
    // box remain, the record has no picture, and that word has to be skipped to reach the box.
    const bool hasPicture = r.Rest().size() > qsizetype(sizeof(uint16_t) + sizeof(TWmfBox));
    if (!hasPicture)
        r.Next<uint16_t>();
    const QRectF target = r.Next<TWmfBox>();
    // A source without a size takes that of the target, so the picture is copied without
    // stretching.
    if (source.isNull())
        source.setSize(target.size());
    // The picture follows the target box, so ReadPackedDib gets what is left. A bitmap of the
    // other kind isn't read and goes on as an empty image.
    if (hasPicture)
        device.Picture(isDib ? ReadPackedDib(r.Rest()) : QImage(), target, source,
                       TMetafileDevice::RasterOp(operation));
    else
        device.FillArea(target, TMetafileDevice::RasterOp(operation));
}

void PlayTextOrPicture(uint16_t function, TMetafileRecord& r, TMetafileDevice& device) {
    switch (function) {
    case wmfTextOut: {
        // The position is stored behind the text, so the text has to be read in a statement of its
        // own first.
        const QString text = ReadText(r, r.Next<uint16_t>(), device.State.Font);
        return device.Text({r.Next<TWmfPoint>(), text});
    }
    case wmfExtTextOut:
        return PlayExtendedText(r, device);
    case wmfPatBlt: {
        const auto blit = r.Next<TWmfPatternBlit>();
        return device.FillArea(blit.Target, TMetafileDevice::RasterOp(blit.Operation));
    }
    case wmfBitBlt:
    case wmfDibBitBlt: {
        const auto blit = r.Next<TWmfBlit>();
        // The empty size tells PlayBlit that this record only knows where the source begins.
        return PlayBlit(r, device, blit.Operation, BoxAt(blit.Source, {}), function == wmfDibBitBlt);
    }
    case wmfStretchBlt:
    case wmfDibStretchBlt: {
        const auto blit = r.Next<TWmfStretch>();
        return PlayBlit(r, device, blit.Operation, blit.Source, function == wmfDibStretchBlt);
    }
    case wmfStretchDib: {
        const auto blit = r.Next<TWmfDibStretch>();
        return device.Picture(ReadPackedDib(r.Rest()), blit.Target, blit.Source,
                              TMetafileDevice::RasterOp(blit.Operation));
    }
    case wmfSetDibToDevice: {
        const auto blit = r.Next<TWmfDibBlit>();
        // The source gets the target's extent, so the copy isn't stretched. The record has no
        // operation of its own, hence the plain copy.
        return device.Picture(ReadPackedDib(r.Rest()), blit.Target, BoxAt(blit.Source, blit.Target.Extent),
                              TMetafileDevice::ropCopy);
    }
    case wmfFloodFill:
    case wmfExtFloodFill:
        // Nothing is filled, and the drawing only counts as partial. Functions without a case here
        // are passed over without that mark.
        device.IsPartial = true;
    }
}

// ---- The file ----

bool IsPlaceable(const QByteArray& file) {
    // The size is tested first, so that At finds a complete header. A file must have room for both
    // headers to count as placeable.
    return file.size() >= qsizetype(sizeof(TWmfPlaceableHeader) + sizeof(TWmfHeader)) &&
           TMetafileRecord(file).At<TWmfPlaceableHeader>(0).Key == WmfPlaceableKey;
}

// Calls `play` with the parameters of each record until it returns false. Returns true when the last record
// was reached.
template <typename F>
bool ForEachWmfRecord(const QByteArray& file, const TMetafileProgress& progress, F play) {
    constexpr int64_t frameSize = sizeof(TWmfFrame);
    const TMetafileRecord whole(file);
    // The placeable header, if there is one, stands before the ordinary one, and the records
    // follow both.
    int64_t position = sizeof(TWmfHeader) + (IsPlaceable(file) ? sizeof(TWmfPlaceableHeader) : 0);
    while (position + frameSize <= file.size()) {
        const auto frame = whole.At<TWmfFrame>(position);
        // The size is counted in 16-bit words and includes the frame: 5 words are 10 bytes, and
        // the parameters are what remains of these after frameSize.
        const int64_t size = 2 * int64_t(frame.Words);
        // The end is recognised before its size is checked, so a last record with a wrong size
        // still completes the file.
        if (frame.Function == wmfEnd)
            return true;
        if (progress && !progress(int(100 * position / file.size())))
            return false;
        // A record smaller than its frame would stall the loop, since a size of 0 never moves
        // `position`. One that reaches beyond the file ends the playing as well.
        if (size < frameSize || position + size > file.size() ||
            !play(frame.Function, TMetafileRecord(whole.Part(position + frameSize, size - frameSize))))
            return false;
        position += size;
    }
    // The file stopped without an end record, so it counts as incomplete even if every record was
    // played.
    return false;
}

// Without a header of its own, the picture is as large as its first window.
QRectF FirstWindow(const QByteArray& file) {
    QRectF window;
    // An origin lets the search go on, and the first extent ends it. Later origins are therefore
    // not seen, and the result of the loop says nothing here.
    ForEachWmfRecord(file, {}, [&](uint16_t function, TMetafileRecord r) {
        if ((function != wmfSetWindowOrg && function != wmfSetWindowExt) ||
            r.Size() < qsizetype(sizeof(TWmfPoint)))
            return true;
        const QPointF point = r.Next<TWmfPoint>();
        if (function == wmfSetWindowOrg)
            window.moveTopLeft(point);
        else
            window.setSize({std::abs(point.x()), std::abs(point.y())});
        return function == wmfSetWindowOrg;
    });
    return window;
}

}

TMetafileHeader ReadWmfHeader(const QByteArray& file) {
    TMetafileHeader header;
    if (IsPlaceable(file)) {
        const auto placeable = TMetafileRecord(file).At<TWmfPlaceableHeader>(0);
        const double unitsPerInch = placeable.UnitsPerInch ? placeable.UnitsPerInch : PixelsPerInch;
        header.Bounds = QRectF(placeable.Bounds).normalized();
        // With 1440 units per inch, bounds of 2880 units are 2880 * 96 / 1440 = 192 pixels wide.
        // Tiny pictures get at least one pixel each way.
        header.Size = (header.Bounds.size() * PixelsPerInch / unitsPerInch).expandedTo({1, 1});
        header.Kind = TMetafileHeader::PlaceableWmf;
    } else if (file.size() > qsizetype(sizeof(TWmfHeader))) {
        const auto plain = TMetafileRecord(file).At<TWmfHeader>(0);
        // The header states its own length in 16-bit words, which must match the structure.
        // Together with the type this sorts out files of other formats.
        if ((plain.Type != 1 && plain.Type != 2) || 2u * plain.HeaderWords != sizeof plain)
            return {};
        header.Bounds = FirstWindow(file);
        header.Size = header.Bounds.size();
        header.Kind = TMetafileHeader::Wmf;
    }
    // PlayWmf uses the bounds as its window, and an empty window couldn't be stretched to a
    // target, so such a file gets a default header.
    return header.Bounds.isEmpty() ? TMetafileHeader() : header;
}

// Office programs store their drawing a second time, as 32-bit records in comments, because the 16-bit
// records can't express everything. Returns these, or nothing when a part of them is missing.
static QByteArray EmfInComments(const QByteArray& file) {
    constexpr uint16_t comment = 15;
    constexpr uint32_t signature = 0x43464D57, emf = 1; // "WMFC"
    QByteArray drawing;
    uint32_t wholeSize = 0;
    ForEachWmfRecord(file, {}, [&](uint16_t function, TMetafileRecord r) {
        if (function != wmfEscape || r.Size() < qsizetype(sizeof(TWmfEmfComment)))
            return true;
        const auto part = r.Next<TWmfEmfComment>();
        if (part.Escape == comment && part.Signature == signature && part.Type == emf) {
            // The pieces are joined in the order of the file. A piece is cut to what its record
            // holds, so a shortened one shows up in the final comparison of sizes.
            drawing += r.Rest().first(std::min<qsizetype>(part.PartSize, r.Rest().size()));
            wholeSize = part.WholeSize;
        }
        return true;
    });
    // Pieces of 8192, 8192 and 1000 bytes match a stated whole of 17384. If one is missing, the
    // result is empty, as it is for a file without such comments.
    return drawing.size() == wholeSize ? drawing : QByteArray();
}

bool PlayWmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target,
             const TMetafileProgress& progress) {
    const QByteArray emf = EmfInComments(file);
    // If the embedded drawing has a readable header, it is played instead and the 16-bit records
    // are ignored. Otherwise these are played below.
    if (const TMetafileHeader ofEmf = ReadEmfHeader(emf); ofEmf.Kind != TMetafileHeader::Unreadable)
        return PlayEmf(emf, ofEmf, painter, target, progress);
    // The window always fills the target, because the viewport in the file belongs to another device.
    TMetafileDevice device(painter, QTransform::fromTranslate(target.x(), target.y()), target, file.size());
    device.State.MapMode = TMetafileDevice::mmAnisotropic;
    device.State.ViewportExt = {target.width(), target.height()};
    // The window starts as the bounds from the header, until the records set another. With bounds
    // from 100 to 2100 and a target 400 wide, x = 1100 lands (1100 - 100) * 400 / 2000 = 200
    // pixels from the target's left side.
    device.State.WindowOrg = header.Bounds.topLeft();
    device.State.WindowExt = {header.Bounds.width(), header.Bounds.height()};
    const bool reachedEnd = ForEachWmfRecord(file, progress, [&](uint16_t function, TMetafileRecord r) {
        try {
            // The chain stops at the first player that knows the function. PlayTextOrPicture comes
            // last because it doesn't report whether it did.
            if (!PlayState(function, r, device) && !PlayObject(function, r, device) &&
                !PlayRegion(function, r, device) && !PlayFigure(function, r, device))
                PlayTextOrPicture(function, r, device);
        } catch (const EPXException&) {
            // A record that can't be read costs only itself: the drawing is marked as partial, and
            // the next record is played.
            device.IsPartial = true;
        }
        // Once the device has used up its allowance, the loop ends early and reachedEnd becomes
        // false.
        return !device.IsExhausted();
    });
    // True means a complete drawing: the end record was reached, `progress` didn't stop the loop,
    // and nothing was marked as partial.
    return reachedEnd && !device.IsPartial;
}

}
