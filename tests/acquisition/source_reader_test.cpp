/*
 * Plays films and simulated cameras through the source reader and checks which frames arrive, in
 * what order and when. Frames show their own number as eight black or white bars, so a decoded
 * picture tells which frame it is. A test opens a source, selects a media type and then either
 * pulls samples with GetNextSample or starts capturing and is notified. A local server delivers
 * films slowly, in part or not at all, to test network sources. The last two tests check media
 * type descriptions and the sample decoders without a reader.
 */
#include "acquisition/pxmmf.h"
#include "io/pixolanio.h"
#include "support/test_server.h"
#include "video_bench.h"

using namespace pixolan;

namespace {

class SourceReader : public TVideoBench {
protected:
    TFakeCameras cameras;
    TPXMediaFoundationSourceReader plain; // has no receiver

    // The members of this class would be destroyed before those of the base. The handler set in
    // ListenToReader writes to `numbers` and `ended`, so `owned` is released while they still
    // exist.
    ~SourceReader() override { owned.reset(); }

    // Returns -1 for a sample that can't be decoded, which no frame number can be. The picture is
    // shared and is overwritten by each call.
    int Decoded(const TPXMFReceivedSample& sample) {
        return sample.DecodeSample(picture) ? NumberShown(picture) : -1;
    }
    // Collects the frames of the view's reader in `numbers`, and sets `ended` at the end of the film.
    void ListenToReader() {
        // A sample is fetched only for a frame. Other notifications yield -1 and add nothing to
        // the list.
        view.OnMediaFoundationNotify = [this](TPixolanView&, auto& sender, auto type) {
            ended |= type == pxmfnENDOFSTREAM;
            if (const int number = type == pxmfnFRAME ? Decoded(sender.GetNextSample()) : -1; number >= 0)
                numbers.push_back(number);
        };
    }

    std::vector<int> numbers;
    bool ended = false;
};

}

TEST_F(SourceReader, DescribesAFilmAndDeliversItInEverySubtype) {
    ASSERT_TRUE(plain.SetFileInput(Film("h264.mp4")));
    ASSERT_EQ(plain.StreamCount(), 2);
    // A stream can be named by its type in any case, or by its index as below.
    EXPECT_EQ(plain.GetMediaType("video", 0)->GetString("SubType"), "H264");
    EXPECT_EQ(plain.GetMediaType("Audio", 0)->GetString("SubType"), "AAC");
    EXPECT_DOUBLE_EQ(plain.GetMediaType(0, 0)->GetDouble("FrameRate"), 24000.0 / 1001);
    plain.SetSelectedStreams("Audio", false);
    EXPECT_FALSE(plain.StartCapture());
    QString error;
    // No output type has been selected yet, so the sample is still H264 and is refused with a
    // reason.
    EXPECT_FALSE(plain.GetNextSample().DecodeSample(picture, error));
    EXPECT_EQ(error, "Cannot render \"H264\"");

    ASSERT_TRUE(plain.SelectMediaType("Video", 0));
    EXPECT_EQ(plain.GetCurrentMediaType(0)->GetString("SubType"), "RGB24");
    // Goes down by 7 for each subtype: 33, 26, 19, 12, 5. Each step is a seek backwards, so simply
    // reading on can't give the right frame.
    int frame = 40;
    for (const char* subType : {"RGB24", "RGB32", "yuy2", "I420", "NV12"}) {
        ASSERT_TRUE(plain.SetMediaTypeVideo(subType, 64, 32, 23.976)) << subType;
        // Positions count units of 100 nanoseconds. A frame lasts 1001 / 24000 s = 417083.3 units,
        // so the rounded position lies just before the frame's start and must still find it.
        plain.SetPosition((frame -= 7) * 417083);
        EXPECT_EQ(Decoded(plain.GetNextSample()), frame) << subType;
    }
    EXPECT_FALSE(plain.SetMediaTypeVideo("MJPG"));
    // The film has 64 x 32 pixels, and another size is refused rather than scaled.
    EXPECT_FALSE(plain.SetMediaTypeVideo("RGB24", 640, 480));

    plain.VideoProcessor().SetMirror(mfpmHorizontal);
    plain.SetPosition(3 * 417083);
    // Fetched now but decoded only at the end, after the next sample and the change of the
    // rectangle.
    const TPXMFReceivedSample third = plain.GetNextSample();
    plain.VideoProcessor().SetSourceRectangle({32, 0, 64, 32});
    // Frame 4 is 00000100. Its right half 0100, stretched to the full width, is 00110000, and
    // mirrored 00001100.
    EXPECT_EQ(Decoded(plain.GetNextSample()), 0b00001100);
    // Frame 3 is 00000011, mirrored 11000000.
    EXPECT_EQ(Decoded(third), 0b11000000) << "each sample has its own buffer";

    // Each of these leads to a local file, by URL, by path or by a prefix, and none may be opened
    // as a network source.
    for (const QString& url : {"file://" + Film("h264.mp4"), Film("h264.mp4"), "concat:" + Film("mpeg1.mpg")})
        EXPECT_FALSE(plain.SetURLInput(url));
}

