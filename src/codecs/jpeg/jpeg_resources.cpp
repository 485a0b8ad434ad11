/*
 * Works on a sequence of tagged resources that may run across several APP13 segments.
 * JoinedResources strips the segment headers and puts the pieces together, TakeResource cuts off
 * one resource after another as a view, and ResourcesThat copies those that a condition accepts.
 * Edited blocks go back through SplitIntoSegments, which cuts them without regard to where a
 * resource ends. Segments without the header take no part in this, so the functions that build a
 * new list append the ones they keep after the others.
 */
#include "codecs/jpeg/jpeg_resources.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include <QtEndian>

#include "bitmap/metadata/meta_lists.h"
#include "codecs/jpeg/jpeg_markers.h"

namespace pixolan {

static constexpr QByteArrayView SegmentHeader("Photoshop 3.0\0", 14);
static constexpr QByteArrayView IPTCResourceStart = "8BIM\x04\x04";

// Resources that are too long for one segment continue in the next.
static QByteArray JoinedResources(const QList<QByteArray>& segments) {
    QByteArray resources;
    // The sum includes headers and skipped segments, so it is an upper limit, and appending needs
    // no second allocation.
    resources.reserve(std::transform_reduce(segments.begin(), segments.end(), qsizetype(0), std::plus(),
                                            [](const QByteArray& segment) { return segment.size(); }));
    for (const QByteArray& segment : segments)
        if (segment.startsWith(SegmentHeader))
            resources.append(QByteArrayView(segment).sliced(SegmentHeader.size()));
    return resources;
}

// Removes the first resource from `rest`, and returns it. It consists of a signature, a number, a name after
// its length, and data after its size; name and data are padded to even lengths. A damaged resource takes all
// that is left.
static QByteArrayView TakeResource(QByteArrayView& rest) {
    constexpr qsizetype NameAt = 6;
    qsizetype length = rest.size();
    if (rest.size() > NameAt) {
        // The length byte and the name together take an even number of bytes: a length of 0 gives
        // 2, and lengths of 4 and 5 both give 6.
        const qsizetype sizeAt = NameAt + ((uint8_t(rest[NameAt]) + 2) & ~1);
        // The size can be read only if its four bytes are there. With an empty name and a size of
        // 5, the resource takes 8 + 4 + 6 = 18 bytes; a size that points past the end is cut to
        // what is left.
        if (sizeAt + 4 <= rest.size())
            length = std::min(
                length, sizeAt + 4 + ((qsizetype(qFromBigEndian<uint32_t>(rest.data() + sizeAt)) + 1) & ~1));
    }
    // At least one byte is taken from a block that isn't empty, so the loops over `rest` come to
    // an end.
    const QByteArrayView resource = rest.first(length);
    rest = rest.sliced(length);
    return resource;
}

// Returns one block with the resources for which the condition holds.
template <typename T>
static QByteArray ResourcesThat(QByteArrayView resources, T&& condition) {
    QByteArray kept;
    kept.reserve(resources.size());
    while (!resources.isEmpty())
        if (const QByteArrayView resource = TakeResource(resources); condition(resource))
            kept.append(resource);
    return kept;
}

static QList<QByteArray> SplitIntoSegments(const QByteArray& resources) {
    // Each segment repeats the header, which leaves this much for resources. An empty block gives
    // no segments at all.
    constexpr qsizetype Room = LongestMarkerData - SegmentHeader.size();
    QList<QByteArray> segments;
    for (qsizetype at = 0; at < resources.size(); at += Room)
        segments << SegmentHeader.toByteArray() + resources.mid(at, Room);
    return segments;
}

QByteArray WithoutThumbnailResource(const QByteArray& resources) {
    return ResourcesThat(resources, [](QByteArrayView resource) {
        // An older kind of thumbnail has red and blue exchanged.
        return !resource.startsWith("8BIM\x04\x0C") && !resource.startsWith("8BIM\x04\x09");
    });
}

QList<QByteArray> WithoutThumbnailResource(const QList<QByteArray>& segments) {
    const QByteArray resources = JoinedResources(segments), kept = WithoutThumbnailResource(resources);
    // Resources are only dropped, never changed, so equal sizes mean that there was no thumbnail.
    // The segments then keep their division and order.
    if (kept.size() == resources.size())
        return segments;
    QList<QByteArray> result = SplitIntoSegments(kept);
    for (const QByteArray& segment : segments)
        if (!segment.startsWith(SegmentHeader))
            result << segment;
    return result;
}

TDPoint ReadResolutionResource(const QList<QByteArray>& segments) {
    constexpr qsizetype Size = 16, FixedPoint = 1 << 16;
    // The views taken below point into this array, so it needs a name and must live as long as the
    // loop.
    const QByteArray resources = JoinedResources(segments);
    for (QByteArrayView rest = resources; !rest.isEmpty();)
        if (const QByteArrayView resource = TakeResource(rest);
            resource.startsWith("8BIM\x03\xED") && resource.size() > Size) {
            // Counting from the end avoids parsing the name again. The two numbers are 8 bytes
            // apart and have 16 bits after the binary point: 0x00480000 / 65536 is 72.
            const char* data = resource.end() - Size;
            return {double(qFromBigEndian<uint32_t>(data)) / FixedPoint,
                    double(qFromBigEndian<uint32_t>(data + Size / 2)) / FixedPoint};
        }
    return {};
}

static bool IsIPTCResource(QByteArrayView resource) {
    return resource.startsWith(IPTCResourceStart);
}

QByteArray WithoutIPTCResource(const QByteArray& resources) {
    return ResourcesThat(resources, std::not_fn(IsIPTCResource));
}

QByteArray RightsResources(const QByteArray& resources) {
    return ResourcesThat(resources, [](QByteArrayView resource) {
        return resource.startsWith("8BIM\x04\x0A") || resource.startsWith("8BIM\x04\x0B");
    });
}

QByteArray RightsResources(const QList<QByteArray>& segments) {
    return RightsResources(JoinedResources(segments));
}

bool ReadIPTCResource(const QList<QByteArray>& segments, TPXIPTCInfoList& iptc) {
    const QByteArray resources = JoinedResources(segments);
    // A resource that has the right number but can't be loaded doesn't end the search; the next
    // one is tried.
    for (QByteArrayView rest = resources; !rest.isEmpty();)
        if (const QByteArrayView resource = TakeResource(rest);
            IsIPTCResource(resource) && iptc.LoadFromStandardBuffer(resource.toByteArray()))
            return true;
    // Early programs wrote the datasets in other containers, or without any.
    return std::ranges::any_of(
        segments, [&](const QByteArray& segment) { return iptc.LoadFromStandardBuffer(segment); });
}

std::optional<QList<QByteArray>> ReplaceIPTCResource(const QList<QByteArray>& segments,
                                                     const TPXIPTCInfoList& iptc, const QByteArray& more) {
    const QByteArray alone = iptc.SaveToStandardBuffer(true);
    // The buffer includes a segment header, so this is the limit for one complete segment. It also
    // ensures that the datasets fit in the first piece that SplitIntoSegments cuts.
    if (alone.size() > LongestMarkerData)
        return std::nullopt;
    const QByteArray others = WithoutIPTCResource(JoinedResources(segments));
    // At the front, the datasets are in a single segment, and no damaged resource hides them.
    QList<QByteArray> result = SplitIntoSegments(alone.mid(SegmentHeader.size()) + others + more);
    // Foreign segments are kept unless they load as datasets themselves, because those would
    // remain as an outdated copy. The test loads into a temporary list.
    for (const QByteArray& segment : segments)
        if (!segment.startsWith(SegmentHeader) && !TPXIPTCInfoList().LoadFromStandardBuffer(segment))
            result << segment;
    return result;
}

}
