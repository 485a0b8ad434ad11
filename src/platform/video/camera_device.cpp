/*
 * Finds V4L2 capture devices, describes and sets their formats, inputs, tuner and controls, and
 * delivers their pictures. System calls go through a TDeviceCalls object, which can be replaced.
 * For pictures, StartStreaming maps the driver's buffers and queues them, Capture takes one out,
 * shows it to the caller and queues it again, and StopStreaming gives them all back. The device
 * owns its handle and mappings, and its destructor releases both.
 */
#include "platform/video/camera_device.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>

#include <fcntl.h>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace pixolan {

namespace {

constexpr int MostDevices = 64;
// Some drivers never end their lists.
constexpr uint32_t MostEntries = 256;
// This is a wish: the driver writes the number it grants into the request, and StartStreaming goes
// by that.
constexpr uint32_t BufferCount = 4;
constexpr uint32_t Capturing = V4L2_BUF_TYPE_VIDEO_CAPTURE;

// Null stands for the calls of the system itself.
std::atomic<TDeviceCalls*> ReplacedCalls = nullptr;

struct TCoding {
    uint32_t Device;
    uint32_t Ours;
    int Bits; // per pixel; for compressed pictures after decoding
    bool Compressed = false;
};

// Several device codings may share one of ours, so a format also keeps its DeviceCoding, which
// SetFormat needs to ask for the right one.
constexpr TCoding Codings[] = {{V4L2_PIX_FMT_YUYV, FourCC("YUY2"), 16},
                               {V4L2_PIX_FMT_YUV420, FourCC("I420"), 12},
                               {V4L2_PIX_FMT_YVU420, FourCC("YV12"), 12},
                               {V4L2_PIX_FMT_NV12, FourCC("NV12"), 12},
                               {V4L2_PIX_FMT_YVU410, FourCC("YVU9"), 9},
                               {V4L2_PIX_FMT_GREY, FourCC("Y800"), 8},
                               {V4L2_PIX_FMT_BGR24, CodingRGB24, 24},
                               {V4L2_PIX_FMT_RGB24, FourCC("RGB3"), 24},
                               {V4L2_PIX_FMT_BGR32, CodingRGB32, 32},
                               {V4L2_PIX_FMT_XBGR32, CodingRGB32, 32},
                               {V4L2_PIX_FMT_RGB565, 23, 16},
                               {V4L2_PIX_FMT_RGB555, 24, 16},
                               {V4L2_PIX_FMT_MJPEG, FourCC("MJPG"), 16, true},
                               {V4L2_PIX_FMT_JPEG, FourCC("MJPG"), 16, true},
                               {V4L2_PIX_FMT_H264, FourCC("H264"), 12, true}};

TCameraFormat MakeFormat(uint32_t deviceCoding, TSize size) {
    const auto known = std::ranges::find(Codings, deviceCoding, &TCoding::Device);
    // An unknown coding is passed on under its device code, with 16 bits per pixel assumed for the
    // bit rate.
    const TCoding coding = known != std::end(Codings) ? *known : TCoding{deviceCoding, deviceCoding, 16};
    TCameraFormat format;
    format.DeviceCoding = deviceCoding;
    format.Coding = coding.Ours;
    format.Compressed = coding.Compressed;
    format.BitsPerPixel = coding.Bits;
    format.Fields = TFieldOrder::Progressive;
    // Equal limits mean a fixed size. Formats widens them for a device that offers a range.
    format.Size = format.MinSize = format.MaxSize = size;
    return format;
}

// Computes the bit rate, as V4L2 has none.
TCameraFormat WithRate(TCameraFormat format, TRatio rate) {
    format.FrameRate = rate;
    // Multiplies as double, since a large picture could overflow an int. Without a known rate 25
    // pictures per second are assumed: 640 × 480 with 16 bits gives 122,880,000 bits per second.
    const double bits = double(format.Size.Width) * format.Size.Height * format.BitsPerPixel;
    format.BitRate = std::llround(std::clamp(bits * (rate.IsPositive() ? rate.Value() : 25), 0.0, 1e15));
    return format;
}

// V4L2 gives the time between pictures, not the rate, so the fraction is turned over: 1/30 s
// becomes 30/1.
TRatio RateOf(v4l2_fract interval) {
    return {int(interval.denominator), int(interval.numerator)};
}

// A name may fill its field without a closing zero, so the length of the array limits the search.
template <size_t Length>
QString TextOf(const uint8_t (&field)[Length]) {
    const auto* text = reinterpret_cast<const char*>(field);
    return QString::fromUtf8(text, qsizetype(strnlen(text, Length))).trimmed();
}

}

