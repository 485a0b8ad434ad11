// Cameras, phones and players that speak PTP, MTP or a protocol of their maker.
#pragma once

#include "platform/engines/engine.h"
#include "platform/portable/portable_devices.h"

namespace pixolan {

class ICameraEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"camera", "libgphoto2-dev"};

    // Lists the devices without opening them. Drives are left out.
    virtual std::vector<TDeviceInfo> Search() = 0;
    // `model` and `port` are those of the device's TDeviceInfo. Raises EDeviceError.
    virtual std::unique_ptr<IPortableDevice> Open(const QString& model, const QString& port) = 0;
};

}
