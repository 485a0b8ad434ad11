// Delivers the samples of a camera, a microphone, a film or a URL, one by one.
//
// Members by subject, with their source files in video/:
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

// The cameras or microphones that `Populate` has found.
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

    // Called on the reader's thread with its lock held, so it must not wait for another thread.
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

// If there is a receiver when the input is set, a thread reads the samples, those of a film at its own speed,
// and a queue holds the newest ones. Otherwise `GetNextSample` itself reads. If the video engine is missing,
// every method returns false, 0 or nothing.
class TPXMediaFoundationSourceReader : public TPXVideoSender {
public:
    TPXMediaFoundationSourceReader();
    ~TPXMediaFoundationSourceReader() override;

    bool IsAvailable() const { return fIsAvailable; }

    // Inputs. Each replaces the previous one. A device that is not in the list raises EPXException.

    const QStringList& VideoInputs();
    const QStringList& AudioInputs();
    bool SetVideoInput(int index);
    bool SetVideoInput(const QString& name);
    bool SetAudioInput(int index);
    bool SetAudioInput(const QString& name);
    bool SetFileInput(const QString& fileName);
    // Opens an http or https address. Events are handled while it waits for the server. Setting another input
    // or destroying the reader ends the wait. If an MP4 film has its index at the end and the server can't
    // send parts of a file, the whole film is fetched first, up to 2 GB.
    bool SetURLInput(const QString& url);
    // In units of 100 ns; 0 if unknown.
    int64_t Duration() const { return fDuration; }

    // Streams, given by index, or by type ("Video", "Audio") for the first of that type. The reader owns the
    // descriptions, which are valid until the input or the type changes.

    int StreamCount() const { return int(fStreams.size()); }
    QString GetStreamType(int streamIndex) const;
    int IndexOfFirstStream(const QString& streamType) const;
    int GetMediaTypesCount(int streamIndex) const;
    int GetMediaTypesCount(const QString& streamType) const;
    const TPXDictionary* GetMediaType(int streamIndex, int mediaTypeIndex) const;
    const TPXDictionary* GetMediaType(const QString& streamType, int mediaTypeIndex) const;
    const TPXDictionary* GetCurrentMediaType(int streamIndex) const;
    const TPXDictionary* GetCurrentMediaType(const QString& streamType) const;
    // Initially the first stream of each type is selected.
    void SetSelectedStreams(int streamIndex, bool selected);
    void SetSelectedStreams(const QString& streamType, bool selected);
    // Pictures are delivered in a subtype that `DecodeSample` supports.
    bool SelectMediaType(int streamIndex, int mediaTypeIndex);
    bool SelectMediaType(const QString& streamType, int mediaTypeIndex);
    // A size or rate that is given must match one of the stream's own types.
    bool SetMediaTypeCustom(int streamIndex, const QString& jsonDescription);
    bool SetMediaTypeCustom(const QString& streamType, const QString& jsonDescription);
    bool SetMediaTypeVideo(int streamIndex, const QString& subType, int frameWidth = 0, int frameHeight = 0,
                           double frameRate = 0, const QString& videoLighting = {});
    bool SetMediaTypeVideo(const QString& subType, int frameWidth = 0, int frameHeight = 0,
                           double frameRate = 0, const QString& videoLighting = {});
    bool SetMediaTypeAudio(int streamIndex, const QString& subType);
    bool SetMediaTypeAudio(const QString& subType);
    // After the first call, every picture passes through the processor.
    TPXMediaFoundationVideoProcessor& VideoProcessor();

    // Capturing

    // Starts from the beginning. Returns false if there is no receiver or the device is in use.
    //
    // If the source fails, for example because a camera is unplugged, a last pxmfnENDOFSTREAM is sent, whose
    // sample has MF_SOURCE_READERF_ERROR, and `Capturing` becomes false.
    bool StartCapture(bool enableVideoFormatRGB32 = false);
    // Returns whether it was capturing. No sample arrives after this call.
    bool PauseCapture();
    void ResumeCapture();
    // Releases the device, so that other programs can use it.
    void StopCapture();
    bool Capturing() const;
    void SetPosition(int64_t position);
    // Empties the queue.
    void Flush();
    // Takes the oldest sample from the queue. If there is none, `Sample` is empty in the result.
    TPXMFReceivedSample GetNextSample();
    // The length of the queue, at least 1.
    int SamplesBufferSize() const { return fSamplesBufferSize; }
    void SetSamplesBufferSize(int count) { fSamplesBufferSize = std::max(count, 1); }
    bool DiscardAudioSamples() const { return fDiscardAudioSamples; }
    void SetDiscardAudioSamples(bool discard) { fDiscardAudioSamples = discard; }

    // Receivers

    void PushNotifyReceiver(std::shared_ptr<IPXMediaFoundationReaderNotifyReceiver> notifyReceiver);
    void PopNotifyReceiver();
    void ClearNotifyReceivers();
    // Replaces only the receiver that an earlier call has created.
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

    // Locks the source. If a read is waiting for the network, it is interrupted, and repeated later.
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

    // Guards the members below. Code that needs both locks must take this one first.
    mutable std::recursive_mutex fLock;
    std::shared_ptr<std::atomic<bool>> fIsGivenUp; // abandons the address that is being opened
    std::condition_variable_any fWake;
    std::vector<TReceiver> fNotifyReceivers;
    TReceiver fViewReceiver;
    TControlNumber fView = 0;
    std::unique_ptr<TPXMediaFoundationVideoProcessor> fVideoProcessor;
    std::deque<TPXMFReceivedSample> fReceivedSamples;
    std::optional<TPXMFReceivedSample> fNotYetDue;
    std::optional<TMediaTime> fFirstTimeStamp; // system time at stream time 0
    std::set<uint32_t> fInitializedStreams;
    bool fAsynchronous = false;
    bool fCapturing = false;
    bool fReading = false; // the thread reads, until the end or an error
    bool fQuit = false;
    // Changes that the thread makes before its next read.
    std::map<int, bool> fSelections;
    std::optional<TMediaTime> fSeekTarget;
    bool fInterrupted = false; // whether the thread's current read was interrupted

    // Held while the source is read. The members below are only changed under both locks.
    std::mutex fSourceLock; // taken by `TakeSource`
    std::unique_ptr<IMediaSource> fSource;
    TCamera* fCamera = nullptr; // `fSource` if that is a camera
    std::vector<TReaderStream> fStreams;
    uint64_t fSeekNumber = 0; // samples read under an older number are dropped

    std::thread fThread;
};

}
