// The methods of the parameters that need the format registry or the IO component
#include "foundation/pxwords.h"
#include "foundation/text/texts.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

TPixolanIO* TIOParams::PixolanIO() const {
    // The cast isn't checked at run time, so fOwner must be null or really a TPixolanIO. Null
    // stays null.
    return static_cast<TPixolanIO*>(fOwner);
}

TPXMetaInfoItems TIOParams::SupportsInfo() const {
    return GetFileMetaInfoSupport(FileType);
}

// Returns the detail that distinguishes files of the same format.
static QString FormatDetail(const TIOParams& params) {
    // The value of the parameter is the position in its table, so the order of the texts must
    // follow the constants. An empty text stands for a value that has no detail to show.
    static constexpr const char* tiff[] = {"Uncompressed", "Huffman", "Group 3 Fax", "Group 3 Fax 2D",
                                           "Group 4 Fax",  "LZW",     "Jpeg v5",     "Jpeg",
                                           "PackBits RLE", "ZIP",     "Deflate",     ""};
    static constexpr const char* jpeg[] = {"", "Gray Scale", "YCbCr", "CMYK", "YCbCrK"};
    static constexpr const char* bmp[] = {"v1", "v3", "OS/2 v1", "OS/2 v2", "", "v4", "v5"};
    static constexpr const char* jpeg2000[] = {"Gray Scale", "RGB", "YCbCr"};
    constexpr int LongestCameraName = 15;
    switch (params.FileType) {
    case ioTIFF:
        return tiff[params.TIFF_Compression];
    case ioGIF:
        return params.GIF_Interlaced ? "Interlaced" : "";
    case ioPNG:
        return params.PNG_Interlaced ? "Interlaced" : "";
    case ioJPEG:
        return jpeg[params.JPEG_ColorSpace];
    case ioBMP:
        return bmp[params.BMP_Version];
    case ioJP2:
    case ioJ2K:
        return jpeg2000[params.J2000_ColorSpace];
    case ioRAW: {
        const QString camera = AnsiToText(params.RAW_Camera).trimmed();
        // A name of more than 15 characters is left out as a whole, not cut, so the type stays
        // short enough to display.
        return camera.size() <= LongestCameraName ? camera : QString();
    }
    default:
        return {};
    }
}

QString TIOParams::FileTypeStr() const {
    const TPXFileFormatInfo* format = GetFileFormatInfoByType(FileType);
    if (!format)
        return {};
    // Both texts are inserted by a single call of arg, so a percent sign in the translated name
    // can't be taken for the second placeholder. An interlaced PNG file gets its extension in
    // capitals and "Interlaced" within the brackets.
    return QString("%1 (%2)").arg(
        TranslateText(format->FullName),
        JoinWithSeparator(format->SuitableExtension().toUpper(), FormatDetail(*this), " "));
}

// ---- Reading ----

// The current values control the reading, and are replaced by those of the file.
template <typename TRead>
static bool ReadThroughComponent(TIOParams& params, TRead read) {
    // The reading is done by a temporary component that starts with a copy of these parameters.
    // They are copied back even if the reading returns false, so a caller must look at the result
    // before relying on them. If the reading throws, they stay as they were.
    TPixolanIO component;
    component.Params().Assign(params);
    const bool isRead = read(component);
    params.AssignWithPicture(component.Params());
    return isRead;
}

bool TIOParams::Read(const QString& fileName, TIOFileType format) {
    return ReadThroughComponent(*this, [&](TPixolanIO& io) { return io.ParamsFromFile(fileName, format); });
}

bool TIOParams::Read(const QString& fileName, bool useExtension) {
    return ReadThroughComponent(*this,
                                [&](TPixolanIO& io) { return io.ParamsFromFile(fileName, useExtension); });
}

bool TIOParams::Read(TStream& stream, TIOFileType format) {
    return ReadThroughComponent(*this, [&](TPixolanIO& io) { return io.ParamsFromStream(stream, format); });
}

// The buffer is only handed on for the duration of this call, with its size in bytes; the caller
// keeps it.
bool TIOParams::Read(const void* buffer, int64_t size, TIOFileType format) {
    return ReadThroughComponent(*this,
                                [&](TPixolanIO& io) { return io.ParamsFromBuffer(buffer, size, format); });
}

}
