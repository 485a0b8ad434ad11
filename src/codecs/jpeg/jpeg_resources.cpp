#include "codecs/jpeg/jpeg_resources.h"

#include <algorithm>

#include <QtEndian>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/jpeg/jpeg_markers.h"

namespace pixolan {

static constexpr QByteArrayView SegmentHeader("Photoshop 3.0\0", 14);
static constexpr QByteArrayView IPTCResourceStart = "8BIM\x04\x04";

// Resources too long for one segment go on in the next.
static QByteArray JoinedResources(const QList<QByteArray>& segments) {
    QByteArray resources;
    for (const QByteArray& segment : segments)
        if (segment.startsWith(SegmentHeader))
            resources += segment.mid(SegmentHeader.size());
    return resources;
}

// A resource is a signature, a number, a name behind its length, and data behind its size; name and data are
// padded to even lengths. One that is damaged takes all that is left.
static QList<QByteArray> SplitResources(QByteArrayView rest) {
    QList<QByteArray> resources;
    while (!rest.isEmpty()) {
        constexpr qsizetype NameAt = 6;
        qsizetype length = rest.size();
        if (rest.size() > NameAt) {
            const qsizetype sizeAt = NameAt + ((uint8_t(rest[NameAt]) + 2) & ~1);
            if (sizeAt + 4 <= rest.size())
                length = std::min(length,
                                  sizeAt + 4 +
                                      ((qsizetype(qFromBigEndian<uint32_t>(rest.data() + sizeAt)) + 1) & ~1));
        }
        resources << rest.first(length).toByteArray();
        rest = rest.sliced(length);
    }
    return resources;
}

static bool IsIPTCResource(const QByteArray& resource) {
    return resource.startsWith(IPTCResourceStart);
}

bool ReadIPTCResource(const QList<QByteArray>& segments, TPXIPTCInfoList& iptc) {
    for (const QByteArray& resource : SplitResources(JoinedResources(segments)))
        if (IsIPTCResource(resource) && iptc.LoadFromStandardBuffer(resource))
            return true;
    // Early programs wrote the datasets with other wrappings, or with none.
    return std::ranges::any_of(
        segments, [&](const QByteArray& segment) { return iptc.LoadFromStandardBuffer(segment); });
}

std::optional<QList<QByteArray>> ReplaceIPTCResource(const QList<QByteArray>& segments,
                                                     const TPXIPTCInfoList& iptc) {
    const QByteArray alone = iptc.SaveToStandardBuffer(true);
    if (alone.size() > LongestMarkerData)
        return std::nullopt;
    QList<QByteArray> others = SplitResources(JoinedResources(segments));
    others.removeIf(IsIPTCResource);
    // In front it lies in one segment, and nothing damaged hides it.
    const QByteArray resources = alone.mid(SegmentHeader.size()) + others.join();

    QList<QByteArray> result;
    constexpr qsizetype Room = LongestMarkerData - SegmentHeader.size();
    for (qsizetype at = 0; at < resources.size(); at += Room)
        result << SegmentHeader.toByteArray() + resources.mid(at, Room);
    for (const QByteArray& segment : segments)
        if (!segment.startsWith(SegmentHeader) && !TPXIPTCInfoList().LoadFromStandardBuffer(segment))
            result << segment;
    return result;
}

}
