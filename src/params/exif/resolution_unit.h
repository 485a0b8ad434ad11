// The values of `EXIF_ResolutionUnit`, which are those of the TIFF tag.
#pragma once

namespace pixolan {

enum TResolutionUnit : int {
    ruToldElsewhere, // the file itself tells the resolution; its EXIF data needn't repeat it
    ruNone,          // no resolution is known, at most the shape of the pixels
    ruInch,
    ruCentimetre
};

}
