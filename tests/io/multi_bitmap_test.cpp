/*
 * Exercises a list of pictures through editing, lending, loading on demand, splitting, snapshots,
 * transitions and memory limits. Many tests fill the list with pictures that each carry a number
 * and read the numbers back, so a single comparison shows order, loss and mix-ups; an entry
 * without a picture reads as -1. Some callbacks change or destroy the lists in the middle of a
 * call, and the list has to cope. The last archive password is state shared by the whole program,
 * so the tests that use it reset it before each attempt and once more at the end.
 */
#include "bitmap/lists/multi_bitmap.h"

#include <functional>
#include <memory>
#include <numeric>
#include <random>

#include <QTemporaryDir>
#include <gmock/gmock.h>

#include "bitmap/color_profile/icc.h"
#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "io/pxxSevenZip.h"
#include "params/multi_params.h"
#include "platform/files/streams.h"
#include "platform/graphics/canvas.h"
#include "processing/transitions/transitions.h"
#include "support/numbered_pictures.h"
#include "support/test_data.h"
#include "support/typed_password.h"

using namespace pixolan;
using testing::ElementsAre;

namespace {

// Page 0 creates the file and every later page is inserted at the index set in the parameters, so
// the order of the calls matters. The cast to void is needed because both branches of the
// conditional must have the same type.
void WritePages(const QString& fileName, const std::vector<int>& numbers) {
    for (size_t page = 0; page < numbers.size(); ++page) {
        TPXBitmap picture = NumberedPicture(numbers[page]);
        TPixolanIO io(picture);
        io.Params().SetImageIndex(int(page));
        page == 0 ? io.SaveToFileTIFF(fileName) : void(io.InsertToFileTIFF(fileName));
    }
}

QByteArray SnapshotOf(TPXCustomMultiBitmap& list, TPXSaveSnapshotOptions options) {
    TMemoryStream stream;
    list.SaveSnapshot(stream, options);
    return stream.Bytes();
}

bool Load(TPXCustomMultiBitmap& list, const QByteArray& snapshot) {
    TMemoryStream stream(snapshot);
    return list.LoadSnapshot(stream);
}

}

// Runs 2000 random edits on the list and on a plain vector, which must agree at the end. The
// number is stored in the pixels, the parameters and the text of an entry, so an edit that moves
// one of them without the others shows up. The fixed seed makes a failure repeatable.
TEST(MultiBitmap, PixelsParametersAndTextsStayTogetherThroughAnyChange) {
    struct TEntry {
        int Number, Width;
    };
    TPXMultiBitmap list;
    list.SetImageCacheSize(3);
    std::vector<TEntry> model;
    std::mt19937 random(1);
    for (int step = 0; step < 2000; ++step) {
        // Both positions may equal the size, which is valid only for an insertion. In that case,
        // and so also for an empty list, the action is forced to 0; all other actions get two
        // existing indexes.
        const size_t a = random() % (model.size() + 1), b = random() % (model.size() + 1);
        const unsigned action = a < model.size() && b < model.size() ? random() % 7 : 0;
        if (action <= 1) {
            const int number = int(random() % 256);
            list.InsertImage(int(a), NumberedPicture(number));
            list.Params(int(a))->TIFF_PageNumber = number;
            list.GetImageInfo(int(a))->TopText = QString::number(number);
            model.insert(model.begin() + a, {number, 6});
        } else if (action <= 3) {
            const TEntry entry = model[a];
            model.erase(model.begin() + a);
            action == 2 ? list.DeleteImage(int(a)) : list.MoveImage(int(a), int(b));
            if (action == 3)
                model.insert(model.begin() + b, entry);
        } else if (action == 4) {
            list.SwapImages(int(a), int(b));
            std::swap(model[a], model[b]);
        } else if (action == 5) {
            list.Rotate(int(a), 90);
            // A quarter turn swaps the sides. Pictures start 6 wide and 4 high, so 10 minus the
            // width gives the other side, however often they are turned.
            model[a].Width = 10 - model[a].Width;
        } else {
            std::vector<int> order(model.size());
            std::iota(order.begin(), order.end(), 0);
            std::shuffle(order.begin(), order.end(), random);
            list.Reorder(order);
            // Position i receives the entry that was at order[i]: the order 2, 0, 1 turns A, B, C
            // into C, A, B. The copy is needed because the transform overwrites the model while it
            // reads the old entries.
            const std::vector<TEntry> before = model;
            std::ranges::transform(order, model.begin(), [&](int index) { return before[size_t(index)]; });
        }
    }
    const std::vector<int> numbers = NumbersOf(list);
    ASSERT_EQ(numbers.size(), model.size());
    for (int idx = 0; idx < list.Count(); ++idx) {
        const auto [number, width] = model[size_t(idx)];
        ASSERT_EQ(numbers[size_t(idx)], number);
        ASSERT_EQ(list.ImageWidth(idx), width);
        ASSERT_EQ(list.Params(idx)->TIFF_PageNumber, number);
        ASSERT_EQ(list.GetImageInfo(idx)->TopText, QString::number(number));
    }
}

