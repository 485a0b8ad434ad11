#include "io/picture/deep_colors.h"

#include "foundation/definitions/file_types.h"
#include "io/archives/archive_folders.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "params/io_params.h"

namespace pixolan {

bool HasDeepColors(const QString& fileName, int frame) try {
    // To check the content of all pictures in an archive, they would have to be unpacked twice.
    const bool isMember = IsArchivePath(fileName, true, true);
    const TIOFileType type = isMember ? GetBuiltinFileTypeByExtension(fileName, elWithRegistry)
                                      : DetectFileFormat(fileName, dmContent);
    TIOParams file;
    file.SetImageIndex(frame);
    file.NativePixelFormat = true;
    return (type == ioPNG || type == ioTIFF || type == ioDDS) &&
           (isMember ? TMemberReader().ReadHeader(fileName, file) : file.Read(fileName, type)) &&
           file.BitsPerSample > 8 && file.BitsPerSample <= 16 && file.TIFF_PhotometInterpret <= ioTIFF_RGB;
} catch (const EPlatformError&) {
    return false; // the file can't be read, which is reported when it is opened
}

}
