/*
 * Tests loading pictures from archives, stepping through them, asking for passwords and extracting
 * files. A picture's first green value is its number, which tells the tests what was loaded.
 * Passwords come from a global handler and are remembered globally, so the fixture installs the
 * one and clears both. Extraction goes to the fixture's temporary folder, whose files Written()
 * then lists.
 */
#include "io/pxxSevenZip.h"

#include <filesystem>

#include <QDirIterator>
#include <QProcess>
#include <QTemporaryDir>
#include <gmock/gmock.h>

#include "foundation/pxsettings.h"
#include "io/fake_mview.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "platform/files/native_names.h"
#include "support/numbered_pictures.h"
#include "support/processor_time.h"
#include "support/test_data.h"

using namespace pixolan;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class Archives : public testing::Test {
protected:
    Archives() {
        // Notes which archive a password is wanted for and gives the prepared answers in order.
        // When they are used up, the answer is an empty password.
        PXGlobalSettings().OnPassword = [this](void*, const QString& fileName, TIOFileType, QString& password,
                                               bool& handled) {
            fAsked += fileName;
            password = fAnswers.isEmpty() ? QString() : fAnswers.takeFirst();
            handled = true;
        };
    }
    // The handler holds a pointer to this fixture and must not outlive it. A remembered password
    // would open archives in later tests without a question.
    ~Archives() override {
        PXGlobalSettings().OnPassword = nullptr;
        SetLastArchivePassword({});
    }

    static QString Archive(const QString& name) { return TestData("archives/" + name); }
    // Lists hidden files too, but neither folders nor what lies behind links to folders. The names
    // are sorted because the iterator gives them in no fixed order.
    QStringList Written() const {
        QStringList names;
        for (QDirIterator files(fFolder.path(), QDir::Files | QDir::Hidden | QDir::System,
                                QDirIterator::Subdirectories);
             files.hasNext();)
            names += QDir(fFolder.path()).relativeFilePath(files.next());
        names.sort();
        return names;
    }

    QStringList fAnswers, fAsked;
    QTemporaryDir fFolder;
};

}

TEST_F(Archives, AskForPasswordsInHandlersThatMayEndWhoeverLoads) {
    std::unique_ptr<TPixolanIO> io;
    std::unique_ptr<TPixolanMIO> listIO;
    TPXMultiBitmap list;
    PXGlobalSettings().OnPassword = [&](void*, const QString&, TIOFileType, QString& password,
                                        bool& handled) {
        // The object that is loading is destroyed while its own method still runs. After the
        // handler returns, the loader may not touch its members any more and has to report
        // failure, although the password is right.
        io.reset();
        listIO.reset();
        password = "open";
        handled = true;
    };
    io = std::make_unique<TPixolanIO>();
    EXPECT_FALSE(io->LoadFromFile(Archive("locked.zip"), true));
    EXPECT_FALSE(io);
    listIO = std::make_unique<TPixolanMIO>(list);
    EXPECT_FALSE(listIO->LoadFromFile(Archive("locked.zip"), true));
    EXPECT_FALSE(listIO);
}

TEST_F(Archives, GiveTheirPicturesAndPassOverTheRest) {
    for (const char* name : {"album.zip", "album.tar", "album.7z", "album.rar"}) {
        SCOPED_TRACE(name);
        TPXMultiBitmap list;
        ASSERT_TRUE(list.LoadFromFile(Archive(name)));
        EXPECT_THAT(NumbersOf(list), ElementsAre(1, 2, 3));
        EXPECT_EQ(list.Params(2)->Filename, "album/Ω/c.ppm");

        // The archive begins at byte 4 of the stream, so offsets within it have to count from the
        // position at the start of loading and not from the beginning of the stream.
        TMemoryStream stream("head" + TFileStream(Archive(name), fmOpenRead).ReadBytes(1 << 20));
        stream.SetPosition(4);
        EXPECT_TRUE(list.LoadFromStream(stream));
        // Loading from a stream adds to the list: three pictures from the file and three more.
        EXPECT_EQ(list.Count(), 6);
    }
    TPXMultiBitmap single(Archive("single.ppm.gzip"));
    EXPECT_THAT(NumbersOf(single), ElementsAre(4));
    EXPECT_EQ(TPXMultiBitmap(Archive("faxes.zip")).Count(), 12); // large pages that take hardly any bytes
    EXPECT_THROW(TPixolanMIO().LoadFromFileZIP(Archive("make_archives.py")), EPX7zException);
}

