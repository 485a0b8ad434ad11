// One way to every scanner, camera, phone and card, whichever of the three APIs serves it.
//
// By subject, and the file of each in front/:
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

    // Borrowed. An API without its object has no sources. The owner gives the third on first need.
    TPXTwainParams* AttachedTwainParams = nullptr;
    TPXDcimAcquire* AttachedDCIMParams = nullptr;
    TPXWia* AttachedWIAParams();
    void SetAttachedWIAParams(TPXWia* wia) { fWiaParams = wia; }

    // Sources

    // As identifiers (see AcquireSourceToStr) or bare names; sorted unless only TWAIN or only WIA is asked
    // for.
    void FillListWithSources(QStringList& list, TPXAcquireApis apis, bool nameOnly);
    // By identifier or name: TWAIN first, then WIA, then camera folders.
    TPXAcquireSource FindSourceByName(const QString& name);
    // Looks for devices anew. The TWAIN settings return to their defaults.
    void Refresh(TPXAcquireApis apis = {});

    // Until one is chosen, TWAIN and its default source, if it has any.
    TPXAcquireApi SelectedSourceApi();
    void SetSelectedSourceApi(TPXAcquireApi api) { fSelectedSourceApi = api; }
    TPXAcquireSource SelectedSource();
    // Asks the user; a cancel changes nothing. Raises EPXException when there is nothing to choose from.
    // Searches for devices anew, as `Acquire` does while it has none.
    bool SelectSource(TPXAcquireApis apis, int deviceGlyphHue);
    // -1: the default source of that API.
    bool SetSource(TPXAcquireApi api, int index = -1);
    bool SetSource(TPXAcquireApi api, const QString& name);
    // A name, or a stored identifier. Its name counts before its place, which shifts as devices come and go.
    bool SetSourceByStr(const QString& text);

    // Acquiring. False when nothing came, or not all: the pages before a fault have been delivered.

    // One picture. `bitmap` and `params`, which may be null, stay as they were when none comes.
    bool Acquire(TPXBitmap& bitmap, TIOParams* params, const TPXProgressEvent& onProgress,
                 bool nativePixelFormat);
    // All of a feeder or a card.
    bool Acquire(const TPXMultiCallBack& onGetImage, const TPXProgressEvent& onProgress,
                 bool nativePixelFormat);
    // Stops what is running.
    std::atomic<bool> Aborting = false;

    // Settings of the selected source. Where it has no such thing, a neutral value is read and nothing is
    // set.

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

    // By the numbers of TWAIN. With WIA, one that has no counterpart raises.
    int StandardSize();
    void SetStandardSize(int size);
    // Of the bed, in inches and in pixels.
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
    bool fDuplex = false; // as it was last set, with whatever API
};

// Page sizes between the numbers of the two standards. Both raise for a number that they don't know.
int TwainSizeToWia(int size);
int WiaSizeToTwain(int size);

}
