// A simulated TV card and sound card for the tests of video
#pragma once

#include <cstring>
#include <thread>

#include <QFile>
#include <QTemporaryDir>

#include <linux/videodev2.h>

#include "platform/video/camera_device.h"
#include "support/numbered_films.h"
#include "support/read_file.h"
#include "support/view_driver.h"

namespace pixolan {

// Two cameras with the same name. Their YUY2 pictures show a rising number.
class TFakeCameras final : public TDeviceCalls {
public:
    // Width and height by frame size index, as VIDIOC_ENUM_FRAMESIZES reports them. The larger
    // size decides how long fPixels must be: 128 * 48 pixels of two bytes are 12288 bytes.
    static constexpr uint32_t Sizes[2][2] = {{64, 32}, {128, 48}};

    // While this object lives, device calls go to it; the destructor puts null back. Whatever
    // still uses a camera must therefore be gone before the object is.
    TFakeCameras() { SetDeviceCalls(this); }
    ~TFakeCameras() override { SetDeviceCalls(nullptr); }

    // Atomic, so a test can switch or read them while another thread is inside Control. HasBuffers
    // follows VIDIOC_REQBUFS, and while it is set, a new format, input or TV standard is refused
    // with EBUSY.
    std::atomic<bool> InUseElsewhere = false, HasBuffers = false, Asleep = false, Unplugged = false;
    std::atomic<int> Waits = 0;
    int LastOpened = -1, Input = 0;
    v4l2_pix_format Format{64, 32, V4L2_PIX_FMT_YUYV};
    v4l2_fract Interval{1, 25};
    v4l2_std_id Standard = V4L2_STD_PAL_B;
    uint32_t Frequency = 0;

    int Open(const char* path) override {
        // Skips the ten characters of "/dev/video", so "/dev/video5" gives 5. Only 2 and 5 can be
        // opened, and the number also serves as the descriptor. A failed attempt leaves LastOpened
        // as it was.
        const int number = QByteArray(path).mid(10).toInt();
        return number == 2 || number == 5 ? LastOpened = number : -1;
    }
    void Close(int) override {}
    void* Map(int, size_t, int64_t) override { return fPixels.data(); }
    void Unmap(void*, size_t) override {}
    void WaitForData(int, int) override {
        ++Waits;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }

