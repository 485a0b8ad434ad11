/*
 * Plays a small film disc in a view's player and checks what it shows and reports: titles,
 * chapters, time codes, menu buttons, angles and faulty data. The tests tell pictures apart by the
 * number drawn in them. Insert connects the player to a folder; a test that needs other data lets
 * ChangedCopy write a disc with altered bytes first. The last test runs disc commands on a bare
 * TDiscMachine, without a player.
 */
#include <QDir>

#include "acquisition/pxds.h"
#include "io/pixolanio.h"
#include "platform/disc/disc_commands.h"
#include "video_bench.h"

using namespace pixolan;

namespace {

class Disc : public TVideoBench {
protected:
    TPXDirectShow& player = view.IO().DShowParams();

    // -1 means that there was no picture, so a failed grab can't pass for picture 0.
    int Grabbed() { return player.GetSample(picture) ? NumberShown(picture) : -1; }
    void Insert(const QString& path) {
        player.DVDInputPath = path;
        player.Connect();
    }
    // Compares `changed` with the film's own spelling; a name that fits no file leaves the copy
    // unaltered. The copy has lower-case names and no VIDEO_TS folder, so the player must cope
    // with that too.
    QString ChangedCopy(const QString& changed, const std::function<void(QByteArray&)>& change) {
        for (const QFileInfo& file : QDir(Film("disc/VIDEO_TS")).entryInfoList(QDir::Files)) {
            QByteArray bytes = ReadFile(file.filePath());
            if (file.fileName() == changed)
                change(bytes);
            WriteFileBytes(folder.filePath(file.fileName().toLower()), bytes);
        }
        return folder.path();
    }
};

}

TEST_F(Disc, TellsItsTitlesAndFindsChaptersAndTimes) {
    EXPECT_EQ(player.DVDGetProperty("TITLE"), "");
    Insert(Film("disc"));
    player.Pause();
    EXPECT_EQ(player.DVDGetProperty("numoftitles"), "2");
    EXPECT_EQ(player.DVDGetProperty("NUMOFCHAPTERS", "x"), "3");
    EXPECT_EQ(player.DVDGetProperty("NUMOFCHAPTERS", "2"), "1");
    EXPECT_EQ(player.DVDGetProperty("NUMOFCHAPTERS"), "Invalid Property");
    EXPECT_EQ(player.DVDGetProperty("DISCID").size(), 16);
    // Jumps back as well as forward, and ends at chapter 2, where the Step below starts.
    for (int chapter : {3, 1, 2}) {
        player.DVDPlayAt(1, chapter);
        EXPECT_EQ(Grabbed(), 10 * (chapter - 1));
        EXPECT_EQ(player.DVDGetProperty("CHAPTER").toInt(), chapter);
    }
    EXPECT_EQ(player.DVDGetProperty("TOTALTITLETIME"), "00: 00: 01: 11");
    // Ten steps from picture 10 lead to picture 20, the first of chapter 3.
    player.Step(10);
    EXPECT_EQ(player.DVDGetProperty("CHAPTER"), "3");
    // At 25 pictures per second, 1 second and 4 pictures make picture 29.
    player.DVDPlayAt(1, 0, 0, 1, 4);
    EXPECT_EQ(Grabbed(), 29);
    EXPECT_EQ(player.DVDGetProperty("TIME"), "00: 00: 01: 04");
    // The disc has two titles, so asking for a third leaves the picture as it is.
    player.DVDPlayAt(3, 1);
    EXPECT_EQ(Grabbed(), 29);
    player.DVDShowMenu(pxdmROOT);
    EXPECT_EQ(Grabbed(), 200);
}

TEST_F(Disc, AmericanTimeCodesRunSlowerThanTheClock) {
    // Title 1 claims to last two hours, at 30 frames per second.
    Insert(ChangedCopy("VTS_01_0.IFO", [](QByteArray& bytes) {
        // The explicit lengths are needed because the bytes contain zeros, where a plain literal
        // would end.
        bytes.replace(QByteArray("\0\0\x01\x51", 4), QByteArray("\x02\0\0\xC0", 4));
    }));
    player.DVDPlayAt(1, 1);
    EXPECT_EQ(player.DVDGetProperty("TOTALTITLETIME"), "02: 00: 00: 00");
    // The code counts 30 pictures per second, but they run at 30 / 1.001, so 7200 seconds of code
    // last 7207.2 seconds.
    EXPECT_EQ(player.Duration(), 7'207'200 * MediaMillisecond);
}

