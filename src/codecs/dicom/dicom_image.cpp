/*
 * Turns the tags of a file into the plain numbers and texts that describe its pixels. TakeFrom
 * walks through the top level and the groups that apply to one frame, and hands each tag to
 * TakeTag, which offers it to every Take function; those that don't know its number ignore it. A
 * later tag overwrites what an earlier one has set. Signed values depend on IsSigned, so the tag
 * that sets it has to come before them.
 */
#include "codecs/dicom/dicom_image.h"

#include <cmath>

#include <QtEndian>

#include "bitmap/metadata/dicom_tags.h"
#include "foundation/text/numbers.h"
#include "platform/text/text.h"

namespace pixolan {

// Text such as "nan" or "inf" also gives the default, so callers get a finite number if their
// default is one.
double DicomParseMultiValue(const QString& text, double byDefault) {
    const double value = StrToFloatAnySepDef(text.section('\\', 0, 0).trimmed(), byDefault);
    return std::isfinite(value) ? value : byDefault;
}

TDPoint TDicomImage::Resolution() const {
    constexpr double MillimetresPerInch = 25.4;
    // Spacing that is unknown on one side makes both unknown. A spacing of 0.5 mm gives 25.4 / 0.5
    // = 50.8 dots per inch.
    if (PixelSpacing.X <= 0 || PixelSpacing.Y <= 0)
        return {};
    return {MillimetresPerInch / PixelSpacing.X, MillimetresPerInch / PixelSpacing.Y};
}

static void TakeText(TDicomImage& image, const TPXDicomTag& tag) {
    const auto text = [&] { return AnsiFieldToText(tag.Data).trimmed(); };
    // "0.5\0.25" becomes X = 0.25 and Y = 0.5. A lone number is taken as Y and leaves X at 0.
    const auto sides = [&] { // stored as down, across
        return TDPoint(DicomParseMultiValue(text().section('\\', 1, 1), 0), DicomParseMultiValue(text(), 0));
    };
    switch (tag.Number()) {
    case 0x00181164: // at the detector; the spacing in the body replaces it if there is one
    case 0x00280030:
        image.PixelSpacing = sides();
        break;
    case 0x00280034:
        image.PixelShape = sides();
        break;
    case 0x00020010:
        image.TransferSyntax = text();
        break;
    case 0x00080008:
        image.IsDerived = text().startsWith(QLatin1String("DERIVED"));
        break;
    case 0x00280004:
        image.PhotometricInterpretation = text().toUpper();
        break;
    case 0x00280008:
        // Text that isn't a number is read as 0 and so counts as one frame.
        image.FrameCount = std::max(text().toInt(), 1);
        break;
    case 0x00281050:
        image.WindowCenter = DicomParseMultiValue(text(), DicomWindowNotSet);
        break;
    case 0x00281051:
        image.WindowWidth = DicomParseMultiValue(text(), DicomWindowNotSet);
        break;
    case 0x00281052:
        image.RescaleIntercept = DicomParseMultiValue(text(), 0);
        break;
    case 0x00281053:
        image.RescaleSlope = DicomParseMultiValue(text(), 1);
        break;
    }
}

// Needs at least two bytes of data, which TakeTag checks.
static void TakeNumber(TDicomImage& image, const TPXDicomTag& tag) {
    const int value = qFromLittleEndian<uint16_t>(tag.Data.constData());
    // If samples are signed, 0xFFFF is -1 instead of 65535.
    const int sample = image.IsSigned ? int16_t(value) : value;
    switch (tag.Number()) {
    case 0x00280002:
        image.SamplesPerPixel = value;
        break;
    case 0x00280006:
        image.IsPlanar = value == 1;
        break;
    case 0x00280010:
        image.Height = value;
        break;
    case 0x00280011:
        image.Width = value;
        break;
    case 0x00280100:
        image.BitsAllocated = value;
        break;
    case 0x00280101:
        image.BitsStored = value;
        break;
    case 0x00280102:
        image.HighBit = value;
        break;
    case 0x00280103:
        image.IsSigned = value == 1;
        break;
    case 0x00280106:
        image.SmallestImagePixelValue = sample;
        break;
    case 0x00280107:
        image.LargestImagePixelValue = sample;
        break;
    }
}

static void TakeDescriptor(TDicomTable& table, const TPXDicomTag& tag, bool isSigned) {
    if (tag.DataLen() < 6)
        return;
    uint16_t descriptor[3];
    qFromLittleEndian<uint16_t>(tag.Data.constData(), 3, descriptor);
    // The count has 16 bits, so a full table of 65536 entries is stored as 0.
    table.EntriesCount = descriptor[0] ? descriptor[0] : 65536;
    table.FirstMapped = isSigned ? int16_t(descriptor[1]) : descriptor[1];
    table.Depth = descriptor[2];
}

static void TakeMeasuredValues(TDicomImage& image, const TPXDicomTag& sequence) {
    if (sequence.Number() != 0x00283000 || sequence.Children.empty())
        return;
    for (const TPXDicomTag& tag : sequence.Children.front())
        if (tag.Number() == 0x00283002)
            TakeDescriptor(image.MeasuredValues, tag, image.IsSigned);
        else if (tag.Number() == 0x00283006)
            image.MeasuredValues.Entries = tag.Data;
}

static void TakePalette(TDicomImage& image, const TPXDicomTag& tag) {
    // The last hexadecimal digit tells the channel: 0x1101 is entry 0, 0x1203 is entry 2. A digit
    // of 0 wraps round to a huge number, which the next check rejects.
    const unsigned color = (tag.Element & 0xF) - 1;
    if (color >= image.Palette.size())
        return;
    TDicomTable& palette = image.Palette[color];
    const uint32_t kind = tag.Number() & ~0xF;
    if (kind == 0x00281100)
        TakeDescriptor(palette, tag, image.IsSigned);
    else if (kind == 0x00281200)
        palette.Entries = tag.Data;
    else if (kind == 0x00281220)
        palette.Segments = tag.Data;
}

static void TakeTag(TDicomImage& image, const TPXDicomTag& tag) {
    TakeText(image, tag);
    if (tag.DataLen() >= 2)
        TakeNumber(image, tag);
    TakePalette(image, tag);
    TakeMeasuredValues(image, tag);
}

// Takes the tags at any depth, since the values of a group lie in sequences of their own.
static void TakeItem(TDicomImage& image, const TPXDicomTags& item) {
    for (const TPXDicomTag& tag : item) {
        TakeTag(image, tag);
        for (const TPXDicomTags& nested : tag.Children)
            TakeItem(image, nested);
    }
}

void TDicomImage::TakeFrom(const TPXDicomTags& tags, int frame) {
    constexpr uint32_t GroupsOfAllFrames = 0x52009229, GroupsOfEachFrame = 0x52009230;
    for (const TPXDicomTag& tag : tags) {
        TakeTag(*this, tag);
        // Shared groups have their values in the first item, while the others have an item for
        // each frame. A negative frame means the first, and a frame without an item adds nothing.
        const size_t item = tag.Number() == GroupsOfEachFrame ? std::max(frame, 0) : 0;
        if ((tag.Number() == GroupsOfAllFrames || tag.Number() == GroupsOfEachFrame) &&
            item < tag.Children.size())
            TakeItem(*this, tag.Children[item]);
    }
    // This must come first: with 8 bits stored and none allocated, the check below would otherwise
    // reset the stored bits to 0.
    if (BitsAllocated == 0)
        BitsAllocated = BitsStored;
    if (BitsStored == 0 || BitsStored > BitsAllocated)
        BitsStored = BitsAllocated;
}

}
