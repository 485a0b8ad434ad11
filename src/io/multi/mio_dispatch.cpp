// Finds the type of a file or stream to read or write, and calls the methods of that type.
#include <QUrl>

#include "codecs/failure_reasons.h"
#include "codecs/system/wic_formats.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_paths.h"
#include "io/component/fetching.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "io/formats/video_masks.h"
#include "io/multi/multi_formats.h"
#include "io/multi/stored_dicom.h"
#include "io/multi/stored_gif.h"
#include "io/multi/stored_icon.h"
#include "io/multi/stored_tiff.h"
#include "io/picture/image_index.h"
#include "io/pxmio.h"
#include "platform/files/files.h"

namespace pixolan {

// Chooses a format by the caller's wish, the name or the content, and passes the work to the
// methods registered for it. Formats with a reader for lists get the whole file or stream, while
// others are loaded picture by picture through LoadOneByOne. Files from the web are fetched first
// and then take the way of a stream, or of a temporary file. Loads nest in one another, so their
// results travel through the shared abort flag. Saving needs a registered method and falls back on
// the type of the last file, the first image or TIFF.
void RegisterMultiFormats() {
    using M = TPixolanMIO;
    // There are no methods for streams, so LoadFromURL goes through a temporary file, and saving
    // to a stream is refused.
    RegisterMultiFormatMethods(ioAVI, {.LoadFromFile = &M::LoadFromFileAVI,
                                       .SaveToFile = [](M& io, const QString& fileName, bool selectedOnly) {
                                           io.SaveToFileAVI(fileName, {}, selectedOnly);
                                       }});
    // Cursors can only be loaded: SaveToFile finds no method for them and reports that.
    RegisterMultiFormatMethods(ioCUR, {&M::LoadFromFileCUR, &M::LoadFromStreamCUR});
    RegisterMultiFormatMethods(
        ioDCX, {&M::LoadFromFileDCX, &M::LoadFromStreamDCX, &M::SaveToFileDCX, &M::SaveToStreamDCX});
    RegisterMultiFormatMethods(ioDICOM, {&M::LoadFromFileDICOM, &M::LoadFromStreamDICOM, &M::SaveToFileDICOM,
                                         &M::SaveToStreamDICOM, DicomPagesOf});
    RegisterMultiFormatMethods(ioGIF, {&M::LoadFromFileGIF, &M::LoadFromStreamGIF, &M::SaveToFileGIF,
                                       &M::SaveToStreamGIF, GifPagesOf});
    RegisterMultiFormatMethods(ioICO, {&M::LoadFromFileICO, &M::LoadFromStreamICO, &M::SaveToFileICO,
                                       &M::SaveToStreamICO, IconPagesOf});
    // With no reader of lists here, loading this type takes the way through LoadOneByOne.
    RegisterMultiFormatMethods(ioPS, {.SaveToFile = &M::SaveToFilePS, .SaveToStream = &M::SaveToStreamPS});
    RegisterMultiFormatMethods(ioTIFF, {&M::LoadFromFileTIFF, &M::LoadFromStreamTIFF, &M::SaveToFileTIFF,
                                        &M::SaveToStreamTIFF, TiffPagesOf});
}

static TIOFileType TypeByExtension(const QString& fileName) {
    return GetBuiltinFileTypeByExtension(fileName, elWithAVI | elWithRegistry);
}

// ---- Loading ----

static void TellUnknownType(const QString& fileName) {
    ReportFailureReason(fileName + ": the type of the file isn't known");
}

bool TPixolanMIO::LoadFromFile(const QString& fileName, bool checkUnknown) {
    // An empty name returns at once and must leave the failed state behind. Otherwise RunOperation
    // sets the flag anew.
    SetAborting(true);
    if (fileName.isEmpty())
        return false;
    if (GetURLProtocol(fileName) != pxurlNone)
        return LoadFromURL(fileName);
    // For a path into an archive, the type is first judged by the archive.
    const QString outer = GetArchiveFileOfPath(fileName, true);
    const TIOFileType named = TypeByExtension(outer) ? TypeByExtension(outer) : GetFileTypeByFileName(outer);
    const auto otherType = [&] {
        const TIOFileType found = checkUnknown ? DetectFileFormat(fileName, dmContentThenExtension) : 0;
        // Zero means that a second try is pointless, because the content wasn't to be checked or
        // confirms the name.
        return found != named ? found : 0;
    };
    return RunOperation(pxtLoading, [&] {
        try {
            if (named != 0 && LoadFromFile(fileName, named))
                return;
        } catch (const EPlatformError&) {
            // The error only counts if there is no other type to try. A TIFF file named .gif fails
            // as GIF first, is then found to be TIFF and is loaded as that.
            if (otherType() == 0)
                throw;
        }
        const TIOFileType other = otherType();
        if (named == 0 && other == 0)
            TellUnknownType(fileName);
        // A successful second try also clears the failure that the first one left. If the user
        // called off the first, the nested operation refuses to start and the result stays a
        // failure.
        SetAborting(other == 0 || !LoadFromFile(fileName, other));
    });
}

// For types without a reader of lists. Loads each image as a single picture.
bool TPixolanMIO::LoadOneByOne(int count, const std::function<bool(int idx, int sourceIndex)>& load) {
    return AddingImages([&] {
        const auto frames = std::make_shared<TFramesInTurn>();
        int idx = InsertionIndex();
        // A file in which no image was counted is a failure, not an empty success.
        SetAborting(count < 1);
        for (int index = 0; index < count && !fAborting; ++index) {
            // Taken anew for each image, so that the index below takes in the new entry as well as
            // whatever handlers removed.
            const int countBefore = List().Count();
            const bool isLoaded = InsertAndFill(idx, [&] {
                Params(idx)->NativePixelFormat = NativePixelFormat;
                Params(idx)->FramesInTurn = frames;
                if (!load(idx, index))
                    return false;
                // Replaces the name that the loader may have set, so an image from a temporary
                // file carries its address.
                if (!fLoadingFileName.isEmpty())
                    Params(idx)->Filename = fLoadingFileName;
                return true;
            });
            // InsertAndFill has already removed the entry. The images before it stay in the list.
            if (!isLoaded)
                return SetAborting(true);
            DoProgress(index * 100 / count);
            idx = IndexAfterAdding(idx, countBefore);
        }
    });
}

static TPXCountImageStream CountFunctionOf(TIOFileType fileType) {
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileType);
    // Null for an unknown format and for one without a counter. The callers then assume a single
    // image.
    return format ? format->CountFunction : nullptr;
}

