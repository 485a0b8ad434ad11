/*
 * Opens, reads and writes films, and checks that each index leads to the right picture. The
 * pictures of the sample films show their own number, which NumberShown reads back, so a test
 * compares numbers instead of pixels. Most tests first derive special films from the samples with
 * ffmpeg in a temporary folder, then open one and load frames from it in several orders. The
 * fixture's io keeps the open film between the calls, so opening comes before loading frames, and
 * each loaded frame replaces the same bitmap. Later tests write AVI films, which takes creating,
 * adding frames and closing.
 */
#include <set>

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <QFile>
#include <QImage>
#include <QTemporaryDir>

#include "bitmap/lists/multi_bitmap.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "io/video/avi_writer.h"
#include "io/video/film_frames.h"
#include "platform/video/film_files.h"
#include "support/full_disk.h"
#include "support/numbered_films.h"
#include "support/read_file.h"
#include "support/shell.h"

using namespace pixolan;

namespace {

// All tests share this setup: a folder that vanishes with the test, and one component whose bitmap
// is both the target of loading and the source of saving.
class Films : public testing::Test {
protected:
    QTemporaryDir folder;
    TPixolanIO io;
    // Refers to the bitmap inside io, so io has to be declared before it. What is drawn here is
    // what io saves next, and loading a frame overwrites it.
    TPXBitmap& picture = *io.PXBitmap();

    // The file is closed when the function returns, so the caller finds its whole content under
    // the returned name.
    QString Write(const QString& name, const QByteArray& bytes) {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(bytes);
        return file.fileName();
    }

    // The picture is red at the top. The grey below depends on the frame.
    void Draw(int frame) {
        // The factor repeats one value in all three channels: frame 0 has 40, frame 3 has 190.
        // Frame 4, with 240, is the last one possible, as 290 would spill into the next channel.
        // The odd width tests the padding of rows.
        picture.Allocate(37, 22, px24RGB, 0x010101 * (40 + 50 * frame));
        picture.FillRect(0, 0, 36, 7, clRed);
    }
};

}

TEST_F(Films, EveryFrameIsTheRightOneInAnyOrder) {
    // Name, number of pictures and the time each is shown, in milliseconds: 41.708 is 1001 / 24,
    // and 33.367 is 1001 / 30.
    const std::tuple<const char*, int, double> films[] = {
        {"h264.mp4", 50, 41.708}, {"h264.mkv", 50, 33.367},  {"vp8.webm", 50, 41.708},
        {"mpeg4.avi", 50, 40},    {"mpeg1.mpg", 50, 41.708}, {"mpeg2.mpeg", 50, 33.367},
        {"crowded.mpg", 100, 40}, {"wmv2.wmv", 50, 40},      {"heads.vob", 50, 50.045}};
    for (const auto& [name, count, delay] : films) {
        SCOPED_TRACE(name);
        ASSERT_EQ(io.OpenMediaFile(Film(name)), count);
        // Step 1 goes forward, count - 1 goes backward, as 0, 49, 48 and so on for 50 pictures,
        // and 23 jumps about: 0, 23, 46, 19. Since 23 shares no factor with 50 or 100, the jumps
        // reach each picture once, too.
        for (int step : {1, count - 1, 23})
            for (int i = 0; i < count; ++i) {
                const int frame = i * step % count;
                ASSERT_TRUE(io.LoadFromMediaFile(frame)) << frame;
                ASSERT_EQ(NumberShown(picture), frame) << "in steps of " << step;
            }
        EXPECT_NEAR(io.Params().MEDIAFILE_FrameDelayTime, delay, 0.001);
        // Indices begin at 0, so count is the first one behind the end. It must be refused instead
        // of giving the last picture again.
        EXPECT_FALSE(io.LoadFromMediaFile(count));
    }
}

// Phones and screen recorders write a picture when there is a new one.
TEST_F(Films, FramesWithTimesOfTheirOwnAreAllReached) {
    const std::pair<const char*, const char*> films[] = {{"a.mp4", "-c:v libx264"},
                                                         {"cut.mp4", "-c:v libx264 -movflags frag_keyframe"},
                                                         {"a.mkv", "-c:v libx264"},
                                                         {"a.ts", "-c:v libx264"},
                                                         {"a.webm", "-c:v libvpx -auto-alt-ref 1"},
                                                         {"live.webm", "-c:v libvpx -live 1"},
                                                         {"a.wmv", "-c:v wmv2"}};
    for (const auto& [name, options] : films) {
        SCOPED_TRACE(name);
        // Two of three pictures are left out, later one of three.
        const QString shown =
            Shell(folder.path(), QString("ffmpeg -v error -i %1 -an -vf \"select='if(lt(n,25),not(mod(n,3)),"
                                         "mod(n,3))'\" -fps_mode vfr -b:v 2M %2 %3 && ffprobe -v error "
                                         "-show_entries frame=pts_time -of csv=p=0 %3")
                                     .arg(Film("h264.mp4"), options, name));
        const QStringList times = QString(shown).remove(',').split('\n', Qt::SkipEmptyParts);
        // The numbers of the pictures that the filter has kept, in order: 0, 3, 6 up to 24, which
        // are 9, then 25, 26, 28, 29 up to 49, which are 17. So frame 8 shows 24 and frame 9 shows
        // 25.
        std::vector<int> numbers;
        for (int number = 0; number < 50; ++number)
            if (number < 25 ? number % 3 == 0 : number % 3 != 0)
                numbers.push_back(number);
        const int count = int(numbers.size());
        // ffprobe lists one time for each picture. If the encoder dropped or doubled one, the
        // comparison below would have no basis.
        ASSERT_EQ(times.size(), count);
        ASSERT_EQ(io.OpenMediaFile(folder.filePath(name)), count);
        for (const int step : {1, count - 1, 11})
            for (int i = 0; i < count; ++i) {
                const int frame = i * step % count;
                ASSERT_TRUE(io.LoadFromMediaFile(frame));
                EXPECT_EQ(NumberShown(picture), numbers[size_t(frame)]) << frame << " in steps of " << step;
                // The time a picture is shown is the distance to the next one, which the last
                // picture doesn't have.
                if (frame + 1 < count) {
                    EXPECT_NEAR(io.Params().MEDIAFILE_FrameDelayTime,
                                1000 * (times[frame + 1].toDouble() - times[frame].toDouble()), 0.01);
                }
            }
    }

    TPXMultiBitmap list;
    // A list takes a film's name with an index as well. Asking for the width shows that the
    // picture behind the name can be found.
    list.SetImageFileName(list.AppendImage(), folder.filePath("a.mp4") + "::7");
    EXPECT_GT(list.ImageWidth(0), 0);
    list.Clear();
    TPixolanMIO mio(list);
    ASSERT_TRUE(mio.LoadFromMediaFile(folder.filePath("a.mp4")));
    mio.SaveToFileAVI(folder.filePath("a.avi"), "MJPG");
    // The film has pictures 0 to 49 at uneven times, while an AVI film has a fixed rate. The 26
    // pictures are therefore repeated until they fill 50 frames, and frame 20 still shows 18, as
    // the next one kept is 21.
    ASSERT_EQ(io.OpenAVIFile(folder.filePath("a.avi")), 50) << "its sound would no longer fit";
    ASSERT_TRUE(io.LoadFromAVI(20));
    EXPECT_EQ(NumberShown(picture), 18);
}

// A film may pause anywhere, and may consist of several recordings, each with a clock of its own.
TEST_F(Films, AllPicturesAreReachedWhereverTheClockJumps) {
    // The first film is played eight times, which gives 400 pictures, and lacks 170 to 180, so 389
    // remain. The others join whole recordings of 50 pictures, with clocks that jump back, jump
    // ahead or are interrupted by zeros.
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -stream_loop 7 -i %1 -an -vf "select='not(between(n,170,180))'" -fps_mode vfr -g 12 pause.ts
        ffmpeg -v error -i pause.ts -c copy pause.mkv
        ffmpeg -v error -i %1 -an -c copy now.ts
        ffmpeg -v error -i %1 -an -c copy -output_ts_offset 1000 later.ts
        cat later.ts now.ts now.ts > joined.ts
        (cat now.ts; head -c 300k /dev/zero; cat now.ts) > hole.ts # as a damaged disk leaves it
        cat %2 %2 > joined.mpg)")
                             .arg(Film("h264.mp4"), Film("mpeg1.mpg")));
    // LastBeforePause is the index of the picture that stays during the pause, and Missing tells
    // how many pictures were left out after it. Films without a pause name their last picture and
    // 0, so that no index is shifted.
    const struct {
        const char* Name;
        int Count, LastBeforePause, Missing;
    } films[] = {{"pause.ts", 389, 169, 11},
                 {"pause.mkv", 389, 169, 11},
                 {"joined.ts", 150, 149, 0},
                 {"hole.ts", 100, 99, 0},
                 {"joined.mpg", 100, 99, 0}};
    for (const auto& [name, count, last, missing] : films) {
        SCOPED_TRACE(name);
        ASSERT_EQ(io.OpenMediaFile(folder.filePath(name)), count);
        for (const int step : {1, count - 1, 67})
            for (int i = 0; i < count; ++i) {
                const int frame = i * step % count;
                ASSERT_TRUE(io.LoadFromMediaFile(frame));
                // Behind the pause the index lags by the 11 missing pictures, and the numbers
                // begin again every 50: frame 169 shows 19, while frame 170 is picture 181 and
                // shows 31.
                ASSERT_EQ(NumberShown(picture), (frame + (frame > last ? missing : 0)) % 50) << frame;
                // The picture before the pause lasts for itself and the 11 missing ones, 12 * 1001
                // / 24 = 500.5 ms. The tolerance is wide because MKV films usually count whole
                // milliseconds.
                EXPECT_NEAR(io.Params().MEDIAFILE_FrameDelayTime,
                            1001 / 24. * (frame == last ? 1 + missing : 1), 1.1)
                    << frame;
            }
    }
}