TEST_F(SourceReader, CapturesInTimeAndNothingOldFollowsASeek) {
    TPXMediaFoundationSourceReader& reader = view.IO().MediaFoundationSourceReader();
    ListenToReader();
    ASSERT_TRUE(reader.SetFileInput(Film("wmv2.wmv")) && reader.SelectMediaType("Video", 0));
    reader.SetSamplesBufferSize(100);
    ASSERT_TRUE(reader.StartCapture());
    ASSERT_TRUE(WaitUntil([&] { return !numbers.empty(); }));
    EXPECT_TRUE(reader.PauseCapture());
    reader.SetPosition(44 * 400'000);
    // Delivers the notifications that were queued before the seek, so that clearing the list
    // afterwards removes their frames. Whatever arrives later must come from the new position.
    QCoreApplication::processEvents();
    numbers.clear();
    ended = false;
    QElapsedTimer time;
    time.start();
    reader.ResumeCapture();
    ASSERT_TRUE(WaitUntil([&] { return ended; }));
    // The film has 25 frames a second, so 44 * 400'000 is the start of frame 44. Its last frame is
    // 49.
    EXPECT_EQ(numbers, std::vector({44, 45, 46, 47, 48, 49}));
    // Six frames have five intervals of 40 ms between them, which makes 200 ms. Five are allowed
    // for inaccuracy.
    EXPECT_GE(time.elapsed(), 195);

    reader.SetSamplesBufferSize(0);
    // This handler leaves the samples where they are, to see what the reader keeps when nobody
    // fetches them.
    view.OnMediaFoundationNotify = [&](TPixolanView&, auto&, auto type) {
        ended |= type == pxmfnENDOFSTREAM;
    };
    ended = false;
    reader.SetPosition(47 * 400'000);
    ASSERT_TRUE(WaitUntil([&] { return ended; }));
    // Of the frames 47 to 49 only the newest is still there. The call after it gets an empty
    // sample, which is marked by its stream index.
    EXPECT_EQ(Decoded(reader.GetNextSample()), 49);
    EXPECT_EQ(reader.GetNextSample().StreamIndex, MF_SOURCE_READER_ANY_STREAM);
}

TEST_F(SourceReader, CapturesACameraAndLetsGoOfIt) {
    TPXMediaFoundationSourceReader& reader = view.IO().MediaFoundationSourceReader();
    EXPECT_THROW(reader.SetVideoInput("No such camera"), EPXException);
    // The case of the camera's name doesn't matter.
    ASSERT_TRUE(reader.SetVideoInput("test CARD"));
    ASSERT_EQ(reader.GetMediaTypesCount("Video"), 4);
    ASSERT_TRUE(reader.SelectMediaType("Video", 3));
    EXPECT_EQ(reader.GetCurrentMediaType("Video")->GetString("SubType"), "YUY2");
    ASSERT_TRUE(reader.StartCapture());
    EXPECT_TRUE(WaitUntil([&] {
        // A call may come before the next frame is there. The result is ignored, and the wait goes
        // on with the picture as it is until a number above 2 appears.
        reader.GetNextSample().DecodeSample(picture);
        return NumberShown(picture) > 2;
    }));
    EXPECT_EQ(picture.Width(), 128);
    reader.StopCapture();
    // Stopping must release the camera's buffers at once, not only when the reader is destroyed.
    EXPECT_FALSE(cameras.HasBuffers);
}

TEST_F(SourceReader, ASourceThatBreaksOffSaysSo) {
    // Keeps only a count and the flags of the end. Both are atomic, so the notifications may come
    // from another thread than the one that waits.
    class TLast final : public IPXMediaFoundationReaderNotifyReceiver {
    public:
        void ReceiveNotify(TPXMediaFoundationSourceReader&, TPXMediaFountationNotifyType type,
                           const TPXMFReceivedSample& sample) override {
            Frames += type == pxmfnFRAME;
            if (type == pxmfnENDOFSTREAM)
                Flags = sample.StreamFlags;
        }
        std::atomic<int> Frames = 0;
        std::atomic<uint32_t> Flags = 0;
    };
    const auto last = std::make_shared<TLast>();
    TPXMediaFoundationSourceReader reader;
    reader.PushNotifyReceiver(last);
    ASSERT_TRUE(reader.SetVideoInput(0) && reader.StartCapture());
    // The camera must be delivering before it is unplugged, or the test would only see a failed
    // start.
    ASSERT_TRUE(WaitUntil([&] { return last->Frames > 2; }));
    cameras.Unplugged = true;
    ASSERT_TRUE(WaitUntil([&] { return last->Flags != 0; }));
    // The break is reported as an end of the stream, and only this flag tells it from a regular
    // one. Capturing stops too, whereas it goes on after the regular end of a film.
    EXPECT_EQ(last->Flags, MF_SOURCE_READERF_ERROR);
    EXPECT_FALSE(reader.Capturing());
}

TEST_F(SourceReader, FilmsComeOverTheNetworkAndAStallHoldsNobodyUp) {
    // Announces the size of the whole film but sends only `length` bytes of it, so the reader can
    // tell that something is missing.
    const auto reply = [](const QByteArray& film, qsizetype length) {
        return "HTTP/1.0 200 OK\r\nContent-Length: " + QByteArray::number(film.size()) + "\r\n\r\n" +
               film.left(length);
    };
    // Without a length in the header, the end of the connection is the only sign that the film is
    // complete.
    const QByteArray film = ReadFile(Film("crowded.mpg")), part = ReadFile(Film("h264.mkv")),
                     indexLast = ReadFile(Film("h264.mp4")), untilClosed = "HTTP/1.0 200 OK\r\n\r\n";
    // The replies differ in how the end can be recognised: by a length, by chunks with their size
    // in hexadecimal, or by closing. The one in pieces is the bare film without a header.
    TServer server{{"/whole.mpg", reply(film, film.size())},
                   {"/part.mkv", reply(part, part.size() * 2 / 3)},
                   {"/broken.mp4", reply(indexLast, indexLast.size() * 2 / 3)},
                   {"/until-closed.mkv", untilClosed + part},
                   {"/cut-off.mkv", untilClosed + part.left(part.size() / 2)},
                   {"/until-closed.mp4", untilClosed + indexLast},
                   {"/in-pieces.mkv", part},
                   {"/chunked.mp4", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n" +
                                        QByteArray::number(indexLast.size(), 16) + "\r\n" + indexLast +
                                        "\r\n0\r\n\r\n"}};
    TPXMediaFoundationSourceReader& reader = view.IO().MediaFoundationSourceReader();
    ListenToReader();
    // Clears the results of the film before, so that an old end isn't taken for the new one. It
    // returns false at the first step that fails.
    const auto open = [&](const QString& path) {
        numbers.clear();
        ended = false;
        return reader.SetURLInput(server.Url(path)) && reader.SelectMediaType("Video", 0) &&
               reader.StartCapture();
    };
    ASSERT_TRUE(open("/whole.mpg"));
    ASSERT_TRUE(WaitUntil([&] { return numbers.size() > 2; }));
    // The server can't start in the middle of the film, so the film goes on, and still ends correctly.
    reader.SetPosition(90 * 400'000);
    ASSERT_TRUE(WaitUntil([&] { return ended; }));
    EXPECT_EQ(numbers.back(), 99);
    EXPECT_TRUE(reader.Capturing());

    // This works whether or not the server gives the length, whether or not the film begins with its index,
    // and however often the connection ends.
    for (const char* path : {"/until-closed.mkv", "/until-closed.mp4", "/chunked.mp4", "/in-pieces.mkv"}) {
        ASSERT_TRUE(open(path)) << path;
        ASSERT_TRUE(WaitUntil([&] { return ended; }));
        // An empty list counts as -1, since asking it for its last element would be undefined.
        EXPECT_EQ(numbers.empty() ? -1 : numbers.back(), 49) << path;
        EXPECT_TRUE(reader.Capturing()) << path;
    }
    ASSERT_TRUE(open("/cut-off.mkv"));
    // The connection closes in the regular way here, so only the film itself can show that half of
    // it is missing.
    ASSERT_TRUE(WaitUntil([&] { return ended; }));
    EXPECT_FALSE(reader.Capturing()) << "the film says that it is longer";
    // The index of this film is in the last third, which isn't sent, so it can't even be opened.
    EXPECT_FALSE(open("/broken.mp4"));
    server.BreaksOff = true;
    // The same reply played to its end above. Now the connection is lost instead of closed, and
    // that alone must count as an error.
    ASSERT_TRUE(open("/until-closed.mkv"));
    ASSERT_TRUE(WaitUntil([&] { return ended; }));
    EXPECT_FALSE(reader.Capturing()) << "a lost connection is no end";
    server.BreaksOff = false;

    // Changing the streams while the reader waits for a slow server loses nothing of the film.
    server.MillisecondsPerKilobyte = 25;
    ASSERT_TRUE(open("/whole.mpg"));
    bool withSound = true;
    ASSERT_TRUE(WaitUntil([&] {
        // Switches the sound off and on about every 20 ms until the end, so that many changes fall
        // into the reader's waiting times.
        reader.SetSelectedStreams("Audio", withSound = !withSound);
        QThread::msleep(20);
        return ended;
    }));
    EXPECT_EQ(numbers.back(), 99);
    server.MillisecondsPerKilobyte = 0;

    server.FallsSilent = true;
    ASSERT_TRUE(open("/part.mkv"));
    ASSERT_TRUE(WaitUntil([&] { return numbers.size() > 2; }));
    // After this time the reader is waiting for more data.
    QThread::msleep(2000);
    constexpr int heldUp = 10'000; // milliseconds; the reader waits half as long again for a silent server
    QElapsedTimer time;
    time.start();
    // Neither call may wait for the silent server. The limit of 10 seconds is below the reader's
    // own 15, so a call that waits out the server fails the test.
    reader.SetPosition(0);
    reader.SetSelectedStreams("Video", true);
    EXPECT_LT(time.restart(), heldUp);

    // While a server doesn't answer, another source can be chosen, and the reader can be destroyed.
    QTimer::singleShot(100, [&] { EXPECT_TRUE(reader.SetFileInput(Film("h264.mkv"))); });
    // The timer above fires inside this call, which must handle events while it waits. It returns
    // false because the file has taken its place, and the file's streams stay open.
    EXPECT_FALSE(reader.SetURLInput(server.Url("/whole.mpg")));
    EXPECT_EQ(reader.GetStreamType(0), "Video");
    EXPECT_LT(time.restart(), heldUp);
    auto gone = std::make_unique<TPXMediaFoundationSourceReader>();
    // Destroys the reader within its own call, which must still return.
    QTimer::singleShot(100, [&] { gone.reset(); });
    EXPECT_FALSE(gone->SetURLInput(server.Url("/whole.mpg")));
    EXPECT_LT(time.elapsed(), heldUp);
}

TEST_F(SourceReader, AnAVIFilmShowsTheRightPictureWhereItsServerCannotBeginInTheMiddle) {
    const QString name = folder.filePath("made.avi");
    // Works on the shared picture, so each SaveToAVI writes what has just been drawn there.
    TPixolanIO io(picture);
    ASSERT_EQ(io.CreateAVIFile(name, 25, "DIB ", {}), pxaviOK);
    for (int number = 0; number < 60; ++number) {
        picture.Assign(TPXBitmap(64, 32, clBlack));
        // Draws the number as bars of 8 pixels, with the highest bit on the left. For 5, or
        // 00000101, the columns 40 to 47 and 56 to 63 become white.
        for (int field = 0; field < 8; ++field)
            if (number >> (7 - field) & 1)
                picture.FillRect(field * 8, 0, field * 8 + 7, 31, clWhite);
        io.SaveToAVI();
    }
    // The file must be closed before it is read, so that it is complete.
    io.CloseAVIFile();
    const QByteArray film = ReadFile(name);
    TServer server{{"/made.avi", "HTTP/1.0 200 OK\r\nContent-Length: " + QByteArray::number(film.size()) +
                                     "\r\n\r\n" + film}};
    ASSERT_TRUE(plain.SetURLInput(server.Url("/made.avi")) && plain.SelectMediaType("Video", 0));
    // Far jumps in both directions, one step back from 45 to 44, and the last frame.
    for (const int number : {50, 20, 45, 44, 10, 59}) {
        plain.SetPosition(number * 400'000);
        EXPECT_EQ(Decoded(plain.GetNextSample()), number);
    }
}

TEST(MediaTypes, GoThroughTheirDescription) {
    // The bitrate is too large for a signed 32-bit number, and two of the ratios have a
    // denominator of 0, which is no value at all.
    const TPXMediaType type{.MajorType = TPXMajorType::Video,
                            .SubType = FourCC("NV12"),
                            .AvgBitrate = 4'000'000'000u,
                            .FrameSize = TSize{640, 480},
                            .FrameRate = TRatio{30000, 1001},
                            .FrameRateMax = TRatio{30, 0},
                            .InterlaceMode = 0,
                            .PixelAspectRatio = TRatio{4, 0}};
    TPXDictionary description;
    // Goes through JSON text, so that what the text can't carry would show.
    ASSERT_TRUE(description.Parse(DescribeMediaType(type).Dump(pxplJSON)));
    EXPECT_EQ(description.GetDouble("AvgBitrate"), 4e9);
    // The type has no stride of its own. It is worked out from the width, with one byte per pixel
    // in the first plane of NV12.
    EXPECT_EQ(description.GetInteger("DefaultStride"), 640);
    EXPECT_EQ(description.GetString("InterlaceMode"), "Unknown");
    EXPECT_FALSE(description.HasKey("FrameRateMax"));
    const TPXMediaType built = BuildMediaType(description);
    EXPECT_EQ(built.SubType, type.SubType);
    EXPECT_EQ(built.FrameSize, type.FrameSize);
    EXPECT_EQ(built.FrameRate->Numerator, 30000);
    // The invalid ratio is left out, and the bitrate isn't read back either, although the
    // description has it.
    EXPECT_FALSE(built.AvgBitrate || built.PixelAspectRatio);
}

TEST(VideoSamples, OddAndBottomUpFramesAreDecodedAndShortOnesRefused) {
    // A picture of 3 x 3 pixels, of which only the last one in the data is red
    const struct {
        const char* SubType;
        int Stride;
        // The planes follow one another. An odd size is rounded up for the colours, so 3 x 3
        // pixels have 2 x 2 colour values: for I420 this makes 9 + 4 + 4 = 17 bytes.
        std::vector<uint8_t> Bytes;
    } cases[] = {
        {"I420", 3, {81, 81, 81, 81, 81, 81, 81, 81, 81, 128, 128, 128, 90, 128, 128, 128, 240}},
        {"NV12", 4, {81, 81, 81, 0, 81, 81, 81, 0, 81, 81, 81, 0, 128, 128, 128, 128, 128, 128, 90, 240}},
        {"RGB24", 9, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255}}};
    for (const auto& [subType, stride, bytes] : cases)
        for (int sign : {1, -1}) {
            SCOPED_TRACE(subType + std::to_string(sign));
            TPXBitmap picture;
            // One byte less than needed must be refused, and the picture must stay empty rather
            // than half filled.
            EXPECT_FALSE(FindVideoSampleDecoder(subType)->Decode(3, 3, sign * stride,
                                                                 std::span(bytes).subspan(1), picture));
            EXPECT_TRUE(picture.IsEmpty());
            ASSERT_TRUE(FindVideoSampleDecoder(subType)->Decode(3, 3, sign * stride, bytes, picture));
            // With a negative stride the data begins with the bottom row, so its last pixel
            // appears at the top: row 1 + sign is 2 for the usual order and 0 for the reversed
            // one.
            EXPECT_GT(picture.Pixels(2, 1 + sign).r, 200);
            EXPECT_LT(picture.Pixels(2, 1 - sign).r, 100);
        }
}
