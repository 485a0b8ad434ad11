// thumbnail FILE SMALL: opens a file or an address, saves a small copy and shows it.
#include <iostream>

#include <pixolan/foundation/pxsettings.h>
#include <pixolan/foundation/startup.h>
#include <pixolan/io/pixolanio.h>
#include <pixolan/platform/controls/application.h>
#include <pixolan/processing/pixolanproc.h>
#include <pixolan/viewer/pixolanview.h>

using namespace pixolan;

int main(int argc, char** argv) try {
    TApplication application(argc, argv);
    const TPXLibrary library; // without it no format is known
    // Photographs that were taken upright are shown so.
    PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = true;
    const QStringList names = application.arguments();

    TPixolanView view;
    if (view.IO().LoadFromFile(names.value(1), true)) {
        view.Proc().Resample(320, 320, rfLanczos3, /*maintainAspectRatio=*/true);
        view.IO().SaveToFile(names.value(2), 0); // 0: the extension names the format
    }
    if (view.IO().Aborting())
        throw std::runtime_error(view.IO().FailureText().toStdString());
    view.resize(400, 400);
    view.show();
    return application.exec();
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
}
