// Opens and saves Photoshop documents with their layers in a view.
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "bitmap/pxxBitmaps.h"
#include "codecs/psd/psd.h"
#include "foundation/tasks/progress.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "processing/pixolanproc.h"
#include "support/printing.h"
#include "support/processor_time.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

namespace {

// Lists the layers from the lowest to the highest as name, position and size. A layer without a
// name gives a line that begins with a space, and a mask is listed as "mask" instead of its name.
QStringList Stack(TPixolanView& view) {
    QStringList lines;
    for (int i = 0; i < view.LayersCount(); ++i) {
        TPXLayer& layer = view.GetLayer(i);
        lines << QString("%1 %2,%3 %4x%5")
                     .arg(layer.IsMask() ? "mask" : layer.Name())
                     .arg(layer.PosX())
                     .arg(layer.PosY())
                     .arg(layer.Width())
                     .arg(layer.Height());
    }
    return lines;
}

}

TEST(PsdLayers, ReplaceTheStackAtOnceAndOnlyWhenTheyCanBeRead) {
    const QStringList stack{"Ground 0,0 13x7", "Masked -2,1 8x5", "mask -2,1 8x5", "Hidden 0,0 2x2",
                            "Half 8,2 7x3"};
    TPixolanView view;
    // This layer must be gone after loading, as the document replaces the whole stack.
    view.LayersAdd(5, 5, px24RGB);
    view.IO().AsyncMode = true;
    view.IO().Params().PSD_LoadLayers = true;
    ASSERT_TRUE(view.IO().LoadFromFile(TestData("psd/layers.psb"), true));
    EXPECT_EQ(Stack(view), stack);
    EXPECT_EQ(view.IO().Params().FileType, ioPSD);
    EXPECT_FALSE(view.GetLayer(0).Selected()); // otherwise a drag would move it with the top layer

    // A document that is refused must leave the layers from before untouched, so the failure has
    // to be found before the stack is replaced.
    EXPECT_FALSE(view.IO().LoadFromFilePSD(TestData("psd/refused/huge_with_layer.psd")));
    EXPECT_EQ(Stack(view), stack);

    TPixolanView merged;
    merged.IO().Params().PSD_LoadLayers = true;
    ASSERT_TRUE(merged.IO().LoadFromFile(TestData("psd/layers.psb"), true));
    // Merging leaves a single layer that came from a document. The plain picture loaded after it
    // must not inherit the state of that layer.
    merged.LayersMergeAll(true);
    ASSERT_TRUE(merged.IO().LoadFromFile(TestData("png/gray1.png"), true));
    EXPECT_TRUE(merged.GetLayer(0).Locked()) << "as in a fresh view";

    // Without replacing, the chosen layer is put on top of the stack. An unnamed layer as large as
    // the document, 13 x 7, comes with it and lies below it.
    view.IO().Params().PSD_ReplaceLayers = false;
    view.IO().Params().PSD_SelectLayer = "Half";
    ASSERT_TRUE(view.IO().LoadFromFilePSD(TestData("psd/layers.psb")));
    EXPECT_EQ(Stack(view), stack + (QStringList{" 0,0 13x7", "Half 8,2 7x3"}));
}

TEST(PsdLayers, AddedToAnotherPictureNeverGiveItTheirFile) {
    QTemporaryDir folder;
    const QString photo = folder.filePath("photo.png"), document = TestData("psd/layers.psb");
    TPXBitmap(20, 20, clRed).Write(photo);
    TPixolanView view;
    ASSERT_TRUE(view.IO().LoadFromFile(photo, true));
    // Stands for a warning from reading the photograph. Importing layers must not reset it along
    // with the other parameters.
    view.IO().Params().JPEG_WarningTot = 1;
    EXPECT_GT(view.LayersImport(document, true), 0);
    EXPECT_EQ(view.IO().Params().Filename, photo);
    EXPECT_EQ(view.IO().Params().JPEG_WarningTot, 1) << "or a damaged photograph is saved over unasked";
    EXPECT_TRUE(view.Modified());
    // A document without layers is added as one layer.
    TPXBitmap(10, 10, clBlue).Write(folder.filePath("flat.psd"));
    // With the lowest layer current, the imported picture is found at index 0. The point (5, 5)
    // was red there before, so blue proves the import.
    view.SetLayersCurrent(0);
    EXPECT_EQ(view.LayersImport(folder.filePath("flat.psd"), true), 1);
    EXPECT_EQ(view.GetLayer(0).Bitmap()->Pixels(5, 5), (TRGB{0, 0, 255}));
    const QString layers = folder.filePath("layers.qzn");
    view.LayersSaveToFile(layers);
    ASSERT_TRUE(view.IO().LoadFromFile(photo, true));
    // Cleared first, so that only the appending below can set it again.
    view.SetModified(false);
    EXPECT_TRUE(view.IO().LoadFromFileQZN(layers, /*append=*/true));
    EXPECT_EQ(view.IO().Params().Filename, photo);
    EXPECT_TRUE(view.Modified());

    // The document may contain more than was read from it, so it must not be overwritten without asking.
    view.IO().Params().PSD_LoadLayers = view.IO().Params().PSD_ReplaceLayers = true;
    ASSERT_TRUE(view.IO().LoadFromFile(document, true));
    EXPECT_EQ(view.IO().Params().Filename, document);
    EXPECT_FALSE(view.Modified());
    // A document opened as layers and replacing the stack does give the view its name, unlike the
    // imports above. Still there is no way back into this one.
    EXPECT_EQ(WayBackInto(document, view.IO()), TWayBack::None);
}