TEST(MultiBitmap, ALoanChangesTheListOnlyWhenItIsSaved) {
    TPXMultiBitmap list(4, 4, 1);
    const QByteArray black = list.ImageHash(0);
    // The discarded loan has to come first: it must leave number, hash and modified flag as they
    // were, which could not be seen once the saving round had changed all three.
    for (bool save : {false, true}) {
        list.GetTPXBitmap(0)->Fill(0x090909);
        list.ReleaseBitmap(0, save);
        EXPECT_THAT(NumbersOf(list), ElementsAre(save ? 9 : 0));
        EXPECT_EQ(list.Modified(), save);
        EXPECT_EQ(list.ImageHash(0) != black, save);
    }
    // Source and target are the same here: the list gets its own lent picture back and is then
    // appended to itself. It must end with two entries, so index 2 is already out of range.
    list.SetImage(0, *list.GetTPXBitmap(0));
    list.AppendImage(list);
    EXPECT_THAT(NumbersOf(list), ElementsAre(9, 9));
    EXPECT_THROW(list.DeleteImage(2), EPXException);
}

TEST(MultiBitmap, MayBeFilledAnewWhileAFileAsksForItsPassword) {
    const QString locked = TestData("archives/locked.zip");
    TPXMultiBitmap list;
    // The callback runs inside the call that opens the archive and replaces everything in the
    // list, so the entry that call was working on no longer exists when it resumes.
    const TTypedPassword user([&] {
        list.Clear();
        list.AppendImage(NumberedPicture(7));
        return "open";
    });
    SetLastArchivePassword({});
    list.AppendImage();
    list.SetImageFileName(0, locked);
    // Asking for the width makes the entry open its file. The result does not matter, only that
    // the 7 put in by the callback survives.
    list.ImageWidth(0);
    EXPECT_THAT(NumbersOf(list), ElementsAre(7));
    SetLastArchivePassword({});
    // The picture read from the archive must not land in the new entry that now has index 0, so
    // the call reports failure.
    EXPECT_FALSE(list.SetImage(0, locked));
    EXPECT_THAT(NumbersOf(list), ElementsAre(7));
    SetLastArchivePassword({});
    list.Clear();
    EXPECT_EQ(list.AppendImage(locked), -1);
    EXPECT_THAT(NumbersOf(list), ElementsAre(7));
    SetLastArchivePassword({});
}

