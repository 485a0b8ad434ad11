/*
 * Runs scans on a simulated scanner and checks the pages, the settings and the state that is left
 * afterwards. The fixture points the library at that scanner before each test. A test then sets
 * options through Twain, or through Front for what the two APIs have in common, and starts a scan
 * with Acquire or TwainAcquireOpen. Pages are compared with those that the separate program
 * scanimage makes from the same options. Where a dialog takes part, the test presses its buttons
 * itself. The last three tests need no scanner and check strip copying, paper size codes and
 * fixed-point numbers.
 */
#include <pthread.h>

#include <QComboBox>
#include <QDoubleSpinBox>
#include <QLabel>
#include <QListWidget>
#include <QProcess>
#include <QPushButton>

#include <gtest/gtest.h>

#include "acquisition/pxwia.h"
#include "acquisition/pxxAcquireForm.h"
#include "acquisition/scanners/twain_capabilities.h"
#include "acquisition/scanners/twain_strips.h"
#include "bitmap/color_profile/icc.h"
#include "dialogs/hand.h"
#include "foundation/pxsettings.h"
#include "io/pxmio.h"
#include "platform/scanners/scan_dialog.h"
#include "test_scanner.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

// The simulated scanner cancels its reading thread wherever it is. About once in a hundred times the thread
// holds a lock of the C library. This makes cancellation wait until the thread blocks.
extern "C" [[gnu::visibility("default")]] int pthread_setcanceltype(int, int* old) {
    // The requested type is ignored and the real function isn't called, so threads keep the POSIX
    // default, which is deferred cancellation. The caller is told that this was also the type
    // before.
    if (old)
        *old = PTHREAD_CANCEL_DEFERRED;
    return 0;
}

namespace {

class Scanners : public testing::Test {
protected:
    // The simulated scanners must be in place before the options are set, and both before the
    // test's own body runs.
    void SetUp() override {
        UseSimulatedScanners();
        SetUpScanner(IO.TwainParams());
    }

