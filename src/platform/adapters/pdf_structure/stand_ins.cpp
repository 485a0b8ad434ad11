#include "platform/adapters/pdf_structure/stand_ins.h"

#include <algorithm>

#include "platform/adapters/pdf_structure/letter_codes.h"

#include <qpdf/Pl_QPDFTokenizer.hh>

namespace pixolan {

namespace {

std::string Digits(uint value, size_t bytes) {
    return QByteArray::number(value, 16).rightJustified(qsizetype(2 * bytes), '0').toStdString();
}

uint Number(const std::string& bytes) {
    uint number = 0;
    for (const char byte : bytes)
        number = number << 8 | uchar(byte);
    return number;
}

// A font has a table with the letters of its shapes, and the content of a page may spell out some letters.
class TStandIns final : public TObject::TokenFilter {
public:
    void handleToken(const QPDFTokenizer::Token& token) override {
        const auto kind = token.getType();
        const std::string& value = token.getValue();
        if (kind == QPDFTokenizer::tt_space || kind == QPDFTokenizer::tt_comment)
            return writeToken(token);
        const bool isName = kind == QPDFTokenizer::tt_name, isText = kind == QPDFTokenizer::tt_string;
        const bool isSpelledOut = std::exchange(fSpellsOut, isName && value == "/ActualText");
        if (isText && isSpelledOut && value.starts_with("\xFE\xFF")) // in UTF-16, like all Hebrew
            return write(WithStandIns(value));
        if (isText && fShapesBefore > 0)
            return ReadInTable(value);
        if (isName && value.substr(1) == OwnTable)
            fIsAsSeen = true;
        if (kind == QPDFTokenizer::tt_word) {
            fShapesBefore = value == "beginbfchar" ? 1 : value == "beginbfrange" ? 2 : 0;
            fIsTable = fIsTable || fShapesBefore > 0;
        }
        fIsInList = kind == QPDFTokenizer::tt_array_open;
        WriteShapes();
        writeToken(token);
    }

    // Readers only take the letters that a page spells out if the font has one of them. So it gets all
    // stand-ins, for shapes that it doesn't have.
    void handleEOF() override {
        if (!fIsTable)
            return;
        write("\n1 beginbfrange\n");
        WriteRange(2, 0xF590, 0xF8FF, 0x590);
        write("endbfrange\n");
    }

private:
    // Each line has one shape, or the first and the last of several, and then either the letters of the first
    // one or a list with those of each.
    void ReadInTable(const std::string& value) {
        if (!fIsInList && fShapes.size() < fShapesBefore)
            return fShapes.push_back(value);
        if (fShapes.size() == 2 && value.size() == 2)
            return WriteRange(fShapes[0].size(), Number(fShapes[0]), Number(fShapes[1]), Number(value));
        WriteShapes();
        write(WithStandIns(value));
    }

    void WriteShapes() {
        for (const std::string& shape : std::exchange(fShapes, {}))
            write('<' + Digits(Number(shape), shape.size()) + '>');
    }

    // Successive shapes have successive letters, and so have their stand-ins within a block. Readers only
    // look at the last byte of a range's end.
    void WriteRange(size_t bytes, uint shape, uint lastShape, uint letter) {
        fShapes.clear();
        while (shape <= lastShape && letter < 0x10000) {
            uint end = 0x10000;
            for (const auto& [first, behind] : BlocksFromRight)
                for (const uint edge : {first, behind})
                    if (edge > letter)
                        end = std::min(end, edge);
            if (IsWrittenFromRight(char16_t(letter)))
                end = std::min(end, letter + 0x100 - shape % 0x100);
            const uint last = std::min(lastShape, shape + (end - letter) - 1);
            write('<' + Digits(shape, bytes) + "> <" + Digits(last, bytes) + "> <" +
                  Digits(StandInFor(char16_t(letter)), 2) + ">\n");
            shape = last + 1;
            letter = end;
        }
    }

    // Readers tell shapes from left to right, so the letters of one shape are put in this order, too.
    std::string WithStandIns(const std::string& told) const {
        std::u16string letters;
        for (size_t i = 0; i + 1 < told.size(); i += 2)
            letters += char16_t(Number(told.substr(i, 2)));
        const auto isFromRight = [](char16_t c) { return IsWrittenFromRight(c) || c == u' '; };
        for (auto start = letters.begin(), end = start; end != letters.end(); start = end) {
            start = std::find_if(start, letters.end(), isFromRight);
            end = std::find_if_not(start, letters.end(), isFromRight);
            if (!fIsAsSeen)
                std::reverse(start, end);
        }
        std::string digits;
        for (const char16_t letter : letters)
            digits += Digits(StandInFor(letter), 2);
        return '<' + digits + '>';
    }

    bool fIsAsSeen = false;  // whether the letters of one shape come from left to right already
    bool fSpellsOut = false; // whether the page spells out the next string
    bool fIsTable = false;
    size_t fShapesBefore = 0;         // how many shapes begin each line of the table
    std::vector<std::string> fShapes; // those of this line that aren't written yet
    bool fIsInList = false;
};

}

void UseStandIns(QPDF& document) {
    constexpr int64_t MostBytes = 64 << 20; // a small file can hold streams that fill the memory
    TLengthCheck length(MostBytes);
    for (TObject object : document.getAllObjects()) {
        if (!object.isStream() || NameOf(Key(object, "/Subtype")) == "/Image")
            continue;
        TBytesPipeline content;
        bool isUnpacked = false;
        try {
            object.pipeStreamData(&length, &isUnpacked, 0, qpdf_dl_generalized, true);
        } catch (const std::length_error&) { // the library only catches it for streams in a file
        }
        if (!length.IsPassed())
            return;
        if (!isUnpacked || !object.pipeStreamData(&content, 0, qpdf_dl_generalized, true) ||
            !(content.Bytes.contains("beginbf") || content.Bytes.contains("/ActualText")))
            continue;
        TStandIns standIns;
        TBytesPipeline changed;
        Pl_QPDFTokenizer tokens("letters", &standIns, &changed);
        tokens.write(reinterpret_cast<const unsigned char*>(content.Bytes.constData()),
                     size_t(content.Bytes.size()));
        tokens.finish();
        SetData(object, changed.Bytes, TObject::newNull(), TObject::newNull());
    }
}

}
