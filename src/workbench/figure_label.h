// A text whose figures can be copied. A double click selects a whole figure, including its decimals.
#pragma once

#include <QLabel>

namespace pixolan {

// Lets Qt select a word on a double click, then widens that selection both ways while the
// characters still belong to a number.
class TFigureLabel : public QLabel {
public:
    TFigureLabel() {
        setTextFormat(Qt::PlainText);
        setTextInteractionFlags(Qt::TextSelectableByMouse);
    }

protected:
    void mouseDoubleClickEvent(QMouseEvent* event) override {
        QLabel::mouseDoubleClickEvent(event);
        const QString all = text();
        const auto isFigure = [&](qsizetype at) {
            const auto isDigit = [&](qsizetype place) {
                return place >= 0 && place < all.size() && all[place].isDigit();
            };
            // A single character between two digits counts unless it is a letter, so 12.75 stays
            // whole but 3x4 is split. Having both neighbours also keeps the index in range.
            return isDigit(at) || (isDigit(at - 1) && isDigit(at + 1) && !all[at].isLetter());
        };
        qsizetype begin = selectionStart(), end = begin;
        // The start is -1 if nothing is selected; ordinary words keep Qt's selection.
        if (begin < 0 || !isFigure(begin))
            return;
        while (isFigure(begin - 1))
            --begin;
        while (isFigure(end))
            ++end;
        setSelection(int(begin), int(end - begin));
    }
};

}
