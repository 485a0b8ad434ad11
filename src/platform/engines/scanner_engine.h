// The drivers of scanners. All calls must come from one thread, which platform/scanners/scanner.h ensures;
// only `Cancel` may come from another.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include <QVariant>

#include "platform/engines/engine.h"

namespace pixolan {

enum class TScanFault : uint8_t {
    Unsupported,
    Cancelled,
    Busy,
    Invalid,
    Jammed,
    NoPaper,
    CoverOpen,
    DeviceError,
    NoMemory,
    AccessDenied,
    NoAnswer
};

class EScanError : public EPlatformError {
public:
    EScanError(TScanFault fault, const QString& text) : EPlatformError(text), Fault(fault) {}
    TScanFault Fault;
};

struct TScannerInfo {
    QString Id; // the driver's name, a colon, and the address of the device
    QString Vendor;
    QString Model;
    QString Name; // for the user; unique among the scanners
};

enum class TScanOptionType : uint8_t { Switch, Integer, Number, Text, Button };
enum class TScanUnit : uint8_t { None, Pixel, Bit, Millimetre, Dpi, Percent, Microsecond };

// One thing that can be set on a scanner. Tables, such as those for gamma, are left out.
struct TScanOption {
    int Index = 0;
    QString Name;
    QString Title;
    QString Description;
    QString Group;
    TScanOptionType Type = TScanOptionType::Switch;
    TScanUnit Unit = TScanUnit::None;
    bool IsActive = false; // depends on the other options
    bool IsAdvanced = false;
    bool HasRange = false;
    double Minimum = 0;
    double Maximum = 0;
    double Step = 0; // 0: any
    QVariantList Choices;
    QVariant Value; // bool, double or QString; nothing while the option isn't active
};
using TScanOptions = std::vector<TScanOption>;

// Old scanners send the three colours one after the other, as three frames.
enum class TScanChannels : uint8_t { Gray, Color, Red, Green, Blue };

struct TScanFrame {
    TScanChannels Channels = TScanChannels::Gray;
    bool IsLast = true;
    int Width = 0;
    int Height = 0; // -1: unknown until the frame ends
    int Depth = 0;  // bits per sample
    int BytesPerRow = 0;
};

// Methods raise EScanError unless they return a bool.
class IScannerDevice {
public:
    virtual ~IScannerDevice() = default;

    virtual TScanOptions Options() = 0;
    // The scanner may take a value near the one that is asked for, and change other options.
    virtual bool SetOption(int index, const QVariant& value) = 0;
    virtual TScanFrame Start() = 0;
    // Waits for at least one byte. Returns 0 at the end of the frame, and sometimes after a cancel.
    virtual int64_t Read(std::span<uint8_t> buffer) = 0;
    // Also ends a batch that is complete.
    virtual void Cancel() = 0;
};

class IScannerEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"scanner", "libsane-dev"};

    // Takes seconds, since it asks the network too. `Name` is left empty.
    virtual std::vector<TScannerInfo> Search() = 0;
    virtual std::unique_ptr<IScannerDevice> Open(const QString& id) = 0;
};

}
