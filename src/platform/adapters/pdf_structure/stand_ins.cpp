#include "platform/adapters/pdf_structure/stand_ins.h"

#include <algorithm>
#include <cmath>

#include "platform/adapters/pdf_structure/letter_codes.h"
#include "platform/adapters/pdf_structure/letter_lines.h"

#include <QRegularExpression>

#include <qpdf/Pl_QPDFTokenizer.hh>

namespace pixolan {

namespace {

using TBlanks = std::map<QPDFObjGen, ushort>; // the shape of a blank, or 0, by the table of its font

constexpr QChar Joiner(0x200C); // has no width, and parts letters that would be joined otherwise

// The engine reads from left to right, so several letters of one shape are put in this order, too. Tables
// that were written here have it already.
QString WithStandIns(const QString& letters, bool isAsSeen = false) {
    QString standIns = letters.normalized(QString::NormalizationForm_KC); // without forms and joined letters
    if (std::ranges::none_of(standIns, IsFromRight))
        return letters;
    if (!isAsSeen)
        std::ranges::reverse(standIns);
    for (QChar& letter : standIns)
        letter = StandInFor(letter);
    return standIns;
}

QByteArray TableWithStandIns(const QByteArray& table, ushort& blank) {
    const bool isAsSeen = table.contains(OwnTable);
    TLetterTable letters = ReadTable(table);
    for (auto& [shape, told] : letters) {
        if (told == u" ")
            blank = shape;
        told = WithStandIns(told, isAsSeen);
    }
    // The engine only takes the letters that a page spells out if the font has them. So it gets all
    // stand-ins, for shapes that it doesn't have.
    for (char16_t letter = FirstFromRight; letter <= LastFromRight; ++letter)
        letters.try_emplace(ushort(0xF000 + letter), StandInFor(letter));
    letters.try_emplace(0xF000, Joiner);
    return LetterCodes(letters, 2);
}

// Returns whether this is one letter, with or without marks. Lam and alef count as one, as they have one
// shape.
bool IsLetter(const QString& letters) {
    static const QRegularExpression pattern(QStringLiteral(
        R"(^(?:\x{644}\p{M}*[\x{622}\x{623}\x{625}\x{627}]|(?=\p{L})[\x{590}-\x{8FF}])\p{M}*$)"));
    return pattern.match(letters).hasMatch();
}

// Changes the letters that a page spells out. The engine tells each text in the order in which its letters
// are drawn, and puts texts in the order in which they are seen. So a text is divided where it jumps.
class TContentFilter final : public TObject::TokenFilter {
public:
    TContentFilter(const TObject& fonts, const TBlanks& blanks, bool makesLevel)
        : fFonts(fonts), fBlanks(blanks), fMakesLevel(makesLevel) {}

    void handleToken(const QPDFTokenizer::Token& token) override {
        const auto kind = token.getType();
        const std::string& value = token.getValue();
        std::string behind;
        if (kind == QPDFTokenizer::tt_integer || kind == QPDFTokenizer::tt_real) {
            fNumbers.push_back(QByteArray::fromStdString(value).toDouble());
        } else if (kind == QPDFTokenizer::tt_name) {
            fName = value;
        } else if (kind == QPDFTokenizer::tt_word) {
            const std::string levelling = fLines.Levelling(value, fNumbers, !fShape.empty());
            if (fMakesLevel)
                behind = levelling;
            if (value == "Tf") {
                const auto blank = fBlanks.find(Key(Key(fFonts, fName), "/ToUnicode").getObjGen());
                fBlank = blank == fBlanks.end() ? 0 : blank->second;
            } else if (value == "Tz" && !fNumbers.empty()) {
                fStretch = fNumbers.back();
            }
        }
        if (fIsLetter)
            ReadLetter(token, behind);
        else
            Read(token, behind);
        if (kind == QPDFTokenizer::tt_word)
            fNumbers.clear();
    }

    void handleEOF() override { write(fShape + fBehindShape); }

    bool HasRises() const { return fLines.HasRises(); }

private:
    // `behind` is written after the token.
    void Read(const QPDFTokenizer::Token& token, const std::string& behind) {
        constexpr double Jump = 200; // in thousandths of the font's size
        const auto kind = token.getType();
        const std::string& value = token.getValue();
        if (kind == QPDFTokenizer::tt_space)
            return writeToken(token);
        const bool isSpelledOut = std::exchange(fSpellsOut, value == "/ActualText"),
                   isBehindOperator = std::exchange(fIsBehindOperator, kind == QPDFTokenizer::tt_word);
        if (kind == QPDFTokenizer::tt_integer || kind == QPDFTokenizer::tt_real) {
            if (fIsBehindText && std::abs(fNumbers.back()) > Jump)
                write("] TJ [");
        } else if (kind == QPDFTokenizer::tt_string) {
            if (isSpelledOut) {
                fSpelled = TextOf(TObject::newString(value));
                fIsLetter = IsLetter(fSpelled);
                return write(NewText(WithStandIns(fSpelled)).unparseBinary());
            }
            fIsBehindText = true;
            if (isBehindOperator)
                TellBlank(value);
            // Programs for scans write the letters themselves, and draw Hebrew and Arabic words in mirror
            // writing.
            const QString word = fIsMirrored ? TextOf(TObject::newString("\xFE\xFF" + value)) : QString();
            if (std::ranges::any_of(word, IsFromRight))
                return WriteApart(word.trimmed());
        } else {
            if (value == "Tm" && fNumbers.size() == 6)
                fIsMirrored = fNumbers[0] < 0 && fNumbers[3] > 0;
            else if (value == "EMC")
                fSpelled.clear();
            fIsBehindText = false;
        }
        writeToken(token);
        write(behind);
    }

