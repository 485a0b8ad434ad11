// Plays the drawing records of the 32-bit kind of metafile. `r` is positioned after the record's frame. The
// functions return false for a record of another subject.
#pragma once

#include "bitmap/metafile/emf_records.h"
#include "bitmap/metafile/metafile_device.h"

namespace pixolan {

bool PlayEmfFigure(uint32_t type, TMetafileRecord& r, TMetafileDevice& device);
bool PlayEmfText(uint32_t type, TMetafileRecord& r, TMetafileDevice& device);
bool PlayEmfPicture(uint32_t type, TMetafileRecord& r, TMetafileDevice& device);

QImage ReadEmfPicture(const TMetafileRecord& r, const TEmfDibPlace& place);

}
