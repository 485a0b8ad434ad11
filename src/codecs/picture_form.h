// A picture in the form in which a file will have it: with the fewest bits that hold its colours and its
// transparency, as well as the format can, unless the caller has asked for a depth of his own. In sRGB, where
// its colour profile can't go along.
#pragma once

#include <memory>

#include "params/format_table.h"
#include "params/io_params.h"

namespace pixolan {

class TPXBitmap;
class TPXICC;

// What is transparent becomes white. Pixel formats in which white isn't the largest value become px24RGB.
void LayOverWhite(TPXBitmap& picture);
// Otherwise that happens when it is written. A fax stays one: what was wiped off is white paper.
bool KeepsTransparency(const TFormatRow& format, const TIOParams& params, const TPXBitmap& picture);
bool AsksForPalette(const TIOParams& params);
// Otherwise all of it becomes opaque, over white, or clear. The palette of a PNG file may have no room for
// each colour in each transparency.
bool KeepsTranslucentParts(const TFormatRow& format, const TIOParams& params, const TPXBitmap& picture);

class TPictureForm {
public:
    // As long as the object lives, the parameters say how the picture is to be coded. Both must outlive it,
    // and are afterwards as they were.
    TPictureForm(TPXBitmap& picture, TIOParams& params, TIOFileType fileType);
    ~TPictureForm();
    TPictureForm(const TPictureForm&) = delete;
    TPictureForm& operator=(const TPictureForm&) = delete;

    // The picture itself where that will do.
    TPXBitmap& Bitmap() { return *fBitmap; }

private:
    TPXBitmap& Copy();
    void Replace(std::unique_ptr<TPXBitmap> picture);
    bool CarriesProfile() const;
    void ConvertToSRGB();
    void AdjustAlpha();
    void MakeAlphaOnOff();
    void UseFewColors();
    void UseGreysWithAlpha();
    void ConvertForWriter();
    void ChooseDepth();
    void ChooseColorSpaces(bool hasCallersDepth);
    void ChooseCompression();

    const TFormatRow& fRow;
    TIOParams& fParams;
    const TIOFileForm fFormBefore;
    TPXBitmap* fBitmap;
    std::unique_ptr<TPXBitmap> fCopy;
    bool fIsProfileLent = false;            // to the parameters, by the picture
    std::unique_ptr<TPXICC> fProfileBefore; // which they had, if any
    bool fIsConverted = false;              // to sRGB
    bool fHasAlpha = false;
    int fColorCount = 256; // of the palette, when the picture has one
};

}
