// The numbers that tell a view's picture from what is pasted in its place, and also from itself when it is
// turned; and what becomes of one turn after another.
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

// What lets a picture lie again as it did before the turn.
inline TPXTurns Inverse(TPXTurns turn) {
    if (!turn.IsMirrored)
        turn.Quarters = uint8_t(-turn.Quarters & 3);
    return turn;
}

// Both as one.
inline TPXTurns Then(TPXTurns turn, const TPXTurns& next) {
    if (next.IsMirrored)
        turn.Mirror(fdHorizontal);
    turn.Turn(next.Quarters);
    return turn;
}

}
