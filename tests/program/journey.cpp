// Tests all parts together: a user browses, edits, saves, scans and prints in the workbench's window.
#include <set>
#include <thread>

#include <QClipboard>
#include <QFile>
#include <QPainter>
#include <QScopeGuard>
#include <QSlider>
#include <QStatusBar>

#include <gmock/gmock.h>

#include "acquisition/test_scanner.h"
#include "actions/pxxActions.h"
#include "actions/pxxToolbars.h"
#include "foundation/startup.h"
#include "io/editing/way_back.h"
#include "io/pixolanio.h"
#include "layers/kinds/text_layer.h"
#include "pdf/pdf_viewer.h"
#include "platform/controls/application.h"
#include "processing/pixolanproc.h"
#include "support/numbered_films.h"
#include "support/pictures.h"
#include "support/printed_pages.h"
#include "support/printing.h"
#include "support/test_screen.h"
#include "support/view_driver.h"
#include "support/waiting.h"
#include "user.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/services/picture_files.h"
#include "viewer/tools/crop_tool.h"
#include "workbench/editor_window.h"

using namespace pixolan;
using namespace user;

namespace {

// Returns what a program writes to its standard output, and waits for its end without a time
// limit. If the program can't be started the result is empty, so the comparison in the caller
// fails.
QString OutputOf(const QString& program, const QStringList& arguments) {
    QProcess judge;
    judge.start(program, arguments);
    judge.waitForFinished(-1);
    return judge.readAllStandardOutput();
}

// Returns the document as the user sees it, with its layers merged. The pixels are copied one by
// one without any scaling or rounding, so two results can be compared with == as well as by their
// difference. It reads the view and therefore belongs on the program's thread.
QImage MergedOf(TPixolanView& view) {
    TPXBitmap merged;
    view.LayersSaveMergedTo(merged, false);
    QImage picture(merged.Width(), merged.Height(), QImage::Format_RGB32);
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x) {
            const TRGB pixel = merged.Pixels(x, y);
            picture.setPixel(x, y, qRgb(pixel.r, pixel.g, pixel.b));
        }
    return picture;
}

// Accepts pale red, as JPEG weakens the colour of fine lines.
QRect RedWithin(const QImage& picture, QRect area) {
    // The box starts out empty and grows by one pixel at a time. Without any red it stays empty,
    // with a width and height of 0, which fails the callers' minimum sizes. On white, a pixel
    // counts once pure red covers about a quarter of it: 255 - 191 = 64 is more than 60.
    QRect box;
    for (int y = area.top(); y <= area.bottom(); ++y)
        for (int x = area.left(); x <= area.right(); ++x)
            if (qRed(picture.pixel(x, y)) > qGreen(picture.pixel(x, y)) + 60)
                box |= QRect(x, y, 1, 1);
    return box;
}

// Writes a photograph taken with the camera on its side. Upright it has 600 x 400 pixels: sky over grass,
// with a white sun on the left.
void PutPhotograph(const QString& fileName) {
    QImage scene(600, 400, QImage::Format_RGB32);
    scene.fill(QColor(70, 130, 220));
    {
        // The painter must be gone before the scene is transformed and saved, hence the block.
        QPainter painter(&scene);
        painter.fillRect(0, 280, 600, 120, QColor(40, 140, 40));
        painter.fillRect(100, 200, 40, 40, Qt::white);
    }
    // The scene is stored turned to the left, as 400 x 600 pixels. A reader that ignores the note
    // inserted below would show it lying on its side.
    scene.transformed(QTransform().rotate(-90)).save(fileName, "JPEG", 95);
    const QByteArray turnRight = QByteArray::fromHex("ffe1 0022 457869660000 4d4d002a00000008"
                                                     "0001 0112 0003 00000001 00060000 00000000");
    // A JPEG file begins with a marker of two bytes. The insertion comes right behind it, before
    // the other segments.
    PutFile(fileName, ReadFile(fileName).insert(2, turnRight));
}

// The steps of this test run on the user's thread.
class TJourney {
public:
    // Runs on the program's thread, before its event loop starts. The files are put into the
    // folder first, so the window finds them when it goes there.
    TJourney() {
        PutPhotograph(fFolder.filePath("photo.jpg"));
        QFile::copy(Film("h264.mp4"), fFolder.filePath("film.mp4"));
        fWindow.GoTo(fFolder.path());
        fWindow.show();
    }
    // Leaves the temporary folder, should the process be in it, because fFolder deletes it right
    // after this body.
    ~TJourney() { QDir::setCurrent(QDir::rootPath()); }

