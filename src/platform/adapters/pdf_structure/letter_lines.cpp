/*
 * Follows the text operators of a page and brings the letters of a line to the height of its first
 * one. Levelling compares the last shape with the letter before, by way of IsOnLine, in units of
 * the font size. Its state lasts from call to call, so operations must come in the order of the
 * content.
 */
#include "platform/adapters/pdf_structure/letter_lines.h"

#include <cmath>

#include <QByteArray>

namespace pixolan {

// Letters that are further apart belong to other lines or columns.
bool TLetterLines::IsOnLine(double size) const {
    if (!std::isnormal(size))
        return false;
    const QPointF step = (fLast.Place - fLetter.Place) / size;
    return std::abs(step.x()) < 2 && step.y() < 0.9 && (fLast.Place.y() - fLetter.Line) / size > -0.7;
}

std::string TLetterLines::Levelling(const std::string& operation, const std::vector<double>& numbers,
                                    bool isSameLetter) {
    if (operation == "Tf" && !numbers.empty()) {
        fSize = numbers.back();
    } else if (operation == "BT") {
        fLast = {};
        fScale = 0;
    }
    const bool isPlace = operation == "Tm" && numbers.size() == 6,
               isStep = (operation == "Td" || operation == "TD") && numbers.size() == 2;
    if (!isPlace && !isStep)
        return {};
    if (!isSameLetter)
        fLetter = fLast;
    double scale = fScale == 0 ? 1 : fScale;
    if (isPlace)
        scale = numbers[1] == 0 ? numbers[3] : NAN; // a turned line stays as it is
    const QPointF move(numbers.end()[-2], numbers.back());
    // After a step, the written text stands at the levelled height. At scale 1, a step up by 3
    // from a line at 700 gives 703 and a missing -3; the step back down gives 697 and 3.
    const double moved = isPlace ? move.y() : fLast.Line + move.y() * scale;
    fLast.Place = isPlace ? move : fLast.Place + move * scale;
    fLast.Line = scale == fScale && IsOnLine(scale * fSize) ? fLetter.Line : fLast.Place.y();
    fScale = scale;
    fHasRises = fHasRises || std::abs(fLast.Line - fLast.Place.y()) > 0.01;
    const double missing = (fLast.Line - moved) / scale;
    return std::isnormal(missing) ? " 0 " + QByteArray::number(missing, 'f', 5).toStdString() + " Td"
                                  : std::string();
}

}
