// Tests files whose names aren't valid UTF-8, as they occur on old disks and in archives.
#include <filesystem>

#include <QMimeData>
#include <QTemporaryDir>
#include <QUrl>

#include <gtest/gtest.h>

#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/folder_walk.h"
#include "platform/files/file_operations.h"
#include "platform/files/files.h"
#include "platform/files/native_names.h"
#include "support/printing.h"

using namespace pixolan;

TEST(ForeignNames, ComeBackAsTheyWere) {
    // Latin-1, a surrogate and an overlong slash encoded as in UTF-8, a byte order mark, a truncated
    // character, and one whose second half looks like a foreign byte
    for (const QByteArray bytes : {"caf\xE9", "\xED\xB3\xA9", "\xC0\xAF", "\xEF\xBB\xBFx", "a\xE2\x82",
                                   "\xF0\x9F\x92\xA9\xFF", "%41 #?"}) {
        const QString name = "/" + NameFromNative(bytes);
        EXPECT_EQ(NativeName(name), "/" + bytes);
        EXPECT_EQ(FileOfUrl(UrlOfFile(name)), name);
    }
    QMimeData pasted;
    pasted.setData("text/uri-list", "file:///caf%E9.jpg\r\n");
    EXPECT_EQ(NativeName(LocalFilesOf(pasted).value(0)), "/caf\xE9.jpg");
}

TEST(ForeignNames, AreListedCopiedAndSavedTo) {
    const QTemporaryDir folder;
    const QString from = folder.filePath("from"), to = folder.filePath("to");
    const QString foreign = NameFromNative("caf\xE9.jpg"), twin = QString::fromUtf8("caf\xEF\xBF\xBD.jpg");
    QDir().mkdir(from);
    QDir().mkdir(to);
    TFileStream(from + '/' + foreign, fmCreate).WriteBytes("foreign");
    TFileStream(from + '/' + twin, fmCreate).WriteBytes("twin");
    ASSERT_TRUE(ShellCopyFiles(nullptr, {from}, to, {}));
    EXPECT_EQ(TPXDirContent::PopulateStrings(to + "/from/*.JPG", {pxdiFiles}, false),
              QStringList({foreign, twin}));
    EXPECT_EQ(TFileStream(to + "/from/" + foreign, fmOpenRead).ReadBytes(9), "foreign");

    std::filesystem::create_symlink("caf\xE9.jpg", from.toStdString() + "/link");
    TFileReplacement file(from + "/link");
    file.Stream().WriteBytes("saved");
    file.Commit();
    EXPECT_EQ(TFileStream(from + '/' + foreign, fmOpenRead).ReadBytes(9), "saved");
}
