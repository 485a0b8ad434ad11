// Simulates a scanner that jams, is switched off or takes its time. The calls to its driver pass through
// here.
#include <dlfcn.h>

#include <QComboBox>
#include <QElapsedTimer>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>

#include <gtest/gtest.h>
#include <sane/sane.h>

#include "acquisition/pxwia.h"
#include "acquisition/pxxAcquireForm.h"
#include "dialogs/hand.h"
#include "io/pxmio.h"
#include "platform/scanners/scan_dialog.h"
#include "test_scanner.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// What the driver's functions below pretend. The defaults describe a scanner without faults. Some
// tests fill the first fields by position, as in {3, SANE_STATUS_JAMMED}, so their order matters.
struct TFaults {
    int AtPage = 0; // 0: never
    SANE_Status Fault = SANE_STATUS_JAMMED;
    bool IsSlow = false;
    // At most 2, the size of the arrays in sane_get_devices.
    int ScannersOn = 2;
    // Becomes part of each scanner's id, such as "#1". Another number makes the ids handed out
    // before invalid.
    int TimesPluggedIn = 1;
    // Rows that the driver delivers although its announced height leaves them out.
    int UnannouncedRows = 0;
    bool IsFirstOff = false;
};

// Guards WantedFaults, as the driver may be called on another thread than the one that prepares
// the faults. The counters are atomic for the same reason.
std::mutex FaultsLock;
TFaults WantedFaults;
std::atomic<int> PagesStarted = 0, TimesOpened = 0;

// Returns a copy, so that the lock isn't held while the driver works or sane_read sleeps.
TFaults Faults() {
    const std::lock_guard lock(FaultsLock);
    return WantedFaults;
}

// Finds the library's own function. A plain call by name would reach the function in this file
// again and never end. The first argument only supplies the type.
template <typename TFunction>
TFunction* Real(TFunction&, const char* name) {
    static void* const library = dlopen("libsane.so.1", RTLD_LAZY);
    return reinterpret_cast<TFunction*>(dlsym(library, name));
}

}

// Takes type and name from one word, so the cast can't disagree with the symbol that is looked up.
#define DRIVERS_OWN(function) Real(function, #function)

extern "C" {

// Being exported under the library's names, these functions are found by the dynamic linker before
// the library's own. This one takes off the suffix that sane_get_devices added: "test:0#1" opens
// "test:0" while TimesPluggedIn is 1, and is refused once it is 2. Refused attempts count in
// TimesOpened too.
[[gnu::visibility("default")]] SANE_Status sane_open(SANE_String_Const name, SANE_Handle* handle) {
    ++TimesOpened;
    const QByteArray id = name, plug = '#' + QByteArray::number(Faults().TimesPluggedIn);
    const bool isOff = !id.endsWith(plug) || (Faults().IsFirstOff && id.startsWith("test:0"));
    return isOff ? SANE_STATUS_INVAL : DRIVERS_OWN(sane_open)(id.chopped(plug.size()), handle);
}

[[gnu::visibility("default")]] SANE_Status sane_start(SANE_Handle handle) {
    // Counts first and compares then, so page 1 is the first after Prepare, and 0 never fits. Only
    // that one start fails, without reaching the driver; the next ones pass again.
    return ++PagesStarted == Faults().AtPage ? Faults().Fault : DRIVERS_OWN(sane_start)(handle);
}

[[gnu::visibility("default")]] SANE_Status sane_get_parameters(SANE_Handle handle, SANE_Parameters* page) {
    const SANE_Status status = DRIVERS_OWN(sane_get_parameters)(handle, page);
    // Only the announcement changes; sane_read still delivers all the rows.
    page->lines -= Faults().UnannouncedRows;
    return status;
}

[[gnu::visibility("default")]] SANE_Status sane_read(SANE_Handle handle, SANE_Byte* data, SANE_Int room,
                                                     SANE_Int* length) {
    if (Faults().IsSlow)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    // At most 50 bytes every 50 milliseconds are about 1000 bytes per second, so a page takes long
    // enough to be interrupted.
    return DRIVERS_OWN(sane_read)(handle, data, Faults().IsSlow ? std::min(room, 50) : room, length);
}

[[gnu::visibility("default")]] SANE_Status sane_get_devices(const SANE_Device*** devices, SANE_Bool local) {
    // The caller keeps pointers to the list, the devices and their names after the return, so all
    // of them are static. They hold until the next call.
    static QByteArray ids[2];
    static SANE_Device scanners[2];
    static const SANE_Device* list[3];
    const SANE_Device** all = nullptr;
    const SANE_Status status = DRIVERS_OWN(sane_get_devices)(&all, local);
    // SANE ends the list with a null pointer, hence three places for two scanners.
    std::ranges::fill(list, nullptr);
    // `on` counts separately from `i` to leave no gap: with the first scanner off, the second one
    // takes place 0. The driver must list at least ScannersOn scanners.
    for (int i = Faults().IsFirstOff, on = 0; i < Faults().ScannersOn; ++i) {
        scanners[i] = *all[i];
        // The device stores only a pointer, so the lengthened name has to live on in `ids`.
        scanners[i].name = ids[i] = all[i]->name + ('#' + QByteArray::number(Faults().TimesPluggedIn));
        list[on++] = &scanners[i];
    }
    *devices = list;
    return status;
}
}

