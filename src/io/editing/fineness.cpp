/*
 * Estimates the quality, colour subsampling and losslessness of a picture from the headers of its
 * file, and carries them over to the parameters for saving. FinenessOf recognizes the container by
 * its first bytes and hands the stream to one reader per kind; JPEG data inside TIFF and DICOM
 * files is cut out and judged like a plain JPEG file. Errors end as an empty result.
 * KeepQualityOfFile uses the result only to make parameters finer, while KeepSizeOfFile may also
 * lower the quality.
 */
#include "io/editing/fineness.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include <QtEndian>

#include "codecs/jpeg/jpeg_markers.h"
#include "codecs/jpeg/jpeg_scans.h"
#include "codecs/tiff/tiff.h"
#include "codecs/tiff/tiff_context.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_paths.h"
#include "io/editing/heif_fineness.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "params/io_params.h"
#include "platform/files/files.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

constexpr int64_t UsualHeaders = 64 << 10;

QByteArray Start(TStream& file, int64_t length) {
    file.SetPosition(0);
    return file.ReadBytes(std::min(length, file.Size()));
}

// ---- JPEG, also in other files ----

TFineness FinenessOfJpeg(const QByteArray& headers) {
    constexpr double standardSum = 3688;
    const TJpegScans scans(headers);
    TFineness found;
    const std::array<uint16_t, 64>& table = scans.Quantization(0);
    // Reverses the usual scaling of the standard table, taking its sum as 100 percent. A sum of
    // 1844 is 50 percent and gives quality 75; 7376 is 200 percent and gives 25. Both formulas
    // meet at 50. A sum of 0 leaves the quality unset.
    if (const double percent = 100 * std::accumulate(table.begin(), table.end(), 0) / standardSum;
        percent > 0)
        found.Quality = int(std::lround(percent <= 100 ? 100 - percent / 2 : 5000 / percent));
    // Compares the sampling of the first colour component with that of brightness. With 2 x 1 for
    // brightness and 1 x 1 for colour, the result is ioJPEG_MEDIUM; with 2 x 2 it is ioJPEG_HIGH.
    // Fewer than three components leave the default.
    if (const auto& parts = scans.Frame().Components; parts.size() >= 3)
        found.JpegSubsampling = parts[1].Across >= parts[0].Across ? ioJPEG_NONE
                                : parts[1].Down >= parts[0].Down   ? ioJPEG_MEDIUM
                                                                   : ioJPEG_HIGH;
    return found;
}

QByteArray JpegHeaders(TStream& file) {
    constexpr int longestScanHeader = 64;
    QByteArray headers;
    qsizetype scan = -1;
    // Metadata can push the scan header far back, so the part read grows from 64 KB to 512 KB, 4
    // MB and so on, each time from the start. It ends when the scan header and 64 bytes from its
    // start are there, or when the whole file has been read.
    for (int64_t length = UsualHeaders;
         headers.size() < file.Size() && (scan < 0 || scan + longestScanHeader > headers.size());
         length *= 8) {
        headers = Start(file, length);
        scan = FindJpegSegment(headers, jmSOS);
    }
    return headers;
}

// Returns the tables that all strips or tiles share, followed by the start of the first one.
QByteArray JpegHeadersOfTIFF(TStream& file, int index) {
    constexpr uint16_t Compression = 259, StripOffsets = 273, TileOffsets = 324, JPEGTables = 347;
    TPXTIFFIFDReader page;
    int pageCount = 0;
    if (!OpenTIFFPageIFD(file, pageCount, index, page) || page.ReadInteger(Compression, 0, 0) != tcJPEG)
        return {};
    const QByteArray tables = page.ReadRawData(JPEGTables);
    // A page has either strips or tiles, so the offset of the first tile serves as the default for
    // that of the first strip.
    file.SetPosition(page.ReadInteger(StripOffsets, 0, page.ReadInteger(TileOffsets, 0, 0)));
    const QByteArray strip = file.ReadBytes(UsualHeaders);
    // The end marker of the tables and the start marker of the strip are left out.
    return tables.isEmpty() ? strip : tables.chopped(2) + strip.mid(2);
}

