// Tests how pictures come from files into the view.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QTemporaryDir>
#include <QTemporaryFile>

#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "io/pxmio.h"
#include "io/pxxSevenZip.h"
#include "platform/graphics/bitmap.h"
#include "processing/pixolanproc.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "support/typed_password.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;
using ::testing::ElementsAre;

TEST(Loading, PictureReplacesTheOneBefore) {
    TPixolanView view;
    view.resize(300, 200);
    view.show();
    std::vector<std::string> heard;
    view.OnBeforeLoadImage = [&](TPixolanView&) { heard.push_back("before"); };
    view.OnImageLoaded = [&](TPixolanView& sender) {
        heard.push_back("loaded " + std::to_string(sender.PXBitmap()->Width()));
    };
    view.SetOnFinishWork([&](void*) { heard.push_back("finished"); });
    EXPECT_TRUE(view.IO().LoadFromFile(TestData("viewer/pixels_300.png"), true));
    // The handler of the loaded picture already sees the new width of 36, and the work counts as
    // finished only after it.
    EXPECT_THAT(heard, ElementsAre("before", "loaded 36", "finished"));
    EXPECT_FALSE(view.IsEmpty());

    QTemporaryFile noPicture(QDir::tempPath() + "/XXXXXX.png");
    // QTemporaryFile creates the file and its name only when it is opened. Closing keeps it on
    // disk until the object goes.
    ASSERT_TRUE(noPicture.open());
    noPicture.write("no picture");
    noPicture.close();
    EXPECT_FALSE(view.IO().LoadFromFile(noPicture.fileName(), true));
    // A failed load leaves the abort state set, so it can still be asked for afterwards.
    EXPECT_TRUE(view.IO().Aborting());
}

// Undo would bring the old picture back under the name of the new file, and the next save would overwrite
// that file.
TEST(Loading, StepsOfThePictureBeforeGoWithIt) {
    QTemporaryFile noPicture(QDir::tempPath() + "/XXXXXX.png");
    ASSERT_TRUE(noPicture.open());
    for (const bool async : {false, true}) {
        TPixolanView view;
        view.SetAsyncLoading(async);
        view.Proc().SetAutoUndo(true);
        view.Assign(TPXBitmap(60, 40, clRed));
        // With automatic undo this records one step, which is the one counted below.
        view.Proc().Negative();
        // The result isn't checked, as a load on the side can't know yet how it will end. The wait
        // below makes both modes comparable.
        view.IO().LoadFromFile(noPicture.fileName(), true);
        view.WaitForImageReady();
        EXPECT_EQ(view.Proc().UndoCount(), 1) << "a load that fails changes nothing";
        view.IO().LoadFromFile(TestData("viewer/pixels_300.png"), true);
        view.WaitForImageReady();
        // Only now that a new picture has arrived may the old step be dropped.
        EXPECT_EQ(view.Proc().UndoCount(), 0) << async;
        EXPECT_EQ(view.PXBitmap()->Width(), 36);
    }
}

TEST(Loading, PictureComesLaterWhenTheViewLoadsOnTheSide) {
    TPixolanView view;
    view.resize(300, 200);
    view.show();
    view.SetAsyncLoading(true);
    int loaded = 0;
    view.OnImageLoaded = [&](TPixolanView&) { ++loaded; };
    view.IO().LoadFromFile(TestData("viewer/pixels_300.png"), true);
    // No events have been processed since the call, so the handler can't have run yet.
    EXPECT_EQ(loaded, 0);
    EXPECT_EQ(view.PXBitmap()->Width(), 36) << "asking for the picture waits for it";
    // The picture is there already, but the notification needs the event loop, which WaitUntil
    // keeps running.
    EXPECT_TRUE(WaitUntil([&] { return loaded == 1; }));
    view.Repaint();
    EXPECT_EQ(view.OffsetX(), (view.ClientWidth() - 36) / 2) << "the view has followed";
}

// Returns the first pixel as it is painted.
static TRGB FirstPixelSeen(const TPXBitmap& picture) {
    TPXBitmap seen(1, 1, px24RGB);
    // Rendering applies contrast, black and white value, whereas Pixels reads what is stored. The
    // two agree only if no such setting is left over.
    picture.RenderToTPXBitmap(seen, {0, 0, 1, 1}, {0, 0, 1, 1});
    return seen.Pixels(0, 0);
}

