/*
 * Exercises the global settings together with what hangs on them: language and password handlers,
 * toolbars, the choice of imaging engines, plug-in loading and its log. Instances of the settings
 * are handles to one shared set of values, while handlers belong to the instance they were set on.
 * The engine tests first replace plug-in loaders or engine facts, then empty the active plug-ins,
 * and then ask, because some answers are remembered. Since nearly everything here is state of the
 * whole process, the fixture restarts the library behind each of its tests.
 */
#include <algorithm>
#include <atomic>
#include <memory>
#include <thread>

#include <QApplication>
#include <QClipboard>
#include <QInputDialog>
#include <QLineEdit>
#include <QTimer>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/desktop/passwords.h"
#include "foundation/pxsettings.h"
#include "foundation/pxvision.h"
#include "foundation/pxwords.h"
#include "foundation/startup.h"

namespace pixolan {
namespace {

// Restarts the library after each test, so that changed settings don't stay.
class Settings : public testing::Test {
protected:
    // As a destructor, this also runs when an assertion leaves the test early. One stop and one
    // start keep the library's count of starts where the test program left it.
    ~Settings() override {
        LibraryStaticFinalize();
        LibraryStaticInitialize();
    }
    TPXGlobalSettings& fSettings = PXGlobalSettings();
};

// Worker threads read the settings while the GUI thread writes them, and instances are created and destroyed.
TEST_F(Settings, AreReadWhileTheyChange) {
    std::atomic<bool> isDone = false;
    std::atomic<int> torn = 0;
    // A handler must not be set while a worker may call it. But it may be destroyed with its instance during
    // a call.
    std::vector<std::unique_ptr<TPXGlobalSettings>> leaving(100);
    // The text belongs to the handler, so a call that is still running when its instance goes
    // needs the handler kept alive until it returns.
    for (std::unique_ptr<TPXGlobalSettings>& each : leaving) {
        each = std::make_unique<TPXGlobalSettings>();
        each->OnGetLanguageWord = [text = QString(60, 'x')](TMsgLanguageWords, QString& word) {
            word = text;
        };
    }
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([&] {
            while (!isDone) {
                const QString path = fSettings.TempPath();
                // The writer below stores 40 characters each time, so another length, apart from
                // the empty path at the beginning, means a value that was read half written.
                torn += !path.isEmpty() && path.size() != 40;
                LookupMsgWord(PXMsg_Undo);
            }
        });
    // 100000 rounds remove one prepared instance in every 1000, which uses up exactly the 100 in
    // `leaving`. In between, every tenth round creates and destroys an instance without handlers.
    for (int i = 0; i < 100000; ++i) {
        fSettings.SetTempPath(QString(40, QChar('a' + i % 26)));
        if (i % 10 == 0)
            TPXGlobalSettings();
        if (i % 1000 == 0)
            leaving.pop_back();
    }
    // Must come before the joins, as the readers loop until they see it.
    isDone = true;
    for (std::thread& reader : readers)
        reader.join();
    EXPECT_EQ(torn, 0);
}

TEST_F(Settings, DefaultsOfWhatIsStoredOrMeasured) {
    EXPECT_EQ(fSettings.DefaultDpiX(), 300);
    EXPECT_EQ(fSettings.DefaultResampleFilter(), rfWICCubicHQ);
    EXPECT_EQ(fSettings.EMFBackgroundColor(), clNone);
    EXPECT_EQ(fSettings.LayerFastDrawingEffects().ToBits(), 0x1B7);
    EXPECT_EQ(fSettings.ClipboardCopyFormats().ToBits(), 3);
    EXPECT_EQ(fSettings.GridPen().Mode(), pmNot);
    EXPECT_EQ(fSettings.MeasureUnits(pxuMiles), "Miles");
    EXPECT_EQ(fSettings.ImageEditingToolbar().Position, pxpBottom);
    EXPECT_EQ(fSettings.ImageSelectionToolbar().Position, pxpAboveSelection);
    EXPECT_EQ(fSettings.RichEditorToolbar().Alignment, taLeftJustify);
    EXPECT_EQ(fSettings.ImageViewingPopupMenu().ToBits(), 1u << 3 | 1u << 4);
    EXPECT_EQ(fSettings.IOPreviewsDialogBounds(), (TPXSizeRect{-1, -1, 0, 0}));
    EXPECT_GE(fSettings.CoreCount(), 1);
}

TEST_F(Settings, KeyboardShortcutsStandAtTheirActions) {
    const std::pair<TPXKeyboardShortcut, int> keys[] = {
        {pxksLeftAlign, 0x404C},     {pxksCopy, 0x4043},        {pxksIncreaseFontSize, 0x40BE},
        {pxksProperties, 0x800D},    {pxksDelete, 0x002E},      {pxksRedo, 0x4059},
        {pxksZoomIn, 0x40BB},        {pxksResetZoom, 0x4030},   {pxksSendBackward, 0x40DB},
        {pxksBringForward, 0x40DD},  {pxksEditText, 0x0071},    {pxksIncreaseCurve, 0x8026},
        {pxksDecreaseCurve, 0x8028}, {pxksInvertAngle, 0x8049}, {pxksFindNext, 0x2073},
        {pxksReplace, 0x4048},       {pxksRefresh, 0x0074},     {pxksOpenParent, 0x8025},
        {pxksSystemMenu, 0x2079},    {pxksOpenFile, 0x000D},
    };
    // The samples are spread over the actions, so an entry that is lost or added in the table
    // shows up as shifted keys behind it.
    for (const auto& [action, key] : keys)
        EXPECT_EQ(fSettings.KeyboardShortcuts(action), key) << int(action);
}

TEST_F(Settings, FurtherInstancesShareTheValues) {
    TPXGlobalSettings other;
    other.SetDefaultDpiX(72);
    EXPECT_EQ(fSettings.DefaultDpiX(), 72);
    // The accessor gives a reference into the shared values, so writing through one instance is
    // seen by the other.
    other.IOParamDefaults().JPEG_Quality = 33;
    EXPECT_EQ(fSettings.IOParamDefaults().JPEG_Quality, 33);
}

TEST_F(Settings, AnInstanceOutlivesTheLibrary) {
    TPXGlobalSettings other;
    other.SetDefaultDpiX(72);
    LibraryStaticFinalize();
    // The stop drops the shared values, 72 among them. An instance that is still there then reads
    // the default and doesn't touch freed memory.
    EXPECT_EQ(other.DefaultDpiX(), 300);
    EXPECT_EQ(PXGlobalSettings().DefaultDpiY(), 300);
    // Starts the library again before `other` is destroyed and before the fixture does its own
    // stop and start.
    LibraryStaticInitialize();
}

TEST_F(Settings, AccessorsThatDoMoreThanStore) {
    fSettings.SetImageProcMaxThreads(-5);
    EXPECT_EQ(fSettings.ImageProcMaxThreads(), 1);
    EXPECT_EQ(fSettings.RGBToGray({255, 255, 255}), 255);
    // Grey inputs must keep their value. Weights that lose a little in rounding would turn 1 into
    // 0 or 255 into 254.
    EXPECT_EQ(fSettings.RGBToGray({1, 1, 1}), 1);
    EXPECT_EQ(fSettings.RGBToGray({0, 0, 255}), 53);
    fSettings.SetColorDialogCustomColors(QStringLiteral("ColorA=1"));
    // An empty value brings the default list back, in place of the single entry set before. Index
    // 15 is its sixteenth line.
    fSettings.SetColorDialogCustomColors({});
    EXPECT_EQ(fSettings.ColorDialogCustomColors().split("\r\n").value(15), "ColorP=1E69D2");
    fSettings.SetAttributionStr(QStringLiteral("\r\n  by me \t"));
    EXPECT_EQ(fSettings.AttributionStr(), "by me");
    EXPECT_THROW(fSettings.GetFileFormat(4711), EPXException);
}

TEST_F(Settings, TheFirstHandlerThatDecidesGivesThePassword) {
    TPXGlobalSettings first;
    TPXGlobalSettings second;
    int asked = 0;
    first.OnPassword = [&](void*, const QString&, TIOFileType, QString& password, bool&) {
        ++asked;
        // `handled` stays false here, so this password must be ignored and the next handler asked.
        password = QStringLiteral("undecided");
    };
    second.OnPassword = [&](void*, const QString& file, TIOFileType, QString& password, bool& handled) {
        handled = true;
        // For other files this decides with an empty password. That counts as a refusal, and the
        // caller gets no value.
        password = file == QStringLiteral("a.pdf") ? QStringLiteral("secret") : QString();
    };
    EXPECT_EQ(fSettings.RequestDocumentPassword(nullptr, QStringLiteral("a.pdf"), ioPDF),
              QStringLiteral("secret"));
    EXPECT_EQ(fSettings.RequestDocumentPassword(nullptr, QStringLiteral("b.pdf"), ioPDF), std::nullopt);
    EXPECT_EQ(asked, 2);
    // No handler is asked for a TIFF, so the count stays at the 2 from the PDF files.
    EXPECT_EQ(fSettings.RequestDocumentPassword(nullptr, QStringLiteral("a.tif"), ioTIFF), std::nullopt);
    EXPECT_EQ(asked, 2);
}

TEST_F(Settings, ThePromptHidesThePassword) {
    bool masked = false;
    QString prompt;
    // AskForPassword blocks in the event loop of its dialog, so the check has to be queued before
    // the call and runs inside that loop.
    QTimer::singleShot(0, [&] {
        QWidget* dialog = QApplication::activeModalWidget();
        ASSERT_NE(dialog, nullptr);
        auto* edit = dialog->findChild<QLineEdit*>();
        masked = edit && edit->echoMode() == QLineEdit::Password;
        prompt = static_cast<QInputDialog*>(dialog)->labelText();
        edit->setText(QStringLiteral("typed"));
        // Ends the modal loop. Without it AskForPassword would not return.
        static_cast<QDialog*>(dialog)->accept();
    });
    // The last argument adds the line about the wrong password, and the prompt shows the file name
    // without its folder.
    EXPECT_EQ(AskForPassword(nullptr, "/home/me/a.zip", ioPlugInArchive, true), QStringLiteral("typed"));
    EXPECT_TRUE(masked);
    EXPECT_EQ(prompt, "The password is wrong.\na.zip\nSpecify Password: ");
}

// Registers itself for its whole lifetime and counts the full updates it gets. The settings keep a
// reference to it, so the destructor must unregister.
struct TToolbar : IPXAutomaticToolbar {
    explicit TToolbar(bool visible) : Visible(visible) { PXGlobalSettings().RegisterToolbar(*this); }
    ~TToolbar() override { PXGlobalSettings().UnregisterToolbar(*this); }
    void UpdateToolbar(bool fullUpdate) override { FullUpdates += fullUpdate; }
    bool IsToolbarVisible() const override { return Visible; }
    bool Visible;
    int FullUpdates = 0;
};

TEST_F(Settings, ChangedToolbarParametersRebuildVisibleToolbars) {
    TToolbar visible(true);
    TToolbar hidden(false);
    { TToolbar gone(true); }
    // Traced for the visible toolbar: the first call changes the value and makes 1 update, the
    // second sets the same value and makes none, and the buttons make the second. Position is a
    // plain field, so assigning it notifies nobody. The toolbar destroyed above must not be called
    // at all.
    fSettings.ImageViewingToolbar().SetWideToolbar(true);
    fSettings.ImageViewingToolbar().SetWideToolbar(true);
    fSettings.ImageViewingToolbar().SetButtons({ivbImageOpen});
    fSettings.ImageViewingToolbar().Position = pxpTop;
    EXPECT_EQ(visible.FullUpdates, 2);
    EXPECT_EQ(hidden.FullUpdates, 0);
}

// Engines and plug-ins

TEST_F(Settings, EngineChoicesThatCannotStandFallBack) {
    // A choice that a format has no engine for becomes pxenDLL. So pxenWIC stands for JPEG and raw
    // files but not for JPEG2000, and pxenLegacy stands for raw files alone. pxenNone is a choice
    // of its own and is kept.
    const struct {
        TPXImagingEngine Choice;
        TPXImagingEngine JPEG, JPEG2000, Raw;
    } cases[] = {
        {pxenAuto, pxenDLL, pxenDLL, pxenDLL},    {pxenNative, pxenDLL, pxenDLL, pxenDLL},
        {pxenWIC, pxenWIC, pxenDLL, pxenWIC},     {pxenLegacy, pxenDLL, pxenDLL, pxenLegacy},
        {pxenNone, pxenNone, pxenNone, pxenNone},
    };
    for (const auto& c : cases) {
        // Setting the engines must also drop the remembered answers, or the second case would
        // still see those of the first.
        fSettings.SetImagingEngines(c.Choice);
        EXPECT_EQ(fSettings.ActiveJPEGEngine(), c.JPEG) << int(c.Choice);
        EXPECT_EQ(fSettings.ActiveJPEG2000Engine(), c.JPEG2000) << int(c.Choice);
        EXPECT_EQ(fSettings.ActiveCameraRawEngine(), c.Raw) << int(c.Choice);
    }
}

TEST_F(Settings, WithoutTheCodecLibraryTheNextEngineIsTaken) {
    // An empty loader takes the codec library away. This has to happen before the first question
    // about the JPEG engine, whose answer is kept.
    SetPlugInLoader(pxpiPXLib, {});
    fSettings.SetActivePlugIns({});
    EXPECT_EQ(fSettings.ActiveJPEGEngine(), pxenWIC);
    EngineFacts().NativeJPEG = true;
    EXPECT_EQ(fSettings.ActiveJPEGEngine(), pxenWIC) << "remembered";
    // The argument asks for a new decision, and now the native engine goes before WIC.
    EXPECT_EQ(fSettings.ActiveJPEGEngine(true), pxenNative);
    EXPECT_EQ(fSettings.ActiveJPEG2000Engine(), pxenDLL);
}

TEST_F(Settings, PDFAndWebPEnginesDependOnTheDirection) {
    SetPlugInLoader(pxpiPDFium, {});
    SetPlugInLoader(pxpiWebP, {});
    fSettings.SetActivePlugIns({});
    EngineFacts() = {};
    EXPECT_EQ(fSettings.ActivePDFEngine(false), pxenNative);
    EXPECT_EQ(fSettings.ActivePDFEngine(true), pxenNone);
    EXPECT_EQ(fSettings.ActiveWebPEngine(true), pxenWIC);
    EXPECT_EQ(fSettings.ActiveWebPEngine(false), pxenNone);
    EngineFacts().IsFormatRegistered = [](TIOFileType type) { return type == 9222 || type == 8202; };
    // Unlike the JPEG answer above, the earlier pxenNone isn't kept: a plain call notices the
    // newly registered format.
    EXPECT_EQ(fSettings.ActivePDFEngine(true), pxenLegacy);
    EXPECT_EQ(fSettings.ActiveWebPEngine(false), pxenLegacy);
}

TEST_F(Settings, APlugInIsTriedOnceUnlessTheCallerInsists) {
    int tries = 0;
    // The loader succeeds at its third call. The first question makes try 1, the repeated one
    // makes none, the insisting call makes try 2 and throws, and the next makes try 3 and
    // succeeds. After that the plug-in counts as loaded and isn't tried again.
    SetPlugInLoader(pxpiWebP, {[&](const QString&, bool) { return ++tries == 3; }, {}, {}});
    fSettings.SetActivePlugIns({});
    LibraryStaticFinalize();
    LibraryStaticInitialize();
    SetPlugInLoader(pxpiWebP, {[&](const QString&, bool) { return ++tries == 3; }, {}, {}});
    EXPECT_FALSE(fSettings.PlugInAvailable({pxpiWebP}));
    EXPECT_FALSE(fSettings.PlugInAvailable({pxpiWebP}));
    EXPECT_EQ(tries, 1);
    EXPECT_THROW(fSettings.PlugInAvailable({pxpiWebP}, true), EPXException);
    EXPECT_TRUE(fSettings.PlugInAvailable({pxpiWebP}, true));
    EXPECT_TRUE(fSettings.PlugInAvailable({pxpiWebP, pxpiPXLib}));
    EXPECT_EQ(tries, 3);
}

TEST_F(Settings, ThePlugInLogStopsGrowing) {
    EXPECT_EQ(fSettings.DLLLoadingLog(), "No plug-ins loaded");
    fSettings.AppendDLLLoadingLog(QStringLiteral("off"));
    fSettings.SetDLLLoadingLogEnabled(true);
    // The line end brings the log to 10000 characters, which still lets the next entry in. With
    // its empty line before and its line end, "b" makes 10005, and from then on entries are
    // dropped.
    fSettings.AppendDLLLoadingLog(QString(9998, 'a'), true);
    fSettings.AppendDLLLoadingLog(QStringLiteral("b"), true);
    fSettings.AppendDLLLoadingLog(QStringLiteral("c"));
    EXPECT_EQ(fSettings.DLLLoadingLog(), QString(9998, 'a') + "\r\n\r\nb\r\n");
}

TEST_F(Settings, StatusNamesEnginesAndNoPassword) {
    fSettings.SetProxyPassword(QStringLiteral("hunter2"));
    fSettings.SetDLLLoadingLogEnabled(true);
    fSettings.AppendDLLLoadingLog(QStringLiteral("a line"));
    fSettings.CopyPXStatusToClipboard(true, true);
    const QString text = QApplication::clipboard()->text();
    EXPECT_TRUE(text.startsWith("Pixolan Version: v14.2.1 Beta (")) << text.toStdString();
    // The brackets mark the engine in use among those that are available.
    EXPECT_TRUE(text.contains("\n\nJPEG Engines: [DLL], WIC\n")) << text.toStdString();
    EXPECT_TRUE(text.contains("WebP Engines: [WIC]\n\na line\n")) << text.toStdString();
    EXPECT_FALSE(text.contains("hunter2"));
}

TEST(VisionTypes, EveryTypeWithAFormatLeadsBackToIt) {
    for (const TPXPixelFormat format : {px1g, px8g, px16g, px24RGB, px32f, px48RGB, px32RGB, pxNull})
        EXPECT_EQ(VisionTypeToPixelFormat(PixelFormatToVisionType(format)), format);
    // A type that matches no format gives pxNull instead of an error.
    EXPECT_EQ(VisionTypeToPixelFormat({0, 2}), pxNull);
    EXPECT_EQ(PixelFormatToVisionType(px1g), (TPXVisionType{0xA0000001, 1}));
}

}

}
