// Scanners and cameras as trees of items with numbered properties, the WIA way.
//
// By subject, and the file of each in imaging/:
//   devices, the tree, properties, the frame    wia_items.cpp
//   dialogs, taking a picture, transfers        wia_transfer.cpp
#pragma once

#include <map>
#include <memory>
#include <vector>

#include <QVariant>

#include "acquisition/front/acquire_types.h"
#include "platform/events.h"
#include "platform/imaging/imaging_devices.h"

class QTreeWidget;

namespace pixolan {

enum TPXWiaDeviceType : uint8_t { pxwScanner, pxwDigitalCamera, pxwStreamingVideo };

struct TPXWiaDeviceInfo {
    QString Name;
    QString ID;
    TPXWiaDeviceType DeviceType = pxwScanner;
    QString DriverVersion;
    QString PortName;
    QString ServerName;
    QString Vendor;
};

// clang-format off
enum TPXWiaItemKind : uint8_t {
    witFree, witImage, witFile, witFolder, witRoot, witAnalyze, witAudio, witDevice, witDeleted, witDisconnected,
    witHPanorama, witVPanorama, witBurst, witStorage, witTransfer, witGenerated, witHasAttachments, witVideo,
    witTwainCapabilityPassThrough, witRemoved, witMask
};
using TPXWiaItemType = TSet<TPXWiaItemKind>;

enum TPXWiaAttribute : uint8_t {
    pxwaRead, pxwaWrite, pxwaSyncRequired, pxwaNone, pxwaRange, pxwaList, pxwaFlag, pxwaCacheable
};
using TPXWiaAttrib = TSet<TPXWiaAttribute, uint8_t>;

enum TPXDocumentCapability : uint8_t {
    pxdcFeeder, pxdcFlatbed, pxdcDetectFlatbed, pxdcDetectByScanning, pxdcDetectFeeder, pxdcDuplexer
};
using TPXDocumentCapabilities = TSet<TPXDocumentCapability, uint8_t>;

enum TPXDocumentState : uint8_t {
    pxwFeederReady, pxwFlatbedReady, pxwDuplexReady, pxwFlatbedCoverUp, pxwPaperPathCoverUp, pxwPaperJam
};
using TPXDocumentStatus = TSet<TPXDocumentState, uint8_t>;
// clang-format on

enum TPXTransferFormat : uint8_t { pxtfDefault, pxtfBitmap, pxtfJpeg, pxtfRawBitmap };
enum TPXWiaEvent : uint8_t { pxeNone, pxeTreeUpdated, pxeItemCreated, pxeItemDeleted };

// Lives until the tree is read again or another device is connected.
struct TPXWiaItem {
    std::shared_ptr<TImagingItem> This;
    std::vector<std::unique_ptr<TPXWiaItem>> Children;
    TPXWiaItemType ItemType; // as it was when the tree was read
};

// What a property may be set to: a range, or a list.
struct TPXWiaValues {
    QVariant min = 0;
    QVariant max = 0;
    QVariant normal = 0;
    QVariant step = 0;
    QVariantList Values;

    int count() const { return int(Values.size()); }
    QVariant GetValues(int index) const { return Values.value(index); }
};

// False stops the transfer.
using TPXWiaOnProgress = std::function<bool(int percent)>;

// Whatever needs a device connects to the first one when none is connected. A null item stands for the first
// picture of the tree, which on a scanner is the scan. Failures are False or an empty value.
class TPXWia : public TPXAcquireFrame, public TEventSource {
public:
    explicit TPXWia(IPXAcquireOwner* owner = nullptr) : fOwner(owner) {}
    TPXWia(const TPXWia&) = delete;
    TPXWia& operator=(const TPXWia&) = delete;

    // Devices

    int DevicesInfoCount();
    // Null behind the last; a negative index raises EPXException.
    const TPXWiaDeviceInfo* GetDevicesInfo(int index);
    int SourceNameToIndex(const QString& name);
    void Refresh();
    bool ConnectTo(int index);
    bool ConnectTo(const QString& name);
    // With `exceptOnNoSource` a cancel raises EPXException.
    bool ConnectToUsingDialog(bool exceptOnNoSource);
    int ConnectedDeviceIndex() const { return fCurrentIndex; }