namespace {

class ScannerFaults : public testing::Test {
protected:
    ScannerFaults() {
        UseSimulatedScanners();
        Prepare({});
    }
    // The faults are global and would otherwise reach into the next test.
    ~ScannerFaults() override { Prepare({}); }

    // Also starts the counters afresh, so AtPage and TimesOpened refer to what happens after the
    // latest call.
    void Prepare(const TFaults& faults) {
        const std::lock_guard lock(FaultsLock);
        WantedFaults = faults;
        PagesStarted = TimesOpened = 0;
    }

    void UseFeeder(TPXAcquireApi api) {
        SetUpScanner(List.TwainParams());
        List.SetAcquireSource(api, 0);
        List.AcquireParams().SetVisibleDialog(false);
        List.AcquireParams().SetFeederEnabled(true);
    }

    // Gives null when no scan dialog exists. Scan and Names use the result unchecked, so they need
    // an open dialog.
    static TScanDialog* Dialog() {
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* dialog = dynamic_cast<TScanDialog*>(window))
                return dialog;
        return nullptr;
    }

    static void Scan(bool fromFeeder) {
        // Qt emits `activated` only when the user chooses, not when the index is set by code, so
        // the signal is sent by hand. True becomes index 1, the feeder.
        emit Dialog()->findChild<QComboBox*>("source")->activated(fromFeeder);
        for (QPushButton* button : Dialog()->findChildren<QPushButton*>())
            if (button->text() == "&Scan")
                button->click();
    }

    static bool Names(const QString& fault) {
        return std::ranges::any_of(Dialog()->findChildren<QLabel*>(),
                                   [&](QLabel* label) { return label->text().contains(fault); });
    }

    int Pages() { return List.ParamsCount(); }

    TPixolanMIO List;
};

}

// Pages that came before the fault stay in the list, though Acquire fails. A fault at page 3 thus
// leaves two, and an empty feeder at page 1 none.
TEST_F(ScannerFaults, ABatchThatBreaksOffFailsAndKeepsItsPages) {
    const struct {
        TFaults Faults;
        int Pages;
        const char* Text;
    } cases[] = {{{3, SANE_STATUS_JAMMED}, 2, "feeder error"},
                 {{3, SANE_STATUS_IO_ERROR}, 2, "General failure"},
                 {{1, SANE_STATUS_NO_DOCS}, 0, "no paper"}};
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA})
        for (const auto& [faults, pages, text] : cases) {
            SCOPED_TRACE(text);
            UseFeeder(api);
            // The list grows through all the cases, so only the difference counts.
            const int before = Pages();
            Prepare(faults);
            EXPECT_FALSE(List.Acquire());
            EXPECT_TRUE(List.Aborting());
            EXPECT_EQ(Pages() - before, pages);
            if (api == pxaTwain) {
                EXPECT_TRUE(List.TwainParams().LastErrorStr.contains(text))
                    << List.TwainParams().LastErrorStr.toStdString();
            }
            Prepare({});
            EXPECT_TRUE(List.Acquire());
            EXPECT_FALSE(List.Aborting());
            // The scan without faults brings the feeder's full 10 pages on top of those kept, and
            // clears the error of the failed one.
            EXPECT_EQ(Pages() - before, pages + 10);
            EXPECT_EQ(List.TwainParams().LastError, 0);
        }
}

