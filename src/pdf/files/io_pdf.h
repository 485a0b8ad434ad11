// PDF among the formats of the IO components.
#pragma once

#include <optional>

#include "io/component/codec_frame.h"

namespace pixolan {

// Returns the reader that the settings specify, the engine or a plug-in, for page `ImageIndex`. If neither is
// available, it has no `Read`. The reader chooses any side of `size` that is below 1.
TCodecFormat PdfReader(TSize size, const QString& password);

void RegisterPdfFormat();
void RegisterMultiPagePdfFormat();

}
