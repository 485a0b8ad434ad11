// Reads the tags of a page, and of the EXIF, GPS and interoperability directories that belong to it.
#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/imaging_annot.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "codecs/exif/exif_block.h"
#include "codecs/guard.h"
#include "codecs/tiff/tiff_context.h"
#include "codecs/tiff/tiff_description.h"
#include "foundation/pxsettings.h"
#include "params/exif/maker_note.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "params/shifted_stream.h"
#include "params/tiff/imagej_unit.h"
#include "platform/text/text.h"

namespace pixolan {

// Counts the colour samples that the interpretation calls for, whatever SamplesPerPixel says, so
// callers have to compare the two. Anything not listed, such as grey or a palette index, has one.
int TTIFFReaderContext::ColorSamples() const {
    switch (PhotometricInterpretation) {
    case tpRGB:
    case tpYCbCr:
    case tpCIELab:
    case tpICCLab:
        return 3;
    case tpCMYK:
        return 4;
    default:
        return 1;
    }
}

// Returns the index of the alpha sample within a pixel, or -1. Entry i of ExtraSamples describes
// sample colors + i: if the second extra sample of an RGB page is alpha, the result is 3 + 1 = 4.
// Entries beyond SamplesPerPixel are ignored, as no such sample exists.
int TTIFFReaderContext::AlphaSample() const {
    const int colors = ColorSamples();
    for (size_t i = 0; i < ExtraSamples.size() && colors + int(i) < SamplesPerPixel; ++i)
        if (ExtraSamples[i] == teAssociatedAlpha || ExtraSamples[i] == teUnassociatedAlpha)
            return colors + int(i);
    // If a second sample beside grey or an index isn't explained at all, it is alpha.
    return colors == 1 && SamplesPerPixel == 2 && BitsPerSample == 8 && ExtraSamples.empty() ? 1 : -1;
}

bool TTIFFReaderContext::IsOneTile() const {
    return IsTiled() && Params->TIFF_GetTile >= 0;
}

// Lists the planes to decode, colours first and alpha last. Interleaved pages have everything in
// plane 0. A planar RGB page with alpha in sample 3 gives 0, 1, 2, 3, and one with only two
// samples gives 0, 1, so that no absent plane is asked for.
std::vector<int> TTIFFReaderContext::NeededPlanes() const {
    std::vector<int> planes(size_t(HasPlanes() ? std::min(ColorSamples(), SamplesPerPixel) : 1));
    std::iota(planes.begin(), planes.end(), 0);
    if (HasPlanes() && AlphaChannel && AlphaSample() >= 0)
        planes.push_back(AlphaSample());
    return planes;
}

// True when the chroma samples of an interleaved page have to be spread over several pixels.
// tcJPEG is left out because a JPEG stream carries its own sampling factors.
bool TTIFFReaderContext::IsSubsampled() const {
    return PhotometricInterpretation == tpYCbCr && !HasPlanes() && SamplesPerPixel == 3 &&
           BitsPerSample == 8 && Compression != tcJPEG && YCbCrSubSampling != std::array{1, 1};
}

// Limits a value instead of letting it wrap: 4294967295 becomes 2147483647, whereas a plain cast
// would give -1, which many callers take for an absent tag.
static int ClampedInt(int64_t value) {
    return int(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX));
}

static int ReadInt(const TPXTIFFIFDReader& directory, uint16_t tag, int otherwise, int64_t item = 0) {
    return ClampedInt(directory.ReadInteger(tag, item, otherwise));
}

// Reads a value that has the type of the samples.
static double ReadSample(const TPXTIFFIFDReader& directory, uint16_t tag, double otherwise) {
    const int index = directory.FindTAG(tag);
    if (index < 0)
        return otherwise;
    // Floating-point items arrive as their bit pattern. A float of 1.0 would be 1065353216 if it
    // were taken for an integer, so the data type decides how the bits are read.
    const int64_t value = directory.GetItem(index, 0);
    return directory.GetDataType(index) == tdFloat    ? std::bit_cast<float>(int32_t(value))
           : directory.GetDataType(index) == tdDouble ? std::bit_cast<double>(value)
                                                      : double(value);
}

