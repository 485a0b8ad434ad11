// Tests how pictures are saved from the view.
#include <random>

#include <QDir>
#include <QTemporaryDir>

#include "bitmap/pixels/turns.h"
#include "io/editing/unopened_files.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "params/exif/resolution_unit.h"
#include "params/io_params.h"
#include "processing/pixolanproc.h"
#include "processing/rows/allocation.h"
#include "support/numbered_films.h"
#include "support/read_file.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

// A picture that no file format can compress well.
struct TNoise : TPXBitmap {
    TNoise() : TPXBitmap(1800, 1500, clWhite) {
        std::mt19937 random;
        for (int y = 0; y < Height(); ++y)
            std::generate_n(Scanline(y), RowLen(), [&] { return uint8_t(random()); });
    }
};

// Writing these formats takes long, for a large photograph a minute. If progress was only reported at the
// beginning and at the end, the user couldn't cancel it.
TEST(Saving, CanBeCalledOffInTheMiddle) {
    TPixolanView view;
    view.Assign(TNoise());
    for (const char* type : {"heic", "avif", "jxr", "webp", "gif", "qzn", "png"}) {
        SCOPED_TRACE(type);
        if (type == std::string_view("png")) // all layers are merged for this format
            view.LayersAdd(pxsRectangle, TRect{10, 10, 60, 60}, clRed, 1, clRed);
        const QTemporaryDir folder;
        const QString name = folder.filePath(QStringLiteral("a.%1").arg(type));
        QFile file(name);
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write("old");
        file.close();
        view.SetModified(true);
        int notices = 0;
        view.SetOnProgress([&](void*, int) {
            if (++notices == 4)
                view.IO().SetAborting(true);
        });
        std::optional<TPXWorkOutcome> outcome; // the user would be told of a failure
        EXPECT_FALSE(SavePicture(view, name, true, [&](TPXWorkOutcome ended) { outcome = ended; }));
        EXPECT_EQ(outcome, TPXWorkOutcome::Stopped);
        EXPECT_TRUE(view.Modified());
        EXPECT_EQ(ReadFile(name), "old");
        EXPECT_EQ(QDir(folder.path()).count(), 3); // with "." and ".."
    }
}

// The user may take many pictures out of one film. What is drawn on a frame is saved with it.
TEST(Saving, AFrameLeavesItsFilmOpenWhereItWas) {
    const QTemporaryDir folder;
    TPixolanView view;
    ASSERT_TRUE(view.IO().LoadFromFile(Film("h264.mp4") + "::31", true));
    const auto expectFilm = [&](int frame) {
        EXPECT_EQ(view.IO().Params().Filename, Film("h264.mp4"));
        EXPECT_EQ(view.IO().Params().ImageIndex(), frame);
        EXPECT_EQ(view.IO().Params().ImageCount(), 50);
        EXPECT_FALSE(view.Modified());
    };
    for (const char* name : {"a.png", "a.jpg"}) {
        view.SetModified(true);
        ASSERT_TRUE(SavePicture(view, folder.filePath(name)));
        expectFilm(31);
        EXPECT_EQ(NumberShown(TPXBitmap(folder.filePath(name))), 31);
    }
    EXPECT_EQ(view.IO().Seek(pxioSeekNext), 32);
    view.LayersAdd(pxsRectangle, TRect{0, 0, 10, 10}, clRed, 1, clRed);
    ASSERT_TRUE(SavePicture(view, folder.filePath("b.png")));
    expectFilm(32);
    EXPECT_EQ(TPXBitmap(folder.filePath("b.png")).Pixels(5, 5).r, 255);
    ASSERT_TRUE(SavePicture(view, folder.filePath("b.qzn")));
    EXPECT_EQ(view.IO().Params().Filename, folder.filePath("b.qzn")) << "layers are edited further there";
}