    // Returns the page that the drivers' own program scans with the same options.
    static TPXBitmap Reference(const QJsonObject& options, bool native = false) {
        // Each option becomes one argument: {"depth", 8} gives --depth=8, and {"three-pass", true}
        // gives --three-pass=yes, because this program expects yes where JSON has true.
        QStringList arguments{"-d", "test:0", "--format=pnm"};
        for (const QString& name : options.keys())
            arguments << "--" + name + "=" +
                             (options[name].isBool() ? "yes" : options[name].toVariant().toString());
        QProcess scan;
        scan.start("scanimage", arguments);
        scan.waitForFinished(20'000); // it can hang at its end, when the page is complete
        // The result of the wait isn't checked, since a program that hangs after the page has
        // already written what is needed. The destructor of QProcess kills it if it still runs.
        const QByteArray file = scan.readAllStandardOutput();
        TIOParams params;
        params.NativePixelFormat = native;
        TPXBitmap bitmap;
        // An ASSERT can't stand here, because it needs a function that returns nothing. After a
        // failure the bitmap is returned as it is, and the comparison in the test reports the
        // difference too.
        EXPECT_TRUE(bitmap.Read(file.constData(), file.size(), ioPXM, &params));
        return TPXBitmap(bitmap);
    }

    static bool AreEqual(const TPXBitmap& a, const TPXBitmap& b) {
        if (a.Width() != b.Width() || a.Height() != b.Height() || a.PixelFormat() != b.PixelFormat())
            return false;
        // The rows are compared one by one and only over the bytes that hold pixels, as their
        // padding may differ. A 24-bit row of 157 pixels has 157 * 24 / 8 = 471 such bytes.
        for (int row = 0; row < a.Height(); ++row)
            if (std::memcmp(a.Scanline(row), b.Scanline(row), size_t(a.Width() * a.BitCount() / 8)) != 0)
                return false;
        return true;
    }

    // The text must match exactly, with the ampersand of the shortcut. The method returns with the
    // click and doesn't touch the buttons again, so the click may close the dialog.
    static void Press(QWidget& dialog, const QString& text) {
        for (QPushButton* button : dialog.findChildren<QPushButton*>())
            if (button->text() == text)
                return button->click();
        ADD_FAILURE() << "no button " << text.toStdString();
    }

    // The simulated feeder is filled with ten sheets whenever the scanner is opened.
    static TScanner HoldScanner() { return TScanner(ListScanners()->front()); }

    // Returns null if no scan dialog exists, which is how the tests notice that one has gone.
    static TScanDialog* OpenDialog() {
        for (QWidget* window : QApplication::topLevelWidgets())
            if (auto* dialog = dynamic_cast<TScanDialog*>(window))
                return dialog;
        return nullptr;
    }

    // Must be declared before the two references below, which are bound to its parameters. It is
    // new for each test, so settings don't pass from one test to the next.
    TPixolanIO IO;
    TPXTwainParams& Twain = IO.TwainParams();
    TPXAcquireParams& Front = IO.AcquireParams();
};

}

TEST_F(Scanners, EveryKindOfPageComesTheSameByEveryWay) {
    const QJsonObject cases[] = {{{"depth", 1}},
                                 {{"depth", 8}, {"ppl-loss", 3}},
                                 {{"mode", "Color"}},
                                 {{"mode", "Color"}, {"three-pass", true}},
                                 {{"mode", "Color"}, {"hand-scanner", true}}};
    // The options are copied for each case, because one of them is taken out below.
    for (QJsonObject options : cases) {
        SCOPED_TRACE(QJsonDocument(options).toJson().toStdString());
        // The scanner has to be set up while ppl-loss is still among the options. The reference is
        // then scanned without it and cropped instead.
        SetUpScanner(Twain, options);
        // That program also writes the unused bytes at the end of each row.
        const int lost = options.take("ppl-loss").toInt();
        TPXBitmap reference = Reference(options);
        // The corners are inclusive. With a loss of 3, a reference of 157 pixels keeps the columns
        // 0 to 153, which makes 154.
        reference.Crop(0, 0, reference.Width() - 1 - lost, reference.Height() - 1);
        for (const int way : {TWSX_MEMORY, TWSX_NATIVE, TWSX_FILE}) {
            // Native transfer is what remains when both of these are off, so both are set in each
            // round to undo the round before.
            Twain.SetBufferedTransfer(way == TWSX_MEMORY);
            Twain.SetFileTransfer(way == TWSX_FILE);
            ASSERT_TRUE(IO.Acquire(true)) << way;
            EXPECT_TRUE(AreEqual(*IO.PXBitmap(), reference)) << way;
            EXPECT_EQ(IO.Params().DpiX(), 50);
            EXPECT_EQ(IO.Params().Height, reference.Height());
        }
    }
}

TEST_F(Scanners, CommonSettingsMeanTheSameToBothApis) {
    const std::pair<TPXAcquirePixelType, QJsonObject> cases[] = {
        {pxapMonochrome, {{"depth", 1}}}, {pxapFullColor, {{"mode", "Color"}}}, {pxap8BitGrayScale, {}}};
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA})
        for (auto [type, options] : cases) {
            // From here on the settings go through Front, whose meaning must not depend on the
            // API. The reference gets the same wishes in the scanner's own words, such as depth 1
            // for pxapMonochrome.
            ASSERT_TRUE(IO.SetAcquireSource(api, FirstScanner));
            Front.SetVisibleDialog(false);
            Front.SetPixelType(type);
            Front.SetXResolution(100);
            // Writes into this round's copy of the options, so the table of cases stays as it is.
            options["resolution"] = 100;
            ASSERT_TRUE(IO.Acquire(true));
            EXPECT_EQ(Front.PixelType(), type);
            EXPECT_TRUE(AreEqual(*IO.PXBitmap(), Reference(options))) << api << " " << type;
        }
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA}) {
        IO.SetAcquireSource(api);
        Front.SetAcquireFrameEnabled(true);
        // The sides are numbered left, top, right, bottom. From 1 to 3 inches across and 2 to 3
        // inches down, at the 100 dpi set above, the page has 200 x 100 pixels.
        for (int side = 0; const double inches : {1.0, 2.0, 3.0, 3.0})
            Front.SetAcquireFrame(side++, inches);
        // One millimetre is 0.039 inches, or about 4 pixels at 100 dpi. Both tolerances come from
        // this.
        EXPECT_NEAR(Front.AcquireFrameRight(), 3, 0.04);
        ASSERT_TRUE(IO.Acquire(true));
        // The scanner only knows whole millimetres.
        EXPECT_NEAR(IO.PXBitmap()->Width(), 200, 4);
        EXPECT_NEAR(IO.PXBitmap()->Height(), 100, 4);
    }
}

