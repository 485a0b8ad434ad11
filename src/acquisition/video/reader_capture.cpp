// The thread of a source reader, its queue and its receivers.
#include "acquisition/pxmmf.h"
#include "foundation/definitions/errors.h"
#include "platform/engines/video_engine.h"

namespace pixolan {

// The pause before a device without new samples is asked again. It also lets commands lock the source.
static constexpr std::chrono::milliseconds Breath{1};

void TPXMediaFoundationReaderWindowNotifyReceiver::ReceiveNotify(TPXMediaFoundationSourceReader& sender,
                                                                 TPXMediaFountationNotifyType notifyType,
                                                                 const TPXMFReceivedSample& sample) {
    // The window gets a posted message without the sample, and fetches that from the queue. Frames
    // of discarded audio are not announced, as Deliver doesn't queue them. Other notifications
    // about audio still pass.
    if (notifyType != pxmfnFRAME || sample.StreamType != "Audio" || !sender.DiscardAudioSamples())
        PostControlMessage(fNotifyWindow, {fNotifyMessage, notifyType, sender.SenderNumber()});
}

TPXMediaFoundationSourceReader::TPXMediaFoundationSourceReader()
    : fIsAvailable(VideoEngineOpt() != nullptr) {}

TPXMediaFoundationSourceReader::~TPXMediaFoundationSourceReader() {
    {
        // The flag is set under the lock so that the thread can't miss it between its test and its
        // wait. The block ends before the join because Work needs the same lock to leave its loop.
        const std::lock_guard lock(fLock);
        fQuit = true;
        GiveUpOpening();
        // Breaks off a read that is under way, which could otherwise delay the join for long.
        if (fSource)
            fSource->Interrupt();
    }
    fWake.notify_all();
    if (fThread.joinable())
        fThread.join();
}

// Commands

bool TPXMediaFoundationSourceReader::StartCapture(bool enableVideoFormatRGB32) {
    // The lock is recursive, so the commands called below may take it again.
    const std::lock_guard lock(fLock);
    if ((enableVideoFormatRGB32 || !fVideoFormatSupported) && fVideoProcessor &&
        fVideoProcessor->IsAvailable()) {
        const int video = IndexOfFirstStream("Video");
        if (video < 0)
            throw EPXException("Cannot get media type");
        // Only the subtype is changed. Size and rate stay as they are, so SetWantedType looks for
        // a native type that matches them.
        TPXMediaType wanted = fStreams[size_t(video)].Current;
        wanted.SubType = CodingRGB32;
        fVideoFormatSupported = SetWantedType(video, wanted);
    }
    // Pausing first makes SetPosition find the reader idle, so it doesn't start reading by itself
    // and BeginReading runs just once.
    PauseCapture();
    SetPosition(0);
    return BeginReading();
}

void TPXMediaFoundationSourceReader::ResumeCapture() {
    const std::lock_guard lock(fLock);
    BeginReading();
}

// Called with fLock held. The result tells whether the thread is reading. It is false for a
// synchronous reader, although that counts as capturing, because its samples are read in
// GetNextSample.
bool TPXMediaFoundationSourceReader::BeginReading() {
    if (!fSource)
        return false;
    // Clearing both makes WaitUntilDue set its clock anew and announce each stream again with its
    // first sample.
    fFirstTimeStamp.reset();
    fInitializedStreams.clear();
    fCapturing = true;
    if (fVideoProcessor)
        fVideoProcessor->LookAtDisplay();
    if (!fAsynchronous)
        return false;
    if (fSource->IsLive()) {
        // Restarts the device, as the samples that it has buffered are outdated.
        const std::unique_lock sourceLock = TakeSource();
        // Work compares this number before and after a read, and drops a sample that was read
        // before the restart.
        ++fSeekNumber;
        fNotYetDue.reset();
        fSource->Stop();
        if (fSource->Start() != TStartResult::Started)
            return fCapturing = false;
    }
    fReading = true;
    // The thread is created once and sleeps between captures until fWake is notified.
    if (!fThread.joinable())
        fThread = std::thread([this] { Work(); });
    fWake.notify_all();
    return true;
}

// Returns whether the reader was capturing, so that SetPosition can resume it. Queued samples and
// the one in fNotYetDue are kept, and a film continues with them.
bool TPXMediaFoundationSourceReader::PauseCapture() {
    const std::lock_guard lock(fLock);
    fReading = false;
    fWake.notify_all();
    return std::exchange(fCapturing, false);
}

void TPXMediaFoundationSourceReader::StopCapture() {
    const std::lock_guard lock(fLock);
    PauseCapture();
    Flush();
    if (fSource && fSource->IsLive()) {
        const std::unique_lock sourceLock = TakeSource();
        // Makes Work drop a sample that it was reading while the device was stopped.
        ++fSeekNumber;
        fSource->Stop();
    }
}

bool TPXMediaFoundationSourceReader::Capturing() const {
    const std::lock_guard lock(fLock);
    return fCapturing;
}

void TPXMediaFoundationSourceReader::SetPosition(int64_t position) {
    const std::lock_guard lock(fLock);
    const bool wasCapturing = PauseCapture();
    Flush();
    if (fSource) {
        const std::unique_lock sourceLock = TakeSource();
        // A sample that is being read now belongs to the old position, and Work drops it because
        // the number has changed.
        ++fSeekNumber;
        fNotYetDue.reset();
        // Seeking may take long over a network, so it is left to the thread.
        if (fAsynchronous)
            fSeekTarget = position;
        else
            fSource->Seek(position);
    }
    if (wasCapturing)
        BeginReading();
}

// Called with fLock held and a source present. If the thread is reading, the read is broken off
// instead of waited for. fInterrupted tells Work that the resulting error is not a real one, and
// ReadOn permits reading again once the lock is obtained.
std::unique_lock<std::mutex> TPXMediaFoundationSourceReader::TakeSource() {
    std::unique_lock lock(fSourceLock, std::try_to_lock);
    if (!lock) {
        fInterrupted = true;
        fSource->Interrupt();
        lock.lock();
        fSource->ReadOn();
    }
    return lock;
}

void TPXMediaFoundationSourceReader::Flush() {
    const std::lock_guard lock(fLock);
    fReceivedSamples.clear();
}

TPXMFReceivedSample TPXMediaFoundationSourceReader::GetNextSample() {
    const std::lock_guard lock(fLock);
    // With receivers the thread has filled the queue, and the oldest sample is handed out. An
    // empty sample means that none is waiting.
    if (fAsynchronous) {
        if (fReceivedSamples.empty())
            return {};
        TPXMFReceivedSample oldest = std::move(fReceivedSamples.front());
        fReceivedSamples.pop_front();
        return oldest;
    }
    const std::lock_guard sourceLock(fSourceLock);
    if (!fSource || fSource->Start() != TStartResult::Started)
        return {};
    // A device that delivers nothing must not block the program forever.
    const TMediaTime limit = SystemMediaTime() + 10 * MediaSecond;
    std::optional<TPXMFReceivedSample> sample;
    // A device without a sample is asked again after each pause, for up to 10 seconds. fLock is
    // held throughout, so commands from other threads wait too.
    while (!(sample = ReadSample()) && SystemMediaTime() < limit)
        std::this_thread::sleep_for(Breath);
    // Errors become an empty sample. The end of the stream is passed on with its flag, so the
    // caller can tell the two apart.
    if (!sample || (sample->StreamFlags & MF_SOURCE_READERF_ERROR))
        return {};
    if (fVideoProcessor)
        fVideoProcessor->Process(*sample);
    return *sample;
}

// The thread

// Called with the source locked. Returns nothing while a device has no sample.
std::optional<TPXMFReceivedSample> TPXMediaFoundationSourceReader::ReadSample() try {
    TMediaSample sample;
    const TReadResult result = fSource ? fSource->Read(sample) : TReadResult::Nothing;
    if (result == TReadResult::Nothing)
        return std::nullopt;
    if (result != TReadResult::Sample) {
        // The end and errors belong to no particular stream and are reported for the first
        // selected one. If none of 2 streams is selected, the search gives 2, and 2 % 2 = 0 leads
        // back to the first.
        const size_t first =
            size_t(std::ranges::find(fStreams, true, &TReaderStream::Selected) - fStreams.begin()) %
            fStreams.size();
        return TPXMFReceivedSample({}, uint32_t(first),
                                   result == TReadResult::End ? MF_SOURCE_READERF_ENDOFSTREAM
                                                              : MF_SOURCE_READERF_ERROR,
                                   0, fStreams[first].Current);
    }
    TPXMediaType type = fStreams[size_t(sample.Stream)].Current;
    if (const std::optional<TPixelLayout> layout = LayoutOfSubType(*type.SubType); layout && sample.Picture) {
        // The picture may differ in size from the negotiated type, so size and stride are taken
        // from the picture itself to match the bytes.
        type.FrameSize = sample.Picture->Size();
        type.DefaultStride = TightStep(*layout, type.FrameSize->Width);
        sample.Bytes = PictureToBytes(*sample.Picture, *layout);
    }
    return TPXMFReceivedSample(sample.Bytes, uint32_t(sample.Stream), 0, sample.Time, type);
} catch (const std::bad_alloc&) {
    // An exception that left the thread's function would end the program, so a lack of memory is
    // reported like a read error.
    return TPXMFReceivedSample({}, MF_SOURCE_READER_ANY_STREAM, MF_SOURCE_READERF_ERROR, 0, {});
}

// Each round does one thing: sleep while nothing is to be read, read a sample if none is pending,
// or wait for the pending one and deliver it. After each wait the state is tested afresh, since
// commands may have changed it.
void TPXMediaFoundationSourceReader::Work() {
    std::unique_lock lock(fLock);
    while (!fQuit) {
        if (!fReading) {
            fWake.wait(lock);
        } else if (!fNotYetDue) {
            std::unique_lock sourceLock(fSourceLock);
            // These are the choices that SetSelectedStreams could not apply while a read held the
            // source.
            for (const auto& [stream, selected] : std::exchange(fSelections, {}))
                Select(stream, selected);
            const uint64_t seekNumber = fSeekNumber;
            const std::optional<TMediaTime> target = std::exchange(fSeekTarget, {});
            // Cleared while both locks are held, so that only an interruption of the coming read
            // counts.
            fInterrupted = false;
            // Seeking and reading happen without fLock, so that commands can get in and interrupt
            // them.
            lock.unlock();
            if (target)
                fSource->Seek(*target);
            std::optional<TPXMFReceivedSample> sample = ReadSample();
            // The source is released before fLock is taken again. A command holds fLock while it
            // waits for the source, so the opposite order would block both.
            sourceLock.unlock();
            if (!sample)
                std::this_thread::sleep_for(Breath);
            lock.lock();
            const bool isBrokenOff =
                fInterrupted && sample && (sample->StreamFlags & MF_SOURCE_READERF_ERROR);
            // A seek, restart, stop or change of input came in during the read, so the sample is
            // outdated.
            if (seekNumber != fSeekNumber)
                continue;
            // The read was interrupted without a new position, as by a change of the media type.
            // The error is dropped, and a seek that was part of this round is repeated.
            if (isBrokenOff)
                fSeekTarget = target;
            else
                fNotYetDue = std::move(sample);
        } else if (WaitUntilDue(lock)) {
            // The pending sample is taken out before the receivers run, so the next round reads
            // on.
            Deliver(*std::exchange(fNotYetDue, {}));
        }
    }
}

// Returns false if anything may have changed while it waited.
bool TPXMediaFoundationSourceReader::WaitUntilDue(std::unique_lock<std::recursive_mutex>& lock) {
    // The end and errors carry no data and are passed on without waiting.
    if (fNotYetDue->Sample.isEmpty())
        return true;
    const TMediaTime now = SystemMediaTime();
    if (fInitializedStreams.insert(fNotYetDue->StreamIndex).second) {
        // Keeps the system time at which time stamp 0 would fall. At 5000, a first stamp of 200
        // gives 4800. Video replaces a value set by audio, since its samples are the ones that
        // wait.
        if (!fFirstTimeStamp || fNotYetDue->StreamType == "Video")
            fFirstTimeStamp = now - fNotYetDue->TimeStamp;
        // Receivers get a copy, as their commands may clear fNotYetDue during the call.
        Notify(pxmfnSTARTINGCAPTURE, TPXMFReceivedSample(*fNotYetDue));
        return false;
    }
    // With a start at 4800, a stamp of 600 seen at 5100 has 600 - 300 = 300 left to wait.
    const TMediaTime wait = fNotYetDue->TimeStamp - (now - *fFirstTimeStamp);
    // Only the pictures of a film are held back. Sound and live samples are delivered as soon as
    // they are read.
    if (fSource->IsLive() || fNotYetDue->StreamType != "Video" || wait <= 0)
        return true;
    // Media time counts in 100 nanoseconds, so dividing by 10 gives microseconds, and adding 1
    // avoids waking just too early. A command ends the wait through fWake.
    fWake.wait_for(lock, std::chrono::microseconds(std::min(wait, 60 * MediaSecond) / 10 + 1));
    return false;
}

void TPXMediaFoundationSourceReader::Deliver(TPXMFReceivedSample sample) {
    if (sample.StreamFlags != 0) {
        // Both the end and an error stop the reading and are reported as the end of the stream.
        // Only an error also ends the capturing state; the flags of the sample tell which it was.
        fReading = false;
        if (sample.StreamFlags & MF_SOURCE_READERF_ERROR)
            fCapturing = false;
        return Notify(pxmfnENDOFSTREAM, sample);
    }
    if (fVideoProcessor)
        fVideoProcessor->Process(sample);
    if (sample.StreamType != "Audio" || !fDiscardAudioSamples) {
        // If the program fetches samples too slowly, the oldest are lost. With a limit of 3 and 3
        // queued, one is dropped before the new one is added.
        while (int(fReceivedSamples.size()) >= fSamplesBufferSize)
            fReceivedSamples.pop_front();
        fReceivedSamples.push_back(sample);
    }
    Notify(pxmfnFRAME, sample);
}

// Receivers

void TPXMediaFoundationSourceReader::Notify(TPXMediaFountationNotifyType type,
                                            const TPXMFReceivedSample& sample) {
    // Runs over a copy of the list, because a receiver may add or remove receivers while it is
    // called.
    for (const TReceiver& receiver : std::vector(fNotifyReceivers))
        try {
            receiver->ReceiveNotify(*this, type, sample);
        } catch (const std::exception&) {
            // Nothing on this thread could handle the exception, and the other receivers must still be
            // notified.
        }
}

void TPXMediaFoundationSourceReader::PushNotifyReceiver(TReceiver notifyReceiver) {
    const std::lock_guard lock(fLock);
    // Null and duplicate receivers are ignored. A receiver added after an input was opened does
    // not make that input asynchronous, since OpenInput decides this.
    if (fIsAvailable && notifyReceiver && std::ranges::count(fNotifyReceivers, notifyReceiver) == 0)
        fNotifyReceivers.push_back(std::move(notifyReceiver));
}

void TPXMediaFoundationSourceReader::PopNotifyReceiver() {
    const std::lock_guard lock(fLock);
    if (!fNotifyReceivers.empty())
        fNotifyReceivers.pop_back();
}

void TPXMediaFoundationSourceReader::ClearNotifyReceivers() {
    const std::lock_guard lock(fLock);
    fNotifyReceivers.clear();
}

void TPXMediaFoundationSourceReader::NotifyView(TControlNumber view) {
    if (fViewReceiver && view == fView)
        return;
    const std::lock_guard lock(fLock);
    // Only the receiver of the former view is removed; those added by the program stay.
    std::erase(fNotifyReceivers, fViewReceiver);
    fView = view;
    fViewReceiver = std::make_shared<TPXMediaFoundationReaderWindowNotifyReceiver>(view, PXM_VIDEO_READER);
    PushNotifyReceiver(fViewReceiver);
}

}
