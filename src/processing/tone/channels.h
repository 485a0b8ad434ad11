// Colour channels as separate images, in another order, or at another place.
#pragma once

#include <span>

#include <QString>

#include "foundation/pxxDefs.h"
#include "platform/geometry.h"
#include "processing/rows/percent.h"

namespace pixolan {

class TPXBitmap;

enum class TColorModel : uint8_t {
    BGR,
    HSV,  // each stretched to 0..255
    CMYK, // 255 is no ink
};
// Makes each target a grey px24RGB image of the channel at its place in the model. Targets that are nullptr
// are skipped. The source is px24RGB.
void SplitChannels(const TPXBitmap& source, TColorModel model, std::span<TPXBitmap* const> targets,
                   const TPercentEvent& onPercent = {});

// Raises EPXException unless all three are px24RGB and of one size.
void CheckChannelImages(const TPXBitmap& red, const TPXBitmap& green, const TPXBitmap& blue);
// Does the reverse of SplitChannels. The target may be one of the three images.
void JoinChannels(const TPXBitmap& red, const TPXBitmap& green, const TPXBitmap& blue, TPXBitmap& target,
                  const TPercentEvent& onPercent = {});

// Takes px24RGB and px48RGB. `pattern` names where blue, green and red come from: "BGR" keeps the image,
// "RGB" exchanges red and blue, and "0" clears a channel. Any other letter, or a missing one, keeps its
// channel.
void ArrangeChannelsBitmap(TPXBitmap& bitmap, const QString& pattern, const TPercentEvent& onPercent = {});

// Takes px24RGB and px48RGB. Places that the channel leaves free get `fillValue`. If that is negative, the
// border is repeated.
void ShiftChannelBitmap(TPXBitmap& bitmap, TPXChannel channel, TPoint offset, int fillValue,
                        const TPercentEvent& onPercent = {});

}
