// A window for trying out scanners, cameras and cards. Folders on the command line are listed as cards.
#include <list>

#include <QLabel>
#include <QMainWindow>
#include <QStatusBar>
#include <QTime>
#include <QTimer>
#include <QToolBar>

#include "acquisition/pxtwain.h"
#include "acquisition/pxxAcquire.h"
#include "acquisition/pxxDCIM.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/desktop/file_names.h"
#include "foundation/startup.h"
#include "io/pixolanio.h"
#include "platform/controls/application.h"
#include "platform/portable/portable_devices.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

// Puts a view in a window and ties the actions of a toolbar to the acquisition functions of the
// view's TPixolanIO. Most actions go through one helper, which runs the work and then writes the
// selected source and the outcome to the status bar. Progress goes to the same bar, while a clock
// beside it shows whether events are still handled. The added cards, the window and the timer live
// until the event loop ends.
int main(int argc, char** argv) {
    TApplication application(argc, argv);
    const TPXLibrary library;
    // A list constructs its elements in place and never moves them as it grows, so a device keeps
    // its address. The devices stay until main returns.
    std::list<TAddedDevice> cards;
    for (const QString& folder : application.arguments().mid(1))
        cards.emplace_back(folder, ExtractFileName(folder));

    QMainWindow window;
    auto* view = new TPixolanView;
    window.setCentralWidget(view);
    TPixolanIO& io = view->IO();
    io.OnProgress = [&](void*, int percent) {
        window.statusBar()->showMessage(QString("%1 %").arg(percent));
    };

    QToolBar* bar = window.addToolBar("Acquisition");
    const auto add = [&](const char* text, const char* key, const std::function<bool()>& work) {
        // The work is copied, because the parameter is gone when the action is triggered. What is
        // captured by reference belongs to main and outlives the toolbar's actions.
        bar->addAction(text, QKeySequence(key), [&, work] {
            const bool isDone = work();
            window.statusBar()->showMessage(
                AcquireSourceToStr(io.SelectedAcquireSource()) +
                (isDone ? ": done" : ": failed. " + io.TwainParams().LastErrorStr));
        });
    };
    const auto acquire = [&](bool withDialog) {
        io.AcquireParams().SetVisibleDialog(withDialog);
        return io.Acquire(true);
    };
    add("Source", "F1", [&] { return io.SelectAcquireSource({}, 0); });
    add("Acquire", "F2", [&] { return acquire(true); });
    add("Without dialog", "F3", [&] { return acquire(false); });
    add("Modeless", "F4", [&] { return io.TwainAcquireOpen(); });
    add("Copy pictures", "F5", [&] {
        QString folder;
        // The copying starts only if a folder was chosen. A cancelled choice is reported as
        // failed, like an error.
        return BrowseForFolder({}, folder) && io.DCIMParams().CopyImages(folder, io.OnProgress, false);
    });
    bar->addAction("Refresh", QKeySequence("F6"), [&] { io.AcquireParams().Refresh(); });
    // This just sets a flag. It can take effect during an operation only if events are handled
    // meanwhile, as the key must reach the window.
    bar->addAction("Stop", QKeySequence("Esc"), [&] { io.SetAborting(true); });

    // Shows whether the window still reacts while devices are busy.
    auto* clock = new QLabel;
    window.statusBar()->addPermanentWidget(clock);
    QTimer ticker;
    ticker.callOnTimeout([=] { clock->setText(QTime::currentTime().toString("hh:mm:ss.zzz")); });
    // Ten updates a second: a clock that stands still for longer shows that the event loop is
    // blocked.
    ticker.start(100);

    window.resize(900, 700);
    window.show();
    return application.exec();
}
