// Every test program runs inside an application object, without a screen unless the caller names a platform,
// and with the library started.
#include <QApplication>

#include <gtest/gtest.h>

#include "platform/controls/application.h"

#if PIXOLAN_LEVEL >= 1
#include "foundation/startup.h"
#endif

// An exception that reaches the event loop fails the test, unless that has a viewer of its own.
class TExceptionWatch : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        pixolan::SetExceptionViewer([](const QString& text) { ADD_FAILURE() << text.toStdString(); });
    }
};

int main(int argc, char** argv) {
    qputenv("LC_ALL", "C.UTF-8");
    qputenv("CUPS_SERVER", "/dev/null"); // nobody's printer prints the test pictures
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