// Without O_NONBLOCK, taking a buffer would block until a picture comes, and Capture could not
// return TReadResult::Nothing.
int TDeviceCalls::Open(const char* path) {
    return open(path, O_RDWR | O_NONBLOCK | O_CLOEXEC);
}

void TDeviceCalls::Close(int handle) {
    close(handle);
}

// Returns 0 or the error number. A call that a signal interrupts is made again, so EINTR doesn't
// reach the caller.
int TDeviceCalls::Control(int handle, unsigned long request, void* argument) {
    while (ioctl(handle, request, argument) < 0)
        if (errno != EINTR)
            return errno;
    return 0;
}

// Turns MAP_FAILED, which isn't null, into nullptr, so that StartStreaming can test the address as
// a condition.
void* TDeviceCalls::Map(int handle, size_t length, int64_t offset) {
    void* address = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, handle, offset);
    return address == MAP_FAILED ? nullptr : address;
}

void TDeviceCalls::Unmap(void* address, size_t length) {
    munmap(address, length);
}

// The result of poll is dropped on purpose: after a timeout, a signal or an error, the caller
// learns the state by trying to take a buffer.
void TDeviceCalls::WaitForData(int handle, int milliseconds) {
    pollfd wanted{handle, POLLIN, 0};
    poll(&wanted, 1, milliseconds);
}

// Takes effect with the next TCameraDevice::Open. Only the pointer is stored, so the object must
// live as long as it is in use.
void SetDeviceCalls(TDeviceCalls* calls) {
    ReplacedCalls = calls;
}

// Tries every number up to the limit, as the numbers may have gaps. Each device is open only while
// its name is read.
std::vector<TDeviceName> ListCameras() {
    std::vector<TDeviceName> found;
    for (int number = 0; number < MostDevices; ++number) {
        const QString path = QStringLiteral("/dev/video%1").arg(number);
        if (const std::unique_ptr<TCameraDevice> device = TCameraDevice::Open(path))
            found.push_back({device->Name(), path});
    }
    return found;
}

std::unique_ptr<TCameraDevice> TCameraDevice::Open(const QString& path) {
    static TDeviceCalls system;
    TDeviceCalls& calls = ReplacedCalls ? *ReplacedCalls : system;
    const int handle = calls.Open(path.toUtf8().constData());
    if (handle < 0)
        return nullptr;
    // From here on the device owns the handle, and the early returns below close it through the
    // destructor.
    std::unique_ptr<TCameraDevice> device(new TCameraDevice(calls, handle));
    v4l2_capability facts{};
    if (!device->Ask(VIDIOC_QUERYCAP, facts))
        return nullptr;
    // `capabilities` describes the whole piece of hardware, `device_caps` just this node. A camera
    // may have a second node that delivers no pictures, and only the latter field tells them
    // apart.
    const uint32_t abilities =
        facts.capabilities & V4L2_CAP_DEVICE_CAPS ? facts.device_caps : facts.capabilities;
    if (!(abilities & V4L2_CAP_VIDEO_CAPTURE))
        return nullptr;
    device->fName = TextOf(facts.card).isEmpty() ? path : TextOf(facts.card);
    return device;
}

// Streaming must stop first, because releasing the buffers still needs the handle.
TCameraDevice::~TCameraDevice() {
    StopStreaming();
    fCalls.Close(fHandle);
}

// Formats

TRatio TCameraDevice::CurrentRate() {
    v4l2_streamparm params{.type = Capturing};
    return Ask(VIDIOC_G_PARM, params) ? RateOf(params.parm.capture.timeperframe) : TRatio();
}

