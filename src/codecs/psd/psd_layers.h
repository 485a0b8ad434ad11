// Layers as a document can hold them.
#pragma once

#include <memory>

#include "platform/geometry.h"

namespace pixolan {

class TPXBitmap;
class TPXLayer;

// What can be seen of `layer` through `mask` and where `base` shows, each with its own mask or none: a plane
// of the layer's size. Null when the base hides nothing of it.
std::unique_ptr<TPXBitmap> ClippingMask(TPXLayer& layer, TPXLayer* mask, TPXLayer& base, TPXLayer* baseMask);

// The base is seen through, or blends, and what is clipped to it does so with it. Smooth edges don't count.
bool FadesWithBase(TPXLayer& base, TPXLayer* baseMask);
// The colours of `layer`, with `mask` or none, over those of the base, which keeps its transparency.
void MergeIntoBase(TPXLayer& layer, TPXLayer* mask, TPXLayer& base);

// Upright pixels at their place in the document.
struct TPsdPicture {
    std::unique_ptr<TPXBitmap> Bitmap; // nullptr when the layer shows nothing
    TPoint Position;

    // Without right and bottom.
    TRect Bounds() const;
};

// What a layer of any kind shows, in the colour mode of `merged` and with an alpha channel, but without its
// opacity and its blend mode. With `mask`, seen through that.
TPsdPicture RenderPsdLayer(TPXLayer& layer, TPXLayer* mask, const TPXBitmap& merged);
// The colours of a merged picture lie on white where it is transparent, and come off it. When it shows just
// the only layer of its document, which may be null, it gets exact colours from there, and its transparency
// where it has none of its own.
void RestoreTransparency(TPXBitmap& merged, TPXLayer* onlyLayer);
// Documents multiply a soft mask with the soft pixels of its layer, and views take the lower of both. So
// masks get other values on their way, with the same look. `picture` is what has become of `layer`. In px8g.
TPsdPicture RenderPsdMask(TPXLayer& mask, const TPXLayer& layer, const TPsdPicture& picture);
void FitMaskToView(TPXLayer& mask, TPXLayer& layer);
// A document cuts off by a mask also what lies around the layer: shadows, glows and borders need theirs
// before.
bool IsMaskedApart(const TPXLayer& layer);

}
