// The beginning of icon and cursor files: a header, and an entry for each image.
#pragma once

#include <cstdint>

#include "platform/geometry.h"

namespace pixolan {

enum TIconType : uint16_t { itIcon = 1, itCursor = 2 };

struct TIconDirectoryHeader {
    uint16_t Reserved;
    uint16_t Type;
    uint16_t Count;
};
static_assert(sizeof(TIconDirectoryHeader) == 6);

struct TIconDirectoryEntry {
    uint8_t Width; // 0 means 256
    uint8_t Height;
    uint8_t ColorCount;
    uint8_t Reserved;
    uint16_t Planes; // of cursors: the hot spot
    uint16_t BitCount;
    uint32_t DataSize;
    uint32_t DataOffset; // from the header's first byte

    TSize Size() const { return {Width ? Width : 256, Height ? Height : 256}; }
};
static_assert(sizeof(TIconDirectoryEntry) == 16);

}
