// The modal dialog for the properties of a layer.
#pragma once

#include "dialogs/forms/dialog_form.h"

namespace pixolan {

class TPixolanView;
class TPXLayerProps;

// Edits show in the view while the dialog is open.
class TPXLayerPropertiesDlg : public TPXDialogForm {
public:
    // Returns true for OK. An empty caption stands for the default one.
    static bool ShowProperties(TPixolanView& view, int layerIdx, const QString& dlgCaption = {},
                               bool revertOnCancel = true);

    // The tab with which the next dialog opens, if its layer has that tab: 0 General, 1 Style, 2 Shape, 3
    // Line, 4 Text, 5 Angle, 6 Advanced. Each dialog stores its last tab here when it closes.
    static inline int LastPage = 0;

    TPXLayerProps* const PXLayerProps;

private:
    TPXLayerPropertiesDlg(TPixolanView& view, int layerIdx, const QString& caption);
};

}