TEST_F(ScannerFaults, APageThatJamsTellsWhyItDoesntCome) {
    for (const auto& [api, text] : {std::pair(pxaTwain, "feeder error"), {pxaWIA, "jammed"}}) {
        TPixolanIO io;
        SetUpScanner(io.TwainParams());
        io.SetAcquireSource(api, 0);
        io.AcquireParams().SetVisibleDialog(false);
        // Jams the very first page, so there is no picture that could hide the failure. Each
        // interface words the fault in its own way.
        Prepare({1});
        EXPECT_FALSE(io.Acquire(false));
        EXPECT_TRUE(io.Aborting());
        EXPECT_TRUE(io.FailureText().contains(text)) << io.FailureText().toStdString();
        Prepare({});
        EXPECT_TRUE(io.Acquire(false));
        EXPECT_EQ(io.FailureText(), "");
    }
}

TEST_F(ScannerFaults, RowsThatWereNotAnnouncedArriveToo) {
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA})
        for (const bool inStrips : {true, false}) {
            SCOPED_TRACE(testing::Message() << "API " << int(api) << ", in strips " << inStrips);
            SetUpScanner(List.TwainParams());
            List.TwainParams().SetBufferedTransfer(inStrips);
            List.SetAcquireSource(api, 0);
            List.AcquireParams().SetVisibleDialog(false);
            Prepare({});
            ASSERT_TRUE(List.Acquire());
            // The page is announced 60 rows shorter than it is. Whoever stopped at the announced
            // height would lose its end and fail the comparison with the scan before.
            Prepare({.UnannouncedRows = 60});
            ASSERT_TRUE(List.Acquire());
            TPXBitmap whole, late;
            // The last two pages of the list are those of this round.
            List.PXMBitmap()->CopyToPXBitmap(Pages() - 2, whole);
            List.PXMBitmap()->CopyToPXBitmap(Pages() - 1, late);
            EXPECT_TRUE(late.Equals(whole)) << late.Height() << " rows of " << whole.Height();
        }
}

TEST_F(ScannerFaults, WhoMustWaitForAnotherScanHearsWhy) {
    UseFeeder(pxaTwain);
    TPixolanMIO other;
    SetUpScanner(other.TwainParams());
    // The event comes while List is still scanning, so the other component asks at a moment when
    // the scanner is taken. The message must go to the one that asked and not to the one that
    // scans.
    List.OnAfterAcquireBitmap = [&](void*, int) { EXPECT_FALSE(other.Acquire()); };
    EXPECT_TRUE(List.Acquire());
    EXPECT_TRUE(other.TwainParams().LastErrorStr.contains("Another scan"));
    EXPECT_TRUE(List.TwainParams().LastErrorStr.isEmpty());
}

TEST_F(ScannerFaults, TheDialogNamesTheFaultOfALaterPageAndStays) {
    SetUpScanner(List.TwainParams());
    List.TwainParams().VisibleDialog = true;
    ASSERT_TRUE(List.TwainAcquireOpen());
    Prepare({3});
    Scan(true);
    // Also stops waiting when the dialog vanishes, so that the next line reports this instead of a
    // timeout.
    ASSERT_TRUE(WaitUntil([&] { return !Dialog() || (Pages() == 2 && !Dialog()->IsBusy()); }));
    ASSERT_TRUE(Dialog());
    EXPECT_TRUE(Names("jammed"));
    // Needs no new Prepare: this is the fourth start, and only the third one fails.
    Scan(false);
    EXPECT_TRUE(WaitUntil([&] { return Pages() == 3 && !Dialog()->IsBusy(); }));
    List.TwainAcquireClose();
}

TEST_F(ScannerFaults, WhoHearsOfTheEndOfAModelessRunKnowsHowItEnded) {
    UseFeeder(pxaTwain);
    bool closed = false, aborting = false;
    // Aborting is read inside the event, because its value must be right by then and not only
    // later.
    List.OnAcquireClose = [&](void*) {
        closed = true;
        aborting = List.Aborting();
    };
    // The first run jams at its third page; the second has no fault.
    for (const int jamAt : {3, 0}) {
        Prepare({jamAt});
        closed = false;
        // Returns before the scan has ended, so the test has to wait for the event.
        ASSERT_TRUE(List.TwainAcquireOpen());
        ASSERT_TRUE(WaitUntil([&] { return closed; }));
        EXPECT_EQ(aborting, jamAt > 0);
    }
    // Closing the dialog without a scan isn't a fault.
    List.TwainParams().VisibleDialog = true;
    for (const bool jams : {false, true}) {
        closed = false;
        ASSERT_TRUE(List.TwainAcquireOpen());
        if (jams) {
            Prepare({1});
            Scan(true);
            ASSERT_TRUE(WaitUntil([&] { return !Dialog()->IsBusy(); }));
            EXPECT_TRUE(Names("jammed"));
        }
        // Closing after a jam still counts as aborted, although it is the same click as in the
        // round without a scan.
        Dialog()->reject();
        ASSERT_TRUE(WaitUntil([&] { return closed; }));
        EXPECT_EQ(aborting, jams);
    }
}