    // Crops the photograph, smears it and adds a line with an arrow and a caption, then undoes and
    // redoes everything. Later steps depend on what it leaves behind: fEdited is the picture they
    // compare with, and original.png is turned and inverted by them.
    void EditPhotograph() {
        AwaitWindow(QDir(fFolder.path()).dirName());
        OpenFromFolder("photo.jpg");
        const QImage original = Merged();
        // The file stores 400 x 600 pixels, so this size shows that the picture has been turned
        // upright.
        ASSERT_EQ(original.size(), QSize(600, 400));
        EXPECT_EQ(Look([&] { return fView.Zoom(); }), 100);

        ClickButton("Crop Tool");
        // Both ends belong to the frame: 549 - 50 + 1 = 500 columns and 349 - 50 + 1 = 300 rows.
        DragOverPicture({50, 50}, {549, 349});
        Await("the frame", [&] { return fView.CropTool().Selected(); });
        Press("Return");
        Await("the crop", [&] { return fView.GetLayer(0).Width() < 600; });
        const QImage cropped = Merged();
        ASSERT_EQ(cropped, original.copy(50, 50, 500, 300));

        ChooseFromMenuBar({"Tools", "Retouch", "Smudge"});
        // The crop has moved the sun by 50 to columns 50 to 89 and rows 150 to 189. The stroke
        // starts in its middle and ends in the sky. Column 95 was sky with a red of 70, so more
        // than 100 there must come from the sun.
        DragOverPicture({70, 170}, {130, 170});
        Await("the sun smeared into the sky", [&] { return fView.PXBitmap()->Pixels(95, 170).r > 100; });

        ChooseFromMenuBar({"Layer", "Add Layers", "Add Line Layers"});
        DragOverPicture({220, 120}, {100, 150});
        Await("the line", [&] { return fView.LayersCount() == 2 && fView.GetLayer(1).Width() > 100; });
        // Choosing the shape doesn't change the number of layers, so the new undo step serves as
        // the sign that it is done.
        const int beforeArrow = UndoSteps();
        // (160, 135) is the middle of the line from (220, 120) to (100, 150). The click must hit
        // the thin line itself to open the menu of its layer.
        Click(fView, InView({160, 135}), 3);
        ChooseFromOpenMenu("Line Start Shape");
        Await("the arrow", [&] { return fView.Proc().UndoCount() > beforeArrow; });

        ChooseFromMenuBar({"Layer", "Add Layers", "Add Text Layers"});
        DragOverPicture({250, 180}, {480, 225});
        // Layer 0 is the picture and layer 1 the line, so the caption is layer 2. A negative
        // number means that no text is being edited.
        Await("the text editor", [&] { return fView.TextEditingLayer() == 2; });
        Type("The ");
        // Bold is switched on between the words. The rich text must therefore have its mark for
        // bold between them and not in front of both.
        Press("ctrl+b");
        Type("sun");
        // A click in the picture but outside the caption's frame ends the editing.
        Click(fView, InView({20, 280}));
        Await("the text", [&] { return fView.TextEditingLayer() < 0; });
        EXPECT_THAT(Look([&] { return Caption()->RichText().toStdString(); }),
                    testing::ContainsRegex(R"(The .*\\b[ \\].*sun)"));

        fEdited = Merged();
        const int steps = UndoSteps();
        // The number of steps is read once at the start. The loop hands StepByKey the number that
        // must be left after each key, from steps - 1 down to 0.
        for (int left = steps; left-- > 0;)
            StepByKey("ctrl+z", left);
        // Undoing must bring back the cropped edges and the sky under the smear exactly, not just
        // remove the layers.
        EXPECT_EQ(Merged(), original);
        // Saving a copy of the original keeps the steps that can be redone.
        SaveAs("original.png");
        Await("its thumbnail", [&] { return !fWindow.Folder().IsLoading(); });
        for (int done = 1; done <= steps; ++done)
            StepByKey("ctrl+y", done);
        EXPECT_EQ(Merged(), fEdited);
    }

    // Saves the edited document in five formats and opens it again, with other programs as judges
    // of the TIFF and PDF files. What a format can keep decides how strict the comparison is.
    void SaveAndOpenAgain() {
        for (const char* name : {"edited.qzn", "edited.psd", "edited.jpg", "edited.tif", "edited.pdf"})
            SaveAs(name);
        EXPECT_EQ(OutputOf("identify", {"-format", "%C", fFolder.filePath("edited.tif")}), "LZW");
        // Shows another picture in between, so that the documents below have to be read from their
        // files.
        OpenFromFolder("photo.jpg");

        // JPEG merges the layers into one and loses detail, so a mean difference of 2 is accepted.
        // The other two keep the three layers, and edited.qzn must give back exactly the same
        // pixels.
        const struct {
            const char* Name;
            int Layers;
            double MeanDifference;
        } pictures[] = {{"edited.jpg", 1, 2}, {"edited.psd", 3, 0.05}, {"edited.qzn", 3, 0}};
        for (const auto& picture : pictures) {
            SCOPED_TRACE(picture.Name);
            OpenFromFolder(picture.Name);
            EXPECT_EQ(Look([&] { return fView.LayersCount(); }), picture.Layers);
            const QImage opened = Merged();
            ASSERT_EQ(opened.size(), fEdited.size());
            EXPECT_LE(Difference(opened, fEdited).Mean, picture.MeanDifference);
            ExpectArrowAndText(opened);
        }
        // Caption is null if the last layer is no text. The empty string then fails the
        // comparison, where a call on null would crash.
        EXPECT_EQ(Look([&] { return Caption() ? Caption()->Text() : QString(); }), "The sun");
        // The file is still open in the window, whose title has to follow the new name.
        ASSERT_TRUE(Look(
            [&] { return fWindow.Folder().RenameFile(fWindow.Folder().SelectedImage(), "renamed.qzn"); }));
        AwaitWindow("renamed.qzn");

        OpenFromFolder("edited.pdf");
        EXPECT_EQ(Look([&] { return fView.PdfViewer().PageCount(); }), 1);
        const QString document = fFolder.filePath("edited.pdf");
        // The caption must be in the PDF file as text that can be extracted, not just as pixels.
        EXPECT_EQ(OutputOf("pdftotext", {document, "-"}).trimmed(), "The sun");
        const QTemporaryDir pages;
        // The longer side becomes 500 pixels, the width of the cropped picture. Positions in the
        // page are therefore the same as in the document, and ExpectArrowAndText can look in its
        // usual places.
        OutputOf("pdftoppm", {"-singlefile", "-scale-to", "500", document, pages.filePath("page")});
        ExpectArrowAndText(QImage(pages.filePath("page.ppm")));
    }

