// Memory cards and sticks, which the system shows as folders.
#pragma once

#include "platform/portable/portable_devices.h"

namespace pixolan {

struct TDrive {
    TDeviceInfo Info;
    QString Folder;
};

// The mounted file systems that the kernel marks as removable.
std::vector<TDrive> ListRemovableDrives();

// Opens a folder as a device with one storage, whose ID is "/". It shows files and folders only. Symbolic
// links are never followed, so nothing outside the folder is read, written or deleted.
std::unique_ptr<IPortableDevice> OpenFolderDevice(const QString& folder, const QString& storageName);

}