// Other programs may have added data that this program doesn't read.
TEST(PsdLayers, GoBackIntoADocumentThatNobodyElseHasChanged) {
    QTemporaryDir folder;
    const QString saved = folder.filePath("saved.psd"), other = folder.filePath("other.psd");
    TPixolanView view;
    view.Assign(TPXBitmap(60, 40, clRed));
    view.GetLayer(view.LayersAdd(20, 10, px24RGB)).SetName("Second");
    view.IO().Params().UpdateEXIFThumbnail(30, 20, rfTriangle, true);
    view.IO().SaveToFile(saved, 0);
    // The defaults describe a document opened with its layers that can't be replaced, so a case
    // names only what differs. The first case, an unchanged copy, is the one that may be written
    // back as a whole. In the later copies it is the way of opening that loses something: no
    // layers, one layer only, or the thumbnail instead of the picture.
    const struct {
        const char* Change; // command that changes the saved document
        TWayBack Way = TWayBack::None;
        bool AsLayers = true;
        const char* Layer = "";
        bool IsSmall = false;
    } cases[] = {{"cat", TWayBack::WholeFile},
                 {"convert - -negate psd:-"}, // keeps the writer's name
                 {R"(perl -0777 -pe 's/\xff\xff\0\0..\0\0/\xff\xff\0\0\xff\xff\0\0/s')"}, // damages a layer
                 {"cat", TWayBack::None, false},
                 {"cat", TWayBack::None, true, "Second"},
                 {"cat", TWayBack::None, true, "", true}};
    for (const auto& [change, way, asLayers, layer, isSmall] : cases) {
        SCOPED_TRACE(change);
        // The command reads the saved document and writes a second one, so each case starts from
        // the same file. For perl, -0777 takes the file as one string and the s after the pattern
        // lets a dot match a line break, as binary data needs.
        Shell(folder.path(), QString("%1 < saved.psd > other.psd").arg(change));
        TIOParams& params = view.IO().Params();
        // The view is used again for each case, so everything a case can change is set anew before
        // opening.
        params.PSD_LoadLayers = params.PSD_ReplaceLayers = asLayers;
        params.PSD_SelectLayer = layer;
        params.SetGetThumbnail(isSmall);
        ASSERT_TRUE(OpenPicture(view, {other}));
        const TFoundWayBack found = WayBackInto(other, view.IO());
        EXPECT_EQ(found.Way, way) << found.Obstacle;
        // The two functions must agree: nothing is reported as lost exactly when the whole file
        // can be written back.
        EXPECT_EQ(LossByReplacing(other, view.IO()).isEmpty(), way == TWayBack::WholeFile);
    }
    // Shows the merged picture with parameters read separately, without opening the document in
    // the view. Its layers are not there, so the message must name the same obstacle as
    // WayBackInto().
    TPXBitmap ofList(saved);
    TIOParams params;
    ASSERT_TRUE(params.Read(saved, ioPSD));
    params.Filename = saved;
    ShowPicture(view, ofList, params, StampOf(saved), false);
    EXPECT_EQ(LossByReplacing(saved, view.IO()),
              QString("saved.psd: %1.").arg(WayBackInto(saved, view.IO()).Obstacle));

    // Each layer gets as many bits as the background, even if another layer is current.
    TPixolanView deep;
    deep.Assign(TPXBitmap(60, 40, px48RGB));
    // The current layer has 8 bits for each colour and the background 16. A document written at
    // the depth of the current layer would lose half of them.
    deep.LayersAdd(20, 10, px24RGB);
    deep.IO().SaveToFile(saved, 0);
    deep.IO().Params().PSD_LoadLayers = deep.IO().Params().NativePixelFormat = true;
    ASSERT_TRUE(OpenPicture(deep, {saved}));
    // A new layer of words is no obstacle, as the document can take it.
    deep.LayersAdd("Words", 12, clBlue, "Sans", TFontStyles{});
    EXPECT_EQ(WayBackInto(saved, deep.IO()).Way, TWayBack::WholeFile);
}

// The result doesn't depend on which layer is the current one.
TEST(PsdLayers, MetadataIsThatOfTheDocument) {
    QTemporaryDir folder;
    const QString photo = folder.filePath("photo.jpg"), document = folder.filePath("document.psd");
    TPixolanView view;
    view.Assign(TPXBitmap(40, 30, clRed));
    view.IO().Params().EXIF_HasEXIFData = true;
    // Orientation 6 asks for a quarter turn when the picture is shown. Once the pixels are turned,
    // the mark must go back to 1, or other programs would turn them again.
    view.IO().Params().SetEXIF_Orientation(6);
    view.IO().Params().SetEXIF_ExifImageWidth(40);
    view.IO().SaveToFile(photo, ioJPEG);
    ASSERT_TRUE(view.IO().LoadFromFile(photo, ioJPEG));
    view.Proc().Rotate(270);
    // The new layer has no metadata of the photograph, and it is current when the document is
    // saved.
    view.SetLayersCurrent(view.LayersAdd(5, 5, px24RGB));
    view.IO().SaveToFile(document, ioPSD);
    TIOParams saved;
    ASSERT_TRUE(saved.Read(document, ioPSD));
    // Turned by 270 degrees, the picture of 40 x 30 is 30 wide. Neither the old 40 nor the 5 of
    // the current layer may be written.
    EXPECT_EQ(saved.EXIF_ExifImageWidth(), 30);
    EXPECT_EQ(saved.EXIF_Orientation(), 1);
}