TEST_F(Disc, ButtonsLightUpAndLeadToTheirTitles) {
    player.ReferenceClock = rcNone;
    Insert(Film("disc"));
    ASSERT_EQ(player.Run(), pxdsSuccess);
    auto isRed = [&](int x) {
        return Grabbed() == 200 && picture.Pixels(x, 40).r > 200 && picture.Pixels(x, 40).g < 60;
    };
    EXPECT_TRUE(isRed(90) && !isRed(250));

    player.DVDActivateButton();
    ASSERT_TRUE(WaitUntil([&] { return Grabbed() == 200; })) << "title 1 leads back to the menu";
    EXPECT_GT(ReadFile(played).size(), 48000);

    // The view stretches 352 x 288 to 400 x 300.
    QCoreApplication::processEvents();
    Shown();
    // 335 * 352 / 400 is about 295 in the picture, which is on the second button.
    player.DVDSelectAt(335, 40);
    EXPECT_TRUE(!isRed(90) && isRed(250));
    player.DVDActivateButton();
    ASSERT_TRUE(WaitUntil([&] { return player.EndOfStream(); }));
    EXPECT_EQ(Grabbed(), 123);
    EXPECT_EQ(player.DVDGetProperty("TITLE"), "2");
}

TEST_F(Disc, OfABlockOfAnglesTheChosenOneIsPlayed) {
    // Chapters 2 and 3 become two views of one scene, and the title's first command chooses the second.
    Insert(ChangedCopy("VTS_01_0.IFO", [](QByteArray& bytes) {
        bytes[0x1130] = 0x5A;
        bytes[0x1148] = char(0xDA);
        bytes.replace(0x1104, 4, QByteArray("\0\1\0\0", 4));
        bytes.replace(0x110C, 8, QByteArray("\x51\0\0\0\0\x82\0\0", 8));
    }));
    player.DVDPlayAt(1, 1);
    player.SetPosition(12 * 400'000);
    EXPECT_EQ(Grabbed(), 12) << "a jump to a chapter runs no commands";
    player.DVDShowMenu(pxdmROOT);
    player.DVDActivateButton();
    EXPECT_EQ(Grabbed(), 0);
    // The button ran the title's command. Position 12 is two pictures into the scene, and the
    // second view starts at picture 20, hence 22.
    player.SetPosition(12 * 400'000);
    EXPECT_EQ(Grabbed(), 22);
}

TEST_F(Disc, EncryptedOnesAreRefusedAndDamagedOnesEnd) {
    Insert(ChangedCopy("VTS_01_1.VOB",
                       [](QByteArray& bytes) { bytes[2048 + 0x14] = char(bytes[2048 + 0x14] | 0x10); }));
    EXPECT_EQ(player.Run(), pxdsError);
    // Each length cuts the file in another of its first four sectors of 2048 bytes. Run may
    // succeed or fail, but the stream has to end.
    for (int length : {100, 2100, 4300, 6400}) {
        Insert(ChangedCopy("VTS_01_0.IFO", [&](QByteArray& bytes) { bytes.truncate(length); }));
        player.Run();
        EXPECT_TRUE(WaitUntil([&] { return player.EndOfStream(); })) << length;
    }
}

TEST(DiscCommands, CalculateCompareAndNeverRunForEver) {
    TDiscMachine machine;
    int steps = 1000;
    const uint64_t countToThree[] = {0x7300000100010000,  // g1 += 1
                                     0x00F1000100030001,  // if (g1 < 3) go to line 1
                                     0x7600000200000000,  // g2 /= 0
                                     0x20A4000100030007}; // if (g1 == 3) link to chain 7
    // g1 goes 1, 2, 3 and jumps back twice, so eight commands run, far fewer than the steps
    // allowed. The division by zero yields 0xFFFF instead of a crash.
    const std::optional<TDiscJump> jump = machine.Run(countToThree, steps);
    ASSERT_TRUE(jump);
    EXPECT_EQ(std::pair(jump->Kind, jump->Number), std::pair(TDiscJump::Chain, 7));
    EXPECT_EQ(machine.General(2), 0xFFFF);
    // The line jumps to itself, so only the limit on steps can end it, which counts as an exit.
    const uint64_t circle[] = {0x0001000000000001};
    EXPECT_EQ(machine.Run(circle, steps)->Kind, TDiscJump::Exit);
}
