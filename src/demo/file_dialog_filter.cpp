/*
 * Keeps the file types of the open dialog as one text of descriptions and patterns, and turns it
 * into a list of name filters on request.
 */
#include "demo/file_dialog_filter.h"

#include "platform/desktop/dialog_filter.h"

namespace pixolan {

namespace {

// Descriptions and their patterns, all separated by bars.
const char Filters[] =
    "All Files(*.*)|*.*|"
    "Common Graphic Files "
    "|*.tif;*.gif;*.png;*.png;*.apf;*.cur;*.pcx;*.ani;*.gif;*.png;*.jpg;*.jpeg;*.bmp;*.tif;"
    "*.tiff;*.ico;*.emf;*.wmf|"
    "JPEG Bitmap (*.jpg;*.jpeg;*.jpe;*.jif)|*.jpg;*.jpeg;*.jpe;*.jif|"
    "TIFF Bitmap (*.tif;*.tiff;*.fax;*.g3n;*.g3f;*.xif)|*.tif;*.tiff;*.fax;*.g3n;*.g3f;*.xif|"
    "CompuServe Bitmap (*.gif)|*.gif|"
    "PaintBrush (*.pcx)|*.pcx|"
    "Windows Bitmap (*.bmp;*.dib;*.rle)|*.bmp;*.dib;*.rle|"
    "Windows Icon (*.ico)|*.ico|"
    "Portable Network Graphics (*.png)|*.png|"
    "DICOM Bitmap (*.dcm;*.dic;*.dicom;*.v2)|*.dcm;*.dic;*.dicom;*.v2|"
    "Windows Metafile (*.wmf)|*.wmf|"
    "Enhanced Windows Metafile (*.emf)|*.emf|"
    "Targa Bitmap (*.tga;*.targa;*.vda;*.icb;*.vst;*.pix)|*.tga;*.targa;*.vda;*.icb;*.vst;*.pix|"
    "Portable Pixmap, GrayMap, BitMap (*.pxm;*.ppm;*.pgm;*.pbm)|*.pxm;*.ppm;*.pgm;*.pbm|"
    "Wireless Bitmap (*.wbmp)|*.wbmp|"
    "JPEG2000 (*.jp2)|*.jp2|"
    "JPEG2000 Code Stream (*.j2k;*.jpc;*.j2c)|*.j2k;*.jpc;*.j2c|"
    "Multipage PCX (*.dcx)|*.dcx|"
    "Camera RAW (*.crw;*.cr2;*.nef;*.raw;*.pef;*.raf;*.x3f;*.bay;*.orf;*.srf;*.mrw;*.dcr;*.sr2)|"
    "*.crw;*.cr2;*.nef;*.raw;*.pef;*.raf;*.x3f;*.bay;*.orf;*.srf;*.mrw;*.dcr;*.sr2|"
    "Photoshop PSD (*.psd)|*.psd|"
    "Microsoft HD Photo (*.wdp;*.hdp)|*.wdp;*.hdp|"
    "Scalable Vector Graphics (*.svg)|*.svg|";

}

// The order of the pairs matters to callers, since PreselectedFilter is an index into the result.
// Counted from 0, pair 8 is Portable Network Graphics, after All Files (0), Common Graphic Files
// (1) and six more. A pair put in or taken out above it calls for a new value there.
QStringList OpenPictureFilters() {
    return ToNameFilters(QString::fromLatin1(Filters));
}

}
