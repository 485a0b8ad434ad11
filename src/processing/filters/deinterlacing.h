// Video frames whose even and odd rows show two moments.
#pragma once

namespace pixolan {

class TPXBitmap;

// Whether neighbouring rows differ by more than 10 grey levels on average. Every pixel format.
bool LooksInterlaced(const TPXBitmap& bitmap);

// The field of the last row stays; the rows of the other one, but for row 0, repeat the row below them.
void DiscardOneField(TPXBitmap& bitmap);

}
