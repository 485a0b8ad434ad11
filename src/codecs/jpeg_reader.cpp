/*
 * Provides the entry points for reading JPEG, which ignore their arguments and just call NotBuilt
 * with their own names.
 */
#include "codecs/jpeg.h"
#include "codecs/jpegengine.h"
#include "platform/not_built.h"

namespace pixolan {

void JpegReadStream(TStream&, TPXBitmap*, TIOParams&, TProgressRec&) {
    NotBuilt("JpegReadStream");
}

int JpegReadStreamEx(TStream&, TPXBitmap*, TIOParams&, TProgressRec&, const TJpegReadOptions&,
                     std::unique_ptr<TPXGenericJPEG>&) {
    NotBuilt("JpegReadStreamEx");
}

}
