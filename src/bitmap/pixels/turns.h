// What has been done to a picture as a whole since it was loaded.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include <QTransform>

#include "foundation/pxxDefs.h"

namespace pixolan {

// A place of a picture: how its points have moved since they were loaded, and its size there.
struct TPXPlace {
    QTransform Way;
    TSize Size;

    friend bool operator==(const TPXPlace&, const TPXPlace&) = default;
};
using TPXPath = std::vector<TPXPlace>; // every canvas that the picture was put on, and its present place
// Returns the path of a picture from its last place in `before`: the canvases that it has been put on since,
// and its present place.
TPXPath PathSince(const TPXPath& before, const TPXPath& now);

// How a picture lies, compared with how it was loaded: first mirrored left to right, then turned.
struct TPXTurns {
    bool IsMirrored = false;
    uint8_t Quarters = 0;    // counter-clockwise, 0 to 3
    TDPoint Growth{1, 1};    // pixels for each loaded one, across and down as the picture lies
    TDPoint DpiGrowth{1, 1}; // the part of the growth that the resolution has followed, to keep lengths right
    int Picture = 0;         // 0 for the loaded one; a new number for each that is pasted in its place
    QTransform Place = {};   // maps the points that were loaded to where they lie now
    TPXPath Canvases = {};   // on which it was cropped or got a border; what lay outside of one is gone

    bool IsAsLoaded() const { return !IsMirrored && Quarters == 0; }
    void Turn(int quarters) {
        Quarters = uint8_t((Quarters + quarters) & 3);
        if (quarters % 2 != 0) {
            std::swap(Growth.X, Growth.Y);
            std::swap(DpiGrowth.X, DpiGrowth.Y);
        }
    }
    void Mirror(TFlipDir direction) {
        IsMirrored = !IsMirrored;
        Quarters = uint8_t(((direction == fdVertical ? 2 : 0) - Quarters) & 3);
    }
    void PutOnCanvas(TPoint place, TSize canvas) {
        Place *= QTransform::fromTranslate(place.X, place.Y);
        Canvases.push_back({Place, canvas});
    }
    TPXPath PathTo(TSize present) const {
        TPXPath path = Canvases;
        path.push_back({Place, present});
        return path;
    }
    friend bool operator==(const TPXTurns&, const TPXTurns&) = default;
};

}