TEST(Loading, NoPictureIsSeenWithTheContrastAndWindowOfTheOneBefore) {
    const QString photo = TestData("viewer/pixels_300.png");
    // Each road replaces the picture through a different entry point, and each of them has to
    // reset the display settings.
    const std::pair<const char*, std::function<void(TPixolanView&)>> roads[] = {
        {"opened", [&](TPixolanView& view) { OpenPicture(view, {photo}); }},
        {"loaded on the side",
         [&](TPixolanView& view) {
             view.SetAsyncLoading(true);
             view.IO().LoadFromFile(photo, true);
         }},
        {"of a list",
         [&](TPixolanView& view) {
             // This picture is read outside the view and handed over, so no load by the view could
             // do the reset.
             TPXBitmap listed(photo);
             ShowPicture(view, listed, {}, {}, false);
         }},
        {"layers",
         [](TPixolanView& view) {
             view.IO().Params().PSD_LoadLayers = view.IO().Params().PSD_ReplaceLayers = true;
             view.IO().LoadFromFile(TestData("psd/layers.psb"), true);
             // PXBitmap gives the current layer, so one of the layers just loaded is chosen for
             // the comparison.
             view.SetLayersCurrent(0);
         }},
        {"of the program's", [&](TPixolanView& view) { view.Assign(QImage(photo)); }},
        {"a frame",
         [](TPixolanView& view) {
             view.IO().OpenMediaFile(TestData("video/colors.mp4"));
             view.IO().LoadFromMediaFile(0);
         }},
        {"drawn anew",
         [](TPixolanView& view) {
             view.ClearAll();
             // The bitmap object is filled in place here, without any picture being assigned to
             // the view.
             view.PXBitmap()->Allocate(40, 30, px24RGB, clRed);
         }},
    };
    for (const auto& [name, bringNext] : roads) {
        TPixolanView view;
        view.Assign(TPXBitmap(60, 40, px16g));
        // These limits lie far outside the 0 to 65535 of 16 bits and, with the low contrast,
        // visibly change what is painted if they survive.
        view.PXBitmap()->SetBlackValue(-32653);
        view.PXBitmap()->SetWhiteValue(98645);
        view.PXBitmap()->SetContrast(-50);
        bringNext(view);
        // Asking for the bitmap also waits for the load on the side, so that road needs no wait of
        // its own.
        const TPXBitmap& next = *view.PXBitmap();
        // The other size proves that a new picture has come. Otherwise the comparison of pixels
        // would say nothing about the road.
        EXPECT_FALSE(next.IsSize(60, 40)) << name;
        EXPECT_EQ(FirstPixelSeen(next), next.Pixels(0, 0)) << name;
    }
}

TEST(Loading, EachPictureIsFittedAlsoAfterAZoom) {
    for (const bool async : {false, true}) {
        TPixolanView view;
        view.resize(300, 200);
        view.show();
        view.SetAutoFit(true);
        view.SetAsyncLoading(async);
        view.Assign(TPXBitmap(600, 400, clRed));
        // The zoom by hand leaves the fitted state, and the next picture must be fitted all the
        // same.
        view.ZoomIn();
        // The process number in the name keeps test programs that run at the same time from
        // sharing the file.
        const QString name =
            QDir::tempPath() + QStringLiteral("/fitted%1.png").arg(QCoreApplication::applicationPid());
        ASSERT_TRUE(TPXBitmap(1200, 100, clBlue).Write(name));
        view.IO().LoadFromFile(name, true);
        view.WaitForImageReady();
        // After the wait the view may still have events to handle before its zoom follows the new
        // picture.
        QCoreApplication::processEvents();
        QFile::remove(name);
        // The picture of 1200 x 100 in a window of 300 x 200 is limited by its width: 300 / 1200 =
        // 25 percent.
        EXPECT_NEAR(view.Zoom(), 25, 0.5) << async;
    }
}

