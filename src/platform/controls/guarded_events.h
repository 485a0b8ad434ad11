// A slot of the program may call a control that one of its handlers destroys, for example when the user
// closes the window while its picture is merged. The exception that then unwinds the slot (see
// `platform/events.h`) must not pass through Qt, which would end the program. Exceptions of other events must
// not pass into a handler that processes events, either.
#pragma once

class QEvent;

namespace pixolan {

// Stops both kinds of exceptions at the event to which they belong, whatever class the application object
// has. All other exceptions pass.
void StartGuardingEvents();
void StopGuardingEvents();

// Must be called inside a catch block. Reports what the event has raised. A window that was to be closed
// stays open, as it couldn't ask about unsaved work, or couldn't save it.
void GiveUpEvent(QEvent& event);

}
