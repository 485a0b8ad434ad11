// One interface to all scanners, cameras, phones and cards, whichever of the three APIs serves them.
//
// Members by subject, with their source files in front/:
//   sources, choosing one, acquiring        sources.cpp
//   the settings that the APIs share        common_settings.cpp
#pragma once

#include <atomic>

#include <QStringList>

#include "acquisition/front/acquire_types.h"
#include "foundation/definitions/records.h"

namespace pixolan {

class TPXDcimAcquire;
class TPXTwainParams;

class TPXAcquireParams : public TPXAcquireFrame {
public:
    explicit TPXAcquireParams(IPXAcquireOwner* owner = nullptr) : fOwner(owner) {}

    // Not owned. An API without its object has no sources. The object for WIA comes from the owner on first
    // use.
    TPXTwainParams* AttachedTwainParams = nullptr;
    TPXDcimAcquire* AttachedDCIMParams = nullptr;
    TPXWia* AttachedWIAParams();
    void SetAttachedWIAParams(TPXWia* wia) { fWiaParams = wia; }

    // Sources

    // Lists identifiers (see AcquireSourceToStr) or names. The list is sorted unless only TWAIN or only WIA
    // is requested.
    void FillListWithSources(QStringList& list, TPXAcquireApis apis, bool nameOnly);
    // `name` is an identifier or a name, which is looked up in TWAIN, WIA and DCIM in this order.
    TPXAcquireSource FindSourceByName(const QString& name);
    // Searches for devices again. The TWAIN settings return to their defaults.
    void Refresh(TPXAcquireApis apis = {});

    // Until a source is chosen, this is TWAIN with its default source, if it has any.
    TPXAcquireApi SelectedSourceApi();
    void SetSelectedSourceApi(TPXAcquireApi api) { fSelectedSourceApi = api; }
    TPXAcquireSource SelectedSource();
    // Searches for devices and asks the user. A cancel changes nothing. Raises EPXException if there is
    // nothing to choose from, except for WIA alone. `Acquire` also searches if there are no sources.
    bool SelectSource(TPXAcquireApis apis, int deviceGlyphHue);
    // An index of -1 selects the default source of that API.
    bool SetSource(TPXAcquireApi api, int index = -1);
    bool SetSource(TPXAcquireApi api, const QString& name);
    // `text` is a name or a stored identifier. The name in an identifier takes precedence over the location,
    // which changes as devices come and go.
    bool SetSourceByStr(const QString& text);

    // Acquiring. The result is false if nothing or not everything arrived. Pages before a fault have been
    // delivered.

    // Acquires one picture. If none arrives, `bitmap` and `params`, which may be null, stay as they were.
    bool Acquire(TPXBitmap& bitmap, TIOParams* params, const TPXProgressEvent& onProgress,
                 bool nativePixelFormat);
    // Acquires everything in a feeder or on a card.
    bool Acquire(const TPXMultiCallBack& onGetImage, const TPXProgressEvent& onProgress,
                 bool nativePixelFormat);
    // Set this to stop the current acquisition.
    std::atomic<bool> Aborting = false;

    // Settings of the selected source. If the source lacks a setting, the getter returns a neutral value and
    // the setter does nothing.

    bool VisibleDialog();
    void SetVisibleDialog(bool visible);
    // -1: all pages.
    int AcquireCount();
    void SetAcquireCount(int count);
    bool DeviceOnline();

    // Dots per inch.
    double XResolution();
    void SetXResolution(double dpi);
    double YResolution();
    void SetYResolution(double dpi);
    double XScaling();
    void SetXScaling(double value);
    double YScaling();
    void SetYScaling(double value);
    double Contrast();
    void SetContrast(double value);
    double Brightness();
    void SetBrightness(double value);
    double Threshold();
    void SetThreshold(double value);

    TPXAcquirePixelType PixelType();
    void SetPixelType(TPXAcquirePixelType type);
    bool IsPixelTypeSupported(TPXAcquirePixelType type);
    int BitDepth();
    void SetBitDepth(int depth);

    TPXAcquireRotation Rotation();
    void SetRotation(TPXAcquireRotation rotation);
    TPXAcquireOrientation Orientation();
    void SetOrientation(TPXAcquireOrientation orientation);
    bool AutoDeskew();
    void SetAutoDeskew(bool on);

    // Sizes have the numbers of TWAIN. With WIA, a number without a counterpart raises EPlatformError.
    int StandardSize();
    void SetStandardSize(int size);
    // The size of the bed, in inches and in pixels.
    double PhysicalWidth();
    double PhysicalHeight();
    int PhysicalWidthPixels() { return int(XResolution() * PhysicalWidth()); }
    int PhysicalHeightPixels() { return int(YResolution() * PhysicalHeight()); }
    bool AcquireFrameEnabled();
    void SetAcquireFrameEnabled(bool on);
    double AcquireFrame(int side) override;
    void SetAcquireFrame(int side, double inches) override;

    bool FeederEnabled();
    void SetFeederEnabled(bool on);
    bool AutoFeed();
    void SetAutoFeed(bool on);
    bool FeederLoaded();
    bool PaperDetectable();
    bool DuplexEnabled();
    void SetDuplexEnabled(bool on);
    bool DuplexSupported();

private:
    // Each is null unless its API is the selected one.
    TPXTwainParams* Twain() { return SelectedSourceApi() == pxaTwain ? AttachedTwainParams : nullptr; }
    TPXWia* Wia() { return SelectedSourceApi() == pxaWIA ? AttachedWIAParams() : nullptr; }

    void LookAgain(TPXAcquireApis apis);
    int SourceCount(TPXAcquireApi api);
    TPXAcquireSource SourceInfo(TPXAcquireApi api, int index);
    int IndexOfName(TPXAcquireApi api, const QString& name);
    TPXAcquireSource FindListed(const QString& name);
    bool ChooseFromAll(TPXAcquireApis apis, int deviceGlyphHue);
    bool Acquire(bool multiple, TPXBitmap* bitmap, TIOParams* params, const TPXMultiCallBack& onGetImage,
                 const TPXProgressEvent& onProgress, bool nativePixelFormat);
    bool AcquireWithWia(TPXWia& wia, bool multiple, TPXBitmap* bitmap, TIOParams* params,
                        const TPXMultiCallBack& onGetImage, bool nativePixelFormat);

    struct TNumber;
    double Number(const TNumber& setting);
    void SetNumber(const TNumber& setting, double value);
    bool WiaHas(uint32_t property, int bits);
    void SetWiaHandling(int bit, bool on);

    IPXAcquireOwner* fOwner;
    TPXWia* fWiaParams = nullptr;
    TPXAcquireApi fSelectedSourceApi = pxaNone;
    bool fWIAVisibleDialog = true;
    bool fDuplex = false; // as last set, whichever API was selected
};

// These convert page sizes between TWAIN and WIA. Both raise EPlatformError for an unknown number.
int TwainSizeToWia(int size);
int WiaSizeToTwain(int size);

}
