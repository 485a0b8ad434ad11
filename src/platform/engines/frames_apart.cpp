/*
 * Lets a codec work in another process behind the ordinary frame interface. On the program's side,
 * a decoder object turns its calls into requests of bytes and rebuilds facts and pictures from the
 * answers; on the other side, `TFrameReader::Answer` unpacks each request and calls the real
 * codec. Requests start with a raw record, facts travel through QDataStream, and pictures as a
 * head followed by their rows. The opened file and its decoder stay in the other process between
 * requests, so `Open` has to come first, while encoding needs no earlier request.
 */
#include "platform/engines/frames_apart.h"

#include <algorithm>

#include "platform/engines/packing.h"
#include "platform/memory.h"

namespace pixolan {

namespace {

enum class TQuestion : uint8_t { Open, Facts, Decode, Thumbnail, Encode };

// The beginning of each request. An `Open` is followed by the file, an `Encode` by the frame to be written.
struct TRequest {
    TQuestion Question;
    int Index = 0;
    int Divisor = 1;
};

// Stands before the rows of a picture. Its alignment lets them begin where any pixel may.
struct alignas(16) TImageHead {
    // A width of 0 stands for a null picture. With padding the head takes 32 bytes, a multiple of
    // 16.
    int Width = 0, Height = 0, Format = 0;
    QRgb Colors[2] = {}; // of a picture in black and white
    int64_t Stride = 0;
};

TImageHead HeadOf(const QImage& image) {
    TImageHead head{image.width(), image.height(), image.format(), {}, image.bytesPerLine()};
    // A picture without a colour table has a count of 0 and leaves the colours at zero.
    std::copy_n(image.colorTable().begin(), std::min<qsizetype>(image.colorCount(), 2), head.Colors);
    return head;
}

QByteArray PackImage(const QImage& image) {
    const TImageHead head = HeadOf(image);
    QByteArray answer(qsizetype(sizeof head) + image.sizeInBytes(), Qt::Uninitialized);
    PreferLargePages(answer.data(), answer.size());
    std::memcpy(answer.data(), &head, sizeof head);
    // A null picture has no bits to copy from, so its answer is the head alone.
    if (!image.isNull())
        std::memcpy(answer.data() + sizeof head, image.constBits(), size_t(image.sizeInBytes()));
    return answer;
}

// The picture takes over the bytes of the answer.
QImage UnpackImage(QByteArray answer) {
    const auto head = ValueIn<TImageHead>(answer);
    if (head.Width == 0)
        return {};
    // Dividing, rather than multiplying stride by height, can't overflow. With 3000 bytes after
    // the head and a stride of 300, at most 10 rows are accepted.
    if (head.Width < 0 || head.Height < 1 || head.Stride < 1 ||
        (answer.size() - qsizetype(sizeof head)) / head.Stride < head.Height)
        throw EPlatformError("The picture can't be decoded");
    // The array lives on the heap until the last QImage that shares these pixels is gone, which
    // then calls the lambda.
    auto* bytes = new QByteArray(std::move(answer));
    QImage image(
        reinterpret_cast<uchar*>(bytes->data()) + sizeof head, head.Width, head.Height, head.Stride,
        QImage::Format(head.Format), [](void* owned) { delete static_cast<QByteArray*>(owned); }, bytes);
    if (image.format() == QImage::Format_Mono)
        image.setColorTable({head.Colors[0], head.Colors[1]});
    return image;
}

// Keeps one process for its whole life, as the decoder that answers for this file lives there.
class TFramesApart final : public IFrameDecoder {
public:
    TFramesApart(TEngineName reader, const QByteArray& file)
        : fBytes(file.size()), fProcess(reader), fFrameCount(ValueIn<int>(Ask({TQuestion::Open}, 0, file))) {}

    int FrameCount() override { return fFrameCount; }

    // Must read the fields in the order in which `TFrameReader::Answer` packs them. The
    // orientation isn't sent and stays 1.
    TFrameFacts Facts(int index) override {
        const QByteArray answer = Ask({TQuestion::Facts, index}, 0);
        QDataStream stream(answer);
        TFrameFacts facts;
        int format = 0;
        stream >> facts.Size >> format >> facts.IsCMYK >> facts.DpiX >> facts.DpiY >> facts.Profile >>
            facts.Exif >> facts.Xmp >> facts.IsUpright;
        facts.Format = QImage::Format(format);
        fPixels = double(facts.Size.width()) * facts.Size.height();
        return facts;
    }

    // The time allowed follows from the size that `Facts` saw last, so ask for the facts of the
    // same frame first. The divisor doesn't shorten it.
    QImage Decode(int index, int divisor) override {
        return UnpackImage(Ask({TQuestion::Decode, index, divisor}, fPixels));
    }

    QImage Thumbnail(int index) override { return UnpackImage(Ask({TQuestion::Thumbnail, index}, fPixels)); }

