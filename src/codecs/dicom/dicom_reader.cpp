/*
 * Finds the tags and the pixel data of a DICOM file and turns one frame at a time into a bitmap.
 * ReadTags leaves the positions from which later steps read, and GetImage derives the description
 * of the picture again for the frame that is asked for. Native frames are read directly while
 * others are cut out of the pixel data and decoded; both ways meet again in ReadFrame, which
 * applies tables, colour conversion and windowing. The tags of the last suitable file with several
 * frames are kept for each thread, so that opening it again for another frame needn't parse them.
 */
#include "codecs/dicom/dicom_reader.h"

#include "bitmap/pxxBitmaps.h"
#include "codecs/dicom/dicom.h"
#include "codecs/dicom/dicom_palette.h"
#include "codecs/dicom/dicom_samples.h"
#include "codecs/dicom/dicom_window.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/jpeg2000/jpeg2000.h"
#include "codecs/metadata_blocks.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "platform/text/text.h"

namespace pixolan {

static constexpr int PreambleSize = 128;

namespace {

// The tags of the last file with several frames, as frames are mostly read one after the other. Files whose
// bytes are equal up to the pixels have equal tags, so the caller needn't say that it is the same file.
struct TKnownTags {
    int64_t Start = 0; // of the first element
    int64_t FileSize = 0;
    // Serves as the key of the comparison, and its size also tells where the value of the pixel
    // data begins.
    QByteArray Bytes; // up to the value of the pixel data
    bool AreSorted = false;
    TPXDicomTags Tags;
    TDicomElementHeader Pixels;
    int64_t ThumbPos = -1;

    // The cheap comparisons come first, so the bytes are only read when position and size already
    // agree.
    bool IsAt(TStream& stream) const {
        return stream.Position() == Start && stream.Size() == FileSize &&
               PeekStream(stream, false, [&] { return stream.ReadBytes(Bytes.size()) == Bytes; });
    }
};

}

// A file may lack this signature and still be readable: ReadHeader then leaves the stream where it
// is, and ReadTags looks for other signs.
bool DicomIsValidStream(TStream& stream) {
    return PeekStream(stream, false,
                      [&] { return stream.ReadBytes(PreambleSize + 4).mid(PreambleSize) == "DICM"; });
}

// Without a bitmap only the parameters are filled. Both a failure and a file without a picture
// give 0.
int DicomImageCount(TStream& stream) {
    return PeekStream(stream, 0, [&] {
        TSilentProgress progress;
        TIOParams params;
        DicomReadStream(stream, nullptr, params, progress);
        return progress.HasFailed ? 0 : params.ImageCount();
    });
}

int DicomImageCountFile(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    return DicomImageCount(file);
}

void DicomReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress) {
    TDicomReadContext context(stream, progress);
    context.ReadHeader();
    context.ReadTags(params);
    // A failure in ReadTags sets the abort flag, and GetImage must not go on with tags that were
    // not read completely.
    if (!progress.Aborting || !*progress.Aborting)
        context.GetImage(bitmap, params);
}

TDicomReadContext::TDicomReadContext(TStream& stream, const TProgressRec& progress)
    : fStream(stream, 65536, PXGlobalSettings().UseRelativeStreams()), fProgress(progress) {}

void TDicomReadContext::ReadHeader() {
    // Kept for ReadTags, which demands more evidence from a file without the signature. Such a
    // file starts with its data elements at once, so nothing is skipped.
    fHasPreamble = DicomIsValidStream(fStream);
    if (fHasPreamble)
        fStream.SetPosition(fStream.Position() + PreambleSize + 4);
}

