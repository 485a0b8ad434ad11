// The settings of a TWAIN source: which one is used, whether its dialog is shown, and what it scans.
#pragma once

#include <vector>

#include <QStringList>

#include "acquisition/front/acquire_types.h"
#include "foundation/containers/lists.h"
#include "platform/scanners/twain_types.h"

namespace pixolan {

class IScannerEngine;

// Resources that are kept after a run, unless `pxtcReleaseTwainResources` is set.
struct TPXTwainShared {
    IScannerEngine* hDSMLib = nullptr;
};

// The TWAIN number of a filter is its ordinal minus 1.
enum TPXTWFilter : uint8_t {
    pxtwUndefined,
    pxtwRed,
    pxtwGreen,
    pxtwBlue,
    pxtwNone,
    pxtwWhite,
    pxtwCyan,
    pxtwMagenta,
    pxtwYellow,
    pxtwBlack
};

// A setting that both the program and the source can change. The program's value is kept until it has been
// sent.
template <typename T>
struct TPXTWSetting {
    T Value{};
    bool IsWritten = false;

    void Write(T value) { *this = {value, true}; }
    // Takes a value that the source has reported. `hasBeenSent` means that the source already knew the
    // program's value.
    void Report(T value, bool hasBeenSent) {
        if (hasBeenSent || !IsWritten)
            Value = value;
    }
};

// The capabilities that the source has reported, with the changes to send to it before a scan.
struct TPXTWSourceCaps {
    static constexpr int NotSent = -2;

    TPXDoubleList fXResolution, fYResolution, fXScaling, fYScaling, fContrast, fBrightness, fThreshold,
        fRotation;
    TPXIntegerList fPixelType, fBitDepth, fOrientation, fStandardSize, fAutoSize;

    double fGamma = 2.2;
    double fPhysicalHeight = 0;
    double fPhysicalWidth = 0;
    bool fFeederLoaded = false;
    bool fDuplexSupported = false;
    bool fPaperDetectable = false;
    bool fDeviceOnline = false;

    TPXTWSetting<bool> fFeederEnabled, fAutoFeed, fDuplexEnabled, fDoubleFeedDetection, fAutoScan,
        fAutoDeskew, fAutoBorderDetection, fAutomaticColorEnabled, fAutoBright, fAutoRotate,
        fAcquireFrameEnabled;
    TPXTWSetting<bool> fIndicators{true};
    TPXTWSetting<int> fAutoDiscardBlankPages{NotSent}, fAcceptedImages{NotSent};
    TPXTWSetting<TPXTWFilter> fFilter;
    TPXTWSetting<double> fHighlight{-1}, fShadow{-1}; // -1: not sent
    std::array<TPXTWSetting<double>, 4> fAcquireFrame;

    bool fBufferedTransfer = true;
    bool fUseMemoryHandle = true;
    bool fFileTransfer = false;
    bool fUndefinedImageSize = false;
};

// The first read of a capability opens the source, and listing the sources for the first time may take
// seconds. Setters only store a value, which is sent with the next scan or by `Update`. Of a list, only the
// parts named by its `Changed` are sent.
class TPXTwainParams : public TPXAcquireFrame {
public:
    explicit TPXTwainParams(IPXAcquireOwner* owner = nullptr);
    TPXTwainParams(const TPXTwainParams&) = delete;
    TPXTwainParams& operator=(const TPXTwainParams&) = delete;

    // Also forgets the sources and their capabilities.
    void SetDefaultParams();
    // Copies everything but the last error.
    void Assign(const TPXTwainParams& source);
    void FreeResources();
    QWidget* Window() const { return OwnerWindow(fOwner); }

    bool VisibleDialog;
    // The dialog has OK instead of Scan, and stores its values in `SourceSettings`.
    bool ShowSettingsOnly;
    // No capabilities are negotiated, and pages are transferred as files.
    bool CompatibilityMode;
    uint16_t Language;
    uint16_t Country;
    // The source's own data, sent to it whenever it is opened.
    TMemoryStream& SourceSettings() { return fSourceSettings; }
    TPXTwainShared TwainShared;
    // The return code of the last call that failed, and the text of its condition. 0 after a good scan.
    int LastError;
    QString LastErrorStr;
    void SetLastError(int code, const QString& text) {
        LastError = code;
        LastErrorStr = text;
    }
    void ForgetLastError() { SetLastError(0, {}); }
    // The whole program shares one log. An empty name means no log.
    static QString LogFile();
    static void SetLogFile(const QString& fileName);

