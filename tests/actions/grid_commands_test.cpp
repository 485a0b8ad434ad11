/*
 * Runs the grid's commands on real picture files and checks what becomes of the file, of the
 * grid's entry and of the undo steps. A typical test makes its input with command line tools,
 * picks it through Select, runs a command obtained from For and compares the file with one that
 * the tools have turned or changed on their own. Expected pictures and old bytes have to be taken
 * before the command runs, because it writes over the input. Failed saves are counted through
 * Complaints, which is read after each command that is expected to fail. Later tests interfere
 * while a command is still running, through dialogs, timers and change handlers.
 */
#include <QProgressDialog>
#include <QSpinBox>
#include <QStackedWidget>
#include <QTimer>

#include "actions/command_fixture.h"
#include "actions/pxxActionsFolder.h"
#include "actions/pxxActionsMulti.h"
#include "bitmap/metadata/imaging_annot.h"
#include "dialogs/previews.h"
#include "foundation/pxsettings.h"
#include "io/formats/file_formats.h"
#include "io/picture/picture_metadata.h"
#include "io/pxmio.h"
#include "support/full_disk.h"
#include "support/test_data.h"

namespace pixolan {

namespace {

// The view opens the folder in the constructor, before a test has put its files there. Tests
// therefore go through Select, which reads the folder again, instead of looking up an index
// directly.
class GridCommands : public TCommandTest {
protected:
    GridCommands() {
        view.resize(400, 300);
        view.SetFolder(folder.path());
    }
    // The setting is global and would outlast the test that switches it on. Resetting it here also
    // covers a test that ends early through a failed assertion.
    ~GridCommands() override { PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = false; }

    // The refresh has to come first, since a file that the list doesn't know yet has no index. A
    // failed assertion leaves only this helper, not the test that called it, so the test goes on
    // with a wrong selection.
    void Select(const QString& name) {
        view.RefreshFileList();
        view.SetSelectedImage(view.FilenameToIndex(Path(name)));
        ASSERT_GE(view.SelectedImage(), 0);
    }

    // Returns the largest difference of a sample, from 0 to 1, or 1 for pictures of different sizes.
    double Difference(const QString& a, const QString& b) {
        // The first format is written once for each of the two pictures and the second one once
        // for the result, as in "40x30 40x30 1311". That makes three parts, and 1311 / 65535 is a
        // difference of about 0.02.
        const QStringList found =
            Shell("convert " + a + " " + b +
                  " -format '%wx%h ' -write info: -compose difference -composite -format '%[max]' info:")
                .split(u' ');
        // If a tool fails and prints something else, the number of parts is wrong and the result
        // is 1. A broken call thus can't pass for two equal pictures.
        return found.size() == 3 && found[0] == found[1] ? found[2].toDouble() / 65535 : 1;
    }

