// The image resources of a document: numbered blocks with its resolution and metadata.
#pragma once

#include "platform/geometry.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;

// What they tell besides the parameters.
struct TPsdResources {
    int TransparentIndex = -1; // of the palette, -1 none
    bool HasResolution = false;
    bool HasProfile = false;
    bool HasThumbnail = false; // it is the parameters' EXIF_Bitmap
    TPoint Ground;             // where the background was put on the canvas, when that is larger
};

// Both begin with the length of the section and end behind it.
TPsdResources ReadPsdResources(TStream& stream, TIOParams& params);
void WritePsdResources(TStream& stream, TIOParams& params, const TPXBitmap& merged, TPoint ground);

}
