// A slot of the program may call a control that one of its handlers destroys: a user closes the window while
// its picture is merged. What then unwinds the slot (see `platform/events.h`) must not go on through Qt,
// which would end the program.
#pragma once

namespace pixolan {

// Ends it at the event that the slot belongs to, whatever class the application object has. All other
// exceptions pass.
void StartGuardingEvents();
void StopGuardingEvents();

}
