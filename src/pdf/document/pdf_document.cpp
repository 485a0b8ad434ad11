// The engine that displays pages can't change them. Changes are made in the structure, which is then written
// to memory and displayed again.
#include "pdf/pxxPdfiumCore.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <numeric>

#include <QTemporaryFile>
#include <QThreadPool>

#include "codecs/guard.h"
#include "foundation/desktop/passwords.h"
#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "params/io_params.h"
#include "pdf/document/form_text.h"
#include "pdf/document/page_space.h"
#include "pdf/parts/text_direction.h"
#include "pdf/pxpdf.h"
#include "platform/events.h"
#include "platform/files/files.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// The user is asked up to three times, after a first attempt with the given or known password.
constexpr int MostPasswordRequests = 3;

// The engine draws form fields only if they are part of the pages.
QByteArray WithFormOnPages(const QByteArray& bytes, IPdfStructure& structure) try {
    // The form is drawn into the bytes for display only. The caller's own bytes keep their fields.
    return structure.HasForm() ? structure.WriteFlattened(PaintFormTexts) : bytes;
} catch (const EPdfError&) {
    return bytes; // the pages are shown without a damaged form
}

// Thrown mainly where the two engines count different numbers of pages, so that an index could
// mean different pages to them.
EPdfError DamagedPages() {
    return EPdfError(QStringLiteral("The pages of the PDF document are damaged"));
}

// A long document is kept on the disk, to leave the memory for pictures. `file` then holds the returned
// bytes.
QByteArray ReadDocument(TStream& stream, std::unique_ptr<QFile>& file) {
    constexpr int64_t Long = 1 << 20, Piece = 1 << 20;
    const int64_t start = stream.Position(), size = BytesLeft(stream);
    // Below 1 MiB the bytes stay in memory, and `file` stays empty.
    if (size < Long)
        return stream.ReadBytes(size);
    auto copy = std::make_unique<QTemporaryFile>();
    // If the file can't be opened, or its handle is above the limit, the document is read into
    // memory below.
    bool isWhole = copy->open() && copy->handle() <= MostKeptHandle;
    // For 2.5 MiB the pieces are 1, 1 and 0.5 MiB. `left` then falls below 0, which ends the loop.
    for (int64_t left = size; isWhole && left > 0; left -= Piece) {
        const QByteArray piece = stream.ReadBytes(std::min(left, Piece));
        isWhole = piece.size() == std::min(left, Piece) && copy->write(piece) == piece.size();
    }
    // `QFile` buffers what is written, so without the flush the mapping could lack the last bytes.
    const uchar* bytes = isWhole && copy->flush() ? copy->map(0, size) : nullptr;
    if (bytes) {
        file = std::move(copy);
        // This array doesn't own its bytes. They are valid only as long as `file` keeps the
        // mapping.
        return QByteArray::fromRawData(reinterpret_cast<const char*>(bytes), size);
    }
    // The attempt above may have consumed a part of the stream.
    stream.SetPosition(start);
    return stream.ReadBytes(size);
}

// Takes a copy, as sorting must not change the caller's order. An empty list gives false, and so
// does a repeated page.
bool AreDifferentPages(std::vector<int> pages, int count) {
    std::ranges::sort(pages);
    return !pages.empty() && pages.front() >= 0 && pages.back() < count &&
           std::ranges::adjacent_find(pages) == pages.end();
}

}

bool PDFiumAvailable(bool useExeFolder, bool raiseError) {
    return LoadPlugIn(pxpiPDFium, PlugInFolder(useExeFolder), raiseError);
}

void PreparePdfEngines() {
    // Runs on another thread, so the caller doesn't wait. The structure engine is tried only if
    // the display engine is available.
    QThreadPool::globalInstance()->start([] {
        if (IsEngineAvailable<IPdfDisplayEngine>())
            IsEngineAvailable<IPdfStructureEngine>();
    });
}

bool IsPdfStream(TStream& stream) {
    // The plug-in is asked for only if the first five bytes fit.
    return PeekStream(stream, false, [&] { return stream.ReadBytes(5) == "%PDF-"; }) &&
           PXGlobalSettings().PlugInAvailable({pxpiPDFium});
}

