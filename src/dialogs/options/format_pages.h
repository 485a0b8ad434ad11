// The formats that have a page of save options.
#pragma once

#include "dialogs/options/format_page.h"

namespace pixolan {

// In the order of their tabs, for a tab widget to take over.
std::vector<TFormatPage*> NewFormatPages(IFormatPageOwner& owner, TPXCaptions& captions);

}