    // The tree

    // Null while nothing is connected.
    TPXWiaItem* Device() const { return fRoot.get(); }
    void UpdateItems();
    // Each node has its item as a void* under Qt::UserRole.
    void FillTreeView(QTreeWidget& tree, bool includeDescription);
    bool GetItemThumbnail(TPXWiaItem* item, TPXBitmap& bitmap);
    // It stays in the tree until that is read again.
    void DeleteItem(TPXWiaItem& item);
    bool IsItemDeleted(TPXWiaItem& item);
    TPXWiaEvent LastEvent() const { return fLastEvent; }
    std::function<void(void* Sender)> OnItemsTreeUpdated;

    // Properties, by the numbers of TImagingProperty. A GUID is its text in braces.

    QVariant GetDeviceProperty(uint32_t property);
    bool SetDeviceProperty(uint32_t property, int value) { return SetDevicePropertyVariant(property, value); }
    bool SetDevicePropertyVariant(uint32_t property, const QVariant& value);
    QVariant GetItemProperty(uint32_t property, TPXWiaItem* item = nullptr);
    bool SetItemProperty(uint32_t property, int value, TPXWiaItem* item = nullptr) {
        return SetItemPropertyVariant(property, value, item);
    }
    bool SetItemPropertyVariant(uint32_t property, const QVariant& value, TPXWiaItem* item = nullptr);
    void GetItemPropertyAttrib(uint32_t property, TPXWiaItem* item, TPXWiaAttrib& attrib,
                               TPXWiaValues& values);
    TPXDocumentCapabilities DocumentCapabilities();
    TPXDocumentStatus DocumentStatus();
    double AcquireFrame(int side) override;
    void SetAcquireFrame(int side, double inches) override;

    // Transfers

    // What the user chooses becomes all that the tree holds. There is one dialog, whichever is asked for.
    bool ShowAcquireDialog(bool systemDialog);
    // False also when a page can't be read, and when a camera that is to take a picture takes none.
    bool Transfer(TPXWiaItem* item, bool multiPage);
    // Whether the last one broke off on the device's side.
    bool HasDeviceFailed() const { return fHasDeviceFailed; }

    TPXBitmap* ProcessingBitmap = nullptr; // gets each page that could be read; borrowed
    TIOParams* ProcessingParams = nullptr; // get its description; null: the owner's
    bool NativePixelFormat = false;        // grey scans stay grey; else 24 bits, or 1
    TPXMultiCallBack OnGetPage;
    TPXWiaOnProgress OnProgress;
    // A camera takes a new picture in place of giving an old one. Connecting clears it for cameras only.
    bool TakePicture = true;
    // That new picture, when it has arrived and could be read.
    bool DeleteTakenPicture = false;
    // Each page's bytes go into this file, with the extension of their format.
    QString SaveTransferBufferAs;
    // What is asked for, and afterwards what came.
    TPXTransferFormat TransferFormat = pxtfDefault;

protected:
    struct TPXWProcessingInfo {
        int DPIX = 0;
        int DPIY = 0;
    };
    TPXWProcessingInfo ProcessingInfo; // of the last page

private:
    void ListDevices();
    bool Connect(int index);
    bool CheckConnected();
    TPXWiaItem* Resolve(TPXWiaItem* item);
    void AddChildren(TPXWiaItem& parent, const TImagingItems& children);
    void NoteEvent(TImagingEvent event);
    std::shared_ptr<TImagingItem> TakeNewPicture();
    bool ReadPage(const QUuid& format, const QByteArray& bytes);

    IPXAcquireOwner* fOwner;
    std::vector<TPXWiaDeviceInfo> fDevicesInfo;
    std::unique_ptr<TPXWiaItem> fRoot;
    std::map<QString, std::shared_ptr<TImagingItem>> fScanners; // by ID, with the settings chosen for them
    int fCurrentIndex = 0;
    bool fIsCamera = false;
    bool fHasDeviceFailed = false;
    TPXWiaEvent fLastEvent = pxeNone;
};

}