TEST_F(Scanners, APaperSizeIsTheAreaThatIsScanned) {
    constexpr int A6 = 13;
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA}) {
        ASSERT_TRUE(IO.SetAcquireSource(api, FirstScanner));
        Front.SetVisibleDialog(false);
        Front.SetXResolution(100);
        Front.SetStandardSize(A6);
        ASSERT_TRUE(IO.Acquire(true));
        // A6 is 105 x 148 mm. At 100 dpi that is 105 / 25.4 * 100 = 413 by 148 / 25.4 * 100 = 583
        // pixels.
        EXPECT_NEAR(IO.PXBitmap()->Width(), 413, 4);
        EXPECT_NEAR(IO.PXBitmap()->Height(), 583, 4);
        EXPECT_EQ(Front.StandardSize(), A6);
    }
    // The scanner's bed is 20 x 20 cm.
    const std::vector<int>& offered = Twain.StandardSize().Items();
    // A size that fits is listed exactly once, and size 1 is left out.
    EXPECT_TRUE(std::ranges::count(offered, A6) == 1 && std::ranges::count(offered, 1) == 0);
}

TEST_F(Scanners, WithWiaOnlyWhatCanArriveIsOffered) {
    ASSERT_TRUE(IO.SetAcquireSource(pxaWIA, FirstScanner));
    Front.SetVisibleDialog(false);
    Front.SetPixelType(pxap8BitGrayScale);
    // The wish for 16 bits is not an error. It reads back as 8, so the program can see what it
    // will get.
    Front.SetBitDepth(16);
    EXPECT_EQ(Front.BitDepth(), 8);
    // With this on, the TWAIN test for 16 bits gets its samples in full. Here the page must still
    // have 8 bits.
    IO.SetNativePixelFormat(true);
    ASSERT_TRUE(IO.Acquire(true));
    EXPECT_EQ(IO.PXBitmap()->BitCount(), 8);
}

// Otherwise the page would be saved over the old picture's file, or with the place where that picture was
// taken.
TEST_F(Scanners, APageHasNothingOfThePictureBefore) {
    // The traces of a picture are put in again for each API, since the scan of the first round has
    // cleared them.
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA}) {
        ASSERT_TRUE(IO.SetAcquireSource(api, FirstScanner));
        Front.SetVisibleDialog(false);
        IO.Params().Filename = "photo.jpg";
        IO.Params().EXIF_Make = "Maker";
        IO.Params().InputICCProfile().Assign_AdobeRGB1998();
        IO.Params().JPEG_Quality = 55;
        IO.PictureSource = {"photo.jpg"};
        ASSERT_TRUE(IO.Acquire(false));
        EXPECT_EQ(IO.Params().Filename, "") << int(api);
        EXPECT_EQ(IO.PictureSource.FileName, "");
        EXPECT_EQ(IO.Params().EXIF_Make, "");
        EXPECT_FALSE(IO.Params().InputICCProfile_Assigned());
        EXPECT_EQ(IO.Params().JPEG_Quality, 55) << "is the program's";
    }
}

TEST_F(Scanners, SixteenBitsArriveWhole) {
    const QJsonObject options{{"mode", "Color"}, {"depth", 16}};
    SetUpScanner(Twain, options);
    // Both sides need this: the scan here, and the reference through its second argument. Three
    // samples of 16 bits make the 48 bits of px48RGB.
    IO.SetNativePixelFormat(true);
    ASSERT_TRUE(IO.Acquire(false));
    EXPECT_EQ(IO.PXBitmap()->PixelFormat(), px48RGB);
    EXPECT_TRUE(AreEqual(*IO.PXBitmap(), Reference(options, true)));
    EXPECT_EQ(IO.Params().BitsPerSample, 16);
}

