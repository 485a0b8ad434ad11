#include "pdf/parts/text_direction.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "pdf/document/page_space.h"
#include "pdf/parts/content_state.h"

namespace pixolan {

namespace {

// Returns how far letters are turned whose upper ends are in this direction, in quarters counter-clockwise.
int QuartersOf(QPointF up) {
    return std::abs(up.x()) > std::abs(up.y()) ? (up.x() < 0 ? 1 : 3) : (up.y() < 0 ? 2 : 0);
}

// Where a text begins, or goes on at another place.
struct TStart {
    qsizetype Place;            // in the content
    QTransform Letters, ToUser; // from the space of its letters, and from that around the text
    int Quarters;
};

// Finds out whether a page is written in columns, as in Chinese and Japanese books. Upright letters stand
// below one another there, and words of other scripts between them are turned clockwise. Most programs place
// each letter by itself, so the page is also known if such a word has a column of its own.
class TColumnFinder {
public:
    void Take(const QTransform& letters, int quarters, double size, bool isOneLetter) {
        const int turn = (quarters - fQuarters) & 3;
        const QTransform step = turn == 1 ? fLetters * letters.inverted() : letters * fLetters.inverted();
        const double down = turn == 1 ? step.dy() : -step.dy();
        const bool isInColumn = down > 0 && std::abs(step.dx()) <= size;
        if (turn == 1 || turn == 3) {
            ++fTurns;
            fTurnsInColumn += isInColumn;
        }
        ++fTexts[size_t(quarters)];
        fLettersBelow[size_t(quarters)] +=
            turn == 0 && isOneLetter && isInColumn && std::abs(down - size) < 0.5 * size;
        fLetters = letters;
        fQuarters = quarters;
    }

    bool HasFound() const {
        const auto areMost = [](int some, int all) { return some > 0 && 2 * some >= all; };
        bool hasFound = areMost(fTurnsInColumn, fTurns);
        for (size_t i = 0; i < fTexts.size(); ++i)
            hasFound = hasFound || areMost(fLettersBelow[i], fTexts[i]);
        return hasFound;
    }

private:
    QTransform fLetters; // of the text before
    int fQuarters = 0;
    int fTurns = 0, fTurnsInColumn = 0;
    std::array<int, 4> fTexts{}, fLettersBelow{}; // in each direction
};

TTextAreas AreasFor(const QRectF& box, int quarters) {
    constexpr double Outside = 10000; // points; a cropped page may have texts far outside its frame
    TTextAreas areas;
    areas.Height = 2 * std::max(box.width(), box.height()) + Outside;
    for (int i = 0; i < 4; ++i)
        areas.FromUser[size_t(i)] = QTransform::fromTranslate(-box.left(), -box.top()) *
                                    QuarterTurns(-(quarters + i), box.size()) *
                                    QTransform::fromTranslate(0, (3 - i) * areas.Height);
    return areas;
}

}

const QTransform& TTextAreas::Around(const QRectF& place) const {
    if (Height == 0)
        return FromUser[0];
    return FromUser[size_t(3 - std::clamp(int(std::lround(place.center().y() / Height)), 0, 3))];
}

TUprightText MakeUpright(IPdfStructure& document, int page) {
    constexpr qsizetype ManyBytes = 1 << 20; // the engine takes some 20 milliseconds for them
    const TPdfTextContent content = document.TextContent(page);
    std::array<int, 4> counts{};
    std::vector<TStart> starts;
    TColumnFinder columns;
    TPdfContentState state;
    std::vector<QTransform> saved;
    for (const TPdfOperation& operation : content.Operations) {
        if (operation.Operator == "q") {
            saved.push_back(state.ToUser);
        } else if (operation.Operator == "Q" && !saved.empty()) {
            state.ToUser = saved.back();
            saved.pop_back();
        }
        state.Take(operation);
        const QTransform letters = state.Line * state.ToUser;
        const int quarters = QuartersOf({letters.m21(), letters.m22()});
        if (IsOneOf(operation.Operator, {"BT", "Tm"})) {
            starts.push_back({operation.End, letters, state.ToUser, quarters});
        } else if (ShowsText(operation)) {
            ++counts[size_t(quarters)];
            columns.Take(letters, quarters, state.FontSize, operation.Text.size() <= 2);
        } else if (operation.Operator == "Do" && !document.IsImage(page, operation.Name)) {
            // An embedded drawing may have texts.
            ++counts[size_t(QuartersOf({-state.ToUser.m12(), state.ToUser.m11()}))];
        }
    }
    const auto most = std::ranges::max_element(counts);
    const int quarters = int(most - counts.begin());
    TUprightText text{AreasFor(document.Frame(page).Box, quarters)};
    const bool isMixed = !columns.HasFound() && std::accumulate(counts.begin(), counts.end(), 0) > *most;
    text.IsNeeded = quarters != 0 || isMixed || content.LeftOut > ManyBytes;
    qsizetype done = 0;
    for (const TStart& start : starts) {
        if (!isMixed || start.Quarters == quarters)
            continue;
        const QTransform toArea =
            start.Letters * text.Areas.FromUser[size_t((start.Quarters - quarters) & 3)];
        const QTransform fromContent = start.ToUser * text.Areas.FromUser[0];
        text.Content += content.Bytes.sliced(done, start.Place - done) + ' ' +
                        ToOperands(toArea * fromContent.inverted(), 6) + "Tm ";
        done = start.Place;
    }
    text.Content += content.Bytes.sliced(done);
    return text;
}

}
