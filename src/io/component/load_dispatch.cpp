// Finds the type of a file or stream, and calls the methods of that type.
#include <exception>

#include <QFile>
#include <QUrl>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "foundation/storage/resources.h"
#include "foundation/tasks/progress.h"
#include "foundation/text/texts.h"
#include "io/archives/archive_paths.h"
#include "io/background/async_queue.h"
#include "io/component/device_paths.h"
#include "io/component/fetching.h"
#include "io/component/operation.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "io/formats/video_masks.h"
#include "io/picture/image_index.h"
#include "io/pixolanio.h"
#include "params/format_table.h"
#include "platform/files/streams.h"

namespace pixolan {

// Returns the size in which drawings and documents are to be rendered, or -1 where the parameters don't ask
// for one.
static TSize WantedSize(const TIOParams& params, bool enabled) {
    // Width and height are independent: 800 and 0 give {800, -1}. With `enabled` false both are
    // -1.
    return {enabled && params.LoadToWidth > 0 ? params.LoadToWidth : -1,
            enabled && params.LoadToHeight > 0 ? params.LoadToHeight : -1};
}

// A type without methods, or whose methods state no condition, counts as loadable on a worker
// thread. The answer may depend on the component's current parameters, as `io` is passed on.
bool LoadsOnAnyThread(TPixolanIO& io, TIOFileType fileType) {
    const TPXFormatMethods* methods = FindFormatMethods(fileType);
    return !methods || !methods->LoadsOnGuiThread || !methods->LoadsOnGuiThread(io);
}

static TIOFileType TypeByName(const QString& fileName) {
    if (IsArchivePath(fileName, false, true))
        return ioPlugInArchive;
    return GetFileExtLower(fileName, true) == ".avi" ? ioAVI : GetFileTypeByFileName(fileName);
}

// Returns the type of a film, or 0 for other files. Films aren't in the registry of formats.
static TIOFileType VideoType(const QString& fileName, TIOFileType fileFormat) {
    if (fileFormat == ioAVI)
        return ioAVI;
    // ImageMagick claims two of the types, but needs an external program for them and unpacks the whole film.
    constexpr TIOFileType MagickMPEG = 0x200C, MagickMP4 = 0x2010;
    const bool isClaimed = fileFormat == MagickMPEG || fileFormat == MagickMP4;
    // A registered format stays with its own methods. The two claimed types, and types without an
    // entry in the registry, go on to the file name, which then decides.
    if (fileFormat == 0 || (GetFileFormatInfoByType(fileFormat) && !isClaimed))
        return 0;
    return MediaTypeOfFileName(fileName);
}

// The WIC functions are called without a wanted size or scale, so a JPEG that is to be loaded
// reduced must take the ordinary reader.
static bool LoadsFast(TPixolanIO& io, TIOFileType fileType) {
    return io.WicFastLoading &&
           (fileType == ioPNG || (fileType == ioJPEG && io.Params().JPEG_Scale == ioJPEG_FULLSIZE));
}

// An index that was given with a name applies to that file only.
bool TPixolanIO::LoadIndexed(const QString& fileName, std::optional<int> index,
                             const std::function<void()>& load) {
    // Sets the index for the time of the load and settles afterwards whether it stays. An empty
    // name, as LoadFromURL passes it, leaves the operation's file name untouched.
    return RunOperation([&] {
        if (!fileName.isEmpty())
            fOperation->Run.FileName = fileName;
        if (!index)
            return load();
        // An index above 0 may be left over from a page that was inserted elsewhere.
        if (*index > 0 && FormatRow(DetectFileFormat(fileName, dmContentThenExtension)).Is(ftOnePicture))
            return void(RefuseWork());
        // A displayed document must stay on its page until the file replaces it.
        const auto exchangeIndex = [this](int next) {
            // The flag is raised on the GUI thread just for the exchange itself, not for the whole
            // load.
            const TTemporarily loading(fLoading, true, IsGuiThread());
            const int former = Params().ImageIndex();
            Params().SetImageIndex(next);
            return former;
        };
        // With the parameters at page 0, "b.tif::3" sets 3 during the load. If that fails while
        // the parameters still name another file, the index goes back to 0.
        const int formerIndex = exchangeIndex(*index);
        bool loaded = false;
        // Runs on leaving the scope, also when load() throws. `loaded` is still false then, so an
        // exception is treated like a failed load.
        const TControlScope tie = AtEnd([&] {
            // If the load has failed, a picture of another file keeps its index, which tells what page to
            // replace.
            if (loaded || Params().Filename == fileName)
                Params().TieImageIndexTo(fileName);
            else
                exchangeIndex(formerIndex);
        });
        load();
        loaded = !Aborting();
    });
}

// An index in the name takes precedence over the argument: "a.tif::2" with index 0 opens page 2,
// while plain "a.tif" becomes "a.tif::0". The name passed on thus has an explicit index, which
// LoadIndexed ties to the file.
bool TPixolanIO::LoadDocument(const QString& fileName, int index) {
    const TIndexedFileName file = SplitFileNameAndIndex(fileName);
    const QString picture = file.Name + "::" + QString::number(file.Index.value_or(index));
    // Captures copies of the strings, since the function may run after this method has returned.
    const auto load = [=, this] {
        return RunOperation([&] {
            fOperation->Run.OpensDocument = true;
            LoadFromFile(picture, true);
        });
    };
    const bool onAnyThread =
        GetURLProtocol(file.Name) != pxurlNone || LoadsOnAnyThread(*this, TypeByName(file.Name));
    // True from LoadLater means that the work was queued, not that it succeeded. Otherwise the
    // document is loaded here and the result is the real one.
    return (onAnyThread && LoadLater(load, true)) || load();
}

// Tries the type that the name suggests, and then, with `checkUnknown`, the type found in the
// content. A JPEG named "a.png" fails as PNG, is detected as JPEG and loaded in a second attempt.
bool TPixolanIO::LoadFromFile(const QString& fileName, bool checkUnknown) {
    const TIndexedFileName file = SplitFileNameAndIndex(fileName);
    if (GetURLProtocol(file.Name) != pxurlNone)
        return LoadFromURL(fileName);
    const TIOFileType named = TypeByName(file.Name);
    // The queued call repeats this method with the same arguments. For queued work the result
    // doesn't tell the outcome: it is false for TIFF and GIF and true for other types.
    if (LoadsOnAnyThread(*this, named) && LoadLater([=, this] { LoadFromFile(fileName, checkUnknown); }))
        return named != ioTIFF && named != ioGIF;
    // Tested after queueing, so that a slow device can be read in the background where the type
    // permits it.
    if (IsPortableDevicePath(file.Name))
        return LoadFromDevice(file.Name, file.Index, named, checkUnknown);
    return LoadIndexed(file.Name, file.Index, [&] {
        // Holds back the exception of the first attempt until it is clear that no other type was
        // found. It is dropped when a second attempt takes place.
        std::exception_ptr error;
        try {
            if (named != 0 && LoadFromFile(file.Name, named))
                return;
        } catch (const EControlDestroyed&) {
            // No second attempt may follow once the control is destroyed, so this exception passes
            // straight through.
            throw;
        } catch (...) {
            error = std::current_exception();
        }
        // Without `checkUnknown` this is 0, so an error of the first attempt is thrown again
        // below. A type equal to the one already tried isn't tried twice.
        const TIOFileType found = checkUnknown ? DetectFileFormat(file.Name, dmContent) : 0;
        if (found != 0 && found != named)
            LoadFromFile(file.Name, found);
        else if (error)
            std::rethrow_exception(error);
        else if (named == 0)
            RefuseWork();
    });
}

// Loads as the given type without falling back to another one. Type 0 asks for detection by
// content.
bool TPixolanIO::LoadFromFile(const QString& fileName, TIOFileType fileFormat) {
    if (!PXBitmap())
        return false;
    const TIndexedFileName file = SplitFileNameAndIndex(fileName);
    if (GetURLProtocol(file.Name) != pxurlNone)
        return LoadFromURL(fileName);
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileFormat);
    // As above, the result for queued work is no outcome. Here it is also false for registered
    // formats that aren't internal.
    if (LoadsOnAnyThread(*this, fileFormat) && LoadLater([=, this] { LoadFromFile(fileName, fileFormat); }))
        return fileFormat != ioTIFF && fileFormat != ioGIF && (!format || format->InternalFormat);
    if (IsPortableDevicePath(file.Name))
        return LoadFromDevice(file.Name, file.Index, fileFormat, fileFormat == 0);
    return LoadIndexed(file.Name, file.Index, [&] {
        LoadAs(file.Name, fileFormat != 0
                              ? fileFormat
                              : DetectFileFormat(GetArchiveFileOfPath(file.Name, true), dmContent));
    });
}