    // Returns 0 or the error number itself, not -1 with errno. `as` uses its parameter only for
    // the type: as(0) is the caller's int, not a zero.
    int Control(int, unsigned long request, void* argument) override {
        auto as = [&]<typename T>(T) -> T& { return *static_cast<T*>(argument); };
        switch (request) {
        case VIDIOC_QUERYCAP:
            as(v4l2_capability()) = {.card = "Test card", .capabilities = V4L2_CAP_VIDEO_CAPTURE};
            return 0;
        case VIDIOC_ENUM_FMT:
            as(v4l2_fmtdesc()).pixelformat = V4L2_PIX_FMT_YUYV;
            return as(v4l2_fmtdesc()).index == 0 ? 0 : EINVAL;
        case VIDIOC_ENUM_FRAMESIZES: {
            auto& size = as(v4l2_frmsizeenum());
            size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
            size.discrete = {Sizes[size.index % 2][0], Sizes[size.index % 2][1]};
            return size.index < 2 ? 0 : EINVAL;
        }
        case VIDIOC_ENUM_FRAMEINTERVALS: {
            auto& rate = as(v4l2_frmivalenum());
            rate.type = V4L2_FRMIVAL_TYPE_DISCRETE;
            // Index 0 gives 1/25 s and index 1 gives 1/50 s. With two sizes, that makes four
            // formats.
            rate.discrete = {1, 25 + 25 * rate.index};
            return rate.index < 2 ? 0 : EINVAL;
        }
        case VIDIOC_S_FMT:
            return HasBuffers || InUseElsewhere ? EBUSY : (Format = as(v4l2_format()).fmt.pix, 0);
        case VIDIOC_G_FMT:
            return as(v4l2_format()).fmt.pix = Format, 0;
        case VIDIOC_S_PARM:
            return Interval = as(v4l2_streamparm()).parm.capture.timeperframe, 0;
        case VIDIOC_G_PARM:
            return as(v4l2_streamparm()).parm.capture.timeperframe = Interval, 0;
        case VIDIOC_ENUMINPUT: {
            auto& input = as(v4l2_input());
            std::strcpy(reinterpret_cast<char*>(input.name), input.index ? "Composite" : "Television");
            input.std = V4L2_STD_PAL_B | V4L2_STD_PAL_G | V4L2_STD_NTSC_M;
            return input.index < 2 ? 0 : EINVAL;
        }
        case VIDIOC_S_INPUT:
            return HasBuffers ? EBUSY : (Input = as(0), 0);
        case VIDIOC_G_INPUT:
            return as(0) = Input, 0;
        case VIDIOC_S_STD:
            return HasBuffers ? EBUSY : (Standard = as(Standard), 0);
        case VIDIOC_G_STD:
            return as(Standard) = Standard, 0;
        case VIDIOC_G_TUNER:
            // The frequency counts steps of 62.5 kHz: 8020 * 62.5 kHz = 501.25 MHz.
            return as(v4l2_tuner()).signal = Frequency == 8020 ? 65535 : 0, 0; // 501.25 MHz
        case VIDIOC_S_FREQUENCY:
            return Frequency = as(v4l2_frequency()).frequency, 0;
        case VIDIOC_G_FREQUENCY:
            return as(v4l2_frequency()).frequency = Frequency, 0;
        case VIDIOC_REQBUFS:
            return InUseElsewhere ? EBUSY : (HasBuffers = as(v4l2_requestbuffers()).count > 0, 0);
        case VIDIOC_QUERYBUF:
            return as(v4l2_buffer()).length = uint32_t(fPixels.size()), 0;
        case VIDIOC_DQBUF:
            if (Unplugged)
                return ENODEV;
            // While asleep, nothing is counted. Otherwise each odd request finds no picture, so
            // the caller has to wait and ask again: request 1 gives EAGAIN, request 2 draws
            // picture 1, request 4 picture 2.
            return Asleep || ++fAsked % 2 ? EAGAIN : (as(v4l2_buffer()).bytesused = Draw(fAsked / 2), 0);
        case VIDIOC_QBUF:
        case VIDIOC_STREAMON:
        case VIDIOC_STREAMOFF:
            return 0;
        default:
            return EINVAL;
        }
    }

private:
    // Shows number % 255 + 1 as eight upright bars, the highest bit on the left, 235 for a one and
    // 16 for a zero. Picture 1 shows 2, so only the seventh bar is bright. The value runs from 1
    // to 255 and is never 0.
    uint32_t Draw(int number) {
        for (uint32_t i = 0; i < Format.width * Format.height; ++i) {
            fPixels[2 * i] = (number % 255 + 1) >> (7 - i % Format.width * 8 / Format.width) & 1 ? 235 : 16;
            fPixels[2 * i + 1] = 128;
        }
        return Format.width * Format.height * 2;
    }

    std::vector<uint8_t> fPixels = std::vector<uint8_t>(128 * 48 * 2);
    int fAsked = 0;
};

inline void WriteFileBytes(const QString& name, const QByteArray& bytes) {
    QFile file(name);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(bytes);
}

// A view whose sound is written to the file `played`
class TVideoBench : public TDrivenView {
protected:
    QTemporaryDir folder;
    const QString played = folder.filePath("played.raw");
    TPXBitmap picture;

    TVideoBench() {
        WriteFileBytes(folder.filePath("sound.conf"),
                       "pcm.default { type file slave.pcm { type null } format raw file \"" +
                           played.toUtf8() + "\" }");
        // Must be set before ALSA reads its settings. They send the default device's sound into
        // `played` and on to a null device.
        qputenv("ALSA_CONFIG_PATH", folder.filePath("sound.conf").toUtf8());
    }
    // Gives up `owned` while the folder and the picture still exist. The base class would do it
    // only after these members are gone.
    ~TVideoBench() override { owned.reset(); }
};

}
