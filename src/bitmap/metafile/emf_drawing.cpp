/*
 * Plays the records of an enhanced metafile that draw figures, text and pictures. The three public
 * Play functions each take a record type, read that record front to back and turn it into calls of
 * the device, which holds the current position and the font. For a type that isn't theirs they
 * return false before reading anything, so the same record can still go to another one. Reads must
 * keep the order of the stored fields, as each one begins where the last one ended.
 */
#include "bitmap/metafile/emf_drawing.h"

#include "bitmap/metafile/metafile_shapes.h"

namespace pixolan {

// ---- Figures ----

namespace {

// Curves are stored as triples of two control points and an end.
template <typename T>
QPainterPath CurveFrom(QPointF start, const std::vector<TStoredPoint<T>>& points, size_t first) {
    // Points that don't fill a triple are left out: of 8 points with `first` 1, the curves use 1
    // to 3 and 4 to 6, and point 7 is dropped.
    QPainterPath path(start);
    for (size_t i = first; i + 3 <= points.size(); i += 3)
        path.cubicTo(points[i], points[i + 1], points[i + 2]);
    return path;
}

// Each point has a byte that says how it is reached.
template <typename T>
void PlayPolyDraw(const std::vector<TStoredPoint<T>>& points, QByteArrayView steps, TMetafileDevice& device) {
    // The lowest bit is a flag that can accompany a line or a curve, so it is masked off before
    // the step is compared.
    constexpr int closes = 1, curveTo = 4, moveTo = 6;
    QPainterPath figure(device.State.Position);
    for (size_t i = 0; i < points.size(); ++i) {
        const int step = steps[qsizetype(i)] & ~closes;
        if (step == moveTo) {
            // What was drawn so far has to reach the device before the position changes, since the
            // next figure starts at the new point.
            device.Continue(figure);
            device.MoveTo(points[i]);
            figure = QPainterPath(points[i]);
        } else if (step == curveTo && i + 2 < points.size()) {
            // A curve uses up three points, so the index moves on to its end. A curve with fewer
            // than three points left is drawn as lines instead.
            figure.cubicTo(points[i], points[i + 1], points[i + 2]);
            i += 2;
        } else {
            figure.lineTo(points[i]);
        }
        // After a curve this is the byte of its last point, which is where the closing flag of a
        // curve counts.
        if (steps[qsizetype(i)] & closes) {
            figure.closeSubpath();
            device.Continue(figure);
            device.CloseFigure();
            // Steps after a closed figure go on from wherever the device's position is now.
            figure = QPainterPath(device.State.Position);
        }
    }
    device.Continue(figure);
}

// Plays the records that consist of a count and points, with T as the type of the stored
// coordinates. `wideType` is the 32-bit form of the record type, so that both sizes share one
// switch. Types with "To" start at the current position and go through Continue; the others bring
// their own start and go through Figure.
template <typename T>
void PlayPoints(uint32_t wideType, TMetafileRecord& r, TMetafileDevice& device) {
    const uint32_t count = r.Next<TEmfPoints>().Count;
    if (wideType == emfPolyPolyline || wideType == emfPolyPolygon) {
        // Read only to get past it, as the sizes of the single figures follow.
        r.Next<uint32_t>(); // the number of points in all figures
        QPainterPath path;
        // The loop fetches the whole array of sizes before its first pass, so the points that
        // follow are read figure by figure: sizes 3 and 4 take points 0 to 2, then 3 to 6.
        for (uint32_t points : r.NextArray<uint32_t>(count))
            path.addPath(PathThroughPoints(r.NextArray<TStoredPoint<T>>(points), wideType == emfPolyPolygon));
        return device.Figure(path, wideType == emfPolyPolygon);
    }
    const auto points = r.NextArray<TStoredPoint<T>>(count);
    // The first point is used as a start below, so there has to be one.
    if (points.empty())
        return;
    switch (wideType) {
    case emfPolyBezier:
        // Point 0 is the start here, so the triples begin at 1. In emfPolyBezierTo the current
        // position is the start and they begin at 0.
        return device.Figure(CurveFrom(points[0], points, 1), false);
    case emfPolygon:
        return device.Figure(PathThroughPoints(points, true), true);
    case emfPolyline:
        return device.Figure(PathThroughPoints(points, false), false);
    case emfPolyBezierTo:
        return device.Continue(CurveFrom(device.State.Position, points, 0));
    case emfPolylineTo:
        return device.Continue(Joined(QPainterPath(device.State.Position), PathThroughPoints(points, false)));
    case emfPolyDraw:
        // The bytes for the steps are stored after all the points, one for each.
        return PlayPolyDraw(points, r.NextBytes(count), device);
    }
}

void PlayArc(uint32_t type, const TEmfArc& arc, TMetafileDevice& device) {
    const TArcKind kind = type == emfPie     ? TArcKind::Pie
                          : type == emfChord ? TArcKind::Chord
                                             : TArcKind::Open;
    const QPainterPath path = ArcPath(arc.Box, arc.Start, arc.End, device.State.CounterClockwise, kind);
    // Only this type is connected with the current position, by a line to the start of the arc.
    // Pies and chords are closed, so they count as areas.
    if (type == emfArcTo)
        device.Continue(Joined(QPainterPath(device.State.Position), path));
    else
        device.Figure(path, kind != TArcKind::Open);
}

void PlayAngleArc(const TEmfAngleArc& arc, TMetafileDevice& device) {
    // The angles are floats straight from the file. Infinity or NaN would pass through fmod or
    // clamp as NaN and spoil the path.
    if (!std::isfinite(arc.Start) || !std::isfinite(arc.Sweep))
        return;
    const QPointF center = arc.Center, radius(arc.Radius, arc.Radius);
    QPainterPath path(device.State.Position);
    // arcTo adds the line from the current position to the start of the arc. A start of 725
    // degrees becomes 5, and a sweep never exceeds one full turn in either direction.
    path.arcTo(QRectF(center - radius, center + radius), std::fmod(arc.Start, 360),
               std::clamp(arc.Sweep, -360.f, 360.f));
    device.Continue(path);
}

}

bool PlayEmfFigure(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    if (type >= emfPolyBezier16 && type <= emfPolyDraw16) {
        // The 16-bit types are in the same order as the 32-bit ones, so the distance from the
        // first carries over: emfPolyBezier16 + 1 becomes emfPolyBezier + 1. PolyDraw lies outside
        // the 32-bit run and is mapped by itself.
        PlayPoints<int16_t>(type == emfPolyDraw16 ? emfPolyDraw : type - emfPolyBezier16 + emfPolyBezier, r,
                            device);
    } else if ((type >= emfPolyBezier && type <= emfPolyPolygon) || type == emfPolyDraw) {
        PlayPoints<int32_t>(type, r, device);
    } else if (type == emfMoveTo) {
        device.MoveTo(r.Next<TEmfPoint>());
    } else if (type == emfLineTo) {
        device.LineTo(r.Next<TEmfPoint>());
    } else if (type == emfRectangle) {
        device.Figure(RectanglePath(r.Next<TEmfRect>()), true);
    } else if (type == emfEllipse) {
        device.Figure(EllipsePath(r.Next<TEmfRect>()), true);
    } else if (type == emfRoundRect) {
        const auto rect = r.Next<TEmfRoundRect>();
        device.Figure(RoundRectPath(rect.Box, rect.Corner), true);
    } else if (type == emfArc || type == emfChord || type == emfPie || type == emfArcTo) {
        PlayArc(type, r.Next<TEmfArc>(), device);
    } else if (type == emfAngleArc) {
        PlayAngleArc(r.Next<TEmfAngleArc>(), device);
    } else if (type == emfSetPixel) {
        const auto pixel = r.Next<TEmfPixel>();
        device.FillArea(RectanglePath(BoxAt(pixel.Position, {1, 1})), ColorFromRef(pixel.Color));
    } else {
        return false;
    }
    return true;
}

// ---- Text ----

namespace {

QString WideText(const std::vector<char16_t>& units) {
    // toString copies the letters, so the text outlives the vector.
    return QStringView(units.data(), qsizetype(units.size())).toString();
}

TMetafileText ReadTextOptions(TMetafileRecord& r, QPointF position, uint32_t options) {
    TMetafileText text{.Position = position, .HasGlyphNumbers = (options & etoGlyphNumbers) != 0};
    // Without a rectangle the record has no bytes for one, and reading it anyway would shift every
    // field after it.
    if (options & etoNoRect)
        return text;
    const QRectF rect = r.Next<TEmfRect>();
    if (options & etoOpaque)
        text.Background = rect;
    if (options & etoClipped)
        text.Clip = rect;
    return text;
}

void PlayText(TMetafileRecord& r, bool wide, TMetafileDevice& device) {
    const auto stored = r.Next<TEmfText>();
    TMetafileText text = ReadTextOptions(r, stored.Position, stored.Options);
    // The letters are found by their offset in the record, while the offset of the advances is the
    // next field in order.
    text.Text = wide ? WideText(r.ArrayAt<char16_t>(stored.TextOffset, stored.Length))
                     : device.State.Font.Decode(r.Part(stored.TextOffset, stored.Length));
    const uint32_t advancesOffset = r.Next<uint32_t>();
    // Advances are stored per unit of the stored text. When decoding joins bytes, such as 4 bytes
    // into 2 characters, they no longer match the letters and are left out.
    if (advancesOffset > 0 && text.Text.size() == stored.Length) {
        // With vertical advances the numbers come in pairs, of which only the first is kept: 3
        // letters have 6 numbers, and 0, 2 and 4 are used.
        const size_t step = stored.Options & etoVerticalAdvances ? 2 : 1;
        const auto advances = r.ArrayAt<int32_t>(advancesOffset, int64_t(step * stored.Length));
        for (size_t i = 0; i < advances.size(); i += step)
            text.Advances.push_back(advances[i]);
    }
    device.Text(text);
}

void PlaySmallText(TMetafileRecord& r, TMetafileDevice& device) {
    const auto stored = r.Next<TEmfSmallText>();
    TMetafileText text = ReadTextOptions(r, stored.Position, stored.Options);
    // Here the text follows directly, without an offset, as one or two bytes per letter.
    text.Text = stored.Options & etoSmallCharacters ? QString::fromLatin1(r.NextBytes(stored.Length))
                                                    : WideText(r.NextArray<char16_t>(stored.Length));
    device.Text(text);
}

}

bool PlayEmfText(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    if (type == emfExtTextOutA || type == emfExtTextOutW) {
        // The scale isn't used, but has to be read to reach the text behind it.
        r.Next<TEmfTextScale>();
        PlayText(r, type == emfExtTextOutW, device);
    } else if (type == emfPolyTextOutA || type == emfPolyTextOutW) {
        r.Next<TEmfTextScale>();
        for (uint32_t count = r.Next<uint32_t>(); count > 0; --count)
            PlayText(r, type == emfPolyTextOutW, device);
    } else if (type == emfSmallTextOut) {
        PlaySmallText(r, device);
    } else {
        return false;
    }
    return true;
}

// ---- Pictures ----

QImage ReadEmfPicture(const TMetafileRecord& r, const TEmfDibPlace& place) {
    // Header and pixels are separate parts of the record, each with its own offset and size.
    return ReadDib(r.Part(place.HeaderOffset, place.HeaderSize),
                   r.Part(place.PixelsOffset, place.PixelsSize));
}

namespace {

// Returns a copy that is transparent where `keeps(x, y, colour)` returns false.
template <typename F>
QImage Stencilled(const QImage& source, F keeps) {
    // In this format 0 is fully transparent. scanLine detaches the copy, so `source` keeps its
    // pixels.
    QImage image = source.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < image.height(); ++y) {
        QRgb* row = reinterpret_cast<QRgb*>(image.scanLine(y));
        for (int x = 0; x < image.width(); ++x)
            if (!keeps(x, y, row[x]))
                row[x] = 0;
    }
    return image;
}

// One operation applies where the mask is set, the other one elsewhere.
void PlayMaskedBlit(const TEmfBlit& blit, TMetafileRecord& r, TMetafileDevice& device) {
    const auto stored = r.Next<TEmfBlitMask>();
    const QImage image = ReadEmfPicture(r, blit.Picture), mask = ReadEmfPicture(r, stored.Picture);
    // Both boxes have the target's extent, because this record stores none for the source.
    const QRectF target = BoxAt(blit.Target, blit.TargetExtent),
                 source = BoxAt(blit.Source, blit.TargetExtent);
    if (mask.isNull())
        return device.Picture(image, target, source, TMetafileDevice::RasterOp(blit.Operation));
    // The mask repeats beyond its edges, also to the left and above, where % alone would give a
    // negative result: with a width of 8, -3 becomes 5.
    const auto wrapped = [](int64_t value, int size) { return int((value % size + size) % size); };
    for (const bool isSet : {true, false}) {
        const QImage part = Stencilled(image, [&](int64_t x, int64_t y, QRgb) {
            const QRgb bit = mask.pixel(wrapped(x - blit.Source.X + stored.Origin.X, mask.width()),
                                        wrapped(y - blit.Source.Y + stored.Origin.Y, mask.height()));
            return (qGray(bit) > 127) == isSet;
        });
        // The operation for the unset part is stored 8 bits higher, so shifting brings it to where
        // the other one is.
        device.Picture(part, target, source, TMetafileDevice::RasterOp(blit.Operation >> (isSet ? 0 : 8)));
    }
}

void PlayBlit(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    const auto blit = r.Next<TEmfBlit>();
    const TEmfDibPlace& place = blit.Picture;
    const QRectF target = BoxAt(blit.Target, blit.TargetExtent);
    // Without a picture the operation can still fill the target, but the two types excluded here
    // have nothing to blend or copy.
    if (place.HeaderSize == 0) {
        if (type != emfAlphaBlend && type != emfTransparentBlt)
            device.FillArea(target, TMetafileDevice::RasterOp(blit.Operation));
        return;
    }
    if (type == emfMaskBlt)
        return PlayMaskedBlit(blit, r, device);
    // A plain copy isn't scaled, so it has no source extent. The other types store one right after
    // the common fields.
    const QRectF source = BoxAt(blit.Source, type == emfBitBlt ? blit.TargetExtent : r.Next<TEmfPoint>());
    if (type == emfAlphaBlend) {
        constexpr uint32_t pixelAlpha = 1;
        // The highest byte tells whether pixels have their own alpha, and the one below is the
        // opacity of the whole picture: 0x01800000 means pixel alpha and 128 / 255, about half.
        const auto read = blit.Operation >> 24 == pixelAlpha ? ReadDibWithAlpha : ReadDib;
        device.Picture(
            read(r.Part(place.HeaderOffset, place.HeaderSize), r.Part(place.PixelsOffset, place.PixelsSize)),
            target, source, TMetafileDevice::ropCopy, (blit.Operation >> 16 & 255) / 255.0);
    } else if (type == emfTransparentBlt) {
        // rgb() has full alpha, so only opaque pixels of exactly this colour disappear.
        const QRgb key = ColorFromRef(blit.Operation).rgb();
        device.Picture(
            Stencilled(ReadEmfPicture(r, place), [key](int, int, QRgb color) { return color != key; }),
            target, source, TMetafileDevice::ropCopy);
    } else {
        device.Picture(ReadEmfPicture(r, place), target, source, TMetafileDevice::RasterOp(blit.Operation));
    }
}

void PlayDib(const TEmfDibBlit& blit, QPointF extent, TMetafileDevice::TRasterOp operation,
             TMetafileRecord& r, TMetafileDevice& device) {
    if (blit.Picture.HeaderSize == 0)
        return device.FillArea(BoxAt(blit.Target, extent), operation);
    device.Picture(ReadEmfPicture(r, blit.Picture), BoxAt(blit.Target, extent),
                   BoxAt(blit.Source, blit.SourceExtent), operation);
}

void PlayGradient(TMetafileRecord& r, TMetafileDevice& device) {
    constexpr uint32_t horizontal = 0, triangles = 2;
    const auto gradient = r.Next<TEmfGradient>();
    const auto vertices = r.NextArray<TEmfVertex>(gradient.VertexCount);
    // Figures refer to vertices by index, and an index beyond the array throws instead of reading
    // past its end. Colours have 16 bits per channel, of which the upper 8 are used: 0x8000
    // becomes 128.
    const auto nextVertex = [&]() -> TMetafileVertex {
        const uint32_t index = r.Next<uint32_t>();
        if (index >= vertices.size())
            throw EPXException(FormatPXError(pxerStreamCorrupt));
        const TEmfVertex& vertex = vertices[index];
        return {vertex.Position, QColor(vertex.Red >> 8, vertex.Green >> 8, vertex.Blue >> 8)};
    };
    // The count comes from the file, so the device can end the loop early.
    for (uint32_t i = 0; i < gradient.FigureCount && !device.IsExhausted(); ++i) {
        // Each call reads one index, so a triangle takes three and a rectangle two, given by
        // opposite corners.
        const TMetafileVertex first = nextVertex(), second = nextVertex();
        if (gradient.Mode == triangles)
            device.FillTriangle({first, second, nextVertex()});
        else
            device.FillGradient(first, second, gradient.Mode == horizontal ? Qt::Horizontal : Qt::Vertical);
    }
}

}

bool PlayEmfPicture(uint32_t type, TMetafileRecord& r, TMetafileDevice& device) {
    if (type == emfBitBlt || type == emfStretchBlt || type == emfMaskBlt || type == emfAlphaBlend ||
        type == emfTransparentBlt) {
        PlayBlit(type, r, device);
    } else if (type == emfSetDIBitsToDevice) {
        const auto blit = r.Next<TEmfDibBlit>();
        // The source extent serves as the target extent too, so the picture isn't scaled.
        PlayDib(blit, blit.SourceExtent, TMetafileDevice::ropCopy, r, device);
    } else if (type == emfStretchDIBits) {
        const auto stretch = r.Next<TEmfDibStretch>();
        PlayDib(stretch.Blit, stretch.TargetExtent, TMetafileDevice::RasterOp(stretch.Operation), r, device);
    } else if (type == emfGradientFill) {
        PlayGradient(r, device);
    } else {
        return false;
    }
    return true;
}

}
