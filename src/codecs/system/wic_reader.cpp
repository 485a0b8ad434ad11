/*
 * Gives access to the frames of one file or stream by their index. Open copies the data into
 * memory and determines its type and number of frames; GetFrame then reads one of them through
 * WicReadStream and remembers its index, size and resolution. QueryMetadata looks up single tags
 * of the frame read last, so it finds nothing before GetFrame has succeeded.
 */
#include "codecs/system/wic_reader.h"

#include <QRegularExpression>

#include "codecs/guard.h"
#include "codecs/system/shared_codecs.h"
#include "codecs/tiff/tiff_tags_reader.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"

namespace pixolan {

// Until a frame has been read, the resolution is the one from the settings.
TPXWICReader::TPXWICReader()
    : fDpiX(PXGlobalSettings().DefaultDpiX()), fDpiY(PXGlobalSettings().DefaultDpiY()) {}

std::optional<TWicCodec> TPXWICReader::DecoderInfo(TStream& stream) {
    // For unknown data the type is 0, for which FindWicCodec returns nothing.
    return FindWicCodec(WicTypeOf(stream));
}

std::optional<TWicCodec> TPXWICReader::DecoderInfo(const QString& fileName) {
    try {
        TFileStream file(fileName, fmOpenRead);
        return DecoderInfo(file);
    } catch (const EFileError&) {
        return std::nullopt;
    }
}

bool TPXWICReader::Open(TStream& stream, TIOFileType fileType) {
    Close();
    // With a copy of the data, the caller may close the stream as soon as Open has returned.
    TMemoryStream data(stream.ReadBytes(BytesLeft(stream)));
    // Only the library for camera files recognises all of them.
    const TIOFileType found = fileType == ioRAW ? ioRAW : WicTypeOf(data);
    // A type that has extensions is a demand, and other content is refused. With 0 or ioOtherWIC,
    // which have none, the type found is taken.
    if (fileType != found && !WicExtensions(fileType).isEmpty())
        return false;
    fFrameCount = IsSharedCodec(found) ? SharedFrameCount(data, found) : GetWICFrameCount(data);
    fFileType = found;
    fData = data.Bytes();
    return fFrameCount > 0;
}

bool TPXWICReader::Open(const QString& fileName, TIOFileType fileType) {
    TFileStream file(fileName, fmOpenRead);
    return Open(file, fileType);
}

bool TPXWICReader::GetFrame(int frameIndex, TPXBitmap* destBitmap, TIOParams* ioParams,
                            std::atomic<bool>* aborting, const TPXProgressEvent& onProgressFunc,
                            bool paramsOnly) {
    // Stands in when the caller has no flag to abort with, so that `Aborting` is never null here.
    std::atomic<bool> failed = false;
    TProgressRec progress{.OnProgress = onProgressFunc, .Aborting = aborting ? aborting : &failed};
    // A wrong index also sets the flag, so a caller that looks only at the flag learns of the
    // failure.
    if (frameIndex < 0 || frameIndex >= fFrameCount) {
        *progress.Aborting = true;
        return false;
    }
    TIOParams own;
    // Applies only when the caller passes no parameters; otherwise theirs decide on the form of
    // the bitmap.
    own.NativePixelFormat = true;
    TIOParams& params = ioParams ? *ioParams : own;
    params.SetImageIndex(frameIndex);
    TMemoryStream data(fData);
    if (!WicReadStream(data, fFileType, paramsOnly ? nullptr : destBitmap, params, progress))
        return false;
    // Stored after success only, so that a failed attempt leaves the values of the previous frame.
    fFrameIndex = frameIndex;
    fFrameWidth = params.OriginalWidth;
    fFrameHeight = params.OriginalHeight;
    fDpiX = params.DpiX();
    fDpiY = params.DpiY();
    return true;
}

static QVariant ValueOf(const TPXTIFTagsReader& tags, uint16_t tag) {
    // The numbers are those of the data types in the TIFF standard.
    enum { Text = 2, Rational = 5, Untyped = 7, SignedRational = 10 };
    constexpr int64_t MostNumbers = 65536;
    const int type = tags.GetDataType(tag);
    if (type == Text)
        return QString::fromUtf8(tags.GetString(tag));
    if (type == Untyped)
        return tags.GetRawData(tag);
    QVariantList numbers;
    // A fraction takes 8 bytes, so a tag of 24 bytes has 3 numbers. The limit keeps a damaged
    // length from producing an endless list.
    if (type == Rational || type == SignedRational)
        for (int index = 0, count = int(std::min(tags.TagLength(tag) / 8, MostNumbers)); index < count;
             ++index)
            numbers << tags.GetRationalIndexed(tag, index, 0);
    else
        for (int64_t number : tags.GetIntegerArray(tag))
            numbers << qlonglong(number);
    // A single number is returned as itself, several or none as a list.
    return numbers.size() == 1 ? numbers.first() : QVariant(numbers);
}

QVariant TPXWICReader::QueryMetadata(const QString& query) const {
    // From "/app1/ifd/exif/{ushort=33434}" come the path "/exif" and the tag 33434. A query that
    // doesn't match, or a tag above 65535, fails in toUShort and gives an empty result.
    const QRegularExpressionMatch path =
        QRegularExpression(R"(^(?:/app1)?/ifd(/gps|/exif|/exif/interop)?/\{ushort=(\d+)\}$)").match(query);
    bool isTag = false;
    const uint16_t tag = path.captured(2).toUShort(&isTag);
    if (!isTag || fFrameIndex < 0)
        return {};
    TMemoryStream data(fData);
    TMemoryStream block(WicExifBlock(data, fFrameIndex));
    // For a TIFF file the block is the whole file, so the frame's index selects its directory. In
    // other formats the first directory is the right one.
    TPXTIFTagsReader tags = TPXTIFTagsReader::CreateFromStream(block, fFileType == ioTIFF ? fFrameIndex : 0);
    // Each step follows the tag that points to the next directory. "/exif/interop" first goes
    // through 34665 and from there through 40965, so the order of the steps matters.
    for (const QString& step : path.captured(1).split('/', Qt::SkipEmptyParts))
        tags = TPXTIFTagsReader::CreateFromIFD(tags, step == "exif" ? 34665 : step == "gps" ? 34853 : 40965);
    return tags.TagExists(tag) ? ValueOf(tags, tag) : QVariant();
}

}
