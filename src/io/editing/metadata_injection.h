// Writing the parameters' metadata into a file whose pixels stay as they are.
#pragma once

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TStream;

// All that a save would write beside the pixels, but for the color profile, into a JPEG, HEIF, AVIF or
// WebP file with that picture. Raises EImageDataError where the file is damaged.
bool InjectAll(TStream& input, TStream& output, TIOFileType fileType, const TIOParams& params);

}
