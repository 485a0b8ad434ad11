// The pictures that an SVG document is painted on.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include <QImage>
#include <QPainter>

#include "platform/geometry.h"
#include "layers/svg/svg_walk.h"

namespace pixolan {

// A drawing, and over it one for each group that is shown as one.
class TDrawingLevels {
public:
    void Begin(TSize size, TColor background) { Open({}, size, background); }
    bool IsBegun() const { return !fLevels.empty(); }
    QPainter& Painter() { return fLevels.back()->Painter; }
    QSize Size() const { return fLevels.back()->Image.size(); }

    // False when there are too many or too large ones for that.
    bool BeginGroup(const TSVGGroup& group);
    void EndGroup();
    // The drawing, also when it was left in the middle of a group.
    QImage Take();

private:
    struct TLevel {
        TSVGGroup Look;
        QImage Image;
        QPainter Painter;
    };

    void Open(const TSVGGroup& look, TSize size, TColor background);

    std::vector<std::unique_ptr<TLevel>> fLevels;
    std::vector<QImage> fFree; // of groups that have ended: fresh memory is slow
    int64_t fGroupPixels = 0;
};

}
