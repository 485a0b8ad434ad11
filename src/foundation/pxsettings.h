// The process-wide settings.
//
//   settings.inc        the settings that only store a value, with their defaults
//   settings_groups.h   groups of settings that are passed on together
//   pxsettings.cpp      instances, accessors that do more, toolbars, passwords, status text
//   system_facts.cpp    what is read from the screen and the machine
//   engines.cpp         the engines that decode and encode formats; plug-ins and their log
//   pxwords.cpp         the language and its words
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include <QString>

#include "foundation/pxxDefs.h"
#include "foundation/settings/settings_groups.h"
#include "platform/graphics/graphics.h"

class QWidget;

namespace pixolan {

class TIOParams;
class TPXBitmap;
struct TPXFileFormatInfo;

using TPXFileFormatList = std::vector<std::unique_ptr<TPXFileFormatInfo>>;

// Converts a row of `width` pixels from one colour space to another.
using TPXConvertColorFunction = void (*)(const void* input, TPXCMSColorSpace inputSpace, void* output,
                                         TPXCMSColorSpace outputSpace, int width, TIOParams* params);
// Places a dialog that is about to be shown.
using TPXDialogCenter = std::function<void(QWidget& dialog)>;

using TPXGetLanguageWordEvent = std::function<void(TMsgLanguageWords msg, QString& word)>;
using TPXPasswordEvent = std::function<void(void* Sender, const QString& fileName, TIOFileType fileType,
                                            QString& password, bool& handled)>;
using TPXAddButtonEvent = std::function<void(void* Sender, int toolbarID, int buttonID, bool& include)>;
using TPXAddButtonImageEvent = std::function<void(void* Sender, int buttonImageID, TPXBitmap& bitmap)>;
struct TPXCustomButton {
    bool AddButton = false;
    int ID = 0;
    QString Caption;
    QString Hint;
    int ImageID = -1;
};
using TPXAddCustomButtonEvent =
    std::function<void(void* Sender, int beforeButtonID, TPXCustomButton& button)>;
using TPXActionEvent = std::function<void(void* Sender, int buttonID, bool& handled)>;

// A toolbar that follows the settings.
class IPXAutomaticToolbar {
public:
    virtual ~IPXAutomaticToolbar() = default;
    virtual void UpdateToolbar(bool fullUpdate) = 0;
    virtual bool IsToolbarVisible() const = 0;
};

// Facts about the library itself.
class TPXVersion {
public:
    static constexpr int Version = 1421;
    static constexpr int Day = 15;
    static constexpr int Month = 7;
    static constexpr int Year = 2025;

    QString VersionStr() const { return QStringLiteral("14.2.1 Beta"); }
    // Uses the short form of the user's locale.
    QString DateStr() const;
    // The version that the codec and vision engines have to report.
    QString PXLibVersionStr() const { return QStringLiteral("8.1.6.0"); }
    // Returns version, plug-ins and engines, one on each line.
    QString Status() const;
    // Returns an empty text for a plug-in that is not loaded or has no version.
    QString GetPlugInVersion(TPXPlugIn plugIn) const;
};

// The settings, stored once for the whole process. Every further instance reads and writes the values of the
// first one, but has events of its own. Events that several instances may set are called in the order in
// which the instances were made.
//
// Settings are written on the GUI thread and read from any thread. Groups that are changed in place, and the
// events of an instance, must be set before workers begin.
class TPXGlobalSettings {
public:
    TPXGlobalSettings();
    ~TPXGlobalSettings();
    TPXGlobalSettings(const TPXGlobalSettings&) = delete;
    TPXGlobalSettings& operator=(const TPXGlobalSettings&) = delete;

#define PX_SETTING(Type, Name, Default)                                                                      \
    Type Name() const {                                                                                      \
        return Read(Values().Name);                                                                          \
    }                                                                                                        \
    void Set##Name(Type value) {                                                                             \
        Write(Values().Name, std::move(value));                                                              \
    }
#include "foundation/settings/settings.inc"
#undef PX_SETTING

    // Images, colour, threads

    struct TGrayCoefficients {
        int Red;
        int Green;
        int Blue;
    };
    // In percent.
    TGrayCoefficients GetColorToGrayCoefficients() const;
    int RGBToGray(TRGB color) const;

    // The largest number of threads that one operation uses; at least 1.
    int ImageProcMaxThreads() const {
        return Values().ImageProcMaxThreads;
    }
    void SetImageProcMaxThreads(int count) {
        Values().ImageProcMaxThreads = count > 1 ? count : 1;
    }
    // The number of processor cores, counted at the first call. Setting DefaultCoresCount to -1 counts again.
    int CoreCount() const;
    int DefaultCoresCount() const {
        return Values().DefaultCoresCount;
    }
    void SetDefaultCoresCount(int count) {
        Values().DefaultCoresCount = count;
    }