// Copies the file from the device into memory first, so both attempts read the same bytes without
// a second transfer.
bool TPixolanIO::LoadFromDevice(const QString& path, std::optional<int> index, TIOFileType fileFormat,
                                bool checkContent) {
    return LoadIndexed(path, index, [&] {
        const std::unique_ptr<TMemoryStream> file = LoadPortableDeviceFile(path);
        if (!file)
            return void(RefuseWork());
        // A successful load ends here, and so does a failed one when the caller insists on the
        // given type.
        if (fileFormat != 0 && (LoadFromStream(*file, fileFormat) || !checkContent))
            return;
        // The failed attempt may have moved the position, and detection has to see the beginning.
        file->SetPosition(0);
        // An unknown type is passed on as well: LoadFromStream then marks the operation as failed.
        // The type that has just failed isn't repeated.
        if (const TIOFileType found = DetectStreamFormat(*file); found != fileFormat || found == 0)
            LoadFromStream(*file, found);
    });
}

// Films are sorted out first, because they have no entry in the format registry and are loaded as
// single frames.
void TPixolanIO::LoadAs(const QString& fileName, TIOFileType fileFormat) {
    if (const TIOFileType video = VideoType(fileName, fileFormat))
        return LoadVideoFrame(fileName, video);
    const TPXFormatMethods methods = MethodsOf(fileFormat);
    if (fileName.isEmpty() || !methods.LoadFromFile) {
        RefuseWork();
        return;
    }
    if (fileFormat != ioPXN)
        CheckBitmapAvailable(false);
    // A failed first attempt by LoadFromFile leaves the operation aborting. Without this the
    // second attempt would inherit that failure.
    ClearAborting();
    // Both branches yield true on failure. For files the wanted size counts just with
    // AutoScaleImport, whereas LoadFromStream passes it on regardless.
    if (LoadsFast(*this, fileFormat)
            ? !LoadFromFileWIC(fileName, fileFormat)
            : !methods.LoadFromFile(*this, fileName, WantedSize(Params(), Params().AutoScaleImport)))
        SetAborting(true);
}