// Tries each of the four ways to empty or destroy a list against each of three ways to copy an
// entry, twelve runs in all. The lambdas capture the pointers by reference, so they act on the
// lists made anew for each run.
TEST(MultiBitmap, ListsMayEndWhileAPictureGoesFromOneToTheOther) {
    std::unique_ptr<TPXMultiBitmap> from, to;
    std::function<void()> harm;
    const TTypedPassword user([&] {
        harm();
        return "open";
    });
    const std::function<void()> harms[]{[&] { from->Clear(); }, [&] { to->Clear(); }, [&] { from.reset(); },
                                        [&] { to.reset(); }};
    const std::function<void()> ways[]{[&] { to->InsertImage(1, *from); },
                                       [&] { to->InsertImage(1, *from, 0); },
                                       [&] { from->AssignTo(0, *to); }};
    for (const auto& each : harms)
        for (const auto& go : ways) {
            from = std::make_unique<TPXMultiBitmap>();
            to = std::make_unique<TPXMultiBitmap>();
            // The entry only names its file; the archive is opened, and the password asked for,
            // once the copying starts.
            from->SetImageFileName(from->AppendImage(), TestData("archives/locked.zip"));
            to->AppendImage(NumberedPicture(7));
            harm = each;
            SetLastArchivePassword({});
            try {
                go();
                EXPECT_EQ(to->Count(), 1); // the new picture
            } catch (const EPXException&) {
                // This kind of exception is accepted only while the target still exists with its
                // old content. When a list was destroyed, the other kind has to arrive.
                EXPECT_THAT(NumbersOf(*to), ElementsAre(7));
            } catch (const EControlDestroyed&) {
                EXPECT_TRUE(!from || !to);
            }
        }
    SetLastArchivePassword({});
}

TEST(MultiBitmap, EntriesLoadTheirPageWhenItIsNeededAndFailQuietly) {
    QTemporaryDir folder;
    const QString file = folder.filePath("pages.tif");
    TPXMultiBitmap list;
    // The suffix selects a page counted from 0, so ::2 means the page with number 12. The file
    // does not exist yet: asking for the width yields 0, while copying throws and appending
    // returns -1.
    list.SetImageFileName(list.AppendImage(), file + "::2");
    EXPECT_EQ(list.ImageWidth(0), 0);
    TPXBitmap copy;
    EXPECT_THROW(list.CopyToPXBitmap(0, copy), EPXException);
    EXPECT_EQ(list.AppendImage(file), -1);

    WritePages(file, {10, 11, 12});
    EXPECT_EQ(list.AppendImage(file, 1), 1);
    EXPECT_EQ(list.AppendImage(file, 3), -1);
    // The first entry now finds its page, so the earlier failure must not have been remembered.
    // Page 3 of three pages was refused without leaving an entry.
    EXPECT_THAT(NumbersOf(list), ElementsAre(12, 11));
    EXPECT_EQ(list.ImageFileName(0), file);
    EXPECT_EQ(list.Params(0)->FileType, ioTIFF);
}

TEST(MultiBitmap, AVirtualListAsksItsProgram) {
    TPXMultiBitmap list;
    // The image pointer may be null when only the size is wanted, hence the check. The width of
    // 102 expected for entry 2 is the one reported here, not that of the picture.
    list.OnGetVirtual = [](void*, int idx, int& width, int&, TPXBitmap* image, TIOParams*) {
        width = 100 + idx;
        if (image)
            image->Assign(NumberedPicture(idx));
    };
    list.SetVirtualCount(2);
    list.SetIsVirtual(true);
    list.AppendImage();
    list.AppendImage(NumberedPicture(99));
    // The number 99 appears nowhere: in a virtual list the pictures come from the callback, even
    // after one was passed in.
    EXPECT_THAT(NumbersOf(list), ElementsAre(0, 1, 2));
    EXPECT_EQ(list.ImageWidth(2), 102);
    EXPECT_THROW(list.MoveImage(0, 1), EPXException);
    list.SetIsVirtual(false);
    EXPECT_EQ(list.Count(), 0);
}