    // Scans ten pages into one file, prints them as contact sheets and pages through them with an
    // unsaved change. It waits for scans.tif again after printing, since the window must be back
    // before it can take keys.
    void ScanAndPrint() {
        ChooseFromMenuBar({"File", "Scan to TIFF or PDF File"});
        AnswerFileDialog("Scan to TIFF or PDF File", "scans.tif");
        AwaitWindow(FirstScanner);
        ChooseFromList("Automatic Document Feeder");
        ClickButton("Scan");
        AwaitWindow("scans.tif");
        // The format prints the index of a page for each page, so ten digits stand for ten pages
        // in their order.
        EXPECT_EQ(OutputOf("identify", {"-format", "%p", fFolder.filePath("scans.tif")}), "0123456789");

        ChooseFromMenuBar({"File", "Contact Sheets of the Pages"});
        AwaitWindow("Print");
        ClickButton("Print");
        AwaitWindow("scans.tif");
        EXPECT_EQ(fPrinted.Text().simplified(), "1 2 3 4 5 6 7 8 9 10");
        int upright = 0; // captions are wider than high
        // In this list the third column is the type, the fourth the width and the fifth the
        // height. The heading has another word in the third column, and value() gives an empty
        // string for lines that are too short, so neither is counted.
        for (const QString& line : OutputOf("pdfimages", {"-list", fPrinted.FileName()}).split('\n')) {
            const QStringList columns = line.simplified().split(' ');
            upright += columns.value(2) == "image" && columns.value(3).toInt() < columns.value(4).toInt();
        }
        EXPECT_EQ(upright, 10);

        // Also waits until the view counts as unmodified, so a page that still has the rotation
        // from before doesn't pass.
        const auto awaitPage = [&](int page) {
            Await("the page", [&] { return fView.IO().Params().ImageIndex() == page && !fView.Modified(); });
        };
        // The keys below must reach the picture. After the dialogs, the focus could be elsewhere.
        Look([&] {
            fView.setFocus();
            return true;
        });
        Press("Next");
        awaitPage(1);
        ChooseFromMenuBar({"Image", "Rotate Right"});
        Await("the turned page", [&] { return fView.Modified(); });
        ChooseFromMenuBar({"File", "Contact Sheets of the Folder"});
        AwaitWindow("Workbench"); // asks whether to save
        // Escape must keep both the page and its change, as turning to the next page has to ask
        // again. alt+d then gives the change up: page 2 opens, and on the way back page 1 comes
        // unmodified from the file.
        Press("Escape");
        Press("Next");
        AwaitWindow("Workbench");
        Press("alt+d");
        awaitPage(2);
        Press("Prior");
        awaitPage(1);
    }

    // The frames of this film show their numbers, which NumberShown reads from the pixels. That
    // tells which frame is really on display, in the folder's cover, in the window and in the
    // saved file.
    void TakeFrameFromFilm() {
        OpenFromFolder("film.mp4");
        EXPECT_EQ(Look([&] {
                      TPXBitmap cover;
                      fWindow.Folder().CopyToPXBitmap(fWindow.Folder().SelectedImage(), cover, true);
                      return NumberShown(cover);
                  }),
                  0);
        // A click beside the slider's handle moves it by a tenth of the 50 frames.
        QSlider& slider = *Look([&] { return fWindow.statusBar()->findChild<QSlider*>(); });
        // The film has just been opened, so the handle is at the left end and the middle of the
        // slider is beside it.
        Click(slider, Look([&] { return slider.rect().center(); }));
        Await("a later frame", [&] { return NumberShown(*fView.PXBitmap()) >= 5; });
        // The number is read from the frame on display instead of being taken as 5, since the wait
        // above also accepts later frames.
        const int next = Look([&] { return NumberShown(*fView.PXBitmap()); }) + 1;
        ClickButton("Next Frame");
        Await("the next frame", [&] { return NumberShown(*fView.PXBitmap()) == next; });
        SaveAs("frame.png");
        TPXBitmap frame;
        frame.Read(fFolder.filePath("frame.png"));
        EXPECT_EQ(NumberShown(frame), next);
    }