TEST_F(ScannerFaults, ACancelInTheDialogIsNoSuccess) {
    SetUpScanner(List.TwainParams());
    List.TwainParams().VisibleDialog = true;
    List.OnAfterAcquireBitmap = [&](void*, int index) {
        // Index 1 is the second page. It has already arrived when the cancel comes, so two pages
        // remain.
        if (index == 1)
            Dialog()->Cancel();
    };
    // Acquire doesn't return while its dialog is open, so the click has to be queued before and
    // runs from the event loop.
    QTimer::singleShot(0, [] { Scan(true); });
    EXPECT_FALSE(List.Acquire());
    EXPECT_TRUE(List.Aborting());
    EXPECT_EQ(Pages(), 2);
}

TEST_F(ScannerFaults, AScannerThatIsSwitchedOnLaterIsFound) {
    Prepare({.ScannersOn = 0});
    // Drops the scanners that are already known, so that the next search sees none.
    ForgetScanners();
    TPixolanIO io;
    EXPECT_THROW(io.SelectAcquireSource({}, 0), EPXException);
    EXPECT_FALSE(io.Acquire(true));
    // The scanners come back without ForgetScanners, so an empty result must not be remembered.
    Prepare({});
    // Has to exist before SelectAcquireSource, which opens the form and waits for it to be
    // answered.
    const hand::TInDialog<TPXAcquireForm> choose([](TPXAcquireForm& form) {
        form.lbxSources->setCurrentRow(0);
        form.btnOK->click();
    });
    EXPECT_TRUE(io.SelectAcquireSource({}, 0));

    Prepare({.ScannersOn = 0});
    ForgetScanners();
    TPixolanIO other;
    EXPECT_FALSE(other.Acquire(true));
    EXPECT_TRUE(other.TwainParams().LastErrorStr.contains("No acquisition devices"));
    Prepare({});
    other.TwainParams().VisibleDialog = false;
    EXPECT_TRUE(other.Acquire(true));
}

TEST_F(ScannerFaults, ChoosingASourceShowsThoseThatAreOnNow) {
    Prepare({.ScannersOn = 1});
    ForgetScanners();
    TPixolanIO io;
    EXPECT_EQ(io.TwainParams().SourceCount(), 1);
    EXPECT_EQ(io.WIAParams().SourceNameToIndex(SecondScanner), -1);
    // The second scanner is switched on while the old list of one is still known, so choosing a
    // source has to search again.
    Prepare({});
    const hand::TInDialog<TPXAcquireForm> choose([](TPXAcquireForm& form) {
        // value(0) gives null instead of failing if the scanner isn't listed.
        form.lbxSources->setCurrentItem(
            form.lbxSources->findItems(SecondScanner, Qt::MatchContains).value(0));
        form.btnOK->click();
    });
    EXPECT_TRUE(io.SelectAcquireSource({}, 0));
    EXPECT_EQ(io.SelectedAcquireSource().Name, SecondScanner);
    EXPECT_EQ(io.TwainParams().SourceCount(), 2);
    EXPECT_GT(io.WIAParams().SourceNameToIndex(SecondScanner), 0);
}

// When it is plugged in again, the USB gives it another address.
TEST_F(ScannerFaults, AScannerThatWasOffForAWhileIsFoundAgain) {
    int timesPluggedIn = 1;
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA}) {
        UseFeeder(api);
        ASSERT_TRUE(List.Acquire());
        // The id that List used last, say "test:0#1", can no longer be opened. Acquire has to look
        // for the scanner again and find it as "test:0#2".
        Prepare({.TimesPluggedIn = ++timesPluggedIn});
        EXPECT_TRUE(List.Acquire()) << int(api);
    }
    // The suffix goes back to 1, so the ids found here are stale and must not stay for later
    // tests.
    Prepare({});
    ForgetScanners();
}