TEST(MultiBitmap, AnOldCopyIsNotTakenForTheNewImage) {
    TPXMultiBitmap list;
    list.AppendImage(TPXBitmap(100, 100, clRed));
    EXPECT_EQ(list.GetAsTempBitmap(0, 1, 100, 50)->Canvas().Pixels(1, 1), clRed);
    EXPECT_EQ(list.GetAsTempBitmap(0, 1, 50, 200)->Width(), 50);
    list.SetImage(0, TPXBitmap(100, 100, clBlue));
    // This repeats the size of the last request, so a scaled copy kept from the red picture would
    // fit and must have been dropped.
    EXPECT_EQ(list.GetAsTempBitmap(0, 1, 50, 200)->Canvas().Pixels(1, 1), clBlue);

    TPXBitmap picture(100, 100, clRed);
    // Size 50 needs scaling and size 100 is the picture's own; both must notice the new content.
    for (int size : {50, 100}) {
        picture.AssignEx(TPXBitmap(100, 100, clRed));
        EXPECT_EQ(picture.GetAsTempBitmap(1, size, size).Canvas().Pixels(1, 1), clRed);
        picture.AssignEx(TPXBitmap(100, 100, clBlue));
        EXPECT_EQ(picture.GetAsTempBitmap(1, size, size).Canvas().Pixels(1, 1), clBlue);
    }
}

TEST(MultiBitmap, InsertedEntriesKeepTheFileThatIsMissingNow) {
    QTemporaryDir folder;
    const QString file = folder.filePath("a.png");
    TPXMultiBitmap source, list;
    source.SetImageFileName(source.AppendImage(), file + "::0");
    // The inserted entry takes over the file name rather than an empty picture, so it can still
    // load once the file appears.
    list.InsertImage(0, source);
    EXPECT_EQ(list.ImageWidth(0), 0);
    NumberedPicture(3).SaveToFile(file);
    EXPECT_EQ(list.ImageWidth(0), NumberedPicture(3).Width());
}

TEST(MultiBitmap, DuplicatesAreEqualInShapeAndAlphaToo) {
    TPXMultiBitmap list;
    TPXBitmap veiled = NumberedPicture(7, 10, 20);
    veiled.SetAlpha(3, 3, 0);
    // Each round adds the same four entries. The second round loses its three pictures, which
    // match in shape, pixels and alpha, but entries without a picture are not duplicates of each
    // other, so both stay.
    for (int round = 0; round < 2; ++round) {
        list.AppendImage(NumberedPicture(7, 10, 20));
        list.AppendImage(NumberedPicture(7, 20, 10));
        list.AppendImage(veiled);
        list.AppendImage();
    }
    EXPECT_EQ(list.RemoveDuplicates(), 3);
    EXPECT_THAT(NumbersOf(list), ElementsAre(7, 7, 7, -1, -1));
}

TEST(MultiBitmap, BlankPagesGoFromEitherEndOrEverywhere) {
    // Only page 3 gets content. From the left, 1 and 2 go and the search stops at 3; from the
    // right only 4 goes; the complete search also removes what lies beyond page 3.
    for (const auto& [complete, leftToRight, left] :
         {std::tuple(false, true, std::vector{3, 4}), {false, false, {1, 2, 3}}, {true, false, {3}}}) {
        TPXMultiBitmap list;
        AppendNumbered(list, {1, 2, 3, 4});
        TPXLentImage page(list, 2);
        page->FillRect(3, 0, 5, 1, 0xFFFFFF);
        page.SaveChanges();
        EXPECT_EQ(list.RemoveBlankPages(0.05, complete, leftToRight), 4 - int(left.size()));
        EXPECT_EQ(NumbersOf(list), left);
    }
}