bool TPixolanMIO::LoadFromFile(const QString& fileName, TIOFileType fileFormat) {
    if (GetURLProtocol(fileName) != pxurlNone)
        return LoadFromURL(fileName);
    // Without a given type only the content decides here, not the extension.
    const TIOFileType fileType =
        fileFormat != 0 ? fileFormat : DetectFileFormat(GetArchiveFileOfPath(fileName, true), dmContent);
    if (fileName.isEmpty() || fileType == 0) {
        TellUnknownType(fileName);
        return Refuse();
    }
    if (const auto load = MultiMethodsOf(fileType).LoadFromFile)
        return RunOperation(pxtLoading, [&] { load(*this, fileName); });
    return LoadNamed(fileName, [&] {
        int count = 1;
        if (const TPXCountImageStream countImages = CountFunctionOf(fileType)) {
            // The stream lives only in this block, so the file is closed again before the images
            // are read by name.
            TFileStream file(fileName, fmOpenRead);
            count = countImages(file);
        }
        LoadOneByOne(count, [&](int idx, int sourceIndex) {
            return fMView ? fMView->SetImageFromFile(idx, fileName, sourceIndex, fileType)
                          : List().SetImage(idx, fileName, sourceIndex, fileType);
        });
    });
}

bool TPixolanMIO::LoadFromFileFormat(const QString& fileName, TIOFileType fileFormat) {
    return LoadFromFile(fileName, fileFormat);
}

