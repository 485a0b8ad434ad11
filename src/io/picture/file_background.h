// The background colour that some files have for their transparent parts. It is only shown with its file.
#pragma once

#include <functional>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TPixolanIO;

void ShowFileBackground(TPixolanIO& io, TColor color);
// Runs a load with the background that was shown before the last file. If the load fails, nothing changes.
bool LoadOnFormerBackground(TPixolanIO& io, const std::function<bool()>& load);

}