// What broadcasters, camcorders and DVDs make, and what becomes of it when it is cut, joined or damaged. The
// pictures of each recording are numbered from 0.
TEST_F(Films, EachPictureOfARecordingHasANumberOfItsOwn) {
    // Each command makes a film with one peculiarity, and many build on the result of an earlier
    // one, so their order matters. The samples are passed as %1 to %7, and the last command copies
    // two of them into the folder unchanged, so that the loop below finds all films in one place.
    Shell(folder.path(),
          QString(R"(
        ffmpeg -v error -i %1 -an -c copy now.ts
        ffmpeg -v error -i %1 -an -c:v libx264 -bf 0 simple.ts
        cat now.ts simple.ts now.ts > orders.ts # the pictures of the first are shown later than those of the second
        for at in 0 30; do
            ffmpeg -v error -i %1 -an -c:v mpeg2video -flags +ildct+ilme -top 1 -output_ts_offset $at $at.ts
            ffmpeg -v error -i %2 -an -c copy -output_ts_offset $at $at.mpg
        done
        cat 0.ts 30.ts > ahead.ts
        cat 0.mpg 30.mpg > ahead.mpg
        (head -c 300k /dev/zero; cat now.ts) > hole.ts
        tail -c 7000 %3 > cut.mpg
        ffmpeg -v error -i %1 -an -c:v mpeg1video -bf 2 -g 12 bare.m1v
        tail -c 1200 bare.m1v > cut.m1v
        ffmpeg -v error -i %1 -an -c:v libx264 -x264opts open-gop=1:keyint=47:no-scenecut late_key.ts
        ffmpeg -v error -r 1 -i %1 -an -r 1 -c:v libx264 -x264opts open-gop=1:keyint=47:no-scenecut slow.mp4
        ffmpeg -v error -r 5 -i %1 -an -r 5 -c:v libx264 -x264opts intra-refresh=1:keyint=40:no-scenecut refreshed.mp4
        ffmpeg -v error -i %1 -an -c copy copied.avi
        ffmpeg -v error -i %1 -an -c copy -copytb 1 ticks.avi # as newer versions copy it
        ffmpeg -v error -i %2 -an -c copy mpeg1.avi
        ffmpeg -v error -fflags +genpts -i mpeg1.avi -c copy back.mpg # has wrong times
        ffmpeg -v error -fflags +genpts -i mpeg1.avi -c copy back.ts
        cat back.ts back.ts > twice.ts
        ffmpeg -v error -i %1 -an -c:v mpeg2video -bf 2 mpeg2.asf
        ffmpeg -v error -i mpeg2.asf -c copy lacks_times.ts
        ffmpeg -v error -i %1 -an -c:v mpeg4 -bf 2 mpeg4.asf
        ffmpeg -v error -i %7 -c copy decoded.mp4 # tells only when pictures are decoded
        ffmpeg -v error -i %1 -an -vf "settb=1/25,setpts='3*N+2*floor(N/3)'" -fps_mode vfr -enc_time_base 1/25 \
            -c:v libx264 -crf 40 -bf 0 pauses.wmv # its first two pictures share a packet
        for type in mpg vob; do ffmpeg -v error -i %1 -an -frames:v 1 single.$type; done
        ffmpeg -v error -i %1 -an -c copy -frames:v 1 single.avi
        ffmpeg -v error -i %1 -an -c copy -frames:v 3 short.avi
        ffmpeg -v error -i %1 -c:v mjpeg -pix_fmt yuvj420p -c:a pcm_s16le camera.mov
        ffmpeg -v error -i camera.mov -an -c copy camera.avi
        ffmpeg -v error -i camera.mov -c copy -copytb 1 sound.avi
        ffmpeg -v error -i %1 -an -c:v libxvid -bf 1 -g 8 packed.avi
        ffmpeg -v error -i packed.avi -c copy -bsf:v setts=ts=N -frames:v 41 marked.avi
        cat %4 %4 > fields.mts
        for type in mp4 avi; do ffmpeg -v error -i %4 -an -c copy fields.$type; done
        ffmpeg -v error -i %4 -an -c copy -copytb 1 field_ticks.avi
        ffmpeg -v error -i %4 -an -c copy -frames:v 2 pair.avi
        ffmpeg -v error -i fields.avi -c copy -bsf:v setts=ts=N -r 59.94 faster.avi
        ffmpeg -v error -i %4 -an -c copy -movflags frag_keyframe+empty_moov pieces.mp4
        ffmpeg -v error -i %1 -an -vf "setpts='if(lt(N,10),5*N,N+40)*1001/24000/TB'" -vsync vfr -c:v libx264 -x264opts tff=1 \
            uneven.mp4
        ffmpeg -v error -i uneven.mp4 -c copy uneven.mkv
        ffmpeg -v error -i %1 -an -vf "settb=1/24,setpts='if(lt(N,20),5*N,N+80)'" -vsync vfr -enc_time_base 1/24 -c:v mpeg4 \
            screen.avi # little moves in the beginning
        head -c -480 screen.avi > torn.avi # lacks half of its index
        for type in mp4 mkv; do ffmpeg -v error -i %6 -c copy mixed.$type; done
        ffmpeg -v error -i %6 -c copy -frames:v 18 half.mp4 # ends between two fields
        ffmpeg -v error -i %6 -c copy -bsf:v 'setts=ts=TS-1900*eq(N\,2)' early.mp4 # one picture comes too soon
        ffmpeg -v error -fflags +genpts -i %5 -c copy -bsf:v 'setts=pts=if(eq(mod(N\,30)\,25)\,NOPTS\,PTS)' \
            late_lack.ts # the first picture without a time isn't among the first ones
        for codec in h264 mpeg4; do # all times are missing from the middle on
            ffmpeg -v error -i %1 -an -c:v $codec -bf 2 -g 12 timed.ts -y
            ffmpeg -v error -i timed.ts -c copy -bsf:v 'setts=pts=if(gt(N\,20)\,NOPTS\,PTS)' half_$codec.ts
        done
        cp %5 %6 .)")
              .arg(Film("h264.mp4"), Film("mpeg1.mpg"), Film("crowded.mpg"), Film("fields.mts"),
                   Film("telecine.vob"), Film("mixed.mts"), Film("mpeg4.avi")));
    // Length is the number of pictures after which the numbering starts again, and First is the
    // number of the first picture that is left. The end of crowded.mpg, for example, has 34
    // pictures, numbered 66 to 99. A film made of two fields, as in pair.avi, counts as one
    // picture.
    const struct {
        const char* Name;
        int Count, Length, First = 0;
    } films[] = {{"orders.ts", 150, 50},      {"ahead.ts", 100, 50},     {"ahead.mpg", 100, 50},
                 {"hole.ts", 50, 50},         {"fields.mts", 24, 12},    {"fields.mp4", 12, 12},
                 {"pieces.mp4", 12, 12},      {"uneven.mp4", 50, 50},    {"uneven.mkv", 50, 50},
                 {"mixed.mts", 12, 12},       {"mixed.mp4", 12, 12},     {"mixed.mkv", 12, 12},
                 {"half.mp4", 11, 12},        {"cut.mpg", 34, 100, 66},  {"telecine.vob", 250, 250},
                 {"late_lack.ts", 250, 250},  {"bare.m1v", 50, 50},      {"cut.m1v", 26, 50, 24},
                 {"copied.avi", 50, 50},      {"single.mpg", 1, 1},      {"single.vob", 1, 1},
                 {"single.avi", 1, 1},        {"short.avi", 3, 3},       {"marked.avi", 41, 50},
                 {"camera.avi", 50, 50},      {"early.mp4", 12, 12},     {"late_key.ts", 50, 50},
                 {"slow.mp4", 50, 50},        {"refreshed.mp4", 50, 50}, {"ticks.avi", 50, 50},
                 {"decoded.mp4", 50, 50},     {"sound.avi", 50, 50},     {"fields.avi", 12, 12},
                 {"field_ticks.avi", 12, 12}, {"faster.avi", 12, 12},    {"pair.avi", 1, 1},
                 {"mpeg1.avi", 50, 50},       {"mpeg4.asf", 50, 50},     {"torn.avi", 50, 50},
                 {"back.mpg", 50, 50},        {"twice.ts", 100, 50},     {"pauses.wmv", 50, 50},
                 {"lacks_times.ts", 50, 50},  {"half_h264.ts", 50, 50},  {"half_mpeg4.ts", 50, 50}};
    for (const auto& [name, count, length, first] : films) {
        SCOPED_TRACE(name);
        EXPECT_EQ(io.OpenMediaFile(folder.filePath(name)), count);
        // None of the counts can be divided by 7, so the jumps reach each picture. With a single
        // picture, count - 1 is 0, and the only round still asks for frame 0.
        for (const int step : {1, count - 1, 7})
            for (int i = 0; i < count; ++i) {
                const int frame = i * step % count;
                ASSERT_TRUE(io.LoadFromMediaFile(frame));
                // In orders.ts, where three recordings of 50 follow one another, frame 120 has to
                // show 20. In cut.m1v frame 0 shows 24.
                ASSERT_EQ(NumberShown(picture), first + frame % length) << frame << " in steps of " << step;
            }
    }
}