void TDicomReadContext::ReadTags(TIOParams& params) {
    // One for each thread, so no lock is needed.
    static thread_local std::unique_ptr<TKnownTags> known;
    const bool isSorted = params.DICOM_Tags().Sorted(),
               keepsPixels = PXGlobalSettings().DICOMKeepMainImageTag();
    RunCodec(fProgress, [&] {
        // The kept tags lack the value of the pixel data, so they are of no use when that is
        // wanted as a tag. They must also be in the order that the caller expects.
        if (known && !keepsPixels && known->AreSorted == isSorted && known->IsAt(fStream)) {
            fPixels = known->Pixels;
            fThumbPos = known->ThumbPos;
            // With a start of 132 and 1868 kept bytes, the pixels begin at 2000. The checks
            // further down are skipped here, as tags are only kept after passing them.
            fImagePos = known->Start + known->Bytes.size();
            fStream.SetPosition(fImagePos);
            params.DICOM_Tags().Assign(known->Tags);
            return TakeImage(params);
        }
        const int64_t start = fStream.Position();
        TPXDicomTags tags;
        tags.SetSorted(false);
        TDicomElementReader reader(fStream);
        fPixels = reader.ReadUpToPixels(tags);
        fThumbPos = reader.ThumbPos();
        // Damage is only reported after the tags have been handed over, so the caller still gets
        // those that could be read.
        const QString damage = reader.Damage();
        if (fPixels) {
            fImagePos = fStream.Position();
            if (keepsPixels)
                reader.ReadValue(*fPixels, tags);
            // Reading the value has moved the stream.
            fStream.SetPosition(fImagePos);
        }
        if (isSorted)
            tags.Sort();
        params.DICOM_Tags().Assign(tags);
        // Has to precede the checks, which need the transfer syntax in fImage.
        TakeImage(params);

        if (fImage.TransferSyntax == "1.2.840.10008.1.2.1.99")
            throw EImageDataError("DICOM", "files that are deflated as a whole are not supported");
        // A file without pixels may be damaged before them. But since any bytes can be taken for data
        // elements, it needs another sign of being a DICOM file.
        const bool isDicom =
            fHasPreamble ||
            std::any_of(tags.begin(), tags.end(), [](const TPXDicomTag& tag) { return tag.Group == 0x0008; });
        if (!fPixels && !isDicom)
            throw EImageDataError("DICOM", "the file has neither a signature nor data elements");
        if (!damage.isEmpty())
            throw EPXException(damage);

        // 16 MiB limit what a thread holds on to, because private elements before the pixels can
        // be large.
        constexpr int64_t mostKept = 16 << 20;
        // Files that don't qualify leave the kept tags of an earlier file in place.
        if (!fPixels || keepsPixels || fImage.FrameCount < 2 || fImagePos - start > mostKept)
            return;
        // The elements were parsed without keeping their bytes, so these are read once more as the
        // key.
        fStream.SetPosition(start);
        known = std::make_unique<TKnownTags>();
        known->Start = start;
        known->FileSize = fStream.Size();
        known->Bytes = fStream.ReadBytes(fImagePos - start);
        known->AreSorted = isSorted;
        known->Tags.Assign(params.DICOM_Tags());
        known->Pixels = *fPixels;
        known->ThumbPos = fThumbPos;
        // Leaves the stream at the value of the pixel data, just as when known tags are used.
        fStream.SetPosition(fImagePos);
    });
}

// The values of the parameters go in first, so whatever TakeFrom sets has the last word.
// ImageToParams returns the outcome to the parameters.
void TDicomReadContext::TakeImage(TIOParams& params) {
    fImage.RescaleIntercept = params.DICOM_RescaleIntercept;
    fImage.RescaleSlope = params.DICOM_RescaleSlope;
    fImage.WindowCenter = params.DICOM_WindowCenter;
    fImage.WindowWidth = params.DICOM_WindowWidth;
    fImage.TakeFrom(params.DICOM_Tags(), params.ImageIndex());
}

void TDicomReadContext::ImageToParams(TIOParams& params) const {
    params.BitsPerSample = fImage.BitsStored;
    params.SamplesPerPixel = fImage.SamplesPerPixel;
    params.Width = params.OriginalWidth = fImage.Width;
    params.Height = params.OriginalHeight = fImage.Height;
    params.DICOM_RescaleIntercept = fImage.RescaleIntercept;
    params.DICOM_RescaleSlope = fImage.RescaleSlope;
    params.DICOM_WindowCenter = fImage.WindowCenter;
    params.DICOM_WindowWidth = fImage.WindowWidth;
    // A JPEG file in a sequence counts as a picture too. With neither, the number of images
    // becomes 0.
    params.DICOM_ContainsImage = fImagePos >= 0 || fThumbPos >= 0;
    params.DICOM_RangeAdjusted = false;
    params.SetImageCount(params.DICOM_ContainsImage ? fImage.FrameCount : 0);
    params.SetFileDpi(fImage.Resolution().X, fImage.Resolution().Y);
    // The shape of the pixels only matters when their size is unknown.
    if (fImage.Resolution().X <= 0)
        SetPixelShape(params, fImage.PixelShape);
}

// Whether the tags describe the size or the form of pixels. Those of reports and the like don't.
static bool DescribesPicture(const TPXDicomTags& tags) {
    // The number of rows, (0028,0010), counts, for example, but the sequence (0028,3110) doesn't.
    return std::any_of(tags.begin(), tags.end(),
                       [](const TPXDicomTag& tag) { return tag.Group == 0x0028 && tag.Element < 0x0200; });
}

