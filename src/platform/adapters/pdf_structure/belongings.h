// What hangs on a document and not on its pages, such as layers that are hidden, bookmarks and attached
// files.
#pragma once

#include <map>
#include <vector>

#include "platform/adapters/pdf_structure/page_traces.h"

namespace pixolan {

// Pages that have been copied from one document into another, with all that was copied along.
struct TImport {
    struct TPage {
        TObject Original, Copy;
    };

    // In the order of the pages in `To`, where they stand together. Their annotations have come too.
    TImport(QPDF& from, TPageTraces& fromTraces, QPDF& to, TPageTraces& toTraces, std::vector<TPage> pages);

    // Of a page, an annotation or a field. Null for one that hasn't come.
    TObject CopyOf(const TObject& original) const;
    // Any object of `From` with all that it refers to, except for pages that haven't come.
    TObject Bring(TObject original) const;

    QPDF &From, &To;
    TPageTraces &FromTraces, &ToTraces;
    std::vector<TPage> Pages;
    std::map<QPDFObjGen, TObject> Copies;
};

// Asks for each thing that belongs to the document of the pages what becomes of it.
void BringBelongings(TImport& import);

}
