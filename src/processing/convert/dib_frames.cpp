// Decodes video frames in the layouts of cameras and old video files.

#include <algorithm>
#include <cstring>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "foundation/colors/color_spaces.h"
#include "processing/convert/dib.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

using TConvert = TRGB (*)(int y, int u, int v);

// Calculates with integers, as the makers of the YUY2 and NV12 layouts do.
TRGB ConvertByIntegers(int y, int u, int v) {
    // 298 / 256 stretches the video range of 16 to 235 to a full byte, and 128 rounds: y = 235
    // gives 65390 / 256 = 255, and y = 16 gives 0.
    int c = 298 * (y - 16) + 128;
    // Blue comes first in TRGB. Strong colours leave the range of a byte, so each sum is clamped.
    return {ClampByte((c + 516 * (u - 128)) / 256), ClampByte((c - 100 * (u - 128) - 208 * (v - 128)) / 256),
            ClampByte((c + 409 * (v - 128)) / 256)};
}

TRGB* TargetRow(TPXBaseBitmap& bitmap, int row, TFrameRows rows) {
    return WriteRow<TRGB>(bitmap, rows == TFrameRows::TopDown ? row : bitmap.GetHeight() - 1 - row);
}

// Several pixels side by side that share samples. `Offsets` has the places of each pixel's Y, U and V in the
// group.
struct TGroup {
    // At most 8, the length of Offsets. The entries after the last pixel aren't read.
    int Pixels;
    int Bytes;
    std::array<std::array<uint8_t, 3>, 8> Offsets;
};

// Takes the size of the frame from the bitmap, which must therefore be allocated beforehand.
bool DecodeGroups(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows, const TGroup& group,
                  TConvert convert = YUVToTRGB) {
    int width = bitmap.GetWidth(), height = bitmap.GetHeight();
    // A row ends with a whole group: 5 pixels in groups of 2 with 4 bytes take 3 groups, or 12
    // bytes.
    int64_t stride = int64_t((width + group.Pixels - 1) / group.Pixels) * group.Bytes;
    if (stride * height > int64_t(data.size()))
        return false;
    for (int y = 0; y < height; ++y) {
        const uint8_t* p = data.data() + y * stride;
        TRGB* out = TargetRow(bitmap, y, rows);
        // In the last group, only the pixels inside the width are written.
        for (int x = 0; x < width; x += group.Pixels, p += group.Bytes)
            for (int i = 0; i < std::min(group.Pixels, width - x); ++i) {
                auto [luma, u, v] = group.Offsets[size_t(i)];
                out[x + i] = convert(p[luma], p[u], p[v]);
            }
    }
    return true;
}

// Decodes one plane for Y and one each for U and V, which are `shrink` times smaller on both sides.
bool DecodePlanes(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows, int shrink, bool uFirst) {
    int width = bitmap.GetWidth(), height = bitmap.GetHeight();
    // Rounded down, so 5 columns with a shrink of 2 have 2 samples. The fifth pixel would need
    // sample 4 / 2 = 2 and takes the last one, sample 1, instead. The same goes for the rows.
    int chromaWidth = width / shrink, chromaHeight = height / shrink;
    int64_t lumaSize = int64_t(width) * height, chromaSize = int64_t(chromaWidth) * chromaHeight;
    // Without a chroma sample, the limits used below would become -1.
    if (chromaSize < 1 || lumaSize + 2 * chromaSize > int64_t(data.size()))
        return false;
    const uint8_t* first = data.data() + lumaSize;
    for (int y = 0; y < height; ++y) {
        const uint8_t* luma = data.data() + int64_t(y) * width;
        const uint8_t* u = first + int64_t(std::min(y / shrink, chromaHeight - 1)) * chromaWidth;
        const uint8_t* v = u + chromaSize;
        // `u` pointed to the plane that comes first, which holds V in this case.
        if (!uFirst)
            std::swap(u, v);
        TRGB* out = TargetRow(bitmap, y, rows);
        for (int x = 0; x < width; ++x) {
            int chroma = std::min(x / shrink, chromaWidth - 1);
            out[x] = YUVToTRGB(luma[x], u[chroma], v[chroma]);
        }
    }
    return true;
}

}

bool DecodeI420ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodePlanes(data, bitmap, rows, 2, true);
}

bool DecodeYV12ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodePlanes(data, bitmap, rows, 2, false);
}

// Blocks of 4 x 4 pixels share one U and one V.
bool DecodeYVU9ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodePlanes(data, bitmap, rows, 4, false);
}

