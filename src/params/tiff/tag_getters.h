// Base class for access to the values of a TIFF directory by tag.
#pragma once

#include "params/tiff/tiff_container.h"

namespace pixolan {

// Absent tags read as 0 or empty unless a default is given.
class TPXTagGetters {
public:
    bool TagExists(uint16_t tag) const { return fIFD.HasTag(tag); }
    // Returns the size of the values in bytes.
    int64_t TagLength(uint16_t tag) const {
        return TagExists(tag) ? fIFD.GetDataLengthInBytes(fIFD.FindTAG(tag)) : 0;
    }
    int GetDataType(uint16_t tag) const { return TagExists(tag) ? fIFD.GetDataType(fIFD.FindTAG(tag)) : 0; }

    int64_t GetInteger(uint16_t tag) const { return fIFD.ReadInteger(tag, 0, 0); }
    int GetIntegerIndexed(uint16_t tag, int index) const { return int(fIFD.ReadInteger(tag, index, 0)); }
    std::vector<int64_t> GetIntegerArray(uint16_t tag) const { return fIFD.ReadArrayIntegers(tag); }
    double GetRational(uint16_t tag, double defaultValue) const {
        return fIFD.ReadRational(tag, 0, defaultValue);
    }
    double GetRationalIndexed(uint16_t tag, int index, double defaultValue) const {
        return fIFD.ReadRational(tag, index, defaultValue);
    }
    QByteArray GetRawData(uint16_t tag) const { return fIFD.ReadRawData(tag); }
    QByteArray GetString(uint16_t tag) const { return fIFD.ReadString(tag, true); }
    QByteArray GetMiniString(uint16_t tag) const { return GetString(tag); }

protected:
    ~TPXTagGetters() = default;

    TPXTIFFIFDReader fIFD;
};

}
