// Effects as data: a record that names one and holds its parameters, and a list of such records.
//
//   what each effect is and does     effect_table.cpp
//   the record, applying it          image_effect.cpp
//   the list, a bitmap's chain       effects_list.cpp
//   both in streams                  effect_streams.cpp
//   TPixolanProc's methods           proc_effects.cpp
#pragma once

#include <vector>

#include <QRectF>
#include <QString>

#include "bitmap/pxxBitmaps.h"
#include "foundation/pxxDefs.h"

namespace pixolan {

class TStream;

enum TPXEqualizeMethod : uint8_t { pxemManual, pxemAutomatic, pxemThreshold };
enum TPXEnhanceMethod : uint8_t {
    pxenGeneral,
    pxenToneMapping,
    pxenStretchColors,
    pxenEnhanceContrast,
    pxenWhiteBalance
};
enum TPXMorphMethod : uint8_t { pxmoMaximum, pxmoMinimum, pxmoOpening, pxmoClosing };
enum TPXSmoothingMethod : uint8_t { pxsmBlur, pxsmNearestNeighbor };
enum TPXTransparencyMethod : uint8_t { pxtmColor, pxtmFloodFill, pxtmChromaKey };
enum TPXColorEffect : uint8_t { pxceGray, pxceSepia, pxceNegative, pxceGrayWorld };
enum TPXOtherEffect : uint8_t { pxoeWave, pxoePencilSketch, pxoeCartoon };

// Holds the parameters of all effects, so that an editor remembers each; only those of `Operation` are
// applied. Their ranges and defaults are in the table. Lengths are in pixels, unless a comment says
// otherwise.
class TPXImageEffect {
public:
    explicit TPXImageEffect(TPreviewEffect operation = peAll);
    void Assign(const TPXImageEffect& source) { *this = source; }
    friend bool operator==(const TPXImageEffect&, const TPXImageEffect&) = default;

    // Returns a text such as "Contrast (Brightness: 20)". With `loggingStr` it includes parameters that have
    // their default.
    QString Description(bool loggingStr) const;

    // These store the parameters of all effects. Saving raises EPXException for a value outside its range.
    // Loading raises EPXException when the stream has no effect, and then leaves the record as it was.
    void SaveToStream(TStream& stream) const;
    void LoadFromStream(TStream& stream);

    TPreviewEffect Operation; // peAll: none
    bool Enabled = true;
    // Last position of the editor, at 96 dots per inch; -1: none yet
    int DialogLeft = -1, DialogTop = -1, DialogWidth = -1, DialogHeight = -1;

    // ---- Colours ------------------------------------------------------------------------------------------

    int Contrast_Contrast, Contrast_Brightness;
    int HSV_Hue, HSV_Saturation, HSV_Value;
    int HSL_Hue, HSL_Saturation, HSL_Luminosity;
    int RGB_Red, RGB_Green, RGB_Blue;
    TPXEqualizeMethod Equalize_Method;
    int Equalize_Low, Equalize_High; // the levels that become black and white
    double Gamma_Value;
    bool Gamma_Red, Gamma_Green, Gamma_Blue;
    TPXEnhanceMethod AutoEnhance_Method;
    int AutoEnhance_Slope, AutoEnhance_Cut, AutoEnhance_Saturation;
    double AutoEnhance_Gamma;
    QString ColorCurve_Points; // in the format of TPXToneCurves; empty: no change
    int Levels_Shadow, Levels_MidTone, Levels_Highlight, Levels_OutShadow, Levels_OutHighlight;
    TPXColorEffect OtherColor_Method;
    int OtherColor_SepiaDepth;

    // ---- Filters ------------------------------------------------------------------------------------------

