// The library ends the program when damaged data contradicts what it expects. That happens in high-throughput
// coding, which is rare, so such files are read in a separate process. For other files this would cost a
// quarter of a second per photograph.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <future>
#include <memory>
#include <thread>

#include <openjpeg.h>

#include <QScopeGuard>

#include "platform/engines/jpeg2000_engine.h"
#include "platform/engines/packing.h"
#include "platform/engines/reader_process.h"
#include "platform/engines/stream_provider.h"
#include "platform/files/streams.h"
#include "platform/memory.h"
#include "platform/memory_share.h"

namespace pixolan {

namespace {

using TImage = std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)>;

// Any container but `jkFile` is taken for a bare codestream. The library doesn't find out the
// format by itself, so a wrong container makes reading fail.
OPJ_CODEC_FORMAT FormatOf(TJ2kContainer container) {
    return container == jkFile ? OPJ_CODEC_JP2 : OPJ_CODEC_J2K;
}

// Rounds up, as JPEG 2000 does for the sizes of components: 7 pixels with a step of 2 give 4
// samples. Meant for values from 0 upwards and positive divisors.
int64_t DivideUp(int64_t value, int64_t divisor) {
    return (value + divisor - 1) / divisor;
}

// One run of the library over a stream. The library counts positions from where the stream stands at the
// start.
class TSession {
public:
    // Takes over the codec, also when the constructor fails. The library keeps the address of the
    // session for its callbacks, so a session has to stay where it was made.
    TSession(TStream& stream, opj_codec_t* codec, bool isInput)
        : fProvider(stream), fStart(stream.Position()),
          fStream(opj_stream_create(1 << 18, isInput), opj_stream_destroy), fCodec(codec, opj_destroy_codec) {
        // Either may be null when memory is short, so this comes before their first use.
        Require(fCodec && fStream);
        opj_set_error_handler(codec, NoteError, this);
        opj_stream_set_user_data(Stream(), this, nullptr);
        // The library needs to know how much input there is, counted from the start of the picture
        // and not of the stream.
        if (isInput)
            opj_stream_set_user_data_length(Stream(), fProvider.size() - fStart);
        opj_stream_set_read_function(Stream(), Read);
        opj_stream_set_write_function(Stream(), Write);
        opj_stream_set_skip_function(Stream(), Skip);
        opj_stream_set_seek_function(Stream(), Seek);
    }

    opj_codec_t* Codec() const { return fCodec.get(); }
    opj_stream_t* Stream() const { return fStream.get(); }
    // Turns a failed call into an exception. An error of the stream comes first, since the
    // library's own message would only tell its consequence. It is looked for even when the
    // library reports success.
    void Require(bool success) const {
        fProvider.RethrowReadError();
        if (!success)
            throw EPlatformError("JPEG 2000: " + (fError.isEmpty() ? "the data can't be processed" : fError));
    }

private:
    static TSession& Of(void* session) { return *static_cast<TSession*>(session); }

    // Keeps the first error, as it tells the cause. The library's threads call this function too, one at a
    // time.
    static void NoteError(const char* text, void* session) {
        if (Of(session).fError.isEmpty())
            Of(session).fError = QString::fromUtf8(text).trimmed();
    }
    // The library expects -1, and not 0, when no more bytes come. The end of the data and an error
    // look the same to it; `Require` tells them apart afterwards.
    static OPJ_SIZE_T Read(void* buffer, OPJ_SIZE_T count, void* session) {
        const int64_t read = Of(session).fProvider.silent_read(buffer, count);
        return read > 0 ? read : -1;
    }
    static OPJ_SIZE_T Write(void* buffer, OPJ_SIZE_T count, void* session) {
        const int64_t written = Of(session).fProvider.silent_write(buffer, count);
        return written > 0 ? written : -1;
    }
    // `tell` counts from the start of the stream, `Seek` from the start of the picture. With a
    // start of 100, a position of 150 and a skip of 20, `Seek` gets 70 and goes to 170.
    static OPJ_OFF_T Skip(OPJ_OFF_T count, void* session) {
        return Seek(Of(session).fProvider.tell() + count - Of(session).fStart, session) ? count : -1;
    }
    // An output stream grows when it is written to behind its end, so such positions are allowed.
    static OPJ_BOOL Seek(OPJ_OFF_T position, void* session) {
        // A negative position would lie before the picture, in data that belongs to someone else.
        return position >= 0 && Of(session).fProvider.seek(Of(session).fStart + position, soBeginning);
    }

