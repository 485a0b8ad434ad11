// The values of `EXIF_ResolutionUnit`, which are those of the TIFF tag.
#pragma once

namespace pixolan {

enum TResolutionUnit : int {
    ruToldElsewhere, // by the file itself: its EXIF data needn't repeat it
    ruNone,          // nobody has told a resolution, at most the shape of the pixels
    ruInch,
    ruCentimetre
};

}
