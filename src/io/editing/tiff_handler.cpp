/*
 * Keeps the pages of TIFF files as one tree in memory, rearranges them there, and writes one page
 * or the whole tree back. TIFF data comes in through Insert; other pictures are first saved as a
 * TIFF in memory and then take the same way. For output, PagesToWrite picks the pages and
 * WriteTIFFTree writes them, also for GetPageBitmap, which decodes the result. One byte order
 * holds for the whole tree, so Insert refuses pages with another one.
 */
#include "io/editing/tiff_handler.h"

#include <algorithm>
#include <cmath>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "io/pixolanio.h"
#include "platform/files/files.h"

namespace pixolan {

// ---- Reading ----

bool TPXTIFFHandler::Insert(TStream& stream, int pageIndex, bool reportsProgress) {
    // Shared, because tags that point to pixels keep their source stream and read from it when
    // they are saved.
    const auto file = std::make_shared<TMemoryStream>(stream.ReadBytes(BytesLeft(stream)));
    // No real percentage, so that a first report of 0 already counts as a change.
    int percent = -1;
    std::optional<TTIFFTree> tree = ReadTIFFTree(file, [&](int64_t offset) {
        if (reportsProgress)
            CallProgressEventIfChanged(this,
                                       int(std::nearbyint(100.0 * double(offset) / double(file->Size()))),
                                       percent, OnProgress);
    });
    if (!tree)
        return false;
    // This check and the next come before fTree is touched, so a refused file leaves the pages as
    // they were. ReadStream has already cleared them by then.
    if (PageCount() > 0 && tree->LittleEndian != LittleEndian())
        throw EPXException("BigEndian files cannot be merged with LittleEndian content");
    if (tree->IsOfBigTIFF)
        throw EPXException("BigTIFF unsupported by TPXTIFFHandler");
    fTree.LittleEndian = tree->LittleEndian;
    fTree.Version = tree->Version;
    // The mark stays until Clear, since a whole file that is added later doesn't bring back what
    // an earlier one lacked.
    fTree.IsCutOff |= tree->IsCutOff;
    fTree.Pages.insert(fTree.Pages.begin() + (HasPage(pageIndex) ? pageIndex : PageCount()),
                       std::make_move_iterator(tree->Pages.begin()),
                       std::make_move_iterator(tree->Pages.end()));
    return true;
}

static bool WithFile(const QString& fileName, const std::function<bool(TStream&)>& read) {
    if (!CheckFileExists(fileName))
        return false;
    TFileStream file(fileName, fmOpenRead);
    return read(file);
}

bool TPXTIFFHandler::ReadFile(const QString& fileName) {
    return WithFile(fileName, [&](TStream& file) { return ReadStream(file); });
}

bool TPXTIFFHandler::ReadStream(TStream& stream) {
    Clear();
    if (!Insert(stream, 0, true))
        return false;
    Fire(OnFinishWork, this);
    return true;
}

bool TPXTIFFHandler::InsertTIFFFile(const QString& fileName, int pageIndex) {
    return WithFile(fileName, [&](TStream& file) { return InsertTIFFStream(file, pageIndex); });
}

bool TPXTIFFHandler::InsertTIFFStream(TStream& stream, int pageIndex) {
    return Insert(stream, pageIndex, false);
}

bool TPXTIFFHandler::InsertPageAsFile(const QString& fileName, int pageIndex) {
    return WithFile(fileName, [&](TStream& file) { return InsertPageAsStream(file, pageIndex); });
}

bool TPXTIFFHandler::InsertPageAsStream(TStream& stream, int pageIndex) {
    TPixolanIO io;
    if (!io.LoadFromStream(stream, 0))
        return false;
    // A picture that was compressed as JPEG stays so in the page, rather than taking the
    // compression that is set for TIFF.
    if (io.Params().FileType == ioJPEG)
        io.Params().TIFF_Compression = ioTIFF_JPEG;
    TMemoryStream page;
    io.SaveToStreamTIFF(page);
    // Insert reads from the current position to the end, and after saving that would be nothing.
    page.SetPosition(0);
    return !io.Aborting() && InsertTIFFStream(page, pageIndex);
}

bool TPXTIFFHandler::InsertPageAsImage(TPXBitmap& bitmap, int pageIndex) {
    TMemoryStream page;
    if (!bitmap.Write(page, ioTIFF))
        return false;
    page.SetPosition(0);
    return InsertTIFFStream(page, pageIndex);
}

bool TPXTIFFHandler::InsertPageAsImage(TPixolanIO& io, int pageIndex) {
    return io.PXBitmap() && InsertPageAsImage(*io.PXBitmap(), pageIndex);
}

// ---- Writing ----

std::span<const TTIFFDirectory> TPXTIFFHandler::PagesToWrite(int page) const {
    return HasPage(page) ? std::span(fTree.Pages).subspan(size_t(page), 1) : fTree.Pages;
}

void TPXTIFFHandler::WriteFile(const QString& fileName, int page) {
    TFileReplacement file(fileName);
    WriteStream(file.Stream(), page);
    file.Commit();
}

void TPXTIFFHandler::WriteStream(TStream& stream, int page) {
    if (HasPage(page) ? Page(page).IsDamaged : !fTree.IsWhole())
        throw EImageDataError("TIFF", "a part of the file couldn't be read, and would be lost");
    WriteTIFFTree(stream, fTree, PagesToWrite(page), [&](int index) {
        // Adding half the page count rounds to the nearest percent: of 3 pages, index 1 gives 101
        // / 3 = 33 and index 2 gives 201 / 3 = 67.
        if (!HasPage(page))
            Fire(OnProgress, this, int((int64_t(index) * 100 + PageCount() / 2) / PageCount()));
    });
    if (page == -1)
        Fire(OnFinishWork, this);
}

bool TPXTIFFHandler::GetPageBitmap(TPXBitmap& dest, int page) {
    TMemoryStream file;
    WriteTIFFTree(file, fTree, PagesToWrite(page));
    file.SetPosition(0);
    return dest.LoadFromStream(file, ioTIFF);
}

bool TPXTIFFHandler::GetPageBitmap(TBitmap& dest, int page) {
    TPXBitmap bitmap;
    if (!GetPageBitmap(bitmap, page))
        return false;
    bitmap.AssignTo(dest);
    return true;
}

// ---- Pages ----

TTIFFDirectory& TPXTIFFHandler::Page(int index) {
    if (!HasPage(index))
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return fTree.Pages[size_t(index)];
}

// Byte order and version stay, but Insert and the copying InsertPage take over a new byte order
// while there are no pages.
void TPXTIFFHandler::Clear() {
    fTree.Pages.clear();
    fTree.IsCutOff = false;
}

int TPXTIFFHandler::InsertPage(int pageIndex) {
    const int index = HasPage(pageIndex) ? pageIndex : PageCount();
    fTree.Pages.emplace(fTree.Pages.begin() + index);
    return index;
}

int TPXTIFFHandler::InsertPage(int pageIndex, const TPXTIFFHandler& sourceHandler, int sourcePage) {
    if (PageCount() == 0)
        fTree.LittleEndian = sourceHandler.LittleEndian();
    // Copied before the new page goes in, because the source can be this handler, whose page
    // indexes shift then. When the source page is missing or its byte order differs, the copy
    // stays empty, and an empty page is inserted.
    TTIFFDirectory copy;
    if (sourceHandler.HasPage(sourcePage) && sourceHandler.LittleEndian() == LittleEndian())
        copy = sourceHandler.fTree.Pages[size_t(sourcePage)];
    const int index = InsertPage(pageIndex);
    Page(index) = std::move(copy);
    return index;
}

void TPXTIFFHandler::DeletePage(int pageIndex) {
    // Called only to raise for an index that doesn't exist, before erase would get a bad iterator.
    Page(pageIndex);
    fTree.Pages.erase(fTree.Pages.begin() + pageIndex);
}

void TPXTIFFHandler::ExchangePage(int index1, int index2) {
    std::swap(Page(index1), Page(index2));
}

void TPXTIFFHandler::MovePage(int curIndex, int newIndex) {
    // The pages in between move by one place. With A B C D, moving 0 to 2 gives B C A D, and
    // moving 3 to 1 gives A D B C.
    TTIFFDirectory *from = &Page(curIndex), *to = &Page(newIndex);
    if (from < to)
        std::rotate(from, from + 1, to + 1);
    else
        std::rotate(to, from, from + 1);
}

}
