// Conversion of layers to what a document can hold, and back.
#pragma once

#include <memory>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
class TPXLayer;

// Returns a mask of the layer's size, which shows `layer` only where its own mask and the visible part of
// `base` let it through. Either mask may be null. Returns null when the base hides nothing of the layer.
std::unique_ptr<TPXBitmap> ClippingMask(TPXLayer& layer, TPXLayer* mask, TPXLayer& base, TPXLayer* baseMask);

// Whether the base is partly transparent or has a blend mode, which also affect the layers clipped to it.
// Smooth edges don't count.
bool FadesWithBase(TPXLayer& base, TPXLayer* baseMask);
// Merges the colours of `layer`, with `mask` or none, into the base, which keeps its transparency.
void MergeIntoBase(TPXLayer& layer, TPXLayer* mask, TPXLayer& base);

// Pixels that aren't rotated any more, and their place in the document.
struct TPsdPicture {
    std::unique_ptr<TPXBitmap> Bitmap; // nullptr when the layer shows nothing
    TPoint Position;

    // Right and bottom are exclusive.
    TRect Bounds() const;
};

// Renders what a layer of any kind shows, in the colour mode of `merged` and with an alpha channel, but
// without its opacity and its blend mode. With `mask`, only what can be seen through it.
TPsdPicture RenderPsdLayer(TPXLayer& layer, TPXLayer* mask, const TPXBitmap& merged);
// Removes the white on which the colours of a merged picture lie where it is transparent. `onlyLayer` is the
// only layer of the document, or null. If the picture shows just that layer, it gets the exact colours from
// there, and the transparency if it has none of its own.
void RestoreTransparency(TPXBitmap& merged, TPXLayer* onlyLayer);
// Documents multiply a soft mask with the soft pixels of its layer, while views take the lower value of both.
// These functions change the values of a mask so that it looks the same. `picture` is what RenderPsdLayer
// made of `layer`. The result is px8g.
TPsdPicture RenderPsdMask(TPXLayer& mask, const TPXLayer& layer, const TPsdPicture& picture);
void FitMaskToView(TPXLayer& mask, TPXLayer& layer);
// Whether the mask of this layer can be stored separately. A document also cuts off by a mask what lies
// around the layer, so shadows, glows and borders must be rendered with the mask.
bool IsMaskedApart(const TPXLayer& layer);

}