std::optional<std::vector<int>> ParsePdfPageRange(const QString& range, int pageCount) {
    std::vector<int> pages;
    // A blank range means all pages. For a document without pages this gives "1-0", which is
    // refused below.
    const QString text = range.trimmed().isEmpty() ? QStringLiteral("1-%1").arg(pageCount) : range;
    for (const QString& item : text.split(',')) {
        const QStringList ends = item.split('-');
        // `toInt` gives 0 for what isn't a number, so "a", "-3" and "3-" are refused by the
        // comparisons below. A single number is both first and last.
        const int first = ends.front().toInt(), last = ends.back().toInt();
        if (ends.size() > 2 || first < 1 || last < first || last > pageCount)
            return std::nullopt;
        // The result counts from 0 and keeps order and repetitions: "2-4,1" gives 1, 2, 3, 0.
        for (int number = first; number <= last; ++number)
            pages.push_back(number - 1);
    }
    return pages;
}

// The passwords of open documents. With them the same files can be read again, for example for thumbnails,
// without asking the user.
class TPdfDocument::TKnownPassword {
public:
    TKnownPassword(const QString& fileName, const QString& password)
        : fFileName(fileName), fPassword(password) {
        const std::lock_guard guard(gLock);
        // The list holds the address of this object, which the destructor takes out again.
        gKnown.push_back(this);
    }
    ~TKnownPassword() {
        const std::lock_guard guard(gLock);
        std::erase(gKnown, this);
    }
    // A copy would not be in the list.
    TKnownPassword(const TKnownPassword&) = delete;
    TKnownPassword& operator=(const TKnownPassword&) = delete;

    static QString Of(const QString& fileName) {
        const std::lock_guard guard(gLock);
        const auto known = std::ranges::find(gKnown, fileName, &TKnownPassword::fFileName);
        // Documents without a file name are registered under an empty one, and must not lend their
        // passwords to each other. If a file is open twice, the entry registered first answers.
        return fileName.isEmpty() || known == gKnown.end() ? QString() : (*known)->fPassword;
    }

private:
    const QString fFileName, fPassword;

    // Guards `gKnown`, which all documents share.
    static inline std::mutex gLock;
    static inline std::vector<const TKnownPassword*> gKnown;
};

TPdfDocument::TPdfDocument() = default;
// Defined here, where `TKnownPassword` is complete, as destroying its `unique_ptr` requires.
TPdfDocument::~TPdfDocument() = default;

// Opening and saving

void TPdfDocument::LoadFromStream(TStream& stream, const QString& password, const QString& fileName) {
    // Up to the assignment of `fDisplay` the results are kept in local variables, so that a failed
    // opening leaves the current document as it was.
    std::unique_ptr<QFile> file;
    const QByteArray bytes = ReadDocument(stream, file);
    // A password given by the caller goes before one known from another open document of the same
    // file.
    QString tried = password.isEmpty() ? TKnownPassword::Of(fileName) : password;
    std::unique_ptr<IPdfStructure> structure;
    for (int requests = 0; !structure; ++requests) {
        try {
            structure = Engine<IPdfStructureEngine>().Open(bytes, tried.toUtf8());
        } catch (const EPdfPassword&) {
            const std::optional<QString> next =
                requests < MostPasswordRequests
                    ? AskForPassword(this, fileName, ioPDF, /*wasWrong=*/requests > 0)
                    : std::nullopt;
            // Without an answer, or with the one that has just failed, the engine's exception goes
            // on to the caller.
            if (!next || *next == tried)
                throw;
            tried = *next;
        }
    }
    // read before `Show`, which may write the document without its signature
    const bool isSigned = structure->IsSigned();
    // The two engines repair damaged pages differently. What the user sees is decisive, so a damaged document
    // is opened for showing at once.
    fDisplay = structure->HasWholePageTree() ? nullptr : Show(bytes, *structure, tried);
    fIsSigned = isSigned;
    fHasLostSignature = false;
    fCopyForText.reset();
    fWithForm.reset();
    fStructure = std::move(structure);
    // Replaced before `fFile`, because the previous bytes may lie in the mapping of the previous
    // file.
    fBytes = bytes;
    fFile = std::move(file);
    fPassword = tried;
    fFileName = fileName;
    fKnownPassword = std::make_unique<TKnownPassword>(fileName, tried);
    // Without a display the structure gives the number of pages. `Display` compares the two when
    // it opens one.
    fPages.assign(size_t(fDisplay ? fDisplay->PageCount() : fStructure->PageCount()), {});
    // The pages get new numbers, even if the same file is loaded again.
    fOrder = NewPages(PageCount());
    NotePagesSaved();
}

