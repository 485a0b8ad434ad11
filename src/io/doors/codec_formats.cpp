// The formats with a codec of their own: where each differs from the common frame, and its methods.
#include "bitmap/pxxBitmaps.h"
#include "codecs/bmp/bmp.h"
#include "codecs/bmp/icon.h"
#include "codecs/gif/gif.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/png/png.h"
#include "codecs/tiff/tiff.h"
#include "foundation/colors/color_spaces.h"
#include "io/component/codec_frame.h"
#include "io/doors/jpeg_metadata.h"
#include "io/formats/format_methods.h"
#include "io/pixolanio.h"

namespace pixolan {

static const TCodecFormat BMPFormat = {
    .FileType = ioBMP,
    .Read =
        [](TCodecLoad& load) {
            // Files named .dib may begin where those named .bmp go on: with the size of the second header.
            const int64_t start = load.Stream.Position();
            const bool noFileHeader = load.Stream.ReadBytes(4) == QByteArrayView("\x28\0\0\0", 4);
            load.Stream.SetPosition(start);
            BmpReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, &load.AlphaMask,
                          {.Size = load.Length, .NoFileHeader = noFileHeader});
            if (load.AlphaMask)
                load.Params.BMP_HandleTransparency = true;
        },
    .Write =
        [](TCodecSave& save) {
            BmpWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress,
                           save.Params.BMP_HandleTransparency);
        },
    .SyncAlpha = true,
};

static const TCodecFormat CURFormat = {
    .FileType = ioCUR,
    .Read =
        [](TCodecLoad& load) {
            CurReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, &load.AlphaMask);
        },
};

// Its pictures are read as an animation shows them (gif_loading.cpp).
static const TCodecFormat GIFFormat = {
    .FileType = ioGIF,
    .Read =
        [](TCodecLoad& load) {
            GifReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, load.PageCount,
                          &load.AlphaMask);
        },
    .Write = [](TCodecSave& save) { GifWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress); },
};

static const TCodecFormat ICOFormat = {
    .FileType = ioICO,
    .Read =
        [](TCodecLoad& load) {
            IcoReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, &load.AlphaMask);
        },
};

static const TCodecFormat JpegFormat = {
    .FileType = ioJPEG,
    .Read =
        [](TCodecLoad& load) {
            JpegReadStream(load.Stream, load.Bitmap, load.Params, load.Progress);
            load.Params.UpdateDpi(dpiCheckValidity);
        },
    .Write =
        [](TCodecSave& save) {
            UpdateJpegMarkers(save.Params);
            JpegWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress);
        },
    .WrittenFormats = {px1g, px24RGB},
    .HeaderUse = shReadAlways,
    .HeaderTag = "JFIF",
};

static const TCodecFormat PNGFormat = {
    .FileType = ioPNG,
    .Read =
        [](TCodecLoad& load) {
            load.Params.PNG_Background = ColorToTRGB(load.IO.Background());
            PngReadStream(load.Stream, load.Bitmap, load.Params, load.Progress);
            load.Params.UpdateDpi(dpiCheckValidity);
            if (load.Bitmap)
                load.IO.SetBackground(load.Params.PNG_Background.ToColor());
        },
    .Write = [](TCodecSave& save) { PngWriteStream(save.Stream, save.Bitmap, save.Params, save.Progress); },
    .SyncAlpha = true,
};

static const TCodecFormat TIFFFormat = {
    .FileType = ioTIFF,
    .Read =
        [](TCodecLoad& load) {
            TiffReadStream(load.Stream, load.Bitmap, load.Params, load.Progress, load.PageCount,
                           &load.AlphaMask, {.OffsetsFromHere = !load.HasHeader});
            if (load.Params.TIFF_Compression == ioTIFF_UNKNOWN)
                load.IO.SetAborting(true);
        },
    .HeaderUse = shWhenAsked,
    .HeaderTag = "TIFF",
};

