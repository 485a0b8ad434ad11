#pragma once

namespace pixolan {

class TPXTextLayer;

// Makes the box of a text large enough for more words or larger letters. Lines reach to the end of the box,
// or to MaxWidth when that is more. Only a longer word gets more room, up to the width of the picture.
void MakeRoomForWords(TPXTextLayer& text);

}
