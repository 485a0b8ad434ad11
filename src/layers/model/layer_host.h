// What layers ask and tell the view that owns them. The viewer implements it.
#pragma once

#include <functional>

#include <QString>

#include "layers/model/layer_types.h"

namespace pixolan {

class TFont;
class TIOParams;
class TPXBitmap;
class TPXLayer;

class TPXLayerHost {
public:
    virtual ~TPXLayerHost() = default;

    // Zoom in percent; where the zoomed picture starts in the client area, and how far it is scrolled.
    virtual double ZoomX() const = 0;
    virtual double ZoomY() const = 0;
    virtual int OffsetX() const = 0;
    virtual int OffsetY() const = 0;
    virtual int ViewX() const = 0;
    virtual int ViewY() const = 0;
    // Client pixels to pixels of the picture and back.
    virtual int XScr2Bmp(int x, bool currentLayer = false) = 0;
    virtual int YScr2Bmp(int y, bool currentLayer = false) = 0;
    virtual int XBmp2Scr(int x, bool currentLayer = false) = 0;
    virtual int YBmp2Scr(int y, bool currentLayer = false) = 0;
    // Where the picture's first corner lies in the client area, or would lie: it may be scrolled out of that.
    virtual TDPoint PictureCorner() const = 0;
    virtual int LayersClientWidth() const = 0;

    // Of the picture: its resolution, and how it is written.
    virtual TIOParams& LayersIOParams() = 0;
    // What the resolution is multiplied by for measuring.
    virtual double ScaleX() const = 0;
    virtual double ScaleY() const = 0;

    // Something has been put into the picture at the bottom.
    virtual bool HasPicture() const = 0;
    // The stack
    virtual int LayersCount() = 0;
    virtual TPXLayer& GetLayer(int index) = 0;
    virtual int LayersCurrent() = 0;
    virtual TPXRectangle LayersRect(bool selectedOnly, bool excludeLayer0) = 0;
    // Replaces a layer by an image or polyline layer, with an undo step when the options want one.
    virtual void ConvertLayer(int index, TPXLayerKind kind, double qualityFactor, bool cropAlpha,
                              bool makePolygon) = 0;
    virtual void LayersArrange(int index, int newIndex, bool swapBackgroundProps) = 0;
    virtual void LayersSelectByGroupIndex(int groupIndex, bool select, bool userAction) = 0;
    // A layer's selection flag has changed.
    virtual void LayerSelectionChanged(TPXLayer& layer) = 0;
    // An image layer shows another bitmap from now on.
    virtual void ReplaceCurrentBitmap(TPXBitmap& oldBitmap, TPXBitmap& newBitmap) = 0;

    // How layers are drawn
    virtual TPXLayerOptions LayerOptions() const = 0;
    virtual int LayersCaching() const = 0;
    virtual bool LayersCropped() const = 0;
    virtual bool LayersFastOutput() const = 0;
    virtual bool EnableAlphaChannel() const = 0;
    virtual bool ShowsLayer(const TPXLayer& layer) const = 0;
    virtual int LayersRotateStep() const = 0;
    virtual TPXTextRotateMode LayersTextRotateMode() const = 0;
    virtual bool LayerEditingMode() const = 0;
    // Also true while the layers in use make the view an editor of layers.
    virtual bool IsLayerEditingMode() = 0;
    virtual TPXInteractionState InteractionState() = 0;
    // The user is moving, resizing or turning the selected layers with the mouse.
    virtual bool IsLayerTransforming() const { return false; }
    // The layer whose text is being edited in place; below 0 when there is none.
    virtual int TextEditingLayer() const = 0;
    virtual void LayersActivateTextEditor(int index) = 0;
    // Nothing happens unless plain text is being edited.
    virtual void SetPlainTextEditorFont(const TFont& font) = 0;
    // The view shows a document that layers may lie on.
    virtual bool ShowsDocumentWithLayers() = 0;

    // Returns when pictures that are being loaded have arrived.
    virtual void WaitForImageReady() = 0;
    // Layers have changed: the next `Update` tells whoever follows the picture.
    virtual void LayersWillChange() = 0;
    virtual void Update() = 0;
    virtual bool HasBeforeDrawLayer() const = 0;
    virtual void DoBeforeDrawLayer(TPXBitmap& rendering, int layerIndex) = 0;

    // Asks for a picture file. Empty: cancelled.
    virtual QString ChooseImageFile() = 0;
    // The user has chosen another picture for the layer: an undo step, when the options want one.
    virtual void LayerImageWillChange(TPXLayer& layer) = 0;
    // A picture that comes in gets the colours that look the same among the other layers. Without a profile
    // it is sRGB.
    virtual void BringFromElsewhere(TPXBitmap&) {}
};

}
