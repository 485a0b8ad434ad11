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

    friend bool operator==(const TPdfPageOf&, const TPdfPageOf&) = default;
};

// What belongs to no single page, such as bookmarks and attached files, comes with the pages. The new
// document is the one that most of them are from, as to its metadata and the like, and protected as the most
// secret one. Among equals the first one counts.
class TPdfBinder {
public:
    // All pages that will come, as often as they will, also those that pictures take the place of.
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
    std::map<std::shared_ptr<TPdfDocument>, std::vector<int>> fWanted; // that `fDocument` hasn't got yet
    std::unique_ptr<IPdfStructure> fDocument;
    std::vector<TPdfPageOf> fToCome; // its pages behind those that have come
    int fCount = 0;
};

}
