#include "platform/adapters/pdf_structure/told_words.h"

#include <algorithm>
#include <cmath>
#include <span>

#include <QRegularExpression>

namespace pixolan {

namespace {

struct TShape {
    QByteArray Operators; // which draw it
    ushort Code;
    QString Letters = {}; // what readers take it for
    bool IsBlank() const { return !Letters.isEmpty() && Letters[0].isSpace(); }
};

// Returns the text without what has no shape, and with the same letters for shapes such as "fi".
QString Comparable(const QString& text) {
    QString letters = text.normalized(QString::NormalizationForm_KC);
    letters.removeIf([](QChar c) {
        const bool choosesShape = c >= QChar(0xFE00) && c <= QChar(0xFE0F);
        return choosesShape || c.isSpace() || c.category() == QChar::Other_Format ||
               c.category() == QChar::Other_Control;
    });
    return letters;
}

QByteArray Told(std::span<const TShape> shapes, const QString& text) {
    QByteArray operators;
    QString told;
    for (const TShape& shape : shapes) {
        operators += shape.Operators;
        told += shape.Letters;
    }
    if (Comparable(told) == Comparable(text))
        return operators;
    return "/Span << /ActualText " + QByteArray::fromStdString(NewText(text).unparse()) + " >> BDC\n" +
           operators + "EMC\n";
}

// Tells each word by itself if the blanks among the shapes are those of the text.
QByteArray WithWords(std::span<const TShape> shapes, const QString& text) {
    static const QRegularExpression blanks(QStringLiteral("\\s+"),
                                           QRegularExpression::UseUnicodePropertiesOption);
    const QStringList words = text.split(blanks, Qt::SkipEmptyParts);
    const auto isBlank = [](const TShape& shape) { return shape.IsBlank(); };
    std::vector<std::span<const TShape>> parts; // words and what is between them, by turns
    for (auto from = shapes.begin(); from != shapes.end();) {
        const bool isWord = !from->IsBlank();
        const auto to = isWord ? std::find_if(from, shapes.end(), isBlank)
                               : std::find_if_not(from, shapes.end(), isBlank);
        parts.emplace_back(from, to);
        from = to;
    }
    const auto isWord = [](std::span<const TShape> part) { return !part.front().IsBlank(); };
    if (std::ranges::count_if(parts, isWord) != words.size())
        return Told(shapes, text);
    QByteArray told;
    auto word = words.begin();
    for (const std::span<const TShape> part : parts)
        told += Told(part, isWord(part) ? *word++ : QString());
    return told;
}

// Reads the text objects that Qt writes: the font and the matrix, then a line for each shape.
class TTextObject {
public:
    TTextObject(const QByteArray& content, qsizetype from) : fContent(content), fEnd(from) {
        const QByteArrayList setup = NextLine().split(' ');
        const auto number = [&](int index) { return setup.value(index).toDouble(); };
        Font = setup.value(0);
        Size = number(1);
        ShapesFrom = ShapesTo = fEnd;
        for (QByteArrayList line; (line = NextLine().split(' ')).value(2) == "Td"; ShapesTo = fEnd) {
            if (Shapes.empty())
                Start = QTransform(number(3), number(4), number(5), number(6), 0, 0)
                            .map(QPointF(line[0].toDouble(), line[1].toDouble()));
            Shapes.push_back(
                {content.mid(ShapesTo, fEnd - ShapesTo), line.value(3).mid(1, 4).toUShort(nullptr, 16)});
        }
    }

    QByteArray Font;
    double Size = 0;
    QPointF Start;
    std::vector<TShape> Shapes;
    qsizetype ShapesFrom = 0, ShapesTo = 0;

private:
    QByteArray NextLine() {
        const qsizetype from = fEnd, to = fContent.indexOf('\n', from);
        fEnd = to < 0 ? fContent.size() : to + 1;
        return fContent.mid(from, fEnd - from).trimmed();
    }

    const QByteArray& fContent;
    qsizetype fEnd;
};

}

QByteArray WithToldWords(const QByteArray& content, const std::vector<TDrawnText>& texts,
                         const TObject& fonts, const TLetterTables& tables) {
    const QByteArray beginning = "BT\n";
    QByteArray told;
    qsizetype end = 0; // of what has been copied
    auto next = texts.begin();
    for (qsizetype at = 0; next != texts.end() && (at = content.indexOf(beginning, at)) >= 0;) {
        at += beginning.size();
        TTextObject object(content, at);
        // Letters of some fonts are drawn as outlines, so that their text is not in the page.
        const auto text = std::find_if(next, texts.end(), [&](const TDrawnText& drawn) {
            const QPointF distance = drawn.Start - object.Start;
            return std::max(std::abs(distance.x()), std::abs(distance.y())) < object.Size / 2;
        });
        const auto table = tables.find(Key(Key(fonts, object.Font.toStdString()), "/ToUnicode").getObjGen());
        if (text == texts.end() || table == tables.end())
            continue;
        next = text + 1;
        if (text->Text.isEmpty())
            continue;
        for (TShape& shape : object.Shapes)
            if (const auto letters = table->second.find(shape.Code); letters != table->second.end())
                shape.Letters = letters->second;
        told += content.mid(end, object.ShapesFrom - end) + WithWords(object.Shapes, text->Text);
        end = object.ShapesTo;
    }
    return told + content.mid(end);
}

}
