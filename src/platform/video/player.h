// Plays a source: its samples go to the display, the loudspeaker and the recorder, paced by the system clock.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "platform/engines/sound_engine.h"
#include "platform/video/recorder.h"

namespace pixolan {

// A source that consists of pieces and decides after each what follows, as a disc does. Each piece has its
// own times.
class IProgramme : public IMediaSource {
public:
    static constexpr TMediaTime ForEver = INT64_MAX;

    // Returns how long the last picture of the piece stays.
    virtual TMediaTime StillTime() = 0;
    // Returns false when there is no further piece.
    virtual bool Continue() = 0;
    // Called when the picture is shown. Returns the picture with all that is drawn over it.
    virtual TVideoPicture Show(const TMediaSample& sample) = 0;
};

struct TPlayerSetup {
    // The caller owns all three. The wanted streams of the sources must be in use already. One source may be
    // missing.
    IMediaSource* Source = nullptr;
    IMediaSource* Microphone = nullptr;
    TRecorder* Recorder = nullptr;
    bool PlaySound = false;
    bool Paced = true; // else as fast as the source can be read

    // These handlers are called in any thread, and must not call the player.
    std::function<void()> TellPicture;
    std::function<void()> TellEnd;
    std::function<void()> TellError;
};

// A thread reads the source, but only while the player runs. Every command ends this thread, does its work,
// and starts a new one. So threads share little data, and a paused player costs nothing.
class TPlayer {
public:
    explicit TPlayer(TPlayerSetup setup);
    ~TPlayer();

    TStartResult Run();
    // Releases devices. For a film, the picture of its position is ready afterwards.
    void Pause();
    bool IsRunning() const { return fRunning; }
    // Must be used for any work with the source or the recorder. `work` returns true when it has moved the
    // source.
    void Interrupt(const std::function<bool()>& work);

    TMediaTime Position() const;
    void Seek(TMediaTime time);
    // Pauses, and moves forward by this many pictures.
    bool Step(int pictures);
    double Rate() const { return fRate; }
    // Sound is only played at a rate of 1. A negative rate plays backwards to the beginning, and then
    // forwards.
    void SetRate(double rate);

    // Returns null before the first picture. Callable from any thread.
    TVideoPicture NewestPicture() const;

private:
    bool IsLive() const { return !fSetup.Source || fSetup.Source->IsLive(); }
    void StartThread();
    void StopThread();
    void SetClock(TMediaTime position, bool ticking);
    // Both functions return false when the thread must end. `SleepUntil` waits by the player's clock.
    bool Sleep(TMediaTime time);
    bool SleepUntil(TMediaTime position);

    void Work();
    bool Capture();
    bool Play();
    bool PlayBackwards();
    bool EndPiece();
    void TellFault();
    bool Fail();

    void ReadSample();
    bool Cue();
    void Restart();
    void Show(const TMediaSample& sample);
    void Record(const TMediaSample& sample);
    bool PlaysSound() const { return fSetup.PlaySound && !fLoudspeakerFailed; }
    void Hear(TMediaSample& sample);
    TMediaTime SoundLead();
    bool FeedSound(TMediaTime position);

    TPlayerSetup fSetup;
    IProgramme* fProgramme;
    bool fRunning = false;
    std::thread fThread;
    std::atomic<double> fRate = 1;

    // Only the thread may use these members while it runs.
    std::deque<TMediaSample> fPictures;
    std::deque<TMediaSample> fSounds;
    std::optional<TMediaSample> fShown;
    bool fShownIsRecorded = true;
    std::optional<TReadResult> fEnd;
    TMediaTime fEndTime = 0;
    bool fEndReported = false;
    bool fRecorderFailed = false;
    std::unique_ptr<ISoundDevice> fLoudspeaker;
    bool fLoudspeakerFailed = false; // until the next run or jump
    TSoundFormat fLoudspeakerFormat;

    mutable std::mutex fLock;
    std::condition_variable fWake;
    bool fQuit = false;
    TVideoPicture fNewest;
    TMediaTime fClockPosition = 0;
    std::optional<TMediaTime> fClockSet; // the system's time at that position; nothing while the clock stands
};

}
