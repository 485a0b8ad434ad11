// The DICOM tags that tell how a picture lies in the patient
#pragma once

namespace pixolan {

class TPXDicomTags;
struct TPXTurns;

// Fits the groups of tags that tell of each frame to a file with this many frames. A file with a single one,
// which was the frame `frame` of its old file, tells its spacing and place at the top level.
void FitGroupsToFrames(TPXDicomTags& tags, int frame, int framesCount);

// Makes the tags tell how the picture lies in the patient now: other programs would take the left for the
// right. What can't be told any more is removed.
void TurnInPatient(TPXDicomTags& tags, const TPXTurns& turns);

}
