// The program's application object, and the handling of exceptions that nobody caught.
#pragma once

#include <functional>

#include <QApplication>
#include <QString>

namespace pixolan {

// Shows an exception that leaves an event handler as a message, and lets the program go on. Qt would end it.
class TApplication : public QApplication {
public:
    using QApplication::QApplication;

    bool notify(QObject* receiver, QEvent* event) override;
};

// Must be called inside a catch block. Shows the exception's text soon afterwards, or writes it into the log
// when the program has no windows. The program goes on meanwhile. The same text is not shown again while it
// is still on the screen.
void ReportCaughtException();

// For slots and events of Qt, which must not raise when the application object is no TApplication.
template <typename Call>
void Guarded(Call&& call) {
    try {
        call();
    } catch (...) {
        ReportCaughtException();
    }
}

// `viewer` shows the texts in place of the message box; an empty function brings the box back.
void SetExceptionViewer(std::function<void(const QString& text)> viewer);

}
