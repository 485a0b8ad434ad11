/*
 * Puts file lists on the application's clipboard and reads them back, checking the paths and
 * whether they were cut or copied. Other cases place foreign formats or plain text there and look
 * at what is recognised.
 */
#include <gtest/gtest.h>

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>

#include "foundation/desktop/clipboard_files.h"
#include "support/printing.h"

namespace pixolan {

TEST(ClipboardFiles, ComeBackWithWhatShallHappenToThem) {
    const QStringList files{"/a b/100%.png", QString::fromUtf8("/\xe5\x86\x99#1\n.jpg"), "/folder/"};
    const QStringList expected = files.mid(0, 2) + QStringList{"/folder"};
    ASSERT_TRUE(CutFilesToClipboard(files));
    ASSERT_TRUE(ClipboardHasFiles());
    EXPECT_EQ(PasteFilesFromClipboard()->Files, expected);
    EXPECT_TRUE(PasteFilesFromClipboard()->IsCut);
    ASSERT_TRUE(CopyFilesToClipboard(files));
    EXPECT_EQ(PasteFilesFromClipboard()->Files, expected);
    EXPECT_FALSE(PasteFilesFromClipboard()->IsCut);
    EXPECT_TRUE(HasClipboardFormat("TEXT/uri-list"));
    EXPECT_FALSE(CopyFilesToClipboard({}));

    QGuiApplication::clipboard()->setText("/a b/100%.png");
    EXPECT_FALSE(ClipboardHasFiles());
}

TEST(ClipboardFiles, ComeFromFileManagersThatOnlyUseTheirOwnForm) {
    // The clipboard takes ownership of the object in setMimeData, so it isn't deleted here and the
    // second case needs a new one.
    auto* data = new QMimeData;
    data->setData("x-special/gnome-copied-files", "cut\nfile:///a%20b/100%25.png\nhttp://host/c.png");
    QGuiApplication::clipboard()->setMimeData(data);
    const auto pasted = PasteFilesFromClipboard();
    ASSERT_TRUE(pasted);
    EXPECT_EQ(pasted->Files, QStringList("/a b/100%.png"));
    EXPECT_TRUE(pasted->IsCut);

    data = new QMimeData;
    // The length of 29 keeps the closing zero byte in the data: 13 + 2 + 13 + 1. It must not end
    // up in the second name.
    data->setData("text/uri-list", QByteArray("file:///a.png\r\nfile:///b.png\0", 29));
    QGuiApplication::clipboard()->setMimeData(data);
    EXPECT_EQ(PasteFilesFromClipboard()->Files, QStringList({"/a.png", "/b.png"}));
    EXPECT_FALSE(PasteFilesFromClipboard()->IsCut);
}

}
