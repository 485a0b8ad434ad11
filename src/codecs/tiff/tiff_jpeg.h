// JPEG data inside TIFF files: one datastream for each strip or tile, and the older way, in which the file
// only points to the pieces of one.
#pragma once

#include <memory>

#include "codecs/jpeg/jpeg_engine.h"
#include "codecs/tiff/tiff_context.h"

namespace pixolan {

// Decodes one strip or tile after the other into rows of samples, with one decompressor and the page's tables
// read once. What the samples mean is the page's business, except that YCbCr comes out as red, green, blue.
class TTIFFJPEGDecoder {
public:
    explicit TTIFFJPEGDecoder(const TTIFFReaderContext& page) : fPage(page) {}

    // The data must live until the next call. Raises when it is no JPEG that could belong to the block.
    void Start(const QByteArray& data, int samples);
    // Writes as many of `count` bytes as the next row has, and returns their number.
    int64_t ReadRow(uint8_t* row, int64_t count);

private:
    PXJ_COLOR_SPACE RowColors(int samples) const;

    const TTIFFReaderContext& fPage;
    std::unique_ptr<TMemoryStream> fInput;
    std::unique_ptr<TPXGenericJPEG> fEngine;
    std::vector<uint8_t> fRow;
};

// Old-style pages are mostly one datastream, of which the strips are pieces. In some each strip is a whole
// one.
bool HasJPEGInEachStrip(const TTIFFReaderContext& page);
void ReadTIFFOldJPEG(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress, int longestSide);

}
