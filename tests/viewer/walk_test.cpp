// A user at random: opens files of many kinds, changes them, goes back and forth, saves, opens the next.
// After each step the promises of an editor are looked at.
//
//   PIXOLAN_WALK=7        walks with that seed, and tells each step
//   PIXOLAN_WALK=100-999  walks with all of these
#include <random>

#include <QProcess>
#include <QTemporaryDir>
#include <QTextEdit>

#include "foundation/pxsettings.h"
#include "io/pixolanio.h"
#include "processing/pixolanproc.h"
#include "support/pictures.h"
#include "support/scene.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

namespace {

// Other programs make and judge the files.
QByteArray Shell(const QString& folder, const QString& script) {
    // Runs a bash script inside the folder, so plain file names in it mean files there. The folder
    // has to exist already. The result is what the script printed.
    QProcess shell;
    shell.setWorkingDirectory(folder);
    // With -e bash stops at the first command that fails and ends with its exit code. Without it a
    // failed convert in the middle would stay hidden behind a last command that succeeds.
    shell.start("bash", {"-ec", "export MAGICK_THREAD_LIMIT=1; " + script});
    // -1 waits without a limit. By default QProcess gives up after 30 seconds, and the exit code
    // would then be asked of a running process.
    shell.waitForFinished(-1);
    EXPECT_EQ(shell.exitCode(), 0) << qPrintable(script) << shell.readAllStandardError().data();
    return shell.readAllStandardOutput();
}

// Each name has to be written by MakeSources, since Open insists that the file can be read. For
// the same reason broken.png is not in the list.
const QStringList Sources{"photo.jpg", "clear.png", "scan.tif", "grey.png",    "deep.png",    "palette.gif",
                          "small.bmp", "icon.ico",  "web.webp", "drawing.svg", "stickers.psd"};

void MakeSources(const QString& folder) {
    Shell(folder, R"(
        convert -size 120x80 -seed 1 plasma: -blur 2 -depth 8 photo.jpg
        convert -size 90x70 xc:none -fill red -draw 'circle 40,35 40,9' clear.png
        convert -size 130x90 xc:white -fill black -draw 'rectangle 20,20 60,50' -monochrome -compress group4 scan.tif
        convert -size 70x90 gradient: -colorspace gray -depth 8 grey.png
        convert -size 60x40 gradient:red-blue -depth 16 deep.png
        convert -size 80x60 gradient:yellow-green -colors 20 palette.gif
        convert -size 20x20 xc:teal small.bmp
        convert -size 32x32 xc:orange icon.ico
        convert -size 100x50 gradient:navy-white -define webp:lossless=true web.webp
        convert -size 60x40 xc:white \( -size 60x40 xc:red \) \( -size 20x20 xc:blue -repage +9+9 \) stickers.psd
        echo '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><rect width="90" height="60"
            fill="#fffbe0"/><circle cx="40" cy="30" r="20" fill="#208060"/></svg>' > drawing.svg
        echo broken > broken.png)");
}

// One user with one view. Each random choice comes from Below, and each step tells itself to
// fStory, makes its own checks and leaves the view as it is for the next step. The view lives
// through the whole walk, so whatever one file leaves behind can show up with the next.
class TWalk {
public:
    TWalk(const QString& folder, unsigned seed) : fFolder(folder), random(seed) {
        SetUpView(view);
        view.Proc().SetAutoUndo(true);
        // GoThroughHistory goes back to the state right after opening, so no step since then may
        // drop out of the history.
        view.Proc().SetUndoLimit(1000);
    }

    // Open comes first, because the other steps need a document and GoThroughHistory needs fFirst.
    // A failed ASSERT leaves only the method it stands in, so it is the loop's condition that ends
    // the walk. It sees failures of the whole running test.
    void Run(int steps, bool tells) {
        Open();
        for (int i = 0; i < steps && !testing::Test::HasFailure(); ++i) {
            Step();
            // Needs a step that has told something. When Type goes on to Save, only the line of
            // the save is printed here; the story at the end has both.
            if (tells)
                printf("%3d  %s\n", i, qPrintable(fStory.last()));
            ExpectTheWindowShowsTheDocument();
        }
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "The steps:\n  " << qPrintable(fStory.join("\n  "));
    }

private:
    // Used for the walked view and for those it is compared with, so that a difference comes from
    // the document and not from the settings. The white background is also the one Save gives to
    // convert.
    static void SetUpView(TPixolanView& view) {
        view.resize(400, 300);
        view.SetBackground(clWhite);
        view.LayersFastDrawing = pxfNormal;
        view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    }

