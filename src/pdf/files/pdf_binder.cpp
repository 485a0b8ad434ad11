/*
 * Turns a copy of the document with the most wanted pages into the result and brings the pages of
 * the others into it. Pages are finished one after another: fCount tells how many are done, and
 * fToCome mirrors, in order, the pages behind them in fDocument. BringForward fetches a page from
 * there to index fCount, after importing its document's pages if need be, and the adding methods
 * then raise fCount. Whatever inserts, moves or deletes pages must keep fToCome and fCount in step
 * with fDocument.
 */
#include "pdf/files/pdf_binder.h"

#include <algorithm>
#include <set>
#include <utility>

#include "params/io_params.h"
#include "pdf/pxpdf.h"
#include "pdf/pxxPdfiumCore.h"

namespace pixolan {

static std::unique_ptr<IPdfStructure> CopyOf(const TPdfDocument& document) try {
    return document.CopyOfStructure();
} catch (const EPdfError&) {
    return nullptr;
}

TPdfBinder::TPdfBinder(const std::vector<TPdfPageOf>& pages) {
    for (const TPdfPageOf& page : pages)
        fWanted[page.Document].push_back(page.Index);
    std::shared_ptr<TPdfDocument> base;
    // A document that can't be copied is passed over here, however many of its pages are wanted.
    for (const TPdfPageOf& page : pages)
        if (fWanted[page.Document].size() > fWanted[base].size() && Source(page.Document))
            base = page.Document;
    if (!base) {
        fDocument = Engine<IPdfStructureEngine>().Create();
        return;
    }
    fDocument = std::move(fSources[base]);
    const std::vector<int> wantedOfBase = std::exchange(fWanted[base], {});
    std::multiset<int> further(wantedOfBase.begin(), wantedOfBase.end());
    // Goes backwards so that a deletion doesn't shift the pages still to be checked. With pages 2,
    // 0, 2 wanted of four, 3 and 1 are deleted, fToCome becomes 0, 2, and one 2 stays in
    // `further`.
    for (int page = base->PageCount() - 1; page >= 0; --page)
        if (const auto wanted = further.find(page); wanted == further.end()) {
            fDocument->DeletePage(page);
        } else {
            fToCome.push_front({base, page});
            further.erase(wanted);
        }
    for (const int page : further) { // pages that are wanted more than once
        const auto first = std::ranges::find(fToCome, TPdfPageOf{base, page});
        fDocument->ImportPages(*fDocument, {int(first - fToCome.begin())}, int(fToCome.size()));
        fToCome.push_back({base, page});
    }
    // Protection only rises here, from none to protected to needing a password, so the first
    // document of the highest level wins.
    for (const auto& [document, index] : pages)
        if (document->IsProtected() && Source(document) && !fDocument->NeedsPassword() &&
            (!fDocument->IsProtected() || Source(document)->NeedsPassword()))
            fDocument->ProtectAs(*Source(document));
}

TPdfBinder::~TPdfBinder() = default;

IPdfStructure* TPdfBinder::Source(const std::shared_ptr<TPdfDocument>& document) {
    const auto [source, isNew] = fSources.try_emplace(document);
    if (isNew)
        source->second = CopyOf(*document);
    return source->second.get();
}

// Moves the page to the place after the pages that were added. Returns false if it doesn't exist.
bool TPdfBinder::BringForward(const TPdfPageOf& page) {
    // The pages of another document are imported together, with everything that belongs to them.
    if (const std::vector<int> wanted = std::exchange(fWanted[page.Document], {});
        !wanted.empty() && Source(page.Document)) {
        // The list was emptied above, so this happens once per document. The pages land before
        // those of fToCome and must be put at its front too.
        fDocument->ImportPages(*Source(page.Document), wanted, fCount);
        std::vector<TPdfPageOf> added;
        for (const int index : wanted)
            added.push_back({page.Document, index});
        fToCome.insert(fToCome.begin(), added.begin(), added.end());
    }
    const auto found = std::ranges::find(fToCome, page);
    if (found == fToCome.end())
        return false;
    if (const int place = fCount + int(found - fToCome.begin()); place != fCount)
        fDocument->MovePages({place}, fCount);
    fToCome.erase(found);
    return true;
}

bool TPdfBinder::AddPage(const TPdfPageOf& page, int turns) {
    if (!BringForward(page))
        return false;
    if (turns != 0)
        fDocument->SetRotation(fCount, (fDocument->Frame(fCount).Quarters + turns) % 4);
    ++fCount;
    return true;
}

void TPdfBinder::AddPicture(const TPXBitmap& bitmap, const TIOParams& params, TProgressRec& progress,
                            const TPdfPageOf* replaced) {
    const bool isInPlace = replaced && BringForward(*replaced);
    const int index = fCount + isInPlace;
    if (TPXPDFBuilder(*fDocument, -1, {}).AddPageWithImage(bitmap, params, progress, index) < 0)
        return;
    if (isInPlace)
        fDocument->ReplacePage(fCount, index);
    ++fCount;
}

void TPdfBinder::RepeatLastPage() {
    // Needs at least one added page. The copy lands before the pages of fToCome, which stay as
    // they are.
    fDocument->ImportPages(*fDocument, {fCount - 1}, fCount);
    ++fCount;
}

void TPdfBinder::SaveToStream(TStream& stream, const TIOParams& params) {
    TPdfInfo info = PdfInfoOf(params);
    // With a creation date present, the builder enters the current time as ModDate instead.
    info.CreationDate = fDocument->Info().CreationDate;
    TPXPDFBuilder(*fDocument, -1, {}).SaveToStream(stream, info);
}

}
