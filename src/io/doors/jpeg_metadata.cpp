#include "io/doors/jpeg_metadata.h"

#include <algorithm>

#include <QtEndian>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "params/io_params.h"

namespace pixolan {

// Image editors store the resolution a second time, in resource 0x03ED. A resource consists of "8BIM", the
// number, the length of the name, the name, padded to an even length, the size of the data, and the data.
static void UpdateJpegResolutionResource(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const int index = markers.IndexOf(jmAPP13);
    // A file with several different resolutions keeps them until one is set.
    if (index < 0 || params.EXIF_XResolution() != params.DpiX())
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
    markers.SetMarker(index, jmAPP13, data);
}

// A block that is too long for a marker is left out.
static void ReplaceMarker(TPXMarkerList& markers, uint8_t type, int index, const QByteArray& data) {
    if (data.isEmpty() || data.size() > LongestMarkerData) {
        if (index >= 0)
            markers.DeleteMarker(index);
    } else if (index >= 0) {
        markers.SetMarker(index, type, data);
    } else {
        markers.AddMarker(type, data);
    }
}

// Returns the index of the first marker with such data, or -1.
static int FindAPP1(const TPXMarkerList& markers, bool (*holds)(const QByteArray& data)) {
    for (int index = 0; index < markers.Count(); ++index)
        if (markers.GetMarkerType(index) == jmAPP1 && holds(markers.GetMarkerData(index)))
            return index;
    return -1;
}

static void UpdateIPTC(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const TPXIPTCInfoList& info = params.IPTC_Info();
    const QList<QByteArray> old = markers.DataOfAll(jmAPP13);
    // Only needed when the file comes from another format
    const QByteArray rights = old.isEmpty() ? RightsToWrite(params) : QByteArray();
    if (rights.isEmpty() && !info.UserChanged() && (info.Count() == 0 || markers.Count() > 0))
        return;
    const std::optional<QList<QByteArray>> segments = ReplaceIPTCResource(old, info, rights);
    if (!segments)
        throw EImageDataError("JPEG", "the IPTC data is more than a marker holds");
    markers.DeleteMarkerInstances(jmAPP13);
    for (const QByteArray& segment : *segments)
        markers.AddMarker(jmAPP13, segment);
}

// Whether the marker only has a resolution, as written by an earlier save. It isn't needed any more when the
// resolution has changed.
static bool HasOnlyResolution(const QByteArray& marker) {
    TIOParams old;
    if (!ParseExifBlock(marker, old, true))
        return false;
    old.EXIF_Block.clear();
    old.EXIF_HasEXIFData = false;
    return old.EXIF_Orientation() <= 1 && !HasExifToWrite(old);
}

static void UpdateEXIF(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const int index = FindAPP1(markers, IsExifMarker);
    const bool tellsDpi = HasDpiToWrite(params) && !JpegHeaderTellsDpi(params),
               hasOther = HasExifToWrite(params);
    if (!tellsDpi && !hasOther) {
        if (index >= 0 && HasOnlyResolution(markers.GetMarkerData(index)))
            markers.DeleteMarker(index);
        return;
    }
    if (tellsDpi)
        params.PutDpiIntoExif();
    TIOParams resolution;
    resolution.SetFileDpi(params.ExactDpiX(), params.ExactDpiY());
    ReplaceMarker(markers, jmAPP1, index, BuildExifMarker(hasOther ? params : resolution));
}

static void UpdateXMP(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const QList<QByteArray> replaced = ReplaceXmpMarkers(markers.DataOfAll(jmAPP1), params);
    markers.DeleteMarkerInstances(jmAPP1);
    for (const QByteArray& data : replaced)
        markers.AddMarker(jmAPP1, data);
}

static void UpdateAnnotations(TIOParams& params) {
    const QByteArray blob = params.PixolanAnnot().SaveToBuffer();
    if (blob.size() > LongestMarkerData)
        throw EImageDataError("JPEG", "the annotations are more than a marker holds");
    TPXMarkerList& markers = params.JPEG_MarkerList();
    ReplaceMarker(markers, jmAPP1, FindAPP1(markers, TPXPixolanAnnot::BufferContainsPixolanAnnot), blob);
}

void UpdateJpegMarkers(TIOParams& params) {
    UpdateJpegResolutionResource(params);
    UpdateIPTC(params);
    UpdateEXIF(params);
    UpdateXMP(params);
    UpdateAnnotations(params);
}

}
