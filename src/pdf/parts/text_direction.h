// Which way the lines of a PDF page run.
#pragma once

#include <array>

#include <QByteArray>
#include <QRectF>
#include <QTransform>

namespace pixolan {

class IPdfStructure;

// The text of a page is read from a copy on which all lines are upright. The lines of each direction have an
// area of their own there, one below the other.
struct TTextAreas {
    std::array<QTransform, 4> FromUser = {}; // to user space of the copy; first that of most lines
    double Height = 0;                       // of each area; 0 if there is only one

    // Returns the transform with which the area around a place of the copy was made.
    const QTransform& Around(const QRectF& place) const;
};

struct TUprightText {
    TTextAreas Areas = {};
    bool IsNeeded = false;   // as a line is turned in the file, or many figures slow down reading
    QByteArray Content = {}; // of the page, to be drawn in the first area
};
TUprightText MakeUpright(IPdfStructure& document, int page);

}
