// Reading and setting the capabilities of a run's open source.
#pragma once

#include <optional>
#include <span>

#include <QRectF>

#include "acquisition/pxtwain.h"

namespace pixolan {

struct TGrec;

// The standard's number with a fraction of 16 bits.
struct TFix32 {
    int16_t Whole = 0;
    uint16_t Frac = 0;

    double ToDouble() const { return Whole + Frac / 65536.0; }
};
// 0 for what doesn't fit.
TFix32 DoubleToFIX32(double value);

// Readers: nothing, or False and an empty list, when the source lacks it or has it in another container.

std::optional<TTwainCapability> GetCapability(TGrec& run, uint16_t code);
// A TTwainItemType, or -1.
int GetCapabilityType(TGrec& run, uint16_t code);
// Of several values, the current one.
std::optional<bool> GetOneBool(TGrec& run, uint16_t code);
std::optional<uint16_t> GetOneUINT16(TGrec& run, uint16_t code);
std::optional<int16_t> GetOneINT16(TGrec& run, uint16_t code);
std::optional<int32_t> GetOneINT32(TGrec& run, uint16_t code);
std::optional<double> GetOneFIX32asDouble(TGrec& run, uint16_t code);
std::optional<QString> GetOneString(TGrec& run, uint16_t code);
bool GetFix32asDouble(TGrec& run, uint16_t code, TPXDoubleList& list);
bool GetUINT16asInteger(TGrec& run, uint16_t code, TPXIntegerList& list);
std::optional<QRectF> GetAcquireFrame(TGrec& run);

// Setters: what the source does not report is not sent. Of a list, what its `Changed` names is.

bool SetOneBoolCapability(TGrec& run, uint16_t code, bool value);
bool SetOneUINT16Capability(TGrec& run, uint16_t code, int value);
bool SetOneINT16Capability(TGrec& run, uint16_t code, int value);
bool SetOneINT32Capability(TGrec& run, uint16_t code, int32_t value);
bool SetOneDoubleAsFIX32Capability(TGrec& run, uint16_t code, double value);
bool SetIntegerAsUINT16Capability(TGrec& run, uint16_t code, TPXIntegerList& list);
bool SetDoubleAsFIX32Capability(TGrec& run, uint16_t code, TPXDoubleList& list);
void SetAcquireFrame(TGrec& run, const QRectF& inches);

// Sends the run's parameters, in the order in which they depend on each other. What is refused is passed
// over, so the result is always True.
bool PXTW_SetCapabilities(TGrec& run);
// After the dialog; or the next scan would put the user back from the feeder onto the flatbed. What the
// program has set stays.
void ReadUsersChoices(TGrec& run);

// Short runs of their own. False when the source can't be opened, or another run is going on.

bool TwainReadSourceCaps(TPXTwainParams& params, bool setFirst);
// A line for the capability, or for all when `code` is 0 or less. Without `lines`: whether the source has it.
bool TwainIterateCaps(QStringList* lines, TPXTwainParams& params, bool skipUnavailable, int code);

struct TCapabilityName {
    uint16_t Code;
    const char* Name;
};
std::span<const TCapabilityName> CapabilityNames();
// "$" and the number for one that has no name.
QString GetCapabilityName(uint16_t code);
QString CapabilityCodesToNames(const TPXIntegerList& codes);

}
