// Where a picture lies on the paper, and which part of it each page of a poster shows. Lengths are inches.
#pragma once

#include <optional>

#include <QSizeF>

#include "io/printing/printing_types.h"

namespace pixolan {

struct TPXPicturePlacement {
    TPXPrintRectangle Area;    // of each page, within the margins and below the heading
    TPXPrintRectangle Picture; // on the first page; that of a poster goes on over the others
    int Across = 1;
    int Down = 1;

    int PageCount() const { return Across * Down; }
    // The whole picture as it lies under a page, which shows what falls into `Area`. Pages count row by row.
    TPXPrintRectangle PictureOnPage(int page) const;
};

// `picture`: its size by its own resolution. Nothing when the margins use up the page, or the size that is
// asked for is none.
std::optional<TPXPicturePlacement> LayOutPicture(QSizeF picture, double pageWidth, double pageHeight,
                                                 double headingHeight, const TPXPrintLayout& layout,
                                                 bool maintainAR);

}
