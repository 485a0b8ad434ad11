// How many images are laid out on one page.
#pragma once

#include <optional>
#include <vector>

#include "io/printing/printing_types.h"

namespace pixolan {

// Lengths are inches on paper, and pixels in a bitmap or a file.
struct TPXContactSheet {
    int Columns = 2;
    int Rows = 2;
    double HorizSpace = 0; // between the cells
    double VertSpace = 0;
    TPXPrintMargins Margins = {0, 0, 0, 0};
    bool SelectedOnly = false;                   // counts with a view
    std::optional<std::vector<int>> Images = {}; // these, in place of all or the selected ones
    bool CellBorder = true;
    bool ImageBorder = false;
    bool ShowText = true;
    bool DropShadow = false;
    bool AllowUnreadable = false; // such an image leaves only its captions; else it raises EPXException
    TColor BorderColor = clBlack;
    TColor BackgroundColor = clWhite; // paper is always white
    // "###" in its text stands for the number of the page, from the second on.
    TPXPrintHeading Heading = {};

    int PagesFor(int imageCount) const; // 0 without columns or rows
};

// "a.jpg" for page 0, then "a_2.jpg" and so on.
QString ContactSheetFileName(const QString& fileName, int page);

}