TEST(PsdLayers, AMovedBackgroundLeavesNoStripBesideThePicture) {
    QTemporaryDir folder;
    const QString document = folder.filePath("document.psd");
    TPixolanView view;
    view.Assign(TPXBitmap(60, 40, clRed));
    view.SetLayersCurrent(view.LayersAdd(5, 5, px24RGB));
    // In the first two cases the layer lies within the moved background, so the document is just
    // as wide as that. In the third it begins at 3 and the background ends at 10 + 60 = 70, which
    // gives a width of 67.
    const struct {
        TPoint Corner, Layer;
        int Width = 60;
    } cases[] = {{{10, 5}, {20, 10}}, {{-10, -5}, {20, 10}}, {{10, 5}, {3, 10}, 67}};
    for (const auto& [corner, place, width] : cases) {
        view.GetLayer(0).MoveTo(corner.X, corner.Y);
        view.GetLayer(1).MoveTo(place.X, place.Y);
        view.IO().SaveToFile(document, ioPSD);
        TPixolanView again;
        again.IO().Params().PSD_LoadLayers = true;
        ASSERT_TRUE(again.IO().LoadFromFile(document, true));
        EXPECT_EQ(again.LayersCount(), 2);
        EXPECT_TRUE(again.GetLayer(0).Bitmap()->IsSize(60, 40));
        // The document has its own origin, so only the distance between the layers can be
        // compared. In the third case it is 3 - 10 = -7.
        EXPECT_EQ(again.GetLayer(1).PosX() - again.GetLayer(0).PosX(), place.X - corner.X);
        TIOParams saved;
        ASSERT_TRUE(saved.Read(document, ioPSD));
        EXPECT_EQ(saved.Width, width);
    }
}

TEST(PsdLayers, WhatIsCutAwayGoesFromTheThumbnailToo) {
    QTemporaryDir folder;
    const QString document = folder.filePath("document.psd"), photo = folder.filePath("photo.jpg");
    TPixolanView view;
    TPXBitmap picture(80, 40, clBlue);
    // The left half is red and the right half blue, so the thumbnail made below has red at its
    // left edge.
    picture.FillRect(0, 0, 39, 39, clRed);
    view.Assign(picture);
    view.IO().Params().EXIF_Artist = "Ada";
    view.IO().Params().UpdateEXIFThumbnail(40, 40, rfTriangle, true);
    view.IO().SaveToFile(document, ioPSD);
    view.IO().Params().PSD_LoadLayers = view.IO().Params().PSD_ReplaceLayers = true;
    ASSERT_TRUE(view.IO().LoadFromFile(document, ioPSD));
    // Both corners belong to the part that is kept, so 40 x 40 blue pixels remain.
    view.Proc().Crop(40, 0, 79, 39);
    view.IO().SaveToFile(photo, ioJPEG);
    TIOParams saved;
    ASSERT_TRUE(saved.Read(photo, ioJPEG));
    ASSERT_TRUE(saved.EXIF_Bitmap());
    // A thumbnail from before the crop would be red here. The limit leaves room for the losses of
    // JPEG.
    EXPECT_LT(saved.EXIF_Bitmap()->Pixels(1, 1).r, 60);
}

TEST(PsdLayers, AreCroppedToATurnedBackgroundAsBefore) {
    QTemporaryDir folder;
    const QString name = folder.filePath("turned.psd");
    TPixolanView view, other;
    view.Assign(TPXBitmap(60, 40, clYellow));
    // Turned by 90 degrees, the background stands 40 wide and 60 high, and the red layer is
    // cropped at it.
    view.GetLayer(0).SetRotate(90);
    TPXBitmap red(30, 30, clRed);
    view.GetLayer(view.LayersAdd(red, -10, -10)).SetCropped(true);
    view.IO().SaveToFile(name, 0);
    other.IO().Params().PSD_LoadLayers = true;
    ASSERT_TRUE(other.IO().LoadFromFile(name, true));
    // The view before saving is the measure, not fixed colours, so the test holds the file to
    // whatever the view shows.
    const auto expected = view.MergedStack(clWhite), found = other.MergedStack(clWhite);
    ASSERT_TRUE(found->Bitmap()->IsSize(expected->Width(), expected->Height()));
    for (const TPoint at : {TPoint{5, 15}, {15, 15}, {30, 30}})
        EXPECT_EQ(found->Bitmap()->Pixels(at.X, at.Y), expected->Bitmap()->Pixels(at.X, at.Y)) << at.X;
}

