// JPEG data inside TIFF files: one datastream for each strip or tile, or the old style, in which the file
// only points to the pieces of a datastream.
#pragma once

#include <memory>

#include "codecs/jpeg/jpeg_engine.h"
#include "codecs/tiff/tiff_context.h"

namespace pixolan {

// Decodes one strip or tile after the other into rows of samples, with a single decompressor, which reads the
// page's tables once. The caller interprets the samples, except that YCbCr becomes red, green, blue.
class TTIFFJPEGDecoder {
public:
    explicit TTIFFJPEGDecoder(const TTIFFReaderContext& page) : fPage(page) {}

    // The data must live until the next call. Raises EImageDataError when it is no JPEG that could belong to
    // the block.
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

// Whether each strip of an old-style page is a whole datastream. Mostly, the strips are pieces of a single
// one.
bool HasJPEGInEachStrip(const TTIFFReaderContext& page);
void ReadTIFFOldJPEG(TTIFFReaderContext& page, TPXBitmap& bitmap, TProgressRec& progress, int longestSide);

}
