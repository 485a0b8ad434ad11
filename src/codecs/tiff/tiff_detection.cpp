// Distinguishes TIFF files from others that have the same structure.
#include <algorithm>
#include <cstdlib>

#include "codecs/guard.h"
#include "codecs/tiff/tiff.h"
#include "params/buffered_streams.h"
#include "params/tiff/tiff_bytes.h"

namespace pixolan {

static constexpr int BufferSize = 1024;

// Loads the first directory of the file that begins at `start`. Only looks for the others if it is empty, as
// there may be thousands.
static bool ReadFirstIFD(TStream& stream, const TTIFFLayout& layout, int64_t start,
                         TPXTIFFIFDReader& reader) {
    reader.SetLayout(layout);
    reader.Stream = &stream;
    reader.StreamBase = start;
    int imageCount = 0;
    return reader.LoadIFD(layout.FirstIFD) || reader.ReadIFD(0, layout.FirstIFD, imageCount);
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

// Cameras mark their files, or store a small preview where other programs look for the picture.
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

// Returns the beginning of long values, which are stored outside their directory.
static QByteArray BeginningOfValues(const TPXTIFFIFDReader& page, uint16_t tag, int64_t reach) {
    const int index = page.FindTAG(tag);
    const int64_t place = index < 0 ? 0 : page.GetDataPos(index);
    if (place <= 0 || place > page.Stream->Size() - page.StreamBase)
        return {};
    page.Stream->SetPosition(page.StreamBase + place);
    return page.Stream->ReadBytes(std::min(reach, page.GetDataLengthInBytes(index)));
}

bool HasTIFFLayers(TStream& stream) {
    return PeekStream(stream, false, [&] {
        constexpr uint16_t EditorsData = 37724;
        constexpr int64_t Reach = 4096; // the layers come first in the data
        const int64_t start = stream.Position();
        const auto layout = ReadTIFFHeader(stream);
        TPXTIFFIFDReader reader;
        if (!layout || !ReadFirstIFD(stream, *layout, start, reader))
            return false;
        const QByteArray data = BeginningOfValues(reader, EditorsData, Reach);
        // The names for 8, 16 and 32 bits, each with its letters in either byte order.
        constexpr const char* Names[] = {"Layr", "ryaL", "Lr16", "61rL", "Lr32", "23rL"};
        return std::ranges::any_of(Names, [&](const char* name) { return data.contains(name); });
    });
}

// ImageJ writes one directory for all planes of a large stack, and gives their number in the description. A
// page that was taken out of a stack has the same description, but no other planes. Python's tifffile does
// the same when it is asked to.
static bool HasPlanesWithoutPage(const TPXTIFFIFDReader& page, int64_t firstIFD) {
    constexpr QByteArrayView Count("\nimages=");
    QByteArray text = BeginningOfValues(page, 270, 256);
    if (text.startsWith('{')) // the keys of the user come first
        text = BeginningOfValues(page, 270, 1 << 24);
    const qsizetype at = text.startsWith("ImageJ=") ? text.indexOf(Count) : -1;
    const bool isTruncated = text.startsWith('{') && text.contains("\"truncated\": true");
    if (at < 0 && !isTruncated)
        return false;
    int pageCount = 0;
    TPXTIFFIFDReader(page).ReadIFD(0, firstIFD, pageCount);
    if (!isTruncated && std::strtoll(text.constData() + at + Count.size(), nullptr, 10) <= pageCount)
        return false;
    const auto number = [&](uint16_t tag, int64_t otherwise) {
        return double(page.ReadInteger(tag, 0, otherwise));
    };
    const double planeSize = number(256, 0) * number(257, 0) * number(277, 1) * number(258, 1) / 8;
    return double(page.Stream->Size() - page.StreamBase) - number(273, 0) >= planeSize * (pageCount + 1);
}

bool HasMoreThanTIFFPages(TStream& stream) {
    return PeekStream(stream, false, [&] {
        constexpr uint16_t MetaMorphPlanes = 33629, LSMRecords = 34412, PlanesOfVolume = 32997;
        constexpr uint32_t MicroManagerIndex = 54773648;
        const int64_t start = stream.Position();
        const auto layout = ReadTIFFHeader(stream);
        if (!layout)
            return false;
        const QByteArray behindHeader = stream.ReadBytes(4);
        if (behindHeader == TiffBytes(MicroManagerIndex, layout->LittleEndian) ||
            behindHeader.startsWith("CR")) // the mark of a camera's file
            return true;
        TPXTIFFIFDReader reader;
        if (!ReadFirstIFD(stream, *layout, start, reader))
            return false;
        const int planes = reader.FindTAG(MetaMorphPlanes); // has a value for each plane
        return reader.HasTag(LSMRecords) || reader.ReadInteger(PlanesOfVolume, 0, 1) > 1 ||
               (planes >= 0 && reader.GetDataNum(planes) > 1) ||
               HasPlanesWithoutPage(reader, layout->FirstIFD);
    });
}

}
