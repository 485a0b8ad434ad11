// Shows, grabs and records a camera, a film or a disc.
//
//   OpenPicture(view, {name}); // its first picture, whose place the film takes
//   TPXDirectShow& player = view.IO().DShowParams();
//   player.FileInput = name; // for a webcam instead: player.SetVideoInput(0);
//   player.RenderVideo = true;
//   player.Connect(); // records, too, where `FileOutput` names a file; until `Disconnect`
//   player.Run();
//
// By subject, and the file of each in video/:
//   devices and codecs, connecting, running     player_chain.cpp
//   frames, position, drawing                   player_frames.cpp
//   capture formats, inputs, TV, dialogs        player_camera.cpp
//   discs                                       player_disc.cpp
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include <QImage>
#include <QStringList>

#include "acquisition/video/video_formats.h"
#include "io/video/video_notices.h"
#include "platform/engines/sound_engine.h"

namespace pixolan {

class TCamera;
class TCameraDevice;
class TDiscNavigator;
class TMicrophone;
class TPlayer;
class TPXBitmap;
class TRecorder;

enum TPXDirectShowState : uint8_t { gsStopped, gsPaused, gsRunning };
enum TPXDSRunResult : uint8_t { pxdsSuccess, pxdsError, pxdsBusy };
// Cameras have one output here, which serves both.
enum TPXDSCapturemode : uint8_t { pxdscCapture, pxdscPreview };
// Devices follow the system clock. Without a clock, or with that of a device that is not in the chain, a film
// runs as fast as it can be read.
enum TPXReferenceClock : uint8_t {
    rcDefault,
    rcNone,
    rcSystemClock,
    rcVideoInput,
    rcVideoOutput,
    rcAudioInput,
    rcAudioOutput
};
enum TPXTimeFormat : uint8_t { tfNone, tfFrame, tfSample, tfField, tfByte, tfTime };
enum TPXPropertyPages : uint8_t {
    pxpVideoInput,
    pxpAudioInput,
    pxpVideoCodec,
    pxpAudioCodec,
    pxpVideoInputSource,
    pxpTuner
};
enum TPXPropertyPagesType : uint8_t { pxtFilter, pxtInput, pxtOutput };
enum TPXDVDMenu : uint8_t { pxdmTITLE, pxdmROOT, pxdmSUBPICTURE, pxdmAUDIO, pxdmANGLE, pxdmCHAPTER };

// They count from the next `Connect` on.
struct TPXDirectShowSettings {
    // A film; it goes before a selected camera.
    QString FileInput;
    // ".avi" or ".asf"; other names record nothing. An older file stays until `Disconnect`, and for good when
    // nothing was recorded. A recording that its source or a full disk has cut short is kept too, beside an
    // older file as "name (2).avi", and so is one whose place another recording has taken meanwhile. A camera
    // whose microphone is lost is recorded on, with silence.
    QString FileOutput;
    // A disc's folder, or "default" for the first that is mounted. It goes before all else.
    QString DVDInputPath;
    // Keeps the newest picture for `GetSample`, unless a video codec is selected.
    bool EnableSampleGrabber = false;
    TPXMediaSubtype SampleGrabberCapturePixelFormat = MEDIASUBTYPE_RGB32;
    // In the place of the current layer's picture: give the view one of the film's size first.
    bool RenderVideo = false;
    bool RenderAudio = false;
    TPXDSCapturemode CaptureMode = pxdscCapture;
    TPXReferenceClock ReferenceClock = rcDefault;
    // For sound devices that follow another clock by themselves; none does here.
    int ClockErrorTolerance = -1;
    // Selecting a device that is not there raises EPXException.
    bool VerboseExceptions = false;
};

// For one thread. What needs a chain, or a part that it lacks, does nothing and answers false or 0.
class TPXDirectShow : public IPXVideoPlayer, public TPXDirectShowSettings {
public:
    TPXDirectShow();
    ~TPXDirectShow() override;
    // Back to the state of a new object.
    void Refresh();