const TCodecFormat* FindCodecFormat(TIOFileType fileType) {
    for (const TCodecFormat* format :
         {&BMPFormat, &CURFormat, &GIFFormat, &ICOFormat, &JpegFormat, &PNGFormat, &TIFFFormat})
        if (format->FileType == fileType)
            return format;
    return nullptr;
}

// The methods

#define PX_LOAD_METHODS(Name)                                                                                \
    bool TPixolanIO::LoadFromFile##Name(const QString& fileName) {                                           \
        return LoadCodecFile(*this, Name##Format, fileName).value_or(0) >= 0;                                \
    }                                                                                                        \
    bool TPixolanIO::LoadFromStream##Name(TStream& stream) {                                                 \
        return LoadCodecStream(*this, Name##Format, stream).value_or(0) >= 0;                                \
    }
#define PX_COUNTING_LOAD_METHODS(Name)                                                                       \
    int TPixolanIO::LoadFromFile##Name(const QString& fileName) {                                            \
        return LoadCodecFile(*this, Name##Format, fileName).value_or(-1);                                    \
    }                                                                                                        \
    int TPixolanIO::LoadFromStream##Name(TStream& stream) {                                                  \
        return LoadCodecStream(*this, Name##Format, stream).value_or(-1);                                    \
    }
#define PX_SAVE_METHODS(Name)                                                                                \
    void TPixolanIO::SaveToFile##Name(const QString& fileName) {                                             \
        SaveCodecFile(*this, Name##Format, fileName);                                                        \
    }                                                                                                        \
    void TPixolanIO::SaveToStream##Name(TStream& stream) {                                                   \
        SaveCodecStream(*this, Name##Format, stream);                                                        \
    }

PX_LOAD_METHODS(BMP)
PX_SAVE_METHODS(BMP)
PX_LOAD_METHODS(CUR)
PX_SAVE_METHODS(GIF)
PX_LOAD_METHODS(ICO)
PX_LOAD_METHODS(Jpeg)
PX_SAVE_METHODS(Jpeg)
PX_LOAD_METHODS(PNG)
PX_SAVE_METHODS(PNG)
PX_COUNTING_LOAD_METHODS(TIFF)

#undef PX_LOAD_METHODS
#undef PX_COUNTING_LOAD_METHODS
#undef PX_SAVE_METHODS

// How loading and saving by type gets to them

// Methods that count pages answer a negative number for a failure.
static bool IsSuccess(bool result) {
    return result;
}
static bool IsSuccess(int pageCount) {
    return pageCount >= 0;
}

#define PX_LOAD(Name)                                                                                        \
    .LoadFromFile = [](TPixolanIO& io, const QString& name,                                                  \
                       TSize) { return IsSuccess(io.LoadFromFile##Name(name)); },                            \
    .LoadFromStream = [](TPixolanIO& io, TStream& stream, TSize) {                                           \
        return IsSuccess(io.LoadFromStream##Name(stream));                                                   \
    }
#define PX_SAVE(Name)                                                                                        \
    .SaveToFile = [](TPixolanIO& io, const QString& name) { io.SaveToFile##Name(name); },                    \
    .SaveToStream = [](TPixolanIO& io, TStream& stream) { io.SaveToStream##Name(stream); }

void RegisterCodecFormats() {
    RegisterFormatMethods(ioBMP, {PX_LOAD(BMP), PX_SAVE(BMP)});
    RegisterFormatMethods(ioCUR, {PX_LOAD(CUR)});
    RegisterFormatMethods(ioGIF, {PX_LOAD(GIF), PX_SAVE(GIF)});
    RegisterFormatMethods(ioICO, {PX_LOAD(ICO)});
    RegisterFormatMethods(ioJPEG, {PX_LOAD(Jpeg), PX_SAVE(Jpeg)});
    RegisterFormatMethods(ioPNG, {PX_LOAD(PNG), PX_SAVE(PNG)});
    RegisterFormatMethods(ioTIFF, {PX_LOAD(TIFF)});
}

}
