// The PNG library as the reader and the writer of PNG files use it: a file's header, then its rows. Errors
// are raised as EImageDataError.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include <QByteArray>
#include <QString>

#include "foundation/pxxDefs.h"

namespace pixolan {

class TStream;
struct TPngState;

// The values are those in the file.
enum TPngColorType : uint8_t { pngGray = 0, pngRGB = 2, pngPalette = 3, pngGrayAlpha = 4, pngRGBA = 6 };

struct TPngHeader {
    int64_t Width = 0;
    int64_t Height = 0;
    int BitDepth = 8; // bits per sample
    TPngColorType ColorType = pngRGB;
    bool Interlaced = false;
    std::vector<TRGB> Palette;
    QByteArray PaletteAlpha;                 // of the first entries; the others are opaque
    std::optional<uint16_t> TransparentGray; // as a sample of the file
    bool HasAlpha = false;                   // of any kind
    std::optional<TRGB> Background;
    uint32_t PixelsPerMetreX = 0; // 0 if unknown
    uint32_t PixelsPerMetreY = 0;
    bool HasPixelShape = false; // whether the two numbers only tell the shape of the pixels, without a unit

    int Samples() const {
        return ColorType == pngRGBA ? 4 : ColorType == pngRGB ? 3 : ColorType == pngGrayAlpha ? 2 : 1;
    }
    bool IsGrey() const { return ColorType == pngGray || ColorType == pngGrayAlpha; }
    int64_t RowBytes() const { return (Width * Samples() * BitDepth + 7) / 8; }
};

enum class TPngRows : uint8_t {
    Stored,          // samples as in the file, those of 16 bits in the machine's order
    StoredWithAlpha, // the same, then one for the alpha, even if the file only names a transparent colour
    Colors,          // bytes of blue, green, red, and alpha if the picture has any
};

class TPngDecoder {
public:
    // Reads what precedes the pixels. The stream must outlive the decoder.
    explicit TPngDecoder(TStream& stream);
    ~TPngDecoder();

    const TPngHeader& Header() const { return fHeader; }

    // Chooses the form of the rows. Returns how often all rows must be read: interlaced pictures get their
    // pixels in 7 passes, each of which needs every row as the previous pass left it.
    int Start(TPngRows rows);
    void ReadRow(uint8_t* row);
    void Finish();

private:
    std::unique_ptr<TPngState> fState;
    TPngHeader fHeader;
};

struct TPngText {
    QString Key;
    QString Value;
};

struct TPngEncoding {
    int Filters = 0xF8;       // filters to try, as the bits of the library
    int CompressionLevel = 5; // 0 to 9
    std::vector<TPngText> Texts;
    QByteArray ColorProfile;
    QByteArray Exif; // a TIFF structure
};

// Returns the profile with a length that matches its header, as readers require. Empty when readers would
// refuse the profile and take the colours for sRGB.
QByteArray ProfileForPNG(QByteArray profile, bool isGrey);

// Fills `row` with the samples of row `y` as the file stores them. Called on several threads.
using TPngRowSource = std::function<void(int y, uint8_t* row)>;

class TPngEncoder {
public:
    // Writes what precedes the pixels. The stream must outlive the encoder; `aborting` is set when it takes
    // fewer bytes than it is given.
    TPngEncoder(TStream& stream, std::atomic<bool>* aborting, const TPngHeader& header,
                const TPngEncoding& encoding);
    ~TPngEncoder();

    // Writes the pixels and the end of the file. Interlaced pictures are written on the calling thread alone.
    void WriteRows(const TPngRowSource& source, int threads, TProgressRec& progress);

private:
    std::unique_ptr<TPngState> fState;
    TPngHeader fHeader;
    TPngEncoding fEncoding;
};

}
