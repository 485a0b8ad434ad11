/*
 * Runs a folder watcher against a real temporary folder: each test changes files through Qt or the
 * shell and compares the notices that come back. The fixture turns a notice into a short text, a
 * sign for the action and the path below the folder, and keeps error codes in a second list.
 * Notices arrive later than the changes that cause them, so the tests wait for a marker, a count
 * or an error before they compare.
 */
#include <sys/stat.h>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <QThread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/definitions/errors.h"
#include "foundation/desktop/folder_watch.h"
#include "platform/controls/application.h"
#include "platform/files/files.h"
#include "support/shell.h"
#include "support/waiting.h"

namespace pixolan {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class FolderWatch : public testing::Test {
protected:
    FolderWatch() {
        fWatch.OnNotify = [this](void*, TWatchAction action, const QString& fileName) {
            // The action's number picks the sign, so this string must follow the order of
            // TWatchAction: added, removed, changed, old name, new name. The extra 1 skips the
            // slash, so that sub/b inside the folder becomes "+sub/b".
            const std::string event = "+-*<>"[action] + fileName.mid(fFolder.path().size() + 1).toStdString();
            // Only a repeat right after its twin is dropped. One write may be told as several
            // changes, and how many is not what the tests are about.
            if (fEvents.empty() || fEvents.back() != event)
                fEvents.push_back(event);
        };
        fWatch.OnError = [this](void*, int code, const QString&) { fErrors.push_back(code); };
    }
    QString Path(const char* name) { return fFolder.filePath(name); }
    void Write(const char* name) {
        QFile file(Path(name));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write("x");
    }
    // Returns the events so far. A folder created now marks the end of the changes.
    std::vector<std::string> Events() {
        // The number makes each marker new, so a wait can't end on an earlier one. Tests that
        // narrow the actions or options must keep waAdded and woFolderName, or the marker is never
        // told and the wait fails.
        const std::string end = "+end" + std::to_string(++fRounds);
        QDir().mkdir(Path(end.c_str() + 1));
        EXPECT_TRUE(WaitUntil([&] { return !fEvents.empty() && fEvents.back() == end; }));
        std::vector<std::string> events = std::exchange(fEvents, {});
        events.pop_back();
        return events;
    }

