// How far letters on a PDF page reach.
#pragma once

#include <QTransform>
#include <QtEndian>

#include "pdf/parts/content_state.h"

namespace pixolan {

// Letters that are shown one after another from one place.
struct TShownLetters {
    QTransform Baseline = {};
    double Width = 0; // up to the place of the next letter
    double End = 0;   // of the last letter
    bool EndWithBlank = false, AreBlank = true;

    void Add(const TPdfOperation& operation, const TPdfContentState& state, const TPdfFontLetters& font) {
        double width = -operation.Tightening * state.FontSize / 1000;
        for (qsizetype i = 0; i + font.Bytes <= operation.Text.size(); i += font.Bytes) {
            const char* code = operation.Text.constData() + i;
            const ushort letter = font.Bytes == 1 ? uchar(*code) : qFromBigEndian<ushort>(code);
            width += font.WidthOf(letter) * state.FontSize / 1000 + state.LetterGap;
            if (font.Bytes == 1 && letter == ' ')
                width += state.WordGap;
            EndWithBlank = letter == font.Blank;
            AreBlank = AreBlank && EndWithBlank;
        }
        Width += width * state.Stretch;
        End = Width - state.LetterGap * state.Stretch;
    }
};

}