// A picture without a resolution is shown with a default one, which isn't written to its file. A file may
// also state only the shape of the pixels, as frames of films do.
TEST(Saving, KeepsTheResolutionAndItsUnit) {
    struct TCase {
        TDPoint Dpi;
        int Unit;
        double Tolerance = 0;
    };
    const QTemporaryDir folder;
    for (const TCase& c :
         {TCase{{300, 300}, ruNone},
          {{300, 150}, ruNone},
          {{300, 150}, ruInch},
          {{72.5, 72.5}, ruInch},
          {{299.72, 299.72}, ruInch, 0.3}, // 118 dots per centimetre; 299 isn't the nearest whole number
          {{50'800, 50'800}, ruInch}})
        for (const auto& [author, file] : {std::pair("", "a.qzn"), std::pair("Ada", "a.qzn"),
                                           std::pair("", "a.tif"), std::pair("Ada", "a.tif")}) {
            SCOPED_TRACE(testing::Message()
                         << c.Dpi.X << " x " << c.Dpi.Y << ' ' << c.Unit << ' ' << author << ' ' << file);
            const QString name = folder.filePath(file);
            TPixolanView view;
            view.Assign(TPXBitmap(20, 20, clRed));
            TIOParams& params = view.IO().Params();
            params.EXIF_Artist = author;
            params.SetExactDpi(c.Dpi.X, c.Dpi.Y);
            params.EXIF_ResolutionUnit = c.Unit;
            ASSERT_TRUE(SavePicture(view, name));
            ASSERT_TRUE(view.IO().LoadFromFile(name, true));
            EXPECT_NEAR(params.ExactDpiX(), c.Dpi.X, c.Tolerance);
            EXPECT_NEAR(params.ExactDpiY(), c.Dpi.Y, c.Tolerance);
            EXPECT_EQ(params.EXIF_ResolutionUnit, c.Unit);
        }
}

// A text needs square pixels. Neither adding nor undoing it may turn the mere shape of pixels into a
// resolution.
TEST(Saving, AShapeOfPixelsNeverBecomesAResolution) {
    const QTemporaryDir folder;
    TPixolanView view;
    view.Proc().SetAutoUndo(true);
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    view.Assign(TPXBitmap(40, 20, clRed));
    TIOParams& params = view.IO().Params();
    params.SetExactDpi(300, 154); // the text doubles the rows
    params.EXIF_ResolutionUnit = ruNone;
    const auto unitIn = [&](const char* name) {
        EXPECT_TRUE(SavePicture(view, folder.filePath(name)));
        TIOParams file;
        EXPECT_TRUE(file.Read(folder.filePath(name), true));
        return file.EXIF_ResolutionUnit;
    };
    EXPECT_EQ(unitIn("square.webp"), ruNone);
    view.LayersAdd("A", 12, clBlue, "Sans", TFontStyles{});
    EXPECT_EQ(params.DpiY(), 308);
    EXPECT_EQ(unitIn("square.jpg"), ruNone);
    view.Proc().Undo();
    EXPECT_EQ(params.DpiY(), 154);
    EXPECT_EQ(unitIn("wide.jpg"), ruNone);
}

// The pixels of a layers file are written while handlers run. If a handler could change them, the save would
// report success, but nobody could open the file.
TEST(Saving, WritesLayersThatAHandlerCantChangeMeanwhile) {
    constexpr int Plain = -2;
    TPixolanView view;
    view.Assign(TPXBitmap(1800, 1500, clRed));
    view.IO().Params().QZN_Compression = Plain;
    const QTemporaryDir folder;
    const QString name = folder.filePath("a.qzn");
    int notices = 0, refusals = 0;
    view.SetOnProgress([&](void*, int) {
        if (++notices < 5) // the pixels aren't being written yet
            return;
        try {
            view.GetLayer(0).Bitmap()->Allocate(30, 20, px24RGB);
        } catch (const EPXException&) {
            ++refusals;
        }
    });
    EXPECT_TRUE(SavePicture(view, name));
    EXPECT_GT(refusals, 0);
    view.SetOnProgress({});
    TPixolanView other;
    ASSERT_TRUE(OpenPicture(other, {name}));
    EXPECT_EQ(other.PXBitmap()->Width(), 1800);
}

TEST(Saving, ATurnOfAFileCanBeCalledOffInTheMiddle) {
    TNoise noise;
    for (const char* type : {"jpg", "gif", "tif", "png"}) {
        SCOPED_TRACE(type);
        const QTemporaryDir folder;
        const QString name = folder.filePath(QStringLiteral("a.%1").arg(type));
        ASSERT_TRUE(noise.Write(name));
        const QByteArray before = ReadFile(name);
        int notices = 0;
        const auto goesOn = [&](int) { return ++notices < 2; };
        EXPECT_THROW(TurnFile(name, {.Quarters = 1}, true, goesOn), EPXException);
        EXPECT_EQ(ReadFile(name), before);
        EXPECT_EQ(QDir(folder.path()).count(), 3); // with "." and ".."
    }
}

