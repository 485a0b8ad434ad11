// The page of a document as layers. The view knows no documents: `pdf/` has the reader.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "foundation/tasks/progress.h"
#include "layers/pxxLayers.h"

namespace pixolan {

class TIOParams;
class TStream;

struct TPageLayers {
    // The layers from the lowest, which fills the page, to the highest. There are none when the page can't be
    // read.
    std::vector<std::unique_ptr<TPXLayer>> Layers;
    // Tells what a reader of pictures would know of the page: its resolution, its paper, the document's
    // title.
    std::function<void(TIOParams& params)> Describe;
};
using TPageLayersReader = std::function<TPageLayers(TStream& stream, int page, TProgressRec progress)>;
TPageLayersReader& PageLayersReader();

}
