// The content tests, in an order in which reliable and cheap ones come first
#include "io/formats/detection.h"

#include <algorithm>

#include <QByteArray>
#include <QRegularExpression>

#include "codecs/bmp/icon.h"
#include "codecs/bridges/webp.h"
#include "codecs/camera_raw/camera_raw.h"
#include "codecs/dicom/dicom.h"
#include "codecs/failure_reasons.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg2000/jpeg2000.h"
#include "codecs/png/png.h"
#include "codecs/psd/psd.h"
#include "codecs/simple/metafile.h"
#include "codecs/simple/pcx.h"
#include "codecs/simple/pnm.h"
#include "codecs/simple/tga.h"
#include "codecs/system/wic_formats.h"
#include "codecs/tiff/tiff.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/formats/file_formats.h"
#include "io/formats/video_masks.h"
#include "io/pxxSevenZip.h"
#include "platform/files/streams.h"

namespace pixolan {

namespace {

struct TSample {
    TStream& Stream;  // positioned at the beginning of the data
    int64_t Size;     // of the data
    QByteArray Head;  // its first bytes, up to HeadSize
    bool IsCameraRaw; // a camera's file, which may look like a TIFF or hold a JPEG

    bool Has(int offset, QByteArrayView bytes) const { return Head.mid(offset, bytes.size()) == bytes; }
    bool IsText() const {
        return std::ranges::none_of(Head, [](char c) { return uint8_t(c) < '\t'; });
    }
    uint8_t Byte(int offset) const { return offset < Head.size() ? uint8_t(Head[offset]) : 0; }
};

constexpr int HeadSize = 500;

bool IsTIFFBasedRaw(const TSample& data) {
    if (data.Size <= 16)
        return false;
    if (data.Has(0, "FUJIFILM"))
        return true;
    if (!data.Has(0, "II") && !data.Has(0, "MM"))
        return false;
    return data.Has(2, "RO") || data.Has(2, "OR") || data.Has(2, "RS") || data.Has(8, "CR") ||
           (data.Byte(6) == 'H' && data.Has(11, "CDR"));
}

bool IsPlainTIFF(TStream& stream) {
    return IsTIFFStream(stream) && !IsTIFFCameraRaw(stream) && !DicomIsValidStream(stream);
}

bool IsArchive(const TSample& data) {
    return IsZipStream(data.Stream) || data.Has(0, "7z\xBC\xAF\x27\x1C") || data.Has(0, "Rar!\x1A\x07") ||
           data.Has(257, "ustar");
}

// A minus sign in the settings switches the system's codecs off.
template <TIOFileType FileType>
bool IsForSystemCodec(const TSample& data) {
    return PXGlobalSettings().WICFileTypes() != "-" && IsWICFormatStream(data.Stream, FileType);
}

struct TContentTest {
    TIOFileType FileType;
    bool (*Matches)(const TSample& data);
};

const TContentTest ContentTests[] = {
    {ioJPEG,
     [](const TSample& data) {
         return data.Size > 12 && data.Has(0, {"JFIF", 5});
     }},
    {ioGIF, [](const TSample& data) { return data.Size > 13 && data.Has(0, "GIF"); }},
    {ioPCX,
     [](const TSample& data) {
         return data.Size > 12 && data.Has(0, {"PCX2", 5});
     }},
    {ioPCX,
     [](const TSample& data) {
         return data.Size > 4 && data.Has(0, {"PCX", 4});
     }},
    // If the bits per pixel are 0, it is a Targa file with a description of ten bytes.
    {ioPCX,
     [](const TSample& data) {
         return data.Size > 128 && data.Byte(0) == 10 && data.Byte(1) <= 5 && data.Byte(3) != 0;
     }},
    {ioTIFF,
     [](const TSample& data) {
         return data.Size > 12 && data.Has(0, {"TIFF", 5});
     }},
    {ioPXN, [](const TSample& data) { return data.Size >= 25 && data.Has(0, "PIXOLANLAYERS"); }},
    // Must precede the search for a JPEG, which a document may begin with.
    {ioPDF,
     [](const TSample& data) {
         return data.Has(0, "%PDF-") && PXGlobalSettings().PlugInAvailable({pxpiPDFium});
     }},
    {ioHDP, [](const TSample& data) { return IsHDPhotoStream(data.Stream); }},
    {ioRAW, [](const TSample& data) { return data.IsCameraRaw && IsPlainTIFF(data.Stream); }},
    {ioTIFF, [](const TSample& data) { return IsPlainTIFF(data.Stream); }},
    {ioPNG, [](const TSample& data) { return data.Size > 8 && IsPNGStream(data.Stream); }},
    {ioDICOM, [](const TSample& data) { return DicomIsValidStream(data.Stream); }},
    {ioICO, [](const TSample& data) { return IsICOStream(data.Stream); }},
    {ioCUR, [](const TSample& data) { return IsCURStream(data.Stream); }},
    {ioTGA, [](const TSample& data) { return IsTGAStream(data.Stream); }},
    {ioPXM, [](const TSample& data) { return IsPXMStream(data.Stream); }},
    {ioJP2, [](const TSample& data) { return J2kIsJp2Stream(data.Stream); }},
    {ioJ2K, [](const TSample& data) { return J2kIsCodestream(data.Stream); }},
    {ioAVI, [](const TSample& data) { return data.Has(0, "RIFF") && data.Has(8, "AVI "); }},
    {ioDCX, [](const TSample& data) { return DcxIsValid(data.Stream); }},
    {ioPSD, [](const TSample& data) { return IsPSDStream(data.Stream); }},
    {ioWMF, [](const TSample& data) { return IsWMFStream(data.Stream); }},
    {ioEMF, [](const TSample& data) { return IsEMFStream(data.Stream); }},
    // Must precede the search for a JPEG, which would find one in an archive or among the pixels of a bitmap.
    {ioPlugInArchive, IsArchive},
    {ioDDS, IsForSystemCodec<ioDDS>},
    {ioHEIF, IsForSystemCodec<ioHEIF>},
    {ioBMP, [](const TSample& data) { return data.Size > 14 && data.Has(0, "BM"); }},
    {ioJPEG,
     [](const TSample& data) {
         return !data.IsCameraRaw && !IsWebPStream(data.Stream) && FindJpegStart(data.Stream) >= 0;
     }},
};

// The elements may have a prefix, and the file may be compressed.
bool IsSVG(const TSample& data) {
    QByteArray head = data.Head;
    if (data.Has(0, "\x1F\x8B")) {
        head.resize(HeadSize);
        head.resize(TInflater(data.Head.constData(), data.Head.size()).Read(head.data(), head.size()));
    }
    static const QRegularExpression start(QStringLiteral("<([\\w.-]+:)?svg"));
    return QString::fromLatin1(head).contains(start);
}

// Only used when nothing else matches
const TContentTest LastTests[] = {
    {ioSVG, IsSVG},
    {ioWEBP,
     [](const TSample& data) {
         return IsWebPStream(data.Stream) && PXGlobalSettings().ActiveWebPEngine(true) != pxenNone;
     }},
    // Must follow the formats that have a signature, as it recognises some files by their size alone. It also
    // loads its engine and takes time, which would add up in an archive full of texts.
    {ioRAW, [](const TSample& data) { return !data.IsText() && IsCameraRawStream(data.Stream); }},
    {ioOtherWIC, IsForSystemCodec<ioOtherWIC>},
};

TIOFileType DetectContent(TStream& stream, int64_t start) {
    TSample data{stream, stream.Size() - start, stream.ReadBytes(HeadSize), false};
    data.IsCameraRaw = IsTIFFBasedRaw(data);

    auto matches = [&](const TContentTest& test) {
        stream.SetPosition(start);
        return test.Matches(data);
    };
    for (const TContentTest& test : ContentTests)
        if (matches(test))
            return test.FileType;
    if (const TPXFileFormatList* formats = PXGlobalSettings().FileFormats())
        for (const auto& format : *formats) {
            stream.SetPosition(start);
            if (format->TryFunction && format->TryFunction(stream, format->FileType))
                return format->FileType;
        }
    for (const TContentTest& test : LastTests)
        if (matches(test))
            return test.FileType;
    return 0;
}

}

TIOFileType DetectStreamFormat(TStream& stream) {
    int64_t start = stream.Position();
    TIOFileType fileType = 0;
    try {
        fileType = DetectContent(stream, start);
    } catch (const std::exception&) {
        // Data that can't be read is of no known type.
    }
    stream.SetPosition(start);
    return fileType;
}

bool IsJpegItself(TStream& stream) {
    const bool isJpeg = DetectStreamFormat(stream) == ioJPEG;
    if (!isJpeg)
        ReportFailureReason("JPEG: the file is of another type");
    return isJpeg;
}

static bool IsIconOrCursor(TIOFileType fileType) {
    return fileType == ioICO || fileType == ioCUR;
}

TIOFileType DetectFileFormat(const QString& fileName, TDetectionMode mode) {
    if (!CheckFileExists(fileName))
        return 0;
    const QString extension = GetFileExtLower(fileName, true);
    const TPXFileFormatInfo* named = GetFileFormatInfoByExtension(extension);
    TIOFileType content = 0;
    try {
        TFileStream file(fileName, fmOpenRead);
        content = DetectStreamFormat(file);
        // The pictures in the films of many cameras are JPEG files, and some raw photographs are only known
        // by their size.
        if (IsFilmName(fileName) && (content == ioRAW || (content == ioJPEG && FindJpegStart(file) > 0)))
            content = 0;
        if (named && named->FileType == ioRAW) {
            // Many cameras write TIFF files that only differ from ordinary ones by their name. An ordinary
            // one may have such a name, too.
            if (content == ioTIFF)
                return IsRefusedAsCameraRaw(file) ? ioTIFF : ioRAW;
            if (content == ioOtherWIC && mode != dmContent)
                return ioRAW;
        }
    } catch (const EFileError&) {
    }
    if (named && !named->InternalFormat)
        return named->FileType;
    if (mode == dmContentLikeExtension && content != 0) {
        if (!named)
            return content == ioAVI && extension == ".avi" ? content : 0;
        if (IsIconOrCursor(content) && IsIconOrCursor(named->FileType))
            return named->FileType;
        return content == named->FileType ? content : 0;
    }
    if (mode == dmContentThenExtension && content == 0 && named)
        return named->FileType;
    return content;
}

QString ObstacleOfOtherName(const QString& fileName, bool isList) try {
    if (IsFilmName(fileName))
        return isList ? "Of films, only AVI files can be written" : "A film can't be made of one picture";
    if (GetFileSizeByName(fileName) <= 0)
        return {};
    TFileStream file(fileName, fmOpenRead);
    const TIOFileType type = DetectStreamFormat(file);
    const bool isPicture = type != 0 && type != ioAVI && type != ioPlugInArchive &&
                           !(type == ioJPEG && FindJpegStart(file) > 0); // as in the films of many cameras
    return isPicture ? "" : "There is a file of this name that isn't a picture";
} catch (const EFileError&) {
    return {}; // saving it will tell the reason
}

}
