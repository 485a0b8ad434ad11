// The libraries for HEIF end the program when damaged data isn't what they expect, and can't be interrupted
// while they write. So everything is done in a separate process.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include <libheif/heif.h>

#include <QtEndian>

#include "platform/engines/color_management.h"
#include "platform/engines/frames_apart.h"
#include "platform/engines/hevc_quality.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

// The release function is part of the type, so an owner is made from the bare pointer alone, which
// `Take` relies on. An owner that holds null releases nothing.
template <typename T, auto Release>
using TOwned = std::unique_ptr<T, decltype([](T* object) { Release(object); })>;
using TContext = TOwned<heif_context, heif_context_free>;
using THandle = TOwned<heif_image_handle, heif_image_handle_release>;
using TImage = TOwned<heif_image, heif_image_release>;

// The library returns its errors as values. Raising them here lets the owners on the way out
// release what they hold, so callers need no cleanup of their own.
void Check(const heif_error& error) {
    if (error.code != heif_error_Ok)
        throw EPlatformError("HEIF: " + QString::fromUtf8(error.message));
}

// Calls a function of the library that returns a new object through its last argument.
template <typename Owner, typename F>
Owner Take(F make) {
    // Stays null if the call fails before it makes anything.
    typename Owner::pointer object = nullptr;
    const heif_error error = make(&object);
    // The object gets its owner before the error is checked, so that it is released even when the
    // library returns both.
    Owner owner(object);
    Check(error);
    return owner;
}

// Chooses the format from the handle alone, before anything is decoded. `Facts` and `DecodeImage`
// both ask here, so the announced format is that of the pixels. A picture of 10 bits without
// transparency gives RGBX64, one of 8 bits RGB888.
QImage::Format FormatOf(const heif_image_handle* handle) {
    const bool isDeep = heif_image_handle_get_luma_bits_per_pixel(handle) > 8;
    if (!heif_image_handle_has_alpha_channel(handle))
        return isDeep ? QImage::Format_RGBX64 : QImage::Format_RGB888;
    // The library leaves premultiplied colours as they are stored, so the format has to say it.
    // Otherwise half-transparent places would be shown too dark.
    if (heif_image_handle_is_premultiplied_alpha(handle))
        return isDeep ? QImage::Format_RGBA64_Premultiplied : QImage::Format_RGBA8888_Premultiplied;
    return isDeep ? QImage::Format_RGBA64 : QImage::Format_RGBA8888;
}

// Samples of 10 or 12 bits are stretched over 16.
void CopyDeepRow(const uint16_t* from, int channels, int bits, uint16_t* to, int width) {
    // The largest sample, 1023 for 10 bits. The sample 512 becomes (512 * 65535 + 511) / 1023 =
    // 32800. Larger samples are cut to `most`, so that the result fits 16 bits. Even with 16 bits
    // the sum stays below 2^32.
    const uint32_t most = (1u << bits) - 1;
    // The source has three or four samples per pixel, the target has four. A missing fourth one is
    // filled with 65535, which is opaque.
    for (int x = 0; x < width; ++x, from += channels, to += 4)
        for (int channel = 0; channel < 4; ++channel)
            to[channel] = uint16_t(channel < channels
                                       ? (std::min<uint32_t>(from[channel], most) * 65535 + most / 2) / most
                                       : 65535);
}

