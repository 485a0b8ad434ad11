/*
 * Plays, steps through and records films and simulated cameras, and checks what comes out. The
 * pictures carry a visible number, so Grabbed() tells which one the player has delivered, while
 * the sound ends up in the file `played` or in the recording, from where SoundOf() decodes it. A
 * test first sets the inputs and outputs, then calls Connect() and Run() or Pause(), and calls
 * Disconnect() before it reads a finished recording. Much of this happens in the background, so
 * tests wait for a condition instead of a fixed time.
 */
#include <dlfcn.h>

#include <QProcess>

#include "acquisition/pxds.h"
#include "io/pixolanio.h"
#include "platform/video/film_files.h"
#include "support/full_disk.h"
#include "video_bench.h"

using namespace pixolan;

static std::atomic<bool> IsMicrophoneUnplugged = false;

// Takes the place of the ALSA function with the same name, so that a test can unplug the
// microphone. The symbol has to be visible for calls from elsewhere to be bound to it. The real
// function is looked up in the library itself, once, because the plain name would lead back here.
extern "C" [[gnu::visibility("default")]] long snd_pcm_readi(void* device, void* buffer,
                                                             unsigned long blocks) {
    static void* const library = dlopen("libasound.so.2", RTLD_LAZY);
    static const auto read = reinterpret_cast<decltype(&snd_pcm_readi)>(dlsym(library, "snd_pcm_readi"));
    return IsMicrophoneUnplugged ? -ENODEV : read(device, buffer, blocks);
}

namespace {

class VideoPlayer : public TVideoBench {
protected:
    TFakeCameras cameras;
    TPXDirectShow& player = view.IO().DShowParams();

    // The view goes first, as `cameras` is destroyed right after this body and takes its device
    // calls away. The destructor of the base class would come too late for that.
    ~VideoPlayer() override { owned.reset(); }

    // Returns -1 if there is no sample. Otherwise the sample is left in `picture`, which tests
    // also use to check the size.
    int Grabbed() { return player.GetSample(picture) ? NumberShown(picture) : -1; }
    void OpenFilm(const QString& name) {
        player.FileInput = Film(name);
        player.EnableSampleGrabber = true;
        player.Connect();
    }
    // Waits until the camera has delivered `count` more pictures.
    bool WaitForPictures(int count) {
        // The first wait makes sure that there is a picture to count from, and only then is
        // `first` read. Numbers run from 1 to 255 and begin again, hence the remainder: from 253
        // to 3 it is (3 - 253 + 255) % 255 = 5 pictures. `count` must stay below 255.
        return WaitUntil([&] { return Grabbed() > 0; }) &&
               WaitUntil([&, first = Grabbed()] { return (Grabbed() - first + 255) % 255 >= count; });
    }
};

// Decodes the first sound stream to its end. The result is empty if the film can't be opened or
// its sound can't be used, so comparisons should also make sure that there is something to
// compare.
QByteArray SoundOf(const QString& name) {
    QByteArray sound;
    const std::unique_ptr<IFilm> film = OpenFilmFile(name);
    if (film && film->Use(film->FirstStream(TStreamKind::Sound), TStreamUse::Decoded))
        for (TMediaSample sample; film->Read(sample) == TReadResult::Sample;)
            sound += sample.Bytes;
    return sound;
}

}

TEST_F(VideoPlayer, SeeksAndStepsToExactFrames) {
    EXPECT_EQ(player.Run(), pxdsError);
    OpenFilm("h264.mp4");
    player.Pause();
    EXPECT_EQ(Grabbed(), 0);
    const int64_t frameTime = player.GetAverageTimePerFrame();
    // Times count units of 100 ns. 417083 of them are 1001/24000 s, which is 23.976 pictures per
    // second.
    EXPECT_EQ(frameTime, 417083);
    EXPECT_EQ(player.Duration(), 50 * frameTime);
    player.SetPosition(37 * frameTime);
    EXPECT_EQ(Grabbed(), 37);
    player.SetTimeFormat(tfFrame);
    EXPECT_EQ(player.Duration(), 50);
    for (int frame : {11, 12, 49, 0, 20}) {
        player.SetPosition(frame);
        EXPECT_EQ(player.Position(), frame);
        EXPECT_EQ(Grabbed(), frame);
    }
    EXPECT_TRUE(player.Step(3));
    EXPECT_EQ(Grabbed(), 23);
    EXPECT_EQ(player.Position(), 23);

    const std::vector<uint8_t> frame(64 * 32 * 4, 255);
    // A picture of 64 x 32 pixels needs 8192 bytes. With one byte less the call must fail and
    // leave `picture` alone, which still shows 23. The full buffer is all white, so all eight bits
    // are set and the number is 255.
    EXPECT_FALSE(player.BufferToTPXBitmap(std::span(frame).first(frame.size() - 1), picture));
    EXPECT_EQ(NumberShown(picture), 23);
    EXPECT_TRUE(player.BufferToTPXBitmap(frame, picture));
    EXPECT_EQ(NumberShown(picture), 255);

    player.RenderAudio = true;
    OpenFilm("sound_only.mp4");
    EXPECT_EQ(player.Duration(), 0);
}

