// Between the parameters and the engine for camera files.
#pragma once

#include "platform/engines/camera_raw_engine.h"

namespace pixolan {

class TIOParams;

struct TRawRequest {
    TRawSettings Settings;
    bool WantsPreview = false; // in place of the developed picture
};

TRawRequest RawRequestOf(const TIOParams& params);
// For the engine pxenLegacy, which knows fewer of the parameters, and after them the words of
// RAW_ExtraParams, such as "-q 3 -W". Words that aren't known are passed over; no program ever sees them.
TRawRequest LegacyRawRequestOf(const TIOParams& params);

// EXIF and IPTC data and the thumbnail, from the file's own structures.
void ReadRawMetadata(TStream& file, TIOParams& params);
// What the engine has found about the shot, the lens and the place.
void RawFactsToExif(const TRawFacts& facts, TIOParams& params);

}