TEST(PsdLayers, HiddenOnesStayHiddenAlsoAlone) {
    QTemporaryDir folder;
    const QString name = folder.filePath("hidden.psd");
    TPixolanView view;
    view.Assign(TPXBitmap(60, 40, clRed));
    // A flat picture has no mark for being hidden, so even a single layer has to be written as
    // one.
    view.GetLayer(0).SetVisible(false);
    view.IO().SaveToFile(name, 0);
    view.IO().Params().PSD_LoadLayers = view.IO().Params().PSD_ReplaceLayers = true;
    ASSERT_TRUE(view.IO().LoadFromFile(name, true));
    EXPECT_FALSE(view.GetLayer(0).Visible());
    // The pixels must come back as well, though the merged picture doesn't show them.
    EXPECT_EQ(view.GetLayer(0).Bitmap()->Pixels(5, 5).ToColor(), clRed);
}

// The document keeps its size, and its layers keep the parts that extend beyond it.
TEST(PsdLayers, EndAtTheCanvas) {
    QTemporaryDir folder;
    const QString name = folder.filePath("wide.psd");
    // Lowest is the box of the lowest layer on a canvas of 67 x 43. When it matches the canvas, it
    // serves as the background itself. When it is larger or smaller, an unnamed layer of the
    // canvas size is expected below it, which keeps the size of the document.
    const struct {
        TRect Lowest;
        QStringList Stack;
    } cases[] = {{{0, 0, 67, 43}, {" 0,0 67x43", "Wide -20,-10 200x133"}},
                 {{0, 0, 90, 60}, {" 0,0 67x43", " 0,0 90x60", "Wide -20,-10 200x133"}},
                 {{5, 5, 15, 15}, {" 0,0 67x43", " 5,5 10x10", "Wide -20,-10 200x133"}}};
    for (const auto& [box, stack] : cases) {
        TPXBitmap merged(67, 43, clWhite);
        TPXImageLayer lowest(nullptr, std::make_unique<TPXBitmap>(box.Width(), box.Height(), clBlue));
        TPXImageLayer wide(nullptr, std::make_unique<TPXBitmap>(200, 133, clRed));
        // The zeros leave the layers at the size of their pictures, as the expected 200x133 shows.
        lowest.SetBounds(box.Left, box.Top, 0, 0);
        wide.SetBounds(-20, -10, 0, 0);
        wide.SetName("Wide");
        TIOParams params;
        TProgressRec progress;
        {
            // The block closes the file before it is read below.
            TFileStream file(name, fmCreate);
            PsdWriteStream(file, merged, params, progress, {&lowest, &wide});
        }
        // The second round reads what the view has saved in the first. Neither the stack nor the
        // canvas may grow by that.
        for (int round = 0; round < 2; ++round) {
            TPixolanView view;
            view.IO().Params().PSD_LoadLayers = true;
            ASSERT_TRUE(view.IO().LoadFromFile(name, true));
            EXPECT_EQ(Stack(view), stack);
            // The wide layer reaches from -20 to 180, but the stack still measures 67 across.
            EXPECT_EQ(view.LayersRect(false, false).width, 67);
            EXPECT_EQ(view.MergedStack(clWhite)->Bitmap()->Height(), 43);
            view.IO().SaveToFile(name, 0);
            ASSERT_FALSE(view.IO().Aborting());
            EXPECT_TRUE(TPXBitmap(name).IsSize(67, 43));
        }
    }
}

// This must also work above the picture to which the layers are added.
TEST(PsdLayers, LeaveTheRestOfTheirCanvasTransparent) {
    QTemporaryDir folder;
    const QString name = folder.filePath("logo.psd");
    {
        // The merged picture is white all over, so taking it for a background would show as white
        // around the logo.
        TPXBitmap merged(60, 40, clWhite);
        TPXImageLayer logo(nullptr, std::make_unique<TPXBitmap>(20, 10, clRed));
        logo.SetBounds(20, 10, 0, 0);
        TIOParams params;
        TProgressRec progress;
        TFileStream file(name, fmCreate);
        PsdWriteStream(file, merged, params, progress, {&logo});
    }
    TPixolanView view, photo;
    view.IO().Params().PSD_LoadLayers = true;
    ASSERT_TRUE(view.IO().LoadFromFile(name, true));
    photo.Assign(TPXBitmap(80, 60, clBlue));
    ASSERT_GT(photo.LayersImport(name, true), 0);
    const auto alone = view.MergedStack(clWhite), added = photo.MergedStack(clWhite);
    ASSERT_TRUE(alone->Bitmap()->IsSize(60, 40));
    // Alone, the document keeps its full 60 x 40, with nothing at a point beside the logo.
    EXPECT_EQ(alone->Bitmap()->Alpha(5, 5), 0);
    // Above the photograph the same point shows what lies below. The logo covers 20 to 39 and 10
    // to 19, so (25, 15) is red in both stacks.
    EXPECT_EQ(added->Bitmap()->Pixels(5, 5).ToColor(), clBlue);
    for (const auto& merged : {&alone, &added})
        EXPECT_EQ((*merged)->Bitmap()->Pixels(25, 15).ToColor(), clRed);
}

