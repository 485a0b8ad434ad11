// Memory for the coefficients of a whole picture. The JPEG library needs it for pictures in several scans,
// and to move coefficients without encoding them again.
#pragma once

struct jpeg_common_struct;

namespace pixolan {

// To be called for a compressor or decompressor that was just created. The library would take the memory in
// small pages and write zeros over it, which can take as long as decoding. Raises the library's error when
// there is too little memory.
void UseLargePagesForBlocks(jpeg_common_struct& info);

}
