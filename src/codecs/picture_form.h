// Brings a picture into the form in which a file stores it: with the fewest bits that hold its colours and
// its transparency, as far as the format can, unless the caller has chosen a depth. The colours become sRGB
// if the file can't hold their profile.
#pragma once

#include <memory>

#include "params/format_table.h"
#include "params/io_params.h"

namespace pixolan {

class TPXBitmap;
class TPXICC;

// Lays the picture over white, without an alpha channel afterwards. Pixel formats in which white isn't the
// largest value become px24RGB.
void LayOverWhite(TPXBitmap& picture);
// Whether the file will keep the transparency. Otherwise the picture is laid over white when it is written. A
// black and white fax remains one: its transparent parts become white paper.
bool KeepsTransparency(const TFormatRow& format, const TIOParams& params, const TPXBitmap& picture);
bool AsksForPalette(const TIOParams& params);
// Whether the file will keep partly transparent pixels. Otherwise these become opaque, over white, or clear.
// The palette of a PNG file may have no room for each colour in each transparency.
bool KeepsTranslucentParts(const TFormatRow& format, const TIOParams& params, const TPXBitmap& picture);

class TPictureForm {
public:
    // While the object lives, the parameters say how the picture is to be coded; afterwards they are as
    // before. Both arguments must outlive it.
    TPictureForm(TPXBitmap& picture, TIOParams& params, TIOFileType fileType);
    ~TPictureForm();
    TPictureForm(const TPictureForm&) = delete;
    TPictureForm& operator=(const TPictureForm&) = delete;

    // Returns the original picture if it needs no changes.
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
    bool fIsProfileLent = false;            // whether the parameters have the picture's profile
    std::unique_ptr<TPXICC> fProfileBefore; // of the parameters, if they had one
    bool fIsConverted = false;              // to sRGB
    bool fHasAlpha = false;
    int fColorCount = 256; // of the palette, when the picture has one
};

}
