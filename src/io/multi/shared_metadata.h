// The pages of a document mostly have the same metadata, and thousands can name the same bytes of their file.
// In memory they stand once.
#pragma once

#include "bitmap/color_profile/icc.h"
#include "params/io_params.h"

namespace pixolan {

class TSharedMetadata {
public:
    // What equals that of the page before becomes the same bytes.
    void Share(TIOParams& page) {
        if (IsKnown(page.XMP_Info(), fXmp)) {
            page.SetXMP_Info({}); // which wouldn't take what it has
            page.SetXMP_Info(fXmp);
        }
        if (IsKnown(page.TIFF_PhotoshopImageResources, fResources))
            page.TIFF_PhotoshopImageResources = fResources;
        if (page.InputICCProfile_Assigned() && IsKnown(page.InputICCProfile().Raw(), fProfile))
            page.InputICCProfile().LoadFromBuffer(fProfile);
    }

private:
    static bool IsKnown(const QByteArray& value, QByteArray& last) {
        const bool isKnown = !value.isEmpty() && value == last;
        if (!isKnown)
            last = value;
        return isKnown;
    }

    QByteArray fXmp, fResources, fProfile;
};

}
