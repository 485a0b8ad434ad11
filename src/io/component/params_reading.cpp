// Parameters without the picture.
#include "foundation/desktop/file_names.h"
#include "foundation/work/progress.h"
#include "io/component/codec_frame.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "params/buffered_streams.h"

namespace pixolan {

static constexpr int BufferSize = 8192;

// False for a type that nothing reads.
static bool ReadWithoutPicture(TPixolanIO& io, TStream& stream, TIOFileType fileType,
                               TProgressRec& progress) {
    if (const TCodecFormat* codec = FindCodecFormat(fileType)) {
        TCodecLoad load{io, stream, nullptr, io.Params(), progress, false, stream.Size() - stream.Position()};
        codec->Read(load);
        return true;
    }
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(fileType);
    if (!format || format->InternalFormat || !format->ReadFunction)
        return false;
    format->ReadFunction(stream, nullptr, io.Params(), progress);
    return true;
}

bool TPixolanIO::ReadParams(TStream& stream, TIOFileType format, const QString& fileName) {
    WaitThreads(false);
    TIOParams& params = Params();
    if (format == 0)
        format = DetectStreamFormat(stream);
    if (format == 0) {
        params.FileType = 0;
        fAborting = true;
        DoFinishWork(pxftAborted);
        return false;
    }
    params.FileType = format;
    params.ResetInfo({});
    TProgressRec progress = InitProgressRecNoEvent(fAborting, true);
    try {
        TPXBufferedReadStream buffered(stream, BufferSize, false);
        if (!ReadWithoutPicture(*this, buffered, format, progress))
            fAborting = true;
    } catch (const std::exception&) {
        fAborting = true;
    }
    params.FileType = fAborting ? 0 : format;
    params.Filename = fileName;
    params.UpdateDpi(dpiCheckValidity);
    DoFinishWork(pxftAfterOther);
    return !fAborting;
}

bool TPixolanIO::ParamsFromFile(const QString& fileName, TIOFileType format) {
    fAborting = true;
    try {
        TFileStream file(fileName, fmOpenRead);
        return ReadParams(file, format ? format : DetectFileFormat(fileName, dmContentThenExtension),
                          fileName);
    } catch (const EFileError&) {
        Params().FileType = 0;
        DoFinishWork(pxftAborted);
        return false;
    }
}

bool TPixolanIO::ParamsFromFile(const QString& fileName, bool useExtension) {
    return ParamsFromFile(fileName, useExtension ? GetFileTypeByFileName(fileName) : 0);
}

bool TPixolanIO::ParamsFromStream(TStream& stream, TIOFileType format) {
    return ReadParams(stream, format, {});
}

bool TPixolanIO::ParamsFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format) {
    if (!buffer || bufferSize <= 0) {
        fAborting = true;
        return false;
    }
    TMemoryStream stream(QByteArray::fromRawData(static_cast<const char*>(buffer), bufferSize));
    return ParamsFromStream(stream, format);
}

}
