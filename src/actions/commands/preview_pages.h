// How the pages of the effect editor are shared among three commands.
#pragma once

#include "foundation/definitions/enumerations.h"

namespace pixolan {

// The three sets share no page, so each page listed here belongs to exactly one of them. Keep it
// so when adding a page.
inline constexpr TPreviewEffects AdjustPages{peContrast, peHSV,         peHSL,        peRGB,    peEqualize,
                                             peGamma,    peAutoEnhance, peColorCurve, peLevels, peOtherColor};
inline constexpr TPreviewEffects EffectPages{peUserFilt, peBumpMap,  peLens,        peMorph,
                                             peFFT,      pePixelize, peOtherEffects};
// Sharpening and smoothing belong here, not to EffectPages.
inline constexpr TPreviewEffects EditPages{peRotate, peSharpen,   peResize,      peSoftShadow,
                                           peCrop,   peSmoothing, peTransparency};

}