// Half of a download is worth showing, but must not replace the file.
TEST(Loading, WhatIsLeftOfADamagedFileOpensAndNeverReplacesIt) {
    const QTemporaryDir folder;
    TPXBitmap picture(300, 200, px24RGB);
    // The values run from 128 to 224 in a pattern that compresses badly, so a share of the file
    // holds a fair share of the rows. A row has 300 * 3 = 900 bytes.
    for (int y = 0; y < 200; ++y)
        for (int x = 0; x < 900; ++x)
            picture.Scanline(y)[x] = uint8_t(128 + (x * x + 7 * y * y) % 97);
    const auto cutOff = [&](const QString& name, double share) {
        QFile file(name);
        EXPECT_TRUE(file.resize(int64_t(double(file.size()) * share))) << name.toStdString();
    };
    // FirstRow is the row that is read first and so survives the cut. In a BMP it is the lowest
    // one, since the rows are stored from the bottom up.
    const struct {
        const char* Extension;
        int FirstRow = 0;
        double Share = 0.5;
    } cases[] = {{"png"}, {"png", 0, 0.05}, {"bmp", 199}, {"webp"}, {"tga"},
                 {"pcx"}, {"ppm"},          {"psd"},      {"jp2"},  {"gif"}};
    for (const bool async : {false, true})
        for (const auto& [extension, firstRow, share] : cases) {
            SCOPED_TRACE(extension);
            const QString name = folder.filePath(QString("half.") + extension),
                          copy = folder.filePath("copy.png");
            ASSERT_TRUE(picture.Write(name));
            cutOff(name, share);
            EXPECT_FALSE(TPixolanIO().LoadFromFile(name, true)) << "programs rely on that";

            TPixolanView view;
            view.IO().Params().PSD_LoadLayers = true;
            view.SetAsyncLoading(async);
            view.Assign(TPXBitmap(6, 4, clRed));
            // Stopped serves as the mark for "not ended yet". The callback overwrites it, in
            // either mode of loading, and that ends the wait.
            TPXWorkOutcome outcome = TPXWorkOutcome::Stopped;
            OpenPicture(view, {name}, [&](TPXWorkOutcome ended) { outcome = ended; });
            ASSERT_TRUE(WaitUntil([&] { return outcome != TPXWorkOutcome::Stopped; }));
            EXPECT_EQ(outcome, TPXWorkOutcome::Done);
            // The size comes from the header, so the picture has all its 200 rows even if only
            // some of them could be read.
            ASSERT_TRUE(view.PXBitmap()->IsSize(300, 200));
            // Some of the formats lose detail or reduce the colors, hence the wide tolerance.
            EXPECT_NEAR(view.PXBitmap()->Pixels(20, firstRow).g, picture.Pixels(20, firstRow).g, 40);
            EXPECT_EQ(view.IO().Params().Filename, name);
            EXPECT_FALSE(view.Modified());
            // The name is kept, but no way leads back into the file, and the obstacle says why.
            EXPECT_EQ(WayBackInto(name, view.IO()), TWayBack::None);
            EXPECT_TRUE(QString(WayBackInto(name, view.IO()).Obstacle).contains("damaged"));
            // The file itself comes second, so the damaged original is overwritten only when it is
            // chosen expressly as the target.
            for (const QString& chosen : {copy, name}) {
                ASSERT_TRUE(SavePicture(view, chosen) && WaitUntil([&] { return !view.Modified(); }));
                EXPECT_EQ(WayBackInto(chosen, view.IO()), TWayBack::WholeFile) << "it is whole now";
            }

            // If not a single row can be read, there is nothing to show.
            view.Assign(TPXBitmap(6, 4, clRed));
            // The file was saved whole just before and is now cut to a thousandth. A 24-bit BMP of
            // 180,054 bytes keeps 180, fewer than the 900 of a row.
            cutOff(name, 0.001);
            // The mark has to be set again, or the Done of the first round would end the wait at
            // once.
            outcome = TPXWorkOutcome::Stopped;
            OpenPicture(view, {name}, [&](TPXWorkOutcome ended) { outcome = ended; });
            ASSERT_TRUE(WaitUntil([&] { return outcome != TPXWorkOutcome::Stopped; }));
            EXPECT_EQ(outcome, TPXWorkOutcome::Failed);
            EXPECT_FALSE(view.IO().FailureText().isEmpty());
            // The red picture, 6 wide, stays in the view when nothing could be read.
            EXPECT_EQ(view.PXBitmap()->Width(), 6);
        }
}

