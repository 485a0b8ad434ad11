// The types that DICOM values have (value representations), and the type of each tag of the standard.
#pragma once

#include <cstdint>

#include <QByteArrayView>

namespace pixolan {

// clang-format off
enum TPXDicomTagType : uint8_t {
    dvAE, dvAS, dvAT, dvCS, dvDA, dvDS, dvDT, dvFD, dvFL, dvIS, dvLO, dvLT, dvOB, dvOF, dvOW,
    dvPN, dvSH, dvSL, dvSQ, dvSS, dvST, dvTM, dvUI, dvUL, dvUN, dvUR, dvUS, dvUT, dvUSorSS, dvUnknown
};
// clang-format on

// Returns the type with these two letters, or dvUnknown when there is none. "SS" is dvSS.
TPXDicomTagType GetDicomVRIndex(QByteArrayView code);
const char* GetDicomVRCode(TPXDicomTagType type);

bool IsDicomNumberType(TPXDicomTagType type);
bool IsDicomTextType(TPXDicomTagType type);
// Returns the size in bytes of one number of a value, which is stored in the byte order of the file; 1 for
// texts and bytes.
int DicomUnitSize(TPXDicomTagType type);

struct TDicomDictEntry {
    uint16_t Group;
    uint16_t Element;
    TPXDicomTagType DataType;
};

// These return -1 and nullptr for a tag that the standard doesn't have.
int DicomFindTagRow(uint16_t group, uint16_t element);
const TDicomDictEntry* GetDicomDictEntry(uint16_t group, uint16_t element);
TPXDicomTagType GetDicomDictType(uint16_t group, uint16_t element, TPXDicomTagType whenUnknown);

}
