/*
 * Writes a DICOM file from front to back, and returns to earlier places only to fill in lengths
 * and offsets, so the stream must allow its position to be set. The constructor brings the tags in
 * line with the picture and writes them; AddImage then appends the frames, plain or compressed,
 * and End completes the pixel data and flushes. They must be called in this order. The compression
 * is chosen once from the transfer syntax in the tags, and it governs the tags, the byte order and
 * the way frames are stored.
 */
#include "codecs/dicom/dicom_writer.h"

#include <numeric>

#include <QUuid>
#include <QtEndian>

#include "bitmap/pxxBitmaps.h"
#include "codecs/dicom/dicom.h"
#include "codecs/dicom/dicom_elements.h"
#include "codecs/dicom/dicom_image.h"
#include "codecs/dicom/patient_place.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg2000/jpeg2000.h"
#include "foundation/definitions/errors.h"
#include "foundation/pxsettings.h"
#include "params/dicom_uid.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"

namespace pixolan {

// ---- The tags that describe what is written ----

static constexpr char SecondaryCapture[] = "1.2.840.10008.5.1.4.1.1.7";

// AddImage refuses other formats, so the caller has to convert a bitmap before it is added.
static TPXPixelFormats FormatsOf(TPXDicomCompression compression) {
    switch (compression) {
    case pxdcJPEG:
        return {px8g, px24RGB};
    case pxdcJPEG2000:
    case pxdcLosslessJPEG2000:
        return {px8g, px16g, px24RGB};
    case pxdcRLE:
        return {px1g, px8g, px16g, px24RGB};
    default:
        return {px1g, px8g, px16g, px24RGB, px32f};
    }
}

// A transfer syntax that can't be written falls back to plain samples. PrepareTags then stores the
// syntax that is really used, so that the tag and the data agree.
static TPXDicomCompression WrittenCompression(const TPXDicomTags& tags) {
    const auto wanted = FindDicomCompression(tags.GetTagString(0x0002, 0x0010));
    for (auto written : {pxdcUncompressed_BE, pxdcJPEG, pxdcJPEG2000, pxdcLosslessJPEG2000, pxdcRLE})
        if (wanted == written)
            return written;
    return pxdcUncompressed;
}

// Must name the colours just as Compress stores them, or readers would convert them wrongly. JPEG
// 2000 has a reversible and an irreversible colour transform, and a rate below 1 stands for the
// irreversible one here.
static const char* ColorsOf(TPXDicomCompression compression, const TIOParams& params) {
    if (params.SamplesPerPixel == 1)
        return "MONOCHROME2";
    if (compression == pxdcJPEG)
        return "YBR_FULL_422";
    if (compression == pxdcJPEG2000 && params.DICOM_J2000Rate < 1)
        return "YBR_ICT";
    return compression == pxdcJPEG2000 || compression == pxdcLosslessJPEG2000 ? "YBR_RCT" : "RGB";
}

// Removes the tables and windows of the old file, which have been applied to the samples.
static void RemoveOldMeaningOfSamples(TPXDicomTags& tags) {
    // If a rescale slope or a window stayed, readers would apply it a second time to samples that
    // already include it.
    for (uint16_t element :
         {0x0106, 0x0107, 0x0120, 0x0121, 0x1050, 0x1051, 0x1052, 0x1053, 0x1054, 0x1055, 0x1056, 0x1101,
          0x1102, 0x1103, 0x1201, 0x1202, 0x1203, 0x1221, 0x1222, 0x1223, 0x3000, 0x3010, 0x3110})
        tags.DeleteTag(0x0028, element, true);
    tags.DeleteTag(0x0040, 0x9096, true);
    // The greys are written with black as their smallest value, so a shape that inverts them would
    // no longer fit.
    if (tags.GetTag(0x2050, 0x0020))
        tags.SetTagString(0x2050, 0x0020, "IDENTITY");
    // Files with many frames may repeat windows and rescaling in the groups shared by all frames
    // and in those of single frames.
    for (uint16_t functionalGroups : {0x9229, 0x9230})
        if (TPXDicomItems* items = tags.GetTagChildren(0x5200, functionalGroups))
            for (TPXDicomTags& item : *items) {
                item.DeleteTag(0x0028, 0x9132, true);
                item.DeleteTag(0x0028, 0x9145, true);
                item.DeleteTag(0x0040, 0x9096, true);
            }
}

// Returns the millimetres from one pixel to the next, down and across.
static QString PixelSpacing(const TIOParams& params) {
    // Nine digits are enough for a stable comparison in DescribeResolution: 254 dpi gives 0.1, and
    // 300 dpi gives 0.0846666667.
    const auto spacing = [](double dpi) { return QString::number(25.4 / dpi, 'g', 9); };
    return spacing(params.ExactDpiY()) + '\\' + spacing(params.ExactDpiX());
}

// The resolution of a new picture comes from the settings, and says nothing about what it shows.
static bool IsResolutionKnown(const TIOParams& params) {
    // All of these conditions must hold for the resolution to count as a mere default. A picture
    // with EXIF data is believed even if its numbers equal those of the settings.
    const TPXGlobalSettings& settings = PXGlobalSettings();
    const bool isOfSettings = params.EXIF_ResolutionUnit == ruToldElsewhere && !params.EXIF_HasEXIFData &&
                              params.DpiX() == settings.DefaultDpiX() &&
                              params.DpiY() == settings.DefaultDpiY();
    return !isOfSettings && params.MeasuringDpi({1, 1}).X > 0;
}

// The spacing of the pixels stays as it was, to the last digit, unless the picture has been turned, resized
// or given another resolution. A picture from another file gets one if its resolution is known, and otherwise
// the shape of its pixels.
static void DescribeResolution(TPXDicomTags& tags, const TIOParams& params) {
    TDicomImage before;
    before.TakeFrom(tags, params.ImageIndex());
    // The old resolution passes through the same kind of parameters as the new one, so both sides
    // of the later comparison are rounded alike.
    TIOParams unchanged;
    unchanged.SetFileDpi(before.Resolution().X, before.Resolution().Y);
    tags.DeleteTag(0x0028, 0x0034);
    if (before.Resolution().X <= 0 && !IsResolutionKnown(params)) {
        // The ratio is the height of a pixel to its width, the inverse of the resolutions: 200 dpi
        // across and 100 down give 2\1, pixels twice as high as wide. Unequal numbers can't both
        // be 0, so the common divisor isn't 0 where it is used.
        const int across = params.DpiX(), down = params.DpiY(), common = std::gcd(across, down);
        if (across != down)
            tags.SetTagString(0x0028, 0x0034, QString("%1\\%2").arg(across / common).arg(down / common));
        return;
    }
    // Comparing the texts ignores differences beyond the ninth digit, which would otherwise
    // replace the original spacing.
    if (before.Resolution().X > 0 && PixelSpacing(unchanged) == PixelSpacing(params))
        return;
    tags.SetTagString(0x0028, 0x0030, PixelSpacing(params));
    // Spacings inside the functional groups would contradict the new one, so they are replaced
    // where they exist, but not added.
    for (uint16_t functionalGroups : {0x9229, 0x9230})
        if (TPXDicomItems* items = tags.GetTagChildren(0x5200, functionalGroups))
            for (TPXDicomTags& item : *items)
                if (const auto nested = item.FindNestedTag(0x0028, 0x0030); nested.Tags)
                    nested.Tags->SetTagString(0x0028, 0x0030, PixelSpacing(params));
}

static void DescribeImage(TPXDicomTags& tags, const TIOParams& params, TPXDicomCompression compression,
                          int imagesCount) {
    const int samples = params.SamplesPerPixel;
    // DicomEncodeRleFrame writes one-bit pixels as whole bytes, so the tags must announce 8 bits
    // for them.
    const int bits = params.BitsPerSample == 1 && compression == pxdcRLE ? 8 : params.BitsPerSample;
    if (!(samples == 3 && params.BitsPerSample == 8) &&
        !(samples == 1 && (bits == 1 || bits == 8 || bits == 16 || bits == 32)))
        throw EPXException("DICOM saving: unsupported SamplesPerPixel and/or BitsPerSample");
    // The checks come before the first change, so a refused picture leaves the tags as they were.
    if (params.DICOM_Range != pxdrAdjust)
        throw EPXException("DICOM_Range = pxdrSetBlackWhite not supported for saving");
    // Rows and columns are stored as numbers of 16 bits.
    if (params.Width > 65535 || params.Height > 65535)
        throw EPXException("DICOM saving: a side has more than 65535 pixels");

    // Has to come before the new window is set below, because it deletes the same two tags.
    RemoveOldMeaningOfSamples(tags);
    DescribeResolution(tags, params);
    // A loss can't be undone, and doctors must know of it, so the tag stays.
    const bool isLossy = compression == pxdcJPEG || compression == pxdcJPEG2000,
               wasLossy = tags.GetTagString(0x0028, 0x2110).trimmed() == "01";
    tags.SetTagString(0x0028, 0x2110, isLossy || wasLossy ? "01" : "00");
    tags.SetTagNumeric(0x0028, 0x0002, samples);
    tags.SetTagString(0x0028, 0x0004, ColorsOf(compression, params));
    tags.DeleteTag(0x0028, 0x0006);
    // Run lengths keep each component in a plane of its own, which is 1 here; the other ways store
    // the components of a pixel together, which is 0. Greys don't have this tag.
    if (samples == 3)
        tags.SetTagNumeric(0x0028, 0x0006, compression == pxdcRLE);
    tags.SetTagString(0x0028, 0x0008, QString::number(imagesCount));
    tags.SetTagNumeric(0x0028, 0x0010, params.Height);
    tags.SetTagNumeric(0x0028, 0x0011, params.Width);
    tags.SetTagNumeric(0x0028, 0x0100, bits);
    tags.SetTagNumeric(0x0028, 0x0101, bits);
    tags.SetTagNumeric(0x0028, 0x0102, bits - 1);
    tags.SetTagNumeric(0x0028, 0x0103, 0);
    // Pixels of one bit need no window. For 32 bits, the center 0.5 and the width 1 also tell
    // WindowFloat that the samples are floats.
    if (bits > 1) {
        // This window covers the whole range, so that readers show the samples unchanged. Its width counts
        // both ends.
        tags.SetTagString(0x0028, 0x1050, bits == 8 ? "128" : bits == 16 ? "32768" : "0.5");
        tags.SetTagString(0x0028, 0x1051, bits == 8 ? "256" : bits == 16 ? "65536" : "1");
    }
}

static void PrepareTags(TIOParams& params, TPXDicomCompression compression, int imagesCount) {
    TPXDicomTags& tags = params.DICOM_Tags();
    // Without images only the tags are written, and they keep their description of the picture and
    // their instance.
    if (imagesCount > 0) {
        DescribeImage(tags, params, compression, imagesCount);
        params.RenewDICOM_Instance();
    }
    tags.SetTagNumeric(0x0002, 0x0000, 0);
    // The length is given because the value begins with a zero byte, where a plain C string would
    // end.
    tags.SetTagByteBuffer(0x0002, 0x0001, QByteArray("\0\1", 2));
    tags.SetTagString(0x0002, 0x0010, DicomTransferSyntax(compression));
    // Old pixels and stray items must not be written with the tags, as BeginPixelData and AddImage
    // write new ones after them.
    tags.DeleteGroup(DicomPixelDataTag >> 16);
    tags.DeleteGroup(DicomItemTag >> 16);
    tags.DeleteTag(0x0088, 0x0200); // an icon would still show what has been painted over
    if (!tags.GetTag(0x0008, 0x0016))
        tags.SetTagString(0x0008, 0x0016, SecondaryCapture);
    tags.Sort();
}

// A derived picture may not stay in the series that a scanner has made. All pictures derived from that series
// go into the same new one.
static void LeaveSeries(TPXDicomTags& tags) {
    // DICOM pads texts to an even length with a zero or a space, which would otherwise yield a
    // different new series for the same old one.
    const QString series = tags.GetTagString(0x0020, 0x000E).remove(QChar(0)).trimmed();
    // The added dot lets the prefix match the class itself and its subclasses, such as 7.2, but
    // not an unrelated class whose number merely begins with 7, such as 7.0 written as 70.
    const QString kind = tags.GetTagString(0x0008, 0x0016).remove(QChar(0)).trimmed() + '.';
    // A name-based UUID depends only on its input, so pictures saved at different times still meet
    // in the same new series without anything being remembered.
    if (!series.isEmpty() && !kind.startsWith(SecondaryCapture + QString('.')))
        tags.SetTagString(0x0020, 0x000E, ToDicomUID(QUuid::createUuidV5(QUuid(), series)));
}

// The samples have been mapped to shades of grey or colours, so they aren't what a scanner has measured, and
// the file isn't a CT picture any more, for example.
static void DescribeAsDerived(TPXDicomTags& tags, const TIOParams& params, int imagesCount) {
    // Secondary captures with several frames have a class for each kind of sample. Three frames of
    // 8-bit grey get the ending .2, while a single frame keeps the plain class.
    const char* const ofSeveral = params.SamplesPerPixel == 3 ? ".4"
                                  : params.BitsPerSample == 1 ? ".1"
                                  : params.BitsPerSample == 8 ? ".2"
                                                              : ".3";
    const QString kind = SecondaryCapture + QString(imagesCount > 1 ? ofSeveral : "");
    // The header of the file repeats the class of the content, so the two are set together.
    tags.SetTagString(0x0002, 0x0002, kind);
    tags.SetTagString(0x0008, 0x0016, kind);
    tags.SetTagString(0x0008, 0x0008, "DERIVED\\SECONDARY");
    if (!tags.GetTag(0x0008, 0x0064))
        tags.SetTagString(0x0008, 0x0064, "WSD"); // made on a workstation
}

// ---- The file ----

TPXDicomWriteContext::TPXDicomWriteContext(TStream& stream, TIOParams& params, int imagesCount,
                                           bool prepareTags, const TProgressRec& progress,
                                           const TPXTurns& turns)
    : fStream(stream, 8192), fProgress(progress), fParams(params), fImagesCount(imagesCount),
      fCompression(WrittenCompression(params.DICOM_Tags())) {
    // Kept before PrepareTags may renew the instance, as the comparison below detects a new
    // picture by it.
    const QString instance = params.DICOM_Tags().GetTagString(0x0008, 0x0018);
    if (prepareTags)
        PrepareTags(params, fCompression, imagesCount);
    TDicomElementWriter elements(fCompression == pxdcUncompressed_BE);
    // Group 2 describes the file and comes first, even before the lower groups.
    // The parameters keep the old place in the patient, as the turn may be undone.
    TPXDicomTags description, content = params.DICOM_Tags();
    // These changes go to the copy only. What PrepareTags has changed stays in the caller's
    // parameters.
    if (prepareTags && imagesCount > 0) {
        FitGroupsToFrames(content, params.ImageIndex(), imagesCount);
        TurnInPatient(content, turns);
        // Must come before DescribeAsDerived, which overwrites the class that LeaveSeries checks
        // to see whether the series is one of secondary captures.
        if (content.GetTagString(0x0008, 0x0018) != instance)
            LeaveSeries(content);
        DescribeAsDerived(content, params, imagesCount);
    }
    for (const TPXDicomTag& tag : content)
        if (tag.Group == 0x0002)
            description.AddTag(tag.Group, tag.Element, tag.DataType, tag.Data);
    content.DeleteGroup(0x0002);
    elements.AddTags(description);
    elements.AddTags(content);
    // A DICOM file begins with 128 free bytes and this mark.
    fStream.WriteBytes(QByteArray(128, '\0') + "DICM");
    fStream.WriteBytes(elements.Bytes());
}

void TPXDicomWriteContext::WriteHeader(uint32_t tag, uint32_t length, bool hasWords) {
    TDicomElementWriter header(fCompression == pxdcUncompressed_BE);
    header.AddHeader(tag, hasWords ? dvOW : dvOB, length);
    fStream.WriteBytes(header.Bytes());
}

static void CheckLength(int64_t bytes) {
    // The largest 32-bit number is reserved for an undefined length, so a real length must stay
    // below it.
    if (bytes >= DicomUndefinedLength)
        throw EPXException("DICOM saving: the pixel data has more than 4 GB");
}

// Overwrites a 32-bit number that was written as a placeholder, in the byte order of the file, and
// returns to the end so that later writes append again.
void TPXDicomWriteContext::Patch(int64_t position, int64_t value) {
    CheckLength(value);
    const int64_t end = fStream.Position();
    fStream.SetPosition(position);
    fStream.WriteValue(fCompression == pxdcUncompressed_BE ? qToBigEndian(uint32_t(value)) : uint32_t(value));
    fStream.SetPosition(end);
}

void TPXDicomWriteContext::BeginPixelData(const TPXBitmap& bitmap) {
    if (IsCompressed()) {
        // Compressed frames form a sequence of undefined length that End closes. Its first item is
        // the table of offsets with 4 bytes for each frame, zero until AddImage fills it in.
        WriteHeader(DicomPixelDataTag, DicomUndefinedLength);
        WriteHeader(DicomItemTag, 4 * uint32_t(fImagesCount));
        fFrameIndexPos = fStream.Position();
        fStream.WriteBytes(QByteArray(4 * int64_t(fImagesCount), '\0'));
    } else {
        // Finds a picture that is too large before any pixels are written, assuming that all
        // frames are like the first. End checks the actual length again when it patches the
        // header.
        CheckLength(int64_t(bitmap.Width()) * bitmap.Height() * bitmap.BitCount() / 8 * fImagesCount);
        WriteHeader(DicomPixelDataTag, 0, bitmap.BitCount() / bitmap.ChannelCount() > 8);
        // One writer serves all frames, because bits left over from a one-bit frame are joined
        // with the beginning of the next.
        fNative.emplace(fStream, fCompression == pxdcUncompressed_BE);
    }
    // Offsets are counted from here, and for native pixels the length to patch is in the 4 bytes
    // just before.
    fFirstImagePos = fStream.Position();
}

QByteArray TPXDicomWriteContext::Compress(TPXBitmap& bitmap) {
    if (fCompression == pxdcRLE)
        return DicomEncodeRleFrame(bitmap, fProgress);
    TMemoryStream frame;
    // Fresh parameters pass on only the depth and the settings of the codec, not the other
    // properties of the file's parameters.
    TIOParams params;
    params.SetBitDepthFromPixelFormat(bitmap.PixelFormat());
    const bool isGrey = bitmap.PixelFormat() != px24RGB;
    if (fCompression == pxdcJPEG) {
        params.JPEG_Quality = fParams.DICOM_JPEGQuality;
        params.JPEG_ColorSpace = isGrey ? ioJPEG_GRAYLEV : ioJPEG_YCbCr;
        params.JPEG_CromaSubsampling = ioJPEG_MEDIUM;
        JpegWriteStream(frame, bitmap, params, fProgress);
    } else {
        // The lossless syntax ignores the rate that the user has chosen, as a rate below 1 would
        // lose data.
        params.J2000_Rate = fCompression == pxdcJPEG2000 ? fParams.DICOM_J2000Rate : 1;
        params.J2000_ColorSpace = isGrey ? ioJ2000_GRAYLEV : ioJ2000_RGB;
        // DICOM wraps the frame itself, so only the bare codestream is stored, without the boxes
        // of a JPEG 2000 file.
        J2kWriteStream(frame, bitmap, params, fProgress, jkCodestream, jaWithoutAlpha);
    }
    return frame.Bytes();
}

void TPXDicomWriteContext::AddImage(TPXBitmap& bitmap) {
    // The tags and the table of offsets are already written for a fixed number of frames, so
    // further ones are ignored.
    if (fAddedImages >= fImagesCount)
        return;
    // Checked before the frame is counted, so a refused bitmap doesn't use up a place.
    if (!FormatsOf(fCompression).Has(bitmap.PixelFormat()))
        throw EPXException(FormatPXError(pxerUnsupportedPixelFormat));
    const int index = fAddedImages++;
    // The header waits for the first bitmap, as its size and format decide the length check and
    // whether the samples are words.
    if (index == 0)
        BeginPixelData(bitmap);
    if (fNative) {
        fNative->WriteFrame(bitmap, fProgress);
        return;
    }
    QByteArray frame = Compress(bitmap);
    // Items must have an even length, and the added byte counts towards it.
    if (frame.size() % 2)
        frame += '\0';
    // The offset leads to the header of the item, not to its data. If the first frame has 1001
    // bytes, it takes 8 for the header and 1002 for the padded data, so the second entry is 1010.
    Patch(fFrameIndexPos + 4 * int64_t(index), fStream.Position() - fFirstImagePos);
    WriteHeader(DicomItemTag, 0);
    // The length is the last 4 bytes of the item's header. Going through Patch also checks that
    // the frame isn't too long.
    Patch(fStream.Position() - 4, frame.size());
    fStream.WriteBytes(frame);
}

void TPXDicomWriteContext::End() {
    if (fNative) {
        // The last bits come first, then the byte that makes the length even, and only then the
        // length, which includes both. Nine pixels of one byte give a length of 10.
        fNative->Finish();
        if ((fStream.Position() - fFirstImagePos) % 2)
            fStream.WriteValue(uint8_t(0));
        Patch(fFirstImagePos - 4, fStream.Position() - fFirstImagePos);
    } else if (fAddedImages > 0) {
        // Without any frame the sequence was never opened, so there is nothing to close.
        WriteHeader(DicomSequenceEndTag, 0);
    }
    // Data may still wait in the buffer, so a failure to write can show up as late as here.
    if (!fStream.Flush())
        throw EPXException(FormatPXError(pxerWrite));
}

// The context keeps a reference to the parameters and reads the compression settings from them for
// each frame, so they must outlive it. The progress is copied.
std::unique_ptr<TPXDicomWriteContext> BeginDicomWrite(TStream& stream, TIOParams& params, int imagesCount,
                                                      bool prepareTags, TProgressRec& progress,
                                                      const TPXTurns& turns) {
    return std::make_unique<TPXDicomWriteContext>(stream, params, imagesCount, prepareTags, progress, turns);
}

void AddDicomWriteImage(TPXDicomWriteContext& context, TPXBitmap& bitmap) {
    context.AddImage(bitmap);
}

// Takes the context over, so it is destroyed even when End raises an exception. Without this call,
// the length of native pixels would stay 0.
void EndDicomWrite(std::unique_ptr<TPXDicomWriteContext> context) {
    if (context)
        context->End();
}

}
