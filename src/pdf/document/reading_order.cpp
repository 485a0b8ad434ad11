#include "pdf/document/reading_order.h"

#include <algorithm>
#include <numeric>
#include <span>

#include <QRegularExpression>

namespace pixolan {

namespace {

struct TLetter {
    QChar Sign;
    int Place;              // in the text that the engine returns
    bool FromRight = false; // written from right to left
};

// Returns 1 for letters that are written from right to left, -1 for other letters, and 0 for all other signs.
int DirectionOf(QChar sign) {
    const QChar::Direction direction = sign.direction();
    return !sign.isLetter() ? 0 : direction == QChar::DirR || direction == QChar::DirAL ? 1 : -1;
}

int MainDirection(const QString& text) {
    return std::accumulate(text.begin(), text.end(), 0,
                           [](int sum, QChar c) { return sum + DirectionOf(c); });
}

// A line has the direction of the letters at its ends. If these differ, or if there are only foreign words at
// both ends, it has the direction of the page.
bool IsLineFromRight(const QString& line, bool isPageFromRight) {
    int first = 0, last = 0;
    for (const QChar sign : line)
        if (const int direction = DirectionOf(sign); direction != 0) {
            first = first == 0 ? direction : first;
            last = direction;
        }
    return first == last && (first > 0 || MainDirection(line) < 0) ? first > 0 : isPageFromRight;
}

// Finds what is written from left to right between Hebrew or Arabic letters: other words with everything
// between them, emojis, and numbers of this form.
QRegularExpression FromLeft(const QString& number) {
    const QString others = QStringLiteral(R"(
        (?(DEFINE) (?<other> [^()\x{590}-\x{65F}\x{66D}-\x{6EF}\x{6FA}-\x{8FF}])
                   (?<letter> (?=\p{L}) (?&other))
                   (?<brackets> \( (?&other)* \)))
        (?&letter) (?: (?: (?&other) | (?&brackets))* (?: (?&letter) | \d | (?&brackets)))?
        | [\x{10000}-\x{10FFFF}] | )");
    return QRegularExpression(others + number, QRegularExpression::UseUnicodePropertiesOption |
                                                   QRegularExpression::ExtendedPatternSyntaxOption);
}

// Restores the order of a piece of a line that is seen from left to right, but was written from right to
// left.
void Turn(std::span<TLetter> piece, const QString& text) {
    // Beside Arabic letters, the parts of a phone number follow each other from right to left.
    static const QRegularExpression besideHebrew = FromLeft(
                                        QStringLiteral(R"([\p{Sc}%]* \d+ (?: [-+.,:/٫٬] \d+)* [\p{Sc}%]*)")),
                                    besideArabic = FromLeft(QStringLiteral(R"(\d+ (?: [.,:/٫٬] \d+)*)"));
    const bool isArabic = std::ranges::any_of(text, [](QChar c) { return c.direction() == QChar::DirAL; });
    for (TLetter& letter : piece)
        letter.FromRight = true;
    for (const QRegularExpressionMatch& match : (isArabic ? besideArabic : besideHebrew).globalMatch(text)) {
        const auto kept = piece.subspan(size_t(match.capturedStart()), size_t(match.capturedLength()));
        for (TLetter& letter : kept)
            letter.FromRight = false;
        std::ranges::reverse(kept);
    }
    std::ranges::reverse(piece);
}

// Some programs store the brackets between these letters as they are seen, others as they were written. If
// the line doesn't show which, `areSeen` still has the answer from the lines before it.
void WriteBrackets(std::span<TLetter> line, bool& areSeen) {
    QString brackets;
    for (const TLetter& letter : line)
        if (letter.FromRight && letter.Sign.hasMirrored())
            brackets += letter.Sign;
    if (const auto more = brackets.count(QStringLiteral(")(")) - brackets.count(QStringLiteral("()"));
        more != 0)
        areSeen = more > 0;
    for (TLetter& letter : line)
        if (letter.FromRight && areSeen)
            letter.Sign = letter.Sign.mirroredChar();
}

// Moves the boxes to their true heights, and returns where each was and how far it was moved. `onPage` has
// the boxes of the same letters there.
std::vector<std::pair<QRectF, double>> Raise(std::vector<QRectF>& boxes, std::vector<QRectF> onPage) {
    std::vector<std::pair<QRectF, double>> rises;
    std::ranges::sort(onPage, {}, &QRectF::left);
    for (QRectF& box : boxes) {
        const auto distance = [&](const QRectF& other) {
            return 1000 * std::abs(other.width() - box.width()) + std::abs(other.top() - box.top());
        };
        const auto alike = std::ranges::equal_range(onPage, box.left(), {}, &QRectF::left);
        const auto found = std::ranges::min_element(alike, {}, distance);
        rises.emplace_back(box, found == alike.end() ? 0 : found->top() - box.top());
        box.translate(0, rises.back().second);
    }
    std::ranges::sort(rises, {}, [](const auto& known) { return known.first.left(); });
    return rises;
}

}

bool HasLettersFromRight(const QString& text) {
    return std::ranges::any_of(text, [](QChar c) { return DirectionOf(c) > 0; });
}

std::vector<std::pair<int, int>> TReadingOrder::Told(int first, int end) const {
    if (Places.empty())
        return {{first, end}};
    std::vector<int> places(Places.begin() + first, Places.begin() + end);
    std::ranges::sort(places);
    std::vector<std::pair<int, int>> pieces;
    for (const int place : places)
        if (pieces.empty() || place > pieces.back().second)
            pieces.emplace_back(place, place + 1);
        else
            pieces.back().second = place + 1;
    return pieces;
}

// The engine may be asked for a part of a box.
QRectF TReadingOrder::OnPage(const QRectF& told) const {
    constexpr double Error = 0.01;
    const auto left = [](const auto& known) { return known.first.left(); };
    auto known = std::ranges::upper_bound(Rises, told.left() + Error, {}, left);
    while (known != Rises.begin())
        if ((--known)->first.adjusted(-Error, -Error, Error, Error).contains(told))
            return told.translated(0, known->second);
    return told;
}

std::pair<TPdfText, TReadingOrder> ReadWithStandIns(IPdfDisplay& display, int page, int count,
                                                    const QTransform& toShown, const QString& shown) {
    static const QRegularExpression lines(QStringLiteral("[^\\r\\n]+")),
        pieces(QStringLiteral(R"([\x{590}-\x{8FF}](?:\P{L}*[\x{590}-\x{8FF}]+)*)"));
    TPdfText text = display.Text(page, toShown);
    const QString told = text.Text;
    std::vector<TLetter> letters;
    for (QChar& sign : text.Text) {
        sign = LetterBehind(sign);
        letters.push_back({sign, int(letters.size())});
    }
    const bool isPageFromRight = MainDirection(shown.isEmpty() ? text.Text : shown) >= 0;
    bool areBracketsSeen = false;
    for (const QRegularExpressionMatch& found : lines.globalMatch(text.Text)) {
        const QString line = found.captured();
        // Some old fonts have no table for stand-ins. The engine has put their letters in order.
        if (line == QStringView(told).sliced(found.capturedStart(), line.size()))
            continue;
        const std::span ordered =
            std::span(letters).subspan(size_t(found.capturedStart()), size_t(line.size()));
        for (const QRegularExpressionMatch& piece :
             (IsLineFromRight(line, isPageFromRight) ? lines : pieces).globalMatch(line))
            Turn(ordered.subspan(size_t(piece.capturedStart()), size_t(piece.capturedLength())),
                 piece.captured());
        WriteBrackets(ordered, areBracketsSeen);
    }
    TReadingOrder order;
    if (display.PageCount() > count)
        order.Rises = Raise(text.Boxes, display.Text(count + page, toShown).Boxes);
    order.Carets.resize(letters.size());
    for (int i = 0; i < int(letters.size()); ++i) {
        const TLetter& letter = letters[size_t(i)];
        text.Text[i] = letter.Sign;
        order.Places.push_back(letter.Place);
        order.Carets[size_t(letter.Place)] = letter.FromRight ? std::pair(i + 1, i) : std::pair(i, i + 1);
    }
    return {text, order};
}

}