TEST_F(ScannerFaults, AnotherOneOfItsKindIsNotTakenForAScannerThatIsOff) {
    UseFeeder(pxaTwain);
    ASSERT_TRUE(List.Acquire());
    // The second scanner stays on and is listed in first place now. Acquire must fail rather than
    // scan from it.
    Prepare({.IsFirstOff = true});
    EXPECT_FALSE(List.Acquire());
    Prepare({});
    EXPECT_TRUE(List.Acquire());
    ForgetScanners();
}

TEST_F(ScannerFaults, SettingsAndScanOpenTheScannerOnce) {
    UseFeeder(pxaWIA);
    // Resets TimesOpened, so that the preparation in UseFeeder isn't counted.
    Prepare({});
    List.AcquireParams().SetPixelType(pxapFullColor);
    List.AcquireParams().SetXResolution(100);
    List.AcquireParams().SetAcquireFrameRight(2);
    List.AcquireParams().SetAcquireCount(2);
    ASSERT_TRUE(List.Acquire());
    // The count of 2 ends the batch, although the feeder has more pages.
    EXPECT_EQ(Pages(), 2);
    EXPECT_LE(TimesOpened, 1);
    UseFeeder(pxaTwain);
    Prepare({});
    ASSERT_TRUE(List.Acquire());
    EXPECT_LE(TimesOpened, 2);
}

TEST_F(ScannerFaults, EverybodyScansWithHisOwnSettings) {
    // Measures the page that came last.
    const auto size = [](TPixolanMIO& list) {
        const TIOParams& page = *list.Params(list.ParamsCount() - 1);
        return QSize(page.Width, page.Height);
    };
    SetUpScanner(List.TwainParams());
    List.TwainParams().VisibleDialog = true;
    ASSERT_TRUE(List.TwainAcquireOpen());
    Prepare({});
    Scan(false);
    ASSERT_TRUE(WaitUntil([&] { return Pages() == 1 && !Dialog()->IsBusy(); }));
    const QSize first = size(List);

    // A scan of another component doesn't change the settings in the open dialog. Selecting a source again
    // doesn't change what was chosen for it.
    TPixolanMIO other;
    // 0 stands for a round that sets no resolution. It must still scan at 100 dpi, the value
    // chosen in the first round, though the source is selected anew.
    for (const double dpi : {100.0, 0.0}) {
        ASSERT_TRUE(other.SetAcquireSource(pxaWIA, 0));
        other.AcquireParams().SetVisibleDialog(false);
        if (dpi > 0)
            other.AcquireParams().SetXResolution(dpi);
        ASSERT_TRUE(other.Acquire());
        EXPECT_EQ(other.Params(other.ParamsCount() - 1)->DpiX(), 100);
    }
    Scan(false);
    ASSERT_TRUE(WaitUntil([&] { return Pages() == 2 && !Dialog()->IsBusy(); }));
    // The dialog's second scan has the size of its first, so the 100 dpi of the other component
    // didn't reach it.
    EXPECT_EQ(size(List), first);
    List.TwainAcquireClose();
}

TEST_F(ScannerFaults, ClosingTheMainWindowEndsTheScanAndTheProgram) {
    // Tells the two ways out of exec() apart: closing the last window gives 0, the watch below
    // gives this code.
    constexpr int StillRunning = 99;
    for (const bool previews : {false, true}) {
        TPixolanView view;
        SetUpScanner(view.IO().TwainParams());
        view.IO().TwainParams().VisibleDialog = true;
        view.show();
        ASSERT_TRUE(view.IO().TwainAcquireOpen());
        // Slow reading makes sure that the window closes, after 300 milliseconds, in the middle of
        // the scan.
        Prepare({.IsSlow = true});
        QTimer::singleShot(0, [&] {
            // The close is set up before the click, so that it comes even if the click doesn't
            // return at once. With the view as context, it lapses if the view is gone.
            QTimer::singleShot(300, &view, &QWidget::close);
            for (QPushButton* button : Dialog()->findChildren<QPushButton*>())
                if (button->text() == (previews ? "&Preview" : "&Scan"))
                    return button->click();
        });
        // Turns a program that hangs into a failed test after a minute. The timer ends with each
        // round and can't disturb the next.
        QTimer watch;
        watch.callOnTimeout([] { QCoreApplication::exit(StillRunning); });
        watch.start(60'000);
        EXPECT_EQ(QCoreApplication::exec(), 0) << previews;
        Prepare({});
    }
}