void TPdfDocument::LoadFromFile(const QString& fileName, const QString& password) {
    TFileStream file(fileName, fmOpenRead);
    LoadFromStream(file, password, fileName);
}

// Leaves `fGoesOn` and `fPatience` as they are, so they also apply to the next document that is
// loaded.
void TPdfDocument::Close() {
    fPages.clear();
    fOrder.clear();
    fOrderInFile.clear();
    fDisplay.reset();
    fCopyForText.reset();
    fWithForm.reset();
    fStructure.reset();
    fBytes.clear();
    // Comes after the displays, structures and bytes, which may still refer to the mapped file.
    fFile.reset();
    fPassword.clear();
    fKnownPassword.reset();
    fFileName.clear();
}

void TPdfDocument::NoteSaved(const QString& fileName) {
    fFileName = fileName;
    // Registers the password under the new name, so that the saved file can also be read again
    // without asking.
    fKnownPassword = std::make_unique<TKnownPassword>(fileName, fPassword);
    fHasLostSignature = false;
    NotePagesSaved();
}

void TPdfDocument::SaveToStream(TStream& stream) const {
    // Throws if there is no page to save.
    Page(0);
    // No writing by the structure is needed here, as `Change` keeps the bytes up to date after
    // each edit.
    stream.WriteBytes(fBytes);
}

std::unique_ptr<TPdfDocument> TPdfDocument::Copy() const {
    auto copy = std::make_unique<TPdfDocument>();
    TMemoryStream stream(fBytes);
    // The copy is opened from the current bytes, including changes that aren't saved, and has
    // engines of its own.
    copy->LoadFromStream(stream, fPassword, fFileName);
    return copy;
}

void TPdfDocument::CopyMetaDataToParams(TIOParams& params) const {
    // Without a document the parameters are emptied, so none remain from an earlier one.
    const TPdfInfo info = Active() ? fStructure->Info() : TPdfInfo();
    params.PDF_Title = info.Title;
    params.PDF_Author = info.Author;
    params.PDF_Subject = info.Subject;
    params.PDF_Keywords = info.Keywords;
    params.PDF_Creator = info.Creator;
    params.PDF_Producer = info.Producer;
    params.PDF_CreateDate = info.CreationDate;
    params.PDF_ModifyDate = info.ModDate;
    params.PDF_FileVersion = Active() ? fStructure->FileVersion() : QString();
}

// Shared by all subjects

std::unique_ptr<IPdfDisplay> TPdfDocument::Show(const QByteArray& bytes, IPdfStructure& structure,
                                                const QString& password) const {
    // Only opens a display and returns it. The callers decide when it replaces the present one, so
    // a failure here costs nothing.
    auto display = Engine<IPdfDisplayEngine>().Open(WithFormOnPages(bytes, structure), password, fGoesOn);
    if (display->PageCount() < 1)
        throw EPdfError(QStringLiteral("The PDF document has no pages"));
    display->SetPatience(fPatience);
    return display;
}

IPdfDisplay& TPdfDocument::Display() const {
    if (!fDisplay) {
        // The display is opened at its first use, and kept only if its number of pages agrees with
        // `fPages`.
        auto display = Show(fBytes, *fStructure, fPassword);
        if (display->PageCount() != PageCount())
            throw DamagedPages();
        fDisplay = std::move(display);
    }
    return *fDisplay;
}

void TPdfDocument::SetGoesOn(std::function<bool()> goesOn) {
    fGoesOn = std::move(goesOn);
    // Displays that are opened later get the function from `fGoesOn`, so none is opened for this.
    for (IPdfDisplay* display : {fDisplay.get(), fCopyForText.get()})
        if (display)
            display->SetGoesOn(fGoesOn);
}

