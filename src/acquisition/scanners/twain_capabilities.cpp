// Single capabilities, and listing them.
#include "acquisition/scanners/twain_capabilities.h"

#include "acquisition/scanners/twain_log.h"
#include "acquisition/scanners/twain_run.h"

namespace pixolan {

// Converts to 16.16 fixed point, rounding halves away from zero. 1.5 is scaled to 98304, which
// gives a whole part of 1 and a fraction of 32768. -1.5 is scaled to -98304, which gives -2 and
// 32768, as the fraction always counts upwards.
TFix32 DoubleToFIX32(double value) {
    const double scaled = std::trunc(value * 65536 + (value < 0 ? -0.5 : 0.5));
    // The negated test also catches NaN, for which every comparison is false. NaN and values out
    // of range, such as 32768, become zero.
    if (!(scaled >= INT32_MIN && scaled <= INT32_MAX))
        return {};
    return {int16_t(int32_t(scaled) >> 16), uint16_t(int32_t(scaled))};
}

// Rounds a value to what fixed point can hold, so that the number sent is one that the format can
// represent. 0.1 becomes 6554/65536, about 0.100006.
static double AsFix32(double value) {
    return DoubleToFIX32(value).ToDouble();
}

static void LogCapability(const char* tag, uint16_t code) {
    // Tested first to avoid a search of the name table for each access while the log is off.
    if (IsTwainLogOn())
        TwainLogWrite(tag, GetCapabilityName(code) + QString::asprintf(" ($%.4X)", code));
}

// Reading

std::optional<TTwainCapability> GetCapability(TGrec& run, uint16_t code) {
    LogCapability(__func__, code);
    TTwainCapability capability;
    const bool isRead = PXTW_DS(run, DG_CONTROL, DAT_CAPABILITY, MSG_GET,
                                [&](auto& source) { return source.GetCapability(code, capability); });
    return TwainLogResult(__func__, isRead) ? std::optional(capability) : std::nullopt;
}

int GetCapabilityType(TGrec& run, uint16_t code) {
    const std::optional<TTwainCapability> capability = GetCapability(run, code);
    // Zero can't stand for failure, as it is a valid item type in TWAIN (TWTY_INT8).
    return capability ? capability->ItemType : -1;
}

// The result points into `capability`, so callers must keep that in a variable for as long as they
// use the pointer. Null if nothing was read or the container is of another kind.
template <typename TContainer>
static const TContainer* ContainerOf(const std::optional<TTwainCapability>& capability) {
    return capability ? std::get_if<TContainer>(&capability->Container) : nullptr;
}

static std::optional<double> CurrentItem(const TTwainEnumeration* list) {
    // The cast turns a negative index into a huge one, so a single comparison rejects both ends,
    // and an empty list as well.
    if (list && size_t(list->CurrentIndex) < list->Items.size())
        return list->Items[size_t(list->CurrentIndex)];
    return std::nullopt;
}

template <typename T>
static std::optional<T> GetOne(TGrec& run, uint16_t code, const char* tag) {
    const std::optional<TTwainCapability> capability = GetCapability(run, code);
    std::optional<double> item;
    // Numbers are accepted only as a single value. For a bool, an enumeration will do too, and its
    // current item counts.
    if (const auto* one = ContainerOf<TTwainOneValue>(capability))
        item = one->Item;
    else if (std::is_same_v<T, bool>)
        item = CurrentItem(ContainerOf<TTwainEnumeration>(capability));
    // Going through 64 bits makes a value that doesn't fit wrap around, where a direct conversion
    // from double would be undefined. 65535 read as int16_t gives -1.
    if (item)
        return std::is_same_v<T, double> ? T(*item) : T(int64_t(*item));
    TwainLogWrite(tag, QStringLiteral("FAILED for %1").arg(code));
    return std::nullopt;
}

std::optional<bool> GetOneBool(TGrec& run, uint16_t code) {
    return GetOne<bool>(run, code, __func__);
}

std::optional<uint16_t> GetOneUINT16(TGrec& run, uint16_t code) {
    return GetOne<uint16_t>(run, code, __func__);
}

std::optional<int16_t> GetOneINT16(TGrec& run, uint16_t code) {
    return GetOne<int16_t>(run, code, __func__);
}

std::optional<int32_t> GetOneINT32(TGrec& run, uint16_t code) {
    return GetOne<int32_t>(run, code, __func__);
}

std::optional<double> GetOneFIX32asDouble(TGrec& run, uint16_t code) {
    return GetOne<double>(run, code, __func__);
}

std::optional<QString> GetOneString(TGrec& run, uint16_t code) {
    const std::optional<TTwainCapability> capability = GetCapability(run, code);
    const auto* one = ContainerOf<TTwainOneValue>(capability);
    return one ? std::optional(one->Text) : std::nullopt;
}

template <typename T>
static bool GetList(TGrec& run, uint16_t code, TPXNumberList<T>& list) {
    const std::optional<TTwainCapability> capability = GetCapability(run, code);
    const auto add = [&](const std::vector<double>& items) {
        for (const double item : items)
            list.Add(T(item));
    };
    // Cleared even if the read failed, so the caller never sees values of an earlier source.
    list.Clear();
    if (const auto* array = ContainerOf<TTwainArray>(capability)) {
        add(array->Items);
    } else if (const auto* choices = ContainerOf<TTwainEnumeration>(capability)) {
        add(choices->Items);
        // An index outside the list gives a current value of 0, which need not be among the items.
        list.SetCurrentValue(T(CurrentItem(choices).value_or(0)));
        // An enumeration without items is a valid answer for whole numbers, but counts as a
        // failure for doubles.
        return std::is_integral_v<T> || !choices->Items.empty();
    } else if (const auto* one = ContainerOf<TTwainOneValue>(capability)) {
        // A negative resolution is replaced by 300, both as the item and as the current value.
        const bool isBadResolution = (code == ICAP_XRESOLUTION || code == ICAP_YRESOLUTION) && one->Item < 0;
        add({isBadResolution ? 300 : one->Item});
        list.SetCurrentValue(list.Item(0));
    } else if (const auto* range = ContainerOf<TTwainRange>(capability)) {
        // A range sets only its limits, step and current value. The list of items stays empty.
        list.SetRangeMin(T(range->MinValue));
        list.SetRangeMax(T(range->MaxValue));
        list.SetRangeStep(T(range->StepSize));
        list.SetCurrentValue(T(range->CurrentValue));
    }
    return capability.has_value();
}

bool GetFix32asDouble(TGrec& run, uint16_t code, TPXDoubleList& list) {
    return GetList(run, code, list);
}

bool GetUINT16asInteger(TGrec& run, uint16_t code, TPXIntegerList& list) {
    return GetList(run, code, list);
}

std::optional<QRectF> GetAcquireFrame(TGrec& run) {
    QRectF frame;
    if (PXTW_DS(run, DG_IMAGE, DAT_IMAGELAYOUT, MSG_GET,
                [&](auto& source) { return source.GetImageLayout(frame); }))
        return frame;
    return std::nullopt;
}

// Setting

static bool Send(TGrec& run, uint16_t code, const std::vector<TTwainCapability>& parts, const char* tag) {
    LogCapability(tag, code);
    TwainLogWrite(tag, "begin");
    // Nothing is sent for a capability that the source can't report.
    if (!GetCapability(run, code))
        return TwainLogResult(tag, false);
    // Stays true if there are no parts, so a list without changes succeeds as long as the
    // capability is readable.
    bool isTaken = true;
    for (const TTwainCapability& part : parts)
        isTaken = PXTW_DS(run, DG_CONTROL, DAT_CAPABILITY, MSG_SET,
                          [&](auto& source) { return source.SetCapability(code, part); });
    return TwainLogResult(tag, isTaken);
}

bool SetOneBoolCapability(TGrec& run, uint16_t code, bool value) {
    return Send(run, code, {{TWTY_BOOL, TTwainOneValue{double(value)}}}, __func__);
}

bool SetOneUINT16Capability(TGrec& run, uint16_t code, int value) {
    // The cast keeps the low 16 bits before the value becomes a double: 65537 is sent as 1.
    return Send(run, code, {{TWTY_UINT16, TTwainOneValue{double(uint16_t(value))}}}, __func__);
}

bool SetOneINT16Capability(TGrec& run, uint16_t code, int value) {
    return Send(run, code, {{TWTY_INT16, TTwainOneValue{double(int16_t(value))}}}, __func__);
}

bool SetOneINT32Capability(TGrec& run, uint16_t code, int32_t value) {
    return Send(run, code, {{TWTY_INT32, TTwainOneValue{double(value)}}}, __func__);
}

bool SetOneDoubleAsFIX32Capability(TGrec& run, uint16_t code, double value) {
    return Send(run, code, {{TWTY_FIX32, TTwainOneValue{AsFix32(value)}}}, __func__);
}

template <typename T>
static bool SetList(TGrec& run, uint16_t code, TPXNumberList<T>& list, const char* tag) {
    constexpr bool IsWhole = std::is_integral_v<T>;
    constexpr TTwainItemType Type = IsWhole ? TWTY_UINT16 : TWTY_FIX32;
    // Applied to items, limits and current value alike, so equal values remain equal after
    // rounding.
    const auto sent = [](T value) { return IsWhole ? double(uint16_t(value)) : AsFix32(value); };
    const double current = sent(list.CurrentValue());
    std::vector<TTwainCapability> parts;
    // Only what was changed is sent. The choices go first and the current value after them.
    if (list.Changed().Has(pxlItems)) {
        // The index is looked up among the original values, and it fits the converted items
        // because their order is kept.
        TTwainEnumeration choices{.CurrentIndex = list.IndexOf(list.CurrentValue())};
        std::ranges::transform(list.Items(), std::back_inserter(choices.Items), sent);
        parts.push_back({Type, choices});
    }
    if (list.Changed().Has(pxlCurrentValue))
        parts.push_back({Type, TTwainOneValue{current}});
    // Ranges are sent only for doubles; a changed range of whole numbers adds no part.
    if (list.Changed().Has(pxlRange) && !IsWhole)
        parts.push_back({Type, TTwainRange{sent(list.RangeMin()), sent(list.RangeMax()),
                                           sent(list.RangeStep()), current}});
    return Send(run, code, parts, tag);
}

bool SetIntegerAsUINT16Capability(TGrec& run, uint16_t code, TPXIntegerList& list) {
    return SetList(run, code, list, __func__);
}

bool SetDoubleAsFIX32Capability(TGrec& run, uint16_t code, TPXDoubleList& list) {
    return SetList(run, code, list, __func__);
}

void SetAcquireFrame(TGrec& run, const QRectF& inches) {
    // Built from two corners, so each edge is rounded by itself, and not as a position plus a
    // rounded width.
    const QRectF frame(QPointF(AsFix32(inches.left()), AsFix32(inches.top())),
                       QPointF(AsFix32(inches.right()), AsFix32(inches.bottom())));
    PXTW_DS(run, DG_IMAGE, DAT_IMAGELAYOUT, MSG_SET,
            [&](auto& source) { return source.SetImageLayout(frame); });
}

// Listing

static std::optional<QString> ValueText(TGrec& run, uint16_t code, int type) {
    // Each type needs its own reader. Fixed-point and the remaining whole-number types are read as
    // lists, so enumerations and ranges show up in full. A failed read falls through to the empty
    // result at the end.
    if (type == TWTY_INT32) {
        if (const std::optional<int32_t> number = GetOneINT32(run, code))
            return QString::number(*number);
    } else if (type == TWTY_BOOL) {
        if (const std::optional<bool> isOn = GetOneBool(run, code))
            return *isOn ? "True" : "False";
    } else if (type == TWTY_FIX32) {
        if (TPXDoubleList list; GetFix32asDouble(run, code, list))
            return list.AsString();
    } else if (type >= TWTY_STR32) {
        // The string types come last in the numbering of TWAIN. Frames have a lower number and
        // were sorted out by the caller.
        return GetOneString(run, code);
    } else if (TPXIntegerList list; GetUINT16asInteger(run, code, list)) {
        return code == CAP_SUPPORTEDCAPS ? CapabilityCodesToNames(list) : list.AsString();
    }
    return std::nullopt;
}

static bool CapabilityToText(TGrec& run, uint16_t code, const QString& prefix, bool skipUnavailable,
                             QStringList& lines) {
    const int type = GetCapabilityType(run, code);
    if (type < 0 && !skipUnavailable)
        lines << prefix + "Unavailable";
    // A frame counts as available but gets no line. "Unavailable" means that not even the type
    // could be read, while "Failed" below means that the type was known and the value could not be
    // read.
    if (type < 0 || type == TWTY_FRAME)
        return type >= 0;
    const std::optional<QString> text = ValueText(run, code, type);
    lines << prefix + text.value_or("Failed");
    return text.has_value();
}

bool TwainIterateCaps(QStringList* lines, TPXTwainParams& params, bool skipUnavailable, int code) {
    if (lines)
        lines->clear();
    // Makes a run of its own, which needs the turn, so it has to be finished before the turn is
    // taken here.
    params.FillSourceList();
    const TTwainTurn turn;
    TGrec run(params);
    // A larger code would be cut to 16 bits and stand for another capability: 0x11000 would become
    // 0x1000.
    if (!turn || code > UINT16_MAX || !OpenSelectedSource(run))
        return false;
    // Without `lines` the call only tests whether the source can report this one capability.
    if (!lines)
        return code > 0 && GetCapability(run, uint16_t(code));
    if (code > 0)
        return CapabilityToText(run, uint16_t(code), {}, skipUnavailable, *lines);
    // With a code of zero or less the whole table is listed. Single failures appear in the lines
    // and don't change the result.
    for (const TCapabilityName& row : CapabilityNames())
        CapabilityToText(run, row.Code, row.Name + QStringLiteral(": "), skipUnavailable, *lines);
    return true;
}

}
