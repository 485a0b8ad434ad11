// How many pages a PDF document has.
#pragma once

#include <QString>

namespace pixolan {

class TStream;

// 0 when that can't be told. The stream ends where it was.
int GetPdfStreamPageCount(TStream& stream, const QString& password = {});
int GetPdfFilePageCount(const QString& fileName, const QString& password = {});

}