void TDicomReadContext::GetImage(TPXBitmap* bitmap, TIOParams& params, TStream* imageStream) {
    RunCodec(fProgress, [&] {
        // ImageIndex may have changed since ReadTags or the last frame, and fImage may still have
        // the window that TakeWindowOfLUTSequence put there.
        TakeImage(params);
        ImageToParams(params);
        if (!bitmap)
            return;
        // The bitmap is emptied before the error too, so no earlier picture stays in it.
        if (!params.DICOM_ContainsImage) {
            bitmap->Clear();
            if (DescribesPicture(params.DICOM_Tags()))
                throw EImageDataError("DICOM", "the pixels of the picture that it describes can't be found");
            return;
        }
        // A negative index means the first frame. This comes before the comparison with the number
        // of frames, which only guards the upper end.
        params.SetImageIndex(std::max(params.ImageIndex(), 0));
        if (params.ImageIndex() >= fImage.FrameCount)
            throw EImageDataError("DICOM", FormatTextDot("there is no frame %d among %d", params.ImageIndex(),
                                                         fImage.FrameCount));
        params.DICOM_WindowCenterOffset = 0;
        // Runs after ImageToParams, so the window found here goes to fImage for drawing this frame
        // and isn't copied to the parameters at this point.
        TakeWindowOfLUTSequence(params);
        if (bitmap->Location() != pxTBitmap) {
            ReadFrame(*bitmap, params, imageStream);
            return;
        }
        // A TBitmap has no deep formats.
        TPXBitmap frame;
        ReadFrame(frame, params, imageStream);
        // Single bits stay as they are; anything else, including grey of 8 bits, becomes px24RGB.
        if (frame.PixelFormat() != px1g)
            frame.SetPixelFormat(px24RGB);
        bitmap->AssignEx(frame, false);
    });
}

void TDicomReadContext::TakeWindowOfLUTSequence(TIOParams& params) {
    TPXDicomItems* items = params.DICOM_Tags().GetTagChildren(0x0028, 0x3110);
    if (!items)
        return;
    // An element that is absent leaves its value alone, so centre and width are replaced
    // independently.
    for (const auto& [element, value] :
         {std::pair(0x1050, &fImage.WindowCenter), {0x1051, &fImage.WindowWidth}})
        if (const auto found = TPXDicomTags::FindNestedTag(0x0028, element, *items); found.Tags)
            *value = DicomParseMultiValue(found.Tags->GetTagString(found.Index), DicomWindowNotSet);
}

// Whether the pixel data is in fragments. Leaves the stream at its value.
bool TDicomReadContext::IsInFragments() {
    // Without main pixel data, the question is about the JPEG file in the sequence.
    // CompressedFrame relies on the position that is set here.
    fStream.SetPosition(fPixels ? fImagePos : fThumbPos);
    // These are the bytes of the tag (FFFE,E000), which starts an item, in little-endian order.
    // The length is given because the text contains a zero byte.
    return PeekStream(fStream, false,
                      [&] { return fStream.ReadBytes(4) == QByteArrayView("\xFE\xFF\x00\xE0", 4); });
}

bool TDicomReadContext::IsCompressed() {
    const std::optional<TPXDicomCompression> known = FindDicomCompression(fImage.TransferSyntax);
    // Depends on the order of the enumeration: the uncompressed kinds must not come after
    // pxdcUncompressed_BE. For an unknown transfer syntax, the data itself decides.
    return known ? *known > pxdcUncompressed_BE : IsInFragments();
}

bool TDicomReadContext::IsNative() {
    // Some data is in fragments although the transfer syntax says that it is uncompressed. An
    // undefined length is the hint to look for them.
    return fPixels && !IsCompressed() && !(fPixels->Length == DicomUndefinedLength && IsInFragments());
}

bool TDicomReadContext::HasSeparateFrames() {
    // A frame of 100 bits ends within a byte, as 100 % 8 = 4, so the next one can't be copied by
    // bytes. One of 72 bits is fine in little-endian order, but not in big-endian words, as 72 %
    // 16 = 8.
    if (IsNative()) // big-endian bytes may be stored as words
        return DicomNativeFrameBits(fImage) % (fPixels->IsBigEndian ? 16 : 8) == 0;
    // An unknown transfer syntax is treated like a film, whose frames can't be separated.
    const bool isFilm = FindDicomCompression(fImage.TransferSyntax).value_or(pxdcMPEG) == pxdcMPEG;
    if (!fPixels || fPixels->IsBigEndian || isFilm || !IsInFragments())
        return false;
    try {
        // Tries the last frame as a test for all: when it can't be found, the answer is no rather
        // than a failure.
        CompressedFrame(fImage.FrameCount - 1);
        return true;
    } catch (const EImageDataError&) {
        return false;
    }
}

