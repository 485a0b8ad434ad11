// The views in which dialogs show pictures, such as a source and a result.
#pragma once

#include "foundation/pxsettings.h"
#include "foundation/pxxThemes.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Keeps users from pasting into a preview with the keyboard.
inline void ForbidEditing(TPixolanView& preview) {
    preview.SetKeyInteract(preview.KeyInteract() - TPXVKeyInteract{vkiLayerEditing});
}

// From 200 % on, single pixels must be visible, as in the programs' own views.
inline void SetFilterForZoom(TPixolanView& preview, double zoom,
                             TResampleFilter usual = PXGlobalSettings().DefaultPreviewsZoomFilter()) {
    const TResampleFilter filter = zoom < 200 ? usual : rfNone;
    if (preview.ZoomFilter() != filter)
        preview.SetZoomFilter(filter);
}

// Creates a view with the look that the settings specify for previews. The caller's layout takes ownership.
inline TPixolanView* NewPreviewView() {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    auto* view = new TPixolanView;
    view->setMinimumSize(226, 140);
    ForbidEditing(*view);
    view->SetZoomFilter(settings.DefaultPreviewsZoomFilter());
    view->SetChessboardStyle(12);
    view->SetBackground(settings.PreviewImageBackgroundColor());
    view->SetBackgroundStyle(settings.PreviewImageBackgroundStyle());
    // The area beside the picture looks like the dialog.
    view->SetBackgroundOuter(GetThemedColor(view->palette(), tcrPanel, clBtnFace));
    return view;
}

}
