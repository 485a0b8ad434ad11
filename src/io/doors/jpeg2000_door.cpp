/*
 * Connects the loading and saving methods for JP2 and J2K to one JPEG 2000 codec. Both formats
 * share the reader and differ in the container passed to the writer.
 */
#include "codecs/jpeg2000/jpeg2000.h"
#include "io/doors/door.h"

namespace pixolan {

static void ReadJpeg2000(TCodecLoad& load) {
    J2kReadStream(load.Stream, load.Bitmap, load.Params, load.Progress);
    load.Params.UpdateDpi(dpiCheckValidity);
}

// The container is a template argument, so each format's table entry gets its own function.
template <TJ2kContainer Container>
static void Write(TCodecSave& save) {
    J2kWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress, Container);
}

static const TCodecFormat JP2Format = {.FileType = ioJP2, .Read = ReadJpeg2000, .Write = Write<jkFile>};
static const TCodecFormat J2KFormat = {.FileType = ioJ2K, .Read = ReadJpeg2000, .Write = Write<jkCodestream>};

PX_LOAD_METHODS(JP2)
PX_SAVE_METHODS(JP2)
PX_LOAD_METHODS(J2K)
PX_SAVE_METHODS(J2K)

void OpenJpeg2000Doors() {
    RegisterCodecFormat(JP2Format);
    RegisterCodecFormat(J2KFormat);
}

}
