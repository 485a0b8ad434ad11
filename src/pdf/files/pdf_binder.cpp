#include "pdf/files/pdf_binder.h"

#include <algorithm>
#include <set>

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
    std::map<std::shared_ptr<TPdfDocument>, std::set<int>> wanted;
    for (const TPdfPageOf& page : pages)
        wanted[page.Document].insert(page.Index);
    size_t most = 0;
    for (const TPdfPageOf& page : pages)
        if (const size_t count = wanted[page.Document].size(); count > most && Source(page.Document)) {
            most = count;
            fBase = page.Document;
        }
    if (!fBase) {
        fDocument = Engine<IPdfStructureEngine>().Create();
        return;
    }
    fDocument = CopyOf(*fBase);
    fToCome.assign(wanted[fBase].begin(), wanted[fBase].end());
    for (int page = fBase->PageCount() - 1; page >= 0; --page)
        if (!wanted[fBase].contains(page))
            fDocument->DeletePage(page);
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

// Behind those that have come. False when it isn't there, or has come.
bool TPdfBinder::BringForward(const TPdfPageOf& page) {
    const auto found = std::ranges::lower_bound(fToCome, page.Index);
    if (page.Document != fBase || found == fToCome.end() || *found != page.Index)
        return false;
    if (const int place = fCount + int(found - fToCome.begin()); place != fCount)
        fDocument->MovePages({place}, fCount);
    fToCome.erase(found);
    return true;
}

bool TPdfBinder::AddPage(const TPdfPageOf& page, int turns) {
    if (!BringForward(page)) {
        IPdfStructure* source = Source(page.Document);
        if (!source)
            return false;
        fDocument->ImportPages(*source, {page.Index}, fCount);
    }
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
    fDocument->ImportPages(*fDocument, {fCount - 1}, fCount);
    ++fCount;
}

void TPdfBinder::SaveToStream(TStream& stream, const TIOParams& params) {
    TPdfInfo info = PdfInfoOf(params);
    info.CreationDate = fDocument->Info().CreationDate;
    TPXPDFBuilder(*fDocument, -1, {}).SaveToStream(stream, info);
}

}
