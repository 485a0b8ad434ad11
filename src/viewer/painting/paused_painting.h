// The window's painting between two steps, in which the window answers.
#pragma once

#include <memory>

#include "bitmap/pixels/pane.h"

namespace pixolan {

struct TPausedPainting {
    TRect Area;
    int NextLayer = 0;
    TPXBitmap Painted; // the back buffer without the marks above the layers
    std::unique_ptr<TPXPane> Pane;
};

}
