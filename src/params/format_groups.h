// The parameters of single file formats, as plain values with their defaults. TIOParams derives from these
// structs and from those of file_form.h. Values whose setters change others too are members of TIOParams
// itself.
#pragma once

#include <array>

#include <QByteArray>
#include <QByteArrayList>
#include <QString>
#include <QStringList>

#include "foundation/definitions/records.h"
#include "params/io_enums.h"

namespace pixolan {

struct TIOTIFFGroup {
    int TIFF_SubIndex = -1; // sub-image of the page to read, -1 the page itself
    int TIFF_GetTile = -1;  // tile to read alone, -1 the whole image
    QByteArray TIFF_DocumentName;
    QByteArray TIFF_PageName;
    bool TIFF_EnableAdjustOrientation = false;
    int TIFF_JPEGQuality = 80;
    int TIFF_ZIPCompression = 1; // 0 fastest, 1 default, 2 smallest
    int TIFF_StripCount = 0;     // 0 lets the writer choose
    QByteArray TIFF_PhotoshopImageResources;
    bool TIFF_Normalize32fImages = true;
};

struct TIOGIFGroup {
    QStringList GIF_Comments;
    bool GIF_RAWLoad = false;
};

struct TIOJPEGGroup {
    int JPEG_Quality = 80; // 1 to 100
    TIOJPEGDctMethod JPEG_DCTMethod = ioJPEG_ISLOW;
    TIOJPEGCromaSubsampling JPEG_CromaSubsampling = ioJPEG_HIGH;
    bool JPEG_OptimalHuffman = false;
    int JPEG_Smooth = 0;
    TIOJPEGScale JPEG_Scale = ioJPEG_FULLSIZE;
    int JPEG_Scale_Used = 1; // the divisor that the reader applied
    bool JPEG_EnableAdjustOrientation = false;
};

struct TIOJ2000Group {
    double J2000_Rate = 0.95;
    TIOJ2000ScalableBy J2000_ScalableBy = ioJ2000_Rate;
    int J2000_SubSamplingH = 1;
    int J2000_SubSamplingV = 1;
    int J2000_Reduce = 0; // halvings while reading, -1 automatic
    double J2000_Quality = 100.0;
    QByteArrayList J2000_XmlBoxes; // metadata of other programs, as it is in the file
};

struct TIOIconGroup {
    TRGB ICO_Background = {255, 255, 255};
    TRGB CUR_Background = {255, 255, 255};
};

struct TIOPNGGroup {
    TIOPNGFilter PNG_Filter = ioPNG_FILTER_NONE;
    int PNG_Compression = 5;  // 0 to 9
    QStringList PNG_TextKeys; // PNG_TextValues has their texts at the same indexes
    QStringList PNG_TextValues;
    QStringList PNG_Chunks;
    // As in the file if the resolution is too low for paper, as in maps; otherwise 0
    TDPoint PNG_PixelsPerMetre;
};

struct TIODICOMGroup {
    double DICOM_WindowCenterOffset = 0;
    TPXDicomRange DICOM_Range = pxdrAdjust; // to keep measured values, also set NativePixelFormat
    double DICOM_RescaleIntercept = 0;
    double DICOM_RescaleSlope = 1.0;
    double DICOM_WindowCenter = 0;
    double DICOM_WindowWidth = 0;
    bool DICOM_RangeAdjusted = false;
    int DICOM_JPEGQuality = 80;
    double DICOM_J2000Rate = 0.07;
};

struct TIOPSDGroup {
    bool PSD_LoadLayers = false;
    bool PSD_ReplaceLayers = true;
    bool PSD_HasPremultipliedAlpha = false;
    bool PSD_LargeDocumentFormat = false;
    QByteArray PSD_SelectLayer;
};

struct TIOTGAGroup {
    QByteArray TGA_Descriptor;
    QByteArray TGA_Author;
    QByteArray TGA_ImageName;
};

struct TIOPXMGroup {
    QStringList PXM_Comments;
};

struct TIOPSGroup {
    int PS_PaperWidth = 595; // points
    int PS_PaperHeight = 842;
    TIOPSCompression PS_Compression = ioPS_G4FAX;
    QByteArray PS_Title = "No Title";

