#include "io/picture/deep_colors.h"

#include "foundation/definitions/file_types.h"
#include "io/archives/archive_paths.h"
#include "io/formats/detection.h"
#include "params/io_params.h"

namespace pixolan {

bool HasDeepColors(const QString& fileName, int frame) try {
    const TIOFileType type = DetectFileFormat(GetArchiveFileOfPath(fileName, true), dmContent);
    TIOParams file;
    file.SetImageIndex(frame);
    file.NativePixelFormat = true;
    return (type == ioPNG || type == ioTIFF || type == ioDDS) && file.Read(fileName, type) &&
           file.BitsPerSample > 8 && file.BitsPerSample <= 16 && file.TIFF_PhotometInterpret <= ioTIFF_RGB;
} catch (const EPlatformError&) {
    return false; // the file can't be read, which is reported when it is opened
}

}
