// The DICOM tags that tell how a picture lies in the patient
#pragma once

namespace pixolan {

class TPXDicomTags;
struct TPXTurns;

// Adapts the tags that describe single frames to a file with this many frames. If the file has only one,
// which was `frame` in the old file, its spacing and place move to the top level.
void FitGroupsToFrames(TPXDicomTags& tags, int frame, int framesCount);

// Updates the tags that tell how the picture lies in the patient, or other programs would take the left side
// for the right one. Removes tags that can't be updated.
void TurnInPatient(TPXDicomTags& tags, const TPXTurns& turns);

}
