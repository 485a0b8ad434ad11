// Cutting the current layer to the crop's frame.
#include <algorithm>
#include <cmath>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/crop_tool.h"

namespace pixolan {

TRect TPXCropToolInteraction::CutRect() const {
    const auto edge = [](double position) { return TruncCoordinate(NearestEdge(position)); };
    const TRect edges =
        OrderRect({edge(fFrame[0].X), edge(fFrame[0].Y), edge(fFrame[2].X), edge(fFrame[2].Y)});
    // One that is squeezed flat keeps a pixel, also at the picture's end.
    const int left = std::min(edges.Left, std::max(edges.Right - 1, 0));
    const int top = std::min(edges.Top, std::max(edges.Bottom - 1, 0));
    return {left, top, std::max(left, edges.Right - 1), std::max(top, edges.Bottom - 1)};
}

// A rectangle that is turned in a view with two zooms is none in the picture.
bool TPXCropToolInteraction::CutsQuadrilateral() const {
    const double stretch = fParent.ZoomY() / fParent.ZoomX() / fParent.PixelHeight();
    return fMode == pxctmPerspective || (Rotation != 0 && std::abs(stretch - 1) > 0.005);
}

void TPXCropToolInteraction::ImageChanged(int changeSource) {
    fPictureWasCut = fPictureWasCut || changeSource != pxicLayers;
    TPXUserInteraction::ImageChanged(changeSource);
}

// The processing component doesn't say when it has declined; the view hears when it hasn't.
bool TPXCropToolInteraction::CutBitmap() {
    const TControlScope listening = fParent.Temporarily(fEnabled, true);
    fPictureWasCut = false;
    Outlive(fParent, [&] {
        if (CutsQuadrilateral())
            fParent.Proc().Crop(RotatedBitmapPolygon());
        else
            fParent.Proc().Crop(CutRect(), Rotation, AntialiasMode);
    });
    return fPictureWasCut;
}

bool TPXCropToolInteraction::Enact() {
    if (!fSelectionValid)
        return false;
    RequireImageLayer(fParent, "Cropping");
    {
        const TControlScope own = JointChanges();
        if (!CutBitmap())
            return false;
    }
    fUpright.Keep();
    Clear();
    DoUserInteraction(pxiCropEnacted, 0);
    return true;
}

}