    // Declared before fWatch and therefore destroyed after it.
    QTemporaryDir fFolder;
    TPXFolderWatch fWatch;
    std::vector<std::string> fEvents;
    std::vector<int> fErrors;
    int fRounds = 0;
};

TEST_F(FolderWatch, MissesNothingAndHidesUnfinishedFiles) {
    // These folders exist before the watch starts, and the write to the last of them follows Start
    // at once, so Start has to cover existing subfolders too.
    for (int i = 0; i < 300; ++i)
        QDir().mkdir(Path("sub") + QString::number(i));
    fWatch.SetWatchSubTree(true);
    // The final slash must not show up in reported names, since the fixture cuts off exactly one.
    fWatch.Start(fFolder.path() + '/');
    Write("sub299/first");
    // The same name comes and goes 200 times. The rename notices in between keep the fixture from
    // merging the "+scan" events, so a count below 200 means a lost one.
    for (int i = 0; i < 200; ++i) {
        Write("scan");
        QFile::rename(Path("scan"), Path("done") + QString::number(i));
    }
    TFileReplacement(Path("saved")).Commit();
    const std::vector<std::string> events = Events();
    EXPECT_THAT(events, testing::Contains("+sub299/first"));
    EXPECT_THAT(events, testing::Contains("+scan").Times(200));
    EXPECT_THAT(events, testing::Each(testing::Not(testing::HasSubstr(".tmp"))));
}

TEST_F(FolderWatch, ReportsWhatHappensToFiles) {
    QDir().mkdir(Path("sub"));
    fWatch.Start(fFolder.path());
    ASSERT_TRUE(fWatch.Running());
    Write("a");
    EXPECT_THAT(Events(), ElementsAre("+a", "*a"));
    QFile::rename(Path("a"), Path("b"));
    EXPECT_THAT(Events(), ElementsAre("<a", ">b"));
    // Without the subtree, a move into a subfolder is a removal and a move out of it an addition;
    // only a rename within the folder gives a pair.
    QFile::rename(Path("b"), Path("sub/b"));
    EXPECT_THAT(Events(), ElementsAre("-b")) << "left the folder";
    QFile::rename(Path("sub/b"), Path("c"));
    QFile::remove(Path("c"));
    EXPECT_THAT(Events(), ElementsAre("+c", "-c"));
    Write("sub/unseen");
    // Temporary names are hidden whatever their case. The marker still arrives, so an empty list
    // means silence and not delay.
    Write("~x.TMP");
    EXPECT_THAT(Events(), IsEmpty());
}

TEST_F(FolderWatch, FollowsSubfoldersThroughRenames) {
    fWatch.SetWatchSubTree(true);
    fWatch.SetWatchActions({waAdded, waRemoved});
    fWatch.Start(fFolder.path());
    // Both folders and the file may exist before the watcher can attach to the first, yet each is
    // expected once, the outer ones first.
    QDir().mkpath(Path("one/two"));
    Write("one/two/a");
    EXPECT_THAT(Events(), ElementsAre("+one", "+one/two", "+one/two/a"));
    // The rename itself isn't among the chosen actions, but later paths must start with the new
    // name, even two levels down.
    QDir().rename(Path("one"), Path("other"));
    Write("other/two/b");
    EXPECT_THAT(Events(), ElementsAre("+other/two/b"));
    QDir(Path("other")).removeRecursively();
    EXPECT_THAT(Events(),
                testing::UnorderedElementsAre("-other/two/a", "-other/two/b", "-other/two", "-other"));
}

TEST_F(FolderWatch, OptionsChooseTheKindOfChange) {
    Write("a");
    // Without an option for file names or contents, neither the new file b nor the second write to
    // a is told; the one "*a" comes from chmod.
    fWatch.SetWatchOptions({woFolderName, woAttributes});
    fWatch.Start(fFolder.path());
    Write("a");
    Write("b");
    ::chmod(QFile::encodeName(Path("a")), 0600);
    EXPECT_THAT(Events(), ElementsAre("*a"));
}

TEST_F(FolderWatch, AFolderThatGoesCausesOneError) {
    fWatch.Start(fFolder.path());
    fFolder.remove();
    EXPECT_TRUE(WaitUntil([&] { return !fErrors.empty(); }));
    // Gives a second error time to arrive before the list is compared.
    QThread::msleep(20);
    QCoreApplication::processEvents();
    EXPECT_THAT(fErrors, ElementsAre(ENOENT));
    fWatch.Stop();
    // Start without an argument takes the folder set before. As that is gone, the watch just
    // doesn't run, whereas a watch that never had a folder throws.
    fWatch.Start();
    EXPECT_FALSE(fWatch.Running());
    EXPECT_THROW(TPXFolderWatch().Start(), EPXException);
}

// Also when a program, such as a terminal, works in the old folder.
TEST_F(FolderWatch, AnotherFolderInItsPlaceIsNoticed) {
    // The folder is read when the guard is made, before the loop moves the process into folders
    // that get deleted.
    const auto former = qScopeGuard([folder = QDir::currentPath()] { QDir::setCurrent(folder); });
    // The watched path ends up at another folder in three ways: deleted and made anew, moved away
    // with its parent, or reached through a replaced link. With -T, mv replaces the link instead
    // of moving into the folder behind it.
    const std::pair<const char*, const char*> changes[] = {
        {"runs/1", "rm -r runs/1; mkdir runs/1"},
        {"runs/1", "mv runs runs.old; mkdir -p runs/1"},
        {"latest", "ln -s runs/2 new; mv -T new latest"},
    };
    for (const auto& [watched, change] : changes) {
        Shell(fFolder.path(), "rm -rf *; mkdir -p runs/1 runs/2; ln -s runs/1 latest");
        fWatch.Start(Path(watched));
        // A deleted folder lives on while a process works in it, so the watcher can't wait for it
        // to be released.
        QDir::setCurrent(Path("runs/1"));
        fErrors.clear();
        Shell(fFolder.path(), change);
        EXPECT_TRUE(WaitUntil([&] { return !fErrors.empty(); })) << change;
        EXPECT_THAT(fErrors, ElementsAre(ENOENT)) << change;
        fWatch.Stop();
    }
}

TEST_F(FolderWatch, AHandlerMayDestroyTheWatch) {
    auto watch = std::make_unique<TPXFolderWatch>();
    std::string last;
    // A hundred characters don't fit into the string object itself, so a handler destroyed during
    // its own call would read freed memory here.
    watch->OnNotify = [&, text = std::string(100, 'x')](void*, TWatchAction, const QString&) {
        watch.reset();
        last = text; // the handler's captures live until it returns
    };
    watch->Start(fFolder.path());
    Write("a");
    Write("b");
    EXPECT_TRUE(WaitUntil([&] { return !watch; }));
    EXPECT_EQ(last, std::string(100, 'x'));
}

TEST_F(FolderWatch, NoticesKeepTheirOrderWhateverAHandlerDoes) {
    SetExceptionViewer([](const QString&) {});
    // The first notice, for a, creates d and waits inside the handler, so b, c and d are delivered
    // in nested calls that return early. Then it throws, which must neither lose a notice nor
    // repeat one.
    fWatch.OnNotify = [&](void*, TWatchAction, const QString& fileName) {
        fEvents.push_back(fileName.back().toLatin1() + std::string());
        if (fEvents.size() > 1)
            return;
        Write("d");
        EXPECT_TRUE(WaitUntil([&] { return fEvents.back() == "d"; })); // as in a message box
        throw EPXException("Refused");
    };
    fWatch.SetWatchActions({waAdded});
    fWatch.Start(fFolder.path());
    for (const char* name : {"a", "b", "c"})
        Write(name);
    EXPECT_TRUE(WaitUntil([&] { return fEvents.size() == 4; }));
    EXPECT_THAT(fEvents, ElementsAre("a", "b", "c", "d"));
    // Whatever is still queued runs while the silent viewer is in place.
    QCoreApplication::processEvents();
    SetExceptionViewer({});
}

TEST_F(FolderWatch, ManyNoticesDoNotPileUp) {
    constexpr int Files = 300;
    int told = 0, depth = 0, deepest = 0;
    // Each call runs the event loop again, which could nest 300 calls. The test allows a depth of
    // 10 and still wants every file told once.
    fWatch.OnNotify = [&](void*, TWatchAction, const QString&) {
        deepest = std::max(deepest, ++depth);
        QCoreApplication::processEvents();
        --depth;
        ++told;
    };
    fWatch.SetWatchActions({waAdded});
    fWatch.Start(fFolder.path());
    for (int i = 0; i < Files; ++i)
        Write(std::to_string(i).c_str());
    EXPECT_TRUE(WaitUntil([&] { return told == Files; }));
    EXPECT_LE(deepest, 10);
}

}

}