    // The folder's menu turns the file. The window's picture is turned with it, including unsaved changes.
    void TurnFileOfEditedPicture() {
        const auto smudge = [&] {
            // In the uncropped photograph the sun covers columns 100 to 139 and rows 200 to 239.
            // The stroke leads from its middle into the sky, so it surely changes pixels.
            DragOverPicture({120, 220}, {180, 220});
            Await("the smear", [&] { return fView.Modified(); });
        };
        OpenFromFolder("original.png");
        ChooseFromMenuBar({"Tools", "Retouch", "Smudge"});
        smudge();
        const QImage smeared = Merged();
        Click(fWindow.Folder(), CellOf("original.png"), 3);
        ChooseFromOpenMenu("Rotate Right");
        AwaitWindow("Workbench"); // asks whether to save
        Press("Return");
        // Before the turn the picture is 600 wide and 400 high, so a height of 600 can't be seen
        // too early.
        Await("the turned picture", [&] { return fView.GetLayer(0).Height() == 600; });
        // A quarter turn moves pixels without mixing them, so the smear has to be there exactly.
        EXPECT_EQ(Merged(), smeared.transformed(QTransform().rotate(90)));
        smudge();
        Press("ctrl+s");
        Await("the picture in its file", [&] { return !fView.Modified(); });
        // The second smear has been made on the turned picture. The file must hold that state,
        // neither unturned nor turned twice.
        EXPECT_EQ(QImage(fFolder.filePath("original.png")).convertToFormat(QImage::Format_RGB32), Merged());
    }

    // Keys that are pressed while the program is busy have the same effect as otherwise.
    void TypeAhead() {
        const auto read = [&](const QString& name) {
            return QImage(fFolder.filePath(name)).convertToFormat(QImage::Format_RGB32);
        };
        // Both pictures are read before the keys are sent, because the keys overwrite the files.
        QImage first = read("frame.png"), second = read("original.png");
        OpenFromFolder("frame.png");
        // The keys are sent from the program's own thread, which can't handle events until this
        // function returns. All nine are therefore waiting when the program gets to the first: for
        // each of two files they choose a command in a menu and save, with a step to the next file
        // in between.
        Look([] {
            for (const char* key :
                 {"alt+i", "Up", "Return", "ctrl+s", "Right", "alt+i", "Up", "Return", "ctrl+s"})
                Press(key);
            return true;
        });
        AwaitWindow("original.png - ");
        first.invertPixels();
        second.invertPixels();
        // Each picture must be inverted once and saved under its own name. A key that is lost or
        // reaches the wrong file shows in one of the two comparisons.
        EXPECT_EQ(read("frame.png"), first);
        EXPECT_EQ(read("original.png"), second);
    }

    void SortFiles() {
        QDir(fFolder.path()).mkdir("documents");
        // This place is looked up before that of the document. CellOf waits until the new
        // directory is in the grid, and its arrival can shift the cells of the files.
        const QPoint documents = CellOf("documents");
        Drag(fWindow.Folder(), CellOf("edited.pdf"), documents);
        Await("the document in its folder",
              [&] { return fWindow.Folder().FilenameToIndex(fFolder.filePath("edited.pdf")) < 0; });
        EXPECT_TRUE(QFile::exists(fFolder.filePath("documents/edited.pdf")));
        Await("the news beside the next file", [&] {
            return !fWindow.windowTitle().startsWith("edited.pdf") &&
                   fWindow.statusBar()->currentMessage().startsWith("edited.pdf has been moved");
        });
    }