static std::vector<TRGB> ReadColorMap(const TPXTIFFIFDReader& directory, int bitsPerSample) {
    // A depth outside 1 to 16 gives an empty map; that includes the 0 by which ReadTIFFTags marks
    // mixed depths. With 8 bits and 768 values, the count is min(256, 768 / 3) = 256.
    const std::vector<int64_t> values = directory.ReadArrayIntegers(320);
    // The map has all reds, then all greens, then all blues, of 16 bits each. Some writers use 8 bits.
    const size_t count = bitsPerSample >= 1 && bitsPerSample <= 16
                             ? std::min(size_t(1) << bitsPerSample, values.size() / 3)
                             : 0;
    // The whole map decides: a single value above 255 makes all of them 16-bit, and 65535 then
    // becomes 255. Small values in a 16-bit map are thus not mistaken for 8-bit ones.
    const bool is8Bit = std::ranges::all_of(values, [](int64_t value) { return value <= 255; });
    auto byte = [&](size_t i) { return uint8_t(is8Bit ? values[i] : values[i] >> 8); };
    std::vector<TRGB> map(count);
    // The initializer takes blue first. In a map of 256 colours, entry 5 gets blue from value 517,
    // green from 261 and red from 5.
    for (size_t i = 0; i < count; ++i)
        map[i] = {byte(2 * count + i), byte(count + i), byte(i)};
    return map;
}

// Video uses levels from 16 to 235, and other weights.
static TTIFFYCbCrCoding ReadYCbCrCoding(const TPXTIFFIFDReader& directory, int bitsPerSample) {
    TTIFFYCbCrCoding coding;
    // A missing weight keeps the default that the structure was created with.
    for (size_t i = 0; i < coding.Luma.size(); ++i)
        coding.Luma[i] = directory.ReadURational(529, int64_t(i), coding.Luma[i]);
    // The levels are scaled to 8 bits: with 10 bits per sample, 940 becomes 940 / 4 = 235. Depths
    // below 8, and the 0 for mixed depths, leave them unscaled. Without the tag, the default
    // levels stay.
    if (directory.HasTag(532))
        for (size_t i = 0; i < coding.Reference.size(); ++i)
            coding.Reference[i] =
                std::ldexp(directory.ReadURational(532, int64_t(i), 0), 8 - std::max(bitsPerSample, 8));
    return coding;
}

// Fills the page from its main directory and puts a default in place of each absent tag. The order
// matters, as later values build on earlier ones: the strip height needs the page height, and both
// the YCbCr levels and the colour map need the sample depth. TIFFTagsToParams copies the results,
// so it has to run afterwards.
void ReadTIFFTags(TTIFFReaderContext& page) {
    const TPXTIFFIFDReader& ifd = page.MainIFD;

    page.TileWidth = ReadInt(ifd, 322, -1);
    page.TileLength = ReadInt(ifd, 323, -1);
    // When a single tile is requested, its size takes the place of the page size, and what follows
    // treats the tile as a complete page.
    const bool oneTile = page.IsOneTile();
    page.ImageWidth = oneTile ? page.TileWidth : ReadInt(ifd, 256, 0);
    page.ImageHeight = oneTile ? page.TileLength : ReadInt(ifd, 257, 0);

    // At least one sample is assumed, so that later counts and comparisons don't have to deal with
    // zero or negative numbers.
    page.SamplesPerPixel = std::clamp(ReadInt(ifd, 277, 1), 1, 65535);
    const std::vector<int64_t> bits = ifd.ReadArrayIntegers(258);
    page.BitsPerSampleCount = int(bits.size());
    // Some writers give more values than there are samples.
    const size_t used = std::min(bits.size(), size_t(page.SamplesPerPixel));
    // With three samples, the values 8, 8, 8, 0 count as equal because the fourth is ignored,
    // while 5, 6, 5 differ. An empty list never reaches bits[0], as the range is empty then.
    const bool differ =
        std::any_of(bits.begin(), bits.begin() + used, [&](int64_t value) { return value != bits[0]; });
    // An absent tag means 1 bit, as the TIFF standard has it. 0 marks samples of different depths
    // or a depth outside 1 to 64.
    page.BitsPerSample = bits.empty() ? 1 : bits[0] < 1 || bits[0] > 64 || differ ? 0 : int(bits[0]);

    // Without the tag the page is one strip. Writers also express that with the largest 32-bit
    // number, which is cut down to the page height here.
    page.RowsPerStrip = std::min(ReadInt(ifd, 278, page.ImageHeight), page.ImageHeight);
    if (page.RowsPerStrip <= 0)
        page.RowsPerStrip = page.ImageHeight;
    page.SampleFormat = ReadInt(ifd, 339, tsUnsigned);
    // The default of -1 equals neither 0 nor 1, so both tags must be present with exactly these
    // values.
    page.IsShownFrom0To1 = ReadSample(ifd, 340, -1) == 0 && ReadSample(ifd, 341, -1) == 1;
    // Without the tag, the number of samples decides: one is taken for grey, more for RGB. Bilevel
    // pages are looked at again below.
    page.PhotometricInterpretation = ReadInt(ifd, 262, page.SamplesPerPixel == 1 ? tpBlackIsZero : tpRGB);
    page.PlanarConfiguration = ReadInt(ifd, 284, 1);
    page.Orientation = ReadInt(ifd, 274, 1);
    page.Compression = ReadInt(ifd, 259, tcNone);
    page.Predictor = ReadInt(ifd, 317, 1);
    page.T4Options = ReadInt(ifd, 292, 0);
    // Only 2 means reversed bits; any other value is treated as the usual order.
    page.FillOrder = ReadInt(ifd, 266, 1) == 2 ? 2 : 1;
    page.Software = ifd.ReadString(305, true);
    page.ExtraSamples = ifd.ReadArrayIntegers(338);
    // Item 0 is the horizontal factor and item 1 the vertical one. A stored 0 can't be a factor
    // and is replaced by 2, the same as for an absent tag.
    for (int i : {0, 1}) {
        const int value = ReadInt(ifd, 530, 2, i);
        page.YCbCrSubSampling[size_t(i)] = value == 0 ? 2 : value;
    }
    page.YCbCrCoding = ReadYCbCrCoding(ifd, page.BitsPerSample);
    page.JPEGTables = ifd.ReadRawData(347);
    page.JPEGProc = ReadInt(ifd, 512, 0);
    // The position and length are kept in 64 bits. ReadInt would cut off positions beyond 2 GB.
    page.JPEGInterchangeFormat = ifd.ReadInteger(513, 0, 0);
    page.JPEGInterchangeFormatLength = ifd.ReadInteger(514, 0, 0);
    page.JPEGQTables = ifd.ReadArrayIntegers(519);
    page.JPEGDCTables = ifd.ReadArrayIntegers(520);
    page.JPEGACTables = ifd.ReadArrayIntegers(521);

    // Some bilevel pages don't say what their bits mean. Faxes have black text on white paper.
    if (page.SamplesPerPixel == 1 && page.BitsPerSample == 1 &&
        (page.PhotometricInterpretation == tpRGB || !ifd.HasTag(262)))
        page.PhotometricInterpretation = page.Compression <= tcGroup4 ? tpWhiteIsZero : tpBlackIsZero;
    // The map is read whatever the interpretation is, so it can be present on pages that aren't
    // tpPalette. It stays empty when the tag is absent.
    page.ColorMap = ReadColorMap(ifd, page.BitsPerSample);
}

