// Finds out where a picture lies on the paper, and which part of it each page of a poster shows. Lengths are
// in inches.
#pragma once

#include <optional>

#include <QSizeF>

#include "io/printing/printing_types.h"

namespace pixolan {

struct TPXPicturePlacement {
    TPXPrintRectangle Area;    // of each page, within the margins and below the heading
    TPXPrintRectangle Picture; // on the first page; a poster extends over the others
    int Across = 1;
    int Down = 1;

    int PageCount() const { return Across * Down; }
    // Returns the place of the whole picture relative to a page, which shows the part within `Area`. Pages
    // are counted row by row.
    TPXPrintRectangle PictureOnPage(int page) const;
};

// `picture` is the picture's size at its own resolution. Returns nothing when the margins use up the page, or
// when the wanted size is empty.
std::optional<TPXPicturePlacement> LayOutPicture(QSizeF picture, double pageWidth, double pageHeight,
                                                 double headingHeight, const TPXPrintLayout& layout,
                                                 bool maintainAR);

}
