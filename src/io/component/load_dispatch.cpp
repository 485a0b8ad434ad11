// Finds out what a file or stream holds, and hands it to the methods of that type.
#include <exception>

#include <QFile>
#include <QUrl>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/storage/resources.h"
#include "foundation/text/texts.h"
#include "foundation/work/progress.h"
#include "io/component/image_index.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "io/pixolanio.h"
#include "platform/engines/download.h"
#include "platform/files/streams.h"

namespace pixolan {

// Drawings and documents come in the size that the parameters ask for.
static TSize WantedSize(const TIOParams& params, bool enabled) {
    return {enabled && params.LoadToWidth > 0 ? params.LoadToWidth : -1,
            enabled && params.LoadToHeight > 0 ? params.LoadToHeight : -1};
}

static bool IsForAnyThread(TIOFileType fileType) {
    const TPXFormatMethods* methods = FindFormatMethods(fileType);
    return !methods || methods->AnyThread;
}

// Puts the load of a file in line as a whole, since only there the parameters are free. False when it is to
// be done now. For a view that loads in the background it takes the place of the one that is on its way.
bool TPixolanIO::LoadLater(std::function<void()> load) {
    if (CalledFromWorkerThread() || fOwnBitmap || !fPXBitmap)
        return false;
    const bool inBackground =
        fPixolanView && fPixolanView->AsyncLoading() && fPixolanView->LayersCurrent() == 0;
    if (!AsyncMode && !inBackground)
        return false;
    if (!AsyncMode)
        WaitThreads(true);
    TTemporarily async(AsyncMode, true);
    CheckBitmapAvailable(false);
    return Queued(std::move(load));
}

bool TPixolanIO::LoadFromFile(const QString& fileName, bool checkUnknown) {
    auto [name, index] = SplitFileNameAndIndex(fileName);
    if (GetURLProtocol(name) != pxurlNone)
        return LoadFromURL(name);
    const TIOFileType named = GetFileTypeByFileName(name);
    if (IsForAnyThread(named) && LoadLater([=, this] { LoadFromFile(fileName, checkUnknown); }))
        return named != ioTIFF && named != ioGIF;
    WaitThreads(false);
    fAborting = true;
    if (index)
        Params().SetImageIndex(*index);

    bool loaded = false;
    std::exception_ptr error;
    auto tryToLoad = [&](TIOFileType fileType) {
        try {
            loaded = LoadFromFile(name, fileType);
        } catch (...) {
            error = std::current_exception();
        }
    };
    if (named != 0)
        tryToLoad(named);
    TIOFileType found = 0;
    if (!loaded && checkUnknown) {
        found = DetectFileFormat(name, dmContent);
        if (found != 0 && found != named) {
            error = nullptr;
            tryToLoad(found);
        }
    }
    if (error)
        std::rethrow_exception(error);
    if (named == 0 && found == 0) {
        fAborting = true;
        DoFinishWork(pxftAborted);
    }
    return loaded;
}

bool TPixolanIO::LoadFromFile(const QString& fileName, TIOFileType fileFormat) {
    if (!fPXBitmap)
        return false;
    auto [name, index] = SplitFileNameAndIndex(fileName);
    if (GetURLProtocol(name) != pxurlNone)
        return LoadFromURL(name);
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileFormat);
    if (IsForAnyThread(fileFormat) && LoadLater([=, this] { LoadFromFile(fileName, fileFormat); }))
        return fileFormat != ioTIFF && fileFormat != ioGIF && (!format || format->InternalFormat);

    WaitThreads(false);
    if (index)
        Params().SetImageIndex(*index);
    if (fileFormat == 0)
        format = GetFileFormatInfoByType(DetectFileFormat(name, dmContent));
    const TPXFormatMethods* methods =
        format && format->InternalFormat ? FindFormatMethods(format->FileType) : nullptr;
    const bool canRead =
        format && (format->InternalFormat ? methods && methods->LoadFromFile : bool(format->ReadFunction));
    if (name.isEmpty() || !canRead || (CalledFromWorkerThread() && methods && !methods->AnyThread)) {
        fAborting = true;
        DoFinishWork(pxftAborted);
        return false;
    }
    if (format->FileType != ioPXN)
        CheckBitmapAvailable(false);
    TTemporarily async(AsyncMode, false, !CalledFromWorkerThread());
    if (methods)
        return methods->LoadFromFile(*this, name, WantedSize(Params(), Params().AutoScaleImport));
    fAborting = true;
    TFileStream file(name, fmOpenRead);
    return LoadPlugInFormat(*format, file, name);
}

