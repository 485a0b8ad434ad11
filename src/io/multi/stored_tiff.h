// A copy of a TIFF file, whose pages are decoded when they are needed, whatever becomes of the file.
#pragma once

#include <memory>

#include "params/io_params.h"
#include "params/tiff/tiff_container.h"
#include "platform/files/files.h"

namespace pixolan {

class TPXBitmap;

class TStoredTIFF {
public:
    // Of what follows in the stream; null when there is no room for it.
    static std::shared_ptr<TStoredTIFF> CopyOf(TStream& stream);

    // Reads what the file says of the page that `page` names. False, and nothing read, when it takes the
    // pixels to know the rest, and for a damaged page, which is to fail now.
    bool CanDecodeLater(TIOParams& page);
    // Null for a damaged page, unless that is allowed: then what can be read of it.
    std::unique_ptr<TPXBitmap> Decode(int page, bool nativePixelFormat, bool allowMalformed);

private:
    bool Read(TIOParams& page, TPXBitmap* bitmap);

    TTemporaryFile fBytes;
    TTIFFPageTable fPages;
};

}