TEST_F(Archives, OnePictureIsFoundByNameByIndexOrAsTheFirst) {
    // A folder with the extension of an archive isn't an archive.
    QDir(fFolder.path()).mkdir("x.zip");
    const QString album = fFolder.filePath("x.zip/album.ZIP");
    QFile::copy(Archive("album.zip"), album);
    // The number after "::" counts all members from 0, not just pictures, which is why member 4
    // shows picture 2. Names are found regardless of case. An entry with the same number as the
    // one before it stands for a load that has to fail: "::3", "::99" and the missing name all
    // leave picture 3 in the bitmap.
    const std::pair<QString, int> cases[] = {
        {album, 1},          {album + "::4", 2},          {album + "/ALBUM/Ω/c.ppm", 3}, {album + "::3", 3},
        {album + "::99", 3}, {album + "/missing.ppm", 3}, {Archive("album.tar"), 1}};
    TPixolanIO io;
    int last = 0;
    for (const auto& [name, shown] : cases) {
        // std::exchange() gives the previous number and stores the new one. The load has to
        // succeed exactly when the two differ.
        EXPECT_EQ(io.LoadFromFile(name, true), shown != std::exchange(last, shown)) << qPrintable(name);
        EXPECT_EQ(io.PXBitmap()->Pixels(0, 0).g, shown) << qPrintable(name);
    }
    EXPECT_EQ(io.Params().FileType, ioPXM);
    EXPECT_EQ(io.Params().ImageIndex(), 2);
    // The count takes in all seven members, though only three of them load as pictures.
    EXPECT_EQ(GetFileImageCount(album), 7);
    EXPECT_TRUE(io.ParamsFromFile(album, true));
    EXPECT_EQ(io.Params().ImageCount(), 7);
    EXPECT_FALSE(io.ParamsFromFile(album + "/album/a.ppm", true));
    // Colons within a member's name must not be taken for the start of an index.
    for (const auto& [name, shown] : {std::pair("/a::b.ppm", 1), {"/c::1/d.ppm", 2}}) {
        EXPECT_TRUE(io.LoadFromFile(Archive("colons.zip") + name, true)) << name;
        EXPECT_EQ(io.PXBitmap()->Pixels(0, 0).g, shown) << name;
    }
}

TEST_F(Archives, StepsPassWhatIsNoPicture) {
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(Archive("album.zip"), true));
    // At either end a further step isn't an error: it still gives an index, and the same picture
    // stays.
    const std::pair<TPXIOSeekDestination, int> steps[] = {
        {pxioSeekNext, 2},  {pxioSeekNext, 3},  {pxioSeekNext, 3}, {pxioSeekPrior, 2},
        {pxioSeekPrior, 1}, {pxioSeekPrior, 1}, {pxioSeekLast, 3}, {pxioSeekFirst, 1}};
    for (const auto& [step, shown] : steps) {
        EXPECT_GE(io.Seek(step), 0);
        EXPECT_EQ(io.PXBitmap()->Pixels(0, 0).g, shown) << step;
    }
}

TEST_F(Archives, TheSearchForAPictureCanBeStopped) {
    TPixolanIO io;
    int reached = 0;
    io.OnProgress = [&](void*, int percent) {
        // Leaves out 100, so that a final report can't hide where the search really stopped.
        reached = percent < 100 ? percent : reached;
        if (percent == 50)
            io.SetAborting(true);
    };
    EXPECT_FALSE(io.LoadFromFile(Archive("texts.zip"), true));
    EXPECT_EQ(reached, 50);

    io.OnProgress = [&](void*, int) { io.SetAborting(true); };
    EXPECT_FALSE(io.LoadFromFile(Archive("texts.zip"), true));
    EXPECT_EQ(io.FailureText(), "") << "whoever has called it off knows why";
}

