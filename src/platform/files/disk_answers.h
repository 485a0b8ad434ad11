// Network shares that have gone without a word.
#pragma once

class QString;

namespace pixolan {

// False for a file on a share whose server doesn't answer at the moment. The system keeps each caller there
// until the server is back, so the thread of the windows asks here before it touches a file. For other
// threads the answer is always true: they can wait.
bool DiskAnswers(const QString& fileName);

// When the program's current folder is on such a share, the user's own one takes its place. Before a dialog
// for files is made: Qt looks there at once.
void LeaveSilentFolder();

}