// Detects the type without the index, but loads with the full name so that the index still takes
// effect.
bool TPixolanIO::LoadFromFileAuto(const QString& fileName) {
    const QString file = GetArchiveFileOfPath(SplitFileNameAndIndex(fileName).Name, true);
    TIOFileType found = DetectFileFormat(file, dmContentThenExtension);
    if (found == 0)
        found = IsArchivePath(file, false, true) ? ioPlugInArchive : MediaTypeOfFileName(file);
    return LoadFromFile(fileName, found);
}

// Here type 0 is a failure, not a request for detection as in LoadFromFile.
bool TPixolanIO::LoadFromFileFormat(const QString& fileName, TIOFileType fileFormat) {
    return fileFormat != 0 ? LoadFromFile(fileName, fileFormat) : RunOperation([this] { SetAborting(true); });
}

// Once queued, the work refers to the caller's stream, not to a copy. The stream must therefore
// exist until the load has run.
bool TPixolanIO::LoadFromStream(TStream& stream, TIOFileType fileFormat) {
    if (fileFormat != ioPXN)
        CheckBitmapAvailable(false);
    if (fileFormat == 0 && !IsInsideWork() && fQueue->Count() == 0) {
        // With nothing queued, the stream is already at its picture, so an unknown type can be reported at
        // once.
        fileFormat = DetectStreamFormat(stream);
        if (fileFormat == 0)
            return RunOperation([this] { SetAborting(true); });
    }
    if (LoadsOnAnyThread(*this, fileFormat) &&
        Queued([=, this, &stream] { LoadFromStream(stream, fileFormat); }))
        return true;
    return RunOperation([&] {
        // For type 0 the detection waits until here, when earlier queued work has moved the stream
        // to this picture.
        const TIOFileType fileType = fileFormat != 0 ? fileFormat : DetectStreamFormat(stream);
        const TPXFormatMethods methods = MethodsOf(fileType);
        if (!GetFileFormatInfoByType(fileType))
            SetAborting(true);
        else if (!methods.LoadFromStream)
            RefuseWork();
        else if (LoadsFast(*this, fileType)
                     ? !LoadFromStreamWIC(stream, fileType)
                     : !methods.LoadFromStream(*this, stream, WantedSize(Params(), true)))
            SetAborting(true);
    });
}

