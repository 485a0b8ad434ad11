#pragma once

namespace pixolan {

class TPXTextLayer;

// Lets the box of a new text become wider with its words, until a line has about ten letters.
void GrowWithWords(TPXTextLayer& text);

// Makes the box of a text large enough for more words or larger letters, and keeps the text in its place.
// Lines reach to the end of the box, or to its LineLimit when that is more. Only a longer word gets more
// room, up to the width of the picture.
void MakeRoomForWords(TPXTextLayer& text);

}
