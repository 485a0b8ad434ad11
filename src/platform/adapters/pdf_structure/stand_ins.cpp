// The engine has an order of its own for lines with Hebrew or Arabic letters, and is often wrong. So it gets
// a copy of the page in which a rare Chinese letter stands in for each of them. It then returns every line
// from left to right, as it is seen. The caller puts the true letters back, and finds the order in which they
// were written.
//
// For example, the Hebrew word ABC is seen as CBA. The engine reads the Chinese letters cba, and the caller
// makes ABC of them.
//
// The engine takes the letters from two places, so both get stand-ins: the tables of the fonts, and the
// contents of pages and forms, which spell some letters out. It also takes words apart whose letters are
// drawn out of order or at different heights. Such contents are put in order, as nobody looks at the copy.
#include "platform/adapters/pdf_structure/stand_ins.h"

#include <algorithm>
#include <cmath>

#include "platform/adapters/pdf_structure/letter_codes.h"
#include "platform/adapters/pdf_structure/letter_lines.h"

#include <QRegularExpression>

#include <qpdf/Pl_QPDFTokenizer.hh>

namespace pixolan {

namespace {

using TToken = QPDFTokenizer::Token;
using TBlanks = std::map<QPDFObjGen, ushort>; // the shape of a blank, or 0, by the table of its font

constexpr QChar Joiner(0x200C); // has no width, and separates letters that would be joined otherwise

// Several letters of one shape are put in the order in which they are seen. Tables that were written here
// have it already.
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

// `blank` gets the shape of a blank.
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

bool IsNumber(const TToken& token) {
    return token.getType() == QPDFTokenizer::tt_integer || token.getType() == QPDFTokenizer::tt_real;
}

bool IsText(const TToken& token) {
    return token.getType() == QPDFTokenizer::tt_string;
}

double ToNumber(const TToken& token) {
    return QByteArray::fromStdString(token.getValue()).toDouble();
}

std::string SpelledOut(const QString& letters) {
    return "/Span << /ActualText " + NewText(letters).unparseBinary() + " >> BDC ";
}

// Changes a content operation by operation.
class TContentFilter final : public TObject::TokenFilter {
public:
    TContentFilter(const TObject& fonts, const TBlanks& blanks, bool makesLevel)
        : fFonts(fonts), fBlanks(blanks), fMakesLevel(makesLevel) {}

    void handleToken(const TToken& token) override {
        constexpr size_t MostOperands = 1 << 16; // a damaged content may have no operators
        fOperation.push_back(token);
        if (token.getType() != QPDFTokenizer::tt_word && fOperation.size() < MostOperands)
            return;
        Take(token.getValue());
        fOperation.clear();
    }

    void handleEOF() override { write(fShape + fBehindShape + Unchanged()); }

    bool HasRises() const { return fLines.HasRises(); }

private:
    void Take(const std::string& name) {
        std::vector<double> numbers;
        for (const TToken& token : fOperation)
            if (IsNumber(token))
                numbers.push_back(ToNumber(token));
        const std::string levelling = fLines.Levelling(name, numbers, !fShape.empty());
        std::string changed = name == "BDC"  ? WithSpelledStandIns()
                              : name == "TJ" ? Divided()
                              : name == "Tj" ? ToldBlank() + Unchanged()
                                             : Unchanged();
        if (fMakesLevel)
            changed += levelling;
        if (fIsLetter)
            WriteLastShape(name, changed);
        else
            write(changed);
        NoteState(name, numbers);
    }

    // Keeps what the following operations depend on.
    void NoteState(const std::string& name, const std::vector<double>& numbers) {
        if (name == "Tf") {
            fBlank = BlankOfFont();
        } else if (name == "Tz" && !numbers.empty()) {
            fStretch = numbers.back();
        } else if (name == "Tm" && numbers.size() == 6) {
            fIsMirrored = numbers[0] < 0 && numbers[3] > 0;
        } else if (name == "BDC") {
            fIsLetter = fIsLetter || IsLetter(fSpelled);
        } else if (name == "EMC") {
            fIsLetter = false;
            fSpelled.clear();
        }
        fLast = name;
    }

    std::string Unchanged() const {
        std::string written;
        for (const TToken& token : fOperation)
            written += token.getRawValue();
        return written;
    }

    // A page may spell out the letters of what it draws from here up to EMC.
    std::string WithSpelledStandIns() {
        std::string written;
        bool isSpelled = false;
        for (const TToken& token : fOperation) {
            if (isSpelled && IsText(token)) {
                fSpelled = TextOf(TObject::newString(token.getValue()));
                written += NewText(WithStandIns(fSpelled)).unparseBinary();
            } else {
                written += token.getRawValue();
            }
            if (token.getType() != QPDFTokenizer::tt_space)
                isSpelled = token.getValue() == "/ActualText";
        }
        return written;
    }

    // The engine returns the letters of each text in the order in which they are drawn, but the texts in the
    // order in which they are seen. So a text is divided where it jumps, and a word in mirror writing at each
    // letter.
    std::string Divided() const {
        constexpr double Jump = 200; // in thousandths of the font's size
        constexpr const char* Division = "] TJ [";
        std::string written;
        for (const TToken& token : fOperation) {
            const QString mirrored = fIsMirrored && IsText(token) ? MirroredWord(token) : QString();
            for (const QChar letter : mirrored)
                written += '<' +
                           QByteArray::number(letter.unicode(), 16).rightJustified(4, '0').toStdString() +
                           '>' + Division;
            if (IsNumber(token) && std::abs(ToNumber(token)) > Jump)
                written += Division;
            if (mirrored.isEmpty())
                written += token.getRawValue();
        }
        return written;
    }

