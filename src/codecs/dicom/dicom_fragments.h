// Compressed pixel data: a table of offsets, which may be empty, and then the frames in fragments.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <QByteArray>

namespace pixolan {

class TStream;

// Remembers where the frames begin. Raises EImageDataError for positions and lengths that don't fit the file.
class TDicomFragments {
public:
    // The stream is at the value of the pixel data, and must outlive this object.
    TDicomFragments(TStream& stream, int frameCount);

    // Returns the joined fragments of a frame.
    QByteArray Frame(int index);

private:
    // Returns the length of the fragment that begins at `position`, with the stream at its data. Nothing for
    // another tag.
    std::optional<int64_t> FragmentAt(int64_t position);
    void FindFramesWithoutTable(int64_t first, int frameCount);

    TStream& fStream;
    std::vector<int64_t> fStarts; // of each frame's first fragment
};

}