TEST_F(Archives, OnlyAPasswordThatFitsOpensAndIsRemembered) {
    TPixolanMIO io;
    // The first load tries the given "false", then takes both "wrong" and gives up. "open" is left
    // over for the second load.
    fAnswers = {"wrong", "wrong", "open"};
    EXPECT_FALSE(io.LoadFromFileZIP(Archive("locked.zip"), "false")) << "the same answer twice ends it";
    EXPECT_EQ(LastArchivePassword(), "");
    EXPECT_TRUE(io.LoadFromFileZIP(Archive("locked.zip")));
    EXPECT_THAT(NumbersOf(*io.PXMBitmap()), ElementsAre(1, 2, 3));
    // No answers are left, so this new object can open the archive only with the remembered
    // password.
    EXPECT_TRUE(TPixolanIO().LoadFromFileZIP(Archive("locked.zip")));
    EXPECT_FALSE(io.LoadFromFileZIP(Archive("locked.7z"), "open"));
    TPixolanIO single;
    EXPECT_FALSE(single.LoadFromFileZIP(Archive("locked.7z")));
    EXPECT_TRUE(single.FailureText().contains("Only ZIP archives")) << qPrintable(single.FailureText());
}

TEST_F(Archives, AnArchiveAndTheOneWithinItMayHaveTwoPasswords) {
    const QString outer = Archive("nested.zip");
    fAnswers = {"outer", "open"};
    // Four loads, each with a new object, may ask only twice: once for the outer archive and once
    // for the inner one. Each password has to be kept beside the other, and finding the second
    // must not drop the first.
    for (int round = 0; round < 2; ++round)
        for (const auto& [name, number] :
             {std::pair("/e.ppm", 5), std::pair("/locked.zip/album/Ω/c.ppm", 3)}) {
            TPixolanIO io;
            ASSERT_TRUE(io.LoadFromFile(outer + name, true)) << name;
            EXPECT_EQ(io.PXBitmap()->Pixels(0, 0).g, number);
        }
    EXPECT_THAT(fAsked, ElementsAre(outer, outer + "/locked.zip"));
}

TEST_F(Archives, AWrongChecksumIsNeitherPictureNorFile) {
    TPixolanMIO io;
    // The list keeps the picture read before the damaged one, although the call as a whole fails.
    EXPECT_FALSE(io.LoadFromFileZIP(Archive("checksum.zip")));
    EXPECT_THAT(NumbersOf(*io.PXMBitmap()), ElementsAre(1));
    EXPECT_FALSE(io.ExtractFromFileZIP(Archive("checksum.zip"), -1, fFolder.path(), true));
    // Extraction likewise keeps the intact file and leaves nothing of the damaged one behind.
    EXPECT_THAT(Written(), ElementsAre("a.ppm"));
}

TEST_F(Archives, FilesAreExtractedAllByNameOrBySelection) {
    TFakeMView view;
    TPixolanMIO io;
    io.SetAttachedMView(&view);
    const QString album = Archive("album.zip");
    ASSERT_TRUE(io.LoadFromFile(album));
    EXPECT_FALSE(view.List.GetImageInfo(0)->HasLoadableFile());
    // With true as the second argument, only the selected pictures are extracted, here the first
    // and third, a.ppm and c.ppm. With false, all files come out, pictures or not.
    view.Selection = {2, 0};
    EXPECT_TRUE(io.ExtractFromFileZIP(album, true, fFolder.filePath("1"), false));
    // A name in the path decides which member is meant, and the index beside it isn't used. The
    // last argument keeps the member's folders, hence "2/album/notes.txt" below.
    EXPECT_TRUE(TPixolanIO().ExtractFromFileZIP(album + "/album/notes.txt", 0, fFolder.filePath("2"), true));
    // A name that isn't found fails, without falling back to index 2.
    EXPECT_FALSE(io.ExtractFromFileZIP(album + "/missing", 2, fFolder.filePath("2"), true));
    EXPECT_TRUE(io.ExtractFromFileZIP(album, false, fFolder.filePath("3"), false));
    // The byte E9 alone isn't valid UTF-8, so this name survives only if it is converted to its
    // native bytes and back without loss.
    const QString oddFolder = fFolder.path() + "/" + NameFromNative("d\xE9");
    EXPECT_TRUE(TPixolanIO().ExtractFromFileZIP(album + "/album/notes.txt", 0, oddFolder, false));
    EXPECT_THAT(ListFolder(oddFolder), ElementsAre("notes.txt"));
    // Removed by its native name, so that the list below holds just the numbered folders.
    std::filesystem::remove_all(NativeName(oddFolder).toStdString());
    EXPECT_THAT(Written(), ElementsAre("1/a.ppm", "1/c.ppm", "2/album/notes.txt", "3/._a.ppm", "3/a.ppm",
                                       "3/c.ppm", "3/notes.txt", "3/unnamed"));
}

