// A toolbar for the editor's own commands. Their icons come from the library, and become light on a dark
// desktop.
#pragma once

#include <vector>

#include <QEvent>
#include <QToolBar>

#include "actions/menus/button_icons.h"

namespace pixolan {

class TButtonBar : public QToolBar {
public:
    // `icon` is the number of its drawing in cmake/button_images.cmake.
    void Add(QAction& action, int icon) {
        fButtons.emplace_back(&action, icon);
        addAction(&action);
        Draw();
    }

protected:
    void changeEvent(QEvent* event) override {
        QToolBar::changeEvent(event);
        if (event->type() == QEvent::PaletteChange || event->type() == QEvent::StyleChange)
            Draw();
    }

private:
    void Draw() {
        for (const auto& [action, icon] : fButtons)
            action->setIcon(ButtonIcon(ImageIndexOf(icon), *this, iconSize().width(), 0));
    }

    std::vector<std::pair<QAction*, int>> fButtons;
};

}