// Serves whole pictures and thumbnails alike. Pixels of 8 bits are passed on without a copy,
// deeper ones are stretched into a new image.
QImage DecodeImage(const heif_image_handle* handle) {
    const QImage::Format format = FormatOf(handle);
    const bool hasAlpha = heif_image_handle_has_alpha_channel(handle);
    // The deep formats of `FormatOf` have 64 bits per pixel, the others 24 or 32.
    const bool isDeep = QImage::toPixelFormat(format).bitsPerPixel() == 64;
    // Decoding needs memory for the coded planes and for the colours that are made of them.
    const int64_t area = int64_t(heif_image_handle_get_width(handle)) * heif_image_handle_get_height(handle);
    // Deep samples take two bytes instead of one, hence 14 bytes per pixel instead of 7. A picture
    // of 4000 x 3000 pixels asks for 84 million bytes with 8 bits and for 168 million with more.
    if (!IsMemoryAvailable(area * (isDeep ? 14 : 7)))
        throw std::bad_alloc();
    // Asks for one plane with the colours side by side, as QImage stores them. LE puts the low
    // byte of deep samples first, so that `CopyDeepRow` can read them as numbers on a
    // little-endian processor.
    const heif_chroma chroma =
        isDeep ? (hasAlpha ? heif_chroma_interleaved_RRGGBBAA_LE : heif_chroma_interleaved_RRGGBB_LE)
               : (hasAlpha ? heif_chroma_interleaved_RGBA : heif_chroma_interleaved_RGB);
    // Without options the library applies the rotation and mirroring that the file asks for.
    // `Facts` relies on this when it reports an upright picture.
    TImage image = Take<TImage>(
        [&](auto result) { return heif_decode_image(handle, result, heif_colorspace_RGB, chroma, nullptr); });
    // The distance between rows in bytes. It can be larger than the pixels of a row need, so rows
    // are found with it and not with the width.
    int stride = 0;
    uint8_t* rows = heif_image_get_plane(image.get(), heif_channel_interleaved, &stride);
    const int width = heif_image_get_width(image.get(), heif_channel_interleaved);
    const int height = heif_image_get_height(image.get(), heif_channel_interleaved);
    // The bits that are in use, such as 10, and not the 16 in which they are stored.
    const int bits = heif_image_get_bits_per_pixel_range(image.get(), heif_channel_interleaved);
    // With 0 bits `CopyDeepRow` would divide by zero, and with more than 16 its sums would no
    // longer fit 32 bits.
    if (!rows || width < 1 || height < 1 || bits < 1 || bits > 16)
        throw EPlatformError("HEIF: the picture has no pixels");
    // QImage uses the library's rows in place. `release` hands the library's image over to the
    // cleanup function, which frees it when the last copy of the QImage is gone.
    if (!isDeep)
        return QImage(
            rows, width, height, stride, format,
            [](void* owned) { heif_image_release(static_cast<heif_image*>(owned)); }, image.release());
    // Without enough memory QImage is null and has a height of 0. The loop asks the image for its
    // height, so it then writes nothing and the null image is returned.
    QImage pixels(width, height, format);
    for (int y = 0; y < pixels.height(); ++y)
        CopyDeepRow(reinterpret_cast<const uint16_t*>(rows + int64_t(y) * stride), hasAlpha ? 4 : 3, bits,
                    reinterpret_cast<uint16_t*>(pixels.scanLine(y)), width);
    return pixels;
}

// Returns the first block of a type and, if one is given, of a content type. Skips a block that is longer
// than the file, as it repeats the same bytes again and again.
QByteArray MetadataOf(const heif_image_handle* handle, qsizetype fileSize, const char* type,
                      QByteArrayView contentType = {}) {
    // The number and the list are asked for with the same type, so the list fills the vector
    // exactly.
    std::vector<heif_item_id> ids(size_t(heif_image_handle_get_number_of_metadata_blocks(handle, type)));
    heif_image_handle_get_list_of_metadata_block_IDs(handle, type, ids.data(), int(ids.size()));
    for (heif_item_id id : ids) {
        const qsizetype size = qsizetype(heif_image_handle_get_metadata_size(handle, id));
        if (size > fileSize)
            continue;
        QByteArray block(size, 0);
        // The content type is compared before anything is copied. A block that can't be read is
        // passed over, and the next one gets its chance.
        if ((contentType.isEmpty() ||
             contentType == heif_image_handle_get_metadata_content_type(handle, id)) &&
            heif_image_handle_get_metadata(handle, id, block.data()).code == heif_error_Ok)
            return block;
    }
    return {};
}