TEST_F(Scanners, AFeederGivesAllItsPagesAndAFlatbedOne) {
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA}) {
        TPixolanMIO list;
        SetUpScanner(list.TwainParams());
        list.SetAcquireSource(api, 0);
        list.AcquireParams().SetVisibleDialog(false);
        ASSERT_TRUE(list.Acquire());
        EXPECT_EQ(list.PXMBitmap()->Count(), 1);
        // The list keeps the page from the flatbed and the ten sheets are added to it, so it has
        // 11 and the last has index 10.
        list.AcquireParams().SetFeederEnabled(true);
        ASSERT_TRUE(list.Acquire());
        ASSERT_EQ(list.PXMBitmap()->Count(), 11);
        EXPECT_EQ(list.Params(10)->DpiX(), 50);
    }
    // A single scan, and a batch that is stopped, leave the next sheet in the feeder.
    const TScanner sameStack = HoldScanner();
    // The scanner is held open from here on, so its feeder isn't filled again and all the scans
    // below share one stack of ten sheets.
    TPixolanMIO list;
    SetUpScanner(list.TwainParams());
    list.TwainParams().SetFeederEnabled(true);
    Twain.SetFeederEnabled(true);
    ASSERT_TRUE(IO.Acquire(true));
    // The index has to be the position in the whole list. In the second batch it runs from 3 to 8,
    // so nothing stops that batch. If it began at 0 again, the batch would end after three pages.
    list.OnAfterAcquireBitmap = [&](void*, int index) { list.SetAborting(index == 2); };
    list.Acquire();
    EXPECT_EQ(list.PXMBitmap()->Count(), 3);
    list.Acquire();
    // The single scan took one sheet and the stopped batch three. The six that are left bring the
    // list from 3 to 9.
    EXPECT_EQ(list.PXMBitmap()->Count(), 9);
}

TEST_F(Scanners, AFailureOrACancelLeavesThePictureAndTheScannerReady) {
    // A small picture that no scan would produce, so that any change to it shows in the comparison
    // at the end.
    IO.PXBitmap()->Allocate(5, 5, px1g, 1);
    const TPXBitmap before(*IO.PXBitmap());
    // Pairs of a status that the scanner returns while it is read and a part of the message that
    // must come of it. Two different statuses share the general message.
    const std::pair<const char*, const char*> cases[] = {{"JAMMED", "feeder error"},
                                                         {"IO_ERROR", "General failure"},
                                                         {"INVAL", "out of supported range"},
                                                         {"EOF", "General failure"},
                                                         {"CANCELLED", "cancelled"}};
    for (const auto& [status, text] : cases)
        for (const bool inStrips : {true, false}) {
            // The status is set anew for each way of transfer, because an error may come up at
            // another place when the page arrives in strips.
            SetUpScanner(Twain, {{"read-return-value", QString("SANE_STATUS_") + status}});
            Twain.SetBufferedTransfer(inStrips);
            EXPECT_FALSE(IO.Acquire(true)) << status;
            EXPECT_TRUE(IO.Aborting());
            EXPECT_TRUE(Twain.LastErrorStr.contains(text)) << Twain.LastErrorStr.toStdString();
        }
    SetUpScanner(Twain, {{"resolution", 600}});
    Twain.SetBufferedTransfer(true);
    // Cancels at the first report below 100 percent. The high resolution makes the page large
    // enough for such a report to come.
    IO.OnProgress = [&](void*, int percent) { IO.SetAborting(percent < 100); };
    EXPECT_FALSE(IO.Acquire(true));
    EXPECT_TRUE(Twain.LastErrorStr.contains("cancelled")) << Twain.LastErrorStr.toStdString();
    // Checked only after the ten failures and the cancel, so one comparison covers them all.
    EXPECT_TRUE(AreEqual(*IO.PXBitmap(), before));

    // Without this the handler would cancel the next scan as well. That scan must succeed with no
    // other repair, and must reset Aborting.
    IO.OnProgress = {};
    SetUpScanner(Twain);
    EXPECT_TRUE(IO.Acquire(true));
    EXPECT_FALSE(IO.Aborting());
}

