// Makes rotations and cropped borders permanent when the mouse gets another mode or takes a grip. That
// changes the layers' pictures, so it is an undo step of its own: older steps only remember places on the old
// pictures.
#pragma once

namespace pixolan {

class TPixolanView;

void FixRotationsByItself(TPixolanView& view);
void FixBordersByItself(TPixolanView& view);

}