void TDicomReadContext::CopyFrame(int index, TStream& destination) {
    if (!IsNative())
        return destination.WriteBytes(CompressedFrame(index));
    // Exact only if HasSeparateFrames has returned true, which callers must check first.
    const int64_t size = DicomNativeFrameBits(fImage) / 8;
    fStream.SetPosition(fImagePos + index * size);
    const int64_t read = std::min(size, BytesLeft(fStream)); // some writers forget a last byte or two
    destination.CopyFrom(fStream, read);
    // The copy gets its full size nevertheless: with 998 of 1000 bytes left, two zeros follow.
    destination.WriteBytes(QByteArray(size - read, '\0'));
}

void TDicomReadContext::ReadFrame(TPXBitmap& bitmap, TIOParams& params, TStream* imageStream) {
    const bool isCompressed = IsCompressed();
    // A copy, since decoders correct what the tags say about their data.
    TDicomImage image = fImage;
    bitmap.SetBlackValue(0);
    bitmap.SetWhiteValue(0);
    if (IsNative()) {
        // False means that reading was stopped, so the unfinished pixels aren't processed further.
        if (!ReadNativeFrame(params.ImageIndex(), bitmap, imageStream))
            return;
    } else {
        const QByteArray data = CompressedFrame(params.ImageIndex());
        // Done before decoding, so the bytes are delivered even if no decoder can read them.
        if (imageStream)
            imageStream->WriteBytes(data);
        const auto known = FindDicomCompression(fImage.TransferSyntax);
        // The transfer syntax describes the main pixel data only; without it, the data is the JPEG
        // file. Unknown kinds are passed as pxdcMPEG, which DecodeFrame rejects.
        if (!DecodeFrame(data, fPixels ? known.value_or(pxdcMPEG) : pxdcJPEG, bitmap, image))
            return;
        // The size in the compressed data overrules that of the tags.
        params.Width = params.OriginalWidth = bitmap.Width();
        params.Height = params.OriginalHeight = bitmap.Height();
    }

    if (!image.MeasuredValues.Entries.isEmpty() && !image.HasPalette() &&
        TPXPixelFormats{px8g, px16g}.Has(bitmap.PixelFormat()))
        ApplyDicomMeasuredValues(image, bitmap);
    // Only taken now, because measured values turn px8g into px16g.
    const TPXPixelFormat format = bitmap.PixelFormat();
    if (image.IsYCbCr() && format == px48RGB)
        throw EImageDataError("DICOM", "YBR colours of more than 8 bits are not supported");
    if (image.IsYCbCr() && format == px24RGB)
        ConvertDicomYCbCr(bitmap);
    // Comes before the grey formats, as windowing would take the indexes for brightness. Only
    // uncompressed indexes of 16 bits give deep colours.
    if (image.HasPalette() && (format == px8g || format == px16g))
        ApplyDicomPalette(image, bitmap, format == px16g && !isCompressed ? px48RGB : px24RGB);
    else if (format == px24RGB || format == px48RGB)
        WidenColors(image, bitmap);
    else if (format == px8g)
        Window8(image, bitmap, params);
    else if (format == px16g)
        Window16(image, bitmap, params);
    else if (format == px32f)
        WindowFloat(image, bitmap, params);
    else if (format == px1g)
        InvertMonochrome1(image, bitmap, params);
}

bool TDicomReadContext::ReadNativeFrame(int index, TPXBitmap& bitmap, TStream* imageStream) {
    fStream.SetPosition(fImagePos);
    if (!DicomReadNativeFrame(fStream, *fPixels, fImage, index, bitmap, fProgress))
        return false;
    if (imageStream) {
        // Frames of single bits may start within a byte, so the start is rounded down and the
        // length up. With 100 bits a frame, frame 1 is copied from byte 12 with 13 bytes, the
        // first of which also has bits of frame 0. Multiplying before dividing keeps the rounding
        // from adding up over the frames.
        const int64_t bits = DicomNativeFrameBits(fImage);
        fStream.SetPosition(fImagePos + index * bits / 8);
        imageStream->CopyFrom(fStream, std::min((bits + 7) / 8, BytesLeft(fStream)));
    }
    return true;
}

