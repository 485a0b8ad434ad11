// The views in which dialogs show pictures, such as a source and a result.
#pragma once

#include "foundation/pxsettings.h"
#include "foundation/pxxThemes.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Keys would otherwise paste into it, and it would show that.
inline void ForbidEditing(TPixolanView& preview) {
    preview.SetKeyInteract(preview.KeyInteract() - TPXVKeyInteract{vkiLayerEditing});
}

// With the look that the settings have for previews; for a layout to take over.
inline TPixolanView* NewPreviewView() {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    auto* view = new TPixolanView;
    view->setMinimumSize(226, 140);
    ForbidEditing(*view);
    view->SetZoomFilter(settings.DefaultPreviewsZoomFilter());
    view->SetChessboardStyle(12);
    view->SetBackground(settings.PreviewImageBackgroundColor());
    view->SetBackgroundStyle(settings.PreviewImageBackgroundStyle());
    // Beside the picture the dialog goes on.
    view->SetBackgroundOuter(GetThemedColor(view->palette(), tcrPanel, clBtnFace));
    return view;
}

}
