// The PNG library as the reader and the writer of PNG files use it: a file's header, then its rows. What goes
// wrong is raised as EImageDataError.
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

// As they stand in the file.
enum TPngColorType : uint8_t { pngGray = 0, pngRGB = 2, pngPalette = 3, pngGrayAlpha = 4, pngRGBA = 6 };

struct TPngHeader {
    int64_t Width = 0;
    int64_t Height = 0;
    int BitDepth = 8; // of a sample
    TPngColorType ColorType = pngRGB;
    bool Interlaced = false;
    std::vector<TRGB> Palette;
    QByteArray PaletteAlpha;                 // of the first entries; the others are opaque
    std::optional<uint16_t> TransparentGray; // in samples of the file
    bool HasAlpha = false;                   // of any kind
    std::optional<TRGB> Background;
    uint32_t PixelsPerMetreX = 0; // 0 unknown
    uint32_t PixelsPerMetreY = 0;

    int Samples() const {
        return ColorType == pngRGBA ? 4 : ColorType == pngRGB ? 3 : ColorType == pngGrayAlpha ? 2 : 1;
    }
    bool IsGrey() const { return ColorType == pngGray || ColorType == pngGrayAlpha; }
    int64_t RowBytes() const { return (Width * Samples() * BitDepth + 7) / 8; }
};

enum class TPngRows : uint8_t {
    Stored,          // samples as in the file, those of 16 bits in the machine's order
    StoredWithAlpha, // the same, with a last one for the alpha also where the file names a transparent colour
    Colors,          // bytes of blue, green, red, and alpha where the picture has some
};

class TPngDecoder {
public:
    // Reads what stands before the pixels. The stream outlives the decoder.
    explicit TPngDecoder(TStream& stream);
    ~TPngDecoder();

    const TPngHeader& Header() const { return fHeader; }

    // Chooses how the rows come. The result is how often all of them are to be read: interlaced pictures get
    // their pixels in 7 passes, and each wants to find a row as the one before left it.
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
    int Filters = 0xF8;       // those to try, as the library numbers them
    int CompressionLevel = 5; // 0 to 9
    std::vector<TPngText> Texts;
    QByteArray ColorProfile;
    QByteArray Exif; // a TIFF structure
};

// With the length that its header tells, as readers want it. Empty where they would refuse it, and take the
// colours for sRGB.
QByteArray ProfileForPNG(QByteArray profile, bool isGrey);

// Row `y` with its samples as they stand in the file. Called on several threads.
using TPngRowSource = std::function<void(int y, uint8_t* row)>;

class TPngEncoder {
public:
    // Writes what stands before the pixels. The stream outlives the encoder; `aborting` is set when it takes
    // fewer bytes than it is given.
    TPngEncoder(TStream& stream, std::atomic<bool>* aborting, const TPngHeader& header,
                const TPngEncoding& encoding);
    ~TPngEncoder();

    // The pixels and the end of the file. Interlaced ones are written on the calling thread alone.
    void WriteRows(const TPngRowSource& source, int threads, TProgressRec& progress);

private:
    std::unique_ptr<TPngState> fState;
    TPngHeader fHeader;
    TPngEncoding fEncoding;
};

}