TEST(PsdLayers, ClippedToOthersAreSeenOnThemOnly) {
    QTemporaryDir folder;
    QString name = TestData("psd/clipped.psd");
    const TPXBitmap expected(name + ".png");
    // The first round reads the sample and the next two read what this program has written, so a
    // loss in saving shows as well as one in loading.
    for (int round = 0; round < 3; ++round) {
        TPixolanView view;
        view.IO().Params().PSD_LoadLayers = true;
        ASSERT_TRUE(view.IO().LoadFromFile(name, true));
        const auto merged = view.MergedStack(clWhite);
        ASSERT_TRUE(merged->Bitmap()->IsSize(13, 7));
        // One index runs over the 13 x 7 pixels: i % 13 is the column and i / 13 the row.
        for (int i = 0; i < 13 * 7; ++i)
            EXPECT_EQ(merged->Bitmap()->Pixels(i % 13, i / 13).ToColor(),
                      expected.Pixels(i % 13, i / 13).ToColor())
                << i % 13 << ", " << i / 13 << " in round " << round;
        name = folder.filePath(QString("again%1.psd").arg(round));
        view.IO().SaveToFile(name, 0);
        ASSERT_FALSE(view.IO().Aborting());
    }
}

// Other programs multiply the alpha of the pixels and of the mask.
TEST(PsdLayers, SoftPixelsBelowASoftMaskLookAsInOtherPrograms) {
    QTemporaryDir folder;
    QString name = TestData("psd/layers.psb");
    const TPXBitmap expected(name + ".png");
    QByteArray mask;
    for (int round = 0; round < 3; ++round) {
        TPixolanView view;
        view.IO().Params().PSD_LoadLayers = true;
        ASSERT_TRUE(view.IO().LoadFromFile(name, true));
        const auto merged = view.MergedStack(clWhite);
        for (int i = 0; i < 13 * 7; ++i)
            EXPECT_NEAR(merged->Bitmap()->Pixels(i % 13, i / 13).g, expected.Pixels(i % 13, i / 13).g, 2)
                << i % 13 << ", " << i / 13 << " in round " << round;
        // Layer 2 is the mask in this document. Its hash is compared from the second round on,
        // since the first has nothing to compare with.
        const QByteArray read = view.GetLayer(2).Bitmap()->GetHash(QCryptographicHash::Md5, 0, false);
        EXPECT_TRUE(round == 0 || read == mask) << "it changes with every save";
        mask = read;
        name = folder.filePath(QString("again%1.psd").arg(round));
        view.IO().SaveToFile(name, 0);
        ASSERT_FALSE(view.IO().Aborting());
    }
}

// A layer that is clipped to a translucent one fades with it. The lower layer doesn't shine through.
TEST(PsdLayers, ClippedToATranslucentOneFadeWithIt) {
    TPXBitmap merged(20, 10, clBlue);
    TPXImageLayer ground(nullptr, std::make_unique<TPXBitmap>(20, 10, clBlue));
    // Half transparent red, at 128 of 255. The layer above it covers only the left half, so
    // clipped and bare parts can be compared.
    TPXImageLayer base(nullptr, std::make_unique<TPXBitmap>(20, 10, clRed, 128));
    TPXImageLayer top(nullptr, std::make_unique<TPXBitmap>(10, 10, clLime));
    TIOParams params;
    TProgressRec progress;
    TMemoryStream file;
    PsdWriteStream(file, merged, params, progress, {&ground, &base, &top});
    QByteArray bytes = file.Bytes();
    // This text stands in each layer's record before the opacity and the clipping.
    const QByteArray blending = "8BIMnorm";
    // The records follow one another from the lowest layer up, so the last match belongs to the
    // top one. The first byte after the text is the opacity and the next the clipping, hence the +
    // 1.
    bytes[bytes.lastIndexOf(blending) + blending.size() + 1] = 1;

    TPixolanView view;
    view.IO().Params().PSD_LoadLayers = true;
    TMemoryStream changed(bytes);
    ASSERT_TRUE(view.IO().LoadFromStream(changed, ioPSD));
    const auto shown = view.MergedStack(clWhite);
    const TRGB clipped = shown->Bitmap()->Pixels(5, 5), beside = shown->Bitmap()->Pixels(15, 5);
    // Green takes the place of red within the lower layer and gets its opacity: 128 of green and
    // 127 of the blue ground. Any red would mean that the lower layer shines through.
    EXPECT_EQ(clipped.r, 0);
    EXPECT_NEAR(clipped.g, 128, 1);
    EXPECT_NEAR(clipped.b, 127, 1);
    EXPECT_NEAR(beside.r, 128, 1);
}

TEST(PsdLayers, WithEffectsKeepTheDepthOfTheirPicture) {
    QTemporaryDir folder;
    const QString name = folder.filePath("deep.psd");
    TPixolanView view, other;
    view.PXBitmap()->Assign(TPXBitmap(60, 40, px48RGB));
    TPXBitmap fine(20, 10, px48RGB);
    for (int y = 0; y < 10; ++y)
        std::fill_n(fine.Row<uint16_t>(y), 60, uint16_t(0x1234));
    view.LayersAdd(fine, 10, 10);
    view.LayersSetProperties(1, {"PXLP_SoftShadowEnabled=1", "PXLP_BorderColor=clRed", "PXLP_BorderWidth=2"});
    view.IO().SaveToFile(name, 0);
    ASSERT_FALSE(view.IO().Aborting());
    // Without this the document might be reduced to 8 bits in loading, and the test would blame
    // the saving.
    other.IO().SetNativePixelFormat(true);
    other.IO().Params().PSD_LoadLayers = true;
    ASSERT_TRUE(other.IO().LoadFromFile(name, true));
    TPXLayer& layer = other.GetLayer(1);
    // Shadow and border widen the saved layer, so its corner is no longer at (10, 10). The point
    // (20, 15) of the picture is found by subtracting the layer's position, and a column takes 3
    // values.
    const uint16_t* middle = layer.Bitmap()->Row<uint16_t>(15 - layer.PosY()) + 3 * (20 - layer.PosX());
    EXPECT_EQ(middle[1], 0x1234);
}

