// What files with layers ask of the view that the IO component is attached to. All of it is called on
// the GUI thread.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "platform/geometry.h"

namespace pixolan {

class TPXAttachedView;
class TPXBitmap;
class TPXLayer;

class IPXLayeredView {
public:
    virtual ~IPXLayeredView() = default;

    // Puts the image layers of a document, the lowest first, on top of the stack or in its place. The view
    // takes their contents. `taken` is called then, before handlers hear of it.
    virtual void AssignPSDLayersToView(bool replace, const std::vector<std::unique_ptr<TPXLayer>>& layers,
                                       TSize documentSize, const std::function<void()>& taken) = 0;
    // The stack, the lowest first. A handler may remove layers from the view meanwhile.
    virtual std::vector<std::shared_ptr<TPXLayer>> LayerList() = 0;
    // All that is shown as one picture, in the pixel format of layer 0, and the point of the stack that lies
    // at its corner.
    struct TDrawnDocument {
        std::unique_ptr<TPXBitmap> Picture;
        TPoint Corner;
    };
    // `goesOn` gets percent, and answers False to stop: then there is no picture.
    virtual TDrawnDocument DrawDocument(const std::function<bool(int percent)>& goesOn) = 0;
};

// Set by the start of the viewer. It answers nullptr for a view without a stack of layers.
using TPXLayeredViewFactory = std::unique_ptr<IPXLayeredView> (*)(TPXAttachedView* view);
void SetLayeredViewFactory(TPXLayeredViewFactory factory);

}
