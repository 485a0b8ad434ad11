/*
 * Turns a missing or too basic application object into an ENoGuiApplication exception before Qt is
 * asked for anything: the casts give null both when no object exists and when its class doesn't
 * fit.
 */
#include "platform/desktop/gui_application.h"

#include <QApplication>

namespace pixolan {

static void Check(const char* need) {
    if (!qobject_cast<QGuiApplication*>(QCoreApplication::instance()))
        throw ENoGuiApplication(QLatin1String(need) +
                                " needs a QGuiApplication object, in place of a QCoreApplication");
}

void CheckFonts() {
    Check("Text");
}

QClipboard* SystemClipboard() {
    Check("The clipboard");
    return QGuiApplication::clipboard();
}

void CheckWidgets(const char* need) {
    if (!qobject_cast<QApplication*>(QCoreApplication::instance()))
        throw ENoGuiApplication(QLatin1String(need) + " needs a QApplication object");
}

}
