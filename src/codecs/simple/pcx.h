// PCX pictures and the DCX files that hold several of them.
#pragma once

#include <cstdint>
#include <span>

#include <QByteArray>

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

// `length` is the number of bytes that belong to the picture.
void PcxReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                   int64_t length);
void PcxWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);

bool DcxIsValid(TStream& stream);
int DcxPageCount(TStream& stream);
// Reads the page ImageIndex.
void DcxReadPage(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress);
// Inserts the bitmap before page ImageIndex, or after the last one, and rewrites the whole container. An
// empty stream becomes a container of one page.
void DcxWritePage(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress);
// Writes a new container of complete PCX pictures.
void DcxWritePages(TStream& stream, std::span<const QByteArray> pages, TProgressRec& progress);

}
