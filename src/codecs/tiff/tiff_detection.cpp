// Telling TIFF files from the others that have their structure.
#include <algorithm>

#include "codecs/guard.h"
#include "codecs/tiff/tiff.h"
#include "params/buffered_streams.h"
#include "params/tiff/tiff_container.h"

namespace pixolan {

static constexpr int BufferSize = 1024;

// Loads the first directory of what begins at the stream's position.
static bool ReadFirstIFD(TStream& stream, const TTIFFLayout& layout, int64_t start,
                         TPXTIFFIFDReader& reader) {
    reader.SetLayout(layout);
    reader.Stream = &stream;
    reader.StreamBase = start;
    int imageCount = 0;
    return reader.ReadIFD(0, layout.FirstIFD, imageCount);
}

bool IsTIFFStream(TStream& stream) {
    return PeekStream(stream, false, [&] {
        TPXBufferedReadStream buffered(stream, BufferSize, false);
        if (BytesLeft(buffered) <= 20)
            return false;
        const int64_t start = buffered.Position();
        const auto layout = ReadTIFFHeader(buffered);
        TPXTIFFIFDReader reader;
        return layout && ReadFirstIFD(buffered, *layout, start, reader) && reader.HasTag(256) &&
               reader.HasTag(257);
    });
}

bool IsHDPhotoStream(TStream& stream) {
    return PeekStream(stream, false, [&] {
        TPXBufferedReadStream buffered(stream, BufferSize, false);
        const int64_t start = buffered.Position();
        TTIFFLayout layout;
        if (BytesLeft(buffered) <= 8 || buffered.ReadBytes(2) != "II")
            return false;
        buffered.Seek(2, soCurrent);
        layout.FirstIFD = buffered.ReadValue<uint32_t>();
        TPXTIFFIFDReader reader;
        constexpr uint16_t Tags[] = {48256, 48257, 48129, 48320, 48321};
        return ReadFirstIFD(buffered, layout, start, reader) &&
               std::all_of(std::begin(Tags), std::end(Tags),
                           [&](uint16_t tag) { return reader.HasTag(tag); });
    });
}

// Cameras mark their files, or put a small preview where other programs look for the picture.
bool IsTIFFCameraRaw(TStream& stream) {
    return PeekStream(stream, false, [&] {
        const int64_t start = stream.Position();
        const auto layout = ReadTIFFHeader(stream);
        TPXTIFFIFDReader reader;
        if (!layout || layout->IsBigTIFF || !ReadFirstIFD(stream, *layout, start, reader))
            return false;
        if (int version = reader.FindTAG(50706); version >= 0)
            if (reader.GetDataType(version) == tdByte && reader.GetDataNum(version) == 4)
                return true;
        const int64_t photometric = reader.ReadInteger(262, 0, 0);
        if (photometric == 32803 || photometric == 34892)
            return true;
        return reader.HasTag(330) && reader.HasTag(37398) && reader.ReadInteger(256, 0, 0) < 200 &&
               reader.ReadInteger(257, 0, 0) < 200;
    });
}

bool IsTIFFPreview(TStream& stream) {
    return PeekStream(stream, false, [&] {
        const int64_t start = stream.Position();
        const auto layout = ReadTIFFHeader(stream);
        TPXTIFFIFDReader reader;
        return layout && ReadFirstIFD(stream, *layout, start, reader) && reader.HasTag(330) &&
               (reader.ReadInteger(254, 0, 0) & 1) != 0;
    });
}

bool HasTIFFLayers(TStream& stream) {
    return PeekStream(stream, false, [&] {
        constexpr uint16_t EditorsData = 37724;
        constexpr int64_t Reach = 4096; // the layers come first in it
        const int64_t start = stream.Position();
        const auto layout = ReadTIFFHeader(stream);
        TPXTIFFIFDReader reader;
        if (!layout || !ReadFirstIFD(stream, *layout, start, reader) || !reader.HasTag(EditorsData))
            return false;
        const int index = reader.FindTAG(EditorsData);
        const int64_t place = reader.GetDataPos(index);
        if (place <= 0 || place > stream.Size() - start)
            return false;
        stream.SetPosition(start + place);
        const QByteArray data = stream.ReadBytes(std::min(Reach, reader.GetDataLengthInBytes(index)));
        // For 8, 16 and 32 bits, each with its letters in either byte order.
        constexpr const char* Names[] = {"Layr", "ryaL", "Lr16", "61rL", "Lr32", "23rL"};
        return std::ranges::any_of(Names, [&](const char* name) { return data.contains(name); });
    });
}

}
