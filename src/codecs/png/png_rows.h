// The pixel data of PNG files that aren't interlaced, coded without the PNG library, which does one row after
// the other on one thread.
#pragma once

#include <functional>

#include "codecs/png/png_engine.h"
#include "platform/memory.h"

namespace pixolan {

// Filters and compresses bands of rows on threads. `take` gets the pieces of one zlib stream in order, on the
// calling thread, with the number of rows in each; it returns false to stop.
void CompressPngRows(const TPngHeader& header, const TPngEncoding& encoding, int threads,
                     const TPngRowSource& source,
                     const std::function<bool(const QByteArray& piece, int rows)>& take);

// All rows, inflated at once.
class TPngWholeRows {
public:
    // The stream stands at the data of the first IDAT chunk, and behind the file afterwards. False, with the
    // position kept, for anything but a flawless file of modest size: the library then has the word.
    bool Read(TStream& stream, const TPngHeader& header);
    // From the top down, with the samples as they stand in the file.
    const uint8_t* NextRow();

private:
    bool Inflate(TStream& stream, int64_t size);

    TMemory fRows; // each behind its filter's number; first one of zeros
    uint8_t* fNext = nullptr;
    int64_t fRowBytes = 0;
    int fPixelBytes = 1;
};

}
