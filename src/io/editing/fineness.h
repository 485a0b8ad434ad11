// How hard the picture of a file is compressed, so that it loses nothing more when it is saved back.
#pragma once

#include <QString>

#include "io/component/io_types.h"

namespace pixolan {

class TIOParams;
class TStream;

// Reads its headers alone; nothing is known of a file that can't be read. `page` counts in a TIFF file.
TFineness FinenessOfFile(const QString& fileName, int page);
TFineness FinenessOf(TStream& file, int page);
// Has the writer compress no harder than the file is compressed now or, when it is gone, was when it was
// loaded. Of JPEG 2000 and HD Photo nothing tells how hard that is: they are written without loss.
void KeepQualityOfFile(const QString& fileName, TIOParams& params, const TFineness& asLoaded = {});
// And no finer, where the quality is for this file alone: the usual one of HEIF takes several times the room
// of a phone's photograph.
void KeepSizeOfFile(const QString& fileName, TIOParams& params);

}
