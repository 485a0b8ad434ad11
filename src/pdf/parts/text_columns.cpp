#include "pdf/parts/text_columns.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace pixolan {

namespace {

bool IsWide(const TSeenText& text) {
    return text.IsLetter && text.Width > 0.9 * text.Size;
}

// Returns how far a letter's square reaches along its line, in the space of the letter. Digits are often
// narrowed there, so that several fit into a square.
double SquareOf(const TSeenText& letter) {
    const QTransform& place = letter.Start.Letters;
    return IsWide(letter)
               ? letter.Size
               : letter.Size * std::hypot(place.m21(), place.m22()) / std::hypot(place.m11(), place.m12());
}

// A letter fills a square in a column, and is turned within it.
TTextStart Turned(const TSeenText& letter) {
    constexpr double Below = 0.12, Above = 0.88; // parts of the square, seen from the baseline
    const double square = SquareOf(letter), narrowing = letter.Size / square;
    const QTransform turn(0, -narrowing, 1 / narrowing, 0, Below * square, Above * letter.Size);
    return {letter.Start.Place, turn * letter.Start.Letters, letter.Start.ToUser,
            (letter.Start.Quarters + 3) & 3};
}

// Two or three digits may stand beside each other in a square, or more if they are narrowed.
bool SharesSquare(const TSeenText& last, const TSeenText& next) {
    const QTransform step = next.Start.Letters * last.Start.Letters.inverted();
    return last.InColumn && next.IsLetter && next.Start.Quarters == last.Start.Quarters &&
           std::abs(step.dy()) < 0.1 * next.Size && step.dx() > 0 && step.dx() < 1.3 * SquareOf(next);
}

// Turns one of the texts or both, if they then follow each other in a line.
void Join(TSeenText& last, TSeenText& next) {
    // Narrow letters also stand below one another in tables.
    if (!IsWide(last) && !IsWide(next) && !last.InColumn)
        return;
    // Letters of a list stand further apart than those of most columns. Within a column, long readings beside
    // the letters may make larger gaps.
    const double square = SquareOf(last), widest = (last.InColumn ? 1 : 0.35) * square;
    for (const auto& [turnsLast, turnsNext] : {std::pair(true, true), {true, false}, {false, true}}) {
        if ((turnsLast && !last.IsLetter) || (turnsNext && !next.IsLetter))
            continue;
        const TTextStart from = turnsLast ? Turned(last) : last.Start,
                         to = turnsNext ? Turned(next) : next.Start;
        const QTransform step = to.Letters * from.Letters.inverted();
        const double gap = step.dx() - (turnsLast ? square : last.Width);
        // How far a narrow letter begins to the left of a wide one. Three digits reach almost half a letter
        // out of their column there. A digit that stands on the right belongs to a table.
        const double left = (IsWide(next) ? step.dy() : -step.dy()) / last.Size;
        if (from.Quarters == to.Quarters && left > -0.3 && left < 0.47 && gap > -0.3 * square &&
            gap < widest) {
            if (turnsLast)
                last.InColumn = from;
            if (turnsNext)
                next.InColumn = to;
            return;
        }
    }
}

}

std::vector<TSeenText> TColumnFinder::Take(TSeenText text) {
    std::vector<TSeenText> found;
    if (fLast && SharesSquare(*fLast, text)) {
        const double distance = (text.Start.Letters * fLast->Start.Letters.inverted()).dx();
        // A third digit may lie outside the square, but must be read before the next letter.
        const double beside = std::min(distance, 0.95 * SquareOf(*fLast));
        text.InColumn = fLast->InColumn;
        text.InColumn->Place = text.Start.Place;
        text.InColumn->Letters = QTransform::fromTranslate(beside, 0) * fLast->InColumn->Letters;
        return {text}; // the next letter stands below the first of them
    }
    if (fLast) {
        const bool isKnown = fLast->InColumn.has_value();
        Join(*fLast, text);
        if (fLast->InColumn && !isKnown)
            found.push_back(*fLast);
    }
    if (text.InColumn)
        found.push_back(text);
    fLast = text;
    return found;
}

}
