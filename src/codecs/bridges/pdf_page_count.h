// Counts the pages of a PDF document.
#pragma once

#include <QString>

namespace pixolan {

class TStream;

// Both functions return 0 when the number can't be determined. The stream's position doesn't change.
int GetPdfStreamPageCount(TStream& stream, const QString& password = {});
int GetPdfFilePageCount(const QString& fileName, const QString& password = {});

}
