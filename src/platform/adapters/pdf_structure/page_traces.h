// What a document says of its pages outside them: bookmarks, links, fields, texts that are read aloud,
// pictures that several pages share. Of a page that has gone nothing of it stays.
#pragma once

#include <memory>
#include <set>

#include "platform/adapters/pdf_structure/pdf_objects.h"

#include <qpdf/QPDFOutlineDocumentHelper.hh>

namespace pixolan {

class TPageTraces {
public:
    explicit TPageTraces(QPDF& pdf) : fPdf(pdf) {}

    // Where a link or a bookmark leads. Null when that is no page.
    TObject TargetOf(const TObject& link);

    void PageHasCome(const TObject& page) { fImportedPages.insert(page.getObjGen()); }
    // Both are called while the page is still there, and as it was.
    void PageWillGo(const TObject& page);
    void PageWillChange(const TObject& page);

    // Before the document is written.
    void CleanUp();

private:
    void LoseContent(TObject page);
    int PruneBookmarks(TObject parent, std::set<QPDFObjGen>& seen, int depth = 0);
    void ForgetPages();
    void DropUnusedResources();
    void DropUnseenAnnotations();

    QPDF& fPdf;
    std::unique_ptr<QPDFOutlineDocumentHelper> fOutline; // knows the names of places
    std::set<QPDFObjGen> fLostPages, fRedrawnPages, fImportedPages;
    std::set<QPDFObjGen> fLostAnnotations, fLostResources;
};

}
