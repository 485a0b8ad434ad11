// Scanners and cameras as trees of items with numbered properties. An item keeps its settings, but keeps its
// device open for a few seconds at most, so that other programs can use it in between. Only one thread may
// use an item at a time; dialogs need the GUI thread.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include <QVariant>

#include "platform/imaging/imaging_types.h"

class QImage;
class QWidget;

namespace pixolan {

struct TDeviceInfo;
struct TScannerInfo;

enum class TImagingKind : uint8_t { Scanner = 1, Camera, Video };

struct TImagingDeviceInfo {
    QString Id;
    QString Name;
    TImagingKind Kind = TImagingKind::Scanner;
    QString DriverVersion;
    QString Port;
    QString Server;
    QString Vendor;
};

// A value is an int, a QString, a QUuid, a QDateTime or a QByteArray.
struct TImagingValue {
    QVariant Value;
    uint32_t Access = WIA_PROP_READ | WIA_PROP_NONE;
    // Valid values. A range: minimum, default, maximum, step. A list of numbers: their count, the default,
    // and all of them. A list of formats: the formats only. Flags: the default flags, and all of them.
    QVariantList Valid;
};
using TImagingValues = std::map<uint32_t, TImagingValue>;

// A message of a transfer. Each page is a header and bands of data in their order, and ends with
// IT_MSG_NEW_PAGE or, if it is the last, IT_MSG_TERMINATION. A page that breaks off has no end.
struct TImagingBand {
    TImagingMessage Message = IT_MSG_STATUS;
    int Percent = 0; // -1: unknown
    QUuid Format;    // only in a header
    QByteArray Data; // only in a band
};
// Returns false to end the transfer.
using TImagingCallback = std::function<bool(const TImagingBand& band)>;

enum class TImagingEvent : uint8_t { TreeUpdated, ItemCreated, ItemDeleted };
using TImagingListener = std::function<void(TImagingEvent event)>;

class TImagingItem;
using TImagingItems = std::vector<std::shared_ptr<TImagingItem>>;

// Methods return false or an empty value when an item can't do something. They never raise.
class TImagingItem {
public:
    virtual ~TImagingItem() = default;

    // Returns flags of TImagingItemFlag.
    virtual uint32_t ItemType() = 0;
    virtual TImagingItems Children() { return {}; }
    virtual std::optional<TImagingValue> Read(uint32_t property) = 0;
    // By default a property only accepts the value that it has already.
    virtual bool Write(uint32_t property, const QVariant& value);
    // Returns false when the transfer failed or was ended by the callback.
    virtual bool Transfer(const TImagingCallback&) { return false; }
    // Returns why the last call has failed; empty when the reason isn't known.
    virtual QString FailureText() const { return {}; }
    virtual bool Delete() { return false; }

    // Only for the item of the device itself

    // Keeps the device open while the result lives, for many calls in a row.
    virtual std::shared_ptr<void> KeepOpen() { return nullptr; }
    // Returns the items that the user has chosen; none when the user cancels.
    virtual TImagingItems ShowDialog(const QWidget*) { return {}; }
    // Returns nothing when no picture was taken, and null when `Synchronize` will return the picture later.
    virtual std::optional<std::shared_ptr<TImagingItem>> TakePicture() { return std::nullopt; }
    // Waits up to a tenth of a second for a new picture.
    virtual std::shared_ptr<TImagingItem> Synchronize() { return nullptr; }
};

// Returns scanners, then cameras, then webcams. Drives don't count as imaging devices.
std::vector<TImagingDeviceInfo> ListImagingDevices();
// Returns the item of the device itself; null when the device isn't there. `listener` is called for items
// that are created or deleted through it.
std::shared_ptr<TImagingItem> CreateImagingDevice(const QString& id, const TImagingListener& listener);

// For the implementations of the different devices.

std::shared_ptr<TImagingItem> CreateScannerItem(const TScannerInfo& scanner, const TImagingDeviceInfo& info);
std::shared_ptr<TImagingItem> CreateCameraItem(const TImagingDeviceInfo& info,
                                               const TImagingListener& listener);
std::shared_ptr<TImagingItem> CreateWebcamItem(const TImagingDeviceInfo& info);
// Sends a page that is a packed DIB: its header, then all data in one band, which can be kept without a copy.
// Returns false when the callback has ended the transfer.
bool SendDIB(const QByteArray& dib, const TImagingCallback& callback);
// Returns the pixels as blue, green, red, with the last row first and rows padded to four bytes.
QByteArray DIBRowsOf(const QImage& picture);
// Returns the properties that every device has.
TImagingValues DeviceValues(const TImagingDeviceInfo& info);
TImagingValue WritableList(int value, const std::vector<int>& all);
TImagingValue WritableFormat(const QUuid& format);
std::optional<TImagingValue> ValueIn(const TImagingValues& values, uint32_t property);

}
