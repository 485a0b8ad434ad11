// What the tests of commands share: running one on a control, answering its dialogs, hearing its complaints.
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

    // Those since the last call.
    QStringList Complaints() {
        for (int i = 0; i < 3; ++i)
            QApplication::processEvents();
        return std::exchange(fComplaints, {});
    }

    QStringList NextComplaints() {
        WaitUntil([this] { return !fComplaints.isEmpty(); });
        return Complaints();
    }

    // Bound, up to date, and the control's.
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

    // Nothing cancels the box.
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

    // An empty name cancels the dialog. The answer is how many were shown.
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

    // Runs other people's tools in the test's folder. The answer is what they print.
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