    TPixolanFolderMView view;
};

}

TEST_F(GridCommands, ATurnedPictureGoesBackToItsFileAtFullSize) {
    // The second picture consists of whole blocks of 16 x 16 pixels, which can be moved without loss. The
    // third one ends within a block.
    Shell("convert -size 700x500 gradient:red-blue -depth 8 a.png; convert a.png -rotate 90 turned.ppm\n"
          "convert a.png -crop 688x496+0+0 +repage -sampling-factor 2x2 b.JPG\n"
          "jpegtran -rotate 90 -perfect b.JPG > turned.jpg\n"
          "convert a.png -sampling-factor 2x2 c.jpg; convert c.jpg -rotate 90 part.ppm");
    // 688 is 43 x 16 and 496 is 31 x 16, so b.JPG can be turned exactly. The 700 x 500 pixels of
    // c.jpg reach 12 pixels into a last column of blocks and 4 into a last row, so a small
    // difference is allowed there.
    for (const auto& [name, expected, tolerance] : {std::tuple{"a.png", "turned.ppm", 0.0},
                                                    {"b.JPG", "turned.jpg", 0.0},
                                                    {"c.jpg", "part.ppm", 0.02}}) {
        Select(name);
        For<TPixolanMViewRotateRight>(view, true).trigger();
        EXPECT_LE(Difference(name, expected), tolerance) << name;
        // The command has just changed the file itself. A refresh must not take that for somebody
        // else's change and drop the undo step.
        view.RefreshFileList();
        EXPECT_TRUE(view.Proc().CanUndo()) << name;
    }
    // The type of a file is known from its content, not from its name.
    Shell("convert a.png -crop 496x688+0+0 +repage -sampling-factor 2x2 jpg:b.jfif; jpegtran -rotate 90 "
          "b.jfif > "
          "turned.jpg");
    // By now a.png has been turned to 500 x 700, hence the upright crop of 496 x 688, which again
    // consists of whole blocks.
    Select("b.jfif");
    For<TPixolanMViewRotateRight>(view, true).trigger();
    EXPECT_EQ(Difference("b.jfif", "turned.jpg"), 0);
    // A turn that was undone in between costs no quality.
    view.Proc().Undo();
    // The undo changes the grid but not the file, which still holds the turn to the right. To end
    // up a quarter to the left of the original, the file must be turned by 180 degrees, which is
    // how left.jpg is made from turned.jpg.
    For<TPixolanMViewRotateLeft>(view, true).trigger();
    Shell("jpegtran -rotate 180 turned.jpg > left.jpg");
    EXPECT_EQ(Difference("b.jfif", "left.jpg"), 0);
    // If another program then changes the file, the old pixels must not be written over it.
    Shell("convert -size 30x20 plasma: -depth 8 a.png; convert a.png -rotate 90 turned.ppm");
    // The grid has already shown and turned the earlier a.png. The result must come from the new
    // 30 x 20 picture, without a trace of the old one.
    Select("a.png");
    For<TPixolanMViewRotateRight>(view, true).trigger();
    EXPECT_EQ(Difference("a.png", "turned.ppm"), 0);
}

TEST_F(GridCommands, ATurnLeavesWhatIsPaintedInTheViewer) {
    Shell("convert -size 40x30 plasma: -depth 8 a.png");
    Select("a.png");
    TPixolanView viewer;
    view.SetAttachedPixolanView(&viewer);
    viewer.Proc().Negative();
    // This must be a copy, as the viewer's own bitmap is what might change during the command.
    const TPXBitmap painted(*viewer.PXBitmap());
    For<TPixolanMViewRotateRight>(view, true).trigger();
    EXPECT_EQ(Shell("identify -format %wx%h a.png"), "30x40");
    // The file has been turned, but the viewer holds unsaved work and must keep exactly its
    // pixels. Once it no longer counts as modified, the forced update below may replace them with
    // the turned picture.
    EXPECT_TRUE(viewer.Modified() && viewer.PXBitmap()->Equals(painted));
    viewer.SetModified(false);
    view.UpdateAttachedPixolanView(true);
    EXPECT_TRUE(viewer.PXBitmap()->IsSize(30, 40));
    // The viewer has saved the picture itself. It keeps its steps while the user only views the effects.
    viewer.Proc().SetAutoUndo(true);
    // With automatic undo, this leaves a step in the viewer. Clearing the modified flag then puts
    // the viewer in the state it has after saving, in which an update would be free to replace its
    // picture and lose that step.
    viewer.Proc().Negative();
    viewer.SetModified(false);
    const hand::TInDialog<TfPreviews> user(
        [](TfPreviews& editor) { static_cast<QDialog&>(editor).reject(); });
    // The dialog is rejected, so there is no result to pass on to the viewer. The count proves
    // that the dialog did open, without which the check of the undo step would mean nothing.
    For<TPixolanMViewDoAdjustPreviews>(view, true).Execute();
    EXPECT_EQ(user.Count, 1);
    EXPECT_TRUE(viewer.Proc().CanUndo());
}

TEST_F(GridCommands, WhatWasDoneBeforeDoesNotGoOverWhatOthersHaveWrittenMeanwhile) {
    const hand::TInDialog<TfPreviews> user([](TfPreviews& editor) {
        // A value other than zero gives the effect something to do. The turn opens no such dialog,
        // so this handler serves just the second command.
        editor.PageControl1->currentWidget()->findChild<QDoubleSpinBox*>()->setValue(20);
        static_cast<QDialog&>(editor).accept();
    });
    // Both kinds of command are tried with a lossless and a lossy format. In each round the grid
    // holds an unsaved negative of a red picture while the file is replaced by one of another
    // size.
    for (TPXAction* command : std::initializer_list<TPXAction*>{
             &For<TPixolanMViewRotateRight>(view, true), &For<TPixolanMViewDoAdjustPreviews>(view, true)})
        for (const QString name : {"a.png", "b.jpg"}) {
            Shell("convert -size 40x30 xc:red -depth 8 " + name);
            Select(name);
            view.Proc().Negative();
            Shell("convert -size 90x70 plasma: -depth 8 " + name);
            const QByteArray theirs = Bytes(name);
            command->Execute();
            EXPECT_TRUE(Bytes(name) == theirs) << qPrintable(name);
            EXPECT_EQ(Complaints().size(), 1);
            // The earlier changes are still there. Only the command has been undone.
            ASSERT_TRUE(view.GetPXBitmap()->IsSize(40, 30));
            // The negative of red (255, 0, 0) is (0, 255, 255), so green is near 255 if the
            // earlier change has survived and near 0 if it was lost. The margin allows for the
            // rounding of JPEG.
            EXPECT_GT(view.GetPXBitmap()->Pixels(0, 0).g, 250);
            // The second command uses the same two names again and must start with a fresh entry.
            view.DeleteImage(view.SelectedImage()); // with the earlier changes
        }
}

TEST_F(GridCommands, ATurnIsSavedWithWhatWasDoneBefore) {
    Shell("convert -size 40x30 gradient:red-blue -depth 8 a.png; convert a.png -quality 95 b.jpg");
    for (const QString name : {"a.png", "b.jpg"}) {
        Shell("convert " + name + " -rotate 180 -negate expected.ppm");
        Select(name);
        // Rotate counts against the clock, so 270 is a quarter turn to the right. With the quarter
        // turn of the command this makes the 180 degrees of expected.ppm.
        view.Proc().Rotate(270);
        view.Proc().Negative();
        For<TPixolanMViewRotateRight>(view, true).trigger();
        EXPECT_LT(Difference(name, "expected.ppm"), 0.05) << qPrintable(name);
    }
    // Changes that are hardly visible are saved as well.
    Shell("convert -size 48x32 xc:gray50 -colorspace sRGB -type TrueColor -quality 95 faint.jpg");
    Select("faint.jpg");
    const int before = view.GetPXBitmap()->Pixels(0, 0).g;
    view.Proc().AdjustBrightnessContrastSaturation(2, 0, 0);
    For<TPixolanMViewRotateRight>(view, true).trigger();
    // The picture has a single colour, so the turn itself doesn't alter this pixel. If just the
    // stored file were turned without loss, the slight brightening would be missing and the value
    // would equal the old one.
    EXPECT_GT(TPXBitmap(Path("faint.jpg")).Pixels(0, 0).g, before);
}

TEST_F(GridCommands, ATurnCostsNeitherDepthNorQuality) {
    Shell("convert -size 40x30 plasma: -depth 16 deep.png; convert deep.png deep.tif\n"
          "convert deep.png -colorspace gray grey.png; convert deep.png -depth 8 -colorspace cmyk inks.tif\n"
          "convert deep.png -depth 8 -define webp:lossless=true exact.webp; convert deep.png -depth 8 "
          "exact.jp2");
    for (const QString name : {"deep.tif", "grey.png", "inks.tif", "exact.webp", "exact.jp2"}) {
        SCOPED_TRACE(qPrintable(name));
        const QString facts = " -format '%wx%h %z %[channels] %#' info:";
        // The last item of the format is a hash of the pixels, so a single differing sample makes
        // the texts unequal. Size, depth and channels are there to show what went wrong.
        const QString expected = Shell("convert " + name + " -rotate 90" + facts);
        Select(name);
        For<TPixolanMViewRotateRight>(view, true).trigger();
        EXPECT_EQ(Shell("convert " + name + facts), expected);
    }
    Shell("convert deep.png -monochrome -compress group4 -units PixelsPerInch -density 204x98 fax.tif\n"
          "convert fax.tif -rotate 90 right.ppm");
    Select("fax.tif");
    For<TPixolanMViewRotateLeft>(view, true).trigger();
    // A fax has different resolutions across and down. A quarter turn must swap them along with
    // the sides, or the page would appear stretched.
    EXPECT_EQ(Shell("identify -format %xx%y fax.tif"), "98x204");
    // The user undoes a turn in the wrong direction.
    view.Proc().Undo();
    For<TPixolanMViewRotateRight>(view, true).trigger();
    // The file was turned left and now has to end up turned right. The resolution is 98x204 either
    // way, so only the comparison with right.ppm below tells the two directions apart.
    EXPECT_EQ(Shell("identify -format %xx%y fax.tif"), "98x204");
    EXPECT_EQ(Difference("fax.tif", "right.ppm"), 0);
    // After cropping, the size of the picture no longer tells whether it has been turned.
    view.Proc().Crop(0, 0, 19, 9);
    // The crop includes both corners, so 20 x 10 pixels are left of the 30 x 40 page. The turn
    // makes them 10 x 20 and swaps the resolution back to 204x98.
    For<TPixolanMViewRotateRight>(view, true).trigger();
    EXPECT_EQ(Shell("identify -format '%wx%h %xx%y' fax.tif"), "10x20 204x98");
}

// A phone shows the photograph flat without its gain map, and distorted if only one of them is turned.
TEST_F(GridCommands, APhonesPhotographIsTurnedWithItsGainMapAndNotCodedAnew) {
    // Compares both the photograph and its gain map with the state before the first command. The
    // change therefore has to name all steps so far, not just the last one. A difference of
    // exactly 0 rules out that the lossy picture was coded again.
    const auto expectLike = [&](const QString& change) {
        Shell("heif-convert --with-aux --no-colons photo.heic now.png");
        for (const QString part : {"", "-urn_com_apple_photo_2020_aux_hdrgainmap"}) {
            Shell("convert before" + part + ".png " + change + " expected.png");
            EXPECT_EQ(Difference("now" + part + ".png", "expected.png"), 0) << qPrintable(change + part);
        }
    };
    QFile::copy(TestData("heif/gain_map.heic"), Path("photo.heic"));
    // The copy takes over the permissions of the test data, which may be read-only.
    Shell("chmod u+w photo.heic; heif-convert --with-aux --no-colons photo.heic before.png");
    Select("photo.heic");
    For<TPixolanMViewRotateRight>(view, true).trigger();
    expectLike("-rotate 90");
    For<TPixolanMViewFlipHorizontal>(view, true).trigger();
    expectLike("-rotate 90 -flop");
    For<TPixolanMViewRotateLeft>(view, true).trigger();
    // These three steps together amount to mirroring top to bottom. A mirror that is applied on
    // the wrong side of a turn would show up here.
    expectLike("-rotate 90 -flop -rotate -90");
    // The photograph is still the picture that is turned if another one is derived from it.
    Shell("LC_ALL=C sed s/auxl/dimg/ photo.heic > made.heic; heif-convert made.heic before.png");
    // Both reference types have four letters, so sizes and offsets within the file remain right
    // after the replacement.
    Select("made.heic");
    For<TPixolanMViewRotateRight>(view, true).trigger();
    Shell("heif-convert made.heic now.png; convert before-1.png -rotate 90 expected.png");
    EXPECT_EQ(Difference("now-1.png", "expected.png"), 0);
    // Older readers can't mirror finer colours. An unchanged file is better than one that nobody can open.
    Shell("convert -size 64x48 gradient:red-blue -depth 16 deep.png; heif-enc -b 10 deep.png -o deep.heic");
    const QByteArray deep = Bytes("deep.heic");
    Select("deep.heic");
    For<TPixolanMViewFlipVertical>(view, true).trigger();
    // Two outcomes are accepted: the file was changed without a complaint, or it was left alone
    // with one. A silent failure and a complaint about a changed file both fail.
    EXPECT_EQ(Complaints().isEmpty(), Bytes("deep.heic") != deep);
}

// A user who turns a fax or an animation in a folder means all its pages or frames.
TEST_F(GridCommands, AllPagesAndFramesAreTurnedTogether) {
    // The pages differ in size, depth, colours and compression, so none can be written with the
    // settings of its neighbour. Two frames of the animation cover just part of the canvas, so
    // their offsets have to be turned too.
    Shell(
        "convert -size 40x30 plasma: -depth 16 deep.png\n"
        "convert '(' deep.png -resize 20x20! -monochrome -compress group4 ')' '(' deep.png -compress zip ')' "
        "'(' deep.png -depth 8 -colorspace cmyk ')' pages.tif\n"
        "convert -size 40x30 xc:white '(' deep.png -depth 8 ')' -compress zip blank.tif\n"
        "convert -delay 7 deep.png '(' deep.png -negate -crop 20x10+5+15 ')' -dispose previous "
        "'(' deep.png -crop 9x9+0+2 -transparent black ')' -loop 3 frames.gif\n"
        "truncate -s -1 frames.gif"); // many files lack the end mark
    // Frames of a GIF are first completed to the whole canvas, since a turned frame may be stored
    // differently and still look the same. The compression is asked from the file in a second
    // call, as it says nothing about the look.
    const auto facts = [&](const QString& name) {
        return Shell("convert " + name + (name.endsWith("gif") ? " -coalesce" : "") +
                     " -format '%wx%h %z %[channels] %T %# ' info:; identify -format '%C ' " + name);
    };
    for (const QString name : {"pages.tif", "blank.tif", "frames.gif"}) {
        SCOPED_TRACE(qPrintable(name));
        const QString before = facts(name),
                      expected = Shell("convert " + name + (name.endsWith("gif") ? " -coalesce" : "") +
                                       " -rotate 90 +repage -format '%wx%h %z %[channels] %T %# ' info:; "
                                       "identify -format '%C ' " +
                                       name);
        Select(name);
        For<TPixolanMViewRotateRight>(view, true).trigger();
        EXPECT_EQ(facts(name), expected);
        // Mirroring, turning right and mirroring again equals one turn to the left. That cancels
        // the turn above, so the file must have its first facts again.
        For<TPixolanMViewFlipHorizontal>(view, true).trigger();
        For<TPixolanMViewRotateRight>(view, true).trigger();
        For<TPixolanMViewFlipHorizontal>(view, true).trigger();
        EXPECT_EQ(facts(name), before);
        // After an undo in the grid, the next turn brings the file up to date again.
        For<TPixolanMViewRotateLeft>(view, true).trigger();
        view.Proc().Undo();
        // Loading another picture in between makes the grid leave this entry. It still has to know
        // afterwards that the file is turned to the left although the undo took that back in the
        // grid.
        Select("deep.png");
        view.GetPXBitmap();
        Select(name);
        For<TPixolanMViewRotateRight>(view, true).trigger();
        EXPECT_EQ(facts(name), expected);
        For<TPixolanMViewRotateLeft>(view, true).trigger();
        EXPECT_EQ(facts(name), before);
    }
}

// Other programs show the smaller copies instead of a large picture.
TEST_F(GridCommands, ATurnTakesTheSmallerCopiesBelowAPageAlong) {
    for (const QString name : {"alone.tif", "pages.tif"}) {
        SCOPED_TRACE(qPrintable(name));
        QFile::copy(TestData("tiff/pyramid.tif"), Path(name));
        Shell("chmod u+w " + name);
        if (name == "pages.tif") {
            // Adds a second page behind the one with the smaller copies, so that both a file with
            // one page and one with several are covered.
            TPXBitmap picture(30, 20, px24RGB, clRed);
            TPixolanIO page(picture);
            page.Params().SetImageIndex(1);
            ASSERT_EQ(page.InsertToFileTIFF(Path(name)), 2);
        }
        Select(name);
        For<TPixolanMViewRotateRight>(view, true).trigger();
        TPXBitmap copy;
        TIOParams params;
        // Selects the first smaller copy below the page instead of the page itself. It is written
        // to a PNG file so that the tools can measure it.
        params.TIFF_SubIndex = 0;
        ASSERT_TRUE(copy.Read(Path(name), &params) && copy.Write(Path("copy.png")));
        EXPECT_EQ(Shell("identify -format %wx%h copy.png"), "10x12");
        // The page in the file is already turned, so shrinking it shows what the copy should look
        // like. The copy was made with another filter, hence the generous tolerance.
        Shell("convert '" + name + "[0]' -filter triangle -resize 10x12! expected.png");
        EXPECT_LT(Difference("copy.png", "expected.png"), 0.1);
    }
}

TEST_F(GridCommands, ATurnTakesTheMarksOnAPageAlong) {
    Shell("convert -size 40x30 plasma: -depth 16 deep.tif; convert deep.tif -depth 8 plain.tif");
    for (const QString name : {"deep.tif", "plain.tif"}) {
        SCOPED_TRACE(qPrintable(name));
        TPXBitmap page;
        TIOParams params;
        params.NativePixelFormat = true;
        ASSERT_TRUE(page.Read(Path(name), &params));
        params.ImagingAnnot().AddObject(
            {.attrib = {.uType = pxmkHollowRectangle, .lrBounds = {4, 6, 10, 9}}});
        ASSERT_TRUE(page.Write(Path(name), &params));
        Select(name);
        // Reads the marks from the file again, because those in the grid could be right while the
        // saved ones are not.
        const auto expectMarkAt = [&](const TRect& bounds) {
            TIOParams saved;
            ASSERT_TRUE(saved.Read(Path(name), ioTIFF));
            ASSERT_EQ(saved.ImagingAnnot().ObjectsCount(), 1);
            EXPECT_EQ(saved.ImagingAnnot().GetObject(0).attrib.lrBounds, bounds);
        };
        For<TPixolanMViewRotateRight>(view, true).trigger();
        // The page is 40 x 30. A turn to the right takes a point (x, y) to (30 - y, x), so the
        // rows 6 to 9 become the columns 21 to 24 and the columns 4 to 10 become the rows.
        expectMarkAt({21, 4, 24, 10});
        For<TPixolanMViewRotateRight>(view, true).trigger();
        // The page is now 30 x 40, so the columns are 40 - 10 = 30 and 40 - 4 = 36.
        expectMarkAt({30, 21, 36, 24});
        if (name == "deep.tif") // the grid doesn't keep its finer colours
            continue;
        view.Proc().Undo();
        For<TPixolanMViewFlipVertical>(view, true).trigger();
        // The undo goes back to the mark at (21, 4, 24, 10), while the file still has the second
        // turn. Mirroring on a height of 40 gives the rows 40 - 10 = 30 and 40 - 4 = 36.
        expectMarkAt({21, 30, 24, 36});
    }
}

TEST_F(GridCommands, AnEditedPictureKeepsItsQualityOrItsFile) {
    Shell("convert -size 80x60 plasma: -depth 16 deep.png; convert deep.png -quality 95 fine.jpg\n"
          "convert deep.png -depth 8 png:- | head -c -500 > cut.png; head -c -500 fine.jpg > cut.jpg\n"
          "(head -c 2500 fine.jpg; tail -c 800 fine.jpg) > torn.jpg\n"
          "(cat fine.jpg; printf '\\0\\0\\0\\030ftypmp42\\0\\0\\0\\0isommp42') > phone.jpg\n"
          "convert deep.png -depth 8 -colorspace cmyk inks.tif");
    const hand::TInDialog<TfPreviews> user([](TfPreviews& editor) {
        editor.PageControl1->currentWidget()->findChild<QDoubleSpinBox*>()->setValue(20);
        static_cast<QDialog&>(editor).accept();
    });
    auto& edit = For<TPixolanMViewDoAdjustPreviews>(view, true);
    // Only fine.jpg can be saved again without losing something. The others have finer colours,
    // inks, a missing end or middle, or further data behind the picture.
    for (const QString name :
         {"fine.jpg", "deep.png", "cut.png", "cut.jpg", "torn.jpg", "phone.jpg", "inks.tif"}) {
        const QByteArray old = Bytes(name);
        Select(name);
        edit.Execute();
        EXPECT_EQ(Bytes(name) == old, name != "fine.jpg") << qPrintable(name);
        EXPECT_EQ(Complaints().isEmpty(), name == "fine.jpg") << qPrintable(name);
        // This holds for failures too: the effect is taken back in the grid, so that the entry
        // doesn't differ from its file.
        EXPECT_FALSE(view.IsEdited(view.SelectedImage())) << qPrintable(name);
    }
    // An earlier change that isn't in any file must not be lost when the command fails.
    const auto first = [&] { return view.GetPXBitmap()->Pixels(0, 0).g; };
    // The last file of the loop is still selected, and its entry shows the stored pixels. After
    // the negative and the failed effect, the value must be exactly 255 minus this one.
    const int stored = first();
    view.Proc().Negative();
    edit.Execute();
    EXPECT_EQ(Complaints().size(), 1);
    EXPECT_EQ(first(), 255 - stored);
    EXPECT_EQ(Shell("identify -format %Q fine.jpg"), "95");
}

TEST_F(GridCommands, TheFileGetsTheTurnOfItsTagAndThatOfTheCommand) {
    PXGlobalSettings().IOParamDefaults().EnableAdjustOrientation = true;
    Shell("convert -size 48x32 plasma: -sampling-factor 1x1 -quality 95 source.jpg");
    const std::pair<TPXAction&, QString> commands[] = {
        {For<TPixolanMViewRotateRight>(view, true), "-rotate 90"},
        {For<TPixolanMViewFlipHorizontal>(view, true), "-flop"}};
    // Each tag from 2 to 8 gets two rounds, the odd one with an edit. Round 9, for example, is tag
    // 4 with an edit.
    for (int round = 4; round <= 17; ++round) {
        const int tag = round / 2;
        const bool isEdited = round % 2 == 1;
        // The tags 7 and 8 are tried with mirroring and the others with a turn. The condition
        // serves as the index, 0 or 1.
        const auto& [command, same] = commands[tag == 7 || tag == 8];
        const QString name = QString("tag%1.jpg").arg(tag);
        TPXBitmap picture;
        TIOParams params;
        ASSERT_TRUE(picture.Read(Path("source.jpg"), &params));
        params.EXIF_HasEXIFData = true;
        params.SetEXIF_Orientation(tag);
        ASSERT_TRUE(picture.Write(Path(name), &params));
        EXPECT_EQ(Shell("identify -format '%[exif:orientation]' " + name), QString::number(tag));
        // Must be made before the command changes the file. The tag is applied first, as the user
        // sees the upright picture and means the command for that.
        Shell("convert " + name + " -auto-orient " + same + (isEdited ? " -negate" : "") + " expected.ppm");
        Select(name);
        if (isEdited)
            view.Proc().Negative();
        command.Execute();
        // The command may turn the pixels, change the tag or do both. What counts is how the file
        // looks once its tag is followed.
        Shell("convert " + name + " -auto-orient found.ppm");
        EXPECT_LT(Difference("found.ppm", "expected.ppm"), isEdited ? 0.06 : 0.03) << tag;
    }
}

TEST_F(GridCommands, AFileThatHoldsMoreOrCannotBeWrittenStaysAsItIs) {
    Shell("convert -size 16x12 xc:red xc:blue pages.dcx");
    QFile::copy(TestData("camera_raw/camera.dng"), Path("camera.dng"));
    const QByteArray pages = Bytes("pages.dcx"), raw = Bytes("camera.dng");
    auto& turn = For<TPixolanMViewRotateLeft>(view, true);
    const auto expectComplaint = [&](const QString& name) {
        const QStringList told = Complaints();
        ASSERT_EQ(told.size(), 1);
        EXPECT_TRUE(told[0].startsWith("Unable to save to " + Path(name) + "\n\n")) << qPrintable(told[0]);
    };
    Select("pages.dcx");
    turn.Execute();
    expectComplaint("pages.dcx");
    // The picture is 16 pixels wide and 12 high, so a width of 12 would mean that the grid had
    // kept a turn that the file never got.
    EXPECT_EQ(view.ImageWidth(view.SelectedImage()), 16);
    EXPECT_EQ(Bytes("pages.dcx"), pages);
    // The entry still follows its file.
    Shell("convert -size 20x12 xc:red pages.dcx");
    Select("pages.dcx");
    turn.Execute();
    // With a single picture inside, the same name can be turned. The earlier refusal must not
    // stick to the entry.
    EXPECT_EQ(Shell("identify -format %wx%h pages.dcx"), "12x20");

    Shell("convert -size 16x12 xc:red xc:blue moving.webp");
    const QByteArray moving = Bytes("moving.webp");
    Select("moving.webp");
    turn.Execute();
    expectComplaint("moving.webp");
    EXPECT_EQ(Bytes("moving.webp"), moving);

    // The page that is shown is a camera's small preview, to which the photograph itself is attached.
    Shell("convert -size 16x12 xc:red -depth 8 -density 72 -units PixelsPerInch preview.tif\n"
          "tiffset -s 254 1 preview.tif\n"
          // This command turns the unit into a directory.
          "perl -pi -e 's/\\x28\\x01\\x03\\0/\\x4a\\x01\\x03\\0/' preview.tif");
    const QByteArray preview = Bytes("preview.tif");
    Select("preview.tif");
    turn.Execute();
    expectComplaint("preview.tif");
    EXPECT_EQ(Bytes("preview.tif"), preview);

    // In the first file, a page in the middle has lost nearly all its rows. The second file ends too early.
    // In the third one, the directories stand in front of the missing part.
    Shell("convert -size 90x90 plasma: plasma: plasma: -depth 8 -compress zip whole.tif\n"
          "cp whole.tif torn.tif; tiffset -d 1 -s 278 1 torn.tif\n"
          "head -c 20000 whole.tif > cut.tif; cp whole.tif listed.tif");
    // The page is removed just to have the file laid out anew. What is cut off afterwards is
    // picture data, not a directory, so the list of pages still looks complete.
    ASSERT_TRUE(DeleteTIFFPageFromFile(Path("listed.tif"), 2));
    Shell("truncate -s -500 listed.tif");
    for (const QString name : {"torn.tif", "cut.tif", "listed.tif"}) {
        SCOPED_TRACE(qPrintable(name));
        const QByteArray old = Bytes(name);
        Select(name);
        turn.Execute();
        const QStringList told = Complaints();
        ASSERT_EQ(told.size(), 1);
        // The first page of torn.tif is intact, so showing it in the grid reveals nothing. The
        // damage has to be noticed in the later pages before the file is written.
        EXPECT_TRUE(told[0].contains("damaged")) << qPrintable(told[0]);
        EXPECT_EQ(Bytes(name), old);
    }

    Select("camera.dng");
    turn.Execute();
    expectComplaint("camera.dng");
    QString failed;
    // The handler receives the full path of the file that could not be saved. It stays in place
    // for the unreadable file below.
    turn.OnAutoSaveError = [&](TPixolanMView&, const QString& name, const QString&) { failed = name; };
    turn.Execute();
    EXPECT_EQ(failed, Path("camera.dng"));
    EXPECT_EQ(Bytes("camera.dng"), raw);
    // A user who turns many pictures is told of an unreadable one in the same way.
    Shell("head -c 99 whole.tif > unreadable.tif");
    Select("unreadable.tif");
    turn.Execute();
    EXPECT_EQ(failed, Path("unreadable.tif"));
}

TEST_F(GridCommands, ARefusedTurnLeavesNoTrace) {
    Shell("convert -size 30x20 plasma: plasma: -depth 8 pages.tif; cp pages.tif others.tif\n"
          "convert -size 30x20 plasma: plasma: moving.webp; convert -size 30x20 plasma: a.png");
    auto& turn = For<TPixolanMViewRotateRight>(view, true);
    TPixolanProc& proc = view.Proc();
    // Takes the undo captions, the redo count, the edited flag, the picture being worked on and
    // the list's own copy. Each of them could be left changed by a turn that is only half taken
    // back.
    const auto state = [&] {
        TPXBitmap listed;
        view.CopyToPXBitmap(view.SelectedImage(), listed);
        QStringList steps;
        for (int i = 0; i < proc.UndoCount(); ++i)
            steps << proc.UndoCaptions(i);
        return std::tuple(steps, proc.RedoCount(), view.IsEdited(view.SelectedImage()),
                          HashOfLook(*view.GetPXBitmap()), HashOfLook(listed));
    };
    for (const QString name : {"pages.tif", "others.tif", "moving.webp", "a.png"}) {
        SCOPED_TRACE(qPrintable(name));
        Select(name);
        // Without automatic undo there is no step from which the refused turn could be taken back,
        // so others.tif covers that case.
        proc.SetAutoUndo(name != "others.tif");
        // With automatic undo, this leaves one step to undo, and the negative that is undone
        // leaves one to redo. A new change usually clears the redo steps, so a refused turn could
        // easily lose them.
        proc.AdjustBrightnessContrastSaturation(0, 9, 0);
        proc.Negative();
        proc.Undo();
        const QByteArray old = Bytes(name);
        const auto before = state();
        if (name == "a.png") {
            // a.png could be turned without trouble, so the failure is forced at the moment when
            // the undo step is saved. This error is passed on to the caller instead of being
            // reported as a complaint.
            proc.OnSaveUndo = [](TPixolanProc&, TPXUndoSource) { throw EPXException("No"); };
            EXPECT_THROW(turn.Execute(), EPXException);
        } else {
            turn.Execute();
            EXPECT_EQ(Complaints().size(), 1);
        }
        EXPECT_TRUE(state() == before);
        EXPECT_EQ(Bytes(name), old);
    }
    // This time, the list itself is busy.
    proc.OnSaveUndo = {};
    // The handler had to go first, as it would throw by itself and hide the case that is tested
    // here. a.png is still selected from the last round.
    const QByteArray old = Bytes("a.png");
    const auto before = state();
    int calls = 0;
    // The progress is reported while the snapshot is being written, so the command starts in the
    // middle of that work. The count of calls proves that this happened at all.
    view.PXMBitmap().OnProgress = [&](void*, int) {
        ++calls;
        EXPECT_THROW(turn.Execute(), EPXException);
    };
    view.PXMBitmap().SaveSnapshot(Path("list"), {});
    EXPECT_GT(calls, 0);
    EXPECT_TRUE(state() == before);
    EXPECT_EQ(Bytes("a.png"), old);
}

TEST_F(GridCommands, WhoeverHearsOfATurnFindsItSaved) {
    Shell("convert -size 30x20 plasma: a.png; cp a.png b.png");
    auto& turn = For<TPixolanMViewRotateRight>(view, true);
    view.Proc().SetAutoUndo(true);
    for (const QString looksAt : {"a.png", "b.png"}) {
        Select("a.png");
        const int turned = view.SelectedImage();
        const auto isSaved = [&] { return !view.IsEdited(turned) && !view.HasFileChanged(turned); };
        // This runs inside Execute. The entry must already count as saved at this point, since the
        // handler may move on to another picture, as it does in the second round.
        view.PXMBitmap().OnChanged = [&](void*, int) {
            EXPECT_TRUE(isSaved());
            view.SetSelectedImage(view.FilenameToIndex(Path(looksAt)));
            view.GetPXBitmap();
        };
        turn.Execute();
        // The handler refers to variables of this round and must not outlive them.
        view.PXMBitmap().OnChanged = nullptr;
        EXPECT_TRUE(isSaved());
        // The undo steps belong to the picture that is being worked on. Once b.png has been
        // loaded, there is nothing to undo for it.
        EXPECT_EQ(view.Proc().CanUndo(), looksAt == "a.png");
    }
}

TEST_F(GridCommands, AnEffectGoesIntoNoOtherFileThanThatItWasChosenFor) {
    Shell("convert -size 40x30 xc:gray a.png; convert -size 40x30 plasma: b.png");
    Select("a.png");
    const QByteArray other = Bytes("b.png");
    const hand::TInDialog<TfPreviews> user([&](TfPreviews& editor) {
        editor.PageControl1->currentWidget()->findChild<QDoubleSpinBox*>()->setValue(20);
        // The file disappears while its dialog is open, and b.png is selected instead. It may move
        // up to the index that a.png had, so the index alone can't tell whether the effect still
        // has its picture.
        QFile::remove(Path("a.png"));
        view.RefreshFileList();
        view.SetSelectedImage(view.FilenameToIndex(Path("b.png")));
        static_cast<QDialog&>(editor).accept();
    });
    For<TPixolanMViewDoAdjustPreviews>(view, true).Execute();
    EXPECT_EQ(Complaints().size(), 1);
    EXPECT_EQ(Bytes("b.png"), other);
    EXPECT_FALSE(view.IsEdited(view.SelectedImage()));
}

// The progress dialog for many files handles events while each file is read and written.
TEST_F(GridCommands, AHandlerMayEndTheFolderOrGoOnInItWhileAPictureIsSaved) {
    Shell("convert -size 40x30 plasma: -depth 8 a.png; convert -size 9x9 xc:red b.png");
    QProgressDialog many;
    many.setWindowModality(Qt::ApplicationModal);
    many.show();
    for (const bool ends : {false, true}) {
        // The grid is held by a pointer so that the timer can destroy it while Execute is still
        // running.
        auto grid = std::make_unique<TPixolanFolderMView>();
        grid->SetFolder(folder.path());
        grid->SetSelectedImage(grid->FilenameToIndex(Path("a.png")));
        grid->Proc().Negative(); // the file then needs more than a turn
        // The timer can't fire before events are handled, which first happens within Execute.
        // Tying it to the grid drops the call if the grid is gone by then.
        QTimer::singleShot(0, grid.get(), [&] {
            if (ends)
                return grid.reset();
            grid->SetSelectedImage(grid->FilenameToIndex(Path("b.png")));
            // Loading b.png would replace the picture that is being saved, so it is refused until
            // the save is finished.
            EXPECT_THROW(grid->GetPXBitmap(), EPXException);
        });
        For<TPixolanMViewRotateRight>(*grid, true).Execute();
        EXPECT_EQ(grid == nullptr, ends);
        // The file is made once, before the loop. The first round turns it from 40x30 to 30x40. In
        // the second round the grid ends before anything is written, so the size stays. Another
        // turn would give 40x30.
        EXPECT_EQ(Shell("identify -format %wx%h a.png"), "30x40"); // turned once
    }
}

TEST_F(GridCommands, ATextThatIsSetWhileThePictureIsSavedGoesAlong) {
    Shell("convert -size 40x30 plasma: a.jpg");
    QProgressDialog many;
    many.setWindowModality(Qt::ApplicationModal);
    many.show();
    Select("a.jpg");
    view.Proc().Negative();
    // Fires during the save, as the event is queued before the command starts. The text must reach
    // the file and must not be lost when the saved state is taken over.
    QTimer::singleShot(0, &view, [&] { view.MIO().Params(0)->EXIF_Artist = "Ada"; });
    For<TPixolanMViewRotateRight>(view, true).Execute();
    EXPECT_EQ(Shell("exiftool -s3 -Artist a.jpg"), "Ada");
}

TEST_F(GridCommands, ASavedPictureThatTheGridHasNoRoomForIsReadFromItsFile) {
    Shell("convert -size 40x30 plasma: -depth 8 a.png; convert a.png -negate b.png");
    // The list keeps its pictures on the disk, so a full disk keeps it from storing the new one.
    view.PXMBitmap().SetImageCacheUseDisk(true);
    Select("a.png");
    view.GetPXBitmap();
    std::optional<TFullDisk> disk;
    // Stands in for writing the file. b.png holds exactly what the negative produces, and the disk
    // fills up just after the file is complete, when the list wants to store its copy.
    const auto save = [&](int, const TPXBitmap&) {
        Shell("cp b.png a.png");
        disk.emplace(1);
    };
    EXPECT_NO_THROW(view.SaveChanges([&] { view.Proc().Negative(); }, save));
    // There has to be room again before the checks, which fetch the picture from the list.
    disk.reset();
    EXPECT_FALSE(view.IsEdited(view.SelectedImage()));
    ASSERT_TRUE(view.PXMBitmap().GetTPXBitmap(view.SelectedImage()));
    EXPECT_EQ(HashOfLook(*view.PXMBitmap().GetTPXBitmap(view.SelectedImage())),
              HashOfLook(*view.GetPXBitmap()));
    EXPECT_TRUE(view.Proc().CanUndo());
}

TEST_F(GridCommands, StylesColumnsAndOrder) {
    EXPECT_FALSE(For<TPixolanMViewStyleShowColumns>(view).Enabled());
    Shell("convert -size 30x30 xc:red a.bmp; convert -size 5x5 xc:red b.bmp");
    Select("a.bmp");
    auto& dimensions = For<TPixolanMViewShowColumn>(view, pxdtImageDimensions);
    EXPECT_FALSE(dimensions.Enabled());
    For<TPixolanMViewStyleShowColumns>(view).trigger();
    view.SetDefaultTopText(pxdtFilename);
    view.SetDefaultInfoText(pxdtFileSize);
    view.SetDefaultBottomText(pxdtFileType);
    // All three texts are taken, so the first run puts the dimensions in place of the last one,
    // the file type. The second run takes them out again and leaves that place empty.
    for (const TPXPixolanMViewDefaultText third : {pxdtImageDimensions, pxdtNone}) {
        dimensions.Execute();
        EXPECT_EQ(view.DefaultInfoText(), pxdtFileSize);
        EXPECT_EQ(view.DefaultBottomText(), third);
    }
    view.Deselect();
    auto& bySize = For<TPixolanMViewSortByFileSize>(view);
    bySize.trigger();
    // b.bmp has 5 x 5 pixels and a.bmp 30 x 30, so sorting by size must reverse the order of the
    // names.
    EXPECT_EQ(view.ImageFileName(0), Path("b.bmp"));
    EXPECT_TRUE(bySize.Checked());
    EXPECT_EQ(bySize.Hint(), "Sort by Size");
    auto& thumbs = For<TPixolanMViewStyleShowThumbs>(view);
    thumbs.trigger();
    EXPECT_TRUE(thumbs.Checked());
    view.SetZoom(120);
    // Another zoom departs from the thumbnail style, so the command must no longer appear as the
    // current one.
    EXPECT_FALSE(IsChecked(thumbs));
}

TEST_F(GridCommands, FolderCommandsFollowWhatIsSelected) {
    Shell("mkdir sub; convert -size 5x5 xc:red a.png");
    auto& explore = For<TPXFolderMViewExecuteSelectedFile>(view, sevExplore);
    auto& edit = For<TPXFolderMViewExecuteSelectedFile>(view, sevEdit);
    auto& paste = For<TPXFolderMViewPasteFilesFromClipboard>(view);
    EXPECT_FALSE(explore.Enabled() || edit.Enabled());
    Select("sub");
    // Exploring applies to folders and editing to files, so exactly one of the two is enabled for
    // either kind of entry.
    EXPECT_TRUE(IsEnabled(explore) && !IsEnabled(edit));
    Select("a.png");
    EXPECT_TRUE(!IsEnabled(explore) && IsEnabled(edit));

    For<TPXFolderMViewCopySelectedFilesToClipboard>(view).trigger();
    view.SetFolder(DrivesFolder);
    // The clipboard holds a file at this point, so it is the place that forbids pasting: the list
    // of drives can't take files.
    EXPECT_FALSE(IsEnabled(paste));
    view.SetFolder(Path("sub"));
    paste.Execute();
    EXPECT_EQ(Bytes("sub/a.png"), Bytes("a.png"));

    edit.SetVerb(sevPrint);
    EXPECT_EQ(edit.Caption(), "Print File");
    edit.SetCaption("Mine");
    edit.SetVerb(sevOpen);
    // The caption follows the verb until a caption is set by hand. From then on, a new verb must
    // leave it alone.
    EXPECT_EQ(edit.Caption(), "Mine");
}

}
