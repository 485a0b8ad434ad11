// Pictures that the desktop keeps or shows for a file: thumbnails and icons.
#pragma once

#include <QImage>
#include <QString>

namespace pixolan {

class TPXBitmap;

// Whether the file is of a type that is shown by the desktop's thumbnail, judged by its extension.
bool IsExplorerThumbnailFile(const QString& fileName);

// Returns the file's thumbnail, no larger than the box and with the file's proportions, or null when the
// desktop has none for this version of the file.
QImage GetExplorerThumbnail(const QString& fileName, int width, int height);

// These clear the bitmap and return false when there is no picture wider than 10 pixels.
bool GetShellThumbnail(const QString& fileName, TPXBitmap& bitmap, int width, int height);
// The icon of the file's type in the desktop's theme.
bool LoadShellFileIcon(const QString& fileName, TPXBitmap& bitmap, int side);
bool LoadComputerIcon(TPXBitmap& bitmap, int side);
enum TPXStockIcon : uint8_t {
    pxsiDocument,
    pxsiApplication,
    pxsiFolder,
    pxsiFolderOpen,
    pxsiDriveFixed,
    pxsiDriveRemovable,
    pxsiDriveOptical,
    pxsiServer,
    pxsiPrinter,
    pxsiCamera,
    pxsiWastebasket,
    pxsiWastebasketFull,
    pxsiImageFile,
    pxsiVideoFile,
    pxsiArchive,
    pxsiInformation,
    pxsiWarning,
    pxsiError,
};
bool LoadStockIcon(TPXStockIcon icon, TPXBitmap& bitmap, int side);

}
