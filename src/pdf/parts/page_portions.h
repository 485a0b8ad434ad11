// A page's content, cut between its texts, pictures and drawings.
#pragma once

#include <functional>
#include <vector>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

struct TPdfPortion {
    enum TKind : uint8_t { Drawing, Text, Picture };

    TKind Kind = Drawing;
    QByteArray Content = {}; // of a page that shows only this portion
};

// Drawn one over the other, the portions look like the page, except for those that blend with what is below
// them. Successive lines are one text, and strips that fit together are one picture. If a page has nothing to
// cut, or too much, or `goesOn` answers false, it is a single portion.
std::vector<TPdfPortion> CutIntoPortions(IPdfStructure& document, int page,
                                         const std::function<bool()>& goesOn);

}