// Their index counts pictures, but the library may time these by another clock. A slow computer has left out
// some pictures.
TEST_F(Films, FromDVTapesWithSoundInsideThePicturesKeepTheirSpeedAndAllPictures) {
    // Each item of the loop holds a name and a filter, which the shell takes apart at the space.
    // sed then changes the type of the stream to the one with sound inside, and as both texts have
    // eight letters, nothing in the file moves.
    Shell(folder.path(), QString(R"(
        for frames in 'tape 1' 'dropped not(between(n,20,22))'; do
            ffmpeg -v error -r 25 -i %1 -an -vf "select='${frames#* }'" -fps_mode vfr -c:v dvvideo -s 720x576 \
                -pix_fmt yuv420p ${frames% *}.avi
            LC_ALL=C sed -i s/vidsdvsd/iavsdvsd/ ${frames% *}.avi
        done
        head -c 6M tape.avi > cut.avi)")
                             .arg(Film("h264.mp4")));
    // A picture of this kind takes 144,000 bytes, so the first 6 MiB of the tape, 6,291,456 bytes,
    // hold 43 whole ones. The dropped pictures still count as frames, which is why that film has
    // 50 as well.
    for (const auto& [name, count] : {std::pair("tape.avi", 50), {"dropped.avi", 50}, {"cut.avi", 43}}) {
        SCOPED_TRACE(name);
        ASSERT_EQ(io.OpenMediaFile(folder.filePath(name)), count);
        for (const int step : {1, count - 1, 7})
            for (int i = 0; i < count; ++i) {
                const int frame = i * step % count;
                ASSERT_TRUE(io.LoadFromMediaFile(frame));
                // Frames 20 to 22 have no picture of their own, so the one before them, 19, stays
                // visible. Leaving them out of the count would make the film run ahead of its
                // sound.
                const bool isDropped = QString(name) == "dropped.avi" && frame >= 20 && frame <= 22;
                EXPECT_EQ(NumberShown(picture), isDropped ? 19 : frame) << "in steps of " << step;
                EXPECT_EQ(io.Params().MEDIAFILE_FrameDelayTime, 40);
            }
    }
}

// The container counts in steps that don't divide a second by this rate.
TEST_F(Films, PicturesOfALongProgramStreamStayWithTheirSound) {
    constexpr int Count = 1000;
    Shell(folder.path(),
          QString("ffmpeg -v error -stream_loop -1 -i %1 -an -frames:v %2 -c:v mpeg2video -bf 2 long.mpg")
              .arg(Film("h264.mp4"))
              .arg(Count));
    // Uses the reader below the component, since the time of each single sample matters here and
    // the component reports only how long a frame lasts.
    const std::unique_ptr<IFilm> film = OpenFilmFile(folder.filePath("long.mpg"));
    ASSERT_TRUE(film && film->Use(0, TStreamUse::Decoded));
    TMediaSample sample;
    // Reads to the end. The check below relies on sample still holding the last picture when Read
    // reports that nothing follows.
    while (film->Read(sample) == TReadResult::Sample) {
    }
    // The last picture is due at 999 * 1001 / 24 = 41,666.6 ms. One picture lasts 3753.75 steps of
    // the 90 kHz clock, so cutting each to 3753 would lose about 8 ms by then, far more than the
    // tolerance of 1.
    EXPECT_NEAR(double(sample.Time) / MediaMillisecond, (Count - 1) * 1001 / 24., 1);
}

// Players go by the time, and so does a jump in a film that is too large to be read through. After copying a
// film from MKV, its first pictures have wrong times. In the other one, packs hold several pictures.
TEST_F(Films, JumpsInProgramStreamsReachThePictureOfEachTime) {
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -vf scale=320:160,noise=alls=60:allf=t -c:v mpeg1video -g 12 film.mkv
        ffmpeg -v error -fflags +genpts -i film.mkv -c copy copied.mpg
        ffmpeg -v error -i %1 -an -vf scale=320:160,noise=alls=20:allf=t -c:v mpeg2video -bf 3 -g 12 -b:v 150k \
            several.mpg)")
                             .arg(Film("h264.mp4")));
    for (const char* name : {"copied.mpg", "several.mpg"}) {
        SCOPED_TRACE(name);
        const std::unique_ptr<IFilm> film = OpenFilmFile(folder.filePath(name));
        ASSERT_TRUE(film && film->Use(0, TStreamUse::Decoded));
        // Converts between numbers and times at 24000 / 1001 pictures a second. The film's
        // duration has to correspond to exactly 50 of them, although some of its first times are
        // wrong.
        const TPictureTimes times({24000, 1001});
        EXPECT_EQ(times.PictureAt(film->Duration()), 50);
        // Goes backward, so that each picture needs a real jump. Reading on from the previous
        // place would never lead to it.
        for (int number = 49; number >= 0; --number) {
            TMediaSample sample;
            film->Seek(times.TimeOf(number));
            // The first sample after the jump must already be the wanted picture, not the key
            // picture before it from which decoding has to start.
            ASSERT_EQ(film->Read(sample), TReadResult::Sample);
            CopyPictureToBitmap(*sample.Picture, picture);
            EXPECT_EQ(NumberShown(picture), number);
        }
    }
}

// The first recording ends with a key picture. How far a film is read ahead depends on the processor.
TEST_F(Films, AJumpToWhereReadingStoppedLeadsToTheRightPicture) {
    // The first recording has 60 pictures, numbered 0 to 49 and then 0 to 9, and two.ts contains
    // it twice.
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -stream_loop 1 -i %1 -an -frames:v 60 -c:v mpeg4 -g 12 -bf 2 one.ts
        cat one.ts one.ts > two.ts)")
                             .arg(Film("h264.mp4")));
    ASSERT_EQ(io.OpenMediaFile(folder.filePath("two.ts")), 120);
    // Each round loads a picture of the first recording and then frame 70, which is picture 10 of
    // the second one. The starting point moves, so that at some of them reading ahead has stopped
    // just where the recordings meet.
    for (int from = 20; from < 55; ++from) {
        ASSERT_TRUE(io.LoadFromMediaFile(from) && io.LoadFromMediaFile(70));
        EXPECT_EQ(NumberShown(picture), 10) << "from " << from;
    }
}

// A part that was cut without encoding it anew begins with hidden pictures. Some programs that join it to
// another film show them, with times in a wrong order.
TEST_F(Films, WrongTimesInTheMiddleMoveNoOtherPicture) {
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -c:v libx264 -bf 2 whole.mp4
        ffmpeg -v error -ss 1.8 -i whole.mp4 -c copy part.mp4
        printf "file whole.mp4\nfile part.mp4\n" > parts.txt
        ffmpeg -v error -f concat -i parts.txt -c copy joined.mp4)")
                             .arg(Film("h264.mp4")));
    const int count = io.OpenMediaFile(folder.filePath("joined.mp4"));
    // The exact count depends on how many hidden pictures the cut has brought along, so only a
    // lower limit is tested: there must be more than the first film's 50.
    ASSERT_GT(count, 50);
    // Goes through the whole film first, past the place with the wrong times. The film must end
    // with 49, and afterwards the pictures of the first part must still be found under their own
    // numbers.
    for (int frame = 0; frame < count; ++frame)
        ASSERT_TRUE(io.LoadFromMediaFile(frame));
    EXPECT_EQ(NumberShown(picture), 49);
    for (int frame = 45; frame >= 0; frame -= 5) {
        ASSERT_TRUE(io.LoadFromMediaFile(frame));
        EXPECT_EQ(NumberShown(picture), frame);
    }
}