QByteArray JpegHeadersOfDICOM(TStream& file) {
    const QByteArray start = Start(file, 16 * UsualHeaders);
    // The length is given because the text contains a zero byte. The search for the JPEG start
    // begins at the last match, which skips whatever lies between the element's header and the
    // picture.
    const qsizetype pixels = start.lastIndexOf(QByteArrayView("\xE0\x7F\x10\x00OB", 6)),
                    jpeg = pixels < 0 ? -1 : start.indexOf("\xFF\xD8\xFF", pixels);
    return jpeg < 0 ? QByteArray() : start.mid(jpeg);
}

// ---- WebP ----

// Reads the numbers at the start of a VP8 frame (RFC 6386, 7.3), where 0 and 1 are equally likely for each
// bit.
class TVP8Numbers {
public:
    explicit TVP8Numbers(QByteArrayView frame) : fRest(frame) {
        // Take compares against `half << 8`, so 16 bits must be in fValue before the first number
        // is read.
        for (int i = 0; i < 16; ++i)
            Shift();
    }

    int Take(int bits) {
        int number = 0;
        for (; bits > 0; --bits) {
            // At the start the range is 255 and half is 128. A value of 32768 or more gives a 1
            // and leaves the range 127, which is doubled to 254 with one more bit shifted in; a
            // smaller value gives a 0 and the range 128.
            const uint32_t half = (fRange + 1) / 2;
            const bool isUpper = fValue >= half << 8;
            fValue -= isUpper ? half << 8 : 0;
            fRange = isUpper ? fRange - half : half;
            for (; fRange < 128; fRange *= 2)
                Shift();
            number = number * 2 + isUpper;
        }
        return number;
    }
    // Reads an optional number with a sign. Returns 0 if there is none.
    int TakeOptional(int bits) {
        const int number = Take(1) ? Take(bits + 1) : 0;
        // The sign is the lowest bit, after the digits: 10 means 5 and 11 means -5.
        return number % 2 ? -(number / 2) : number / 2;
    }

private:
    void Shift() {
        const qsizetype byte = fShifted / 8;
        // Beyond the end of the data zeros are supplied, so a short frame gives numbers instead of
        // an access outside it.
        const int bit = byte < fRest.size() ? fRest[byte] >> (7 - fShifted % 8) & 1 : 0;
        fValue = fValue * 2 + bit;
        ++fShifted;
    }

    QByteArrayView fRest;
    qsizetype fShifted = 0;
    uint32_t fRange = 255, fValue = 0; // may overflow in a damaged frame
};

// Returns the quality setting of the encoder. The header only holds the steps that were calculated from it.
int QualityOfVP8(QByteArrayView frame) {
    TVP8Numbers header(frame);
    int step = 0;
    bool isRelative = true;
    header.Take(2); // colours
    if (header.Take(1)) {
        const bool hasMap = header.Take(1);
        if (header.Take(1)) { // the steps of four segments, the coarsest first
            // Steps of segments are either complete or differences from the general step. Without
            // segments `step` stays 0 and relative, so the general step read below is the result.
            isRelative = !header.Take(1);
            header.TakeOptional(7);
            step = header.TakeOptional(7);
            for (int bits : {7, 7, 6, 6, 6, 6})
                header.TakeOptional(bits);
        }
        // These entries are 8 bits without a sign. TakeOptional(7) also consumes 8 bits after the
        // flag, and its result is dropped.
        for (int i = 0; hasMap && i < 3; ++i)
            header.TakeOptional(7);
    }
    header.Take(10); // the edge filter and its adjustments
    if (header.Take(1) && header.Take(1))
        for (int i = 0; i < 8; ++i)
            header.TakeOptional(6);
    header.Take(2); // partitions
    if (isRelative)
        step += header.Take(7);
    // Reverses the encoder's curve. Step 26 gives a share of about 0.503 and so quality 75; step 0
    // gives 100 and step 127 gives 0. The two formulas meet at a share of 0.5.
    const double share = std::pow(1 - std::clamp(step, 0, 127) / 127.0, 3);
    return int(100 * (share < 0.5 ? share * 1.5 : (share + 1) / 2));
}