TEST(Saving, WritesAPictureThatAHandlerCantEmptyMeanwhile) {
    TPixolanView view;
    view.Assign(TPXBitmap(300, 200, clRed));
    const QTemporaryDir folder;
    const QString name = folder.filePath("a.png");
    int refusals = 0;
    const std::function<void()> emptiesView[] = {[&] { view.LayersClear(true); }, [&] { view.Clear(); }};
    view.SetOnProgress([&](void*, int percent) {
        for (const auto& empty : emptiesView)
            try {
                if (percent > 0 && percent < 100)
                    empty();
            } catch (const EPXException&) {
                ++refusals;
            }
    });
    EXPECT_TRUE(SavePicture(view, name));
    EXPECT_GT(refusals, 0);
    TPixolanIO io;
    ASSERT_TRUE(io.LoadFromFile(name, true));
    EXPECT_EQ(io.PXBitmap()->Row<TRGB>(199)[0].g, 0);
}

// The program switches off background work while the save is still running.
TEST(Saving, InTheBackgroundGoesOnWhenTheNextPictureIsOpened) {
    const QTemporaryDir folder;
    const QString next = folder.filePath("next.png"), name = folder.filePath("a.png");
    TPixolanView view;
    view.Assign(TPXBitmap(20, 10, clRed));
    ASSERT_TRUE(SavePicture(view, next));
    view.Assign(TPXBitmap(3000, 2000, clRed));
    view.SetAsyncLoading(true);
    view.IO().AsyncMode = true;
    std::optional<TPXWorkOutcome> outcome;
    SavePicture(view, name, true, [&](TPXWorkOutcome ended) { outcome = ended; });
    view.IO().AsyncMode = false;
    OpenPicture(view, {next});
    EXPECT_TRUE(WaitUntil([&] { return outcome.has_value(); }));
    EXPECT_EQ(outcome, TPXWorkOutcome::Done);
}

// A program may save a copy and then go on with the old file, which must not be written over the copy.
TEST(Saving, APictureThatIsOpenedAtItsEndKeepsItsName) {
    const QTemporaryDir folder;
    const QString old = folder.filePath("old.png"), copy = folder.filePath("copy.png");
    TPXBitmap blue(5, 5, clBlue);
    for (const bool hasLayers : {false, true})
        for (const QString& next : {old, copy}) {
            TPixolanView view;
            view.Assign(TPXBitmap(20, 10, clRed));
            ASSERT_TRUE(SavePicture(view, old));
            if (hasLayers)
                view.LayersAdd(blue, 0, 0);
            view.SetOnFinishWork([&](void*) {
                view.SetOnFinishWork({});
                OpenPicture(view, {next});
            });
            ASSERT_TRUE(SavePicture(view, copy));
            EXPECT_EQ(view.IO().Params().Filename, next);
            EXPECT_EQ(view.PXBitmap()->Pixels(1, 1).r, hasLayers && next == copy ? 0 : 255);
            EXPECT_EQ(WayBackInto(next, view.IO()), TWayBack::WholeFile);
        }
}

// The layer is moved without `Update`, which would tell the view of the change.
TEST(Saving, WhatIsMovedBeforeItIsSavedAndWhatIsMovedAtItsEndIsNot) {
    const QTemporaryDir folder;
    for (const bool inBackground : {false, true})
        for (const bool movesAtEnd : {false, true}) {
            TPixolanView view;
            view.Assign(TPXBitmap(60, 40, clRed));
            TPXLayer& layer = view.GetLayer(view.LayersAdd(20, 10, px24RGB));
            view.IO().AsyncMode = inBackground;
            layer.SetPosX(5);
            view.SetOnFinishWork([&](void*) {
                if (movesAtEnd)
                    layer.SetPosX(9);
            });
            bool hasEnded = false;
            SavePicture(view, folder.filePath("a.psd"), true, [&](TPXWorkOutcome) { hasEnded = true; });
            EXPECT_TRUE(WaitUntil([&] { return hasEnded; }));
            view.Update();
            EXPECT_EQ(view.Modified(), movesAtEnd) << inBackground;
        }
}

