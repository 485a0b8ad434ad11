// Qt ends a program when its last window has closed, but forgets to when anything else opens just before
// that. A click that was still waiting may open a menu of the closed window, for example.
#pragma once

namespace pixolan {

// Makes the program end in this case too, whatever class the application object has.
void StartWatchingLastWindow();
void StopWatchingLastWindow();

}