// Reads the places of both strips and tiles without checking which of them the page uses; the
// arrays of the other kind stay empty. Offset i and byte count i belong to the same block, but
// nothing here ensures that both arrays have the same length.
void ReadTIFFBlockPlaces(TTIFFReaderContext& page) {
    page.StripOffsets = page.MainIFD.ReadArrayIntegers(273);
    page.StripByteCounts = page.MainIFD.ReadArrayIntegers(279);
    page.TileOffsets = page.MainIFD.ReadArrayIntegers(324);
    page.TileByteCounts = page.MainIFD.ReadArrayIntegers(325);
}

static TIOTIFFCompression CompressionParam(const TTIFFReaderContext& page) {
    switch (page.Compression) {
    case tcNone:
        return ioTIFF_UNCOMPRESSED;
    case tcHuffman:
        return ioTIFF_CCITT1D;
    case tcGroup3:
        // Bit 0 of the T4 options tells two-dimensional coding from one-dimensional coding; the
        // other bits don't matter for the parameter.
        return page.T4Options & 1 ? ioTIFF_G3FAX2D : ioTIFF_G3FAX1D;
    case tcGroup4:
        return ioTIFF_G4FAX;
    case tcLZW:
        return ioTIFF_LZW;
    case tcOldJPEG:
        return ioTIFF_OLDJPEG;
    case tcJPEG:
        return ioTIFF_JPEG;
    case tcAdobeDeflate:
        return ioTIFF_DEFLATE;
    case tcPackBits:
        return ioTIFF_PACKBITS;
    // There are two codes for Deflate. They stay distinct here, so that the parameter shows which
    // one the file has.
    case tcDeflate:
        return ioTIFF_ZIP;
    default:
        return ioTIFF_UNKNOWN;
    }
}

// Tags without a case of their own end up as white is zero, together with tpWhiteIsZero itself.
static TIOTIFFPhotometInterpret PhotometricParam(int tag) {
    switch (tag) {
    case tpBlackIsZero:
        return ioTIFF_BLACKISZERO;
    case tpRGB:
        return ioTIFF_RGB;
    case tpPalette:
        return ioTIFF_RGBPALETTE;
    case tpMask:
        return ioTIFF_TRANSPMASK;
    case tpCMYK:
        return ioTIFF_CMYK;
    case tpYCbCr:
        return ioTIFF_YCBCR;
    case tpCIELab:
        return ioTIFF_CIELAB;
    default:
        return ioTIFF_WHITEISZERO;
    }
}

