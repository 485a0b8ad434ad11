// Cameras and microphones as sources of one stream. Their times count from the first start.
#pragma once

#include <optional>

#include "platform/engines/sound_engine.h"
#include "platform/engines/video_engine.h"
#include "platform/video/camera_device.h"

namespace pixolan {

class TCamera final : public IMediaSource {
public:
    // Null without the device or the engine.
    static std::unique_ptr<TCamera> Open(const QString& path);

    // Not for changing the format.
    TCameraDevice& Device() { return *fDevice; }
    const TCameraFormat& Format() const { return fFormat; }
    // Streaming goes on afterwards.
    bool SetFormat(const TCameraFormat& format);

    const std::vector<TMediaStream>& Streams() const override { return fStreams; }
    bool Use(int stream, TStreamUse use) override;
    TReadResult Read(TMediaSample& sample) override;
    bool IsLive() const override { return true; }
    TStartResult Start() override;
    void Stop() override;

private:
    TCamera() = default;
    void ReadFormat();

    std::unique_ptr<TCameraDevice> fDevice;
    TCameraFormat fFormat;
    std::vector<TMediaStream> fStreams;
    std::unique_ptr<IPictureDecoder> fDecoder;
    TStreamUse fUse = TStreamUse::Skipped;
    bool fStreaming = false;
    std::optional<TMediaTime> fBegan;
};

// Empty without the engine.
std::vector<TDeviceName> ListMicrophones();

class TMicrophone final : public IMediaSource {
public:
    // The device is opened by `Start`.
    explicit TMicrophone(const QString& path);

    const std::vector<TMediaStream>& Streams() const override { return fStreams; }
    bool Use(int stream, TStreamUse) override { return stream == 0; }
    // Never waits. A device that fails is silent from then on, for whoever goes on without it.
    TReadResult Read(TMediaSample& sample) override;
    bool IsLive() const override { return true; }
    TStartResult Start() override;
    void Stop() override { fDevice.reset(); }

private:
    QString fPath;
    std::vector<TMediaStream> fStreams;
    std::unique_ptr<ISoundDevice> fDevice;
    bool fIsLost = false;
    TMediaTime fBegan = 0;
    int64_t fBytesRead = 0;
};

}