void TCameraDevice::AddRates(TCameraFormat format, std::vector<TCameraFormat>& formats) {
    v4l2_frmivalenum rate{.pixel_format = format.DeviceCoding,
                          .width = uint32_t(format.Size.Width),
                          .height = uint32_t(format.Size.Height)};
    // The driver fills in the entry for each index and refuses the first index past its list. For
    // a range of intervals the shortest is taken, which is the highest rate.
    for (; rate.index < MostEntries && Ask(VIDIOC_ENUM_FRAMEINTERVALS, rate); ++rate.index)
        formats.push_back(WithRate(
            format, RateOf(rate.type == V4L2_FRMIVAL_TYPE_DISCRETE ? rate.discrete : rate.stepwise.min)));
    // A driver that lists no rates still gets one entry, with the rate now set, so that the size
    // isn't lost.
    if (rate.index == 0)
        formats.push_back(WithRate(format, CurrentRate()));
}

// Walks three nested lists: codings, the sizes of each coding and the rates of each size. Every
// combination becomes an entry of its own.
std::vector<TCameraFormat> TCameraDevice::Formats() {
    std::vector<TCameraFormat> formats;
    for (v4l2_fmtdesc coding{.type = Capturing}; coding.index < MostEntries && Ask(VIDIOC_ENUM_FMT, coding);
         ++coding.index) {
        v4l2_frmsizeenum size{.pixel_format = coding.pixelformat};
        for (; size.index < MostEntries && Ask(VIDIOC_ENUM_FRAMESIZES, size); ++size.index) {
            if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
                AddRates(
                    MakeFormat(coding.pixelformat, {int(size.discrete.width), int(size.discrete.height)}),
                    formats);
                continue;
            }
            // A range becomes one entry that has the largest size as its Size and carries the
            // smallest size and the steps along.
            const v4l2_frmsize_stepwise& range = size.stepwise;
            TCameraFormat format =
                MakeFormat(coding.pixelformat, {int(range.max_width), int(range.max_height)});
            format.MinSize = {int(range.min_width), int(range.min_height)};
            format.SizeStep = {int(range.step_width), int(range.step_height)};
            AddRates(format, formats);
        }
        // A TV card lists no sizes, as its size depends on the standard.
        if (size.index == 0)
            if (const std::optional<TCameraFormat> current = CurrentFormat())
                AddRates(MakeFormat(coding.pixelformat, current->Size), formats);
    }
    return formats;
}

std::optional<TCameraFormat> TCameraDevice::CurrentFormat() {
    v4l2_format answer{.type = Capturing};
    if (!Ask(VIDIOC_G_FMT, answer))
        return std::nullopt;
    const v4l2_pix_format& picture = answer.fmt.pix;
    TCameraFormat format = MakeFormat(picture.pixelformat, {int(picture.width), int(picture.height)});
    // Rows may be padded, so their distance in memory can't be computed from the width.
    format.RowStep = int(picture.bytesperline);
    return WithRate(format, CurrentRate());
}

// Returns true only if the device takes exactly this coding and size. The rate is merely a wish.
bool TCameraDevice::SetFormat(const TCameraFormat& format) {
    v4l2_format old{.type = Capturing}, wish{.type = Capturing};
    // Remembers the present format, as a wish that is only partly met has already changed the
    // device.
    const bool hasOld = Ask(VIDIOC_G_FMT, old);
    wish.fmt.pix = {uint32_t(format.Size.Width), uint32_t(format.Size.Height), format.DeviceCoding};
    if (!Ask(VIDIOC_S_FMT, wish))
        return false;
    const v4l2_pix_format& got = wish.fmt.pix;
    // Drivers tend to adjust a wish instead of refusing it, and write what they chose into the
    // same structure. Success of the request alone therefore proves nothing.
    if (got.pixelformat != format.DeviceCoding || TSize{int(got.width), int(got.height)} != format.Size) {
        if (hasOld)
            Ask(VIDIOC_S_FMT, old);
        return false;
    }
    if (format.FrameRate.IsPositive()) {
        v4l2_streamparm params{.type = Capturing};
        // V4L2 wants the interval, so the fraction is turned over again: 30/1 becomes 1/30 s.
        params.parm.capture.timeperframe = {uint32_t(format.FrameRate.Denominator),
                                            uint32_t(format.FrameRate.Numerator)};
        Ask(VIDIOC_S_PARM, params);
    }
    return true;
}

// Inputs, standards, tuner

