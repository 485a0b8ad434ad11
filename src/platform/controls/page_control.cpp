/*
 * Turns the wheel over a tab into a click on the tab bar's own scroll arrow, or into a change of
 * page.
 */
#include "platform/controls/page_control.h"

#include <QTabBar>
#include <QTabWidget>
#include <QToolButton>

namespace pixolan {

static void SelectNextPage(QTabBar& tabs, bool forward) {
    const int count = tabs.count();
    for (int steps = 1; steps < count; ++steps) {
        // Adding count - steps goes back without a negative remainder: from tab 0 of 5, the first
        // step back gives (0 + 4) % 5 = 4. Hidden and disabled tabs are passed over.
        const int index = (tabs.currentIndex() + (forward ? steps : count - steps)) % count;
        if (tabs.isTabVisible(index) && tabs.isTabEnabled(index))
            return tabs.setCurrentIndex(index);
    }
}

bool HandlePageControlWheel(QTabWidget& pageControl, TShiftState shift, int wheelDelta,
                            QPoint screenPosition) {
    QTabBar& tabs = *pageControl.tabBar();
    if (tabs.tabAt(tabs.mapFromGlobal(screenPosition)) < 0)
        return false;
    auto* arrow = tabs.findChild<QToolButton*>(wheelDelta <= 0 ? "ScrollRightButton" : "ScrollLeftButton");
    if (arrow && !arrow->isHidden() && shift != TShiftState{ssShift})
        arrow->click();
    else
        SelectNextPage(tabs, wheelDelta < 0);
    return true;
}

}
