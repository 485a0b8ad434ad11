// Copies a changed piece of a picture back into it.
#pragma once

namespace pixolan {

class TPXBitmap;
class TPXMask;

// `source` covers the mask's box and has the target's pixel format. If it has an alpha channel, the target's
// alpha changes too. In a soft edge, each colour is then weighted by the alpha of its pixel.
void CopyThroughMask(const TPXBitmap& source, TPXBitmap& target, const TPXMask& mask);

}
