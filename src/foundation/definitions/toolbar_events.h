// What a control tells its owner about the toolbar that hovers beside it.
#pragma once

#include <cstdint>

namespace pixolan {

enum TPXHoverToolbarEventType : uint8_t { pxhtShow, pxhtHide, pxhtPosition };

}