TEST_F(VideoPlayer, PlaysInTimeToTheEndWithAllItsSound) {
    player.RenderAudio = true;
    // The first film runs without a clock and is checked only for completeness. The second one
    // runs with the default clock, and there the time it takes counts.
    player.ReferenceClock = rcNone;
    OpenFilm("h264.mkv");
    ASSERT_EQ(player.Run(), pxdsSuccess);
    ASSERT_TRUE(WaitUntil([&] { return player.EndOfStream(); }));
    EXPECT_EQ(Grabbed(), 49);
    player.Disconnect();
    EXPECT_TRUE(ReadFile(played) == SoundOf(Film("h264.mkv")));

    player.ReferenceClock = rcDefault;
    OpenFilm("mpeg4.avi");
    // This is 1.6 s in units of 100 ns. Only the rest of the film is played, and it has to take at
    // least 395 ms.
    player.SetPosition(16'000'000);
    int announced = 0;
    view.OnDShowNewFrame = [&](TPixolanView&) { ++announced; };
    QElapsedTimer time;
    time.start();
    player.Run();
    ASSERT_TRUE(WaitUntil([&] { return player.EndOfStream(); }));
    EXPECT_GE(time.elapsed(), 395);
    EXPECT_GT(announced, 0);
    EXPECT_EQ(player.Position(), player.Duration());
    ASSERT_EQ(player.Run(), pxdsSuccess); // once more
    EXPECT_LT(player.Position(), player.Duration());
}

TEST_F(VideoPlayer, EveryChannelReachesItsLoudspeaker) {
    player.RenderAudio = true;
    player.ReferenceClock = rcNone;
    // Each channel holds a constant level of its own, so channels that are swapped, mixed or left
    // out change the bytes.
    for (const auto& [layout, levels] : {std::pair("quad", ".1|.2|.3|.4"),
                                         {"5.1", ".1|.2|.3|.4|.5|.6"},
                                         {"7.1", ".1|.2|.3|.4|.5|.6|.7|.8"}}) {
        SCOPED_TRACE(layout);
        const QString film = folder.filePath("film.mkv");
        const auto run = [](const QStringList& arguments) {
            return QProcess::execute("ffmpeg", QStringList{"-v", "error", "-y"} + arguments);
        };
        ASSERT_EQ(run({"-f", "lavfi", "-i", "color=s=64x32:d=1", "-f", "lavfi", "-i",
                       QString("aevalsrc=%1:c=%2:s=48000:d=1").arg(levels, layout), "-c:v", "mpeg4", "-c:a",
                       "pcm_s16le", film}),
                  0);
        // ffmpeg plays the same film to the same default device, and what it writes to `played` is
        // the expected order of the channels. The player's output replaces it afterwards.
        ASSERT_EQ(run({"-i", film, "-vn", "-f", "alsa", "default"}), 0);
        // With 16-bit samples, 4800 bytes are whole blocks in each layout: 600 of 8 bytes for
        // quad, 400 of 12 for 5.1 and 300 of 16 for 7.1. The size is checked below, as two empty
        // outputs would also be equal.
        const QByteArray expected = ReadFile(played).left(4800);
        player.FileInput = film;
        player.Connect();
        ASSERT_EQ(player.Run(), pxdsSuccess);
        ASSERT_TRUE(WaitUntil([&] { return player.EndOfStream(); }));
        player.Disconnect();
        ASSERT_EQ(expected.size(), 4800);
        EXPECT_TRUE(ReadFile(played).left(4800) == expected);
    }
}