bool TPixolanMIO::LoadFromFileAuto(const QString& fileName) {
    TIOFileType fileType = DetectFileFormat(GetArchiveFileOfPath(fileName, true), dmContentThenExtension);
    // The content of the archive file wasn't recognised, so a plug-in may know it. The name is the
    // last resort, and if that fails too, LoadFromFile reports the unknown type.
    if (fileType == 0 && IsArchivePath(fileName, false, true))
        fileType = ioPlugInArchive;
    if (fileType == 0)
        fileType = MediaTypeOfFileName(fileName);
    return LoadFromFile(fileName, fileType);
}

bool TPixolanMIO::LoadFromStream(TStream& stream, TIOFileType fileFormat) {
    const TIOFileType fileType = fileFormat != 0 ? fileFormat : DetectStreamFormat(stream);
    if (fileType == 0) {
        SetAborting(true);
        return false;
    }
    if (const auto load = MultiMethodsOf(fileType).LoadFromStream)
        return RunOperation(pxtLoading, [&] { load(*this, stream); });
    // The data needn't begin at 0. Counting and loading move the position, so it is put back
    // before each image.
    const int64_t start = stream.Position();
    const TPXCountImageStream countImages = CountFunctionOf(fileType);
    return LoadOneByOne(countImages ? countImages(stream) : 1, [&](int idx, int sourceIndex) {
        stream.SetPosition(start);
        return fMView ? fMView->SetImageFromStream(idx, stream, sourceIndex, fileType)
                      : List().SetImage(idx, stream, sourceIndex, fileType);
    });
}

bool TPixolanMIO::LoadFromStreamFormat(TStream& stream, TIOFileType fileFormat) {
    return LoadFromStream(stream, fileFormat);
}

bool TPixolanMIO::LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format) {
    if (!buffer || bufferSize <= 0)
        return Refuse();
    // The bytes aren't copied, so the caller's buffer has to stay valid and unchanged until this
    // returns.
    TMemoryStream stream(QByteArray::fromRawData(static_cast<const char*>(buffer), bufferSize));
    return LoadFromStream(stream, format);
}

bool TPixolanMIO::LoadFromURL(const QString& url) {
    // The name is shown in errors and kept with the images, so it must not contain the login. The
    // fetch itself needs the full address.
    return LoadNamed(WithoutLogin(url), [&] {
        std::optional<TFetchedFile> fetched =
            FetchFile(url, [this](int percent) { return DoProgress(percent); });
        if (!fetched)
            return SetAborting(true);
        TMemoryStream reply(fetched->Bytes);
        TIOFileType fileType = DetectStreamFormat(reply);
        // The content goes first, as addresses often have no useful extension. Only the path is
        // used, so "scan.tif" is still recognised with a query behind it.
        if (fileType == 0)
            fileType = GetFileTypeByFileName(QUrl(url).path());
        if (MultiMethodsOf(fileType).LoadFromStream || MethodsOf(fileType).LoadFromStream)
            return void(LoadFromStream(reply, fileType));

        // Videos can only be read from files.
        constexpr int LongestExtension = 8;
        // The extension comes from outside, so its length is limited before it becomes part of a
        // file name.
        TTemporaryFile file({}, "pixolan", "." + fetched->Extension.left(LongestExtension));
        file.WriteBytes(reply.Bytes());
        // The bytes are on disk now. Both holders let go of them, so that a long video doesn't
        // also fill the memory while it is read.
        reply.Clear();
        fetched.reset();
        // The nested LoadNamed keeps the address as the name, since `fLoadingFileName` is already
        // set.
        LoadFromFile(file.FileName(), true);
    });
}

