/*
 * Tests how files are written without endangering what was there before. TFileReplacement collects
 * new bytes in its stream, and the old file keeps its contents until Commit; if the object goes
 * without it, nothing has changed. The tests also cover links, permissions, a folder that can't be
 * written to and a process that ends halfway. The rest is about temporary files, and about new
 * files that may not take an existing name. Some tests fork, because they need a process that
 * gives up its rights or ends early.
 */
#include "platform/files/files.h"

#include <gtest/gtest.h>

#include "support/printing.h"
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <QDir>
#include <QFile>
#include <QScopeGuard>
#include <QTemporaryDir>

namespace pixolan {

class TFiles : public testing::Test {
protected:
    QString Path(const QString& name) const { return fFolder.filePath(name); }
    // The stream is a temporary object, so the file is closed when the statement ends.
    static void Put(const QString& name, const QByteArray& bytes) {
        TFileStream(name, fmCreate).WriteBytes(bytes);
    }
    static QByteArray Get(const QString& name) { return TFileStream(name, fmOpenRead).ReadBytes(1000); }
    // Returns 0 if the file doesn't exist, since the structure starts out zeroed.
    static mode_t Permissions(const QString& name) {
        struct stat status = {};
        stat(QFile::encodeName(name).constData(), &status);
        return status.st_mode & 07777;
    }
    // Hidden files are listed too, so that a forgotten temporary file shows up. Folders aren't.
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

    // This object is still alive during the checks, so Commit alone has to put the new file in
    // place and leave no other behind.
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
    // One link leads to a file and the other to a name that is still free. In both cases the bytes
    // have to arrive behind the link, and the link has to stay.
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
    // A file that didn't exist has no permissions to keep. It should get those of any new file,
    // whatever the umask is.
    Put(Path("usual"), "");
    EXPECT_EQ(Permissions(Path("real/b")), Permissions(Path("usual")));
    EXPECT_TRUE(QFileInfo(Path("link")).isSymLink());
}

// In a shared folder, users may be allowed to change files but not to create any.
TEST_F(TFiles, ReplacementInAClosedFolderGivesTheOldFileNewBytes) {
    // The old text is longer than "new", so its end would remain if the file were overwritten
    // without being cut.
    Put(Path("a"), "an old one that is longer");
    const QByteArray folder = QFile::encodeName(fFolder.path()), name = QFile::encodeName(Path("a"));
    // With 0555 others may enter the folder but not create or rename anything in it, while 0666
    // lets them write to the file itself.
    chmod(folder.constData(), 0555);
    chmod(name.constData(), 0666);
    // Only the child gives up its rights, as the parent needs them to clean up.
    const pid_t child = fork();
    if (child == 0) {
        // Root could write anywhere, so the test gives up its rights.
        bool isDone = geteuid() != 0 || setuid(65534) == 0;
        try {
            TFileReplacement file(Path("a"));
            file.Stream().WriteBytes("new");
            isDone = isDone && Get(Path("a")).startsWith("an old one");
            file.Commit();
        } catch (const EFileError&) {
            isDone = false;
        }
        // Ends the child at once, without the destructors that would remove the parent's folder
        // and without running the other tests a second time.
        _exit(isDone ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    // The folder can't be emptied and removed until its owner may write to it again.
    chmod(folder.constData(), 0755);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(Get(Path("a")), "new");
    EXPECT_EQ(Names(), QStringList{"a"});
}

TEST_F(TFiles, ReplacementOfAProgramThatIsKilledLeavesNothing) {
    Put(Path("a"), "old");
    // Asks for a file without a name, which the system removes by itself when the process ends.
    // Where there is no such thing, a killed program may leave a file behind, so the test is
    // skipped.
    const int probe = open(QFile::encodeName(fFolder.path()).constData(), O_TMPFILE | O_RDWR, 0600);
    if (probe < 0)
        GTEST_SKIP() << "this file system has no files without a name";
    close(probe);
    const pid_t child = fork();
    if (child == 0) {
        TFileReplacement file(Path("a"));
        file.Stream().WriteBytes("half a pic");
        _exit(0); // skips the destructor
    }
    waitpid(child, nullptr, 0);
    EXPECT_EQ(Names(), QStringList{"a"});
    EXPECT_EQ(Get(Path("a")), "old");
}

TEST_F(TFiles, ReplacementRefusesWhatCannotBeWritten) {
    // The constructor itself throws, before the caller has produced any bytes. It refuses a
    // folder, a path through a missing folder, a device and a link to itself.
    EXPECT_THROW(TFileReplacement(fFolder.path()), EFileError);
    EXPECT_THROW(TFileReplacement(Path("missing/a")), EFileError);
    EXPECT_THROW(TFileReplacement("/dev/null"), EFileError);
    QFile::link("loop", Path("loop"));
    EXPECT_THROW(TFileReplacement(Path("loop")), EFileError);
    // Permissions don't stop root, so this case needs another user.
    if (geteuid() != 0) {
        Put(Path("a"), "old");
        chmod(QFile::encodeName(Path("a")).constData(), 0444);
        EXPECT_THROW(TFileReplacement(Path("a")), EFileError);
    }
}

TEST_F(TFiles, TemporaryFilesArePrivateAndVanish) {
    {
        TTemporaryFile named(fFolder.path(), "x", ".png"), nameless(fFolder.path());
        // The name goes, but the open file lives on. Position 6 lies just after "still ", so
        // "there" is read back.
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

TEST_F(TFiles, TemporaryFilesHaveAPlaceWhenTheirFolderIsGone) {
    const auto former =
        qScopeGuard([folder = qgetenv("TMPDIR"), isSet = qEnvironmentVariableIsSet("TMPDIR")] {
            isSet ? qputenv("TMPDIR", folder) : qunsetenv("TMPDIR");
        });
    // This folder was never created. The temporary file has to go to /tmp then.
    qputenv("TMPDIR", QFile::encodeName(Path("gone")));
    EXPECT_EQ(QFileInfo(TTemporaryFile().FileName()).path(), "/tmp") << "and not the current folder";
}

TEST_F(TFiles, ANewFileNeverTakesTheNameOfAnother) {
    Put(Path("a"), "old");
    // The name that the link points to is free, but the link itself takes up its own name, so
    // creating a file there must fail too.
    QFile::link("elsewhere", Path("dangling"));
    EXPECT_THROW(TFileStream(Path("a"), fmCreateNew), EFileError);
    EXPECT_THROW(TFileStream(Path("dangling"), fmCreateNew), EFileError);
    EXPECT_EQ(Get(Path("a")), "old");
}

}
