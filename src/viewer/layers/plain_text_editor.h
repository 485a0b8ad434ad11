// The editor for plain text that a view lays over a layer.
#pragma once

#include <functional>

#include <QPlainTextEdit>

#include "foundation/settings/settings_types.h"
#include "platform/controls/input.h"

class QMenu;

namespace pixolan {

class TPXEdit : public QPlainTextEdit {
public:
    explicit TPXEdit(QWidget* parent = nullptr);

    // Makes the control high enough for its lines, never lower than it is.
    void EnlargeToFitText();

    // Shown on a right click; borrowed. Without one the editor shows a menu of its own, unless PopupMenuAuto
    // is off.
    QMenu* PopupMenu = nullptr;
    bool PopupMenuAuto = true;

    // Key 0 afterwards means that it is handled. Tab comes here too, but never gets into the text.
    std::function<void(uint16_t& key, TShiftState)> OnKeyDown;
    std::function<void(uint16_t& key, TShiftState)> OnKeyUp;

    // Fills the editor's own menu with the commands that the settings name for text editors. The actions set
    // it; until then the menu has the usual commands of a text field.
    using TPopupBuilder = void (*)(QMenu& menu, TPXEdit& edit, TPXRichEditButtons buttons);
    static void SetPopupBuilder(TPopupBuilder builder);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
};

}
