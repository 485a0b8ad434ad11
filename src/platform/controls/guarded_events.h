// A slot of the program may call a control that one of its handlers destroys: a user closes the window while
// its picture is merged. What then unwinds the slot (see `platform/events.h`) must not go on through Qt,
// which would end the program. Nor may what any other event raises go on into the work of a handler that lets
// events in.
#pragma once

class QEvent;

namespace pixolan {

// Ends both at the event that the slot belongs to, whatever class the application object has. All other
// exceptions pass.
void StartGuardingEvents();
void StopGuardingEvents();

// Called inside a catch block: reports what the event has raised. A window that could not ask about unsaved
// work, or not save it, stays open.
void GiveUpEvent(QEvent& event);

}