bool TPixolanIO::LoadFromStreamFormat(TStream& stream, TIOFileType fileFormat) {
    return LoadFromStream(stream, fileFormat);
}

bool TPixolanIO::LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format) {
    return RunOperation([&] {
        if (!buffer || bufferSize <= 0)
            return SetAborting(true);
        // fromRawData doesn't copy, so the stream reads the caller's memory directly, which must
        // stay valid during the load.
        TMemoryStream stream(QByteArray::fromRawData(static_cast<const char*>(buffer), bufferSize));
        LoadFromStream(stream, format);
    });
}

bool TPixolanIO::LoadFromURL(const QString& url) {
    if (LoadLater([=, this] { LoadFromURL(url); }))
        return true;
    CheckBitmapAvailable(false);
    const TIndexedFileName file = SplitFileNameAndIndex(url);
    // The index is split off before the download, as the server knows nothing of it.
    return LoadIndexed({}, file.Index, [&] {
        RunWork(pxftBeforeLoad, [&] { Download(file.Name); });
        if (Aborting())
            FinishWith(pxftAborted);
    });
}

// Determines the type from the content, then from the server's extension, and last from the path
// of the URL. An unknown type is left for LoadFromStream to report.
void TPixolanIO::Download(const QString& url) {
    TProgressRec progress = ProgressRecord();
    const std::optional<TFetchedFile> fetched =
        FetchFile(url, [&](int percent) { return NotifyProgress(progress, percent); });
    if (!fetched)
        return SetAborting(true);
    TMemoryStream file(fetched->Bytes);
    TIOFileType fileType = DetectStreamFormat(file);
    if (fileType == 0)
        fileType = GetFileTypeByExtension(fetched->Extension);
    // QUrl::path() leaves out the query, so "a.png?size=2" is judged as "a.png".
    if (fileType == 0)
        fileType = GetFileTypeByFileName(QUrl(url).path());
    LoadFromStream(file, fileType);
}

bool TPixolanIO::LoadFromResource(const QString& name, TIOFileType format) {
    QFile resource(name);
    // A resource that can't be opened gives no bytes, which LoadFromBuffer turns into a failure.
    const QByteArray bytes = resource.open(QIODevice::ReadOnly) ? resource.readAll() : QByteArray();
    return LoadFromBuffer(bytes.constData(), bytes.size(), format);
}

// Modules store their bitmaps and icons without a file header.
bool TPixolanIO::LoadModuleResource(const void* bytes, int64_t size, TIOFileType format) {
    // Tells the readers to expect no file header; the former value returns when the scope ends.
    const TControlScope isResource = Temporarily(Params().IsResource, true);
    return LoadFromBuffer(bytes, size, format);
}

bool TPixolanIO::LoadFromResource(const QString& modulePath, const QString& resourceType,
                                  const QString& resourceName, TIOFileType format) {
    TPXResourceExtractor module(modulePath);
    const auto bytes = module.GetBuffer(resourceType, resourceName);
    return LoadModuleResource(bytes.data(), int64_t(bytes.size()), format);
}

bool TPixolanIO::LoadFromResource(const QString& modulePath, TPXResourceType resourceType, int resourceIndex,
                                  TIOFileType format) {
    TPXResourceExtractor module(modulePath);
    const auto bytes = module.GetBuffer(resourceType, resourceIndex);
    return LoadModuleResource(bytes.data(), int64_t(bytes.size()), format);
}

}
