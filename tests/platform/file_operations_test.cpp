/*
 * Copies, moves, deletes and renames real files in a temporary folder and then compares names and
 * contents. The functions under test block while a message box or progress window is open, so the
 * tests play the user through timers that fire inside the event loops of those windows. The result
 * of a call is true only if everything was done; a "No" or a failed entry makes it false, though
 * the other entries may have been dealt with. Some tests also change the environment or use a
 * second file system under /dev/shm.
 */
#include <filesystem>

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QLabel>
#include <QMessageBox>
#include <QProgressDialog>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>

#include "platform/files/file_operations.h"
#include "support/printing.h"

namespace pixolan {

// Gives each test a new folder with an empty folder "target" in it, which is why "target|" turns
// up in the listings. Names given to Put, Get and List are relative to that folder. QTemporaryDir
// removes it all at the end.
class FileOperations : public testing::Test {
protected:
    // Creates the folders above the file as well, replaces an existing file and returns the full
    // path.
    QString Put(const QString& name, const QByteArray& content) {
        const QString path = fFolder.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
        return path;
    }
    // A file that can't be opened gives "(missing)", so that it can be told from an empty one.
    QByteArray Get(const QString& name) {
        QFile file(fFolder.filePath(name));
        return file.open(QIODevice::ReadOnly) ? file.readAll() : "(missing)";
    }
    // Lists everything below the folder, each name followed by a delimiter.
    QString List(const QString& folder = {}) {
        QString list;
        // Hidden and System are needed to see leftover temporary files, dangling links and pipes,
        // which QDir leaves out otherwise.
        const QDir::Filters all = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
        for (const QString& name : QDir(fFolder.filePath(folder)).entryList(all, QDir::Name))
            list += name + "|";
        return list;
    }
    // Presses a button of the next message box, and then those of the boxes after it.
    void Answer(QMessageBox::StandardButton button, QList<QMessageBox::StandardButton> further = {}) {
        // The box doesn't exist yet when this is called. The timer waits for the next event loop,
        // which is the one that the box runs while the function under test is blocked. So Answer
        // has to come before that call.
        QTimer::singleShot(0, qApp, [=, this] {
            auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
            ASSERT_TRUE(box);
            fQuestion = box->text();
            if (!further.isEmpty())
                Answer(further.first(), further.mid(1));
            box->button(button)->click();
        });
    }

