// Loading the thumbnail that the desktop keeps of a file.
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxShellThumbnails.h"
#include "io/formats/detection.h"
#include "io/formats/video_masks.h"
#include "io/pixolanio.h"

namespace pixolan {

// The content decides; the name is consulted when the content gives 0, the value for no type.
static TIOFileType TypeOfFile(const QString& fileName) {
    if (const TIOFileType fileType = DetectFileFormat(fileName, dmContent))
        return fileType;
    return MediaTypeOfFileName(fileName);
}

bool TPixolanIO::LoadThumbnailFromExplorer(const QString& fileName, int desiredWidth, int desiredHeight) {
    return PXBitmap() && LoadPicture(fileName, TypeOfFile(fileName), [&](TPXBitmap& picture) {
               const QImage thumbnail = GetExplorerThumbnail(fileName, desiredWidth, desiredHeight);
               // Without a thumbnail the bitmap stays as LoadPicture handed it over.
               if (!fileName.isEmpty() && !thumbnail.isNull())
                   picture.AssignEx(thumbnail);
               // Marks the source as reduced, because the thumbnail stands in for the full-size
               // picture.
               PictureSource.IsReduced = true;
           });
}

}
