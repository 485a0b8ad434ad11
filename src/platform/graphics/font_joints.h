// Fonts tell where an accent stands on its letter, and where letters join in Nastaliq, the usual script of
// Urdu, in which the letters of a word climb from the last to the first.
#pragma once

namespace pixolan {

// Qt draws accents far above their letters, and Nastaliq letters upon each other, if the font names points of
// their outlines as the places where they join. The first call replaces the common fonts that do so, for this
// program, by copies that name only the coordinates. It takes some hundredths of a second, so it comes with
// the first letters that need it. On any other thread than the GUI thread, it does nothing.
void MendFontJoints();

}
