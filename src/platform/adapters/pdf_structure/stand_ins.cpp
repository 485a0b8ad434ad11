#include "platform/adapters/pdf_structure/stand_ins.h"

#include <algorithm>

#include "platform/adapters/pdf_structure/letter_codes.h"

#include <QRegularExpression>

#include <qpdf/Pl_QPDFTokenizer.hh>

namespace pixolan {

namespace {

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

QByteArray TableWithStandIns(const QByteArray& table) {
    const bool isAsSeen = table.contains(OwnTable);
    TLetterTable letters = ReadTable(table);
    for (auto& [shape, told] : letters)
        told = WithStandIns(told, isAsSeen);
    // The engine only takes the letters that a page spells out if the font has them. So it gets all
    // stand-ins, for shapes that it doesn't have.
    for (char16_t letter = FirstFromRight; letter <= LastFromRight; ++letter)
        letters.try_emplace(ushort(0xF000 + letter), StandInFor(letter));
    return LetterCodes(letters, 2);
}

// The Arabic letters lam and alef count as one, as they have one shape.
bool IsLetterWithMarks(const QString& letters) {
    static const QRegularExpression pattern(QStringLiteral(
        R"(^(?:\x{644}\p{M}*[\x{622}\x{623}\x{625}\x{627}]|(?=\p{L})[\x{590}-\x{8FF}])\p{M}+$)"));
    return pattern.match(letters).hasMatch();
}

// Changes the letters that a page spells out. The engine tells each text in the order in which its letters
// are drawn, and puts texts in the order in which they are seen. So a text is divided where it jumps.
class TContentFilter final : public TObject::TokenFilter {
public:
    void handleToken(const QPDFTokenizer::Token& token) override {
        constexpr double Jump = 200; // in thousandths of the font's size
        const auto kind = token.getType();
        const std::string& value = token.getValue();
        if (fIsLetter)
            return ReadLetter(token);
        if (kind == QPDFTokenizer::tt_space)
            return writeToken(token);
        const bool isSpelledOut = std::exchange(fSpellsOut, value == "/ActualText");
        if (kind == QPDFTokenizer::tt_integer || kind == QPDFTokenizer::tt_real) {
            fNumbers.push_back(QByteArray::fromStdString(value).toDouble());
            if (fIsBehindText && std::abs(fNumbers.back()) > Jump)
                write("] TJ [");
        } else if (kind == QPDFTokenizer::tt_string) {
            if (isSpelledOut) {
                const QString letters = TextOf(TObject::newString(value));
                fIsLetter = IsLetterWithMarks(letters);
                return write(NewText(WithStandIns(letters)).unparseBinary());
            }
            fIsBehindText = true;
            // Programs for scans write the letters themselves, and draw Hebrew and Arabic words in mirror
            // writing.
            const QString word = fIsMirrored ? TextOf(TObject::newString("\xFE\xFF" + value)) : QString();
            if (std::ranges::any_of(word, IsFromRight))
                return WriteApart(word.trimmed());
        } else {
            if (value == "Tm" && fNumbers.size() == 6)
                fIsMirrored = fNumbers[0] < 0 && fNumbers[3] > 0;
            fNumbers.clear();
            fIsBehindText = false;
        }
        writeToken(token);
    }

    void handleEOF() override { write(fShape + fBehindShape); }

private:
    // Browsers spell out a letter and its vowel marks together, but draw them one by one at different
    // heights. The engine takes such a mark for a word or line of its own. So only the letter is drawn, which
    // comes last.
    void ReadLetter(const QPDFTokenizer::Token& token) {
        const std::string& value = token.getValue();
        if (token.getType() == QPDFTokenizer::tt_string)
            fStringAt = fBehindShape.size();
        fBehindShape += token.getRawValue();
        if (value == "Tj") {
            const size_t start = std::exchange(fStringAt, 0);
            write(fBehindShape.substr(0, start));
            fShape = fBehindShape.substr(start);
            fBehindShape.clear();
        } else if (value == "EMC" || value == "ET") {
            write(std::exchange(fShape, {}) + std::exchange(fBehindShape, {}));
            fStringAt = 0;
            fIsLetter = false;
        }
    }

    void WriteApart(const QString& word) {
        for (const QChar letter : word)
            write('<' + QByteArray::number(letter.unicode(), 16).rightJustified(4, '0').toStdString() +
                  ">] TJ [");
    }

    std::vector<double> fNumbers; // since the last operator
    bool fIsBehindText = false;
    bool fIsMirrored = false;
    bool fSpellsOut = false;
    bool fIsLetter = false;           // with vowel marks
    std::string fShape, fBehindShape; // the last one that is drawn for it, and what stands behind that
    size_t fStringAt = 0;             // in `fBehindShape`
};

}

QByteArray ContentWithStandIns(const QByteArray& content) {
    TContentFilter filter;
    TBytesPipeline changed;
    Pl_QPDFTokenizer tokens("content", &filter, &changed);
    tokens.write(reinterpret_cast<const unsigned char*>(content.constData()), size_t(content.size()));
    tokens.finish();
    return changed.Bytes;
}

void UseStandIns(QPDF& document) {
    constexpr int64_t MostBytes = 64 << 20; // a small file can hold streams that fill the memory
    TLengthCheck length(MostBytes);
    for (TObject object : document.getAllObjects()) {
        TObject table = Key(object, "/ToUnicode");
        const bool isTable = table.isStream();
        TObject stream = isTable ? table : object;
        if (!isTable && !(stream.isStream() && NameOf(Key(stream, "/Subtype")) == "/Form"))
            continue;
        try {
            if (stream.pipeStreamData(&length, 0, qpdf_dl_generalized, true) && length.IsPassed()) {
                const QByteArray bytes = BytesOf(stream),
                                 changed = isTable ? TableWithStandIns(bytes) : ContentWithStandIns(bytes);
                length.write(nullptr, size_t(changed.size()));
                SetData(stream, changed, TObject::newNull(), TObject::newNull());
            }
        } catch (const std::exception&) { // a damaged or too long stream stays as it is
        }
    }
}

}
