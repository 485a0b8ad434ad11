// TPixolanProc: shadows.

#include <cstdlib>

#include "foundation/colors/color_spaces.h"
#include "foundation/pxwords.h"
#include "processing/pixolanproc.h"
#include "processing/transparency/shadows.h"

namespace pixolan {

// Both take the whole image, whatever is selected.

void TPixolanProc::AddSoftShadow(double radius, int offsetX, int offsetY, bool adaptSize, TColor color,
                                 int intensity, int alphaThreshold) {
    TOperation operation =
        BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_AddSoftShadow), pxopAddSoftShadow);
    if (!operation)
        return;
    ApplySoftShadow(*fPXBitmap, {offsetX, offsetY, radius, ColorToTRGB(color)},
                    {intensity, adaptSize, alphaThreshold}, OnPercent());
    operation.Commit();
}

void TPixolanProc::AddSoftShadow(double radius, int offset, TPXShadowPosition position, bool adaptSize,
                                 TColor color, int intensity, int alphaThreshold) {
    if (position == pxspInner)
        return AddInnerShadow(radius, 0, 0, color);
    const int distance = position == pxspAll ? 0 : std::abs(offset);
    const bool isLeft = position == pxspTopLeft || position == pxspBottomLeft;
    const bool isTop = position == pxspTopLeft || position == pxspTopRight;
    AddSoftShadow(radius, isLeft ? -distance : distance, isTop ? -distance : distance, adaptSize, color,
                  intensity, alphaThreshold);
}

void TPixolanProc::AddInnerShadow(double radius, int offsetX, int offsetY, TColor color) {
    TOperation operation =
        BeginWholeImageProcessing({}, LookupMsgWord(PXMsg_AddInnerShadow), pxopAddInnerShadow);
    if (!operation)
        return;
    ApplyInnerShadow(*fPXBitmap, {offsetX, offsetY, radius, ColorToTRGB(color)}, OnPercent());
    operation.Commit();
}

}
