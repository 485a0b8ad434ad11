// PostScript documents of pictures, for writing only.
#pragma once

#include <cstdint>
#include <memory>

#include <QByteArray>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

void PsWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

// Documents that are written page by page. The head of a document contains the number of pages, so the stream
// must be seekable.
struct TPSDocument {
    int64_t PageCountPosition = 0;
    int64_t NextPagePosition = 0;
    int PageCount = 0;
    QByteArray Head, Data; // of the last page, without its number
};
std::unique_ptr<TPSDocument> BeginPSFile(TStream& stream, TIOParams& params);
void AddPSPage(TPSDocument& document, TStream& stream, TPXBitmap& bitmap, TIOParams& params,
               TProgressRec& progress);
// Writes the last page again.
void RepeatPSPage(TPSDocument& document, TStream& stream, TProgressRec& progress);
void EndPSFile(std::unique_ptr<TPSDocument> document, TStream& stream);

}
