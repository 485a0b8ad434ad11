// Tags that have a value for each frame of a DICOM file
#pragma once

#include <span>

namespace pixolan {

class TPXDicomTags;

// Makes the tags of a file with `count` frames describe these frames of it. Returns False when a tag depends
// on frames in a way that can't be followed.
bool FitTagsToFrames(TPXDicomTags& tags, std::span<const int> frames, int count);

}
