// Acts like a user at random: opens files of many kinds, changes them, goes back and forth, saves, and opens
// the next. After each step, the promises of an editor are checked.
//
//   PIXOLAN_WALK=7        walks with that seed, and tells each step
//   PIXOLAN_WALK=100-999  walks with all of these
#include <random>

#include <QDir>
#include <QMessageBox>
#include <QPushButton>
#include <QTextEdit>

#include "actions/command_fixture.h"
#include "foundation/definitions/pixel_formats.h"
#include "foundation/pxsettings.h"
#include "layers/model/layer_look.h"
#include "multiview/pxmview.h"
#include "pdf/pdf_viewer.h"
#include "support/full_disk.h"
#include "support/pictures.h"
#include "support/scene.h"
#include "support/shell.h"
#include "support/test_data.h"
#include "support/view_driver.h"
#include "support/waiting.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/input/interaction_rules.h"
#include "viewer/layers/layer_pixels.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

namespace {

// The walk draws from this list evenly, so a name that stands twice is drawn twice as often:
// pages.tif and moving.gif come up in 2 of 19 draws, the others in 1. Each name must be a file
// that MakeSources puts into "originals", because Open copies it from there.
const QStringList Sources{"photo.jpg", "clear.png",   "scan.tif",     "grey.png", "deep.png",
                          "small.bmp", "icon.ico",    "web.webp",     "inks.jpg", "palette.gif",
                          "pale.png",  "drawing.svg", "stickers.psd", "mask.png", "pages.tif",
                          "pages.tif", "moving.gif",  "moving.gif",   "fax.tif"};
// This must match the three pictures that MakeSources puts into pages.tif and the three frames of
// moving.gif. Open draws a page from 0 to 2 with it.
constexpr int PagesOfSources = 3; // in files with several pages
// One of these files is no picture. The others end before their pixels.
const QStringList Broken{"text.png",     "grey.png",  "scan.tif",   "web.webp",
                         "stickers.psd", "small.bmp", "drawing.svg"};

// Makes one small file for each kind of picture with ImageMagick, then cuts copies of them to
// their first 60 bytes for OpenBroken. The fixed seeds of the plasma pictures keep their content
// the same from run to run, which a repeatable walk needs. A new source needs a line here and its
// name in Sources.
void MakeSources(const QString& folder) {
    Shell(folder, R"(
        convert -size 120x80 -seed 1 plasma: -blur 2 -depth 8 photo.jpg
        convert -size 90x70 xc:none -fill red -draw 'circle 40,35 40,9' clear.png
        convert -size 130x90 xc:white -fill black -draw 'rectangle 20,20 60,50' -monochrome -compress group4 scan.tif
        convert -size 90x60 gradient: -monochrome -units PixelsPerInch -density 204x98 fax.tif
        convert -size 70x90 gradient: -colorspace gray -depth 8 grey.png
        convert -size 60x40 gradient:red-blue -depth 16 deep.png
        convert -size 150x140 -seed 2 plasma: -colors 256 palette.gif
        convert -size 20x20 xc:teal small.bmp
        convert -size 32x32 xc:orange icon.ico
        convert -size 100x50 gradient:navy-white -define webp:lossless=true web.webp
        convert -size 60x40 xc:white \( -size 60x40 xc:red \) \( -size 20x20 xc:blue -repage +9+9 \) stickers.psd
        convert -size 64x48 gradient:cyan-magenta -colorspace CMYK inks.jpg
        convert -size 50x50 gradient:black-white -alpha set -channel A -evaluate set 60% pale.png
        convert -size 40x30 xc:none -fill black -draw 'rectangle 5,5 20,20' -colors 2 mask.png
        convert -size 50x40 xc:red -size 40x50 gradient:blue-white -size 30x30 xc:lime pages.tif
        convert -size 40x40 gradient:red-yellow \( -size 12x12 xc:blue -repage +5+5 \) \
            \( -size 12x12 xc:green -repage +20+20 \) -set delay 10 moving.gif
        echo '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><rect width="90" height="60"
            fill="#fffbe0"/><circle cx="40" cy="30" r="20" fill="#208060"/></svg>' > drawing.svg
        mkdir originals broken
        mv *.* originals
        for file in $(ls originals); do
            head -c 60 originals/$file > broken/$file
        done
        echo broken > broken/text.png)");
    // The book is copied after the loop above, so it gets no broken twin. WriteNotes takes a new
    // copy of it each time, since it saves notes into that copy.
    QFile::copy(TestData("pdf/sample.pdf"), folder + "/originals/book.pdf");
}

// Makes the dialog helper of the fixture public, so that TWalk can call it without being a fixture
// itself.
struct TDialogs : TCommandTest {
    using TCommandTest::Choose;
};

// One random walk through one view. All choices come from `random`, so a seed repeats its walk,
// but only as long as the draws stay the same: one more call of Below changes everything that
// follows it, and a seed noted earlier then tells another story. A step first calls Tell, and
// details are appended to the last entry of fStory.
class TWalk {
public:
    // `complaints` returns the messages that the user has got since the last call.
    TWalk(const QString& folder, unsigned seed, std::function<QStringList()> complaints)
        : fFolder(folder), random(seed), fComplaints(std::move(complaints)) {
        SetUpView(view);
        // Even seeds crop the layers and odd ones don't, so two neighbouring seeds cover both
        // settings.
        view.SetLayersCropped(seed % 2 == 0); // as an editor of photographs does
        view.Proc().SetAutoUndo(true);
        // GoThroughHistory undoes everything and expects the state of fFirst. A limit that a walk
        // could reach would drop the oldest steps, and undo would end too late.
        view.Proc().SetUndoLimit(1000);
        view.show();
    }

    // Takes the steps and checks the picture after each. The list of steps is added only to a
    // failure, as the way to repeat it by hand.
    void Run(int steps, bool tells) {
        Open();
        // A failed ASSERT leaves only the function that contains it, so the walk has to ask for
        // failures itself. Going on would bury the first broken promise under its consequences.
        for (int i = 0; i < steps && !testing::Test::HasFailure(); ++i) {
            Step();
            // Only the last entry is printed. A step that calls another one, as WriteNotes calls
            // Open, has several entries, and all of them appear in the list after a failure.
            if (tells)
                printf("%3d  %s\n", i, qPrintable(fStory.last()));
            ExpectTheWindowShowsTheDocument();
        }
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "The steps:\n  " << qPrintable(fStory.join("\n  "));
    }

private:
    // Every view that is compared with the walking one gets the same settings from here. If they
    // differed, Shown could give two pictures for one document.
    static void SetUpView(TPixolanView& view) {
        view.resize(400, 300);
        view.SetBackground(clWhite);
        view.LayersFastDrawing = pxfNormal;
        view.SetZoomFilter(rfLinear);
        view.SetLayerOptions(view.LayerOptions() +
                             TPXLayerOptions{loAutoUndoChangesByCode, loAutoUndoChangesByUser});
    }

