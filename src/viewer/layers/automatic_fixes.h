// What the view makes permanent by itself, when the mouse gets another mode or takes a grip. That changes the
// layers' pictures, so it is an undo step of its own: the places that older steps remember are those of the
// old pictures.
#pragma once

namespace pixolan {

class TPixolanView;

void FixRotationsByItself(TPixolanView& view);
void FixBordersByItself(TPixolanView& view);

}