TEST_F(VideoPlayer, ALoudspeakerThatWasInUseIsTriedAgain) {
    const QByteArray settings = ReadFile(folder.filePath("sound.conf"));
    // Names a sound card that isn't there, so the default device can't be opened. The pictures
    // have to go on all the same, and a later Run() has to try the device again.
    WriteFileBytes(folder.filePath("sound.conf"), "pcm.default { type hw card 77 }");
    player.RenderAudio = true;
    OpenFilm("h264.mp4");
    player.Run();
    ASSERT_TRUE(WaitUntil([&] { return Grabbed() >= 5; }));
    player.Pause();
    EXPECT_TRUE(ReadFile(played).isEmpty());
    WriteFileBytes(folder.filePath("sound.conf"), settings);
    // The system compares the file's time in seconds.
    QFile file(folder.filePath("sound.conf"));
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.setFileTime(QDateTime::currentDateTime().addSecs(60),
                                                                    QFileDevice::FileModificationTime));
    player.Run();
    EXPECT_TRUE(WaitUntil([&] { return !ReadFile(played).isEmpty(); }));
}

TEST_F(VideoPlayer, ASilentLoudspeakerGetsNoSoundBeforeItsTime) {
    player.RenderAudio = true;
    OpenFilm("mpeg1.mpg");
    QElapsedTimer time;
    time.start();
    player.Run();
    ASSERT_TRUE(WaitUntil([&] { return Grabbed() >= 3; }));
    player.Pause();
    // The sound may be at most 60 ms ahead of the time since the start. The null device behind the
    // file sets no pace, so only the player can hold the sound back.
    EXPECT_LT(ReadFile(played).size(),
              (TSoundFormat{44100, 1}.BytesOf((time.elapsed() + 60) * MediaMillisecond)));
}

TEST_F(VideoPlayer, TheViewShowsTheVideoUnderWhatItsOwnerDraws) {
    view.OnDrawBackBuffer = [](TPixolanView& v) { v.BackBuffer().Canvas().SetPixels(5, 5, clRed); };
    player.RenderVideo = true;
    OpenFilm("mpeg4.avi");
    player.Pause();
    // The second picture has the number 1, so only the last of the eight bars is bright. In a
    // video shown 400 wide it begins at 350, between the two pixels tested. At 200 percent it
    // begins at 700, and scrolled by 400 at 300, again between the two.
    player.SetPosition(player.GetAverageTimePerFrame());
    QCoreApplication::processEvents();
    EXPECT_LT(qGray(Shown().pixel(340, 150)), 50);
    EXPECT_GT(qGray(Shown().pixel(360, 150)), 200);
    EXPECT_EQ(Shown().pixel(5, 5), qRgb(255, 0, 0));

    view.SetZoom(200);
    view.SetViewXY(400, 0);
    EXPECT_LT(qGray(Shown().pixel(290, 150)), 50);
    EXPECT_GT(qGray(Shown().pixel(310, 150)), 200);

    player.Stop();
    QCoreApplication::processEvents();
    EXPECT_EQ(Shown().pixel(100, 150), qRgb(255, 255, 255));
}

TEST_F(VideoPlayer, MessagesOfAPlayerThatIsGoneReachNobody) {
    auto own = std::make_unique<TPXDirectShow>();
    own->NotifyView(view.Number());
    own->FileInput = Film("mpeg4.avi");
    own->EnableSampleGrabber = true;
    own->Connect();
    // Leaves messages waiting for the view before events are processed. The handler then destroys
    // the player within the first of them, so any others must be dropped instead of reaching an
    // object that is gone.
    own->Step(3);
    int announced = 0;
    view.OnDShowNewFrame = [&](TPixolanView&) {
        ++announced;
        own.reset();
    };
    QCoreApplication::processEvents();
    EXPECT_EQ(announced, 1);
}

