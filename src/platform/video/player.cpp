#include "platform/video/player.h"

#include <algorithm>
#include <cmath>

namespace pixolan {

// A loudspeaker that is playing gets its sound this long before it is due.
static constexpr TMediaTime PlayingLead = 150 * MediaMillisecond;
// A silent loudspeaker doesn't start with sound that is later than this, as the sound would stay behind the
// lips for good.
static constexpr TMediaTime LatestSound = 120 * MediaMillisecond;
static constexpr TMediaTime Tick = 10 * MediaMillisecond;
// The most pictures that may wait while their sound is searched for.
static constexpr size_t MostWaitingPictures = 16;

TPlayer::TPlayer(TPlayerSetup setup)
    : fSetup(std::move(setup)), fProgramme(dynamic_cast<IProgramme*>(fSetup.Source)) {}

TPlayer::~TPlayer() {
    if (fSetup.Source)
        fSetup.Source->Interrupt();
    StopThread();
    for (IMediaSource* source : {fSetup.Source, fSetup.Microphone})
        if (source)
            source->Stop();
}

// Commands

TStartResult TPlayer::Run() {
    StopThread();
    if (fEndReported && !fSetup.Recorder) {
        fRunning = false;
        Seek(0);
    }
    for (IMediaSource* source : {fSetup.Source, fSetup.Microphone})
        if (const TStartResult result = source ? source->Start() : TStartResult::Started;
            result != TStartResult::Started) {
            Pause();
            return result;
        }
    if (!IsLive() && !fShown)
        Cue();
    fEndReported = false;
    fLoudspeakerFailed = false;
    fRunning = true;
    StartThread();
    return TStartResult::Started;
}

void TPlayer::Pause() {
    StopThread();
    fRunning = false;
    fLoudspeaker.reset();
    for (IMediaSource* source : {fSetup.Source, fSetup.Microphone})
        if (source)
            source->Stop();
    if (!IsLive() && !fShown)
        Cue();
    if (IsLive() && fSetup.Recorder)
        fSetup.Recorder->Cut();
}

void TPlayer::Interrupt(const std::function<bool()>& work) {
    StopThread();
    if (work()) {
        Restart();
        Cue();
    } else if (fProgramme && fShown) {
        Show(*fShown);
    }
    if (fRunning)
        StartThread();
}

void TPlayer::Seek(TMediaTime time) {
    if (IsLive())
        return;
    StopThread();
    const TMediaTime duration = fSetup.Source->Duration();
    time = std::clamp<TMediaTime>(time, 0, duration > 0 ? duration : TMediaTime(1) << 58);
    fSetup.Source->Seek(time);
    Restart();
    Cue();
    SetClock(time, false);
    if (fRunning)
        StartThread();
}

bool TPlayer::Step(int pictures) {
    if (IsLive() || pictures < 1)
        return false;
    Pause();
    int done = 0;
    while (done < pictures && Cue())
        ++done;
    return done > 0;
}

void TPlayer::SetRate(double rate) {
    if (IsLive() || rate == 0 || !(std::abs(rate) <= 1000))
        return;
    Interrupt([&] {
        fRate = rate;
        return false;
    });
}

TVideoPicture TPlayer::NewestPicture() const {
    const std::lock_guard lock(fLock);
    return fNewest;
}

// Clock and thread

TMediaTime TPlayer::Position() const {
    const std::lock_guard lock(fLock);
    const TMediaTime passed = fClockSet ? std::llround(double(SystemMediaTime() - *fClockSet) * fRate) : 0;
    return std::max<TMediaTime>(fClockPosition + passed, 0);
}

void TPlayer::SetClock(TMediaTime position, bool ticking) {
    const std::lock_guard lock(fLock);
    fClockPosition = position;
    fClockSet = ticking && (fSetup.Paced || IsLive()) ? std::optional(SystemMediaTime()) : std::nullopt;
}

void TPlayer::StartThread() {
    fQuit = false;
    SetClock(Position(), true);
    fThread = std::thread([this] { Work(); });
}

void TPlayer::StopThread() {
    if (!fThread.joinable())
        return;
    {
        const std::lock_guard lock(fLock);
        fQuit = true;
    }
    fWake.notify_all();
    fThread.join();
    SetClock(Position(), false);
}

bool TPlayer::Sleep(TMediaTime time) {
    std::unique_lock lock(fLock);
    if (time > 0)
        fWake.wait_for(lock, std::chrono::microseconds(std::min(time, 3600 * MediaSecond) / 10),
                       [this] { return fQuit; });
    return !fQuit;
}

bool TPlayer::SleepUntil(TMediaTime position) {
    if (!fSetup.Paced)
        SetClock(std::max(position, Position()), false);
    // With a microphone the thread only sleeps briefly, as the microphone must be emptied in time.
    const double longest = double(fSetup.Microphone ? Tick : MediaSecond);
    return Sleep(std::llround(std::clamp(double(position - Position()) / fRate, 0.0, longest)));
}

void TPlayer::Work() {
    try {
        while (Sleep(0) && Capture() && (IsLive() || (fRate < 0 ? PlayBackwards() : Play()))) {
        }
    } catch (const std::exception&) {
        Fail();
    }
}

void TPlayer::TellFault() {
    if (fSetup.Recorder)
        fSetup.Recorder->BreakOff();
    fSetup.TellError();
}

bool TPlayer::Fail() {
    SetClock(Position(), false);
    TellFault();
    return false;
}

// These methods do one round of the thread's work. They return false when the thread has nothing more to do.

bool TPlayer::Capture() {
    TMediaSample sample;
    if (fSetup.Microphone) {
        const TReadResult result = fSetup.Microphone->Read(sample);
        if (result == TReadResult::Error) {
            // A camera goes on without sound, as its pictures can't be captured again.
            if (!fSetup.Source || !IsLive())
                return Fail();
            TellFault();
        }
        if (result == TReadResult::Sample) {
            // Sound is dropped before the first picture, with which a recording begins, as a camera takes
            // some time to start.
            if (fSetup.Recorder && !fSetup.Recorder->AwaitsPicture())
                Record(sample);
            if (IsLive())
                Hear(sample);
        }
    }
    if (!fSetup.Source)
        return Sleep(Tick);
    if (!IsLive())
        return true;
    const TReadResult result = fSetup.Source->Read(sample);
    if (result == TReadResult::Sample) {
        Record(sample);
        Show(sample);
    }
    return result == TReadResult::Error ? Fail() : result == TReadResult::Sample || Sleep(MediaMillisecond);
}

bool TPlayer::Play() {
    if (!std::exchange(fShownIsRecorded, true))
        Record(*fShown);
    const TMediaTime position = Position();
    const bool loudspeakerFull = !FeedSound(position);
    if (!fPictures.empty() && fPictures.front().Time <= position) {
        const TMediaSample picture = std::move(fPictures.front());
        fPictures.pop_front();
        Record(picture);
        Show(picture);
        // Sets the clock back when pictures are too late: a slow film is better than a position far ahead of
        // its pictures.
        if (position - picture.Time > MediaSecond * std::max(fRate.load(), 1.0))
            SetClock(picture.Time, true);
        return true;
    }
    const bool soundLasts = fSounds.size() >= MostWaitingSamples ||
                            (!fSounds.empty() && fSounds.back().Time > position + 10 * MediaSecond);
    const bool needsPicture = fPictures.empty() && (fShown ? !soundLasts : fSounds.empty());
    const bool needsSound = PlaysSound() && fSounds.empty() && fPictures.size() < MostWaitingPictures &&
                            fSetup.Source->FirstStream(TStreamKind::Sound) >= 0;
    if (!fEnd && (needsPicture || needsSound)) {
        ReadSample();
        return true;
    }
    if (fPictures.empty() && fSounds.empty())
        return position < fEndTime ? SleepUntil(fEndTime) : EndPiece();
    TMediaTime next = fPictures.empty() ? INT64_MAX : fPictures.front().Time;
    if (!fSounds.empty())
        next = std::min(next, loudspeakerFull ? position + Tick : fSounds.front().Time - SoundLead());
    return (fSetup.Paced || !loudspeakerFull || Sleep(Tick)) && SleepUntil(next);
}

bool TPlayer::EndPiece() {
    SetClock(fEndTime, false);
    if (fEnd == TReadResult::Error)
        return Fail();
    if (fLoudspeaker && !Sleep(fLoudspeaker->Delay()))
        return false;
    if (fProgramme) {
        const TMediaTime still = fProgramme->StillTime();
        if (still == IProgramme::ForEver || !Sleep(still))
            return false;
        if (fProgramme->Continue()) {
            Restart();
            Cue();
            SetClock(Position(), true);
            return true;
        }
    }
    if (!std::exchange(fEndReported, true))
        fSetup.TellEnd();
    return false;
}

// Films can't be decoded backwards, so some pictures per second are searched for.
bool TPlayer::PlayBackwards() {
    const TMediaTime position = Position(), began = SystemMediaTime();
    fSetup.Source->Seek(position);
    Restart();
    Cue();
    if (position == 0)
        fRate = 1;
    // The clock also counts the time that the search took.
    SetClock(position == 0 ? 0 : position + std::llround(double(SystemMediaTime() - began) * fRate), true);
    return position == 0 || Sleep(MediaSecond / 12);
}

// Samples

void TPlayer::ReadSample() {
    TMediaSample sample;
    if (const TReadResult result = fSetup.Source->Read(sample); result != TReadResult::Sample) {
        fEnd = result;
    } else if (sample.Picture) {
        const TMediaTime frameTime =
            fSetup.Source->Streams()[size_t(sample.Stream)].Format.FrameRate.Period();
        fEndTime = std::max(fEndTime, sample.Time + frameTime);
        fPictures.push_back(std::move(sample));
    } else if (sample.Sound.Rate > 0) {
        if (!fSetup.Microphone)
            Record(sample);
        if (!fShown && fPictures.empty())
            fEndTime = std::max(fEndTime, sample.Time + sample.Sound.TimeOf(sample.Bytes.size()));
        fSounds.push_back(std::move(sample));
    }
}

// Shows the next picture at once, and stops the clock at its time.
bool TPlayer::Cue() {
    if (fSetup.Source->FirstStream(TStreamKind::Pictures) < 0)
        return false;
    while (fPictures.empty() && !fEnd && fSounds.size() < MostWaitingSamples)
        ReadSample();
    if (fPictures.empty())
        return false;
    const TMediaSample picture = std::move(fPictures.front());
    fPictures.pop_front();
    if (fShown)
        std::erase_if(fSounds, [&](const TMediaSample& sound) { return sound.Time < picture.Time; });
    SetClock(picture.Time, false);
    fShownIsRecorded = false;
    Show(picture);
    return true;
}

void TPlayer::Restart() {
    fPictures.clear();
    fSounds.clear();
    fShown.reset();
    fShownIsRecorded = true;
    fEnd.reset();
    fEndTime = 0;
    fEndReported = false;
    fLoudspeaker.reset();
    fLoudspeakerFailed = false;
    if (fSetup.Recorder)
        fSetup.Recorder->Cut();
}

void TPlayer::Show(const TMediaSample& sample) {
    TVideoPicture picture = fProgramme ? fProgramme->Show(sample) : sample.Picture;
    fShown = sample;
    {
        const std::lock_guard lock(fLock);
        fNewest.swap(picture);
    }
    fSetup.TellPicture();
}

void TPlayer::Record(const TMediaSample& sample) {
    if (fSetup.Recorder && !fSetup.Recorder->Add(sample) && !std::exchange(fRecorderFailed, true))
        fSetup.TellError();
}

// Plays the sample, and leaves in it what the loudspeaker has no room for. Without a loudspeaker the film
// goes on in silence.
void TPlayer::Hear(TMediaSample& sample) {
    if (PlaysSound() && fRate == 1 && (!fLoudspeaker || fLoudspeakerFormat != sample.Sound)) {
        fLoudspeaker.reset();
        if (ISoundEngine* engine = SoundEngineOpt())
            fLoudspeaker = engine->OpenLoudspeaker(sample.Sound).Device;
        fLoudspeakerFormat = sample.Sound;
        fLoudspeakerFailed = fLoudspeaker == nullptr;
    }
    const int64_t taken =
        fLoudspeaker && fRate == 1 ? fLoudspeaker->Play(sample.Bytes.constData(), sample.Bytes.size()) : -1;
    sample.Bytes.remove(0, taken < 0 ? sample.Bytes.size() : taken);
    sample.Time += sample.Sound.TimeOf(std::max<int64_t>(taken, 0));
}

// A silent loudspeaker plays its first sound at once, so it needs no lead.
TMediaTime TPlayer::SoundLead() {
    return fLoudspeaker && fLoudspeaker->Delay() > 0 ? PlayingLead : 0;
}

// Returns false when the loudspeaker is full.
bool TPlayer::FeedSound(TMediaTime position) {
    for (; !fSounds.empty() && fSounds.front().Time <= position + SoundLead(); fSounds.pop_front()) {
        const TMediaSample& sound = fSounds.front();
        if (fSetup.Paced && sound.Time + sound.Sound.TimeOf(sound.Bytes.size()) < position - LatestSound &&
            SoundLead() == 0)
            continue;
        Hear(fSounds.front());
        if (!fSounds.front().Bytes.isEmpty())
            return false;
    }
    return true;
}

}