TEST_F(Scanners, WhatTheProgramWroteSurvivesTheFirstReadingAndACopy) {
    TPXTwainParams twain;
    // Both values are written before anything has been asked of the scanner. Reading its
    // capabilities later must not replace them, neither here nor in the copy.
    twain.SetFeederEnabled(true);
    twain.XResolution().SetCurrentValue(200);
    TPXTwainParams copy;
    copy.Assign(twain);
    EXPECT_TRUE(copy.FeederEnabled());
    EXPECT_EQ(copy.XResolution().CurrentValue(), 200);
    // The test hasn't written this limit, so the copy has the values of the program and the range
    // side by side.
    EXPECT_EQ(copy.XResolution().RangeMax(), 1200);
    EXPECT_EQ(copy.XScaling().Items(), std::vector{1.0});
    QStringList lines;
    ASSERT_TRUE(copy.IterateParams(lines, false));
    EXPECT_EQ(lines.size(), 165);
    EXPECT_TRUE(lines.contains("Cap_UIControllable: True"));
}

TEST_F(Scanners, AStoredChoiceFindsItsScannerAndCancelKeepsIt) {
    // The name decides: the stored index 0 is corrected to 1, and the tags are accepted in small
    // letters.
    ASSERT_TRUE(Front.SetSourceByStr(SecondScanner + "||0||wia||scn"));
    EXPECT_EQ(AcquireSourceToStr(Front.SelectedSource()), SecondScanner + "||1||WIA||SCN");
    // No scanner has this name, so the index 1 and the API pick the source instead.
    ASSERT_TRUE(Front.SetSourceByStr("Sold long ago||1||TWN||---"));
    const TPXAcquireSource chosen = Front.SelectedSource();
    EXPECT_EQ(chosen, (TPXAcquireSource{pxaTwain, 1, SecondScanner}));
    // The second part must be a number.
    EXPECT_THROW(StrToAcquireSource("a||b||TWN||SCN"), EPXException);
    for (const TPXAcquireApis apis : {TPXAcquireApis{pxaTwain}, {pxaWIA}, {}}) {
        // Must exist before the call, which doesn't return while its dialog is open. It clicks
        // nothing, so the selection has to fail and leave the source alone.
        const hand::TInDialog<> cancel([](QDialog&) {});
        EXPECT_FALSE(IO.SelectAcquireSource(apis, 0));
        EXPECT_EQ(Front.SelectedSource(), chosen);
    }
    const hand::TInDialog<TPXAcquireForm> choose([&](TPXAcquireForm& form) {
        EXPECT_EQ(form.SelectedSource(), AcquireSourceToStr(chosen));
        // This row is the first scanner through WIA. The chosen source is the second through
        // TWAIN, so both the API and the scanner change.
        form.lbxSources->setCurrentRow(1);
        form.btnOK->click();
    });
    EXPECT_TRUE(IO.SelectAcquireSource({}, 0));
    EXPECT_EQ(Front.SelectedSource(), (TPXAcquireSource{pxaWIA, 0, FirstScanner, pxadScanner}));
}

TEST_F(Scanners, TheDialogsSettingsAreKeptForLaterScans) {
    // With both set, Acquire shows the dialog and succeeds without scanning a page, which is why
    // the picture is empty afterwards.
    Twain.VisibleDialog = Twain.ShowSettingsOnly = true;
    {
        const hand::TInDialog<TScanDialog> confirm([](TScanDialog& dialog) {
            dialog.findChild<QDoubleSpinBox*>("resolution")->setValue(120);
            // The preview comes between the change and OK, to show that it alters nothing that is
            // kept: the resolution stays at 120 and br-x at 80.
            Press(dialog, "&Preview");
            Press(dialog, "OK");
        });
        ASSERT_TRUE(IO.Acquire(true));
    }
    EXPECT_TRUE(IO.PXBitmap()->IsEmpty());
    const QJsonObject kept = QJsonDocument::fromJson(Twain.SourceSettings().Bytes()).object();
    EXPECT_EQ(kept["resolution"].toInt(), 120);
    EXPECT_EQ(kept["br-x"].toInt(), 80);

    // The dialog isn't answered.
    Twain.ShowSettingsOnly = false;
    // Nobody presses a button this time, so only this limit ends the call. It is a global setting
    // and is put back below, or it would also end the dialogs of later tests.
    PXGlobalSettings().SetTwainLoopTimeOut(30);
    EXPECT_FALSE(IO.Acquire(true));
    PXGlobalSettings().SetTwainLoopTimeOut(0);
}

