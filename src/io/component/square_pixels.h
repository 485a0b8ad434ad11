// Pictures whose pixels are wider than high, or the other way round, such as faxes.
#pragma once

namespace pixolan {

class TIOParams;
class TPXBitmap;

// Stretches the shorter side until both resolutions are the same, in the parameters too.
void MakeSquarePixels(TPXBitmap& bitmap, TIOParams& params, bool filtered);

}