    // Pastes a copied picture, a figure and texts into a photograph. Layers may reach beyond its
    // edges, while the document keeps its 600 x 400 pixels.
    void PasteIntoNextPhotograph() {
        OpenFromFolder("edited.jpg");
        Press("ctrl+c");
        OpenFromFolder("photo.jpg");
        Press("ctrl+v");
        Await("the picture as a layer", [&] { return fView.LayersCount() == 2; });
        EXPECT_EQ(Look([&] { return fView.GetLayer(1).Width(); }), fEdited.width());

        // A figure can begin on top of the pasted picture. The document ends at the photograph's edges, even
        // if layers extend beyond them or lie outside.
        ChooseFromMenuBar({"Layer", "Add Layers", "Add Shape Layers"});
        // The figure ends 15 pixels beyond the right and the lower edge of the photograph.
        DragOverPicture({480, 280}, {615, 415});
        Await("the figure", [&] { return fView.LayersCount() == 3 && fView.GetLayer(2).Width() > 100; });
        EXPECT_EQ(Merged().size(), QSize(600, 400));
        // The left side of the figure is at 480 and the middle of its height near 348, so the
        // mouse takes it by that side. Moving it by 40 pixels puts it at 520.
        DragOverPicture({481, 348}, {521, 388}); // drags it by its outline
        Await("the figure at its new place", [&] { return fView.GetLayer(2).PosX() == 520; });
        EXPECT_EQ(Merged().size(), QSize(600, 400));

        // A text that is typed at the edge isn't cut off there.
        ChooseFromMenuBar({"Layer", "Add Layers", "Add Text Layers"});
        DragOverPicture({300, 370}, {420, 395});
        Await("the text editor", [&] { return fView.TextEditingLayer() == 3; });
        Type("Words that need more than one line");
        // The frame was drawn 25 high with its end at 395. More lines make it higher, and as its
        // bottom must stop at 400, it has to grow upwards.
        Await("the words upon the photograph", [&] {
            const TRect place = fView.GetLayer(3).LayerRect();
            return place.Height() > 30 && place.Bottom == 400;
        });
        EXPECT_EQ(Look([&] { return fView.TextEditingLayer(); }), 3) << "it can be printed meanwhile";
        Click(fView, InView({20, 20}));
        Await("the text", [&] { return fView.TextEditingLayer() < 0; });
        EXPECT_EQ(Look([&] { return fView.GetLayer(3).LayerRect().Bottom; }), 400);

        Look([&] {
            QGuiApplication::clipboard()->setText("Found elsewhere");
            return true;
        });
        Press("ctrl+v");
        Await("the pasted words", [&] { return fView.TextEditingLayer() == 4; });
        // Escape ends the editing but must not take back the pasted words.
        Press("Escape");
        Await("the text", [&] { return fView.TextEditingLayer() < 0; });
        EXPECT_EQ(Look([&] { return Caption()->Text(); }), "Found elsewhere");
    }

private:
    // Fetches the picture through Look, as the steps run on the user's thread and the view belongs
    // to the program's.
    QImage Merged() {
        return Look([&] { return MergedOf(fView); });
    }
    // Returns the last layer, or null if it is no text. It reads the view, so the steps call it
    // inside Look.
    const TPXTextLayer* Caption() {
        return dynamic_cast<TPXTextLayer*>(&fView.GetLayer(fView.LayersCount() - 1));
    }
    int UndoSteps() {
        return Look([&] { return fView.Proc().UndoCount(); });
    }
    // Needs just an image with the measures of the edited picture, so it also serves for a page
    // rendered by another program. The line rises by a quarter of its length: over three columns a
    // shaft of two pixels stays below a height of 5, and only the head reaches it. The second area
    // is the frame in which the caption was drawn.
    static void ExpectArrowAndText(const QImage& picture) {
        // Beside the sun, the arrow's head is wider than its shaft, which is two pixels thick.
        EXPECT_GE(RedWithin(picture, {110, 120, 3, 60}).height(), 5);
        EXPECT_GE(RedWithin(picture, {250, 180, 230, 45}).width(), 40);
    }

    // Converts a position in the picture with the zoom and scrolling of this moment. The result is
    // not kept, because opening or cropping a picture can move it in the view.
    QPoint InView(QPoint inPicture) {
        return Look([&] { return QPoint(fView.XBmp2Scr(inPicture.x()), fView.YBmp2Scr(inPicture.y())); });
    }
    void DragOverPicture(QPoint from, QPoint to) { Drag(fView, InView(from), InView(to)); }
    // Waits for the effect of a key before the next one is pressed, so a failure names the key and
    // the step where the count went wrong.
    void StepByKey(const QString& key, int undoSteps) {
        Press(key);
        Await(key, [&] { return fView.Proc().UndoCount() == undoSteps; });
    }

    // Returns the middle of a file's cell and waits until the grid has the file. The index and the
    // rectangle are read in the same condition, so they belong to the same state of the grid,
    // which may still be taking in files.
    QPoint CellOf(const QString& name) {
        TPixolanFolderMView& grid = fWindow.Folder();
        TRect cell;
        Await(name + " in the folder", [&] {
            const int index = grid.FilenameToIndex(fFolder.filePath(name));
            if (index >= 0)
                cell = grid.ImageRect(index);
            return index >= 0;
        });
        return {cell.Left + cell.Width() / 2, cell.Top + cell.Height() / 2};
    }
    // Opens a file with a click and requires that it counts as unmodified. Update comes first, so
    // that work still due in the view can't mark the picture as changed after the check.
    void OpenFromFolder(const QString& name) {
        Click(fWindow.Folder(), CellOf(name));
        AwaitWindow(name);
        EXPECT_FALSE(Look([&] {
            fView.Update();
            return fView.Modified();
        })) << name.toStdString();
    }
    // Types a bare name, so the dialog has to start in the journey's folder. The callers look for
    // the file there.
    void AnswerFileDialog(const QString& title, const QString& name) {
        AwaitWindow(title);
        Type(name);
        Press("Return");
    }
    void SaveAs(const QString& name) {
        ChooseFromMenuBar({"File", "Save As"});
        AnswerFileDialog("Save As", name);
        // The dialog must have closed as well. Keys for the next step would otherwise go to it
        // instead of the window.
        Await(name, [&] {
            return fWindow.isActiveWindow() && fWindow.Folder().FilenameToIndex(fFolder.filePath(name)) >= 0;
        });
    }

