#include "foundation/startup.h"

#include "dialogs/pxopensavedlg.h"
#include "foundation/pxsettings.h"
#include "viewer/pixolanview.h"
#include "viewer/services/view_extensions.h"

namespace pixolan {

namespace {

void OfferDialogsToViews() {
    ViewExtensions().ChooseImageFile = [](TPixolanView&) {
        TOpenPixolanDialog dialog;
        dialog.ModernDialog = PXGlobalSettings().UseWindowsOpenSaveDialogs();
        dialog.ShowFormats = pxsfImagesOnly;
        // A name alone can't say which frame was selected.
        dialog.ShowAllFrames = false;
        return dialog.Execute() ? dialog.FileName() : QString();
    };
}

}

void AddDialogsStartUp() {
    AddStartStep(TPXStartPlace::Others, OfferDialogsToViews, nullptr);
}

}