TEST_F(Archives, MembersOfOneNameDontReplaceEachOther) {
    QDir(fFolder.path()).mkpath("out");
    // Three members differ only in their folder. Extracted without folders, all of them want to be
    // x.txt.
    const QByteArray make = "import sys, zipfile\n"
                            "with zipfile.ZipFile(sys.argv[1], 'w') as z:\n"
                            "    for folder in 'abc': z.writestr(folder + '/x.txt', folder)\n";
    ASSERT_EQ(QProcess::execute("python3", {"-c", make, fFolder.filePath("three.zip")}), 0);
    const auto put = [&](const QString& name) {
        TFileStream(fFolder.filePath(name), fmCreate).WriteBytes("old");
    };
    const auto get = [&](const QString& name) {
        return TFileStream(fFolder.filePath(name), fmOpenRead).ReadBytes(9);
    };
    put("out/x.txt");
    put("out/x (2).txt");
    ASSERT_TRUE(TPixolanIO().ExtractFromFileZIP(fFolder.filePath("three.zip"), -1, fFolder.filePath("out"),
                                                false, {}));
    EXPECT_EQ(get("out/x.txt"), "a") << "what bears the asked name is replaced";
    EXPECT_EQ(get("out/x (2).txt"), "old");
    // The first member has taken x.txt, and "x (2).txt" was there before, so the next free numbers
    // are 3 and 4, in the order of the members.
    EXPECT_EQ(get("out/x (3).txt") + get("out/x (4).txt"), "bc");
}

TEST_F(Archives, MembersInDeepFoldersTakeNoLongTime) {
    // Sixty members share a path of 1500 nested folders. Going through it level by level for each
    // member would mean 90,000 steps, each on a path of up to 3000 characters.
    const QByteArray make = "import sys, zipfile\n"
                            "with zipfile.ZipFile(sys.argv[1], 'w') as z:\n"
                            "    for name in range(60): z.writestr('d/' * 1500 + str(name), b'x')\n";
    ASSERT_EQ(QProcess::execute("python3", {"-c", make, fFolder.filePath("deep.zip")}), 0);
    const QString out = fFolder.filePath("out");
    const TProcessorTime taken;
    EXPECT_TRUE(TPixolanIO().ExtractFromFileZIP(fFolder.filePath("deep.zip"), -1, out, true, {}));
    EXPECT_LT(taken.Seconds(), 4);
    EXPECT_TRUE(QFileInfo::exists(out + "/" + QString("d/").repeated(1500) + "59"));
}

TEST_F(Archives, NothingIsWrittenOutsideTheFolder) {
    QDir(fFolder.path()).mkpath("in/side");
    // The link leads from the target folder back to the top of the temporary folder, so a member
    // whose path goes through it would land outside.
    QFile::link(fFolder.path(), fFolder.filePath("in/side/link"));
    for (int member = 0; member < 4; ++member)
        EXPECT_FALSE(TPixolanIO().ExtractFromFileZIP(Archive("escaping.tar.bz2"), member,
                                                     fFolder.filePath("in/side"), true));
    QFile::remove(fFolder.filePath("in/side/link"));
    // Written() looks from two levels above the target folder, so it also sees files that got out
    // as far as that.
    EXPECT_THAT(Written(), IsEmpty());
}