TEST_F(Scanners, TheDialogKeepsTheFeederAndOutlivesItsRunningEmpty) {
    TPixolanMIO list;
    SetUpScanner(list.TwainParams());
    list.TwainParams().SourceSettings().Clear();
    list.TwainParams().VisibleDialog = true;
    ASSERT_TRUE(list.TwainAcquireOpen());
    auto* source = OpenDialog()->findChild<QComboBox*>("source");
    // Qt sends this signal only when a user picks an entry, not when the index is set by code, so
    // the test sends it itself.
    emit source->activated(1);
    Press(*OpenDialog(), "&Scan");
    // The tenth page may arrive before the dialog has noticed that the feeder is empty. Waiting
    // for both avoids closing it in the middle of a scan.
    ASSERT_TRUE(WaitUntil([&] { return list.PXMBitmap()->Count() == 10 && !OpenDialog()->IsBusy(); }));
    list.TwainAcquireClose();
    EXPECT_TRUE(list.TwainParams().FeederEnabled());

    // Single scans use up the ten sheets. Then the scanner's options are reset, which closing does with a
    // real one.
    const TScanner sameStack = HoldScanner();
    Twain.SetFeederEnabled(true);
    for (int sheet = 0; sheet < 10; ++sheet)
        ASSERT_TRUE(IO.Acquire(true));
    SetUpScanner(Twain);
    ASSERT_TRUE(list.TwainAcquireOpen());
    Press(*OpenDialog(), "&Scan");
    // The wait also ends if the dialog disappears. The next line then fails, rather than the
    // search for the label using a null pointer.
    ASSERT_TRUE(WaitUntil([&] { return !OpenDialog() || !OpenDialog()->IsBusy(); }));
    ASSERT_TRUE(OpenDialog());
    EXPECT_TRUE(std::ranges::any_of(OpenDialog()->findChildren<QLabel*>(), [](QLabel* label) {
        return label->text().contains("out of documents");
    }));
    // These are the pages of the first run; the empty feeder added none.
    EXPECT_EQ(list.PXMBitmap()->Count(), 10);
}

TEST_F(Scanners, ASecondClickLeavesTheRunningScanAlone) {
    SetUpScanner(Twain, {{"resolution", 600}});
    int clicks = 0;
    // Starts another scan from inside the running one and counts the refusals. At 100 percent the
    // first condition is false, so no scan is tried there.
    IO.OnProgress = [&](void*, int percent) { clicks += percent < 100 && !IO.Acquire(true); };
    EXPECT_TRUE(IO.Acquire(true));
    // Without this check the test would also pass if no progress below 100 percent had been
    // reported.
    EXPECT_GT(clicks, 0);
}

TEST_F(Scanners, AModelessRunMayBeEndedFromItsOwnHandlers) {
    for (const bool destroys : {false, true}) {
        auto view = std::make_unique<TPixolanView>();
        // Belongs to the view and is gone once the handler has destroyed it. The lines after the
        // second page therefore use only the test's own counters.
        TPixolanIO& io = view->IO();
        SetUpScanner(io.TwainParams());
        io.TwainParams().VisibleDialog = true;
        int pages = 0;
        int closings = 0;
        io.OnAcquireClose = [&](void*) { ++closings; };
        io.OnAcquireBitmap = [&](void*, TPXBitmap&, int, int, bool&) {
            // Both ways end the run while it is still delivering a page, so the caller must not
            // rely on its objects after the handler returns.
            if (++pages == 2)
                destroys ? view.reset() : io.TwainAcquireClose();
        };
        ASSERT_TRUE(io.TwainAcquireOpen());
        // A second run is refused while the first is open.
        EXPECT_FALSE(io.TwainAcquireOpen());
        Press(*OpenDialog(), "&Scan");
        ASSERT_TRUE(WaitUntil([&] { return pages == 1; }));
        EXPECT_EQ(io.PXBitmap()->Width(), 157);
        Press(*OpenDialog(), "&Scan");
        ASSERT_TRUE(WaitUntil([] { return !OpenDialog(); }));
        // Closing is reported exactly once, and not at all by a component that is being destroyed.
        EXPECT_EQ(closings, destroys ? 0 : 1);
    }
}