    // A number from 0 to limit - 1. A limit of 0 or less counts as 1 and gives 0, which avoids a
    // division by zero, as for AnyLayer on an empty stack. One draw more or less changes all that
    // follows with the same seed.
    int Below(int limit) { return int(random() % unsigned(std::max(limit, 1))); }
    int AnyLayer() { return Below(view.LayersCount()); }
    // The first two numbers run from -10 to 49 and from -10 to 29, so a box can begin outside the
    // picture. The last two are at least 10 and at most 59 and 49.
    TRect AnyBox() { return Bounds(Below(60) - 10, Below(40) - 10, 10 + Below(50), 10 + Below(40)); }
    QString Path(const QString& name) { return fFolder + "/" + name; }

    // What the user sees, and what the stack holds. A view paints no picture of a single pixel.
    static QImage Shown(TPixolanView& view) {
        if (view.LayersCount() == 1 && view.PXBitmap()->IsSize(1, 1))
            return ToImage(*view.PXBitmap());
        TPXBitmap drawn;
        view.LayersDrawTo(drawn, true);
        return ToImage(drawn);
    }
    // Brings pictures of different pixel formats to one format without alpha, so that they can be
    // compared. The changes are made to a local picture.
    static QImage ToImage(const TPXBitmap& bitmap) {
        TPXBitmap picture;
        picture.AssignEx(bitmap, false);
        picture.RemoveAlphaChannel(true);
        picture.SetPixelFormat(px24RGB);
        TBitmap result;
        picture.AssignTo(result);
        // convertToFormat may return the same shared data if the format fits already. With copy()
        // the image has pixels of its own when the local bitmap is gone.
        return result.AsImage().convertToFormat(QImage::Format_RGB32).copy();
    }
    // One line of text for each layer, so that a failed comparison shows which layer differs and
    // in what. The selection is left out where it may rightly differ: after undoing everything,
    // and in a saved file that is read back.
    static QStringList Stack(TPixolanView& view, bool withSelection) {
        QStringList lines;
        for (int i = 0; i < view.LayersCount(); ++i) {
            TPXLayer& layer = view.GetLayer(i);
            QString line;
            QTextStream(&line) << "kind " << int(layer.Kind()) << " at " << layer.PosX() << ','
                               << layer.PosY() << ' ' << layer.Width() << 'x' << layer.Height() << " turned "
                               << layer.Rotate() << " flipped " << int(layer.Flip()) << " opacity "
                               << layer.Opacity() << " locked " << layer.Locked() << " box "
                               << layer.VisibleBox();
            if (withSelection)
                line += QStringLiteral(" selected %1 current %2")
                            .arg(layer.Selected())
                            .arg(i == view.LayersCurrent());
            // Pixels are compared for image layers only. Layers of other kinds are told apart here
            // by the properties above.
            if (layer.Kind() == pxlkImage)
                line += ' ' + QString::number(Checksum(*layer.Bitmap()));
            lines << line;
        }
        return lines;
    }

    // Of what can be seen.
    static size_t Checksum(TPXBitmap& picture) {
        // Each sum is the seed for the next pixel, so the order of the pixels counts. The size
        // does not: 2x3 and 3x2 pixels of one colour give the same sum, but the layer's line names
        // the size as well.
        size_t sum = 0;
        for (int y = 0; y < picture.Height(); ++y)
            for (int x = 0; x < picture.Width(); ++x) {
                const int alpha = picture.HasAlphaChannel() ? picture.Alpha(x, y) : 255;
                // A pixel with alpha 0 counts with one fixed colour, whatever colour is stored
                // under it. From alpha 1 on the stored colour counts.
                const TRGB color = alpha > 0 ? picture.Pixels(x, y) : TRGB();
                sum = qHashMulti(sum, color.r, color.g, color.b, alpha);
            }
        return sum;
    }

