// The text of pages, and its position.
#include "pdf/pxxPdfiumCore.h"

#include <algorithm>

#include "pdf/document/page_space.h"
#include "pdf/document/reading_order.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

// Returns what users type for a typographic character: a ligature, a curly quote, a dash.
QString Typed(QChar sign) {
    // Signs of ASCII are already what a keyboard gives.
    if (sign.unicode() < 0x80)
        return sign;
    if (QStringView(u"‘’").contains(sign))
        return QStringLiteral("'");
    if (QStringView(u"“”„").contains(sign))
        return QStringLiteral("\"");
    if (sign.category() == QChar::Punctuation_Dash || sign == QChar(0x2212))
        return QStringLiteral("-");
    // The ligature U+FB01 becomes the two letters "fi", while "é" and "²" stay, as their
    // decompositions have other tags. Some signs, such as the acute accent U+00B4, decompose into
    // a space and a mark, hence the removal.
    return sign.decompositionTag() == QChar::Compat ? sign.decomposition().remove(' ') : QString(sign);
}

// A text in the form that is searched, with the original place of each letter.
struct TSearchable {
    QString Text;
    // Has one entry for each letter of `Text`, in ascending order, which the binary search in
    // `Find` needs.
    std::vector<int> Places;

    explicit TSearchable(const QString& text) {
        // The engine leaves one of the first three where a word is hyphenated. Many people leave out the last
        // one, which keeps Persian letters apart.
        const auto isDivision = [](QChar c) {
            return c == QChar(2) || c == QChar(0xAD) || c == QChar(0xFFFE) || c == QChar(0x200C);
        };
        for (int i = 0; i < text.size(); ++i) {
            if (text[i].isSpace() || isDivision(text[i]))
                continue;
            Text += Typed(text[i]);
            // A ligature at place 4 adds two letters, and so two entries of 4.
            Places.resize(size_t(Text.size()), i);
        }
    }
};

QPointF Nearest(QPointF point, const QRectF& box) {
    // `top` is the smaller y of a box, whichever way y runs, so it is the lower limit here.
    return {std::clamp(point.x(), box.left(), box.right()), std::clamp(point.y(), box.top(), box.bottom())};
}

}

// The boxes come in the space of the text source. `Around` leads from user space to that space, so
// its inverse is applied before the way to the page.
TPdfText TPdfDocument::InPagePoints(int page, TPdfText text) const {
    const QTransform toPage = UserToPage(page);
    for (QRectF& box : text.Boxes)
        box = (Page(page).Areas.Around(box).inverted() * toPage).mapRect(box);
    return text;
}

const TPdfText& TPdfDocument::PageText(int page) const {
    TPage& known = Page(page);
    if (known.Text)
        return *known.Text;
    TPdfText text;
    if (!known.IsFromRight) { // it is known if reading was interrupted
        const auto [source, index] = TextSource(page);
        text = source.Text(index, SourceToReading(page));
        known.IsFromRight = HasLettersFromRight(text.Text);
        // The copy was written before the direction was known, and `TextSource` would use it again
        // for the same page.
        if (known.IsFromRight)
            fCopyForText.reset();
    }
    if (known.IsFromRight) {
        const auto [source, index] = TextSource(page);
        std::tie(text, known.Order) = ReadWithStandIns(source, index, 1, SourceToReading(page));
    }
    // Kept before they are converted, because `CaretAt` measures in the space of the source.
    known.BoxesInSource = text.Boxes;
    // `Text` is set last, so a reading that throws is repeated by the next call, with the
    // direction already found.
    return *(known.Text = InPagePoints(page, text));
}

QTransform TPdfDocument::PageToReading(int page) const {
    // Called for its effect: reading the text may set the areas used below.
    PageText(page);
    return UserToPage(page).inverted() * Page(page).Areas.FromUser[0] * SourceToReading(page);
}

QTransform TPdfDocument::SourceToReading(int page) const {
    return pixolan::UserToPage({Page(page).Areas.FromUser[0].mapRect(Structure().Frame(page).Box)});
}

TPdfText TPdfDocument::TextOf(int page, TPdfTextRange range) const {
    const int length = int(PageText(page).Text.size());
    // With 10 letters, the range {8, 5} becomes 8 and 2, and a negative count becomes 0.
    const int first = std::clamp(range.First, 0, length), count = std::clamp(range.Count, 0, length - first);
    if (count == length)
        return PageText(page);
    if (count == 0)
        return {};
    TPdfText text{PageText(page).Text.mid(first, count), {}};
    const auto [source, index] = TextSource(page);
    // Letters that follow each other in the reading order may be apart in the engine's order. If
    // they have the places 2 and 5, the engine is asked for [2, 3) and [5, 6).
    for (const auto& [start, end] : Page(page).Order.Told(first, first + count)) {
        const TPdfText told = source.Text(index, SourceToReading(page), start, end - start);
        for (const QRectF& box : told.Boxes)
            text.Boxes.push_back(Page(page).Order.OnPage(box));
    }
    return InPagePoints(page, text);
}

