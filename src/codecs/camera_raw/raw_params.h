// Conversions between the parameters and the engine for camera files.
#pragma once

#include "platform/engines/camera_raw_engine.h"

namespace pixolan {

class TIOParams;

struct TRawRequest {
    TRawSettings Settings;
    bool WantsPreview = false; // instead of the developed picture
};

TRawRequest RawRequestOf(const TIOParams& params);
// For the engine pxenLegacy, which knows fewer of the parameters. The words of RAW_ExtraParams, such as "-q 3
// -W", override them. They are only interpreted here, not passed to any program, and unknown ones are
// ignored.
TRawRequest LegacyRawRequestOf(const TIOParams& params);

// Reads EXIF and IPTC data and the thumbnail from the file's own structures.
void ReadRawMetadata(TStream& file, TIOParams& params);
// Fills the EXIF fields with what the engine has found about the shot, the lens and the place.
void RawFactsToExif(const TRawFacts& facts, TIOParams& params);

}