TEST(Loading, WhatIsLeftOfAnAnimationPlaysAndIsNotSavedAsIfItWereWhole) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("half.gif"), copy = folder.filePath("copy.gif");
    TPXMultiBitmap frames;
    for (int frame = 0; frame < 3; ++frame) {
        TPXBitmap picture(60, 40, px8g);
        // The first pixel of each frame is 60 times its index, so 0, 60 or 120 tells which frame
        // is shown.
        for (int y = 0; y < 40; ++y)
            for (int x = 0; x < 60; ++x)
                picture.Scanline(y)[x] = uint8_t(60 * frame + (x * x + 7 * y * y) % 59);
        frames.AppendImage(picture);
    }
    ASSERT_TRUE(frames.SaveToFile(name));
    // Only the end is cut off, so the last frame begins but isn't complete. It still counts as one
    // of the three.
    ASSERT_TRUE(QFile::resize(name, QFileInfo(name).size() - 500));

    TPixolanMIO list;
    EXPECT_FALSE(list.LoadFromFile(name, true)) << "programs rely on that";
    EXPECT_EQ(list.PXMBitmap()->Count(), 3);
    // The list refuses to save with an exception and must do so before it creates the target.
    EXPECT_THROW(list.SaveToFile(copy), EPXException);
    EXPECT_FALSE(QFile::exists(copy));

    for (const TPXGIFFrameCaching caching : {pxfcNever, pxfcAuto, pxfcAllFrames}) {
        SCOPED_TRACE(int(caching));
        TPixolanView view;
        view.IO().GIFFrameCaching = caching;
        ASSERT_TRUE(OpenPicture(view, {name}));
        EXPECT_TRUE(view.Seek(pxioSeekNext, false));
        // The second step reaches the last frame, as its value 2 * 60 = 120 shows, and the false
        // says that none follows.
        EXPECT_FALSE(view.Seek(pxioSeekNext, false));
        EXPECT_EQ(view.PXBitmap()->Pixels(0, 0).g, 120);
        int rounds = 0;
        // A new round begins whenever the first frame is played. Three of them show that playback
        // gets past the damaged end and starts over.
        view.OnPlayFrame = [&](TPixolanView&, int index, bool&) { rounds += index == 0; };
        view.PlaySpeed = 50;
        view.SetPlaying(true);
        EXPECT_TRUE(WaitUntil([&] { return rounds == 3; }));
    }
}

TEST(Loading, ACopyOfTheViewKnowsWhatWasWrongWithTheFile) {
    const QTemporaryDir folder;
    const QString whole = folder.filePath("whole.jpg"), damaged = folder.filePath("damaged.jpg");
    TPXBitmap noise(400, 400, clWhite);
    for (int y = 0; y < 400; ++y)
        for (int x = 0; x < 1200; ++x)
            noise.Scanline(y)[x] = uint8_t((x * x + 7 * y * y) >> 3);
    ASSERT_TRUE(noise.Write(whole) && noise.Write(damaged));
    QFile file(damaged);
    // The writing begins in the middle and covers size / 8 * 2 bytes, a quarter of the file. So
    // header and length stay as they were and only the picture data suffer.
    ASSERT_TRUE(file.open(QFile::ReadWrite) && file.seek(file.size() / 2));
    file.write(QByteArray("\xFF\xD0").repeated(int(file.size() / 8))); // markers that don't belong there
    file.close();

    TPixolanView view, copy;
    // Unlike a file that is cut off, this one loads with success, so the damage has to be
    // remembered apart from the result. The copy first gets a whole file, whose state must then be
    // replaced.
    ASSERT_TRUE(copy.IO().LoadFromFile(whole, true) && view.IO().LoadFromFile(damaged, true));
    copy.Assign(view);
    EXPECT_EQ(copy.IO().Params().Filename, damaged);
    EXPECT_EQ(WayBackInto(damaged, copy.IO()), TWayBack::None);
}

TEST(Loading, APictureKeepsTheQualityOfAFileThatIsGone) {
    const QTemporaryDir folder;
    const QString photo = folder.filePath("photo.jpg"), lossless = folder.filePath("drawing.webp");
    TIOParams params;
    params.JPEG_Quality = 93;
    params.JPEG_CromaSubsampling = ioJPEG_MEDIUM;
    params.Lossless = true;
    ASSERT_TRUE(TPXBitmap(40, 30, clRed).Write(photo, &params) &&
                TPXBitmap(40, 30, clRed).Write(lossless, &params));
    const auto expectKept = [](TPixolanView& view) {
        const QString& name = view.IO().Params().Filename;
        // The file is moved away before the quality is asked for, so it can't be read again and
        // the values must come from the time of loading.
        ASSERT_TRUE(QFile::exists(name) ? QFile::rename(name, name + ".old") : QFile::exists(name + ".old"));
        // The call puts the quality of the file into the parameters and returns a function that
        // restores what was there before.
        const std::function<void()> restore = KeepQualityOfPicture(view);
        const bool isPhoto = name.endsWith("jpg");
        // A WebP file says nothing about JPEG settings, so the defaults of 80 and ioJPEG_HIGH
        // remain there. In the same way, the photo doesn't become lossless.
        EXPECT_EQ(view.IO().Params().JPEG_Quality, isPhoto ? 93 : 80);
        EXPECT_EQ(view.IO().Params().JPEG_CromaSubsampling, isPhoto ? ioJPEG_MEDIUM : ioJPEG_HIGH);
        EXPECT_EQ(view.IO().Params().Lossless, !isPhoto);
        restore();
        EXPECT_FALSE(view.IO().Params().Lossless);
        // The file gets its name back, because the lambda runs a second time for the view that
        // took its picture from a list.
        ASSERT_TRUE(QFile::rename(name + ".old", name));
    };
    for (const QString& name : {photo, lossless}) {
        TPixolanView view, fromList;
        ASSERT_TRUE(view.IO().LoadFromFile(name, true));
        expectKept(view);
        TPXBitmap listed;
        TIOParams read;
        ASSERT_TRUE(listed.Read(name, &read));
        // This view never reads the file. All it knows of the quality comes in the parameters that
        // were read along with the bitmap.
        ShowPicture(fromList, listed, read, {}, false);
        expectKept(fromList);
    }
}

