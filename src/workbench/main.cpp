// An editor for pictures, and an example of a program that is made of the library's parts.
//
//   pixolan-workbench [FILE | FOLDER]
#include <QCommandLineParser>
#include <QDir>
#include <QIcon>
#include <QStandardPaths>
#include <QUrl>

#include "foundation/startup.h"
#include "platform/controls/application.h"
#include "platform/engines/engine.h"
#include "platform/files/native_names.h"
#include "platform/memory.h"
#include "workbench/editor_window.h"

using namespace pixolan;

int main(int argc, char** argv) {
    ShareOneHeap();
    TApplication application(argc, argv);
    application.setApplicationName("Workbench");
    application.setDesktopFileName("pixolan-workbench");
    application.setWindowIcon(QIcon::fromTheme("pixolan-workbench"));
    QCommandLineParser arguments;
    arguments.addHelpOption();
    arguments.addPositionalArgument("file", "The picture, or a folder.", "[FILE]");
    // Ends the program itself on --help or an unknown option, so no window is created in these
    // cases.
    arguments.process(application);

    // Declared before the window, and so destroyed after it.
    const TPXLibrary library;
    SetEditorDefaults();
    TEditorWindow window;
    // The config location contains the application name, so this has to come after
    // setApplicationName.
    window.KeepArrangementIn(QStandardPaths::writableLocation(QStandardPaths::AppConfigLocation) +
                             "/window.ini");
    const QString pictures = QStandardPaths::writableLocation(QStandardPaths::PicturesLocation);
    // Only the first argument counts. Without one, the pictures folder is opened, or the current
    // folder if that doesn't exist.
    const QString place = arguments.positionalArguments().value(0, QDir(pictures).exists() ? pictures : ".");
    const QString ofAddress = FileOfUrl(QUrl(place)); // some programs pass a URL
    window.GoTo(ofAddress.isEmpty() ? place : ofAddress);
    // Comes after GoTo, because a relative place such as "." is meant from the start folder.
    LeaveStartFolder();
    window.show();
    return application.exec();
}