// The block begins with the distance to its TIFF header.
QByteArray ExifOf(const heif_image_handle* handle, qsizetype fileSize) {
    // When the distance is 6, as with "Exif" and two zero bytes before the header, the data begins
    // at byte 4 + 6 = 10. Fewer than 4 bytes hold no distance, and one that leads behind the block
    // gives empty data.
    const QByteArray block = MetadataOf(handle, fileSize, "Exif");
    return block.size() < 4 ? QByteArray()
                            : block.mid(4 + qsizetype(qFromBigEndian<uint32_t>(block.constData())));
}

// Makes a profile for files that describe their colours by code numbers. The matrix among these
// numbers isn't passed on, as the decoded pixels are RGB already. Empty when the file has no such
// numbers.
QByteArray ProfileOfNumbers(const heif_image_handle* handle) {
    heif_color_profile_nclx* found = nullptr;
    if (heif_image_handle_get_nclx_color_profile(handle, &found).code != heif_error_Ok)
        return {};
    const TOwned<heif_color_profile_nclx, heif_nclx_color_profile_free> colors(found);
    return RGBProfileOfNumbers(colors->color_primaries, colors->transfer_characteristics);
}

// Keeps one file open for all its frames. Frames are counted from 0, and each call fetches its own
// handle by that number.
class THeifDecoder final : public IFrameDecoder {
public:
    // The library reads from `fFile` without copying it, so these bytes must stay in place as long
    // as the context exists.
    explicit THeifDecoder(const QByteArray& file) : fFile(file) {
        // By default the library refuses long panoramas, even those that it has written.
        constexpr int LongestSide = 65536;
        // Set before the file is read, so that the limit already holds then.
        heif_context_set_maximum_image_size_limit(fContext.get(), LongestSide);
        Check(heif_context_read_from_memory_without_copy(fContext.get(), fFile.constData(),
                                                         size_t(fFile.size()), nullptr));
        fImages.resize(size_t(heif_context_get_number_of_top_level_images(fContext.get())));
        heif_context_get_list_of_top_level_image_IDs(fContext.get(), fImages.data(), int(fImages.size()));
        heif_item_id primary = 0;
        Check(heif_context_get_primary_image_ID(fContext.get(), &primary));
        // Puts the primary picture first and leaves the order of the others: 3, 5, 7 with 5 as the
        // primary one becomes 5, 3, 7. So index 0 is the picture that the file wants shown.
        std::stable_partition(fImages.begin(), fImages.end(), [=](heif_item_id id) { return id == primary; });
    }

    int FrameCount() override { return int(fImages.size()); }

    TFrameFacts Facts(int index) override {
        const THandle handle = Handle(index);
        // The size is 0 when the file has no ICC profile. Then the profile is made from the colour
        // numbers.
        QByteArray profile(qsizetype(heif_image_handle_get_raw_color_profile_size(handle.get())), 0);
        if (!profile.isEmpty())
            Check(heif_image_handle_get_raw_color_profile(handle.get(), profile.data()));
        // Width and height are those after rotation. Together with `IsUpright` this tells the
        // caller that no further turn is needed, whatever orientation Exif names.
        return {
            .Size = {heif_image_handle_get_width(handle.get()), heif_image_handle_get_height(handle.get())},
            .Format = FormatOf(handle.get()),
            .Profile = profile.isEmpty() ? ProfileOfNumbers(handle.get()) : profile,
            .Exif = ExifOf(handle.get(), fFile.size()),
            .Xmp = MetadataOf(handle.get(), fFile.size(), "mime", "application/rdf+xml"),
            .IsUpright = true};
    }

    QImage Decode(int index, int) override { return DecodeImage(Handle(index).get()); }