    // Groups, changed in place

    TIOParamDefaults& IOParamDefaults() const {
        return Values().IOParamDefaults;
    }
    TPXSVGParams& SVGParams() const {
        return Values().SVGParams;
    }
    TPXPdfViewerDefaults& PdfViewerDefaults() const {
        return Values().PdfViewerDefaults;
    }
    TPXHintStyle& HintStyle() const {
        return Values().HintStyle;
    }
    // The pen of the pixel grid.
    TPen& GridPen() const {
        return Values().GridPen;
    }

    // Formats, engines and plug-ins

    int FileFormatCount() const;
    TPXFileFormatInfo* GetFileFormat(int index) const;

    // The engine that was chosen for a format.
    TPXImagingEngine JPEGEngine() const {
        return ImagingEngine(0);
    }
    TPXImagingEngine PNGEngine() const {
        return ImagingEngine(1);
    }
    TPXImagingEngine JPEG2000Engine() const {
        return ImagingEngine(2);
    }
    TPXImagingEngine CameraRawEngine() const {
        return ImagingEngine(3);
    }
    TPXImagingEngine PDFEngine() const {
        return ImagingEngine(4);
    }
    TPXImagingEngine WebPEngine() const {
        return ImagingEngine(5);
    }
    void SetJPEGEngine(TPXImagingEngine engine) {
        SetImagingEngine(0, engine);
    }
    void SetPNGEngine(TPXImagingEngine engine) {
        SetImagingEngine(1, engine);
    }
    void SetJPEG2000Engine(TPXImagingEngine engine) {
        SetImagingEngine(2, engine);
    }
    void SetCameraRawEngine(TPXImagingEngine engine) {
        SetImagingEngine(3, engine);
    }
    void SetPDFEngine(TPXImagingEngine engine) {
        SetImagingEngine(4, engine);
    }
    void SetWebPEngine(TPXImagingEngine engine) {
        SetImagingEngine(5, engine);
    }
    // Sets the engine for JPEG, PNG, JPEG 2000 and camera RAW.
    void SetImagingEngines(TPXImagingEngine engine);

    // Returns the engine in use. It is remembered until the choice changes or `recheck` asks to determine it
    // again.
    TPXImagingEngine ActiveJPEGEngine(bool recheck = false) const;
    TPXImagingEngine ActivePNGEngine(bool recheck = false) const;
    TPXImagingEngine ActiveJPEG2000Engine(bool recheck = false) const;
    TPXImagingEngine ActiveCameraRawEngine(bool recheck = false) const;
    // Returns the engine that reads with `loading`, else the one that writes.
    TPXImagingEngine ActivePDFEngine(bool loading) const;
    TPXImagingEngine ActiveWebPEngine(bool loading) const;

    // The plug-ins that are loaded.
    TPXPlugIns ActivePlugIns() const {
        return TPXPlugIns::FromBits(Values().ActivePlugIns);
    }
    void SetActivePlugIns(TPXPlugIns plugIns) {
        Values().ActivePlugIns = plugIns.ToBits();
    }
    // Loads plug-ins, all of them for an empty set, from the program's folder or from where the system finds
    // them. Returns all plug-ins that are loaded then.
    TPXPlugIns RegisterPlugIns(TPXPlugIns plugIns, bool exeFolderOnly);
    TPXPlugIns RegisterPlugIns(const QString& folder, TPXPlugIns plugIns);
    // Returns true when all of them are loaded. Loading is tried only once, but with `raiseException` again,
    // and then a missing plug-in raises EPXException.
    bool PlugInAvailable(TPXPlugIns plugIns, bool raiseException = false) const;

    bool DLLLoadingLogEnabled() const {
        return Values().DLLLoadingLogEnabled;
    }
    void SetDLLLoadingLogEnabled(bool enabled) {
        Values().DLLLoadingLogEnabled = enabled;
    }
    // What happened while plug-ins were loaded.
    QString DLLLoadingLog() const;
    void SetDLLLoadingLog(const QString& text);
    void AppendDLLLoadingLog(const QString& line, bool blankLineBefore = false) const;

    // Returns line `index` of the status text, 0 to 12.
    QString GetDebugStr(int index) const;
    const TPXVersion& PixolanVersion() const {
        return fVersion;
    }
    TPixolanModules PixolanModules() const;

    // Language and words (see pxwords.h)

