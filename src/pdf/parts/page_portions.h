// A page's content, cut between its texts, pictures and drawings.
#pragma once

#include <vector>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

struct TPdfPortion {
    enum TKind : uint8_t { Drawing, Text, Picture };

    TKind Kind = Drawing;
    QByteArray Content = {}; // of a page that shows this alone
};

// Together, one over the other, they show what the page does, but for what blends with that below it. Lines
// that follow each other are one text, and strips that fit together one picture. A single portion for a page
// that has nothing to cut, or too much.
std::vector<TPdfPortion> CutIntoPortions(IPdfStructure& document, int page);

}
