/*
 * Writes text that readers can find and copy but that paints nothing. Each distinct letter gets a
 * place in one list that all calls of Write share, and this place decides its font and code. Fonts
 * builds the fonts from that list, so it must run after the last Write.
 */
#include "platform/adapters/pdf_structure/unseen_letters.h"

#include <algorithm>
#include <utility>

#include "platform/adapters/pdf_structure/letter_codes.h"

namespace pixolan {

constexpr size_t LettersOfFont = 256;
// Must agree with Fonts, where a width of 500 times the matrix's 0.001 gives 0.5.
constexpr double LetterWidth = 0.5; // of the font's size

QByteArray TUnseenLetters::Write(const std::u32string& letters, QPointF start, double width, double size) {
    // Needs at least one letter and a size above zero. Four letters at size 12 are 24 wide, so a
    // width of 30 gives 1.25, written as 125.00.
    const double stretch = width / (double(letters.size()) * LetterWidth * size);
    // Stretches them by "Tz", as some readers take words with different matrices for different lines.
    QByteArray written = QByteArray::number(100 * stretch, 'f', 2) + " Tz 1 0 0 -1 " +
                         QByteArray::number(start.x(), 'f', 4) + ' ' + QByteArray::number(start.y(), 'f', 4) +
                         " Tm\n";
    for (size_t font = SIZE_MAX; const char32_t letter : letters) {
        size_t index = fLetters.find(letter);
        if (index == fLetters.npos) {
            index = fLetters.size();
            fLetters += letter;
        }
        // Place 300 means font 1 and code 2c. As SIZE_MAX equals no font, the first letter always
        // selects one.
        const size_t last = std::exchange(font, index / LettersOfFont);
        if (font != last)
            written += (last == SIZE_MAX ? "" : "> Tj\n") + FontName(font) + ' ' + QByteArray::number(size) +
                       " Tf <";
        written += QByteArray::number(index % LettersOfFont, 16).rightJustified(2, '0');
    }
    return written + "> Tj 100 Tz\n";
}

std::vector<TObject> TUnseenLetters::Fonts(QPDF& document) const {
    std::vector<TObject> fonts;
    for (size_t first = 0; first < fLetters.size(); first += LettersOfFont) {
        TLetterTable letters;
        for (size_t i = first; i < std::min(fLetters.size(), first + LettersOfFont); ++i)
            letters[ushort(i - first)] = QString::fromUcs4(&fLetters[i], 1);
        TObject table = document.newStream();
        SetDeflated(table, LetterCodes(letters, 1));
        TObject font = document.makeIndirectObject(TObject::parse(
            "<< /Type /Font /Subtype /Type3 /FontBBox [0 -250 500 750] /FontMatrix [0.001 0 0 0.001 0 0]"
            " /Resources << >> /FirstChar 0 /LastChar 255 /Widths [" +
            QByteArray("500 ").repeated(LettersOfFont).toStdString() +
            "] /Encoding << /Type /Encoding /Differences [0 " +
            QByteArray("/Unseen ").repeated(LettersOfFont).toStdString() + "] >> >>"));
        // Declares only a width and a box and paints nothing, so all codes can share it.
        const TObject nothing = document.newStream("500 0 0 -250 500 750 d1");
        font.replaceKey("/CharProcs", TObject::newDictionary({{"/Unseen", nothing}}));
        font.replaceKey("/ToUnicode", table);
        fonts.push_back(font);
    }
    return fonts;
}

}
