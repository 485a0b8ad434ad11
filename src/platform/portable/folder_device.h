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

// A device whose one storage, with the ID "/", is the folder. It shows files and folders only. A symbolic
// link is never followed, so nothing outside the folder is read, written or deleted.
std::unique_ptr<IPortableDevice> OpenFolderDevice(const QString& folder, const QString& storageName);

}
