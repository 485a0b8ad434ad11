// Converts rows of samples of any depth and colours to the pixels of a bitmap and its alpha mask.
#pragma once

#include <cstdint>
#include <vector>

#include "codecs/tiff/tiff_context.h"

namespace pixolan {

// Returns the format in which the page is decoded; px32f for grey numbers with a fraction.
TPXPixelFormat TIFFPixelFormat(const TTIFFReaderContext& page);

// Several writers may fill different pixels of one bitmap on different threads.
class TTIFFPixelWriter {
public:
    TTIFFPixelWriter(const TTIFFReaderContext& page, TPXBitmap& bitmap);

    // `samples` is a row from TTIFFRowReader, with all samples of a pixel side by side, but only the needed
    // ones of separate planes. Columns outside the bitmap are ignored.
    void WriteRow(const uint8_t* samples, int width, int column, int row);

private:
    void ToBytes(const uint8_t* samples, int64_t count);
    void ToWords(const uint8_t* samples, int64_t count);
    void ToFloats(const uint8_t* samples, int64_t count);
    template <typename T>
    void TakeAlpha(T* samples, int width, int column, int row);
    void TakeFloatAlpha(int width, int column, int row);

    void WriteBits(const uint8_t* samples, int width, int column, int row);
    void WriteIndexes(int width, uint8_t* target);
    void WriteGreyBytes(int width, uint8_t* target);
    void WriteGreyWords(int width, uint8_t* target);
    void WritePackedColors(int width, uint8_t* target);
    void WriteFloats(int width, uint8_t* target);
    void WriteColors(int width, uint8_t* target, bool fromWords);
    void ConvertSlowColors(TPXCMSColorSpace space, uint8_t* target, int width); // converts fColors
    void Convert(const void* input, TPXCMSColorSpace space, uint8_t* target, int width);

    const TTIFFReaderContext& fPage;
    TPXBitmap& fBitmap;
    int fSamples; // per pixel in the rows
    int fAlphaSample;
    bool fIsPremultiplied;
    bool fIsPlainRGB; // needs no unpacking
    bool fIsPlainGrey;
    int fGreyShift; // from 16 bits to 8
    std::vector<uint8_t> fBytes;
    std::vector<uint16_t> fWords;
    std::vector<float> fFloats;
    std::vector<uint8_t> fColors;
    std::vector<uint8_t> fLastColors;     // of the row that ConvertSlowColors has converted last
    const uint8_t* fLastPixels = nullptr; // that row in the bitmap
    const TTIFFYCbCrToRGB fYCbCrToRGB;
};

}
