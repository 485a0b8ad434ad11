// Cutting the current layer to the crop's frame.
#include <cmath>

#include "foundation/geometry/geometry.h"
#include "foundation/geometry/rectangles.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/crop_tool.h"

namespace pixolan {

TRect TPXCropToolInteraction::CutRect() const {
    // A whole number may come back from the screen a little too small.
    const auto pixel = [](double position) { return TruncCoordinate(std::floor(position + 1e-6)); };
    const TDPoint first = fBitmapPolygon[0], last = fBitmapPolygon[2];
    return OrderRect({pixel(first.X), pixel(first.Y), pixel(last.X), pixel(last.Y)});
}

// A rectangle that is turned over a stretched picture is no rectangle of its pixels.
bool TPXCropToolInteraction::CutsQuadrilateral() const {
    const TDPoint first = ToScreen(TDPoint(0, 0)), next = ToScreen(TDPoint(1, 1));
    const double across = next.X - first.X, down = next.Y - first.Y;
    return fMode == pxctmPerspective || (Rotation != 0 && std::abs(across / down - 1) > 0.005);
}

void TPXCropToolInteraction::ImageChanged(int changeSource) {
    fPictureWasCut = fPictureWasCut || changeSource != LayersChanged;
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
        const TControlScope own = OwnChanges();
        if (!CutBitmap())
            return false;
    }
    fUpright.Keep();
    Clear();
    DoUserInteraction(pxiCropEnacted, 0);
    return true;
}

}
