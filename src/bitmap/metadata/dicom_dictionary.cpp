/*
 * Describes the DICOM value types and finds the type of a tag in a built-in table. Lookups by tag
 * all go through DicomFindTagRow, which first maps a repeated tag to the one number listed for it
 * and then does a binary search. Codes is indexed by the type, so it must keep the order of the
 * enumeration.
 */
#include "bitmap/metadata/dicom_dictionary.h"

#include <algorithm>
#include <utility>

namespace pixolan {

static constexpr char Codes[dvUnknown + 1][3] = {"AE", "AS", "AT", "CS", "DA", "DS", "DT", "FD", "FL", "IS",
                                                 "LO", "LT", "OB", "OF", "OW", "PN", "SH", "SL", "SQ", "SS",
                                                 "ST", "TM", "UI", "UL", "UN", "UR", "US", "UT", "SS", "??"};

// Sorted by group and element.
static constexpr TDicomDictEntry Dictionary[] = {
#include "bitmap/metadata/dicom_dictionary.inc"
};

TPXDicomTagType GetDicomVRIndex(QByteArrayView code) {
    for (int type = 0; code.size() == 2 && type < dvUnknown; ++type)
        if (code[0] == Codes[type][0] && code[1] == Codes[type][1])
            return TPXDicomTagType(type);
    return dvUnknown;
}

const char* GetDicomVRCode(TPXDicomTagType type) {
    return Codes[std::min(type, dvUnknown)];
}

bool IsDicomNumberType(TPXDicomTagType type) {
    // dvAT holds tag numbers, and dvOW and dvOF hold bulk data, so their unit matters for the byte
    // order only.
    return DicomUnitSize(type) > 1 && type != dvAT && type != dvOW && type != dvOF;
}

bool IsDicomTextType(TPXDicomTagType type) {
    return DicomUnitSize(type) == 1 && type != dvOB && type != dvSQ && type != dvUN && type != dvUR &&
           type != dvUnknown;
}

int DicomUnitSize(TPXDicomTagType type) {
    switch (type) {
    case dvAT:
    case dvOW:
    case dvSS:
    case dvUS:
    case dvUSorSS:
        return 2;
    case dvFL:
    case dvOF:
    case dvSL:
    case dvUL:
        return 4;
    case dvFD:
        return 8;
    default:
        return 1;
    }
}

// Returns the number under which the dictionary lists a tag that the standard repeats over a range.
static std::pair<uint16_t, uint16_t> FirstOfRange(uint16_t group, uint16_t element) {
    if (element == 0) // the length of any group
        return {0x0000, 0x0000};
    // Keeps the lowest bit, which marks private groups. The overlay group 0x6002 becomes 0x6000,
    // while 0x6003 becomes 0x6001, matches neither family and is looked up unchanged.
    const uint16_t family = group & 0xFF01;
    if (family == 0x5000 || family == 0x6000) // curves, overlays
        return {family, element};
    return {group, element};
}

int DicomFindTagRow(uint16_t group, uint16_t element) {
    const auto numberOf = [](const TDicomDictEntry& entry) { return std::pair(entry.Group, entry.Element); };
    const auto wanted = FirstOfRange(group, element);
    // Finds the first row that isn't below `wanted`. That may be another tag or the end of the
    // table, so the row is compared once more.
    const auto* row = std::partition_point(std::begin(Dictionary), std::end(Dictionary),
                                           [&](const auto& entry) { return numberOf(entry) < wanted; });
    return row != std::end(Dictionary) && numberOf(*row) == wanted ? int(row - Dictionary) : -1;
}

const TDicomDictEntry* GetDicomDictEntry(uint16_t group, uint16_t element) {
    const int row = DicomFindTagRow(group, element);
    return row < 0 ? nullptr : &Dictionary[row];
}

TPXDicomTagType GetDicomDictType(uint16_t group, uint16_t element, TPXDicomTagType whenUnknown) {
    const TDicomDictEntry* entry = GetDicomDictEntry(group, element);
    return entry ? entry->DataType : whenUnknown;
}

}
