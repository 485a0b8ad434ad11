/*
 * Finds the frames of compressed pixel data and joins the fragments of one frame on request. The
 * constructor reads the table of offsets and notes where each frame starts, or walks through the
 * fragments if the table is empty. Frame then goes from one start towards the next. Both rely on
 * FragmentAt, which seeks in the shared stream and leaves it at the data of the fragment.
 */
#include "codecs/dicom/dicom_fragments.h"

#include "codecs/dicom/dicom_elements.h"
#include "codecs/guard.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

struct TItemHeader {
    uint16_t Group;
    uint16_t Element;
    uint32_t Length;
};

constexpr int64_t HeaderSize = sizeof(TItemHeader);

}

TDicomFragments::TDicomFragments(TStream& stream, int frameCount) : fStream(stream) {
    const std::optional<int64_t> tableSize = FragmentAt(stream.Position());
    if (!tableSize || *tableSize > BytesLeft(stream))
        throw EImageDataError("DICOM", "the table of the frames' offsets is damaged");
    const int64_t first = stream.Position() + *tableSize;
    // All fragments belong to a single frame, so the offsets needn't be read.
    if (frameCount == 1) {
        fStarts = {first};
    } else if (*tableSize == 0) {
        FindFramesWithoutTable(first, frameCount);
    } else {
        // A table of 12 bytes gives three starts at most, even if five frames are announced.
        for (int64_t left = std::min<int64_t>(frameCount, *tableSize / 4); left > 0; --left) {
            const int64_t start = first + stream.ReadValue<uint32_t>();
            if (start == first && !fStarts.empty()) // announced, but never written
                break;
            fStarts.push_back(start);
        }
    }
}

std::optional<int64_t> TDicomFragments::FragmentAt(int64_t position) {
    fStream.SetPosition(position);
    TItemHeader header;
    if (!fStream.TryReadValue(header) || (uint32_t(header.Group) << 16 | header.Element) != DicomItemTag)
        return std::nullopt;
    return header.Length;
}

// Each fragment is a frame. If there are more fragments than frames, a frame begins with the marker at the
// start of a JPEG or JPEG 2000 datastream.
void TDicomFragments::FindFramesWithoutTable(int64_t position, int frameCount) {
    std::vector<int64_t> marked;
    while (const std::optional<int64_t> length = FragmentAt(position)) {
        fStarts.push_back(position);
        const QByteArray first = fStream.ReadBytes(3);
        if (first == "\xFF\xD8\xFF" || first == "\xFF\x4F\xFF")
            marked.push_back(position);
        position += HeaderSize + *length;
    }
    // If 2 frames lie in 6 fragments, only the marked fragments start a frame. Without a marker,
    // each fragment remains a start.
    if (int64_t(fStarts.size()) > frameCount && !marked.empty())
        fStarts = std::move(marked);
}

QByteArray TDicomFragments::Frame(int index) {
    QByteArray frame;
    // A negative index becomes a huge one here, and so ends in the error below.
    if (size_t(index) < fStarts.size()) {
        // The last frame, or one whose successor doesn't lie behind it, goes on until FragmentAt
        // meets another tag.
        const bool hasNext = size_t(index) + 1 < fStarts.size() && fStarts[index + 1] > fStarts[index];
        const int64_t end = hasNext ? fStarts[index + 1] : INT64_MAX;
        for (int64_t position = fStarts[index]; position < end; position = fStream.Position()) {
            const std::optional<int64_t> length = FragmentAt(position);
            if (!length)
                break;
            frame += ReadExactly(fStream, *length, "DICOM");
        }
    }
    if (frame.isEmpty())
        throw EImageDataError("DICOM", FormatTextDot("the data of frame %d is missing", index));
    return frame;
}

}
