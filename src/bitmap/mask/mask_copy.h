// A changed piece of a picture goes back into it.
#pragma once

namespace pixolan {

class TPXBitmap;
class TPXMask;

// `source` covers the mask's box, and has the target's pixel format. With an alpha channel it changes the
// target's alpha too. In a soft edge each colour then counts as much as its pixel can be seen.
void CopyThroughMask(const TPXBitmap& source, TPXBitmap& target, const TPXMask& mask);

}
