// Delivers the samples of a camera, a microphone, a film or an address, one by one.
//
// By subject, and the file of each in video/:
//   inputs, streams, media types      reader_inputs.cpp
//   capturing, queue, receivers       reader_capture.cpp
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include <QStringList>

#include "acquisition/video/video_processor.h"
#include "foundation/definitions/enumerations.h"
#include "io/video/video_notices.h"
#include "platform/video/camera_device.h"

namespace pixolan {

class TCamera;

// The cameras or the microphones, as they were at `Populate`.
class TPXMFDeviceList {
public:
    void Populate(bool audio);
    bool Populated() const { return fPopulated; }
    void Clear();

    int GetCount() const { return int(fDevices.size()); }
    // These two raise EPXException for an index outside the list.
    const TDeviceName& GetDevice(int index) const;
    QString GetName(int index) const { return GetDevice(index).Name; }
    const QStringList& GetNames() const { return fNames; }

private:
    std::vector<TDeviceName> fDevices;
    QStringList fNames;
    bool fPopulated = false;
};

class IPXMediaFoundationReaderNotifyReceiver {
public:
    virtual ~IPXMediaFoundationReaderNotifyReceiver() = default;

    // On the reader's thread, under its lock: it must not wait for another thread.
    virtual void ReceiveNotify(TPXMediaFoundationSourceReader& sender,
                               TPXMediaFountationNotifyType notifyType,
                               const TPXMFReceivedSample& sample) = 0;
};

// Posts a message: WParam is the type of the notice, LParam the reader's `SenderNumber`.
class TPXMediaFoundationReaderWindowNotifyReceiver final : public IPXMediaFoundationReaderNotifyReceiver {
public:
    TPXMediaFoundationReaderWindowNotifyReceiver(TControlNumber notifyWindow, uint32_t notifyMessage)
        : fNotifyWindow(notifyWindow), fNotifyMessage(notifyMessage) {}

    void ReceiveNotify(TPXMediaFoundationSourceReader& sender, TPXMediaFountationNotifyType notifyType,
                       const TPXMFReceivedSample& sample) override;

private:
    TControlNumber fNotifyWindow;
    uint32_t fNotifyMessage;
};

// With a receiver at the time when the input is set, a thread reads, films in their own time, and the newest
// samples wait in a queue. Without one `GetNextSample` reads itself. Without the video engine everything
// answers false, 0 or nothing.
class TPXMediaFoundationSourceReader : public TPXVideoSender {
public:
    TPXMediaFoundationSourceReader();
    ~TPXMediaFoundationSourceReader() override;

    bool IsAvailable() const { return fIsAvailable; }

    // Inputs. Each takes the place of the one before. A device that is not in the list raises EPXException.

    const QStringList& VideoInputs();
    const QStringList& AudioInputs();
    bool SetVideoInput(int index);
    bool SetVideoInput(const QString& name);
    bool SetAudioInput(int index);
    bool SetAudioInput(const QString& name);
    bool SetFileInput(const QString& fileName);
    // http and https. Servers may take their time: the windows live on meanwhile, and another input or the
    // end of the reader ends the wait. An MP4 film whose index comes last is fetched whole first, up to 2 GB,
    // from a server that can't begin in the middle.
    bool SetURLInput(const QString& url);
    // In units of 100 ns; 0: not known.
    int64_t Duration() const { return fDuration; }

    // Streams, by index or as the first of a type ("Video", "Audio"). Descriptions stay the reader's, and
    // hold until the next change of input or type.

    int StreamCount() const { return int(fStreams.size()); }
    QString GetStreamType(int streamIndex) const;
    int IndexOfFirstStream(const QString& streamType) const;
    int GetMediaTypesCount(int streamIndex) const;
    int GetMediaTypesCount(const QString& streamType) const;
    const TPXDictionary* GetMediaType(int streamIndex, int mediaTypeIndex) const;
    const TPXDictionary* GetMediaType(const QString& streamType, int mediaTypeIndex) const;
    const TPXDictionary* GetCurrentMediaType(int streamIndex) const;
    const TPXDictionary* GetCurrentMediaType(const QString& streamType) const;
    // At first the first stream of each type is selected.
    void SetSelectedStreams(int streamIndex, bool selected);
    void SetSelectedStreams(const QString& streamType, bool selected);
    // Pictures come in a subtype that `DecodeSample` knows.
    bool SelectMediaType(int streamIndex, int mediaTypeIndex);
    bool SelectMediaType(const QString& streamType, int mediaTypeIndex);
    // Size and rate, where given, must be those of one of the stream's own types.
    bool SetMediaTypeCustom(int streamIndex, const QString& jsonDescription);
    bool SetMediaTypeCustom(const QString& streamType, const QString& jsonDescription);
    bool SetMediaTypeVideo(int streamIndex, const QString& subType, int frameWidth = 0, int frameHeight = 0,
                           double frameRate = 0, const QString& videoLighting = {});
    bool SetMediaTypeVideo(const QString& subType, int frameWidth = 0, int frameHeight = 0,
                           double frameRate = 0, const QString& videoLighting = {});
    bool SetMediaTypeAudio(int streamIndex, const QString& subType);
    bool SetMediaTypeAudio(const QString& subType);
    // Once it has been asked for, every picture goes through it.
    TPXMediaFoundationVideoProcessor& VideoProcessor();

