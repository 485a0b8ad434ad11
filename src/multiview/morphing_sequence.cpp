// TPixolanMView: the pictures between two others, in which both shape and colours change.
#include "codecs/picture_form.h"
#include "layers/kinds/line_layer.h"
#include "multiview/pxmview.h"
#include "processing/effects/morphing.h"
#include "processing/painting/painting.h"
#include "processing/rows/bands.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Returns the picture without its layers, opaque and in the given size.
std::unique_ptr<TPXBitmap> PictureOf(TPixolanView& view, TSize size) {
    auto picture = std::make_unique<TPXBitmap>(*view.PXBitmap());
    LayOverWhite(*picture);
    picture->SetPixelFormat(px24RGB);
    if (!picture->IsSize(size.Width, size.Height))
        picture->Resample(size.Width, size.Height, rfTriangle, false);
    return picture;
}

// Returns the lines for a copy of the picture in the given size.
std::vector<TMorphLine> LinesOf(TPixolanView& view, TSize size) {
    const double across = double(size.Width) / view.PXBitmap()->Width(),
                 down = double(size.Height) / view.PXBitmap()->Height();
    const auto placed = [&](TDPoint point) { return TDPoint{point.X * across, point.Y * down}.ToPoint(); };
    std::vector<TMorphLine> lines;
    for (int index = 1; index < view.LayersCount(); ++index) {
        const TPXLayer& layer = view.GetLayer(index);
        if (const auto* line = dynamic_cast<const TPXLineLayer*>(&layer)) {
            lines.push_back({placed(line->GetPoints(0, pxpbBitmap)), placed(line->GetPoints(1, pxpbBitmap))});
            continue;
        }
        const TRect rect = layer.LayerRect();
        lines.push_back({placed({double(rect.Left), double(rect.Top)}),
                         placed({double(rect.Right), double(rect.Bottom)})});
    }
    return lines;
}

}

void TPixolanMView::CreateMorphingSequence(TPixolanView& source, TPixolanView& target, int frameCount) {
    if (source.PXBitmap()->IsEmpty() || target.PXBitmap()->IsEmpty())
        throw EPXException(FormatPXError(pxerBitmapUnavailable));
    const TSize size{source.PXBitmap()->Width(), source.PXBitmap()->Height()};
    const std::vector<TMorphLine> from = LinesOf(source, size), to = LinesOf(target, size);
    const auto leaving = CreateMorphingFrames(*PictureOf(source, size), from, to, frameCount);
    const auto arriving = CreateMorphingFrames(*PictureOf(target, size), to, from, frameCount);
    const TControlScope lock = LockedUpdate();
    for (int frame = 1; frame < frameCount; ++frame) {
        TPXBitmap& picture = *leaving[size_t(frame - 1)];
        // In both frames, the lines are in the same places. The colours are mixed according to the progress.
        MergeByPercentage(picture, WholeBitmap(picture), *arriving[size_t(frameCount - frame - 1)],
                          RoundCoordinate(100.0 * (frameCount - frame) / frameCount));
        AppendImage(picture);
    }
}

}
