// Fonts of documents, which may not be installed.
#pragma once

#include "platform/graphics/graphics.h"

namespace pixolan {

struct TPdfTextStyle;

// Returns the most similar installed font, in the text's colour. It has no size.
TFont NearestFont(const TPdfTextStyle& text);

}
