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

// Image layers without an owner, the lowest first. A mask follows the layer to which it belongs.
using TPsdLayers = std::vector<std::unique_ptr<TPXLayer>>;

bool IsPSDStream(TStream& stream);
// Whether the document is as this program wrote it, and in colours of the screen. Reading such a document
// with its layers loses nothing.
bool IsOwnPSD(const QString& fileName);

// With a list, the layers are appended to it if `loadLayers` is set, if the document has no merged picture,
// or if PSD_SelectLayer names one. The bitmap doesn't change when layers were read. Otherwise it gets the
// merged picture; in a document with a single layer, with the transparency of that layer.
void PsdReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   TPsdLayers* layers, bool loadLayers);

// If the bitmap is empty, fills it with the merged layers.
void CompletePsdPicture(TPXBitmap& bitmap, TSize documentSize, const TPsdLayers& layers);

// `bitmap` is the merged picture, and decides the colour mode. The layers don't change. Without layers, a
// bitmap that has an alpha channel is written as a layer too, since documents keep transparency in layers.
// `corner` is the point of the layers that lies at the corner of the merged picture.
void PsdWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                    const std::vector<TPXLayer*>& layers, TPoint corner = {});

}
