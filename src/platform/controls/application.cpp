/*
 * Turns exceptions that reach the event loop or a catch block into texts for the user. A report
 * takes the text at once, but shows it later from the event loop, through the viewer, the log or a
 * message box. The list of waiting texts links both steps: a text enters it when reported and
 * leaves it when shown or closed, and repeats are dropped in between.
 */
#include "platform/controls/application.h"

#include <exception>
#include <new>
#include <optional>

#include <QStringList>

#include "platform/controls/guarded_events.h"
#include "platform/desktop/message_box.h"
#include "platform/events.h"

namespace pixolan {

namespace {

struct TExceptionDisplay {
    std::function<void(const QString&)> Viewer;
    QStringList Waiting;
};

TExceptionDisplay& Display() {
    static TExceptionDisplay display;
    return display;
}

// Returns nothing for a destroyed control that carries no other exception, and then nothing is
// shown. Otherwise the carried exception gives the text.
std::optional<QString> TextOf(const std::exception_ptr& raised) {
    try {
        std::rethrow_exception(raised);
    } catch (const EControlDestroyed& e) {
        return e.Raised ? TextOf(e.Raised) : std::nullopt;
    } catch (const std::bad_alloc& e) {
        const QString text = QString::fromUtf8(e.what()); // the standard library only names the class
        return text.startsWith(QStringLiteral("std::")) ? QStringLiteral("Out of memory") : text;
    } catch (const std::exception& e) {
        return QString::fromUtf8(e.what());
    } catch (...) {
        return QStringLiteral("Unknown error");
    }
}

void ShowText(const QString& text) {
    // Holds its own copy of the text, because with a message box it runs long after this function
    // has returned.
    const auto end = [text] { Display().Waiting.removeOne(text); };
    if (Display().Viewer) {
        Display().Viewer(text);
        return end();
    }
    if (!qobject_cast<QApplication*>(QCoreApplication::instance())) {
        qWarning().noquote() << text;
        return end();
    }
    // Doesn't wait for the answer, as this may be inside an operation that processes events.
    auto* box = new TMessageBox(QMessageBox::Critical, QApplication::applicationDisplayName(), text,
                                QMessageBox::Ok, QApplication::activeWindow());
    // Closing must destroy the box, as only that takes the text off the list.
    box->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(box, &QObject::destroyed, qApp, end);
    box->open();
}

}

bool TApplication::notify(QObject* receiver, QEvent* event) {
    try {
        return QApplication::notify(receiver, event);
    } catch (...) {
        GiveUpEvent(*event);
        return true;
    }
}

void ReportCaughtException() {
    const std::optional<QString> text = TextOf(std::current_exception());
    QCoreApplication* const application = QCoreApplication::instance(); // which may have no windows
    if (!text || !application || Display().Waiting.contains(*text))
        return;
    // Added before the call is queued, so that repeats in the meantime are dropped too.
    Display().Waiting.append(*text);
    QMetaObject::invokeMethod(
        application, [text] { ShowText(*text); }, Qt::QueuedConnection);
}

// Also applies to texts already queued, as the viewer is looked up when they are shown.
void SetExceptionViewer(std::function<void(const QString&)> viewer) {
    Display().Viewer = std::move(viewer);
}

}
