// The formats with a codec of their own: where each differs from the common frame, and its methods.
#include "io/codec_frame.h"
#include "io/format_methods.h"

namespace pixolan {

void RegisterCodecFormats() {}

}