    void Tell(const QString& step) { fStory << step; }

    // Compares two ways of drawing the same layers: flattened for a file, and drawn as for the
    // window. A small share of difference is allowed, but the sizes have to be equal.
    void ExpectTheWindowShowsTheDocument() {
        TPXBitmap merged;
        view.LayersSaveMergedTo(merged, false);
        const QImage flat = ToImage(merged), shown = Shown(view);
        EXPECT_EQ(flat.width(), shown.width());
        EXPECT_EQ(flat.height(), shown.height());
        EXPECT_LT(Difference(flat, shown).Share, 0.03)
            << "flattening gives another picture than the window shows";
    }

    void Open() {
        // A file saved in this walk is taken in one of three cases, once there is one. Until then
        // the first condition decides alone and no number is drawn for it.
        const QString name = fSaved.isEmpty() || Below(3) > 0 ? Path(Sources[Below(int(Sources.size()))])
                                                              : fSaved[Below(int(fSaved.size()))];
        const bool asLayers = Below(3) == 0;
        Tell("open " + name.section('/', -1) + (asLayers ? " as layers" : ""));
        ASSERT_TRUE(OpenPicture(view, {.FileName = name, .AsLayers = asLayers}));
        // The same file in a view without a past. What the walked view has kept from earlier
        // documents shows as a difference between the two.
        TPixolanView fresh;
        SetUpView(fresh);
        ASSERT_TRUE(OpenPicture(fresh, {.FileName = name, .AsLayers = asLayers}));
        EXPECT_EQ(Stack(view, true).join('\n').toStdString(), Stack(fresh, true).join('\n').toStdString());
        EXPECT_TRUE(Shown(view) == Shown(fresh)) << "the file looks other than in a fresh view";
        EXPECT_EQ(view.IO().Params().Filename, name);
        EXPECT_FALSE(view.Modified() || view.Selected() || view.Proc().CanUndo() || view.Proc().CanRedo());
        // The state that GoThroughHistory has to reach. It is taken while the history is empty, as
        // just checked.
        fFirst = Stack(view, false);
    }

    void OpenBroken() {
        Tell("open a broken file");
        // All that the failed opening could spoil is noted before: the layers, the file name, the
        // mark for changes and the length of the history.
        const QStringList before = Stack(view, true);
        const QString name = view.IO().Params().Filename;
        const bool modified = view.Modified();
        const int steps = view.Proc().UndoCount();
        EXPECT_FALSE(OpenPicture(view, {Path("broken.png")}));
        EXPECT_EQ(Stack(view, true).join('\n').toStdString(), before.join('\n').toStdString());
        EXPECT_EQ(view.IO().Params().Filename, name);
        EXPECT_EQ(view.Modified(), modified);
        EXPECT_EQ(view.Proc().UndoCount(), steps);
    }

