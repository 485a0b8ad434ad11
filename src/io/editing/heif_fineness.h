// How hard the picture of a HEIF or AVIF file is compressed.
#pragma once

#include "io/component/io_types.h"

namespace pixolan {

class TStream;

// `start` has the table of contents. Raises where that, or the coded picture, isn't understood.
TFineness FinenessOfHEIF(TStream& file, const QByteArray& start);

}
