// Reads the parameters of all images of a file.
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "codecs/system/wic_formats.h"
#include "foundation/desktop/file_stamp.h"
#include "foundation/tasks/progress.h"
#include "io/formats/detection.h"
#include "io/multi/multi_formats.h"
#include "io/multi/shared_metadata.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "params/multi_params.h"
#include "platform/budget.h"
#include "platform/files/streams.h"

namespace pixolan {

// The list grows with each image that was read, as the number that the first one gives may be wrong.
static bool ReadAllImages(TIOMultiParams& list, int64_t bytes,
                          const std::function<bool(TPixolanIO&)>& readOne) {
    TPixolanIO io;
    io.Params().FramesInTurn = std::make_shared<TFramesInTurn>();
    TBudget entries(DecodedPixels, bytes);
    TSharedMetadata metadata(bytes);
    const auto isTooMuch = [](int images) {
        ReportFailureReason(QStringLiteral("A file of this size can't have %1 images").arg(images));
        return false;
    };
    list.Clear();
    for (int index = 0, count = 1; index < count; ++index) {
        io.Params().SetImageIndex(index);
        // The frames of a DICOM file share one header, and an archive only gives the number of its members.
        const TIOFileType type = io.Params().FileType;
        const bool isRead = index > 0 && (type == ioDICOM || type == ioPlugInArchive);
        if (!isRead) {
            if (!readOne(io))
                return false;
            if (!metadata.Share(io.Params()))
                return isTooMuch(io.Params().ImageCount());
        }
        if (!entries.Take(PixelsOfAnEntry))
            return isTooMuch(count);
        if (index == 0)
            count = io.Params().ImageCount();
        list.Allocate(index + 1);
        list.GetParams(index)->Assign(io.Params());
        // Only needed to find the next page, and grows with their number
        list.GetParams(index)->TIFF_Pages = {};
    }
    return true;
}

// Opens the document once. To open it for each of its pages takes minutes if there are thousands.
static bool ReadDocument(TIOMultiParams& list, const QString& fileName, const TPXMultiFormatMethods& format) {
    TSilentProgress progress;
    return RunCodec(progress, [&] {
        TPixolanMIO mio;
        const TPXPagesOfFile pages = format.PagesOf(mio, fileName);
        progress.HasFailed = !ReadAllImages(list, StampOf(fileName).Size, [&](TPixolanIO& io) {
            if (!pages) // a plug-in reads the pages one by one
                return io.ParamsFromFile(fileName, ioPDF);
            const int index = io.Params().ImageIndex();
            bool isRead = false;
            io.Params().ReadFrom(fileName, ioPDF, [&] {
                io.Params().SetImageIndex(index);
                isRead = pages(io.Params()) != nullptr;
            });
            return isRead;
        });
    });
}

bool TIOMultiParams::Read(const QString& fileName, TIOFileType format) {
    // Found here once, and not for each image
    const TIOFileType type = format != 0 ? format : DetectFileFormat(fileName, dmContentThenExtension);
    if (const TPXMultiFormatMethods methods = MultiMethodsOf(type); type == ioPDF && methods.PagesOf)
        return ReadDocument(*this, fileName, methods);
    return ReadAllImages(*this, StampOf(fileName).Size,
                         [&](TPixolanIO& io) { return io.ParamsFromFile(fileName, type); });
}

bool TIOMultiParams::Read(const QString& fileName, bool useExtension) {
    return Read(fileName, useExtension ? GetBuiltinFileTypeByExtension(fileName, elWithRegistry) : 0);
}

bool TIOMultiParams::Read(TStream& stream, TIOFileType format) {
    const int64_t start = stream.Position();
    const TIOFileType type = format != 0 ? format : DetectStreamFormat(stream);
    return ReadAllImages(*this, BytesLeft(stream), [&](TPixolanIO& io) {
        stream.SetPosition(start);
        return io.ParamsFromStream(stream, type);
    });
}

bool TIOMultiParams::Read(const void* buffer, int64_t bufferSize, TIOFileType format) {
    TMemoryStream stream(QByteArray::fromRawData(static_cast<const char*>(buffer), bufferSize));
    return Read(stream, format);
}

}
