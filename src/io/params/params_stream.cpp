// The stream format of the parameters, which is also stored in lists of images. Numbers are little-endian;
// texts and blobs follow their 32-bit length. Values that were added later give the version that introduced
// them.
#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/dicom_tags.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/pixolan_annot.h"
#include "codecs/guard.h"
#include "codecs/repeated_texts.h"
#include "foundation/containers/dictionary.h"
#include "io/params/params_form.h"
#include "io/params/params_tag_block.h"
#include "params/io_params.h"
#include "platform/files/files.h"

namespace pixolan {

// The 15 bytes are written behind their 32-bit length, and LoadFromStream compares both. A changed
// text would make the check refuse records that were stored before.
static constexpr QByteArrayView Magic = "PXIOPARAMSMAGIC";
// Stored in the dictionary, because older programs couldn't skip a new value in the record
static constexpr const char* LoopCountKey = "GIF_LoopCount";

// Removes the passwords of documents, which plug-ins get through the dictionary.
static void RemovePasswords(TPXDictionaryValue& value);
// The function calls itself through the overload for values, so dictionaries inside dictionaries
// and lists are cleaned too. A key such as "UserPassword" matches in any case and goes with
// everything below it.
static void RemovePasswords(TPXDictionary& dictionary) {
    QStringList keys;
    // The keys are collected first, because erasing entries while ForEach walks the dictionary
    // would change it under the walk.
    dictionary.ForEach([&](const QString& key, const TPXDictionaryValue&) { keys << key; });
    for (const QString& key : keys)
        if (key.contains("password", Qt::CaseInsensitive))
            dictionary.Erase(key);
        else
            RemovePasswords(*dictionary.Find(key));
}

// A value that is neither a dictionary nor a list has no keys, so nothing happens to it and the
// recursion ends.
static void RemovePasswords(TPXDictionaryValue& value) {
    if (TPXDictionary* dictionary = value.AsDictionary())
        RemovePasswords(*dictionary);
    else if (TPXDictionaryList* list = value.AsList())
        for (TPXDictionaryValue& item : *list)
            RemovePasswords(item);
}

// The record, from the first value to the last.
class TIOParamsRecord {
public:
    // Keeps references to both arguments, which must outlive the record.
    TIOParamsRecord(TIOParams& params, TIOParamsForm& form) : p(params), form(form) {}

    // The order of these calls is the stream format, for both directions. The version goes first:
    // writing stores CurrentVersion, while reading replaces it with the number from the stream, on
    // which the later version tests rely. A new value needs a higher version number, or the reader
    // of an older record would take the bytes of the next value for it.
    void Exchange() {
        form(form.Version);
        DictionaryAndTags();
        General();
        TIFF();
        GIF();
        JPEG();
        SmallFormats();
        DICOM();
        PSDAndTGA();
        Documents();
        Profiles();
        RAW();
        Rest();
    }

private:
    void DictionaryAndTags();
    void General();
    void ColorMap();
    void TIFF();
    void ImageSourceData();
    void GIF();
    void JPEG();
    void SmallFormats();
    void DICOM();
    void PSDAndTGA();
    void FrameDelay(int countFrom, int& count, double& delay);
    void Documents();
    void Profiles();
    void RAW();
    void Rest();

