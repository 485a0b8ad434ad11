// How a file holds its picture. Readers set these fields and writers obey them, so that a file keeps its form
// when it is saved back. Values that only a reader has set don't apply to other pictures: TIOParams knows
// which values the caller has set.
#pragma once

#include <array>
#include <tuple>

#include <QByteArray>

#include "params/io_enums.h"
#include "platform/geometry.h"

namespace pixolan {

// How the pixels are coded. The pages of a list may share it.
struct TIOPixelCoding {
    int BitsPerSample = 8;
    int SamplesPerPixel = 3;
    TIOJPEGColorspace JPEG_ColorSpace = ioJPEG_YCbCr;
    TIOJ2000ColorSpace J2000_ColorSpace = ioJ2000_RGB;
    TIOTIFFPhotometInterpret TIFF_PhotometInterpret = ioTIFF_RGB;
    TIOJPEGColorspace TIFF_JPEGColorSpace = ioJPEG_YCbCr;
    bool TGA_GrayLevel = false;

    TIOTIFFCompression TIFF_Compression = ioTIFF_UNCOMPRESSED;
    int TIFF_PlanarConf = 1;
    int TIFF_FillOrder = 1;
    int PCX_Version = 5;
    TIOPCXCompression PCX_Compression = ioPCX_RLE;
    TIOBMPVersion BMP_Version = ioBMP_BM3;
    TIOBMPCompression BMP_Compression = ioBMP_UNCOMPRESSED;
    bool BMP_HandleTransparency = false;
    TIOICOFormat ICO_Format = pxifICO;
    bool TGA_Compressed = true;
    int QZN_Compression = -1;

    bool JPEG_Progressive = false;
    bool GIF_Interlaced = false;
    bool PNG_Interlaced = false;

    // The fields that determine the colours. TIFF_Compression is one of them, as JPEG and the fax codings
    // have colours of their own.
    auto ColorFields() {
        return std::tie(BitsPerSample, SamplesPerPixel, JPEG_ColorSpace, J2000_ColorSpace,
                        TIFF_PhotometInterpret, TIFF_JPEGColorSpace, TGA_GrayLevel, TIFF_Compression);
    }
    auto CodingFields() {
        return std::tuple_cat(ColorFields(),
                              std::tie(TIFF_PlanarConf, TIFF_FillOrder, PCX_Version, PCX_Compression,
                                       BMP_Version, BMP_Compression, BMP_HandleTransparency, ICO_Format,
                                       TGA_Compressed, QZN_Compression, JPEG_Progressive, GIF_Interlaced,
                                       PNG_Interlaced));
    }
};

struct TIOPDFPaper {
    int PDF_PaperWidth = 595; // points
    int PDF_PaperHeight = 842;

    // Ledger and Tabloid are one sheet in two orientations; both count as portrait and are never turned.
    TPXPageLayout PDF_PaperLayout() const;
    void SetPDF_PaperLayout(TPXPageLayout layout);
    TIOPDFPaperSize PDF_PaperSize() const;
    void SetPDF_PaperSize(TIOPDFPaperSize size);
};

// The coding, and the place of the picture in its file: among other pages, on a larger screen or on paper.
struct TIOFileForm : TIOPixelCoding, TIOPDFPaper {
    static constexpr int MostIconImages = 32;

    int TIFF_NewSubfileType = 0;
    int TIFF_XPos = 0;
    int TIFF_YPos = 0;
    int TIFF_PageNumber = -1;
    int TIFF_PageCount = -1;
    TIOByteOrder TIFF_ByteOrder = ioLittleEndian;
    bool TIFF_BigTIFF = false;

    QByteArray GIF_Version = "GIF89a";
    int GIF_XPos = 0; // place of the frame on the logical screen
    int GIF_YPos = 0;
    int GIF_DelayTime = 0; // hundredths of a second
    int GIF_LoopCount = 0; // how often the animation repeats; 0 for ever, -1 not at all
    bool GIF_FlagTranspColor = false;
    TRGB GIF_TranspColor = {};
    int GIF_WinWidth = 0; // size of the logical screen
    int GIF_WinHeight = 0;
    TRGB GIF_Background = {};
    int GIF_Ratio = 0;
    TPXGIFAction GIF_Action = ioGIF_DrawBackground;

    std::array<TSize, MostIconImages> ICO_Sizes = {}; // of the images in the icon; 0 x 0 if unused
    std::array<int, MostIconImages> ICO_BitCount = {8};
    int CUR_XHotSpot = 0;
    int CUR_YHotSpot = 0;

    TRGB PNG_Background = {};
    bool DICOM_ContainsImage = true;
    bool PSD_HasMergedImage = true;
    int TGA_XPos = 0;
    int TGA_YPos = 0;
    double TGA_Date = 0; // days since 1899-12-30; a reset takes the present time
    TRGB TGA_Background = {};
    double TGA_AspectRatio = 1.0;
    double TGA_Gamma = 2.2;

    auto PlaceFields() {
        return std::tie(TIFF_NewSubfileType, TIFF_XPos, TIFF_YPos, TIFF_PageNumber, TIFF_PageCount,
                        TIFF_ByteOrder, TIFF_BigTIFF, GIF_Version, GIF_XPos, GIF_YPos, GIF_DelayTime,
                        GIF_LoopCount, GIF_FlagTranspColor, GIF_TranspColor, GIF_WinWidth, GIF_WinHeight,
                        GIF_Background, GIF_Ratio, GIF_Action, ICO_Sizes, ICO_BitCount, CUR_XHotSpot,
                        CUR_YHotSpot, PNG_Background, DICOM_ContainsImage, PSD_HasMergedImage, TGA_XPos,
                        TGA_YPos, TGA_Date, TGA_Background, TGA_AspectRatio, TGA_Gamma, PDF_PaperWidth,
                        PDF_PaperHeight);
    }
    auto Fields() { return std::tuple_cat(CodingFields(), PlaceFields()); }
};

}
