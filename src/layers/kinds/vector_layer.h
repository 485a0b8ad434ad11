// The base of all kinds but the image layer. These layers are drawn again at every size.
#pragma once

#include "bitmap/pxxCanvasUtils.h"
#include "layers/pxxLayers.h"

namespace pixolan {

// Gives the bitmap this size and fills it. Creates one if it is null.
void EnsureLayerBitmap24(std::unique_ptr<TPXBitmap>& bitmap, int width, int height, TColor fill);
// The same with transparent white. The alpha is in the fourth byte of each pixel, where a canvas draws it.
void EnsureLayerBitmap32(std::unique_ptr<TPXBitmap>& bitmap, int width, int height);

class TPXVectorLayer : public TPXLayer {
public:
    void RenderLayer(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool fastDrawing,
                     bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode) override;
    void CopyToBitmap(std::unique_ptr<TPXBitmap>& dest, int width, int height, bool enableAlpha,
                      bool useDisplayAR) override;
    void Update(bool forceUpdate) override;

protected:
    TPXVectorLayer(TPXLayerHost* owner, TPXLayerKind kind);
    // Ends the constructor of each kind: sets the defaults, and lets changes of font and styling update the
    // layer.
    void Initialize();

    // Draws the layer into `box`.
    virtual void Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) = 0;
    // The steps of RenderLayer before and after `Draw`.
    struct TRendering {
        TPXCanvas& Canvas;
        TRect Box;
        TPXDrawing Drawing;
        TSize Size; // of the whole figure
    };
    TRendering BeginRendering(std::unique_ptr<TPXBitmap>& dest, TSize size, TSize unzoomed, bool fastDrawing,
                              bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode);
    static void EndRendering(TPXBitmap& dest, bool enableAlpha);
    // Calls `work` with a canvas that is good for measuring only.
    static void Measure(const std::function<void(TPXCanvas&)>& work);

    // Setters end with one of these: Restyled if only the look has changed, Reshaped if the box may have to
    // follow.
    void Restyled() { LayerChanged(true, true); }
    void Reshaped();
    template <typename T>
    void Reshape(T& field, const T& value) {
        if (field == value)
            return;
        field = value;
        Reshaped();
    }

    TPXLineStyle BorderStyle() const;
    TPXFillStyle FillStyle() const;
    // The proportions that `shape` keeps in the box; 0 when it fills it.
    double LockedAspectRatio(TPXShape shape) const;
    // For KindEdgeSmoothingColor.
    bool HasSolidFill() const;
    bool HasStyledText() const;

    // `box` is the area that pxpbRange spans.
    TDPoint Converted(TDPoint point, const TDRect& box, TPXPointBase from, TPXPointBase to) const;
    // Moves the point around `center` to the nearest multiple of the view's rotation step.
    TDPoint SnappedAround(TDPoint point, TDPoint center) const;
    TPXLayerOutline FlippedOutline(TPXLayerOutline outline) const;
    TPXLayerOutline OutlineOf(const TPXFrameStyle& figure) const;
    [[noreturn]] static void RaiseIndexError(int index);
};

}