    TIOParams& p;
    TIOParamsForm& form;
};

// When writing, the dictionary's text and the tag block are built first and then stored. When
// reading, both are taken from the stream before either is applied, since they lie next to each
// other in it.
void TIOParamsRecord::DictionaryAndTags() {
    QString json;
    QByteArray tags;
    if (!form.IsReading) {
        TPXDictionary stored = p.Dict();
        RemovePasswords(stored);
        // A count of 0 isn't stored. Reading uses 0 for a missing key, so the value comes back the
        // same.
        if (p.GIF_LoopCount != 0)
            stored.Insert(LoopCountKey, p.GIF_LoopCount);
        json = stored.Dump(pxplJSON);
        tags = BuildTagBlock(p);
    }
    // A stream older than the given version leaves the text or the block empty. A stream of
    // version 45, for example, gives tags but no dictionary.
    form.From(51, json);
    form.From(43, tags);
    if (!form.IsReading)
        return;
    // An empty block leaves the tag fields as they are; a damaged one ends the reading with an
    // exception.
    if (!tags.isEmpty() && !ReadTagBlock(tags, p))
        form.Refuse();
    p.fDict->Clear();
    p.fDict->Parse(json);
    // The loop count moves from the dictionary to its field, and the key is removed so that the
    // count isn't held in two places.
    p.GIF_LoopCount = p.fDict->GetInteger(LoopCountKey, 0);
    p.fDict->Erase(LoopCountKey);
    // Must follow ReadTagBlock, which sets the XMP data. The flag becomes true when there is such
    // data but the record had no dictionary text.
    p.fXMPWaits = json.isEmpty() && !p.fXMPInfo.isEmpty();
}

// The versions needn't ascend from line to line, as a value stays at its place in the record
// whatever version added it. A stream of version 30 has the values from 25 here, but not those
// from 38, 44, 80 or 100.
void TIOParamsRecord::General() {
    // Older reads a value in its former type and converts it. It can't run while writing, because
    // the version is then CurrentVersion, and this holds for the other uses of Older too.
    form.Version >= 13200 ? form(p.Filename) : form.Older<QByteArray>(p.Filename);
    form.Version >= 2 ? form(p.FileType) : form.Older<uint8_t>(p.FileType);
    form(p.BitsPerSample, p.SamplesPerPixel, p.Width, p.Height);
    form.From(100, p.LoadToWidth, p.LoadToHeight, p.AutoScaleImport);
    form(p.fDpiX, p.fDpiY);
    ColorMap();
    form.From(25, p.fIndexes.Image, p.fCounts.Image, p.fGetThumbnail);
    form.From(80, p.GetMetaData);
    form.From(38, p.fEnableAdjustOrientation);
    form.From(44, p.IsResource);
}

// The count stands before the colours. When writing, it must equal the length of fColorMap,
// because the loop stores the vector while the reader trusts the count.
void TIOParamsRecord::ColorMap() {
    int count = p.ColorMapCount();
    form(count);
    if (form.IsReading) {
        // The count is checked against the rest of the stream before memory is taken for it. The
        // product is computed in 64 bits, so a huge count can't overflow and pass. A negative
        // count passes, and gives an empty map below.
        if (count * int64_t(sizeof(TRGB)) > BytesLeft(form.Stream))
            form.Refuse();
        p.fColorMap.assign(size_t(std::max(count, 0)), {});
    }
    // One loop serves both directions, since reading has already given the vector its length.
    for (TRGB& color : p.fColorMap)
        form(color);
}

void TIOParamsRecord::TIFF() {
    form(Choice(p.TIFF_Compression, ioTIFF_UNKNOWN), p.fIndexes.TIFF,
         Choice(p.TIFF_PhotometInterpret, ioTIFF_CIELAB), p.TIFF_PlanarConf);
    form.From(47, p.TIFF_NewSubfileType);
    // A local copy takes the value from the stream, so that the description from the tag block
    // isn't overwritten before the two are weighed against each other below.
    QByteArray description = p.TIFF_ImageDescription();
    form(p.TIFF_XPos, p.TIFF_YPos, p.TIFF_DocumentName, description, p.TIFF_PageName, p.TIFF_PageNumber,
         p.TIFF_PageCount);
    // The tags read before have the same description. In older streams, a page without EXIF data has it only
    // here.
    if (form.Version < 43 || p.TIFF_ImageDescription().isEmpty())
        p.TIFF_ImageDescription() = description;
    form.From(4, p.fCounts.TIFF);
    form.From(6, p.fTIFFOrientation);
    form.From(10, p.TIFF_JPEGQuality);
    form.From(16, Choice(p.TIFF_JPEGColorSpace, ioJPEG_YCbCrK));
    form.From(26, p.TIFF_FillOrder);
    form.From(30, p.TIFF_ZIPCompression);
    form.From(31, p.TIFF_SubIndex);
    form.From(32, Choice(p.TIFF_ByteOrder, ioLittleEndian));
    form.From(40, p.TIFF_GetTile);
    form.From(46, p.TIFF_StripCount);
    form.From(51, p.TIFF_BigTIFF);
    form.From(90, p.TIFF_Normalize32fImages);
    form.From(50, p.TIFF_PhotoshopImageResources);
    if (form.Version >= 50)
        ImageSourceData();
}

// This data holds the layers of the picture, and may be too large for the memory.
void TIOParamsRecord::ImageSourceData() {
    // The data is stored as a 32-bit length and its bytes. Missing data has the length 0, which is
    // read back as a null pointer.
    std::unique_ptr<TStream>& data = p.fPhotoshopImageSourceData;
    // A length above 2,147,483,647 doesn't fit into the 32-bit number, so writing stops before a
    // wrong length is stored.
    if (data && data->Size() > INT32_MAX && !form.IsReading)
        throw EPXException(FormatPXError(pxerWrite));
    int size = data ? int(data->Size()) : 0;
    form(size);
    if (!form.IsReading) {
        if (data)
            form.Stream.CopyFrom(*data);
        return;
    }
    // The former data goes before the checks, so that a refused stream doesn't leave the layers of
    // another picture here.
    data.reset();
    if (size < 0 || size > BytesLeft(form.Stream))
        form.Refuse();
    if (size == 0)
        return;
    // Data of up to 1,048,575 bytes stays in memory. From 1,048,576 bytes on, it goes to a
    // temporary file.
    if (size < 1 << 20) {
        data = std::make_unique<TMemoryStream>();
    } else {
        auto file = std::make_unique<TTemporaryFile>(QString(), "TREA");
        // Removes the file's name at once, while the data stays reachable through the open stream
        // that is kept.
        file->Unlink();
        data = std::move(file);
    }
    data->CopyFrom(form.Stream, size);
    // Copying leaves the position behind the last byte, so the stream is rewound for its next
    // reader.
    data->SetPosition(0);
}

void TIOParamsRecord::GIF() {
    form(p.GIF_Version, p.fIndexes.GIF, p.GIF_XPos, p.GIF_YPos, p.GIF_DelayTime, p.GIF_FlagTranspColor,
         p.GIF_TranspColor, p.GIF_Interlaced, p.GIF_WinWidth, p.GIF_WinHeight, p.GIF_Background, p.GIF_Ratio);
    form.From(4, p.fCounts.GIF);
    form.From(9, p.GIF_Comments);
    // The three bits of a file are kept as they are.
    form.From(12, Choice(p.GIF_Action, TPXGIFAction(7)));
    form.From(49, p.GIF_RAWLoad);
}

// A stream of version 10, for example, has the scale (1), the markers (4), the original size (7)
// and the first J2000 values (8), but nothing from 20, 39 or 83. Its J2000 values therefore follow
// the original size directly.
void TIOParamsRecord::JPEG() {
    form(Choice(p.JPEG_ColorSpace, ioJPEG_YCbCrK), p.JPEG_Quality, Choice(p.JPEG_DCTMethod, ioJPEG_FLOAT),
         p.JPEG_OptimalHuffman, p.JPEG_Smooth, p.JPEG_Progressive);
    form.From(1, Choice(p.JPEG_Scale, ioJPEG_EIGHTH));
    form.From(4, p.JPEG_MarkerList());
    form.From(7, p.OriginalWidth, p.OriginalHeight);
    form.From(20, p.JPEG_EnableAdjustOrientation, p.fJPEGGetExifThumbnail);
    form.From(39, Choice(p.JPEG_CromaSubsampling, ioJPEG_NONE));
    form.From(8, Choice(p.J2000_ColorSpace, ioJ2000_YCbCr), p.J2000_Rate,
              Choice(p.J2000_ScalableBy, ioJ2000_Resolution));
    form.From(83, p.J2000_SubSamplingH, p.J2000_SubSamplingV, p.J2000_Reduce, p.J2000_Quality);
}

// PCX, BMP, icons, cursors, PNG
void TIOParamsRecord::SmallFormats() {
    // Records of version 0 have two 32-bit numbers here instead of the values that the line before
    // each call reads. These 8 bytes are skipped and the fields set to 0. For any version, just
    // one of the two lines moves the stream.
    auto skipFirstForm = [this](std::initializer_list<int*> values) {
        if (form.Version >= 1)
            return;
        form.Skip(2 * sizeof(int32_t));
        for (int* value : values)
            *value = 0;
    };
    form(p.PCX_Version, Choice(p.PCX_Compression, ioPCX_RLE), Choice(p.BMP_Version, ioBMP_V5),
         Choice(p.BMP_Compression, ioBMP_RLE));
    form.From(28, p.BMP_HandleTransparency);
    form.From(1, p.fIndexes.ICO);
    skipFirstForm({&p.fIndexes.ICO});
    form.From(3, p.ICO_Background);
    // The arrays are stored as they lie in memory, 384 bytes together. Another element type or
    // length would move all values behind them and make stored records unreadable.
    static_assert(sizeof p.ICO_Sizes == 256 && sizeof p.ICO_BitCount == 128);
    form.From(11, p.ICO_Sizes, p.ICO_BitCount);
    form.From(87, Choice(p.ICO_Format, pxifPNG));
    form.From(1, p.fIndexes.CUR, p.CUR_XHotSpot, p.CUR_YHotSpot);
    skipFirstForm({&p.fIndexes.CUR, &p.CUR_XHotSpot, &p.CUR_YHotSpot});
    form.From(3, p.CUR_Background);
    form(p.PNG_Interlaced, p.PNG_Background, Choice(p.PNG_Filter, ioPNG_FILTER_ALL), p.PNG_Compression);
    form.From(23, p.PNG_TextKeys, p.PNG_TextValues);
}

void TIOParamsRecord::DICOM() {
    if (form.Version >= 37)
        form(p.DICOM_Tags());
    form.From(48, p.DICOM_WindowCenterOffset, Choice(p.DICOM_Range, pxdrSetBlackWhite));
    // This comes after the tags have been read, so the comparison below is with the compression
    // that they give. When writing, or with a stream older than 50, the copy stays equal and the
    // tags aren't touched.
    TPXDicomCompression compression = p.DICOM_Compression();
    form.From(50, Choice(compression, pxdcMPEG), p.DICOM_JPEGQuality, p.DICOM_J2000Rate);
    // The tags may name a transfer syntax that has no value here, and must keep it.
    if (compression != p.DICOM_Compression())
        p.SetDICOM_Compression(compression);
    form.From(52, p.DICOM_RescaleIntercept, p.DICOM_RescaleSlope);
    form.From(62, p.DICOM_WindowCenter, p.DICOM_WindowWidth);
    form.From(91, p.DICOM_ContainsImage);
}

void TIOParamsRecord::PSDAndTGA() {
    form.From(27, p.PSD_LoadLayers);
    form.From(34, p.PSD_ReplaceLayers);
    form.From(36, p.PSD_HasPremultipliedAlpha);
    form.From(51, p.PSD_LargeDocumentFormat, p.PSD_SelectLayer);
    form.From(76, p.PSD_HasMergedImage);
    form.From(41, p.fImageQuality, p.Lossless);
    form.From(3, p.TGA_XPos, p.TGA_YPos, p.TGA_Compressed, p.TGA_Descriptor, p.TGA_Author, p.TGA_Date,
              p.TGA_ImageName, p.TGA_Background, p.TGA_AspectRatio, p.TGA_Gamma, p.TGA_GrayLevel);
    form.From(4, p.IPTC_Info());
    // Just the versions from 5 to 13199 have these comments. They are read from such streams but
    // no longer written.
    if (form.Version < 13200)
        form.From(5, p.PXM_Comments);
    FrameDelay(6, p.fCounts.AVI, p.AVI_FrameDelayTime);
}

// Reads or writes a frame count and the delay between frames. Before version 45 the delay was an
// integer, so a stored 40 becomes 40.0. A stream older than `countFrom` has neither value, and
// both keep what they had.
void TIOParamsRecord::FrameDelay(int countFrom, int& count, double& delay) {
    if (form.Version < countFrom)
        return;
    form(count);
    form.Version >= 45 ? form(delay) : form.Older<int>(delay);
}

void TIOParamsRecord::Documents() {
    // The values of version 14 are split over two calls, because the page margin, added in version
    // 76, lies between them.
    form.From(14, p.PS_PaperWidth, p.PS_PaperHeight, Choice(p.PS_Compression, ioPS_JPEG), p.PS_Title,
              p.PDF_PaperWidth, p.PDF_PaperHeight);
    form.From(76, p.PDF_PageMargin);
    form.From(14, Choice(p.PDF_Compression, ioPDF_LZW));
    if (form.Version >= 15)
        for (QString* text :
             {&p.PDF_Title, &p.PDF_Author, &p.PDF_Subject, &p.PDF_Keywords, &p.PDF_Creator, &p.PDF_Producer})
            form.Version >= 101 ? form(*text) : form.Older<QByteArray>(*text);
    form.From(101, p.PDF_CreateDate, p.PDF_ModifyDate);
    // These versions hold a 32-bit number here that has no field. Without the skip, the
    // annotations would be read 4 bytes too early.
    if (form.Version >= 18 && form.Version <= 114)
        form.Skip(sizeof(int32_t));
    form.From(51, p.PixolanAnnot());
}

// An empty profile stands for none. A profile that has been applied no longer describes the pixels.
void TIOParamsRecord::Profiles() {
    // Stores a profile as a blob. Reading replaces the former profile even when the blob is empty,
    // so none survives from an earlier picture. A stream older than `from` leaves it alone.
    auto exchange = [this](int from, std::unique_ptr<TPXICC>& profile) {
        if (form.Version < from)
            return;
        QByteArray bytes = profile && !profile->IsApplied() ? profile->Raw() : QByteArray();
        form(bytes);
        if (!form.IsReading)
            return;
        profile = bytes.isEmpty() ? nullptr : std::make_unique<TPXICC>();
        if (profile)
            profile->LoadFromBuffer(bytes);
    };
    exchange(17, p.fInputICCProfile);
    exchange(17, p.fOutputICCProfile);
    exchange(33, p.fDefaultICCProfile);
}

void TIOParamsRecord::RAW() {
    form.From(18, p.RAW_HalfSize, p.RAW_Gamma);
    form.From(76, p.RAW_GammaToeSlope);
    form.From(18, p.RAW_Bright);
    form.From(76, p.RAW_AutoBright, Choice(p.RAW_Highlight, pxRAWHighlightRebuild7));
    form.From(18, p.RAW_RedScale, p.RAW_BlueScale);
    form.From(76, Choice(p.RAW_Interpolation, pxRAWInterpolationDCB));
    form.From(18, p.RAW_QuickInterpolate, p.RAW_UseAutoWB, p.RAW_UseCameraWB, p.RAW_FourColorRGB);
    form.From(80, Choice(p.RAW_OutputColorSpace, pxrcsXYZ), p.RAW_GetEmbeddedJpeg);
    // The multipliers are reached through a getter and a setter, so each passes through a local
    // variable. With a stream older than 80 it is set back to its own value.
    for (int channel = 0; channel < 4; ++channel) {
        double multiplier = p.RAW_UserWhiteBalance(channel);
        form.From(80, multiplier);
        p.SetRAW_UserWhiteBalance(channel, multiplier);
    }
    form.From(91, p.RAW_EmbeddedJpegMinWidth, p.RAW_EmbeddedJpegMinHeight,
              Choice(p.RAW_EmbeddedJpegLoading, pxrlWIC));
    form.From(18, p.RAW_Camera, p.RAW_GetExifThumbnail);
    form.From(22, p.RAW_AutoAdjustColors);
    // The extra parameters occur in the versions from 35 to 13199 and are no longer written.
    if (form.Version < 13200)
        form.From(35, p.RAW_ExtraParams);
    form.From(103, p.RAW_FallbackToEmbeddedJpeg);
}

// Videos, raw pixels, the layers file, SVG, the system's decoders
void TIOParamsRecord::Rest() {
    FrameDelay(21, p.fCounts.MediaFile, p.MEDIAFILE_FrameDelayTime);
    form.From(23, Choice(p.BMPRAW_ChannelOrder, coBGR), Choice(p.BMPRAW_Planes, plPlanar), p.BMPRAW_RowAlign,
              p.BMPRAW_HeaderSize);
    form.From(42, Choice(p.BMPRAW_DataFormat, dfTextHex));
    form.From(70, p.QZN_Compression, p.QZN_Description, p.fLayerCount, p.fLayersVersion, p.QZN_GetThumbnail);
    form.From(81, p.QZN_StoreBackground);
    form.From(13100, p.QZN_SaveAsVersion);
    form.From(70, p.SVG_ImageCompression);
    form.From(82, p.WIC_CodecInfo.Name, p.WIC_CodecInfo.Author, p.WIC_CodecInfo.Version);
}

// The magic string is written in every case. Whoever reads the record without checking it must
// have moved the stream behind it first.
void TIOParams::SaveToStream(TStream& stream) {
    RepeatTexts(*this); // the reader can't know which of them have changed
    StreamWriteAnsiString(stream, Magic.toByteArray());
    TIOParamsForm form(stream, TIOParamsForm::Writing);
    TIOParamsRecord(*this, form).Exchange();
}

// Without the check, the stream must already stand at the version number. With it, the length must
// be 15 before any text is read, so the first bytes of an image file aren't taken for the length
// of a huge text. A record refused later leaves the fields read until then with their new values.
void TIOParams::LoadFromStream(TStream& stream, bool checkMagicString) {
    int32_t length = 0;
    if (checkMagicString &&
        !(stream.TryReadValue(length) && length == Magic.size() && stream.ReadBytes(length) == Magic))
        throw EPXException("Invalid TIOParams stream. Do not use TIOParams.LoadFromStream or LoadFromFile to "
                           "load parameters from image files");
    fTextsOfFile.reset();
    TIOParamsForm form(stream, TIOParamsForm::Reading);
    TIOParamsRecord(*this, form).Exchange();
    TakeTextsOfFile();
}

// The whole record is built in memory before the file is touched. If SaveToStream throws, for
// example because the layer data is too large, the existing file stays as it was.
void TIOParams::SaveToFile(const QString& fileName) {
    TMemoryStream record;
    SaveToStream(record);
    TFileReplacement file(fileName);
    file.Stream().WriteBytes(record.Bytes());
    file.Commit();
}

void TIOParams::LoadFromFile(const QString& fileName, bool checkMagicString) {
    TFileStream file(fileName, fmOpenRead);
    LoadFromStream(file, checkMagicString);
}

}
