#include "foundation/definitions/soft_shadow.h"

#include <cmath>
#include <numbers>

#include "foundation/definitions/errors.h"
#include "platform/files/streams.h"

namespace pixolan {

void TPXVSoftShadow::SetByAngleAndDist(double angle, double distance) {
    const double a = -angle * std::numbers::pi / 180;
    fOffsetX = std::cos(a) * distance;
    fOffsetY = std::sin(a) * distance;
}

TPXVSoftShadow::TAngleAndDist TPXVSoftShadow::GetAngleAndDist() const {
    if (fOffsetX == 0)
        return {fOffsetY > 0 ? -90.0 : fOffsetY < 0 ? 90.0 : 0.0, std::abs(fOffsetY)};
    const double a = std::atan(fOffsetY / fOffsetX);
    double angle = a * 180 / std::numbers::pi;
    if (fOffsetX < 0)
        angle += 180;
    else if (fOffsetY < 0)
        angle += 360;
    return {angle == 0 ? 0 : -angle, a != 0 ? std::abs(fOffsetY / std::sin(a)) : std::abs(fOffsetX)};
}

void TPXVSoftShadow::WriteToStream(TStream& stream, bool useDouble, bool includeColor) const {
    stream.WriteValue(uint8_t(Enabled));
    stream.WriteValue(Radius);
    if (useDouble) {
        stream.WriteValue(fOffsetX);
        stream.WriteValue(fOffsetY);
    } else {
        stream.WriteValue(int32_t(OffsetX()));
        stream.WriteValue(int32_t(OffsetY()));
    }
    if (includeColor) {
        stream.WriteValue(int32_t(Intensity));
        stream.WriteValue(ShadowColor);
    }
}

void TPXVSoftShadow::ReadFromStream(TStream& stream, bool useDouble, bool includeColor) {
    TPXVSoftShadow read;
    try {
        read.Enabled = stream.ReadValue<uint8_t>() != 0;
        read.Radius = stream.ReadValue<double>();
        if (useDouble) {
            read.fOffsetX = stream.ReadValue<double>();
            read.fOffsetY = stream.ReadValue<double>();
        } else {
            read.fOffsetX = stream.ReadValue<int32_t>();
            read.fOffsetY = stream.ReadValue<int32_t>();
        }
        if (includeColor) {
            read.Intensity = stream.ReadValue<int32_t>();
            read.ShadowColor = stream.ReadValue<TRGB>();
        }
    } catch (const EStreamError&) {
        throw EPXException(FormatPXError(pxerRead));
    }
    if (!std::isfinite(read.Radius) || !std::isfinite(read.fOffsetX) || !std::isfinite(read.fOffsetY))
        throw EPXException(FormatPXError(pxerStreamCorrupt));
    *this = read;
}

}
