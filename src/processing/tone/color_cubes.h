// Three-dimensional colour tables.
#pragma once

#include <QString>
#include <vector>

#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

struct TRGBDouble {
    double R = 0;
    double G = 0;
    double B = 0;
};

// Output colours from 0 to 1, for `Size` steps of red, green and blue.
class TPX3DLutArray {
public:
    TPX3DLutArray() = default;
    explicit TPX3DLutArray(int size) : fSize(size), fColors(size_t(size) * size * size) {}

    int Size() const { return fSize; }
    TRGBDouble& At(int red, int green, int blue) {
        return fColors[(size_t(red) * fSize + green) * fSize + blue];
    }
    const TRGBDouble& At(int red, int green, int blue) const {
        return fColors[(size_t(red) * fSize + green) * fSize + blue];
    }

private:
    int fSize = 0;
    std::vector<TRGBDouble> fColors;
};

// Raises EPXException if the file isn't a valid table.
TPX3DLutArray LoadCubeFile(const QString& fileName);
void ApplyCubeLUTBitmap(TPXBitmap& bitmap, const TRect& region, const TPX3DLutArray& table, bool interpolate,
                        const TPercentEvent& onPercent = {});

}
