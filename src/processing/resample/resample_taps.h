// The weights with which source columns (or rows) make up each target column (or row).
#pragma once

#include <cstdint>
#include <type_traits>
#include <vector>

#include "foundation/pxxDefs.h"
#include "processing/resample/resample_shares.h"

namespace pixolan {

// The filters rfTriangle to rfLinear.
double ResampleKernel(TResampleFilter filter, double x);
double ResampleKernelSupport(TResampleFilter filter);

struct TTapRange {
    int First = 0; // source index; may lie outside the image
    int Count = 0;
    size_t Weights = 0; // of the first one in TTaps::Weights
    float Divisor = 1;
};

// For the target indices `Begin` to `Begin` + `Ranges.size()` - 1.
struct TTaps {
    int Begin = 0;
    std::vector<TTapRange> Ranges;
    std::vector<float> Weights;
    int SourceFirst = 0; // of all ranges
    int SourceEnd = 0;

    const TTapRange& operator[](int targetIndex) const { return Ranges[size_t(targetIndex - Begin)]; }
};

// The first and the last pixels of both images lie upon each other. Weights are whole numbers, so that their
// sums are exact in a float: 1/256 is the unit, or a finer one where an image is reduced so much that all
// would become 0.
TTaps KernelTaps(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end);

// Added before a quotient is cut, so that a uniform image stays what it is. Sums of 8-bit samples are exact,
// and their quotients at least 1/400 away from the next whole number; sums of 16-bit ones may be off by a
// little.
template <typename T>
constexpr float AboveRounding = std::is_floating_point_v<T> ? 0
                                : sizeof(T) == 1            ? 0.001f
                                                            : 0.02f;

// Pixels beyond the edges: the image is mirrored.
inline int MirroredIndex(int index, int length) {
    if (index < 0)
        index = -index;
    else if (index >= length)
        index = 2 * length - index - 1;
    return index < 0 ? 0 : index >= length ? length - 1 : index;
}

// The same, with the mirrored pixels named.
TShares KernelShares(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end);

}