// Their times only tell when pictures are decoded, or belong to other pictures.
TEST_F(Films, CopiedFromAVIFilesLoseNoPicturesOnTheWay) {
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -c:v libx264 -x264opts bframes=3:b-adapt=0 x264.avi
        ffmpeg -v error -i x264.avi -c copy x264.mp4
        ffmpeg -v error -i %1 -an -c:v libxvid -bf 2 packed.avi # with two pictures in some packets
        ffmpeg -v error -fflags +genpts -i packed.avi -c copy packed.mkv)")
                             .arg(Film("h264.mp4")));
    for (const char* name : {"x264.mp4", "packed.mkv"}) {
        // Collects the different numbers. A picture that appears twice in place of another one is
        // thus counted once, and the lost one is noticed.
        std::set<int> numbers;
        for (int frame = 0, count = io.OpenMediaFile(folder.filePath(name)); frame < count; ++frame) {
            ASSERT_TRUE(io.LoadFromMediaFile(frame));
            numbers.insert(NumberShown(picture));
        }
        EXPECT_GE(numbers.size(), 46u) << name; // the first and the last ones may be missing
    }
}

// Phones take fewer pictures in the dark. Copied films count the ticks of a fast clock, and are read without
// an index after they were cut off.
TEST_F(Films, CopiedIntoAVIFilesShowEachPictureForItsTime) {
    // Times are counted in 1/600 s: the first pictures are 20 apart, those after picture 20 are 25
    // apart. Since 2.2 s are 1320 ticks, and picture 48 begins at 1300, there are 49 pictures.
    // half.avi ends nine bytes into the packet of the 41st picture, so 40 whole ones are left.
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -f lavfi -i sine -t 2.2 -vf "settb=1/600,setpts='if(lte(N,20),20*N,25*N+100)'" \
            -fps_mode vfr -enc_time_base 1/600 -c:v libx264 -bf 0 -g 12 -c:a pcm_s16le phone.mov
        ffmpeg -v error -i phone.mov -c copy copied.avi
        ffmpeg -v error -i phone.mov -c copy -copytb 1 ticks.avi # as newer versions copy it
        head -c $(($(stat -c %s copied.avi) * 87 / 100)) copied.avi > cut.avi
        half=$(ffprobe -v error -select_streams v -show_entries packet=pos -of csv=p=0 copied.avi | sed -n 41p)
        head -c $((half + 9)) copied.avi > half.avi)")
                             .arg(Film("h264.mp4")));
    // The smallest and the largest count allowed. How many pictures the cut to 87 percent leaves
    // depends on the encoder, so cut.avi has a range, while the others are exact.
    for (const auto& [name, least, most] : {std::tuple("phone.mov", 49, 49),
                                            {"copied.avi", 49, 49},
                                            {"ticks.avi", 49, 49},
                                            {"cut.avi", 31, 48},
                                            {"half.avi", 40, 40}}) {
        SCOPED_TRACE(name);
        const int count = io.OpenMediaFile(folder.filePath(name));
        EXPECT_TRUE(count >= least && count <= most) << count;
        for (const int step : {1, count - 1, 11})
            for (int i = 0; i < count; ++i) {
                const int frame = i * step % count;
                ASSERT_TRUE(io.LoadFromMediaFile(frame));
                EXPECT_EQ(NumberShown(picture), frame) << "in steps of " << step;
                // Picture 20 begins at tick 400 and picture 21 at 25 * 21 + 100 = 625, which makes
                // a pause of 225 ticks between the two rates. Divided by 0.6, this gives
                // milliseconds: 33.3, 375 and 41.7.
                const int ticks = frame < 20 ? 20 : frame == 20 ? 225 : 25;
                if (frame + 1 < count) {
                    EXPECT_NEAR(io.Params().MEDIAFILE_FrameDelayTime, ticks / 0.6, 0.01) << frame;
                }
            }
    }
}

// Without its index, an AVI film doesn't tell which pictures are key pictures, nor does a repaired copy of
// it.
TEST_F(Films, OfOldCodingsInCutOffAVIFilesShowTheWantedPicture) {
    for (const char* codec : {"msmpeg4", "wmv2", "zmbv", "cinepak", "msvideo1", "flashsv"}) {
        SCOPED_TRACE(codec);
        // The index of an AVI film stands at its end, so dropping the last fifth of the file
        // removes it. The names are the same for each coding, hence the option to overwrite.
        Shell(folder.path(),
              QString("ffmpeg -v error -y -i %1 -an -vf scale=128:64 -g 20 -c:v %2 -q:v 2 whole.avi\n"
                      "head -c $(($(stat -c %s whole.avi) * 4 / 5)) whole.avi > cut.avi\n"
                      "ffmpeg -v fatal -y -i cut.avi -c copy -frames:v 21 repaired.avi")
                  .arg(Film("h264.mp4"), codec));
        for (const char* name : {"cut.avi", "repaired.avi"}) {
            const int count = io.OpenMediaFile(folder.filePath(name));
            ASSERT_GT(count, 20);
            // Goes backward, so that each picture requires finding a place where decoding can
            // start. With a wrong key picture, the result would still contain remains of other
            // pictures.
            for (int frame = count - 1; frame >= 0; --frame) {
                ASSERT_TRUE(io.LoadFromMediaFile(frame));
                EXPECT_EQ(NumberShown(picture), frame) << name;
            }
        }
    }
}

// The first line of this Linux file is "rchar: " and a number, and 7 is the length of that label.
// It counts what the whole process has read, including data from the cache, so only the difference
// of two calls is of use.
static int64_t BytesRead() {
    return ReadFile("/proc/self/io").split('\n')[0].mid(7).toLongLong();
}

// Reading the pictures would take long on a slow disk or over a network.
TEST_F(Films, WithAnUnevenRateAreOpenedWithoutReadingTheirPictures) {
    // Noise and a fine quantiser make the pictures large compared to the index. From picture 25
    // on, all times are one step later, so the rate is uneven, and a fixed one can't explain them.
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -vf "scale=640:320,noise=alls=60:allf=t,setpts='if(lt(N,25),N,N+1)/24/TB'" \
            -vsync vfr -c:v libx264 -preset ultrafast -qp 10 phone.mp4)")
                             .arg(Film("h264.mp4")));
    const QString film = folder.filePath("phone.mp4");
    const int64_t before = BytesRead();
    ASSERT_EQ(io.OpenMediaFile(film), 50);
    // A tenth of the file leaves ample room for the index, but not for looking at the pictures.
    EXPECT_LT(BytesRead() - before, QFileInfo(film).size() / 10);
}

// As after a copy that broke off, and when an editor cuts a film without encoding it anew.
TEST_F(Films, ThatWereCutOffShowEachPictureThatIsLeft) {
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -vf scale=320:160,noise=alls=20:allf=t -c:v libx264 -sc_threshold 0 -bf 5 -b_strategy 0 \
            -movflags faststart whole.mp4
        ffmpeg -v error -i whole.mp4 -c copy whole.flv)")
                             .arg(Film("h264.mp4")));
    // The commands cut a film at a share of its bytes or, in the last case, at a time without
    // encoding: 50 stands for 1.50 seconds there. All of them overwrite the same file.
    for (const char* cut : {"head -c $(($(stat -c %s whole.mp4) * %1 / 100)) whole.mp4 > cut",
                            "head -c $(($(stat -c %s whole.flv) * %1 / 100)) whole.flv > cut",
                            "ffmpeg -v error -y -i whole.mp4 -t 1.%1 -c copy -f mp4 cut"})
        for (int percent = 50; percent < 100; percent += 9) {
            const QString command = QString(cut).arg(percent);
            SCOPED_TRACE(command.toStdString());
            // ffprobe decodes the remaining film and counts its pictures. That number is the
            // measure, as the place of the cut doesn't tell how many pictures can still be
            // decoded.
            const int count = Shell(folder.path(), command + "; ffprobe -v quiet -count_frames -show_entries "
                                                             "stream=nb_read_frames -of csv=p=0 cut")
                                  .trimmed()
                                  .toInt();
            ASSERT_GT(count, 5);
            ASSERT_EQ(io.OpenMediaFile(folder.filePath("cut")), count);
            for (int frame = 0, before = -1; frame < count; ++frame) {
                ASSERT_TRUE(io.LoadFromMediaFile(frame));
                // The numbers must rise, but may leave gaps, because a picture that depends on a
                // lost one is lost as well. The exchange compares with the previous number and
                // stores the new one in the same step.
                EXPECT_GT(NumberShown(picture), std::exchange(before, NumberShown(picture))) << frame;
            }
        }
}

