/*
 * Builds a complete image file in memory, frame by frame, and passes it to a stream or a file in
 * one go. Open chooses the type and the target, PutFrame turns a bitmap into the bytes in fData,
 * and Close writes them if a frame was added. Types with a shared writer go through WriteShared;
 * for the others, Encode calls the system's engine. Parameters of a frame pass through the
 * writer's public fields, by TakeOptions and then GiveOptions, so that fields set by hand and
 * parameters take the same way. WicWriteStream runs the whole sequence for one bitmap.
 */
#include "codecs/system/wic_writer.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

#include "bitmap/pxxBitmaps.h"
#include "codecs/exif/exif_block.h"
#include "codecs/exif/exif_writer.h"
#include "codecs/guard.h"
#include "codecs/metadata_blocks.h"
#include "codecs/system/dds.h"
#include "codecs/system/frame_pixels.h"
#include "codecs/system/shared_codecs.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/format_table.h"
#include "params/io_params.h"
#include "platform/files/files.h"

namespace pixolan {

TPXWICWriter::TPXWICWriter()
    : DpiX(PXGlobalSettings().DefaultDpiX()), DpiY(PXGlobalSettings().DefaultDpiY()) {}

TPXWICWriter::~TPXWICWriter() {
    // A file that is still open is written here. This progress record is out of the caller's
    // reach, so a caller that must know whether the write succeeded has to call Close itself.
    TProgressRec nobody;
    RunCodec(nobody, [this] { Close(); });
}

std::optional<TWicCodec> TPXWICWriter::EncoderInfo(TIOFileType fileFormat) {
    return FormatRow(fileFormat).Is(ftWrittenBySystem) ? FindWicCodec(fileFormat) : std::nullopt;
}

bool TPXWICWriter::Open(TStream& stream, TIOFileType fileType) {
    // Finishes the previous file first, so its frames are written even when the new type is
    // refused.
    Close();
    if (!EncoderInfo(fileType))
        return false;
    fStream = &stream;
    fFileType = fileType;
    return true;
}

bool TPXWICWriter::Open(const QString& fileName, TIOFileType fileType) {
    Close();
    // Takes the part after the last dot: "Scan.TIF" gives ".tif". The loop needs no break, as the
    // first match makes fileType nonzero, which rules out the rows after it.
    const QString extension = "." + fileName.section('.', -1).toLower();
    for (const TFormatRow& row : FormatTable())
        if (fileType == 0 && row.Is(ftWrittenBySystem) &&
            WicExtensions(row.FileType).split(',').contains(extension))
            fileType = row.FileType;
    if (!EncoderInfo(fileType))
        return false;
    // Replaces a HEIFCoding that was set before, so a caller who wants another one must set it
    // after this call.
    HEIFCoding = HEIFCodingOfName(fileName);
    fFile = std::make_unique<TFileReplacement>(fileName);
    fStream = &fFile->Stream();
    fFileType = fileType;
    return true;
}

void TPXWICWriter::Close() {
    // The state moves into local variables before anything is written. A write that throws thus
    // leaves a closed writer, and the destructor doesn't try again. `file` must live to the end,
    // as `stream` may point into it.
    const std::unique_ptr<TFileReplacement> file = std::move(fFile);
    TStream* stream = std::exchange(fStream, nullptr);
    const QByteArray data = std::exchange(fData, {});
    if (std::exchange(fFrameCount, 0) == 0)
        return;
    stream->WriteBytes(data);
    if (file)
        file->Commit();
}

void TPXWICWriter::TakeOptions(const TIOParams& params) {
    DpiX = params.DpiX();
    DpiY = params.DpiY();
    // A quality up to 1 is taken as a fraction, a larger one as a percentage. JPEG uses its own
    // percentage instead.
    const double quality = params.ImageQuality() <= 1 ? params.ImageQuality() : params.ImageQuality() / 100;
    ImageQuality = fFileType == ioJPEG ? params.JPEG_Quality / 100.0 : quality;
    Lossless = params.Lossless;
    if (params.TIFF_Compression == ioTIFF_UNCOMPRESSED)
        TIFFCompressionMethod = pxWICTiffCompressionNone;
    else if (params.TIFF_Compression == ioTIFF_LZW)
        TIFFCompressionMethod = pxWICTiffCompressionLZW;
    else if (params.TIFF_Compression == ioTIFF_ZIP)
        TIFFCompressionMethod = pxWICTiffCompressionZIP;
}

void TPXWICWriter::GiveOptions(TIOParams& params, TPXPixelFormat format) const {
    if (params.DpiX() != DpiX || params.DpiY() != DpiY)
        params.UpdateDpi(DpiX, DpiY);
    // A negative value leaves the parameter alone. The lower limit turns a quality of 0 into 1
    // percent.
    if (ImageQuality >= 0)
        params.JPEG_Quality = int(std::lround(std::clamp(ImageQuality, 0.01, 1.0) * 100));
    // Maps the effort to three levels: 0 gives 0, 0.5 gives 1, and 1 or more gives 2.
    if (CompressionQuality >= 0)
        params.TIFF_ZIPCompression = int(std::lround(std::min(CompressionQuality, 1.0) * 2));
    // The fax codings only support black and white.
    const bool isBilevel = format == px1g;
    switch (TIFFCompressionMethod) {
    case pxWICTiffCompressionNone:
        params.TIFF_Compression = ioTIFF_UNCOMPRESSED;
        break;
    case pxWICTiffCompressionCCITT3:
        params.TIFF_Compression = isBilevel ? ioTIFF_G3FAX1D : ioTIFF_LZW;
        break;
    case pxWICTiffCompressionCCITT4:
        params.TIFF_Compression = isBilevel ? ioTIFF_G4FAX : ioTIFF_LZW;
        break;
    case pxWICTiffCompressionRLE:
        params.TIFF_Compression = ioTIFF_PACKBITS;
        break;
    case pxWICTiffCompressionZIP:
        params.TIFF_Compression = ioTIFF_ZIP;
        break;
    // Covers LZW and also pxWICTiffCompressionDontCare.
    default:
        params.TIFF_Compression = ioTIFF_LZW;
    }
}

// The library for HD Photo writes neither EXIF data nor an XMP packet. They can be added, as the file is a
// TIFF structure.
static QByteArray AddMetadataToHDPhoto(const QByteArray& file, TIOParams& params, const QByteArray& xmp) {
    constexpr uint16_t XmpTag = 700;
    const std::optional<TTIFFTree> tree = ReadTIFFTree(std::make_shared<TMemoryStream>(file));
    // A file that can't be read back completely is returned as it is, since writing the tree again
    // could lose parts of it.
    if (!tree || tree->Pages.empty() || !tree->IsWhole())
        return file;
    std::vector<TTIFFEntry> entries;
    if (HasExifToWrite(params))
        entries = ExifDirectory(params, tree->LittleEndian).Entries;
    // Some cameras omit the zero after a text, without which the library refuses the file.
    for (TTIFFEntry& entry : entries)
        if (entry.Type == tdAscii && !entry.Values.endsWith('\0'))
            entry.Values += '\0';
    if (!xmp.isEmpty())
        entries.push_back({XmpTag, tdByte, xmp});

    // Starts from the tree of the encoded file each time, so the entries of one try don't carry
    // over into the next.
    const auto fileWith = [&](std::span<const TTIFFEntry> added) {
        TTIFFTree changed = *tree;
        for (const TTIFFEntry& entry : added)
            changed.Pages[0].Put(entry);
        TMemoryStream result;
        WriteTIFFTree(result, changed, changed.Pages);
        return result.Bytes();
    };
    const auto isReadable = [](const QByteArray& result) {
        try {
            WicEngine(ioHDP).Open(result);
            return true;
        } catch (const EPlatformError&) {
            return false;
        }
    };
    // One check is enough when the library accepts all entries together. Otherwise each entry is
    // tried alone, so 40 entries cost 40 more checks.
    const QByteArray whole = fileWith(entries);
    if (isReadable(whole))
        return whole;
    constexpr size_t MostTried = 200; // each try needs a process of its own, and no camera writes so many
    if (entries.size() > MostTried)
        return file;
    // The library also refuses tags with an unusual type, such as the ratings of some programs.
    std::erase_if(entries, [&](const TTIFFEntry& entry) { return !isReadable(fileWith({&entry, 1})); });
    // Entries that pass one by one may still be refused together, hence the last check. If it
    // fails, the file goes out without any of them.
    const QByteArray rest = fileWith(entries);
    return isReadable(rest) ? rest : file;
}

QByteArray TPXWICWriter::Encode(const TPXBitmap& bitmap, TIOParams& params,
                                const std::function<bool()>& goesOn) const {
    // Decoders store a side in 16 bits, in whole blocks of 8 pixels, but the encoder would write more.
    if (fFileType == ioHEIF && HEIFCoding == hcHEVC)
        CheckWrittenSize("HEIF", bitmap, 65528);
    // Only HD Photo receives ink. For the other types, the conversion happens in a copy, so the
    // caller's bitmap keeps its inks.
    std::optional<TPXBitmap> withoutInk;
    if (bitmap.PixelFormat() == pxCMYK && fFileType != ioHDP)
        withoutInk.emplace(bitmap).SetPixelFormat(px24RGB);
    const QImage frame = FrameOfBitmap(withoutInk ? *withoutInk : bitmap);
    if (fFileType == ioDDS)
        return EncodeDDS(frame);
    const bool isCMYK = frame.format() == QImage::Format_RGBX8888;
    const TMetadataBlocks metadata = MetadataWithoutIptc(params, isCMYK                ? "CMYK"
                                                                 : frame.depth() <= 16 ? "GRAY"
                                                                                       : "RGB ");
    const TFrameFacts facts{.Size = frame.size(),
                            .IsCMYK = isCMYK,
                            .DpiX = HasDpiToWrite(params) ? params.ExactDpiX() : 0,
                            .DpiY = HasDpiToWrite(params) ? params.ExactDpiY() : 0,
                            .Profile = metadata.Profile,
                            .Exif = metadata.Exif,
                            .Xmp = metadata.Xmp,
                            .Orientation = OrientationToWrite(params)};
    // Cuts are the borders between tiles: 0 leaves one tile, and 4095 give 4096.
    TFrameEncoding encoding{.IsLossless = Lossless,
                            .IsAV1 = HEIFCoding == hcAV1,
                            .HorizontalCuts = std::clamp(HorizontalTileSlices, 0, 4095),
                            .VerticalCuts = std::clamp(VerticalTileSlices, 0, 4095),
                            .IsFrequencyOrder = FrequencyOrder};
    if (ImageQuality >= 0)
        encoding.Quality = std::min(ImageQuality, 1.0);
    if (UseCodecOptions) {
        encoding.Step = std::clamp(Quality, 1, 255);
        encoding.Overlap = std::clamp(Overlap, 0, 2);
        encoding.Subsampling = std::clamp(Subsampling, 0, 3);
    }
    // Must come after the codec options, as it replaces their subsampling for HEIF. The numbers
    // are those of the field `Subsampling`: 3 is 4:4:4, 2 is 4:2:2 and 1 is 4:2:0.
    if (fFileType == ioHEIF)
        encoding.Subsampling = params.JPEG_CromaSubsampling == ioJPEG_NONE     ? 3
                               : params.JPEG_CromaSubsampling == ioJPEG_MEDIUM ? 2
                                                                               : 1;
    const QByteArray file = WicEngine(fFileType).Encode(frame, facts, encoding, goesOn);
    return fFileType == ioHDP ? AddMetadataToHDPhoto(file, params, metadata.Xmp) : file;
}

void TPXWICWriter::PutFrame(const TPXBitmap& srcBitmap, TIOParams* ioParams, TProgressRec& progress) {
    if (!fStream || srcBitmap.IsEmpty() || (fFrameCount > 0 && fFileType != ioTIFF))
        throw EPXException("WIC Failure: Error initializing frame");
    // The settings are merged in a copy; the caller's parameters only get WIC_CodecInfo back.
    // TakeOptions changes the writer's fields, so they also hold for a later frame without
    // parameters.
    TIOParams params;
    if (ioParams) {
        params.Assign(*ioParams);
        TakeOptions(params);
    }
    GiveOptions(params, srcBitmap.PixelFormat());
    if (!NotifyProgress(progress, 0))
        return;
    if (HasSharedWriter(fFileType)) {
        // The stream starts with the file as it is so far, and a later frame is appended: the
        // third one gets index 2. fData is replaced only after the write went through, so a stop
        // keeps the earlier frames.
        TMemoryStream file(fData);
        params.SetImageIndex(fFrameCount);
        WriteShared(file, fFileType, srcBitmap, params, progress, fFrameCount > 0);
        if (progress.Aborting && *progress.Aborting)
            return;
        fData = file.Bytes();
    } else {
        fData = Encode(srcBitmap, params, [&] { return NotifyProgress(progress, 0); });
    }
    // Counted only now, because Close takes a count of 0 as a file with nothing to write.
    ++fFrameCount;
    if (ioParams)
        ioParams->WIC_CodecInfo = WicCodecInfo(fFileType);
}

void TPXWICWriter::PutFrame(const TPXBitmap& srcBitmap, TIOParams* ioParams,
                            const TPXProgressEvent& onProgressFunc) {
    // This overload has no caller who could look at a flag, so a set flag and an EPlatformError
    // both end in the exception below. An EPXException passes with its own text.
    std::atomic<bool> failed = false;
    TProgressRec progress = InitProgressRec(nullptr, failed, onProgressFunc);
    try {
        PutFrame(srcBitmap, ioParams, progress);
    } catch (const EPXException&) {
        throw;
    } catch (const EPlatformError&) {
        failed = true;
    }
    if (failed)
        throw EPXException("WIC Failure: Error committing frame");
}

THEIFCoding HEIFCodingOfName(const QString& fileName) {
    return FileNameMatchesExtMask(fileName, "*.AVIF;*.AVIFS") ? hcAV1 : hcHEVC;
}

void WicWriteStream(TStream& stream, TIOFileType fileType, TPXBitmap& bitmap, TIOParams& params,
                    TProgressRec& progress, THEIFCoding coding) {
    RunCodec(progress, [&] {
        if (fileType == ioHEIF || fileType == ioHDP)
            WicEngine(fileType); // raises an error that names the missing package
        TPXWICWriter writer;
        writer.HEIFCoding = coding;
        if (!writer.Open(stream, fileType))
            throw EImageDataError("System codec", "no codec can write this format");
        // This converts the caller's bitmap itself, grey ones included.
        if (fileType == ioJPEG && bitmap.PixelFormat() != pxCMYK)
            bitmap.SetPixelFormat(px24RGB);
        writer.PutFrame(bitmap, &params, progress);
        // Called here rather than left to the destructor, so that a failed write is handled under
        // the caller's progress record. After a stopped frame, the count is 0 and nothing is
        // written.
        writer.Close();
    });
    NotifyProgress(progress, 100);
}

}
