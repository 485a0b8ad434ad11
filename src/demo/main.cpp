#include "demo/uMain.h"
#include "foundation/pxsettings.h"
#include "foundation/startup.h"
#include "platform/controls/application.h"
#include "platform/engines/engine.h"
#include "platform/memory.h"

int main(int argc, char** argv) {
    pixolan::ShareOneHeap();
    pixolan::TApplication application(argc, argv);
    application.setApplicationName(QStringLiteral("Pixolan"));
    const pixolan::TPXLibrary library;
    pixolan::PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = true;
    // Shows wide-gamut photographs in their true colours. They are converted to sRGB on loading, but nothing
    // is saved here.
    pixolan::PXGlobalSettings().SetEnableCMS(true);
    pixolan::LeaveStartFolder();
    pixolan::TForm1 Form1;
    Form1.show();
    return application.exec();
}