    void Save() {
        static const QStringList Types{"png", "bmp", "jpg", "tif", "qzn"};
        const QString type = Types[Below(int(Types.size()))];
        // Three numbers and five types make only 15 names, so files get overwritten, sometimes the
        // one that is open.
        const QString name = Path(QStringLiteral("saved%1.%2").arg(Below(3)).arg(type));
        Tell("save as " + name.section('/', -1));
        const bool isTyping = view.LayersTextEditor() != nullptr;
        const QStringList before = Stack(view, true);
        const bool modified = view.Modified();
        // One save in eight is first tried in a folder that doesn't exist. It has to fail without
        // touching the mark for changes, and then the real save follows.
        if (Below(8) == 0) {
            EXPECT_FALSE(SavePicture(view, Path("no/folder." + type)));
            EXPECT_EQ(view.Modified(), modified) << "after a save that failed";
        }
        ASSERT_TRUE(SavePicture(view, name));
        if (!fSaved.contains(name))
            fSaved << name;
        // Type can call this with its text editor still open. The layers are then not held to what
        // they were before the save.
        if (!isTyping) {
            EXPECT_EQ(Stack(view, true).join('\n').toStdString(), before.join('\n').toStdString());
        }

        // Taken after the save, so that the file is compared with what the view shows now.
        const QImage shown = Shown(view);
        TDifference difference;
        if (type == "qzn") {
            TPixolanView other;
            SetUpView(other);
            ASSERT_TRUE(OpenPicture(other, {name}));
            difference = Difference(Shown(other), shown);
            EXPECT_EQ(Stack(other, false).join('\n').toStdString(),
                      Stack(view, false).join('\n').toStdString());
        } else {
            // [0] takes the first picture of a file that may hold several. Transparent parts are
            // laid on white, as in the view.
            Shell(fFolder, "convert '" + name + "[0]' -background white -flatten -depth 8 judged.png");
            // JPEG halves the resolution of colours, of which a small figure keeps little.
            const auto compared = [&](const QImage& picture) {
                return picture.convertToFormat(type == "jpg" ? QImage::Format_Grayscale8
                                                             : QImage::Format_RGB32);
            };
            difference = Difference(compared(QImage(Path("judged.png"))), compared(shown));
        }
        EXPECT_LT(difference.Share, type == "jpg" ? 0.1 : 0.03) << "another program sees another picture";
        // Looking closer is no change, so zooming in and out before the next check must not mark
        // the document as changed.
        view.ZoomIn();
        view.ZoomOut();
        const bool isCopy = view.IO().Params().Filename != name;
        // If the view now goes by the saved name, nothing is left to save. If it kept another
        // name, the file is only a copy, and a document changed before still counts as changed.
        EXPECT_EQ(view.Modified(), isCopy && modified) << "after a save that succeeded";
    }

    void Change() {
        // Drawn for each change, also for those that use no layer, so the story can say "negative
        // (layer 2)".
        const int layer = AnyLayer();
        TPixolanProc& proc = view.Proc();
        // Only the chosen function runs, and only then are the numbers inside it drawn. A new
        // entry changes which one a seed picks.
        const std::pair<const char*, std::function<void()>> changes[] = {
            {"turn the picture", [&] { proc.Rotate(90 * (1 + Below(3))); }},
            {"mirror the picture", [&] { proc.Flip(Below(2) ? fdHorizontal : fdVertical); }},
            {"make the picture smaller", [&] { proc.Resample(40 + Below(60), -1, rfLinear); }},
            {"crop the picture", [&] { proc.Crop(0, 0, 20 + Below(40), 20 + Below(30)); }},
            {"negative", [&] { proc.Negative(); }},
            {"draw an ellipse",
             [&] { view.LayersAdd(pxsEllipse, AnyBox(), clNavy, 2, TColor(Below(0xFFFFFF))); }},
            {"draw a rectangle",
             [&] { view.LayersAdd(pxsRectangle, AnyBox(), clMaroon, 1, TColor(Below(0xFFFFFF))); }},
            {"add a picture",
             [&] {
                 TPXBitmap sticker = Scene(15 + Below(30), 15 + Below(20));
                 view.LayersAdd(sticker, Below(50) - 10, Below(40) - 10);
             }},
            {"mirror a layer",
             [&] { view.LayersSetProperties(layer, "PXLP_Flip", QString::number(Below(3))); }},
            {"make a layer paler",
             [&] {
                 // From 0.3 to 0.9, so the layer is neither invisible nor fully opaque.
                 view.LayersSetProperties(layer, "PXLP_Opacity", QString::number((3 + Below(7)) / 10.0));
             }},
            {"move a layer",
             [&] {
                 // Index 0 becomes 1, so the first layer is not moved.
                 view.LayersSetProperties(std::max(layer, 1), "PXLP_PosX", QString::number(Below(50) - 10));
             }},
            {"arrange the layers", [&] { view.LayersArrange(layer, AnyLayer(), false); }},
            {"remove a layer", [&] { view.LayersRemove(layer); }},
            {"merge all", [&] { view.LayersMergeAll(true); }},
            {"copy and paste",
             [&] {
                 if (proc.CopyToClipboard(pxcpAuto))
                     proc.PasteFromClipboard(pxcpLayer);
             }},
        };
        const auto& [name, change] = changes[Below(int(std::size(changes)))];
        Tell(QStringLiteral("%1 (layer %2)").arg(name).arg(layer));
        const QStringList before = Stack(view, true);
        const int steps = proc.UndoCount();
        try {
            change();
        } catch (const EPXException&) {
            fStory.last() += ", refused";
            // A change may be refused only while the view has no valid bitmap.
            EXPECT_FALSE(view.IsPXBitmapValid());
        }
        const QStringList after = Stack(view, true);
        // Undo is tried for about a third of the changes that altered the stack.
        if (after == before || Below(3) > 0)
            return;
        fStory.last() += ", undo, redo";
        ASSERT_GT(proc.UndoCount(), steps) << "a change that can't be undone";
        // One change may take several steps. With 4 steps before and 6 after, two are undone, and
        // older ones stay untouched.
        while (proc.UndoCount() > steps)
            proc.Undo();
        EXPECT_EQ(Stack(view, true).join('\n').toStdString(), before.join('\n').toStdString());
        // Goes to the end of the history, which is right because each place here that undoes also
        // redoes everything. No older undone steps are waiting.
        while (proc.CanRedo())
            proc.Redo();
        EXPECT_EQ(Stack(view, true).join('\n').toStdString(), after.join('\n').toStdString());
    }

