// Copies a changed piece of a picture back into it.
#pragma once

namespace pixolan {

class TPXBitmap;
class TPXMask;

// `source` covers the mask's box and has the target's pixel format. If it has an alpha channel, the target's
// alpha changes too. In a soft edge, each colour then counts as much as its pixel is visible.
void CopyThroughMask(const TPXBitmap& source, TPXBitmap& target, const TPXMask& mask);

}
