// Support for further formats through the ImageMagick libraries. They are a plug-in: a program asks for them
// with RegisterPlugIns of the settings, or with RegisterPlugin here.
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
// Formats that need a special treatment, besides PDF and WebP.
inline constexpr TIOFileType ioPlugInPhotoCD = 0x2002, ioPlugInPS = 0x2013, ioPlugInSVG = 0x2016;

class TPXMiscPluginsImageMagick {
public:
    // Adds the formats to the registry. WebP and HEIF get new rows there, but keep the library's own codecs.
    // Formats that need Ghostscript are added only on request. Without the libraries, does nothing or raises
    // EPXException.
    static void RegisterPlugin(const QString& folder, bool includeGhostScript, bool raiseException);

    // Both functions load the libraries if necessary; `folder` is searched first for their adapter.
    static bool IsAvailable(const QString& folder = {});
    static void Initialize(bool reinitialize, const QString& folder = {});
    static void Finalize();

    // Returns the number of pages of a PDF document; 0 when it can't be determined.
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
