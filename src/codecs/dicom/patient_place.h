// The DICOM tags that tell how a picture lies in the patient
#pragma once

namespace pixolan {

class TPXDicomTags;
struct TPXTurns;

// Makes the tags tell how the picture lies in the patient now: other programs would take the left for the
// right. What can't be told any more is removed.
void TurnInPatient(TPXDicomTags& tags, const TPXTurns& turns);

}
