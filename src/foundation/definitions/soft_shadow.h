// The parameters of a soft shadow or glow.
#pragma once

#include "foundation/definitions/records.h"

namespace pixolan {

class TStream;

class TPXVSoftShadow {
public:
    bool Enabled = false;
    double Radius = 3.0;
    int Intensity = 100; // percent
    TRGB ShadowColor;

    // Offsets are stored exactly; these getters round them to whole pixels.
    int OffsetX() const { return RoundCoordinate(fOffsetX); }
    int OffsetY() const { return RoundCoordinate(fOffsetY); }
    void SetOffsetX(double value) { fOffsetX = value; }
    void SetOffsetY(double value) { fOffsetY = value; }
    double ExactOffsetX() const { return fOffsetX; }
    double ExactOffsetY() const { return fOffsetY; }

    void Assign(const TPXVSoftShadow& source) { *this = source; }

    // The angle is in degrees, counter-clockwise from the right, the distance in pixels.
    struct TAngleAndDist {
        double Angle = 0;
        double Distance = 0;
    };
    void SetByAngleAndDist(double angle, double distance);
    TAngleAndDist GetAngleAndDist() const;

    // The stored form has no header: the reader passes the same two flags as the writer did. A stream that
    // ends early raises "Read Error" and leaves the shadow as it was.
    void WriteToStream(TStream& stream, bool useDouble, bool includeColor) const;
    void ReadFromStream(TStream& stream, bool useDouble, bool includeColor);

    friend bool operator==(const TPXVSoftShadow&, const TPXVSoftShadow&) = default;

private:
    double fOffsetX = 3;
    double fOffsetY = 3;
};

}
