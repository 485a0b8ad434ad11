// Other people's programs, which make files for the tests and judge ours.
#pragma once

#include <gtest/gtest.h>

#include <QByteArray>
#include <QProcess>
#include <QString>

// Runs the script in the folder, and answers with what it prints. It ends at the first command that fails,
// which is a failure of the test.
inline QByteArray Shell(const QString& folder, const QString& script) {
    QProcess shell;
    shell.setWorkingDirectory(folder);
    shell.start("bash", {"-ec", "export MAGICK_THREAD_LIMIT=1\n" + script});
    shell.waitForFinished(-1);
    EXPECT_EQ(shell.exitCode(), 0) << qPrintable(script) << shell.readAllStandardError().data();
    return shell.readAllStandardOutput();
}
