/*
 * Draws letters on transparent pictures without the thickness that Qt adds at small sizes.
 * ThickLetters records the runs of a layout by the places where they begin. DrawWithoutBoldness
 * then repeats the drawing through PassOn, finds the run of a text item by its place and draws it
 * from a font of 500 pixels, scaled down. The two meet only through the rounded place, so the
 * corner given to ThickLetters must be the one where the text is drawn. Items without an entry are
 * laid out anew; those with an empty one go to Qt unchanged.
 */
#include "platform/graphics/letter_weight.h"

#include <algorithm>
#include <cmath>

#include <QImage>
#include <QPaintEngine>
#include <QPainter>
#include <QPainterPath>
#include <QRawFont>
#include <QTextLayout>

#include "platform/graphics/paper_painting.h"

namespace pixolan {

namespace {

// Counts in sixteenths, so that small differences between the layout's numbers and the painter's
// vanish: (10.5, 20.25) becomes (168, 324).
QPoint KeyOf(QPointF place) {
    return (place * 16).toPoint();
}

// With PostScript outlines, this table holds only a version and the number of glyphs, 4 + 2 bytes.
// With TrueType outlines it is longer.
bool IsPostScript(const QRawFont& font) {
    constexpr int LengthForPostScript = 6;
    return font.fontTable("maxp").size() == LengthForPostScript;
}

// Whether Qt may have to thicken the letters, as the font has no bold ones.
bool IsMadeBold(const QRawFont& font) {
    // The style flags are a big-endian number at byte 62, so its low byte, which has the bold bit,
    // is at 63.
    constexpr int Style = 63, Bold = 32;
    if (font.weight() < QFont::Bold)
        return false;
    const QByteArray properties = font.fontTable("OS/2");
    if (properties.size() > Style && properties[Style] & Bold)
        return false;
    return IsPostScript(font) || !font.fontTable("loca").isEmpty(); // emoji may have no outlines
}

// Returns the letters of an item that no layout has in its place: a raised letter or the number in a list.
QGlyphRun LettersOf(const QTextItem& item) {
    // Full stops and the like have the direction of the text around them.
    const bool isTurned = (item.renderFlags() & QTextItem::RightToLeft) && !item.text().isRightToLeft();
    QTextLayout layout((isTurned ? QStringLiteral("\u202E") : QString()) + item.text(), item.font());
    layout.beginLayout();
    layout.createLine();
    layout.endLayout();
    const double width = layout.lineAt(0).naturalTextWidth();
    const TLettersByPlace letters = ThickLetters(layout, {});
    // More than one run, or another width, means that this layout differs from what Qt is drawing.
    // The empty run makes the caller leave the item to Qt.
    return letters.size() == 1 && std::abs(width - item.width()) < 0.5 ? *letters.begin() : QGlyphRun();
}

bool IsOpaque(const QImage& picture, QPoint place) {
    return qAlpha(picture.pixel(std::clamp(place.x(), 0, picture.width() - 1),
                                std::clamp(place.y(), 0, picture.height() - 1))) == 255;
}

}

bool MakesLettersBold(const QPainter& painter) {
    const auto* picture = dynamic_cast<const QImage*>(painter.device());
    return picture && picture->hasAlphaChannel();
}

QRawFont WithBoldLetters(const QRawFont& found, QFont font) {
    constexpr int LargestMadeBold = 63; // in pixels
    if (!IsMadeBold(found) || found.pixelSize() <= LargestMadeBold)
        return found;
    // Asks for the family that was found, as the wanted one may lack these letters. The result has
    // 63 pixels even if `found` is larger, so callers set the size afterwards.
    font.setFamilies({found.familyName()});
    font.setStyleName(found.styleName());
    font.setPixelSize(LargestMadeBold);
    return QRawFont::fromFont(font);
}

TLettersByPlace ThickLetters(const QTextLayout& text, QPointF corner) {
    TLettersByPlace letters;
    bool isAnyThick = false;
    for (int i = 0; i < text.lineCount(); ++i)
        for (QGlyphRun& run : text.lineAt(i).glyphRuns()) {
            QList<QPointF> places = run.positions();
            if (places.isEmpty())
                continue;
            const bool isThick = IsPostScript(run.rawFont()) || IsMadeBold(run.rawFont());
            isAnyThick |= isThick;
            const QPointF start = run.isRightToLeft() ? places.back() : places.front();
            for (QPointF& place : places)
                place -= start;
            run.setPositions(places);
            run.setFlags({}); // lines under letters are drawn separately
            // The empty run isn't the same as no entry: it spares DrawWithoutBoldness a new layout
            // of letters known to be thin.
            letters[KeyOf(corner + start)] = isThick ? run : QGlyphRun();
        }
    return isAnyThick ? letters : TLettersByPlace();
}

void DrawWithoutBoldness(QPainter& painter, const TLettersByPlace& letters,
                         const std::function<void(QPainter&)>& draw) {
    constexpr double LargeSize = 500; // in pixels. Qt doesn't thicken such letters before it scales them.
    // Casting to a reference raises std::bad_cast for other devices, so MakesLettersBold must hold
    // for this painter.
    const auto& picture = dynamic_cast<const QImage&>(*painter.device());
    QHash<QRawFont, QRawFont> largeFonts;
    const auto drawItem = [&](QPainter& dest, QPointF start, const QTextItem& item) {
        const auto known = letters.find(KeyOf(start));
        QGlyphRun run = known != letters.end() ? *known : LettersOf(item);
        const bool isMadeBold = IsMadeBold(run.rawFont());
        // One pixel tells whether the background is opaque. An item 20 wide that starts at (10,
        // 40) with an ascent of 15 asks at (20, 28), mapped to the picture.
        const QPointF behind = start + QPointF(item.width() / 2, -0.8 * item.ascent());
        if (run.isEmpty() || item.width() <= 0 ||
            (!isMadeBold && IsOpaque(picture, dest.deviceTransform().map(behind).toPoint())))
            return dest.paintEngine()->drawTextItem(start, item); // the painter would underline it once more
        // A new entry is an invalid font, which is how the first use of a font is noticed.
        QRawFont& font = largeFonts[run.rawFont()];
        if (!font.isValid()) {
            font = WithBoldLetters(run.rawFont(), item.font());
            font.setPixelSize(LargeSize);
        }
        // With 20 pixels the scale is 0.04. A letter at 12 is put at 300, which the scaled painter
        // brings back to 12.
        const double scale = run.rawFont().pixelSize() / LargeSize;
        QList<QPointF> places = run.positions();
        for (QPointF& place : places)
            place /= scale;
        run.setPositions(places);
        run.setRawFont(font);
        // Nothing has to be undone here, as PassOn's engine saves and restores `dest` around each
        // item.
        dest.translate(start);
        dest.scale(scale, scale);
        if (!isMadeBold)
            return dest.drawGlyphRun({}, run);
        // Qt would thicken the shrunk letters by as many pixels as the large ones.
        dest.setRenderHint(QPainter::Antialiasing, !(item.font().styleStrategy() & QFont::NoAntialias));
        for (int i = 0; i < places.size(); ++i) {
            QPainterPath outline = font.pathForGlyph(run.glyphIndexes()[i]);
            // Contours of one letter may overlap, and the odd-even rule would leave holes there.
            outline.setFillRule(Qt::WindingFill);
            dest.fillPath(outline.translated(places[i]), dest.pen().brush());
        }
    };
    PassOn(painter, drawItem, draw);
}

}