TEST(PsdLayers, ComeBackAsTheyStoodAndLooked) {
    QTemporaryDir folder;
    const QString name = folder.filePath("around.psd");
    TPixolanView view, other;
    view.PXBitmap()->Allocate(40, 30, clBlue);
    TPXBitmap red(30, 20, clRed);
    // The layer covers -20 to 9 and -10 to 9. Together with the picture of 40 x 30 that makes a
    // document of 60 x 40.
    TPXLayer& layer = view.GetLayer(view.LayersAdd(red, -20, -10));
    // Letters beyond ASCII must survive the saving too.
    layer.SetName("Größe 大きさ");
    view.LayersSetProperties(1, {"PXLP_BorderColor=clLime", "PXLP_BorderWidth=3"});
    view.IO().SaveToFile(name, 0);
    ASSERT_FALSE(view.IO().Aborting());
    EXPECT_TRUE(TPXBitmap(name).IsSize(60, 40));
    other.IO().Params().PSD_LoadLayers = true;
    ASSERT_TRUE(other.IO().LoadFromFile(name, true));
    EXPECT_EQ(Stack(other), Stack(view));
    // The border is drawn into the pixels of the saved layer, and (1, 1) lies within its 3 pixels.
    EXPECT_EQ(other.GetLayer(1).Bitmap()->Pixels(1, 1).ToColor(), clLime);

    view.LayersSetProperties(
        1, {"PXLP_SoftShadowEnabled=1", "PXLP_SoftShadowOffsetX=6", "PXLP_PosX=2", "PXLP_PosY=5"});
    TPXBitmap opening(8, 8, clWhite);
    view.LayersSetProperties(view.LayersAdd(opening, 10, 10), {"PXLP_IsMask=1", "PXLP_Visible=0"});
    view.IO().SaveToFile(name, 0);
    ASSERT_TRUE(other.IO().LoadFromFile(name, true));
    EXPECT_EQ(other.LayersCount(), 2) << "the mask shapes the shadow, and can't stay apart";
    const auto expected = view.MergedStack(clWhite), found = other.MergedStack(clWhite);
    // Row 14 runs through the layer, its shadow and the opening of the mask, which covers 10 to
    // 17.
    for (int x = 0; x < 40; ++x)
        EXPECT_EQ(found->Bitmap()->Pixels(x, 14).ToColor(), expected->Bitmap()->Pixels(x, 14).ToColor()) << x;

    // If a layer is cropped at the background, its outer part isn't saved, as it would widen the stack.
    TPixolanView cropped;
    cropped.PXBitmap()->Allocate(100, 60, clYellow);
    TPXBitmap wide(70, 30, clBlue);
    cropped.LayersAdd(red, -20, -10);
    // The blue layer reaches from 60 to 130, so at a background 100 wide only 40 columns are left.
    // The red one isn't cropped and keeps the part outside.
    cropped.GetLayer(cropped.LayersAdd(wide, 60, 20)).SetCropped(true);
    cropped.IO().SaveToFile(name, 0);
    ASSERT_TRUE(other.IO().LoadFromFile(name, true));
    EXPECT_EQ(Stack(other), (QStringList{" 0,0 100x60", " -20,-10 30x20", " 60,20 40x30"}));

    // Shadows widen the stack as well.
    TPixolanView shadowed;
    shadowed.PXBitmap()->Allocate(100, 60, clYellow);
    shadowed.GetLayer(shadowed.LayersAdd(red, 20, -15)).SoftShadow.Enabled = true;
    shadowed.IO().SaveToFile(name, 0);
    ASSERT_TRUE(other.IO().LoadFromFile(name, true));
    const auto stood = shadowed.MergedStack(clWhite), stands = other.MergedStack(clWhite);
    // Equal rectangles show that the shadow widened the stack alike, and the hashes then compare
    // the pixels.
    EXPECT_EQ(stands->LayerRect(), stood->LayerRect());
    EXPECT_EQ(stands->Bitmap()->GetHash(QCryptographicHash::Md5, 0, false),
              stood->Bitmap()->GetHash(QCryptographicHash::Md5, 0, false));
}

TEST(PsdLayers, ThatShowEveryOtherRowShowTheSameOnesAgain) {
    QTemporaryDir folder;
    TPixolanView view, other;
    view.PXBitmap()->Allocate(20, 12, clBlue);
    TPXBitmap red(20, 12, clRed), white(20, 6, clWhite);
    // The document begins at this layer.
    view.GetLayer(view.LayersAdd(red, 0, -3)).SetOperation(pxlStereoEven);
    view.GetLayer(view.LayersAdd(white, 0, 2)).SetOperation(pxlStereoOdd);
    // Hashes the merged picture, so a single row taken from the wrong layer makes a difference.
    const auto rowsOf = [](TPixolanView& stack) {
        return stack.MergedStack(clWhite)->Bitmap()->GetHash(QCryptographicHash::Md5, 0, false);
    };
    view.IO().SaveToFile(folder.filePath("stereo.psd"), 0);
    ASSERT_TRUE(OpenPicture(other, {.FileName = folder.filePath("stereo.psd"), .AsLayers = true}));
    EXPECT_EQ(other.LayersCount(), 3);
    EXPECT_EQ(rowsOf(other), rowsOf(view));
}

