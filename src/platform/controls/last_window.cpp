#include "platform/controls/last_window.h"

#include <algorithm>

#include <QApplication>
#include <QEventLoopLocker>

namespace pixolan {

static QMetaObject::Connection gWatch;

// Nobody else may have opened a window in place of the last one.
static void EndWithoutWindows() {
    const QWidgetList widgets = QApplication::topLevelWidgets();
    const bool hasWindow = std::ranges::any_of(widgets, [](const QWidget* widget) {
        return widget->isVisible() && widget->windowType() != Qt::Popup &&
               widget->windowType() != Qt::ToolTip;
    });
    if (hasWindow || !QApplication::quitOnLastWindowClosed())
        return;
    { const QEventLoopLocker released; } // Qt then asks itself again whether the program is over
    QCoreApplication::sendPostedEvents(qApp, QEvent::Quit);
}

void StartWatchingLastWindow() {
    if (const auto* application = qobject_cast<QApplication*>(QCoreApplication::instance()))
        gWatch = QObject::connect(application, &QApplication::lastWindowClosed, application,
                                  EndWithoutWindows, Qt::QueuedConnection);
}

void StopWatchingLastWindow() {
    QObject::disconnect(gWatch);
}

}
