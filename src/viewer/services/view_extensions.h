// Functions that the menus, toolbars and dialogs above a view provide to it. They set them when they start;
// without them a view has no menu and no toolbar.
#pragma once

#include <functional>
#include <optional>

#include "viewer/view_types.h"

class QMenu;

namespace pixolan {

struct TPXViewExtensions {
    // Adds the commands that the settings name for the mode.
    std::function<void(TPixolanView&, TPXViewMode, QMenu&)> FillPopupMenu;
    // Shows the hovering toolbar for a mode, or hides it.
    std::function<void(TPixolanView&, std::optional<TPXViewMode>)> ShowHoverToolbar;
    // Returns true when the user has confirmed. An empty caption stands for the dialog's own.
    std::function<bool(TPixolanView&, int layer, const QString& caption)> ShowLayerProperties;
    // Returns an empty name when the user has cancelled. The default is the desktop's dialog, which has no
    // preview.
    std::function<QString(TPixolanView&)> ChooseImageFile;
};

TPXViewExtensions& ViewExtensions();

}
