#include "platform/adapters/pdf_structure/told_words.h"

#include <algorithm>
#include <cmath>
#include <span>

#include <QRegularExpression>

#include "platform/adapters/pdf_structure/letter_codes.h"

namespace pixolan {

namespace {

// What draws a shape: its code in the font, and the operators in the content of the page.
struct TShape {
    ushort Code;
    QPointF Step; // from the one before
    qsizetype From, To;
    bool HasWidth = true;
    double Width = 0; // in the font, in thousandths of its size
};

// Shapes without a blank between them, and the letters that they stand for.
struct TWord {
    std::span<const TShape> Shapes;
    QString Text;
    QByteArray Operators = {}; // in place of those of the shapes
};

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

// Many readers reverse the letters of one shape, so these have to be the one letter that Unicode has for
// them: lam and alef, and the name of God.
std::u32string JoinedCodesOf(const QString& text) {
    QString joined = Comparable(text);
    for (const QChar letter : QStringLiteral("\uFEF5\uFEF7\uFEF9\uFEFB\uFDF2"))
        joined.replace(Comparable(letter), letter);
    return joined.toStdU32String();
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
    // Returns the whole text as one word if its blanks aren't those among the shapes.
    std::vector<TWord> Words() const {
        static const QRegularExpression blanks(QStringLiteral("\\s+"),
                                               QRegularExpression::UseUnicodePropertiesOption);
        const auto isBlank = [&](const TShape& shape) { return shape.HasWidth && IsBlank(shape, *Letters); };
        const QStringList texts = Text.split(blanks, Qt::SkipEmptyParts);
        std::vector<TWord> words;
        for (auto from = Shapes.begin();
             (from = std::find_if_not(from, Shapes.end(), isBlank)) != Shapes.end();) {
            const auto to = std::find_if(from, Shapes.end(), isBlank);
            words.push_back({{from, to}, texts.value(qsizetype(words.size()))});
            from = to;
        }
        if (qsizetype(words.size()) != texts.size())
            words = {{Shapes, Text}};
        return words;
    }

    std::string Font;
    double Size;
    QPointF Start;
    std::vector<TShape> Shapes;
    QString Text = {};
    bool IsReversed = false;
    TLetterTable* Letters = nullptr; // of the font
};

// Reads a text object as Qt writes it: the font and the matrix, then a line for each shape.
TTextObject ReadTextObject(const QByteArray& content, qsizetype end) {
    const auto nextLine = [&] {
        const qsizetype start = end, feed = content.indexOf('\n', start);
        end = feed < 0 ? content.size() : feed + 1;
        return content.mid(start, end - start).trimmed().split(' ');
    };
    const QByteArrayList setup = nextLine();
    const auto number = [&](int index) { return setup.value(index).toDouble(); };
    TTextObject object{setup[0].toStdString(), number(1)};
    QPointF start, place;
    qsizetype from = end;
    for (QByteArrayList line; (line = nextLine()).value(2) == "Td"; from = end) {
        const QPointF step(line[0].toDouble(), line[1].toDouble());
        place += step;
        if (object.Shapes.empty() || place.x() < start.x())
            start.setX(place.x()); // of the last shape, where words are written from right to left
        if (object.Shapes.empty())
            start.setY(place.y());
        object.Shapes.push_back({line.value(3).mid(1, 4).toUShort(nullptr, 16), step, from, end});
    }
    object.Start = QTransform(number(3), number(4), number(5), number(6), 0, 0).map(start);
    return object;
}

// Returns the text objects of a page whose text is known.
std::vector<TTextObject> TextObjects(const QByteArray& content, const std::vector<TDrawnText>& texts) {
    const QByteArray beginning = "BT\n";
    std::vector<TTextObject> objects;
    auto next = texts.begin();
    for (qsizetype at = 0; next != texts.end() && (at = content.indexOf(beginning, at)) >= 0;) {
        at += beginning.size();
        TTextObject object = ReadTextObject(content, at);
        // Letters of some fonts are drawn as outlines, so that their text is not in the page.
        const auto text = std::find_if(next, texts.end(), [&](const TDrawnText& drawn) {
            const QPointF distance = drawn.Start - object.Start;
            return std::max(std::abs(distance.x()), std::abs(distance.y())) < object.Size / 2;
        });
        if (text == texts.end())
            continue;
        next = text + 1;
        // Each shape is drawn behind the one before, or, from right to left, after a step of its own width.
        for (size_t i = 1; i < object.Shapes.size(); ++i)
            object.Shapes[text->IsReversed ? i : i - 1].HasWidth = !object.Shapes[i].Step.isNull();
        object.Text = text->Text;
        if (text->IsReversed) // readers are told the brackets that they see
            for (QChar& letter : object.Text)
                letter = letter.mirroredChar();
        object.IsReversed = text->IsReversed;
        if (!object.Text.isEmpty() && !object.Shapes.empty())
            objects.push_back(std::move(object));
    }
    return objects;
}

// Finds out the letters of shapes that have none yet. The known ones at both ends of the word are left out.
// What remains is told if there is one shape for each letter, or only one shape. `codesOf` takes a text
// apart.
template <typename F>
bool Learn(const TWord& word, TLetterTable& letters, F&& codesOf) {
    const auto known = [&](const TShape& shape) { return codesOf(LettersOf(shape, letters)); };
    const std::u32string all = codesOf(word.Text);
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
        return false;
    else
        for (size_t i = 0; i < shapes.size(); ++i) {
            const std::u32string old = known(shapes[i]);
            if (!old.empty() && old != codes.substr(i, 1))
                return false;
            learned[shapes[i].Code] = QString::fromUcs4(&codes[i], 1);
        }
    letters.merge(learned);
    return true;
}

void Learn(const TWord& word, bool isReversed, TLetterTable& letters) {
    if (word.Shapes.size() == 1 && !word.Text.isRightToLeft()) {
        letters.try_emplace(word.Shapes[0].Code, word.Text); // an emoji may consist of several letters
        return;
    }
    if (!isReversed || !Learn(word, letters, JoinedCodesOf))
        Learn(word, letters, CodesOf);
}

// Whether readers get the word from its shapes. Where marks are moved to their letters, as in Thai, many
// readers tear it apart.
bool IsTold(const TWord& word, const TLetterTable& letters) {
    const auto isMoved = [](const TShape& shape) { return shape.Step.x() < 0 || shape.Step.y() != 0; };
    if (std::ranges::any_of(word.Shapes.subspan(1), isMoved))
        return false;
    QString told;
    for (const TShape& shape : word.Shapes)
        told += LettersOf(shape, letters);
    return !told.contains(u' ') && Comparable(told) == Comparable(word.Text);
}

// Returns the operators that draw the shapes at once, from left to right, so that readers take them for one.
QByteArray DrawnAtOnce(std::span<const TShape> shapes, double size) {
    QPointF start;
    QByteArray drawn;
    for (const TShape& shape : shapes) {
        if (!drawn.isEmpty()) // corrects the way from this shape to the one before, which is its width
            drawn.prepend(QByteArray::number(shape.Width + shape.Step.x() / size * 1000, 'f', 2));
        drawn.prepend('<' + QByteArray::number(shape.Code, 16).rightJustified(4, '0') + '>');
        start += shape.Step;
    }
    return QByteArray::number(start.x(), 'f', 4) + ' ' + QByteArray::number(start.y(), 'f', 4) + " Td [" +
           drawn + "] TJ\n";
}

// Returns the letters of several shapes, such as lam and alef, in a word that is written from right to left.
std::vector<TWord> JoinedLetters(const TWord& word, const TTextObject& text) {
    std::vector<TWord> joined;
    auto shape = word.Shapes.begin();
    for (const char32_t code : JoinedCodesOf(word.Text)) {
        const auto isSeen = [&](const TShape& next) { return !IsBlank(next, *text.Letters); };
        const auto from = shape = std::find_if(shape, word.Shapes.end(), isSeen);
        const QString letter = QString::fromUcs4(&code, 1), all = Comparable(letter);
        QString told;
        while (shape != word.Shapes.end() && told.size() < all.size())
            told += Comparable(LettersOf(*shape++, *text.Letters));
        if (told != all)
            return {};
        const auto isLevel = [](const TShape& next) { return next.Step.y() == 0; };
        if (shape - from > 1 && std::all_of(from + 1, shape, isLevel))
            joined.push_back({{from, shape}, letter, DrawnAtOnce({from, shape}, text.Size)});
    }
    return joined;
}

QByteArray WithToldWords(const QByteArray& content, const std::vector<TWord>& words) {
    QByteArray told;
    qsizetype end = 0; // of what has been copied
    for (const TWord& word : words) {
        const qsizetype from = word.Shapes.front().From, to = word.Shapes.back().To;
        told += content.mid(end, from - end) + "/Span << /ActualText " +
                QByteArray::fromStdString(NewText(word.Text).unparse()) + " >> BDC\n" +
                (word.Operators.isEmpty() ? content.mid(from, to - from) : word.Operators) + "EMC\n";
        end = to;
    }
    return told + content.mid(end);
}

}

void TellWords(QPDF& document, const std::vector<std::vector<TDrawnText>>& texts) {
    std::map<QPDFObjGen, TLetterTable> tables;
    for (const TObject& object : document.getAllObjects())
        if (TObject table = Key(object, "/ToUnicode"); table.isStream())
            tables.try_emplace(table.getObjGen(), ReadLetters(table));
    struct TPage {
        TObject Object;
        QByteArray Content;
        std::vector<TTextObject> Texts;
    };
    std::vector<TPage> pages;
    for (size_t i = 0; const TObject& object : document.getAllPages()) {
        TBytesPipeline content;
        TObject(object).pipePageContents(&content);
        TPage page{object, content.Bytes, TextObjects(content.Bytes, texts.at(i++))};
        const TObject fonts = Key(Key(object, "/Resources"), "/Font");
        for (TTextObject& text : page.Texts) {
            const TObject font = Key(fonts, text.Font);
            text.Letters = &tables[Key(font, "/ToUnicode").getObjGen()];
            // Qt writes the widths of all shapes as one list.
            for (const TObject& shapes : Items(Key(font, "/DescendantFonts")))
                for (TObject widths : Items(Key(shapes, "/W")))
                    for (TShape& shape : text.Shapes)
                        if (widths.isArray() && shape.Code < widths.getArrayNItems())
                            shape.Width = NumberOf(widths.getArrayItem(shape.Code));
        }
        pages.push_back(std::move(page));
    }
    for (int round = 0; round < 2; ++round) // a shape may be found out in a word that comes later
        for (const TPage& page : pages)
            for (const TTextObject& text : page.Texts)
                for (const TWord& word : text.Words())
                    Learn(word, text.IsReversed, *text.Letters);
    for (const auto& [table, letters] : tables)
        if (table.isIndirect())
            WriteLetters(document.getObject(table), letters);
    for (TPage& page : pages) {
        std::vector<TWord> untold;
        for (const TTextObject& text : page.Texts)
            for (const TWord& word : text.Words())
                if (text.IsReversed)
                    std::ranges::copy(JoinedLetters(word, text), std::back_inserter(untold));
                else if (!IsTold(word, *text.Letters))
                    untold.push_back(word);
        if (untold.empty())
            continue;
        TObject content = document.newStream();
        SetDeflated(content, WithToldWords(page.Content, untold));
        page.Object.replaceKey("/Contents", content);
    }
}

}
