// How a program sets up a TWAIN source: which one, with or without its dialog, and what it is to scan.
#pragma once

#include <vector>

#include <QStringList>

#include "acquisition/front/acquire_types.h"
#include "foundation/containers/lists.h"
#include "platform/scanners/twain_types.h"

namespace pixolan {

class IScannerEngine;

// What outlives a run, unless `pxtcReleaseTwainResources` is set.
struct TPXTwainShared {
    IScannerEngine* hDSMLib = nullptr;
};

// The standard's value is the ordinal minus 1.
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

// A setting that both the program and the source have a word in. The program's holds until it has been sent.
template <typename T>
struct TPXTWSetting {
    T Value{};
    bool IsWritten = false;

    void Write(T value) { *this = {value, true}; }
    // `hasBeenSent`: this is what the source has made of the program's value.
    void Report(T value, bool hasBeenSent) {
        if (hasBeenSent || !IsWritten)
            Value = value;
    }
};

// What the source has reported, and what is to be sent to it before a scan.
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

// Reading a capability opens the source once, and the first look at the list of sources may take seconds.
// Writing only stores: values reach the scanner with the next scan, or with `Update`. Of a list, what its
// `Changed` names is sent.
class TPXTwainParams : public TPXAcquireFrame {
public:
    explicit TPXTwainParams(IPXAcquireOwner* owner = nullptr);
    TPXTwainParams(const TPXTwainParams&) = delete;
    TPXTwainParams& operator=(const TPXTwainParams&) = delete;

    // Also forgets the sources and their capabilities.
    void SetDefaultParams();
    // Everything but the last error.
    void Assign(const TPXTwainParams& source);
    void FreeResources();
    QWidget* Window() const { return OwnerWindow(fOwner); }

    bool VisibleDialog;
    // The dialog has OK in place of Scan, and leaves its values in `SourceSettings`.
    bool ShowSettingsOnly;
    // Nothing is negotiated, and pages come as files.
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
    // One for the whole program; empty: none.
    static QString LogFile();
    static void SetLogFile(const QString& fileName);

    // Who the program says it is; 32 characters each.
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
    // After a search for scanners. The selected one stays so while it is there.
    void ListSourcesAnew();
    bool SourceListValid() const { return fSourceListDataValid; }
    int SourceCount();
    QString GetSourceName(int index);
    int SourceNameToIndex(const QString& name);
    // -1 when there is none.
    int GetDefaultSource();
    int SelectedSource() const { return fSelectedSource; }
    // Another source is asked for its capabilities at once.
    void SetSelectedSource(int index);
    // The whole name, else the source that shares the longest beginning with it.
    bool SelectSourceByName(const QString& name);

    // Capabilities

    bool CapabilitiesValid() const { return fCapabilitiesValid; }
    void EnsureCapabilities();
    bool GetFromScanner();
    // Sends the settings and reads what the source has made of them.
    void Update();
    // A line for the capability, or for each there is when that is 0.
    bool IterateParams(QStringList& lines, bool skipUnavailable, int capability = 0);
    bool IsCapabilitySupported(uint16_t capability);
    // As they stand, for the engine.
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
    // Pages of a feeder; -1: all.
    int AcceptedImages() { return Known().fAcceptedImages.Value; }
    void SetAcceptedImages(int value) { fCapabilities.fAcceptedImages.Write(value); }
    TPXTWFilter Filter() { return Known().fFilter.Value; }
    void SetFilter(TPXTWFilter value) { fCapabilities.fFilter.Write(value); }
    double Highlight() { return Known().fHighlight.Value; }
    void SetHighlight(double value) { fCapabilities.fHighlight.Write(value); }
    double Shadow() { return Known().fShadow.Value; }
    void SetShadow(double value) { fCapabilities.fShadow.Write(value); }

    // In inches from the corner of the bed; sent only when it is enabled.
    bool AcquireFrameEnabled() { return Known().fAcquireFrameEnabled.Value; }
    void SetAcquireFrameEnabled(bool on) { fCapabilities.fAcquireFrameEnabled.Write(on); }
    double AcquireFrame(int side) override;
    void SetAcquireFrame(int side, double inches) override;

    // How pages come: as a file, else in strips, else whole. Only strips keep 16 bits a sample.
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
