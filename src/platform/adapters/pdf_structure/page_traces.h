// Traces of a page in the rest of its document: bookmarks, links, fields, texts that are read aloud, pictures
// that several pages share. When a page is removed, its traces go too.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "platform/adapters/pdf_structure/tags.h"

#include <qpdf/QPDFOutlineDocumentHelper.hh>

namespace pixolan {

// Replaces the bookmarks below `parent`. The old count of `parent` only says whether it is open.
void SetBookmarks(TObject parent, std::vector<TObject> bookmarks);

class TPageTraces {
public:
    explicit TPageTraces(QPDF& pdf) : fPdf(pdf) {}

    // Returns the page that a link or a bookmark leads to; null when there is none.
    TObject TargetOf(const TObject& link);

    // `original` is the page or the link in the document of `source`. Links between copied pages lead to the
    // copies, whichever of the two pages comes first.
    void PageHasCome(const TObject& page, TPageTraces& source, const TObject& original);
    void LinkHasCome(TObject link, TPageTraces& source, const TObject& original);
    // Both methods must be called before the page is removed or changed.
    void PageWillGo(const TObject& page);
    void PageWillChange(const TObject& page);
    // Must be called before a part of the page changes. `WithoutSpokenTexts` removes the texts that are read
    // aloud for it.
    void TextWillChange(TObject page);

    // Must be called before the document is written.
    void CleanUp();

private:
    // Returns the page and the numbers that name a part of it.
    std::vector<TObject> PlaceOf(const TObject& link);
    void LoseContent(TObject page);
    void PruneBookmarks(TObject parent, std::set<QPDFObjGen>& seen, int depth = 0);
    void DropCopies();
    void ForgetPages();
    void DropUnusedResources();
    void DropUnseenAnnotations();

    QPDF& fPdf;
    std::unique_ptr<QPDFOutlineDocumentHelper> fOutline; // knows the names of link targets
    std::set<QPDFObjGen> fLostPages, fImportedPages;
    TPieces fRedrawnPages;                                       // always whole pages
    using TOriginal = std::pair<unsigned long long, QPDFObjGen>; // the document's number, and the page there
    std::map<TOriginal, TObject> fCopies;
    struct TOpenLink {
        TObject Link;
        std::vector<TObject> Place; // in the document from which the link comes
    };
    std::multimap<TOriginal, TOpenLink> fOpenLinks; // to pages that haven't been copied yet
    std::set<QPDFObjGen> fLostAnnotations, fLostResources;
};

}
