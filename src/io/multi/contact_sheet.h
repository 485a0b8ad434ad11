// How several images are laid out on one page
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
    bool SelectedOnly = false;                   // ignored without a view
    std::optional<std::vector<int>> Images = {}; // used instead of all or the selected images
    bool CellBorder = true;
    bool ImageBorder = false;
    bool ShowText = true;
    bool DropShadow = false;
    // An unreadable image leaves only its captions, instead of raising EPXException.
    bool AllowUnreadable = false;
    TColor BorderColor = clBlack;
    TColor BackgroundColor = clWhite; // paper is always white
    // "###" in the text is replaced by the number of the page, from the second page on.
    TPXPrintHeading Heading = {};

    int PagesFor(int imageCount) const; // 0 without columns or rows
};

// Returns "a.jpg" for page 0, then "a_2.jpg" and so on.
QString ContactSheetFileName(const QString& fileName, int page);

}
