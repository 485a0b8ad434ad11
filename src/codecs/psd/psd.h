// Photoshop documents with their layers.
#pragma once

#include <memory>
#include <vector>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXLayer;
class TStream;
struct TProgressRec;

bool IsPSDStream(TStream& stream);
// Reads the merged picture into the bitmap. With a list, and `loadLayers`, the layers are appended to it.
void PsdReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   std::vector<std::unique_ptr<TPXLayer>>* layers, bool loadLayers);
// Converts and resamples the image layers in place.
void PsdWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    const std::vector<TPXLayer*>& layers);

}
