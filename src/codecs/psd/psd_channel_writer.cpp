/*
 * Packs channels of bitmaps with PackBits, behind a table with the packed length of each row. For
 * every row, GetChannelRow picks the samples and brings them to the order and depth of the file,
 * and PackRow compresses them. The lengths are known only after packing, so WritePsdChannels first
 * writes zeros in place of the table and goes back at the end, which needs a stream that can be
 * repositioned.
 */
#include "bitmap/pxxBitmaps.h"
#include "codecs/psd/psd_channels.h"
#include "foundation/storage/bits.h"
#include "processing/tone/tone.h"

namespace pixolan {

static void GetChannelRow(const TPsdChannel& channel, int y, int depth, std::span<uint8_t> row) {
    const TPXBitmap& bitmap = *channel.Bitmap;
    const TPXPixelFormat format = bitmap.PixelFormat();
    const int64_t width = bitmap.Width(), step = bitmap.ChannelCount();
    const int first = PsdSampleIndex(format, channel.Index);
    if (format == px1g) {
        CopyPixels(bitmap.Scanline(y), row.data(), bitmap.Width(), 1);
        InvertBytes(row.data(), int64_t(row.size()));
    } else if (format == px16g || format == px48RGB) {
        const uint16_t* samples = bitmap.Row<uint16_t>(y) + first;
        for (int64_t x = 0; x < width; ++x)
            qToBigEndian(samples[x * step], row.data() + 2 * x);
    } else {
        const uint8_t* samples = bitmap.Scanline(y) + first;
        const int size = depth / 8, middle = format == pxCIELab && channel.Index > 0 ? 128 : 0;
        uint8_t* target = row.data();
        // In a 16-bit document both bytes get the same value, so 255 becomes 65535 and not 65280.
        // With 8 bits both assignments hit the same byte.
        for (int64_t x = 0; x < width; ++x)
            target[x * size] = target[x * size + size - 1] = uint8_t(samples[x * step] + middle);
    }
}

// Packs a row with PackBits. Runs of fewer than four bytes stay among the literal ones.
static void PackRow(std::span<const uint8_t> row, std::vector<uint8_t>& packed) {
    constexpr ptrdiff_t LongestPacket = 128, ShortestRun = 4;
    packed.clear();
    auto literals = row.begin();
    auto writeLiterals = [&](auto end) {
        for (ptrdiff_t count; (count = std::min(end - literals, LongestPacket)) > 0; literals += count) {
            packed.push_back(uint8_t(count - 1));
            packed.insert(packed.end(), literals, literals + count);
        }
    };
    for (auto at = row.begin(); at != row.end();) {
        const auto limit = at + std::min(row.end() - at, LongestPacket);
        const auto end = std::find_if(at + 1, limit, [&](uint8_t byte) { return byte != *at; });
        if (end - at >= ShortestRun) {
            writeLiterals(at);
            // A count byte of 1 - n announces a run of n bytes, and n - 1 a literal packet. So 7 7
            // 7 7 1 2 becomes FD 07 01 01 02.
            packed.insert(packed.end(), {uint8_t(1 - (end - at)), *at});
            literals = end;
        }
        at = end;
    }
    writeLiterals(row.end());
}

bool WritePsdChannels(TStream& stream, const TPSDHeader& header, std::span<const TPsdChannel> channels,
                      TRowProgress& progress) {
    // The first bitmap gives the size for all, so there must be at least one channel, and the
    // bitmaps must be equally large.
    const int width = channels[0].Bitmap->Width(), height = channels[0].Bitmap->Height();
    WriteBigEndian<uint16_t>(stream, psdPackBits);
    const int64_t tablePosition = stream.Position();
    stream.WriteBytes(QByteArray(int64_t(channels.size()) * height * header.RowLengthSize(), '\0'));

    TMemoryStream table;
    std::vector<uint8_t> row(size_t(CalcRowLength(width, header.Depth, 8))), packed;
    for (const TPsdChannel& channel : channels)
        for (int y = 0; y < height; ++y) {
            GetChannelRow(channel, y, header.Depth, row);
            PackRow(row, packed);
            stream.WriteBuffer(packed.data(), int64_t(packed.size()));
            WritePsdLength(table, header.RowLengthSize(), int64_t(packed.size()));
            // After a stop the table still holds zeros, so the stream has no complete document.
            if (!progress.Advance())
                return false;
        }
    const int64_t end = stream.Position();
    stream.SetPosition(tablePosition);
    stream.WriteBytes(table.Bytes());
    stream.SetPosition(end);
    return true;
}

}
