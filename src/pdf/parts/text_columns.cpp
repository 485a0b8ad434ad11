#include "pdf/parts/text_columns.h"

#include <cmath>
#include <utility>

namespace pixolan {

namespace {

// A letter fills a square in a column, and is turned within it.
TTextStart Turned(const TSeenText& letter) {
    constexpr double Below = 0.12, Above = 0.88; // parts of the square, seen from the baseline
    const QTransform turn(0, -1, 1, 0, Below * letter.Size, Above * letter.Size);
    return {letter.Start.Place, turn * letter.Start.Letters, letter.Start.ToUser,
            (letter.Start.Quarters + 3) & 3};
}

// Two digits may stand beside each other in a square.
bool SharesSquare(const TSeenText& last, const TSeenText& next) {
    const QTransform step = next.Start.Letters * last.Start.Letters.inverted();
    return last.InColumn && next.IsLetter && next.Start.Quarters == last.Start.Quarters &&
           std::abs(step.dy()) < 0.1 * next.Size && step.dx() > 0 && step.dx() < next.Size;
}

// Turns one of the texts or both, if they then follow each other in a line.
void Join(TSeenText& last, TSeenText& next) {
    // Narrow letters also stand below one another in tables.
    const auto isWide = [](const TSeenText& text) { return text.IsLetter && text.Width > 0.9 * text.Size; };
    if (!isWide(last) && !isWide(next) && !last.InColumn)
        return;
    // Letters of a list stand further apart than those of most columns. Within a column, long readings beside
    // the letters may make larger gaps.
    const double widest = (last.InColumn ? 1 : 0.4) * last.Size;
    for (const auto& [turnsLast, turnsNext] : {std::pair(true, true), {true, false}, {false, true}}) {
        if ((turnsLast && !last.IsLetter) || (turnsNext && !next.IsLetter))
            continue;
        const TTextStart from = turnsLast ? Turned(last) : last.Start,
                         to = turnsNext ? Turned(next) : next.Start;
        const QTransform step = to.Letters * from.Letters.inverted();
        const double gap = step.dx() - (turnsLast ? last.Size : last.Width);
        if (from.Quarters == to.Quarters && std::abs(step.dy()) < 0.3 * last.Size && gap > -0.3 * last.Size &&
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
        const double beside = (text.Start.Letters * fLast->Start.Letters.inverted()).dx();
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
