// Loading the thumbnail that the desktop keeps of a file.
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxShellThumbnails.h"
#include "foundation/desktop/file_names.h"
#include "io/formats/detection.h"
#include "io/pixolanio.h"

namespace pixolan {

static TIOFileType TypeOfFile(const QString& fileName) {
    if (const TIOFileType fileType = DetectFileFormat(fileName, dmContent))
        return fileType;
    if (FileNameMatchesExtMask(fileName, "*.WMV"))
        return ioWMV;
    return FileNameMatchesExtMask(fileName, "*.MPEG;*.MPG;*.MP4;*.MKV") ? ioMPEG : 0;
}

bool TPixolanIO::LoadThumbnailFromExplorer(const QString& fileName, int desiredWidth, int desiredHeight) {
    return fPXBitmap && LoadPicture(fileName, TypeOfFile(fileName), [&](TPXBitmap& picture) {
               const QImage thumbnail = GetExplorerThumbnail(fileName, desiredWidth, desiredHeight);
               if (!fileName.isEmpty() && !thumbnail.isNull())
                   picture.AssignEx(thumbnail);
           });
}

}
