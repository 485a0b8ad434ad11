// The page that the writer makes of a bitmap: its samples, its compression, and the rows themselves.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "codecs/indexed_picture.h"
#include "codecs/tiff/tiff_context.h"
#include "codecs/tiff/tiff_stack.h"
#include "params/io_enums.h"

namespace pixolan {

class TTIFFWriterContext {
public:
    // Changes depth, colours and compression in the parameters to a combination that is possible. The bitmap
    // must outlive the context.
    TTIFFWriterContext(TPXBitmap& bitmap, TIOParams& params);
    ~TTIFFWriterContext();

    int Compression = tcNone;
    int T4Options = 0;
    int FillOrder = 1;
    int Predictor = 1;
    int Photometric = tpRGB;
    int BitsPerSample = 8;
    int SamplesPerPixel = 3; // including the alpha
    TIOJPEGColorspace JPEGColorSpace = ioJPEG_YCbCr;
    std::vector<TRGB> Palette;
    int RowsPerStrip = 0; // or of a tile; 0 lets the writer choose
    int TileWidth = 0;    // 0 for strips

    // Compresses the page without loss if it would need more bytes.
    void FitInto(int64_t bytes, TIOParams& params);
    // Divides and codes the page like the first one of these that has the same kind of picture, if there is
    // one.
    void StoreLike(std::span<const TTIFFPlaneForm> pages);

    TPXBitmap& Image() const { return *fImage; }
    bool HasAlpha() const { return fAlpha != nullptr; }
    bool IsFax() const { return Compression >= tcHuffman && Compression <= tcGroup4; }
    bool IsJPEG() const { return Compression == tcOldJPEG || Compression == tcJPEG; }
    int BlockWidth() const { return TileWidth > 0 ? TileWidth : fImage->Width(); }
    int64_t BytesOf(int64_t pixels) const { return (pixels * SamplesPerPixel * BitsPerSample + 7) / 8; }
    int64_t RowBytes() const { return BytesOf(fImage->Width()); }

    // Writes RowBytes() bytes. `scratch` belongs to the calling thread.
    void GetRow(int y, uint8_t* row, std::vector<uint8_t>& scratch) const;
    // Applies the predictor to a row of a strip or tile.
    void Predict(std::span<uint8_t> row, std::vector<uint8_t>& scratch) const;
    bool CanWorkInParallel() const;

private:
    bool CanBeLike(const TTIFFPlaneForm& page) const;
    void Normalize(TIOParams& params);
    void ChooseBilevel(TIOParams& params);
    bool Quantize(TIOParams& params);
    void ChooseCompression(const TIOParams& params);
    void ChooseSamples(const TIOParams& params);
    void ConvertImage(TPXPixelFormat format);
    void GetColors(int y, uint8_t* row) const;
    void GetIndexes(int y, uint8_t* row, std::vector<uint8_t>& scratch) const;
    void AddAlpha(int y, uint8_t* row) const;

    TPXBitmap* fImage;
    std::unique_ptr<TPXBitmap> fCopy;
    const TPXBitmap* fAlpha = nullptr;
    std::unique_ptr<TIndexedPicture> fIndexed;
};

// Writes the pixels at the stream's position, and adds the tags that tell where they are (tiff_strips.cpp).
void WriteTIFFPixels(const TTIFFWriterContext& page, const TIOParams& params, TPXTIFFIFDWriter& directory,
                     TStream& stream, TProgressRec& progress);

}