// Reads as many items as the array has places. The values are unsigned, so -1 can't be mistaken
// for a stored one and marks what is missing.
template <typename TArray>
static void ReadRationals(const TPXTIFFIFDReader& directory, uint16_t tag, TArray& values) {
    for (size_t i = 0; i < values.size(); ++i)
        values[i] = directory.ReadURational(tag, int64_t(i), -1);
}

// The text is in the byte order of the file, except from writers that always use their own: most letters
// would be Chinese then.
static QString Utf16Text(const QByteArray& bytes, bool littleEndian) {
    QString text;
    int swapped = 0;
    // Takes two bytes at a time; an odd last byte is dropped.
    for (int i = 0; i + 1 < bytes.size(); i += 2) {
        // The negation picks the byte: in a little-endian file the low byte is at i and the high
        // one at i + 1, and in a big-endian file it is the other way round.
        const uint8_t low = uint8_t(bytes[i + !littleEndian]), high = uint8_t(bytes[i + littleEndian]);
        text += QChar(low, high);
        // A Latin letter read in the wrong order has an empty low byte: A, which is 0x0041,
        // appears as 0x4100.
        swapped += low == 0 && high != 0;
    }
    // More than half of the letters must look swapped. Three of three give 6 > 3 and are turned
    // round; two of four give 4 > 4, which is false, and the text stays as it is.
    if (swapped * 2 > text.size())
        for (QChar& letter : text)
            letter = QChar(letter.row(), letter.cell());
    while (text.endsWith(QChar(0)))
        text.chop(1);
    return text;
}

// Eight bytes tell the character code of the text that follows.
static void ReadUserComment(const TPXTIFFIFDReader& exif, TIOParams& params) {
    const QByteArray comment = exif.ReadString(37510, false);
    const QByteArray noCode(8, 0);
    auto padded = [](const char* code) { return QByteArray(code).leftJustified(8, '\0'); };
    // Both fields are set before anything is checked, so that a comment from an earlier page can't
    // survive.
    params.EXIF_UserComment.clear();
    params.EXIF_UserCommentCode = padded("UNICODE");
    // Up to eight bytes hold at most the code and no text. The comment stays empty then, with
    // UNICODE as its code.
    if (comment.size() < 9)
        return;

    const QByteArray code = comment.left(8);
    QByteArray text = comment.mid(8);
    params.EXIF_UserCommentCode = code;
    if (code == padded("UNICODE")) {
        params.EXIF_UserComment = Utf16Text(text, exif.LittleEndian);
        return;
    }
    // If the first eight bytes are none of the known codes, the writer has left the code out and
    // they belong to the text. The whole value is kept then, and the code is given as eight zero
    // bytes.
    if (code != padded("ASCII") && code != padded("JIS") && code != noCode) {
        params.EXIF_UserCommentCode = noCode;
        text = comment;
    }
    // Writers often fill a reserved space with zeros, which aren't part of the text.
    while (text.endsWith('\0'))
        text.chop(1);
    params.EXIF_UserComment = AnsiToText(text);
}

static void ReadMakerNote(const TPXTIFFIFDReader& exif, TPXTagsHandler& note) {
    // Clearing comes first, so each early return below leaves an empty note.
    note.Clear();
    const TPXEXIFMakerNotesHandling handling = PXGlobalSettings().EXIFMakerNotesHandling();
    const int index = exif.FindTAG(37500);
    if (handling == pxmhDiscard || index < 0)
        return;
    TShiftedStream block(*exif.Stream, exif.StreamBase);
    const int64_t position = exif.GetDataPos(index), size = exif.GetDataLengthInBytes(index);
    // The size is compared with what remains after the position. Adding the two instead could
    // overflow with a damaged entry.
    if (position < 0 || size < 2 || size > block.Size() - position)
        return;
    if (position == 0) { // in the entry itself, too short to be a directory
        if (handling != pxmhDecodeOrDiscardRaw)
            note.SetUnparsedData(exif.GetRawValues(index));
        return;
    }
    block.SetPosition(position);
    // The setting decides whether the bytes are only kept or also decoded. In the second case, the
    // last argument passes on whether raw bytes may remain.
    if (handling == pxmhMaintainRawOnly)
        note.ReadFromStreamUnparse(block, size);
    else
        note.ReadFromStream(block, size, exif.LittleEndian, position, handling == pxmhDecodeOrDiscardRaw);
}

