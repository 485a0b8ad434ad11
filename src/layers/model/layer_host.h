// The interface through which layers use the view that owns them. The viewer implements it.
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

    // The zoom in percent, the place of the zoomed picture in the client area, and how far it is scrolled.
    virtual double ZoomX() const = 0;
    virtual double ZoomY() const = 0;
    virtual int OffsetX() const = 0;
    virtual int OffsetY() const = 0;
    virtual int ViewX() const = 0;
    virtual int ViewY() const = 0;
    // These convert between pixels of the client area and of the picture.
    virtual int XScr2Bmp(int x, bool currentLayer = false) = 0;
    virtual int YScr2Bmp(int y, bool currentLayer = false) = 0;
    virtual int XBmp2Scr(int x, bool currentLayer = false) = 0;
    virtual int YBmp2Scr(int y, bool currentLayer = false) = 0;
    // The top left corner of the picture in client pixels. It may be scrolled out of the client area.
    virtual TDPoint PictureCorner() const = 0;
    virtual int LayersClientWidth() const = 0;

    // The picture's resolution and the options for writing it.
    virtual TIOParams& LayersIOParams() = 0;
    // The factors by which measuring multiplies the resolution.
    virtual double ScaleX() const = 0;
    virtual double ScaleY() const = 0;

    // Whether a picture has been put into layer 0.
    virtual bool HasPicture() const = 0;
    // The stack
    virtual int LayersCount() = 0;
    virtual TPXLayer& GetLayer(int index) = 0;
    virtual int LayersCurrent() = 0;
    virtual TPXRectangle LayersRect(bool selectedOnly, bool excludeLayer0) = 0;
    // Replaces a layer by an image or polyline layer, with an undo step if the options ask for one.
    virtual void ConvertLayer(int index, TPXLayerKind kind, double qualityFactor, bool cropAlpha,
                              bool makePolygon) = 0;
    virtual void LayersArrange(int index, int newIndex, bool swapBackgroundProps) = 0;
    virtual void LayersSelectByGroupIndex(int groupIndex, bool select, bool userAction) = 0;
    // Called after a layer's selection flag has changed.
    virtual void LayerSelectionChanged(TPXLayer& layer) = 0;
    // Called after an image layer has got another bitmap.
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
    // Also true without LayerEditingMode if there are several layers, or if layer 0 was moved, resized or
    // rotated.
    virtual bool IsLayerEditingMode() = 0;
    virtual TPXInteractionState InteractionState() = 0;
    // Whether the user is moving, resizing or rotating the selected layers with the mouse.
    virtual bool IsLayerTransforming() const { return false; }
    // The index of the layer whose text is being edited in place; negative if there is none.
    virtual int TextEditingLayer() const = 0;
    virtual void LayersActivateTextEditor(int index) = 0;
    // Does nothing unless plain text is being edited.
    virtual void SetPlainTextEditorFont(const TFont& font) = 0;
    // Whether the view shows a document that allows layers on it.
    virtual bool ShowsDocumentWithLayers() = 0;

    // Waits until pictures that are being loaded are complete.
    virtual void WaitForImageReady() = 0;
    // Notes that layers have changed. The next `Update` reports it.
    virtual void LayersWillChange() = 0;
    virtual void Update() = 0;
    virtual bool HasBeforeDrawLayer() const = 0;
    virtual void DoBeforeDrawLayer(TPXBitmap& rendering, int layerIndex) = 0;

    // Asks the user for a picture file. Returns an empty name if the dialog was cancelled.
    virtual QString ChooseImageFile() = 0;
    // Called before the layer shows another picture that the user has chosen. Saves an undo step if the
    // options ask for one.
    virtual void LayerImageWillChange(TPXLayer& layer) = 0;
    // Reads a picture for a layer, in the colours of the document and with up to 16 bits a colour.
    virtual bool ReadFromElsewhere(const QString& fileName, TPXBitmap& picture, TIOParams& params) = 0;
};

}
