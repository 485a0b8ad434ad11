// The process-wide settings.
//
//   settings.inc       the settings that only store a value, with their defaults
//   settings_groups.h   groups of settings that are handed around as one
//   pxsettings.cpp     instances, accessors that do more, toolbars, passwords, status text
//   system_facts.cpp    what is read from the screen and the machine
//   engines.cpp        who decodes and encodes a format; plug-ins and their log
//   pxwords.cpp        the language and its words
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
    // In the short form of the user's locale.
    QString DateStr() const;
    // The version that the codec and vision engines have to report.
    QString PXLibVersionStr() const { return QStringLiteral("8.1.6.0"); }
    // Version, plug-ins and engines, a line each.
    QString Status() const;
    // Empty for a plug-in that is not loaded or has no version.
    QString GetPlugInVersion(TPXPlugIn plugIn) const;
};

// The settings that stand in one place. Every further instance reads and writes the values of the first one,
// but has events of its own; events that several instances may set are asked in the order in which the
// instances were made.
//
// Settings are written on the GUI thread and read from any. Groups that are changed in place, and the events
// of an instance, are set before workers begin.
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
    // Percent.
    TGrayCoefficients GetColorToGrayCoefficients() const;
    int RGBToGray(TRGB color) const;

    // The most threads that one operation uses; at least 1.
    int ImageProcMaxThreads() const {
        return Values().ImageProcMaxThreads;
    }
    void SetImageProcMaxThreads(int count) {
        Values().ImageProcMaxThreads = count > 1 ? count : 1;
    }
    // The processor cores, counted at the first call. Setting DefaultCoresCount to -1 counts again.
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
    // JPEG, PNG, JPEG 2000 and camera RAW at once.
    void SetImagingEngines(TPXImagingEngine engine);

    // The engine in force. It is remembered until the choice changes or `recheck` asks to find it again.
    TPXImagingEngine ActiveJPEGEngine(bool recheck = false) const;
    TPXImagingEngine ActivePNGEngine(bool recheck = false) const;
    TPXImagingEngine ActiveJPEG2000Engine(bool recheck = false) const;
    TPXImagingEngine ActiveCameraRawEngine(bool recheck = false) const;
    // `loading`: to read, else to write.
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
    // them. One that can't be loaded is left out of the result.
    TPXPlugIns RegisterPlugIns(TPXPlugIns plugIns, bool exeFolderOnly);
    TPXPlugIns RegisterPlugIns(const QString& folder, TPXPlugIns plugIns);
    // True when all of them are loaded. Each is tried once; with `raiseException` it is tried again, and one
    // that is missing raises EPXException.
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

    // Line `index` of the status text, 0 to 12.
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
    // Those that are offered to the user, in the order of a menu.
    TMsgLanguages GetLanguages() const;
    QString GetLanguageWord(TMsgLanguageWords msg) const;
    void SetLanguageWord(TMsgLanguage language, TMsgLanguageWords msg, const QString& translation);
    void SetLanguageWordA(TMsgLanguage language, TMsgLanguageWords msg, const QByteArray& translation);
    // Lets every window, control and action of the program show its words anew.
    void UpdateLanguage();

    // The credit in exported documents.
    QString AttributionStr() const;
    void SetAttributionStr(const QString& text) {
        Write(Values().AttributionStr, text);
    }

    // Dialogs

    QString MeasureUnits(TPXUnits unit) const {
        return Read(Values().MeasureUnits.at(unit));
    }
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
    // Lines of the form ColorX=BBGGRR, X from A to P. An empty text reads as the built-in colours.
    QString ColorDialogCustomColors() const;
    void SetColorDialogCustomColors(const QString& text) {
        Write(Values().ColorDialogCustomColors, text);
    }

    // The password of a protected PDF or archive, from the first OnPassword handler that decides, else from
    // the user. Nothing when there is none; other file types ask nobody. Work in line asks on the GUI thread.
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
    // Borrowed: a toolbar registers when it is made and leaves before it goes.
    void RegisterToolbar(IPXAutomaticToolbar& toolbar);
    void UnregisterToolbar(IPXAutomaticToolbar& toolbar);
    // Refreshes the visible ones; a full update makes their buttons anew.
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
    // A file with the colour profile of the monitor that shows the active window; empty when it has none.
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
    // Pens and touch screens.
    int PointerDeviceCount() const;

    // Events of this instance

    TPXGetLanguageWordEvent OnGetLanguageWord; // has the last say on every word
    TPXPasswordEvent OnPassword;               // never waits for a thread that waits for the work which asks
    TPXAddButtonEvent OnAddToolbarButton;
    TPXAddButtonImageEvent OnAddToolbarButtonImage;
    TPXAddCustomButtonEvent OnAddCustomToolbarButton;
    TPXAddButtonEvent OnAddPopupMenuItem;
    TPXAddCustomButtonEvent OnAddCustomPopupMenuItem;
    TPXActionEvent OnToolbarButtonExecute;
    TPXActionEvent OnToolbarButtonUpdate;

    // The handlers that the instances have for an event, in the order in which those were made. They are
    // copies: an instance may go while a worker calls them.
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
        std::atomic<uint8_t> CheckedPlugIns = 0; // tried already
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
    static inline TValues* gValues = nullptr; // between the library's start and stop
    TPXImagingEngine ImagingEngine(int format) const {
        return Values().Engines[format];
    }
    void SetImagingEngine(int format, TPXImagingEngine engine);
    TPXImagingEngine ResolveEngine(int format, bool recheck) const;

    TPXVersion fVersion;
};

// The instance that the library makes at its start and frees last. Outside of that time the answer is an
// instance whose settings all have their defaults.
TPXGlobalSettings& PXGlobalSettings();

// Called by the library's start and stop.
void CreateGlobalSettings();
void FreeGlobalSettings();

}
