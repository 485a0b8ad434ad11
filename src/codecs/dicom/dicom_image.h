// The description of the pixels in the tags of a DICOM file.
#pragma once

#include <array>
#include <optional>

#include <QByteArray>
#include <QString>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPXDicomTags;

// Stands for an unknown centre or width of a window.
constexpr double DicomWindowNotSet = 10'000'000;

// A table that samples are looked up in, as the file stores it: a colour channel of a palette, or measured
// values.
struct TDicomTable {
    int EntriesCount = 0; // 0 if unknown
    int FirstMapped = 0;  // the sample that stands for the first entry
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
    int HighBit = -1; // the highest of the stored bits in its cell; -1 if unknown
    bool IsSigned = false;
    bool IsPlanar = false;
    bool IsDerived = false; // processed after a device had taken it
    QString PhotometricInterpretation;
    TDPoint PixelSpacing; // millimetres from one pixel to the next, across and down; 0 if unknown
    TDPoint PixelShape;   // the sides of a pixel in any unit, if its spacing is unknown; 0 if not told

    // The measured value is the sample times the slope, plus the intercept. The window refers to measured
    // values.
    double RescaleIntercept = 0;
    double RescaleSlope = 1;
    double WindowCenter = DicomWindowNotSet;
    double WindowWidth = DicomWindowNotSet;
    std::optional<int> SmallestImagePixelValue;
    std::optional<int> LargestImagePixelValue;

    std::array<TDicomTable, 3> Palette; // red, green, blue
    TDicomTable MeasuredValues; // replaces slope and intercept in some old files; without entries in others

    // Takes the values of the top level, those that all frames share, and those of this frame alone. Values
    // without a tag stay as they are.
    void TakeFrom(const TPXDicomTags& tags, int frame);

    bool HasPalette() const { return SamplesPerPixel == 1 && PhotometricInterpretation == u"PALETTE COLOR"; }
    bool IsWhiteZero() const { return PhotometricInterpretation == u"MONOCHROME1"; }
    // Returns dots per inch, or 0.
    TDPoint Resolution() const;
    bool IsYCbCr() const { return PhotometricInterpretation.startsWith(u"YBR_FULL"); }
};

// Returns the first of the numbers that backslashes separate.
double DicomParseMultiValue(const QString& text, double byDefault);

}
