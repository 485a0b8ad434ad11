#include "platform/controls/last_window.h"

#include <algorithm>

#include <QEventLoopLocker>
#include <QGuiApplication>
#include <QWindow>

namespace pixolan {

static QMetaObject::Connection gWatch;

// Does nothing when a new window has been opened in place of the last one.
static void EndWithoutWindows() {
    const QWindowList windows = QGuiApplication::topLevelWindows();
    const bool isOneOpen = std::ranges::any_of(windows, [](const QWindow* window) {
        return window->isVisible() && window->type() != Qt::Popup && window->type() != Qt::ToolTip;
    });
    if (isOneOpen || !QGuiApplication::quitOnLastWindowClosed())
        return;
    { const QEventLoopLocker released; } // makes Qt check again whether the program is over
    QCoreApplication::sendPostedEvents(qApp, QEvent::Quit);
}

void StartWatchingLastWindow() {
    if (const auto* application = qobject_cast<QGuiApplication*>(QCoreApplication::instance()))
        gWatch = QObject::connect(application, &QGuiApplication::lastWindowClosed, application,
                                  EndWithoutWindows, Qt::QueuedConnection);
}

void StopWatchingLastWindow() {
    QObject::disconnect(gWatch);
}

}
