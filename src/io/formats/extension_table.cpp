// Finds the file type that saving uses for an extension.
#include <QStringTokenizer>

#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "params/format_table.h"

namespace pixolan {

// HEIF and WebP are left to a plug-in when the library doesn't support them itself.
static TIOFileType OwnOrPlugIn(TIOFileType own, TIOFileType plugIn) {
    if (!GetFileFormatInfoByType(own) && PXGlobalSettings().PlugInAvailable({pxpiImageMagick}))
        return plugIn;
    return own;
}

static bool IsListed(const QString& extension, const char* extensions) {
    for (const QLatin1String listed : qTokenize(QLatin1String(extensions), u';'))
        if (listed == extension)
            return true;
    return false;
}

// Medical pictures may be called "name.v2", but so may the second version of a photograph.
static bool IsSecondVersion(const QString& fileName) {
    const TIOFileType content = FileHasExt(fileName, ".v2") ? DetectFileFormat(fileName, dmContent) : 0;
    return content != 0 && content != ioDICOM;
}

TIOFileType GetBuiltinFileTypeByExtension(const QString& fileName, unsigned lookup) {
    const QString extension = GetFileExtLower(fileName, false).toUpper();
    if (extension.isEmpty() || IsSecondVersion(fileName))
        return 0;
    if (!(lookup & elWithoutWICList) && ExtMatchesMask(extension, PXGlobalSettings().WICFileTypes()))
        return ioOtherWIC;
    for (const TFormatRow& entry : FormatTable()) {
        if (!IsListed(extension, entry.Extensions) && !IsListed(extension, entry.RareExtensions))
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
