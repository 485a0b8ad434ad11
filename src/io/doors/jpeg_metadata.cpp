#include "io/doors/jpeg_metadata.h"

#include <QtEndian>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/metadata_blocks.h"
#include "foundation/pxsettings.h"
#include "params/io_params.h"

namespace pixolan {

static constexpr uint8_t APP1 = 225;
static constexpr uint8_t APP13 = 237;
static constexpr qsizetype MaxMarkerLength = 65533;

// Image editors keep the resolution a second time, in resource 0x03ED: "8BIM", the number, a name with its
// length in front, padded to an even length, the size of the data, the data.
static void UpdateJpegResolutionResource(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const int index = markers.IndexOf(APP13);
    if (index < 0)
        return;
    QByteArray data = markers.GetMarkerData(index);
    const qsizetype start = data.indexOf("8BIM\x03\xED");
    if (start < 0 || start + 7 > data.size())
        return;
    const int nameLength = (uint8_t(data[start + 6]) + 2) & ~1;
    const qsizetype sizeAt = start + 6 + nameLength;
    constexpr int ResourceSize = 16;
    if (sizeAt + 4 + ResourceSize > data.size() ||
        qFromBigEndian<uint32_t>(data.constData() + sizeAt) < ResourceSize)
        return;
    char* resource = data.data() + sizeAt + 4;
    auto put = [&](int resolution) {
        qToBigEndian(uint32_t(resolution) << 16, resource); // 16.16 fixed point
        qToBigEndian<uint16_t>(1, resource + 4);            // pixels per inch
        qToBigEndian<uint16_t>(1, resource + 6);            // sizes are shown in inches
        resource += 8;
    };
    put(params.DpiX());
    put(params.DpiY());
    markers.SetMarker(index, APP13, data);
}

// A block that no marker can hold is left out.
static void ReplaceMarker(TPXMarkerList& markers, uint8_t type, int index, const QByteArray& data) {
    if (data.isEmpty() || data.size() > MaxMarkerLength) {
        if (index >= 0)
            markers.DeleteMarker(index);
    } else if (index >= 0) {
        markers.SetMarker(index, type, data);
    } else {
        markers.AddMarker(type, data);
    }
}

static void UpdateIPTC(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const TPXIPTCInfoList& info = params.IPTC_Info();
    if (info.UserChanged() || (info.Count() > 0 && markers.Count() == 0))
        ReplaceMarker(markers, APP13, markers.IndexOf(APP13), info.SaveToStandardBuffer(true));
}

// Whether the marker says what the parameters say.
static bool IsUpToDate(const QByteArray& marker, TIOParams& params) {
    TIOParams stored;
    if (PXGlobalSettings().EXIFMakerNotesHandling() == pxmhDiscard || !ParseExifBlock(marker, stored, true))
        return false;
    return BuildExifBlock(stored, false) == BuildExifBlock(params, false);
}

// A marker in which nothing was changed stays as it is, with the tags that the parameters don't know.
static void UpdateEXIF(TIOParams& params) {
    if (!params.EXIF_HasEXIFData)
        return;
    TPXMarkerList& markers = params.JPEG_MarkerList();
    int index = 0;
    while (index < markers.Count() &&
           (markers.GetMarkerType(index) != APP1 || !IsExifMarker(markers.GetMarkerData(index))))
        ++index;
    if (index == markers.Count())
        markers.AddMarker(APP1, BuildExifMarker(params));
    else if (!IsUpToDate(markers.GetMarkerData(index), params))
        markers.SetMarker(index, APP1, BuildExifMarker(params));
}

static void UpdateXMP(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    int index = markers.Count() - 1;
    while (index >= 0 &&
           (markers.GetMarkerType(index) != APP1 || FindXmpPacket(markers.GetMarkerData(index)).isEmpty()))
        --index;
    ReplaceMarker(markers, APP1, index, params.XMP_Info().isEmpty() ? QByteArray() : BuildXmpMarker(params));
}

void UpdateJpegMarkers(TIOParams& params) {
    UpdateJpegResolutionResource(params);
    UpdateIPTC(params);
    UpdateEXIF(params);
    UpdateXMP(params);
}

}
