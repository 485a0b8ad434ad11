// ALSA's assertions only check its callers' arguments.
#include "platform/engines/sound_engine.h"

#include <cstring>
#include <span>

#include <alsa/asoundlib.h>

namespace pixolan {

namespace {

// Plays and records 16-bit sound through ALSA. The engine lists the microphones and opens devices,
// which don't block: Play and Record return the number of bytes that were moved, which may be 0 or
// less than asked for, and the caller goes on from there. Outcome derives that number from ALSA's
// answer for both. Sound of five, six or eight channels is reordered before it is played, while
// recordings are passed on in the order in which they come.
constexpr unsigned BufferMicroseconds = 400'000;

// Returns for each channel of the system which of ours it gets; empty when the order is the same. The system
// has the back loudspeakers before the centre and the bass.
std::span<const uint8_t> SystemsOrder(int channels) {
    // The system's channel 2, at the back, gets our channel 4, and its channel 4, the centre, gets
    // our channel 2. Six channels use the first six entries.
    static constexpr uint8_t Orders[] = {0, 1, 4, 5, 2, 3, 6, 7};
    static constexpr uint8_t OrderOfFive[] = {0, 1, 3, 4, 2}; // without a bass
    if (channels == 5)
        return OrderOfFive;
    return std::span(Orders).first(channels == 6 || channels == 8 ? size_t(channels) : 0);
}

class TAlsaDevice final : public ISoundDevice {
public:
    // Takes over the open device, which the destructor closes.
    TAlsaDevice(snd_pcm_t* device, TSoundFormat format) : fDevice(device), fFormat(format) {}
    ~TAlsaDevice() override { snd_pcm_close(fDevice); }

    int64_t Play(const char* bytes, int64_t count) override {
        const std::span<const uint8_t> order = SystemsOrder(fFormat.Channels);
        // An incomplete block at the end isn't played, nor counted in the result. With six
        // channels of 2 bytes, 100 bytes are 8 blocks, and 96 is the most that is returned.
        const int64_t blocks = count / fFormat.BlockSize();
        if (!order.empty()) {
            fReordered.resize(size_t(blocks * fFormat.BlockSize()));
            char* target = fReordered.data();
            for (int64_t block = 0; block < blocks; ++block, bytes += fFormat.BlockSize())
                for (const uint8_t channel : order) {
                    std::memcpy(target, bytes + channel * 2, 2);
                    target += 2;
                }
            bytes = fReordered.data();
        }
        // Reordering only moves samples within their block, so the number of blocks written also
        // tells how far the caller's own bytes were used.
        return Outcome(snd_pcm_writei(fDevice, bytes, snd_pcm_uframes_t(blocks)));
    }
    int64_t Record(char* bytes, int64_t count) override {
        return Outcome(snd_pcm_readi(fDevice, bytes, snd_pcm_uframes_t(count / fFormat.BlockSize())));
    }
    TMediaTime Delay() override {
        snd_pcm_sframes_t blocks = 0;
        // An error or a negative delay counts as none. 4410 blocks at a rate of 44100 are a tenth
        // of MediaSecond.
        return snd_pcm_delay(fDevice, &blocks) == 0 && blocks > 0 ? blocks * MediaSecond / fFormat.Rate : 0;
    }

private:
    // A buffer that ran empty or overflowed doesn't count as a failure.
    int64_t Outcome(snd_pcm_sframes_t blocks) {
        if (blocks >= 0)
            return blocks * fFormat.BlockSize();
        // EAGAIN means that there is no room or no sound yet. That and a successful recovery give
        // 0, so the caller can try again; only -1 is a failure. The last argument keeps the
        // recovery from printing messages.
        return blocks == -EAGAIN || snd_pcm_recover(fDevice, int(blocks), 1) == 0 ? 0 : -1;
    }

    snd_pcm_t* fDevice;
    TSoundFormat fFormat;
    std::vector<char> fReordered;
};

// By default a device only begins when its buffer is full.
void BeginAtOnce(snd_pcm_t* device) {
    snd_pcm_sw_params_t* params;
    // This memory is on the stack and goes when the function returns, so it isn't freed. If a step
    // fails, the device keeps its default.
    snd_pcm_sw_params_alloca(&params);
    if (snd_pcm_sw_params_current(device, params) == 0 &&
        snd_pcm_sw_params_set_start_threshold(device, params, 1) == 0)
        snd_pcm_sw_params(device, params);
}

TOpenedSoundDevice Open(const QString& path, snd_pcm_stream_t direction, TSoundFormat format) {
    snd_pcm_t* handle = nullptr;
    // Without SND_PCM_NONBLOCK, opening could wait until another program releases the device. It
    // also makes later reads and writes return at once.
    if (const int error = snd_pcm_open(&handle, path.toUtf8().constData(), direction, SND_PCM_NONBLOCK))
        return {nullptr, error == -EBUSY};
    // Owns the handle before the setup, so that the device is closed if its parameters are
    // refused.
    auto device = std::make_unique<TAlsaDevice>(handle, format);
    if (snd_pcm_set_params(handle, SND_PCM_FORMAT_S16, SND_PCM_ACCESS_RW_INTERLEAVED,
                           unsigned(format.Channels), unsigned(format.Rate), 1, BufferMicroseconds) != 0)
        return {};
    BeginAtOnce(handle);
    return {std::move(device)};
}

// Replaces the library's handler, which prints errors to the standard error stream.
void KeepQuiet(const char*, int, const char*, int, const char*, ...) {}

// The library allocates the text with malloc, so it is released with free. A missing hint gives an
// empty string.
QString Hint(void* device, const char* name) {
    const std::unique_ptr<char, decltype(&free)> text(snd_device_name_get_hint(device, name), free);
    return QString::fromUtf8(text.get());
}

class TAlsaEngine final : public ISoundEngine {
public:
    TAlsaEngine() { snd_lib_error_set_handler(KeepQuiet); }

    QString Version() const override { return QString::fromLatin1(snd_asoundlib_version()); }

    // Returns the user's default device, then each input of each card, with the name under which it takes any
    // format.
    std::vector<TDeviceName> Microphones() override {
        std::vector<TDeviceName> found;
        // Opens the device only as a test, and closes it again at the end of this statement. One
        // that is busy exists, so it is listed too.
        if (const TOpenedSoundDevice chosen = OpenMicrophone("default", {44100, 2});
            chosen.Device || chosen.IsBusy)
            found.push_back({"Default", "default"});
        void** devices = nullptr;
        if (snd_device_name_hint(-1, "pcm", &devices) != 0)
            return found;
        for (void** device = devices; *device; ++device) {
            const QString path = Hint(*device, "NAME"), name = Hint(*device, "DESC").section('\n', 0, 0);
            // A device without IOID works in both directions, so only those that are just for
            // output are left out.
            if (path.startsWith("plughw:") && Hint(*device, "IOID") != "Output")
                found.push_back({name.isEmpty() ? path : name, path});
        }
        snd_device_name_free_hint(devices);
        return found;
    }

    TOpenedSoundDevice OpenMicrophone(const QString& path, TSoundFormat format) override {
        return Open(path, SND_PCM_STREAM_CAPTURE, format);
    }
    TOpenedSoundDevice OpenLoudspeaker(TSoundFormat format) override {
        return Open("default", SND_PCM_STREAM_PLAYBACK, format);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TAlsaEngine)
