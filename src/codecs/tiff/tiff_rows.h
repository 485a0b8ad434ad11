// The rows of one strip or tile, decompressed one after the other.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "codecs/guard.h"
#include "codecs/tiff/ccitt.h"
#include "codecs/tiff/tiff_context.h"
#include "codecs/tiff/tiff_lzw.h"

namespace pixolan {

class TTIFFRowReader {
public:
    // `samples` is 1 for one of several planes. The data must outlive the reader.
    TTIFFRowReader(const TTIFFReaderContext& page, const QByteArray& data, int width, int samples);

    int64_t RowBytes() const { return fRowBytes; }
    // Writes RowBytes() bytes: samples of 16 and more bits in the order of this machine, the predictor
    // undone, 1-bit rows of fax codings as their photometric interpretation says. False when the data ended
    // before the row did; missing bytes are 0.
    bool NextRow(uint8_t* row);

private:
    int64_t Decompress(uint8_t* row);
    int64_t DecodePackBits(uint8_t* row);
    void DecodeFax(uint8_t* row);
    void UndoPredictor(uint8_t* row);
    void UndoFloatPredictor(uint8_t* row);

    const TTIFFReaderContext& fPage;
    const uint8_t* fData;
    int64_t fSize;
    int64_t fPosition = 0;
    int fWidth;
    int fSamples;
    int64_t fRowBytes;

    std::unique_ptr<TTIFFLZWDecoder> fLZW;
    std::unique_ptr<TInflater> fInflater;
    struct TFax {
        TFax(const uint8_t* data, int64_t size, int width) : Input(data, size), Above(width), Row(width) {}
        TCCITTInput Input;
        TCCITTRow Above;
        TCCITTRow Row;
    };
    std::unique_ptr<TFax> fFax;
    std::vector<uint8_t> fScratch;
};

}
