// Finds out how strongly the picture of a file is compressed, so that saving it back loses nothing more.
#pragma once

#include <QString>

#include "io/component/io_types.h"

namespace pixolan {

class TIOParams;
class TStream;

// Read only the headers of the file. Nothing is known about a file that can't be read. `page` is the page of
// a TIFF file.
TFineness FinenessOfFile(const QString& fileName, int page);
TFineness FinenessOf(TStream& file, int page);
// Makes the writer compress no more strongly than the file is compressed now or, if it is gone, was when it
// was loaded. For JPEG 2000 and HD Photo this can't be determined, so they are written without loss.
void KeepQualityOfFile(const QString& fileName, TIOParams& params, const TFineness& asLoaded = {});
// Also makes the quality no higher than that of the file. Only for parameters that are used for this file
// alone: the usual quality of HEIF takes several times the space of a phone's photograph.
void KeepSizeOfFile(const QString& fileName, TIOParams& params);

}
