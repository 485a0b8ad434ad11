// PDF among the formats of the IO components.
#pragma once

#include <optional>

#include "io/component/codec_frame.h"

namespace pixolan {

// The reader that the settings choose, the engine or a plug-in, for page `ImageIndex`. It has no `Read` when
// there is neither. A side below 1 is left to it.
TCodecFormat PdfReader(TSize size, const QString& password);

void RegisterPdfFormat();
void RegisterMultiPagePdfFormat();

}