bool TPdfDocument::HasTextAt(int page, QPointF point) const {
    return std::ranges::any_of(PageText(page).Boxes,
                               [&](const QRectF& box) { return box.adjusted(-3, -2, 3, 2).contains(point); });
}

// The engine finds no letter near a point in the margin, so it is asked for the nearest point in a line.
int TPdfDocument::CaretAt(int page, QPointF point) const {
    // Comes first, as it fills `BoxesInSource` and `Order`.
    const TPdfText& text = PageText(page);
    const std::vector<QRectF>& boxes = Page(page).BoxesInSource;
    if (boxes.empty())
        return 0;
    const QPointF inUserSpace = UserToPage(page).inverted().map(point);
    const auto besideBox = [&](const QRectF& box) { return Page(page).Areas.Around(box).map(inUserSpace); };
    // A point beside a line is nearer to it than one above it.
    const auto distance = [&](const QRectF& box) {
        const QPointF away = besideBox(box) - Nearest(besideBox(box), box);
        // A point 30 units beside a line counts 30, one 2 units above it counts 40.
        return std::abs(away.x()) + 20 * std::abs(away.y());
    };
    const QRectF box = *std::ranges::min_element(boxes, {}, distance);
    const QPointF read = besideBox(box), nearest = Nearest(read, box);
    if (box == boxes.back() && read.y() < box.top() - box.height()) // y runs upwards
        return int(text.Text.size());
    if (box == boxes.front() && read.y() > box.bottom() + box.height())
        return 0;
    const auto [source, index] = TextSource(page);
    const QTransform toReading = SourceToReading(page);
    TPdfText first;
    // Looks for the first letter that isn't blank, from whose centre the engine then counts.
    // Without one, the first box serves.
    for (int i = 0; first.Text.trimmed().isEmpty() && i < text.Text.size(); ++i)
        first = source.Text(index, toReading, i, 1);
    const QPointF start = (first.Boxes.empty() ? boxes : first.Boxes).front().center();
    const int told = source.LettersBefore(index, toReading, start, nearest);
    const auto& carets = Page(page).Order.Carets;
    if (carets.empty())
        return std::clamp(told, 0, int(text.Text.size()));
    // Where the direction changes, the letters at both sides of the place have different carets.
    const int before = std::clamp(told - 1, 0, int(carets.size()) - 1);
    const int behind = std::clamp(told, 0, int(carets.size()) - 1);
    // A letter's pair has the carets at its left and right side. After a letter with (2, 3), one
    // written from the right may have (6, 5): as 3 and 6 differ, the half of the letter that is
    // hit decides.
    if (carets[size_t(before)].second != carets[size_t(behind)].first)
        for (const int letter : {before, behind})
            for (const QRectF& place : source.Text(index, toReading, letter, 1).Boxes)
                if (place.left() <= nearest.x() && nearest.x() <= place.right())
                    return nearest.x() < place.center().x() ? carets[size_t(letter)].first
                                                            : carets[size_t(letter)].second;
    return carets[size_t(before)].second;
}

std::optional<TPdfTextRange> TPdfDocument::Find(int page, const TPdfSearch& search, int from) const {
    // Both texts take the same form, so spaces, line breaks and hyphenation make no difference to
    // a hit.
    const TSearchable text(PageText(page).Text), wanted(WithComposedLetters(search.Text));
    const qsizetype start = std::ranges::lower_bound(text.Places, from) - text.Places.begin();
    // Searching backwards from -1 would make Qt begin at the end of the text.
    if (wanted.Text.isEmpty() || (search.Backwards && start == 0))
        return std::nullopt;
    const Qt::CaseSensitivity sensitivity = search.MatchCase ? Qt::CaseSensitive : Qt::CaseInsensitive;
    const qsizetype hit = search.Backwards ? text.Text.lastIndexOf(wanted.Text, start - 1, sensitivity)
                                           : text.Text.indexOf(wanted.Text, start, sensitivity);
    if (hit < 0)
        return std::nullopt;
    const int first = text.Places[size_t(hit)];
    // Skipped signs within the hit are included: "today" found in "to day" has the places 0, 1, 3,
    // 4, 5 and gives a count of 6.
    return TPdfTextRange{first, text.Places[size_t(hit + wanted.Text.size() - 1)] + 1 - first};
}

}
