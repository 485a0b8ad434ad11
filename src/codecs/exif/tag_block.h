// A TIFF structure in memory whose numbers are changed where they lie, so that no offset moves.
#pragma once

#include <cstdint>

#include <QByteArray>

namespace pixolan {

// Places count from the structure's first byte. One outside it raises EImageDataError.
class TTagBlock {
public:
    explicit TTagBlock(const QByteArray& bytes);

    QByteArray Bytes;

    // Numbers of 2 or 4 bytes, in the structure's byte order.
    uint32_t Get(int64_t place, int size) const;
    void Put(int64_t place, int size, uint32_t value);
    void Append(int size, uint32_t value);

    int64_t FirstDirectory() const { return Get(4, 4); }
    // Where the offset of the next directory stands.
    int64_t LinkOf(int64_t directory) const;

    // The place of a tag's entry, 0 when the directory has none.
    int64_t Find(int64_t directory, uint16_t tag) const;
    // A single short or long, or the offset of longer data. 0 for no entry.
    uint32_t Value(int64_t entry) const;
    // Nothing happens for no entry.
    void SetValue(int64_t entry, uint32_t value);

private:
    void Check(int64_t place, int size) const;
    int ValueSize(int64_t entry) const;

    const bool fIsBigEndian;
};

}