void TPdfDocument::SetPatience(std::optional<int> milliseconds) {
    fPatience = milliseconds;
    for (IPdfDisplay* display : {fDisplay.get(), fCopyForText.get()})
        if (display)
            display->SetPatience(fPatience);
}

void TPdfDocument::Rest() {
    for (IPdfDisplay* display : {fDisplay.get(), fCopyForText.get()})
        if (display)
            display->Rest();
}

TPdfDocument::TPage& TPdfDocument::Page(int page) const {
    // Other methods also call this just for the check, before they pass an index to an engine.
    if (page < 0 || page >= PageCount())
        throw EPXException(FormatTextDot("Index out of bounds (%d)", page));
    return fPages[size_t(page)];
}

// The two engines repair a damaged page tree differently, and a change would then affect the wrong page.
IPdfStructure& TPdfDocument::Structure() const {
    // `fPages` has the count of the display if the page tree was damaged at loading. If the
    // structure counts otherwise, the pages can still be shown, but what needs the structure
    // throws.
    if (!Active() || fStructure->PageCount() != PageCount())
        throw DamagedPages();
    return *fStructure;
}

QTransform TPdfDocument::UserToPage(int page) const {
    Page(page);
    return pixolan::UserToPage(Structure().Frame(page));
}

// The engine mixes up lines that are turned, and lines with Hebrew or Arabic letters among others. So their
// text is read from a copy of the page on which they are neither turned nor written from right to left. The
// copy has no figures, which the engine would read again for each question.
std::pair<IPdfDisplay&, int> TPdfDocument::TextSource(int page) const {
    TPage& known = Page(page);
    // `IsPlain` is the result of an earlier call. Such a page is read from the normal display,
    // without a copy.
    if (known.IsPlain && !known.IsFromRight)
        return {Display(), page};
    // Only one copy is kept, so going back and forth between two such pages writes it again each
    // time.
    if (!fCopyForText || fCopiedPage != page) {
        IPdfStructure* source = &Structure();
        // Tells whether the page can do without a copy if making the text upright fails: it can't
        // if it is turned or has letters from right to left.
        const bool isNeeded = known.IsFromRight || GetPageRotation(page) != 0;
        TUprightText text;
        try {
            text = MakeUpright(*source, page);
        } catch (const EPdfError&) { // the other engine may still be able to read the page
            if (isNeeded)
                throw;
        }
        known.IsPlain = !isNeeded && !text.IsNeeded;
        if (known.IsPlain)
            return {Display(), page};
        if (source->HasForm()) {
            // Kept for further pages until the document is changed or closed.
            if (!fWithForm)
                fWithForm =
                    Engine<IPdfStructureEngine>().Open(WithFormOnPages(fBytes, *source), fPassword.toUtf8());
            source = fWithForm.get();
            // Repeated, because the text of the form fields is now part of the page content.
            text = MakeUpright(*source, page);
        }
        known.Areas = text.Areas;
        const QByteArray copy =
            source->WriteVariants(page, {text.Content}, known.Areas.FromUser[0], known.IsFromRight);
        fCopyForText.reset(); // so that its process reads the next copy
        fCopyForText = Engine<IPdfDisplayEngine>().Open(copy, {}, fGoesOn);
        // `SetPatience` reaches only displays that exist at the time.
        fCopyForText->SetPatience(fPatience);
        // If opening throws, `fCopyForText` is empty, and the next call tries again, whatever page
        // is noted here.
        fCopiedPage = page;
    }
    // The page is the first one of its copy, whatever its number in the document.
    return {*fCopyForText, 0};
}

TPdfDocument::TOrder TPdfDocument::NewPages(int count) {
    TOrder pages;
    // After the number 5, two pages get 6 and 7. Numbers aren't used twice, so a page can be
    // recognised after it was moved.
    while (count-- > 0)
        pages.push_back({++fLastNumber});
    return pages;
}

