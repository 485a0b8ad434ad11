// The formats that have a codec of their own: where each differs from the common frame, and its methods
#include <algorithm>

#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/bmp/icon.h"
#include "codecs/gif/gif.h"
#include "codecs/guard.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/png/png.h"
#include "codecs/system/wic_formats.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/pxsettings.h"
#include "io/doors/door.h"
#include "io/doors/jpeg_metadata.h"
#include "io/picture/file_background.h"

namespace pixolan {

// Describes six formats as records whose Read and Write hand the stream, bitmap, parameters and
// progress to a codec. For JPEG and PNG the settings choose between WIC and the library's own
// codec. The macros below turn the records into the component's load and save methods, while the
// GIF loads are written out because they return a frame count. RegisterCodecFormats registers the
// records and then opens the doors of the other formats.
static const TCodecFormat BMPFormat = {
    .FileType = ioBMP,
    .Read =
        [](TCodecLoad& load) {
            // Files named .dib may have no file header. They begin with the size of the second header.
            const int64_t start = load.Stream.Position();
            // The four bytes are 40 with the lowest byte first. A file with a file header begins
            // with the letters BM instead.
            const bool noFileHeader = load.Stream.ReadBytes(4) == QByteArrayView("\x28\0\0\0", 4);
            // The bytes were only peeked at, and the codec must see them again.
            load.Stream.SetPosition(start);
            BmpReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, &load.AlphaMask,
                          {.Size = load.Length, .NoFileHeader = noFileHeader});
            // Once a mask was found, the flag makes Write pass on that transparency is to be
            // handled, so it isn't dropped on saving.
            if (load.AlphaMask)
                load.Params.BMP_HandleTransparency = true;
        },
    .Write =
        [](TCodecSave& save) {
            BmpWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress,
                           save.Params.BMP_HandleTransparency);
        },
};

static const TCodecFormat CURFormat = {
    .FileType = ioCUR,
    .Read =
        [](TCodecLoad& load) {
            CurReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, &load.AlphaMask);
        },
};

// Frames are read as the animation shows them (gif_loading.cpp).
static const TCodecFormat GIFFormat = {
    .FileType = ioGIF,
    .Read = [](TCodecLoad& load) { load.IO.LoadGIFComposed(load); },
    .Write = [](TCodecSave& save) { GifWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress); },
};

static const TCodecFormat ICOFormat = {
    .FileType = ioICO,
    .Read =
        [](TCodecLoad& load) {
            IcoReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, &load.AlphaMask);
        },
    .Write =
        [](TCodecSave& save) {
            TIOParams& params = save.Params;
            // These are copies, so the defaults filled in below don't end up in the caller's
            // parameters.
            auto sizes = params.ICO_Sizes;
            auto bitCounts = params.ICO_BitCount;
            // Without a requested size, one icon of the bitmap's own size is written.
            if (sizes[0].Width <= 0) {
                sizes = {TSize{save.Bitmap.Width(), save.Bitmap.Height()}};
                bitCounts[0] = NeedsIconWithAlpha(save.Bitmap, params) ? 32 : 0;
            }
            // The first entry without a width ends the list, whatever follows it. Widths of 48,
            // 32, 0 and 16 give icons of 48 and 32.
            const auto unused =
                std::find_if(sizes.begin(), sizes.end(), [](TSize size) { return size.Width <= 0; });
            IcoWriteStream(save.Stream, save.Bitmap, params, bitCounts, {sizes.begin(), unused},
                           save.Progress);
        },
};