QStringList TCameraDevice::Inputs() {
    QStringList names;
    bool isAnalog = false;
    for (v4l2_input input{}; input.index < MostEntries && Ask(VIDIOC_ENUMINPUT, input); ++input.index) {
        names += TextOf(input.name);
        isAnalog |= input.std != 0;
    }
    // A single input without analog standards, as in a webcam, leaves nothing to choose, and the
    // list stays empty.
    return names.size() > 1 || isAnalog ? names : QStringList();
}

// A device that can't tell its input is treated as using the first one.
int TCameraDevice::Input() {
    int index = 0;
    return Ask(VIDIOC_G_INPUT, index) ? index : 0;
}

void TCameraDevice::SetInput(int index) {
    Ask(VIDIOC_S_INPUT, index);
}

// The result is a set of V4L2 standard bits for the input now selected, so it may change after
// SetInput. It is 0 for an input without analog standards.
uint64_t TCameraDevice::Standards() {
    v4l2_input input{.index = uint32_t(Input())};
    return Ask(VIDIOC_ENUMINPUT, input) ? input.std : 0;
}

uint64_t TCameraDevice::Standard() {
    uint64_t standard = 0;
    return Ask(VIDIOC_G_STD, standard) ? standard : 0;
}

void TCameraDevice::SetStandard(uint64_t standard) {
    Ask(VIDIOC_S_STD, standard);
}

// Returns the unit of frequencies in Hz; 0 without a tuner.
double TCameraDevice::FrequencyUnit() {
    v4l2_tuner tuner{};
    if (!Ask(VIDIOC_G_TUNER, tuner))
        return 0;
    // V4L2 counts in steps of 62.5 kHz unless the tuner declares 1 Hz or, with the LOW flag, 62.5
    // Hz.
    return tuner.capability & V4L2_TUNER_CAP_1HZ ? 1 : tuner.capability & V4L2_TUNER_CAP_LOW ? 62.5 : 62500;
}

bool TCameraDevice::HasTuner() {
    return FrequencyUnit() > 0;
}

int64_t TCameraDevice::Frequency() {
    v4l2_frequency frequency{.type = V4L2_TUNER_ANALOG_TV};
    // With a unit of 62,500 Hz, the count 3,000 stands for 187.5 MHz.
    return Ask(VIDIOC_G_FREQUENCY, frequency) ? std::llround(frequency.frequency * FrequencyUnit()) : 0;
}

void TCameraDevice::SetFrequency(int64_t hertz) {
    // Without a tuner the unit is 0, and the division below must not take place.
    if (const double unit = FrequencyUnit(); unit > 0) {
        v4l2_frequency frequency{0, V4L2_TUNER_ANALOG_TV, uint32_t(std::llround(double(hertz) / unit))};
        Ask(VIDIOC_S_FREQUENCY, frequency);
    }
}

bool TCameraDevice::HasSignal() {
    v4l2_tuner tuner{};
    return Ask(VIDIOC_G_TUNER, tuner) && tuner.signal > 0;
}

void TCameraDevice::Unmute() {
    SetControl(V4L2_CID_AUDIO_MUTE, 0);
}

// Controls

std::vector<TCameraControl> TCameraDevice::Controls() {
    std::vector<TCameraControl> controls;
    // With this flag the driver looks for the next control above the given id. It writes back the
    // plain id it found, so the loop has to set the flag again for each step.
    v4l2_queryctrl query{.id = V4L2_CTRL_FLAG_NEXT_CTRL};
    for (uint32_t n = 0; n < MostEntries && Ask(VIDIOC_QUERYCTRL, query);
         ++n, query.id |= V4L2_CTRL_FLAG_NEXT_CTRL) {
        v4l2_control value{query.id};
        // Keeps just the types from integer to menu, and of these the controls that can be changed
        // and whose value can be read.
        if (query.type < V4L2_CTRL_TYPE_INTEGER || query.type > V4L2_CTRL_TYPE_MENU ||
            (query.flags & (V4L2_CTRL_FLAG_DISABLED | V4L2_CTRL_FLAG_READ_ONLY)) ||
            !Ask(VIDIOC_G_CTRL, value))
            continue;
        // The kind is computed from the V4L2 type, so TKind must keep the order integer, boolean,
        // menu.
        TCameraControl control{query.id,           TCameraControl::TKind(query.type - V4L2_CTRL_TYPE_INTEGER),
                               TextOf(query.name), query.minimum,
                               query.maximum,      query.step,
                               value.value};
        // Menus may have gaps: the driver refuses an index it doesn't support. Each choice is
        // therefore stored with its index, which is the value to set.
        if (control.Kind == TCameraControl::Choice)
            for (int i = std::max(query.minimum, 0); i <= std::min(query.maximum, int(MostEntries)); ++i)
                if (v4l2_querymenu item{query.id, uint32_t(i)}; Ask(VIDIOC_QUERYMENU, item))
                    control.Choices.emplace_back(i, TextOf(item.name));
        controls.push_back(std::move(control));
    }
    return controls;
}

