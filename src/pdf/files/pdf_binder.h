// Joins pages of several documents, and new ones, into one document.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "platform/engines/pdf_engine.h"

namespace pixolan {

class TIOParams;
class TPdfDocument;
class TPXBitmap;
class TStream;
struct TProgressRec;

struct TPdfPageOf {
    std::shared_ptr<TPdfDocument> Document;
    int Index = 0;

    friend bool operator==(const TPdfPageOf&, const TPdfPageOf&) = default;
};

// Contents that belong to no single page, such as bookmarks and attached files, are taken over with the
// pages. The metadata and the like come from the document with most of the pages, and the protection from the
// most protected one. Among equals, the first one counts.
class TPdfBinder {
public:
    // `pages` lists all pages that will be added, as often as they will be added, including those that
    // pictures replace.
    explicit TPdfBinder(const std::vector<TPdfPageOf>& pages);
    ~TPdfBinder();

    // `turns` are clockwise quarter turns. Returns false for a page of a damaged document, which can only be
    // added as a picture.
    bool AddPage(const TPdfPageOf& page, int turns = 0);
    // If the picture replaces a page, links to that page lead to the picture.
    void AddPicture(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress,
                    const TPdfPageOf* replaced = nullptr);
    void RepeatLastPage();
    void DropAttachments() { fDocument->DropAttachments(); }
    // Takes the texts of the document from the parameters.
    void SaveToStream(TStream& stream, const TIOParams& params);

private:
    IPdfStructure* Source(const std::shared_ptr<TPdfDocument>& document);
    bool BringForward(const TPdfPageOf& page);

    // Null for damaged documents, and for the one that has become `fDocument`. The others must be kept until
    // the end, as pages are taken from them.
    std::map<std::shared_ptr<TPdfDocument>, std::unique_ptr<IPdfStructure>> fSources;
    std::map<std::shared_ptr<TPdfDocument>, std::vector<int>> fWanted; // pages that `fDocument` lacks so far
    std::unique_ptr<IPdfStructure> fDocument;
    std::deque<TPdfPageOf> fToCome; // the pages of `fDocument` after those that were added
    int fCount = 0;
};

}
