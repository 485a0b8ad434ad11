// Numbers that distinguish a view's picture from one that is pasted in its place, and from itself after it
// was turned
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
