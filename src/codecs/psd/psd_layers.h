// Layers as a document can hold them.
#pragma once

#include <memory>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
class TPXLayer;

// Upright pixels at their place in the document.
struct TPsdPicture {
    std::unique_ptr<TPXBitmap> Bitmap; // nullptr when the layer shows nothing
    TPoint Position;

    // Without right and bottom.
    TRect Bounds() const;
};

// What a layer of any kind shows, in the colour mode of `merged` and with an alpha channel; a mask as px8g.
TPsdPicture RenderPsdLayer(TPXLayer& layer, const TPXBitmap& merged);

}
