// Tags that have a value for each frame of a DICOM file
#pragma once

#include <cstdint>
#include <span>

namespace pixolan {

class TPXDicomTags;

// Makes the tags of a file with `count` frames describe only `frames`. Returns False when a tag depends on
// frames in a way that can't be followed.
bool FitTagsToFrames(TPXDicomTags& tags, std::span<const int> frames, int count);

// Whether some tags describe single frames. Such tags can't be used for frames of other files as well.
bool HasValuesOfFrames(const TPXDicomTags& tags);
// Also removes tags that refer to frames by their old numbers.
void SetFrameCount(TPXDicomTags& tags, int64_t count);

}
