// Puts the pages of several documents, and new ones, behind each other.
#pragma once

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
};

// What belongs to no single page, such as bookmarks and attached files, comes from the document that most of
// the pages are from. The whole is protected as the most secret of them. Among equals the first one counts.
class TPdfBinder {
public:
    // All pages that will come, also those that pictures take the place of.
    explicit TPdfBinder(const std::vector<TPdfPageOf>& pages);
    ~TPdfBinder();

    // `turns` are quarters, clockwise. False for a page of a damaged document, which can only be drawn.
    bool AddPage(const TPdfPageOf& page, int turns = 0);
    // What leads to the page that the picture replaces, if there is one, leads to the picture.
    void AddPicture(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress,
                    const TPdfPageOf* replaced = nullptr);
    void RepeatLastPage();
    void DropAttachments() { fDocument->DropAttachments(); }
    // With the texts of the parameters.
    void SaveToStream(TStream& stream, const TIOParams& params);

private:
    IPdfStructure* Source(const std::shared_ptr<TPdfDocument>& document);
    bool BringForward(const TPdfPageOf& page);

    // Null for the damaged ones. Pages are taken from them until the end.
    std::map<std::shared_ptr<TPdfDocument>, std::unique_ptr<IPdfStructure>> fSources;
    std::unique_ptr<IPdfStructure> fDocument;
    std::shared_ptr<TPdfDocument> fBase; // whose pages `fDocument` has from the beginning
    std::vector<int> fToCome;            // of those, behind the ones that have come
    int fCount = 0;
};

}