// Absent tags overwrite the parameters too, with a value that marks absence: -1 for most numbers,
// 0 for the image size. So a page without an EXIF directory resets what an earlier page left.
static void ExifTagsToParams(const TPXTIFFIFDReader& exif, TIOParams& params) {
    auto text = [&](uint16_t tag) { return exif.ReadString(tag, true); };
    auto integer = [&](uint16_t tag, int otherwise) { return ReadInt(exif, tag, otherwise); };
    auto real = [&](uint16_t tag, double otherwise) { return exif.ReadRational(tag, 0, otherwise); };

    params.SetEXIF_ExposureTime(real(33434, -1));
    params.SetEXIF_FNumber(real(33437, -1));
    params.SetEXIF_ExposureProgram(integer(34850, -1));
    params.SetEXIF_CompressedBitsPerPixel(real(37122, 0));
    params.SetEXIF_ShutterSpeedValue(real(37377, -1));
    params.SetEXIF_ApertureValue(real(37378, -1));
    // Brightness and exposure bias can be negative, and -1 is a normal value for them. Hence -1000
    // marks their absence.
    params.SetEXIF_BrightnessValue(real(37379, -1000));
    params.SetEXIF_ExposureBiasValue(real(37380, -1000));
    params.SetEXIF_MaxApertureValue(real(37381, -1000));
    params.SetEXIF_SubjectDistance(real(37382, -1));
    params.SetEXIF_MeteringMode(integer(37383, -1));
    params.SetEXIF_LightSource(integer(37384, -1));
    params.SetEXIF_Flash(integer(37385, -1));
    params.SetEXIF_FocalLength(real(37386, -1));
    params.SetEXIF_ColorSpace(integer(40961, -1));
    params.SetEXIF_ExifImageWidth(integer(40962, 0));
    params.SetEXIF_ExifImageHeight(integer(40963, 0));
    params.SetEXIF_FocalPlaneXResolution(real(41486, -1));
    params.SetEXIF_FocalPlaneYResolution(real(41487, -1));
    params.SetEXIF_FocalPlaneResolutionUnit(integer(41488, -1));
    params.SetEXIF_ExposureIndex(real(41493, -1));
    params.SetEXIF_SensingMethod(integer(41495, -1));
    params.SetEXIF_FileSource(integer(41728, -1));
    params.SetEXIF_SceneType(integer(41729, -1));

    params.EXIF_ExposureMode = integer(41986, -1);
    params.EXIF_WhiteBalance = integer(41987, -1);
    params.EXIF_FocalLengthIn35mmFilm = integer(41989, -1);
    params.EXIF_SceneCaptureType = integer(41990, -1);
    params.EXIF_GainControl = integer(41991, -1);
    params.EXIF_Contrast = integer(41992, -1);
    params.EXIF_Saturation = integer(41993, -1);
    params.EXIF_Sharpness = integer(41994, -1);
    params.EXIF_SubjectDistanceRange = integer(41996, -1);
    params.EXIF_DigitalZoomRatio = real(41988, -1);
    params.EXIF_Gamma = real(42240, -1);

    params.EXIF_ExifVersion = text(36864);
    params.EXIF_DateTimeOriginal = text(36867);
    params.EXIF_DateTimeDigitized = text(36868);
    params.EXIF_SubsecTime = text(37520);
    params.EXIF_SubsecTimeOriginal = text(37521);
    params.EXIF_SubsecTimeDigitized = text(37522);
    params.EXIF_FlashPixVersion = text(40960);
    params.EXIF_RelatedSoundFile = text(40964);
    params.EXIF_ImageUniqueID = text(42016);
    params.EXIF_CameraOwnerName = text(42032);
    params.EXIF_BodySerialNumber = text(42033);
    params.EXIF_LensMake = text(42035);
    params.EXIF_LensModel = text(42036);
    params.EXIF_LensSerialNumber = text(42037);

    for (int i : {0, 1})
        params.EXIF_ISOSpeedRatings[size_t(i)] = ReadInt(exif, 34855, 0, i);
    // The EXIF standard allows two values for a point, three for a circle and four for a
    // rectangle, so four places are needed.
    for (int i : {0, 1, 2, 3})
        params.EXIF_SubjectArea[size_t(i)] = exif.HasTag(37396) ? ReadInt(exif, 37396, -1, i) : -1;
    // Both coordinates are items of one tag.
    params.EXIF_SubjectLocationX = ReadInt(exif, 41492, -1, 0);
    params.EXIF_SubjectLocationY = ReadInt(exif, 41492, -1, 1);
    ReadUserComment(exif, params);
    ReadMakerNote(exif, params.EXIF_MakerNote());
}

// Writes each byte as a number, as in "2.3".
static QByteArray GPSVersionToString(const QByteArray& version) {
    // This is the version reported when the directory has other tags but no version.
    if (version.isEmpty())
        return "2.2.0.0";
    QByteArrayList parts;
    // The bytes are small numbers and not digits: 2, 3 becomes "2.3". The cast keeps bytes above
    // 127 from turning negative.
    for (char part : version)
        parts += QByteArray::number(uint8_t(part));
    return parts.join('.');
}

