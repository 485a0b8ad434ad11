// Reads the parameters of a file without its picture.
#include "codecs/guard.h"
#include "foundation/desktop/file_names.h"
#include "foundation/tasks/progress.h"
#include "io/component/codec_frame.h"
#include "io/component/operation.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "params/buffered_streams.h"

namespace pixolan {

static constexpr int SmallBuffer = 8192;

// Joins the caller's operation if one already runs on this thread, as in ParamsFromFile, so the
// notices are sent once, at the outer end.
bool TPixolanIO::ReadParams(TStream& stream, TIOFileType format, const QString& fileName) {
    return RunOperation([&] {
        TIOParams& params = Params();
        if (format == 0)
            format = DetectStreamFormat(stream);
        if (format == 0) {
            params.FileType = 0;
            RefuseWork();
            return;
        }
        format = ServingType(format);
        if (fileName != params.Filename)
            PictureSource.OtherFile = fileName;
        FinishWith(pxftAfterOther);
        // Shares the operation's abort flag but has no progress event: the codec can be cancelled,
        // yet no handler is called from here.
        TProgressRec progress = InitProgressRecNoEventPtr(ProgressRecord().Aborting, false);
        params.ReadFrom(fileName, format, [&] {
            const std::optional<TCodecFormat> codec = FindCodecFormat(format);
            if (!codec || !codec->Read)
                return SetAborting(true);
            RunCodec(progress, [&] {
                TPXBufferedReadStream buffered(stream, SmallBuffer, false);
                TCodecLoad load{*this, buffered, nullptr, params, progress, false, BytesLeft(buffered)};
                codec->Read(load);
            });
        });
        // Covers a format without a reader as well as a codec that fails, so `FileType` is nonzero
        // only after a successful reading.
        if (Aborting())
            params.FileType = 0;
        params.UpdateDpi(dpiCheckValidity);
    });
}

bool TPixolanIO::ParamsFromFile(const QString& fileName, TIOFileType format) {
    return RunOperation([&] {
        // Has to be set inside the operation, because Begin clears `Run`. TellReasons puts this
        // name before the reasons.
        fOperation->Run.FileName = fileName;
        try {
            TFileStream file(fileName, fmOpenRead);
            ReadParams(file, format ? format : DetectFileFormat(fileName, dmContentThenExtension), fileName);
        } catch (const EFileError& error) {
            // A file error ends as a failed operation with its text as the reason, and isn't
            // thrown on to the caller.
            Params().FileType = 0;
            RefuseWork(error.Text());
        }
    });
}

// A format of 0 leaves the choice to detection, by content first and then by extension.
bool TPixolanIO::ParamsFromFile(const QString& fileName, bool useExtension) {
    return ParamsFromFile(fileName, useExtension ? GetFileTypeByFileName(fileName) : 0);
}

bool TPixolanIO::ParamsFromStream(TStream& stream, TIOFileType format) {
    return ReadParams(stream, format, {});
}

bool TPixolanIO::ParamsFromBuffer(const void* buffer, int64_t bufferSize, TIOFileType format) {
    // Runs an operation just to fail it, so that the outcome and the notices are those of this
    // call.
    if (!buffer || bufferSize <= 0)
        return RunOperation([this] { SetAborting(true); });
    // `fromRawData` doesn't copy the bytes, so the caller's buffer must stay valid until this
    // returns.
    TMemoryStream stream(QByteArray::fromRawData(static_cast<const char*>(buffer), bufferSize));
    return ParamsFromStream(stream, format);
}

}
