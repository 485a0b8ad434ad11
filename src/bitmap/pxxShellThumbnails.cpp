/*
 * Looks up a picture for a file, either in the desktop's thumbnail cache or in its icon theme, and
 * hands it over as a TPXBitmap. A thumbnail is found by a digest of the file's address and
 * accepted if its stored time matches the file's. Icons come from theme names, chosen by file type
 * or from a fixed table. The loaders that fill a bitmap end in AssignPicture, which decides
 * whether the picture is good enough to use.
 */
#include "bitmap/pxxShellThumbnails.h"

#include <QCryptographicHash>
#include <QIcon>
#include <QMimeDatabase>
#include <QStandardPaths>
#include <QUrl>

#include "bitmap/pxxBitmaps.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxsettings.h"
#include "platform/files/native_names.h"

namespace pixolan {

namespace {

// A null image has width 0, so the one width test refuses missing pictures as well as tiny ones.
// Clearing first means that a refused picture leaves no old one behind.
bool AssignPicture(TPXBitmap& bitmap, const QImage& picture) {
    bitmap.Clear();
    if (picture.width() <= 10)
        return false;
    bitmap.AssignEx(picture);
    return true;
}

// Gives a null image when the theme has neither name, which AssignPicture then refuses. The
// picture may be smaller than `side`.
QImage ThemeIcon(const QString& name, const QString& otherName, int side) {
    return QIcon::fromTheme(name, QIcon::fromTheme(otherName)).pixmap(side, side).toImage();
}

}

bool IsExplorerThumbnailFile(const QString& fileName) {
    return FileNameMatchesExtMask(fileName, PXGlobalSettings().MViewExplorerThumbnailExts());
}

// The thumbnails are in the user's cache, sorted by size and named by a digest of the file's address. They
// say which version of the file they show.
QImage GetExplorerThumbnail(const QString& fileName, int width, int height) {
    const std::optional<TPXFileFacts> file = GetFileSizeAndDates(fileName);
    if (!file)
        return {};
    // The digest is taken over the encoded bytes, so an address that is escaped differently gives
    // another name and finds nothing.
    const QByteArray address = UrlOfFile(fileName).toEncoded();
    const QString name = QCryptographicHash::hash(address, QCryptographicHash::Md5).toHex() + ".png";
    const QString folder =
        QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation) + "/thumbnails/";
    // Must stay sorted from small to large, because the loop stops at the first size that is large
    // enough.
    struct {
        const char* Folder;
        int Side;
    } sizes[] = {{"normal/", 128}, {"large/", 256}, {"x-large/", 512}, {"xx-large/", 1024}};
    QImage best;
    for (const auto& size : sizes) {
        const QImage thumbnail(folder + size.Folder + name);
        // The thumbnail stores the time in whole seconds, so the file's time is compared in
        // seconds too.
        if (thumbnail.isNull() ||
            thumbnail.text("Thumb::MTime").toLongLong() != file->Modified.toSecsSinceEpoch())
            continue;
        // For a box of 200 x 150 the 128 picture is kept at first and then replaced by the 256
        // one, which ends the search. If no larger one is current, the 128 picture remains.
        best = thumbnail;
        if (size.Side >= std::max(width, height))
            break;
    }
    // Pictures are shrunk but not enlarged: 256 x 192 in a box of 200 x 100 becomes 133 x 100.
    return best.width() > width || best.height() > height
               ? best.scaled(width, height, Qt::KeepAspectRatio, Qt::SmoothTransformation)
               : best;
}

// The box is at least 12 pixels each way, since a picture shrunk to 10 or less in width would be
// refused by AssignPicture.
bool GetShellThumbnail(const QString& fileName, TPXBitmap& bitmap, int width, int height) {
    return AssignPicture(bitmap, GetExplorerThumbnail(fileName, std::max(width, 12), std::max(height, 12)));
}

// The type is judged by the name alone, so the file is not opened.
bool LoadShellFileIcon(const QString& fileName, TPXBitmap& bitmap, int side) {
    const QMimeType type = QMimeDatabase().mimeTypeForFile(fileName, QMimeDatabase::MatchExtension);
    return AssignPicture(bitmap, ThemeIcon(type.iconName(), type.genericIconName(), side));
}

bool LoadStockIcon(TPXStockIcon icon, TPXBitmap& bitmap, int side) {
    // Indexed by TPXStockIcon, so the order must be that of the enum. The assertion below checks
    // the count, not the order.
    static constexpr const char* Names[] = {"text-x-generic",
                                            "application-x-executable",
                                            "folder",
                                            "folder-open",
                                            "drive-harddisk",
                                            "drive-removable-media",
                                            "drive-optical",
                                            "network-server",
                                            "printer",
                                            "camera-photo",
                                            "user-trash",
                                            "user-trash-full",
                                            "image-x-generic",
                                            "video-x-generic",
                                            "package-x-generic",
                                            "dialog-information",
                                            "dialog-warning",
                                            "dialog-error"};
    static_assert(std::size(Names) == pxsiError + 1);
    // The range is tested first, as a larger value would read past the table.
    return icon <= pxsiError && AssignPicture(bitmap, ThemeIcon(Names[icon], Names[icon], side));
}

bool LoadComputerIcon(TPXBitmap& bitmap, int side) {
    return AssignPicture(bitmap, ThemeIcon(QStringLiteral("computer"), QStringLiteral("folder"), side));
}

}
