// Provides what the tests of commands share: running a command on a control, answering its dialogs, and
// collecting its error messages.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QFile>
#include <QFileDialog>
#include <QInputDialog>
#include <QLineEdit>
#include <QTemporaryDir>

#include "actions/pxxActionsLayers.h"
#include "dialogs/hand.h"
#include "io/pixolanio.h"
#include "platform/controls/application.h"
#include "support/printing.h"
#include "support/shell.h"

namespace pixolan {

class TCommandTest : public ::testing::Test {
protected:
    TCommandTest() {
        SetExceptionViewer([this](const QString& text) { fComplaints += text; });
    }
    ~TCommandTest() override {
        EXPECT_EQ(Complaints(), QStringList());
        SetExceptionViewer({});
    }

    // Returns the messages since the last call.
    QStringList Complaints() {
        for (int i = 0; i < 3; ++i)
            QApplication::processEvents();
        return std::exchange(fComplaints, {});
    }

    QStringList NextComplaints() {
        WaitUntil([this] { return !fComplaints.isEmpty(); });
        return Complaints();
    }

    // Returns a command that is bound to the control, up to date, and owned by the control.
    template <typename Command, typename... Options>
    static Command& For(QWidget& control, Options... options) {
        auto* command = new Command(&control, options...);
        EXPECT_TRUE(command->BindTo(&control));
        command->Update();
        return *command;
    }

    static bool IsEnabled(TPXAction& command) {
        command.Update();
        return command.Enabled();
    }

    static bool IsChecked(TPXAction& command) {
        command.Update();
        return command.Checked();
    }

    // Runs a command and enters a text into its input box. Without a text, the box is cancelled.
    static void Answer(TPXAction& command, const std::optional<QString>& text) {
        const hand::TInDialog<QInputDialog> user([&](QInputDialog& box) {
            if (text) {
                box.setTextValue(*text);
                box.accept();
            }
        });
        command.Execute();
        EXPECT_EQ(user.Count, 1);
    }

    // Runs a command and chooses a name in its file dialog. An empty name cancels the dialog. Returns the
    // number of dialogs that were shown.
    static int Choose(TPXAction& command, const QString& fileName) {
        const hand::TInDialog<QFileDialog> user([&](QFileDialog& dialog) {
            if (fileName.isEmpty())
                return;
            dialog.findChild<QLineEdit*>("fileNameEdit")->setText(fileName);
            static_cast<QDialog&>(dialog).accept();
        });
        EXPECT_TRUE(command.Execute());
        return user.Count;
    }

    // Runs other programs in the test's folder, and returns their output.
    QString Shell(const QString& script) { return ::Shell(folder.path(), script).trimmed(); }

    QString Path(const QString& name) const { return folder.filePath(name); }

    QByteArray Bytes(const QString& name) const {
        QFile file(Path(name));
        EXPECT_TRUE(file.open(QFile::ReadOnly));
        return file.readAll();
    }

    static void ShowPicture(TPixolanView& view) {
        TPXBitmap picture(120, 80, px24RGB, clTeal);
        picture.FillRect(10, 10, 30, 30, clRed);
        view.resize(300, 200);
        view.Assign(picture);
        view.Proc().SetAutoUndo(true);
        view.Proc().SetUndoLimit(10);
    }

    QTemporaryDir folder;

private:
    QStringList fComplaints;
};

}
