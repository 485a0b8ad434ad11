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
    // A frame without width or height keeps one pixel, even at the picture's end.
    const int left = std::min(edges.Left, std::max(edges.Right - 1, 0));
    const int top = std::min(edges.Top, std::max(edges.Bottom - 1, 0));
    return {left, top, std::max(left, edges.Right - 1), std::max(top, edges.Bottom - 1)};
}

// Whether the frame isn't a rectangle in the picture. This also applies to a turned rectangle when the view
// has different zooms across and down.
bool TPXCropToolInteraction::CutsQuadrilateral() const {
    const double stretch = fParent.ZoomY() / fParent.ZoomX() / fParent.PixelHeight();
    return fMode == pxctmPerspective || (Rotation != 0 && std::abs(stretch - 1) > 0.005);
}

void TPXCropToolInteraction::ImageChanged(int changeSource) {
    fPictureWasCut = fPictureWasCut || changeSource != pxicLayers;
    TPXUserInteraction::ImageChanged(changeSource);
}

// Returns whether the picture was cut. The processing component doesn't return that, but reports the change
// to the view.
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
    const TRect all(0, 0, fParent.PXBitmap_Width() - 1, fParent.PXBitmap_Height() - 1);
    if (!CutsQuadrilateral() && Rotation == 0 && CutRect() == all) {
        GiveUp(); // there is nothing to cut off
    } else {
        const TControlScope own = JointChanges();
        if (!CutBitmap())
            return false;
        fUpright.Keep();
        Clear();
    }
    DoUserInteraction(pxiCropEnacted, 0);
    return true;
}

}
