// Filling what a mask selects.
#pragma once

namespace pixolan {

class TPXBitmap;
class TPXMask;

// Every selected pixel takes the value, which is a TColor for an image and a level for an alpha channel.
void ClearMasked(TPXBitmap& bitmap, TPXMask& mask, double value);

}