static void GPSTagsToParams(const TPXTIFFIFDReader& gps, TIOParams& params) {
    if (gps.NumTags() == 0)
        return;
    auto text = [&](uint16_t tag) { return gps.ReadString(tag, true); };
    auto real = [&](uint16_t tag) { return gps.ReadURational(tag, 0, 0); };
    // Reads degrees, minutes and seconds, or the parts of a time, from three items of one tag.
    // Only the first is read as signed, so a negative number of degrees keeps its sign.
    auto triple = [&](uint16_t tag, double& first, double& second, double& third) {
        first = gps.ReadRational(tag, 0, 0);
        second = gps.ReadURational(tag, 1, 0);
        third = gps.ReadURational(tag, 2, 0);
    };

    params.EXIF_GPSVersionID = GPSVersionToString(gps.ReadString(0, true));
    params.EXIF_GPSLatitudeRef = text(1);
    triple(2, params.EXIF_GPSLatitudeDegrees, params.EXIF_GPSLatitudeMinutes, params.EXIF_GPSLatitudeSeconds);
    params.EXIF_GPSLongitudeRef = text(3);
    triple(4, params.EXIF_GPSLongitudeDegrees, params.EXIF_GPSLongitudeMinutes,
           params.EXIF_GPSLongitudeSeconds);
    // The EXIF standard has 0 for above and 1 for below sea level. An altitude without a reference
    // gets "0", and the text is empty only when both tags are absent.
    params.EXIF_GPSAltitudeRef =
        gps.HasTag(5) || gps.HasTag(6) ? QByteArray::number(ReadInt(gps, 5, 0)) : QByteArray();
    params.EXIF_GPSAltitude = real(6);
    triple(7, params.EXIF_GPSTimeStampHour, params.EXIF_GPSTimeStampMinute, params.EXIF_GPSTimeStampSecond);
    params.EXIF_GPSSatellites = text(8);
    params.EXIF_GPSStatus = text(9);
    params.EXIF_GPSMeasureMode = text(10);
    params.EXIF_GPSDOP = real(11);
    params.EXIF_GPSSpeedRef = text(12);
    params.EXIF_GPSSpeed = real(13);
    params.EXIF_GPSTrackRef = text(14);
    params.EXIF_GPSTrack = real(15);
    params.EXIF_GPSImgDirectionRef = text(16);
    params.EXIF_GPSImgDirection = real(17);
    params.EXIF_GPSMapDatum = text(18);
    params.EXIF_GPSDestLatitudeRef = text(19);
    triple(20, params.EXIF_GPSDestLatitudeDegrees, params.EXIF_GPSDestLatitudeMinutes,
           params.EXIF_GPSDestLatitudeSeconds);
    params.EXIF_GPSDestLongitudeRef = text(21);
    triple(22, params.EXIF_GPSDestLongitudeDegrees, params.EXIF_GPSDestLongitudeMinutes,
           params.EXIF_GPSDestLongitudeSeconds);
    params.EXIF_GPSDestBearingRef = text(23);
    params.EXIF_GPSDestBearing = real(24);
    params.EXIF_GPSDestDistanceRef = text(25);
    params.EXIF_GPSDestDistance = real(26);
    params.EXIF_GPSDateStamp = text(29);
    // This has to come last, when the coordinates and their references have been set.
    params.AdjustGPSCoordinates();
}

// ImageJ describes each page of a stack. Python's tifffile only does so with the first one. A page with
// another resolution isn't one of the stack.
static QByteArray DescriptionFor(const TPXTIFFIFDReader& page, const TIOParams& params) {
    constexpr uint16_t ResolutionX = 282, ResolutionUnit = 296;
    // A description of its own always wins. The first page has no other to borrow from, and
    // without known page offsets the first page can't be found.
    if (page.HasTag(DescriptionTag) || params.TIFF_ImageIndex() == 0 || params.TIFF_Pages.Offsets.empty())
        return page.ReadString(DescriptionTag, true);
    // A copy of the reader loads the first page's directory, so the tags of the current page stay
    // loaded.
    TPXTIFFIFDReader first = page;
    first.LoadIFD(params.TIFF_Pages.Offsets[0]);
    const QByteArray ofStack = first.ReadString(DescriptionTag, true);
    const bool isOfStack = ReadInt(page, ResolutionUnit, ruInch) == ReadInt(first, ResolutionUnit, ruInch) &&
                           page.ReadURational(ResolutionX, 0, 0) == first.ReadURational(ResolutionX, 0, 0);
    // Only a description from which an ImageJ unit can be derived is passed on to later pages. Any
    // other text belongs to the first page alone.
    return isOfStack && ImageJUnitsPerInch(ofStack) > 0 ? ofStack : QByteArray();
}

