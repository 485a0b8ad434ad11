// What the kinds have in common that are drawn anew at every size: all but the image layer.
#pragma once

#include "bitmap/pxxCanvasUtils.h"
#include "layers/pxxLayers.h"

namespace pixolan {

// The same bitmap at this size, or a new one where there is none.
void EnsureLayerBitmap24(std::unique_ptr<TPXBitmap>& bitmap, int width, int height, TColor fill);
// Transparent white, with its alpha in the fourth byte of each pixel, where a canvas draws it.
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
    // Ends a kind's constructor: the defaults, and the font and styling begin to report their changes.
    void Initialize();

    // Draws the layer into `box`.
    virtual void Draw(TPXCanvas& canvas, const TRect& box, const TPXDrawing& drawing) = 0;
    // The steps of RenderLayer around that.
    struct TRendering {
        TPXCanvas& Canvas;
        TRect Box;
        TPXDrawing Drawing;
        TSize Size; // of the whole
    };
    TRendering BeginRendering(std::unique_ptr<TPXBitmap>& dest, TSize size, TSize unzoomed, bool fastDrawing,
                              bool enableAlpha, bool useDisplayAR, TPXLayerRenderMode mode);
    static void EndRendering(TPXBitmap& dest, bool enableAlpha);
    // Calls `work` with a canvas that is good for measuring only.
    static void Measure(const std::function<void(TPXCanvas&)>& work);

    // End the setters: the layer looks different now; and its box may have to follow.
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

    // `box` is what the range from 0 to 1000 spans.
    TDPoint Converted(TDPoint point, const TDRect& box, TPXPointBase from, TPXPointBase to) const;
    // As far from `center`, in the nearest direction that the view's rotation step allows.
    TDPoint SnappedAround(TDPoint point, TDPoint center) const;
    TPXLayerOutline FlippedOutline(TPXLayerOutline outline) const;
    TPXLayerOutline OutlineOf(const TPXFrameStyle& figure) const;
    [[noreturn]] static void RaiseIndexError(int index);
};

}
