// Cameras and microphones as sources of one stream. Their times count from the first start.
#pragma once

#include <optional>

#include "platform/engines/sound_engine.h"
#include "platform/engines/video_engine.h"
#include "platform/video/camera_device.h"

namespace pixolan {

class TCamera final : public IMediaSource {
public:
    // Returns null when the device or the engine is missing.
    static std::unique_ptr<TCamera> Open(const QString& path);

    // The format must not be changed through the device, only by `SetFormat`.
    TCameraDevice& Device() { return *fDevice; }
    const TCameraFormat& Format() const { return fFormat; }
    // A camera that was streaming goes on afterwards.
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

// Returns an empty list when the engine is missing.
std::vector<TDeviceName> ListMicrophones();

class TMicrophone final : public IMediaSource {
public:
    // The device is opened by `Start`.
    explicit TMicrophone(const QString& path);

    const std::vector<TMediaStream>& Streams() const override { return fStreams; }
    bool Use(int stream, TStreamUse) override { return stream == 0; }
    // Never waits. When the device fails, the result is an error once and silence from then on, so that the
    // caller can go on without it.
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