TEST_F(Films, NoOtherFrameIsShownForOneThatCantBeRead) {
    // torn.mp4 repeats about 1000 bytes in its middle. Its index stands at the beginning and is
    // whole, so it still lists 50 pictures, but from the middle on its positions lead to wrong
    // bytes.
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -vf scale=480:270,noise=alls=20:allf=t -c:v libx264 -movflags faststart a.mp4
        for type in mkv ts; do ffmpeg -v error -i a.mp4 -c copy a.$type; done
        ffmpeg -v error -i a.mp4 -c:v mpeg4 -q:v 3 a.avi
        half=$(( $(stat -c %s a.mp4) / 2 ))
        (head -c $half a.mp4; tail -c +$((half - 1000)) a.mp4) > torn.mp4)")
                             .arg(Film("h264.mp4")));
    for (const char* name : {"a.mp4", "a.mkv", "a.ts"}) {
        SCOPED_TRACE(name);
        QFile film(folder.filePath(name));
        ASSERT_EQ(io.OpenMediaFile(film.fileName()), 50);
        // The film is shortened while it is open, so the count of 50 is already known when picture
        // 40 turns out to be gone.
        film.resize(film.size() / 2);
        EXPECT_FALSE(io.LoadFromMediaFile(40));
        EXPECT_TRUE(io.FailureText().contains("has been cut off")) << io.FailureText().toStdString();
        // Going back in an MKV film, the library also looks at its end.
        EXPECT_EQ(io.LoadFromMediaFile(2) ? NumberShown(picture) : 2, 2);
    }

    QFile avi(folder.filePath("a.avi"));
    // The same through the functions for AVI films, which must give the same reason.
    ASSERT_EQ(io.OpenAVIFile(avi.fileName()), 50);
    avi.resize(avi.size() / 2);
    EXPECT_FALSE(io.LoadFromAVI(40));
    EXPECT_TRUE(io.FailureText().contains("has been cut off")) << io.FailureText().toStdString();

    const QString torn = folder.filePath("torn.mp4");
    const auto isDamaged = [](const QString& reason) { return reason.contains("The film is damaged"); };
    // Opening succeeds, as the index is whole. The damage shows only when a picture behind it is
    // wanted, and each of the three ways to load one has to name it.
    ASSERT_EQ(io.OpenMediaFile(torn), 50);
    EXPECT_FALSE(io.LoadFromMediaFile(49));
    EXPECT_TRUE(isDamaged(io.FailureText())) << io.FailureText().toStdString();
    EXPECT_FALSE(io.LoadFromFile(torn + "::49", true));
    EXPECT_TRUE(isDamaged(io.FailureText())) << io.FailureText().toStdString();
    EXPECT_FALSE(io.LoadDocument(torn, 49));
    EXPECT_TRUE(isDamaged(io.FailureText())) << io.FailureText().toStdString();
    TPXMultiBitmap list;
    // The list reports a failure, yet keeps the pictures that it has received up to the damage.
    EXPECT_FALSE(TPixolanMIO(list).LoadFromMediaFile(torn));
    EXPECT_GT(list.Count(), 10); // those before the damage
}

// Decoding all pictures before the wanted one takes seconds in a long film.
TEST_F(Films, OfCineFormInAVIFilesReachEachPictureByAJump) {
    Shell(folder.path(),
          QString("ffmpeg -v error -i %1 -an -vf scale=640:320 -c:v cfhd film.avi").arg(Film("h264.mp4")));
    const QString film = folder.filePath("film.avi");
    ASSERT_EQ(io.OpenMediaFile(film), 50);
    ASSERT_TRUE(io.LoadFromMediaFile(49));
    // Picture 49 has been loaded before, so the film is open and its index is known. What is read
    // from here on belongs to the jump alone.
    const int64_t before = BytesRead();
    ASSERT_TRUE(io.LoadFromMediaFile(30));
    EXPECT_EQ(NumberShown(picture), 30);
    // Decoding from the beginning would read 31 of the 50 pictures, more than half of the file, so
    // a quarter tells a jump from that.
    EXPECT_LT(BytesRead() - before, QFileInfo(film).size() / 4);
}

// A download that broke off may have the film's full size, but its end is empty.
TEST_F(Films, AThumbnailNeedsNoLookAtTheEnd) {
    // Enlarges both files to 4 GiB without writing anything, so that they end in zeros and take
    // hardly any space on the disk.
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -c copy a.ts
        cp %2 a.mkv
        truncate -s 4G a.*)")
                             .arg(Film("h264.mp4"), Film("h264.mkv")));
    QElapsedTimer timer;
    timer.start();
    for (const char* name : {"a.ts", "a.mkv"}) {
        // A thumbnail needs just the first picture, so neither the count nor the duration
        // justifies a search through the empty rest.
        io.Params().SetGetThumbnail(true);
        EXPECT_TRUE(io.LoadFromFile(folder.filePath(name), true)) << name;
        EXPECT_EQ(NumberShown(picture), 0) << name;
    }
    EXPECT_LT(timer.elapsed(), 30'000) << "reading it all takes more than a minute";
}

// Of films that are larger than these, only the joined ones are read to their end. Each broadcast has a clock
// of its own, which may begin anywhere. One from a DVD may have another rate than the one before it.
TEST_F(Films, JoinedRecordingsAreCountedWholeUnlessThatIsCalledOff) {
    // The high rate makes ffmpeg fill the files with empty packets: about 2.1 seconds at 300
    // Mbit/s are 78 MB. rates.ts joins 50 pictures of one rate with 250 of another, which gives
    // 300.
    Shell(folder.path(), QString(R"(
        ffmpeg -v error -i %1 -an -c copy -muxrate 300M now.ts
        ffmpeg -v error -i %1 -an -c copy -muxrate 300M -output_ts_offset 1000 later.ts
        cat now.ts now.ts > again.ts
        cat now.ts later.ts > ahead.ts
        cat later.ts now.ts > back.ts
        ffmpeg -v error -i %2 -an -c:v mpeg2video -bf 2 even.m2v
        ffmpeg -v error -i %3 -c copy uneven.m2v
        cat even.m2v uneven.m2v > both.m2v
        ffmpeg -v error -fflags +genpts -i both.m2v -c copy -muxrate 130M rates.ts)")
                             .arg(Film("h264.mp4"), Film("h264.mkv"), Film("telecine.vob")));
    const std::pair<const char*, int> films[] = {
        {"again.ts", 100}, {"ahead.ts", 100}, {"back.ts", 100}, {"rates.ts", 300}};
    for (const auto& [name, count] : films) {
        SCOPED_TRACE(name);
        // The first recording has 50 pictures in all four films, so frame 70 is picture 20 of the
        // second one. A count that ended with the first recording would refuse it.
        ASSERT_TRUE(io.LoadFromFile(folder.filePath(name) + "::70", true));
        EXPECT_EQ(io.Params().ImageCount(), count);
        EXPECT_EQ(NumberShown(picture), 20);
        EXPECT_EQ(GetFileImageCount(folder.filePath(name)), count);
    }
    // Calls off at the first report of progress. Neither way of opening may then succeed, and the
    // text stays empty, since a user's wish is no failure.
    io.OnProgress = [this](void*, int) { io.SetAborting(true); };
    EXPECT_FALSE(io.LoadFromFile(folder.filePath("again.ts"), true));
    EXPECT_EQ(io.OpenMediaFile(folder.filePath("again.ts")), 0);
    EXPECT_EQ(io.FailureText(), "");
}

TEST_F(Films, LoadByNameAndIndex) {
    for (const auto& [name, type] :
         {std::pair{"mpeg4.avi", ioAVI}, {"h264.mp4", ioMPEG}, {"wmv2.wmv", ioWMV}}) {
        ASSERT_TRUE(io.LoadFromFile(Film(name) + "::31", true)) << name;
        EXPECT_EQ(NumberShown(picture), 31);
        EXPECT_EQ(io.Params().FileType, type);
        EXPECT_EQ(io.Params().ImageCount(), 50);
        EXPECT_EQ(GetFileImageCount(Film(name)), 50);
        // Seeking goes on from the index that the name has given, 31, and loads picture 32. The
        // refused index 50 after it must not touch that picture.
        EXPECT_EQ(io.Seek(pxioSeekNext), 32);
        EXPECT_FALSE(io.LoadFromFile(Film(name) + "::50", true));
        EXPECT_EQ(NumberShown(picture), 32);
    }
}

