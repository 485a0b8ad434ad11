// The formats, settings and dialogs of a camera or a TV card.
#include "acquisition/pxds.h"
#include "acquisition/video/device_dialog.h"
#include "foundation/definitions/errors.h"
#include "platform/video/live_sources.h"
#include "platform/video/player.h"

namespace pixolan {

static int BitRateOf(const TCameraFormat& format) {
    return int(std::min<int64_t>(format.BitRate, INT32_MAX));
}

static bool IsCalled(const TCameraFormat& format, const QByteArray& name) {
    return MediaSubtypeName(format.Coding) == MediaSubtypeName(MediaSubtypeOfName(name));
}

static bool CanHave(const TCameraFormat& format, TSize size) {
    return size.Width >= format.MinSize.Width && size.Width <= format.MaxSize.Width &&
           size.Height >= format.MinSize.Height && size.Height <= format.MaxSize.Height;
}

void TPXDirectShow::ChooseCaptureFormat(TSize size, const QByteArray& format, int bitRate) {
    std::optional<TCameraFormat> best;
    for (const TCameraFormat& offer : fCurVideoInput->Device().Formats())
        if (CanHave(offer, size) && (format.isEmpty() || IsCalled(offer, format)) &&
            (bitRate != 0 ? bitRate == BitRateOf(offer) : offer.BitRate > (best ? best->BitRate : 0)))
            best = offer;
    if (!best)
        return;
    best->Size = size;
    fCurVideoInput->SetFormat(*best);
}

void TPXDirectShow::ListCameraAbilities() {
    fVideoFormats.clear();
    fVideoInputSources.clear();
    if (!fCamera)
        return;
    TCameraDevice& device = fCamera->Device();
    const QByteArray standards = TVStandardNames(device.Standards());
    for (const TCameraFormat& offer : device.Formats())
        fVideoFormats.push_back({MediaSubtypeName(offer.Coding), BitRateOf(offer), standards,
                                 offer.MinSize.Width, offer.MinSize.Height, offer.MaxSize.Width,
                                 offer.MaxSize.Height, offer.SizeStep.Width, offer.SizeStep.Height,
                                 offer.Size.Width, offer.Size.Height});
    fVideoInputSources = device.Inputs();
    if (device.HasTuner())
        device.Unmute();
}

const TPXVideoFormat& TPXDirectShow::GetVideoFormats(int index) const {
    if (index < 0 || index >= VideoFormatsCount())
        throw EPXException(FormatPXError(pxerIndexOutOfBounds, index));
    return fVideoFormats[size_t(index)];
}

// Pauses the device, as it refuses another format, input or standard while it is streaming.
void TPXDirectShow::ChangeCamera(const std::function<void(TCameraDevice&)>& change) {
    if (!fCamera || !fPlayer)
        return;
    fPlayer->Pause();
    change(fCamera->Device());
    if (fState == gsRunning && fPlayer->Run() != TStartResult::Started) {
        fState = gsPaused;
        AddEvent(EC_ERRORABORT);
    }
    fPlayer->Interrupt([this] {
        fPictureFormat = fCamera->Format();
        return false;
    });
}

void TPXDirectShow::SetCurrentVideoFormat(int width, int height, const QByteArray& format) {
    ChangeCamera([&](TCameraDevice& device) {
        const TCameraFormat current = fCamera->Format();
        const TSize size = width != 0 && height != 0 ? TSize{width, height} : current.Size;
        for (TCameraFormat offer : device.Formats())
            if (CanHave(offer, size) &&
                (format.isEmpty() ? offer.Coding == current.Coding : IsCalled(offer, format))) {
                offer.Size = size;
                fCamera->SetFormat(offer);
                return;
            }
    });
}

void TPXDirectShow::GetCurrentVideoFormat(int& width, int& height, QByteArray& format) const {
    if (!fPictureFormat || !(fCamera || fGrabberFormat))
        return;
    width = fPictureFormat->Size.Width;
    height = fPictureFormat->Size.Height;
    if (fCamera)
        format = MediaSubtypeName(fPictureFormat->Coding);
}

// TV

TPXTVStandards TPXDirectShow::GetSupportedTVStandards() {
    return TVStandardsOf(fCamera ? fCamera->Device().Standards() : 0);
}

void TPXDirectShow::SetTVStandard(TPXTVStandard standard) {
    if (GetSupportedTVStandards().Has(standard))
        ChangeCamera([&](TCameraDevice& device) { device.SetStandard(TVStandardBit(standard)); });
}

// Drivers that support this have a switch for it among their controls.
void TPXDirectShow::SetVCRHorizontalLocking(bool locking) {
    if (fCamera)
        for (const TCameraControl& control : fCamera->Device().Controls())
            if (control.Kind == TCameraControl::Switch && control.Name.contains("VCR", Qt::CaseInsensitive))
                fCamera->Device().SetControl(control.Id, locking);
}

int TPXDirectShow::VideoInputSource() {
    return fCamera ? fCamera->Device().Input() : 0;
}

void TPXDirectShow::SetVideoInputSource(int index) {
    if (index >= 0 && index < fVideoInputSources.size())
        ChangeCamera([&](TCameraDevice& device) { device.SetInput(index); });
}

int TPXDirectShow::TunerChannel() {
    return fCamera ? ChannelOfFrequency(fCamera->Device().Frequency(), fCamera->Device().Standard()) : 0;
}

void TPXDirectShow::SetTunerChannel(int channel) {
    if (const int64_t hertz = fCamera ? FrequencyOfChannel(channel, fCamera->Device().Standard()) : 0)
        fCamera->Device().SetFrequency(hertz);
}

bool TPXDirectShow::TunerFindSignal() {
    return fCamera && fCamera->Device().HasSignal();
}

// Dialogs

bool TPXDirectShow::ShowPropertyPages(TPXPropertyPages pages, TPXPropertyPagesType type, bool checkOnly) {
    if (!fConnected)
        Connect();
    std::vector<TCameraControl> controls;
    std::function<void(uint32_t, int)> apply;
    auto choice = [&](const QString& name, const QStringList& items, int current) {
        controls.push_back({0, TCameraControl::Choice, name, 0, int(items.size()) - 1, 1, current});
        for (int i = 0; i < items.size(); ++i)
            controls.back().Choices.emplace_back(i, items[i]);
    };
    if (pages == pxpVideoInput && type == pxtFilter && fCamera) {
        controls = fCamera->Device().Controls();
        apply = [this](uint32_t id, int value) {
            if (fCamera)
                fCamera->Device().SetControl(id, value);
        };
    } else if (pages == pxpVideoInput && type == pxtOutput && fCamera && fPictureFormat &&
               !fVideoFormats.empty()) {
        const std::vector<TCameraFormat> offers = fCamera->Device().Formats();
        QStringList names;
        int current = -1;
        for (const TCameraFormat& offer : offers) {
            if (offer.Coding == fPictureFormat->Coding && offer.Size == fPictureFormat->Size &&
                (current < 0 || offer.FrameRate.Period() == fPictureFormat->FrameRate.Period()))
                current = int(names.size());
            names += QStringLiteral("%1 x %2, %3 fps %4")
                         .arg(offer.Size.Width)
                         .arg(offer.Size.Height)
                         .arg(offer.FrameRate.Value(), 0, 'g', 4)
                         .arg(MediaSubtypeName(offer.Coding));
        }
        choice("Format", names, current);
        apply = [this, offers](uint32_t, int index) {
            ChangeCamera([&](TCameraDevice&) { fCamera->SetFormat(offers[size_t(index)]); });
        };
    } else if (pages == pxpVideoInputSource && type == pxtFilter && fCamera &&
               !fVideoInputSources.isEmpty()) {
        choice("Input", fVideoInputSources, VideoInputSource());
        apply = [this](uint32_t, int index) { SetVideoInputSource(index); };
    } else if (pages == pxpTuner && type == pxtFilter && fCamera && fCamera->Device().HasTuner()) {
        controls.push_back({0, TCameraControl::Number, "Channel", 2, 69, 1, TunerChannel()});
        apply = [this](uint32_t, int channel) { SetTunerChannel(channel); };
    } else if (pages == pxpVideoCodec && type == pxtFilter && fCodecQuality) {
        controls.push_back({0, TCameraControl::Number, "Quality", 0, 100, 1,
                            *fCodecQuality < 0 ? 97 : int(*fCodecQuality * 100)});
        apply = [this](uint32_t, int percent) { SetVideoCodecQuality(percent / 100.0); };
    }
    if (!controls.empty() && !checkOnly)
        ExecuteDeviceDialog(fCamera ? fCamera->Device().Name() : QString(), controls, apply);
    return !controls.empty();
}

}
