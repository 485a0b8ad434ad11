// The background that some files bring along for what is transparent in them. It goes with its file.
#pragma once

#include <functional>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPixolanIO;

void ShowFileBackground(TPixolanIO& io, TColor color);
// Runs a load with the background that was there before the last file. One that fails changes nothing.
bool LoadOnFormerBackground(TPixolanIO& io, const std::function<bool()>& load);

}
