// Restores a canvas's smoothing and text rendering when a figure is finished, however that ends.
#pragma once

#include "bitmap/pxgdiplus.h"

namespace pixolan {

// Create it before the first change to either mode, because the constructor reads the values that
// the destructor writes back. The canvas is borrowed and must outlive it.
class TKeepQuality {
public:
    explicit TKeepQuality(TPXCanvas& canvas)
        : fCanvas(canvas), fSmoothing(canvas.SmoothingMode()), fText(canvas.TextRendering()) {}
    ~TKeepQuality() {
        fCanvas.SetSmoothingMode(fSmoothing);
        fCanvas.SetTextRendering(fText);
    }
    // A copy would write the old modes back a second time, perhaps over later changes.
    TKeepQuality(const TKeepQuality&) = delete;
    TKeepQuality& operator=(const TKeepQuality&) = delete;

private:
    TPXCanvas& fCanvas;
    TPXCanvasSmoothingMode fSmoothing;
    TPXTextRenderingHintMode fText;
};

inline void SetSmoothing(TPXCanvas& canvas, bool smooth) {
    canvas.SetSmoothingMode(smooth ? pxsmBestRenderingQuality : pxsmBestPerformance);
}
inline void SetTextSmoothing(TPXCanvas& canvas, bool smooth) {
    canvas.SetTextRendering(smooth ? pxtrTextRenderingHintAntiAlias : pxtrTextRenderingHintSingleBitPerPixel);
}

}
