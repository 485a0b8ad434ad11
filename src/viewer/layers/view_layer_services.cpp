// What layers ask of their view besides its stack and its coordinates.
#include "io/pixolanio.h"
#include "platform/not_built.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Returns a reference to the parameters of the view's own IO, so what a layer changes there stays
// changed for the view.
TIOParams& TPixolanView::LayersIOParams() {
    return IO().Params();
}

void TPixolanView::ConvertLayer(int index, TPXLayerKind kind, double qualityFactor, bool cropAlpha,
                                bool makePolygon) {
    if (index < 0) // not in the stack; below 0 the numbers stand for several layers
        return;
    // Layers that are images already are included only when the target is an image too. An undo
    // step is asked for only if both the processor's AutoUndo and the view's option for changes by
    // code are on.
    LayersConvertLayersEx(index,
                          {.DestType = kind,
                           .QualityFactor = qualityFactor,
                           .CropAlpha = cropAlpha,
                           .ConvertImages = kind == pxlkImage,
                           .DoSaveUndo = Proc().AutoUndo() && fLayerOptions.Has(loAutoUndoChangesByCode),
                           .MakePolygons = makePolygon});
}

void TPixolanView::LayersConvertLayersEx(int, const TLayerConversion&) {
    NotBuilt("TPixolanView::LayersConvertLayersEx");
}

void TPixolanView::LayersActivateTextEditor(int) {
    NotBuilt("TPixolanView::LayersActivateTextEditor");
}

void TPixolanView::SetPlainTextEditorFont(const TFont&) {
    NotBuilt("TPixolanView::SetPlainTextEditorFont");
}

}