TEST(Loading, LayersAreNotMergedIntoAFileOfFinerColors) {
    const QTemporaryDir folder;
    const QString deep = folder.filePath("deep.png");
    ASSERT_TRUE(TPXBitmap(40, 30, px48RGB).Write(deep));
    TPixolanView view;
    // This has to be set before loading, so that the picture keeps its 16 bits a sample and the
    // file can be saved back without loss.
    view.IO().Params().NativePixelFormat = true;
    ASSERT_TRUE(view.IO().LoadFromFile(deep, true));
    EXPECT_EQ(WayBackInto(deep, view.IO()), TWayBack::WholeFile);
    // One more layer is enough to close the way back, as saving would now have to merge.
    view.LayersAdd(pxlkShape);
    EXPECT_EQ(WayBackInto(deep, view.IO()), TWayBack::None) << "the merged picture has 8 bits a sample";
}

TEST(Loading, PicturesFromArchivesKeepTheirFineColorsAsLayers) {
    const QTemporaryDir folder;
    // The header of the second file is at its end.
    Shell(folder.path(), "convert -size 200x150 gradient:red-blue -depth 16 deep.png && "
                         "convert deep.png -compress none deep.tif && convert deep.png -depth 8 plain.png && "
                         "python3 -m zipfile -c all.zip deep.png deep.tif plain.png");
    TPixolanView view;
    for (const auto& [name, format] :
         {std::pair("deep.png", px48RGB), {"deep.tif", px48RGB}, {"plain.png", px24RGB}}) {
        TPXBitmap picture;
        TIOParams params;
        // The path goes through the archive as if it were a folder. With the TIFF, the reader has
        // to get to the end of the entry before it can make sense of the pixels.
        EXPECT_TRUE(view.ReadFromElsewhere(folder.filePath("all.zip/") + name, picture, params));
        EXPECT_EQ(picture.PixelFormat(), format) << name;
    }
}

TEST(Loading, ViewMayGoWhileItAsksForThePasswordOfALayer) {
    auto view = std::make_unique<TPixolanView>();
    // The answer to the password question destroys the view while its own LayersInsert is still
    // running, so that method must not touch the view after asking.
    const TTypedPassword user([&] {
        view.reset();
        return QString("open");
    });
    // -1 means that no layer was added, although the password has been given.
    EXPECT_EQ(view->LayersInsert(0, TestData("archives/locked.zip/album/a.ppm"), 0, 0), -1);
    // The password is kept outside the view, so it is cleared to leave nothing behind for other
    // tests.
    SetLastArchivePassword({});
}

TEST(Loading, ViewMayGoWhileItsPictureIsComing) {
    // The remainders by 3 and 2 mix the moments: events run before the view goes, after it, both
    // or neither. This repeats every 6 rounds, so each mixture occurs at least five times.
    for (int i = 0; i < 30; ++i) {
        auto view = std::make_unique<TPixolanView>();
        view->resize(300, 200);
        view->show();
        view->SetAsyncLoading(true);
        view->IO().LoadFromFile(TestData("viewer/pixels_750.png"), true);
        if (i % 3 == 0)
            QCoreApplication::processEvents();
        // The load may still be running here, so the destructor has to deal with work that hasn't
        // ended.
        view.reset();
        if (i % 2 == 0)
            QCoreApplication::processEvents();
    }
    // Whatever is still queued for the views that are gone gets delivered now. The test checks no
    // value, it only has to get through this.
    QCoreApplication::processEvents();
}
