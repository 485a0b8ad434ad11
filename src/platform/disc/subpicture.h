// Subtitles and the drawings of menu buttons: pictures of four colours that lie over the film.
#pragma once

#include <optional>

#include "platform/disc/cell_stream.h"

namespace pixolan {

struct TSubpicture {
    TRect Area;
    std::vector<uint8_t> Pixels; // 0 to 3
    uint32_t Colors = 0;         // as those of a button
    TMediaTime Start = 0;        // after the time of its packet
    TMediaTime End = INT64_MAX;
    bool IsForced = false; // shown also while subtitles are off
};

// Null for a damaged one.
std::shared_ptr<const TSubpicture> DecodeSubpicture(const QByteArray& unit);

// Inside the selected button its colours take the place of the subpicture's.
TVideoPicture LaySubpictureOver(TVideoPicture picture, std::shared_ptr<const TSubpicture> subpicture,
                                const std::array<uint32_t, 16>& palette, const TDiscButton* selected);

}
