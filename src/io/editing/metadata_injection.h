// Writes the metadata of the parameters into a file whose pixels stay as they are.
#pragma once

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TStream;

// Writes everything that a save would write besides the pixels and the colour profile into a JPEG, HEIF, AVIF
// or WebP file with that picture. Raises EImageDataError when the file is damaged.
bool InjectAll(TStream& input, TStream& output, TIOFileType fileType, const TIOParams& params);

}