    // The order of the members matters. They are destroyed from the last to the first, so the
    // codec and the stream go before the error text and the provider that their callbacks use.
    TPXVCLStreamProvider fProvider;
    int64_t fStart;
    QString fError;
    std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)> fStream;
    std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)> fCodec;
};

opj_cparameters_t ParametersOf(const TJ2kEncoding& encoding) {
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    parameters.tile_size_on = true;
    parameters.cp_tdx = encoding.TileWidth;
    parameters.cp_tdy = encoding.TileHeight;
    // Each resolution halves the tiles. The library damages a tile of which no pixel is left.
    const int narrowest =
        std::min((encoding.Width - 1) % encoding.TileWidth, (encoding.Height - 1) % encoding.TileHeight) + 1;
    // The library starts with 6 resolutions, which halve a tile 5 times. With 10 pixels the loop
    // stops at 4, as 10 >> 3 is 1. It ends at 1 at the latest, because `narrowest` is at least 1.
    while (narrowest >> (parameters.numresolution - 1) == 0)
        --parameters.numresolution;
    // Chooses the wavelet whose results are rounded. The other one works with whole numbers and
    // can be undone exactly.
    parameters.irreversible = encoding.IsLossy;
    // The library turns RGB into luminance and colour differences, which compress better. Other
    // colours are stored as they come.
    parameters.tcp_mct = encoding.Colors == TJ2kEncoding::RGB;
    parameters.prog_order = encoding.ResolutionsFirst ? OPJ_RLCP : OPJ_LRCP;
    parameters.tcp_numlayers = 1;
    // Just one of the two targets is switched on: a signal-to-noise ratio in decibels, or a factor
    // by which the data shrinks, where 20 means a twentieth.
    if (encoding.SignalToNoise > 0) {
        parameters.cp_fixed_quality = true;
        parameters.tcp_distoratio[0] = float(encoding.SignalToNoise);
    } else {
        parameters.cp_disto_alloc = true;
        parameters.tcp_rates[0] = float(encoding.Ratio);
    }
    return parameters;
}

// Describes the picture to the encoder without its samples, which follow tile by tile. There must
// be at least one component.
TImage ImageOf(const TJ2kEncoding& encoding) {
    std::vector<opj_image_cmptparm_t> components;
    for (const TJ2kSampleFormat& format : encoding.Components) {
        opj_image_cmptparm_t& component = components.emplace_back();
        component.dx = format.StepX;
        component.dy = format.StepY;
        // Rounded up like the columns in `GatherTile`, so that both agree: a width of 1001 with a
        // step of 2 gives 501.
        component.w = DivideUp(encoding.Width, format.StepX);
        component.h = DivideUp(encoding.Height, format.StepY);
        component.prec = format.Precision;
    }
    // Indexed by `encoding.Colors`, so the order has to be that of its enumeration.
    constexpr OPJ_COLOR_SPACE spaces[] = {OPJ_CLRSPC_GRAY, OPJ_CLRSPC_SRGB, OPJ_CLRSPC_SYCC};
    TImage image(opj_image_tile_create(components.size(), components.data(), spaces[encoding.Colors]),
                 opj_image_destroy);
    if (!image)
        throw std::bad_alloc();
    image->x1 = encoding.Width;
    image->y1 = encoding.Height;
    // An even number of components means that the last one is transparency: 2 are grey with alpha
    // and 4 are colours with alpha, while 1 and 3 have none.
    image->comps[components.size() - 1].alpha = components.size() % 2 == 0;
    return image;
}

