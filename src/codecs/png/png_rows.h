// Codes the pixel data of PNG files that aren't interlaced without the PNG library, which processes one row
// after the other on one thread.
#pragma once

#include <functional>

#include "codecs/png/png_engine.h"
#include "platform/memory.h"

namespace pixolan {

// Filters and compresses bands of rows on several threads. `take` gets the pieces of one zlib stream in
// order, on the calling thread, with the number of rows in each; it returns false to stop.
void CompressPngRows(const TPngHeader& header, const TPngEncoding& encoding, int threads,
                     const TPngRowSource& source,
                     const std::function<bool(const QByteArray& piece, int rows)>& take);

// Inflates all rows at once.
class TPngWholeRows {
public:
    // Expects the stream at the data of the first IDAT chunk, and leaves it at the file's end. Returns false,
    // and keeps the position, if the file has a flaw or is large: the library must then read it.
    bool Read(TStream& stream, const TPngHeader& header);
    // Returns one row after the other from the top down, with the samples as the file stores them.
    const uint8_t* NextRow();

private:
    bool Inflate(TStream& stream, int64_t size);

    TMemory fRows; // each row follows its filter's number; the first one is all zeros
    uint8_t* fNext = nullptr;
    int64_t fRowBytes = 0;
    int fPixelBytes = 1;
};

}
