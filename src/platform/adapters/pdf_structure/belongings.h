// What belongs to a document and not to its pages, such as hidden layers, bookmarks and attached files.
#pragma once

#include <map>
#include <vector>

#include "platform/adapters/pdf_structure/page_traces.h"

namespace pixolan {

// Pages that have been copied from one document into another, with everything that was copied with them.
struct TImport {
    struct TPage {
        TObject Original, Copy;
    };

    // `pages` are in the order in which they follow each other in `to`. Their annotations must have been
    // copied already.
    TImport(QPDF& from, TPageTraces& fromTraces, QPDF& to, TPageTraces& toTraces, std::vector<TPage> pages);

    // Returns the copy of a page, an annotation or a field; null when it wasn't copied.
    TObject CopyOf(const TObject& original) const;
    // Copies any object of `From` with all that it refers to, except for pages that weren't copied.
    TObject Bring(TObject original) const;

    QPDF &From, &To;
    TPageTraces &FromTraces, &ToTraces;
    std::vector<TPage> Pages;
    std::map<QPDFObjGen, TObject> Copies;
};

// Copies what belongs to the document of the pages, as far as it concerns them.
void BringBelongings(TImport& import);

}