TEST(MultiBitmap, TheNoiseOfAScannerLeavesAPageBlank) {
    for (const TPXPixelFormat format : {px24RGB, px8g}) {
        TPXMultiBitmap list;
        for (const bool hasText : {true, false}) {
            // Both pages use the same seed and so the same noise, 225 to 244 per channel, which
            // leaves the text as their only difference. It covers about 5% of the page, well above
            // the 0.01 passed below.
            std::mt19937 random(1);
            TPXBitmap page(200, 300, px24RGB);
            for (int y = 0; y < 300; ++y)
                for (int x = 0; x < 200; ++x) {
                    const auto paper = [&] { return uint8_t(225 + random() % 20); };
                    page.Row<TRGB>(y)[x] = {paper(), paper(), paper()};
                }
            if (hasText)
                page.FillRect(20, 20, 120, 50, 0xA0A0A0); // faint text
            page.SetPixelFormat(format);
            list.AppendImage(page);
        }
        EXPECT_EQ(list.RemoveBlankPages(0.01), 1);
    }
}

TEST(MultiBitmap, AGridIsSplitRowByRowWithItsPalette) {
    TPXBitmap grid(100, 50, px8p, 0);
    grid.SetPalette(1, {77, 77, 77});
    grid.SetPixels_px8(40, 25, 1);
    TPXMultiBitmap list;
    EXPECT_EQ(list.AppendSplit(grid, 0, 25), 0);
    // A width of 100 in steps of 40 needs three columns, and two rows make six cells. Cell 4
    // starts at (40, 25), the one pixel set to 77. Cell 2 has just 20 columns of the grid left but
    // is still 40 wide.
    EXPECT_EQ(list.AppendSplit(grid, 40, 25), 6);
    EXPECT_EQ(NumbersOf(list)[4], 77);
    EXPECT_EQ(list.ImageWidth(2), 40);
    EXPECT_EQ(list.AppendSplit(grid, 40, 25, 4), 4);
}

TEST(MultiBitmap, WhatBelongsToAPictureGoesAlongWithItsParts) {
    TPXBitmap grid(8, 4, px32RGB);
    grid.Fill(TRGBA{0, 0, 200, 40});
    grid.SetAlphaLocation(iaRGBA);
    grid.ReplaceAlphaChannel(nullptr);
    grid.ColorProfile().Assign_AdobeRGB1998();
    TPXMultiBitmap list, copy;
    ASSERT_EQ(list.AppendSplit(grid, 4, 4), 2);
    TPXBitmap cell;
    list.CopyToPXBitmap(1, cell);
    EXPECT_EQ(cell.Alpha(3, 3), 40);
    EXPECT_EQ(cell.ColorProfile().Raw(), grid.ColorProfile().Raw());
    list.SetImageDelayTime(1, 40);
    copy.AppendImage(list);
    // Entry 0 was never given a delay, so it shows the default of 100.
    EXPECT_EQ(copy.ImageDelayTime(0), 100);
    EXPECT_EQ(copy.ImageDelayTime(1), 40);
}

TEST(MultiBitmap, AFolderGivesThePicturesThatTheOptionsLetThrough) {
    QTemporaryDir folder;
    NumberedPicture(1).SaveToFile(folder.filePath("a.png"));
    NumberedPicture(2).SaveToFile(folder.filePath("b.BMP"));
    NumberedPicture(3).SaveToFile(folder.filePath("c.unknown"), ioPNG);
    NumberedPicture(4).SaveToFile(folder.filePath(".d.png"));
    TFileStream(folder.filePath("a0.png"), fmCreate).WriteBytes("no picture");
    // The file a0.png holds no picture: it adds no entry and does not use up the limit of 2, or
    // b.BMP would be missing. With detection c.unknown is found by its content. Extensions match
    // in either case, and the hidden file sorts first.
    const std::pair<TPXMultiBitmap::TDirectoryOptions, std::vector<int>> cases[] = {
        {{}, {1, 2}},
        {{.Limit = 0}, {}},
        {{.Limit = 2, .DetectFileFormat = true}, {1, 2}},
        {{.ExcludeExtensions = "bmp,jpg", .DetectFileFormat = true}, {1, 3}},
        {{.FilterMask = "PNG", .GetHiddenFiles = true}, {4, 1}},
    };
    for (const auto& [options, expected] : cases) {
        TPXMultiBitmap list;
        list.FillFromDirectory(folder.path(), options);
        EXPECT_EQ(NumbersOf(list), expected);
    }
}