    // Members are destroyed in reverse order, so the folder and its files outlast the window that
    // shows them.
    const QTemporaryDir fFolder;
    const TPrintedPages fPrinted;
    TEditorWindow fWindow;
    // Refers into fWindow and must therefore be declared after it.
    TPixolanView& fView = fWindow.View();
    // Set by EditPhotograph. SaveAndOpenAgain compares the reopened files with it, and the last
    // step takes its width.
    QImage fEdited;
};

// Turns a caption, plain and formatted, and compares the place of its words with the upright
// picture turned by QPainter. The centre of the words has to stay where it is, even if the frame
// around them is larger.
TEST(Workbench, CaptionsTurnAsTheyStand) {
    TEditorWindow window;
    TPixolanView& view = window.View();
    view.Assign(TPXBitmap(600, 400, clWhite));
    view.LayersAdd(QString("Caption"), 24, clRed, QString("Arial"), TFontStyles{}, 200, 120);
    auto& caption = static_cast<TPXTextLayer&>(view.GetLayer(1));
    // The picture shown while the caption is being turned must be the final one already, so
    // neither of the two closing events may change a pixel.
    const auto turned = [&](double angle) {
        caption.SetRotate(angle);
        view.DoLayerNotify(1, pxlRotating); // as when turning by the mouse or in the dialog
        const QImage shown = MergedOf(view);
        for (const TPXLayerEvent end : {pxlRotated, pxlEditedProps}) {
            view.DoLayerNotify(1, end);
            EXPECT_EQ(MergedOf(view), shown) << angle;
        }
        return shown;
    };
    for (const bool isFormatted : {false, true}) {
        SCOPED_TRACE(isFormatted);
        if (isFormatted) {
            caption.SetEnableFormatting(true);
            // RTF gives sizes in half points: \fs48 is 24 points, the size of the plain caption.
            caption.SetRichText(
                R"({\rtf1{\colortbl;\red255\green0\blue0;}\fs48\cf1 A long summer by the sea})");
        } else {
            caption.SetText("A long summer by the sea");
        }
        // The words don't fit into a width of 220 and break into two lines, which is checked
        // below.
        caption.SetBounds(200, 120, 220, 150);
        const QImage upright = MergedOf(view);
        const QRect text = RedWithin(upright, upright.rect());
        ASSERT_GT(text.height(), 40) << "two lines";
        for (const double angle : {5., 30., 90., -135.}) {
            QImage expected(upright.size(), QImage::Format_RGB32);
            expected.fill(Qt::white);
            QPainter painter(&expected);
            // QRectF keeps half pixels, while the centre of a QRect is rounded to whole ones.
            painter.translate(QRectF(text).center());
            // QPainter turns clockwise for positive angles and the layer the other way, hence the
            // minus.
            painter.rotate(-angle);
            painter.translate(-QRectF(text).center());
            painter.drawImage(0, 0, upright);
            painter.end();
            const QRect wanted = RedWithin(expected, expected.rect()),
                        seen = RedWithin(turned(angle), expected.rect());
            // Turned letters are drawn anew in one picture and resampled in the other, so the
            // corners of the two boxes may lie a few pixels apart.
            EXPECT_LE((seen.topLeft() - wanted.topLeft()).manhattanLength(), 8) << angle;
            EXPECT_LE((seen.bottomRight() - wanted.bottomRight()).manhattanLength(), 8) << angle;
        }
        EXPECT_EQ(turned(0), upright);
    }
}

TEST(Workbench, TheToolForTextOfPagesIsOneClickAway) {
    const QTemporaryDir folder;
    TPXBitmap page(400, 300, clWhite);
    TPixolanIO(page).SaveToFile(folder.filePath("page.pdf"), 0);
    TEditorWindow window;
    TPixolanView& view = window.View();
    window.show();
    ASSERT_TRUE(window.Open(folder.filePath("page.pdf")));
    QAction* select = nullptr;
    ASSERT_TRUE(WaitUntil([&] { // the toolbars are updated later
        // The search is repeated until the button exists. If it never appears, the ASSERT ends the
        // test before select is used as a null pointer.
        for (QAction* button : window.findChildren<QAction*>())
            if (TCustomPixolanToolbar::ButtonID(*button) == 1500)
                select = button;
        return select != nullptr;
    }));
    select->trigger();
    EXPECT_TRUE(view.MouseInteractGeneral().Has(miPdfSelectText));
}

