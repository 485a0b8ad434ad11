// Tags that have a value for each frame of a DICOM file
#pragma once

#include <cstdint>
#include <span>

namespace pixolan {

class TPXDicomTags;

// Makes the tags of a file with `count` frames describe these frames of it. Returns False when a tag depends
// on frames in a way that can't be followed.
bool FitTagsToFrames(TPXDicomTags& tags, std::span<const int> frames, int count);

// Whether a tag tells something of single frames, so that the tags can't describe frames of other files, too
bool HasValuesOfFrames(const TPXDicomTags& tags);
// Removes the numbers of frames, too, as they refer to the old ones.
void SetFrameCount(TPXDicomTags& tags, int64_t count);

}
