// Pixels without a header. The bitmap determines their size and format, and the parameters their layout.
#include "codecs/simple/raw_pixels.h"
#include "io/doors/door.h"

namespace pixolan {

// Loads and saves bare pixel data. As the data doesn't tell its size or format, BMPRAWFormat has
// no reader. Each load builds one with FormatLike, which takes both from the component's current
// picture, so a bitmap must exist before loading.
static const TCodecFormat BMPRAWFormat = {
    .FileType = ioBMPRAW,
    .Write =
        [](TCodecSave& save) { BmpRawWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress); },
    .HasResolution = false,
};

// Reads into a copy of the current picture.
static TCodecFormat FormatLike(const TPXBitmap& pattern) {
    TCodecFormat format = BMPRAWFormat;
    // Holds a reference to the pattern, which must live until the load is done.
    format.Read = [&pattern](TCodecLoad& load) {
        const int64_t start = load.Stream.Position();
        load.Bitmap->AssignImage(pattern);
        BmpRawReadStream(load.Stream, *load.Bitmap, load.Params, load.Progress);
        // If the position hasn't moved, nothing was read. The copy still shows the old picture
        // then, and is freed so that it doesn't pass for a loaded one.
        if (load.Stream.Position() == start)
            load.Bitmap->FreeImage();
    };
    return format;
}

// Like saves, these loads need the picture as it is when their turn comes.

bool TPixolanIO::LoadFromFileBMPRAW(const QString& fileName) {
    CheckBitmapAvailable(false);
    // When queued, the method returns true at once and is called again later. Only that call looks
    // up the pattern, so it gets the picture of that moment.
    return QueuedSave([=, this] { LoadFromFileBMPRAW(fileName); }) ||
           LoadCodecFile(*this, FormatLike(*PXBitmap()), fileName) >= 0;
}

bool TPixolanIO::LoadFromStreamBMPRAW(TStream& stream) {
    CheckBitmapAvailable(false);
    // The queued call keeps a reference, so the caller must keep the stream alive until it has
    // run.
    return QueuedSave([this, &stream] { LoadFromStreamBMPRAW(stream); }) ||
           LoadCodecStream(*this, FormatLike(*PXBitmap()), stream) >= 0;
}

void TPixolanIO::SaveToFileBMPRAW(const QString& fileName) {
    CheckBitmapAvailable(true);
    if (!fileName.isEmpty())
        SaveCodecFile(*this, BMPRAWFormat, fileName);
}

void TPixolanIO::SaveToStreamBMPRAW(TStream& stream) {
    SaveCodecStream(*this, BMPRAWFormat, stream);
}

void OpenRawPixelsDoor() {
    RegisterFormatMethods(ioBMPRAW, {.LoadFromFile = [](TPixolanIO& io, const QString& name,
                                                        TSize) { return io.LoadFromFileBMPRAW(name); },
                                     .LoadFromStream = [](TPixolanIO& io, TStream& stream,
                                                          TSize) { return io.LoadFromStreamBMPRAW(stream); },
                                     .SaveToFile = &TPixolanIO::SaveToFileBMPRAW,
                                     .SaveToStream = &TPixolanIO::SaveToStreamBMPRAW});
}

}
