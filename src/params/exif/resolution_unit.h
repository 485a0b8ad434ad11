// The values of `EXIF_ResolutionUnit`, which are those of the TIFF tag.
#pragma once

namespace pixolan {

enum TResolutionUnit : int {
    ruToldElsewhere, // the file itself tells the resolution; its EXIF data needn't repeat it
    ruNone,          // the resolution is unknown; at most the shape of the pixels is known
    ruInch,
    ruCentimetre
};

}
