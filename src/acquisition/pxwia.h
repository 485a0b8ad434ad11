// Scanners and cameras as trees of items with numbered properties, as in WIA.
//
// Members by subject, with their source files in imaging/:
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

// The values that a property accepts: a range or a list.
struct TPXWiaValues {
    QVariant min = 0;
    QVariant max = 0;
    QVariant normal = 0;
    QVariant step = 0;
    QVariantList Values;

    int count() const { return int(Values.size()); }
    QVariant GetValues(int index) const { return Values.value(index); }
};

// Returning false stops the transfer.
using TPXWiaOnProgress = std::function<bool(int percent)>;

// Methods that need a device connect to the first one if none is connected. A null item stands for the first
// picture of the tree; on a scanner that is the scan. On failure the result is false or an empty value.
class TPXWia : public TPXAcquireFrame, public TEventSource {
public:
    explicit TPXWia(IPXAcquireOwner* owner = nullptr) : fOwner(owner) {}
    TPXWia(const TPXWia&) = delete;
    TPXWia& operator=(const TPXWia&) = delete;

    // Devices

    int DevicesInfoCount();
    // Returns null for an index past the end. A negative index raises EPXException.
    const TPXWiaDeviceInfo* GetDevicesInfo(int index);
    int SourceNameToIndex(const QString& name);
    void Refresh();
    bool ConnectTo(int index);
    bool ConnectTo(const QString& name);
    // With `exceptOnNoSource`, raises EPXException if there is no device or the user cancels.
    bool ConnectToUsingDialog(bool exceptOnNoSource);
    int ConnectedDeviceIndex() const { return fCurrentIndex; }

    // The tree

    // Null while no device is connected.
    TPXWiaItem* Device() const { return fRoot.get(); }
    void UpdateItems();
    // Each node holds its TPXWiaItem as a void* in Qt::UserRole.
    void FillTreeView(QTreeWidget& tree, bool includeDescription);
    bool GetItemThumbnail(TPXWiaItem* item, TPXBitmap& bitmap);
    // The item stays in the tree until the tree is read again.
    void DeleteItem(TPXWiaItem& item);
    bool IsItemDeleted(TPXWiaItem& item);
    TPXWiaEvent LastEvent() const { return fLastEvent; }
    std::function<void(void* Sender)> OnItemsTreeUpdated;

    // Properties, by the numbers of TImagingProperty. A GUID is passed as text in braces.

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

    // Afterwards the tree holds only what the user has chosen. `systemDialog` has no effect, as there is only
    // one dialog.
    bool ShowAcquireDialog(bool systemDialog);
    // Also returns false if a page can't be read, or if a camera fails to take a picture.
    bool Transfer(TPXWiaItem* item, bool multiPage);
    // Whether the device caused the failure of the last transfer.
    bool HasDeviceFailed() const { return fHasDeviceFailed; }

    TPXBitmap* ProcessingBitmap = nullptr; // receives each page that could be read; not owned
    TIOParams* ProcessingParams = nullptr; // receive its description; null: the owner's
    bool NativePixelFormat = false;        // true: keeps grey scans; false: 24 bits, or 1
    TPXMultiCallBack OnGetPage;
    TPXWiaOnProgress OnProgress;
    // Whether a camera takes a new picture instead of delivering an old one. Connecting to a camera clears
    // this.
    bool TakePicture = true;
    // Whether the new picture is deleted from the camera after it has been read.
    bool DeleteTakenPicture = false;
    // If not empty, the data of each page is also saved to this file, with the extension of its format.
    QString SaveTransferBufferAs;
    // The format to request; after a transfer, the one that was delivered.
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