    // Programs for scans write the letters themselves, and draw Hebrew and Arabic words in mirror writing.
    static QString MirroredWord(const TToken& text) {
        const QString word = TextOf(TObject::newString("\xFE\xFF" + text.getValue()));
        return std::ranges::any_of(word, IsFromRight) ? word.trimmed() : QString();
    }

    // The engine leaves out a blank or joiner that is drawn alone, and doesn't see that a narrow gap
    // separates two words. So the blank is also spelled out for the shape 0, which is visible in most fonts.
    // Behind letters that are spelled out, the engine sees it anyway.
    std::string ToldBlank() const {
        const auto text = std::ranges::find_if(fOperation, IsText);
        const bool isBlank =
            fBlank != 0 && text != fOperation.end() &&
            QByteArray::fromStdString(text->getValue()).toHex().toUShort(nullptr, 16) == fBlank;
        if (!isBlank || fLast == "EMC" || !(fSpelled == Joiner || (fMakesLevel && fSpelled.isEmpty())))
            return {};
        return ' ' + SpelledOut(fSpelled.isEmpty() ? QStringLiteral(" ") : fSpelled) + "1 Tz <" +
               std::string(2 * text->getValue().size(), '0') + "> Tj " +
               QByteArray::number(fStretch, 'f', 5).toStdString() + " Tz EMC ";
    }

    // Browsers spell out a letter and its dots or vowel marks together, but draw them one by one at different
    // heights. The engine takes such a mark for a word or line of its own. So only the letter is drawn, which
    // comes last.
    void WriteLastShape(const std::string& name, const std::string& operation) {
        if (name == "Tj") {
            write(std::exchange(fBehindShape, {}));
            fShape = operation;
        } else {
            fBehindShape += operation;
        }
        if (name == "EMC")
            write(std::exchange(fShape, {}) + std::exchange(fBehindShape, {}));
    }

    ushort BlankOfFont() const {
        const auto isName = [](const TToken& token) { return token.getType() == QPDFTokenizer::tt_name; };
        const auto font = std::ranges::find_if(fOperation, isName);
        if (font == fOperation.end())
            return 0;
        const auto blank = fBlanks.find(Key(Key(fFonts, font->getValue()), "/ToUnicode").getObjGen());
        return blank == fBlanks.end() ? 0 : blank->second;
    }

    const TObject fFonts;
    const TBlanks& fBlanks;
    const bool fMakesLevel;
    TLetterLines fLines;
    std::vector<TToken> fOperation; // its operands so far, with the blanks between them
    std::string fLast;              // the operator before
    ushort fBlank = 0;              // its shape in the font, or 0
    double fStretch = 100;          // of letters, in percent
    bool fIsMirrored = false;
    QString fSpelled;                 // what the page spells out for what it draws
    bool fIsLetter = false;           // this is a single letter
    std::string fShape, fBehindShape; // the last shape that is drawn for it, and what stands behind that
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

// Changes the tables of fonts and the contents of forms, which pages share. Returns the blanks of the fonts.
TBlanks ChangeTablesAndForms(QPDF& document) {
    constexpr int64_t MostBytes = 64 << 20; // a small file can hold streams that fill the memory
    TBlanks blanks;
    TLengthCheck length(MostBytes);
    for (TObject object : document.getAllObjects()) {
        TObject table = Key(object, "/ToUnicode");
        const bool isFont = table.isStream();
        TObject stream = isFont ? table : object;
        if (!isFont && !(stream.isStream() && NameOf(Key(stream, "/Subtype")) == "/Form"))
            continue;
        try {
            if (stream.pipeStreamData(&length, 0, qpdf_dl_generalized, true) && length.IsPassed()) {
                const QByteArray bytes = BytesOf(stream);
                const QByteArray changed = isFont ? TableWithStandIns(bytes, blanks[stream.getObjGen()])
                                                  : Filtered(bytes, TObject::newNull(), {}, false).first;
                length.write(nullptr, size_t(changed.size()));
                SetData(stream, changed, TObject::newNull(), TObject::newNull());
            }
        } catch (const std::exception&) { // a damaged or too long stream stays as it is
        }
    }
    return blanks;
}

}

std::vector<QByteArray> UseStandIns(QPDF& document, const TObject& fonts,
                                    const std::vector<QByteArray>& contents) {
    constexpr qsizetype MostLevelBytes = 4 << 20; // a level content may be many times as long
    const TBlanks blanks = ChangeTablesAndForms(document);
    std::vector<QByteArray> level, withRises; // letters on one height, and at their true heights
    for (const QByteArray& content : contents) {
        const auto [changed, hasRises] = Filtered(content, fonts, blanks, false);
        withRises.push_back(changed);
        level.push_back(hasRises && content.size() <= MostLevelBytes
                            ? Filtered(content, fonts, blanks, true).first
                            : changed);
    }
    if (level != withRises)
        level.insert(level.end(), withRises.begin(), withRises.end());
    return level;
}

}
