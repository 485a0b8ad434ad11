#include "processing/effects/hidden_data.h"

#include <algorithm>

#include <QtEndian>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

namespace {

constexpr int MarkerSize = 4, HeaderSize = 8;

// The bytes of an image, one after the other. `Bitmap` is const for reading.
template <typename Bitmap>
class TCarrier {
public:
    explicit TCarrier(Bitmap& bitmap) : fBitmap(bitmap), fRowSize(int64_t(bitmap.Width()) * 3) {}

    void Write(std::span<const char> bytes) {
        for (char byte : bytes)
            for (int bit = 0; bit < 8; ++bit)
                if (uint8_t& level = Next(); (level & 1) != (byte >> bit & 1))
                    level = level == 255 ? 254 : uint8_t(level + 1);
    }

    void Read(std::span<char> bytes) {
        for (char& byte : bytes) {
            byte = 0;
            for (int bit = 0; bit < 8; ++bit)
                byte = char(byte | (Next() & 1) << bit);
        }
    }

private:
    auto& Next() {
        if (fOffset == fRowSize) {
            fOffset = 0;
            ++fRow;
        }
        return fBitmap.Scanline(fRow)[fOffset++];
    }

    Bitmap& fBitmap;
    int64_t fRowSize;
    int fRow = 0;
    int64_t fOffset = 0;
};

int SpaceOf(const TPXBitmap& bitmap) {
    return bitmap.PixelFormat() == px24RGB ? CalcHiddenDataSpace({bitmap.Width(), bitmap.Height()}) : -1;
}

}

int CalcHiddenDataSpace(TSize image) {
    const int64_t pixels = std::min<int64_t>(int64_t(image.Width) * image.Height, INT64_MAX / 3);
    return int(std::min<int64_t>(pixels * 3 / 8 - HeaderSize, INT32_MAX));
}

bool WriteHiddenBytes(TPXBitmap& bitmap, std::span<const char> data) {
    if (std::ssize(data) > SpaceOf(bitmap))
        return false;
    char header[HeaderSize] = {};
    qToLittleEndian(int32_t(data.size()), header + MarkerSize);
    TCarrier carrier(bitmap);
    carrier.Write(header);
    carrier.Write(data);
    return true;
}

void InvalidateHiddenBytes(TPXBitmap& bitmap) {
    std::array<char, HeaderSize - 1> ones;
    ones.fill('\xFF');
    if (SpaceOf(bitmap) >= 0)
        TCarrier(bitmap).Write(ones);
}

int ReadHiddenBytes(const TPXBitmap& bitmap, std::span<char> buffer) {
    if (SpaceOf(bitmap) < 0)
        return 0;
    TCarrier carrier(bitmap);
    char header[HeaderSize];
    carrier.Read(header);
    const auto length = qFromLittleEndian<int32_t>(header + MarkerSize);
    if (qFromLittleEndian<int32_t>(header) != 0 || length < 0 || length > SpaceOf(bitmap))
        return 0;
    carrier.Read(buffer.first(std::min(buffer.size(), size_t(length))));
    return length;
}

}
