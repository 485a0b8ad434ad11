/*
 * Reads and overwrites numbers of a TIFF structure at given places, in the byte order that its
 * first two bytes tell. Access goes through Get and Put, which check the bounds before they touch
 * a byte. Places of entries come from Find, whose 0 Value and SetValue accept as no entry.
 */
#include "codecs/exif/tag_block.h"

#include "codecs/guard.h"

namespace pixolan {

// An entry is a tag and a type of two bytes each, a count and a value of four.
static constexpr int EntrySize = 12, TypeAt = 2, ValueAt = 8;

TTagBlock::TTagBlock(const QByteArray& bytes) : Bytes(bytes), fIsBigEndian(bytes.startsWith("MM")) {
    if (Get(2, 2) != 42)
        throw EImageDataError("TIFF", "the tags have no header");
}

void TTagBlock::Check(int64_t place, int size) const {
    if (place < 0 || place + size > Bytes.size())
        throw EImageDataError("TIFF", "an offset points outside the tags");
}

uint32_t TTagBlock::Get(int64_t place, int size) const {
    Check(place, size);
    uint32_t value = 0;
    for (int i = 0; i < size; ++i)
        value |= uint32_t(uint8_t(Bytes[qsizetype(place + i)])) << 8 * (fIsBigEndian ? size - 1 - i : i);
    return value;
}

void TTagBlock::Put(int64_t place, int size, uint32_t value) {
    Check(place, size);
    for (int i = 0; i < size; ++i)
        Bytes[qsizetype(place + i)] = char(value >> 8 * (fIsBigEndian ? size - 1 - i : i));
}

void TTagBlock::Append(int size, uint32_t value) {
    Bytes.append(size, 0);
    Put(Bytes.size() - size, size, value);
}

int64_t TTagBlock::LinkOf(int64_t directory) const {
    // A directory at 8 with 3 entries has its link at 8 + 2 + 3 * 12 = 46.
    return directory + 2 + int64_t(Get(directory, 2)) * EntrySize;
}

int64_t TTagBlock::Find(int64_t directory, uint16_t tag) const {
    for (int64_t entry = directory + 2, end = LinkOf(directory); entry < end; entry += EntrySize)
        if (Get(entry, 2) == tag)
            return entry;
    // No entry can stand at 0, since a directory begins with its count.
    return 0;
}

int TTagBlock::ValueSize(int64_t entry) const {
    constexpr uint32_t Short = 3;
    // A big-endian short fills the first two value bytes, so reading four would shift it by 16
    // bits.
    return Get(entry + TypeAt, 2) == Short ? 2 : 4;
}

uint32_t TTagBlock::Value(int64_t entry) const {
    return entry ? Get(entry + ValueAt, ValueSize(entry)) : 0;
}

void TTagBlock::SetValue(int64_t entry, uint32_t value) {
    if (entry)
        Put(entry + ValueAt, ValueSize(entry), value);
}

}
