// In Nastaliq, the usual hand of Urdu, each word climbs from its last letter to its first.
#pragma once

namespace pixolan {

// Qt lets the letters of such fonts fall instead of climb, and lie upon each other, if the font names points
// of their outlines as the places where they join. The first call replaces these fonts, for this program, by
// copies that name only the coordinates. It takes some hundredths of a second, so it comes with the first
// Arabic letters. Other threads than that of the GUI do nothing.
void MendNastaliqFonts();

}
