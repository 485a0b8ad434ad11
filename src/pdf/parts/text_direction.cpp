#include "pdf/parts/text_direction.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "pdf/document/page_space.h"
#include "pdf/parts/content_state.h"
#include "pdf/parts/shown_letters.h"
#include "pdf/parts/text_columns.h"

namespace pixolan {

namespace {

// Returns how far letters are turned when their tops point in this direction, in quarter turns
// counter-clockwise.
int QuartersOf(QPointF up) {
    return std::abs(up.x()) > std::abs(up.y()) ? (up.x() < 0 ? 1 : 3) : (up.y() < 0 ? 2 : 0);
}

TTextAreas AreasFor(const QRectF& box, int quarters, bool hasColumns) {
    constexpr double Outside = 10000; // points; a cropped page may have texts far outside its frame
    TTextAreas areas;
    areas.Height = 2 * std::max(box.width(), box.height()) + Outside;
    // The engine may take the letters of two short lines for columns, unless the lines lie below the page. So
    // pages with columns are read there.
    const int first = hasColumns ? -1 : 3;
    for (int i = 0; i < 4; ++i)
        areas.FromUser[size_t(i)] = QTransform::fromTranslate(-box.left(), -box.top()) *
                                    QuarterTurns(-(quarters + i), box.size()) *
                                    QTransform::fromTranslate(0, (first - i) * areas.Height);
    return areas;
}

struct TFoundTexts {
    std::vector<TTextStart> Starts = {};
    std::array<int, 4> Counts = {}; // of texts, by the quarters that they are turned
    bool HasColumns = false;
};

TFoundTexts FindTexts(IPdfStructure& document, int page, const std::vector<TPdfOperation>& operations) {
    TFoundTexts found;
    auto& [starts, counts, hasColumns] = found;
    TColumnFinder columns;
    TPdfContentReader reader(document, page);
    for (const TPdfOperation& operation : operations) {
        reader.Take(operation);
        const TPdfContentState& state = reader.State();
        const QTransform letters = state.Line * state.ToUser;
        const int quarters = QuartersOf({letters.m21(), letters.m22()});
        if (IsOneOf(operation.Operator, {"BT", "Tm"})) {
            starts.push_back({operation.End, letters, state.ToUser, quarters});
        } else if (ShowsText(operation)) {
            ++counts[size_t(quarters)];
            TShownLetters shown;
            shown.Add(operation, state, reader.FontLetters());
            const TSeenText text{{operation.Start, letters, state.ToUser, quarters},
                                 operation.End,
                                 state.FontSize,
                                 shown.End,
                                 operation.Text.size() == reader.FontLetters().Bytes};
            for (const TSeenText& letter : columns.Take(text)) {
                TTextStart behind = letter.Start;
                behind.Place = letter.End;
                starts.insert(starts.end(), {*letter.InColumn, behind});
                hasColumns = true;
                --counts[size_t(behind.Quarters)];
                ++counts[size_t(letter.InColumn->Quarters)];
            }
        } else if (operation.Operator == "Do" && !document.IsImage(page, operation.Name)) {
            // An embedded drawing may have texts.
            ++counts[size_t(QuartersOf({-state.ToUser.m12(), state.ToUser.m11()}))];
        }
    }
    std::ranges::stable_sort(starts, {}, &TTextStart::Place);
    return found;
}

}

const QTransform& TTextAreas::Around(const QRectF& place) const {
    if (Height == 0)
        return FromUser[0];
    return FromUser[size_t((3 - std::lround(place.center().y() / Height)) & 3)];
}

TUprightText MakeUpright(IPdfStructure& document, int page) {
    constexpr qsizetype ManyBytes = 1 << 20; // the engine takes some 20 milliseconds for them
    const TPdfTextContent content = document.TextContent(page);
    const auto [starts, counts, hasColumns] = FindTexts(document, page, content.Operations);
    const int quarters = int(std::ranges::max_element(counts) - counts.begin());
    TUprightText text{AreasFor(document.Frame(page).Box, quarters, hasColumns)};
    text.IsNeeded = counts[1] + counts[2] + counts[3] > 0 || content.LeftOut > ManyBytes;
    qsizetype done = 0;
    for (const TTextStart& start : starts) {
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
