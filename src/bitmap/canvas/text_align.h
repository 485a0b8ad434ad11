// Converts the library's alignments to those of the platform's text layout. Justified text is left-aligned.
#pragma once

#include "foundation/pxxDefs.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

inline TTextAlign ToTextAlign(TPXAlignment alignment) {
    return alignment == pxjRight    ? TTextAlign::Far
           : alignment == pxjCenter ? TTextAlign::Center
                                    : TTextAlign::Near;
}

}