    TGraphFilter UserFilt_Values;
    double BumpMap_Left, BumpMap_Top, BumpMap_Width,
        BumpMap_Height; // centre and size, in percent of the picture
    int BumpMap_Source;
    TColor BumpMap_Color;
    double Lens_Left, Lens_Top, Lens_Width, Lens_Height; // centre and size, in percent of the picture
    double Lens_Refraction;
    TPXMorphMethod Morph_Method;
    int Morph_WindowSize;
    // Frequencies to remove, in cycles per pixel, from -0.5 to 0.5. The mirror image of each zone is removed
    // as well.
    std::vector<QRectF> FFT_Zones;
    bool FFT_GrayScale;
    int Pixelize_BlockSize;
    TPXOtherEffect OtherEffects_Method;
    int Wave_Amplitude, Wave_WaveLength, Wave_Phase;
    bool Wave_Reflective;
    bool PencilSketch_GrayScale;
    double PencilSketch_Lightness;
    int Cartoon_Radius, Cartoon_Contrast;
    bool Cartoon_Overlay; // the lines are drawn on the picture, otherwise on white

    // ---- Editing ------------------------------------------------------------------------------------------

    double Rotate_Angle; // clockwise, after the flips
    bool Rotate_FlipHorizontal, Rotate_FlipVertical, Rotate_Transparent;
    TPXAntialiasMode Rotate_Quality;
    TColor Rotate_Background;
    int Sharpen_Intensity, Sharpen_Size;
    int Resize_Width, Resize_Height; // 0 keeps a side, -1 derives it from the other one
    bool Resize_MaintainAspectRatio;
    TResampleFilter Resize_Filter;
    TPXShadowPosition SoftShadow_Position;
    double SoftShadow_Radius;
    int SoftShadow_Offset, SoftShadow_Intensity;
    TColor SoftShadow_Color;
    bool SoftShadow_AdaptSize;
    int Crop_Left, Crop_Top, Crop_Right, Crop_Bottom; // what is cut off at each side
    TPXSmoothingMethod Smoothing_Method;
    double Smoothing_BlurRadius;
    int Smoothing_Radius;
    TPXTransparencyMethod Transparency_Method;
    TColor Transparency_Color;
    double Transparency_Left, Transparency_Top; // where the fill starts, in percent of the picture
    int Transparency_Tolerance;                 // in levels; for a chroma key, in hundredths of its own unit
    int Transparency_Saturation, Transparency_Feathering;
};

// Returns false when nothing was done, because the effect is peAll or disabled, the bitmap is empty, or the
// caller has aborted. The bitmap is converted to a pixel format that the effect supports.
bool ApplyImageEffect(TPXBitmap& bitmap, const TPXImageEffect& effect, const TProgressRec& progress = {});

// Effects in the order in which they are applied. An enabled chain of a bitmap keeps the bitmap's original
// pixels, so that any effect can be changed or removed later. `Update` shows the result, and so does the next
// update of a view.
class TPXImageEffectsList : public IPXEffectsChain {
public:
    explicit TPXImageEffectsList(TPXBitmap* owner = nullptr) : fOwner(owner) {}

    // An index outside the list raises EPXException.
    int Count() const { return int(fEffects.size()); }
    TPXImageEffect& Items(int index) { return fEffects[Checked(index, Count())]; }
    const TPXImageEffect& Items(int index) const { return fEffects[Checked(index, Count())]; }
    int Add(const TPXImageEffect& effect);
    void Insert(int index, const TPXImageEffect& effect);
    void Delete(int index);
    void Clear() { fEffects.clear(); }
    // See the methods of an effect. Loading replaces the effects; a chain shows them at its next update.
    void SaveToStream(TStream& stream) const;
    void LoadFromStream(TStream& stream);

    bool Enabled() const override { return fEnabled; }
    // Switching the chain off discards the effects and the original pixels. The bitmap stays as it is.
    void SetEnabled(bool value);
    void Update() override;
    void Reset(bool newPicture) override;

private:
    static size_t Checked(int index, int count);
    void ForgetShown();

    TPXBitmap* fOwner;
    bool fEnabled = false;
    std::vector<TPXImageEffect> fEffects;
    std::vector<TPXImageEffect> fShown;   // already applied to the owner's pixels
    size_t fShownDigest = 0;              // hash of these pixels
    std::unique_ptr<TPXBitmap> fOriginal; // null while the owner has its original pixels
};

}
