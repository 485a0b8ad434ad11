/*
 * Decodes and encodes PNG pictures through libpng, with one `TPngState` per picture that joins the
 * library's structures to a stream and turns its failures into exceptions. A decoder fills the
 * header on construction; then `Start` fixes the row format, `ReadRow` is called for each row of
 * each pass, and `Finish` reads what follows the pixels. An encoder writes everything before the
 * pixels on construction, and `WriteRows` adds the rest. Interlaced rows are compressed by the
 * library itself, while others arrive already compressed from `CompressPngRows` and are only
 * wrapped into chunks.
 */
#include "codecs/png/png_engine.h"

#include <algorithm>
#include <csetjmp>
#include <cstring>

#include <QtEndian>
#include <png.h>

#include "codecs/guard.h"
#include "codecs/png/png_rows.h"
#include "codecs/row_progress.h"
#include "platform/files/streams.h"

namespace pixolan {

// On an error, the library leaves its functions by a jump, which skips destructors. So all its calls run
// inside `Guarded`, on plain values.
struct TPngState {
    enum TDirection : bool { Reading, Writing };

    TPngState(TStream& stream, TDirection direction);
    ~TPngState() { Destroy(); }
    // The library's callbacks hold the address of this object, so it must stay where it was built.
    TPngState(const TPngState&) = delete;
    TPngState& operator=(const TPngState&) = delete;

    template <typename F>
    void Guarded(F&& calls) {
        // The jump target is valid only while this function is active, so each group of calls sets
        // it anew. The exception is thrown here, after the jump, so that it never has to pass
        // through the library's C frames.
        if (setjmp(png_jmpbuf(Png)))
            RaiseFailure();
        calls();
    }

    void Destroy();
    // An exception kept from the stream goes first and is rethrown unchanged, so the caller learns
    // the cause and not just that bytes were lacking.
    [[noreturn]] void RaiseFailure() const {
        if (ReadError)
            std::rethrow_exception(ReadError);
        throw EImageDataError("PNG", QString::fromLatin1(Message));
    }

