// What the operators of a page's content have set, as far as it decides where things lie and what letters
// look like.
#pragma once

#include <initializer_list>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

bool IsOneOf(const QByteArray& name, std::initializer_list<const char*> names);
bool ShowsText(const TPdfOperation& operation);
// As operands: "1 0 0 1 0 0 ".
QByteArray ToOperands(const QTransform& matrix, int decimals);

// `q` saves it, and `Q` brings it back: that is the caller's.
struct TPdfContentState {
    QTransform ToUser;
    QByteArray Font;
    double FontSize = 0;
    double Leading = 0;
    static constexpr int Invisible = 3, FirstClipping = 4;
    int TextMode = 0;
    QRgb Color = 0;
    QTransform Line; // within a text: where its current line begins, before `ToUser`

    void Take(const TPdfOperation& operation);
};

}
