// thumbnail FILE SMALL: opens a file or an address, saves a small copy and shows it.
#include <iostream>

#include "foundation/pxsettings.h"
#include "foundation/startup.h"
#include "io/pixolanio.h"
#include "platform/controls/application.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

int main(int argc, char** argv) {
    pixolan::TApplication application(argc, argv); // shows what a slot raises, and goes on
    const pixolan::TPXLibrary library;             // without it no format is known
    // Photographs that were taken upright are shown so.
    pixolan::PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = true;
    pixolan::TPixolanView view;
    try {
        if (argc != 3)
            return 1;
        if (view.IO().LoadFromFile(argv[1], true)) {
            view.Proc().Resample(320, 320, pixolan::rfLanczos3, /*maintainAspectRatio=*/true);
            view.IO().SaveToFile(argv[2], 0); // 0: the extension names the format
        }
        if (view.IO().Aborting()) {
            std::cerr << view.IO().FailureText().toStdString() << '\n';
            return 1;
        }
    } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return 1;
    }
    view.resize(400, 400);
    view.show();
    return application.exec();
}
