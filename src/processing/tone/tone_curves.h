// Four tone curves: one for red, green and blue each, and a master curve that follows them. A curve is the
// natural cubic spline through its points.
#pragma once

#include <array>
#include <vector>

#include <QString>

#include "processing/rows/color_passes.h"

namespace pixolan {

class TPXToneCurves {
public:
    static constexpr int MaxPoints = 32;

    // All curves are straight.
    TPXToneCurves() { ResetAll(); }

    // At least two points with strictly rising X. X is the input level and Y the output level, 0 to 255.
    const std::vector<TPoint>& Points(TPXCurveChannel channel) const { return fCurves.at(channel).Points; }
    const TByteTable& Table(TPXCurveChannel channel) const { return fCurves.at(channel).Table; }
    // Returns false if all curves are as `ResetAll` leaves them.
    bool Specified() const;

    void Reset(TPXCurveChannel channel);
    void ResetAll();
    // Returns the index of the point, or -1 if the curve is full. A point that already has this X is moved.
    int AddPoint(TPXCurveChannel channel, TPoint point);
    // Returns false for the first and the last point, which can't be deleted.
    bool DeletePoint(TPXCurveChannel channel, int index);
    // A point that would reach one of its neighbours keeps its X.
    void MovePoint(TPXCurveChannel channel, int index, TPoint to);

    // "0,0,255,255|0,0,128,200,255,255|...": X and Y of each point, in the order of the channels.
    QString ToString() const;
    // Curves that are missing in the text stay unchanged. Raises EPXException at the first invalid curve,
    // which stays unchanged, too.
    void ReadString(const QString& text);
    // Curve files (*.acv). If loading raises EPXException or EFileError, nothing has changed.
    void LoadFromFile(const QString& fileName);
    void SaveToFile(const QString& fileName) const;

    // Formats other than px24RGB and px32RGB become px24RGB.
    void Apply(TPXBitmap& bitmap) const;

private:
    struct TCurve {
        std::vector<TPoint> Points;
        TByteTable Table;
    };

    // Returns false if the points don't make a valid curve.
    bool SetPoints(TPXCurveChannel channel, std::vector<TPoint> points);

    std::array<TCurve, 4> fCurves;
};

}
