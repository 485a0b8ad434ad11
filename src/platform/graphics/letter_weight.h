// Qt thickens small letters of fonts with PostScript outlines, such as those of Japanese and Chinese, and
// makes up for it when it blends them with an opaque picture. On a transparent one, such as a layer, they
// would be bold.
#pragma once

namespace pixolan {

// Lets this thread draw letters as thick as they are in their font. Must be called before it uses fonts, and
// again after fonts were added to the program or removed from it.
void KeepWeightOfLetters();

}
