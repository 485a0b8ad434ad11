/*
 * Checks for several values of LD_LIBRARY_PATH whether LeaveStartFolder changes the current
 * folder.
 */
#include <gtest/gtest.h>

#include <QDir>
#include <QScopeGuard>
#include <QTemporaryDir>

#include "platform/engines/engine.h"

using namespace pixolan;

// The dynamic loader keeps the names of LD_LIBRARY_PATH as they were when the program started.
TEST(Engines, TheStartFolderIsLeftUnlessTheirLibrariesAreLookedUpFromThere) {
    // The captures take the old values now, before the test changes them.
    const auto restored = qScopeGuard([place = QDir::currentPath(), path = qgetenv("LD_LIBRARY_PATH")] {
        QDir::setCurrent(place);
        qputenv("LD_LIBRARY_PATH", path);
    });
    const QTemporaryDir start;
    // "libs" and the "." after the colon are relative and keep the folder. Empty and absolute
    // entries and $ORIGIN don't.
    for (const auto& [path, stays] : {std::pair{"libs", true},
                                      {"/opt/lib:.", true},
                                      {"", false},
                                      {":/opt/lib", false},
                                      {"$ORIGIN/lib;/opt/lib", false}}) {
        // An earlier round may have left the folder.
        QDir::setCurrent(start.path());
        qputenv("LD_LIBRARY_PATH", path);
        LeaveStartFolder();
        EXPECT_EQ(QDir::current() == QDir(start.path()), stays) << path;
    }
}
