// Fonts of documents, which may not be installed.
#pragma once

#include "platform/graphics/graphics.h"

namespace pixolan {

struct TPdfTextStyle;

// The installed one that comes nearest, in the text's colour. It has no size.
TFont NearestFont(const TPdfTextStyle& text);

}
