// The image resources of a document: numbered blocks with its resolution and metadata.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;

// Facts from the resources that the parameters don't hold.
struct TPsdResources {
    int TransparentIndex = -1; // of the palette, -1 none
    bool HasResolution = false;
    bool HasProfile = false;
    bool HasThumbnail = false; // stored as the parameters' EXIF_Bitmap
    TPoint Ground;             // place of the background on a larger canvas
};

// Both functions expect the stream at the length of the section, and leave it at the section's end.
TPsdResources ReadPsdResources(TStream& stream, TIOParams& params);
void WritePsdResources(TStream& stream, TIOParams& params, const TPXBitmap& merged, TPoint ground);

}