TEST(Workbench, ADarkXRayKeepsItsLevelsAndTakesColors) {
    const QTemporaryDir folder;
    const QString fileName = folder.filePath("xray.png");
    // The levels 0 to 1999 of 65535 make up a dark picture. With 8 bits just 8 levels would be
    // left of them.
    QImage ray(2000, 8, QImage::Format_Grayscale16);
    for (int y = 0; y < ray.height(); ++y)
        for (int x = 0; x < ray.width(); ++x)
            reinterpret_cast<quint16*>(ray.scanLine(y))[x] = quint16(x);
    ray.save(fileName);
    TEditorWindow window;
    TPixolanView& view = window.View();
    ASSERT_TRUE(window.Open(fileName));
    EXPECT_FALSE(view.Modified());

    view.Proc().Flip(fdHorizontal);
    // The way back is looked up before saving and must be the one that writes the whole file. The
    // comparison below shows that flipping and saving haven't rounded a single level.
    ASSERT_EQ(WayBackInto(fileName, view.IO()), TWayBack::WholeFile);
    ASSERT_TRUE(SavePictureBack(view, TWayBack::WholeFile, false));
    EXPECT_EQ(QImage(fileName), ray.mirrored(true, false));

    view.Proc().AdjustLevels(0, 128, 8, 0, 255);
    std::set<int> greys;
    for (int x = 0; x < ray.width(); ++x)
        greys.insert(view.PXBitmap()->Pixels(x, 0).g);
    // This many greys can only come from the 16-bit levels. Stretching 8 levels would give 8
    // greys.
    EXPECT_GT(greys.size(), 240u);
    view.Proc().Undo(true);
    view.Proc().Fill(TRGB{.r = 255});
    EXPECT_EQ(view.PXBitmap()->Pixels(9, 5), TRGB{.r = 255});

    // A file with measured heights is loaded as a picture that accepts colours.
    TPXBitmap heights(20, 20, px32f);
    heights.SaveToFile(folder.filePath("heights.tif"));
    // The fill has changed the picture. Without this line, opening the next file would have to
    // deal with unsaved changes.
    view.SetModified(false);
    ASSERT_TRUE(window.Open(folder.filePath("heights.tif")));
    view.Proc().Fill(TRGB{.r = 255});
    EXPECT_EQ(view.PXBitmap()->Pixels(5, 5), (TRGB{.r = 255}));

    // The depth of a damaged file isn't applied to the picture that is pasted next.
    QFile file(fileName);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite));
    // The bytes overwrite the beginning of the compressed pixels. The header before them stays
    // intact, so the depth can be read before the load fails.
    file.seek(file.readAll().indexOf("IDAT") + 4);
    file.write(QByteArray(100, '\xFF'));
    file.close();
    view.SetModified(false);
    EXPECT_FALSE(window.Open(fileName));
    EXPECT_FALSE(view.IO().NativePixelFormat());
}

// Paints in colour on a picture that can only hold black and white, and checks that the change of
// format follows undo and redo. After an undo, the saved file must be as compact as before: one
// bit per pixel with the same compression.
TEST(Workbench, ARedStrokeIsRedOnABlackAndWhiteScan) {
    const QTemporaryDir folder;
    const QString fileName = folder.filePath("scan.tif");
    TPXBitmap scan(200, 100, px1g, clWhite);
    scan.SetPixels(5, 5, TRGB());
    TIOParams params;
    params.TIFF_Compression = ioTIFF_G4FAX;
    ASSERT_TRUE(scan.Write(fileName, ioTIFF, &params));
    TEditorWindow window;
    TPixolanView& view = window.View();
    window.show();
    ASSERT_TRUE(window.Open(fileName));
    TPixolanViewBrushTool brush;
    brush.SetPixolanView(&view);
    brush.Execute();
    view.BrushTool().BrushColor = clRed;
    THand(view).Click({view.XBmp2Scr(100), view.YBmp2Scr(50)});
    EXPECT_EQ(view.PXBitmap()->Pixels(100, 50), TRGB{.r = 255});
    view.Proc().Undo(true);
    ASSERT_TRUE(SavePictureBack(view, WayBackInto(fileName, view.IO())));
    TIOParams undone;
    ASSERT_TRUE(undone.Read(fileName, ioTIFF));
    EXPECT_EQ(undone.BitsPerSample, 1);
    EXPECT_EQ(undone.TIFF_Compression, ioTIFF_G4FAX);
    view.Proc().Redo();
    // With the stroke back, the file can't stay at one bit per pixel. Reading it again shows that
    // the red has reached it.
    ASSERT_TRUE(SavePictureBack(view, WayBackInto(fileName, view.IO())));
    ASSERT_TRUE(scan.Read(fileName));
    EXPECT_EQ(scan.Pixels(100, 50), TRGB{.r = 255});

    // A red dab also works after a black one. Each dab is an undo step of its own, and a click beside the
    // picture makes none.
    ASSERT_TRUE(window.Open(fileName));
    // The file has colours by now, so the picture is taken back to one bit. Clearing the undo
    // steps and the mark for changes gives the counts below a known start.
    view.PXBitmap()->SetPixelFormat(px1g);
    view.Proc().ClearUndo();
    view.SetModified(false);
    const auto isPainted = [&](int x) { return view.PXBitmap()->Pixels(x, 50) != TRGB{255, 255, 255}; };
    // The black dab at 60 fits into px1g. The red one at 30 comes second and needs another format.
    for (const TColor color : {clBlack, clRed}) {
        view.BrushTool().BrushColor = color;
        THand(view).Click({view.XBmp2Scr(color == clRed ? 30 : 60), view.YBmp2Scr(50)});
    }
    THand(view).Click({view.XBmp2Scr(0) - 40, view.YBmp2Scr(50)});
    EXPECT_EQ(view.PXBitmap()->Pixels(30, 50), TRGB{.r = 255});
    view.Proc().Undo();
    EXPECT_FALSE(isPainted(30));
    EXPECT_TRUE(isPainted(60));
    view.Proc().Undo();
    EXPECT_FALSE(isPainted(60));
    // Two undos have used up the steps, so the click beside the picture has left none.
    EXPECT_FALSE(view.Proc().CanUndo());
    EXPECT_FALSE(view.Modified());
    // The first redo brings back the black dab alone, which must still be px1g. The colour format
    // comes with the second.
    view.Proc().Redo();
    EXPECT_EQ(view.PXBitmap()->PixelFormat(), px1g);
    view.Proc().Redo();
    EXPECT_EQ(view.PXBitmap()->Pixels(30, 50), TRGB{.r = 255});
    view.Proc().Undo();
    THand(view).Press({view.XBmp2Scr(90), view.YBmp2Scr(50)});
    // A cancelled stroke must vanish without a step of its own. The next undo therefore has to
    // remove the black dab at 60.
    view.BrushTool().Cancel();
    EXPECT_FALSE(isPainted(90));
    view.Proc().Undo();
    EXPECT_FALSE(isPainted(60));
    EXPECT_FALSE(view.Modified());

    // A straightened fax has grey pixels.
    view.PXBitmap()->SetPixelFormat(px8g);
    THand(view).Click({view.XBmp2Scr(150), view.YBmp2Scr(50)});
    EXPECT_EQ(view.PXBitmap()->Pixels(150, 50), TRGB{.r = 255});
}

