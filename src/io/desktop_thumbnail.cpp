// The thumbnails that the desktop's file manager keeps.
#include <QCryptographicHash>
#include <QFileInfo>
#include <QImage>
#include <QStandardPaths>
#include <QUrl>

#include "bitmap/pxxBitmaps.h"
#include "foundation/filenames.h"
#include "io/detection.h"
#include "io/pixolanio.h"

namespace pixolan {

// They lie in the user's cache by size, named by a digest of the file's address, and say which version of the
// file they show.
static QImage FindDesktopThumbnail(const QString& fileName, int width, int height) {
    const QFileInfo file(fileName);
    // The digest depends on every character of the address, so a relative name must first become
    // absolute and be encoded as a URL.
    const QByteArray address = QUrl::fromLocalFile(file.absoluteFilePath()).toEncoded();
    const QString name = QCryptographicHash::hash(address, QCryptographicHash::Md5).toHex() + ".png";
    const QString folder =
        QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/thumbnails/";
    // The sides must ascend, because the search stops at the first one that is large enough.
    struct {
        const char* Folder;
        int Side;
    } sizes[] = {{"normal/", 128}, {"large/", 256}, {"x-large/", 512}, {"xx-large/", 1024}};
    QImage best;
    for (const auto& size : sizes) {
        const QImage thumbnail(folder + size.Folder + name);
        // A thumbnail without the time entry yields 0 and is passed over like an outdated one,
        // unless the file's own time is 0.
        if (thumbnail.isNull() ||
            thumbnail.text("Thumb::MTime").toLongLong() != file.lastModified().toSecsSinceEpoch())
            continue;
        // Smaller ones are kept in case nothing larger follows. For 200 x 150, the 128 is
        // remembered and the 256 ends the search.
        best = thumbnail;
        if (size.Side >= std::max(width, height))
            break;
    }
    // Thumbnails are only ever reduced. One that is smaller than wanted is returned in its own
    // size.
    return best.width() > width || best.height() > height
               ? best.scaled(width, height, Qt::KeepAspectRatio, Qt::SmoothTransformation)
               : best;
}

bool TPixolanIO::LoadThumbnailFromExplorer(const QString& fileName, int desiredWidth, int desiredHeight) {
    if (!fPXBitmap)
        return false;
    RunWork(pxftBeforeLoad, [&] {
        const QImage thumbnail = FindDesktopThumbnail(fileName, desiredWidth, desiredHeight);
        if (fileName.isEmpty() || thumbnail.isNull()) {
            // The work reports failure through this flag, which the return value below reads. The
            // previous picture and parameters stay.
            fAborting = true;
            return;
        }
        fPXBitmap->AssignEx(thumbnail);
        TIOParams& params = Params();
        params.ResetInfo({});
        params.Filename = fileName;
        // The content decides first. The extension is consulted only for videos whose content
        // wasn't recognized.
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
