// The program's application object, and what becomes of an exception that nobody caught.
#pragma once

#include <functional>

#include <QApplication>
#include <QString>

namespace pixolan {

// An exception that leaves an event handler would end the program. Here it becomes a message, and the program
// goes on.
class TApplication : public QApplication {
public:
    using QApplication::QApplication;

    bool notify(QObject* receiver, QEvent* event) override;
};

// Called inside a catch block: shows the exception's text soon afterwards, or writes it into the log where
// the program has no windows. The program goes on meanwhile. The same text is not shown again while it is
// still on the screen.
void ReportCaughtException();

// For the slots and events of Qt, through which nothing may be raised where the application is not ours.
template <typename Call>
void Guarded(Call&& call) {
    try {
        call();
    } catch (...) {
        ReportCaughtException();
    }
}

// Shows the texts in place of the message box; an empty function brings the box back.
void SetExceptionViewer(std::function<void(const QString& text)> viewer);

}
