// Subtitles and the drawings of menu buttons: pictures of four colours that lie over the film.
#pragma once

#include <optional>

#include "platform/disc/cell_stream.h"

namespace pixolan {

struct TSubpicture {
    TRect Area;
    std::vector<uint8_t> Pixels; // 0 to 3
    uint32_t Colors = 0;         // as in TDiscButton
    TMediaTime Start = 0;        // counted from the time of its packet
    TMediaTime End = INT64_MAX;
    bool IsForced = false; // shown also while subtitles are off
};

// Returns null for damaged data.
std::shared_ptr<const TSubpicture> DecodeSubpicture(const QByteArray& unit);

// Inside the selected button, the button's colours replace those of the subpicture.
TVideoPicture LaySubpictureOver(TVideoPicture picture, std::shared_ptr<const TSubpicture> subpicture,
                                const std::array<uint32_t, 16>& palette, const TDiscButton* selected);

}
