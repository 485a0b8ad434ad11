// Scanners and cameras as trees of items with numbered properties. An item keeps its settings, but its device
// open for a few seconds at most, so other programs can use it in between. One thread at a time; dialogs need
// the GUI thread.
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
    // A range: least, usual, most, step. A list of numbers: their count, the usual one, and all of them. A
    // list of formats: only those. Flags: the usual ones, and all of them.
    QVariantList Valid;
};
using TImagingValues = std::map<uint32_t, TImagingValue>;

// What a transfer says. Each page is a header and bands of data in their order, and ends with IT_MSG_NEW_PAGE
// or, as the last, IT_MSG_TERMINATION. A page that breaks off has no end.
struct TImagingBand {
    TImagingMessage Message = IT_MSG_STATUS;
    int Percent = 0; // -1: unknown
    QUuid Format;    // of a header
    QByteArray Data; // of a band
};
// False ends the transfer.
using TImagingCallback = std::function<bool(const TImagingBand& band)>;

enum class TImagingEvent : uint8_t { TreeUpdated, ItemCreated, ItemDeleted };
using TImagingListener = std::function<void(TImagingEvent event)>;

class TImagingItem;
using TImagingItems = std::vector<std::shared_ptr<TImagingItem>>;

// What an item can't do is False or empty; nothing raises.
class TImagingItem {
public:
    virtual ~TImagingItem() = default;

    // Of TImagingItemFlag.
    virtual uint32_t ItemType() = 0;
    virtual TImagingItems Children() { return {}; }
    virtual std::optional<TImagingValue> Read(uint32_t property) = 0;
    // Unless an item has settings, only the value that there is, is taken.
    virtual bool Write(uint32_t property, const QVariant& value);
    // False when it failed or was ended.
    virtual bool Transfer(const TImagingCallback&) { return false; }
    virtual bool Delete() { return false; }

    // Of the device's own item

    // The device stays open while the result lives: for many calls in a row.
    virtual std::shared_ptr<void> KeepOpen() { return nullptr; }
    // The items that the user wants; none when he cancels.
    virtual TImagingItems ShowDialog(const QWidget*) { return {}; }
    // Nothing when no picture was taken; null when it is still to come, through `Synchronize`.
    virtual std::optional<std::shared_ptr<TImagingItem>> TakePicture() { return std::nullopt; }
    // Waits up to a tenth of a second for a new picture.
    virtual std::shared_ptr<TImagingItem> Synchronize() { return nullptr; }
};

// Scanners, then cameras, then webcams. Drives are no imaging devices.
std::vector<TImagingDeviceInfo> ListImagingDevices();
// The device's own item; null when it isn't there. `listener` hears of items that come and go through it.
std::shared_ptr<TImagingItem> CreateImagingDevice(const QString& id, const TImagingListener& listener);

// For the kinds of devices.

std::shared_ptr<TImagingItem> CreateScannerItem(const TScannerInfo& scanner, const TImagingDeviceInfo& info);
std::shared_ptr<TImagingItem> CreateCameraItem(const TImagingDeviceInfo& info,
                                               const TImagingListener& listener);
std::shared_ptr<TImagingItem> CreateWebcamItem(const TImagingDeviceInfo& info);
// Header and data of a page that is a packed DIB, in one band, which can be kept without a copy. False when
// the callback has ended the transfer.
bool SendDIB(const QByteArray& dib, const TImagingCallback& callback);
// Blue, green, red; last row first, rows filled up to four bytes.
QByteArray DIBRowsOf(const QImage& picture);
// The properties that every device has.
TImagingValues DeviceValues(const TImagingDeviceInfo& info);
TImagingValue WritableList(int value, const std::vector<int>& all);
TImagingValue WritableFormat(const QUuid& format);
std::optional<TImagingValue> ValueIn(const TImagingValues& values, uint32_t property);

}
