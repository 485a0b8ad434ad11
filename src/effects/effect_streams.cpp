// The stream format of effects and of lists of effects:
//   signature, version, the effect's own settings
//   for each row of the table its operation, the length of what follows, and the parameters in their order
// Rows may be added and removed, and a row may get more parameters at its end. Readers skip what they don't
// know, and use the default for what they don't find.
#include <cmath>

#include "effects/effect_table.h"
#include "foundation/storage/stored_text.h"

namespace pixolan {

namespace {

constexpr QByteArrayView EffectSignature = "PXIMAGEEFFECT", ListSignature = "PXIMAGEEFFECTS";
constexpr uint8_t Version = 1;
constexpr int TPXImageEffect::*DialogPlace[] = {&TPXImageEffect::DialogLeft, &TPXImageEffect::DialogTop,
                                                &TPXImageEffect::DialogWidth, &TPXImageEffect::DialogHeight};

void WriteHeader(TStream& stream, QByteArrayView signature) {
    StreamWriteAnsiString(stream, signature.toByteArray());
    stream.WriteValue(Version);
}

void Check(bool isSound) {
    if (!isSound)
        throw EPXException(FormatPXError(pxerStreamCorrupt));
}

void CheckHeader(TStream& stream, QByteArrayView signature) {
    Check(StreamReadAnsiString(stream) == signature);
    Check(stream.ReadValue<uint8_t>() == Version);
}

// A value that no editor can set might make an effect run for hours.
bool IsInRange(const TEffectParameter& parameter, double value) {
    switch (parameter.Kind) {
    case TParameterKind::Switch:
        return value == 0 || value == 1;
    case TParameterKind::Choice:
        return value >= 0 && value <= parameter.Maximum && value == std::floor(value);
    case TParameterKind::Color:
        return value >= 0 && value <= UINT32_MAX;
    case TParameterKind::ByHand:
        return value >= INT32_MIN && value <= INT32_MAX;
    default:
        return value >= parameter.Minimum && value <= parameter.Maximum;
    }
}

QByteArray StoredParameters(const TEffectRow& row, const TPXImageEffect& effect) {
    TMemoryStream stored;
    for (const TEffectParameter& parameter : row.Parameters) {
        if (parameter.Write) {
            parameter.Write(effect, stored);
            continue;
        }
        const double value = parameter.Get(effect);
        if (!IsInRange(parameter, value))
            throw EPXException(QStringLiteral("%1: %2 is outside of the range of \"%3\"")
                                   .arg(LookupMsgWord(row.Word))
                                   .arg(value)
                                   .arg(LookupMsgWord(parameter.Word)));
        stored.WriteValue(value);
    }
    return stored.Bytes();
}

void ReadParameters(const TEffectRow& row, const QByteArray& bytes, TPXImageEffect& effect) {
    TMemoryStream stored(bytes);
    for (const TEffectParameter& parameter : row.Parameters) {
        if (stored.Position() == stored.Size())
            return;
        if (parameter.Read) {
            parameter.Read(effect, stored);
            continue;
        }
        const auto value = stored.ReadValue<double>();
        Check(IsInRange(parameter, value));
        parameter.Set(effect, value);
    }
}

}

void TPXImageEffect::SaveToStream(TStream& stream) const {
    TMemoryStream record;
    WriteHeader(record, EffectSignature);
    record.WriteValue(Operation);
    record.WriteValue(uint8_t(Enabled));
    for (const auto side : DialogPlace)
        record.WriteValue<int32_t>(this->*side);
    record.WriteValue(uint8_t(EffectTable().size()));
    for (const TEffectRow& row : EffectTable()) {
        record.WriteValue(row.Operation);
        StreamWriteAnsiString(record, StoredParameters(row, *this));
    }
    stream.WriteBytes(record.Bytes());
}

void TPXImageEffect::LoadFromStream(TStream& stream) {
    CheckHeader(stream, EffectSignature);
    const auto operation = TPreviewEffect(stream.ReadValue<uint8_t>());
    Check(operation == peAll || FindEffectRow(operation));
    TPXImageEffect read(operation);
    read.Enabled = stream.ReadValue<uint8_t>() != 0;
    for (const auto side : DialogPlace)
        read.*side = stream.ReadValue<int32_t>();
    for (int left = stream.ReadValue<uint8_t>(); left > 0; --left) {
        const auto stored = TPreviewEffect(stream.ReadValue<uint8_t>());
        const QByteArray parameters = StreamReadAnsiString(stream);
        if (const TEffectRow* row = FindEffectRow(stored))
            ReadParameters(*row, parameters, read);
    }
    *this = std::move(read);
}

void TPXImageEffectsList::SaveToStream(TStream& stream) const {
    TMemoryStream list;
    WriteHeader(list, ListSignature);
    list.WriteValue(int32_t(Count()));
    for (const TPXImageEffect& effect : fEffects)
        effect.SaveToStream(list);
    stream.WriteBytes(list.Bytes());
}

// The list grows with the effects that are really there, whatever the count says.
void TPXImageEffectsList::LoadFromStream(TStream& stream) {
    CheckHeader(stream, ListSignature);
    const auto count = stream.ReadValue<int32_t>();
    Check(count >= 0);
    std::vector<TPXImageEffect> effects;
    while (std::ssize(effects) < count)
        effects.emplace_back().LoadFromStream(stream);
    fEffects = std::move(effects);
}

}
