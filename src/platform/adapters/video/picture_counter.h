// Counts the pictures of a film in a file.
#pragma once

#include <functional>

#include "platform/adapters/video/packet_reader.h"
#include "platform/adapters/video/picture_survey.h"

namespace pixolan {

// Finds out when the pictures of a film are shown. `film` is the open container of `file`, and can be read on
// afterwards. `delay` is from decoding a picture to showing it. Returns an empty survey when the film's
// duration tells how many pictures it has, and nothing when `goesOn` has called the search off.
std::optional<TPictureSurvey> SurveyPictures(const TPacketReader& film, TStream& file,
                                             const TStreamFormat& format, TMediaTime delay,
                                             const std::function<bool(int percent)>& goesOn);

}