void TPixolanMIO::LoadFromFiles(const QString& fileNames, bool autoDetect, bool loadWhenViewed) {
    // An existing file whose name contains the separator is taken as one. Otherwise "a.tif|b.tif|"
    // gives two names, after the empty one at the end is dropped.
    QStringList names = CheckFileExists(fileNames) ? QStringList{fileNames} : fileNames.split('|');
    if (names.back().isEmpty())
        names.removeLast();
    RunOperation(pxtLoading, [&] {
        bool hasFailed = false;
        WithViewLocked([&] {
            // Looks at the request to stop and not at `fAborting`, so a file that fails doesn't
            // keep the next ones from loading.
            for (int i = 0; i < names.size() && !fStopRequested; ++i) {
                const QString name = names[i].trimmed();
                try {
                    // The call stands first, so it is made even after an earlier failure.
                    hasFailed = !LoadOneOfFiles(name, autoDetect, loadWhenViewed) || hasFailed;
                } catch (const EPlatformError& error) {
                    ReportFailureReason(name, error.Text());
                    hasFailed = true;
                }
                // Clears the failure of this file. DoProgress takes the flag for a request to stop
                // only if it was down before, so the user couldn't cancel otherwise.
                SetAborting(fStopRequested);
                DoProgress(int(i * 100 / names.size()));
            }
        });
        // One failed file makes the whole call fail, although the others are in the list.
        SetAborting(hasFailed || fStopRequested);
    });
}

bool TPixolanMIO::LoadOneOfFiles(const QString& fileName, bool autoDetect, bool loadWhenViewed) {
    const int countBefore = List().Count();
    int idx = InsertionIndex();
    bool isLoaded = true;
    if (autoDetect) {
        isLoaded = LoadFromFileAuto(fileName);
    } else if (loadWhenViewed && fMView) {
        // Nothing is read yet: the entry only gets a file name. It goes to the end and not behind
        // the selection, and `idx` follows for the caption below.
        InsertImageAt(idx = countBefore);
        fMView->SetImageFileName(idx, fileName + "::0");
    } else {
        // The bool selects the overload that goes by the name and doesn't examine the content.
        isLoaded = LoadFromFile(fileName, false);
    }
    // Only when images were added is there one to label. Of several from one file, just the first
    // gets the caption.
    TPXImageInfo* info = fMView && List().Count() > countBefore ? List().GetImageInfo(idx) : nullptr;
    if (info)
        info->BottomText = ExtractFileName(fileName);
    return isLoaded;
}

// ---- Saving ----

TIOFileType TPixolanMIO::TypeForSaving() {
    TIOFileType fileType = TypeByExtension(fLastFilename);
    if (fileType == 0 && ParamsCount() > 0)
        fileType = Params(0)->FileType;
    // A type that can be loaded but not written as a list becomes TIFF.
    return IsMIOWritableType(fileType) ? fileType : ioTIFF;
}

void TPixolanMIO::SaveToFile(const QString& fileName, TIOFileType fileFormat, bool selectedOnly) {
    const TIOFileType named = fileFormat != 0 ? fileFormat : TypeByExtension(fileName);
    // The name is examined only if it gave no known type and the caller chose none. An obstacle
    // ends the save before a fallback type could be written under that name.
    if (const QString obstacle = named == 0 ? ObstacleOfOtherName(fileName, true) : QString();
        !obstacle.isEmpty()) {
        ReportFailureReason(fileName, obstacle);
        return SetAborting(true);
    }
    const auto save = MultiMethodsOf(named != 0 ? named : TypeForSaving()).SaveToFile;
    if (!save)
        ReportFailureReason(fileName + ": files of this type can't hold a list");
    if (!save || fileName.trimmed().isEmpty())
        return SetAborting(true);
    save(*this, fileName, selectedOnly);
}

void TPixolanMIO::SaveToFile(const QString& fileName, bool selectedOnly) {
    SaveToFile(fileName, 0, selectedOnly);
}

void TPixolanMIO::SaveToStream(TStream& stream, TIOFileType fileFormat, bool selectedOnly) {
    // A stream has no name to judge by, so without a given type the fallback is used at once.
    const auto save = MultiMethodsOf(fileFormat != 0 ? fileFormat : TypeForSaving()).SaveToStream;
    if (!save)
        return SetAborting(true);
    save(*this, stream, selectedOnly);
}

}
