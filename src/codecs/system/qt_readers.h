// Reads further formats with the image plug-ins that are installed with Qt.
#pragma once

#include "platform/engines/frame_engines.h"

namespace pixolan {

// Returns the plug-in's name for the format of a file that begins with `head`; empty when no plug-in knows
// it.
QByteArray QtFormatOf(const QByteArray& head);
// Raises EImageDataError when no plug-in knows the data.
std::unique_ptr<IFrameDecoder> OpenWithQt(const QByteArray& file);

}
