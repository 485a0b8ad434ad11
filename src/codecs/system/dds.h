// DirectDraw surfaces: plain pixels, and the block compressions BC1 to BC5 (DXT1 to DXT5, ATI1, ATI2) and
// BC7.
#pragma once

#include "platform/engines/frame_engines.h"

namespace pixolan {

// Every face, layer, slice and reduced copy is a frame, in the file's order. Raises EImageDataError.
std::unique_ptr<IFrameDecoder> OpenDDS(const QByteArray& file);
// Encodes the pixels without compression.
QByteArray EncodeDDS(const QImage& pixels);

}
