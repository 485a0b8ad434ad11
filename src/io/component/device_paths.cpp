/*
 * Recognises paths to files on portable devices and leaves reading them to a replaceable loader
 * function.
 */
#include "io/component/device_paths.h"

#include "foundation/desktop/file_names.h"
#include "platform/files/streams.h"
#include "platform/portable/portable_devices.h"

namespace pixolan {

static TDeviceFileLoader DeviceFileLoader = nullptr;

bool IsPortableDevicePath(const QString& path) {
    // In "\\?\C:\a.jpg" the drive's colon is character 5, counted from 0, which makes it a local
    // path.
    const bool hasDrive = path.size() > 5 && path[5] == u':';
    return (path.startsWith(u"WPD:") || (path.startsWith(DeviceIdPrefix) && !hasDrive)) &&
           !GetFileSizeAndDates(path);
}

std::unique_ptr<TMemoryStream> LoadPortableDeviceFile(const QString& path) {
    return DeviceFileLoader && !path.isEmpty() ? DeviceFileLoader(path) : nullptr;
}

void SetDeviceFileLoader(TDeviceFileLoader loader) {
    DeviceFileLoader = loader;
}

}
