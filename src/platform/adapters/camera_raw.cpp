// LibRaw has no assertions. Its functions turn their exceptions into results.
#include <algorithm>
#include <cstdio>
#include <memory>

#include <libraw/libraw.h>

#include "platform/engines/camera_raw_engine.h"
#include "platform/engines/stream_provider.h"

namespace pixolan {

namespace {

// Gives the library access to a stream, with functions like those for C's files.
class TRawStream final : public LibRaw_abstract_datastream {
public:
    // The size is read once and bounds later seeks. fProvider must be declared before fSize, which
    // is set from it. Reading starts at the first byte, wherever the stream stood.
    explicit TRawStream(TStream& stream) : fProvider(stream), fSize(fProvider.size()) { seek(0, SEEK_SET); }

    // An exception from the stream can't come through the library as itself, so callers ask for it
    // here after the library's functions have returned.
    void RethrowReadError() const { fProvider.RethrowReadError(); }

    int valid() override { return true; }
    INT64 size() override { return fSize; }
    INT64 tell() override { return fProvider.tell(); }
    int eof() override { return fProvider.eof(); }
    int get_char() override { return fProvider.silent_getc(); }
    void* make_jas_stream() { return nullptr; } // only called by some versions

    int read(void* buffer, size_t size, size_t count) override {
        // Counts whole elements, as fread does: with a size of 4, 30 bytes make 7. A size of 0
        // would divide by zero.
        return size ? int(fProvider.silent_read(buffer, int64_t(size * count)) / size) : 0;
    }

    int seek(INT64 offset, int origin) override {
        const INT64 base = origin == SEEK_CUR ? tell() : origin == SEEK_END ? fSize : 0;
        // The offset is limited before it's added, so that the sum can't overflow and stays in the
        // file. With 1000 bytes and a position of 200, an offset of -300 from there becomes -200
        // and leads to 0.
        return fProvider.seek(base + std::clamp(offset, -base, fSize - base), soBeginning) ? 0 : -1;
    }

    char* gets(char* line, int size) override {
        int length = 0;
        // Whether there's room is tested before a byte is taken, so none is lost. A newline is
        // kept in the line, and one place stays free for the ending zero.
        for (int next = 0; length + 1 < size && next != '\n' && (next = get_char()) >= 0;)
            line[length++] = char(next);
        if (size > 0)
            line[length] = 0;
        return length > 0 ? line : nullptr;
    }

    // Takes one word of up to 32 characters, passing over blanks before it. The blank that ends
    // the word is consumed as well, and an empty word makes sscanf give EOF.
    int scanf_one(const char* format, void* value) override {
        QByteArray word;
        for (int next; word.size() < 32 && (next = get_char()) > 0;)
            if (next > ' ')
                word += char(next);
            else if (!word.isEmpty())
                break;
        return std::sscanf(word.constData(), format, value);
    }

private:
    TPXVCLStreamProvider fProvider;
    INT64 fSize;
};

using TImage = std::unique_ptr<libraw_processed_image_t, decltype(&LibRaw::dcraw_clear_mem)>;

// The decoder is too large for the stack of a thread.
std::unique_ptr<LibRaw> NewDecoder(const TRawSettings& settings) {
    // By default the decoder writes its errors to the terminal.
#if !LIBRAW_COMPILE_CHECK_VERSION_NOTLESS(0, 21)
    auto decoder =
        std::make_unique<LibRaw>(LIBRAW_OPIONS_NO_MEMERR_CALLBACK | LIBRAW_OPIONS_NO_DATAERR_CALLBACK);
    unsigned& shot = decoder->imgdata.params.shot_select;
#else
    auto decoder = std::make_unique<LibRaw>(LIBRAW_OPTIONS_NO_DATAERR_CALLBACK);
    unsigned& shot = decoder->imgdata.rawparams.shot_select;
#endif
    shot = unsigned(std::max(settings.ImageIndex, 0));
    libraw_output_params_t& params = decoder->imgdata.params;
    params.output_bps = settings.Bits;
    params.half_size = settings.HalfSize;
    // -1 stands for "not set", here and for the other optional settings below, and leaves the
    // choice to the library.
    params.user_qual = settings.Interpolation.value_or(-1);
    params.four_color_rgb = settings.FourColors;
    params.use_auto_wb = settings.AutoWhiteBalance;
    params.use_camera_wb = settings.CameraWhiteBalance;
    std::copy(settings.Multipliers.begin(), settings.Multipliers.end(), params.user_mul);
    params.bright = float(std::max(settings.Brightness, 0.001));
    params.no_auto_bright = !settings.AutoBrightness;
    // The library takes the inverse of the usual number: a gamma of 2.2 is passed as about 0.4545.
    params.gamm[0] = settings.Gamma > 0 ? 1 / settings.Gamma : 0;
    params.gamm[1] = settings.ToeSlope;
    // The scales are inverted too. Index 0 is red and 2 is blue, while green stays as the
    // reference. A scale of 0 or less counts as 1, which changes nothing.
    params.aber[0] = settings.RedScale > 0 ? 1 / settings.RedScale : 1;
    params.aber[2] = settings.BlueScale > 0 ? 1 / settings.BlueScale : 1;
    params.output_color = std::clamp(settings.ColorSpace, 0, 6);
    params.highlight = std::clamp(settings.Highlight, 0, 9);
    params.user_flip = settings.Flip.value_or(-1);
    params.user_black = settings.BlackLevel.value_or(-1);
    params.user_sat = settings.SaturationLevel.value_or(-1);
    params.threshold = float(settings.NoiseThreshold);
    params.med_passes = settings.MedianPasses;
    return decoder;
}

template <size_t Size>
QByteArray TextOf(const char (&field)[Size]) {
    // A text that fills its array has no ending zero, so the length is bounded by the array.
    return QByteArray(field, qstrnlen(field, Size));
}

TRawFacts FactsOf(const libraw_data_t& data) {
    TRawFacts facts{.Width = data.sizes.iwidth,
                    .Height = data.sizes.iheight,
                    .OriginalWidth = data.sizes.raw_width,
                    .OriginalHeight = data.sizes.raw_height,
                    .ImageCount = int(data.idata.raw_count),
                    .Flip = data.sizes.flip,
                    .Make = TextOf(data.idata.make),
                    .Model = TextOf(data.idata.model),
                    .Software = TextOf(data.idata.software),
                    .Artist = TextOf(data.other.artist),
                    .LensMake = TextOf(data.lens.LensMake),
                    .LensModel = TextOf(data.lens.Lens),
                    .LensSerialNumber = TextOf(data.lens.LensSerial),
                    .MaxAperture = data.lens.EXIF_MaxAp,
                    .Aperture = data.other.aperture,
                    .FocalLength = data.other.focal_len,
                    .FocalLengthIn35mmFilm = data.lens.FocalLengthIn35mmFormat,
                    .IsoSpeed = data.other.iso_speed,
                    .Shutter = data.other.shutter,
                    .Timestamp = data.other.timestamp,
                    .MeteringMode = data.shootinginfo.MeteringMode,
                    .ExposureMode = data.shootinginfo.ExposureMode,
                    .ExposureProgram = data.shootinginfo.ExposureProgram};
    // Without a parsed position the numbers are no place, so Place keeps its default. By the EXIF
    // standard, 1 in altref means below sea level.
    if (const libraw_gps_info_t& gps = data.other.parsed_gps; gps.gpsparsed)
        facts.Place = {std::to_array(gps.latitude),
                       std::to_array(gps.longitude),
                       std::to_array(gps.gpstimestamp),
                       gps.altitude,
                       gps.latref,
                       gps.longref,
                       gps.altref == 1};
    return facts;
}

// take gets a view of the image's bytes, which Preview frees after this call, so it must copy what
// it keeps.
void Give(const libraw_processed_image_t& image, const TTakeRawPicture& take) {
    take({image.type == LIBRAW_IMAGE_JPEG, image.width, image.height, image.colors, image.bits,
          QByteArrayView(reinterpret_cast<const char*>(image.data), qsizetype(image.data_size))});
}

void Check(int status) {
    if (status != LIBRAW_SUCCESS)
        throw EPlatformError(QString("Camera RAW: ") + LibRaw::strerror(status));
}

class TLibRawEngine final : public ICameraRawEngine {
public:
    QString Version() const override { return LibRaw::version(); }

