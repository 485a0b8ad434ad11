// The weights with which source columns (or rows) make up each target column (or row).
#pragma once

#include <cstdint>
#include <type_traits>
#include <vector>

#include "foundation/pxxDefs.h"
#include "processing/resample/resample_shares.h"

namespace pixolan {

// For the filters rfTriangle to rfLinear.
double ResampleKernel(TResampleFilter filter, double x);
double ResampleKernelSupport(TResampleFilter filter);

struct TTapRange {
    int First = 0; // source index; may lie outside the image
    int Count = 0;
    size_t Weights = 0; // index of the first one in TTaps::Weights
    float Divisor = 1;
};

// The taps of the target indexes `Begin` to `Begin` + `Ranges.size()` - 1.
struct TTaps {
    int Begin = 0;
    std::vector<TTapRange> Ranges;
    std::vector<float> Weights;
    int SourceFirst = 0; // of all ranges
    int SourceEnd = 0;

    const TTapRange& operator[](int targetIndex) const { return Ranges[size_t(targetIndex - Begin)]; }
};

// The first pixels of both images coincide, and so do the last ones. Weights are whole numbers, so that their
// sums are exact in a float. Their unit is 1/256, or a finer one if an image is reduced so much that all of
// them would become 0.
TTaps KernelTaps(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end);

// Added to a quotient before its fraction is cut off, so that a uniform image stays unchanged. Sums of 8-bit
// samples are exact, and their quotients are at least 1/400 away from the next whole number. Sums of 16-bit
// samples may be slightly off.
template <typename T>
constexpr float AboveRounding = std::is_floating_point_v<T> ? 0
                                : sizeof(T) == 1            ? 0.001f
                                                            : 0.02f;

// Returns the pixel that stands for one beyond the edges, where the image is mirrored.
inline int MirroredIndex(int index, int length) {
    if (index < 0)
        index = -index;
    else if (index >= length)
        index = 2 * length - index - 1;
    return index < 0 ? 0 : index >= length ? length - 1 : index;
}

// Returns the same as shares, in which mirrored pixels replace those beyond the edges.
TShares KernelShares(TResampleFilter filter, int sourceLength, int targetLength, int begin, int end);

}
