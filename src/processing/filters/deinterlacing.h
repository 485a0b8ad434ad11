// For video frames whose even and odd rows show two moments.
#pragma once

namespace pixolan {

class TPXBitmap;

// Whether neighbouring rows differ by more than 10 grey levels on average. Takes every pixel format.
bool LooksInterlaced(const TPXBitmap& bitmap);

// Keeps the field of the last row. The rows of the other field, except row 0, repeat the row below them.
void DiscardOneField(TPXBitmap& bitmap);

}
