// Tests what a view learns about an entry before it loads the picture.
#include <gtest/gtest.h>

#include <QTemporaryDir>

#include "bitmap/pxxBitmaps.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/pxsettings.h"
#include "multiview/loading/entry_reader.h"
#include "support/processor_time.h"
#include "support/test_data.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

static QByteArray RecordOf(TIOParams& params) {
    params.TGA_Date = 0; // the present time for most files
    TMemoryStream record;
    params.SaveToStream(record);
    return record.Bytes();
}

// A view keeps the first parameters, as a program may have changed them.
TEST(EntryReader, FirstParametersLackOnlyWhatThePictureTells) {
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
    ASSERT_TRUE(TPXBitmap(203, 201, clBlue).Write(file, &params));
    for (const int box : {0, 20}) {
        const TEntryRead read = TEntryReader().Read({.FileName = file, .Box = {box, box}});
        ASSERT_TRUE(read.Params) << box;
        EXPECT_TRUE(read.Size == TSize(201, 203)) << box;
        EXPECT_TRUE(read.Params->ImageInfoStr().startsWith("201 x 203")) << box;
    }
}

TEST(EntryReader, LayersThatTakeTooLongToDrawStillHaveTheThumbnailOfTheirFile) {
    TPixolanView view;
    view.Assign(TPXBitmap(600, 400, clRed));
    view.LayersAdd(pxlkShape, TRect{10, 10, 90, 90});
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("layers.qzn"));
    {
        TFileStream stream(file, fmCreate);
        view.LayersSaveToStream(stream, -1, false, false, false, true, {});
    }
    const TEntryRequest request{.FileName = file, .Box = {90, 90}};
    TEntryRequest hurried = request, embedded = request;
    hurried.LongestReading = 0;
    embedded.LongestReading = 5000;
    embedded.TakeEmbedded = true;
    EXPECT_TRUE(TEntryReader().Read(request).Picture);
    EXPECT_FALSE(TEntryReader().Read(hurried).Picture);
    const TEntryRead read = TEntryReader().Read(embedded);
    ASSERT_TRUE(read.Picture);
    EXPECT_TRUE(read.IsStandIn);
}

// Drawing all of them at each save would take half a minute.
TEST(EntryReader, OfHundredsOfLargeShadowsAFileShowsTheLowerOnes) {
    TPixolanView view;
    view.Assign(TPXBitmap(2500, 2500, clRed));
    for (int i = 1; i <= 400; ++i) {
        view.LayersAdd(pxlkShape, TRect{10, 10, 2490, 2490});
        view.GetLayer(i).SetProperties(
            {"PXLP_FillColor=clLime", "PXLP_SoftShadowEnabled=1", "PXLP_SoftShadowRadius=200"});
    }
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("layers.qzn"));
    const TProcessorTime taken;
    {
        TFileStream stream(file, fmCreate);
        view.LayersSaveToStream(stream, -1, false, false, false, true, {});
    }
    EXPECT_LT(taken.Seconds(), 15);
    const TEntryRead read = TEntryReader().Read({.FileName = file, .Box = {90, 90}, .TakeEmbedded = true});
    ASSERT_TRUE(read.Picture);
    EXPECT_GT(read.Picture->Pixels(45, 45).g, 200);
}

TEST(EntryReader, ADrawingTellsItsOwnSizeThoughItIsDrawnAsLargeAsItsThumbnail) {
    for (const int side : {20, 400, 800}) {
        const TEntryRead read =
            TEntryReader().Read({.FileName = TestData("metafiles/figures.svg"), .Box = {side, side}});
        EXPECT_TRUE(read.Size == TSize(400, 300)) << side;
        ASSERT_TRUE(read.Picture) << side;
        EXPECT_EQ(read.Picture->Width(), side);
    }
}