// Collects the samples of a tile, one component after the other, in bytes where they fit. Returns false when
// the work must stop.
bool GatherTile(const TJ2kEncoding& encoding, int left, int top, const IJpeg2000Engine::TGiveSamples& give,
                std::vector<uint8_t>& tile) {
    // Tiles at the right and lower edge end with the picture, so they can be smaller than the
    // others.
    const int right = std::min(left + encoding.TileWidth, encoding.Width);
    const int bottom = std::min(top + encoding.TileHeight, encoding.Height);
    tile.clear();
    for (size_t i = 0; i < encoding.Components.size(); ++i) {
        const TJ2kSampleFormat& format = encoding.Components[i];
        // Both ends are rounded up, so neighbouring tiles neither share nor miss a column. With a
        // step of 2, a tile from 0 to 5 has the columns 0 to 2, and the next one, up to 10, has 3
        // and 4.
        const int column = int(DivideUp(left, format.StepX));
        std::vector<uint16_t> samples(DivideUp(right, format.StepX) - column);
        // Views the same memory that `give` fills anew for each row.
        const auto* bytes = reinterpret_cast<const uint8_t*>(samples.data());
        for (int row = int(DivideUp(top, format.StepY)); row < DivideUp(bottom, format.StepY); ++row) {
            if (!give(int(i), column, row, samples))
                return false;
            // The library wants one byte for samples of up to 8 bits and two for deeper ones, in
            // the processor's byte order. A row of 256 samples adds 256 or 512 bytes.
            if (format.Precision <= 8)
                tile.insert(tile.end(), samples.begin(), samples.end());
            else
                tile.insert(tile.end(), bytes, bytes + 2 * samples.size());
        }
    }
    return true;
}

// The planes point into the image, so the two have to be kept together. Moving them is fine, as
// the image itself stays at its address.
struct TDecoded {
    TImage Image; // owns the samples
    std::vector<TJ2kPlane> Planes;
};

// Reads the header first, then waits for its share of memory, and decodes last. `goesOn` is asked
// before the long step, not during it.
TDecoded Decode(TStream& stream, const TJ2kDecoding& decoding, const std::function<bool()>& goesOn) {
    TSession session(stream, opj_create_decompress(FormatOf(decoding.Container)), true);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    // How many times the picture is halved: 2 gives a quarter of the width and height.
    parameters.cp_reduce = decoding.Reduction;
    session.Require(opj_setup_decoder(session.Codec(), &parameters));
    // The library's tolerant mode reads behind the end of damaged data.
    opj_decoder_set_strict_mode(session.Codec(), true);
    // With 0 the library works in the calling thread alone.
    opj_codec_set_threads(session.Codec(), decoding.Threads > 1 ? decoding.Threads : 0);

    opj_image_t* header = nullptr;
    const bool hasHeader = opj_read_header(session.Stream(), session.Codec(), &header);
    // The header gets its owner before the result is checked, so that it is released if reading
    // failed halfway.
    TImage image(header, opj_image_destroy);
    session.Require(hasHeader);
    // Limits the work to the rows from `Top` to `Bottom` over the full width. A `Bottom` of 0
    // means the whole picture.
    if (decoding.Bottom > 0)
        session.Require(opj_set_decode_area(session.Codec(), header, header->x0, decoding.Top, header->x1,
                                            decoding.Bottom));
    // This includes pictures that were cancelled and are still being decoded.
    constexpr int64_t MostMemory = 640 << 20;
    int64_t bytes = 0;
    // Counted after the area is set, since that changes the sizes of the components. Samples take
    // 4 bytes whatever their precision, so 4000 x 3000 pixels with three components need 144
    // million bytes.
    for (const opj_image_comp_t& component : std::span(image->comps, image->numcomps))
        bytes += int64_t(component.w) * component.h * int64_t(sizeof *component.data);
    // Held until this function returns, so it covers the decoding.
    const TMemoryShare share(bytes, MostMemory, goesOn);
    // The picture may have been cancelled in the meantime, and then decoding shouldn't even begin.
    session.Require(goesOn());
    session.Require(opj_decode(session.Codec(), session.Stream(), header));

    std::vector<TJ2kPlane> planes;
    for (const opj_image_comp_t& component : std::span(image->comps, image->numcomps)) {
        // The library can report success and still leave a component without samples.
        session.Require(component.data && component.w > 0 && component.h > 0);
        // The library reduces width and height, but leaves the position in full size. With a
        // reduction of 2, a position of 5 becomes 5 / 4, rounded up to 2.
        const int64_t scale = int64_t(1) << decoding.Reduction;
        planes.push_back({{int(component.prec), component.sgnd != 0, int(component.dx), int(component.dy)},
                          DivideUp(component.x0, scale),
                          DivideUp(component.y0, scale),
                          int(component.w),
                          int(component.h),
                          component.data});
    }
    return {std::move(image), std::move(planes)};
}

// A file in memory that gives no more bytes once it isn't wanted.
class TWantedFile final : public TMemoryStream {
public:
    using TMemoryStream::TMemoryStream;
    // Giving 0 looks like the end of the file, so a cancelled decoder fails at its next read and
    // frees its memory.
    int64_t Read(void* buffer, int64_t count) override {
        return IsWanted ? TMemoryStream::Read(buffer, count) : 0;
    }