    TMsgLanguage MsgLanguage() const {
        return Values().MsgLanguage;
    }
    void SetMsgLanguage(TMsgLanguage language);
    // The language that `msSystem` stands for.
    TMsgLanguage CurrentMsgLanguage() const;
    bool MsgLanguage_IsEnglish() const;
    QString MsgLanguage_IfEnglish(const QString& english, const QString& other) const;
    // The languages that are offered to the user, in the order of a menu.
    TMsgLanguages GetLanguages() const;
    QString GetLanguageWord(TMsgLanguageWords msg) const;
    void SetLanguageWord(TMsgLanguage language, TMsgLanguageWords msg, const QString& translation);
    void SetLanguageWordA(TMsgLanguage language, TMsgLanguageWords msg, const QByteArray& translation);
    // Makes every window, control and action of the program update its words.
    void UpdateLanguage();

    // The credit in exported documents.
    QString AttributionStr() const;
    void SetAttributionStr(const QString& text) {
        Write(Values().AttributionStr, text);
    }

    // Dialogs

    // Returns the program's own name of the unit, or else the name in the current language.
    QString MeasureUnits(TPXUnits unit) const;
    void SetMeasureUnits(TPXUnits unit, const QString& name) {
        Write(Values().MeasureUnits.at(unit), name);
    }
    TShortCut KeyboardShortcuts(TPXKeyboardShortcut key) const {
        return Values().KeyboardShortcuts.at(key);
    }
    void SetKeyboardShortcuts(TPXKeyboardShortcut key, TShortCut value) {
        Values().KeyboardShortcuts.at(key) = value;
    }
    TPXSizeRect& IOPreviewsDialogBounds() const {
        return Values().IOPreviewsDialogBounds;
    }
    TPXSizeRect& LayerPropertiesDialogBounds() const {
        return Values().LayerPropertiesDialogBounds;
    }
    // Lines of the form ColorX=BBGGRR, X from A to P. An empty text stands for the built-in colours.
    QString ColorDialogCustomColors() const;
    void SetColorDialogCustomColors(const QString& text) {
        Write(Values().ColorDialogCustomColors, text);
    }

    // Returns the password of a protected PDF or archive, from the first OnPassword handler that decides,
    // else from the user. Returns nothing when there is none, and for other file types. Queued operations ask
    // on the GUI thread.
    std::optional<QString> RequestDocumentPassword(void* sender, const QString& fileName,
                                                   TIOFileType fileType);
    // Puts the version's status and, when it is enabled, the plug-in log on the clipboard.
    void CopyPXStatusToClipboard(bool status, bool plugInLog) const;

    // Toolbars

    TPixolanViewToolbarParams& ImageViewingToolbar() const {
        return Values().ViewToolbars[0];
    }
    TPixolanViewToolbarParams& ImageEditingToolbar() const {
        return Values().ViewToolbars[1];
    }
    TPixolanViewToolbarParams& ImageSelectionToolbar() const {
        return Values().ViewToolbars[2];
    }
    TPixolanViewToolbarParams& LayerEditingToolbar() const {
        return Values().ViewToolbars[3];
    }
    TPixolanViewToolbarParams& LayerSelectionToolbar() const {
        return Values().ViewToolbars[4];
    }
    TPixolanViewToolbarParams& PdfViewingToolbar() const {
        return Values().ViewToolbars[5];
    }
    TPixolanViewToolbarParams& PdfEditingToolbar() const {
        return Values().ViewToolbars[6];
    }
    TPXRichEditToolbarParams& RichEditorToolbar() const {
        return Values().RichEditorToolbar;
    }
    // Toolbars are borrowed: each registers when it is made, and unregisters before it is destroyed.
    void RegisterToolbar(IPXAutomaticToolbar& toolbar);
    void UnregisterToolbar(IPXAutomaticToolbar& toolbar);
    // Refreshes the visible toolbars; a full update rebuilds their buttons.
    void UpdateToolbars(bool fullUpdate);

    // The machine, as it was when the settings were made

    TPXOpSys OpSys() const {
        return pxosUnknown;
    }
    bool UnicodeOS() const {
        return true;
    }
    int SystemColors() const {
        return Values().SystemColors;
    } // bits per pixel
    // Returns the name of a file with the colour profile of the monitor that shows the active window, or an
    // empty text when it has none.
    QString CurrentMonitorProfile() const;
    int SystemDpiX() const {
        return Values().SystemDpiX;
    }
    int SystemDpiY() const {
        return Values().SystemDpiY;
    }
    bool IsRemoteSession() const {
        return Values().IsRemoteSession;
    }
    int EdgeX() const {
        return 2;
    } // the frame of a sunken control, pixels
    int EdgeY() const {
        return 2;
    }
    int BorderX() const {
        return 1;
    }
    int BorderY() const {
        return 1;
    }
    int VScrollWidth() const {
        return Values().ScrollBarSize;
    }
    int HScrollHeight() const {
        return Values().ScrollBarSize;
    }
    // The number of pens and touch screens.
    int PointerDeviceCount() const;