bool TCameraDevice::SetControl(uint32_t id, int value) {
    v4l2_control control{id, value};
    return Ask(VIDIOC_S_CTRL, control);
}

// Streaming

TStartResult TCameraDevice::StartStreaming() {
    // A second call while streaming changes nothing.
    if (fHasBuffers)
        return TStartResult::Started;
    v4l2_requestbuffers request{BufferCount, Capturing, V4L2_MEMORY_MMAP};
    // Set as soon as the driver has buffers, so that StopStreaming also cleans up after a start
    // that fails halfway.
    bool good = fHasBuffers = Ask(VIDIOC_REQBUFS, request);
    for (uint32_t i = 0; good && i < std::min(request.count, MostEntries); ++i) {
        v4l2_buffer buffer{.index = i, .type = Capturing, .memory = V4L2_MEMORY_MMAP};
        void* address =
            Ask(VIDIOC_QUERYBUF, buffer) ? fCalls.Map(fHandle, buffer.length, buffer.m.offset) : nullptr;
        // Recorded before the buffer is queued, or a failure there would leave it mapped. As the
        // loop ends at the first failure, a place in fBuffers equals the driver's index, on which
        // Capture relies.
        if (address)
            fBuffers.emplace_back(static_cast<uint8_t*>(address), buffer.length);
        good = address && Ask(VIDIOC_QBUF, buffer);
    }
    if (uint32_t type = Capturing; good && Ask(VIDIOC_STREAMON, type))
        return TStartResult::Started;
    // Must be read before StopStreaming, whose own requests may replace the last error.
    const bool busy = fLastError == EBUSY;
    StopStreaming();
    return busy ? TStartResult::Busy : TStartResult::Failed;
}

void TCameraDevice::StopStreaming() {
    // Clears the flag at once, so a repeated call, or the destructor after an explicit stop, does
    // nothing.
    if (!std::exchange(fHasBuffers, false))
        return;
    uint32_t type = Capturing;
    Ask(VIDIOC_STREAMOFF, type);
    // Unmaps before the release below, as a driver may refuse to free buffers that are still
    // mapped.
    for (std::span<uint8_t> buffer : std::exchange(fBuffers, {}))
        fCalls.Unmap(buffer.data(), buffer.size());
    // A request for zero buffers frees them all.
    v4l2_requestbuffers none{0, Capturing, V4L2_MEMORY_MMAP};
    Ask(VIDIOC_REQBUFS, none);
}

TReadResult TCameraDevice::Capture(const std::function<void(std::span<const uint8_t>)>& take) {
    if (!fHasBuffers)
        return TReadResult::Error;
    // Waits at most 20 ms, so a caller that polls in a loop regains control soon even without a
    // picture.
    fCalls.WaitForData(fHandle, 20);
    // The wait may announce a picture that is not there yet.
    v4l2_buffer buffer{.type = Capturing, .memory = V4L2_MEMORY_MMAP};
    if (!Ask(VIDIOC_DQBUF, buffer))
        return fLastError == EAGAIN ? TReadResult::Nothing : TReadResult::Error;
    // A picture that the driver marks as damaged is not shown to the caller, but its buffer still
    // goes back to the queue below. Otherwise the driver would run out of buffers.
    const bool whole = buffer.index < fBuffers.size() && !(buffer.flags & V4L2_BUF_FLAG_ERROR);
    if (whole)
        take(fBuffers[buffer.index].first(std::min<size_t>(buffer.bytesused, fBuffers[buffer.index].size())));
    // From here on the driver may overwrite the picture, so `take` has to copy whatever it wants
    // to keep.
    if (!Ask(VIDIOC_QBUF, buffer))
        return TReadResult::Error;
    return whole ? TReadResult::Sample : TReadResult::Nothing;
}

}