TEST_F(Films, ColorsFollowTheFilmsMatrixAndPhonesStandUpright) {
    ASSERT_TRUE(io.LoadFromFile(Film("colors.mp4"), true));
    const QImage reference(Film("colors_first_frame.png"));
    ASSERT_EQ(reference.size(), QSize(picture.Width(), picture.Height()));
    // The largest difference of any channel in any pixel. A wrong matrix or range would shift
    // whole areas by more than the 2 steps that rounding may cause.
    int worst = 0;
    for (int y = 0; y < picture.Height(); ++y)
        for (int x = 0; x < picture.Width(); ++x) {
            const TRGB ours = picture.Pixels(x, y);
            const QRgb theirs = reference.pixel(x, y);
            worst = std::max({worst, std::abs(ours.r - qRed(theirs)), std::abs(ours.g - qGreen(theirs)),
                              std::abs(ours.b - qBlue(theirs))});
        }
    EXPECT_LE(worst, 2);

    // The film is turned to the left, so the lowest bit, which was on the right, is at the top.
    ASSERT_TRUE(io.LoadFromFile(Film("turned.mp4::1"), true));
    ASSERT_EQ(QSize(picture.Width(), picture.Height()), QSize(32, 64));
    // Frame 1 has only its lowest bit set, so after the turn the top is bright and the bottom,
    // with the highest bit, is dark.
    EXPECT_GT(picture.Pixels(16, 3).g, 200);
    EXPECT_LT(picture.Pixels(16, 60).g, 50);
}

// The pixels are wider than high, as on DVDs. This is expressed by the resolutions, while formats without a
// resolution get more pixels.
TEST_F(Films, FramesHaveTheShapeThatPlayersShow) {
    // Each pixel is 64/45 as wide as it is high, so 180 columns look like 180 * 64 / 45 = 256.
    Shell(folder.path(), R"(
        for type in mp4 avi; do
            ffmpeg -v error -f lavfi -i testsrc2=s=180x144:r=25:d=0.2 -vf setsar=64/45 -c:v mpeg4 wide.$type
        done)");
    const auto shape = [this] { return io.Params().ShapeOnScreen({picture.Width(), picture.Height()}); };
    // The bitmap keeps the film's 180 x 144 pixels, and only the resolutions stretch it to 256 x
    // 144.
    const auto isWide = [&] { return picture.IsSize(180, 144, px24RGB) && shape() == TSize(256, 144); };
    for (const char* name : {"wide.mp4", "wide.avi"}) {
        SCOPED_TRACE(name);
        const QString film = folder.filePath(name);
        ASSERT_TRUE(io.LoadFromFile(film + "::1", true));
        EXPECT_TRUE(isWide());
        TPixolanMIO list;
        ASSERT_TRUE(list.LoadFromMediaFile(film));
        EXPECT_EQ(list.Params(1)->ShapeOnScreen({180, 144}), TSize(256, 144));

        // Opens films one after the other.
        ASSERT_GT(io.OpenMediaFile(Film("h264.mp4")), 0);
        ASSERT_TRUE(io.LoadFromMediaFile(1));
        EXPECT_EQ(shape(), TSize(64, 32));
        // A resolution set by the caller stays for the next frames of the same film. Opening the
        // other film ends this, or its pictures would lose their shape.
        io.Params().SetDpi(72);
        ASSERT_TRUE(io.LoadFromMediaFile(2));
        EXPECT_EQ(io.Params().DpiY(), 72);
        ASSERT_GT(io.OpenMediaFile(film), 0);
        for (int frame : {0, 1}) {
            ASSERT_TRUE(io.LoadFromMediaFile(frame));
            EXPECT_TRUE(isWide());
            // Turns the loaded frame, so that the next one shows whether size and resolutions are
            // set anew for each frame.
            picture.Rotate(90);
        }
    }
    ASSERT_TRUE(io.LoadFromMediaFile(0));
    // GIF has no resolution, so here the picture itself has to be widened to 256 columns.
    io.SaveToFile(folder.filePath("frame.gif"), 0);
    EXPECT_EQ(QImage(folder.filePath("frame.gif")).size(), QSize(256, 144));
}

// If a film doesn't specify its colours, players derive them from its size.
TEST_F(Films, HighDefinitionHasColorsOfItsOwn) {
    // Blue, green, red: the same colour as 0xE66E28 in the command below, where red comes first.
    constexpr TRGB orange{40, 110, 230};
    const auto expectOrange = [&](const TPXBitmap& frame) {
        const TRGB color = frame.Pixels(300, 200);
        EXPECT_NEAR(color.r, orange.r, 4);
        EXPECT_NEAR(color.g, orange.g, 4);
        EXPECT_NEAR(color.b, orange.b, 4);
    };
    // The smaller size stands for the older matrix, the larger one for that of high definition.
    // Each is tested in both directions: reading a film by ffmpeg, and letting ffmpeg read ours.
    for (const auto& [width, height, matrix] : {std::tuple(720, 576, "bt601"), {1280, 720, "bt709"}}) {
        SCOPED_TRACE(matrix);
        Shell(folder.path(),
              QString("ffmpeg -v error -y -f lavfi -i color=0xE66E28:s=%1x%2:d=0.1,format=rgb24 "
                      "-vf scale=out_color_matrix=%3 -c:v mpeg4 -q:v 1 theirs.avi")
                  .arg(width)
                  .arg(height)
                  .arg(matrix));
        ASSERT_TRUE(io.LoadFromFile(folder.filePath("theirs.avi"), true));
        expectOrange(picture);

        // A TColor has red in its lowest byte, unlike TRGB, so the channels are put together one
        // by one.
        picture.Allocate(width, height, px24RGB, TColor(orange.r | orange.g << 8 | orange.b << 16));
        ASSERT_EQ(io.CreateAVIFile(folder.filePath("ours.avi"), 25, "XVID", {}), pxaviOK);
        io.SaveToAVI();
        // The file is complete only after closing, and ffmpeg reads it next.
        io.CloseAVIFile();
        Shell(folder.path(),
              QString("ffmpeg -v error -y -i ours.avi -vf scale=in_color_matrix=%1 ours.png").arg(matrix));
        expectOrange(TPXBitmap(folder.filePath("ours.png")));
    }
}

// The file has an invalid number for its colours. Only the sanitizers notice what this may lead to.
TEST_F(Films, UnknownColorsAreTakenForTheUsualOnes) {
    ASSERT_TRUE(io.LoadFromFile(Film("bad/unknown_colors.mpeg"), true));
    EXPECT_TRUE(io.PXBitmap()->IsSize(320, 240));
}

// Phones, cameras, browsers and screen recorders have containers of their own.
TEST_F(Films, OfAllContainersOpenByNameAndAreNeverReplacedByPictures) {
    Shell(folder.path(), QString(R"(
        for name in a.mp4 a.MOV a.m4v a.3gp a.MTS a.ts a.flv a.f4v; do
            ffmpeg -v error -i %1 -c copy -an $name
        done
        cp a.3gp a.3gpp; cp a.mp4 a.LRV
        ffmpeg -v error -i %1 -c:v mjpeg -q:v 2 -an camera.MOV
        cp %2 a.webm; cp %3 a.asf)")
                             .arg(Film("h264.mp4"), Film("vp8.webm"), Film("wmv2.wmv")));
    Draw(0);
    // A copy, because loading frames below overwrites the picture.
    const TPXBitmap drawn(picture);
    for (const QString& name : QDir(folder.path()).entryList(QDir::Files)) {
        SCOPED_TRACE(qPrintable(name));
        const QString film = folder.filePath(name);
        const QByteArray before = ReadFile(film);
        ASSERT_TRUE(io.LoadFromFile(film + "::31", true));
        EXPECT_EQ(NumberShown(picture), 31);
        EXPECT_EQ(io.Params().ImageCount(), 50);
        EXPECT_EQ(CanReadFileExtension(name, true), name != "a.ts") << "it may be a program";

        // Saving one picture under a film's name would replace the film. It has to be refused
        // before anything is written, for the component and for the list alike.
        io.SaveToFile(film, 0);
        EXPECT_TRUE(io.Aborting());
        TPixolanMIO list;
        list.PXMBitmap()->AppendImage(drawn);
        list.SaveToFile(film);
        EXPECT_TRUE(list.Aborting());
        EXPECT_TRUE(ReadFile(film) == before);
    }
    // The ending .ts is also used for source text, so the content must decide whether it is a
    // film.
    EXPECT_FALSE(io.LoadFromFile(Write("program.ts", "export const a = 1;\n"), true));

    // A name that isn't known may be that of anything.
    Draw(0);
    // With a type set, a save under an unknown ending could go ahead. What has to stop it is the
    // content of the existing file, be it a film or some text.
    io.Params().FileType = ioPNG;
    for (const char* source : {"a.mp4", "camera.MOV", "program.ts"}) {
        const QByteArray before = ReadFile(folder.filePath(source));
        const QString name = Write("other.dat", before);
        io.SaveToFile(name, 0);
        EXPECT_TRUE(io.Aborting() && ReadFile(name) == before) << source;
        TPixolanMIO list;
        list.PXMBitmap()->AppendImage(drawn);
        list.SaveToFile(name);
        EXPECT_TRUE(list.Aborting() && ReadFile(name) == before) << source;
    }
    // Here no file exists yet, so the name alone has to be the reason for refusing, and no file
    // may appear.
    for (const char* name : {"new.mp4", "new.mxf", "new.HEVC", "new.dv"}) {
        io.SaveToFile(folder.filePath(name), 0);
        EXPECT_TRUE(io.Aborting()) << name;
        TPixolanMIO list;
        list.PXMBitmap()->AppendImage(drawn);
        list.SaveToFile(folder.filePath(name));
        EXPECT_TRUE(list.Aborting() && !QFile::exists(folder.filePath(name))) << name;
    }
    // The counterpart: an empty file or one that begins like a picture may be replaced, even under
    // an unknown ending.
    for (const char* content : {"", "GIF89a and more than this"}) {
        io.SaveToFile(Write("picture.old", content), 0);
        EXPECT_FALSE(io.Aborting()) << content;
    }
}