TEST(Workbench, AUserEditsSavesScansPrintsAndTakesAFrame) {
    // These settings come before TJourney, whose constructor already creates the window.
    UseSimulatedScanners();
    SetEditorDefaults();
    // Errors that would otherwise be shown to the user are recorded as failures with their text.
    SetExceptionViewer([](const QString& text) { ADD_FAILURE() << text.toStdString(); });
    TJourney journey;
    // The user needs a thread of their own, because this one is busy in exec with handling the
    // clicks and keys. At the end of the test the jthread is joined before the journey is
    // destroyed, since it is declared later.
    const std::jthread person([&] {
        // Also closes the dialogs that a failed step has left open.
        const QScopeGuard leave([] { QMetaObject::invokeMethod(qApp, [] { QApplication::exit(); }); });
        try {
            // The order matters, as steps use files of earlier ones: the film's frame.png, for
            // example, is inverted in TypeAhead. An ASSERT ends just its own function, so the loop
            // asks for fatal failures before it goes on.
            for (const auto step :
                 {&TJourney::EditPhotograph, &TJourney::SaveAndOpenAgain, &TJourney::ScanAndPrint,
                  &TJourney::TakeFrameFromFilm, &TJourney::TurnFileOfEditedPicture, &TJourney::TypeAhead,
                  &TJourney::SortFiles, &TJourney::PasteIntoNextPhotograph})
                if (!HasFatalFailure())
                    (journey.*step)();
        } catch (const std::exception& error) {
            // An exception that left the thread's function would end the whole program without a
            // report.
            ADD_FAILURE() << error.what();
        }
    });
    QApplication::exec();
}

}

int main(int argc, char** argv) {
    testing::InitGoogleTest(&argc, argv);
    // Settings and caches go to a temporary folder, so the tests neither read nor change those of
    // the person who starts them.
    const QTemporaryDir home;
    for (const char* variable : {"XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_RUNTIME_DIR"})
        qputenv(variable, home.path().toUtf8());
    // The desktop on which the tests are started must have no influence.
    for (const char* variable : {"XDG_CURRENT_DESKTOP", "DESKTOP_SESSION", "QT_QPA_PLATFORMTHEME",
                                 "QT_SCALE_FACTOR", "QT_IM_MODULE"})
        qunsetenv(variable);
    qputenv("LC_ALL", "C.UTF-8");
    // The windows are to appear on the test's own X screen. The variables and the screen must be
    // ready before the application is created, as it reads them while it starts.
    qputenv("QT_QPA_PLATFORM", "xcb");
    const TTestScreen screen(1400, 1000);
    if (!screen.IsReady())
        return 1;
    TApplication application(argc, argv);
    const TPXLibrary library;
    return RUN_ALL_TESTS();
}