    // The standard size with exactly these dimensions, or pxpUnknown. Setting pxpAuto or pxpUnknown does
    // nothing.
    TIOPDFPaperSize PS_PaperSize() const;
    void SetPS_PaperSize(TIOPDFPaperSize size);
};

// Converts a date such as "D:20200229130509+01'00'" to days since 1899-12-30 on the writer's clock.
// Everything after the year may be missing. Returns 0 for other text.
double PDFDateToDateTime(const QString& text);

struct TIOPDFGroup {
    int PDF_PageMargin = 0;
    TIOPDFImageOptions PDF_ImageOptions;
    TIOPDFCompression PDF_Compression = ioPDF_G4FAX;
    QString PDF_Title;
    QString PDF_Author;
    QString PDF_Subject;
    QString PDF_Keywords;
    QString PDF_Creator;
    QString PDF_Producer;
    QString PDF_CreateDate;
    QString PDF_ModifyDate;
    QString PDF_FileVersion;

    // Days since 1899-12-30; 0 if the text is no PDF date.
    double PDF_CreateDate2() const;
    double PDF_ModifyDate2() const;
};

struct TIORAWGroup {
    bool RAW_HalfSize = false;
    double RAW_Gamma = 2.222;
    double RAW_GammaToeSlope = 4.5;
    double RAW_Bright = 1.0;
    bool RAW_AutoBright = true;
    TPXRAWHighlight RAW_Highlight = pxRAWHighlightClip;
    double RAW_RedScale = 1.0;
    double RAW_BlueScale = 1.0;
    bool RAW_QuickInterpolate = true;
    TPXRAWInterpolation RAW_Interpolation = pxRAWInterpolationPPG;
    bool RAW_UseAutoWB = false;
    bool RAW_UseCameraWB = false;
    bool RAW_FourColorRGB = false;
    TPXRAWOutputColorSpace RAW_OutputColorSpace = pxrcsSRGB;
    bool RAW_GetEmbeddedJpeg = false;
    TPXRAWEmbeddedJpegLoading RAW_EmbeddedJpegLoading = pxrlDefault;
    int RAW_EmbeddedJpegMinWidth = 800;
    int RAW_EmbeddedJpegMinHeight = 800;
    QByteArray RAW_Camera;
    bool RAW_GetExifThumbnail = false;
    bool RAW_AutoAdjustColors = false;
    QByteArray RAW_ExtraParams;
    bool RAW_FallbackToEmbeddedJpeg = true;

    // The multipliers 0 to 3. Other indexes read as 0 and are ignored when set.
    double RAW_UserWhiteBalance(int index) const;
    void SetRAW_UserWhiteBalance(int index, double value);

private:
    std::array<double, 4> fUserWhiteBalance = {};
};

struct TIOBMPRAWGroup {
    TIOBMPRAWChannelOrder BMPRAW_ChannelOrder = coRGB;
    TIOBMPRAWPlanes BMPRAW_Planes = plInterleaved;
    int BMPRAW_RowAlign = 8; // bits
    int BMPRAW_HeaderSize = 0;
    TIOBMPRAWDataFormat BMPRAW_DataFormat = dfBinary;
};

struct TIOQZNGroup {
    QString QZN_Description;
    int QZN_SaveAsVersion = -1;
    bool QZN_GetThumbnail = false;
    bool QZN_StoreBackground = true;
};

struct TIOSVGGroup {
    TIOFileType SVG_ImageCompression = ioPNG;
    QString SVG_Title;
    int SVG_TagCount = 0;
};

struct TIOWICGroup {
    TPXWicCodecInfo WIC_CodecInfo;
};

}