TEST_F(Scanners, TheComponentMayGoInTheMiddleOfAScan) {
    for (const TPXAcquireApi api : {pxaTwain, pxaWIA}) {
        auto io = std::make_unique<TPixolanIO>();
        SetUpScanner(io->TwainParams());
        io->SetAcquireSource(api, 0);
        io->AcquireParams().SetVisibleDialog(false);
        // The timer fires as soon as Acquire handles events, which it must do while it waits for
        // the page. Acquire then has to return false without its object.
        QTimer::singleShot(0, [&] { io.reset(); });
        EXPECT_FALSE(io->Acquire(true));
        EXPECT_FALSE(io);
    }
    // Another component can scan at once, so the destroyed ones have let go of the scanner.
    EXPECT_TRUE(IO.Acquire(true));
}

TEST_F(Scanners, WithoutADialogAScanGoesToTheWorker) {
    TPixolanView view;
    SetUpScanner(view.IO().TwainParams());
    view.IO().AsyncMode = true;
    bool isFinished = false;
    view.SetOnFinishWork([&](void*) { isFinished = true; });
    ASSERT_TRUE(view.IO().Acquire(true));
    // Acquire has only started the work. The end is reported through the event loop, which hasn't
    // run yet.
    EXPECT_FALSE(isFinished);
    ASSERT_TRUE(WaitUntil([&] { return isFinished; }));
    EXPECT_EQ(view.GetPXBitmap()->Width(), 157);
}

TEST(Strips, AreClippedToTheBitmapAndToWhatWasWritten) {
    TPXBitmap bitmap(4, 4, px24RGB, 0);
    // Two rows of 12 bytes, each with four pixels of 24 bits. The strip claims 0xFFFFFFFF columns,
    // so the width has to be limited by the row and the bitmap.
    std::vector<uint8_t> memory(24, 200);
    const auto copy = [&](uint32_t rows, uint32_t x, uint32_t y, uint32_t written) {
        return CopyBuffer({memory, TWCP_NONE, 12, 0xFFFFFFFF, rows, x, y, written}, 24, bitmap);
    };
    // As a signed number this row would be -16. It must count as far below the bitmap, and nothing
    // is copied.
    EXPECT_EQ(copy(2, 0, 0xFFFFFFF0, 24), TRect());
    EXPECT_EQ(copy(2, 9, 0, 24), TRect());
    EXPECT_EQ(copy(2, 3, 3, 24), Bounds(3, 3, 1, 1));
    // 23 bytes hold only one whole row of 12, and the incomplete second row is dropped. In the
    // next case 999 bytes are claimed, but the memory ends after two rows.
    EXPECT_EQ(copy(4, 0, 0, 23), Bounds(0, 0, 4, 1));
    EXPECT_EQ(copy(4, 0, 0, 999), Bounds(0, 0, 4, 2));
}

TEST(PageSizes, ComeBackAsTheyWereUnlessTheyAreCustom) {
    // The way back must give the same number, so no two of these 50 sizes may share a TWAIN code.
    for (int size = 0; size <= 49; ++size)
        EXPECT_EQ(TwainSizeToWia(WiaSizeToTwain(size)), size);
    EXPECT_EQ(TwainSizeToWia(10), 2);
    EXPECT_THROW(TwainSizeToWia(8), std::exception);
}

TEST(Fix32, RoundsAwayFromZeroAndRefusesWhatDoesNotFit) {
    EXPECT_EQ(DoubleToFIX32(-1.25).Whole, -2);
    // The value is Whole + Frac / 65536, and Frac has no sign: -2 + 49152 / 65536 = -1.25.
    EXPECT_EQ(DoubleToFIX32(-1.25).Frac, 49152);
    // Whole has 16 bits with a sign and ends at 32767. A larger value becomes 0 instead of
    // wrapping round.
    EXPECT_EQ(DoubleToFIX32(40000).ToDouble(), 0);
}