// Photo managers write such frames, in fractions of the picture's width and height.
TEST(Saving, AProgramsFramesOfFacesLieOnThemInAFileOfMergedLayers) {
    const QTemporaryDir folder;
    const QByteArray packet = R"(<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF
        xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description rdf:about=""
        xmlns:mwg-rs="http://www.metadataworkinggroup.com/schemas/regions/"
        xmlns:stArea="http://ns.adobe.com/xmp/sType/Area#"><mwg-rs:Regions rdf:parseType="Resource">
        <mwg-rs:RegionList><rdf:Bag><rdf:li rdf:parseType="Resource"><mwg-rs:Name>Ann</mwg-rs:Name>
        <mwg-rs:Area stArea:x="0.5" stArea:y="0.5" stArea:w="0.2" stArea:h="0.2"/></rdf:li></rdf:Bag>
        </mwg-rs:RegionList></mwg-rs:Regions></rdf:Description></rdf:RDF></x:xmpmeta>)";
    // A page of a file may take the other pages with it into a new file.
    for (const auto& [type, old, saved] :
         {std::tuple{ioJPEG, "a.jpg", "a.jpg"}, {ioTIFF, "a.tif", "a.tif"}, {ioTIFF, "a.tif", "b.tif"}}) {
        SCOPED_TRACE(saved);
        const QString name = folder.filePath(old), newName = folder.filePath(saved);
        TPixolanView view;
        TPixolanIO& io = view.IO();
        const auto saveBack = [&] {
            const QString from = io.Params().Filename;
            return SavePictureBack(view, WayBackInto(from, io), true, {}, from == newName ? "" : newName);
        };
        const auto expectInFile = [&, type = type](const char* text) {
            ASSERT_TRUE(type == ioTIFF ? io.InjectTIFFEXIF(newName, 0) : io.InjectJpegEXIF(newName));
            TIOParams file;
            ASSERT_TRUE(file.Read(newName, type));
            EXPECT_TRUE(file.XMP_Info().contains(text)) << file.XMP_Info().toStdString();
        };
        view.Assign(TPXBitmap(100, 100, clWhite));
        io.Params().SetXMP_Info(packet);
        ASSERT_TRUE(SavePicture(view, name));
        if (type == ioTIFF)
            io.InsertToFileTIFF(name);
        ASSERT_TRUE(OpenPicture(view, {name}));
        view.LayersAdd(pxsRectangle, TRect{-100, 0, 50, 50}, clBlue, 1, clBlue);
        ASSERT_TRUE(saveBack());
        io.Params().SetXMP_Info(QByteArray(io.Params().XMP_Info()).replace("Ann", "Eve"));
        expectInFile(R"(Eve</mwg-rs:Name>
        <mwg-rs:Area stArea:x="0.75" stArea:y="0.5" stArea:w="0.1")");

        // After the parameters have been reset, new frames describe the file as it is.
        view.PXBitmap()->Crop(10, 10, 59, 59);
        ASSERT_TRUE(saveBack());
        io.Params().SetDefaultParams();
        io.Params().SetXMP_Info(packet);
        expectInFile(R"(stArea:x="0.5" stArea:y="0.5" stArea:w="0.2")");
    }
}

// Pixels keep their alpha as long as it is below that of the layer. Other programs know the layer's alpha
// only as a factor.
TEST(Saving, SoftPixelsOfALayerFadeAsInTheWindow) {
    QTemporaryDir folder;
    TPixolanView view;
    view.Assign(TPXBitmap(80, 10, clWhite));
    TPXBitmap soft(60, 10, clRed);
    for (int x = 0; x < 60; ++x)
        soft.SetAlpha(x, 5, uint8_t(x * 4));
    view.GetLayer(view.LayersAdd(soft, 10, 0)).SetTransparency(100);
    const auto expected = view.MergedStack(clWhite);
    for (const char* name : {"a.psd", "a.svg"}) {
        const QString file = folder.filePath(name);
        ASSERT_TRUE(SavePicture(view, file, true, {}));
        TPixolanView other;
        ASSERT_TRUE(OpenPicture(other, {.FileName = file, .AsLayers = true}));
        const auto found = other.MergedStack(clWhite);
        for (int x = 0; x < 80; ++x)
            EXPECT_NEAR(found->Bitmap()->Pixels(x, 5).g, expected->Bitmap()->Pixels(x, 5).g, 2)
                << name << ' ' << x;
    }
}