    // Written by the caller's thread while the decoding thread reads it.
    std::atomic<bool> IsWanted = true;
};

// The library can't be interrupted while it works on a tile. A caller that cancels doesn't wait for that.
TDecoded DecodeWhileWanted(const QByteArray& bytes, const TJ2kDecoding& decoding,
                           const std::function<bool()>& goesOn) {
    // Shared, as the decoding thread may outlive this call. For the same reason the task copies
    // `decoding` and refers to nothing of the caller.
    const auto file = std::make_shared<TWantedFile>(bytes);
    // Runs on every way out, also when `goesOn` throws. After a finished decoding it has no
    // effect.
    const QScopeGuard stop([&] { file->IsWanted = false; });
    // The task carries an exception of `Decode` over to `decoded.get()`. If it left the thread
    // instead, it would end the program.
    std::packaged_task<TDecoded()> task(
        [file, decoding] { return Decode(*file, decoding, [&] { return bool(file->IsWanted); }); });
    std::future<TDecoded> decoded = task.get_future();
    std::thread(std::move(task)).detach();
    constexpr std::chrono::milliseconds Pause{20};
    // Asks about every 20 milliseconds whether to go on, and returns at once when the picture is
    // ready. `goesOn` is called in the caller's thread, while the other thread sees just the flag.
    while (decoded.wait_for(Pause) != std::future_status::ready)
        if (!goesOn())
            throw EPlatformError("JPEG 2000: reading was cancelled");
    return decoded.get();
}

// Whether any header, also that of a tile, may ask for high-throughput coding. It does no harm when
// compressed data looks like such a header.
bool IsHighThroughput(const QByteArray& file) {
    constexpr uint8_t CodingStyle = 0x52, StyleOfComponent = 0x53, HighThroughput = 0x40, LargestSide = 8;
    // Places behind the end count as 0. That can't have the bit for high throughput, so a file
    // that is cut off needs no further checks.
    const auto byteAt = [&](qsizetype place) { return uint8_t(place < file.size() ? file[place] : 0); };
    for (qsizetype at = file.indexOf('\xFF'); at >= 0; at = file.indexOf('\xFF', at + 1)) {
        const uint8_t marker = byteAt(at + 1);
        // The two bytes after the marker are the length of the header. These headers are shorter
        // than 256 bytes, so the first of them has to be 0.
        if ((marker != CodingStyle && marker != StyleOfComponent) || byteAt(at + 2) != 0)
            continue;
        // The marker names the number of resolutions, the two sides of a block, and how it is coded. A
        // component's number has one byte or two.
        for (const int place : {marker == CodingStyle ? 9 : 6, marker == CodingStyle ? 9 : 7})
            if (byteAt(at + place + 1) <= LargestSide && byteAt(at + place + 2) <= LargestSide &&
                (byteAt(at + place + 3) & HighThroughput))
                return true;
    }
    return false;
}

// Runs in the other process.
class TJ2kReader final : public IReader {
public:
    // Returns the number of planes, the planes themselves, and the samples of each.
    QByteArray Answer(const QByteArray& request) override {
        // The request holds the bytes of `TJ2kDecoding` and then the file. After the first read
        // the stream stands at the file, where `TSession` begins to count.
        TMemoryStream file(request);
        TJ2kDecoding decoding;
        file.ReadBuffer(&decoding, sizeof decoding);
        // Nobody can be asked here. Cancelling is up to the process that waits in `Ask`.
        const TDecoded decoded = Decode(file, decoding, [] { return true; });
        const std::span planes(decoded.Planes);
        QByteArray answer = BytesOf(planes.size());
        // The planes are copied as they lie in memory, so both processes need the same layout of
        // `TJ2kPlane`. The pointers among them mean nothing to the other side, and `Take` replaces
        // them.
        answer.append(reinterpret_cast<const char*>(planes.data()), qsizetype(planes.size_bytes()));
        for (const TJ2kPlane& plane : planes)
            answer.append(reinterpret_cast<const char*>(plane.Samples), SizeOf(plane));
        return answer;
    }

