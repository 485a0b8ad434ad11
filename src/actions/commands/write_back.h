// What must be known of a file before its picture is written over it.
#pragma once

#include <QString>

namespace pixolan {

class TIOParams;

// An animated PNG or WebP file, of which only the first frame is read and counted.
bool IsUncountedAnimation(const QString& fileName);

// Has the writer compress no harder than the file is compressed now, which readers don't report.
void KeepQualityOfFile(const QString& fileName, TIOParams& params);

}
