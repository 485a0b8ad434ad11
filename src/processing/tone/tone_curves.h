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

    // All curves straight.
    TPXToneCurves() { ResetAll(); }

    // At least two, by strictly rising X. X is the level that goes in and Y the one that comes out, 0 to 255.
    const std::vector<TPoint>& Points(TPXCurveChannel channel) const { return fCurves.at(channel).Points; }
    const TByteTable& Table(TPXCurveChannel channel) const { return fCurves.at(channel).Table; }
    // False while all curves are as `ResetAll` leaves them.
    bool Specified() const;

    void Reset(TPXCurveChannel channel);
    void ResetAll();
    // The index of the point; one that has this X already moves. -1 when the curve is full.
    int AddPoint(TPXCurveChannel channel, TPoint point);
    // False for the first and the last point, which stay.
    bool DeletePoint(TPXCurveChannel channel, int index);
    // A point that would reach one of its neighbours keeps its X.
    void MovePoint(TPXCurveChannel channel, int index, TPoint to);

    // "0,0,255,255|0,0,128,200,255,255|...": X and Y of each point, in the order of the channels.
    QString ToString() const;
    // Curves that the text doesn't have stay. Raises EPXException at the first one that is none, which stays
    // as well.
    void ReadString(const QString& text);
    // Curve files (*.acv). Loading raises EPXException or EFileError, and then changes nothing.
    void LoadFromFile(const QString& fileName);
    void SaveToFile(const QString& fileName) const;

    // Formats other than px24RGB and px32RGB become px24RGB.
    void Apply(TPXBitmap& bitmap) const;

private:
    struct TCurve {
        std::vector<TPoint> Points;
        TByteTable Table;
    };

    // False when the points make no curve.
    bool SetPoints(TPXCurveChannel channel, std::vector<TPoint> points);

    std::array<TCurve, 4> fCurves;
};

}