    std::optional<TRawFacts> Identify(TStream& file, const TRawSettings& settings) override {
        // Declared before the decoder, which holds a pointer to it, so that it's destroyed later.
        TRawStream stream(file);
        const auto decoder = NewDecoder(settings);
        const bool isKnown = decoder->open_datastream(&stream) == LIBRAW_SUCCESS &&
                             decoder->adjust_sizes_info_only() == LIBRAW_SUCCESS;
        // A read error goes first, so a file that couldn't be read isn't taken for one of an
        // unknown format.
        stream.RethrowReadError();
        if (!isKnown)
            return std::nullopt;
        return FactsOf(decoder->imgdata);
    }

    void Preview(TStream& file, const TTakeRawPicture& take) override {
        TRawStream stream(file);
        const auto decoder = NewDecoder({});
        // The thumbnail's length comes from the file, so it's compared with the file's size before
        // the thumbnail is unpacked.
        const bool hasPreview = decoder->open_datastream(&stream) == LIBRAW_SUCCESS &&
                                decoder->imgdata.thumbnail.tlength <= stream.size() &&
                                decoder->unpack_thumb() == LIBRAW_SUCCESS;
        stream.RethrowReadError();
        if (!hasPreview)
            return;
        if (const TImage image(decoder->dcraw_make_mem_thumb(), LibRaw::dcraw_clear_mem); image)
            Give(*image, take);
    }

    void Develop(QByteArrayView file, const TRawSettings& settings, const std::function<bool()>& onStage,
                 const TTakeDevelopedPicture& take) override {
        const auto decoder = NewDecoder(settings);
        // The library stops when this returns something other than 0, so onStage's true for going
        // on becomes 0.
        decoder->set_progress_handler(
            [](void* event, LibRaw_progress, int, int) {
                return int(!(*static_cast<std::function<bool()>*>(event))());
            },
            const_cast<std::function<bool()>*>(&onStage));
        int status = decoder->open_buffer(const_cast<char*>(file.data()), file.size());
        if (status == LIBRAW_SUCCESS)
            status = decoder->unpack();
        if (status == LIBRAW_SUCCESS)
            status = decoder->dcraw_process();
        if (status == LIBRAW_CANCELLED_BY_CALLBACK)
            return;
        Check(status);
        TRawPicture picture{};
        decoder->get_mem_image_format(&picture.Width, &picture.Height, &picture.Colors, &picture.Bits);
        // take learns the format first and can make room for the picture, then has the rows copied
        // to it, step bytes apart. The function uses the local decoder, so it must be called
        // before take returns.
        take(picture, [&](uint8_t* firstRow, int step, bool blueFirst) {
            Check(decoder->copy_mem_image(firstRow, step, blueFirst));
        });
        // Damaged data doesn't have to stop the decoder, so the picture is given out first, as far
        // as it could be read, and the error follows.
        if (decoder->error_count() > 0)
            Check(LIBRAW_DATA_ERROR);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TLibRawEngine)
