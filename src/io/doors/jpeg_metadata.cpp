#include "io/doors/jpeg_metadata.h"

#include <QtEndian>

#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_resources.h"
#include "codecs/metadata_blocks.h"
#include "foundation/pxsettings.h"
#include "params/exif/maker_note.h"
#include "params/io_params.h"

namespace pixolan {

// Image editors keep the resolution a second time, in resource 0x03ED: "8BIM", the number, a name with its
// length in front, padded to an even length, the size of the data, the data.
static void UpdateJpegResolutionResource(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const int index = markers.IndexOf(jmAPP13);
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
    markers.SetMarker(index, jmAPP13, data);
}

// A block that no marker can hold is left out.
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

// The first that holds such data; -1 when there is none.
static int FindAPP1(const TPXMarkerList& markers, bool (*holds)(const QByteArray& data)) {
    for (int index = 0; index < markers.Count(); ++index)
        if (markers.GetMarkerType(index) == jmAPP1 && holds(markers.GetMarkerData(index)))
            return index;
    return -1;
}

static void UpdateIPTC(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const TPXIPTCInfoList& info = params.IPTC_Info();
    if (!info.UserChanged() && (info.Count() == 0 || markers.Count() > 0))
        return;
    const std::optional<QList<QByteArray>> segments = ReplaceIPTCResource(markers.DataOfAll(jmAPP13), info);
    if (!segments)
        throw EImageDataError("JPEG", "the IPTC data is more than a marker holds");
    markers.DeleteMarkerInstances(jmAPP13);
    for (const QByteArray& segment : *segments)
        markers.AddMarker(jmAPP13, segment);
}

// Whether the marker says what the parameters say.
static bool IsUpToDate(const QByteArray& marker, TIOParams& params) {
    TIOParams stored;
    if (PXGlobalSettings().EXIFMakerNotesHandling() == pxmhDiscard || !ParseExifBlock(marker, stored, true))
        return false;
    return BuildExifBlock(stored, false) == BuildExifBlock(params, false);
}

// Other formats have room for longer maker notes than a marker has. The picture is worth more than they are.
static QByteArray BuildFirstExifMarker(TIOParams& params) {
    try {
        return BuildExifMarker(params);
    } catch (const EImageDataError&) {
        TIOParams shorter;
        CopyExifFields(params, shorter, true);
        shorter.EXIF_MakerNote().Clear();
        return BuildExifMarker(shorter);
    }
}

// A marker in which nothing was changed stays as it is, with the tags that the parameters don't know.
static void UpdateEXIF(TIOParams& params) {
    if (!params.EXIF_HasEXIFData)
        return;
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const int index = FindAPP1(markers, IsExifMarker);
    if (index < 0)
        markers.AddMarker(jmAPP1, BuildFirstExifMarker(params));
    else if (!IsUpToDate(markers.GetMarkerData(index), params))
        markers.SetMarker(index, jmAPP1, BuildExifMarker(params));
}

static void UpdateXMP(TIOParams& params) {
    TPXMarkerList& markers = params.JPEG_MarkerList();
    const int index =
        FindAPP1(markers, [](const QByteArray& data) { return !FindXmpPacket(data).isEmpty(); });
    ReplaceMarker(markers, jmAPP1, index,
                  params.XMP_Info().isEmpty() ? QByteArray() : BuildXmpMarker(params));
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
