// What a document says of its pages outside them: bookmarks, links, fields, texts that are read aloud,
// pictures that several pages share. Of a page that has gone nothing of it stays.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "platform/adapters/pdf_structure/tags.h"

#include <qpdf/QPDFOutlineDocumentHelper.hh>

namespace pixolan {

// Puts these, and no others, below `parent`. Its count only says whether it is open.
void SetBookmarks(TObject parent, std::vector<TObject> bookmarks);

class TPageTraces {
public:
    explicit TPageTraces(QPDF& pdf) : fPdf(pdf) {}

    // Where a link or a bookmark leads. Null when that is no page.
    TObject TargetOf(const TObject& link);

    // `original` is the page, or what leads to one, in the document of `source`. Links between pages that
    // come from there lead to the copies, whichever comes first.
    void PageHasCome(const TObject& page, TPageTraces& source, const TObject& original);
    void LinkHasCome(TObject link, TPageTraces& source, const TObject& original);
    // Both are called while the page is still there, and as it was.
    void PageWillGo(const TObject& page);
    void PageWillChange(const TObject& page);
    // Only something of it. What is read aloud in its place is the business of `WithoutSpokenTexts`.
    void TextWillChange(TObject page);

    // Before the document is written.
    void CleanUp();

private:
    // The page, and which part of it.
    std::vector<TObject> PlaceOf(const TObject& link);
    void LoseContent(TObject page);
    void PruneBookmarks(TObject parent, std::set<QPDFObjGen>& seen, int depth = 0);
    void DropCopies();
    void ForgetPages();
    void DropUnusedResources();
    void DropUnseenAnnotations();

    QPDF& fPdf;
    std::unique_ptr<QPDFOutlineDocumentHelper> fOutline; // knows the names of places
    std::set<QPDFObjGen> fLostPages, fImportedPages;
    TPieces fRedrawnPages;                                       // as a whole
    using TOriginal = std::pair<unsigned long long, QPDFObjGen>; // the document's number, and the page there
    std::map<TOriginal, TObject> fCopies;
    struct TOpenLink {
        TObject Link;
        std::vector<TObject> Place; // in the document that it comes from
    };
    std::multimap<TOriginal, TOpenLink> fOpenLinks; // to pages that haven't come yet
    std::set<QPDFObjGen> fLostAnnotations, fLostResources;
};

}
