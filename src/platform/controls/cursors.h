// Cursors by number.
#pragma once

#include <cstdint>

#include <QCursor>

namespace pixolan {

using TCursor = int16_t;

enum : TCursor {
    crDefault = 0,
    crNone = -1,
    crArrow = -2,
    crCross = -3,
    crIBeam = -4,
    crSizeNESW = -6,
    crSizeNS = -7,
    crSizeNWSE = -8,
    crSizeWE = -9,
    crUpArrow = -10,
    crHourGlass = -11,
    crDrag = -12,
    crNoDrop = -13,
    crHSplit = -14,
    crVSplit = -15,
    crNo = -18,
    crAppStart = -19,
    crHelp = -20,
    crHandPoint = -21,
    crSizeAll = -22,
};

// Gives a number above 0 a cursor of the program.
void RegisterCursor(TCursor number, const QCursor& cursor);

// Returns the arrow for an unknown number.
QCursor CursorOf(TCursor number);

// The cursor that is shown over every window of the program in place of the windows' own cursors. crDefault
// stands for none.
TCursor ScreenCursor();
void SetScreenCursor(TCursor number);

}
