#include "platform/adapters/pdf_structure/told_words.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <ranges>
#include <span>
#include <utility>

#include <QRegularExpression>

#include "platform/adapters/pdf_structure/letter_codes.h"
#include "platform/adapters/pdf_structure/unseen_letters.h"

namespace pixolan {

namespace {

struct TShape {
    ushort Code = 0;    // in the font
    QPointF At = {};    // in the coordinates of the text
    QPointF Place = {}; // on the page
    bool HasWidth = true;
};

// Shapes without a blank between them, and the letters that they stand for.
struct TWord {
    std::span<const TShape> Shapes;
    QString Text;
};

struct TFontLetters {
    TObject Font;
    TLetterTable Letters;
    TPdfFontLetters Widths = {};
    // The same font for words with unseen letters over them. Readers take its shapes for blanks.
    TObject BlankFont = {};
    TLetterTable Blanks = {};
};

constexpr const char* ForBlanks = "Blank"; // added to the name of the font

// Returns the text without what has no shape of its own.
QString Visible(QString text) {
    text.removeIf([](QChar c) {
        const bool choosesShape = c >= QChar(0xFE00) && c <= QChar(0xFE0F);
        return choosesShape || c.isSpace() || c.category() == QChar::Other_Format ||
               c.category() == QChar::Other_Control;
    });
    return text;
}

// Returns the text with the same letters for shapes such as "fi".
QString Comparable(const QString& text) {
    return Visible(text.normalized(QString::NormalizationForm_KC));
}

std::u32string CodesOf(const QString& text) {
    return Comparable(text).toStdU32String();
}

QString LettersOf(const TShape& shape, const TLetterTable& letters) {
    const auto told = letters.find(shape.Code);
    return told == letters.end() ? QString() : told->second;
}

// A blank without a width stands for a sign that keeps letters apart.
bool IsBlank(const TShape& shape, const TLetterTable& letters) {
    return LettersOf(shape, letters) == u" ";
}

// Letters in one font.
struct TTextObject {
    QByteArray FontName; // as the page calls it
    double Size;
    std::vector<TShape> Shapes = {};
    qsizetype From = 0, To = 0; // where the content of the page draws the shapes
    TDrawnText Drawn = {};
    TFontLetters* Font = nullptr;
    std::vector<TWord> Words = {};
};

// Returns the whole text as one word if its blanks don't match those among the shapes.
std::vector<TWord> WordsOf(const TTextObject& text) {
    static const QRegularExpression blanks(QStringLiteral("\\s+"),
                                           QRegularExpression::UseUnicodePropertiesOption);
    const auto isBlank = [&](const TShape& shape) {
        return shape.HasWidth && IsBlank(shape, text.Font->Letters);
    };
    const QStringList texts = text.Drawn.Text.split(blanks, Qt::SkipEmptyParts);
    const auto end = text.Shapes.end();
    std::vector<TWord> words;
    for (auto from = text.Shapes.begin(); (from = std::find_if_not(from, end, isBlank)) != end;) {
        const auto to = std::find_if(from, end, isBlank);
        words.push_back({{from, to}, texts.value(qsizetype(words.size()))});
        from = to;
    }
    if (qsizetype(words.size()) != texts.size())
        words = {{text.Shapes, text.Drawn.Text}};
    return words;
}

// Reads a text object as Qt writes it: the font and the matrix, then a line for each shape.
TTextObject ReadTextObject(const QByteArray& content, qsizetype end) {
    const auto nextLine = [&] {
        const qsizetype start = end, feed = content.indexOf('\n', start);
        end = feed < 0 ? content.size() : feed + 1;
        return QByteArrayView(content).sliced(start, end - start);
    };
    const QByteArrayList setup = nextLine().toByteArray().split(' ');
    const auto number = [&](int index) { return setup.value(index).toDouble(); };
    const QTransform toPage(number(3), number(4), number(5), number(6), 0, 0);
    TTextObject object{setup[0], number(1)};
    QPointF place;
    object.From = object.To = end;
    for (QByteArrayView line; (line = nextLine()).contains(" Td <"); object.To = end) {
        TShape shape;
        QPointF step;
        const char* next = std::from_chars(line.begin(), line.end(), step.rx()).ptr;
        next = std::from_chars(next + 1, line.end(), step.ry()).ptr;
        std::from_chars(next + 5, line.end(), shape.Code, 16);
        shape.At = place += step;
        shape.Place = toPage.map(place);
        object.Shapes.push_back(shape);
    }
    return object;
}

// Letters of some fonts are drawn as outlines, so that their text is not in the page.
bool Draws(const TTextObject& object, const TDrawnText& text) {
    const double near = object.Size / 2;
    const auto isAtStart = [&](const TShape& shape) {
        return std::abs(shape.Place.x() - text.Start.x()) < near;
    };
    const auto isOnLine = [&](const TShape& shape) {
        return std::abs(shape.Place.y() - text.Start.y()) < near;
    };
    return std::ranges::any_of(object.Shapes, isAtStart) && std::ranges::any_of(object.Shapes, isOnLine);
}

// Returns the text objects of a page whose text is known.
std::vector<TTextObject> TextObjects(const QByteArray& content, const std::vector<TDrawnText>& texts) {
    const QByteArray beginning = "BT\n";
    std::vector<TTextObject> objects;
    auto next = texts.begin();
    for (qsizetype at = 0; next != texts.end() && (at = content.indexOf(beginning, at)) >= 0;) {
        at += beginning.size();
        TTextObject object = ReadTextObject(content, at);
        const auto text =
            std::find_if(next, texts.end(), [&](const TDrawnText& drawn) { return Draws(object, drawn); });
        if (text == texts.end())
            continue;
        next = text + 1;
        // Each shape is drawn behind the one before, or, from right to left, after a step of its own width.
        for (size_t i = 1; i < object.Shapes.size(); ++i)
            object.Shapes[text->IsReversed ? i : i - 1].HasWidth =
                object.Shapes[i].Place != object.Shapes[i - 1].Place;
        object.Drawn = *text;
        if (text->IsReversed) // readers get the brackets that are seen
            for (QChar& letter : object.Drawn.Text)
                letter = letter.mirroredChar();
        if (!text->Text.isEmpty())
            objects.push_back(std::move(object));
    }
    return objects;
}

// Finds out the letters of shapes that have none yet. The known ones at both ends of the word are left out.
// What remains is only clear if there is one shape for each letter, or a single shape.
void Learn(const TWord& word, TLetterTable& letters) {
    if (word.Shapes.size() == 1 && !word.Text.isRightToLeft()) {
        letters.try_emplace(word.Shapes[0].Code, word.Text); // an emoji may consist of several letters
        return;
    }
    const auto known = [&](const TShape& shape) { return CodesOf(LettersOf(shape, letters)); };
    const std::u32string all = CodesOf(word.Text);
    std::u32string_view codes = all;
    std::vector<TShape> seen(word.Shapes.begin(), word.Shapes.end());
    std::erase_if(seen, [&](const TShape& shape) { return IsBlank(shape, letters); });
    std::span<const TShape> shapes = seen;
    for (std::u32string first;
         !shapes.empty() && !(first = known(shapes.front())).empty() && codes.starts_with(first);
         shapes = shapes.subspan(1))
        codes.remove_prefix(first.size());
    for (std::u32string last;
         !shapes.empty() && !(last = known(shapes.back())).empty() && codes.ends_with(last);
         shapes = shapes.first(shapes.size() - 1))
        codes.remove_suffix(last.size());
    TLetterTable learned;
    if (shapes.size() == 1 && known(shapes[0]).empty() && !codes.empty())
        learned[shapes[0].Code] = QString::fromUcs4(codes.data(), qsizetype(codes.size()));
    else if (shapes.size() != codes.size())
        return;
    else
        for (size_t i = 0; i < shapes.size(); ++i) {
            const std::u32string old = known(shapes[i]);
            if (!old.empty() && old != codes.substr(i, 1))
                return;
            learned[shapes[i].Code] = QString::fromUcs4(&codes[i], 1);
        }
    letters.merge(learned);
}

// Whether readers get the word from its shapes. Many of them tear it apart where marks are moved to their
// letters, as in Thai, and reverse the signs of an emoji.
bool IsTold(const TWord& word, bool isReversed, const TLetterTable& letters) {
    const auto isMoved = [&](const TShape& shape, const TShape& next) {
        return isReversed ? next.Place.x() > shape.Place.x() : next.Place.x() < shape.Place.x();
    };
    if (std::ranges::adjacent_find(word.Shapes, isMoved) != word.Shapes.end())
        return false;
    QString told;
    for (const TShape& shape : word.Shapes) {
        const QString next = LettersOf(shape, letters);
        if (!shape.HasWidth || (isReversed && !next.isRightToLeft() && next.toUcs4().size() > 1))
            return false;
        told += next;
    }
    return !told.contains(u' ') && Comparable(told) == Comparable(word.Text);
}

// Returns the operators that draw a line as a single text, from left to right, when the place of its first
// shape has been set. Readers guess the direction of writing and the height of the lines from the texts of a
// page, and ignore a text that is only a blank. With one text for each letter they would tear lines apart.
QByteArray DrawnAsOne(const TTextObject& text) {
    const double unit = text.Size / 1000; // of widths and gaps
    // Some readers draw each letter at the quarter of a pixel before its place. So rounding may only move
    // letters to the right.
    constexpr double Shift = 1e-6;
    std::vector<TShape> shapes = text.Shapes;
    double end = shapes.front().At.x(); // of the last shape
    if (text.Drawn.IsReversed)
        std::ranges::reverse(shapes);
    QByteArray drawn = "[";
    for (const TShape& shape : shapes) {
        const double gap = end - shape.At.x();
        const QByteArray written = gap == 0 ? QByteArray() : QByteArray::number(gap / unit - Shift, 'f', 6);
        drawn += written + '<' + QByteArray::number(shape.Code, 16).rightJustified(4, '0') + '>';
        end += (text.Font->Widths.WidthOf(shape.Code) - written.toDouble()) * unit;
    }
    return drawn + "] TJ\n";
}

// Replaces the operators that draw each shape of a line. Qt draws all shapes twice if the font has no bold
// ones.
QByteArray WithLine(const QByteArray& operators, const QByteArray& line) {
    QByteArray changed;
    bool isInLine = false;
    for (qsizetype at = 0, next; at < operators.size(); at = next) {
        next = operators.indexOf('\n', at) + 1;
        const QByteArray row = operators.mid(at, next - at);
        const qsizetype shape = row.indexOf(" Td <");
        if (shape < 0)
            changed += row;
        else if (!isInLine)
            changed += row.first(shape) + " Td " + line;
        isInLine = shape >= 0;
    }
    return changed;
}

// Returns the operators that write the letters of a word over its shapes, and the blank behind them: some
// readers see none in a gap between Hindi words.
QByteArray WrittenOver(const TWord& word, const TTextObject& text, TUnseenLetters& unseen) {
    constexpr double Blank = 0.25; // of the size. Some readers ignore smaller ones.
    const bool isReversed = text.Drawn.IsReversed;
    const TShape *first = &word.Shapes.front(), *last = &word.Shapes.back();
    const TShape* before = first == &text.Shapes.front() ? nullptr : first - 1;
    const TShape* behind = last == &text.Shapes.back() ? nullptr : last + 1;
    const TShape *left = isReversed ? behind : before, *right = isReversed ? before : behind;
    QPointF start = text.Drawn.Start;
    const double end = right ? right->Place.x() : start.x() + text.Drawn.Width;
    if (left)
        start.setX(left->Place.x() + Blank * text.Size);
    const double width = std::max(end - start.x(), text.Size / 10);
    std::u32string letters = word.Text.toStdU32String();
    if (isReversed)
        std::ranges::reverse(letters);
    const QByteArray written = unseen.Write(letters, start, width, text.Size);
    return right ? written + unseen.Write(U" ", {end, start.y()}, Blank * text.Size, text.Size) : written;
}

// Draws each line as readers expect it. Lets them ignore the shapes of a text with words that they would tear
// apart, and writes unseen letters over it.
QByteArray WithToldWords(const QByteArray& content, const std::vector<TTextObject>& texts,
                         TUnseenLetters& unseen) {
    QByteArray told;
    qsizetype end = 0; // of what has been copied
    for (const TTextObject& text : texts) {
        const bool isReversed = text.Drawn.IsReversed;
        // Some readers begin a new line where a mark stands higher.
        const auto isLevel = [&](const TShape& shape) {
            return shape.Place.y() == text.Shapes.front().Place.y();
        };
        const bool isTold = std::ranges::all_of(text.Shapes, isLevel) &&
                            std::ranges::all_of(text.Words, [&](const TWord& word) {
                                return IsTold(word, isReversed, text.Font->Letters);
                            });
        told += content.mid(end, text.From - end);
        if (isTold) {
            end = content.indexOf("ET\n", text.To);
            told += WithLine(content.mid(text.From, end - text.From), DrawnAsOne(text));
        } else {
            QByteArrayList words;
            for (const TWord& word : text.Words)
                if (!Visible(word.Text).isEmpty()) // signs without a shape would lie over letters
                    words << WrittenOver(word, text, unseen);
            if (isReversed)
                std::ranges::reverse(words);
            const QByteArray size = ' ' + QByteArray::number(text.Size) + " Tf\n";
            told += "/Span << /ActualText (\\t) >> BDC\n" + text.FontName + ForBlanks + size +
                    content.mid(text.From, text.To - text.From) + "EMC\n/Span BMC\n" + words.join() +
                    "EMC\n" + text.FontName + size;
            for (const TShape& shape : text.Shapes)
                text.Font->Blanks[shape.Code] = QStringLiteral("\t");
            end = text.To;
        }
    }
    return told + content.mid(end);
}

using TFonts = std::map<QPDFObjGen, TFontLetters>;

struct TPageWithTexts {
    TObject Page, FontNames;
    QByteArray Content;
    std::vector<TTextObject> Texts;
};

// Returns the pages that have texts in these fonts.
std::vector<TPageWithTexts> ReadPages(QPDF& document, const std::vector<std::vector<TDrawnText>>& texts,
                                      TFonts& fonts) {
    std::vector<TPageWithTexts> pages;
    for (size_t i = 0; const TObject& object : document.getAllPages()) {
        TBytesPipeline content;
        TObject(object).pipePageContents(&content);
        TPageWithTexts page{object, Key(Key(object, "/Resources"), "/Font"), content.Bytes, {}};
        for (TTextObject& text : TextObjects(content.Bytes, texts.at(i++))) {
            const auto font = fonts.find(Key(page.FontNames, text.FontName.toStdString()).getObjGen());
            if (font == fonts.end())
                continue;
            text.Font = &font->second;
            text.Words = WordsOf(text);
            page.Texts.push_back(std::move(text));
        }
        if (!page.Texts.empty())
            pages.push_back(std::move(page));
    }
    return pages;
}

void WriteTables(QPDF& document, TFontLetters& font) {
    for (auto& [shape, letters] : font.Letters)
        if (letters.isRightToLeft()) { // readers reverse the whole line
            std::u32string codes = letters.toStdU32String();
            std::ranges::reverse(codes);
            letters = QString::fromStdU32String(codes);
        }
    SetDeflated(Key(font.Font, "/ToUnicode"), LetterCodes(font.Letters, 2));
    if (font.Blanks.empty())
        return;
    TObject table = document.newStream();
    SetDeflated(table, LetterCodes(font.Blanks, 2));
    font.BlankFont = document.makeIndirectObject(font.Font.shallowCopy());
    font.BlankFont.replaceKey("/ToUnicode", table);
}

}

void TellWords(QPDF& document, const std::vector<std::vector<TDrawnText>>& texts) {
    TFonts fonts;
    for (const TObject& object : document.getAllObjects())
        if (Key(object, "/ToUnicode").isStream())
            fonts[object.getObjGen()] = {object, ReadLetters(Key(object, "/ToUnicode")), ReadWidths(object)};
    std::vector<TPageWithTexts> pages = ReadPages(document, texts, fonts);
    for (int round = 0; round < 2; ++round) // a shape may be found out in a word that comes later
        for (const TPageWithTexts& page : pages)
            for (const TTextObject& text : page.Texts)
                for (const TWord& word : text.Words)
                    Learn(word, text.Font->Letters);
    TUnseenLetters unseen;
    for (TPageWithTexts& page : pages) {
        TObject content = document.newStream();
        SetDeflated(content, WithToldWords(page.Content, page.Texts, unseen));
        page.Page.replaceKey("/Contents", content);
    }
    for (auto& [id, font] : fonts)
        WriteTables(document, font);
    const std::vector<TObject> unseenFonts = unseen.Fonts(document);
    for (TPageWithTexts& page : pages) {
        for (const TTextObject& text : page.Texts)
            if (text.Font->BlankFont.isInitialized())
                page.FontNames.replaceKey((text.FontName + ForBlanks).toStdString(), text.Font->BlankFont);
        for (size_t i = 0; i < unseenFonts.size(); ++i)
            page.FontNames.replaceKey(TUnseenLetters::FontName(i).toStdString(), unseenFonts[i]);
    }
}

}
