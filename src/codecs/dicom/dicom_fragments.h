// Compressed pixel data: a table of offsets, which may be empty, and then the frames in fragments.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include <QByteArray>

namespace pixolan {

class TStream;

// Remembers where the frames begin. What doesn't fit the file raises EImageDataError.
class TDicomFragments {
public:
    // The stream stands at the value of the pixel data, and must outlive this.
    TDicomFragments(TStream& stream, int frameCount);

    // Its fragments joined.
    QByteArray Frame(int index);

private:
    // The length of the fragment that begins there, with the stream at its data. Nothing for another tag.
    std::optional<int64_t> FragmentAt(int64_t position);
    void FindFramesWithoutTable(int64_t first, int frameCount);

    TStream& fStream;
    std::vector<int64_t> fStarts; // of each frame's first fragment
};

}