    QImage Thumbnail(int index) override {
        const THandle handle = Handle(index);
        heif_item_id id;
        // At most one thumbnail is asked for. `id` is set only if the answer is at least 1, so it
        // must not be used before this test.
        if (heif_image_handle_get_list_of_thumbnail_IDs(handle.get(), &id, 1) < 1)
            return {};
        // The thumbnail's handle is a temporary object that lives until `DecodeImage` has
        // returned.
        return DecodeImage(Take<THandle>([&](auto result) {
                               return heif_image_handle_get_thumbnail(handle.get(), id, result);
                           }).get());
    }

private:
    // The index isn't checked, so it has to be from 0 to `FrameCount()` - 1.
    THandle Handle(int index) {
        return Take<THandle>([&](auto result) {
            return heif_context_get_image_handle(fContext.get(), fImages[size_t(index)], result);
        });
    }

    // Must stay before `fContext`. Members are destroyed in reverse order, so the context is gone
    // before the bytes it reads from.
    const QByteArray fFile;
    TContext fContext{heif_context_alloc()};
    std::vector<heif_item_id> fImages;
};

// Copies a picture into an image of the library with 8 bits per sample. Deeper pictures lose their
// extra bits here, and premultiplied colours are converted back to plain ones.
TImage ImageOf(const QImage& source) {
    const bool hasAlpha = source.hasAlphaChannel();
    const QImage pixels = source.convertToFormat(hasAlpha ? QImage::Format_RGBA8888 : QImage::Format_RGB888);
    TImage image = Take<TImage>([&](auto result) {
        return heif_image_create(pixels.width(), pixels.height(), heif_colorspace_RGB,
                                 hasAlpha ? heif_chroma_interleaved_RGBA : heif_chroma_interleaved_RGB,
                                 result);
    });
    Check(heif_image_add_plane(image.get(), heif_channel_interleaved, pixels.width(), pixels.height(), 8));
    int stride = 0;
    uint8_t* rows = heif_image_get_plane(image.get(), heif_channel_interleaved, &stride);
    // Copied row by row, as both sides pad their rows differently. QImage fills them up to
    // multiples of 4 bytes, so 5 pixels of RGB take 15 bytes in a row of 16.
    for (int y = 0; y < pixels.height(); ++y)
        std::memcpy(rows + int64_t(y) * stride, pixels.constScanLine(y),
                    size_t(pixels.width()) * (hasAlpha ? 4 : 3));
    return image;
}

class THeifReader final : public TFrameReader {
public:
    THeifReader() { heif_init(nullptr); }

private:
    std::unique_ptr<IFrameDecoder> Open(const QByteArray& file) override {
        return std::make_unique<THeifDecoder>(file);
    }

