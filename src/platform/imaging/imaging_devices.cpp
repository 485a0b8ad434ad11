/*
 * Gathers scanners, portable cameras and webcams into one list of descriptions, and turns an id
 * from it into the item of that device. No list is kept between calls: both tasks enumerate the
 * devices afresh, and the search stops at the first kind that has the id. The other functions
 * build the property values and DIB data that items of different kinds have in common.
 */
#include "platform/imaging/imaging_devices.h"

#include <QImage>

#include "platform/engines/camera_engine.h"
#include "platform/scanners/scanner.h"
#include "platform/text/distinct_names.h"
#include "platform/video/camera_device.h"

namespace pixolan {

// Nothing is stored. A JPEG file from a camera accepts the JPEG format that it already has, but
// refuses BMP; unknown and read-only properties refuse every value.
bool TImagingItem::Write(uint32_t property, const QVariant& value) {
    const std::optional<TImagingValue> old = Read(property);
    return old && old->Access & WIA_PROP_WRITE && old->Value == value;
}

// A failed scanner search counts as no scanners, so that cameras and webcams are still listed.
static std::vector<TScannerInfo> Scanners() {
    return ListScanners().value_or(std::vector<TScannerInfo>());
}

// The port is all that follows the first colon of the id: "a:b:c" gives "b:c", and an id without a
// colon gives an empty port.
static TImagingDeviceInfo Describe(const TScannerInfo& scanner) {
    return {
        scanner.Id, scanner.Name,  TImagingKind::Scanner, ScannerDriverVersion(), scanner.Id.section(u':', 1),
        "local",    scanner.Vendor};
}

// The engine is asked for its version only if it is available; otherwise the version stays empty.
static std::vector<TImagingDeviceInfo> Cameras() {
    const QString version =
        IsEngineAvailable<ICameraEngine>() ? Engine<ICameraEngine>().Version() : QString();
    std::vector<TImagingDeviceInfo> cameras;
    for (const TDeviceInfo& device : ListPortableDevices())
        if (device.Kind != TDeviceKind::Drive)
            cameras.push_back({device.Id, device.Name, TImagingKind::Camera, version, device.Port, "local",
                               device.Manufacturer});
    return cameras;
}

static std::vector<TImagingDeviceInfo> Webcams() {
    std::vector<TImagingDeviceInfo> webcams;
    TDistinctNames names;
    for (const auto& [name, path] : ListCameras())
        webcams.push_back({path, names.Take(name), TImagingKind::Video, {}, path, "local"});
    return webcams;
}

std::vector<TImagingDeviceInfo> ListImagingDevices() {
    std::vector<TImagingDeviceInfo> devices;
    std::ranges::transform(Scanners(), std::back_inserter(devices), Describe);
    std::ranges::copy(Cameras(), std::back_inserter(devices));
    std::ranges::copy(Webcams(), std::back_inserter(devices));
    return devices;
}

// A device that was unplugged since it was listed gives null. Only cameras receive the listener.
std::shared_ptr<TImagingItem> CreateImagingDevice(const QString& id, const TImagingListener& listener) {
    for (const TScannerInfo& scanner : Scanners())
        if (scanner.Id == id)
            return CreateScannerItem(scanner, Describe(scanner));
    for (const TImagingDeviceInfo& camera : Cameras())
        if (camera.Id == id)
            return CreateCameraItem(camera, listener);
    for (const TImagingDeviceInfo& webcam : Webcams())
        if (webcam.Id == id)
            return CreateWebcamItem(webcam);
    return nullptr;
}

// If the header is refused, the data isn't sent. The message that ends the page is left to the
// caller, who knows whether another page follows.
bool SendDIB(const QByteArray& dib, const TImagingCallback& callback) {
    return callback({IT_MSG_DATA_HEADER, 100, WiaImgFmt_MEMORYBMP}) && callback({IT_MSG_DATA, 100, {}, dib});
}

// Qt aligns rows to four bytes, as a DIB needs: 150 pixels take 450 bytes and are padded to 452.
// The result is a copy and has no DIB header.
QByteArray DIBRowsOf(const QImage& picture) {
    const QImage rows = picture.convertToFormat(QImage::Format_BGR888).mirrored();
    return {reinterpret_cast<const char*>(rows.constBits()), rows.sizeInBytes()};
}

// The kind of device belongs in the upper 16 bits, so a camera, 2, becomes 0x20000.
TImagingValues DeviceValues(const TImagingDeviceInfo& info) {
    return {{WIA_DIP_DEV_ID, {info.Id}},
            {WIA_DIP_VEND_DESC, {info.Vendor}},
            {WIA_DIP_DEV_TYPE, {int(info.Kind) << 16}},
            {WIA_DIP_PORT_NAME, {info.Port}},
            {WIA_DIP_DEV_NAME, {info.Name}},
            {WIA_DIP_SERVER_NAME, {info.Server}},
            {WIA_DIP_DRIVER_VERSION, {info.DriverVersion}},
            {WIA_IPA_ITEM_NAME, {info.Name}}};
}

// The current value is also given as the default: 128 as the only choice gives the valid values 1,
// 128, 128.
TImagingValue WritableList(int value, const std::vector<int>& all) {
    return {value, WIA_PROP_READ | WIA_PROP_WRITE | WIA_PROP_LIST,
            QVariantList{int(all.size()), value} + QVariantList(all.begin(), all.end())};
}

TImagingValue WritableFormat(const QUuid& format) {
    return {format, WIA_PROP_READ | WIA_PROP_WRITE | WIA_PROP_LIST, {format}};
}

std::optional<TImagingValue> ValueIn(const TImagingValues& values, uint32_t property) {
    const auto found = values.find(property);
    return found == values.end() ? std::nullopt : std::optional(found->second);
}

}
