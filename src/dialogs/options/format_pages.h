// The formats that have a page of save options.
#pragma once

#include "dialogs/options/format_page.h"

namespace pixolan {

// Creates the pages in the order of their tabs. The caller's tab widget takes ownership.
std::vector<TFormatPage*> NewFormatPages(IFormatPageOwner& owner, TPXCaptions& captions);

}
