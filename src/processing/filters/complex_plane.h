// A square of complex numbers, and its discrete Fourier transform.
#pragma once

#include <cstdint>
#include <functional>

#include "processing/rows/scratch.h"

namespace pixolan {

class TComplexPlane {
public:
    // The side is a power of two. The values aren't initialised. Raises std::bad_alloc if there is no memory.
    explicit TComplexPlane(int side) : fSide(side), fValues(int64_t(side) * side * 2) {}
    TComplexPlane(const TComplexPlane& source);
    TComplexPlane(TComplexPlane&&) = default;

    int Side() const { return fSide; }
    // A row holds first its real parts, then its imaginary ones.
    float* Real(int row) { return fValues.Data() + int64_t(row) * fSide * 2; }
    float* Imaginary(int row) { return Real(row) + fSide; }
    const float* Real(int row) const { return fValues.Data() + int64_t(row) * fSide * 2; }
    const float* Imaginary(int row) const { return Real(row) + fSide; }

    // The sign of the exponent.
    enum class TDirection : int8_t { Forward = -1, Inverse = 1 };
    // Scales the result by 1 / side in both directions. Calls `progress` on the calling thread with the
    // completed part, 0 to 1.
    void Transform(TDirection direction, const std::function<void(double)>& progress = {});

private:
    int fSide;
    TScratch<float> fValues;
};

}