    // Reads in the calling process what `Answer` has written. The planes point into `answer`, so
    // they can be used only until `take` returns.
    static void Take(const QByteArray& answer, const IJpeg2000Engine::TTakePlanes& take) {
        const auto count = ValueIn<size_t>(answer);
        const char *next = answer.constData() + sizeof count, *const end = answer.constData() + answer.size();
        // Divides instead of multiplying, since a damaged count could make the product overflow
        // and pass.
        Require(count <= size_t(end - next) / sizeof(TJ2kPlane));
        std::vector<TJ2kPlane> planes(count);
        std::memcpy(planes.data(), next, count * sizeof(TJ2kPlane));
        next += count * sizeof(TJ2kPlane);
        for (TJ2kPlane& plane : planes) {
            // Each plane is compared with the bytes that are left before `next` moves on, so its
            // samples lie within the answer.
            Require(plane.Width > 0 && plane.Height > 0 && SizeOf(plane) <= end - next);
            plane.Samples = reinterpret_cast<const int32_t*>(next);
            next += SizeOf(plane);
        }
        take(planes);
    }

private:
    static void Require(bool isSound) {
        if (!isSound)
            throw EPlatformError("JPEG 2000: the data can't be processed");
    }
    // Used for writing and for reading, so that both sides agree where the next plane begins.
    static qsizetype SizeOf(const TJ2kPlane& plane) {
        return qsizetype(plane.Width) * plane.Height * qsizetype(sizeof *plane.Samples);
    }
};

class TOpenJpegEngine final : public IJpeg2000Engine {
public:
    QString Version() const override { return opj_version(); }

    void Decode(TStream& stream, const TJ2kDecoding& decoding, const TTakePlanes& take,
                const std::function<bool()>& goesOn) override {
        // Reads all the rest at once. The search for high-throughput coding needs it, and a
        // cancelled decoder may go on after the caller's stream is gone.
        const QByteArray file = stream.ReadBytes(stream.Size() - stream.Position());
        if (IsHighThroughput(file))
            TJ2kReader::Take(Ask(file, decoding, goesOn), take);
        else
            take(DecodeWhileWanted(file, decoding, goesOn).Planes);
    }

    void Encode(TStream& stream, const TJ2kEncoding& encoding, const TGiveSamples& give) override {
        TSession session(stream, opj_create_compress(FormatOf(encoding.Container)), false);
        opj_cparameters_t parameters = ParametersOf(encoding);
        const TImage image = ImageOf(encoding);
        // The library wants a fixed order: set up, start, the tiles, end.
        session.Require(opj_setup_encoder(session.Codec(), &parameters, image.get()));
        opj_codec_set_threads(session.Codec(), encoding.Threads > 1 ? encoding.Threads : 0);
        session.Require(opj_start_compress(session.Codec(), image.get(), session.Stream()));
        std::vector<uint8_t> tile;
        // Tiles are numbered row by row from the left. A picture of 1000 x 600 with tiles of 512
        // has the tiles 0 and 1 above 2 and 3.
        for (int top = 0, index = 0; top < encoding.Height; top += encoding.TileHeight)
            for (int left = 0; left < encoding.Width; left += encoding.TileWidth, ++index) {
                // Stops without an exception and without closing the picture, so the stream is
                // left with an unfinished one.
                if (!GatherTile(encoding, left, top, give, tile))
                    return;
                // The library takes the size of a tile as a 32-bit number, so a larger one is
                // refused instead of being cut.
                session.Require(
                    tile.size() <= UINT32_MAX &&
                    opj_write_tile(session.Codec(), index, tile.data(), tile.size(), session.Stream()));
            }
        session.Require(opj_end_compress(session.Codec(), session.Stream()));
    }

private:
    static QByteArray Ask(const QByteArray& file, const TJ2kDecoding& decoding,
                          const std::function<bool()>& goesOn) try {
        // The time allowed grows with the file: 5 million bytes get 4 + 10 = 14 seconds. The other
        // limit is the memory that is available now.
        constexpr double LeastSeconds = 4, BytesPerSecond = 500e3;
        return TReaderProcess(EngineName)
            .Ask(BytesOf(decoding), {LeastSeconds + double(file.size()) / BytesPerSecond, AvailableMemory()},
                 goesOn, file);
    } catch (const EReaderEnded& error) {
        // When the other process ends early, this becomes an ordinary error about the picture, and
        // the program itself goes on.
        throw EPlatformError("JPEG 2000: the picture can't be read: " + error.Text());
    }
};
}

}

PIXOLAN_ENGINE(pixolan::TOpenJpegEngine)
PIXOLAN_READER(pixolan::TJ2kReader)
