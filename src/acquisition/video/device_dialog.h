// A dialog that is made of the controls of a device.
#pragma once

#include <functional>

#include "platform/video/camera_device.h"

namespace pixolan {

// Changes are applied at once, and undone if the user cancels.
void ExecuteDeviceDialog(const QString& title, const std::vector<TCameraControl>& controls,
                         const std::function<void(uint32_t id, int value)>& apply);

}
