// Decompresses the rows of one strip or tile, one after the other.
#pragma once

#include <memory>
#include <vector>

#include "codecs/guard.h"
#include "codecs/tiff/ccitt.h"
#include "codecs/tiff/tiff_context.h"
#include "codecs/tiff/tiff_jpeg.h"
#include "codecs/tiff/tiff_lzw.h"

namespace pixolan {

// The rows of a whole strip or tile, or of one of its planes.
struct TTIFFRowForm {
    int Width = 0;
    int Samples = 1; // per pixel
    int64_t Bytes = 0;
    int64_t Count = 0;

    int64_t BlockBytes() const { return Bytes * Count; }
};

class TTIFFRowReader {
public:
    TTIFFRowReader(const TTIFFReaderContext& page, const TTIFFRowForm& form);

    // Begins a block, of which `visibleWidth` pixels lie inside the image. The data must live until its last
    // row is read.
    void Start(const QByteArray& data, int visibleWidth);
    // Writes the bytes of a row: samples of 16 and more bits in the machine's byte order, without the
    // predictor, and 1-bit rows of fax codings as their photometric interpretation says. Returns false when
    // the data ended before the row did; missing bytes are 0.
    bool NextRow(uint8_t* row);

private:
    void StartInflating();
    void UnpackBlock();
    int64_t Decompress(uint8_t* row);
    int64_t UnpackRow(uint8_t* row);
    bool DecodeFax(uint8_t* row); // false when the strip has ended
    void UndoPredictor(uint8_t* row);
    void UndoFloatPredictor(uint8_t* row);

    const TTIFFReaderContext& fPage;
    const TTIFFRowForm fForm;
    const uint8_t* fData = nullptr;
    int64_t fSize = 0;
    int64_t fPosition = 0;
    int64_t fNeededBytes = 0; // per row

    std::unique_ptr<TTIFFLZWDecoder> fLZW;
    std::unique_ptr<TInflater> fInflater;
    QByteArray fUnpacked; // the whole block, if it could be unpacked at once
    std::unique_ptr<TTIFFJPEGDecoder> fJPEG;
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
