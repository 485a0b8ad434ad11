// CMYK files are shown in colors of the screen. No way leads from these back to the same inks: pure black
// would be printed with all four.
#pragma once

#include <memory>

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;

// The picture in inks, where a file of that type is to have them: those of the file that it was read from,
// wherever it still looks the same, also when it was turned or cropped. Null where the file has none, or
// can't be read any more.
std::unique_ptr<TPXBitmap> WithInksOfFile(const TPXBitmap& picture, TIOParams& params, TIOFileType fileType);

}