    // Capturing

    // From the beginning. False without a receiver, and for a device that is in use.
    //
    // A source that breaks off, such as a camera that is unplugged, sends a last pxmfnENDOFSTREAM, whose
    // sample has MF_SOURCE_READERF_ERROR, and `Capturing` is False then.
    bool StartCapture(bool enableVideoFormatRGB32 = false);
    // Whether it was capturing. No sample arrives afterwards.
    bool PauseCapture();
    void ResumeCapture();
    // Lets go of the device, so that other programs can use it.
    void StopCapture();
    bool Capturing() const;
    void SetPosition(int64_t position);
    // Empties the queue.
    void Flush();
    // The oldest of the queue; one without `Sample` when there is none.
    TPXMFReceivedSample GetNextSample();
    // At least 1.
    int SamplesBufferSize() const { return fSamplesBufferSize; }
    void SetSamplesBufferSize(int count) { fSamplesBufferSize = std::max(count, 1); }
    bool DiscardAudioSamples() const { return fDiscardAudioSamples; }
    void SetDiscardAudioSamples(bool discard) { fDiscardAudioSamples = discard; }

    // Receivers

    void PushNotifyReceiver(std::shared_ptr<IPXMediaFoundationReaderNotifyReceiver> notifyReceiver);
    void PopNotifyReceiver();
    void ClearNotifyReceivers();
    // Exchanges only the receiver that it made itself.
    void NotifyView(TControlNumber view) override;
    TPXMediaFoundationSourceReader* AsSourceReader() override { return this; }

private:
    struct TNativeType {
        TCameraFormat Format;
        TPXDictionary Description;
    };
    struct TReaderStream {
        TStreamKind Kind;
        std::vector<TNativeType> Types;
        bool Selected = false;
        bool Decoded = false;
        TPXMediaType Current;
        TPXDictionary Description;
    };
    using TReceiver = std::shared_ptr<IPXMediaFoundationReaderNotifyReceiver>;

    const TPXMFDeviceList& Devices(bool audio);
    void GiveUpOpening();
    void CloseInput();
    bool OpenInput(std::unique_ptr<IMediaSource> source);
    bool IsStream(int index) const { return index >= 0 && index < StreamCount(); }
    bool SetCurrentType(int streamIndex, const TCameraFormat& native, uint32_t subType);
    bool SetWantedType(int streamIndex, const TPXMediaType& wanted);
    void Select(int streamIndex, bool selected);

    // For whatever touches the source. Nobody waits for the network here: a read that does is broken off, and
    // made again.
    std::unique_lock<std::mutex> TakeSource();
    bool BeginReading();
    void Work();
    std::optional<TPXMFReceivedSample> ReadSample();
    bool WaitUntilDue(std::unique_lock<std::recursive_mutex>& lock);
    void Deliver(TPXMFReceivedSample sample);
    void Notify(TPXMediaFountationNotifyType type, const TPXMFReceivedSample& sample);

    bool fIsAvailable;
    TPXMFDeviceList fVideoInputs, fAudioInputs;
    int64_t fDuration = 0;
    bool fVideoFormatSupported = false;
    std::atomic<int> fSamplesBufferSize = 1;
    std::atomic<bool> fDiscardAudioSamples = true;

    // Guards what follows it. Who needs both locks takes this one first.
    mutable std::recursive_mutex fLock;
    std::shared_ptr<std::atomic<bool>> fIsGivenUp; // the address that is being opened
    std::condition_variable_any fWake;
    std::vector<TReceiver> fNotifyReceivers;
    TReceiver fViewReceiver;
    TControlNumber fView = 0;
    std::unique_ptr<TPXMediaFoundationVideoProcessor> fVideoProcessor;
    std::deque<TPXMFReceivedSample> fReceivedSamples;
    std::optional<TPXMFReceivedSample> fNotYetDue;
    std::optional<TMediaTime> fFirstTimeStamp; // the system's time at the stream's time 0
    std::set<uint32_t> fInitializedStreams;
    bool fAsynchronous = false;
    bool fCapturing = false;
    bool fReading = false; // until the end or an error
    bool fQuit = false;
    // What the thread does before it reads on: the streams that it selects, and where it goes.
    std::map<int, bool> fSelections;
    std::optional<TMediaTime> fSeekTarget;
    bool fInterrupted = false; // the read that the thread is making

    // Held while the source is read. What follows it is changed under both locks.
    std::mutex fSourceLock; // taken by `TakeSource`
    std::unique_ptr<IMediaSource> fSource;
    TCamera* fCamera = nullptr; // the source, when it is one
    std::vector<TReaderStream> fStreams;
    uint64_t fSeekNumber = 0; // what was read under an older one is dropped

    std::thread fThread;
};

}
