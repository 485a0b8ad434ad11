/*
 * Hands the views two callbacks, registered here as a start step: one lets the user pick an image
 * file, the other edits the properties of a layer.
 */
#include "foundation/startup.h"

#include "dialogs/files/folder_verbs.h"
#include "dialogs/pxopensavedlg.h"
#include "dialogs/pxxLayerPropsForm.h"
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
        // The result is only a name, which can't tell the selected frame.
        dialog.ShowAllFrames = false;
        // An empty name stands for a cancelled dialog.
        return dialog.Execute() ? dialog.FileName() : QString();
    };
    ViewExtensions().ShowLayerProperties = [](TPixolanView& view, int layer, const QString& caption) {
        // The `true` is `revertOnCancel`, since edits already show in the view before OK.
        return TPXLayerPropertiesDlg::ShowProperties(view, layer, caption, true);
    };
}

}

void AddDialogsStartUp() {
    AddStartStep(TPXStartPlace::Others, OfferDialogsToViews, nullptr);
    AddStartStep(TPXStartPlace::Others, OfferOwnVerbs, nullptr);
}

}
