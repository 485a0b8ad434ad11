/*
 * Collects devices from three sources, namely added ones, cameras and removable drives, and shares
 * one connection per device among all callers. Each search rebuilds the list with distinct names
 * and IDs, and keeps an opener beside each entry. Opening searches only if no connection exists
 * yet. The registry and its lock guard the lists and the counts of users; transfers on an open
 * device run outside that lock.
 */
#include "platform/portable/portable_devices.h"

#include <map>
#include <mutex>

#include "platform/engines/camera_engine.h"
#include "platform/portable/folder_device.h"
#include "platform/text/distinct_names.h"

namespace pixolan {

namespace {

struct TKnownDevice {
    TDeviceInfo Info;
    TAddedDevice::TOpener Open;
};

struct TConnection {
    std::unique_ptr<IPortableDevice> Device;
    int Users = 0;
};

struct TRegistry {
    // Openers and destructors of devices run while this is held. As it is recursive, they may call
    // functions of this file from the same thread.
    std::recursive_mutex Lock;
    std::vector<TKnownDevice> Added;
    std::vector<TKnownDevice> Found; // by the last search
    // A map, as the deleters keep iterators into it, which must survive the insertion and removal
    // of other connections.
    std::map<QString, TConnection> Connections;
};

TRegistry& Registry() {
    static TRegistry registry;
    return registry;
}

TKnownDevice DriveAt(const TDrive& drive) {
    // Captures a copy, since the list of drives is gone when the opener runs.
    return {drive.Info, [drive] { return OpenFolderDevice(drive.Folder, drive.Info.Name); }};
}

void Search(TRegistry& registry) {
    registry.Found = registry.Added;
    if (IsEngineAvailable<ICameraEngine>())
        for (const TDeviceInfo& camera : Engine<ICameraEngine>().Search())
            registry.Found.push_back(
                {camera, [camera] { return Engine<ICameraEngine>().Open(camera.Model, camera.Port); }});
    for (const TDrive& drive : ListRemovableDrives())
        registry.Found.push_back(DriveAt(drive));

    TDistinctNames names;
    TDistinctNames ids;
    for (TKnownDevice& device : registry.Found) {
        // Delimiters are replaced before the name is taken, as "A/B" and "A-B" become equal only
        // then.
        device.Info.Name = names.Take(device.Info.Name.trimmed().replace(u'/', u'-').replace(u'\\', u'-'));
        device.Info.Id = ids.Take(device.Info.Id);
    }
}

// Searches again, as a device that was replugged has another port, and the reader may hold another card.
std::unique_ptr<IPortableDevice> Connect(TRegistry& registry, const QString& id) {
    Search(registry);
    for (const TKnownDevice& device : registry.Found)
        if (device.Info.Id == id)
            return device.Open();
    throw EDeviceError(ENODEV);
}

}

std::vector<TDeviceInfo> ListPortableDevices() {
    TRegistry& registry = Registry();
    const std::lock_guard lock(registry.Lock);
    Search(registry);
    std::vector<TDeviceInfo> devices;
    for (const TKnownDevice& device : registry.Found)
        devices.push_back(device.Info);
    return devices;
}

std::shared_ptr<IPortableDevice> OpenPortableDevice(const QString& deviceId) {
    TRegistry& registry = Registry();
    const std::lock_guard lock(registry.Lock);
    auto found = registry.Connections.find(deviceId);
    // If Connect throws, nothing has been inserted, so the next call tries again.
    if (found == registry.Connections.end())
        found = registry.Connections.emplace(deviceId, TConnection{Connect(registry, deviceId)}).first;
    // Two openings make 2 users. The first pointer to end leaves 1; the second erases the entry,
    // and only that destroys the device.
    ++found->second.Users;
    // Users are counted under the lock, so that nobody opens a camera that is just being closed.
    return {found->second.Device.get(), [&registry, found](IPortableDevice*) {
                const std::lock_guard closing(registry.Lock);
                if (--found->second.Users == 0)
                    registry.Connections.erase(found);
            }};
}

QString OpenFailureText(const EDeviceError& error) {
    const QString text = QStringLiteral("Unable to open device (%1)").arg(error.Code);
    return error.Code == EDeviceError::HeldByOthers ? text + ": " + error.Text() : text;
}

TAddedDevice::TAddedDevice(const TDeviceInfo& info, TOpener open) : fId(info.Id) {
    const std::lock_guard lock(Registry().Lock);
    Registry().Added.push_back({info, std::move(open)});
}

TAddedDevice::TAddedDevice(const QString& folder, const QString& name)
    : TAddedDevice({.Id = MakeDeviceId({"folder", folder}), .Name = name, .Model = name},
                   [=] { return OpenFolderDevice(folder, name); }) {}

TAddedDevice::~TAddedDevice() {
    const std::lock_guard lock(Registry().Lock);
    // The last search left copies of the entry, with its opener. Both readers of this list search
    // first, so they can do with an empty one.
    Registry().Found.clear();
    std::erase_if(Registry().Added, [this](const TKnownDevice& device) { return device.Info.Id == fId; });
}

void ReadDeviceFile(IPortableDevice& device, const QString& id, const IPortableDevice::TSink& sink) {
    const TDeviceObject object = device.Object(id);
    if (object.Kind != TDeviceObjectKind::File)
        throw EDeviceError(EISDIR);
    int64_t received = 0;
    device.Read(id, [&](const uint8_t* bytes, int64_t count) {
        sink(bytes, count);
        received += count;
    });
    // An unknown size is -1, which no count falls below, so such files pass unchecked. The sink
    // has already received the partial data when this raises.
    if (received < object.Size)
        throw EDeviceError(-EIO,
                           QStringLiteral("The device sent %1 of %2 bytes").arg(received).arg(object.Size));
}

}