bool TPixolanIO::LoadPlugInFormat(const TPXFileFormatInfo& format, TStream& stream, const QString& fileName) {
    RunWork(pxftBeforeLoad, [&] {
        TIOParams& params = Params();
        params.ResetInfo({});
        params.Filename = fileName;
        params.FileType = format.FileType;
        TProgressRec progress = ProgressRecord();
        format.ReadFunction(stream, fPXBitmap, params, progress);
        if (AutoAdjustDPI)
            AdjustDPI();
        Update();
        ClearModified(false);
    });
    return !fAborting;
}

bool TPixolanIO::LoadFromFileAuto(const QString& fileName) {
    return LoadFromFile(fileName,
                        DetectFileFormat(SplitFileNameAndIndex(fileName).Name, dmContentThenExtension));
}

bool TPixolanIO::LoadFromFileFormat(const QString& fileName, TIOFileType fileFormat) {
    fAborting = true;
    return fileFormat != 0 && LoadFromFile(fileName, fileFormat);
}

bool TPixolanIO::LoadFromStream(TStream& stream, TIOFileType fileFormat) {
    if (fileFormat != ioPXN)
        CheckBitmapAvailable(false);
    if (IsForAnyThread(fileFormat) && Queued([=, this, &stream] { LoadFromStream(stream, fileFormat); }))
        return true;
    const TPXFileFormatInfo* format =
        GetFileFormatInfoByType(fileFormat ? fileFormat : DetectStreamFormat(stream));
    if (!format) {
        fAborting = true;
        return false;
    }
    if (format->InternalFormat) {
        const TPXFormatMethods* methods = FindFormatMethods(format->FileType);
        return methods && methods->LoadFromStream && (methods->AnyThread || !CalledFromWorkerThread()) &&
               methods->LoadFromStream(*this, stream, WantedSize(Params(), true));
    }
    if (!format->ReadFunction) {
        fAborting = true;
        DoFinishWork(pxftAborted);
        return false;
    }
    return LoadPlugInFormat(*format, stream, {});
}

bool TPixolanIO::LoadFromStreamFormat(TStream& stream, TIOFileType fileFormat) {
    return LoadFromStream(stream, fileFormat);
}

bool TPixolanIO::LoadFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format) {
    if (!buffer || bufferSize <= 0) {
        fAborting = true;
        return false;
    }
    TMemoryStream stream(QByteArray::fromRawData(static_cast<const char*>(buffer), bufferSize));
    TTemporarily async(AsyncMode, false, !CalledFromWorkerThread());
    LoadFromStream(stream, format);
    return !fAborting;
}

bool TPixolanIO::LoadFromURL(const QString& url) {
    if (LoadLater([=, this] { LoadFromURL(url); }))
        return true;
    CheckBitmapAvailable(false);
    WaitThreads(false);
    ClearAborting();
    DoStartWork(pxftBeforeLoad);
    TProgressRec progress = ProgressRecord();
    const TPXGlobalSettings& settings = PXGlobalSettings();
    TMemoryStream file;
    std::optional<QString> extension;
    try {
        extension = DownloadURL(url, file,
                                {settings.ProxyAddress(), settings.ProxyUser(), settings.ProxyPassword(),
                                 [&](int percent) { return NotifyProgress(progress, percent); }});
    } catch (...) {
        fAborting = true;
        DoFinishWork(pxftAborted);
        throw;
    }
    bool loaded = false;
    if (extension) {
        file.SetPosition(0);
        TIOFileType fileType = DetectStreamFormat(file);
        if (fileType == 0)
            fileType = GetFileTypeByExtension(*extension);
        if (fileType == 0)
            fileType = GetFileTypeByFileName(QUrl(url).path());
        loaded = LoadFromStream(file, fileType);
    } else {
        fAborting = true;
    }
    if (fAborting)
        DoFinishWork(pxftAborted);
    return loaded;
}

bool TPixolanIO::LoadFromResource(const QString& name, TIOFileType format) {
    QFile resource(name);
    const QByteArray bytes = resource.open(QIODevice::ReadOnly) ? resource.readAll() : QByteArray();
    TTemporarily isResource(Params().IsResource, true);
    return LoadFromBuffer(bytes.constData(), bytes.size(), format);
}

bool TPixolanIO::LoadFromResource(const QString& modulePath, const QString& resourceType,
                                  const QString& resourceName, TIOFileType format) {
    TPXResourceExtractor module(modulePath);
    const auto bytes = module.GetBuffer(resourceType, resourceName);
    TTemporarily isResource(Params().IsResource, true);
    return LoadFromBuffer(bytes.data(), int64_t(bytes.size()), format);
}

bool TPixolanIO::LoadFromResource(const QString& modulePath, TPXResourceType resourceType, int resourceIndex,
                                  TIOFileType format) {
    TPXResourceExtractor module(modulePath);
    const auto bytes = module.GetBuffer(resourceType, resourceIndex);
    TTemporarily isResource(Params().IsResource, true);
    return LoadFromBuffer(bytes.data(), int64_t(bytes.size()), format);
}

}