TEST_F(VideoPlayer, ChoosesAmongCamerasAndTheirFormats) {
    ASSERT_EQ(player.VideoInputs(), QStringList({"Test card", "Test card"}));
    player.VerboseExceptions = true;
    // There are two cameras, so index 2 is one too many. It throws because VerboseExceptions is
    // set.
    EXPECT_THROW(player.SetVideoInput(0, 2), EPXException);
    player.SetVideoInput(0, 0, 128, 48, "yuy2");
    EXPECT_EQ(cameras.LastOpened, 2);
    EXPECT_EQ(cameras.Format.width, 64u) << "an unknown name matches nothing";
    player.SetVideoInput(0, 1, 128, 48, "YUY2");
    EXPECT_EQ(cameras.LastOpened, 5);
    EXPECT_EQ(cameras.Interval.denominator, 50u) << "the highest bit rate";

    player.EnableSampleGrabber = true;
    player.Connect();
    ASSERT_EQ(player.VideoFormatsCount(), 4);
    // YUY2 takes 16 bits for each pixel, so format 0 has 64 * 32 * 16 * 25 = 819200 bits per
    // second.
    EXPECT_EQ(player.GetVideoFormats(0).BitRate, 64 * 32 * 16 * 25);
    EXPECT_EQ(player.GetVideoFormats(0).VideoStandard, "NTSC_M PAL_B");
    cameras.InUseElsewhere = true;
    EXPECT_EQ(player.Run(), pxdsBusy);
    cameras.InUseElsewhere = false;
    ASSERT_EQ(player.Run(), pxdsSuccess);
    ASSERT_TRUE(WaitForPictures(2));
    EXPECT_EQ(picture.Width(), 128);

    // The camera refuses a new format, input or standard as long as it has buffers. These calls
    // take effect on a running player only if it gives the buffers back first and asks for new
    // ones afterwards.
    player.SetCurrentVideoFormat(64, 32, {});
    EXPECT_TRUE(WaitUntil([&] { return Grabbed() > 0 && picture.Width() == 64; }));
    player.SetVideoInputSource(1);
    EXPECT_EQ(player.VideoInputSources().value(player.VideoInputSource()), "Composite");
    player.SetTVStandard(pxvsNTSC_M);
    // In the NTSC M channel plan, the picture carrier of UHF channel 14 is at 471.25 MHz and
    // channels are 6 MHz apart. Channel 19 is thus at 501.25 MHz, the one frequency where the
    // simulated tuner reports a signal.
    player.SetTunerChannel(19);
    EXPECT_TRUE(player.TunerFindSignal());
    EXPECT_EQ(player.TunerChannel(), 19);
    EXPECT_TRUE(player.ShowPropertyPages(pxpTuner, pxtFilter, true));
    player.Disconnect();
    EXPECT_FALSE(cameras.HasBuffers);
    EXPECT_EQ(player.VideoFormatsCount(), 4);
}

TEST_F(VideoPlayer, RecordsWithSoundAndNeverLosesTheOlderRecording) {
    player.SetVideoInput(0);
    player.SetAudioInput(0);
    player.EnableSampleGrabber = true;
    for (const char* name : {"take.AVI", "take.asf"}) {
        SCOPED_TRACE(name);
        player.FileOutput = folder.filePath(name);
        player.Connect();
        ASSERT_EQ(player.Run(), pxdsSuccess);
        ASSERT_TRUE(WaitForPictures(12));
        EXPECT_TRUE(player.Disconnect());
        const std::unique_ptr<TFilmFrames> frames = TFilmFrames::Open(player.FileOutput);
        ASSERT_TRUE(frames);
        EXPECT_GE(frames->Count(), 5);
        EXPECT_GT(SoundOf(player.FileOutput).size(), 10000);
    }
    player.FileOutput = folder.filePath("take.AVI");
    const QByteArray older = ReadFile(player.FileOutput);
    // Connects and disconnects without Run(), so no picture arrives. The recording of the first
    // round must survive that byte for byte.
    player.Connect();
    EXPECT_FALSE(player.Disconnect());
    EXPECT_TRUE(ReadFile(player.FileOutput) == older) << "nothing was recorded";

    player.SetAudioInput(-1);
    int event = 0;
    view.OnDShowEvent = [&](TPixolanView&) { player.GetEventCode(event); };
    for (const bool isUnplugged : {true, false}) {
        SCOPED_TRACE(isUnplugged ? "unplugged" : "full disk");
        // Holds the full disk for this round only. In the unplugged round it stays empty, and in
        // the other one the writing fails after 20000 bytes.
        std::optional<TFullDisk> full;
        if (!isUnplugged)
            full.emplace(20000);
        event = 0;
        player.Connect();
        player.Run();
        if (isUnplugged) {
            ASSERT_TRUE(WaitForPictures(6));
        }
        cameras.Unplugged = isUnplugged;
        EXPECT_TRUE(WaitUntil([&] { return event == EC_ERRORABORT; }));
        EXPECT_FALSE(player.Disconnect());
        cameras.Unplugged = false;
        EXPECT_TRUE(ReadFile(player.FileOutput) == older);
        // What was recorded before the failure is kept beside the older file. The first round
        // takes "(2)", and as that file stays, the second round has to take "(3)".
        const std::unique_ptr<TFilmFrames> kept =
            TFilmFrames::Open(folder.filePath(isUnplugged ? "take (2).AVI" : "take (3).AVI"));
        ASSERT_TRUE(kept);
        EXPECT_GE(kept->Count(), 2);
    }
}

