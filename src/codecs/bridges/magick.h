// Further formats through the ImageMagick libraries. They are a plug-in: a program asks for them with
// RegisterPlugIns of the settings, or with RegisterPlugin here.
#pragma once

#include <span>

#include <QString>

#include "foundation/definitions/file_types.h"

namespace pixolan {

class TIOParams;
class TPXBitmap;
class TStream;
struct TProgressRec;

struct TPXMiscPluginsImageMagick_Format {
    TIOFileType Typ;
    const char* Des;
    const char* Ext; // separated by semicolons
    bool Read;
    bool Wrt;
};
std::span<const TPXMiscPluginsImageMagick_Format> MagickFormats();
// The rows that are treated in a way of their own, besides those for PDF and WebP.
inline constexpr TIOFileType ioPlugInPhotoCD = 0x2002, ioPlugInPS = 0x2013, ioPlugInSVG = 0x2016;

class TPXMiscPluginsImageMagick {
public:
    // Adds the formats to the registry, where they take the place of the built-in WebP and HEIF. Those that
    // need Ghostscript come only when asked for. Without the libraries it does nothing, or raises
    // EPXException.
    static void RegisterPlugin(const QString& folder, bool includeGhostScript, bool raiseException);

    // Both load the libraries when that has not happened yet; `folder` is searched first for their adapter.
    static bool IsAvailable(const QString& folder = {});
    static void Initialize(bool reinitialize, const QString& folder = {});
    static void Finalize();

    // Of a PDF document; 0 when that can't be told.
    static int MagickPageCount(TStream& stream);
};

// The options in the parameters' dictionary:
//   "ImageMagick"                               a dictionary whose pairs the library gets as they are
//   "PDF:Density", "ImageMagick:Density"        the resolution at which documents and drawings are rendered,
//   "ImageMagick:Scale"                         or a factor for their own,
//   "ImageMagick:Width", ":Height", ":AspectRatio"   or the size that they should get
//   "ImageMagick:EnableAlpha"                   overrules whether the picture has an alpha channel
//   "ImageMagick:Quality"                       1 to 100, in place of ImageQuality
void MagickReadStream(TStream& stream, TPXBitmap* bitmap, TIOParams& params, TProgressRec& progress,
                      const TPXMiscPluginsImageMagick_Format& format);
void MagickWriteStream(TStream& stream, TPXBitmap& bitmap, TIOParams& params, TProgressRec& progress,
                       const TPXMiscPluginsImageMagick_Format& format);
bool IsMagickStream(TStream& stream, const TPXMiscPluginsImageMagick_Format& format);
int GetMagickImageCount(TStream& stream, const TPXMiscPluginsImageMagick_Format& format);

}