TEST(MultiBitmapSnapshot, ComesBackEqualAndFetchesNoAddress) {
    TPXMultiBitmap list;
    AppendNumbered(list, {1, 2});
    // The move makes the order differ from the order of insertion, so the snapshot has to keep the
    // former.
    list.MoveImage(0, 1);
    list.SetImageFileName(list.AppendImage(), "http://localhost:1/a.png");
    list.SetImageTag(1, -5);
    list.SetImageDelayTime(1, 40);
    list.GetImageInfo(1)->InfoText = "Ω";
    list.ImageDictionary(1)->Insert("who", "me");
    list.Params(1)->JPEG_Quality = 33;
    for (TPXSaveSnapshotOptions options : {TPXSaveSnapshotOptions{pxssoCompressed, pxssoSaveIOParams}, {}}) {
        // The target starts with five pictures, which loading must replace rather than extend.
        TPXMultiBitmap copy(4, 4, 5);
        ASSERT_TRUE(Load(copy, SnapshotOf(list, options)));
        EXPECT_FALSE(copy.GetImageInfo(2)->HasLoadableFile());
        EXPECT_THAT(NumbersOf(copy), ElementsAre(2, 1, -1));
        EXPECT_EQ(copy.ImageTag(1), -5);
        EXPECT_EQ(copy.ImageDelayTime(1), 40);
        EXPECT_EQ(copy.GetImageInfo(1)->InfoText, "Ω");
        EXPECT_EQ(copy.ImageDictionary(1)->GetString("who"), "me");
        EXPECT_EQ(copy.Params(1)->JPEG_Quality == 33, options.Has(pxssoSaveIOParams));
    }
}

TEST(MultiBitmapSnapshot, ADamagedOneLeavesTheList) {
    TPXMultiBitmap source, list;
    AppendNumbered(source, {1, 2});
    for (TPXSaveSnapshotOptions options : {TPXSaveSnapshotOptions{pxssoCompressed}, {}}) {
        const QByteArray whole = SnapshotOf(source, options);
        // Each length short of the whole must be refused. Then one bit is flipped per byte, a
        // different one each time: byte 10 gets bit 2. A compressed snapshot that still loads must
        // equal the source; an uncompressed one may differ, for instance in a pixel.
        for (qsizetype at = 0; at < whole.size(); ++at) {
            // Refilled in each round, since a flipped snapshot that was accepted has replaced the
            // 9.
            list.Assign(NumberedPicture(9));
            ASSERT_FALSE(Load(list, whole.left(at)));
            QByteArray flipped = whole;
            flipped[at] = char(flipped[at] ^ (1 << at % 8));
            if (!Load(list, flipped)) {
                ASSERT_THAT(NumbersOf(list), ElementsAre(9));
            } else if (options.Has(pxssoCompressed)) {
                ASSERT_TRUE(list.Equals(source)) << at;
            }
        }
    }
}

TEST(MultiBitmapTransitions, FramesLeadToTheNextImageOrToTheBackground) {
    // Four frames are added each time. Between two images neither end is repeated, so the steps
    // are a fifth: 120, 140, 160, 180. Before the first or after the last image the background is
    // itself a frame, so the steps are a quarter: 0, 25, 50, 75.
    const std::pair<int, std::vector<int>> cases[] = {{0, {0, 25, 50, 75, 100, 200}},
                                                      {1, {100, 120, 140, 160, 180, 200}},
                                                      {2, {100, 200, 150, 100, 50, 0}}};
    for (const auto& [idx, numbers] : cases) {
        TPXMultiBitmap list;
        AppendNumbered(list, {100, 200});
        EXPECT_THROW(list.InsertTransitionFrames(3, 4, pxttCrossDissolve, {}), EPXException);
        EXPECT_THROW(list.InsertTransitionFrames(0, 4, pxttPanZoom, {}), EPXException);
        list.InsertTransitionFrames(idx, 4, pxttCrossDissolve, {});
        EXPECT_EQ(NumbersOf(list), numbers);
    }
}

