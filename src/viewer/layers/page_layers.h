// The page of a document as layers. The view knows no documents: `pdf/` has the reader.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "foundation/tasks/progress.h"
#include "layers/pxxLayers.h"

namespace pixolan {

class TStream;

// From the lowest, which fills the page, to the highest. None when the page can't be read.
struct TPageLayers {
    std::vector<std::unique_ptr<TPXLayer>> Layers;
    int DpiX = 0;
    int DpiY = 0;
};
using TPageLayersReader = std::function<TPageLayers(TStream& stream, int page, TProgressRec progress)>;
TPageLayersReader& PageLayersReader();

}