TEST_F(Films, PhotographsOfAnotherShapeGetBars) {
    const QString name = folder.filePath("photos.avi");
    for (const int samples : {3, 1}) { // a palette has to hold the bars, too
        TPXMultiBitmap list;
        for (const auto& [width, height] : {std::pair(80, 40), {40, 80}, {20, 10}})
            list.AppendImage(TPXBitmap(width, height, clLime));
        TPixolanMIO mio(list);
        mio.Params(0)->BitsPerSample = 8;
        mio.Params(0)->SamplesPerPixel = samples;
        mio.SaveToFileAVI(name, "DIB ");
        ASSERT_EQ(io.OpenAVIFile(name), 3);
        // The first picture sets the size, 80 x 40. The upright one is scaled from 40 x 80 to 20 x
        // 40 and covers columns 30 to 49, with black bars beside it. The small one has the shape
        // of the first and is enlarged without bars.
        const struct {
            int Frame, X, Green;
        } cases[] = {{0, 1, 255}, {1, 28, 0}, {1, 32, 255}, {1, 47, 255}, {1, 51, 0}, {2, 1, 255}};
        for (const auto& [frame, x, green] : cases) {
            ASSERT_TRUE(io.LoadFromAVI(frame));
            ASSERT_TRUE(picture.IsSize(80, 40));
            for (const int y : {0, 39})
                EXPECT_NEAR(picture.Pixels(x, y).g, green, 2) << frame << ": " << x;
        }
    }
}

