#include "platform/files/files.h"

#include <gtest/gtest.h>

#include "support/printing.h"
#include <sys/stat.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

namespace pixolan {

class TFiles : public testing::Test {
protected:
    QString Path(const QString& name) const { return fFolder.filePath(name); }
    static void Put(const QString& name, const QByteArray& bytes) {
        TFileStream(name, fmCreate).WriteBytes(bytes);
    }
    static QByteArray Get(const QString& name) { return TFileStream(name, fmOpenRead).ReadBytes(1000); }
    static mode_t Permissions(const QString& name) {
        struct stat status = {};
        stat(QFile::encodeName(name).constData(), &status);
        return status.st_mode & 07777;
    }
    QStringList Names() const {
        return QDir(fFolder.path()).entryList(QDir::Files | QDir::Hidden | QDir::System, QDir::Name);
    }

    QTemporaryDir fFolder;
};

TEST_F(TFiles, ReplacementKeepsTheOldFileUntilCommitted) {
    Put(Path("a"), "old");
    {
        TFileReplacement cancelled(Path("a"));
        cancelled.Stream().WriteBytes("half a pic");
        EXPECT_EQ(Get(Path("a")), "old");
    }
    EXPECT_EQ(Get(Path("a")), "old");
    EXPECT_EQ(Names(), QStringList{"a"});

    TFileReplacement file(Path("a"));
    file.Stream().WriteBytes("new");
    file.Commit();
    EXPECT_EQ(Get(Path("a")), "new");
    EXPECT_EQ(Names(), QStringList{"a"});
}

TEST_F(TFiles, ReplacementKeepsPermissionsAndLinks) {
    QDir(fFolder.path()).mkdir("real");
    Put(Path("real/a"), "old");
    chmod(QFile::encodeName(Path("real/a")).constData(), 0640);
    QFile::link("real/a", Path("link"));
    QFile::link("real/b", Path("dangling"));
    for (const char* name : {"link", "dangling"}) {
        TFileReplacement file(Path(name));
        file.Stream().WriteBytes("new");
        file.Commit();
    }
    EXPECT_EQ(Get(Path("real/a")), "new");
    EXPECT_EQ(Get(Path("real/b")), "new");
    EXPECT_EQ(Permissions(Path("real/a")), 0640u);
    Put(Path("usual"), "");
    EXPECT_EQ(Permissions(Path("real/b")), Permissions(Path("usual")));
    EXPECT_TRUE(QFileInfo(Path("link")).isSymLink());
}

TEST_F(TFiles, ReplacementRefusesWhatCannotBeWritten) {
    EXPECT_THROW(TFileReplacement(fFolder.path()), EFileError);
    EXPECT_THROW(TFileReplacement(Path("missing/a")), EFileError);
    EXPECT_THROW(TFileReplacement("/dev/null"), EFileError);
    QFile::link("loop", Path("loop"));
    EXPECT_THROW(TFileReplacement(Path("loop")), EFileError);
    if (geteuid() != 0) {
        Put(Path("a"), "old");
        chmod(QFile::encodeName(Path("a")).constData(), 0444);
        EXPECT_THROW(TFileReplacement(Path("a")), EFileError);
    }
}

TEST_F(TFiles, TemporaryFilesArePrivateAndVanish) {
    {
        TTemporaryFile named(fFolder.path(), "x", ".png"), nameless(fFolder.path());
        nameless.Unlink();
        nameless.WriteBytes("still there");
        nameless.SetPosition(6);
        EXPECT_EQ(nameless.ReadBytes(100), "there");
        EXPECT_EQ(Names().size(), 1);
        EXPECT_EQ(Permissions(named.FileName()), 0600u);
        EXPECT_TRUE(named.FileName().startsWith(Path("x-")) && named.FileName().endsWith(".png"));
    }
    EXPECT_EQ(Names().size(), 0);
}

TEST_F(TFiles, ANewFileNeverTakesTheNameOfAnother) {
    Put(Path("a"), "old");
    QFile::link("elsewhere", Path("dangling"));
    EXPECT_THROW(TFileStream(Path("a"), fmCreateNew), EFileError);
    EXPECT_THROW(TFileStream(Path("dangling"), fmCreateNew), EFileError);
    EXPECT_EQ(Get(Path("a")), "old");
}

}