    // Puts new words into the editor of a fresh text layer. Half of the time the editor is closed,
    // otherwise Save meets it open.
    void Type() {
        Tell("type a text");
        const int index = view.LayersAdd(QStringLiteral("Old"), 12, clBlack, QStringLiteral("Arial"),
                                         TFontStyles{}, Below(40), Below(30));
        view.LayersActivateTextEditor(index);
        if (auto* editor = qobject_cast<QTextEdit*>(view.LayersTextEditor()))
            editor->setPlainText("New words");
        EXPECT_TRUE(view.Modified()) << "typing is a change";
        if (Below(2) == 0)
            view.LayersCancelEditor(true);
        else
            Save();
    }

    void GoThroughHistory() {
        Tell("undo everything, redo everything");
        const QStringList now = Stack(view, true);
        const QImage shown = Shown(view);
        while (view.Proc().CanUndo())
            view.Proc().Undo();
        // Without the selection, as fFirst was noted without it. After redoing, the selection has
        // to be back as well.
        EXPECT_EQ(Stack(view, false).join('\n').toStdString(), fFirst.join('\n').toStdString());
        while (view.Proc().CanRedo())
            view.Proc().Redo();
        EXPECT_EQ(Stack(view, true).join('\n').toStdString(), now.join('\n').toStdString());
        EXPECT_TRUE(Shown(view) == shown);
    }

    void Step() {
        // Half of the twelve numbers, 6 to 11, lead to a change. Each other step has one.
        switch (Below(12)) {
        case 0:
            return Open();
        case 1:
            return OpenBroken();
        case 2:
            return Save();
        case 3:
            return Type();
        case 4:
            return GoThroughHistory();
        case 5:
            Tell("choose a layer");
            return void(view.SetLayersCurrentEx(AnyLayer(), true, Below(2) == 0, true));
        default:
            return Change();
        }
    }

    QString fFolder;
    std::mt19937 random;
    TPixolanView view;
    // fStory holds the steps told so far, fSaved the full paths written in this walk, each once,
    // and fFirst the layers right after the last opening.
    QStringList fStory, fSaved, fFirst;
};

}

TEST(Walk, KeepsEveryPromise) {
    PXGlobalSettings().SetAutoSetBitDepth(true);
    // Removed with all its files at the end of the test. The walks share it, but each opens only
    // the sources and what it has saved itself.
    const QTemporaryDir folder;
    MakeSources(folder.path());
    // A single number has no "-", so first and last are the same item, and that one walk tells its
    // steps. "1-6" gives six walks.
    const QStringList range = qEnvironmentVariable("PIXOLAN_WALK", "1-6").split('-');
    const unsigned first = range.first().toUInt(), last = range.last().toUInt();
    // Stops at the first seed that fails. The trace names it, and it can be walked again alone.
    for (unsigned seed = first; seed <= last && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        TWalk(folder.path(), seed).Run(40, first == last);
    }
}