    QTemporaryDir fFolder;
    QString fQuestion; // the last question
    // The comma operator creates the folder before its path is stored. This relies on fFolder
    // being declared first, since members are initialized in the order of their declaration.
    const QString fTarget = (QDir().mkpath(fFolder.filePath("target")), fFolder.filePath("target"));
};

TEST_F(FileOperations, NamesAreTakenExactly) {
    // As a pattern, this name would match abc.txt too. Deleting it must leave that file alone.
    const QString odd = Put("a*?.txt", "odd");
    Put("abc.txt", "other");
    // The percent sign and the line break would change if the name went through a URL or a list
    // with one name per line.
    const QString foreign = Put(QString::fromUtf8("\xe5\x86\x99\xe7\x9c\x9f%20\n.txt"), "photo");
    EXPECT_TRUE(ShellCopyFiles(nullptr, {odd, foreign}, fTarget, {}));
    EXPECT_EQ(List("target"), QString::fromUtf8("a*?.txt|\xe5\x86\x99\xe7\x9c\x9f%20\n.txt|"));
    EXPECT_TRUE(ShellDeleteFiles(nullptr, {odd}, false, {}));
    EXPECT_EQ(Get("abc.txt"), "other");
    // None of these names may be deleted, and a file that doesn't exist counts as a failure.
    for (const char* name : {"", "/", ".", "..", "missing"})
        EXPECT_FALSE(ShellDeleteFiles(nullptr, {name}, false, {})) << name;
}

TEST_F(FileOperations, NothingReplacesItself) {
    const QString file = Put("a.txt", "text"), folder = fFolder.path();
    // The link in the target folder leads back to a.txt. Copying the link over a.txt would mean
    // reading and replacing the same file.
    std::filesystem::create_symlink("../a.txt", fTarget.toStdString() + "/a.txt");
    for (auto* transfer : {ShellCopyFiles, ShellMoveFiles}) {
        EXPECT_FALSE(transfer(nullptr, {file}, folder, {}));
        EXPECT_FALSE(transfer(nullptr, {fTarget + "/a.txt"}, folder, {})) << "a link onto its own target";
        EXPECT_FALSE(transfer(nullptr, {fTarget}, fTarget, {})) << "a folder into itself";
        EXPECT_EQ(Get("a.txt"), "text");
    }
    // With this option, a copy beside the original is allowed and gets a number before its
    // extension: "a (2).txt".
    EXPECT_TRUE(ShellCopyFiles(nullptr, {file}, folder, {pxfoRenameOnCollision}));
    EXPECT_EQ(Get("a (2).txt"), "text");
    EXPECT_EQ(List(), "a (2).txt|a.txt|target|");
    Put("target/2024.05 Holiday/one.txt", "text");
    // In the name of a folder, a dot doesn't begin an extension. The number goes to the end and
    // not after "2024".
    EXPECT_TRUE(ShellCopyFiles(nullptr, {fTarget + "/2024.05 Holiday"}, fTarget, {pxfoRenameOnCollision}));
    EXPECT_EQ(Get("target/2024.05 Holiday (2)/one.txt"), "text");
}

TEST_F(FileOperations, FoldersAreJoinedAndFilesReplacedAfterAQuestion) {
    Put("album/one.txt", "new one");
    Put("album/inner/two.txt", "new two");
    // The target of the link doesn't exist, so the link can only be moved as a link and not by way
    // of what it points to.
    std::filesystem::create_symlink("nowhere", fFolder.filePath("album/link").toStdString());
    Put("target/album/one.txt", "old one");
    Put("target/album/three.txt", "old three");
    // The slash at the end must not matter. The part after it is empty, but the folder is still
    // called album in the target.
    const QString album = fFolder.filePath("album") + "/";

    Answer(QMessageBox::No);
    EXPECT_FALSE(ShellMoveFiles(nullptr, {album}, fTarget, {pxfoConfirm}));
    EXPECT_EQ(Get("target/album/one.txt"), "old one");
    EXPECT_EQ(Get("target/album/inner/two.txt"), "new two");
    // Only one.txt exists on both sides, so only this file is asked about. The folder inner and
    // the link have moved already, and album stays because it isn't empty.
    EXPECT_EQ(List("album"), "one.txt|") << "what was kept stays where it was";

    Answer(QMessageBox::Yes);
    EXPECT_TRUE(ShellMoveFiles(nullptr, {album}, fTarget, {pxfoConfirm}));
    EXPECT_EQ(Get("target/album/one.txt"), "new one");
    // The second move takes the last file, and the emptied source folder goes with it.
    EXPECT_EQ(List(), "target|");
    EXPECT_EQ(List("target/album"), "inner|link|one.txt|three.txt|");
}

// This holds however long the user thinks. A progress window above the question would get the click instead.
TEST_F(FileOperations, AnOpenQuestionStaysInFrontAndTheRestGoesOn) {
    const QStringList files{Put("a.txt", "new"), Put("b.txt", "b"), Put("c.txt", "c")};
    Put("target/a.txt", "old");
    // QProgressDialog shows itself after 4 seconds by default. At 4.5 seconds it would have
    // appeared above the question if nothing held it back.
    QTimer::singleShot(4500, [] {
        EXPECT_TRUE(qobject_cast<QMessageBox*>(QApplication::activeModalWidget()));
        for (QWidget* window : QApplication::topLevelWidgets()) {
            if (auto* progress = qobject_cast<QProgressDialog*>(window))
                EXPECT_FALSE(progress->isVisible());
            else if (auto* question = qobject_cast<QMessageBox*>(window))
                question->button(QMessageBox::No)->click();
        }
    });
    // The "No" is for a.txt only. b.txt and c.txt are still copied, but the result is false
    // because one file was left out.
    EXPECT_FALSE(ShellCopyFiles(nullptr, files, fTarget, {pxfoConfirm, pxfoShowProgress}));
    EXPECT_EQ(List("target"), "a.txt|b.txt|c.txt|");
    EXPECT_EQ(Get("target/a.txt"), "old");
}

TEST_F(FileOperations, ACopyKeepsDatePermissionsAndStars) {
    const QString file = Put("a.txt", "text");
    // Not every file system takes such attributes. If this one doesn't, the copy is expected to
    // have none, and getxattr returns -1. Otherwise it returns the length of the value, 1. The
    // attribute comes before the permissions, since it can't be set on a file that is read-only.
    const bool hasStars = setxattr(file.toUtf8(), "user.baloo.rating", "8", 1, 0) == 0;
    ASSERT_TRUE(QFile::setPermissions(file, QFile::ReadOwner | QFile::ExeOwner));
    // A date 99 hours back can't be mistaken for the time of the copy.
    std::filesystem::last_write_time(file.toStdString(),
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(99));
    ASSERT_TRUE(ShellCopyFiles(nullptr, {file}, fTarget, {pxfoShowProgress}));
    const QFileInfo from(file), to(fTarget + "/a.txt");
    EXPECT_EQ(to.lastModified(), from.lastModified());
    EXPECT_EQ(to.permissions(), from.permissions());
    char stars = 0;
    EXPECT_EQ(getxattr(to.filePath().toUtf8(), "user.baloo.rating", &stars, 1), hasStars ? 1 : -1);
    // Shows that no temporary file is left beside the copy.
    EXPECT_EQ(List("target"), "a.txt|");
}

// The name could be taken for HTML.
TEST_F(FileOperations, ShowTheNameOfAFileAsItStands) {
    const QString file = Put("<img src=file:x>.jpg", "text");
    QString shown;
    // Runs once the copy handles events. If no progress window exists by then, "shown" stays empty
    // and the last check fails.
    QTimer::singleShot(0, [&] {
        for (const QWidget* window : QApplication::topLevelWidgets())
            if (const auto* progress = qobject_cast<const QProgressDialog*>(window)) {
                shown = progress->labelText();
                // By default, a QLabel guesses whether its text is HTML. With this name it would
                // look for a picture instead of showing the text.
                EXPECT_EQ(progress->findChild<QLabel*>()->textFormat(), Qt::PlainText);
            }
    });
    EXPECT_TRUE(ShellCopyFiles(nullptr, {file}, fTarget, {pxfoShowProgress}));
    EXPECT_EQ(shown, "<img src=file:x>.jpg");
}

TEST_F(FileOperations, MovesToAnotherFileSystem) {
    // A file can't be renamed from one file system to another, so the move has to copy the
    // contents and delete the originals.
    QTemporaryDir other("/dev/shm/pixolanXXXXXX");
    if (!other.isValid())
        GTEST_SKIP() << "no second file system";
    Put("album/inner/two.txt", QByteArray(9 << 20, 'x'));
    ASSERT_TRUE(ShellMoveFiles(nullptr, {fFolder.filePath("album")}, other.path(), {}));
    // 9 << 20 is 9437184 bytes. The size shows that the file came over whole.
    EXPECT_EQ(QFileInfo(other.filePath("album/inner/two.txt")).size(), 9 << 20);
    EXPECT_EQ(List(), "target|");
}

TEST_F(FileOperations, WhatCannotGoToTheWastebasketStays) {
    const QByteArray home = qgetenv("HOME"), data = qgetenv("XDG_DATA_HOME");
    // Both variables lead into the test's folder, so the wastebasket is data/Trash there and the
    // user's own isn't touched.
    qputenv("HOME", fFolder.path().toUtf8());
    qputenv("XDG_DATA_HOME", fFolder.filePath("data").toUtf8());
    const QString file = Put("a.txt", "text");
    EXPECT_TRUE(ShellDeleteFiles(nullptr, {file}, true, {}));
    EXPECT_EQ(Get("data/Trash/files/a.txt"), QByteArray("text"));
    // The second a.txt gets the name a.txt.2 in the wastebasket, and the first one stays. The info
    // file stores the path in percent encoding: the "%" of "%20" becomes %25 and the line break
    // %0A, which gives My%2520%0APhoto.
    EXPECT_TRUE(ShellDeleteFiles(nullptr, {Put("a.txt", "again"), Put("My%20\nPhoto", "")}, true, {}));
    EXPECT_EQ(Get("data/Trash/files/a.txt") + Get("data/Trash/files/a.txt.2"), "textagain");
    EXPECT_TRUE(Get("data/Trash/info/My%20\nPhoto.trashinfo").contains("/My%2520%0APhoto\nDeletionDate="));
    ASSERT_TRUE(QDir(fFolder.filePath("data")).removeRecursively());
    const QString second = Put("b.txt", "text");
    // A file where the data folder should be makes it impossible to create the wastebasket. The
    // system's message for that is "Not a directory", which the question below has to quote.
    Put("data", "a file in the wastebasket's place");
    EXPECT_FALSE(ShellDeleteFiles(nullptr, {second}, true, {}));
    EXPECT_EQ(Get("b.txt"), QByteArray("text"));
    // If the file can't go into the wastebasket, the user may delete it for good.
    const QMessageBox::StandardButton yes = QMessageBox::Yes, no = QMessageBox::No;
    // The first box asks about the wastebasket, the second about deleting for good. fQuestion
    // keeps the text of the second.
    Answer(yes, {no});
    EXPECT_FALSE(ShellDeleteFiles(nullptr, {second}, true, {pxfoConfirm, pxfoShowErrors}));
    EXPECT_EQ(Get("b.txt"), QByteArray("text"));
    EXPECT_TRUE(fQuestion.contains("Not a directory") && fQuestion.endsWith("This can't be undone."));
    Answer(yes, {yes});
    EXPECT_TRUE(ShellDeleteFiles(nullptr, {second}, true, {pxfoConfirm, pxfoShowErrors}));
    EXPECT_EQ(List(), "data|target|");
    // Another disk has a wastebasket of its own.
    QTemporaryDir other("/dev/shm/pixolanXXXXXX");
    // On another file system, the wastebasket is a folder at its top with the user's number in its
    // name. If one exists already, this part is left out, because the folder is removed
    // afterwards.
    const QString basket = "/dev/shm/.Trash-" + QString::number(getuid());
    if (other.isValid() && !QFile::exists(basket)) {
        QFile(other.filePath("c.txt")).open(QIODevice::WriteOnly);
        EXPECT_TRUE(ShellDeleteFiles(nullptr, {other.filePath("c.txt")}, true, {}));
        EXPECT_TRUE(QFile::exists(basket + "/files/c.txt"));
        QDir(basket).removeRecursively();
    }
    qputenv("HOME", home);
    // An empty value counts as not set, so the variable is removed then.
    data.isEmpty() ? qunsetenv("XDG_DATA_HOME") : qputenv("XDG_DATA_HOME", data);
}

TEST_F(FileOperations, TheQuestionSaysWhetherFoldersGo) {
    // Cutting the 6 characters of "/b.txt" leaves the path of the folder "one".
    const QString file = Put("a.txt", ""), one = Put("one/b.txt", "").chopped(6), two = fTarget;
    const std::pair<QStringList, QString> cases[] = {{{file, file}, "2 files"},
                                                     {{one, two}, "2 folders with all their contents"},
                                                     {{one, file}, "2 files and folders with all"}};
    for (const auto& [names, text] : cases) {
        // "No" leaves everything in place, so the later cases find the same files and folders.
        Answer(QMessageBox::No);
        EXPECT_FALSE(ShellDeleteFiles(nullptr, names, true, {pxfoConfirm}));
        EXPECT_TRUE(fQuestion.startsWith("Move " + text)) << fQuestion.toStdString();
    }
}

TEST_F(FileOperations, GoesOnAfterAnEntryThatFails) {
    for (const char* name : {"a", "b", "y", "z"})
        Put(QString("private/") + name, "text");
    const std::string folder = fFolder.filePath("private").toStdString();
    // A pipe can't be copied like a file. The names lie between those of the files, so that some
    // files come after a failure even if the entries are taken in order.
    for (const char* pipe : {"/c", "/m", "/x"})
        ASSERT_EQ(mkfifo((folder + pipe).c_str(), 0600), 0);
    chmod(folder.c_str(), 0700);
    EXPECT_FALSE(ShellCopyFiles(nullptr, {fFolder.filePath("private")}, fTarget, {}));
    EXPECT_EQ(List("target/private"), "a|b|y|z|");
    // The folder gets its permissions although some of its entries failed.
    EXPECT_EQ(std::filesystem::status(fTarget.toStdString() + "/private").permissions(),
              std::filesystem::perms::owner_all);
}

TEST_F(FileOperations, NoFolderJoinsOneThatHoldsIt) {
    Put("n/a/a/file", "outer");
    Put("n/a/a/a/file", "inner");
    // n/a/a would become n/a, the folder that holds it. Joining the two would put n/a/a/a/file in
    // the place of n/a/a/file, so nothing may move.
    EXPECT_FALSE(ShellMoveFiles(nullptr, {fFolder.filePath("n/a/a")}, fFolder.filePath("n"), {}));
    EXPECT_EQ(Get("n/a/a/file") + Get("n/a/a/a/file"), "outerinner");
}

TEST_F(FileOperations, RenamingNeverReplaces) {
    const QString file = Put("a.txt", "a");
    Put("b.txt", "b");
    // A new name may not be taken, empty or a path, whether it leads down or up.
    for (const char* name : {"b.txt", "target/c.txt", "../c.txt", "..", ""})
        EXPECT_FALSE(ShellRenameFile(nullptr, file, name, {})) << name;
    EXPECT_EQ(Get("a.txt") + Get("b.txt"), "ab");
    EXPECT_TRUE(ShellRenameFile(nullptr, file, "c.txt", {}));
    EXPECT_EQ(List(), "b.txt|c.txt|target|");
}

}
