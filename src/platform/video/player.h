// The chain from a source to the newest picture, the loudspeaker and the recorder, paced by the system clock.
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

// A source that comes in pieces and decides after each what follows, as a disc does. Each piece has times of
// its own.
class IProgramme : public IMediaSource {
public:
    static constexpr TMediaTime cForEver = INT64_MAX;

    // How long the last picture of the piece stays.
    virtual TMediaTime StillTime() = 0;
    // False when there is no further piece.
    virtual bool Continue() = 0;
    // The picture is shown now: the answer has what is to be drawn over it.
    virtual TVideoPicture Show(const TMediaSample& sample) = 0;
};

struct TPlayerSetup {
    // All three stay the caller's. The sources have the streams in use that are wanted; one may be missing.
    IMediaSource* Source = nullptr;
    IMediaSource* Microphone = nullptr;
    TRecorder* Recorder = nullptr;
    bool PlaySound = false;
    bool Paced = true; // else as fast as the source can be read

    // Called on any thread; they must not call the player.
    std::function<void()> TellPicture;
    std::function<void()> TellEnd;
    std::function<void()> TellError;
};

// A thread reads the source, but only while the player runs. Every command ends that thread, does its work,
// and starts it anew: so little is shared, and a paused player costs nothing.
class TPlayer {
public:
    explicit TPlayer(TPlayerSetup setup);
    ~TPlayer();

    TStartResult Run();
    // Devices are let go; a film has the picture of its position ready.
    void Pause();
    bool IsRunning() const { return fRunning; }
    // For whatever touches the source or the recorder. When `work` answers true it has moved the source.
    void Interrupt(const std::function<bool()>& work);

    TMediaTime Position() const;
    void Seek(TMediaTime time);
    // Pauses, and goes on by so many pictures.
    bool Step(int pictures);
    double Rate() const { return fRate; }
    // Sound is played at 1 only. Backwards, the player goes on forwards at the beginning.
    void SetRate(double rate);

    // Null before the first. For any thread.
    TVideoPicture NewestPicture() const;

private:
    bool IsLive() const { return !fSetup.Source || fSetup.Source->IsLive(); }
    void StartThread();
    void StopThread();
    void SetClock(TMediaTime position, bool ticking);
    // False when the thread is to end. The second waits by the player's clock.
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

    // The thread's while there is one.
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
    std::optional<TMediaTime> fClockSet; // the system's time then; nothing while it stands
};

}