TFineness FinenessOfWebP(TStream& file) {
    constexpr int chunkHeader = 8, frameHeader = 10, numbers = 64;
    // Starts after the 12 bytes of the RIFF header and goes from chunk to chunk until one holds
    // picture data.
    for (int64_t place = 12; place + chunkHeader < file.Size();) {
        file.SetPosition(place);
        const QByteArray chunk = file.ReadBytes(chunkHeader + frameHeader + numbers);
        if (chunk.startsWith("VP8L"))
            return {.IsLossless = true};
        if (chunk.startsWith("VP8 "))
            return {.Quality = QualityOfVP8(QByteArrayView(chunk).sliced(chunkHeader + frameHeader))};
        // A frame of an animation has its own chunks after its position and time.
        place += chunk.startsWith("ANMF")
                     ? chunkHeader + 16
                     : chunkHeader + (int64_t(qFromLittleEndian<uint32_t>(chunk.data() + 4)) + 1) / 2 * 2;
    }
    return {};
}

}

TFineness FinenessOf(TStream& file, int page) try {
    file.SetPosition(0);
    const QByteArray start = Start(file, UsualHeaders);
    if (start.startsWith("\xFF\xD8"))
        return FinenessOfJpeg(JpegHeaders(file));
    if (start.startsWith("RIFF") && start.mid(8, 4) == "WEBP")
        return FinenessOfWebP(file);
    if (start.mid(4, 4) == "ftyp")
        return FinenessOfHEIF(file, start);
    if (start.mid(128, 4) == "DICM")
        return FinenessOfJpeg(JpegHeadersOfDICOM(file));
    file.SetPosition(0);
    // TIFF comes last, without a test of its own here; a page that can't be opened or isn't JPEG
    // gives empty headers.
    return FinenessOfJpeg(JpegHeadersOfTIFF(file, page));
} catch (const std::exception&) {
    return {};
}

TFineness FinenessOfFile(const QString& fileName, int page) try {
    TFileStream file(fileName, fmOpenRead);
    return FinenessOf(file, page);
} catch (const std::exception&) {
    return {};
}

static TIOFileType TypeOfName(const QString& fileName) {
    return ServingType(GetBuiltinFileTypeByExtension(fileName, elWithRegistry));
}

void KeepQualityOfFile(const QString& fileName, TIOParams& params, const TFineness& asLoaded) {
    const TIOFileType type = TypeOfName(fileName);
    const bool isFile = CheckFileExists(fileName) && !IsArchiveName(fileName);
    // A name inside an archive can't be opened as a file, so it falls back to `asLoaded`, like a
    // file that is gone.
    const TFineness fineness = isFile ? FinenessOfFile(fileName, params.ImageIndex()) : asLoaded;
    if (type == ioJP2 || type == ioJ2K)
        params.J2000_Rate = 1;
    if (type == ioDICOM)
        params.DICOM_J2000Rate = 1;
    for (int* quality : {&params.JPEG_Quality, &params.TIFF_JPEGQuality, &params.DICOM_JPEGQuality})
        *quality = std::max(*quality, fineness.Quality);
    // This setting runs up to 1 instead of 100, so a quality of 85 is compared as 0.85.
    if (type == ioWEBP || type == ioHEIF)
        params.HDP_ImageQuality() = std::max(params.ImageQuality(), fineness.Quality / 100.0);
    // Takes over the file's subsampling only where it can't become coarser: the setting is already
    // the coarsest, or the file has none. ioJPEG_MEDIUM in the settings thus stays for a file with
    // ioJPEG_HIGH.
    if (params.JPEG_CromaSubsampling == ioJPEG_HIGH || fineness.JpegSubsampling == ioJPEG_NONE)
        params.JPEG_CromaSubsampling = fineness.JpegSubsampling;
    params.Lossless = params.Lossless || fineness.IsLossless || type == ioHDP;
}

void KeepSizeOfFile(const QString& fileName, TIOParams& params) {
    if (TypeOfName(fileName) != ioHEIF || !CheckFileExists(fileName))
        return;
    // Assigns instead of taking the larger value, so a setting of 0.9 drops to 0.6 for a file of
    // quality 60. An unknown quality changes nothing.
    if (const int quality = FinenessOfFile(fileName, 0).Quality; quality > 0)
        params.HDP_ImageQuality() = quality / 100.0;
}

}
