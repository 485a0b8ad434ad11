// Photoshop documents, PSD and the large PSB, with their layers.
//
//   header, blend keys, numbers    psd_format.cpp
//   sections and layer records     psd_reader.cpp, psd_writer.cpp
//   image resources                psd_resources.cpp
//   rows of channels               psd_channel_reader.cpp, psd_channel_writer.cpp
//   layers to a picture and back   psd_layers.cpp
#pragma once

#include <memory>
#include <vector>

#include "platform/geometry.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TPXLayer;
class TStream;
struct TProgressRec;

// Image layers without an owner, the lowest first. A mask stands behind the layer that it shapes.
using TPsdLayers = std::vector<std::unique_ptr<TPXLayer>>;

bool IsPSDStream(TStream& stream);
// As we have written it, and in colors of the screen: with its layers, all that it holds is read.
bool IsOwnPSD(const QString& fileName);

// With a list, the layers are appended to it: with `loadLayers`, when the document has no merged picture, and
// when PSD_SelectLayer names one. The bitmap is left alone when layers were read in place of the merged
// picture. That of a single layer gets the layer's transparency otherwise.
void PsdReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   TPsdLayers* layers, bool loadLayers);

// An empty bitmap becomes the picture that the layers make together.
void CompletePsdPicture(TPXBitmap& bitmap, TSize documentSize, const TPsdLayers& layers);

// `bitmap` is the merged picture, and decides the colour mode. The layers stay as they are. Without any, a
// bitmap that has an alpha channel is written as a layer too, since that is where transparency is kept.
// `corner` is the point of the layers that lies at the corner of the merged picture.
void PsdWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    const std::vector<TPXLayer*>& layers, TPoint corner = {});

}
