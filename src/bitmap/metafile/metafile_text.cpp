// Text of metafiles.
#include <algorithm>
#include <cmath>
#include <numeric>

#include <QFontMetricsF>
#include <QGlyphRun>
#include <QRawFont>

#include "bitmap/metafile/metafile_device.h"
#include "bitmap/metafile/metafile_shapes.h"
#include "platform/desktop/gui_application.h"

namespace pixolan {

namespace {

QFont ToQFont(const TMetafileFont& source, double size) {
    CheckFonts();
    // If a symbol font is not installed, its signs come from an ordinary font.
    const bool hasFace = !source.Face.isEmpty() && (!source.IsSymbolic() || source.IsInstalled());
    QFont font(hasFace ? source.Face : QStringLiteral("Liberation Sans"));
    font.setPixelSize(std::max(1, int(std::lround(size))));
    // A positive height measures the line, any other the letters alone.
    if (source.Height > 0) {
        // The height of the whole line was asked for.
        const double line = QFontMetricsF(font).height();
        // Scales by the ratio of wanted to actual line height. If size 40 gives a line of 50, the
        // font gets 40 * 40 / 50 = 32 pixels, and its line is about 40 high.
        font.setPixelSize(std::max(1, int(std::lround(size * size / std::max(line, 1.0)))));
    }
    // A weight of 0 means that none was chosen and becomes 400. The clamp keeps to the range that
    // QFont accepts.
    font.setWeight(QFont::Weight(std::clamp(source.Weight ? source.Weight : 400, 1, 1000)));
    font.setItalic(source.Italic);
    font.setUnderline(source.Underline);
    font.setStrikeOut(source.StrikeOut);
    font.setStyleStrategy(QFont::NoSubpixelAntialias);
    return font;
}

QList<quint32> GlyphNumbers(const QString& text) {
    return {text.utf16(), text.utf16() + text.size()};
}

// `advances` has one width for each unit of the text.
void DrawSpaced(QPainter& painter, QPointF at, const QString& text, const std::vector<double>& advances) {
    // A surrogate pair is drawn whole at its first unit. The second unit draws nothing, but its
    // advance still counts.
    for (qsizetype i = 0; i < text.size(); ++i) {
        if (!text[i].isLowSurrogate())
            painter.drawText(at, text.mid(i, text[i].isHighSurrogate() ? 2 : 1));
        at.rx() += advances[size_t(i)];
    }
}

// Each glyph stands where the advances before it end: advances of 5 and 7 put the glyphs at 0 and
// 5. The painter must already have the font, because the run takes it from there.
void DrawGlyphs(QPainter& painter, QPointF at, const QString& numbers, const std::vector<double>& advances) {
    QList<QPointF> positions;
    for (double advance : advances) {
        positions << at;
        at.rx() += advance;
    }
    QGlyphRun run;
    run.setRawFont(QRawFont::fromFont(painter.font()));
    run.setGlyphIndexes(GlyphNumbers(numbers));
    run.setPositions(positions);
    painter.drawGlyphRun({}, run);
}

}

void TMetafileDevice::Text(const TMetafileText& text) {
    // The background is filled before text.Clip is applied, so that clip doesn't cut it. A clip
    // rectangle of zero width is ignored.
    if (text.Background)
        FillArea(RectanglePath(*text.Background), State.BackColor);
    const std::optional<QRegion> clip = State.Clip;
    if (text.Clip && text.Clip->width() != 0)
        ClipArea(RectanglePath(*text.Clip), cmAnd);
    DrawLetters(text);
    State.Clip = clip;
}

void TMetafileDevice::DrawLetters(const TMetafileText& source) {
    const QTransform map = ToPixels();
    // The lengths of the mapped axes give the scale even under rotation: at scale 2 and 30
    // degrees, m11 is 1.73 and m12 is 1, and hypot gives 2.
    const double scaleX = std::hypot(map.m11(), map.m12()), scaleY = std::hypot(map.m21(), map.m22());
    const double size = std::abs(State.Font.Height) * scaleY;
    // Written as a negation so that a size that is not a number is refused too.
    if (!State.Draws || source.Text.isEmpty() || !(size >= 0.5) || size > Farthest ||
        !fPainted.TakeLetters(source.Text.size(), size))
        return;
    // The system takes some milliseconds to find each font in each size.
    constexpr int64_t findingFont = 200'000;
    // emplace reports true only for a face and rounded size not seen before, so the search is
    // charged once for each pair.
    if (fUsedFonts.emplace(State.Font.Face, int(std::lround(size))).second && !fWork.Take(findingFont))
        return;
    const QFont font = ToQFont(State.Font, size);
    const QFontMetricsF metrics(font);

    // Glyph numbers mean something only in the font they were made for. Without it they are turned
    // back into letters, and the drawing counts as partial if that fails.
    const bool byGlyphs = source.HasGlyphNumbers && State.Font.IsInstalled();
    QString text = source.Text;
    if (source.HasGlyphNumbers && !byGlyphs)
        IsPartial |= !GlyphNumbersToText(text, State.Font);
    else if (!byGlyphs && State.Font.IsSymbolic() && !State.Font.IsInstalled())
        IsPartial |= !SymbolsToText(text, State.Font);
    else
        IsPartial |= State.Font.IsUnknownSymbolic();

    std::vector<double> advances;
    for (double advance : source.Advances)
        advances.push_back(std::clamp(advance * scaleX, -Farthest, Farthest));
    // Glyph runs need a position for every glyph, so missing advances are measured here. Ordinary
    // text without advances keeps the list empty and is drawn in one piece.
    if (advances.empty() && byGlyphs)
        for (QPointF advance : QRawFont::fromFont(font).advancesForGlyphIndexes(GlyphNumbers(text)))
            advances.push_back(advance.x());
    else if (advances.empty() && source.HasGlyphNumbers)
        for (QChar letter : text)
            advances.push_back(metrics.horizontalAdvance(letter));
    const double width = advances.empty() ? metrics.horizontalAdvance(text)
                                          : std::accumulate(advances.begin(), advances.end(), 0.0);

    // The two constants also serve as masks, so the masked value is compared for equality. What
    // remains is left and top: for top, the baseline lies one ascent below the reference point,
    // and a centred text 60 wide starts at -30.
    const int horizontal = State.TextAlign & taCenter, vertical = State.TextAlign & taBaseline;
    const QPointF start(horizontal == taCenter  ? -width / 2
                        : horizontal == taRight ? -width
                                                : 0,
                        vertical == taBaseline ? 0
                        : vertical == taBottom ? -metrics.descent()
                                               : metrics.ascent());
    const bool atPosition = State.TextAlign & taUpdatePosition;

    const QPointF place = Nearby(map.map(atPosition ? State.Position : source.Position));
    CountPlace(QRectF(place, QSizeF()).adjusted(-size, -size, size, size));
    QPainter& painter = Painter();
    painter.save();
    // Moving comes before rotating, so the text turns around its reference point and `start` is
    // relative to it.
    painter.translate(place);
    // A y axis that points up leaves the letters as they are, but turns angles the other way.
    const double angle = map.determinant() < 0 ? -State.Font.Angle : State.Font.Angle;
    // The painter turns clockwise and the font's angle counts the other way, hence the
    // subtraction. With an unrotated map, an angle of 90 gives -90 and the text runs upwards.
    painter.rotate(std::atan2(map.m12(), map.m11()) * 180 / M_PI - angle);
    if (State.OpaqueBack)
        painter.fillRect(QRectF(start.x(), start.y() - metrics.ascent(), width, metrics.height()),
                         State.BackColor);
    painter.setFont(font);
    painter.setPen(State.TextColor);
    if (advances.empty())
        painter.drawText(start, text);
    else
        (byGlyphs ? DrawGlyphs : DrawSpaced)(painter, start, text, advances);
    painter.restore();
    if (atPosition && scaleX > 0)
        State.Position.rx() += width / scaleX;
}

}
