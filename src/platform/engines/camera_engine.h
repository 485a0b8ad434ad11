// Cameras, phones and players that speak PTP, MTP or a protocol of their maker.
#pragma once

#include "platform/engines/engine.h"
#include "platform/portable/portable_devices.h"

namespace pixolan {

class ICameraEngine : public IEngine {
public:
    static constexpr TEngineName cName{"camera", "libgphoto2-dev"};

    // Opens none of them. Drives are left out.
    virtual std::vector<TDeviceInfo> Search() = 0;
    // By `Model` and `Port` of its record. Raises EDeviceError.
    virtual std::unique_ptr<IPortableDevice> Open(const QString& model, const QString& port) = 0;
};

}
