// What the tags of a DICOM file say about its pixels.
#pragma once

#include <array>
#include <optional>

#include <QByteArray>
#include <QString>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXDicomTags;

// Stands for a window's centre or width that isn't known.
constexpr double DicomWindowNotSet = 10'000'000;

// One colour of a palette as the file has it.
struct TDicomPaletteColor {
    int EntriesCount = 0; // 0: not told
    int FirstMapped = 0;  // the sample that has the first entry
    int Depth = 16;       // bits of an entry
    QByteArray Entries;
    QByteArray Segments; // a program that makes the entries
};

struct TDicomImage {
    QString TransferSyntax;
    int Width = 0;
    int Height = 0;
    int FrameCount = 1;
    int SamplesPerPixel = 1;
    int BitsAllocated = 0;
    int BitsStored = 0;
    bool HasHighBit = false;
    bool IsSigned = false;
    bool IsPlanar = false;
    QString PhotometricInterpretation;
    TDPoint PixelSpacing; // millimetres from one pixel to the next, across and down; 0: not told

    // A sample times the slope, plus the intercept, is the measured value, in whose unit the window is.
    double RescaleIntercept = 0;
    double RescaleSlope = 1;
    double WindowCenter = DicomWindowNotSet;
    double WindowWidth = DicomWindowNotSet;
    std::optional<int> SmallestImagePixelValue;
    std::optional<int> LargestImagePixelValue;

    std::array<TDicomPaletteColor, 3> Palette; // red, green, blue

    // From the top level and from what all frames share. Values that the tags lack stay as they are.
    void TakeFrom(const TPXDicomTags& tags);

    bool HasPalette() const { return SamplesPerPixel == 1 && PhotometricInterpretation == u"PALETTE COLOR"; }
    bool IsWhiteZero() const { return PhotometricInterpretation == u"MONOCHROME1"; }
    // In dots per inch, or 0.
    TDPoint Resolution() const;
    bool IsYCbCr() const { return PhotometricInterpretation.startsWith(u"YBR_FULL"); }
};

// The first of the numbers that backslashes separate.
double DicomParseMultiValue(const QString& text, double byDefault);

}
