// Loudspeakers and microphones.
#pragma once

#include <memory>
#include <vector>

#include "platform/engines/engine.h"
#include "platform/video/media.h"

namespace pixolan {

struct TDeviceName {
    QString Name; // for people; two devices may have the same
    QString Path;
};

// No call waits, and a device may take or give everything at once: whoever uses it keeps the time.
class ISoundDevice {
public:
    virtual ~ISoundDevice() = default;

    // Both answer the bytes that went or came; -1 when the device has failed. Channels stand in the order of
    // platform/video/media.h.
    virtual int64_t Play(const char* bytes, int64_t count) = 0;
    virtual int64_t Record(char* bytes, int64_t count) = 0;
    // How long it takes until what it has been given is heard.
    virtual TMediaTime Delay() = 0;
};

struct TOpenedSoundDevice {
    std::unique_ptr<ISoundDevice> Device;
    bool IsBusy = false; // why there is none
};

class ISoundEngine : public IEngine {
public:
    static constexpr TEngineName cName{"sound", "libasound2-dev"};

    virtual std::vector<TDeviceName> Microphones() = 0;
    virtual TOpenedSoundDevice OpenMicrophone(const QString& path, TSoundFormat format) = 0;
    virtual TOpenedSoundDevice OpenLoudspeaker(TSoundFormat format) = 0;
};

// nullptr when it is not installed.
inline ISoundEngine* SoundEngineOpt() {
    return static_cast<ISoundEngine*>(EngineLoader<ISoundEngine>().TryLoad());
}

}
