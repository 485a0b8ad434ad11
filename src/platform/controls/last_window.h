// Qt ends a program when its last window has closed. It forgets to when anything else opens before it gets
// that far: after a click that was still waiting in line, a menu of the window that has gone.
#pragma once

namespace pixolan {

// The program then ends all the same, whatever class the application object has.
void StartWatchingLastWindow();
void StopWatchingLastWindow();

}