TEST_F(VideoPlayer, ARecordingGoesOnWithoutItsMicrophoneAndStaysInARenamedFolder) {
    QDir(folder.path()).mkdir("old");
    player.SetVideoInput(0);
    player.SetAudioInput(0);
    player.EnableSampleGrabber = true;
    player.FileOutput = folder.filePath("old/take.avi");
    int event = 0;
    view.OnDShowEvent = [&](TPixolanView&) { player.GetEventCode(event); };
    player.Connect();
    ASSERT_EQ(player.Run(), pxdsSuccess);
    ASSERT_TRUE(WaitForPictures(5));
    IsMicrophoneUnplugged = true;
    EXPECT_TRUE(WaitUntil([&] { return event == EC_ERRORABORT; }));
    EXPECT_TRUE(WaitForPictures(25));
    IsMicrophoneUnplugged = false;
    // The folder gets another name while the recording is still open. The finished file must turn
    // up under the new name and not bring back the old folder.
    ASSERT_TRUE(QDir(folder.path()).rename("old", "new"));
    EXPECT_FALSE(player.Disconnect());
    const QString kept = folder.filePath("new/take.avi");
    const std::unique_ptr<TFilmFrames> frames = TFilmFrames::Open(kept);
    ASSERT_TRUE(frames);
    EXPECT_GE(frames->Count(), 15);
    // The sound was replaced by silence.
    EXPECT_GE(SoundOf(kept).size(), (TSoundFormat{44100, 2}.BytesOf(MediaSecond / 5)));
}

TEST_F(VideoPlayer, AFilmWhoseClockBeginsAnewIsRecordedWhole) {
    const QByteArray half = ReadFile(Film("mpeg1.mpg"));
    player.FileInput = folder.filePath("twice.mpg");
    // Two copies in a row make one film whose time stamps start again in the middle. Its 50 + 50
    // pictures must all be recorded.
    WriteFileBytes(player.FileInput, half + half);
    player.FileOutput = folder.filePath("take.avi");
    player.ReferenceClock = rcNone;
    player.Connect();
    player.Run();
    ASSERT_TRUE(WaitUntil([&] { return player.EndOfStream(); }));
    EXPECT_TRUE(player.Disconnect());
    const std::unique_ptr<TFilmFrames> frames = TFilmFrames::Open(player.FileOutput);
    ASSERT_TRUE(frames);
    EXPECT_EQ(frames->Count(), 100);
}

TEST_F(VideoPlayer, TwoRecordingsIntoOneFileAreBothKept) {
    TPXDirectShow other;
    for (TPXDirectShow* recording : {&player, &other}) {
        recording->FileInput = Film("mpeg1.mpg");
        recording->FileOutput = folder.filePath("take.avi");
        recording->ReferenceClock = rcNone;
        recording->Connect();
        recording->Run();
        int event = 0; // the view fetches its own events
        ASSERT_TRUE(WaitUntil([&] {
            recording->GetEventCode(event);
            return recording->EndOfStream() || event == EC_COMPLETE;
        }));
    }
    // Both recordings are complete but still connected here. The first to be disconnected gets the
    // name, and the other one gets "(2)" and reports with false that its file is elsewhere.
    EXPECT_TRUE(player.Disconnect());
    EXPECT_FALSE(other.Disconnect()) << "it isn't where it was to be";
    for (const char* name : {"take.avi", "take (2).avi"}) {
        const std::unique_ptr<TFilmFrames> frames = TFilmFrames::Open(folder.filePath(name));
        ASSERT_TRUE(frames) << name;
        EXPECT_EQ(frames->Count(), 50) << name;
    }
}

TEST_F(VideoPlayer, WhatIsHeardBeforeTheCameraWakesUpIsNotRecorded) {
    player.SetVideoInput(0);
    player.SetAudioInput(0);
    player.EnableSampleGrabber = true;
    player.FileOutput = folder.filePath("take.avi");
    player.Connect();
    cameras.Asleep = true;
    ASSERT_EQ(player.Run(), pxdsSuccess);
    constexpr int asleep = 2000; // milliseconds
    QThread::msleep(asleep);
    // Just before it asks the camera for a picture, the player empties the microphone.
    ASSERT_TRUE(WaitUntil([&, before = cameras.Waits.load()] { return cameras.Waits > before + 1; }));
    QElapsedTimer awake;
    awake.start();
    cameras.Asleep = false;
    ASSERT_TRUE(WaitForPictures(2));
    player.Disconnect();
    // Allows the time awake plus one second. After 200 ms awake the limit is 1.2 s of sound,
    // whereas a recording that included the two seconds of sleep would hold about 2.2 s.
    const int64_t longest = (awake.elapsed() + asleep / 2) * MediaMillisecond;
    EXPECT_LT(SoundOf(player.FileOutput).size(), (TSoundFormat{44100, 2}.BytesOf(longest)));
}