    // Devices and codecs. A list is filled when it is read while it is empty.

    const QStringList& VideoInputs();
    const QStringList& AudioInputs();
    const QStringList& VideoCodecs();
    const QStringList& AudioCodecs();
    // A negative index selects none. `instanceIndex` counts among devices of one name. With a size the format
    // is chosen too: of those that fit, the one with this bit rate, or for 0 with the highest.
    void SetVideoInput(int index, int instanceIndex = 0, int width = 0, int height = 0,
                       const QByteArray& format = {}, int bitRate = 0);
    void SetAudioInput(int index, int instanceIndex = 0);
    void SetVideoCodec(int index);
    void SetAudioCodec(int index);
    // 0 to 1; -1 is the codec's own. It counts until the first picture is recorded.
    double VideoCodecQuality() const;
    void SetVideoCodecQuality(double quality);

    // The chain

    // Connected afterwards unless the video engine is missing; a source that is missing fails in `Run`.
    void Connect();
    // False when the chain has a recorder whose file could not be made, got no pictures or was cut short.
    bool Disconnect();
    bool Connected() const override { return fConnected; }
    TPXDSRunResult Run();
    void Pause();
    void Stop();
    TPXDirectShowState State() const { return fState; }
    // As text for people.
    void SaveGraph(const QString& fileName) const;

    // Notices. Their LParam is `SenderNumber`.

    TControlNumber NotifyWindow() const { return fNotifyWindow; }
    void SetNotifyWindow(TControlNumber window, uint32_t newFrameMessage, uint32_t eventMessage);
    void NotifyView(TControlNumber view) override;
    // Takes the oldest event, an EC_ code.
    bool GetEventCode(int& event) override;
    // No frame is announced while this is false.
    bool AcceptNextFrame() const { return fAcceptNextFrame; }
    void SetAcceptNextFrame(bool accept) override { fAcceptNextFrame = accept; }
    // Set by the owner, cleared by `Run`.
    bool EndOfStream() const { return fEndOfStream; }
    void SetEndOfStream(bool ended) override { fEndOfStream = ended; }

    // Frames

    // The newest picture as px24RGB; false when there is none. With `resample` the renderer's, but not the
    // grabber's, is brought to the size that the bitmap had.
    bool GetSample(TPXBitmap& destBitmap, bool resample = false);
    // A frame in the grabber's format, last row first; empty: the grabber's own. One that is too short
    // changes nothing.
    bool BufferToTPXBitmap(std::span<const uint8_t> buffer, TPXBitmap& destBitmap);

    // Time. `Duration` and `Position` count in units of 100 ns (tfTime), or in frames (tfFrame) until the
    // next `Connect`. Setting any other format changes nothing.

    TPXTimeFormat TimeFormat() const { return fPlayer ? fTimeFormat : tfNone; }
    void SetTimeFormat(TPXTimeFormat format);
    int64_t ConvertTimeFormat(int64_t source, TPXTimeFormat sourceFormat, TPXTimeFormat targetFormat) const;
    int64_t Duration() const;
    int64_t Position() const;
    // The nearest picture is ready when it returns.
    void SetPosition(int64_t position);
    double Rate() const;
    void SetRate(double rate);
    bool Step(int frames);
    int64_t GetAverageTimePerFrame() const;

    // Drawing

    bool IsRendering() const override { return fHasRenderer && fState != gsStopped; }
    void AcceptRepaint() override { fRepaintPosted = false; }
    // `source` in pixels of the video, `dest` in those of the window.
    void SetVideoRenderRect(const TRect& source, const TRect& dest) override;
    void GetVideoRenderRect(TRect& source, TRect& dest) const;
    TSize GetVideoRenderNativeSize() const override;
    void RepaintVideo(TCanvas& canvas) override;

    // The camera. Both lists are filled by `Connect` and outlast `Disconnect`.

