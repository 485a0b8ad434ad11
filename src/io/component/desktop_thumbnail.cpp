// Loading the thumbnail that the desktop keeps of a file.
#include "bitmap/pxxBitmaps.h"
#include "bitmap/pxxShellThumbnails.h"
#include "foundation/desktop/file_names.h"
#include "io/formats/detection.h"
#include "io/pixolanio.h"

namespace pixolan {

bool TPixolanIO::LoadThumbnailFromExplorer(const QString& fileName, int desiredWidth, int desiredHeight) {
    if (!fPXBitmap)
        return false;
    RunWork(pxftBeforeLoad, [&] {
        const QImage thumbnail = GetExplorerThumbnail(fileName, desiredWidth, desiredHeight);
        if (fileName.isEmpty() || thumbnail.isNull()) {
            fAborting = true;
            return;
        }
        fPXBitmap->AssignEx(thumbnail);
        TIOParams& params = Params();
        params.ResetInfo({});
        params.Filename = fileName;
        params.FileType = DetectFileFormat(fileName, dmContent);
        if (params.FileType == 0 && FileNameMatchesExtMask(fileName, "*.WMV"))
            params.FileType = ioWMV;
        else if (params.FileType == 0 && FileNameMatchesExtMask(fileName, "*.MPEG;*.MPG;*.MP4;*.MKV"))
            params.FileType = ioMPEG;
        Update();
        ClearModified(false);
    });
    return !fAborting;
}

}
