/*
 * Presents a camera and a microphone as sources whose single stream has the index 0. The camera
 * rereads the device's format at each start and whenever it is changed, and builds stream list and
 * decoder from it, so these three stay in step. Its pictures are stamped with the system clock on
 * arrival. The microphone instead derives its times from the bytes delivered so far, and uses the
 * system clock to limit how much it reads.
 */
#include "platform/video/live_sources.h"

#include <algorithm>

namespace pixolan {

std::unique_ptr<TCamera> TCamera::Open(const QString& path) {
    std::unique_ptr<TCamera> camera(new TCamera);
    camera->fDevice = VideoEngineOpt() ? TCameraDevice::Open(path) : nullptr;
    if (!camera->fDevice)
        return nullptr;
    camera->ReadFormat();
    // Some devices have no format until they are given one, or begin with one that we can't decode.
    if (!camera->fDecoder)
        for (const TCameraFormat& format : camera->fDevice->Formats())
            if (VideoEngineOpt()->CreateDecoder(format.Coding, format.Size, 0) && camera->SetFormat(format))
                break;
    // A camera without a decoder is returned too: `Use` then refuses Decoded, but still allows
    // Coded.
    return camera;
}

// The rate is the device's own if it tells one, else the one in the old `fFormat`, else the first
// positive one listed for this coding and size.
void TCamera::ReadFormat() {
    const TCameraFormat asked = fFormat;
    fFormat = fDevice->CurrentFormat().value_or(TCameraFormat());
    if (!fFormat.FrameRate.IsPositive())
        fFormat.FrameRate = asked.FrameRate;
    // Not every device tells its rate.
    if (!fFormat.FrameRate.IsPositive())
        for (const TCameraFormat& listed : fDevice->Formats())
            if (listed.Coding == fFormat.Coding && listed.Size == fFormat.Size &&
                !fFormat.FrameRate.IsPositive())
                fFormat.FrameRate = listed.FrameRate;
    fStreams = {{TStreamKind::Pictures, 0, fFormat}};
    fDecoder = VideoEngineOpt()->CreateDecoder(fFormat.Coding, fFormat.Size, fFormat.RowStep);
}

bool TCamera::SetFormat(const TCameraFormat& format) {
    const bool wasStreaming = fStreaming;
    Stop();
    const bool taken = fDevice->SetFormat(format);
    // `ReadFormat` falls back on the rate in `fFormat`, so the new format must be stored before it
    // runs.
    if (taken)
        fFormat = format;
    ReadFormat();
    if (wasStreaming)
        Start();
    return taken;
}

bool TCamera::Use(int stream, TStreamUse use) {
    if (stream != 0 || (use == TStreamUse::Decoded && !fDecoder))
        return false;
    fUse = use;
    return true;
}

TStartResult TCamera::Start() {
    if (fStreaming)
        return TStartResult::Started;
    // Another input or TV standard, or another program, may have changed the format. Setting it also claims
    // the device.
    ReadFormat();
    fDevice->SetFormat(fFormat);
    const TStartResult result = fDevice->StartStreaming();
    fStreaming = result == TStartResult::Started;
    // Set once, so a pause stays visible in the times: after 3 s of pictures and 5 s of rest, the
    // next picture comes at about 8 s.
    if (!fBegan)
        fBegan = SystemMediaTime();
    return result;
}

void TCamera::Stop() {
    fDevice->StopStreaming();
    fStreaming = false;
}

TReadResult TCamera::Read(TMediaSample& sample) {
    sample = {.Stream = 0};
    // Decoding or copying happens inside the callback, as the device's buffer is not valid after
    // it.
    const TReadResult result = fDevice->Capture([&](std::span<const uint8_t> data) {
        sample.Time = SystemMediaTime() - *fBegan;
        if (fUse == TStreamUse::Coded)
            sample.Bytes = QByteArray(reinterpret_cast<const char*>(data.data()), qsizetype(data.size()));
        else if (fUse == TStreamUse::Decoded && fDecoder)
            sample.Picture = fDecoder->Decode(data);
    });
    // Data that can't be decoded, or that nobody uses, is reported as Nothing, so a Sample has
    // content.
    const bool empty = !sample.Picture && sample.Bytes.isEmpty();
    return result == TReadResult::Sample && empty ? TReadResult::Nothing : result;
}

static constexpr TSoundFormat MicrophoneFormat{44100, 2};

std::vector<TDeviceName> ListMicrophones() {
    ISoundEngine* engine = SoundEngineOpt();
    return engine ? engine->Microphones() : std::vector<TDeviceName>();
}

TMicrophone::TMicrophone(const QString& path)
    : fPath(path), fStreams{{TStreamKind::Sound, 0, {.Coding = CodingPCM, .Sound = MicrophoneFormat}}} {}

TStartResult TMicrophone::Start() {
    if (fDevice)
        return TStartResult::Started;
    ISoundEngine* engine = SoundEngineOpt();
    TOpenedSoundDevice opened =
        engine ? engine->OpenMicrophone(fPath, MicrophoneFormat) : TOpenedSoundDevice();
    fDevice = std::move(opened.Device);
    fIsLost = false;
    // Moves the beginning so that the time goes on where the sound stopped, without a gap. After
    // 441000 bytes, which are 2.5 s, it lies 2.5 s in the past.
    fBegan = SystemMediaTime() - MicrophoneFormat.TimeOf(fBytesRead);
    return fDevice ? TStartResult::Started : opened.IsBusy ? TStartResult::Busy : TStartResult::Failed;
}

TReadResult TMicrophone::Read(TMediaSample& sample) {
    if (!fDevice && !fIsLost)
        return TReadResult::Error;
    // Reads no more sound than the elapsed time allows, with a little room for a card whose clock is fast.
    const TMediaTime time = MicrophoneFormat.TimeOf(fBytesRead), elapsed = SystemMediaTime() - fBegan;
    // The room is 0.05 %, or 1.8 s in an hour. If 2 s have been read after 2.05 s, about 51 ms are
    // due. After a long delay, several reads of at most a second catch up.
    const TMediaTime due = std::min(elapsed + elapsed / 2000 - time, MediaSecond);
    if (due < 10 * MediaMillisecond)
        return TReadResult::Nothing;
    // The zeros are the silence that is delivered once the device is lost.
    QByteArray bytes(MicrophoneFormat.BytesOf(due), 0);
    const int64_t count = fIsLost ? bytes.size() : fDevice->Record(bytes.data(), bytes.size());
    if (count < 0) {
        fDevice.reset();
        fIsLost = true;
    }
    // A lost device reaches this return just in the call that lost it, as later calls count the
    // whole silent buffer.
    if (count <= 0)
        return fIsLost ? TReadResult::Error : TReadResult::Nothing;
    bytes.truncate(count);
    fBytesRead += count;
    sample = {.Stream = 0, .Time = time, .Bytes = bytes, .Sound = MicrophoneFormat};
    return TReadResult::Sample;
}

}