    // Browsers spell out a letter and its dots or vowel marks together, but draw them one by one at different
    // heights. The engine takes such a mark for a word or line of its own. So only the letter is drawn, which
    // comes last.
    void ReadLetter(const QPDFTokenizer::Token& token, const std::string& behind) {
        const std::string& value = token.getValue();
        if (token.getType() == QPDFTokenizer::tt_string)
            fStringAt = fBehindShape.size();
        fBehindShape += token.getRawValue() + behind;
        if (value == "Tj") {
            const size_t start = std::exchange(fStringAt, 0);
            write(fBehindShape.substr(0, start));
            fShape = fBehindShape.substr(start);
            fBehindShape.clear();
        } else if (value == "EMC" || value == "ET") {
            write(std::exchange(fShape, {}) + std::exchange(fBehindShape, {}));
            fStringAt = 0;
            fIsLetter = false;
            fSpelled.clear();
        }
    }

    // The engine leaves out a blank that is drawn alone, and doesn't see that a narrow gap parts two words.
    // So the blank is also spelled out for the shape 0, which is visible in most fonts.
    void TellBlank(const std::string& text) {
        const bool isJoiner = fSpelled == Joiner;
        if (fBlank == 0 || QByteArray::fromStdString(text).toHex().toUShort(nullptr, 16) != fBlank ||
            !(isJoiner || (fMakesLevel && fSpelled.isEmpty())))
            return;
        write("/Span << /ActualText " + NewText(isJoiner ? Joiner : QChar(' ')).unparseBinary() +
              " >> BDC 1 Tz <" + std::string(2 * text.size(), '0') + "> Tj " +
              QByteArray::number(fStretch, 'f', 5).toStdString() + " Tz EMC ");
        fSpelled.clear(); // the joiner has been told
    }

    void WriteApart(const QString& word) {
        for (const QChar letter : word)
            write('<' + QByteArray::number(letter.unicode(), 16).rightJustified(4, '0').toStdString() +
                  ">] TJ [");
    }

    const TObject fFonts;
    const TBlanks& fBlanks;
    const bool fMakesLevel;
    TLetterLines fLines;
    std::vector<double> fNumbers; // since the last operator
    std::string fName;            // the last one
    bool fIsBehindOperator = false;
    bool fIsBehindText = false;
    bool fIsMirrored = false;
    ushort fBlank = 0;     // its shape in the font, or 0
    double fStretch = 100; // of letters, in percent
    bool fSpellsOut = false;
    QString fSpelled;                 // what the page spells out for what it draws
    bool fIsLetter = false;           // this is a single one
    std::string fShape, fBehindShape; // the last one that is drawn for it, and what stands behind that
    size_t fStringAt = 0;             // in `fBehindShape`
};

// Returns the content, and whether a line has letters at different heights.
std::pair<QByteArray, bool> Filtered(const QByteArray& content, const TObject& fonts, const TBlanks& blanks,
                                     bool makesLevel) {
    TContentFilter filter(fonts, blanks, makesLevel);
    TBytesPipeline changed;
    Pl_QPDFTokenizer tokens("content", &filter, &changed);
    tokens.write(reinterpret_cast<const unsigned char*>(content.constData()), size_t(content.size()));
    tokens.finish();
    return {changed.Bytes, filter.HasRises()};
}

}

std::vector<QByteArray> UseStandIns(QPDF& document, const TObject& fonts,
                                    const std::vector<QByteArray>& contents) {
    constexpr int64_t MostBytes = 64 << 20;       // a small file can hold streams that fill the memory
    constexpr qsizetype MostLevelBytes = 4 << 20; // a level content may be many times as long
    TBlanks blanks;
    TLengthCheck length(MostBytes);
    for (TObject object : document.getAllObjects()) {
        TObject table = Key(object, "/ToUnicode");
        const bool isTable = table.isStream();
        TObject stream = isTable ? table : object;
        if (!isTable && !(stream.isStream() && NameOf(Key(stream, "/Subtype")) == "/Form"))
            continue;
        try {
            if (stream.pipeStreamData(&length, 0, qpdf_dl_generalized, true) && length.IsPassed()) {
                const QByteArray bytes = BytesOf(stream);
                const QByteArray changed = isTable ? TableWithStandIns(bytes, blanks[stream.getObjGen()])
                                                   : Filtered(bytes, TObject::newNull(), {}, false).first;
                length.write(nullptr, size_t(changed.size()));
                SetData(stream, changed, TObject::newNull(), TObject::newNull());
            }
        } catch (const std::exception&) { // a damaged or too long stream stays as it is
        }
    }
    std::vector<QByteArray> level, onPage;
    for (const QByteArray& content : contents) {
        const auto [changed, hasRises] = Filtered(content, fonts, blanks, false);
        onPage.push_back(changed);
        level.push_back(hasRises && content.size() <= MostLevelBytes
                            ? Filtered(content, fonts, blanks, true).first
                            : changed);
    }
    if (level != onPage)
        level.insert(level.end(), onPage.begin(), onPage.end());
    return level;
}

}