// Turns the stored resolution into dots per inch. EXIF_ImageDescription must be set already,
// because the ImageJ unit is taken from it.
static void ResolutionToParams(const TPXTIFFIFDReader& ifd, TIOParams& params) {
    const int unit = ReadInt(ifd, 296, ruInch);
    // A centimetre unit takes precedence over ImageJ: 100 dots per centimetre become 254 per inch.
    // Otherwise the unit in the description, if there is one, replaces that of the tag.
    const double ofImageJ = unit == ruCentimetre ? 0 : ImageJUnitsPerInch(params.EXIF_ImageDescription),
                 ofTag = unit == ruCentimetre ? 2.54 : 1, perInch = ofImageJ > 0 ? ofImageJ : ofTag;
    // If only one of them is given, it counts for both.
    double x = ifd.ReadURational(282, 0, ifd.ReadURational(283, 0, 0)) * perInch;
    double y = ifd.ReadURational(283, 0, ifd.ReadURational(282, 0, 0)) * perInch;
    // Without a unit, the numbers only tell the shape of the pixels; those of a microscope may count per
    // micrometre. But values that are usual on paper are accepted, as many scanners forget the unit.
    constexpr double LeastOnPaper = 50, Least = 2, Most = 1e9, MetresPerInch = 0.0254;
    // Without a unit, 1 by 1 is below 50 and only tells that pixels are square, while 300 by 300
    // is taken as 300 dpi. Results below 2 or from 1e9 on aren't believed with any unit.
    const bool isStored = ifd.HasTag(282) || ifd.HasTag(283),
               tellsShape = (unit == ruNone && ofImageJ == 0 && std::min(x, y) < LeastOnPaper) ||
                            std::max(x, y) < Least || std::max(x, y) >= Most;
    // An ImageJ scale below 2 dots per inch would be lost below, where only its shape survives. So
    // it is kept per metre: 1 per inch becomes 1 / 0.0254, about 39.37.
    params.PNG_PixelsPerMetre =
        ofImageJ > 0 && std::max(x, y) < Least ? TDPoint(x / MetresPerInch, y / MetresPerInch) : TDPoint();
    if (tellsShape) {
        // If either number is zero, no shape can be derived and the pixels count as square.
        const TDPoint shape = std::min(x, y) > 0 ? TDPoint(x, y) : TDPoint(1, 1);
        // The larger number becomes the default resolution and the other keeps its ratio. With a
        // default of 96, a shape of 2 by 1 gives 96 by 48.
        const double scale = PXGlobalSettings().DefaultDpiX() / std::max(shape.X, shape.Y);
        x = shape.X * scale;
        y = shape.Y * scale;
    }
    if (isStored && (tellsShape || unit == ruNone))
        params.EXIF_HasEXIFData = true; // keeps the tags as they are, until another resolution is set
    params.SetEXIF_XResolution(x);
    params.SetEXIF_YResolution(y);
    params.SetFileDpi(x, y);
    // The values are in inches now, and must not be converted again.
    params.EXIF_ResolutionUnit = tellsShape ? ruNone : ruInch;
    params.TIFF_XPos = int(std::clamp(ifd.ReadRational(286, 0, 0) * ofTag, -1e9, 1e9));
    params.TIFF_YPos = int(std::clamp(ifd.ReadRational(287, 0, 0) * ofTag, -1e9, 1e9));
}

static void ContainersToParams(const TPXTIFFIFDReader& ifd, TIOParams& params) {
    // Only IPTC and XMP depend on this setting. Annotations, Photoshop data and the colour profile
    // are read in any case.
    if (params.GetMetaData) {
        const int iptc = ifd.FindTAG(33723);
        const QByteArray editors = ifd.ReadRawData(34377);
        // Image editors store the records a second time among their resources, and early ones only there.
        if (!params.IPTC_Info().LoadFromStandardBuffer(iptc >= 0 ? ifd.GetRawValues(iptc) : QByteArray()) &&
            editors.startsWith("8BIM"))
            params.IPTC_Info().LoadFromStandardBuffer(editors);
        const int xmp = ifd.FindTAG(700);
        // XMP is a packet of bytes, so an entry of another type is ignored. The empty array then
        // replaces the XMP data of an earlier page.
        const bool isBytes =
            xmp >= 0 && (ifd.GetDataType(xmp) == tdByte || ifd.GetDataType(xmp) == tdUndefined);
        params.SetXMP_Info(isBytes ? ifd.ReadRawData(700) : QByteArray());
    }
    params.ImagingAnnot().Clear();
    params.ImagingAnnot().LoadFromStandardBuffer(ifd.ReadRawData(ImagingAnnotTIFFTag));
    // The tag for these objects can be chosen in the global settings, unlike the fixed tags around
    // it.
    params.PixolanAnnot().LoadFromBuffer(ifd.ReadRawData(uint16_t(PXGlobalSettings().ObjectsTIFFTag())));
    params.TIFF_PhotoshopImageResources = ifd.ReadRawData(34377);
    params.SetTIFF_PhotoshopImageSourceData(ifd.ReadRawDataAsStream(37724));
    const QByteArray profile = ifd.ReadRawData(34675);
    if (!profile.isEmpty())
        params.InputICCProfile().LoadFromBuffer(profile);
}

