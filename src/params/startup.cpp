/*
 * Adds a start step at the Foundation place that sets ConvertColorSpaceRow as the color conversion
 * function of the global settings.
 */
#include "foundation/startup.h"

#include "bitmap/color_profile/icc.h"
#include "foundation/pxsettings.h"

namespace pixolan {

void AddParamsStartUp() {
    AddStartStep(
        TPXStartPlace::Foundation, [] { PXGlobalSettings().SetConvertColorFunction(ConvertColorSpaceRow); },
        nullptr);
}

}
