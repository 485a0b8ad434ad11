// The views in which dialogs show a source and a result.
#pragma once

#include "foundation/pxsettings.h"
#include "foundation/pxxThemes.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// With the look that the settings have for previews; for a layout to take over.
inline TPixolanView* NewPreviewView() {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    auto* view = new TPixolanView;
    view->setMinimumSize(226, 140);
    view->SetKeyInteract(view->KeyInteract() - TPXVKeyInteract{vkiLayerEditing}); // such as Paste
    view->SetZoomFilter(settings.DefaultPreviewsZoomFilter());
    view->SetChessboardStyle(12);
    view->SetBackground(settings.PreviewImageBackgroundColor());
    view->SetBackgroundStyle(settings.PreviewImageBackgroundStyle());
    // Beside the picture the dialog goes on.
    view->SetBackgroundOuter(GetThemedColor(view->palette(), tcrPanel, clBtnFace));
    return view;
}

}
