#include "platform/adapters/pdf_structure/letter_codes.h"

#include <algorithm>

#include <QRegularExpression>

namespace pixolan {

namespace {

QString LettersFor(ushort code) {
    // Radicals, and the Latin iota that some fonts draw as the Greek one, each before its letter. Unicode has
    // no rule for these.
    static const QString pairs =
        QStringLiteral("ɩι⺎兀⺐尢⺒巳⺓幺⺛旡⺠民⻁虎⻄西⻅见⻆角⻉贝⻋车⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞"
                       "⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻪黾⻫斉⻬齐⻭歯⻮齿⻯竜⻰龙⻱龜⻲亀");
    if (QChar::isSpace(code)) // a narrow blank separates words, too
        return QStringLiteral(" ");
    if (const qsizetype at = pairs.indexOf(QChar(code)); at >= 0 && at % 2 == 0)
        return pairs[at + 1];
    const bool isRadical = code >= 0x2E80 && code < 0x2FE0;
    const bool isArabicForm = (code >= 0xFB50 && code < 0xFE00) || (code >= 0xFE70 && code < 0xFF00);
    const bool isLatinLigature = code >= 0xFB00 && code <= 0xFB06;
    if (!isRadical && !isArabicForm && !isLatinLigature)
        return QChar(code);
    return QString(QChar(code)).normalized(QString::NormalizationForm_KC);
}

}

TLetterTable ReadTable(const QByteArray& table) {
    // Each line of a block has a shape and its letters. Or it has the first and the last of successive
    // shapes, and then the letters of the first one or a list with those of each.
    static const QRegularExpression blocks(QStringLiteral("beginbf(char|range)(.*?)endbf"),
                                           QRegularExpression::DotMatchesEverythingOption),
        single(QStringLiteral(R"((<\w+>)\s*(<\w*>))")),
        range(QStringLiteral(R"(<(\w+)>\s*<(\w+)>\s*(?:<(\w*)>|\[([^]]*)\]))")),
        brackets(QStringLiteral(R"([<>\s]+)"));
    const auto lettersOf = [](const QString& digits) {
        QString letters;
        for (qsizetype i = 0; i + 4 <= digits.size(); i += 4)
            letters += QChar(digits.mid(i, 4).toUShort(nullptr, 16));
        return letters;
    };
    TLetterTable letters;
    int room = 1 << 17; // a damaged table may name all shapes thousands of times
    for (const QRegularExpressionMatch& block : blocks.globalMatch(QString::fromLatin1(table))) {
        QString lines = block.captured(2);
        if (block.captured(1) == u"char")
            lines.replace(single, QStringLiteral("\\1\\1\\2"));
        for (const QRegularExpressionMatch& match : range.globalMatch(lines)) {
            const int first = match.captured(1).toUShort(nullptr, 16),
                      last = match.captured(2).toUShort(nullptr, 16);
            const QStringList listed = match.captured(4).split(brackets, Qt::SkipEmptyParts);
            QString next = lettersOf(match.captured(3));
            for (int shape = first; shape <= last && room > 0; ++shape, --room) {
                if (!listed.isEmpty())
                    next = lettersOf(listed.value(shape - first));
                if (next.isEmpty())
                    continue;
                letters.try_emplace(ushort(shape), next);
                next.back() = QChar(ushort(next.back().unicode() + 1));
            }
        }
    }
    return letters;
}

TLetterTable ReadLetters(const TObject& table) {
    TLetterTable letters = ReadTable(BytesOf(table));
    std::erase_if(letters, [](const auto& letter) {
        const ushort code = letter.second.front().unicode();
        return letter.second.size() > 1 || code == 0 ||
               (code >= FirstBraille && code < FirstBraille + BrailleCount);
    });
    for (auto& [shape, letter] : letters)
        letter = LettersFor(letter.front().unicode());
    return letters;
}

TPdfFontLetters ReadWidths(const TObject& font) {
    TPdfFontLetters letters;
    int room = 1 << 17; // a damaged table may name all shapes thousands of times
    const auto add = [&](const TObject& first, double count, const auto& widthOf) {
        const int shape = int(std::clamp(NumberOf(first), 0.0, 65535.0));
        for (int i = 0; i < count && room > 0; ++i, --room)
            letters.Widths[ushort(shape + i)] = widthOf(size_t(i));
    };
    // Shapes that are drawn by operators have a scale of their own.
    const std::vector<TObject> listed = Items(Key(font, "/Widths")), matrix = Items(Key(font, "/FontMatrix"));
    const double scale = matrix.empty() ? 1 : 1000 * NumberOf(matrix[0]);
    add(Key(font, "/FirstChar"), double(listed.size()),
        [&](size_t i) { return NumberOf(listed[i]) * scale; });
    for (const TObject& shapes : Items(Key(font, "/DescendantFonts"))) {
        letters.Bytes = 2;
        TObject others = Key(shapes, "/DW");
        letters.OtherWidth = others.isNull() ? 1000 : NumberOf(others);
        // A shape is followed by a list for it and those behind it, or by the last shape with the same width.
        const std::vector<TObject> table = Items(Key(shapes, "/W"));
        for (size_t i = 0; i + 1 < table.size(); i += 2) {
            const std::vector<TObject> widths = Items(table[i + 1]);
            if (!widths.empty()) {
                add(table[i], double(widths.size()), [&](size_t k) { return NumberOf(widths[k]); });
            } else if (i + 2 < table.size()) {
                const double width = NumberOf(table[i + 2]);
                add(table[i], NumberOf(table[i + 1]) - NumberOf(table[i]) + 1, [&](size_t) { return width; });
                ++i;
            }
        }
    }
    return letters;
}

QByteArray LetterCodes(const TLetterTable& letters, int bytes) {
    constexpr int MostLines = 100; // in a block
    const auto number = [](uint value, int digits) {
        return QByteArray::number(value, 16).rightJustified(digits, '0');
    };
    QByteArray table = "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
                       "/CMapName /" +
                       QByteArray(OwnTable) + " def\n/CMapType 2 def\n1 begincodespacerange\n<" +
                       QByteArray(2 * bytes, '0') + "> <" + QByteArray(2 * bytes, 'F') +
                       ">\nendcodespacerange\n";
    int left = int(letters.size());
    for (auto letter = letters.begin(); left > 0;) {
        const int count = std::min(left, MostLines);
        table += QByteArray::number(count) + " beginbfchar\n";
        for (int i = 0; i < count; ++i, ++letter) {
            table += '<' + number(letter->first, 2 * bytes) + "> <";
            for (const QChar unit : letter->second)
                table += number(unit.unicode(), 4);
            table += ">\n";
        }
        table += "endbfchar\n";
        left -= count;
    }
    return table + "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
}

}
