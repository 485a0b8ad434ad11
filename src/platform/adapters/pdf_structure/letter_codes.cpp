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
    if (QChar::isSpace(code)) // a narrow blank parts words, too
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

TLetterTable ReadLetters(const TObject& table) {
    // Each line has the first and the last shape, and either the first code or a list of all codes.
    static const QRegularExpression range(
        QStringLiteral(R"(<(\w{4})> <(\w{4})> (?:<(\w{4})>|\[([<>\w ]*)\]))"));
    static const QRegularExpression brackets(QStringLiteral("[<> ]+"));
    TLetterTable letters;
    const QString lines = QString::fromLatin1(BytesOf(table));
    for (const QRegularExpressionMatch& match : range.globalMatch(lines)) {
        const auto number = [&](int group) { return match.captured(group).toInt(nullptr, 16); };
        const QStringList codes = match.captured(4).split(brackets, Qt::SkipEmptyParts);
        for (int shape = number(1); shape <= number(2); ++shape) {
            const int at = shape - number(1);
            if (const int code = codes.isEmpty() ? number(3) + at : codes.value(at).toInt(nullptr, 16);
                code > 0 && !(code >= FirstBraille && code < FirstBraille + BrailleCount))
                letters[ushort(shape)] = LettersFor(ushort(code));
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
