// Finds out how strongly the picture of a HEIF or AVIF file is compressed.
#pragma once

#include "io/component/io_types.h"

namespace pixolan {

class TStream;

// `start` is the beginning of the file, with its table of contents. Raises when the table or the coded
// picture isn't understood.
TFineness FinenessOfHEIF(TStream& file, const QByteArray& start);

}
