// Loudspeakers and microphones.
#pragma once

#include <memory>
#include <vector>

#include "platform/engines/engine.h"
#include "platform/video/media.h"

namespace pixolan {

struct TDeviceName {
    QString Name; // for the user; two devices may have the same
    QString Path;
};

// Calls never wait. A device may take or give everything at once, so the caller must keep the time.
class ISoundDevice {
public:
    virtual ~ISoundDevice() = default;

    // Both methods return how many bytes they have played or recorded; -1 when the device has failed.
    // Channels have the order of platform/video/media.h.
    virtual int64_t Play(const char* bytes, int64_t count) = 0;
    virtual int64_t Record(char* bytes, int64_t count) = 0;
    // Returns how long it takes until the last bytes of `Play` are heard.
    virtual TMediaTime Delay() = 0;
};

struct TOpenedSoundDevice {
    std::unique_ptr<ISoundDevice> Device;
    bool IsBusy = false; // the reason when there is no device
};

class ISoundEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"sound", "libasound2-dev"};

    virtual std::vector<TDeviceName> Microphones() = 0;
    virtual TOpenedSoundDevice OpenMicrophone(const QString& path, TSoundFormat format) = 0;
    virtual TOpenedSoundDevice OpenLoudspeaker(TSoundFormat format) = 0;
};

// Returns nullptr when the engine is not installed.
inline ISoundEngine* SoundEngineOpt() {
    return static_cast<ISoundEngine*>(EngineLoader<ISoundEngine>().TryLoad());
}

}