    // How the program identifies itself to sources, in at most 32 characters each.
    const QString& AppVersionInfo() const { return fAppVersionInfo; }
    void SetAppVersionInfo(const QString& text) { fAppVersionInfo = text.left(LongestName); }
    const QString& AppManufacturer() const { return fAppManufacturer; }
    void SetAppManufacturer(const QString& text) { fAppManufacturer = text.left(LongestName); }
    const QString& AppProductFamily() const { return fAppProductFamily; }
    void SetAppProductFamily(const QString& text) { fAppProductFamily = text.left(LongestName); }
    const QString& AppProductName() const { return fAppProductName; }
    void SetAppProductName(const QString& text) { fAppProductName = text.left(LongestName); }

    // Sources

    void FillSourceList();
    // Updates the list after a search for scanners. The selected source stays selected if it is still there.
    void ListSourcesAnew();
    bool SourceListValid() const { return fSourceListDataValid; }
    int SourceCount();
    QString GetSourceName(int index);
    int SourceNameToIndex(const QString& name);
    // Returns -1 if there is no source.
    int GetDefaultSource();
    int SelectedSource() const { return fSelectedSource; }
    // Selecting another source reads its capabilities at once.
    void SetSelectedSource(int index);
    // Selects the source of that name, or else the longest match in which one name is the beginning of the
    // other.
    bool SelectSourceByName(const QString& name);

    // Capabilities

    bool CapabilitiesValid() const { return fCapabilitiesValid; }
    void EnsureCapabilities();
    bool GetFromScanner();
    // Sends the settings and reads what the source has made of them.
    void Update();
    // Writes a line for the capability, or for all known capabilities if that is 0.
    bool IterateParams(QStringList& lines, bool skipUnavailable, int capability = 0);
    bool IsCapabilitySupported(uint16_t capability);
    // The stored values, for the engine. They are not read from the source first.
    TPXTWSourceCaps& Capabilities() { return fCapabilities; }

    TPXDoubleList& XResolution() { return Known().fXResolution; }
    TPXDoubleList& YResolution() { return Known().fYResolution; }
    TPXDoubleList& XScaling() { return Known().fXScaling; }
    TPXDoubleList& YScaling() { return Known().fYScaling; }
    TPXDoubleList& Contrast() { return Known().fContrast; }
    TPXDoubleList& Brightness() { return Known().fBrightness; }
    TPXDoubleList& Threshold() { return Known().fThreshold; }
    TPXDoubleList& Rotation() { return Known().fRotation; }
    TPXIntegerList& PixelType() { return Known().fPixelType; } // TWPT_
    TPXIntegerList& BitDepth() { return Known().fBitDepth; }   // bits per sample
    TPXIntegerList& Orientation() { return Known().fOrientation; }
    TPXIntegerList& StandardSize() { return Known().fStandardSize; }
    TPXIntegerList& AutoSize() { return Known().fAutoSize; }

    double Gamma() { return Known().fGamma; }
    double PhysicalHeight() { return Known().fPhysicalHeight; } // inches
    double PhysicalWidth() { return Known().fPhysicalWidth; }
    bool FeederLoaded() { return Known().fFeederLoaded; }
    bool PaperDetectable() { return Known().fPaperDetectable; }
    bool DuplexSupported() { return Known().fDuplexSupported; }
    bool DeviceOnline() { return Known().fDeviceOnline; }

