// Transforms the rows, then the columns, by halving. Several lines are transformed side by side, one in each
// lane of a vector.
#include "processing/filters/complex_plane.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "foundation/storage/bits.h"
#include "processing/rows/bands.h"
#include "processing/rows/lanes.h"

namespace pixolan {

namespace {

// Sixteen 4-byte floats make 64 bytes, so with the alignment of TValues, Real and Imaginary start
// on a 64-byte boundary each.
constexpr int Lines = 16; // a cache line of each row

// The values of all lines at one position.
struct alignas(64) TValues {
    float Real[Lines], Imaginary[Lines];
};

// The factor for the second half of a block, as a complex number of magnitude 1.
struct TTurn {
    float Cos, Sin;
};

// Replaces the halves of a block with their sum and their difference, after turning the second half.
PX_WIDE_VECTORS void Halve(TValues* __restrict first, TValues* __restrict second, int count, TTurn turn) {
    for (int i = 0; i < count; ++i)
#pragma GCC unroll 2
        for (int k = 0; k < Lines; ++k) {
            // Both products are taken before second[i] is overwritten, as each needs the old real
            // and the old imaginary part.
            const float real = second[i].Real[k] * turn.Cos - second[i].Imaginary[k] * turn.Sin;
            const float imaginary = second[i].Real[k] * turn.Sin + second[i].Imaginary[k] * turn.Cos;
            // The difference comes first because the sum then replaces the value in `first` that
            // it is taken from.
            second[i].Real[k] = first[i].Real[k] - real;
            second[i].Imaginary[k] = first[i].Imaginary[k] - imaginary;
            first[i].Real[k] += real;
            first[i].Imaginary[k] += imaginary;
        }
}

// Transforms a buffer of fLength positions in place. Run leaves the results in bit-reversed order
// and unscaled, so callers fetch them through PlaceOf and multiply by Scale. After construction
// nothing changes, which lets several threads share one object, each with its own buffer.
class TLineTransform {
public:
    TLineTransform(int length, TComplexPlane::TDirection direction)
        : fLength(length), fScale(float(1 / std::sqrt(double(length)))) {
        // The length is a power of two, so this is its logarithm. For length 8, position 1 (001)
        // is paired with 4 (100). Length 1 has no bits and needs its own case, as shifting a
        // 32-bit value by 32 is undefined.
        const int bits = std::countr_zero(unsigned(length));
        for (int i = 0; i < length; ++i)
            fReversed.push_back(bits == 0 ? 0 : int(ReverseDWordBits(uint32_t(i)) >> (32 - bits)));
        // One table serves blocks of every size, as the angle depends only on the number of the
        // block within its level. For length 8 the blocks 0 to 3 get 0, 90, 45 and 135 degrees,
        // and a level with two blocks uses just the first two entries.
        for (int block = 0; block < length / 2; ++block) {
            const double angle = 2 * std::numbers::pi * fReversed[size_t(block) * 2] / length;
            fTurns.push_back({float(std::cos(angle)), float(int(direction) * std::sin(angle))});
        }
    }

    void Run(std::vector<TValues>& values) const { RunBlock(values.data(), fLength, 0); }
    // Returns where the result for a frequency lies afterwards. It still has to be scaled.
    size_t PlaceOf(int frequency) const { return size_t(fReversed[size_t(frequency)]); }
    float Scale() const { return fScale; }

private:
    // Works depth first, so that small blocks are finished while they are in the cache.
    void RunBlock(TValues* values, int length, int block) const {
        // A single value is its own transform. Returning here also keeps length 1 from reading
        // fTurns, which is empty then.
        const int half = length / 2;
        if (half == 0)
            return;
        Halve(values, values + half, half, fTurns[size_t(block)]);
        // The halves of block b are blocks 2b and 2b + 1 of the next level, which is how they find
        // their turns.
        RunBlock(values, half, 2 * block);
        RunBlock(values + half, half, 2 * block + 1);
    }

    int fLength;
    float fScale;
    std::vector<int> fReversed;
    std::vector<TTurn> fTurns;
};

void TransformRows(TComplexPlane& plane, int first, const TLineTransform& transform,
                   std::vector<TValues>& values) {
    // A side below 16 fills only that many lanes. The others are computed too, but never stored.
    const int side = plane.Side(), tile = std::min(side, Lines);
    const float scale = transform.Scale();
    // Copies by square tiles, as rows that lie a power of two apart displace each other in the cache.
    for (int left = 0; left < side; left += tile)
        for (int line = 0; line < tile; ++line) {
            const float *real = plane.Real(first + line), *imaginary = plane.Imaginary(first + line);
            for (int x = left; x < left + tile; ++x) {
                values[size_t(x)].Real[line] = real[x];
                values[size_t(x)].Imaginary[line] = imaginary[x];
            }
        }
    transform.Run(values);
    std::array<TValues, Lines> ordered;
    for (int left = 0; left < side; left += tile) {
        // Undoes the bit-reversed order for one tile, so that the loops below can write
        // consecutive pixels of a row.
        for (int i = 0; i < tile; ++i)
            ordered[size_t(i)] = values[transform.PlaceOf(left + i)];
        for (int line = 0; line < tile; ++line) {
            float *real = plane.Real(first + line) + left, *imaginary = plane.Imaginary(first + line) + left;
            for (int i = 0; i < tile; ++i) {
                real[i] = ordered[size_t(i)].Real[line] * scale;
                imaginary[i] = ordered[size_t(i)].Imaginary[line] * scale;
            }
        }
    }
}

void TransformColumns(TComplexPlane& plane, int first, const TLineTransform& transform,
                      std::vector<TValues>& values) {
    const int side = plane.Side();
    // Limits the copies to the width of a small plane, although the arithmetic covers all 16
    // lanes.
    const size_t bytes = size_t(std::min(side, Lines)) * sizeof(float);
    for (int y = 0; y < side; ++y) {
        std::memcpy(values[size_t(y)].Real, plane.Real(y) + first, bytes);
        std::memcpy(values[size_t(y)].Imaginary, plane.Imaginary(y) + first, bytes);
    }
    transform.Run(values);
    for (int y = 0; y < side; ++y) {
        TValues result = values[transform.PlaceOf(y)];
        for (int line = 0; line < Lines; ++line) {
            result.Real[line] *= transform.Scale();
            result.Imaginary[line] *= transform.Scale();
        }
        std::memcpy(plane.Real(y) + first, result.Real, bytes);
        std::memcpy(plane.Imaginary(y) + first, result.Imaginary, bytes);
    }
}

}

TComplexPlane::TComplexPlane(const TComplexPlane& source) : TComplexPlane(source.fSide) {
    std::copy_n(source.fValues.Data(), int64_t(fSide) * fSide * 2, fValues.Data());
}

void TComplexPlane::Transform(TDirection direction, const std::function<void(double)>& progress) {
    const TLineTransform transform(fSide, direction);
    double done = 0;
    // The columns are made from the finished rows, so the second pass must not begin before the
    // first has ended.
    for (auto transformLines : {TransformRows, TransformColumns}) {
        RunInBandCount(GetImageProcThreadCount(fSide, fSide), std::max(fSide / Lines, 1),
                       [&](int band, int first, int end) {
                           // Run overwrites its buffer, so bands can't share one.
                           std::vector<TValues> values(static_cast<size_t>(fSide));
                           for (int group = first; group < end; ++group) {
                               transformLines(*this, group * Lines, transform, values);
                               if (band == 0 && progress)
                                   progress(done + 0.5 * group / end);
                           }
                       });
        done += 0.5;
    }
}

}
