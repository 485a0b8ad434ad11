// Reading and setting the capabilities of a run's open source.
#pragma once

#include <optional>
#include <span>

#include <QRectF>

#include "acquisition/pxtwain.h"

namespace pixolan {

struct TGrec;

// TWAIN's fixed-point number, with a fraction of 16 bits.
struct TFix32 {
    int16_t Whole = 0;
    uint16_t Frac = 0;

    double ToDouble() const { return Whole + Frac / 65536.0; }
};
// Returns 0 for a value that doesn't fit.
TFix32 DoubleToFIX32(double value);

// Getters. If the source lacks the capability or reports it in another container, they return nothing, or
// false and an empty list.

std::optional<TTwainCapability> GetCapability(TGrec& run, uint16_t code);
// Returns a TTwainItemType, or -1 if the source lacks the capability.
int GetCapabilityType(TGrec& run, uint16_t code);
// If the source reports several values, returns the current one.
std::optional<bool> GetOneBool(TGrec& run, uint16_t code);
std::optional<uint16_t> GetOneUINT16(TGrec& run, uint16_t code);
std::optional<int16_t> GetOneINT16(TGrec& run, uint16_t code);
std::optional<int32_t> GetOneINT32(TGrec& run, uint16_t code);
std::optional<double> GetOneFIX32asDouble(TGrec& run, uint16_t code);
std::optional<QString> GetOneString(TGrec& run, uint16_t code);
bool GetFix32asDouble(TGrec& run, uint16_t code, TPXDoubleList& list);
bool GetUINT16asInteger(TGrec& run, uint16_t code, TPXIntegerList& list);
std::optional<QRectF> GetAcquireFrame(TGrec& run);

// Setters. A capability that the source doesn't report is not sent. Of a list, only the parts named by its
// `Changed` are sent.

bool SetOneBoolCapability(TGrec& run, uint16_t code, bool value);
bool SetOneUINT16Capability(TGrec& run, uint16_t code, int value);
bool SetOneINT16Capability(TGrec& run, uint16_t code, int value);
bool SetOneINT32Capability(TGrec& run, uint16_t code, int32_t value);
bool SetOneDoubleAsFIX32Capability(TGrec& run, uint16_t code, double value);
bool SetIntegerAsUINT16Capability(TGrec& run, uint16_t code, TPXIntegerList& list);
bool SetDoubleAsFIX32Capability(TGrec& run, uint16_t code, TPXDoubleList& list);
void SetAcquireFrame(TGrec& run, const QRectF& inches);

// Sends the run's parameters in the order in which they depend on each other. Refused values are ignored, so
// the result is always true.
bool PXTW_SetCapabilities(TGrec& run);
// Reads what the user has set in the dialog; otherwise the next scan would switch from the feeder back to the
// flatbed. Values set by the program are kept.
void ReadUsersChoices(TGrec& run);

// These functions make short runs of their own. They return false if the source can't be opened or another
// run is going on.

bool TwainReadSourceCaps(TPXTwainParams& params, bool setFirst);
// Writes a line for the capability, or for all if `code` is 0 or less. If `lines` is null, returns whether
// the source has the capability.
bool TwainIterateCaps(QStringList* lines, TPXTwainParams& params, bool skipUnavailable, int code);

struct TCapabilityName {
    uint16_t Code;
    const char* Name;
};
std::span<const TCapabilityName> CapabilityNames();
// Returns "$" and the hexadecimal code for a capability without a name.
QString GetCapabilityName(uint16_t code);
QString CapabilityCodesToNames(const TPXIntegerList& codes);

}
