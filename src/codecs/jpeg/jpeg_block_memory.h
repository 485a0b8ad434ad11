// Where the JPEG library keeps the coefficients of a whole picture: those that come in several scans, and
// those that are moved without coding them anew.
#pragma once

struct jpeg_common_struct;

namespace pixolan {

// For a compressor or decompressor that was just created. The library would take the memory in small pages
// and write zeros over it, which can take as long as decoding. Raises the library's error when there is too
// little.
void UseLargePagesForBlocks(jpeg_common_struct& info);

}
