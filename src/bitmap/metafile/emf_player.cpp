// Plays the 32-bit kind of metafile: its header, state, objects and regions. The records that draw are in
// emf_drawing.cpp.
#include "bitmap/metafile/emf_drawing.h"
#include "bitmap/metafile/metafile_players.h"
#include "bitmap/metafile/metafile_shapes.h"

namespace pixolan {

namespace {

using TObject = TMetafileDevice::TObject;

// The bytes 45 4D 46 2B, read as a little-endian number. In a comment record it follows the size
// of the data.
constexpr uint32_t PlusSignature = 0x2B464D45; // "EMF+"

// ---- State ----

QTransform ReadMatrix(TMetafileRecord& r) {
    const auto m = r.Next<TEmfMatrix>();
    // Six floats can't overflow a sum in double, so the sum is finite only when each of them is.
    // The throw comes before the caller assigns anything, which leaves the world transform as it
    // was.
    if (!std::isfinite(double(m.M11) + m.M12 + m.M21 + m.M22 + m.Dx + m.Dy))
        throw EPXException(FormatPXError(pxerStreamCorrupt));
    return {m.M11, m.M12, m.M21, m.M22, m.Dx, m.Dy};
}

// The left side of a product is applied first. With a world that moves by 10 and a matrix that
// doubles, x = 1 becomes 1 * 2 + 10 = 12 in mode 2 and (1 + 10) * 2 = 22 in mode 3. A mode outside
// 1 to 3 replaces the world with the matrix.
void ModifyTransform(QTransform& world, TMetafileRecord& r) {
    enum : uint32_t { identity = 1, before, after };
    const QTransform matrix = ReadMatrix(r);
    const uint32_t mode = r.Next<uint32_t>();
    world = mode == identity ? QTransform()
            : mode == before ? matrix * world
            : mode == after  ? world * matrix
                             : matrix;
}

// A zero in any of the four numbers leaves both extents alone. Otherwise an extent of 100 with 3 /
// 2 becomes 150.
void ScaleExtent(QPointF& extent, const TEmfScale& scale) {
    if (scale.NumeratorX && scale.DenominatorX && scale.NumeratorY && scale.DenominatorY)
        extent = {extent.x() * scale.NumeratorX / scale.DenominatorX,
                  extent.y() * scale.NumeratorY / scale.DenominatorY};
}

// Returns false without reading anything from a record of another subject, so PlayEmf can offer
// the same record to the next function. PlayObject and PlayRegion keep the same rule.
bool PlayState(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    TMetafileDevice::TState& state = device.State;
    switch (type) {
    case emfSetWindowExt:
        state.WindowExt = r.Next<TEmfPoint>();
        break;
    case emfSetWindowOrg:
        state.WindowOrg = r.Next<TEmfPoint>();
        break;
    case emfSetViewportExt:
        state.ViewportExt = r.Next<TEmfPoint>();
        break;
    case emfSetViewportOrg:
        state.ViewportOrg = r.Next<TEmfPoint>();
        break;
    case emfScaleViewportExt:
        ScaleExtent(state.ViewportExt, r.Next<TEmfScale>());
        break;
    case emfScaleWindowExt:
        ScaleExtent(state.WindowExt, r.Next<TEmfScale>());
        break;
    case emfSetMapMode:
        state.MapMode = r.Next<int32_t>();
        break;
    case emfSetBkMode:
        device.SetBackMode(r.Next<uint32_t>());
        break;
    case emfSetPolyFillMode:
        device.SetFillMode(r.Next<uint32_t>());
        break;
    case emfSetROP2:
        device.SetMixMode(r.Next<uint32_t>());
        break;
    case emfSetTextAlign:
        state.TextAlign = int(r.Next<uint32_t>() & 31);
        break;
    case emfSetTextColor:
        state.TextColor = ColorFromRef(r.Next<uint32_t>());
        break;
    case emfSetBkColor:
        state.BackColor = ColorFromRef(r.Next<uint32_t>());
        break;
    case emfSetArcDirection:
        state.CounterClockwise = r.Next<uint32_t>() != 2;
        break;
    case emfSaveDC:
        device.Save();
        break;
    case emfRestoreDC:
        device.Restore(r.Next<int32_t>());
        break;
    case emfSetWorldTransform:
        state.World = ReadMatrix(r);
        break;
    case emfModifyWorldTransform:
        ModifyTransform(state.World, r);
        break;
    default:
        return false;
    }
    return true;
}

// ---- Objects ----

void CreateExtendedPen(TMetafileRecord& r, TMetafileDevice& device) {
    constexpr uint32_t hollow = 1, ownDashes = 7, mostDashes = 16;
    const auto stored = r.Next<TEmfExtendedPen>();
    TObject pen = TMetafileDevice::MakePen(stored.Style, stored.Width, stored.Color);
    if (stored.BrushStyle == hollow) {
        pen.PenValue = Qt::NoPen;
    } else if ((stored.Style & 15) == ownDashes) {
        // The painter expects pairs of dash and gap, in pen widths.
        QList<qreal> dashes;
        // At most 16 lengths are used and an odd last one is dropped: a count of 5 reads 4. A
        // length of 12 with a width of 4 becomes 3 pen widths. A width of 0 divides by 1, and a
        // length of 0 becomes 0.1.
        for (uint32_t length : r.NextArray<uint32_t>(std::min(stored.DashCount, mostDashes) / 2 * 2))
            dashes.push_back(std::max(0.1, double(length) / std::max(1u, stored.Width)));
        pen.PenValue.setDashPattern(dashes);
    }
    device.SetObject(stored.Index, pen);
}

// The colours of a monochrome pattern are chosen when it is painted. Any colours in the record are
// meaningless.
QImage ReadMonoPattern(const TMetafileRecord& r, const TEmfDibPlace& place) {
    // Only the fixed 40 bytes of the header are taken. The 8 zero bytes after them fill the place
    // of the two colours that a 1-bit picture needs, until TMetafileDevice::Colored puts in the
    // text and background colours.
    constexpr int64_t headerSize = 40;
    const QByteArray header = r.Part(place.HeaderOffset, headerSize).toByteArray() + QByteArray(8, 0);
    return ReadDib(header, r.Part(place.PixelsOffset, place.PixelsSize));
}

bool PlayObject(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    switch (type) {
    case emfCreatePen: {
        const auto pen = r.Next<TEmfPen>();
        device.SetObject(pen.Index, TMetafileDevice::MakePen(pen.Style, pen.Width.X, pen.Color));
        break;
    }
    case emfExtCreatePen:
        CreateExtendedPen(r, device);
        break;
    case emfCreateBrush: {
        const auto brush = r.Next<TEmfBrush>();
        device.SetObject(brush.Index, TMetafileDevice::MakeBrush(brush.Style, brush.Color, brush.Hatch));
        break;
    }
    case emfCreateMonoBrush:
    case emfCreateDIBPatternBrush: {
        const auto brush = r.Next<TEmfPatternBrush>();
        const bool isMono = type == emfCreateMonoBrush;
        device.SetObject(brush.Index,
                         TMetafileDevice::MakePatternBrush(isMono ? ReadMonoPattern(r, brush.Pattern)
                                                                  : ReadEmfPicture(r, brush.Pattern),
                                                           isMono));
        break;
    }
    case emfCreateFont: {
        const auto font = r.Next<TEmfFont>();
        // A name may fill all 32 characters without a closing zero; the search then stops at the
        // end of the array.
        const QStringView face(font.Face, std::find(font.Face, std::end(font.Face), 0));
        device.SetObject(font.Index,
                         {.Kind = TObject::Font, .FontValue = TMetafileFont::From(font, face.toString())});
        break;
    }
    case emfCreatePalette:
        // This only fills the slot. Selecting an object of the kind Other changes nothing in the
        // state.
        device.SetObject(r.Next<uint32_t>(), {TObject::Other});
        break;
    case emfSelectObject:
        device.SelectObject(r.Next<uint32_t>());
        break;
    case emfDeleteObject:
        device.DeleteObject(r.Next<uint32_t>());
        break;
    default:
        return false;
    }
    return true;
}

// ---- Paths and regions ----

bool PlayPath(uint32_t type, TMetafileDevice& device) {
    // The device keeps the path: figures are collected there, already in pixels, until one of the
    // three drawing records uses them up.
    switch (type) {
    case emfBeginPath:
        device.BeginPath();
        break;
    case emfEndPath:
        device.EndPath();
        break;
    case emfCloseFigure:
        device.CloseFigure();
        break;
    case emfFillPath:
        device.DrawPath(true, false);
        break;
    case emfStrokeAndFillPath:
        device.DrawPath(true, true);
        break;
    case emfStrokePath:
        device.DrawPath(false, true);
        break;
    case emfAbortPath:
        // Beginning a new path throws away the collected one but also turns collecting on, so the
        // path has to be ended at once.
        device.BeginPath();
        device.EndPath();
        break;
    default:
        return false;
    }
    return true;
}

QPainterPath ReadEmfRegion(TMetafileRecord& r) {
    QPainterPath area;
    // With the winding rule the overlap of two rectangles stays part of the region. The odd-even
    // rule, the default of QPainterPath, would cut a hole there.
    area.setFillRule(Qt::WindingFill);
    for (const TEmfRect& rect : r.NextArray<TEmfRect>(r.Next<TEmfRegionHeader>().Count))
        area.addRect(rect);
    return area;
}

// The order of the reads matters, as the fields differ: the region follows the common start at
// once when it is inverted or painted, comes after a brush number when filled, and after a brush
// number and a thickness when framed.
void DrawRegion(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    r.Next<TEmfDrawnRegion>();
    if (type == emfInvertRegion)
        return device.InvertArea(ReadEmfRegion(r));
    const QBrush brush =
        type == emfPaintRegion ? device.State.Brush : device.Object(r.Next<uint32_t>()).BrushValue;
    if (type != emfFrameRegion)
        return device.FillArea(ReadEmfRegion(r), brush);
    const QPointF thickness = r.Next<TEmfPoint>();
    device.FrameArea(ReadEmfRegion(r), brush, thickness);
}

bool PlayRegion(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    switch (type) {
    case emfExcludeClipRect:
        device.ClipArea(RectanglePath(r.Next<TEmfRect>()), TMetafileDevice::cmDiff);
        break;
    case emfIntersectClipRect:
        device.ClipArea(RectanglePath(r.Next<TEmfRect>()), TMetafileDevice::cmAnd);
        break;
    case emfOffsetClip:
        device.OffsetClip(r.Next<TEmfPoint>());
        break;
    case emfSelectClipPath:
        device.ClipByPath(r.Next<int32_t>());
        break;
    case emfSelectClipRegion:
        // With a size of 0 no region follows, and the clip is removed whatever the mode says.
        if (const auto clip = r.Next<TEmfClipRegion>(); clip.RegionSize > 0)
            device.ClipDeviceArea(ReadEmfRegion(r), clip.Mode);
        else
            device.State.Clip.reset();
        break;
    case emfFillRegion:
    case emfFrameRegion:
    case emfInvertRegion:
    case emfPaintRegion:
        DrawRegion(type, r, device);
        break;
    default:
        return false;
    }
    return true;
}

// ---- The file ----

// Calls `play` for each record until it returns false. Returns true when the last record was reached.
template <typename F>
bool ForEachEmfRecord(const QByteArray& file, const TMetafileProgress& progress, F play) {
    constexpr int64_t frameSize = sizeof(TEmfFrame);
    const TMetafileRecord whole(file);
    for (int64_t position = 0; position + frameSize <= file.size();) {
        const auto frame = whole.At<TEmfFrame>(position);
        if (frame.Type == emfEnd)
            return true;
        if (progress && !progress(int(100 * position / file.size())))
            return false;
        // A size below 8, such as 0, could keep the loop at the same place for ever. The sum is in
        // 64 bits, so a size near 4 GB can't wrap around and pass the test.
        if (frame.Size < frameSize || position + frame.Size > file.size())
            return false;
        // The function gets only the bytes of this record and starts behind the frame. Stored
        // offsets count from the frame, which is where these bytes begin.
        TMetafileRecord record(whole.Part(position, frame.Size));
        record.Next<TEmfFrame>();
        if (!play(frame.Type, record))
            return false;
        position += frame.Size;
    }
    return false;
}

// Tells whether skipping the record would lose something visible. Only a bit copy is read from
// `r`; for other types the position stays, and KindOf needs that to read a comment afterwards.
bool Draws(uint32_t type, TMetafileRecord& r) {
    // Writers of EMF+ mark the picture's bounds with a copy that changes nothing.
    if (type == emfBitBlt && r.Rest().size() >= qsizetype(sizeof(TEmfBlit)))
        return TMetafileDevice::RasterOp(r.Next<TEmfBlit>().Operation) != TMetafileDevice::ropNothing;
    // Both ends are included, and the ranges rest on the numbers in TEmfRecord: emfFillRegion to
    // emfPaintRegion covers 71 to 74. emfBitBlt is in none of them, so one too short for a
    // TEmfBlit counts as not drawing.
    constexpr std::pair<uint32_t, uint32_t> ranges[] = {{emfPolyBezier, emfPolyPolygon},
                                                        {emfSetPixel, emfSetPixel},
                                                        {emfAngleArc, emfPie},
                                                        {emfFloodFill, emfPolyDraw},
                                                        {emfFillRegion, emfPaintRegion},
                                                        {emfStretchBlt, emfStretchDIBits},
                                                        {emfExtTextOutA, emfPolyDraw16},
                                                        {emfPolyTextOutA, emfPolyTextOutW},
                                                        {emfSmallTextOut, emfSmallTextOut},
                                                        {emfAlphaBlend, emfAlphaBlend},
                                                        {emfTransparentBlt, emfGradientFill}};
    return std::any_of(std::begin(ranges), std::end(ranges),
                       [type](auto range) { return type >= range.first && type <= range.second; });
}

// Newer drawings have their records in comments. Their header says whether there is a copy in the older form,
// but it is not always right.
TMetafileHeader::TKind KindOf(const QByteArray& file) {
    constexpr uint16_t plusHeader = 0x4001, firstDrawing = 0x4009, lastDrawing = 0x401C,
                       driverString = 0x4036;
    constexpr uint16_t dualFlag = 1;
    // Stays empty when no EMF+ header turns up, which is different from a header that says no.
    std::optional<bool> saysDual;
    bool drawsPlus = false, drawsPlain = false;
    ForEachEmfRecord(file, {}, [&](uint32_t type, TMetafileRecord& r) {
        // A plain drawing record ends the scan, so a later record can't overwrite a true value.
        // EMF+ comments behind that record aren't looked at.
        drawsPlain = Draws(type, r);
        if (type != emfComment || r.Rest().size() < 8 || r.NextArray<uint32_t>(2)[1] != PlusSignature)
            return !drawsPlain;
        constexpr qsizetype frameSize = sizeof(TEmfPlusFrame);
        while (r.Rest().size() >= frameSize) {
            const auto plus = r.Next<TEmfPlusFrame>();
            if (plus.Type == plusHeader)
                saysDual = plus.Flags & dualFlag;
            drawsPlus |= (plus.Type >= firstDrawing && plus.Type <= lastDrawing) || plus.Type == driverString;
            // The size includes the 8 bytes of the frame: 20 skips 12 more. A size below 8 skips
            // none, and one that is too large stops at the end of the comment, so each round moves
            // on by at least a frame.
            r.NextBytes(std::clamp<qsizetype>(plus.Size - frameSize, 0, r.Rest().size()));
        }
        return true;
    });
    if (!saysDual)
        return TMetafileHeader::Emf;
    // The flag alone isn't enough: when EMF+ drawings were found but no plain one, there would be
    // nothing to play. With neither kind of drawing the flag is believed.
    return *saysDual && (drawsPlain || !drawsPlus) ? TMetafileHeader::EmfPlusDual
                                                   : TMetafileHeader::Unreadable;
}

}

TMetafileHeader ReadEmfHeader(const QByteArray& file) {
    if (file.size() < qsizetype(sizeof(TEmfFrame) + sizeof(TEmfHeader)))
        return {};
    TMetafileRecord r(file);
    const auto frame = r.Next<TEmfFrame>();
    const auto stored = r.Next<TEmfHeader>();
    if (frame.Type != emfHeader || stored.Signature != EmfSignature)
        return {};
    TMetafileHeader header;
    const QPointF pixels = stored.DevicePixels, millimeters = stored.DeviceMillimeters;
    // The device size is given in pixels and in millimetres: 1920 pixels on 480 mm make 4 units
    // per millimetre. Unless all four numbers are positive, the default stays.
    if (pixels.x() > 0 && pixels.y() > 0 && millimeters.x() > 0 && millimeters.y() > 0)
        header.UnitsPerMillimeter = {pixels.x() / millimeters.x(), pixels.y() / millimeters.y()};
    // The frame is in hundredths of a millimetre: at 4 units per millimetre a width of 5000
    // becomes 200.
    const QPointF scale = header.UnitsPerMillimeter / 100;
    const QRectF area = stored.Frame;
    header.Bounds = {area.x() * scale.x(), area.y() * scale.y(), area.width() * scale.x(),
                     area.height() * scale.y()};
    if (header.Bounds.isEmpty())
        header.Bounds = stored.Bounds;
    header.Size = header.Bounds.size();
    header.Kind = KindOf(file);
    // PlayEmf divides by the width and height of the bounds, so a header with empty bounds must
    // not get out.
    return header.Bounds.isEmpty() || header.Kind == TMetafileHeader::Unreadable ? TMetafileHeader() : header;
}

bool PlayEmf(const QByteArray& file, const TMetafileHeader& header, QPainter& painter, const QRectF& target,
             const TMetafileProgress& progress) {
    // Brings the corner of the bounds to zero, scales, then moves to the target; in another order
    // the offsets would be scaled too. With bounds from x = 100, 200 wide, and a target from x =
    // 10, 400 wide, 150 becomes 50, then 100, then 110.
    QTransform toTarget = QTransform::fromTranslate(-header.Bounds.x(), -header.Bounds.y());
    toTarget *= QTransform::fromScale(target.width() / header.Bounds.width(),
                                      target.height() / header.Bounds.height());
    toTarget *= QTransform::fromTranslate(target.x(), target.y());
    TMetafileDevice device(painter, toTarget, target, file.size());
    device.UnitsPerMillimeter = header.UnitsPerMillimeter;
    const bool reachedEnd = ForEachEmfRecord(file, progress, [&](uint32_t type, TMetafileRecord& r) {
        // Exceptions are caught for each record, so a damaged one makes the result partial and the
        // rest is still played.
        try {
            // The first function that knows the type ends the chain. A record that none of them
            // knows makes the result partial only if it would have drawn something.
            if (!PlayState(type, r, device) && !PlayObject(type, r, device) && !PlayPath(type, device) &&
                !PlayRegion(type, r, device) && !PlayEmfFigure(type, r, device) &&
                !PlayEmfText(type, r, device) && !PlayEmfPicture(type, r, device))
                device.IsPartial |= Draws(type, r);
        } catch (const EPXException&) {
            device.IsPartial = true;
        }
        // Stopping here also makes the final result false, as the end record isn't reached.
        return !device.IsExhausted();
    });
    return reachedEnd && !device.IsPartial && !device.IsMostlyOutside();
}

}