    // Returns a number from 0 to limit - 1. A limit of 0 or less counts as 1 and gives 0, which
    // avoids a division by zero. The remainder is taken unsigned, so it can't be negative.
    int Below(int limit) { return int(random() % unsigned(std::max(limit, 1))); }
    int AnyLayer() { return Below(view.LayersCount()); }
    // The corner starts at -10, so that figures may stick out of the picture at the left and the
    // top. The size is at least 10 by 10, so no box is empty.
    TRect AnyBox() { return Bounds(Below(60) - 10, Below(40) - 10, 10 + Below(50), 10 + Below(40)); }
    QString Path(const QString& name) { return fFolder + "/" + name; }

    // `Shown` returns what the user sees, and `Stack` what the layers contain.
    static QImage Shown(TPixolanView& view) {
        TPXBitmap drawn;
        view.LayersDrawTo(drawn, true);
        return ToImage(drawn);
    }
    // Brings a bitmap of any pixel format to opaque 24-bit colours, so that pictures from
    // different sources can be compared. It works on a copy, as the bitmap may belong to the
    // document.
    static QImage ToImage(const TPXBitmap& bitmap) {
        TPXBitmap picture;
        picture.AssignEx(bitmap, false);
        picture.SetPixelFormat(px24RGB); // two colours can't be mixed with white
        picture.RemoveAlphaChannel(true);
        TBitmap result;
        picture.AssignTo(result);
        // convertToFormat may hand back the same shared pixels if the format already fits. The
        // final copy() separates them from `result`, which ends with this function.
        return result.AsImage().convertToFormat(QImage::Format_RGB32).copy();
    }
    // Writes one line of text for each layer, so that two states can be compared as strings and a
    // failure shows which layer and which property differ. Selection is left out where it may
    // rightly differ: against a file, against the start of the history, or after a press of the
    // mouse.
    static std::string Stack(TPixolanView& view, bool withSelection) {
        QString lines;
        QTextStream text(&lines);
        for (int i = 0; i < view.LayersCount(); ++i) {
            TPXLayer& layer = view.GetLayer(i);
            text << "kind " << int(layer.Kind()) << " at " << layer.PosX() << ',' << layer.PosY() << ' '
                 << layer.Width() << 'x' << layer.Height() << " turned " << layer.Rotate() << " flipped "
                 << int(layer.Flip()) << " opacity " << layer.Opacity() << " blends "
                 << int(layer.Operation()) << " locked " << layer.Locked() << " box " << layer.VisibleBox()
                 << " mask " << layer.IsMask() << " group " << layer.GroupIndex();
            if (withSelection)
                text << " selected " << layer.Selected() << " current " << (i == view.LayersCurrent());
            // Only image layers have their pixels compared. For other kinds, the properties above
            // have to reveal a change, so a new property that must survive undo or saving belongs
            // into that list.
            if (layer.Kind() == pxlkImage)
                text << ' ' << Checksum(*layer.Bitmap());
            text << '\n';
        }
        return lines.toStdString();
    }

    // Returns a checksum of everything that is visible.
    static size_t Checksum(TPXBitmap& picture) {
        size_t sum = 0;
        for (int y = 0; y < picture.Height(); ++y)
            for (int x = 0; x < picture.Width(); ++x) {
                // A picture without an alpha channel counts as opaque, so adding a channel that is
                // 255 everywhere doesn't change the checksum.
                const int alpha = picture.HasAlphaChannel() ? picture.Alpha(x, y) : 255;
                // The colour under a fully transparent pixel is replaced by a fixed one, since
                // nobody can see it. The alpha value itself still counts.
                const TRGB color = alpha > 0 ? picture.Pixels(x, y) : TRGB();
                // The previous sum is the seed of the next hash, so the order of the pixels
                // matters: two pixels that change places give another sum.
                sum = qHashMulti(sum, color.r, color.g, color.b, alpha);
            }
        return sum;
    }

    // Begins a new entry. Code that appends to fStory.last() relies on an earlier call of this.
    void Tell(const QString& step) { fStory << step; }

