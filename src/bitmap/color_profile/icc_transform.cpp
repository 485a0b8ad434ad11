// Converting rows from one profile to another.
#include <mutex>
#include <vector>

#include "bitmap/color_profile/icc.h"
#include "platform/engines/color_management.h"

namespace pixolan {

namespace {

TColorLayout LayoutOf(TPXCMSColorSpace format) {
    switch (format) {
    case pxcmsRGB:
        return TColorLayout::RGB;
    case pxcmsBGR:
        return TColorLayout::BGR;
    case pxcmsCMYK:
        return TColorLayout::InvertedCMYK;
    case pxcmsCMYK6:
        return TColorLayout::CMYK6;
    case pxcmsCIELab:
        return TColorLayout::Lab;
    case pxcmsGray8:
        return TColorLayout::Gray8;
    case pxcmsGray16:
        return TColorLayout::Gray16;
    case pxcmsRGB48:
        return TColorLayout::RGB48;
    case pxcmsRGB48_SE:
        return TColorLayout::BigEndianRGB48;
    case pxcmsYCBCR:
        break;
    }
    return TColorLayout::YCbCr;
}

// The other formats, such as pxcmsRGB and pxcmsCMYK6, can only be read. InitTransform refuses them
// as a destination.
bool IsOutput(TPXCMSColorSpace format) {
    return format == pxcmsBGR || format == pxcmsCMYK || format == pxcmsCIELab || format == pxcmsGray8 ||
           format == pxcmsGray16 || format == pxcmsRGB48;
}

// Our pixels store a and b as signed numbers, while the transforms add 128 to them. Only the highest bit
// differs.
void TurnLabSigns(const TCIELab* input, TCIELab* output, int count) {
    // For example, -1 is 0xFF and becomes 0x7F, which is 127. Doing it twice gives the old value
    // back, so it serves both directions, and input and output may be the same row.
    for (int i = 0; i < count; ++i)
        output[i] = {input[i].l, int8_t(input[i].a ^ 0x80), int8_t(input[i].b ^ 0x80)};
}

}

// The last transform made, with what it was made for. The source profile isn't part of this, so
// whoever changes the profile of the TPXICC has to drop the transform too.
struct TPXICC::TTransform {
    QByteArray Destination;
    TPXCMSColorSpace InputFormat;
    TPXCMSColorSpace OutputFormat;
    // Null when the profiles have no transform. This is remembered, because finding out can take long.
    std::shared_ptr<const TColorTransform> Colors;
};

bool TPXICC::CheckTransform(TPXCMSColorSpace inputFormat) const {
    // Without a known color space nothing can be ruled out, so each format passes. The names below
    // have four characters, hence the blank after "Lab" and "RGB".
    if (fInputColorSpace.isEmpty())
        return true;
    switch (inputFormat) {
    case pxcmsCMYK:
    case pxcmsCMYK6:
        return fInputColorSpace == "CMYK";
    case pxcmsCIELab:
        return fInputColorSpace == "Lab ";
    case pxcmsGray8:
    case pxcmsGray16:
        return fInputColorSpace == "GRAY";
    case pxcmsYCBCR:
        return fInputColorSpace == "YCbr";
    case pxcmsRGB:
    case pxcmsBGR:
    case pxcmsRGB48:
    case pxcmsRGB48_SE:
        return fInputColorSpace == "RGB ";
    }
    return false;
}

bool TPXICC::InitTransform(const TPXICC& destination, TPXCMSColorSpace inputFormat,
                           TPXCMSColorSpace outputFormat) {
    // A match returns here even when Colors is null, so a pair of profiles without a transform
    // isn't tried again for each row.
    if (fTransform && fTransform->InputFormat == inputFormat && fTransform->OutputFormat == outputFormat &&
        fTransform->Destination == destination.fRaw)
        return IsTransforming();
    // The old transform goes before the checks, so that after a refusal IsTransforming doesn't
    // report one made for other formats.
    fTransform.reset();
    if (!fProfile || !destination.fProfile || !IsOutput(outputFormat))
        return false;
    fTransform.reset(new TTransform{destination.fRaw, inputFormat, outputFormat,
                                    CreateColorTransform(*fProfile, LayoutOf(inputFormat),
                                                         *destination.fProfile, LayoutOf(outputFormat))});
    return IsTransforming();
}

bool TPXICC::IsTransforming() const {
    return fTransform && fTransform->Colors;
}

void TPXICC::FreeTransform() {
    // This has to be asked before the reset, which makes IsTransforming false. No lock is taken,
    // so no band may still be in Transform.
    if (IsTransforming())
        fApplied = true;
    fTransform.reset();
}

bool TPXICC::Transform(const TPXICC& destination, TPXCMSColorSpace inputFormat, TPXCMSColorSpace outputFormat,
                       const void* input, void* output, int width) {
    // Bands of one picture call this at the same time. The first one makes the transform for all.
    std::shared_ptr<const TColorTransform> colors;
    {
        // Being static, the lock is shared by all profiles. It covers only the making of the
        // transform, so the rows themselves are converted in parallel.
        static std::mutex lock;
        const std::lock_guard locked(lock);
        if (!InitTransform(destination, inputFormat, outputFormat))
            return false;
        // This share keeps the colors alive when another thread replaces fTransform after the lock
        // is released.
        colors = fTransform->Colors;
    }
    std::vector<TCIELab> lab;
    // The signs are turned in a copy, because the row of the caller must stay unchanged. The copy
    // has to live until TransformColors is done.
    if (inputFormat == pxcmsCIELab) {
        lab.resize(size_t(width));
        TurnLabSigns(static_cast<const TCIELab*>(input), lab.data(), width);
        input = lab.data();
    }
    TransformColors(*colors, input, output, width);
    if (outputFormat == pxcmsCIELab)
        TurnLabSigns(static_cast<TCIELab*>(output), static_cast<TCIELab*>(output), width);
    return true;
}

}
