// The numbers that tell a view's picture from what is pasted in its place, and also from itself when it is
// turned.
#pragma once

#include "bitmap/pixels/turns.h"

namespace pixolan {

constexpr int WaysToLie = 8;

inline int PictureNumber(const TPXTurns& turns) {
    return turns.Picture * WaysToLie + (turns.IsMirrored ? 4 : 0) + turns.Quarters;
}

inline TPXTurns TurnsOfPicture(int number) {
    TPXTurns turns;
    turns.Picture = number / WaysToLie;
    turns.IsMirrored = number & 4;
    turns.Quarters = number & 3;
    return turns;
}

}