TEST(PsdLayers, TurnedOnesKeepTheirSoftPixels) {
    QTemporaryDir folder;
    const QString name = folder.filePath("turned.psd");
    for (const TPXPixelFormat format : {px24RGB, px1g, pxCMYK, px48RGB}) {
        TPXBitmap stripes(30, 20, clWhite);
        // Stripes of 3 pixels have many edges, which the turning and the bicubic filter make soft.
        // A picture with one bit per pixel can't hold such greys, so the turned layer needs a
        // richer format in the file.
        for (int x = 0; x < 30; x += 6)
            stripes.FillRect(x, 0, x + 2, 19, clBlack);
        stripes.SetPixelFormat(format);
        // One transparent pixel in a stripe, so that the alpha is turned too.
        stripes.SetAlpha(12, 9, 0);
        TPixolanView view, other;
        view.LayersRotationFilter = pxrBicubic;
        view.Assign(TPXBitmap(60, 60, clRed));
        view.GetLayer(view.LayersAdd(stripes, 15, 20)).SetRotate(25);
        view.IO().SaveToFile(name, 0);
        other.IO().Params().PSD_LoadLayers = true;
        ASSERT_TRUE(other.IO().LoadFromFile(name, true));
        const auto expected = view.MergedStack(clWhite), found = other.MergedStack(clWhite);
        int most = 0;
        // Takes the largest difference over the 60 x 60 pixels, as an average would hide a few bad
        // edges.
        for (int i = 0; i < 60 * 60; ++i)
            most = std::max(most, std::abs(found->Bitmap()->Pixels(i % 60, i / 60).g -
                                           expected->Bitmap()->Pixels(i % 60, i / 60).g));
        EXPECT_LE(most, 2) << format;
    }
}

TEST(PsdLayers, KeepTheirColoursOverAGreyPicture) {
    QTemporaryDir folder;
    const QString name = folder.filePath("scan.psd");
    // A grey stack stays grey, but one coloured layer turns the whole document to colour at the
    // same depth. The 32 bit format is saved with 16 bits.
    const struct {
        TPXPixelFormat Grey, SavedGrey, SavedColored;
    } cases[] = {{px8g, px8g, px24RGB}, {px16g, px16g, px48RGB}, {px32f, px16g, px48RGB}};
    for (const auto& [grey, savedGrey, savedColored] : cases)
        for (const bool isColored : {true, false}) {
            TPixolanView view;
            view.PXBitmap()->Assign(TPXBitmap(20, 10, grey, 90));
            TPXBitmap patch(4, 4, px8g, 30);
            // This grey layer is there in both rounds, so layers as such don't make the document
            // coloured.
            view.LayersAdd(patch, 2, 2);
            if (isColored)
                view.LayersAdd(pxsRectangle, TRect{10, 2, 18, 8}, clRed, 1, clRed);
            view.IO().SaveToFile(name, 0);
            ASSERT_FALSE(view.IO().Aborting());
            TPixolanView other;
            other.IO().SetNativePixelFormat(true);
            other.IO().Params().PSD_LoadLayers = true;
            ASSERT_TRUE(other.IO().LoadFromFile(name, true));
            EXPECT_EQ(other.GetLayer(0).Bitmap()->PixelFormat(), isColored ? savedColored : savedGrey);
            if (isColored) {
                EXPECT_EQ(other.GetLayer(2).Bitmap()->Pixels(3, 3).ToColor(), clRed);
            }
        }
    TPixolanView framed;
    framed.Assign(TPXBitmap(20, 10, px8g, 90));
    framed.LayersAdd(4, 4, px8g);
    // The picture and the layer are grey, and the colour comes from the border alone. It must
    // still reach the merged picture.
    framed.LayersSetProperties(0, {"PXLP_BorderColor=clRed", "PXLP_BorderWidth=2"});
    framed.IO().SaveToFile(name, 0);
    EXPECT_EQ(TPXBitmap(name).Pixels(10, 0).ToColor(), clRed);
}

