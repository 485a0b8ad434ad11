// Whatever the image plug-ins that are installed with Qt read.
#pragma once

#include "platform/engines/frame_engines.h"

namespace pixolan {

// The plug-in's name for the format of a file that begins so; empty when none knows it.
QByteArray QtFormatOf(const QByteArray& head);
// Raises EImageDataError.
std::unique_ptr<IFrameDecoder> OpenWithQt(const QByteArray& file);

}
