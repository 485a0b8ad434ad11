/*
 * Keeps the tags of a DICOM file true when some of its frames are picked, repeated or put in
 * another order. FitTagsToFrames first refuses files whose values can't be carried over, then
 * picks the functional groups and the lists with one value per frame, recalculates the times and
 * sets the new count. Frames are given as indexes from 0 into the old frames and must be below the
 * old count. HasValuesOfFrames tells beforehand whether the tags hold anything of this kind.
 */
#include "codecs/dicom/frame_tags.h"

#include <cmath>
#include <set>

#include <QtEndian>

#include "bitmap/metadata/dicom_tags.h"

namespace pixolan {

// Tags are written as one number with the group in the upper 16 bits: 0x00181065 is element 0x1065
// of group 0x0018.
static constexpr uint32_t FrameTimes = 0x00181065, GroupsOfFrames = 0x52009230;
// Names the tags that differ from frame to frame.
static constexpr uint32_t Pointers = 0x00280009;

// Labels, angles and places of slices, and the numbers with which nuclear medicine sorts its frames
static constexpr uint32_t ValuesOfFrames[] = {0x00182002, 0x00182003, 0x00182004, 0x00182005, 0x00540010,
                                              0x00540020, 0x00540030, 0x00540050, 0x00540060, 0x00540070,
                                              0x00540080, 0x00540090, 0x00540100};
// Steps of the table and the X-ray tube from frame to frame, the frames that are subtracted from others, and
// the distances between the planes of a radiation dose
static constexpr uint32_t ValuesThatDepend[] = {0x00181135, 0x00181136, 0x00181137, 0x00181520,
                                                0x00181521, 0x00286100, 0x3004000C};
// Numbers of frames that a viewer should show first, or that somebody has marked
static constexpr uint32_t NumbersOfFrames[] = {0x00082142, 0x00082143, 0x00286010,
                                               0x00286020, 0x00286022, 0x00286023};

static const TPXDicomTag* Find(const TPXDicomTags& tags, uint32_t number) {
    return tags.GetTag(uint16_t(number >> 16), uint16_t(number));
}

// Changes nothing when the tag hasn't a value for each frame.
static void ChooseValues(TPXDicomTags& tags, uint32_t number, std::span<const int> frames, int count) {
    const TPXDicomTag* const tag = Find(tags, number);
    if (!tag)
        return;
    const auto group = uint16_t(number >> 16), element = uint16_t(number);
    if (IsDicomTextType(tag->DataType)) {
        // With the values a\b\c and the frames 2 and 0, the result is c\a. An index beyond the
        // list yields an empty text, but such a list fails the count below and isn't stored.
        const QStringList values = tags.GetTagString(group, element).split('\\');
        QStringList chosen;
        for (const int frame : frames)
            chosen += values.value(frame);
        if (values.size() == count)
            tags.SetTagString(group, element, chosen.join('\\'));
        return;
    }
    // The type and the data are copied because the tag is deleted before it is added again, after
    // which its pointer can't be used.
    const int size = DicomUnitSize(tag->DataType);
    const TPXDicomTagType type = tag->DataType;
    const QByteArray values = tag->Data;
    // Binary values have a fixed size, so the number of bytes shows whether there is one for each
    // frame. With 2 bytes each, frame 2 has bytes 4 and 5.
    if (values.size() != qsizetype(size) * count)
        return;
    QByteArray chosen;
    for (const int frame : frames)
        chosen += values.mid(qsizetype(size) * frame, size);
    tags.DeleteTag(group, element);
    tags.AddTag(group, element, type, chosen);
}

// Each value is the time since the frame before.
static void ChooseTimes(TPXDicomTags& tags, std::span<const int> frames, int count) {
    const auto group = uint16_t(FrameTimes >> 16), element = uint16_t(FrameTimes);
    const QStringList values = tags.GetTagString(group, element).split('\\');
    if (values.size() != count)
        return;
    // Leaving out frames adds up the times between them, so the times are first turned into
    // starts. The times 0, 40, 40 and 60 start at 0, 40, 80 and 140, and the frames 0, 2 and 3
    // then get 0, 80 and 60.
    std::vector<double> starts;
    for (const QString& value : values)
        starts.push_back((starts.empty() ? 0 : starts.back()) + value.trimmed().toDouble());
    // The first chosen frame has none before it, so its time is 0. Later differences are made
    // positive, as the frames may run backwards.
    QStringList chosen("0");
    for (size_t i = 1; i < frames.size(); ++i)
        chosen +=
            QString::number(std::abs(starts[size_t(frames[i])] - starts[size_t(frames[i - 1])]), 'g', 10);
    tags.SetTagString(group, element, chosen.join('\\'));
}

static bool HasOverlaysOfFrames(const TPXDicomTags& tags) {
    // Overlays use these groups, and either element ties an overlay to certain frames.
    constexpr uint16_t FirstGroup = 0x6000, LastGroup = 0x601E, FrameCount = 0x0015, FirstFrame = 0x0051;
    return std::any_of(tags.begin(), tags.end(), [](const TPXDicomTag& tag) {
        return tag.Group >= FirstGroup && tag.Group <= LastGroup &&
               (tag.Element == FrameCount || tag.Element == FirstFrame);
    });
}

static bool HasAny(const TPXDicomTags& tags, std::span<const uint32_t> numbers) {
    return std::ranges::any_of(numbers, [&](uint32_t number) { return Find(tags, number); });
}

bool HasValuesOfFrames(const TPXDicomTags& tags) {
    // The bytes are the group 0x0018 and the element 0x1063 in little-endian order. A pointer to
    // this single duration doesn't make the frames differ.
    const QByteArray sameTime("\x18\0\x63\x10", 4); // all frames last equally long
    const TPXDicomTag* const pointers = Find(tags, Pointers);
    return (pointers && pointers->Data != sameTime) || Find(tags, GroupsOfFrames) || Find(tags, FrameTimes) ||
           HasAny(tags, ValuesOfFrames) || HasAny(tags, ValuesThatDepend) || HasOverlaysOfFrames(tags);
}

void SetFrameCount(TPXDicomTags& tags, int64_t count) {
    // These numbers would lead to other frames, or to none, once the frames have changed.
    for (const uint32_t number : NumbersOfFrames)
        tags.DeleteTag(uint16_t(number >> 16), uint16_t(number));
    tags.SetTagString(0x0028, 0x0008, QString::number(count));
}

bool FitTagsToFrames(TPXDicomTags& tags, std::span<const int> frames, int count) {
    TPXDicomItems* const groups = tags.GetTagChildren(GroupsOfFrames >> 16, uint16_t(GroupsOfFrames));
    // All refusals come before the first change, so the tags are untouched when this returns
    // false.
    if ((groups && int(groups->size()) != count) || HasOverlaysOfFrames(tags) ||
        HasAny(tags, ValuesThatDepend))
        return false;
    if (groups) {
        TPXDicomItems chosen;
        // The groups are copied, not moved, as the same frame may be chosen more than once.
        for (const int frame : frames)
            chosen.push_back((*groups)[size_t(frame)]);
        *groups = std::move(chosen);
    }
    // A set, because a tag may be in the fixed list and also be named by a pointer. Choosing twice
    // would undo a swap of two frames.
    std::set<uint32_t> ofFrames(std::begin(ValuesOfFrames), std::end(ValuesOfFrames));
    if (const TPXDicomTag* const pointers = Find(tags, Pointers))
        for (qsizetype at = 0; at + 4 <= pointers->Data.size(); at += 4) {
            // Each pointer is 4 bytes, the group and then the element, and an incomplete one at
            // the end is ignored.
            const char* const bytes = pointers->Data.constData() + at;
            ofFrames.insert(uint32_t(qFromLittleEndian<uint16_t>(bytes)) << 16 |
                            qFromLittleEndian<uint16_t>(bytes + 2));
        }
    // ChooseTimes handles these, and needs the original list with a time for each old frame.
    ofFrames.erase(FrameTimes);
    for (const uint32_t number : ofFrames)
        ChooseValues(tags, number, frames, count);
    ChooseTimes(tags, frames, count);
    SetFrameCount(tags, std::ssize(frames));
    return true;
}

}
