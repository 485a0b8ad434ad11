/*
 * Combines a layer's own alpha with the grey values of a mask layer and lends the result to the
 * layer's bitmap for the life of an object. The constructor takes the alpha kept in the layer if
 * its size fits, or computes it, and swaps it in. The destructor hands it back to the layer for
 * the next time and restores the layer's own alpha and caching setting. Layer, mask and bitmap
 * have to outlive the object.
 */
#include "viewer/painting/layer_mask.h"

#include <algorithm>
#include <cmath>

#include "layers/pxxLayers.h"

namespace pixolan {

namespace {

// The mask's column or row for each one of the layer's bitmap.
std::vector<int> MaskPositions(int count, double layerScale, double offset, double maskScale) {
    // With a layer scale of 2, an offset of 10 and a mask scale of 4, column 3 falls on (6 + 10) /
    // 4 = 4. The results can be negative or beyond the mask, so the caller checks them.
    std::vector<int> positions(static_cast<size_t>(count));
    for (int i = 0; i < count; ++i)
        positions[size_t(i)] = RoundCoordinate((layerScale * i + offset) / maskScale);
    return positions;
}

std::unique_ptr<TPXBitmap> ComputeAlpha(TPXLayer& layer, const TPXBitmap& bitmap, const TPXBitmap* ownAlpha,
                                        TPXLayer& maskLayer, const TOutsideAlpha* outside) {
    const int width = bitmap.Width();
    const int height = bitmap.Height();
    auto alpha = TPXBitmap::CreateAsAlphaChannel(width, height);
    TPXBitmap* maskBitmap = maskLayer.Bitmap();
    if (!maskBitmap || maskBitmap->IsEmpty())
        return alpha;
    std::unique_ptr<TPXBitmap> grey;
    // The conversion works on a copy, so the mask layer keeps its own pixel format.
    if (maskBitmap->PixelFormat() != px8g) {
        grey = std::make_unique<TPXBitmap>(*maskBitmap);
        grey->SetPixelFormat(px8g);
        maskBitmap = grey.get();
    }
    const double scaleX = double(maskLayer.Width()) / maskBitmap->Width();
    const double scaleY = double(maskLayer.Height()) / maskBitmap->Height();
    std::vector<int> columns =
        MaskPositions(width, double(layer.Width()) / width, layer.PosXD() - maskLayer.PosXD(), scaleX);
    std::vector<int> rows =
        MaskPositions(height, double(layer.Height()) / height, layer.PosYD() - maskLayer.PosYD(), scaleY);
    // The alpha is flipped with the layer afterwards, but the mask stays where it lies.
    if (layer.Flip() == fdHorizontal)
        std::reverse(columns.begin(), columns.end());
    else if (layer.Flip() == fdVertical)
        std::reverse(rows.begin(), rows.end());
    const auto liesOutside = [&](int position, double scale, int layerPos, int limit) {
        const int on0 = RoundCoordinate(scale * position) + layerPos;
        return on0 < 0 || on0 > limit;
    };
    for (int y = 0; y < height; ++y) {
        uint8_t* out = alpha->Scanline(y);
        const int row = rows[size_t(y)];
        if (outside && liesOutside(row, scaleY, layer.PosY(), outside->Layer0.Height)) {
            std::fill_n(out, width, uint8_t(outside->Alpha));
            continue;
        }
        const uint8_t* maskRow = row >= 0 && row < maskBitmap->Height() ? maskBitmap->Scanline(row) : nullptr;
        const uint8_t* own = ownAlpha ? ownAlpha->Scanline(y) : nullptr;
        for (int x = 0; x < width; ++x) {
            const int column = columns[size_t(x)];
            // Where the mask doesn't reach, the layer is hidden.
            int value = maskRow && column >= 0 && column < maskBitmap->Width() ? maskRow[column] : 0;
            if (outside && liesOutside(column, scaleX, layer.PosX(), outside->Layer0.Width))
                value = outside->Alpha;
            // The smaller value wins, the two aren't multiplied: 200 under a mask value of 120
            // gives 120.
            out[x] = uint8_t(own ? std::min<int>(own[x], value) : value);
        }
    }
    alpha->SetFull(false);
    return alpha;
}

}

TAppliedMask::TAppliedMask(TPXLayer& layer, TPXLayer& mask, const TOutsideAlpha* outside)
    : fLayer(layer), fForcedCaching(layer.ForceLayerCaching()) {
    // What is painted later must be the bitmap that gets the alpha now.
    layer.SetForceLayerCaching(true);
    // Fetched only after caching is forced, because the pointer is used again in the destructor.
    fBitmap = layer.Bitmap();
    std::unique_ptr<TPXBitmap> alpha = std::move(layer.CachedLayerMask());
    // Only the size is compared here. Whoever changes the mask's pixels or the place of either
    // layer has to drop the kept alpha, or the old one is used again.
    if (!alpha || alpha->Width() != fBitmap->Width() || alpha->Height() != fBitmap->Height())
        alpha = ComputeAlpha(layer, *fBitmap, fBitmap->AlphaChannelOpt(), mask, outside);
    // The layer's own alpha is detached only now, since ComputeAlpha still reads it.
    fKeptAlpha = fBitmap->DetachAlphaChannel();
    fBitmap->ReplaceAlphaChannel(std::move(alpha));
}

TAppliedMask::~TAppliedMask() {
    // The mask's alpha has to be taken out before the layer's own one is put back in its place.
    fLayer.CachedLayerMask() = fBitmap->DetachAlphaChannel();
    fBitmap->ReplaceAlphaChannel(std::move(fKeptAlpha));
    fLayer.SetForceLayerCaching(fForcedCaching);
}

}