    // Events of this instance

    TPXGetLanguageWordEvent OnGetLanguageWord; // may change every word
    TPXPasswordEvent OnPassword; // must never wait for the work that asks, not even through another thread
    TPXAddButtonEvent OnAddToolbarButton;
    TPXAddButtonImageEvent OnAddToolbarButtonImage;
    TPXAddCustomButtonEvent OnAddCustomToolbarButton;
    TPXAddButtonEvent OnAddPopupMenuItem;
    TPXAddCustomButtonEvent OnAddCustomPopupMenuItem;
    TPXActionEvent OnToolbarButtonExecute;
    TPXActionEvent OnToolbarButtonUpdate;

    // Returns the handlers that the instances have set for an event, in the order in which the instances were
    // made. They are copies, because an instance may be destroyed while a worker calls them.
    template <typename Handler>
    static std::vector<Handler> HandlersOf(Handler TPXGlobalSettings::*event) {
        std::vector<Handler> handlers;
        ForEachInstance([&](const TPXGlobalSettings& instance) {
            if (instance.*event)
                handlers.push_back(instance.*event);
        });
        return handlers;
    }

private:
    static void ForEachInstance(const std::function<void(const TPXGlobalSettings&)>& look);

    // A text must not be read while it is being replaced.
    template <typename T>
    static T Read(const T& value) {
        if constexpr (std::is_trivially_copyable_v<T>) {
            return value;
        } else {
            const std::lock_guard lock(gTextLock);
            return value;
        }
    }
    template <typename T>
    static void Write(T& target, std::type_identity_t<T> value) {
        if constexpr (std::is_trivially_copyable_v<T>) {
            target = value;
        } else {
            const std::lock_guard lock(gTextLock);
            std::swap(target, value);
        }
    }
    static inline std::mutex gTextLock;

    struct TValues {
#define PX_SETTING(Type, Name, Default) Type Name = Default;
#include "foundation/settings/settings.inc"
#undef PX_SETTING
        TMsgLanguage MsgLanguage = msSystem;
        QString AttributionStr;
        int ImageProcMaxThreads = 4;
        std::atomic<int> DefaultCoresCount = -1;
        TIOParamDefaults IOParamDefaults;
        TPXSVGParams SVGParams;
        TPXPdfViewerDefaults PdfViewerDefaults;
        TPXHintStyle HintStyle;
        TPen GridPen;
        std::array<std::atomic<TPXImagingEngine>, 6> Engines{};
        std::array<std::atomic<TPXImagingEngine>, 4> ResolvedEngines{};
        std::atomic<uint8_t> ActivePlugIns = 0;
        std::atomic<uint8_t> CheckedPlugIns = 0; // those that were tried already
        QString DLLLoadingLog;
        std::atomic<bool> DLLLoadingLogEnabled = false;
        QString ColorDialogCustomColors;
        TPXMeasureUnits MeasureUnits;
        TPXKeyboardShortcuts KeyboardShortcuts;
        TPXSizeRect IOPreviewsDialogBounds;
        TPXSizeRect LayerPropertiesDialogBounds;
        std::array<TPixolanViewToolbarParams, 7> ViewToolbars;
        TPXRichEditToolbarParams RichEditorToolbar;
        int SystemColors = 32;
        int SystemDpiX = 96;
        int SystemDpiY = 96;
        int ScrollBarSize = 16;
        bool IsRemoteSession = false;

        TValues();
        void ReadSystemFacts();
    };

    friend void CreateGlobalSettings();
    friend void FreeGlobalSettings();

    static TValues& Values() {
        return gValues ? *gValues : DefaultValues();
    }
    static TValues& DefaultValues();
    static inline TValues* gValues = nullptr; // set between the library's start and stop
    TPXImagingEngine ImagingEngine(int format) const {
        return Values().Engines[format];
    }
    void SetImagingEngine(int format, TPXImagingEngine engine);
    TPXImagingEngine ResolveEngine(int format, bool recheck) const;

    TPXVersion fVersion;
};

// Returns the instance that the library makes at its start and frees last. Outside of that time, returns an
// instance whose settings all have their defaults.
TPXGlobalSettings& PXGlobalSettings();

// Called by the library's start and stop.
void CreateGlobalSettings();
void FreeGlobalSettings();

}