// The whole figure would be a picture of 900 megapixels. If it is cropped to a small picture, only the
// visible part is drawn.
TEST(Saving, AHugeFigureIsDrawnAsFarAsItIsSeen) {
    const QTemporaryDir folder;
    TPixolanView view;
    view.Assign(TPXBitmap(100, 80, clRed));
    view.IO().Params().EXIF_Artist = "Ada";
    TPXLayer& figure =
        view.GetLayer(view.LayersAdd(pxsRectangle, TRect{50, -9000, 30'050, 21'000}, clBlue, 1, clBlue));
    for (const bool isCropped : {true, false}) {
        figure.SetCropped(isCropped);
        std::optional<TPXWorkOutcome> outcome; // the user would be told of a failure
        const QString picture = folder.filePath("a.png"), layers = folder.filePath("a.qzn");
        EXPECT_EQ(SavePicture(view, picture, true, [&](TPXWorkOutcome ended) { outcome = ended; }),
                  isCropped);
        TPXBitmap saved;
        ASSERT_TRUE(saved.Read(picture)); // the old file, if the new one can't be written
        EXPECT_TRUE(saved.IsSize(100, 80));
        EXPECT_EQ(saved.Pixels(40, 40).ToColor(), clRed);
        EXPECT_EQ(saved.Pixels(60, 40).ToColor(), clBlue);

        ASSERT_TRUE(SavePicture(view, layers));
        TPixolanView other;
        ASSERT_TRUE(OpenPicture(other, {.FileName = layers}));
        EXPECT_EQ(other.IO().Params().EXIF_Artist, "Ada");
        EXPECT_EQ(other.GetLayer(1).Width(), 30'000);
    }
}

// The poster is larger than a picture of figures alone may be.
TEST(Saving, FiguresFarApartOnAPosterAreMergedAndCopied) {
    TPixolanView view;
    view.Assign(*NewBitmap(16'500, 16'400, px1g, clWhite));
    view.LayersAdd(pxsRectangle, TRect{10, 10, 60, 60}, clRed, 1, clRed);
    view.LayersAdd(pxsRectangle, TRect{16'400, 16'300, 16'490, 16'390}, clBlue, 1, clBlue);
    view.LayersMerge({1, 2});
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(view.GetLayer(1).Width(), 16'480);
    EXPECT_EQ(view.GetLayer(1).Bitmap()->Pixels(16'430, 16'330).ToColor(), clBlue);

    // A frame around an otherwise empty area isn't copied as a picture for other programs.
    TPixolanView empty;
    empty.LayersAdd(pxsRectangle, TRect{0, 0, 30'000, 20'000}, clBlue, 40, clNone);
    empty.SetLayersCurrentEx(1, false, true, true);
    ASSERT_TRUE(empty.Proc().CopyToClipboard(pxcpLayer));
    EXPECT_EQ(empty.Proc().PasteLayersFromClipboard(), 2);
    EXPECT_EQ(empty.GetLayer(2).Width(), 30'000);
}

// The file has some KB and contains no merged picture of its layers.
TEST(Saving, ManyHugeFiguresOpenAsLayersOnly) {
    const QTemporaryDir folder;
    const QString file = folder.filePath("a.qzn");
    TPixolanView view, other;
    for (int i = 0; i < 40; ++i)
        view.LayersAdd(pxsEllipse, TRect{0, 0, 16'000, 16'000}, clBlue, 1, clBlue);
    view.LayersSaveToFile(file);
    TPixolanIO io;
    EXPECT_FALSE(io.LoadFromFile(file, true)); // merging would take a minute
    EXPECT_TRUE(io.FailureText().contains("opens as layers"));
    EXPECT_TRUE(OpenPicture(other, {.FileName = file, .AsLayers = true}));
    EXPECT_EQ(other.LayersCount(), 41);
}
