// Shows, grabs and records a camera, a film or a disc.
//
//   OpenPicture(view, {name}); // shows the first picture, which the film then replaces
//   TPXDirectShow& player = view.IO().DShowParams();
//   player.FileInput = name; // for a webcam instead: player.SetVideoInput(0);
//   player.RenderVideo = true;
//   player.Connect(); // if `FileOutput` names a file, records until `Disconnect`
//   player.Run(); // after the end of a film, plays it once more
//
// Members by subject, with their source files in video/:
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
// Both mean the same output, as a camera has only one.
enum TPXDSCapturemode : uint8_t { pxdscCapture, pxdscPreview };
// The clock that sets the pace. All devices follow the system clock. Without a clock, or with the clock of a
// device that is not in the chain, a film runs as fast as it can be read.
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

// Changes take effect with the next `Connect`.
struct TPXDirectShowSettings {
    // The film to play. It takes precedence over a selected camera.
    QString FileInput;
    // The file to record, ".avi" or ".asf"; any other extension records nothing. An older file of that name
    // is replaced in `Disconnect`, but kept if nothing was recorded. A recording that was cut short by its
    // source or a full disk is saved beside the older file as "name (2).avi", and so is one whose name
    // another recording has taken in the meantime. If a camera's microphone is lost, the recording goes on
    // with silence.
    QString FileOutput;
    // The folder of a disc, or "default" for the first one that is mounted. It takes precedence over all
    // other inputs.
    QString DVDInputPath;
    // Keeps the newest picture for `GetSample`, unless a video codec is selected.
    bool EnableSampleGrabber = false;
    TPXMediaSubtype SampleGrabberCapturePixelFormat = MEDIASUBTYPE_RGB32;
    // Shows the video in place of the current layer's picture. First give the view a picture of the film's
    // size.
    bool RenderVideo = false;
    bool RenderAudio = false;
    TPXDSCapturemode CaptureMode = pxdscCapture;
    TPXReferenceClock ReferenceClock = rcDefault;
    // Has no effect here: it is for sound devices that follow a clock of their own.
    int ClockErrorTolerance = -1;
    // Whether selecting a missing device raises EPXException.
    bool VerboseExceptions = false;
};

// Only one thread may use an object. Methods that need a chain, or a part that the chain lacks, do nothing
// and return false or 0.
class TPXDirectShow : public IPXVideoPlayer, public TPXDirectShowSettings {
public:
    TPXDirectShow();
    ~TPXDirectShow() override;
    // Resets the object to its initial state.
    void Refresh();

    // Devices and codecs. Reading an empty list fills it.

    const QStringList& VideoInputs();
    const QStringList& AudioInputs();
    const QStringList& VideoCodecs();
    const QStringList& AudioCodecs();
    // A negative index selects no device. `instanceIndex` counts devices of the same name. If a size is
    // given, a format of that size is chosen, too: the one with this bit rate, or with the highest if
    // `bitRate` is 0.
    void SetVideoInput(int index, int instanceIndex = 0, int width = 0, int height = 0,
                       const QByteArray& format = {}, int bitRate = 0);
    void SetAudioInput(int index, int instanceIndex = 0);
    void SetVideoCodec(int index);
    void SetAudioCodec(int index);
    // From 0 to 1; -1 leaves it to the codec. Changes have no effect after the first picture has been
    // recorded.
    double VideoCodecQuality() const;
    void SetVideoCodecQuality(double quality);

    // The chain

    // Fails only if the video engine is missing. If a source is missing, `Run` fails.
    void Connect();
    // Returns false if there was a recording whose file could not be created, got no pictures or was cut
    // short.
    bool Disconnect();
    bool Connected() const override { return fConnected; }
    TPXDSRunResult Run();
    void Pause();
    void Stop();
    TPXDirectShowState State() const { return fState; }
    // Writes a readable list of the parts of the chain.
    void SaveGraph(const QString& fileName) const;

    // Notifications. Their LParam is `SenderNumber`.

    TControlNumber NotifyWindow() const { return fNotifyWindow; }
    void SetNotifyWindow(TControlNumber window, uint32_t newFrameMessage, uint32_t eventMessage);
    void NotifyView(TControlNumber view) override;
    // Removes the oldest event, an EC_ code, from the queue.
    bool GetEventCode(int& event) override;
    // Whether new frames are announced.
    bool AcceptNextFrame() const { return fAcceptNextFrame; }
    void SetAcceptNextFrame(bool accept) override { fAcceptNextFrame = accept; }
    // Set by the owner, cleared by `Run`.
    bool EndOfStream() const { return fEndOfStream; }
    void SetEndOfStream(bool ended) override { fEndOfStream = ended; }

    // Frames

    // Copies the newest picture as px24RGB. Returns false if there is none. With `resample`, a picture from
    // the renderer (not one from the grabber) is scaled to the previous size of the bitmap.
    bool GetSample(TPXBitmap& destBitmap, bool resample = false);
    // Converts a frame in the grabber's format, last row first. An empty buffer stands for the grabber's
    // newest frame. A buffer that is too short changes nothing.
    bool BufferToTPXBitmap(std::span<const uint8_t> buffer, TPXBitmap& destBitmap);

    // Time. `Duration` and `Position` are in units of 100 ns (tfTime) or in frames (tfFrame). Other formats
    // are ignored, and `Connect` returns to tfTime.

    TPXTimeFormat TimeFormat() const { return fPlayer ? fTimeFormat : tfNone; }
    void SetTimeFormat(TPXTimeFormat format);
    int64_t ConvertTimeFormat(int64_t source, TPXTimeFormat sourceFormat, TPXTimeFormat targetFormat) const;
    int64_t Duration() const;
    int64_t Position() const;
    // Returns when the nearest picture is ready.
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

    // The camera. `Connect` fills the lists of formats and inputs, which outlast `Disconnect`.

    int VideoFormatsCount() const { return int(fVideoFormats.size()); }
    const TPXVideoFormat& GetVideoFormats(int index) const;
    // A size of 0 or an empty format keeps the current one.
    void SetCurrentVideoFormat(int width, int height, const QByteArray& format);
    // Leaves unknown values unchanged. For a film, the format is unknown.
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
    // Connects first if necessary. Returns false if there is no such dialog.
    bool ShowPropertyPages(TPXPropertyPages pages, TPXPropertyPagesType type, bool checkOnly = false);

    // Discs. Titles and chapters count from 1.

    // The point is in pixels of the window.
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
    TCamera* fCamera = nullptr; // `fSource` if that is a camera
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
