#include "pdf/document/reading_order.h"

#include <algorithm>
#include <span>

#include <QGlyphRun>
#include <QTextLayout>

namespace pixolan {

namespace {

struct TLetter {
    QChar Sign;
    int Place; // in the text that the engine tells
    bool HadStandIn = false;
    bool FromRight = false; // written from right to left
    double Left = 0;        // where it stands among the written letters

    // Returns -1 if it is written from right to left, 1 for other letters, and 0 for numbers and other signs.
    int Direction() const {
        const bool isOfNumber =
            Sign.isDigit() || Sign.direction() == QChar::DirAN || Sign.direction() == QChar::DirCS;
        return isOfNumber ? 0 : IsWrittenFromRight(Sign.unicode()) ? -1 : int(Sign.isLetter());
    }
    bool IsMirrored() const { return FromRight && Sign.hasMirrored(); }
    bool Opens() const { return Sign < Sign.mirroredChar(); }
};

// Returns the direction in which both ends of a line are written, or else most of its letters.
bool IsFromRight(std::span<const TLetter> line) {
    int first = 0, last = 0, sum = 0;
    for (const TLetter& letter : line)
        if (const int direction = letter.Direction(); direction != 0) {
            first = first == 0 ? direction : first;
            last = direction;
            sum += direction;
        }
    return first == last ? first < 0 : sum <= 0;
}

// Puts the letters of a line that is seen from left to right in the order in which they were written. This is
// the order in which Qt would show them if the line was written as it is seen.
void PutInOrder(std::span<TLetter> line) {
    QString kinds; // marks and joined letters have no place of their own, so others stand for them
    for (const TLetter& letter : line)
        kinds += letter.Direction() < 0                                ? QChar(u'א')
                 : letter.Direction() > 0 || letter.Sign.isMark()      ? QChar(u'a')
                 : letter.Sign.isSurrogate() || !letter.Sign.isPrint() ? QChar(u'*')
                                                                       : letter.Sign;
    QTextLayout layout(kinds);
    QTextOption option;
    option.setTextDirection(IsFromRight(line) ? Qt::RightToLeft : Qt::LeftToRight);
    layout.setTextOption(option);
    layout.beginLayout();
    layout.createLine();
    layout.endLayout();
    int next = 0;
    for (TLetter& letter : line) {
        const int secondHalf = letter.Sign.isLowSurrogate(); // it stays behind the first one
        const QGlyphRun shown = layout.glyphRuns(next++ - secondHalf, 1).value(0);
        letter.Left = shown.positions().value(0).x();
        letter.FromRight = shown.isRightToLeft();
    }
    std::ranges::stable_sort(line, {}, &TLetter::Left);
}

// Returns 1 if the brackets of an ordered line were told as they were written, -1 if as they are seen, and 0
// if this can't be said.
int HasWrittenBrackets(std::span<const TLetter> line) {
    const auto first = std::ranges::find_if(line, &TLetter::IsMirrored);
    const auto last = std::ranges::find_if(line.rbegin(), line.rend(), &TLetter::IsMirrored);
    return first == line.end() || first->Opens() == last->Opens() ? 0 : first->Opens() ? 1 : -1;
}

// Some programs draw the letters of each word from right to left, and the engine tells them so.
bool DrawsFromRight(IPdfDisplay& display, int page, const QTransform& toShown,
                    const std::vector<TLetter>& letters) {
    const auto follow = [](const TLetter& letter, const TLetter& next) {
        return letter.HadStandIn && next.HadStandIn && letter.Sign.isLetter() && next.Sign.isLetter();
    };
    const auto pair = std::ranges::adjacent_find(letters, follow);
    const auto left = [&](int place) {
        const std::vector<QRectF> boxes = display.Text(page, toShown, place, 1).Boxes;
        return boxes.empty() ? 0 : toShown.mapRect(boxes.front()).left();
    };
    return pair != letters.end() && left(pair->Place) > left(pair->Place + 1);
}

}

bool HasLettersFromRight(const QString& text) {
    return std::ranges::any_of(text, [](QChar c) { return c.isLetter() && IsWrittenFromRight(c.unicode()); });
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

std::pair<TPdfText, TReadingOrder> ReadWithStandIns(IPdfDisplay& display, int page, const QTransform& toShown,
                                                    const QString& shown) {
    TPdfText text = display.Text(page, toShown);
    std::vector<TLetter> letters;
    for (const QChar sign : text.Text) {
        const QChar behind = LetterBehind(sign.unicode());
        const QChar letter = shown.contains(sign) && !shown.contains(behind) ? sign : behind;
        letters.push_back({letter, int(letters.size()), letter != sign});
    }
    const bool drawsFromRight = DrawsFromRight(display, page, toShown, letters);
    const auto isInWord = [](const TLetter& letter) {
        return letter.Direction() <= 0 && !letter.Sign.isDigit() && !letter.Sign.isSpace();
    };
    const auto isBreak = [](const TLetter& letter) { return letter.Sign == u'\r' || letter.Sign == u'\n'; };
    constexpr ptrdiff_t LongestLine = 1000; // finding the order takes long for more letters at once
    int writtenBrackets = 0;
    for (auto start = letters.begin(), end = start; end != letters.end(); start = end) {
        start = std::find_if_not(start, letters.end(), isBreak);
        end = std::find_if(start, start + std::min(LongestLine, letters.end() - start), isBreak);
        const std::span line(start, end);
        if (std::ranges::none_of(line, &TLetter::HadStandIn))
            continue;
        for (auto word = start, next = word; drawsFromRight && next != end; word = next) {
            word = std::find_if(word, end, isInWord);
            next = std::find_if_not(word, end, isInWord);
            if (std::any_of(word, next, std::mem_fn(&TLetter::HadStandIn)))
                std::reverse(word, next);
        }
        PutInOrder(line);
        writtenBrackets += HasWrittenBrackets(line);
    }
    TReadingOrder order;
    order.Carets.resize(letters.size());
    QString written;
    for (const TLetter& letter : letters) {
        const int before = int(written.size());
        const QString sign =
            letter.IsMirrored() && writtenBrackets <= 0 ? letter.Sign.mirroredChar() : letter.Sign;
        written += letter.HadStandIn ? sign.normalized(QString::NormalizationForm_KC) : sign;
        const int behind = int(written.size());
        order.Places.resize(size_t(behind), letter.Place);
        order.Carets[size_t(letter.Place)] =
            letter.FromRight ? std::pair(behind, before) : std::pair(before, behind);
    }
    text.Text = written;
    return {text, order};
}

}
