/*
 * Holds the table of extra picture formats as constant data and hands out a view of it. A row ties
 * a file type number to a description, its file extensions and two flags for reading and writing.
 * The read, write and test functions declared in the header take such a row as their `format`, so
 * the table is the one place where a format's abilities are set.
 */
#include "codecs/bridges/magick.h"

namespace pixolan {

std::span<const TPXMiscPluginsImageMagick_Format> MagickFormats() {
    // The numbers run from 0x2001 to 0x2020 without gaps or duplicates. ioPlugInPhotoCD,
    // ioPlugInPS and ioPlugInSVG repeat three of them as constants, so these rows can't be
    // renumbered alone. JSON is the only row that can be written but not read.
    static constexpr TPXMiscPluginsImageMagick_Format Formats[] = {
        {0x2001, "Flexible Image Transport System", "FITS;FTS", true, true},
        {0x2002, "Photo CD Image", "PCD;PCDS", true, true},
        {0x2003, "Printer Control Language", "PCL", true, true},
        {0x2004, "Portable Document Format", "PDF;PDFA;EPDF", true, true},
        {0x2005, "High Efficiency Image File", "HEIC;HEIF;AVIF", true, false},
        {0x2006, "Cineon Image File", "CIN", true, true},
        {0x2007, "High Dynamic Range File", "EXR", true, true},
        {0x2008, "TrueType Font", "TTF;OTF;PFA;PFB;TTC;DFONT", true, false},
        {0x2009, "Digital Picture Exchange Image", "DPX", true, true},
        {0x200A, "WebP Image", "WEBP", true, true},
        {0x200B, "JPEG Network Graphics", "JNG", true, true},
        {0x200C, "MPEG Video Stream", "M2V;MOV;MPEG;MPG", true, true},
        {0x200D, "MATLAB Image Format", "MAT", true, true},
        {0x200E, "Magick Image File Format", "MIFF", true, true},
        {0x200F, "Multiple-Image Network Graphics", "MNG", true, true},
        {0x2010, "MPEG-4 Video", "MP4;M4V", true, true},
        {0x2011, "ImageMagick SVG Renderer", "MSVG;RSVG", true, true},
        {0x2012, "Embrid Embroidery Format", "PES", true, false},
        {0x2013, "PostScript", "PS;EPS;EPSF;EPSI;EPI;EPT", true, true},
        {0x2014, "CALS Image", "CALS;CAL", true, false},
        {0x2015, "JPEG XL Image", "JXL", true, true},
        {0x2016, "Scalable Vector Graphics", "SVG;SVGZ", true, true},
        {0x2017, "GIMP Image", "XCF", true, false},
        {0x2018, "Microsoft XML Paper Specification", "XPS", true, true},
        {0x2019, "QuickDraw PICT Image", "PICT;PCT", true, true},
        {0x201A, "Image Properties JSON File", "JSON", false, true},
        {0x201B, "Seattle FilmWorks Image", "SFW", true, false},
        {0x201C, "RGB Image", "RGB;SGI", true, false},
        {0x201D, "X11 Bitmap Graphic", "XBM", true, false},
        {0x201E, "X11 Pixmap Graphic", "XPM", true, false},
        {0x201F, "Dune AAI Image", "AAI", true, true},
        {0x2020, "OpenRaster Image", "ORA", true, false},
    };
    // The span only points to the rows. It stays valid after the return because the array is
    // static.
    return Formats;
}

}
