#pragma once

namespace pixolan {

class TPXTextLayer;

// How long the lines of a text are when it gets more words or larger letters: up to the end of its box, or up
// to MaxWidth when that is more. Only a longer word gets more, as far as the picture is wide. The box becomes
// as large as it has to for that.
void MakeRoomForWords(TPXTextLayer& text);

}