// Only whole milliseconds would be too slow or too fast for the film's sound. A GIF has hundredths of a
// second, and players show less than two of them as ten.
TEST_F(Films, KeepTheirSpeedInFilmsAndAnimations) {
    Shell(folder.path(), R"(
        for rate in 24 30000/1001 60; do
            ffmpeg -v error -f lavfi -i testsrc=s=32x32:r=$rate:d=2 -c:v mpeg4 ${rate%/*}.mp4
        done)");
    // ffprobe prints the number of packets and the duration on separate lines. simplified() joins
    // them with a space, which gives texts like those in the table.
    const auto measure = [&](const char* name) {
        return Shell(folder.path(), QString("ffprobe -v error -count_packets -show_entries "
                                            "stream=nb_read_packets:format=duration -of csv=p=0 %1")
                                        .arg(name))
            .simplified();
    };
    // At 60 pictures a second, each lasts 1.67 hundredths, but a GIF needs at least 2. Of 120
    // pictures 100 remain, and 100 * 0.02 s keeps the 2 seconds. At 30000/1001, the 2.002 seconds
    // are rounded to whole hundredths.
    const struct {
        const char *Film, *AsAVI, *AsGIF;
    } cases[] = {{"24.mp4", "48 2.000000", "48 2.000000"},
                 {"30000.mp4", "60 2.002000", "60 2.000000"},
                 {"60.mp4", "120 2.000000", "100 2.000000"}};
    for (const auto& [film, asAVI, asGIF] : cases) {
        SCOPED_TRACE(film);
        TPXMultiBitmap list;
        TPixolanMIO mio(list);
        ASSERT_TRUE(mio.LoadFromMediaFile(folder.filePath(film)));
        mio.SaveToFileAVI(folder.filePath("a.avi"), "MJPG");
        EXPECT_EQ(measure("a.avi"), asAVI);
        TPXMultiBitmap again;
        ASSERT_TRUE(TPixolanMIO(again).LoadFromFile(folder.filePath("a.avi")));
        // The second list comes from the AVI film made before, so a rate that was rounded on the
        // way would show in its GIF.
        for (TPXMultiBitmap* each : {&list, &again}) {
            ASSERT_TRUE(each->SaveToFile(folder.filePath("a.gif")));
            EXPECT_EQ(measure("a.gif"), asGIF);
        }
    }
}

TEST_F(Films, OpeningOneLeavesThePictureUntilAFrameComes) {
    const QString photo = folder.filePath("photo.jpg");
    Draw(0);
    io.Params().EXIF_Artist = "Ann";
    io.SaveToFile(photo, 0);
    ASSERT_TRUE(io.LoadFromFile(photo, true));
    // Serves as a mark. Opening, whether it fails or succeeds, must leave it set, and only a
    // loaded frame takes it away.
    picture.SetModified(true);
    EXPECT_EQ(io.OpenAVIFile(photo), 0);
    EXPECT_TRUE(io.FailureText().contains("photo.jpg: The file isn't a film"));
    EXPECT_EQ(io.OpenMediaFile(folder.filePath("missing.mp4")), 0);
    EXPECT_TRUE(io.FailureText().contains("missing.mp4"));
    ASSERT_GT(io.OpenAVIFile(Film("mpeg4.avi")), 0);
    ASSERT_GT(io.OpenMediaFile(Film("h264.mp4")), 0);
    EXPECT_TRUE(picture.Modified());
    EXPECT_EQ(io.Params().Filename, photo);

    EXPECT_FALSE(io.LoadFromMediaFile(999));
    EXPECT_TRUE(io.Aborting());
    EXPECT_TRUE(io.FailureText().contains("h264.mp4: The film has only 50 frames"));
    io.Params().SetImageIndex(999);
    EXPECT_FALSE(io.LoadFromFile(Film("h264.mp4"), true));
    EXPECT_TRUE(io.FailureText().contains("h264.mp4: The film has only 50 frames"));
    // The first frame that comes replaces everything at once: the failure text, the mark, the
    // name, the count and the metadata of the photograph.
    ASSERT_TRUE(io.LoadFromMediaFile(1));
    EXPECT_EQ(io.FailureText(), "");
    EXPECT_FALSE(picture.Modified());
    EXPECT_EQ(io.Params().Filename, Film("h264.mp4"));
    EXPECT_EQ(io.Params().ImageCount(), 50);
    EXPECT_EQ(io.Params().EXIF_Artist, "");
}

TEST_F(Films, WhatHasNoPicturesOfItsOwnIsRefused) {
    Write("private.avi", ReadFile(Film("mpeg4.avi")));
    Write("texts.srt", "1\n00:00:00,000 --> 00:00:02,000\nHello\n");
    Shell(folder.path(), "ffmpeg -v error -i texts.srt texts.mkv");
    // Films with sound or texts only, a name without a file, lists that merely refer to another
    // film, and the first 3000 bytes of a film. The lists have the endings of films, and
    // private.avi beside them can be opened, so following them would succeed.
    const QString names[] = {
        Film("sound_only.mp4"),
        folder.filePath("texts.mkv"),
        folder.filePath("missing.avi"),
        Write("list.avi", QByteArray("ffconcat version 1.0\nfile private.avi\n#\1\n")),
        Write("playlist.mp4",
              "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXTINF:2,\1\nprivate.avi\n#EXT-X-ENDLIST\n"),
        Write("cut.mp4", ReadFile(Film("h264.mp4")).left(3000))};
    for (const QString& name : names) {
        EXPECT_EQ(io.OpenMediaFile(name), 0) << qPrintable(name);
        EXPECT_TRUE(io.Aborting());
        EXPECT_FALSE(io.LoadFromFile(name, true));
    }
    QByteArray still = ReadFile(Film("mpeg4.avi"));
    // In an AVI file the rate stands 32 bytes behind the start of the stream header's name. With a
    // rate of 0 no time can be calculated, so the film has to be refused.
    still.replace(still.indexOf("strh") + 32, 4, QByteArray(4, 0));
    EXPECT_EQ(io.OpenAVIFile(Write("no_rate.avi", still)), 0);
}

TEST_F(Films, AVIFilesAreWrittenAndReadAgain) {
    // The tolerance is 0 where a coding loses nothing, 3 for a palette, which has to approximate
    // the colours, and 8 for codings with losses.
    const struct {
        const char* Codec;
        int Samples, Tolerance;
    } cases[] = {{"DIB ", 3, 0}, {"DIB ", 1, 3}, {"hfyu", 3, 0}, {"FFV1", 3, 0},
                 {"MJPG", 3, 8}, {"XVID", 3, 8}, {"WMV2", 3, 8}};
    const QString name = folder.filePath("made.avi");
    Draw(0);
    io.SaveToAVI();
    EXPECT_TRUE(io.Aborting()) << "no file takes it";
    for (const auto& [codec, samples, tolerance] : cases) {
        SCOPED_TRACE(std::string(codec) + std::to_string(samples));
        io.Params().BitsPerSample = 8;
        io.Params().SamplesPerPixel = samples;
        ASSERT_EQ(io.CreateAVIFile(name, 29.97, codec, {}), pxaviOK);
        for (int frame = 0; frame < 4; ++frame) {
            Draw(frame);
            io.SaveToAVI();
        }
        // The film hasn't been closed here. Opening the same name has to complete it first, or the
        // four frames wouldn't be found.
        ASSERT_EQ(io.OpenAVIFile(name), 4);
        // The rate of 29.97 is kept as 2997 / 100, so a frame lasts exactly 100000 / 2997 =
        // 33.3667 ms.
        EXPECT_DOUBLE_EQ(io.Params().AVI_FrameDelayTime, 100000.0 / 2997);
        // Goes forward once and then back, so that a frame can't be right merely because it
        // follows the last one read.
        for (int frame : {2, 3, 1, 0}) {
            ASSERT_TRUE(io.LoadFromAVI(frame));
            EXPECT_NEAR(picture.Pixels(30, 2).r, 255, tolerance);
            EXPECT_NEAR(picture.Pixels(36, 2).r, 255, tolerance) << "the odd column";
            EXPECT_NEAR(picture.Pixels(30, 19).g, 40 + 50 * frame, tolerance);
        }
        EXPECT_EQ(io.Params().SamplesPerPixel, samples);
        EXPECT_FALSE(io.LoadFromAVI(4));
        EXPECT_TRUE(io.FailureText().contains("has only 4 frames"));
    }
}

TEST_F(Films, WhatIsTransparentLiesOverWhiteInAnAVIFile) {
    Draw(0);
    picture.AlphaFill(128, false);
    ASSERT_EQ(io.CreateAVIFile(folder.filePath("soft.avi"), 25, "DIB ", {}), pxaviOK);
    io.SaveToAVI();
    ASSERT_EQ(io.OpenAVIFile(folder.filePath("soft.avi")), 1);
    ASSERT_TRUE(io.LoadFromAVI(0));
    EXPECT_EQ(picture.Pixels(9, 2).r, 255);
    // Red has no green, and the white below shows through with 255 - 128 = 127 parts of 255.
    EXPECT_EQ(picture.Pixels(9, 2).g, 127);
    EXPECT_FALSE(picture.HasAlphaChannel());
}

TEST_F(Films, AnAVIFileGetsTheSoundOfAWAVFile) {
    const QString name = folder.filePath("made.avi");
    // The ending of the sound file is judged when the film is created, while a WAV file that
    // doesn't exist is noticed only on closing, as the next test shows.
    EXPECT_THROW(io.CreateAVIFile(name, 25, "DIB ", "sound.mp3"), EPXException);
    ASSERT_EQ(io.CreateAVIFile(name, 25, "MJPG", Film("tone.wav")), pxaviOK);
    Draw(0);
    io.SaveToAVI();
    io.CloseAVIFile();
    const std::unique_ptr<IFilm> film = OpenFilmFile(name);
    ASSERT_TRUE(film && film->Use(film->FirstStream(TStreamKind::Sound), TStreamUse::Decoded));
    QByteArray sound;
    for (TMediaSample sample; film->Read(sample) == TReadResult::Sample;)
        sound += sample.Bytes;
    // The header of this WAV file takes 44 bytes. All that follows must come back unchanged, so
    // the sound is neither encoded nor cut.
    EXPECT_TRUE(sound == ReadFile(Film("tone.wav")).mid(44));
}

TEST_F(Films, AFailedAVILeavesTheOldFileAndKeepsWhatItHas) {
    const QString name = Write("old.avi", "old");
    Draw(0);
    EXPECT_EQ(io.CreateAVIFile(name, 25, "none", {}), pxaviNOCOMPRESSOR);
    EXPECT_EQ(io.CreateAVIFile(name, 0, "DIB ", {}), pxaviUNSUPPORTED);
    io.CreateAVIFile(name, 25, "DIB ", {});
    io.CloseAVIFile();
    // A film without frames is given up. Hidden files are counted below as well, so that a
    // temporary file left behind would be found.
    EXPECT_TRUE(io.Aborting()) << "no frames";
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden).size(), 1);

    io.CreateAVIFile(name, 25, "DIB ", "missing.wav");
    io.SaveToAVI();
    // The sound is added on closing, when the pictures are already written. They are kept under a
    // free name beside the old file, which stays as it was.
    EXPECT_THROW(io.CloseAVIFile(), EPXException);
    EXPECT_EQ(io.OpenAVIFile(folder.filePath("old (2).avi")), 1) << "without the sound";
    {
        // Room for 20,000 bytes, while 40 uncompressed frames take about 98,000: a row of 37
        // pixels is padded to 112 bytes, and 22 rows make 2464. The block ends before the film is
        // opened again.
        const TFullDisk full(20000);
        io.CreateAVIFile(name, 25, "DIB ", {});
        for (int i = 0; i < 40; ++i)
            io.SaveToAVI();
        io.CloseAVIFile();
        EXPECT_TRUE(io.Aborting());
    }
    EXPECT_GE(io.OpenAVIFile(folder.filePath("old (3).avi")), 2);
    EXPECT_EQ(ReadFile(name), "old");
    // The old file and the two rescued films, with nothing temporary beside them.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden).size(), 3);
}

TEST_F(Films, APictureMayStayForLong) {
    const QString name = folder.filePath("still.avi");
    // A fast and a very slow rate, and more repetitions than 16 bits can count. The first frame is
    // added to them, so 70,001 are expected.
    for (const TRatio rate : {TRatio{10, 1}, TRatio{1, 10}}) {
        TAVIWriter film(name, rate, FourCC("FMP4"), {});
        ASSERT_TRUE(film.AddFrame(TPXBitmap(16, 16, clRed), false));
        for (int i = 0; i < 70'000; ++i)
            film.RepeatFrame();
        EXPECT_TRUE(film.Close());
        EXPECT_EQ(GetFileImageCount(name), 70'001);
    }

    TAVIWriter film(name, {10, 1}, 0, Film("tone.wav"));
    // With sound, the repeated frames have to be counted, too: each picture is added once and
    // repeated count - 1 times, which gives 30 + 3 + 15 = 48.
    for (const int count : {30, 3, 15}) {
        ASSERT_TRUE(film.AddFrame(TPXBitmap(16, 16, clRed), false));
        for (int i = 1; i < count; ++i)
            film.RepeatFrame();
    }
    EXPECT_TRUE(film.Close());
    EXPECT_EQ(GetFileImageCount(name), 48) << "with sound";
}

TEST_F(Films, ListsTakeAndGiveWholeFilms) {
    TPXMultiBitmap list, again;
    TPixolanMIO mio(list), other(again);
    ASSERT_TRUE(mio.LoadFromFile(Film("h264.mkv")));
    // LoadFromFile takes just one picture of a film, and LoadFromMediaFile is the explicit way to
    // get them all.
    EXPECT_EQ(list.Count(), 1) << "a long film would fill the disk";
    list.Clear();
    ASSERT_TRUE(mio.LoadFromMediaFile(Film("h264.mkv")));
    ASSERT_EQ(list.Count(), 50);
    EXPECT_NEAR(list.ImageDelayTime(7), 33.367, 0.001);

    const QString name = folder.filePath("list.avi");
    // The first picture's time determines the rate of the whole film: although the others have
    // 33.367 ms, the last one comes back with 40, which is 4 hundredths for a GIF.
    list.SetImageDelayTime(0, 40);
    mio.SaveToFileAVI(name, "FFV1");
    ASSERT_TRUE(other.LoadFromFile(name));
    ASSERT_EQ(again.Count(), 50);
    EXPECT_EQ(NumberShown(*TPXLentImage(again, 49)), 49);
    EXPECT_EQ(again.ImageDelayTime(49), 40);
    EXPECT_EQ(other.Params(49)->GIF_DelayTime, 4);

    const QByteArray before = ReadFile(name);
    // Calls the save off after a fifth, when frames have already been written. The former film
    // under this name must survive that.
    mio.OnProgress = [&](void*, int percent) { mio.SetAborting(percent > 20); };
    mio.SaveToFileAVI(name, "MJPG");
    EXPECT_TRUE(ReadFile(name) == before) << "a save that is called off";
    EXPECT_FALSE(other.LoadFromMediaFile(Film("sound_only.mp4")));
}
