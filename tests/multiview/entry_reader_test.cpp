// Tests what a view learns about an entry before it loads the picture.
#include <array>
#include <future>

#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "bitmap/pixels/pixel_hash.h"
#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "multiview/loading/entry_reader.h"
#include "support/processor_time.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

// Turns the parameters into bytes so that two sets can be compared whole, without naming a field.
// The date is cleared in the caller's own object, since the argument is a reference, so whoever
// still needs TGA_Date must read it before.
static QByteArray RecordOf(TIOParams& params) {
    params.TGA_Date = 0; // the present time for most files
    TMemoryStream record;
    params.SaveToStream(record);
    return record.Bytes();
}

// A view keeps the first parameters, as a program may have changed them.
TEST(EntryReader, FirstParametersLackOnlyWhatThePictureTells) {
    // Each file is read with and without turning upright, because the setting may change what the
    // parameters say about the picture.
    for (const bool turnsUpright : {false, true})
        for (const char* name : {"metadata/thumbnail.jpg", "metadata/texts.png", "tiff/metadata.tif",
                                 "tiff/multipage.tif::1", "animations/dispose_bgnd.gif::2",
                                 "psd/layers_16.psd", "dicom/grey12.dcm", "camera_raw/camera.dng",
                                 "jpeg2000/alpha.jp2", "webp/animation.webp", "bmp/masks_4444_alpha.bmp",
                                 "tga/runs_palette.tga", "ico/two_images.ico::1", "pdf/sample.pdf::1"}) {
            const TTemporarily setting(PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation,
                                       turnsUpright);
            const QString file = TestData(name);
            TEntryRead whole = TEntryReader().Read({.FileName = file});
            ASSERT_TRUE(whole.Params) << name;
            TEntryRead header = TEntryReader::ReadHeader(file),
                       thumbnail = TEntryReader().Read({.FileName = file, .Box = {20, 20}}),
                       embedded =
                           TEntryReader().Read({.FileName = file, .Box = {20, 20}, .TakeEmbedded = true});
            // The whole read serves as the measure. The shorter reads take over from it what the
            // picture alone can tell, and after that the records must be equal byte for byte. A
            // field that a short read forgets, and that TakePictureFacts doesn't bring, shows up
            // here.
            for (TEntryRead* first : {&header, &thumbnail, &embedded}) {
                ASSERT_TRUE(first->Params) << name;
                first->Params->TakePictureFacts(*whole.Params);
                EXPECT_TRUE(RecordOf(*first->Params) == RecordOf(*whole.Params)) << name;
            }
        }
}

// At an eighth of its size, the photograph is a square.
TEST(EntryReader, ANearlySquarePhotographIsUprightInItsSizeToo) {
    const TTemporarily turns(PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation, true);
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("photo.jpg"));
    TIOParams params;
    params.EXIF_Make = "Maker";
    params.SetEXIF_Orientation(6);
    // Orientation 6 stands for a quarter turn, so 203 x 201 must be reported as 201 x 203. An
    // eighth of 203 is 25.4 and an eighth of 201 is 25.1. Rounded up or down, both give the same
    // number, so the reduced picture can't tell whether its sides were swapped.
    ASSERT_TRUE(TPXBitmap(203, 201, clBlue).Write(file, &params));
    for (const int box : {0, 20}) {
        const TEntryRead read = TEntryReader().Read({.FileName = file, .Box = {box, box}});
        ASSERT_TRUE(read.Params) << box;
        EXPECT_TRUE(read.Size == TSize(201, 203)) << box;
        EXPECT_TRUE(read.Params->ImageInfoStr().startsWith("201 x 203")) << box;
    }
}

TEST(EntryReader, AThumbnailThatIsInALayersFileIsShownWithoutItsLayers) {
    TPixolanView view;
    view.Assign(TPXBitmap(600, 400, clRed));
    view.LayersAdd(pxlkShape, TRect{10, 10, 590, 390});
    view.CurrentLayer()->SetProperties({"PXLP_FillColor=clLime"});
    TMemoryStream file;
    view.LayersSaveToStream(file, -1, false, false, false, true, {});
    const QTemporaryDir folder;
    const QString name = folder.filePath(QStringLiteral("layers.qzn"));
    // Without its last 200 bytes the file can't give all its layers any more, while the thumbnail
    // that was saved with it is still readable.
    TFileStream(name, fmCreate).WriteBytes(file.Bytes().chopped(200)); // the last layer is damaged
    const TEntryRead small = TEntryReader().Read({.FileName = name, .Box = {90, 90}});
    ASSERT_TRUE(small.Picture);
    // 600 x 400 fits into the box as 90 x 60, so this point is the centre. The lime shape covers
    // it there, whereas the red background would have a green value of 0.
    EXPECT_GT(small.Picture->Pixels(45, 30).g, 200);
    // A box of 900 asks for more than the thumbnail offers. The layers would be needed, and as
    // they are damaged, there must be no picture rather than a wrong one.
    EXPECT_FALSE(TEntryReader().Read({.FileName = name, .Box = {900, 900}}).Picture);
}

