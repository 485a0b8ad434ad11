// Colour profiles, and the conversion of pixel rows between colour spaces.
//
// icc.cpp: profiles. icc_transform.cpp: rows. icc_bitmap.cpp: bitmaps. cmyk.cpp: CMYK colours.
// params/color_rows.cpp: the conversion that readers use.
#pragma once

#include <cstdint>
#include <memory>

#include <QByteArray>
#include <QString>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TColorProfile;
class TIOParams;
class TPXBaseBitmap;
class TStream;

// One profile: its bytes, and a transform to another profile while rows are converted.
class TPXICC {
public:
    TPXICC();
    ~TPXICC();
    TPXICC(const TPXICC&) = delete;
    TPXICC& operator=(const TPXICC&) = delete;

    // Loading. Data that are no profile are kept, but the profile isn't valid.
    void Clear();
    void Assign(const TPXICC& source);
    void LoadFromBuffer(const QByteArray& bytes);
    // A standard stream holds only the profile, up to its end; otherwise a 32-bit length comes first. Loading
    // raises when the stream is shorter than this length.
    void LoadFromStream(TStream& stream, bool standardICC);
    void SaveToStream(TStream& stream, bool standardICC) const;
    void LoadFromFile(const QString& fileName);
    void SaveToFile(const QString& fileName) const;
    void Assign_sRGBProfile();
    void Assign_AdobeRGB1998();
    void Assign_CMYKProfile();
    // No such profiles are built in, so these leave the profile empty.
    void Assign_LabProfile(double /*whitePoint_x*/, double /*whitePoint_y*/, double /*whitePoint_Y_*/) {
        Clear();
    }
    void Assign_LabProfileFromTemp(int /*tempK*/) { Clear(); }
    void Assign_LabProfileD50() { Clear(); }
    void Assign_XYZProfile() { Clear(); }

    const QByteArray& Raw() const { return fRaw; }
    int RawLen() const { return int(fRaw.size()); }
    bool IsValid() const;
    // Whether both are sRGB, whatever they are called, so that nothing needs to be converted.
    bool LooksLike(const TPXICC& other) const;
    // Returns the profile for a grey picture that gets colours. For a grey profile, this is one that also has
    // the colours of sRGB; any other profile returns itself.
    const TPXICC& WithColors() const { return fWithColors ? *fWithColors : *this; }
    const QString& Copyright() const { return fCopyright; }
    const QString& Description() const { return fDescription; }
    // Signatures of four characters, such as "RGB " or "CMYK".
    const QByteArray& InputColorSpace() const { return fInputColorSpace; }
    const QByteArray& OutputColorSpace() const { return fOutputColorSpace; }

    // Converting from this profile to `destination`. All of these return false, and leave the pixels
    // unchanged, when there is no such transform.

    // Whether the profile is for pixels of this kind.
    bool CheckTransform(TPXCMSColorSpace inputFormat) const;
    bool InitTransform(const TPXICC& destination, TPXCMSColorSpace inputFormat,
                       TPXCMSColorSpace outputFormat);
    bool IsTransforming() const;
    // Ends the use of the transform. The profile then counts as applied to the pixels.
    void FreeTransform();
    bool IsApplied() const { return fApplied; }
    void SetApplied(bool isApplied) { fApplied = isApplied; }
    bool Transform(const TPXICC& destination, TPXCMSColorSpace inputFormat, TPXCMSColorSpace outputFormat,
                   const void* input, void* output, int width);
    // These convert whole bitmaps, whose pixels must have the length that the formats say. An empty
    // destination is allocated.
    bool Apply(TPXBaseBitmap& source, TPXCMSColorSpace sourceFormat, TPXBaseBitmap& destination,
               TPXCMSColorSpace destinationFormat, const TPXICC& destinationProfile);
    bool Apply2(TPXBaseBitmap& bitmap, TPXCMSColorSpace sourceFormat, TPXCMSColorSpace destinationFormat,
                const TPXICC& destinationProfile);
    bool ConvertBitmap(TPXBaseBitmap& bitmap, TPXPixelFormat destPixelFormat, const TPXICC& destProfile);

private:
    struct TTransform;

    void Open();

    QByteArray fRaw;
    std::shared_ptr<const TColorProfile> fProfile;
    std::unique_ptr<TPXICC> fWithColors;
    std::shared_ptr<TTransform> fTransform;
    bool fApplied = false;
    QString fCopyright;
    QString fDescription;
    QByteArray fInputColorSpace;
    QByteArray fOutputColorSpace;
};

// CMYK colours are converted through a press profile when the settings want it and one is installed, else by
// simple formulas. Callable from any thread.

TRGB ConvertCMYKToRGB(TCMYK color);
TCMYK ConvertRGBToCMYK(TRGB color);
// With weights, each pixel is mixed into the output row; a weight of 1 << 18 replaces it.
void ConvertCMYKRowToRGB(const TCMYK* input, TRGB* output, int count, const int* weights = nullptr);
void ConvertRGBRowToCMYK(const TRGB* input, TCMYK* output, int count);

// Converts a row for readers and writers: by the parameters' profiles when colour management is on, else by
// the built-in formulas. Pairs that neither knows leave the output unchanged. `params` may be null.
void ConvertColorSpaceRow(const void* input, TPXCMSColorSpace inputSpace, void* output,
                          TPXCMSColorSpace outputSpace, int width, TIOParams* params);

}
