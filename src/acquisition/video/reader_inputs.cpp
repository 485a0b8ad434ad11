// The inputs of a source reader, their streams, and the type in which each is delivered.
#include <cmath>
#include <future>

#include <QCoreApplication>

#include "acquisition/pxmmf.h"
#include "foundation/definitions/errors.h"
#include "platform/controls/messages.h"
#include "platform/video/film_files.h"
#include "platform/video/live_sources.h"

namespace pixolan {

void TPXMFDeviceList::Populate(bool audio) {
    Clear();
    // Without a video engine the list stays unpopulated, so Devices tries again at the next call.
    fPopulated = VideoEngineOpt() != nullptr;
    if (fPopulated)
        fDevices = audio ? ListMicrophones() : ListCameras();
    // The names have the same order as the devices, so an index found among the names is valid for
    // GetDevice.
    for (const TDeviceName& device : fDevices)
        fNames += device.Name;
}

void TPXMFDeviceList::Clear() {
    fDevices.clear();
    fNames.clear();
}

const TDeviceName& TPXMFDeviceList::GetDevice(int index) const {
    // This also catches the -1 that IndexOfName gives for an unknown name, so choosing an input by
    // such a name throws.
    if (index < 0 || index >= GetCount())
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return fDevices[size_t(index)];
}

// Inputs

static int IndexOfName(const QStringList& names, const QString& name) {
    for (int i = 0; i < names.size(); ++i)
        if (names[i].compare(name, Qt::CaseInsensitive) == 0)
            return i;
    return -1;
}

// The lists are filled at first use and then kept, so a device that is plugged in later doesn't
// appear until the list is populated again.
const TPXMFDeviceList& TPXMediaFoundationSourceReader::Devices(bool audio) {
    TPXMFDeviceList& list = audio ? fAudioInputs : fVideoInputs;
    if (!list.Populated())
        list.Populate(audio);
    return list;
}

const QStringList& TPXMediaFoundationSourceReader::VideoInputs() {
    return Devices(false).GetNames();
}

const QStringList& TPXMediaFoundationSourceReader::AudioInputs() {
    return Devices(true).GetNames();
}

bool TPXMediaFoundationSourceReader::SetVideoInput(int index) {
    if (!fIsAvailable)
        return false;
    // The device is looked up before the old input is closed, so an index out of range throws and
    // leaves that input open.
    const QString path = Devices(false).GetDevice(index).Path;
    CloseInput();
    return OpenInput(TCamera::Open(path));
}

bool TPXMediaFoundationSourceReader::SetVideoInput(const QString& name) {
    return SetVideoInput(IndexOfName(VideoInputs(), name));
}

bool TPXMediaFoundationSourceReader::SetAudioInput(int index) {
    if (!fIsAvailable)
        return false;
    const QString path = Devices(true).GetDevice(index).Path;
    CloseInput();
    // The microphone is created only after CloseInput has released the former input, which may be
    // the same device.
    return OpenInput(std::make_unique<TMicrophone>(path));
}

bool TPXMediaFoundationSourceReader::SetAudioInput(const QString& name) {
    return SetAudioInput(IndexOfName(AudioInputs(), name));
}

bool TPXMediaFoundationSourceReader::SetFileInput(const QString& fileName) {
    // The former input is gone even if the new file can't be opened.
    CloseInput();
    return OpenInput(OpenFilmFile(fileName));
}

bool TPXMediaFoundationSourceReader::SetURLInput(const QString& url) {
    using namespace std::chrono_literals;
    CloseInput();
    if (!fIsAvailable)
        return false;
    // The flag is shared by this method, the opening thread and the reader, so it remains valid if
    // the reader is destroyed meanwhile.
    const auto isGivenUp = std::make_shared<std::atomic<bool>>(false);
    {
        const std::lock_guard lock(fLock);
        fIsGivenUp = isGivenUp;
    }
    // The lambda copies the address and the flag and uses nothing of the reader, which may be gone
    // before the opening ends.
    std::future<std::unique_ptr<IFilm>> film =
        std::async(std::launch::async, [=] { return Engine<IVideoEngine>().OpenURL(url, *isGivenUp); });
    // The GUI thread handles events every 20 milliseconds to keep the program responsive. Such an
    // event may close the input or choose another, which sets the flag through GiveUpOpening.
    while (film.wait_for(20ms) != std::future_status::ready)
        if (IsGuiThread())
            QCoreApplication::processEvents();
    // An event that was handled meanwhile may have destroyed the reader.
    std::unique_ptr<IFilm> opened = film.get();
    // The local flag is tested first, so that no member is touched once the opening has been given
    // up.
    return !*isGivenUp && OpenInput(std::move(opened));
}

// Called with fLock held. The exchange forgets the flag, so a later call can't affect an opening
// that has already been given up.
void TPXMediaFoundationSourceReader::GiveUpOpening() {
    if (const auto isGivenUp = std::exchange(fIsGivenUp, nullptr))
        *isGivenUp = true;
}

void TPXMediaFoundationSourceReader::CloseInput() {
    const std::lock_guard lock(fLock);
    GiveUpOpening();
    PauseCapture();
    Flush();
    // Ends a read in progress, so that the lock below is soon free. TakeSource is not needed, as
    // this source will never read on.
    if (fSource)
        fSource->Interrupt();
    const std::lock_guard sourceLock(fSourceLock);
    // The thread may still hold a sample of the closed source; the changed number makes Work drop
    // it.
    ++fSeekNumber;
    fNotYetDue.reset();
    fSeekTarget.reset();
    fSelections.clear();
    // fCamera points into the object owned by fSource and must not outlive it.
    fCamera = nullptr;
    fSource.reset();
    fStreams.clear();
    fDuration = 0;
    fVideoFormatSupported = false;
}

// Expects that CloseInput has emptied fStreams, since the index of a stream here must equal its
// index in the source. A null source leaves the reader closed.
bool TPXMediaFoundationSourceReader::OpenInput(std::unique_ptr<IMediaSource> source) {
    if (!source)
        return false;
    const std::lock_guard lock(fLock);
    const std::lock_guard sourceLock(fSourceLock);
    fSource = std::move(source);
    fCamera = dynamic_cast<TCamera*>(fSource.get());
    // The mode is settled here for as long as the input is open. With receivers the thread reads
    // and notifies them; without any, GetNextSample reads directly.
    fAsynchronous = !fNotifyReceivers.empty();
    fDuration = fSource->Duration();
    // The copy keeps the loop independent of whatever the Use calls in SetCurrentType do to the
    // source's own list.
    for (const TMediaStream& stream : std::vector(fSource->Streams())) {
        const int index = StreamCount();
        const TCameraFormat current = fCamera ? fCamera->Format() : TCameraFormat{stream.Format};
        std::vector<TCameraFormat> formats =
            fCamera ? fCamera->Device().Formats() : std::vector<TCameraFormat>();
        // Films, and cameras that list no formats, get their current format as the only type. Each
        // stream therefore has at least one type, on which GetStreamType relies.
        if (formats.empty())
            formats = {current};
        fStreams.emplace_back().Kind = stream.Kind;
        // The first stream of each kind is selected. Of one picture stream and two sound streams,
        // the second sound stream is skipped.
        fStreams.back().Selected = fSource->FirstStream(stream.Kind) == index;
        for (const TCameraFormat& format : formats)
            fStreams.back().Types.push_back(
                {format, DescribeMediaType(MediaTypeOfStream(stream.Kind, format))});
        // Comes last because it reads the kind and the selection set above.
        SetCurrentType(index, current, current.Coding);
    }
    return true;
}

// Streams

QString TPXMediaFoundationSourceReader::GetStreamType(int streamIndex) const {
    // The major type is the same for all types of a stream, so the first one is enough.
    const TPXDictionary* type = GetMediaType(streamIndex, 0);
    return type ? type->GetString("MajorType") : QString();
}

int TPXMediaFoundationSourceReader::IndexOfFirstStream(const QString& streamType) const {
    for (int i = 0; i < StreamCount(); ++i)
        if (GetStreamType(i).compare(streamType, Qt::CaseInsensitive) == 0)
            return i;
    // The methods that take a stream's name pass this -1 on to those that take an index, where it
    // is refused as no stream.
    return -1;
}

int TPXMediaFoundationSourceReader::GetMediaTypesCount(int streamIndex) const {
    return IsStream(streamIndex) ? int(fStreams[size_t(streamIndex)].Types.size()) : 0;
}

int TPXMediaFoundationSourceReader::GetMediaTypesCount(const QString& streamType) const {
    return GetMediaTypesCount(IndexOfFirstStream(streamType));
}

const TPXDictionary* TPXMediaFoundationSourceReader::GetMediaType(int streamIndex, int mediaTypeIndex) const {
    // A wrong stream index is caught here as well, as its count of types is 0.
    if (mediaTypeIndex < 0 || mediaTypeIndex >= GetMediaTypesCount(streamIndex))
        return nullptr;
    // The pointer leads into fStreams and is invalid once the input is closed.
    return &fStreams[size_t(streamIndex)].Types[size_t(mediaTypeIndex)].Description;
}

const TPXDictionary* TPXMediaFoundationSourceReader::GetMediaType(const QString& streamType,
                                                                  int mediaTypeIndex) const {
    return GetMediaType(IndexOfFirstStream(streamType), mediaTypeIndex);
}

const TPXDictionary* TPXMediaFoundationSourceReader::GetCurrentMediaType(int streamIndex) const {
    // Describes the type in which samples are delivered, which differs from the native types if
    // the stream is decoded to another subtype.
    return IsStream(streamIndex) ? &fStreams[size_t(streamIndex)].Description : nullptr;
}

const TPXDictionary* TPXMediaFoundationSourceReader::GetCurrentMediaType(const QString& streamType) const {
    return GetCurrentMediaType(IndexOfFirstStream(streamType));
}

static TStreamUse UseOf(bool selected, bool decoded) {
    return !selected ? TStreamUse::Skipped : decoded ? TStreamUse::Decoded : TStreamUse::Coded;
}

void TPXMediaFoundationSourceReader::SetSelectedStreams(int streamIndex, bool selected) {
    if (!IsStream(streamIndex))
        return;
    const std::lock_guard lock(fLock);
    // A read that waits for the network is not interrupted: a film would end there if its server can't resume
    // in the middle.
    const std::unique_lock sourceLock(fSourceLock, std::try_to_lock);
    // The newest choice replaces one that is still waiting for the thread.
    fSelections.erase(streamIndex);
    if (sourceLock)
        Select(streamIndex, selected);
    else
        fSelections[streamIndex] = selected;
}

// Called with both locks held.
void TPXMediaFoundationSourceReader::Select(int streamIndex, bool selected) {
    TReaderStream& stream = fStreams[size_t(streamIndex)];
    // The selection is recorded only if the source accepts it, so Selected reflects what is really
    // read.
    if (fSource->Use(streamIndex, UseOf(selected, stream.Decoded)))
        stream.Selected = selected;
}

void TPXMediaFoundationSourceReader::SetSelectedStreams(const QString& streamType, bool selected) {
    SetSelectedStreams(IndexOfFirstStream(streamType), selected);
}

// Media types

// Called with both locks held. The stream's own subtype is passed on unchanged; others need a decoder.
bool TPXMediaFoundationSourceReader::SetCurrentType(int streamIndex, const TCameraFormat& native,
                                                    uint32_t subType) {
    TReaderStream& stream = fStreams[size_t(streamIndex)];
    // Sound counts as decoded if it is PCM, and pictures if their subtype has a known pixel
    // layout.
    const bool decoded =
        stream.Kind == TStreamKind::Sound ? subType == CodingPCM : LayoutOfSubType(subType).has_value();
    // Nothing can be encoded here, so a coded subtype is possible only if it is the stream's own.
    if (!decoded && subType != native.Coding)
        return false;
    // While the input is being opened, Current has no subtype yet and the camera already uses this
    // format, so it is not set again.
    if (fCamera && stream.Current.SubType && !fCamera->SetFormat(native))
        return false;
    // The fields of the stream change only after the source has agreed, so its description stays
    // valid after a refusal.
    if (!fSource->Use(streamIndex, UseOf(stream.Selected, decoded)))
        return false;
    TStreamFormat format = native;
    // A decoded sample keeps the size and rate of the native format, but it is no longer
    // compressed and the native bit rate doesn't apply.
    if (subType != native.Coding) {
        format.Coding = subType;
        format.Compressed = false;
        format.BitRate = 0;
    }
    stream.Decoded = decoded;
    stream.Current = MediaTypeOfStream(stream.Kind, format);
    stream.Description = DescribeMediaType(stream.Current);
    return true;
}

bool TPXMediaFoundationSourceReader::SelectMediaType(int streamIndex, int mediaTypeIndex) {
    if (!GetMediaType(streamIndex, mediaTypeIndex))
        return false;
    const std::lock_guard lock(fLock);
    // A read in progress is interrupted, and Work repeats it with the new type.
    const std::unique_lock sourceLock = TakeSource();
    const TReaderStream& stream = fStreams[size_t(streamIndex)];
    // This reference into Types stays valid, since SetCurrentType changes only other fields of the
    // stream.
    const TCameraFormat& native = stream.Types[size_t(mediaTypeIndex)].Format;
    fVideoFormatSupported = false;
    if (stream.Kind != TStreamKind::Pictures)
        return SetCurrentType(streamIndex, native, native.Coding);
    // The native subtype is preferred if there is a decoder for it. Otherwise the source has to
    // convert the pictures to the first subtype in the list of decoders that it accepts.
    bool done = FindVideoSampleDecoder(SubTypeName(native.Coding)) &&
                SetCurrentType(streamIndex, native, native.Coding);
    for (const TPXMediaFoundationVideoSampleDecoder* decoder : VideoSampleDecoders())
        done = done || SetCurrentType(streamIndex, native, SubTypeOfName(decoder->GetSubType()));
    // Remembers whether the samples can be decoded; StartCapture asks for RGB32 by itself if they
    // can't and a video processor is available.
    return fVideoFormatSupported = done;
}

bool TPXMediaFoundationSourceReader::SelectMediaType(const QString& streamType, int mediaTypeIndex) {
    return SelectMediaType(IndexOfFirstStream(streamType), mediaTypeIndex);
}

// A property that is not given takes the native value and so always matches. Rates may differ by
// less than 0.01: 29.97 fits 30000/1001, but not 30. Sound is accepted with 16 bits only.
static bool Fits(const TCameraFormat& native, const TPXMediaType& wanted) {
    return wanted.FrameSize.value_or(native.Size) == native.Size &&
           std::abs(wanted.FrameRate.value_or(native.FrameRate).Value() - native.FrameRate.Value()) < 0.01 &&
           wanted.AudioSamplesPerSecond.value_or(native.Sound.Rate) == uint32_t(native.Sound.Rate) &&
           wanted.AudioNumChannels.value_or(native.Sound.Channels) == uint32_t(native.Sound.Channels) &&
           wanted.AudioBitsPerSample.value_or(16) == 16;
}

// Tries the types that need no conversion first, and among equals the device's current type before the
// others.
bool TPXMediaFoundationSourceReader::SetWantedType(int streamIndex, const TPXMediaType& wanted) {
    const std::unique_lock sourceLock = TakeSource();
    std::vector<TCameraFormat> natives;
    // The camera's current format is listed again among the types below, which at worst repeats a
    // failed attempt.
    if (fCamera)
        natives.push_back(fCamera->Format());
    for (const TNativeType& type : fStreams[size_t(streamIndex)].Types)
        natives.push_back(type.Format);
    // The stable order keeps the current type in front within its group. If the codings are A, B,
    // A and B is wanted, they are tried as B, A, A. Without a wanted subtype the order doesn't
    // change.
    std::stable_partition(natives.begin(), natives.end(),
                          [&](const TCameraFormat& native) { return native.Coding == wanted.SubType; });
    // Stops at the first type that fits and is accepted, so later ones don't alter the camera
    // again.
    return std::ranges::any_of(natives, [&](const TCameraFormat& native) {
        return Fits(native, wanted) &&
               SetCurrentType(streamIndex, native, wanted.SubType.value_or(native.Coding));
    });
}

bool TPXMediaFoundationSourceReader::SetMediaTypeCustom(int streamIndex, const QString& jsonDescription) {
    const std::lock_guard lock(fLock);
    fVideoFormatSupported = false;
    TPXDictionary description;
    // The conditions are tested in this order, so a wrong index or unreadable JSON leaves the
    // current type as it is.
    return IsStream(streamIndex) && description.Parse(jsonDescription) &&
           SetWantedType(streamIndex, BuildMediaType(description));
}

bool TPXMediaFoundationSourceReader::SetMediaTypeCustom(const QString& streamType,
                                                        const QString& jsonDescription) {
    return SetMediaTypeCustom(IndexOfFirstStream(streamType), jsonDescription);
}

bool TPXMediaFoundationSourceReader::SetMediaTypeVideo(int streamIndex, const QString& subType,
                                                       int frameWidth, int frameHeight, double frameRate,
                                                       const QString& videoLighting) {
    const bool decodable = IsDecodableSubType(subType);
    TPXDictionary description;
    // Known subtypes are written in upper case, so the caller may use any case for them. Other
    // names are passed on unchanged.
    description.Insert("SubType", decodable ? subType.toUpper() : subType);
    // A width, height or rate of 0 is left out of the description, and Fits then accepts any value
    // for it.
    if (frameWidth != 0)
        description.Insert("FrameWidth", frameWidth);
    if (frameHeight != 0)
        description.Insert("FrameHeight", frameHeight);
    if (frameRate > 0)
        description.Insert("FrameRate", frameRate);
    if (!videoLighting.isEmpty())
        description.Insert("VideoLighting", videoLighting);
    const bool done = SetMediaTypeCustom(streamIndex, description.Dump(pxplJSON));
    // Set after the call, because SetMediaTypeCustom resets the flag.
    fVideoFormatSupported = done && decodable;
    return done;
}

bool TPXMediaFoundationSourceReader::SetMediaTypeVideo(const QString& subType, int frameWidth,
                                                       int frameHeight, double frameRate,
                                                       const QString& videoLighting) {
    return SetMediaTypeVideo(IndexOfFirstStream("Video"), subType, frameWidth, frameHeight, frameRate,
                             videoLighting);
}

bool TPXMediaFoundationSourceReader::SetMediaTypeAudio(int streamIndex, const QString& subType) {
    TPXDictionary description;
    // Only the subtype is given, so rate and channels are those of the first native type that can
    // be delivered in it.
    description.Insert("SubType", subType);
    return SetMediaTypeCustom(streamIndex, description.Dump(pxplJSON));
}

bool TPXMediaFoundationSourceReader::SetMediaTypeAudio(const QString& subType) {
    return SetMediaTypeAudio(IndexOfFirstStream("Audio"), subType);
}

TPXMediaFoundationVideoProcessor& TPXMediaFoundationSourceReader::VideoProcessor() {
    const std::lock_guard lock(fLock);
    // Created at the first request. From then on Deliver and GetNextSample pass their samples
    // through it, and StartCapture may switch the video to RGB32 for it.
    if (!fVideoProcessor) {
        fVideoProcessor = std::make_unique<TPXMediaFoundationVideoProcessor>();
        fVideoProcessor->LookAtDisplay();
    }
    return *fVideoProcessor;
}

}
