#include "codecs/color_conversion.h"

#include "bitmap/pxxBitmaps.h"
#include "params/io_params.h"

namespace pixolan {

void ApplyInputProfile(TPXBitmap& bitmap, TIOParams& params) {
    if (!params.InputICCProfile_Assigned())
        return;
    TPXICC& profile = params.InputICCProfile();
    if (PXGlobalSettings().EnableCMS() && bitmap.PixelFormat() == px24RGB && profile.CheckTransform(pxcmsBGR))
        for (int y = 0; y < bitmap.Height(); ++y)
            ConvertColorRow(bitmap.Scanline(y), pxcmsBGR, bitmap.Scanline(y), pxcmsBGR, bitmap.Width(),
                            &params);
    if (profile.IsTransforming())
        profile.FreeTransform();
    else
        bitmap.ColorProfile().Assign(profile);
}

}