    int VideoFormatsCount() const { return int(fVideoFormats.size()); }
    const TPXVideoFormat& GetVideoFormats(int index) const;
    // Size 0 and an empty name keep what is.
    void SetCurrentVideoFormat(int width, int height, const QByteArray& format);
    // Leaves alone what it doesn't know; of a film that is the name.
    void GetCurrentVideoFormat(int& width, int& height, QByteArray& format) const;
    TPXTVStandards GetSupportedTVStandards();
    void SetTVStandard(TPXTVStandard standard);
    void SetVCRHorizontalLocking(bool locking);
    const QStringList& VideoInputSources() const { return fVideoInputSources; }
    int VideoInputSource();
    void SetVideoInputSource(int index);
    int TunerChannel();
    void SetTunerChannel(int channel);
    bool TunerFindSignal();
    // Connects first. False when there is no such dialog.
    bool ShowPropertyPages(TPXPropertyPages pages, TPXPropertyPagesType type, bool checkOnly = false);

    // Discs. Titles and chapters count from 1.

    // A point of the window.
    void DVDSelectAt(int x, int y);
    void DVDActivateButton();
    void DVDPlayAt(int title, int chapter);
    void DVDPlayAt(int title, int hours, int minutes, int seconds, int frames);
    void DVDPlayAdvanced(bool playForward, double speed);
    void DVDShowMenu(TPXDVDMenu menu);
    QByteArray DVDGetProperty(const QByteArray& prop, const QByteArray& subProp = {});

private:
    std::optional<QString> FindDevice(const std::vector<TDeviceName>& devices, const QString& name,
                                      int instanceIndex) const;
    void ChooseCaptureFormat(TSize size, const QByteArray& format, int bitRate);
    void ConnectSources();
    void ConnectDisc();
    void StartPlayer(bool playSound);
    std::unique_ptr<TRecorder> MakeRecorder(const TStreamFormat* filmSound);
    bool HasClock() const;
    void ListCameraAbilities();
    void ChangeCamera(const std::function<void(TCameraDevice&)>& change);
    void CommandDisc(const std::function<bool(TDiscNavigator&)>& command);

    void Post(uint32_t message) const;
    void AnnouncePicture();
    void AskForRepaint();
    void AddEvent(int code);
    TSize VideoSize() const;

    QStringList fVideoInputs, fAudioInputs, fVideoCodecs, fAudioCodecs;
    std::shared_ptr<TCamera> fCurVideoInput;
    std::optional<QString> fCurAudioInput;
    uint32_t fCurVideoCodec = 0;
    uint32_t fCurAudioCodec = 0;
    std::vector<TPXVideoFormat> fVideoFormats;
    QStringList fVideoInputSources;

    bool fConnected = false;
    TPXDirectShowState fState = gsStopped;
    std::shared_ptr<IMediaSource> fSource;
    TCamera* fCamera = nullptr; // the source, when it is one
    TDiscNavigator* fDisc = nullptr;
    std::unique_ptr<TMicrophone> fMicrophone;
    std::optional<TStreamFormat> fPictureFormat;
    std::optional<int64_t> fFilmDuration;
    TPXTimeFormat fTimeFormat = tfTime;
    std::optional<TPXMediaSubtype> fGrabberFormat;
    std::optional<double> fCodecQuality;
    bool fHasRenderer = false;
    QStringList fChainText;
    std::unique_ptr<TRecorder> fRecorder;
    std::unique_ptr<TPlayer> fPlayer;

    TRect fRenderSource, fRenderDest;
    TVideoPicture fRendered;
    QImage fRenderedImage;

    // Shared with the player's thread.
    std::atomic<TControlNumber> fNotifyWindow = 0;
    std::atomic<uint32_t> fNewFrameMessage = 0;
    std::atomic<uint32_t> fEventMessage = 0;
    std::atomic<bool> fAcceptNextFrame = true;
    std::atomic<bool> fRepaintPosted = false;
    std::mutex fEventsLock;
    std::deque<int> fEvents;

    bool fEndOfStream = false;
};

}
