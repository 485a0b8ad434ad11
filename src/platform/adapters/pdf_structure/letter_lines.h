// The lines of a PDF page, as its content draws them letter by letter.
#pragma once

#include <string>
#include <vector>

#include <QPointF>

namespace pixolan {

// Finds the line of each letter. In some scripts the letters of a word stand at different heights, which the
// engine takes for lines of their own.
class TLetterLines {
public:
    // Takes the next operation of the content. If it moves to a letter of a line that has begun, returns an
    // operation that moves on to the height of the line's first letter. The caller writes all of these or
    // none. `isSameLetter` says that the next shape belongs to the letter before, as dots do.
    std::string Levelling(const std::string& operation, const std::vector<double>& numbers,
                          bool isSameLetter);

    bool HasRises() const { return fHasRises; } // whether a line has letters at different heights

private:
    bool IsOnLine(double size) const;

    struct TShape {
        QPointF Place = {};
        double Line = 0; // its height
    };
    TShape fLast, fLetter; // the last shape, and the last one of the letter before
    double fScale = 0;     // by which the text's matrix enlarges steps; 0 before the first shape
    double fSize = 0;      // of the font
    bool fHasRises = false;
};

}
