// Runs every test program inside an application object, with the library started, and without a screen unless
// the caller names a platform.
#include <thread>

#include <QApplication>

#include <gtest/gtest.h>

#include "platform/controls/application.h"

#if PIXOLAN_LEVEL >= 1
#include "foundation/startup.h"
#endif

// An exception that reaches the event loop fails the test, unless the test has a viewer of its own.
class TExceptionWatch : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        pixolan::SetExceptionViewer([](const QString& text) { ADD_FAILURE() << text.toStdString(); });
    }
};

// The threads of Qt's pool end together with the application, but free their data a moment later. Without
// this pause, the leak sanitizer sometimes finds it.
struct TPause {
    ~TPause() { std::this_thread::sleep_for(std::chrono::milliseconds(50)); }
};

int main(int argc, char** argv) {
    const TPause afterAll;
    qputenv("LC_ALL", "C.UTF-8");
    qputenv("CUPS_SERVER", "/dev/null"); // the test pictures must not go to a real printer
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    testing::InitGoogleTest(&argc, argv);
    QApplication application(argc, argv);
#if PIXOLAN_LEVEL >= 1
    pixolan::TPXLibrary library;
#endif
    testing::UnitTest::GetInstance()->listeners().Append(new TExceptionWatch);
    return RUN_ALL_TESTS();
}
