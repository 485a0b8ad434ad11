/*
 * Runs a codec's reader or writer on a file or stream on behalf of the component. Each of the four
 * entry points first checks the bitmap, then offers itself to the component's queue, and does the
 * work only if it wasn't queued. Loads pass through ReadPicture and saves through RunWriter, which
 * wrap the stream in a buffer and build the record the codec works with. Streams, unlike files,
 * may have a header in front of the picture that holds a tag and the length, so that other data
 * can follow it.
 */
#include "io/component/codec_frame.h"

#include <cstring>

#include "bitmap/mask/mask.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/failure_reasons.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "io/formats/detection.h"
#include "io/picture/file_background.h"
#include "io/picture/written_picture.h"
#include "io/pixolanio.h"
#include "params/buffered_streams.h"
#include "platform/files/files.h"

namespace pixolan {

static constexpr int BufferSize = 65536;

// Loading

namespace {

struct TPicturePlace {
    bool HasHeader = false;
    int64_t Length = 0;
};

}

// Moves the stream to the picture's first byte. Returns False when an expected header is missing.
static bool FindPicture(TPixolanIO& io, const TCodecFormat& format, TStream& stream, TPicturePlace& place) {
    // The start is remembered because reading the header moves the stream, and the cases without a
    // full header have to go back.
    int64_t start = stream.Position();
    place.Length = stream.Size() - start;
    if (format.HeaderUse == shNone || (format.HeaderUse == shWhenAsked && !io.StreamHeaders))
        return true;

    TStreamHeader header{};
    bool complete = stream.TryReadValue(header);
    // A stream too short for a header leaves `complete` false, and its tag isn't looked at.
    if (complete && std::memcmp(header.Tag.data(), format.HeaderTag, header.Tag.size()) == 0 &&
        header.Zero == 0 && header.Length >= 0) {
        place.HasHeader = true;
        // The stored length is limited to what is really there: 5000 in the header with 3000 bytes
        // left gives 3000.
        place.Length = std::min<int64_t>(header.Length, stream.Size() - stream.Position());
        return true;
    }
    // For these formats the header is optional. Length still counts from the start, so rewinding
    // is enough.
    if (format.HeaderUse == shReadAlways) {
        stream.SetPosition(start);
        return true;
    }
    // The older form of the header is the tag's first three letters and one more byte.
    if (format.FileType == ioPCX && complete && std::memcmp(header.Tag.data(), "PCX", 3) == 0) {
        stream.SetPosition(start + 4);
        place.Length -= 4;
        return true;
    }
    return false;
}

// Returns the number of pages.
static int ReadPicture(TPixolanIO& io, const TCodecFormat& format, TStream& stream, TPicturePlace place,
                       TPXBitmap& picture) {
    // Calculated before the buffered reader starts, since that moves the stream.
    const int64_t end = stream.Position() + place.Length;
    TProgressRec progress = io.ProgressRecord();
    int pageCount;
    {
        bool relative =
            format.FileType == ioTIFF && !place.HasHeader && PXGlobalSettings().UseRelativeStreams();
        TPXBufferedReadStream buffered(stream, BufferSize, relative);
        TCodecLoad load{io, buffered, &picture, io.Params(), progress, place.HasHeader, place.Length};
        format.Read(load);
        // The results are taken out of `load` here because it is gone after this block.
        pageCount = load.PageCount;
        if (load.AlphaMask && !picture.IsEmpty())
            picture.AlphaChannel()->CopyFromTPXMask(load.AlphaMask.get());
    }
    if (format.HasResolution && io.AutoAdjustDPI)
        io.AdjustDPI(picture);
    // The codec may have stopped early or the buffer read ahead. Setting the position after the
    // buffer is destroyed leaves the stream exactly behind the picture, ready for whatever comes
    // next.
    if (place.HasHeader)
        stream.SetPosition(end);
    return pageCount;
}

std::optional<int> LoadCodecFile(TPixolanIO& io, const TCodecFormat& format, const QString& fileName) {
    io.CheckBitmapAvailable(false);
    // When queued, this function is called again later. The format and the name are copied into
    // the closure, but `io` is only referenced and must still exist then.
    if (io.Queued([&io, format, fileName] { LoadCodecFile(io, format, fileName); }))
        return std::nullopt;
    int pageCount = 0;
    const auto read = [&](TPXBitmap& picture) {
        TFileStream file(fileName, fmOpenRead);
        pageCount = ReadPicture(io, format, file, {.Length = file.Size()}, picture);
    };
    const auto load = [&] { return io.LoadPicture(fileName, format.FileType, read); };
    // The caller can tell three outcomes apart: no value when queued, -1 when the operation
    // failed, and otherwise the page count.
    return io.RunOperation([&] { LoadOnFormerBackground(io, load); }) ? pageCount : -1;
}

std::optional<int> LoadCodecStream(TPixolanIO& io, const TCodecFormat& format, TStream& stream) {
    io.CheckBitmapAvailable(false);
    // The stream is captured by reference, so the caller must keep it alive until a queued load
    // has run.
    if (io.Queued([&io, format, &stream] { LoadCodecStream(io, format, stream); }))
        return std::nullopt;
    int pageCount = 0;
    const auto read = [&](TPXBitmap& picture) {
        // If an expected header is missing, the codec isn't called and the page count stays 0.
        if (TPicturePlace place; FindPicture(io, format, stream, place))
            pageCount = ReadPicture(io, format, stream, place, picture);
    };
    const auto load = [&] { return io.LoadPicture({}, format.FileType, read); };
    return io.RunOperation([&] { LoadOnFormerBackground(io, load); }) ? pageCount : -1;
}

// Saving

// `write` prepares the stream and calls the writer that is passed to it.
static void RunWriter(TPixolanIO& io, const TCodecFormat& format, bool hasHeader,
                      const std::function<void(const std::function<void(TStream&)>& writer)>& write) {
    io.RunWork(pxftBeforeSave, [&] {
        // The codec gets the bitmap and parameters of this object, not those of the component. It
        // must live until the writer has finished.
        TWrittenPicture picture(*io.PXBitmap(), io.Params(), format.FileType);
        TProgressRec progress = io.ProgressRecord();
        write([&](TStream& stream) {
            TPXBufferedWriteStream buffered(stream, BufferSize);
            TCodecSave save{io, buffered, picture.Bitmap(), picture.Params(), progress, hasHeader};
            format.Write(save);
            // Flushing explicitly brings a failure of the last buffered bytes to light while the
            // save can still be aborted.
            if (!buffered.Flush()) {
                ReportFailureReason("There is no room left, or the device has failed");
                io.SetAborting(true);
            }
            NotifyProgress(progress, 100); // the last chance to cancel
        });
    });
}

void SaveCodecFile(TPixolanIO& io, const TCodecFormat& format, const QString& fileName) {
    io.CheckBitmapAvailable(true);
    if (io.QueuedSave([&io, format, fileName] { SaveCodecFile(io, format, fileName); }))
        return;
    RunWriter(io, format, false, [&](const auto& writer) {
        TFileReplacement file(fileName);
        writer(file.Stream());
        // A codec that wrote nothing counts as failed. Commit is reached only with some output and
        // no abort, and the component takes the new name only after that.
        if (file.Stream().Size() == 0)
            io.SetAborting(true);
        if (io.Aborting())
            return;
        file.Commit();
        io.TakeNameOfSaved(fileName, format.FileType);
        io.Params().TieFramesToFile();
    });
}

static void WriteWithHeader(TStream& stream, const char* tag, const std::function<void(TStream&)>& writer) {
    int64_t start = stream.Position();
    // The length isn't known yet, so an empty header reserves the space and is overwritten later.
    // The stream must therefore allow seeking back.
    stream.WriteValue(TStreamHeader{});
    writer(stream);
    int64_t end = stream.Position();
    TStreamHeader header{};
    std::memcpy(header.Tag.data(), tag, header.Tag.size());
    // The header itself isn't counted: if the writer adds 5000 bytes, Length is 5000.
    header.Length = int32_t(end - start - int64_t(sizeof header));
    stream.SetPosition(start);
    stream.WriteValue(header);
    // Returns to the end so that the caller can append more data behind the picture.
    stream.SetPosition(end);
}

void SaveCodecStream(TPixolanIO& io, const TCodecFormat& format, TStream& stream) {
    io.CheckBitmapAvailable(true);
    if (io.QueuedSave([&io, format, &stream] { SaveCodecStream(io, format, stream); }))
        return;
    // StreamHeaders decides for every format that knows a header, including those that FindPicture
    // also accepts without one.
    const bool hasHeader = format.HeaderUse != shNone && io.StreamHeaders;
    RunWriter(io, format, hasHeader, [&](const auto& writer) {
        if (hasHeader)
            WriteWithHeader(stream, format.HeaderTag, writer);
        else
            writer(stream);
    });
}

}