QByteArray TDicomReadContext::CompressedFrame(int index) {
    if (IsInFragments()) {
        // Made for the first frame that needs it and kept for the others, so the fragments are
        // located only once.
        if (!fFragments)
            fFragments.emplace(fStream, fImage.FrameCount);
        return fFragments->Frame(index);
    }
    // Early files have their only datastream directly in the element.
    if (index > 0)
        throw EImageDataError("DICOM", FormatTextDot("the data of frame %d is missing", index));
    return fStream.ReadBytes(BytesLeft(fStream));
}

// Some encoders encode the whole words in which bytes are stored.
static void KeepLowBytes(TPXBitmap& bitmap) {
    TPXBitmap bytes;
    if (!bytes.Allocate(bitmap.Width(), bitmap.Height(), px8g))
        throw std::bad_alloc();
    // The assignment to 8 bits drops the upper byte: 0x1234 becomes 0x34.
    for (int y = 0; y < bitmap.Height(); ++y)
        std::copy_n(bitmap.Row<uint16_t>(y), bitmap.Width(), bytes.Scanline(y));
    bitmap.TakePixels(bytes);
}

// A few bytes of JPEG 2000 can claim any size. The tags may be somewhat wrong, but not by this much.
static void CheckJ2kFrameSize(const QByteArray& data, const TDicomImage& image) {
    TMemoryStream stream(data);
    TIOParams frame;
    TSilentProgress progress;
    // Without a bitmap this only reads the header, so the size is known before memory is taken for
    // the pixels.
    J2kReadStream(stream, nullptr, frame, progress);
    // For 512 x 512 the limit is 1 << 22 pixels, as four times the picture is less; for 2000 x
    // 2000 it is 16 million. The products are formed in 64 bits.
    if (int64_t(frame.Width) * frame.Height > std::max<int64_t>(4ll * image.Width * image.Height, 1 << 22))
        throw EImageDataError("DICOM", FormatTextDot("a frame of %d x %d pixels in a picture of %d x %d",
                                                     frame.Width, frame.Height, image.Width, image.Height));
}

// Returns false when decoding was stopped or incomplete, and raises an error for kinds it can't
// decode. What it learns about the data goes into `image`, the copy that ReadFrame uses
// afterwards.
bool TDicomReadContext::DecodeFrame(const QByteArray& data, TPXDicomCompression compression,
                                    TPXBitmap& bitmap, TDicomImage& image) {
    TMemoryStream stream(data);
    TIOParams frameParams;
    if (compression != pxdcRLE)
        image.HighBit = -1; // these decoders return the samples without unused bits below them
    switch (compression) {
    case pxdcRLE:
        return DicomReadRleFrame(data, image, bitmap, fProgress);
    case pxdcJPEG2000:
    case pxdcLosslessJPEG2000:
        CheckJ2kFrameSize(data, image);
        if (!J2kReadSamples(stream, bitmap, frameParams, fProgress))
            return false;
        image.BitsStored = std::min(image.BitsStored, frameParams.BitsPerSample);
        return true;
    case pxdcJPEG:
    case pxdcJPEG12Bit:
    case pxdcLSJPEG1:
    case pxdcLSJPEG2: {
        const TJpegColors colors = image.PhotometricInterpretation == "RGB" ? jcRGBUnlessMarked : jcAsUsual;
        // The allocated bits decide, not the stored ones. Samples of 8 bits in words thus go to
        // the decoder for 12 bits and are reduced by KeepLowBytes below.
        const auto read = image.BitsAllocated > 8 ? Jpeg12ReadStream : Jpeg8ReadStream;
        // Fewer rows than the height count as a failure. The lower bound of 1 makes an empty
        // bitmap one as well.
        if (read(stream, bitmap, frameParams, true, fProgress, colors) < std::max(bitmap.Height(), 1) ||
            (fProgress.Aborting && *fProgress.Aborting))
            return false;
        // The lossless process leaves colours as they are; the others have returned red, green and blue.
        if (frameParams.JPEG_ColorSpace == ioJPEG_YCbCr)
            image.PhotometricInterpretation = "RGB";
        // Lowered before the next test, which has to use what the data really contains.
        image.BitsStored = std::min(image.BitsStored, frameParams.BitsPerSample);
        if (image.BitsStored <= 8 && bitmap.PixelFormat() == px16g)
            KeepLowBytes(bitmap);
        return true;
    }
    // Also reached for unknown transfer syntaxes, which arrive as pxdcMPEG.
    default:
        throw EImageDataError("DICOM",
                              FormatTextDot("compressed pixels of the transfer syntax %s are not supported",
                                            image.TransferSyntax));
    }
}

}
