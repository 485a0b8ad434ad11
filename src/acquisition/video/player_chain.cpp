// Selecting devices and codecs, building the chain, running it.
#include "acquisition/pxds.h"
#include "foundation/definitions/errors.h"
#include "foundation/desktop/file_names.h"
#include "platform/video/film_files.h"
#include "platform/video/live_sources.h"
#include "platform/video/player.h"

namespace pixolan {

static QStringList NamesOf(const std::vector<TDeviceName>& devices) {
    QStringList names;
    for (const TDeviceName& device : devices)
        names += device.Name;
    return names;
}

static std::vector<TCodecName> EncodersOf(TStreamKind kind) {
    std::vector<TCodecName> found;
    if (IVideoEngine* engine = VideoEngineOpt())
        std::ranges::copy_if(engine->Encoders(), std::back_inserter(found),
                             [&](const TCodecName& codec) { return codec.Kind == kind; });
    return found;
}

static const QStringList& ListCodecs(QStringList& names, TStreamKind kind) {
    if (names.isEmpty())
        for (const TCodecName& codec : EncodersOf(kind))
            names += codec.Name;
    return names;
}

static void SelectCodec(uint32_t& selected, TStreamKind kind, int index) {
    if (index < 0)
        selected = 0;
    else if (const std::vector<TCodecName> codecs = EncodersOf(kind); size_t(index) < codecs.size())
        selected = codecs[size_t(index)].Coding;
}

TPXDirectShow::TPXDirectShow() = default;

TPXDirectShow::~TPXDirectShow() {
    Disconnect();
}

void TPXDirectShow::Refresh() {
    Disconnect();
    static_cast<TPXDirectShowSettings&>(*this) = {};
    for (QStringList* list :
         {&fVideoInputs, &fAudioInputs, &fVideoCodecs, &fAudioCodecs, &fVideoInputSources})
        list->clear();
    fVideoFormats.clear();
    fCurVideoInput.reset();
    fCurAudioInput.reset();
    fCurVideoCodec = fCurAudioCodec = 0;
    SetNotifyWindow(0, 0, 0);
    fAcceptNextFrame = true;
    fEndOfStream = false;
}

// Devices and codecs

const QStringList& TPXDirectShow::VideoInputs() {
    if (fVideoInputs.isEmpty() && VideoEngineOpt())
        fVideoInputs = NamesOf(ListCameras());
    return fVideoInputs;
}

const QStringList& TPXDirectShow::AudioInputs() {
    if (fAudioInputs.isEmpty())
        fAudioInputs = NamesOf(ListMicrophones());
    return fAudioInputs;
}

const QStringList& TPXDirectShow::VideoCodecs() {
    return ListCodecs(fVideoCodecs, TStreamKind::Pictures);
}

const QStringList& TPXDirectShow::AudioCodecs() {
    return ListCodecs(fAudioCodecs, TStreamKind::Sound);
}

std::optional<QString> TPXDirectShow::FindDevice(const std::vector<TDeviceName>& devices, const QString& name,
                                                 int instanceIndex) const {
    for (const TDeviceName& device : devices)
        if (device.Name == name && instanceIndex-- == 0)
            return device.Path;
    if (VerboseExceptions)
        throw EPXException("Unable to connect to: " + name);
    return std::nullopt;
}

void TPXDirectShow::SetVideoInput(int index, int instanceIndex, int width, int height,
                                  const QByteArray& format, int bitRate) {
    if (index >= 0 && index >= VideoInputs().size())
        return;
    const auto path =
        index < 0 ? std::nullopt : FindDevice(ListCameras(), fVideoInputs[index], instanceIndex);
    fCurVideoInput = path ? TCamera::Open(*path) : nullptr;
    if (fCurVideoInput && width != 0 && height != 0)
        ChooseCaptureFormat({width, height}, format, bitRate);
}

void TPXDirectShow::SetAudioInput(int index, int instanceIndex) {
    if (index < 0)
        fCurAudioInput.reset();
    else if (index < AudioInputs().size())
        fCurAudioInput = FindDevice(ListMicrophones(), fAudioInputs[index], instanceIndex);
}

void TPXDirectShow::SetVideoCodec(int index) {
    SelectCodec(fCurVideoCodec, TStreamKind::Pictures, index);
}

void TPXDirectShow::SetAudioCodec(int index) {
    SelectCodec(fCurAudioCodec, TStreamKind::Sound, index);
}

double TPXDirectShow::VideoCodecQuality() const {
    return fCodecQuality.value_or(0);
}

void TPXDirectShow::SetVideoCodecQuality(double quality) {
    if (!fCodecQuality || !(quality <= 1))
        return;
    fCodecQuality = quality;
    if (fRecorder)
        fPlayer->Interrupt([&] {
            fRecorder->Setup().Quality = quality;
            return false;
        });
}

// The chain

void TPXDirectShow::Connect() {
    Disconnect();
    fAcceptNextFrame = true;
    fTimeFormat = tfTime;
    fConnected = VideoEngineOpt() != nullptr;
    if (fConnected && !DVDInputPath.isEmpty())
        ConnectDisc();
    else if (fConnected)
        ConnectSources();
}

// Has the first stream of this kind decoded, and returns its format, or null if there is none.
static const TStreamFormat* UseFirst(IMediaSource* source, TStreamKind kind) {
    const int stream = source ? source->FirstStream(kind) : -1;
    return stream >= 0 && source->Use(stream, TStreamUse::Decoded) ? &source->Streams()[size_t(stream)].Format
                                                                   : nullptr;
}

void TPXDirectShow::ConnectSources() {
    const bool fromFile = !FileInput.isEmpty();
    if (fromFile) {
        fSource = OpenFilmFile(FileInput);
        fChainText += "Film: " + FileInput;
    } else if (fCurVideoInput) {
        fSource = fCurVideoInput;
        fCamera = fCurVideoInput.get();
        fChainText += "Camera: " + fCamera->Device().Name();
    }
    if (fCurAudioInput) {
        fMicrophone = std::make_unique<TMicrophone>(*fCurAudioInput);
        fChainText += "Microphone: " + *fCurAudioInput;
    }
    if (EnableSampleGrabber && fCurVideoCodec == 0)
        fGrabberFormat = SampleGrabberCapturePixelFormat;
    if (fCurVideoCodec != 0)
        fCodecQuality = -1;
    fHasRenderer = RenderVideo;
    ListCameraAbilities();

    if (const TStreamFormat* pictures = UseFirst(fSource.get(), TStreamKind::Pictures))
        fPictureFormat = *pictures;
    const bool needsSound = RenderAudio || (fCurAudioCodec != 0 && !FileOutput.isEmpty());
    const TStreamFormat* sound = needsSound ? UseFirst(fSource.get(), TStreamKind::Sound) : nullptr;
    if (fSource ? !fPictureFormat && !sound : fromFile || !fMicrophone)
        return;
    if (fromFile)
        fFilmDuration = fPictureFormat || !fGrabberFormat ? fSource->Duration() : 0;
    fRecorder = MakeRecorder(sound);
    StartPlayer(RenderAudio && (sound || !fSource));
}

std::unique_ptr<TRecorder> TPXDirectShow::MakeRecorder(const TStreamFormat* filmSound) {
    const QString extension = GetFileExtLower(FileOutput, true);
    if (extension != ".avi" && extension != ".asf")
        return nullptr;
    TRecordingSetup setup{
        .IsASF = extension == ".asf", .PictureCoding = fCurVideoCodec, .SoundCoding = fCurAudioCodec};
    if (fPictureFormat) {
        setup.Size = fPictureFormat->Size;
        setup.FrameRate = fPictureFormat->FrameRate.IsPositive() ? fPictureFormat->FrameRate : TRatio{25, 1};
    }
    if (fMicrophone)
        setup.Sound = fMicrophone->Streams().front().Format.Sound;
    else if (filmSound && fCurAudioCodec != 0)
        setup.Sound = filmSound->Sound;
    fChainText += "Recorder: " + FileOutput;
    return std::make_unique<TRecorder>(FileOutput, setup);
}

bool TPXDirectShow::HasClock() const {
    const bool present[] = {true,       false, true, fCamera != nullptr, fHasRenderer, fMicrophone != nullptr,
                            RenderAudio};
    return ReferenceClock < std::size(present) && present[ReferenceClock];
}

void TPXDirectShow::StartPlayer(bool playSound) {
    if (fGrabberFormat)
        fChainText += "Sample grabber: " + MediaSubtypeName(*fGrabberFormat);
    if (fHasRenderer)
        fChainText += "Video renderer";
    if (playSound)
        fChainText += "Loudspeaker";
    fPlayer = std::make_unique<TPlayer>(TPlayerSetup{.Source = fSource.get(),
                                                     .Microphone = fMicrophone.get(),
                                                     .Recorder = fRecorder.get(),
                                                     .PlaySound = playSound,
                                                     .Paced = HasClock(),
                                                     .TellPicture = [this] { AnnouncePicture(); },
                                                     .TellEnd = [this] { AddEvent(EC_COMPLETE); },
                                                     .TellError = [this] { AddEvent(EC_ERRORABORT); }});
}

bool TPXDirectShow::Disconnect() {
    fPlayer.reset();
    const bool recorded = !fRecorder || std::exchange(fRecorder, {})->Finish();
    if (IsRendering())
        AskForRepaint();
    fState = gsStopped;
    fConnected = fHasRenderer = false;
    fSource.reset();
    fCamera = nullptr;
    fDisc = nullptr;
    fMicrophone.reset();
    fPictureFormat.reset();
    fFilmDuration.reset();
    fGrabberFormat.reset();
    fCodecQuality.reset();
    fChainText.clear();
    fRenderSource = fRenderDest = {};
    fRendered.reset();
    fRenderedImage = {};
    fEvents.clear();
    return recorded;
}

TPXDSRunResult TPXDirectShow::Run() {
    fEndOfStream = false;
    if (!fPlayer)
        return pxdsError;
    const TStartResult result = fPlayer->Run();
    if (result == TStartResult::Started)
        fState = gsRunning;
    else if (fState == gsRunning)
        fState = gsPaused;
    AskForRepaint();
    return result == TStartResult::Started ? pxdsSuccess
           : result == TStartResult::Busy  ? pxdsBusy
                                           : pxdsError;
}

void TPXDirectShow::Pause() {
    if (!fPlayer)
        return;
    fPlayer->Pause();
    fState = gsPaused;
    AskForRepaint();
}

void TPXDirectShow::Stop() {
    Pause();
    fState = gsStopped;
}

void TPXDirectShow::SaveGraph(const QString& fileName) const {
    if (!fConnected)
        return;
    TFileReplacement file(fileName);
    file.Stream().WriteBytes((fChainText.join('\n') + '\n').toUtf8());
    file.Commit();
}

// Notices

void TPXDirectShow::SetNotifyWindow(TControlNumber window, uint32_t newFrameMessage, uint32_t eventMessage) {
    fNewFrameMessage = newFrameMessage;
    fEventMessage = eventMessage;
    fNotifyWindow = window;
    fRepaintPosted = false;
}

void TPXDirectShow::NotifyView(TControlNumber view) {
    if (view != fNotifyWindow)
        SetNotifyWindow(view, PXM_VIDEO_NEWFRAME, PXM_VIDEO_EVENT);
}

void TPXDirectShow::Post(uint32_t message) const {
    if (const TControlNumber window = fNotifyWindow)
        PostControlMessage(window, {message, 0, SenderNumber()});
}

void TPXDirectShow::AskForRepaint() {
    if (fHasRenderer && !fRepaintPosted.exchange(true))
        Post(PXM_VIDEO_REPAINT);
}

void TPXDirectShow::AnnouncePicture() {
    if (fGrabberFormat && fAcceptNextFrame)
        Post(fNewFrameMessage);
    AskForRepaint();
}

void TPXDirectShow::AddEvent(int code) {
    const std::lock_guard lock(fEventsLock);
    fEvents.push_back(code);
    Post(fEventMessage);
}

bool TPXDirectShow::GetEventCode(int& event) {
    const std::lock_guard lock(fEventsLock);
    if (fEvents.empty())
        return false;
    event = fEvents.front();
    fEvents.pop_front();
    return true;
}

}
