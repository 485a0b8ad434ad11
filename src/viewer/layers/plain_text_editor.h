// The editor for plain text that a view lays over a layer.
#pragma once

#include <functional>

#include <QTextEdit>

#include "foundation/pxxDefs.h"
#include "foundation/settings/settings_types.h"
#include "platform/controls/input.h"
#include "platform/events.h"

class QMenu;

namespace pixolan {

class TPXEdit : public QTextEdit, public TEventSource {
public:
    explicit TPXEdit(QWidget* parent = nullptr);

    // Lines end in CR LF. Setting the text doesn't call OnChange.
    QString Text() const;
    void SetText(const QString& text);
    void SetAlignment(TPXAlignment alignment);
    void SetColors(TColor text, TColor background);
    void SetWrapWidth(int pixels);

    // Returns the width of the longest line, with room for one more letter.
    int WidestLine() const;
    // Makes the control high enough for its lines, never lower than it is.
    void EnlargeToFitText();

    // The menu for a right click, which belongs to the caller. Without it the editor shows a menu of its own,
    // unless PopupMenuAuto is off.
    QMenu* PopupMenu = nullptr;
    bool PopupMenuAuto = true;

    // The handler sets `key` to 0 when it has handled it. Tab is reported too, but never gets into the text.
    std::function<void(uint16_t& key, TShiftState)> OnKeyDown;
    std::function<void(uint16_t& key, TShiftState)> OnKeyUp;
    std::function<void()> OnChange;
    std::function<void()> OnClick;

    // Fills the editor's own menu with the commands that the settings name for text editors. Until `actions/`
    // sets a builder, the menu has the usual commands of a text field.
    using TPopupBuilder = void (*)(QMenu& menu, TPXEdit& edit, TPXRichEditButtons buttons);
    static void SetPopupBuilder(TPopupBuilder builder);

protected:
    bool event(QEvent* event) override;
    bool viewportEvent(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    bool Handle(const std::function<bool()>& handle);
    void TellChange();

    int fEventDepth = 0;
    bool fIsChanged = false;
};

}
