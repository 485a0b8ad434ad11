// The state that the operators of a page's content have set, as far as it determines positions and the look
// of letters.
#pragma once

#include <initializer_list>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

bool IsOneOf(const QByteArray& name, std::initializer_list<const char*> names);
bool ShowsText(const TPdfOperation& operation);
// Returns the matrix as operands: "1 0 0 1 0 0 ".
QByteArray ToOperands(const QTransform& matrix, int decimals);

// The caller must save the state at `q`, and restore it at `Q`.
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

    void Take(const TPdfOperation& operation);
};

}
