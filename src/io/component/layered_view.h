// What the readers and writers of files with layers need from the view that the IO component is attached to.
// All methods are called on the GUI thread.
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
    // takes over their contents. `taken` is called after that, before any handler.
    virtual void AssignPSDLayersToView(bool replace, const std::vector<std::unique_ptr<TPXLayer>>& layers,
                                       TSize documentSize, const std::function<void()>& taken) = 0;
    // Returns the layers, the lowest first. They are shared, as a handler may remove layers from the view
    // meanwhile.
    virtual std::vector<std::shared_ptr<TPXLayer>> LayerList() = 0;
    // All visible layers as one picture, in the pixel format of layer 0. `Corner` is the point of the stack
    // at the picture's top left corner.
    struct TDrawnDocument {
        std::unique_ptr<TPXBitmap> Picture;
        TPoint Corner;
    };
    // `goesOn` is called with the percentage done. When it returns False, drawing stops and there is no
    // picture.
    virtual TDrawnDocument DrawDocument(const std::function<bool(int percent)>& goesOn) = 0;
};

// Set when the viewer starts. The factory returns nullptr for a view without a stack of layers.
using TPXLayeredViewFactory = std::unique_ptr<IPXLayeredView> (*)(TPXAttachedView* view);
void SetLayeredViewFactory(TPXLayeredViewFactory factory);

}
