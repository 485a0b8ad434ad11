// The state that the operators of a page's content have set, as far as it determines positions and the look
// of letters.
#pragma once

#include <initializer_list>

#include <QMap>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

bool IsOneOf(const QByteArray& name, std::initializer_list<const char*> names);
bool ShowsText(const TPdfOperation& operation);
// Returns the matrix as operands: "1 0 0 1 0 0 ".
QByteArray ToOperands(const QTransform& matrix, int decimals);

struct TPdfContentState {
    QTransform ToUser;
    QByteArray Font;
    double FontSize = 0;
    double Leading = 0;
    double LetterGap = 0, WordGap = 0; // added to the width of each letter, and of each blank
    double Stretch = 1;                // of all widths
    static constexpr int Invisible = 3, FirstClipping = 4;
    int TextMode = 0;
    QRgb Color = 0;
    QTransform Line; // the start of the current line within a text, before `ToUser`
    // The last call of each operator that sets the font, or the places of letters.
    QMap<QByteArray, QByteArray> TextCalls;

    void Take(const TPdfOperation& operation); // doesn't follow `q` and `Q`
};

// Follows the content of a page through its operations.
class TPdfContentReader {
public:
    TPdfContentReader(IPdfStructure& document, int page) : fDocument(document), fPage(page) {}

    void Take(const TPdfOperation& operation);
    const TPdfContentState& State() const { return fStates.back(); }
    const TPdfFontLetters& FontLetters(); // of the current font

private:
    IPdfStructure& fDocument;
    const int fPage;
    std::vector<TPdfContentState> fStates{1}; // those that `q` has saved, and the current one
    QHash<QByteArray, std::optional<TPdfFontLetters>> fFonts;
};

}