void TPdfDocument::Change(int page, const std::function<void(IPdfStructure&)>& edit, const TOrder& order) {
    // Outside the `try`, as nothing has been changed yet that would have to be undone.
    IPdfStructure& structure = Structure();
    try {
        edit(structure);
        const QByteArray bytes = structure.Write();
        // The new bytes must open and have the expected pages before any member is replaced.
        auto display = Show(bytes, structure, fPassword);
        if (display->PageCount() != structure.PageCount())
            throw DamagedPages();
        fDisplay = std::move(display);
        fCopyForText.reset();
        fWithForm.reset();
        fBytes = bytes;
        // The first change of a signed document moves the mark from `fIsSigned` to
        // `fHasLostSignature`, which stays set until the document is saved or loaded.
        fHasLostSignature = fHasLostSignature || std::exchange(fIsSigned, false);
    } catch (...) {
        // `edit` may have changed the structure in part. `fBytes` still has the state before, so
        // the structure is opened again from it.
        fStructure = Engine<IPdfStructureEngine>().Open(fBytes, fPassword.toUtf8());
        throw;
    }
    // A negative page stands for the whole document: what is known of all pages is dropped and
    // `order` is taken over. For a single page, `order` isn't used.
    if (page < 0) {
        fPages.assign(size_t(fDisplay->PageCount()), {});
        fOrder = order;
    } else {
        // Size, text, areas and reading order return to their defaults, so they are determined
        // again when needed. References from `PageText` to this page end here.
        Page(page) = {.BlockTexts = std::move(Page(page).BlockTexts)};
        // Texts that this library has written are forms, and a new form may get the name of a removed one.
        Page(page).BlockTexts.removeIf([](const auto& known) { return known.key().endsWith("Do"); });
    }
    CallHandler(OnChange, page);
}

bool TPdfDocument::ChangePages(const std::function<void(IPdfStructure&)>& edit, const TOrder& order) {
    // Stays true if no handler changes it.
    bool goesOn = true;
    CallHandler(OnPagesWillChange, goesOn);
    if (!goesOn)
        return false;
    Change(-1, edit, order);
    // False means only that the handler refused. A failed edit throws.
    return true;
}

// Pages

QSizeF TPdfDocument::PageSize(int page) const {
    std::optional<QSizeF>& size = Page(page).Size;
    // An open display decides the size, as it is what the user sees. Otherwise the frame is
    // enough, and no display is opened for this.
    if (!size && fDisplay) {
        size = fDisplay->PageSize(page).expandedTo({1, 1});
    } else if (!size) {
        const TPdfPageFrame frame = fStructure->Frame(page);
        // The smallest size of 1 by 1 keeps `ScaleOfPicture` from dividing by zero.
        size = TurnedSize(frame.Quarters, frame.Box.size()).expandedTo({1, 1});
    }
    return *size;
}

TPXPdfPageRotation TPdfDocument::GetPageRotation(int page) const {
    Page(page);
    return TPXPdfPageRotation(Structure().Frame(page).Quarters);
}

void TPdfDocument::SetPageRotation(int page, TPXPdfPageRotation rotation) {
    const int before = GetPageRotation(page);
    if (before == rotation)
        return;
    TOrder order = fOrder;
    int& quarters = order[size_t(page)].Quarters;
    // Adds the difference to the turns noted so far. From 0 noted turns, a change of rotation from
    // 1 to 0 gives -1, which `& 3` makes 3.
    quarters = (quarters + rotation - before) & 3;
    ChangePages([&](IPdfStructure& structure) { structure.SetRotation(page, rotation); }, order);
}

bool TPdfDocument::DeletePages(std::vector<int> pages) {
    // At least one page has to remain, as `Show` refuses a document without pages.
    if (!AreDifferentPages(pages, PageCount()) || std::ssize(pages) == PageCount())
        return false;
    // From the last page to the first, so that the remaining indices stay right: deleting 1 before
    // 4 would move the page at 4 to 3.
    std::ranges::sort(pages, std::greater());
    TOrder order = fOrder;
    for (const int page : pages)
        order.erase(order.begin() + page);
    const auto edit = [&](IPdfStructure& structure) {
        for (const int page : pages)
            structure.DeletePage(page);
    };
    return ChangePages(edit, order);
}

