#include "demo/uMain.h"
#include "foundation/pxsettings.h"
#include "foundation/startup.h"
#include "platform/controls/application.h"

int main(int argc, char** argv) {
    pixolan::TApplication application(argc, argv);
    application.setApplicationName(QStringLiteral("Pixolan"));
    const pixolan::TPXLibrary library;
    pixolan::PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = true;
    pixolan::TForm1 Form1;
    Form1.show();
    return application.exec();
}