// A folder draws files without a thumbnail on several threads, while the window stays free.
TEST(EntryReader, LayersAreDrawnOnAnyThread) {
    TPixolanView view;
    view.Assign(TPXBitmap(600, 400, clRed));
    for (const TPXLayerKind kind : {pxlkShape, pxlkText, pxlkLine, pxlkPolyline, pxlkAngle}) {
        view.LayersAdd(kind, TRect{10 + 80 * kind, 10, 200 + 80 * kind, 390});
        view.LayersAdd(pxlkShape, TRect{20 + 80 * kind, 30, 180 + 80 * kind, 370});
        view.CurrentLayer()->SetProperties({"PXLP_FillColor=clWhite", "PXLP_IsMask=1", "PXLP_Visible=0"});
    }
    const QTemporaryDir folder;
    const QString name = folder.filePath(QStringLiteral("layers.qzn"));
    view.LayersSaveToFile(name);
    // Runs on several threads at once and therefore shares nothing but the file name. A missing
    // picture gives 0.
    const auto read = [&] {
        const TEntryRead entry = TEntryReader().Read({.FileName = name, .Box = {300, 300}});
        return entry.Picture ? HashOfPicture(*entry.Picture) : 0;
    };
    // Declared after the folder and the name: if the test ends early, the destructors of these
    // futures wait for their tasks before the things that those use are gone.
    std::array<std::future<size_t>, 8> readings;
    for (std::future<size_t>& reading : readings)
        reading = std::async(std::launch::async, read);
    // This thread reads while the others are at work too. Its result must not be 0, as eight
    // failed readings would otherwise agree with it.
    const size_t alone = read();
    EXPECT_NE(alone, 0u);
    for (std::future<size_t>& reading : readings)
        EXPECT_EQ(reading.get(), alone);
}

// In the size of the picture, drawing all of them at each save would take half a minute.
TEST(EntryReader, OfHundredsOfLargeShadowsAThumbnailShowsAll) {
    TPixolanView view;
    view.Assign(TPXBitmap(2500, 2500, clRed));
    for (int i = 1; i <= 400; ++i) {
        view.LayersAdd(pxlkShape, TRect{10, 10, 2490, 2490});
        // The topmost of the 400 layers is blue and the others are lime, so a blue centre proves
        // that the drawing went on to the last one.
        view.GetLayer(i).SetProperties({i < 400 ? "PXLP_FillColor=clLime" : "PXLP_FillColor=clBlue",
                                        "PXLP_SoftShadowEnabled=1", "PXLP_SoftShadowRadius=200"});
    }
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("layers.qzn"));
    const TProcessorTime taken;
    {
        // The inner block closes the stream, so that the file is complete before the time is taken
        // and the thumbnail is read.
        TFileStream stream(file, fmCreate);
        view.LayersSaveToStream(stream, -1, false, false, false, true, {});
    }
    EXPECT_LT(taken.Seconds(), 8);
    const TEntryRead read = TEntryReader().Read({.FileName = file, .Box = {90, 90}});
    ASSERT_TRUE(read.Picture);
    EXPECT_GT(read.Picture->Pixels(45, 45).b, 200);
}

// The drawing measures 400 x 300. Size must stay so for a box of 20, 400 or 800, while the picture
// takes the width of the box, even at 800, where it is twice as wide as the drawing.
TEST(EntryReader, ADrawingTellsItsOwnSizeThoughItIsDrawnAsLargeAsItsThumbnail) {
    for (const int side : {20, 400, 800}) {
        const TEntryRead read =
            TEntryReader().Read({.FileName = TestData("metafiles/figures.svg"), .Box = {side, side}});
        EXPECT_TRUE(read.Size == TSize(400, 300)) << side;
        ASSERT_TRUE(read.Picture) << side;
        EXPECT_EQ(read.Picture->Width(), side);
    }
}
