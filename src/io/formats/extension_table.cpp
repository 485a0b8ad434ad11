// The file types that saving goes by.
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"

namespace pixolan {

struct TExtensions {
    const char* Extensions;
    TIOFileType FileType;
};

static constexpr TExtensions ExtensionTable[] = {
    {"JPEG;JPG;JPE;JIF;JFIF", ioJPEG},
    {"JP2", ioJP2},
    {"J2K;JPC;J2C", ioJ2K},
    {"PCX", ioPCX},
    {"DCX", ioDCX},
    {"GIF", ioGIF},
    {"TIFF;TIF;FAX;G3F;G3N", ioTIFF},
    {"PNG", ioPNG},
    {"BMP;DIB;RLE", ioBMP},
    {"TARGA;TGA;VDA;ICB;VST", ioTGA},
    {"PXM;PBM;PGM;PPM", ioPXM},
    {"ICO", ioICO},
    {"WBMP", ioWBMP},
    {"PS;EPS", ioPS},
    {"PDF;PDFA;EPDF", ioPDF},
    {"PSD;PSB", ioPSD},
    {"HDP;WDP;JXR", ioHDP},
    {"DDS", ioDDS},
    {"HEIC;HEIF;HEICS;AVCS;HEIFS;AVIF;AVIFS", ioHEIF},
    {"7Z;TAR;ZIP;ZIPX;BZIP2;BZ2;GZIP;CAB;RAR;EPUB;ISO;CHM;LZH", ioPlugInArchive},
    {"WEBP", ioWEBP},
    {"DICOM;DCM;DIC;V2", ioDICOM},
    {"ALL", ioALL},
    {"QZN;PIXOLAN;LYR", ioPXN},
    {"CUR", ioCUR},
    {"EMF", ioEMF},
    {"WMF", ioWMF},
    {"PXV", ioPXV},
    {"SVG", ioSVG},
    {"CRW;CR2;CR3;DNG;NEF;RAW;RAF;X3F;ORF;SRF;MRW;DCR;BAY;PEF;SR2;ARW;KDC;MEF;3FR;K25;ERF;CAM;CS1;DC2;DCS;"
     "FFF;"
     "MDC;MOS;NRW;PTX;PXN;RDC;RW2;RWL;IIQ;SRW",
     ioRAW},
};

// HEIF and WebP are left to a plug-in where the library has nothing of its own for them.
static TIOFileType OwnOrPlugIn(TIOFileType own, TIOFileType plugIn) {
    if (!GetFileFormatInfoByType(own) && PXGlobalSettings().PlugInAvailable({pxpiImageMagick}))
        return plugIn;
    return own;
}

TIOFileType GetBuiltinFileTypeByExtension(const QString& fileName, unsigned lookup) {
    const QString extension = GetFileExtLower(fileName, false).toUpper();
    if (extension.isEmpty())
        return 0;
    if (!(lookup & elWithoutWICList) && ExtMatchesMask(extension, PXGlobalSettings().WICFileTypes()))
        return ioOtherWIC;
    for (const TExtensions& entry : ExtensionTable) {
        if (!QString(entry.Extensions).split(';').contains(extension))
            continue;
        switch (entry.FileType) {
        case ioPDF:
            return PXGlobalSettings().ActivePDFEngine(false) != pxenNone ? ioPDF : 0;
        case ioHEIF:
            return OwnOrPlugIn(ioHEIF, ioPlugInHEIF);
        case ioWEBP:
            return OwnOrPlugIn(ioWEBP, ioPlugInWebP);
        default:
            return entry.FileType;
        }
    }
    if ((lookup & elWithAVI) && extension == "AVI")
        return ioAVI;
    if (lookup & elWithRegistry)
        if (const TPXFileFormatInfo* info = GetFileFormatInfoByExtension(extension))
            return info->FileType;
    return 0;
}

}