static const TCodecFormat JpegFormat = {
    .FileType = ioJPEG,
    .Read =
        [](TCodecLoad& load) {
            if (PXGlobalSettings().ActiveJPEGEngine() == pxenWIC) {
                // An index left over from a file with several pictures is reset before WIC reads.
                load.Params.SetImageIndex(0);
                WicReadStream(load.Stream, ioJPEG, load.Bitmap, load.Params, load.Progress);
            } else {
                JpegReadStream(load.Stream, load.Bitmap, load.Params, load.Progress);
            }
            load.Params.UpdateDpi(dpiCheckValidity);
        },
    .Write =
        [](TCodecSave& save) {
            // The markers must be up to date before either engine writes them. If that fails,
            // nothing has gone into the stream yet.
            if (!RunCodec(save.Progress, [&] { UpdateJpegMarkers(save.Params); }))
                return;
            if (PXGlobalSettings().ActiveJPEGEngine() != pxenWIC)
                return JpegWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress);
            // WIC gets a copy, so any conversion for the file leaves the component's picture
            // alone.
            TPXBitmap converted(save.Bitmap);
            WicWriteStream(save.Stream, ioJPEG, converted, save.Params, save.Progress);
        },
    .HeaderUse = shReadAlways,
    .HeaderTag = "JFIF",
};

static const TCodecFormat PNGFormat = {
    .FileType = ioPNG,
    .Read =
        [](TCodecLoad& load) {
            // Starts with the component's own background, so that ShowFileBackground receives this
            // colour unless the reader puts another in its place.
            load.Params.PNG_Background = ColorToTRGB(load.IO.Background());
            if (PXGlobalSettings().ActivePNGEngine() == pxenWIC)
                WicReadStream(load.Stream, ioPNG, load.Bitmap, load.Params, load.Progress);
            else
                PngReadStream(load.Stream, load.Bitmap, load.Params, load.Progress);
            load.Params.UpdateDpi(dpiCheckValidity);
            // When only the parameters are read, there is no bitmap and the component's background
            // stays.
            if (load.Bitmap)
                ShowFileBackground(load.IO, load.Params.PNG_Background.ToColor());
        },
    .Write =
        [](TCodecSave& save) {
            if (PXGlobalSettings().ActivePNGEngine() == pxenWIC)
                WicWriteStream(save.Stream, ioPNG, save.Bitmap, save.Params, save.Progress);
            else
                PngWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress);
        },
};

// Each line needs a record called by the same name plus Format. In the load methods made here, a
// missing result counts as success and only a negative one as failure.
PX_LOAD_METHODS(BMP)
PX_SAVE_METHODS(BMP)
PX_LOAD_METHODS(CUR)
PX_SAVE_METHODS(GIF)
PX_LOAD_METHODS(ICO)
PX_SAVE_METHODS(ICO)
PX_LOAD_METHODS(Jpeg)
PX_SAVE_METHODS(Jpeg)
PX_LOAD_METHODS(PNG)
PX_SAVE_METHODS(PNG)

int TPixolanIO::LoadFromFileGIF(const QString& fileName) {
    // Stays -1 if the operation doesn't get as far as loading.
    int frameCount = -1;
    const auto load = [&] { frameCount = LoadCodecFile(*this, GIFFormat, fileName).value_or(-1); };
    // Loads that keep all frames are never queued, so they are wrapped in an operation here. The
    // lambda writes to a local variable and must have finished before the return.
    KeepsAllGIFFrames(*this) ? void(RunOperation(load)) : load();
    return frameCount;
}

int TPixolanIO::LoadFromStreamGIF(TStream& stream) {
    return LoadCodecStream(*this, GIFFormat, stream).value_or(-1);
}

void RegisterCodecFormats() {
    // The records come first, because the lookup of the GIF methods below is dereferenced without
    // a test and needs the GIF entry.
    for (const TCodecFormat* format :
         {&BMPFormat, &CURFormat, &GIFFormat, &ICOFormat, &JpegFormat, &PNGFormat})
        RegisterCodecFormat(*format);
    // The entry is copied, given its condition for loading on the GUI thread, and registered again
    // under the same type.
    TPXFormatMethods gif = *FindFormatMethods(ioGIF);
    gif.LoadsOnGuiThread = KeepsAllGIFFrames;
    RegisterFormatMethods(ioGIF, gif);
    OpenCameraRawDoor();
    OpenDICOMDoor();
    OpenJpeg2000Doors();
    OpenTIFFDoor();
    OpenWICDoors();
    OpenMetafileDoor();
    OpenSVGDoor();
    OpenWebPDoor();
    OpenSimpleDoors();
    OpenRawPixelsDoor();
    OpenPSDDoor();
    OpenMagickDoor();
}

}