    void SetGoesOn(std::function<bool()> goesOn) override { fGoesOn = std::move(goesOn); }

private:
    QByteArray Ask(const TRequest& request, double pixels, const QByteArray& file = {}) try {
        constexpr double LeastSeconds = 2, SlowestPixelsPerSecond = 500e3;
        // Thousands of items can share the same bytes of the file, and the library copies each of them.
        constexpr int64_t MemoryWithoutPixels = int64_t(3) << 28, MemoryPerByte = 20;
        // Without pixels, a file of 10 MiB may use 768 + 200 = 968 MiB. With pixels only the
        // available memory counts. The time grows too: 24 million pixels get 2 + 48 = 50 seconds.
        const int64_t memory = pixels > 0 ? INT64_MAX : MemoryWithoutPixels + MemoryPerByte * fBytes;
        return fProcess.Ask(
            BytesOf(request),
            {LeastSeconds + pixels / SlowestPixelsPerSecond, std::min(memory, AvailableMemory())}, fGoesOn,
            file);
    } catch (const EReaderEnded& error) {
        throw EPlatformError("The picture can't be read: " + error.Text());
    }

    std::function<bool()> fGoesOn;
    double fPixels = 0;   // of the frame that was last asked about
    const int64_t fBytes; // of the file
    TReaderProcess fProcess;
    // Must stay the last member: its initialiser already calls `Ask`, which uses all those above.
    const int fFrameCount;
};

}

std::unique_ptr<IFrameDecoder> OpenFramesApart(TEngineName reader, const QByteArray& file) {
    return std::make_unique<TFramesApart>(reader, file);
}

QByteArray EncodeFrameApart(TEngineName reader, const QImage& pixels, const TFrameFacts& facts,
                            const TFrameEncoding& encoding, const std::function<bool()>& goesOn) {
    constexpr TReaderLimits AsMuchAsItNeeds{0, INT64_MAX};
    // `EncodeFrame` reads these parts in the same order. The head comes last because the rows
    // follow it directly, and the two together form what `UnpackImage` expects.
    const QByteArray request = BytesOf(TRequest{TQuestion::Encode}) +
                               Pack(facts.IsCMYK, facts.DpiX, facts.DpiY, facts.Profile, facts.Exif,
                                    facts.Xmp, facts.Orientation, BytesOf(encoding)) +
                               BytesOf(HeadOf(pixels));
    // Refers to the pixels without copying them, so `pixels` must outlive the request.
    const auto rows =
        QByteArray::fromRawData(reinterpret_cast<const char*>(pixels.constBits()), pixels.sizeInBytes());
    TReaderProcess process(reader);
    try {
        return process.Ask(request, AsMuchAsItNeeds, goesOn, rows);
    } catch (const EReaderMissing& error) {
        throw EPlatformError("The picture can't be encoded: " + error.Text());
    } catch (const EReaderEnded&) { // its text is about damaged files
        throw EPlatformError("The picture can't be encoded: the encoder has failed, or lacks memory");
    }
}

QByteArray TFrameReader::EncodeFrame(const QByteArray& request) {
    QDataStream stream(request);
    stream.skipRawData(sizeof(TRequest));
    TFrameFacts facts;
    stream >> facts.IsCMYK >> facts.DpiX >> facts.DpiY >> facts.Profile >> facts.Exif >> facts.Xmp >>
        facts.Orientation;
    const auto encoding = ValueIn<TFrameEncoding>(Unpack<QByteArray>(stream));
    // The stream now stands at the picture's head. `mid` copies the rest, so the picture owns its
    // bytes and the head lies at their beginning.
    const QImage pixels = UnpackImage(request.mid(stream.device()->pos()));
    facts.Size = pixels.size();
    return Encode(pixels, facts, encoding);
}

QByteArray TFrameReader::Answer(const QByteArray& bytes) {
    // Stays false if anything below throws; only a completed answer sets it back.
    fIsSound = false;
    const auto request = ValueIn<TRequest>(bytes);
    if (request.Question == TQuestion::Open) {
        // Copies the file, as the answers will overwrite the request.
        fFile = QByteArray(bytes.constData() + sizeof request, bytes.size() - qsizetype(sizeof request));
        // The decoder gets a reference to `fFile` and may go on reading from it, which is why the
        // copy is a member.
        fDecoder = Open(fFile);
    }
    if (!fDecoder && request.Question != TQuestion::Encode)
        throw EPlatformError("The picture can't be read");
    QByteArray answer;
    if (request.Question == TQuestion::Encode) {
        answer = EncodeFrame(bytes);
    } else if (request.Question == TQuestion::Open) {
        answer = BytesOf(fDecoder->FrameCount());
    } else if (request.Question == TQuestion::Facts) {
        const TFrameFacts facts = fDecoder->Facts(request.Index);
        answer = Pack(facts.Size, int(facts.Format), facts.IsCMYK, facts.DpiX, facts.DpiY, facts.Profile,
                      facts.Exif, facts.Xmp, facts.IsUpright);
    } else {
        // A missing thumbnail is no failure: it travels as a head of width 0 and becomes a null
        // picture again.
        answer =
            PackImage(request.Question == TQuestion::Decode ? fDecoder->Decode(request.Index, request.Divisor)
                                                            : fDecoder->Thumbnail(request.Index));
    }
    fIsSound = true;
    return answer;
}

bool TFrameReader::Forget() {
    // The decoder goes first, as it may still point into the file's bytes.
    fDecoder.reset();
    fFile.clear();
    return fIsSound;
}

}
