// Loads all pictures of an archive into a list, and extracts members into a folder.
#include "codecs/failure_reasons.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_pictures.h"
#include "io/pxmio.h"

namespace pixolan {

// Leaves the image empty if the member isn't a picture. Returns False for a picture that can't be read.
static bool ReadMember(T7zInArchive& archive, int index, TPXImageRead& image) {
    TArchivedPicture picture;
    // An error in the archive is turned into False here, which Load passes on through SetAborting.
    try {
        picture = ExtractPicture(archive, index);
    } catch (const EPX7zException& error) {
        ReportFailureReason(error.Text());
        return false;
    }
    if (picture.FileType == 0)
        return true;
    TMemoryStream bytes(picture.Bytes);
    TPixolanIO io(image.Bitmap);
    io.SetNativePixelFormat(image.Params.NativePixelFormat);
    if (!io.LoadFromStream(bytes, picture.FileType)) {
        // Nothing half-read may stay in the bitmap, as an empty image means that the member isn't
        // a picture. If the picture wasn't certain, the failure counts as just that, and the
        // result is True.
        image.Bitmap.FreeImage();
        return !picture.IsCertain;
    }
    image.Params.AssignWithPicture(io.Params());
    // The picture was loaded from memory, so its path in the archive has to be added after the
    // assignment.
    image.Params.Filename = archive.Item(index).Path;
    return true;
}

// The view shows the name, size and dates. The tag identifies the member when its image is selected.
static void DescribeMember(TPXAttachedMView& view, int idx, const TArchiveMember& member, int index) {
    // `idx` is the position in the view's list, `index` the one in the archive. They need not be
    // equal.
    TPXImageInfo& info = *view.PXMBitmap().GetImageInfo(idx);
    info.Filename = member.Path;
    info.IsArchiveMember = true;
    info.FileSize = std::max<int64_t>(member.Size, 0);
    info.CreateDate = DateTimeToDays(member.Created);
    info.EditDate = DateTimeToDays(member.Modified);
    // SelectedMembers reads it back as the index to extract.
    info.Tag = index;
}

static void Load(TPixolanMIO& io, const TArchiveSource& source) {
    // Has to live until LoadImages returns, because `read` and the Describe functions refer to the
    // archive.
    const TOpenArchive opened = source.Open();
    T7zInArchive& archive = *opened.Archive;
    const bool isNamed = !source.Member.isEmpty();
    const auto read = [&](TPXImageRead& image) {
        // The only image of a named member has index 0, which says nothing about its place in the
        // archive, so it is looked up by path.
        const int index = isNamed ? archive.FindItemByPath(opened.Member) : image.Index;
        io.SetAborting(!ReadMember(archive, index, image));
        // `index` is copied because it ends with this call of `read`, while Describe may be called
        // later.
        image.Describe = [&, index](int idx) {
            if (TPXAttachedMView* view = io.AttachedMView())
                DescribeMember(*view, idx, archive.Item(index), index);
        };
    };
    io.LoadImages(0, isNamed ? 1 : archive.ItemCount(), read, source.Size());
    // Asked after the loop, so that the readable members of a damaged archive are loaded first.
    // For a named member, damage elsewhere doesn't matter.
    if (!isNamed && !archive.IsComplete())
        io.SetAborting(true);
}

bool TPixolanMIO::LoadFromFileZIP(const QString& fileName, const QString& password) {
    return LoadNamed(fileName, [&] { Load(*this, {fileName, password}); });
}

bool TPixolanMIO::LoadFromStreamZIP(TStream& stream, const QString& password) {
    return RunOperation(pxtLoading, [&] { Load(*this, {stream, password}); });
}

static bool Extract(TPixolanMIO& io, const TArchiveSource& source,
                    std::optional<std::vector<uint32_t>> indexes, const QString& folder, bool fullPath) {
    return io.RunOperation(pxtLoading, [&] {
        const auto report = [&](int percent) { return io.DoProgress(percent); };
        // Once DoProgress returns False, the extraction stops with False, and the operation counts
        // as aborted.
        io.SetAborting(!source.Extract(std::move(indexes), folder, fullPath, report));
    });
}

static std::optional<std::vector<uint32_t>> SelectedMembers(TPixolanMIO& io, bool selectedOnly) {
    // No list stands for all members, also when a selection is asked for but no view is attached.
    if (!selectedOnly || !io.AttachedMView())
        return std::nullopt;
    std::vector<uint32_t> indexes;
    // If nothing is selected, the list is empty, not missing, and ExtractToFolder raises for it
    // instead of extracting everything. The tags fit only if the images were loaded from the same
    // archive.
    for (int idx : io.ImagesToWrite(true))
        indexes.push_back(uint32_t(io.PXMBitmap()->ImageTag(idx)));
    return indexes;
}

bool TPixolanMIO::ExtractFromFileZIP(const QString& fileName, int fileIndex, const QString& destFolder,
                                     bool useFullPath, const QString& password) {
    return Extract(*this, {fileName, password}, OneOrAllMembers(fileIndex), destFolder, useFullPath);
}

bool TPixolanMIO::ExtractFromFileZIP(const QString& fileName, const std::vector<uint32_t>& fileIndexes,
                                     const QString& destFolder, bool useFullPath, const QString& password) {
    return Extract(*this, {fileName, password}, fileIndexes, destFolder, useFullPath);
}

bool TPixolanMIO::ExtractFromFileZIP(const QString& fileName, bool selectedOnly, const QString& destFolder,
                                     bool useFullPath, const QString& password) {
    return Extract(*this, {fileName, password}, SelectedMembers(*this, selectedOnly), destFolder,
                   useFullPath);
}

bool TPixolanMIO::ExtractFromStreamZIP(TStream& stream, int fileIndex, const QString& destFolder,
                                       bool useFullPath, const QString& password) {
    return Extract(*this, {stream, password}, OneOrAllMembers(fileIndex), destFolder, useFullPath);
}

bool TPixolanMIO::ExtractFromStreamZIP(TStream& stream, const std::vector<uint32_t>& fileIndexes,
                                       const QString& destFolder, bool useFullPath, const QString& password) {
    return Extract(*this, {stream, password}, fileIndexes, destFolder, useFullPath);
}

// A stream can't name a member, so the selection decides here, or all members are extracted
// without one.
bool TPixolanMIO::ExtractFromStreamZIP(TStream& stream, bool selectedOnly, const QString& destFolder,
                                       bool useFullPath, const QString& password) {
    return Extract(*this, {stream, password}, SelectedMembers(*this, selectedOnly), destFolder, useFullPath);
}

}
