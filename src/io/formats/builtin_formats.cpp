// The formats of the library itself, in the order in which they are listed and looked up.
#include <array>

#include "foundation/pxsettings.h"
#include "io/archives/archive_pictures.h"
#include "io/formats/file_formats.h"
#include "io/formats/format_methods.h"
#include "io/multi/multi_formats.h"

namespace pixolan {

namespace {

struct TBuiltinFormat {
    TIOFileType FileType;
    const char* FullName;
    const char* Extensions;
};

constexpr TBuiltinFormat BuiltinFormats[] = {
    {ioTIFF, "TIFF Image", "TIFF;TIF;FAX;G3F;G3N"},
    {ioGIF, "GIF Image", "GIF"},
    {ioJPEG, "JPEG Image", "JPEG;JPG;JPE;JIF;JFIF"},
    {ioPCX, "PaintBrush", "PCX"},
    {ioBMP, "Windows Bitmap", "BMP;DIB;RLE"},
    {ioBMPRAW, "Raw Bitmap", ""},
    {ioICO, "Windows Icon", "ICO"},
    {ioCUR, "Windows Cursor", "CUR"},
    {ioPNG, "Portable Network Graphics", "PNG"},
    {ioDICOM, "DICOM Medical Image", "DICOM;DCM;DIC;V2"},
    {ioWMF, "Windows Metafile", "WMF"},
    {ioEMF, "Enhanced Metafile", "EMF"},
    {ioTGA, "Targa Image", "TARGA;TGA;VDA;ICB;VST"},
    {ioPXM, "Portable Pixmap", "PXM;PBM;PGM;PPM"},
    {ioWBMP, "Wireless Bitmap", "WBMP"},
    {ioJP2, "JPEG2000", "JP2"},
    {ioJ2K, "JPEG2000 Code Stream", "J2K;JPC;J2C"},
    {ioPS, "PostScript", "PS;EPS"},
    {ioPDF, "Adobe PDF", "PDF;PDFA;EPDF"},
    {ioDCX, "Multipage PCX", "DCX"},
    {ioRAW, "Camera Raw Image",
     "CRW;CR2;CR3;DNG;NEF;RAW;RAF;X3F;ORF;SRF;MRW;DCR;BAY;PEF;SR2;ARW;KDC;MEF;3FR;K25;ERF;CAM;CS1;DC2;DCS;"
     "FFF;"
     "MDC;MOS;NRW;PTX;PXN;RDC;RW2;RWL;IIQ;SRW"},
    {ioPSD, "Photoshop PSD", "PSD;PSB"},
    {ioPXV, "Vector Objects File", "PXV"},
    {ioALL, "Vector Advanced File", "ALL"},
    {ioPXN, "Pixolan Layers", "QZN;PIXOLAN;LYR"},
    {ioSVG, "Scalable Vector Graphics", "SVG"},
    {ioHDP, "Microsoft HD Photo", "HDP;WDP;JXR"},
    {ioDDS, "DirectDraw Surface", "DDS"},
    {ioHEIF, "High Efficiency Image File", "HEIC;HEIF;HEICS;AVCS;HEIFS;AVIF;AVIFS"},
    {ioWEBP, "WebP", "WEBP"},
    {ioOtherWIC, "Other Windows Images", ""},
    {ioPlugInArchive, "Zip Archive", "ZIP;ZIPX;7Z;RAR"},
};

constexpr int FormatCount = std::size(BuiltinFormats);

int IndexOf(TIOFileType fileType) {
    int index = 0;
    while (index < FormatCount && BuiltinFormats[index].FileType != fileType)
        ++index;
    return index;
}

// By the place in the table above.
std::array<TPXFormatMethods, FormatCount> Methods;

}

void RegisterFormatMethods(TIOFileType fileType, const TPXFormatMethods& methods) {
    int place = IndexOf(fileType);
    Methods.at(place) = methods;
    const TBuiltinFormat& format = BuiltinFormats[place];

    auto info = std::make_unique<TPXFileFormatInfo>();
    info->FileType = fileType;
    info->FullName = format.FullName;
    info->Extensions = format.Extensions;
    info->InternalFormat = true;
    if (methods.LoadFromFile)
        info->ReadFunction = [](TStream&, TPXBitmap*, TIOParams&, TProgressRec&) {};
    if (methods.SaveToFile)
        info->WriteFunction = [](TStream&, TPXBitmap&, TIOParams&, TProgressRec&) {};

    UnregisterFileFormat(fileType);
    TPXFileFormatList& formats = *PXGlobalSettings().FileFormats();
    auto next = std::find_if(formats.begin(), formats.end(),
                             [=](const auto& other) { return IndexOf(other->FileType) > place; });
    formats.insert(next, std::move(info));
}

const TPXFormatMethods* FindFormatMethods(TIOFileType fileType) {
    int place = IndexOf(fileType);
    return place < FormatCount ? &Methods[place] : nullptr;
}

void RegisterBuiltinFileFormats() {
    PXGlobalSettings().SetFileFormats(new TPXFileFormatList);
    RegisterCodecFormats();
    RegisterMultiFormats();
    RegisterArchiveFormat();
}

void FreeFileFormats() {
    delete PXGlobalSettings().FileFormats();
    PXGlobalSettings().SetFileFormats(nullptr);
    Methods = {};
}

}