    // The window turns a layer by a faster method than a file. At a reduced size, the difference is
    // invisible.
    double DifferingShare(const QImage& one, const QImage& other) {
        // Different sizes are reported here as a failure of their own. Below, both pictures are
        // scaled to one size, which would hide that.
        EXPECT_EQ(one.width(), other.width());
        EXPECT_EQ(one.height(), other.height());
        if (!fIsResampled)
            return Difference(one, other).Share;
        // An eighth of the size, rounded up, so that even a picture of one pixel keeps one: 120
        // pixels become 15, and 121 become 16.
        const QSize few((one.width() + 7) / 8, (one.height() + 7) / 8);
        const auto seen = [&](const QImage& picture) {
            return picture.scaled(few, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        };
        return Difference(seen(one), seen(other)).Share;
    }
    // The share of pixels that may differ. It is larger after resampling, where even the reduced
    // pictures don't match exactly.
    double Tolerance() const { return fIsResampled ? 0.15 : 0.06; }

    // Compares two ways to the same picture: merging the layers, as for a file, and drawing them,
    // as for the window. A property that only one of them respects shows up here.
    void ExpectTheWindowShowsTheDocument() {
        TPXBitmap merged;
        view.LayersSaveMergedTo(merged, false);
        EXPECT_LT(DifferingShare(ToImage(merged), Shown(view)), Tolerance())
            << "flattening gives another picture than the window shows";
    }

    // Sources are copied anew, as earlier steps may have saved into them.
    void Open() {
        // Until something has been saved, only sources can be opened. After that, one file in
        // three is one that the walk has saved itself, which tests reading what was written.
        const bool isSource = fSaved.isEmpty() || Below(3) > 0, asLayers = Below(3) == 0;
        const QString name =
            isSource ? Sources[Below(int(Sources.size()))] : fSaved[Below(int(fSaved.size()))];
        if (isSource)
            Shell(fFolder, "cp originals/" + name + " .");
        // Names of saved files contain neither "pages" nor "moving", so these files are opened at
        // page 0.
        const int page = HasPages(name) ? Below(PagesOfSources) : 0;
        // This also clears the flag for other files, which brings back the strict comparison after
        // a resampled document has been replaced.
        fIsResampled = name.endsWith("qzn"); // its layers may be resampled
        // A later page is chosen by a suffix, as in "pages.tif::2". The view reports the file name
        // without it, so the checks below compare with Path(name).
        const QString path = Path(name) + (page > 0 ? QStringLiteral("::%1").arg(page) : QString());
        Tell(QStringLiteral("open %1%2").arg(path.section('/', -1), asLayers ? " as layers" : ""));
        // The dialog only chooses first pages here, and layers can't be added to a document.
        switch (Below(page > 0 || (asLayers && view.IsPdfViewerEnabled()) ? 3 : 5)) {
        case 0:
            ShowFromGrid(path);
            break;
        case 4:
            asLayers ? ByCommand<TPixolanViewLayersPromptToOpen>(Path(name))
                     : ByCommand<TPixolanViewPromptToOpen>(Path(name));
            break;
        default:
            ASSERT_TRUE(OpenPicture(view, {.FileName = path, .AsLayers = asLayers}));
        }
        // ShowFromGrid has already compared the view with a fresh one that was filled by a grid
        // too. This test reads the end of the entry, so nothing may be appended to it before.
        if (!fStory.last().endsWith("from a grid")) {
            TPixolanView fresh;
            SetUpView(fresh);
            ASSERT_TRUE(OpenPicture(fresh, {.FileName = path, .AsLayers = asLayers}));
            ExpectFreshlyOpened(fresh, Path(name));
        }
        // The files have only some of the pixel formats.
        fIsConverted = Below(3) == 0;
        // The conversion becomes part of the starting point: the view counts as unmodified, and
        // fFirst is taken again, as undoing everything now leads to the converted picture. The
        // file still holds the old format, which is why MeetAHandler doesn't compare with it while
        // fIsConverted is set.
        if (fIsConverted) {
            const auto format = TPXPixelFormat(px1g + Below(px32RGB));
            view.PXBitmap()->SetPixelFormat(format);
            view.Update();
            view.SetModified(false);
            fStory.last() += QStringLiteral(", pixel format %1").arg(format);
            fFirst = Stack(view, false);
        }
    }

    // A view with a past must end up like one without. Whatever an earlier document leaves behind,
    // such as a layer, a selection, an undo step or a changed flag, appears as a difference. It
    // also sets the start to which GoThroughHistory must return.
    void ExpectFreshlyOpened(TPixolanView& fresh, const QString& name) {
        EXPECT_EQ(Stack(view, true), Stack(fresh, true));
        EXPECT_TRUE(Shown(view) == Shown(fresh)) << "the file looks other than in a fresh view";
        EXPECT_EQ(view.IO().Params().Filename, name);
        EXPECT_FALSE(view.Modified() || view.Selected() || view.Proc().CanUndo() || view.Proc().CanRedo());
        fFirst = Stack(view, false);
    }

    void ShowFromGrid(const QString& path) {
        fStory.last() += ", from a grid";
        TPixolanMView grid;
        ASSERT_GE(grid.PXMBitmap().AppendImage(path), 0);
        TPixolanView fresh;
        SetUpView(fresh);
        // The fresh view comes first and takes the same way through the grid, so both have loaded
        // the page by the same code when they are compared.
        for (TPixolanView* shown : {&fresh, &view}) {
            bool hasArrived = false;
            shown->OnImageChangeEx = [&](TPixolanView&, int source) { hasArrived |= source == pxicReplaced; };
            shown->SetModified(false); // unsaved work would stay in the view
            grid.SetAttachedPixolanView(shown);
            // In the second round, picture 0 is still selected from the first. Deselecting it
            // makes the next line a real change of the selection.
            grid.SetSelectedImage(-1);
            grid.SetSelectedImage(0);
            EXPECT_TRUE(WaitUntil([&] { return hasArrived; }));
            // The handler refers to hasArrived, which ends with this round, so it must be removed
            // before. The grid likewise lets go of the view before it gets the next one.
            shown->OnImageChangeEx = {};
            grid.SetAttachedPixolanView(nullptr);
        }
        // Cuts off the page, as in "pages.tif::1". A path without "::" stays whole.
        ExpectFreshlyOpened(fresh, path.section("::", 0, 0));
    }

    // Runs a command as a menu would, with `answer` for its dialog. Callers read the result as a
    // sign of whether a dialog came up: SaveBack takes a number above 0 as a question for another
    // name, and WriteNotes expects 0.
    template <typename Command>
    int ByCommand(const QString& answer) {
        Command command(&view);
        EXPECT_TRUE(command.BindTo(&view));
        return TDialogs::Choose(command, answer);
    }

    static bool HasPages(const QString& name) { return name.contains("pages") || name.contains("moving"); }

    // A file that can't be read must leave the document, its name, its changed flag and its
    // history as they were. It is opened as layers, so a layer that was added before the error
    // would show up in the stack.
    void OpenBroken() {
        const QString file = Broken[Below(int(Broken.size()))];
        Tell("open a broken file, " + file);
        const std::string before = Stack(view, true);
        const QString name = view.IO().Params().Filename;
        const bool modified = view.Modified();
        const int steps = view.Proc().UndoCount();
        EXPECT_FALSE(OpenPicture(view, {.FileName = Path("broken/" + file), .AsLayers = true}));
        EXPECT_EQ(Stack(view, true), before);
        EXPECT_EQ(view.IO().Params().Filename, name);
        EXPECT_EQ(view.Modified(), modified);
        EXPECT_EQ(view.Proc().UndoCount(), steps);
    }

    // No option of a file format may change the picture.
    void ChooseOptions() {
        TIOParams& params = view.IO().Params();
        constexpr TIOTIFFCompression Compressions[]{ioTIFF_UNCOMPRESSED, ioTIFF_G4FAX,    ioTIFF_LZW,
                                                    ioTIFF_JPEG,         ioTIFF_PACKBITS, ioTIFF_ZIP};
        // Compressions are chosen regardless of the pixel format, so a coloured picture may meet
        // one for faxes. DifferenceFromWindow reads this value again, since JPEG inside a TIFF
        // file loses detail.
        params.TIFF_Compression = Compressions[Below(int(std::size(Compressions)))];
        params.BMP_Compression = TIOBMPCompression(Below(2));
        params.JPEG_Progressive = Below(2) == 0;
        params.PNG_Interlaced = params.GIF_Interlaced = Below(2) == 0;
        params.TGA_Compressed = Below(2) == 0;
        fStory.last() += QStringLiteral(", with options %1").arg(params.TIFF_Compression);
    }

    // Half of the selections are hard with a mask of 1 bit. The others have 8 bits and an edge
    // softened by 1 to 8, so that the changes also meet pixels that are only partly selected.
    void SelectSoftly() {
        view.SetSelectionMaskDepth(Below(2) ? 8 : 1);
        view.SelectEllipse(Below(60), Below(40), 30, 20);
        if (view.SelectionMaskDepth() == 8)
            view.MakeSelectionFeather(1 + Below(8));
    }

    // A failed save must change neither the document nor a file.
    void FailToSave(const QString& name) {
        // Notes each file with its time in milliseconds, hidden ones included. A temporary file
        // that is left behind is found in this way, as is a target that was touched although the
        // save failed.
        const auto files = [&] {
            QStringList states;
            for (const QFileInfo& file : QDir(fFolder).entryInfoList(QDir::Files | QDir::Hidden))
                states << file.fileName() + file.lastModified().toString(Qt::ISODateWithMs);
            return states;
        };
        const QStringList before = files();
        const bool modified = view.Modified();
        const int reason = Below(3);
        fStory.last() += QStringLiteral(", which fails (%1)").arg(reason);
        if (reason == 0) {
            // The folder "no" doesn't exist. The ending of the name is kept, so the attempt fails
            // for the type that was chosen.
            EXPECT_FALSE(SavePicture(view, Path("no/folder." + name.section('.', -1))));
        } else if (reason == 1) {
            // The obstacle lasts as long as this object, so it needs a name and its own block. The
            // checks after the block then run under normal conditions.
            const TFullDisk disk(10);
            EXPECT_FALSE(SavePicture(view, name));
        } else {
            const TReadOnlyFolder folder(fFolder);
            EXPECT_FALSE(SavePicture(view, name));
        }
        EXPECT_EQ(view.Modified(), modified) << "after a save that failed";
        EXPECT_EQ(files(), before);
    }

    // Undo leaves the saved state, and redo returns to it.
    void SaveAmidHistory() {
        Tell("save amid the history");
        ASSERT_TRUE(SavePicture(view, Path("amid.qzn")));
        EXPECT_FALSE(view.Modified());
        // Without a step to undo, there is no way to leave the saved state and come back.
        if (!view.Proc().CanUndo())
            return;
        const std::string saved = Stack(view, true), content = Stack(view, false);
        view.Proc().Undo();
        // An undone step may have changed only the selection. The content is then the saved one,
        // and the view may count as unmodified.
        EXPECT_TRUE(view.Modified() || Stack(view, false) == content);
        view.Proc().Redo();
        EXPECT_EQ(Stack(view, true), saved);
        EXPECT_FALSE(view.Modified());
    }

    void Save() {
        static const QStringList Types{"png", "bmp", "jpg", "tif", "qzn", "tga", "psd", "gif", "webp"};
        const QString type = Types[Below(int(Types.size()))];
        const QString name = Path(QStringLiteral("saved%1.%2").arg(Below(3)).arg(type));
        Tell("save as " + name.section('/', -1));
        // This must be asked before saving, because saving may complete an unfinished text or
        // figure. The stack may then differ from `before`, and the comparison further down is
        // skipped.
        const bool isInTheMiddle = IsInTheMiddle();
        // Both values are taken before the attempt that fails, so the checks after the real save
        // also cover what that attempt might have changed.
        const std::string before = Stack(view, true);
        const bool modified = view.Modified();
        if (Below(4) == 0)
            FailToSave(name);
        if (Below(3) == 0)
            ChooseOptions();
        // A document whose only layer is an empty background has no picture to write. Only the qzn
        // format takes it, and the others must refuse.
        if (type != "qzn" && view.LayersCount() == 1 && IsEmptyBackground(view.GetLayer(0))) {
            EXPECT_FALSE(SavePicture(view, name)) << "all layers have been removed";
            return;
        }
        ASSERT_TRUE(SavePicture(view, name));
        // There are 27 possible names, three for each of nine types, so a long walk overwrites its
        // own files. Each name is kept once, which gives all of them the same chance in Open.
        if (!fSaved.contains(name.section('/', -1)))
            fSaved << name.section('/', -1);
        if (!isInTheMiddle) {
            EXPECT_EQ(Stack(view, true), before);
        }
        ExpectInFile(name, 0);
        // Looking closer is no change. If zooming set the changed flag, the check below would
        // fail.
        view.ZoomIn();
        view.ZoomOut();
        // Some saves only write a copy, and the view keeps its old file name. The document then
        // stays as modified as it was. If it has taken the new name, it must count as saved.
        const bool isCopy = view.IO().Params().Filename != name;
        EXPECT_EQ(view.Modified(), isCopy && modified) << "after a save that succeeded";
    }

    // Returns how much of a file looks different from the window, apart from the changes that its type
    // causes.
    double DifferenceFromWindow(QImage read, const QString& type) {
        const QImage shown = Shown(view);
        // A fax gets square pixels if the format can't describe other ones. A large picture becomes smaller
        // as an icon, to which the user has agreed.
        constexpr int LargestIcon = 256;
        if ((view.PixelHeight() != 1 && (type == "gif" || type == "tga" || type == "webp")) ||
            (type == "ico" && std::max(shown.width(), shown.height()) > LargestIcon))
            read = read.scaled(shown.size());
        // A PSD document lies on white. ImageMagick removes the white from colours, but not from greys.
        const TPXBitmap& background = *view.GetLayer(0).Bitmap();
        // No comparison is possible in this case, so it counts as no difference.
        if (type == "psd" && GreyFormats.Has(background.PixelFormat()) && background.HasAlphaChannel())
            return 0;
        // In a GIF file, a pixel at the edge of a figure is either opaque or transparent.
        if (type == "gif")
            return ShareWithoutLike(read.convertToFormat(QImage::Format_RGB32), shown);
        // JPEG halves the resolution of colours, so that little is left of a small figure's colour. For Lab
        // files, ImageMagick uses the white of a screen.
        const bool isLab = view.PXBitmap()->PixelFormat() == pxCIELab && (type == "tif" || type == "psd");
        // Lossy results are compared in grey, and a tenth of the pixels is forgiven in addition.
        const bool isLossy = type == "jpg" || type == "webp" || isLab ||
                             (type == "tif" && view.IO().Params().TIFF_Compression == ioTIFF_JPEG);
        const auto compared = [&](const QImage& picture) {
            return picture.convertToFormat(isLossy ? QImage::Format_Grayscale8 : QImage::Format_RGB32);
        };
        // The result can be negative, which is fine for the comparison with Tolerance. For a JPEG
        // file with a share of 0.15, 0.05 remains, which passes below 0.06. A share of 0.17 leaves
        // 0.07 and fails.
        return DifferingShare(compared(read), compared(shown)) - (isLossy ? 0.1 : 0);
    }

    // Checks that the file contains what the user sees.
    void ExpectInFile(const QString& name, int page) {
        const QImage shown = Shown(view);
        const QString type = name.section('.', -1);
        double difference = 0;
        // Only this program reads qzn files, so a second view judges them, including the layers.
        // All other types are judged by ImageMagick, as an error made in both writing and reading
        // would otherwise go unseen.
        if (type == "qzn") {
            TPixolanView other;
            SetUpView(other);
            ASSERT_TRUE(OpenPicture(other, {name}));
            difference = DifferingShare(Shown(other), shown);
            EXPECT_EQ(Stack(other, false), Stack(view, false));
        } else {
            // Clones the wanted page to the end and deletes everything from the first to the last
            // but one, so that only the clone remains. With three pages and page 1, the list 0, 1,
            // 2, clone becomes the clone of 1. It is laid on white, as ToImage does with the
            // window's picture.
            Shell(fFolder, Frames(name) +
                               QStringLiteral(" \\( -clone %1 \\) -delete 0--2 -colorspace sRGB -background "
                                              "white -flatten -depth 8 read.png")
                                   .arg(page));
            QImage read(Path("read.png"));
            // The canvas of a PSD document extends from its layers to the upper left corner, wherever they
            // lie, unless it is the background.
            if (const TPXRectangle all = view.LayersRect(false, false);
                type == "psd" && view.LayersCount() > 1 && read.size() != shown.size())
                read = read.copy(QRect(QPoint(std::max(all.x, 0), std::max(all.y, 0)), shown.size()));
            difference = DifferenceFromWindow(read, type);
        }
        EXPECT_LT(difference, Tolerance()) << "another program sees another picture";
    }

    // A frame of an animation is what is visible at its time.
    static QString Frames(const QString& name) {
        // Frames of a GIF may hold only the part that changes, and -coalesce completes them. The
        // result is the start of a command line, to which the callers append their operations.
        return "convert '" + name + (name.endsWith("gif") ? "' -coalesce" : "'");
    }
    // Returns a digest of each page. An alpha channel that is opaque everywhere makes no difference.
    QStringList Pages(const QString& name) {
        return QString(Shell(fFolder, Frames(name) + " -alpha on -format '%#\\n' info:")).split('\n');
    }

    // Saves into the opened file. If that would do harm, the command asks for another name.
    void SaveBack() {
        const QString name = view.IO().Params().Filename;
        // The page is noted before saving, because the checks afterwards need to know which one
        // was replaced.
        const int page = HasPages(name) ? view.IO().Params().ImageIndex() : 0;
        Tell(QStringLiteral("save %1, page %2").arg(name.section('/', -1)).arg(page));
        const bool isEmpty = view.LayersCount() == 1 && IsEmptyBackground(view.GetLayer(0));
        if (!QFile::exists(name) || isEmpty)
            return;
        const bool hasPages = HasPages(name), hasLayers = name.endsWith("qzn") || name.endsWith("svg");
        const QStringList before = hasPages ? Pages(name) : QStringList();
        const QString other = Path("asked.png");
        QFile::remove(other); // otherwise the dialog asks a question
        // The command shall have something to save, even if no change has come before.
        view.SetModified(true);
        const bool asked = ByCommand<TPixolanViewSave>(other) > 0;
        fStory.last() += asked ? ", to another name" : "";
        if (asked) {
            // If the command asked, the picture must be in the other file. If it didn't, the
            // opened file must contain it and the document counts as saved. Files with layers are
            // left out of this check.
            ExpectInFile(other, 0);
        } else if (!hasLayers) {
            ExpectInFile(name, page);
            EXPECT_FALSE(view.Modified());
        }
        if (!hasPages)
            return;
        QStringList after = Pages(name);
        ASSERT_EQ(after.size(), before.size());
        // The saved page may have changed, so its digest is replaced by the old one. For page 1 of
        // three, pages 0 and 2 remain to be compared. If another name was asked for, nothing is
        // replaced, and the whole file must be as before.
        if (!asked)
            after[page] = before[page];
        EXPECT_EQ(after.join(' ').toStdString(), before.join(' ').toStdString())
            << "other pages have changed";
    }

    // Writes notes on the pages of a document. A picture then takes the document's place.
    void WriteNotes() {
        Tell("write notes on a document");
        // Earlier notes were saved into the copy, so each call starts with a clean book.
        Shell(fFolder, "cp originals/book.pdf .");
        const QString name = Path("book.pdf");
        TPXPdfViewer& document = view.PdfViewer();
        TPXPdfViewerDefaults settings = document.Settings();
        settings.DPI = 72;
        document.SetSettings(settings);
        document.SetAllowLayers(true);
        document.SetEnabled(true);
        ASSERT_TRUE(OpenPicture(view, {name}));
        EXPECT_FALSE(view.Modified() || view.Proc().CanUndo());
        for (int i = 0; i < 3; ++i) {
            document.SetPageIndex(Below(3));
            document.SetShowAllPages(Below(2) == 0);
            const int note = view.LayersAdd(pxsEllipse, Bounds(Below(40), Below(20), 30, 30), clNavy, 2,
                                            TColor(Below(0xFFFFFF)));
            view.GetLayer(note).SetOperation(TPXRenderOperation(Below(pxlStereoBW)));
            EXPECT_TRUE(view.Modified());
            // Half of the notes are undone again. The save below must then cope with a document
            // that is back at its file, or one with notes from earlier rounds.
            if (Below(2) == 0)
                view.Proc().Undo();
            // Undo may have led back to the state of the file.
            if (view.Modified()) {
                // A figure may cover what is on the page.
                const hand::TInDialog<QMessageBox> user(
                    [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
                EXPECT_EQ(ByCommand<TPixolanViewSave>({}), 0);
            }
            EXPECT_FALSE(view.Modified());
            // The viewer counts pages from 0, and pdftoppm counts from 1, hence the + 1 below.
            const int page = document.PageIndex();
            ASSERT_TRUE(SavePicture(view, Path("page.png")));
            Shell(fFolder,
                  QStringLiteral("pdftoppm -cropbox -r 300 -png -singlefile -f %1 -l %1 book.pdf judged")
                      .arg(page + 1));
            const QImage judged(Path("judged.png")), picture(Path("page.png"));
            // pdftoppm may round the size of a page up, so its picture may be one pixel larger.
            // The surplus is cut off before the comparison.
            const QSize roundedUp = judged.size() - picture.size();
            EXPECT_LE(std::max(roundedUp.width(), roundedUp.height()), 1);
            EXPECT_LT(Difference(judged.copy(picture.rect()), picture).Share, 0.05);
            // Writing a page as a picture is an export. The view must still belong to the PDF
            // file, or the next round would save to the wrong place.
            EXPECT_EQ(view.IO().Params().Filename, name);
        }
        // Half of the time, the viewer stays on, so that Open also has to replace a document that
        // is still shown.
        if (Below(2) == 0)
            document.SetEnabled(false);
        Open();
    }

    void Change() {
        // The layer is drawn before the change is chosen and is told for each of them, though only
        // some use it. Other numbers are drawn inside the functions, so only the chosen one takes
        // any.
        const int layer = AnyLayer();
        TPixolanProc& proc = view.Proc();
        const std::pair<const char*, std::function<void()>> changes[] = {
            {"turn the picture", [&] { proc.Rotate(90 * (1 + Below(3))); }},
            {"mirror the picture", [&] { proc.Flip(Below(2) ? fdHorizontal : fdVertical); }},
            {"make the picture smaller", [&] { proc.Resample(40 + Below(60), -1, rfLinear); }},
            {"crop the picture", [&] { proc.Crop(0, 0, 20 + Below(40), 20 + Below(30)); }},
            {"turn the picture by some degrees", [&] { proc.Rotate(10 + Below(70)); }},
            {"negative", [&] { proc.Negative(); }},
            {"make it grey", [&] { proc.ConvertToGray(); }},
            {"reduce its colours", [&] { proc.ConvertTo(2 + Below(200), pxOrdered); }},
            {"black and white", [&] { proc.ConvertToBWOrdered(); }},
            {"make a colour transparent",
             [&] { proc.SetTransparentColorsAround(view.PXBitmap()->Pixels(0, 0), 40, Below(256)); }},
            {"select a part and blur it",
             [&] {
                 SelectSoftly();
                 proc.Blur(3);
             }},
            {"select a part and clear it",
             [&] {
                 SelectSoftly();
                 proc.ClearSel(Below(2) == 0, uint8_t(Below(256)));
             }},
            {"select a part and crop to it",
             [&] {
                 SelectSoftly();
                 proc.CropSel(Below(2) == 0);
             }},
            {"cut a part, paste it into another",
             [&] {
                 SelectSoftly();
                 if (proc.SelCutToClip(Below(2) == 0)) {
                     SelectSoftly();
                     proc.SelPasteFromClip(Below(2) == 0);
                 }
             }},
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
            {"resize a layer",
             [&] {
                 // Set before the change, so that the loose comparison applies even if the change
                 // ends with an exception.
                 fIsResampled = true;
                 view.LayersSetProperties(layer, {"PXLP_Width=" + QString::number(20 + Below(90)),
                                                  "PXLP_Height=" + QString::number(20 + Below(60))});
             }},
            {"turn a layer",
             [&] {
                 fIsResampled = true;
                 view.LayersSetProperties(layer, "PXLP_Rotate", QString::number(Below(360)));
             }},
            {"make a layer paler",
             [&] {
                 // Gives an opacity from 0.3 to 0.9, so the layer stays visible.
                 view.LayersSetProperties(layer, "PXLP_Opacity", QString::number((3 + Below(7)) / 10.0));
             }},
            {"blend a layer",
             [&] { view.LayersSetProperties(layer, "PXLP_Operation", QString::number(Below(pxlStereoBW))); }},
            {"move a layer",
             [&] {
                 // The background, layer 0, is left where it is, as 0 becomes 1 here.
                 view.LayersSetProperties(std::max(layer, 1), "PXLP_PosX", QString::number(Below(50) - 10));
             }},
            {"arrange the layers", [&] { view.LayersArrange(layer, AnyLayer(), false); }},
            {"remove a layer", [&] { view.LayersRemove(layer); }},
            {"merge all", [&] { view.LayersMergeAll(true); }},
            {"make a layer of a part",
             [&] {
                 view.SelectEllipse(Below(60), Below(40), 30, 20);
                 view.LayersCreateFromSelection();
             }},
            {"merge the selected layers", [&] { view.LayersMergeSelected(Below(2) == 0); }},
            {"fit the background to the layers",
             [&] { view.LayersCropBackground(false, 255, Below(2) == 0, true); }},
            {"align the layers", [&] { view.LayersAlign(TPXAlignLayers(Below(12)), pxliAll); }},
            {"size all layers",
             [&] {
                 fIsResampled = true;
                 // The factor lies between 0.5 and 1.4, so layers shrink as well as grow.
                 view.LayersSizeAll((5 + Below(10)) / 10.0, 1, false, Below(2) == 0, true);
             }},
            {"mask a layer",
             [&] {
                 view.LayersAdd(TPixolanView::TGradientMask{Below(256), Below(256)}, Below(60), Below(40), 30,
                                30);
             }},
            {"group the layers", [&] { view.LayersGroup(false); }},
            {"ungroup the layers", [&] { view.LayersUngroup(false); }},
            {"turn all layers",
             [&] {
                 fIsResampled = true;
                 view.LayersRotateAll(Below(360), false, Below(2) == 0);
             }},
            {"make pictures of all layers",
             [&] {
                 fIsResampled = true;
                 view.LayersConvertToImageLayers(pxliAll);
             }},
            {"copy and paste",
             [&] {
                 if (proc.CopyToClipboard(pxcpAuto))
                     proc.PasteFromClipboard(pxcpLayer);
             }},
        };
        const auto& [name, change] = changes[Below(int(std::size(changes)))];
        Tell(QStringLiteral("%1 (layer %2)").arg(name).arg(layer));
        Do(change);
    }

    // Checks that a change can be undone and redone. A press of the mouse may have selected another layer
    // before.
    void Do(const std::function<void()>& change, bool isByHand = false) {
        // Notes the state, makes the change, and in some cases goes back and forth again. Undo
        // must lead to the exact state before and redo to the exact state after, pixels included.
        TPixolanProc& proc = view.Proc();
        const bool isInTheMiddle = IsInTheMiddle();
        const std::string before = Stack(view, true), content = Stack(view, false);
        const int steps = proc.UndoCount();
        try {
            change();
        } catch (const EPXException&) {
            fStory.last() += ", refused";
            // A refusal is accepted only if a handler interferes or the current layer has no
            // pixels to work on. In any other case, the change should have worked.
            EXPECT_TRUE(fMeetsHandler || !view.IsPXBitmapValid());
        }
        const std::string after = Stack(view, true);
        // A handler may change something that no step contains.
        if (Stack(view, false) == content || isInTheMiddle || fMeetsHandler || Below(3) > 0)
            return;
        fStory.last() += ", undo, redo";
        ASSERT_GT(proc.UndoCount(), steps) << "a change that can't be undone";
        // One change may consist of several steps. Undoing down to the old number, not to zero,
        // leaves earlier changes in place.
        while (proc.UndoCount() > steps)
            proc.Undo();
        // After work by hand, only the content is compared, since the selection of a layer by the
        // press isn't a step of its own.
        EXPECT_EQ(Stack(view, !isByHand), isByHand ? content : before);
        while (proc.CanRedo())
            proc.Redo();
        EXPECT_EQ(Stack(view, true), after);
    }

    void UseATool() {
        static constexpr struct {
            const char* Name;
            TPXMouseInteract General;
            TPXMouseInteractLayers Layers = {};
        } Tools[]{
            {"crop", {miCropTool}},
            {"paint", {miBrushTool}},
            {"clone", {miCloneTool}},
            {"retouch", {miRetouchTool}},
            {"turn", {miRotateTool}},
            {"bend", {miTransformTool}},
            {"fill", {miColorFill}},
            {"erase", {miAlphaFill}},
            {"measure", {miMeasureLength}},
            {"select", {miSelect}},
            {"select by colour", {miSelectMagicWand}},
            {"move layers", {}, {mlMoveLayers, mlResizeLayers, mlRotateLayers}},
            {"draw a shape", {}, {mlCreateShapeLayers}},
            {"draw a line", {}, {mlCreateLineLayers}},
            {"draw freely", {}, {mlDrawCreatePolylineLayers}},
            {"write", {}, {mlCreateTextLayers}},
            {"edit points", {}, {mlEditLayerPoints}},
        };
        // Each tool fills only one of the two sets, and the other one stays empty. Both are set
        // below, so nothing of the tool before is left active.
        const auto& tool = Tools[Below(int(std::size(Tools)))];
        Tell(QStringLiteral("by hand: %1").arg(tool.Name));
        if (!tool.General.IsEmpty() && !view.IsPXBitmapValid())
            view.SetLayersCurrent(0); // other layers have no pixels to work on
        view.BrushTool().SetBrushFill(TPXBrushFill(Below(pxbfSmartEraser + 1)));
        view.RetouchTool().SetRetouchMode(TPXRetouchMode(Below(pxrmCustom + 1)));
        view.SetMouseInteractGeneral(tool.General);
        view.SetMouseInteractLayers(tool.Layers);
        Do([&] { DragAround(); }, true);
        // The tools are put away, or the mouse in a later step would still work with them.
        view.SetMouseInteractGeneral({});
        view.SetMouseInteractLayers({});
    }

    void DragAround() {
        // Points may lie beyond the edges of the picture, where users drag too.
        const auto point = [&] { return TPoint{Below(130), Below(100)}; };
        view.Repaint();
        // A move can only be undone, and no key ends a selection.
        const bool canGiveUp = !view.MouseInteractLayers().Has(mlMoveLayers) &&
                               !HasSelectionMouseInteract(view.MouseInteractGeneral());
        if (canGiveUp && !fMeetsHandler && Below(4) == 0) {
            // Giving up must leave no trace. Only the press may have selected another layer.
            fStory.last() += ", given up";
            const std::string before = Stack(view, false);
            const int steps = view.Proc().UndoCount();
            const bool modified = view.Modified();
            // Escape comes while the button is still down. The release that follows must not
            // complete what has been given up.
            hand.Press(point());
            hand.Move(point());
            hand.Move(point());
            hand.Key(Qt::Key_Escape);
            hand.Release(point());
            EXPECT_EQ(Stack(view, false), before);
            EXPECT_EQ(view.Proc().UndoCount(), steps);
            // Compares two truth values: an unmodified document may not become modified, while a
            // modified one may become unmodified.
            EXPECT_LE(view.Modified(), modified); // earlier changes may have cancelled each other out
            return;
        }
        for (int drags = 1 + Below(2); drags > 0; --drags)
            hand.Drag({point(), point(), point()});
        constexpr Qt::Key Keys[]{Qt::Key_Return, Qt::Key_Escape, Qt::Key_Left, Qt::Key_Up, Qt::Key_Delete};
        const int key = Below(int(std::size(Keys)));
        // A key after the drags may confirm the tool's work, give it up, nudge it or delete it.
        // The story tells its index, from 0 for Return to 4 for Delete.
        hand.Key(Keys[key]);
        fStory.last() += QStringLiteral(", key %1").arg(key);
    }

    // Whether a text or a figure is unfinished. Each step takes over its present state.
    bool IsInTheMiddle() {
        return view.LayersTextEditor() || view.InteractionState() == pxisCreatingLineLayer;
    }

    void Draw() {
        Tell("click a figure together");
        view.SetMouseInteractLayers({mlClickCreatePolylineLayers});
        view.Repaint();
        // One to four clicks, at x = 10, 30, 50 and 70, so no two points coincide.
        const int clicks = 1 + Below(4), layers = view.LayersCount();
        for (int i = 0; i < clicks; ++i)
            hand.Click({10 + 20 * i, 10 + Below(80)});
        // Takes the pointer far from the points, so that a line to the pointer would be seen if it
        // got into a file.
        hand.Move({390, 5});
        view.Update(); // until then, each step of a layer counts as a change
        EXPECT_EQ(view.LayersCount(), layers + 1);
        EXPECT_TRUE(view.Modified() || clicks == 1) << "drawing is a change";
        if (view.Modified())
            view.SetModified(true); // giving it up leads back to a state that is in no file
        // The unfinished figure meets a save, a save into its own file, a change or nothing. Each
        // of them has to cope with it.
        const int next = Below(4);
        // A single click doesn't make a figure yet.
        const bool hasPicture = clicks > 1 || layers > 1 || !IsEmptyBackground(view.GetLayer(0));
        if (next == 0 && hasPicture)
            Save();
        else if (next == 1 && hasPicture)
            SaveBack();
        else if (next == 2)
            Change();
        view.SetMouseInteractLayers({});
        if (next != 2) {
            // Putting the tool away ends the figure. One click leaves no layer behind, and two or
            // more leave one. After a change, the number can't be foretold, as that may add or
            // remove layers itself.
            EXPECT_EQ(view.LayersCount(), layers + (clicks > 1));
        }
    }

    void Type() {
        Tell("type a text");
        const int index = view.LayersAdd(QStringLiteral("Old"), 12, clBlack, QStringLiteral("Arial"),
                                         TFontStyles{}, Below(40), Below(30));
        view.Update();
        // Adding the layer has already modified the document. The flag is cleared so that the
        // check below proves that typing alone sets it.
        view.SetModified(false);
        view.LayersActivateTextEditor(index);
        if (auto* editor = qobject_cast<QTextEdit*>(view.LayersTextEditor()))
            editor->setPlainText("New words");
        QApplication::processEvents(); // the editor reports its changes later
        EXPECT_TRUE(view.Modified()) << "typing is a change";
        view.SetModified(true); // undoing it leads back to a state that is in no file
        // The open editor is cancelled or meets another step, which must take the new words into
        // account.
        switch (Below(5)) {
        case 0:
            return view.LayersCancelEditor(true);
        case 1:
            return Save();
        case 2:
            return SaveBack();
        case 3:
            return GoThroughHistory();
        default:
            return Change();
        }
    }

    // During the next step, a handler does something of its own. The result must be a document like any
    // other.
    void MeetAHandler() {
        static constexpr const char* Events[]{"an image change", "a selected layer", "an undo step",
                                              "progress"};
        const std::pair<const char*, std::function<void()>> deeds[]{
            {"raises", [] { throw std::runtime_error("Handler"); }},
            {"calls off", [&] { view.IO().SetAborting(true); }},
            {"deselects", [&] { view.Deselect(); }},
            {"removes a layer", [&] { view.LayersRemove(AnyLayer()); }},
            {"chooses a layer", [&] { view.SetLayersCurrent(AnyLayer()); }},
            {"adds a layer", [&] { view.LayersAdd(pxsEllipse, AnyBox(), clNavy, 2, clYellow); }},
            {"undoes", [&] { view.Proc().Undo(); }},
            {"turns the picture", [&] { view.Proc().Rotate(90); }},
            {"opens a file", [&] { OpenPicture(view, {Path("originals/grey.png")}); }},
        };
        // The deed is done at the first, second or third call of the event. If there are fewer
        // calls, it isn't done at all.
        const int event = Below(int(std::size(Events))), when = Below(3);
        const auto& [name, deed] = deeds[Below(int(std::size(deeds)))];
        int calls = 0;
        // Takes arguments of any kind, so that one function fits all four events. The deed is
        // captured by its address, because a name from a structured binding can't be captured
        // directly in C++17. The counter rises before the deed runs, so an event that the deed
        // itself causes doesn't start it again.
        const auto hear = [&, deed = &deed](auto&&...) {
            if (calls++ == when)
                (*deed)();
        };
        Tell(QStringLiteral("a handler of %1 %2").arg(Events[event], name));
        if (event == 0)
            view.OnImageChange = hear;
        else if (event == 1)
            view.OnLayerSelectionChange = hear;
        else if (event == 2)
            view.SetOnSaveUndo(hear);
        else
            view.SetOnProgress(hear);
        const QString source = Sources[Below(int(Sources.size()))];
        // Messages up to here come from steps without a handler, and there should have been none.
        // This also empties the list for what follows.
        EXPECT_EQ(fComplaints(), QStringList());
        // While this is set, Do accepts refusals and doesn't test undo, and DragAround doesn't
        // test giving up, since the handler may do something in between.
        fMeetsHandler = true;
        try {
            switch (Below(4)) {
            case 0:
                fStory.last() += ", opening " + source;
                OpenPicture(view, {.FileName = Path("originals/" + source), .AsLayers = Below(2) == 0});
                break;
            case 1:
                fStory.last() += ", loading " + source;
                view.IO().LoadFromFile(Path("originals/" + source), true);
                break;
            case 2:
                fStory.last() += ", undoing and redoing";
                view.Proc().Undo();
                view.Proc().Redo();
                break;
            default:
                Below(2) == 0 ? UseATool() : Change();
            }
        } catch (const std::exception&) {
            fStory.last() += ", refused";
        }
        fComplaints(); // the user may have been told what a handler has refused
        fMeetsHandler = false;
        // The handlers refer to variables of this function, so they must be gone before it
        // returns, and before Open raises events of its own.
        view.OnImageChange = {};
        view.OnLayerSelectionChange = {};
        view.SetOnSaveUndo({});
        view.SetOnProgress({});
        ExpectTheWindowShowsTheDocument();
        const bool isEmpty = view.LayersCount() == 1 && IsEmptyBackground(view.GetLayer(0));
        // If the view claims to be unmodified, its file must hold the same picture, or the user
        // would lose work without a question. An empty document and a converted one are left out,
        // as they differ from their files by design of the walk.
        if (!view.Modified() && !isEmpty && !fIsConverted) {
            TPixolanView fresh;
            SetUpView(fresh);
            const QString name = view.IO().Params().Filename;
            ASSERT_TRUE(OpenPicture(fresh, {.FileName = name, .AsLayers = view.LayersCount() > 1}));
            const QString type = name.section('.', -1);
            // Files with several pages are left out, because the name alone doesn't tell which
            // page was shown.
            EXPECT_TRUE(HasPages(name) || DifferenceFromWindow(Shown(fresh), type) < Tolerance())
                << "it counts as saved, and the file holds another picture";
        }
        // After a handler, fFirst may no longer fit the history. A newly opened file gives the
        // next steps a known start.
        Open();
    }

    void GoThroughHistory() {
        Tell("undo everything, redo everything");
        const std::string now = Stack(view, true);
        const QImage shown = Shown(view);
        while (view.Proc().CanUndo())
            view.Proc().Undo();
        // The content must be that which Open noted. The selection isn't compared, since choosing
        // a layer isn't necessarily a step.
        EXPECT_EQ(Stack(view, false), fFirst);
        while (view.Proc().CanRedo())
            view.Proc().Redo();
        EXPECT_EQ(Stack(view, true), now);
        // There are several ways to round samples of 16 bits.
        EXPECT_LE(Difference(Shown(view), shown).Most, 1);
    }

    void Step() {
        // Numbers from 12 to 19 lead to Change, so 8 of 20 steps are plain changes. This keeps the
        // history long enough for the rarer steps to be worth testing.
        switch (Below(20)) {
        case 0:
            return Open();
        case 1:
            return OpenBroken();
        case 2:
            return Save();
        case 3:
            return Below(3) == 0 ? Draw() : Type();
        case 4:
            return GoThroughHistory();
        case 5:
            return SaveBack();
        case 6:
            return Below(3) == 0 ? WriteNotes() : SaveBack();
        case 8:
            return SaveAmidHistory();
        case 9:
            return MeetAHandler();
        case 10:
        case 11:
            return UseATool();
        case 7:
            Tell("choose a layer");
            return void(view.SetLayersCurrentEx(AnyLayer(), true, Below(2) == 0, true));
        default:
            return Change();
        }
    }

    QString fFolder;
    // Must be seeded before the first draw, and nothing else may supply random numbers, or a seed
    // would no longer repeat its walk.
    std::mt19937 random;
    std::function<QStringList()> fComplaints;
    TPixolanView view;
    // Works on the view, so it is declared after it: the view is built first and destroyed last.
    THand hand{view};
    // fSaved holds names without the folder, as Open and Path expect them.
    QStringList fStory, fSaved;
    // The content right after opening or converting, without the selection, as text from Stack.
    std::string fFirst;
    // fIsResampled loosens the comparison of pictures until the next file is opened. fIsConverted
    // says that the view differs from its file though it counts as unmodified. fMeetsHandler is
    // set only during the step that a handler disturbs.
    bool fIsResampled = false, fIsConverted = false, fMeetsHandler = false;
};

}

class Walk : public TCommandTest {};

TEST_F(Walk, KeepsEveryPromise) {
    PXGlobalSettings().SetAutoSetBitDepth(true);
    PXGlobalSettings().SetUseCMYKProfile(false); // other programs don't know the profile of a press
    MakeSources(folder.path());
    // A single number such as "7" gives a list of one, so first and last are equal. Without the
    // variable, seeds 1 to 4 are walked.
    const QStringList range = qEnvironmentVariable("PIXOLAN_WALK", "1-4").split('-');
    const unsigned first = range.first().toUInt(), last = range.last().toUInt();
    // Stops at the first seed that fails, whose number and steps are in the message.
    for (unsigned seed = first; seed <= last && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        // Each seed gets a new view and an empty list of saved files, while the folder with the
        // sources is shared. The steps are printed as they happen only if a single seed was asked
        // for.
        TWalk(folder.path(), seed, [this] { return Complaints(); }).Run(40, first == last);
    }
}
