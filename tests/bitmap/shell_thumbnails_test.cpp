/*
 * Plants a thumbnail for a video in a temporary cache folder, reads it back scaled, then changes
 * the video's time and expects the thumbnail to be refused. The lookup goes from the file's path
 * to an address, from the hash of that address to a PNG name, and from there to the time stored in
 * the PNG.
 */
#include "bitmap/pxxShellThumbnails.h"

#include <gtest/gtest.h>

#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QTemporaryDir>

#include "bitmap/pxxBitmaps.h"

namespace pixolan {

TEST(ShellThumbnails, ShowTheFileAsItIsNow) {
    QTemporaryDir folder;
    const QByteArray oldCache = qgetenv("XDG_CACHE_HOME");
    qputenv("XDG_CACHE_HOME", folder.path().toUtf8());
    QFile video(folder.filePath("a b.mkv"));
    ASSERT_TRUE(video.open(QIODevice::WriteOnly));
    video.close();
    EXPECT_TRUE(IsExplorerThumbnailFile(video.fileName()));
    EXPECT_FALSE(IsExplorerThumbnailFile("a.jpg"));

    // The hash is taken of the encoded address, so the space must be written as %20 or the name
    // won't match.
    const QByteArray address = "file://" + folder.path().toUtf8() + "/a%20b.mkv";
    const QString name = QCryptographicHash::hash(address, QCryptographicHash::Md5).toHex() + ".png";
    ASSERT_TRUE(QDir(folder.path()).mkpath("thumbnails/large"));
    QImage picture(256, 128, QImage::Format_RGB32);
    picture.fill(Qt::red);
    picture.setText("Thumb::MTime", QString::number(QFileInfo(video).lastModified().toSecsSinceEpoch()));
    ASSERT_TRUE(picture.save(folder.filePath("thumbnails/large/" + name)));

    TPXBitmap bitmap;
    ASSERT_TRUE(GetShellThumbnail(video.fileName(), bitmap, 100, 100));
    // A picture of 256 x 128 fitted into 100 x 100 keeps its shape: 128 * 100 / 256 = 50.
    EXPECT_EQ(bitmap.Width(), 100);
    EXPECT_EQ(bitmap.Height(), 50);

    ASSERT_TRUE(video.open(QIODevice::WriteOnly));
    // The stored time counts whole seconds, so the file's time is moved far enough to differ from
    // it.
    ASSERT_TRUE(video.setFileTime(QDateTime::currentDateTime().addSecs(-500), QFile::FileModificationTime));
    video.close();
    EXPECT_FALSE(GetShellThumbnail(video.fileName(), bitmap, 100, 100));
    // A failed call also empties the bitmap, which still held the earlier thumbnail.
    EXPECT_TRUE(bitmap.IsEmpty());
    oldCache.isEmpty() ? qunsetenv("XDG_CACHE_HOME") : qputenv("XDG_CACHE_HOME", oldCache);
}

}