    // The order of steps matters: the encoder is set up before the picture is encoded, Exif and
    // XMP are attached to the encoded frame, and the file is written last. Any failure on the way
    // raises an exception.
    QByteArray Encode(const QImage& pixels, const TFrameFacts& facts,
                      const TFrameEncoding& encoding) override {
        const TContext context(heif_context_alloc());
        const auto encoder = Take<TOwned<heif_encoder, heif_encoder_release>>([&](auto result) {
            return heif_context_get_encoder_for_format(
                context.get(), encoding.IsAV1 ? heif_compression_AV1 : heif_compression_HEVC, result);
        });
        const TOwned<heif_encoding_options, heif_encoding_options_free> options(
            heif_encoding_options_alloc());
        const TOwned<heif_color_profile_nclx, heif_nclx_color_profile_free> colors(
            heif_nclx_color_profile_alloc());
        // The library counts quality from 0 to 100. HEVC gets a value converted by
        // `HEVCQualityOf`, AV1 the plain one. The result is rounded, as a product like 0.29 * 100
        // can lie just below 29 and would be cut to 28.
        const double quality = encoding.Quality * 100;
        Check(heif_encoder_set_lossy_quality(
            encoder.get(), int(std::lround(encoding.IsAV1 ? quality : HEVCQualityOf(quality)))));
        // The encoder's default, "slow", takes three times as long for files that are 2 to 3 % smaller.
        if (!encoding.IsAV1)
            Check(heif_encoder_set_parameter_string(encoder.get(), "preset", "medium"));
        // Lossless pictures get the full colour resolution whatever `Subsampling` says. Values
        // other than 2 and 3 mean 4:2:0.
        Check(heif_encoder_set_parameter(encoder.get(), "chroma",
                                         encoding.IsLossless || encoding.Subsampling == 3 ? "444"
                                         : encoding.Subsampling == 2                      ? "422"
                                                                                          : "420"));
        const TImage image = ImageOf(pixels);
        if (encoding.IsLossless) {
            // Stores RGB, as the conversion to luminance and colour differences would round, and half the
            // colour resolution would lose more.
            Check(heif_encoder_set_lossless(encoder.get(), true));
            colors->matrix_coefficients = heif_matrix_coefficients_RGB_GBR;
            Check(heif_image_set_nclx_color_profile(image.get(), colors.get()));
            // The options merely point to `colors`, which therefore has to exist until the frame
            // is encoded.
            options->output_nclx_profile = colors.get();
            // The workaround would leave out the numbers that tell a reader that the samples are
            // RGB.
            options->macOS_compatibility_workaround_no_nclx_profile = false;
            // An ICC profile doesn't name the matrix, so the numbers must be stored beside it.
            options->save_two_colr_boxes_when_ICC_and_nclx_available = true;
        }
        if (!facts.Profile.isEmpty())
            Check(heif_image_set_raw_color_profile(image.get(), "prof", facts.Profile.constData(),
                                                   size_t(facts.Profile.size())));
        // The library's enumeration has the values 1 to 8 of Exif, where 6 is a quarter turn
        // clockwise. The turn is noted in the file, and the pixels stay as they are.
        options->image_orientation = heif_orientation(facts.Orientation);
        const THandle frame = Take<THandle>([&](auto result) {
            return heif_context_encode_image(context.get(), image.get(), encoder.get(), options.get(),
                                             result);
        });
        // The data begins with the TIFF header, as `ExifOf` returns it. The library puts the
        // distance before it.
        if (!facts.Exif.isEmpty())
            Check(heif_context_add_exif_metadata(context.get(), frame.get(), facts.Exif.constData(),
                                                 int(facts.Exif.size())));
        if (!facts.Xmp.isEmpty())
            Check(heif_context_add_XMP_metadata(context.get(), frame.get(), facts.Xmp.constData(),
                                                int(facts.Xmp.size())));

        QByteArray file;
        // The library takes a plain C function here, so the lambda captures nothing and gets
        // `file` through the last argument of `heif_context_write`. It appends, so the data may
        // come in several parts.
        heif_writer writer{1, [](heif_context*, const void* data, size_t size, void* bytes) {
                               static_cast<QByteArray*>(bytes)->append(static_cast<const char*>(data),
                                                                       qsizetype(size));
                               return heif_error{heif_error_Ok, heif_suberror_Unspecified, ""};
                           }};
        Check(heif_context_write(context.get(), &writer, &file));
        return file;
    }
};

}

// The side that the program calls. Apart from the version, which involves no file data, it leaves
// the work to the separate process, where `THeifReader` uses the library.
class THeifEngine final : public IHeifEngine {
public:
    QString Version() const override { return heif_get_version(); }

    std::unique_ptr<IFrameDecoder> Open(const QByteArray& file) override {
        return OpenFramesApart(EngineName, file);
    }

    // `goesOn` is handed to the waiting side, as `THeifReader::Encode` has no means to stop.
    QByteArray Encode(const QImage& pixels, const TFrameFacts& facts, const TFrameEncoding& encoding,
                      const std::function<bool()>& goesOn) override {
        return EncodeFrameApart(EngineName, pixels, facts, encoding, goesOn);
    }
};

}

PIXOLAN_ENGINE(pixolan::THeifEngine)
PIXOLAN_READER(pixolan::THeifReader)
