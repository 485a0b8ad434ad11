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
    if (code == '\t')
        return QStringLiteral(" ");
    if (const qsizetype at = pairs.indexOf(QChar(code)); at >= 0 && at % 2 == 0)
        return pairs[at + 1];
    const bool isRadical = code >= 0x2E80 && code < 0x2FE0;
    const bool isArabicForm = (code >= 0xFB50 && code < 0xFE00) || (code >= 0xFE70 && code < 0xFF00);
    const bool isLatinLigature = code >= 0xFB00 && code <= 0xFB06;
    if (!isRadical && !isArabicForm && !isLatinLigature)
        return QChar(code);
    // Arabic forms of several letters keep their code, as some readers reverse such letters.
    const QString letters = QString(QChar(code)).normalized(QString::NormalizationForm_KC);
    return letters.size() == 1 || isLatinLigature ? letters : QChar(code);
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

void WriteLetters(TObject table, const TLetterTable& letters) {
    constexpr int MostLines = 100; // in a block
    QByteArray blocks;
    int left = int(letters.size());
    for (auto letter = letters.begin(); left > 0;) {
        const int count = std::min(left, MostLines);
        blocks += QByteArray::number(count) + " beginbfchar\n";
        for (int i = 0; i < count; ++i, ++letter) {
            blocks += '<' + QByteArray::number(letter->first, 16).rightJustified(4, '0') + "> <";
            for (const QChar unit : letter->second)
                blocks += QByteArray::number(unit.unicode(), 16).rightJustified(4, '0');
            blocks += ">\n";
        }
        blocks += "endbfchar\n";
        left -= count;
    }
    const QByteArray old = BytesOf(table), header = "endcodespacerange\n", footer = "endcmap";
    const qsizetype start = old.indexOf(header) + header.size();
    SetDeflated(table, old.left(start) + blocks + old.mid(old.indexOf(footer)));
}

}