    bool FeederEnabled() { return Known().fFeederEnabled.Value; }
    void SetFeederEnabled(bool on) { fCapabilities.fFeederEnabled.Write(on); }
    bool AutoFeed() { return Known().fAutoFeed.Value; }
    void SetAutoFeed(bool on) { fCapabilities.fAutoFeed.Write(on); }
    bool DuplexEnabled() { return Known().fDuplexEnabled.Value; }
    void SetDuplexEnabled(bool on) { fCapabilities.fDuplexEnabled.Write(on); }
    bool DoubleFeedDetection() { return Known().fDoubleFeedDetection.Value; }
    void SetDoubleFeedDetection(bool on) { fCapabilities.fDoubleFeedDetection.Write(on); }
    bool AutoScan() { return Known().fAutoScan.Value; }
    void SetAutoScan(bool on) { fCapabilities.fAutoScan.Write(on); }
    bool AutoDeskew() { return Known().fAutoDeskew.Value; }
    void SetAutoDeskew(bool on) { fCapabilities.fAutoDeskew.Write(on); }
    bool AutoBorderDetection() { return Known().fAutoBorderDetection.Value; }
    void SetAutoBorderDetection(bool on) { fCapabilities.fAutoBorderDetection.Write(on); }
    bool AutomaticColorEnabled() { return Known().fAutomaticColorEnabled.Value; }
    void SetAutomaticColorEnabled(bool on) { fCapabilities.fAutomaticColorEnabled.Write(on); }
    bool AutoBright() { return Known().fAutoBright.Value; }
    void SetAutoBright(bool on) { fCapabilities.fAutoBright.Write(on); }
    bool AutoRotate() { return Known().fAutoRotate.Value; }
    void SetAutoRotate(bool on) { fCapabilities.fAutoRotate.Write(on); }
    bool ProgressIndicators() { return Known().fIndicators.Value; }
    void SetProgressIndicators(bool on) { fCapabilities.fIndicators.Write(on); }
    int AutoDiscardBlankPages() { return Known().fAutoDiscardBlankPages.Value; }
    void SetAutoDiscardBlankPages(int value) { fCapabilities.fAutoDiscardBlankPages.Write(value); }
    // The number of pages to take from a feeder; -1 for all.
    int AcceptedImages() { return Known().fAcceptedImages.Value; }
    void SetAcceptedImages(int value) { fCapabilities.fAcceptedImages.Write(value); }
    TPXTWFilter Filter() { return Known().fFilter.Value; }
    void SetFilter(TPXTWFilter value) { fCapabilities.fFilter.Write(value); }
    double Highlight() { return Known().fHighlight.Value; }
    void SetHighlight(double value) { fCapabilities.fHighlight.Write(value); }
    double Shadow() { return Known().fShadow.Value; }
    void SetShadow(double value) { fCapabilities.fShadow.Write(value); }

    // The frame is in inches from the corner of the bed, and is sent only if it is enabled.
    bool AcquireFrameEnabled() { return Known().fAcquireFrameEnabled.Value; }
    void SetAcquireFrameEnabled(bool on) { fCapabilities.fAcquireFrameEnabled.Write(on); }
    double AcquireFrame(int side) override;
    void SetAcquireFrame(int side, double inches) override;

    // How pages are transferred: as a file if set, else in strips if set, else whole. Only strips keep 16
    // bits per sample.
    bool FileTransfer() const { return fCapabilities.fFileTransfer; }
    void SetFileTransfer(bool on) { fCapabilities.fFileTransfer = on; }
    bool BufferedTransfer() const { return fCapabilities.fBufferedTransfer; }
    void SetBufferedTransfer(bool on) { fCapabilities.fBufferedTransfer = on; }
    bool UseMemoryHandle() const { return fCapabilities.fUseMemoryHandle; }
    void SetUseMemoryHandle(bool on) { fCapabilities.fUseMemoryHandle = on; }
    bool UndefinedImageSize() const { return fCapabilities.fUndefinedImageSize; }
    void SetUndefinedImageSize(bool on) { fCapabilities.fUndefinedImageSize = on; }

private:
    static constexpr int LongestName = 32;

    TPXTWSourceCaps& Known() {
        EnsureCapabilities();
        return fCapabilities;
    }

    IPXAcquireOwner* fOwner;
    std::vector<TTwainIdentity> fSourceListData;
    int fSelectedSource;
    bool fSourceListDataValid;
    QString fAppVersionInfo;
    QString fAppManufacturer;
    QString fAppProductFamily;
    QString fAppProductName;
    TMemoryStream fSourceSettings;
    TPXTWSourceCaps fCapabilities;
    bool fCapabilitiesValid;
};

}
