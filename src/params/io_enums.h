// The enumerations of the per-image parameters. Files store their ordinals. Enumerations that the global
// settings use too are in foundation/pxxDefs.h.
#pragma once

#include <cstdint>

#include "foundation/pxxDefs.h"
#include "platform/set.h"

namespace pixolan {

// The kinds of metadata that a file can carry.
enum TPXMetaInfoItem : uint8_t {
    pxrAnnotations,
    pxrDicomTags,
    pxrEXIF,
    pxrICC,
    pxrIPTC,
    pxrJPEGMarkers,
    pxrXMP,
    pxrOtherTextMeta,
    pxrOtherResources
};
using TPXMetaInfoItems = TSet<TPXMetaInfoItem, uint16_t>;

enum TPXDpiAction : uint8_t { dpiResetToDefault, dpiCheckValidity };

enum TIOTIFFCompression : uint8_t {
    ioTIFF_UNCOMPRESSED,
    ioTIFF_CCITT1D,
    ioTIFF_G3FAX1D,
    ioTIFF_G3FAX2D,
    ioTIFF_G4FAX,
    ioTIFF_LZW,
    ioTIFF_OLDJPEG,
    ioTIFF_JPEG,
    ioTIFF_PACKBITS,
    ioTIFF_ZIP,
    ioTIFF_DEFLATE,
    ioTIFF_UNKNOWN
};

constexpr bool IsJpegCoding(TIOTIFFCompression coding) {
    return coding == ioTIFF_JPEG || coding == ioTIFF_OLDJPEG;
}
// Whether the coding is for black and white only.
constexpr bool IsFaxCoding(TIOTIFFCompression coding) {
    return coding >= ioTIFF_CCITT1D && coding <= ioTIFF_G4FAX;
}

enum TIOTIFFPhotometInterpret : uint8_t {
    ioTIFF_WHITEISZERO,
    ioTIFF_BLACKISZERO,
    ioTIFF_RGB,
    ioTIFF_RGBPALETTE,
    ioTIFF_TRANSPMASK,
    ioTIFF_CMYK,
    ioTIFF_YCBCR,
    ioTIFF_CIELAB
};

enum TIOByteOrder : uint8_t { ioBigEndian, ioLittleEndian };

enum TIOJPEGColorspace : uint8_t { ioJPEG_RGB, ioJPEG_GRAYLEV, ioJPEG_YCbCr, ioJPEG_CMYK, ioJPEG_YCbCrK };

enum TIOJPEGCromaSubsampling : uint8_t { ioJPEG_MEDIUM, ioJPEG_HIGH, ioJPEG_NONE };

enum TIOJ2000ColorSpace : uint8_t { ioJ2000_GRAYLEV, ioJ2000_RGB, ioJ2000_YCbCr };

enum TIOJ2000ScalableBy : uint8_t { ioJ2000_Rate, ioJ2000_Resolution };

enum TIOPCXCompression : uint8_t { ioPCX_UNCOMPRESSED, ioPCX_RLE };

enum TIOBMPVersion : uint8_t {
    ioBMP_BM,
    ioBMP_BM3,
    ioBMP_BMOS2V1,
    ioBMP_BMOS2V2,
    ioBMP_V3,
    ioBMP_V4,
    ioBMP_V5
};

enum TIOBMPCompression : uint8_t { ioBMP_UNCOMPRESSED, ioBMP_RLE };

enum TIOICOFormat : uint8_t { pxifICO, pxifPNG };

enum TIOPNGFilter : uint8_t {
    ioPNG_FILTER_NONE,
    ioPNG_FILTER_SUB,
    ioPNG_FILTER_PAETH,
    ioPNG_FILTER_UP,
    ioPNG_FILTER_AVG,
    ioPNG_FILTER_ALL
};

// What happens to a frame before the next one is drawn.
enum TPXGIFAction : uint8_t { ioGIF_None, ioGIF_DontRemove, ioGIF_DrawBackground, ioGIF_RestorePrev };

enum TPXDicomCompression : uint8_t {
    pxdcUncompressed_Implicit,
    pxdcUncompressed,
    pxdcUncompressed_BE,
    pxdcRLE,
    pxdcLSJPEG1,
    pxdcLSJPEG2,
    pxdcJPEG,
    pxdcJPEG12Bit,
    pxdcJPEG2000,
    pxdcLosslessJPEG2000,
    pxdcMPEG
};

enum TIOPSCompression : uint8_t { ioPS_RLE, ioPS_G4FAX, ioPS_G3FAX2D, ioPS_JPEG };

enum TIOPDFCompression : uint8_t {
    ioPDF_UNCOMPRESSED,
    ioPDF_RLE,
    ioPDF_G4FAX,
    ioPDF_G3FAX2D,
    ioPDF_JPEG,
    ioPDF_LZW
};

enum TIOPDFPaperSize : uint8_t {
    pxpA0,
    pxpA1,
    pxpA2,
    pxpA3,
    pxpA4,
    pxpA5,
    pxpA6,
    pxpB5,
    pxpLetter,
    pxpLegal,
    pxpLedger,
    pxpTabloid,
    pxpAuto,
    pxpUnknown
};

enum TPXPageLayout : uint8_t { pxlPortrait, pxlLandscape };

enum TIOPDFImageOption : uint8_t { pxpioShrinkOnly, pxpioCentered };
using TIOPDFImageOptions = TSet<TIOPDFImageOption, uint8_t>;

enum TPXRAWHighlight : uint8_t {
    pxRAWHighlightClip,
    pxRAWHighlightUnclip,
    pxRAWHighlightBlend,
    pxRAWHighlightRebuild1,
    pxRAWHighlightRebuild2,
    pxRAWHighlightRebuild3,
    pxRAWHighlightRebuild4,
    pxRAWHighlightRebuild5,
    pxRAWHighlightRebuild6,
    pxRAWHighlightRebuild7
};

enum TPXRAWOutputColorSpace : uint8_t { pxrcsRAW, pxrcsSRGB, pxrcsADOBE, pxrcsWIDE, pxrcsPROPHOTO, pxrcsXYZ };

enum TIOBMPRAWChannelOrder : uint8_t { coRGB, coBGR };
enum TIOBMPRAWPlanes : uint8_t { plInterleaved, plPlanar };
enum TIOBMPRAWDataFormat : uint8_t { dfBinary, dfTextDecimal, dfTextHex };

}
