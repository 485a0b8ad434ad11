// Steps through the pictures of a file.
#include <algorithm>

#include "io/archives/archive_paths.h"
#include "io/archives/archive_pictures.h"
#include "io/pixolanio.h"

namespace pixolan {

// Turns a step such as next or last into an index and shows that picture of a file or stream. The
// target is kept within the known count, and for an archive it moves on to a member that is a
// picture. The view is notified before anything is loaded. Then an attached document turns its
// page, or the picture is loaded, later or at once. Both kinds of Seek wait for the threads before
// they read the index and count.
static int SeekTarget(TPXIOSeekDestination destination, const TIOParams& params) {
    const int index = params.ImageIndex();
    const int last = std::max(params.ImageCount() - 1, 0);
    switch (destination) {
    case pxioSeekPrior:
        return std::max(index - 1, 0);
    case pxioSeekNext:
        // Next stays on the last picture: at index 4 of 5 pictures, the smaller of 5 and 4 is 4.
        return std::min(index + 1, last);
    case pxioSeekLast:
        return last;
    default:
        return 0;
    }
}

// Skips the members of an archive that aren't pictures. Returns `present` when no further picture follows.
static int PassOtherMembers(const QString& fileName, int target, TPXIOSeekDestination destination,
                            int present) {
    const std::optional<TArchivePath> path = SplitArchivePath(fileName, true);
    // Only the name of an archive itself is searched. A name that leads to a member inside keeps
    // the target.
    if (!path || !path->InnerPath.isEmpty())
        return target;
    // Seeking the last picture also searches backwards, because the archive may end with members
    // that aren't pictures.
    const bool isBackwards = destination == pxioSeekPrior || destination == pxioSeekLast;
    try {
        const int picture = FindArchivedPicture(path->ArchiveFile, target, isBackwards ? -1 : 1);
        return picture >= 0 ? picture : present;
    } catch (const EPX7zException&) {
        return target; // loading will report the reason
    }
}

// Returns the document whose pages the parameters count instead of the pictures of a file, or nullptr.
TPXAttachedPdfViewer* TPixolanIO::PagedDocument() const {
    // Off the GUI thread and during a load the document is left out, so page numbers then come
    // from the file's own parameters.
    return fPixolanView && IsGuiThread() && !fLoading ? fPixolanView->AttachedPdfViewer() : nullptr;
}

std::optional<TIOParamsOwner::TPdfPage> TPixolanIO::PdfPage() const {
    const TPXAttachedPdfViewer* document = PagedDocument();
    return document ? std::optional(TPdfPage{document->PageIndex(), document->PageCount()}) : std::nullopt;
}

void TPixolanIO::SetPdfPageIndex(int index) {
    if (TPXAttachedPdfViewer* document = PagedDocument())
        document->SetPageIndex(index);
}

int TPixolanIO::Seek(TPXIOSeekDestination destination, const QString& fileName) {
    WaitThreads(false);
    int index = SeekTarget(destination, Params());
    const QString name = fileName.isEmpty() ? Params().Filename : fileName;
    index = PassOtherMembers(name, index, destination, Params().ImageIndex());
    if (fPixolanView)
        fPixolanView->DoImageSeek(destination, name, index);
    if (fileName.isEmpty()) {
        if (TPXAttachedPdfViewer* document = PagedDocument()) {
            document->SetPageIndex(index);
            return index;
        }
        // The current file is not loaded again for the same index. A file that the caller names is
        // loaded even then.
        if (index == Params().ImageIndex())
            return index;
    }
    auto load = [=, this] {
        const TControlScope seeking = Temporarily(fSeeking, true);
        return LoadIndexed(name, index, [&] { LoadFromFile(name, true); });
    };
    // A postponed load returns the index before the picture is there. Only a load that runs at
    // once and fails gives -1.
    return LoadLater(load) || load() ? index : -1;
}

int TPixolanIO::Seek(TPXIOSeekDestination destination, TStream& stream, TIOFileType fileFormat) {
    WaitThreads(false);
    int index = SeekTarget(destination, Params());
    if (fPixolanView)
        fPixolanView->DoImageSeek(destination, {}, index);
    // The stream is captured by reference, so it must outlive a queued load.
    auto load = [=, this, &stream] {
        return LoadIndexed({}, index, [&] { LoadFromStream(stream, fileFormat); });
    };
    return Queued(load) || load() ? index : -1;
}

}