// The bytes are U Y Y V Y Y for four pixels.
bool DecodeIYU1ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodeGroups(data, bitmap, rows, {4, 6, {{{1, 0, 3}, {2, 0, 3}, {4, 0, 3}, {5, 0, 3}}}});
}

bool DecodeIYU2ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodeGroups(data, bitmap, rows, {1, 3, {{{1, 0, 2}}}});
}

// Two Y serve four pixels, so the two pixels of a pair get the same colour.
bool DecodeY211ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodeGroups(data, bitmap, rows, {4, 4, {{{0, 1, 3}, {0, 1, 3}, {2, 1, 3}, {2, 1, 3}}}});
}

// The first four pixels share U and V in bytes 0 and 2, the last four those in bytes 4 and 6.
bool DecodeY41PToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodeGroups(
        data, bitmap, rows,
        {8,
         12,
         {{{1, 0, 2}, {3, 0, 2}, {5, 0, 2}, {7, 0, 2}, {8, 4, 6}, {9, 4, 6}, {10, 4, 6}, {11, 4, 6}}}});
}

// Each of four Y has 5 bits, and U and V have 6. All are expanded to 8 bits.
bool DecodeCLJRToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    int width = bitmap.GetWidth(), height = bitmap.GetHeight();
    int64_t stride = int64_t((width + 3) / 4) * 4;
    if (stride * height > int64_t(data.size()))
        return false;
    for (int y = 0; y < height; ++y) {
        TRGB* out = TargetRow(bitmap, y, rows);
        for (int x = 0; x < width; ++x) {
            uint32_t word;
            // Four pixels take 4 bytes, so x & ~3 is also the byte offset of the word: pixels 4 to
            // 7 are in bytes 4 to 7. Copying the word works at any alignment.
            std::memcpy(&word, data.data() + y * stride + (x & ~3), 4);
            int luma = word >> (12 + 5 * (x & 3)) & 31, u = word >> 6 & 63, v = word & 63;
            // Repeating the top bits below lets the largest value reach 255: 31 becomes 248 | 7,
            // and 63 becomes 252 | 3.
            out[x] = YUVToTRGB(luma << 3 | luma >> 2, u << 2 | u >> 4, v << 2 | v >> 4);
        }
    }
    return true;
}

bool DecodeUYVYToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodeGroups(data, bitmap, rows, {2, 4, {{{1, 0, 2}, {3, 0, 2}}}});
}

bool DecodeYVYUToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodeGroups(data, bitmap, rows, {2, 4, {{{0, 3, 1}, {2, 3, 1}}}});
}

bool DecodeYUY2ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows) {
    return DecodeGroups(data, bitmap, rows, {2, 4, {{{0, 1, 3}, {2, 1, 3}}}}, ConvertByIntegers);
}

bool DecodeNV12ToBitmap(TFrameData data, TPXBaseBitmap& bitmap, TFrameRows rows, int stride) {
    int width = bitmap.GetWidth(), height = bitmap.GetHeight();
    int64_t lumaStride = stride > 0 ? stride : (int64_t(width) + 3) / 4 * 4;
    int64_t chromaStride = stride > 0 ? stride : (int64_t(width / 2) * 2 + 3) / 4 * 4;
    int chromaWidth = width / 2, chromaHeight = height / 2;
    // The last chroma row needs only its pairs, not a full stride. A stride shorter than the width
    // is refused, as the rows would overlap.
    if (lumaStride < width || chromaStride < chromaWidth * 2 || chromaWidth < 1 || chromaHeight < 1 ||
        lumaStride * height + chromaStride * (chromaHeight - 1) + chromaWidth * 2 > int64_t(data.size()))
        return false;
    for (int y = 0; y < height; ++y) {
        const uint8_t* luma = data.data() + y * lumaStride;
        const uint8_t* chroma =
            data.data() + lumaStride * height + std::min(y / 2, chromaHeight - 1) * chromaStride;
        TRGB* out = TargetRow(bitmap, y, rows);
        for (int x = 0; x < width; ++x) {
            // Two columns share a pair of U and V: x = 5 reads pair 2, in bytes 4 and 5. An odd
            // last column takes the last pair again.
            const uint8_t* uv = chroma + std::min(x / 2, chromaWidth - 1) * 2;
            out[x] = ConvertByIntegers(luma[x], uv[0], uv[1]);
        }
    }
    return true;
}

}
