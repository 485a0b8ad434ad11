#include "codecs/dicom/dicom_image.h"

#include <cmath>

#include <QtEndian>

#include "bitmap/metadata/dicom_tags.h"
#include "foundation/text/numbers.h"
#include "platform/text/text.h"

namespace pixolan {

double DicomParseMultiValue(const QString& text, double byDefault) {
    const double value = StrToFloatAnySepDef(text.section('\\', 0, 0).trimmed(), byDefault);
    return std::isfinite(value) ? value : byDefault;
}

TDPoint TDicomImage::Resolution() const {
    constexpr double MillimetresPerInch = 25.4;
    if (PixelSpacing.X <= 0 || PixelSpacing.Y <= 0)
        return {};
    return {MillimetresPerInch / PixelSpacing.X, MillimetresPerInch / PixelSpacing.Y};
}

static void TakeText(TDicomImage& image, const TPXDicomTag& tag) {
    const auto text = [&] { return AnsiFieldToText(tag.Data).trimmed(); };
    switch (tag.Number()) {
    case 0x00181164: // at the detector; the spacing in the body replaces it if there is one
    case 0x00280030:
        image.PixelSpacing = {DicomParseMultiValue(text().section('\\', 1, 1), 0),
                              DicomParseMultiValue(text(), 0)};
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

static void TakeNumber(TDicomImage& image, const TPXDicomTag& tag) {
    const int value = qFromLittleEndian<uint16_t>(tag.Data.constData());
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
        image.HasHighBit = true;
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

static void TakePalette(TDicomImage& image, const TPXDicomTag& tag) {
    const unsigned color = (tag.Element & 0xF) - 1;
    if (color >= image.Palette.size())
        return;
    TDicomPaletteColor& palette = image.Palette[color];
    const uint32_t kind = tag.Number() & ~0xF;
    if (kind == 0x00281100 && tag.DataLen() >= 6) {
        uint16_t descriptor[3];
        qFromLittleEndian<uint16_t>(tag.Data.constData(), 3, descriptor);
        palette.EntriesCount = descriptor[0] ? descriptor[0] : 65536;
        palette.FirstMapped = image.IsSigned ? int16_t(descriptor[1]) : descriptor[1];
        palette.Depth = descriptor[2];
    } else if (kind == 0x00281200) {
        palette.Entries = tag.Data;
    } else if (kind == 0x00281220) {
        palette.Segments = tag.Data;
    }
}

static void TakeTag(TDicomImage& image, const TPXDicomTag& tag) {
    TakeText(image, tag);
    if (tag.DataLen() >= 2)
        TakeNumber(image, tag);
    TakePalette(image, tag);
}

static void TakeItems(TDicomImage& image, const TPXDicomItems& items) {
    for (const TPXDicomTags& item : items)
        for (const TPXDicomTag& tag : item) {
            TakeTag(image, tag);
            TakeItems(image, tag.Children);
        }
}

void TDicomImage::TakeFrom(const TPXDicomTags& tags) {
    constexpr uint32_t SharedFunctionalGroups = 0x52009229;
    for (const TPXDicomTag& tag : tags) {
        TakeTag(*this, tag);
        if (tag.Number() == SharedFunctionalGroups)
            TakeItems(*this, tag.Children);
    }
    if (BitsAllocated == 0)
        BitsAllocated = BitsStored;
    if (BitsStored == 0 || BitsStored > BitsAllocated)
        BitsStored = BitsAllocated;
}

}
