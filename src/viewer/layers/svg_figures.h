// The figures of an SVG document as layers that stand in no stack yet.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "bitmap/canvas/painting_budget.h"
#include "layers/pxxLayers.h"
#include "layers/svg/svg_tags.h"
#include "layers/svg/svg_walk.h"

namespace pixolan {

class TPixolanView;

// Null for what is no figure, can't be read or is too large.
std::unique_ptr<TPXLayer> LayerOfSVGTag(TPixolanView& view, const TPXSVGTag& tag, const TSVGContext& context);

// What layers can't show by themselves becomes a picture: they fade and blend one by one, and nothing cuts
// them off.
class TFigureCollector {
public:
    using TFigures = std::vector<std::unique_ptr<TPXLayer>>;

    explicit TFigureCollector(TPixolanView& view);

    // Comes first. What follows raises ESVGBeyondLayers when all figures together take too long to be
    // painted.
    void Begin(QSizeF page, int64_t documentBytes);
    void Take(const TPXSVGTag& tag, const TSVGContext& context);
    bool BeginGroup(const TSVGGroup& group);
    void EndGroup();
    void TakePicture(const QImage& image, QPoint place, const TSVGPictureLook& look);

    TFigures Release() { return std::move(fFigures); }

private:
    struct TGroup {
        TSVGGroup Look;
        std::ptrdiff_t First;
    };

    void CheckView() const; // handlers of the progress may have closed it
    void Add(const TPXSVGTag& tag, const TSVGContext& context);
    // Layers are painted anew at each change of zoom, and small files may ask for any number of large ones.
    void CountLayer(double pixels);
    void CountPicture(double pixels); // that is made here
    void Join(TFigures& figures);
    // Null when nothing of the figure can be seen.
    std::unique_ptr<TPXLayer> SeenThrough(const TSVGGroup& group, std::unique_ptr<TPXLayer> figure);

    void CountPainting(const TSVGOutline& figure);

    TPixolanView& fView;
    const std::weak_ptr<const void> fAlive;
    TFigures fFigures;
    std::vector<TGroup> fGroups;
    QRectF fPage;
    TPaintingBudget fBudget{QRectF()};
    double fPixels = 0;       // of layers
    TBudget fHiddenPixels{0}; // of pictures that are larger than they are shown
};

}