bool TPdfDocument::MovePages(const std::vector<int>& pages, int destIndex) {
    // `destIndex` counts among the pages that stay. Of five pages, moving 0 and 1 to index 3, the
    // greatest allowed, gives 2, 3, 4, 0, 1.
    if (!AreDifferentPages(pages, PageCount()) || destIndex < 0 ||
        destIndex > PageCount() - std::ssize(pages))
        return false;
    TOrder moved, order = fOrder;
    for (const int page : pages)
        moved.push_back(fOrder[size_t(page)]);
    std::erase_if(order, [&](const TPlace& place) { return std::ranges::count(moved, place) > 0; });
    // The moved pages keep the order in which the caller lists them.
    order.insert(order.begin() + destIndex, moved.begin(), moved.end());
    return ChangePages([&](IPdfStructure& structure) { structure.MovePages(pages, destIndex); }, order);
}

bool TPdfDocument::ImportPages(TPdfDocument& source, const QString& range, int insertIndex) {
    // The range refers to the pages of the source, not to those of this document.
    const auto pages = ParsePdfPageRange(range, source.PageCount());
    if (!pages || !Active() || insertIndex < -1 || insertIndex > PageCount())
        return false;
    // Imports from a copy, as the source may be this document, and a page that is imported twice must become
    // two pages.
    const auto copy = source.CopyOfStructure();
    // An index of -1 appends the pages.
    const int index = insertIndex < 0 ? PageCount() : insertIndex;
    TOrder order = fOrder;
    // Imported pages count as new ones, even if they come from this document.
    const TOrder added = NewPages(int(pages->size()));
    order.insert(order.begin() + index, added.begin(), added.end());
    return ChangePages([&](IPdfStructure& structure) { structure.ImportPages(*copy, *pages, index); }, order);
}

std::unique_ptr<IPdfStructure> TPdfDocument::CopyOfStructure() const {
    // Opened from the bytes, so edits of the copy don't reach `fStructure`.
    auto copy = Engine<IPdfStructureEngine>().Open(fBytes, fPassword.toUtf8());
    if (copy->PageCount() != PageCount())
        throw DamagedPages();
    return copy;
}

void TPdfDocument::DrawOnPage(int page, const std::function<void(TPXPDFBuilder&)>& draw,
                              const QTransform& toPage) {
    // Must come before `Change`, which would take a negative index for the whole document.
    Page(page);
    Change(page, [&](IPdfStructure& structure) {
        TPXPDFBuilder builder(structure, page, toPage);
        draw(builder);
        // Has to happen within the edit, as `Change` writes the structure right after it.
        builder.FinishPage();
    });
}

double TPdfDocument::ScaleOfPicture(int page, double dpi) const {
    constexpr double ScanDPI = 300, MostPixels = 40e6;
    const QSizeF points = PageSize(page);
    // At least 300 dpi, unless the picture would have more than 40 million pixels. A page of 612 x
    // 792 points gets 300 / 72, about 4.17, and so 2550 x 3300 pixels. One of 3000 x 3000 points
    // is limited to about 2.11, or 152 dpi.
    return std::min(std::max(dpi, ScanDPI) / 72, std::sqrt(MostPixels / (points.width() * points.height())));
}

void TPdfDocument::TurnIntoPictures(const std::vector<int>& pages) {
    if (pages.empty())
        return;
    const auto edit = [&](IPdfStructure& structure) {
        for (const int page : pages) {
            const QSizeF points = PageSize(page);
            const double scale = ScaleOfPicture(page);
            TPXBitmap picture;
            // The display still shows the state before this edit, because `Change` replaces it
            // only afterwards. So each picture is taken from the unchanged page.
            RenderPage(
                page,
                {.Size = {RoundCoordinate(points.width() * scale), RoundCoordinate(points.height() * scale)}},
                picture);
            TPXPDFBuilder builder(structure, -1, {});
            const int look =
                builder.AddPage({RoundCoordinate(points.width()), RoundCoordinate(points.height())});
            // The picture fills the page in points, whatever its number of pixels.
            builder.AddImage({0, 0, points.width(), points.height()}, picture, 0, 1, TIOParams());
            builder.FinishPage();
            structure.ReplacePage(page, look);
        }
    };
    // Calls `Change` directly, so `OnPagesWillChange` isn't raised. The pages keep their places
    // and numbers, hence the same order, but all that was known of them is dropped.
    Change(-1, edit, fOrder);
}

}
