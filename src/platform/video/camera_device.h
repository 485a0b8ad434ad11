// A camera or a TV card, through V4L2.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include <QStringList>

#include "platform/engines/sound_engine.h"
#include "platform/video/media.h"

namespace pixolan {

// The system calls for devices. Tests replace them by cameras of their own.
class TDeviceCalls {
public:
    virtual ~TDeviceCalls() = default;

    virtual int Open(const char* path);
    virtual void Close(int handle);
    // Returns 0 or the system's error number.
    virtual int Control(int handle, unsigned long request, void* argument);
    // Returns nullptr on failure.
    virtual void* Map(int handle, size_t length, int64_t offset);
    virtual void Unmap(void* address, size_t length);
    virtual void WaitForData(int handle, int milliseconds);
};
// Affects devices that are opened from now on. nullptr restores the calls of the system.
void SetDeviceCalls(TDeviceCalls* calls);

// Returns the devices that capture pictures. A device without a name is named by its path.
std::vector<TDeviceName> ListCameras();

struct TCameraFormat : TStreamFormat {
    uint32_t DeviceCoding = 0;
    int RowStep = 0; // only of the current format
    // The possible sizes: only `Size` unless the device can scale.
    TSize MinSize = {};
    TSize MaxSize = {};
    TSize SizeStep = {1, 1};
};

struct TCameraControl {
    enum TKind : uint8_t { Number, Switch, Choice };

    uint32_t Id;
    TKind Kind;
    QString Name;
    int Minimum, Maximum, Step, Value;
    std::vector<std::pair<int, QString>> Choices;
};

class TCameraDevice {
public:
    // Returns null when `path` is no device that captures pictures.
    static std::unique_ptr<TCameraDevice> Open(const QString& path);
    ~TCameraDevice();

    const QString& Name() const { return fName; }

    // Returns a format for each coding, size and rate.
    std::vector<TCameraFormat> Formats();
    std::optional<TCameraFormat> CurrentFormat();
    // Returns false and keeps the old format when the device can't provide exactly this one. Without a rate
    // the device chooses one. Must not be called while the device streams.
    bool SetFormat(const TCameraFormat& format);

    // Empty for a device with one fixed input, such as a webcam.
    QStringList Inputs();
    int Input();
    void SetInput(int index);
    // Standards are the bits of V4L2.
    uint64_t Standards();
    uint64_t Standard();
    void SetStandard(uint64_t standard);
    bool HasTuner();
    int64_t Frequency(); // in Hz
    void SetFrequency(int64_t hertz);
    bool HasSignal();
    void Unmute();

    std::vector<TCameraControl> Controls();
    bool SetControl(uint32_t id, int value);

    TStartResult StartStreaming();
    // Gives the buffers back, so that other programs can use the device.
    void StopStreaming();
    // Waits a moment for a picture and passes it to `take`. The bytes are only valid during that call.
    TReadResult Capture(const std::function<void(std::span<const uint8_t>)>& take);

private:
    TCameraDevice(TDeviceCalls& calls, int handle) : fCalls(calls), fHandle(handle) {}

    template <typename T>
    bool Ask(unsigned long request, T& argument) {
        fLastError = fCalls.Control(fHandle, request, &argument);
        return fLastError == 0;
    }
    void AddRates(TCameraFormat format, std::vector<TCameraFormat>& formats);
    TRatio CurrentRate();
    double FrequencyUnit();

    TDeviceCalls& fCalls;
    int fHandle;
    // Per thread, as controls are set while another thread captures.
    static inline thread_local int fLastError = 0;
    QString fName;
    std::vector<std::span<uint8_t>> fBuffers;
    bool fHasBuffers = false;
};

}