// Copies what ReadTIFFTags found, together with the descriptive tags, to page.Params. Some steps
// depend on earlier ones: the resolution needs the description, and the EXIF block needs the flag
// that the resolution may set.
void TIFFTagsToParams(const TTIFFReaderContext& page, int pageCount) {
    const TPXTIFFIFDReader& ifd = page.MainIFD;
    TIOParams& params = *page.Params;
    auto text = [&](uint16_t tag) { return ifd.ReadString(tag, true); };

    ContainersToParams(ifd, params);

    params.BitsPerSample = page.BitsPerSample;
    params.SamplesPerPixel = page.SamplesPerPixel;
    params.Width = params.OriginalWidth = page.ImageWidth;
    params.Height = params.OriginalHeight = page.ImageHeight;
    params.SetImageCount(pageCount);
    // The old map is freed even if the page has none, so that a palette can't be carried over to a
    // page without one.
    params.FreeColorMap();
    if (!page.ColorMap.empty())
        params.InitColorMap(int(page.ColorMap.size()), page.ColorMap.data());

    params.TIFF_Compression = CompressionParam(page);
    params.TIFF_PhotometInterpret = PhotometricParam(page.PhotometricInterpretation);
    // Tells that the JPEG data holds RGB directly, as JPEG data in TIFF files is often YCbCr
    // instead.
    if (page.Compression == tcJPEG && page.PhotometricInterpretation == tpRGB)
        params.TIFF_JPEGColorSpace = ioJPEG_RGB;
    params.TIFF_BigTIFF = ifd.IsBigTIFF;
    params.TIFF_ByteOrder = ifd.LittleEndian ? ioLittleEndian : ioBigEndian;
    params.SetTIFF_Orientation(page.Orientation);
    params.TIFF_PlanarConf = page.PlanarConfiguration;
    params.TIFF_FillOrder = page.FillOrder;
    params.TIFF_DocumentName = text(269);
    // This relies on the image index and the list of page offsets being in the parameters already.
    params.EXIF_ImageDescription = DescriptionFor(ifd, params);
    params.TIFF_PageName = text(285);
    // One tag holds both the number of the page and the total.
    params.TIFF_PageNumber = ReadInt(ifd, 297, -1, 0);
    params.TIFF_PageCount = ReadInt(ifd, 297, -1, 1);
    params.TIFF_NewSubfileType = ReadInt(ifd, 254, 0);

    params.EXIF_Make = text(271);
    params.EXIF_Model = text(272);
    params.EXIF_Software = page.Software;
    params.EXIF_DateTime = text(306);
    params.EXIF_Artist = text(315);
    params.EXIF_Copyright = text(33432);
    params.EXIF_XPRating = ReadInt(ifd, 18246, -1);
    params.EXIF_XPTitle = ifd.ReadWideString(40091);
    params.EXIF_XPComment = ifd.ReadWideString(40092);
    params.EXIF_XPAuthor = ifd.ReadWideString(40093);
    params.EXIF_XPKeywords = ifd.ReadWideString(40094);
    params.EXIF_XPSubject = ifd.ReadWideString(40095);
    ReadRationals(ifd, 318, params.EXIF_WhitePoint);
    ReadRationals(ifd, 319, params.EXIF_PrimaryChromaticities);
    ReadRationals(ifd, 529, params.EXIF_YCbCrCoefficients);
    ReadRationals(ifd, 532, params.EXIF_ReferenceBlackWhite);
    params.EXIF_YCbCrPositioning = ReadInt(ifd, 531, -1);
    ResolutionToParams(ifd, params);

    ExifTagsToParams(page.ExifIFD, params);
    GPSTagsToParams(page.GpsIFD, params);
    params.EXIF_InteropIndex = page.InteropIFD.ReadString(1, true);
    params.EXIF_InteropVersion = page.InteropIFD.ReadString(2, true);
    // Built last, because ResolutionToParams above can still set EXIF_HasEXIFData. Without that
    // flag or without GetMetaData, the block is emptied.
    params.EXIF_Block = params.GetMetaData && params.EXIF_HasEXIFData
                            ? ExifBlockOfPage(ifd, page.ExifIFD, page.GpsIFD, page.InteropIFD)
                            : QByteArray();
}

}
