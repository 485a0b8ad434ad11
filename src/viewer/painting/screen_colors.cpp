#include "viewer/painting/screen_colors.h"

#include "bitmap/color_profile/icc.h"
#include "processing/rows/bands.h"

namespace pixolan {

namespace {

// The profile is kept between paintings with its colour transform, which takes time to make.
struct TShownColors {
    explicit TShownColors(const TPXICC& profile) {
        Profile.Assign(profile);
        Screen.Assign_sRGBProfile();
        IsSRGB = Profile.LooksLike(Screen);
    }
    TPXICC Profile, Screen;
    bool IsSRGB;
};

}

void BringToScreenColors(TPXBitmap& rendering, const TRect& part, const TPXICC* profile) {
    if (!profile || part.IsEmpty())
        return;
    static std::unique_ptr<TShownColors> shown; // on the GUI thread only
    if (!shown || shown->Profile.Raw() != profile->WithColors().Raw())
        shown = std::make_unique<TShownColors>(profile->WithColors());
    if (shown->IsSRGB)
        return;
    ForEachRow(part, {}, [&](int y) {
        TRGB* const row = rendering.Row<TRGB>(y) + part.Left;
        shown->Profile.Transform(shown->Screen, pxcmsBGR, pxcmsBGR, row, row, part.Width());
    });
}

}