TEST(PsdLayers, AreSavedWithTheirMergedPictureAndStayAsTheyAre) {
    QTemporaryDir folder;
    const QString name = folder.filePath("large.PSB");
    TPixolanView view, other;
    view.PXBitmap()->Allocate(20, 10, clBlue);
    view.PXBitmap()->SetAlpha(0, 9, 0);
    // 51 of 255 is an opacity of a fifth. It is looked for below as hexadecimal 33.
    view.PXBitmap()->SetAlpha(1, 9, 51);
    // The background of the view is no part of the document, so red must not appear in the file.
    view.SetBackground(clRed);
    view.Update();
    view.LayersAdd(pxsRectangle, TRect{12, 2, 18, 8}, clLime, 1, clLime);
    TPXBitmap gray(2, 2, px8g, 90);
    // The picture of 2 x 2 pixels is shown at 6 x 4. The file has to hold the shown size, while
    // the layer in the view must keep its small picture.
    view.LayersAdd(gray, 1, 2, 6, 4);
    const QStringList stack = Stack(view);
    view.IO().SaveToFile(name, 0);
    ASSERT_FALSE(view.IO().Aborting());
    EXPECT_TRUE(view.GetLayer(2).Bitmap()->IsSize(2, 2, px8g));
    // After the signature comes version 2, that of large documents. The extension asks for it,
    // here in capitals.
    EXPECT_EQ(TFileStream(name, fmOpenRead).ReadBytes(6).toHex(), "384250530002");

    TPXBitmap merged(name);
    ASSERT_TRUE(merged.IsSize(20, 10));
    EXPECT_EQ(merged.Pixels(3, 3).g, 90);
    // The transparent pixel is white and not the red of the view.
    EXPECT_EQ(merged.Pixels(0, 9).ToColor(), clWhite);
    EXPECT_EQ(merged.Pixels(15, 5).ToColor(), clLime);
    // Asks another program for the first image in the file, the merged one. The first pixel must
    // have no opacity, and the second pure blue with an alpha of 33.
    EXPECT_EQ(Shell(folder.path(), "convert 'large.PSB[0]' -format '%[fx:p{0,9}.a] %[hex:p{1,9}]' info:"),
              "0 0000FF33");
    other.IO().Params().PSD_LoadLayers = true;
    ASSERT_TRUE(other.IO().LoadFromFile(name, true));
    EXPECT_EQ(Stack(other), stack);
    EXPECT_EQ(other.GetLayer(1).Bitmap()->Pixels(3, 3).ToColor(), clLime);
}

TEST(PsdLayers, TranslucentInksBelowALayerAreNotPalerInTheMergedPicture) {
    const QTemporaryDir folder;
    TPXBitmap inks(20, 10, clBlue);
    inks.SetPixelFormat(pxCMYK);
    // 102 of 255 is an opacity of 40 percent.
    inks.AlphaChannel()->Fill(102);
    inks.AlphaChannel()->SetFull(false);
    // Copied once the alpha is set, so this is the same translucent picture without a layer above
    // it.
    TPXBitmap expected(inks);
    TPixolanView view;
    view.Assign(inks);
    // The rectangle makes the saving merge a stack. The point compared below lies beside it.
    view.LayersAdd(pxsRectangle, TRect{12, 2, 18, 8}, clLime, 1, clLime);
    view.IO().SaveToFile(folder.filePath("a.psd"), 0);
    TPXBitmap merged(folder.filePath("a.psd"));
    // Both pictures take the same way to RGB and onto white, so what differs comes from the
    // merging.
    for (TPXBitmap* picture : {&expected, &merged}) {
        picture->SetPixelFormat(px24RGB);
        picture->RemoveAlphaChannel(true, clWhite);
    }
    EXPECT_NEAR(merged.Pixels(3, 3).r, expected.Pixels(3, 3).r, 20) << "inks mix a little darker";
}

TEST(PsdLayers, LeaveTheInksBesideThemAsTheyAre) {
    const QTemporaryDir folder;
    const QString name = folder.filePath("inks.psd");
    const QByteArray inks = QByteArray::fromHex("be28823c"); // darker than the usual inks for this colour
    TPXBitmap picture(40, 30, pxCMYK), red(10, 10, clRed);
    // Writes the inks straight into the rows, since setting a colour would choose the usual inks
    // for it.
    for (int y = 0; y < 30; ++y)
        for (int x = 0; x < 40; ++x)
            std::copy_n(inks.data(), 4, picture.Row<char>(y) + 4 * x);
    TPixolanView view;
    view.PXBitmap()->Assign(picture);
    view.LayersAdd(red, -5, 5);
    view.IO().SaveToFile(name, 0);
    TPixolanIO merged;
    merged.SetNativePixelFormat(true);
    ASSERT_TRUE(merged.LoadFromFile(name, true));
    // The layer begins at -5, so the merged picture is 45 wide and still has its four inks.
    ASSERT_TRUE(merged.PXBitmap()->IsSize(45, 30, pxCMYK));
    const char* row = merged.PXBitmap()->Row<char>(10);
    // Column 15 here is column 10 of the picture, beyond the layer, which ends at 4. A conversion
    // to RGB and back would have changed the inks.
    EXPECT_EQ(QByteArray(row + 4 * 15, 4), inks);
    // Column 5 is the first of the picture and lies below the red layer, so the inks must differ
    // there.
    EXPECT_NE(QByteArray(row + 4 * 5, 4), inks);
}

TEST(PsdLayers, ThousandsOnALargePictureAreSavedInAMoment) {
    const QTemporaryDir folder;
    TPixolanView view;
    view.PXBitmap()->Assign(TPXBitmap(4000, 4000, clBlue));
    TPXBitmap dot(4, 4, clRed);
    for (int i = 1; i <= 2000; ++i) {
        // The dots run along a slope, so few of them touch. The last one, at 4000, lies just
        // outside the picture and is cropped to nothing.
        view.LayersAdd(dot, 2 * i, i);
        // The background is layer 0, so the dot added in round i is layer i.
        view.GetLayer(i).SetCropped(true);
    }
    const TProcessorTime taken;
    ASSERT_TRUE(SavePicture(view, folder.filePath("a.psd")));
    // Saving takes 10 seconds if each layer examines all layers below it.
    EXPECT_LT(taken.Seconds(), 5);
}