TEST(MultiBitmap, HandlerMeetsCompleteEntriesAndMayDropOthers) {
    TPXMultiBitmap list;
    list.OnChanged = [&](void*, int) {
        while (list.Count() > 3)
            list.DeleteImage(0);
    };
    for (int number = 1; number <= 6; ++number) {
        const int idx = list.AppendImage(NumberedPicture(number));
        // The handler has already run: the fourth picture went in at index 3, the first was
        // dropped, and the returned index must be 2.
        EXPECT_EQ(idx, list.Count() - 1);
        EXPECT_TRUE(TPXLentImage(list, idx)->Equals(NumberedPicture(number)));
    }
    EXPECT_EQ(list.Count(), 3);
}

// The frames of a large animation, or the pages of a long document, are like this.
TEST(MultiBitmap, KeepsFewPicturesThatCanBeMadeAgainAndAllThatWereChanged) {
    // One such picture takes 6000 * 6000 / 8 = 4.5 million bytes at one bit per pixel.
    static constexpr int count = 8, side = 6000;
    int made = 0;
    TPXMultiBitmap list;
    for (int idx = 0; idx < count; ++idx) {
        list.InsertImage(idx);
        // The index is captured by value because the loop goes on; the counter is a reference and
        // is declared before the list, so it outlives the callbacks.
        list.SetPendingImage(idx, {side, side}, [&made, idx](TIOParams&) {
            ++made;
            auto picture = std::make_unique<TPXBitmap>(side, side, px1g, 0);
            picture->SetPixels(idx, 0, {255, 255, 255});
            return picture;
        });
    }
    const auto seeAll = [&] {
        int stored = 0;
        // The bit count is not part of the size given above, so this has each picture made.
        // Counting needs its own loop afterwards, to see how many are still held once all were
        // visited.
        for (int idx = 0; idx < count; ++idx)
            EXPECT_EQ(list.ImageBitCount(idx), 1);
        for (int idx = 0; idx < count; ++idx)
            stored += list.GetImageInfo(idx)->image != nullptr;
        return stored;
    };
    {
        // The loan stays open while all other pictures pass through memory, and the edit made
        // afterwards must still reach the list.
        TPXLentImage changed(list, 1);
        EXPECT_LE(seeAll(), 4);
        changed->SetPixels(9, 9, {255, 255, 255});
        changed.SaveChanges();
    }
    EXPECT_LE(seeAll(), 4);
    // The size was given with the callback, so asking for the width must not make a picture again.
    made = 0;
    for (int idx = 0; idx < count; ++idx)
        EXPECT_EQ(list.ImageWidth(idx), side);
    EXPECT_EQ(made, 0);

    TPXMultiBitmap copy;
    ASSERT_TRUE(Load(copy, SnapshotOf(list, {})));
    for (TPXMultiBitmap* each : {&list, &copy})
        for (int idx = 0; idx < count; ++idx) {
            const TPXLentImage picture(*each, idx);
            // The pixel at (idx, 0) proves that each entry got its own picture, even if remade.
            // The one at (9, 9) exists only in the edited entry, and its callback could not bring
            // it back.
            EXPECT_EQ(picture->Pixels(idx, 0).g, 255) << idx;
            EXPECT_EQ(picture->Pixels(9, 9).g, idx == 1 ? 255 : 0) << idx;
        }
}
