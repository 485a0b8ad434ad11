#include "codecs/metadata_blocks.h"

#include <QRegularExpression>

#include "bitmap/pxxBitmaps.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/tiff/tiff.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "platform/text/text.h"

namespace pixolan {

static constexpr int ExifHeaderSize = 6;

bool IsExifMarker(const QByteArray& data) {
    return data.startsWith(QByteArrayView("Exif\0", 5));
}

bool ParseExifBlock(const QByteArray& data, TIOParams& params, bool hasHeader) {
    if (hasHeader && !IsExifMarker(data))
        return false;
    TMemoryStream stream(hasHeader ? data.mid(ExifHeaderSize) : data);
    TTiffReadOptions options;
    options.OffsetsFromHere = true;
    options.IsEXIFData = true;
    int pageCount = 0;
    std::atomic<bool> aborting = false;
    TProgressRec progress = InitProgressRecNoEvent(aborting, true);

    TIOParams block;
    TiffReadStream(stream, nullptr, block, progress, pageCount, nullptr, options);
    if (aborting)
        return false;
    CopyExifFields(block, params, false);
    params.SetEXIF_Orientation(block.EXIF_Orientation());
    params.EXIF_HasEXIFData = true;

    // The thumbnail is the second page.
    params.SetEXIF_Bitmap(nullptr);
    if (pageCount < 2)
        return true;
    auto thumbnail = std::make_unique<TPXBitmap>();
    TIOParams page;
    page.GetMetaData = page.TIFF_EnableAdjustOrientation = false;
    page.SetImageIndex(1);
    options.IsExifThumb = true;
    stream.SetPosition(0);
    TiffReadStream(stream, thumbnail.get(), page, progress, pageCount, nullptr, options);
    if (!aborting && !thumbnail->IsEmpty()) {
        ApplyExifOrientation(*thumbnail, params.EXIF_Orientation());
        params.SetEXIF_Bitmap(std::move(thumbnail));
    }
    return true;
}

static QByteArray BuildBlock(TIOParams& params, const TPXBitmap* thumbnail, bool withHeader) {
    std::atomic<bool> aborting = false;
    TProgressRec progress = InitProgressRecNoEvent(aborting, true);
    TMemoryStream stream;
    TiffWriteStream(stream, false, nullptr, params, progress);
    if (thumbnail && !thumbnail->IsEmpty()) {
        TPXBitmap stored(*thumbnail);
        UndoExifOrientation(stored, params.EXIF_Orientation());
        TIOParams page;
        page.SetImageIndex(1);
        page.TIFF_Compression = ioTIFF_OLDJPEG;
        page.TIFF_NewSubfileType = 1; // a reduced picture
        stream.SetPosition(0);
        stored.SetPixelFormat(px24RGB);
        TiffWriteStream(stream, true, &stored, page, progress);
    }
    if (aborting)
        throw EImageDataError("EXIF", "the block can't be built");
    return withHeader ? QByteArray("Exif\0\0", ExifHeaderSize) + stream.Bytes() : stream.Bytes();
}

QByteArray BuildExifBlock(TIOParams& params, bool withHeader) {
    return BuildBlock(params, params.EXIF_Bitmap(), withHeader);
}

QByteArray BuildExifMarker(TIOParams& params) {
    QByteArray marker = BuildExifBlock(params, true);
    if (marker.size() > LongestMarkerData)
        marker = BuildBlock(params, nullptr, true);
    if (marker.size() > LongestMarkerData)
        throw EImageDataError("EXIF", FormatTextDot("%d bytes, where a JPEG marker holds %d", marker.size(),
                                                    LongestMarkerData));
    return marker;
}

static constexpr QByteArrayView XmpIdentifier("http://ns.adobe.com/xap/1.0/\0", 29);

QByteArray FindXmpPacket(const QByteArray& markerData) {
    return markerData.startsWith(XmpIdentifier) ? markerData.mid(XmpIdentifier.size()) : QByteArray();
}

bool ReadXmpMarker(const QByteArray& markerData, TIOParams& params) {
    const QByteArray packet = FindXmpPacket(markerData);
    if (!packet.isEmpty())
        params.SetXMP_Info(packet);
    return !packet.isEmpty();
}

QByteArray BuildXmpMarker(const TIOParams& params) {
    return XmpIdentifier.toByteArray() + params.XMP_Info();
}

QByteArray UprightXmpMarker(QByteArray markerData) {
    // A property is an attribute or an element.
    const QRegularExpression digit(
        R"((?:\stiff:Orientation\s*=\s*["']|<tiff:Orientation(?:\s[^<>]*)?>)\s*([2-8])\s*["'<])");
    for (const QRegularExpressionMatch& found :
         digit.globalMatch(QString::fromLatin1(FindXmpPacket(markerData))))
        markerData[XmpIdentifier.size() + found.capturedStart(1)] = '1';
    return markerData;
}

}
