// Loads a picture from an archive, and extracts members into a folder.
#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "foundation/desktop/file_stamp.h"
#include "foundation/tasks/progress.h"
#include "io/archives/archive_pictures.h"
#include "io/component/codec_frame.h"
#include "io/component/operation.h"
#include "io/editing/fineness.h"
#include "io/formats/format_methods.h"
#include "io/pixolanio.h"

namespace pixolan {

// The member that was loaded last, and the request that has led to it
struct TArchiveCache {
    // `File`, `Member` and `Wanted` together are the key: LoadFromArchive searches again as soon
    // as one of them differs.
    TFileStamp File;
    QString Member;
    int Wanted;
    // Where the search ended. With a `Wanted` of -1 and two text files before the first picture,
    // this is 2.
    int Index = 0;
    int Count = 0;
    TArchivedPicture Picture = {};
};

// A `Wanted` of -1 stands for the first picture, whatever members precede it. The search may take a while:
// `goesOn` is called after each member and between the pieces of a member.
static void FindPicture(const TArchiveSource& source, TArchiveCache& found,
                        const std::function<bool(int percent)>& goesOn) {
    const TOpenArchive opened = source.Open();
    T7zInArchive& archive = *opened.Archive;
    found.Count = archive.ItemCount();
    // `Wanted` is -1 for a named member too, so the member has to be tested as well.
    const bool searches = source.Member.isEmpty() && found.Wanted == -1;
    found.Index =
        !source.Member.isEmpty() ? archive.FindItemByPath(opened.Member) : std::max(found.Wanted, 0);
    // Index 3 of 12 members gives 25 percent. The product is formed in 64 bits, as an index times
    // 100 can exceed an int.
    const auto searchGoesOn = [&] { return goesOn(int(int64_t(found.Index) * 100 / found.Count)); };
    try {
        for (;; ++found.Index) {
            TArchivedPicture picture = ExtractPicture(archive, found.Index, searchGoesOn);
            // A search passes over a picture that isn't certain, unless it is the last member. If
            // members 0 and 2 of three are such pictures, it returns 2. A member that was asked
            // for is taken in either case, and the loop then runs only once.
            if (picture.FileType != 0 && (!searches || picture.IsCertain || found.Index + 1 >= found.Count))
                return void(found.Picture = std::move(picture));
            if (!searches || found.Index + 1 >= found.Count || !searchGoesOn())
                return;
        }
    } catch (const EPX7zException& error) {
        // `found.Picture` stays empty, which the caller treats like an archive without pictures.
        ReportFailureReason(error.Text());
    }
}

bool TPixolanIO::LoadFromArchive(const TArchiveSource& source, int fileIndex) {
    CheckBitmapAvailable(false);
    return RunOperation([&] {
        const bool isNamed = !source.Member.isEmpty();
        // The cache is taken out here and put back only after a successful load, so a failed one
        // leaves none behind.
        std::shared_ptr<TArchiveCache> cache = std::move(fArchiveCache);
        const bool isLoaded = LoadPicture(source.Path, ioPlugInArchive, [&](TPXBitmap& picture) {
            const int index = Params().ImageIndex();
            // A `fileIndex` of 3 asks for member 3, picture or not. With -1, an ImageIndex of 5
            // asks for member 5, and one of 0 for the first picture. For a named member the index
            // means a page and must not enter the key: turning pages then reuses the unpacked
            // bytes.
            const int wanted = isNamed ? -1 : fileIndex != -1 ? fileIndex : index != 0 ? index : -1;
            int searched = 0; // percent
            TProgressRec progress = ProgressRecord();
            const auto goesOn = [&](int percent) {
                return NotifyProgressIfChanged(progress, percent, searched);
            };
            if (!NotifyProgress(progress, 0))
                return;
            const TFileStamp file = StampOf(source.File);
            if (!cache || cache->File != file || cache->Member != source.Member || cache->Wanted != wanted) {
                cache = std::make_shared<TArchiveCache>(TArchiveCache{file, source.Member, wanted});
                FindPicture(source, *cache, goesOn);
            }
            // Covers three cases: no picture, a search that was stopped, and an error that
            // FindPicture caught.
            if (cache->Picture.FileType == 0)
                return SetAborting(true);

            // The index counts members, unless the path already names one: then it counts the pages of that
            // member.
            TPixolanIO member(picture);
            member.AssignParams(Params());
            member.Params().SetImageIndex(isNamed ? index : 0);
            member.AutoAdjustDPI = AutoAdjustDPI;
            member.FilteredAdjustDPI = FilteredAdjustDPI;
            // The member's own progress begins at 0 again. After a search that reached 40 percent,
            // a 10 is reported as 40, so the display doesn't run backwards.
            member.OnProgress = [&, report = ProgressOfPart(*this, member)](void* sender, int percent) {
                report(sender, std::max(percent, searched));
            };
            TMemoryStream bytes(cache->Picture.Bytes);
            if (!member.LoadFromStream(bytes, cache->Picture.FileType))
                SetAborting(true);
            Params().AssignWithPicture(member.Params());
            // Must follow the assignment, which brings the values of the member itself. For the
            // third of 12 members, the caller sees index 2 and count 12.
            if (!isNamed) {
                Params().SetImageIndex(cache->Index);
                Params().SetImageCount(cache->Count);
            }
        });
        if (!isLoaded)
            return;
        PictureSource.Holder = cache->File;
        // LoadPicture was given the type of the archive, so the type of the member is set after
        // it.
        Params().FileType = cache->Picture.FileType;
        if (fPixolanView) {
            TMemoryStream bytes(cache->Picture.Bytes);
            PictureSource.Fineness = FinenessOf(bytes, isNamed ? Params().ImageIndex() : 0);
        }
        if (!isNamed)
            Params().TieImageIndexTo(source.Path);
        // A stream sets no `File`, so the stamp couldn't tell one stream from another.
        if (!source.Stream)
            fArchiveCache = std::move(cache);
    });
}

// If the path leads to a member, `fileIndex` has no effect; the page is taken from ImageIndex.
bool TPixolanIO::LoadFromFileZIP(const QString& fileName, int fileIndex, const QString& password) {
    return LoadFromArchive({fileName, password}, fileIndex);
}

bool TPixolanIO::LoadFromStreamZIP(TStream& stream, int fileIndex, const QString& password) {
    return LoadFromArchive({stream, password}, fileIndex);
}

TPXFormatMethods ArchiveMethods() {
    // The only parameter of an archive is the number of its members.
    static const TCodecFormat Listing = {
        .FileType = ioPlugInArchive,
        .Read =
            [](TCodecLoad& load) {
                TIOParams& params = load.Params;
                params.SetImageCount(T7zInArchive(load.Stream).ItemCount());
                params.Width = params.Height = params.OriginalWidth = params.OriginalHeight = 0;
            },
    };
    return {
        .LoadFromFile = [](TPixolanIO& io, const QString& name, TSize) { return io.LoadFromFileZIP(name); },
        .LoadFromStream = [](TPixolanIO& io, TStream& stream, TSize) { return io.LoadFromStreamZIP(stream); },
        .Codec = &Listing,
    };
}

static bool Extract(TPixolanIO& io, const TArchiveSource& source,
                    std::optional<std::vector<uint32_t>> indexes, const QString& folder, bool fullPath) {
    return io.RunWork(pxftBeforeLoad, [&] {
        TProgressRec progress = io.ProgressRecord();
        // -1 differs from any percent, so the 0 below counts as a change.
        int last = -1;
        const auto report = [&](int percent) { return NotifyProgressIfChanged(progress, percent, last); };
        // When the caller already stops at 0, nothing is unpacked. False from either call marks
        // the operation as aborted.
        if (!report(0) || !source.Extract(std::move(indexes), folder, fullPath, report))
            io.SetAborting(true);
    });
}

bool TPixolanIO::ExtractFromFileZIP(const QString& fileName, int fileIndex, const QString& destFolder,
                                    bool useFullPath, const QString& password) {
    return Extract(*this, {fileName, password}, OneOrAllMembers(fileIndex), destFolder, useFullPath);
}

// The list is passed on as it is: an empty one doesn't stand for all members, only a missing one
// does.
bool TPixolanIO::ExtractFromFileZIP(const QString& fileName, const std::vector<uint32_t>& fileIndexes,
                                    const QString& destFolder, bool useFullPath, const QString& password) {
    return Extract(*this, {fileName, password}, fileIndexes, destFolder, useFullPath);
}

bool TPixolanIO::ExtractFromStreamZIP(TStream& stream, int fileIndex, const QString& destFolder,
                                      bool useFullPath, const QString& password) {
    return Extract(*this, {stream, password}, OneOrAllMembers(fileIndex), destFolder, useFullPath);
}

bool TPixolanIO::ExtractFromStreamZIP(TStream& stream, const std::vector<uint32_t>& fileIndexes,
                                      const QString& destFolder, bool useFullPath, const QString& password) {
    return Extract(*this, {stream, password}, fileIndexes, destFolder, useFullPath);
}

}
