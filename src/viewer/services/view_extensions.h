// What a view leaves to the menus, toolbars and dialogs above it. Those set these at their start;
// without them a view has no menu and no toolbar.
#pragma once

#include <functional>
#include <optional>

#include "viewer/view_types.h"

class QMenu;

namespace pixolan {

struct TPXViewExtensions {
    // With the commands that the settings name for the mode.
    std::function<void(TPixolanView&, TPXViewMode, QMenu&)> FillPopupMenu;
    // Shows the hovering toolbar for a mode, or hides it.
    std::function<void(TPixolanView&, std::optional<TPXViewMode>)> ShowHoverToolbar;
    // True when the user has confirmed. An empty caption is the dialog's own.
    std::function<bool(TPixolanView&, int layer, const QString& caption)> ShowLayerProperties;
    // Empty when the user has cancelled. At first the desktop's dialog, which has no preview.
    std::function<QString(TPixolanView&)> ChooseImageFile;
};

TPXViewExtensions& ViewExtensions();

}
