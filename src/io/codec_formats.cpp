// The formats with a codec of their own: where each differs from the common frame, and its methods.
#include "codecs/tiff.h"
#include "io/codec_frame.h"
#include "io/format_methods.h"
#include "io/pixolanio.h"

namespace pixolan {

static const TCodecFormat TIFFFormat = {
    .FileType = ioTIFF,
    .Read =
        [](TCodecLoad& load) {
            TiffReadStream(load.Stream, &load.Bitmap, load.Params, load.Progress, load.PageCount,
                           &load.AlphaMask, {.OffsetsFromHere = !load.HasHeader});
            if (load.Params.TIFF_Compression == ioTIFF_UNKNOWN)
                load.IO.SetAborting(true);
        },
    .HeaderUse = shWhenAsked,
    .HeaderTag = "TIFF",
};

// The methods

int TPixolanIO::LoadFromFileTIFF(const QString& fileName) {
    return LoadCodecFile(*this, TIFFFormat, fileName).value_or(-1);
}

int TPixolanIO::LoadFromStreamTIFF(TStream& stream) {
    return LoadCodecStream(*this, TIFFFormat, stream).value_or(-1);
}

// How loading and saving by type gets to them

void RegisterCodecFormats() {
    RegisterFormatMethods(ioTIFF, {.LoadFromFile = [](TPixolanIO& io, const QString& name,
                                                      TSize) { return io.LoadFromFileTIFF(name) >= 0; },
                                   .LoadFromStream =
                                       [](TPixolanIO& io, TStream& stream, TSize) {
                                           io.LoadFromStreamTIFF(stream);
                                           return !io.Aborting();
                                       }});
}

}