    TStream& Stream;
    TDirection Direction;
    std::atomic<bool>* Aborting = nullptr;
    png_structp Png = nullptr;
    png_infop Info = nullptr;
    // A copy, since the library may build its message in a local buffer that is gone after the
    // jump.
    char Message[100] = "";
    std::exception_ptr ReadError;
    int64_t Rest; // bytes that can still be read
};

namespace {

// Holds for width and height separately, and replaces the library's own default limit of
// 1,000,000.
constexpr png_uint_32 LongestSide = 10'000'000;

// Metadata is read separately, with limits of our own.
constexpr png_byte SkippedChunks[] = "tEXt\0zTXt\0iTXt\0iCCP\0eXIf\0sPLT";

// The library requires that this function doesn't return. Copying one byte less than the array
// holds keeps the final zero from its initialisation, so a long message is cut but still
// terminated.
void KeepMessage(png_structp png, png_const_charp message) {
    auto* state = static_cast<TPngState*>(png_get_error_ptr(png));
    std::strncpy(state->Message, message, sizeof state->Message - 1);
    png_longjmp(png, 1);
}

void DropWarning(png_structp, png_const_charp) {}

// A chunk of pixels that is cut off is declared as short as what is left of it, as the library reads chunks
// in pieces of 4 KB and drops an incomplete one.
void ReadBytes(png_structp png, png_bytep bytes, size_t count) {
    constexpr size_t HeaderSize = 8; // length and type
    auto* state = static_cast<TPngState*>(png_get_io_ptr(png));
    if (ReadOrNothing(state->Stream, bytes, int64_t(count), state->ReadError) != int64_t(count))
        png_error(png, "the file ends too early");
    // Subtracted before the check below, so that for a chunk header `Rest` counts only what
    // follows it.
    state->Rest -= int64_t(count);
    // If a header announces 8,192 bytes and 1,000 are left, the library is told 1,000. It then
    // decodes the rows in them, and the error comes only when it wants the checksum.
    if (count == HeaderSize && std::memcmp(bytes + 4, "IDAT", 4) == 0 &&
        qFromBigEndian<uint32_t>(bytes) > state->Rest)
        qToBigEndian(uint32_t(state->Rest), bytes);
}

// A short write raises no error: it sets the caller's flag, if there is one, and the library
// carries on as if the bytes had been taken.
void WriteBytes(png_structp png, png_bytep bytes, size_t count) {
    auto* state = static_cast<TPngState*>(png_get_io_ptr(png));
    if (WriteOrNothing(state->Stream, bytes, int64_t(count)) != int64_t(count) && state->Aborting)
        *state->Aborting = true;
}

// Has to exist although it does nothing: given a null pointer, the library would use its default,
// which treats the I/O pointer as a C `FILE`.
void Flush(png_structp) {}

}

TPngState::TPngState(TStream& stream, TDirection direction)
    : Stream(stream), Direction(direction), Rest(direction == Reading ? BytesLeft(stream) : 0) {
    Png = direction == Reading
              ? png_create_read_struct(PNG_LIBPNG_VER_STRING, this, KeepMessage, DropWarning)
              : png_create_write_struct(PNG_LIBPNG_VER_STRING, this, KeepMessage, DropWarning);
    Info = Png ? png_create_info_struct(Png) : nullptr;
    // Also true if `Png` is null. The destructor doesn't run for an object whose constructor
    // throws, hence the explicit `Destroy`.
    if (!Info) {
        Destroy();
        throw EImageDataError("PNG", "the PNG library can't be used");
    }
    if (direction == Reading)
        png_set_read_fn(Png, this, ReadBytes);
    else
        png_set_write_fn(Png, this, WriteBytes, Flush);
    png_set_user_limits(Png, LongestSide, LongestSide);
}

// The library accepts null structures here and sets both pointers to null, so a partly built state
// can be released too.
void TPngState::Destroy() {
    if (Direction == Reading)
        png_destroy_read_struct(&Png, &Info, nullptr);
    else
        png_destroy_write_struct(&Png, &Info);
}

// ---- Reading ----

static TRGB ToTRGB(const png_color& color) {
    return {color.blue, color.green, color.red};
}

// Scales a sample to 0..255. Deep samples keep their high byte, so 0xABCD gives 0xAB; shallow ones
// are stretched, so 7 of 15 at 4 bits gives 7 * 255 / 15 = 119.
static uint8_t ToByte(int sample, int bitDepth) {
    return uint8_t(bitDepth > 8 ? sample >> (bitDepth - 8) : sample * 255 / ((1 << bitDepth) - 1));
}

static void ReadPalette(const TPngState& state, TPngHeader& header) {
    png_colorp colors = nullptr;
    int count = 0;
    // RGB files may also have a palette, as a suggestion for displays, so a filled `Palette`
    // doesn't mean that pixels are indexes. The colours are copied because the array belongs to
    // the library.
    if (png_get_PLTE(state.Png, state.Info, &colors, &count))
        std::transform(colors, colors + count, std::back_inserter(header.Palette), ToTRGB);
}

static void ReadTransparency(const TPngState& state, TPngHeader& header) {
    png_bytep alpha = nullptr;
    int count = 0;
    png_color_16p color = nullptr;
    const bool hasChunk = png_get_tRNS(state.Png, state.Info, &alpha, &count, &color);
    // Needs `ColorType` to be set. For an RGB file that names a transparent colour only this flag
    // is kept; the colour itself takes effect when the rows are asked for with alpha.
    header.HasAlpha = hasChunk || header.ColorType == pngGrayAlpha || header.ColorType == pngRGBA;
    if (hasChunk && header.ColorType == pngPalette && alpha)
        header.PaletteAlpha = QByteArray(reinterpret_cast<const char*>(alpha), count);
    if (hasChunk && header.ColorType == pngGray && color)
        header.TransparentGray = color->gray;
}

static void ReadBackground(const TPngState& state, TPngHeader& header) {
    png_color_16p color = nullptr;
    if (!png_get_bKGD(state.Png, state.Info, &color))
        return;
    const int depth = header.BitDepth;
    if (header.ColorType == pngPalette) {
        // Needs the palette to have been read before. An index beyond its end leaves the
        // background unset.
        if (color->index < header.Palette.size())
            header.Background = header.Palette[color->index];
    } else if (header.IsGrey()) {
        const uint8_t gray = ToByte(color->gray, depth);
        header.Background = TRGB{gray, gray, gray};
    } else {
        header.Background =
            TRGB{ToByte(color->blue, depth), ToByte(color->green, depth), ToByte(color->red, depth)};
    }
}

TPngDecoder::TPngDecoder(TStream& stream) : fState(std::make_unique<TPngState>(stream, TPngState::Reading)) {
    png_structp png = fState->Png;
    png_infop info = fState->Info;
    fState->Guarded([=] {
        // Each name takes five bytes with its zero, the last one using the terminator of the
        // literal: 30 / 5 = 6 chunks. This must precede `png_read_info`, which is what reads them.
        png_set_keep_unknown_chunks(png, PNG_HANDLE_CHUNK_NEVER, SkippedChunks, sizeof SkippedChunks / 5);
        png_read_info(png, info);
    });
    fHeader.Width = png_get_image_width(png, info);
    fHeader.Height = png_get_image_height(png, info);
    fHeader.BitDepth = png_get_bit_depth(png, info);
    fHeader.ColorType = TPngColorType(png_get_color_type(png, info));
    fHeader.Interlaced = png_get_interlace_type(png, info) != PNG_INTERLACE_NONE;
    // Stays at metres if the file has no pHYs chunk, so `HasPixelShape` is then false and both
    // resolutions remain 0.
    int unit = PNG_RESOLUTION_METER;
    png_get_pHYs(png, info, &fHeader.PixelsPerMetreX, &fHeader.PixelsPerMetreY, &unit);
    fHeader.HasPixelShape = unit != PNG_RESOLUTION_METER;
    ReadPalette(*fState, fHeader);
    ReadTransparency(*fState, fHeader);
    ReadBackground(*fState, fHeader);
}

TPngDecoder::~TPngDecoder() = default;

// To be called once, before the first row. Interlaced pictures of 100 rows then need 700 calls of
// `ReadRow`.
int TPngDecoder::Start(TPngRows rows) {
    png_structp png = fState->Png;
    png_infop info = fState->Info;
    fState->Guarded([=] {
        if (rows != TPngRows::Colors) {
            // Affects samples of 16 bits only, which the file stores with the high byte first.
            png_set_swap(png);
            if (rows == TPngRows::StoredWithAlpha)
                png_set_tRNS_to_alpha(png);
        } else {
            // Together these calls bring every colour type to 8 bits per sample: palettes and
            // greys become three colours, and a transparent colour or palette alpha becomes a
            // fourth byte. A row thus needs 3 or 4 bytes per pixel, whatever `RowBytes` says.
            png_set_expand(png);
            png_set_strip_16(png);
            png_set_gray_to_rgb(png);
            png_set_bgr(png);
        }
        png_set_interlace_handling(png);
        // Has to come after all the settings above, as it fixes the row layout.
        png_read_update_info(png, info);
    });
    return fHeader.Interlaced ? PNG_INTERLACE_ADAM7_PASSES : 1;
}

// The library counts the rows itself, so they must be requested from top to bottom, pass after
// pass.
void TPngDecoder::ReadRow(uint8_t* row) {
    fState->Guarded([=, png = fState->Png] { png_read_row(png, row, nullptr); });
}

// Only valid after the last row of the last pass. Chunks after the pixels are read but not kept,
// as no info structure is given.
void TPngDecoder::Finish() {
    fState->Guarded([png = fState->Png] { png_read_end(png, nullptr); });
}

// ---- Writing ----

// Returns a keyword as the format allows it: 1 to 79 printable Latin-1 characters, single blanks between
// them.
static QByteArray Keyword(const QString& text) {
    QByteArray keyword = text.toLatin1();
    // Control characters, 127 to 160 and blanks all become blanks, which `simplified` then merges
    // and strips from the ends.
    for (char& character : keyword)
        if (uint8_t(character) < 33 || (uint8_t(character) > 126 && uint8_t(character) < 161))
            character = ' ';
    // The cut at 79 can fall just behind a blank, so the end is trimmed once more. The result may
    // be empty.
    return keyword.simplified().left(79).trimmed();
}

namespace {

struct TEncodedText {
    QByteArray Key;
    QByteArray Value;
    bool IsUnicode;
};

}

// Text that survives the way to Latin-1 and back, such as "é", is stored as Latin-1; "€" doesn't
// and is stored as UTF-8. Texts whose keyword comes out empty are dropped.
static std::vector<TEncodedText> EncodeTexts(const std::vector<TPngText>& texts) {
    std::vector<TEncodedText> encoded;
    for (const TPngText& text : texts) {
        const QByteArray key = Keyword(text.Key), latin = text.Value.toLatin1();
        // Readers look for this key among the Unicode texts only.
        const bool isUnicode = key == "XML:com.adobe.xmp" || QString::fromLatin1(latin) != text.Value;
        if (!key.isEmpty())
            encoded.push_back({key, isUnicode ? text.Value.toUtf8() : latin, isUnicode});
    }
    return encoded;
}

static png_color ToPngColor(const TRGB& color) {
    return {color.r, color.g, color.b};
}

// The header must have a background. In a palette picture it has to match an entry exactly, or
// entry 0 is taken.
static png_color_16 ToPngBackground(const TPngHeader& header) {
    const TRGB color = *header.Background;
    png_color_16 background = {};
    if (header.ColorType == pngPalette) {
        const auto entry = std::find(header.Palette.begin(), header.Palette.end(), color);
        background.index = png_byte(entry == header.Palette.end() ? 0 : entry - header.Palette.begin());
    } else if (header.IsGrey()) {
        // The weights add up to 1000, and 500 rounds: pure red gives (76245 + 500) / 1000 = 76.
        // The next line scales this to the bit depth, so 76 becomes 76 * 15 / 255 = 4 at 4 bits.
        const int gray = (color.r * 299 + color.g * 587 + color.b * 114 + 500) / 1000;
        background.gray = png_uint_16(gray * ((1 << header.BitDepth) - 1) / 255);
    } else {
        // 257 maps 255 to 65535 exactly.
        const int scale = header.BitDepth == 16 ? 257 : 1;
        background.red = png_uint_16(color.r * scale);
        background.green = png_uint_16(color.g * scale);
        background.blue = png_uint_16(color.b * scale);
    }
    return background;
}

// The first four bytes of a profile hold its length. With 1,200 bytes of which the header claims
// 1,001, the profile is cut to 1,001, padded to 1,004, and 1,004 is entered as its length. If the
// header claims more than there is, nothing is cut and the real length is entered.
QByteArray ProfileForPNG(QByteArray profile, bool isGrey) {
    constexpr qsizetype HeaderSize = 128;
    if (profile.size() <= HeaderSize)
        return {};
    // Some cameras leave bytes after the profile, and some programs don't pad it to a multiple of four.
    profile.truncate(std::max<int64_t>(qFromBigEndian<uint32_t>(profile.constData()), HeaderSize));
    profile.append((4 - profile.size() % 4) % 4, '\0');
    qToBigEndian(uint32_t(profile.size()), profile.data());

    // Only gives the state a stream to refer to: the setters below fill the info structure and
    // write nothing. It must be declared before `state`, so as to outlive it.
    TMemoryStream nowhere;
    TPngState state(nowhere, TPngState::Writing);
    const auto* bytes = reinterpret_cast<png_const_bytep>(profile.constData());
    const auto size = png_uint_32(profile.size());
    try {
        state.Guarded([=, png = state.Png, info = state.Info] {
            png_set_benign_errors(png, 1);
            // The library compares the colour space of the profile with the colour type of the
            // picture, so a picture of one pixel has to be described first.
            png_set_IHDR(png, info, 1, 1, 8, isGrey ? PNG_COLOR_TYPE_GRAY : PNG_COLOR_TYPE_RGB,
                         PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
            png_set_iCCP(png, info, "ICC profile", PNG_COMPRESSION_TYPE_BASE, bytes, size);
        });
    } catch (const EImageDataError&) {
        return {};
    }
    // With benign errors turned into warnings, a refused profile may raise nothing and merely be
    // missing from the info structure.
    return png_get_valid(state.Png, state.Info, PNG_INFO_iCCP) ? profile : QByteArray();
}

TPngEncoder::TPngEncoder(TStream& stream, std::atomic<bool>* aborting, const TPngHeader& header,
                         const TPngEncoding& encoding)
    : fState(std::make_unique<TPngState>(stream, TPngState::Writing)), fHeader(header), fEncoding(encoding) {
    fState->Aborting = aborting;
    png_structp png = fState->Png;
    png_infop info = fState->Info;

    std::vector<png_color> palette;
    std::transform(header.Palette.begin(), header.Palette.end(), std::back_inserter(palette), ToPngColor);
    // Must live until the guarded calls are over, since the `png_text` items point into its byte
    // arrays.
    const std::vector<TEncodedText> encodedTexts = EncodeTexts(encoding.Texts);
    std::vector<png_text> texts;
    for (const TEncodedText& text : encodedTexts) {
        png_text& item = texts.emplace_back(png_text{});
        item.compression = text.IsUnicode ? PNG_ITXT_COMPRESSION_NONE : PNG_TEXT_COMPRESSION_NONE;
        item.key = const_cast<char*>(text.Key.constData());
        item.text = const_cast<char*>(text.Value.constData());
        item.text_length = size_t(text.IsUnicode ? 0 : text.Value.size());
        item.itxt_length = size_t(text.IsUnicode ? text.Value.size() : 0);
    }

    // From here on there are only plain values, as `Guarded` needs them.
    const TPngHeader* head = &header;
    const TPngEncoding* how = &encoding;
    const png_color* colors = palette.data();
    const int colorCount = int(palette.size());
    const png_text* items = texts.data();
    const int itemCount = int(texts.size());
    const auto* alpha = reinterpret_cast<png_const_bytep>(header.PaletteAlpha.constData());
    const auto* profile = reinterpret_cast<png_const_bytep>(encoding.ColorProfile.constData());
    auto* exif = reinterpret_cast<png_bytep>(const_cast<char*>(encoding.Exif.constData()));
    const png_color_16 background = header.Background ? ToPngBackground(header) : png_color_16{};
    fState->Guarded([=] {
        // If the library objects to an optional chunk such as the profile, that chunk is left out
        // and the picture is still written.
        png_set_benign_errors(png, 1);
        // Comes first because later setters check their data against the colour type and depth.
        png_set_IHDR(png, info, png_uint_32(head->Width), png_uint_32(head->Height), head->BitDepth,
                     head->ColorType, head->Interlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        if (colorCount > 0)
            png_set_PLTE(png, info, colors, colorCount);
        if (!head->PaletteAlpha.isEmpty())
            png_set_tRNS(png, info, alpha, int(head->PaletteAlpha.size()), nullptr);
        if (head->Background)
            png_set_bKGD(png, info, &background);
        if (head->PixelsPerMetreX > 0)
            png_set_pHYs(png, info, head->PixelsPerMetreX, head->PixelsPerMetreY,
                         head->HasPixelShape ? PNG_RESOLUTION_UNKNOWN : PNG_RESOLUTION_METER);
        if (!how->ColorProfile.isEmpty())
            png_set_iCCP(png, info, "ICC profile", PNG_COMPRESSION_TYPE_BASE, profile,
                         png_uint_32(how->ColorProfile.size()));
        if (!how->Exif.isEmpty())
            png_set_eXIf_1(png, info, png_uint_32(how->Exif.size()), exif);
        if (itemCount > 0)
            png_set_text(png, info, items, itemCount);
        // These two settings serve the rows that the library compresses, those of interlaced
        // pictures. For the others, `CompressPngRows` receives `fEncoding`.
        png_set_filter(png, PNG_FILTER_TYPE_DEFAULT, how->Filters);
        png_set_compression_level(png, how->CompressionLevel);
        png_write_info(png, info);
        // Lets `png_write_row` take full rows in each pass and pick the pixels of that pass
        // itself.
        png_set_interlace_handling(png);
    });
}

TPngEncoder::~TPngEncoder() = default;

void TPngEncoder::WriteRows(const TPngRowSource& source, int threads, TProgressRec& progress) {
    png_structp png = fState->Png;
    auto writeChunk = [&](const char* name, const QByteArray& data) {
        fState->Guarded([png, name, bytes = data.constData(), size = size_t(data.size())] {
            png_write_chunk(png, reinterpret_cast<png_const_bytep>(name),
                            reinterpret_cast<png_const_bytep>(bytes), size);
        });
    };
    const int passes = fHeader.Interlaced ? PNG_INTERLACE_ADAM7_PASSES : 1;
    TRowProgress done(progress, passes * fHeader.Height);
    bool goesOn = true;
    if (fHeader.Interlaced) {
        std::vector<uint8_t> row(size_t(fHeader.RowBytes()));
        // Each pass asks the source for every row again, so it must deliver the same samples each
        // time. With 100 rows, i = 250 is row 50 of the third pass.
        for (int64_t i = 0; i < passes * fHeader.Height && goesOn; ++i) {
            source(int(i % fHeader.Height), row.data());
            fState->Guarded([png, samples = row.data()] { png_write_row(png, samples); });
            goesOn = done.Advance();
        }
    } else {
        // Pieces are written as they arrive, so they must come in file order; together they form
        // one compressed stream.
        CompressPngRows(fHeader, fEncoding, threads, source, [&](const QByteArray& piece, int rows) {
            writeChunk("IDAT", piece);
            while (goesOn && rows-- > 0)
                goesOn = done.Advance();
            return goesOn;
        });
    }
    // Written by hand, since `png_write_end` would fail for pixel chunks that didn't pass through
    // the library's own compression. If progress stops the work, the file stays without its end.
    if (goesOn)
        writeChunk("IEND", {});
}

}
