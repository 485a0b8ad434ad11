// Runs other programs, which create files for the tests and check ours.
#pragma once

#include <gtest/gtest.h>

#include <QByteArray>
#include <QProcess>
#include <QString>

// Runs the script in the folder, and returns its output. The script ends at the first command that fails,
// which makes the test fail.
inline QByteArray Shell(const QString& folder, const QString& script) {
    QProcess shell;
    shell.setWorkingDirectory(folder);
    shell.start("bash", {"-ec", "export MAGICK_THREAD_LIMIT=1\n" + script});
    shell.waitForFinished(-1);
    EXPECT_EQ(shell.exitCode(), 0) << qPrintable(script) << shell.readAllStandardError().data();
    return shell.readAllStandardOutput();
}
