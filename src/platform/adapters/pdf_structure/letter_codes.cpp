#include "platform/adapters/pdf_structure/letter_codes.h"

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

// Each line has the first and the last shape, and either the first code or a list of all codes. Fills
// `letters` with what the mended table says.
QString WithLetters(const QString& table, TLetterTable& letters) {
    static const QRegularExpression range(
        QStringLiteral(R"(<(\w{4})> <(\w{4})> (?:<(\w{4})>|\[([<>\w ]*)\]))"));
    static const QRegularExpression brackets(QStringLiteral("[<> ]+"));
    QString mended;
    qsizetype end = 0;
    for (const QRegularExpressionMatch& match : range.globalMatch(table)) {
        const int first = match.captured(1).toInt(nullptr, 16), last = match.captured(2).toInt(nullptr, 16);
        const int start = match.captured(3).toInt(nullptr, 16);
        const QStringList codes = match.captured(4).split(brackets, Qt::SkipEmptyParts);
        QString list;
        for (int shape = first; shape <= last; ++shape) {
            const QString code = codes.value(shape - first); // of several letters if it is longer
            QString& told = letters[ushort(shape)];
            told = codes.isEmpty() ? QString(QChar(start + shape - first)) : QString();
            for (qsizetype i = 0; i < code.size(); i += 4)
                told += QChar(code.mid(i, 4).toUShort(nullptr, 16));
            if (told.size() == 1)
                told = LettersFor(told[0].unicode());
            list += '<';
            for (const QChar letter : told)
                list += QStringLiteral("%1").arg(letter.unicode(), 4, 16, QChar(u'0'));
            list += "> ";
        }
        mended += QStringView(table).sliced(end, match.capturedStart() - end);
        mended += QStringLiteral("<%1> <%2> [%3]").arg(match.captured(1), match.captured(2), list);
        end = match.capturedEnd();
    }
    return mended + table.mid(end);
}

}

TLetterTables TellLetters(QPDF& document) {
    TLetterTables tables;
    for (const TObject& object : document.getAllObjects())
        if (TObject table = Key(object, "/ToUnicode"); table.isStream())
            if (const auto [letters, isNew] = tables.try_emplace(table.getObjGen()); isNew)
                SetDeflated(table,
                            WithLetters(QString::fromLatin1(BytesOf(table)), letters->second).toLatin1());
    return tables;
}

}
