// Acts like a user at random in a folder of all kinds of files, with a viewer beside it: views, edits, saves,
// renames, moves and deletes. After each step, the promises of a browser are checked: no unsaved work is
// lost, no file changes without being saved, and a thumbnail shows what opens.
//
//   PIXOLAN_FOLDER_WALK=7        walks with that seed, and tells each step
//   PIXOLAN_FOLDER_WALK=100-999  walks with all of these
#include <random>

#include <QCryptographicHash>
#include <QDirIterator>
#include <QMessageBox>
#include <QPushButton>

#include "actions/command_fixture.h"
#include "actions/pxxActionsMulti.h"
#include "io/editing/way_back.h"
#include "multiview/pxxFolderMView.h"
#include "support/pictures.h"
#include "support/read_file.h"
#include "support/test_data.h"
#include "viewer/services/picture_files.h"

using namespace pixolan;

namespace {

// Fills the folder with one of each kind: alpha, 16-bit colour, a palette, layers, pages, frames,
// and files that are no whole picture. The two cut-off files have names that start with "damaged",
// and Rename keeps that start because TurnInGrid leaves out files by it.
void MakeFolder(const QString& folder) {
    Shell(folder, R"(
        mkdir -p album/inner
        convert -size 120x80 -seed 1 plasma: -blur 2 -depth 8 photo.jpg
        convert -size 90x70 xc:none -fill red -draw 'circle 40,35 40,9' clear.png
        convert -size 60x40 gradient:red-blue -depth 16 album/deep.tif
        convert -size 80x60 gradient:yellow-green -colors 20 palette.gif
        convert -size 20x20 xc:teal album/small.bmp
        convert -size 100x50 gradient:navy-white -define webp:lossless=true web.webp
        convert -size 60x40 xc:white \( -size 60x40 xc:red \) \( -size 20x20 xc:blue -repage +9+9 \) album/stickers.psd
        convert -size 50x40 xc:red -size 40x50 gradient:blue-white -size 30x30 xc:lime pages.tif
        convert -size 40x40 gradient:red-yellow \( -size 12x12 xc:blue -repage +5+5 \) \
            \( -size 12x12 xc:green -repage +20+20 \) -set delay 10 moving.gif
        convert -size 70x90 gradient:black-orange whole.tga
        head -c 9000 whole.tga > damaged.tga
        head -c 3000 photo.jpg > damaged.jpg
        rm whole.tga
        echo 'no picture' > text.png
        echo '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><rect width="90" height="60"
            fill="#fffbe0"/><circle cx="40" cy="30" r="20" fill="#208060"/></svg>' > drawing.svg)");
    // The part after the first slash becomes the name, so "pdf/sample.pdf" is copied to sample.pdf
    // at the top of the folder.
    for (const char* name : {"pdf/sample.pdf", "archives/album.zip", "video/mpeg4.avi"})
        QFile::copy(TestData(name), folder + '/' + QString(name).section('/', 1));
}

// Makes Choose public, because TBrowser answers file dialogs with it without being a test fixture
// itself.
struct THand : TCommandTest {
    using TCommandTest::Choose;
};

// Keeps a model beside the real grid and viewer: hashes of the files, and pictures of the unsaved
// work in both. Each step acts on the real thing and corrects the model for what it was meant to
// change, and ExpectNothingLost then compares the two. A step that changes a file without
// correcting the model fails the walk.
class TBrowser {
public:
    // Below already draws from random in the initializer list. That works because members are
    // initialized in the order of their declaration, and random comes before fIsAsync. Adding,
    // removing or reordering draws gives every seed another walk.
    TBrowser(const QString& folder, unsigned seed) : fRoot(folder), random(seed), fIsAsync(Below(3) == 0) {
        viewer.resize(200, 150);
        // The fresh viewers used for comparison get the same white background, so clear pixels
        // look alike in both.
        viewer.SetBackground(clWhite);
        viewer.Proc().SetAutoUndo(true);
        viewer.Proc().SetUndoLimit(100);
        viewer.IO().AsyncMode = fIsAsync;
        view.SetThumbWidth(60);
        view.SetThumbHeight(60);
        view.resize(260, 400);
        view.SetStoreType(TPXStoreType(Below(3)));
        view.SetFileTypes(pxfAllFiles);
        view.SetAutoRefresh(Below(2) == 0);
        view.SetEnableMultiSelect(Below(2) == 0);
        viewer.SetAsyncLoading(Below(3) == 0);
        view.SetAttachedPixolanView(&viewer);
        // Set before the folder is shown, so that no selection goes by without the question.
        view.OnImageSelect = [this](TPXCustomMView&, int) { AskWhetherToSave(); };
        view.show();
        view.SetFolder(folder);
        // Taken after the folder is shown, so that anything written by showing it belongs to the
        // starting state.
        fFiles = Files();
    }

    // Ends at the first failure, so the last step of the story is the one that failed. This also
    // covers a failed ASSERT, which only leaves the method it stands in.
    void Run(int steps, bool tells) {
        for (int i = 0; i < steps && !testing::Test::HasFailure(); ++i) {
            // Cleared before time passes, not after: an event handled there may lead to a save,
            // and the name of that file must still count in this step.
            fMayChange.clear();
            LetTimePass();
            Step();
            // Printed after the step, because answers to the save question are added to its text.
            // Flushed so that the finished steps can be read even if a later one crashes.
            if (tells)
                printf("%3d  %s\n", i, qPrintable(fStory.last())), fflush(stdout);
            ExpectNothingLost();
        }
        if (testing::Test::HasFailure())
            ADD_FAILURE() << "The steps:\n  " << qPrintable(fStory.join("\n  "));
    }

private:
    // Gives 0 to limit - 1, and 0 for an empty range, where the modulo would otherwise divide by
    // zero. The standard distributions may differ between libraries, but this gives the same
    // numbers for a seed everywhere.
    int Below(int limit) { return int(random() % unsigned(std::max(limit, 1))); }
    // A step must call this before it acts: AskWhetherToSave appends the user's answer to the last
    // entry, which has to be that of the present step.
    void Tell(const QString& step) { fStory << step; }
    QString Local(const QString& path) const { return path.mid(fRoot.size() + 1); }
    QString Opened() { return viewer.IO().Params().Filename; }

    // Hidden files are included, so that leftovers of a save are noticed too. The map sorts by
    // name, so a random index into its keys means the same file in each run of a seed, whatever
    // order the disk lists them in.
    QMap<QString, QByteArray> Files() const {
        QMap<QString, QByteArray> files;
        for (QDirIterator each(fRoot, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
             each.hasNext();) {
            const QString name = each.next();
            files[name] = QCryptographicHash::hash(ReadFile(name), QCryptographicHash::Md5);
        }
        return files;
    }

    static QImage Shown(TPixolanView& shown) {
        TPXBitmap drawn;
        shown.LayersDrawTo(drawn, true);
        return ToImage(drawn);
    }
    // Brings any bitmap to the same plain format, so that two pictures can be compared with ==.
    // The deep copy at the end keeps the pixels when the local bitmap goes, even if the conversion
    // had nothing to convert.
    static QImage ToImage(const TPXBitmap& bitmap) {
        TPXBitmap picture;
        picture.AssignEx(bitmap, false);
        picture.SetPixelFormat(px24RGB);
        picture.RemoveAlphaChannel(true);
        TBitmap result;
        picture.AssignTo(result);
        return result.AsImage().convertToFormat(QImage::Format_RGB32).copy();
    }

    // Timers, threads and messages go on while a message box is open.
    static void LetTimePass() {
        // The pauses between the rounds let other threads finish something that the next round can
        // deliver.
        for (int i = 0; i < 5; ++i, QThread::msleep(1))
            QCoreApplication::processEvents();
    }

    // Called when another picture is chosen in the grid. Saving and discarding end the unsaved
    // work; the three other answers leave fWork as it is, so ExpectNothingLost demands that the
    // viewer still shows it. They also set fIsCancelled, or ExpectOpened would wait for a picture
    // that must not open.
    void AskWhetherToSave() {
        const QString name = Opened();
        const QImage shown = Shown(viewer);
        // Stands for the time a message box is open. A picture that finishes loading now must not
        // replace the one being asked about.
        LetTimePass();
        EXPECT_EQ(Opened(), name) << "the viewer stays while a handler asks";
        EXPECT_TRUE(Shown(viewer) == shown);
        if (!viewer.Modified())
            return;
        const int answer = Below(5);
        if (answer == 0) {
            fStory.last() += ", save first";
            Save();
            // Save may leave the viewer modified, and fWork filled again, if it wrote only a
            // merged copy of layers. The user goes on to another picture all the same, so both are
            // cleared here.
            viewer.SetModified(false);
            fWork = {};
        } else if (answer == 1) {
            fStory.last() += ", discard";
            viewer.SetModified(false);
            fWork = {};
        } else if (answer == 2) {
            fStory.last() += ", save first, which fails";
            // The folder "gone" does not exist, so the save must fail. In async mode the call may
            // return before that is known, so its result is not checked then.
            EXPECT_TRUE(!SavePicture(viewer, fRoot + "/gone/a.png") || fIsAsync);
            fIsCancelled = true;
        } else if (answer == 3) {
            fStory.last() += ", save first, cancel that";
            TPixolanViewPromptToSave command(&viewer);
            EXPECT_TRUE(command.BindTo(&viewer));
            // The empty name cancels the file dialog, and the result 1 tells that the command
            // asked exactly once.
            EXPECT_EQ(THand::Choose(command, {}), 1);
            fIsCancelled = true;
        } else {
            fStory.last() += ", cancel";
            fIsCancelled = true;
            // Puts the selection back from inside the handler, on the picture that the viewer
            // still holds.
            view.SetSelectedImage(view.FilenameToIndex(name));
        }
    }

    // Checks that all files are as before, except those that this step was to change.
    void ExpectNothingLost() {
        QMap<QString, QByteArray> now = Files();
        // Files that the step was meant to write are taken out of both maps, so their contents are
        // not compared.
        for (const QString& name : fMayChange) {
            now.remove(name);
            fFiles.remove(name);
        }
        QStringList differing;
        // A name missing from one map gives an empty value there, which no hash equals. So new,
        // vanished and altered files all show up. A name in both maps comes twice, hence the check
        // for duplicates.
        for (const QString& name : QStringList(now.keys() + fFiles.keys()))
            if (now.value(name) != fFiles.value(name) && !differing.contains(Local(name)))
                differing << Local(name);
        EXPECT_EQ(differing.join(' ').toStdString(), "") << "files that nobody has saved";
        // The new starting point for the next step, which now includes the files that were meant
        // to change.
        fFiles = Files();

        ExpectGridWork();
        if (!fWork.isNull()) {
            EXPECT_TRUE(viewer.Modified());
            EXPECT_TRUE(Shown(viewer) == fWork) << "unsaved work in the viewer";
            EXPECT_EQ(Opened(), fWorkName);
        }
        // Done only now and then, as it opens every picture in the grid once more.
        if (Below(3) == 0)
            ExpectThumbnailsShowWhatOpens();
    }

    // Blurs a picture to 16 cells, so that a thumbnail and a full picture can be compared despite
    // their sizes. In one of 120x80, each cell stands for about 30x20 pixels. The mean difference
    // allowed by the callers leaves room for scaling and for JPEG losses.
    static QImage FromAfar(const QImage& picture) {
        return picture.scaled(4, 4, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    }

    void ExpectThumbnailsShowWhatOpens() {
        view.RefreshFileList(); // other programs may have changed files
        ASSERT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
        for (int idx = 0; idx < view.ImageCount(); ++idx) {
            const QString name = view.ImageFileName(idx);
            // An edited entry shows its unsaved change, not what is in the file, so it cannot be
            // compared with the file.
            if (view.GetImageType(idx) != pxftSupportedImage || view.IsEdited(idx) || name.endsWith("avi"))
                continue;
            TPixolanView fresh;
            fresh.SetBackground(clWhite);
            // Passed over only if opening fails and leaves no picture either. A damaged file of
            // which a part was read is still compared by that part.
            if (!OpenPicture(fresh, {name}) && fresh.PXBitmap()->Width() < 2)
                continue;
            const TPXBitmap* thumbnail = view.GetTPXBitmap(idx, false);
            ASSERT_TRUE(thumbnail) << qPrintable(name);
            EXPECT_LT(Difference(FromAfar(ToImage(*thumbnail)), FromAfar(Shown(fresh))).Mean, 12)
                << qPrintable(name);
            view.ReleaseBitmap(idx);
        }
    }

    // ---- Steps ----

    int AnyEntry() { return Below(view.ImageCount()); }

    void Select() {
        // The plain click is listed twice, so it comes in half of the cases.
        constexpr std::pair<const char*, Qt::KeyboardModifier> ways[] = {{"", Qt::NoModifier},
                                                                         {"", Qt::NoModifier},
                                                                         {" with Ctrl", Qt::ControlModifier},
                                                                         {" with Shift", Qt::ShiftModifier}};
        const auto [how, held] = ways[Below(4)];
        const int idx = AnyEntry();
        const QString name = view.ImageFileName(idx);
        Tell("select " + Local(name) + how);
        // Reset before the click, because the click can run the handler that sets it.
        fIsCancelled = false;
        const bool wasSelected = view.IsSelected(idx); // its picture may have been saved under another name
        // The click needs a place inside the visible part of the grid.
        view.ScrollIntoView(idx);
        const QPoint place = view.ImageRect(idx).ToQt().center();
        hand::Click(view, place, Qt::LeftButton, held);
        if (!wasSelected)
            ExpectOpened(name);
    }

    void SelectByKey() {
        const int before = view.SelectedImage();
        Tell("select by a key");
        fIsCancelled = false;
        constexpr Qt::Key keys[] = {Qt::Key_Left, Qt::Key_Right, Qt::Key_Up, Qt::Key_Down, Qt::Key_End};
        hand::Key(view, QEvent::KeyPress, keys[Below(5)]);
        // At the edge of the grid a key may move nothing, and an answer of "cancel" may put the
        // selection back. No picture is due to open then.
        if (view.SelectedImage() != before)
            ExpectOpened(view.ImageFileName(view.SelectedImage()));
    }

    // Sometimes only the viewer finds out that a file is no picture.
    void ExpectOpened(const QString& name) {
        // Loading may take place in the background, so this waits for one of three ends: the user
        // cancelled, the picture is open, or the grid no longer counts the file as a picture.
        EXPECT_TRUE(WaitUntil([&] {
            return fIsCancelled || Opened() == name ||
                   view.GetImageType(view.FilenameToIndex(name)) != pxftSupportedImage;
        })) << qPrintable(Opened());
    }

    // The change stays in the grid until it is saved, or another folder is shown.
    void EditInGrid() {
        const int idx = view.SelectedImage();
        const QString name = view.ImageFileName(idx);
        Tell("negative in the grid " + Local(name));
        if (view.GetImageType(idx) != pxftSupportedImage || name.endsWith("avi"))
            return;
        view.Proc().Negative();
        // Remembered only if the grid took the change, as ExpectGridWork insists that each
        // remembered entry is still edited.
        if (view.IsEdited(idx))
            fGridWork[name] = InGrid(idx);
    }

    QImage InGrid(int idx) {
        TPXBitmap picture;
        view.CopyToPXBitmap(idx, picture);
        return ToImage(picture);
    }

    void ExpectGridWork() {
        // Stores the present folder and compares the previous one with it in one go. After a
        // change of folder, the edits in the grid are no longer expected to exist.
        if (std::exchange(fGridFolder, view.Folder()) != view.Folder())
            fGridWork.clear();
        // A file written in this step shows its new contents, so an older edit of it is not
        // expected to remain.
        for (const QString& name : fMayChange)
            fGridWork.remove(name);
        for (auto each = fGridWork.cbegin(); each != fGridWork.cend(); ++each) {
            const int idx = view.FilenameToIndex(each.key());
            ASSERT_TRUE(view.IsEdited(idx)) << qPrintable(each.key());
            EXPECT_TRUE(InGrid(idx) == each.value()) << qPrintable(each.key());
        }
    }

    void Edit() {
        if (Opened().isEmpty())
            return Select();
        TPixolanProc& proc = viewer.Proc();
        const std::pair<const char*, std::function<void()>> changes[] = {
            {"negative", [&] { proc.Negative(); }},
            {"turn", [&] { proc.Rotate(90); }},
            {"mirror", [&] { proc.Flip(fdHorizontal); }},
            {"draw",
             [&] {
                 viewer.LayersAdd(pxsEllipse, TRect{5, 5, 25, 25}, clNavy, 2, clLime);
             }},
            {"undo", [&] { proc.Undo(); }},
            {"redo", [&] { proc.Redo(); }}};
        const auto& [name, change] = changes[Below(int(std::size(changes)))];
        Tell(QStringLiteral("in the viewer: ") + name + " " + Local(Opened()));
        // Lets each change start from the bottom layer, whichever one was current after an earlier
        // drawing.
        viewer.SetLayersCurrent(0);
        change();
        viewer.Update();
        Remember();
    }

    // Undo can lead back to the saved state. The viewer is then unmodified, and the null image
    // says that there is nothing to lose.
    void Remember() {
        fWork = viewer.Modified() ? Shown(viewer) : QImage();
        fWorkName = Opened();
    }

    void Save() {
        // The story grows by one entry a step, so its size gives a new name each time, such as
        // saved12.png in the twelfth step.
        const QString name = Opened(), other = fRoot + QStringLiteral("/saved%1.png").arg(fStory.size());
        const QImage shown = Shown(viewer);
        TPixolanViewSave command(&viewer);
        EXPECT_TRUE(command.BindTo(&viewer));
        // The other name is used only if the command asks for one. A result of 0 means that it did
        // not ask, so the file must have been written in its old place.
        const int asked = THand::Choose(command, other);
        fStory.last() += asked ? ", to another name" : ", there";
        ExpectSaved(shown, name, asked ? other : name);
    }

    // Saves the picture under another name, which may replace the file of another entry.
    void SaveAs() {
        const QString name = Opened(), other = fFiles.keys()[Below(int(fFiles.size()))];
        // The target may be any PNG or JPEG in the tree, even the picture's own file or one that
        // holds no picture. With other targets, or nothing open, the step becomes an edit.
        if (name.isEmpty() || !(other.endsWith("png") || other.endsWith("jpg")))
            return Edit();
        Tell("save " + Local(name) + " as " + Local(other));
        const QImage shown = Shown(viewer);
        EXPECT_TRUE(SavePicture(viewer, other));
        ExpectSaved(shown, name, other);
    }

    void ExpectSaved(const QImage& shown, const QString& name, const QString& saved) {
        // A picture that is merged from layers is a copy that holds less than they do. Changes that the user
        // has given up, to choose another picture, stay given up.
        const bool isCopy = !fWork.isNull() && saved != name && HoldsLayers(name) && viewer.LayersCount() > 1;
        // A save may run in a thread, so the file is read only after all threads have ended. The
        // viewer must then be unmodified, except after a merged copy, where the layers remain
        // unsaved.
        EXPECT_TRUE(
            WaitUntil([&] { return viewer.IO().ThreadsCount() == 0 && viewer.Modified() == isCopy; }));
        fMayChange << saved;
        EXPECT_TRUE(QFile::exists(saved));
        TPixolanView fresh;
        fresh.SetBackground(clWhite);
        EXPECT_TRUE(OpenPicture(fresh, {saved}));
        EXPECT_LT(Difference(FromAfar(Shown(fresh)), FromAfar(shown)).Mean, 12) << qPrintable(saved);
        // After a merged copy this keeps the layers as unsaved work, and otherwise it clears
        // fWork.
        Remember();
    }

    // Updates all names after a file or folder was moved or renamed.
    void Moved(const QString& from, const QString& to) {
        // Follows the entry itself and all that lies in it. If album becomes n7.album, then
        // album/deep.tif becomes n7.album/deep.tif. The slash in the test keeps a neighbour such
        // as album2 out.
        const auto follow = [&](const QString& name) {
            return name == from || name.startsWith(from + '/') ? to + name.mid(from.size()) : name;
        };
        QMap<QString, QByteArray> files;
        for (auto each = fFiles.cbegin(); each != fFiles.cend(); ++each)
            files[follow(each.key())] = each.value();
        fFiles = files;
        fWorkName = follow(fWorkName);
        // Loops over a copy of the keys, as the map changes meanwhile. The right side of an
        // assignment is evaluated first, so the entry is taken out before the new one is made, and
        // a name that stays the same keeps its picture.
        for (const QString& name : fGridWork.keys())
            fGridWork[follow(name)] = fGridWork.take(name);
    }

    void Rename() {
        const int idx = AnyEntry();
        // The new name keeps the last part after a dot: photo.jpg may become n7.jpg. A folder
        // without a dot keeps its whole name as that part, so album may become n7.album.
        const QString path = view.ImageFileName(idx), name = path.section('/', -1),
                      wanted = QStringLiteral("%1%2.")
                                   .arg(name.startsWith("damaged") ? "damaged" : "n")
                                   .arg(Below(50)) +
                               name.section('.', -1);
        Tell("rename " + Local(path) + " to " + wanted);
        if (QFile::exists(path.section('/', 0, -2) + '/' + wanted))
            return;
        ASSERT_TRUE(view.RenameFile(idx, wanted));
        Moved(path, path.section('/', 0, -2) + '/' + wanted);
    }

    QString AnyFolder() {
        QStringList folders{fRoot};
        for (QDirIterator each(fRoot, QDir::Dirs | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
             each.hasNext();)
            folders << each.next();
        return folders[Below(int(folders.size()))];
    }

    void Bring() {
        if (view.SelectedImage() < 0)
            return Select();
        const QStringList names = view.SelectedFilenames();
        const QString target = AnyFolder();
        const bool cuts = Below(3) > 0, pastes = Below(2) == 0;
        Tell(QStringLiteral("%1%2 %3 to %4")
                 .arg(cuts ? "move " : "copy ", pastes ? " by clipboard" : "", Local(names.join(' ')),
                      Local(target)));
        // Leaves out what cannot work: a folder brought into itself or into one of its own
        // subfolders, as album into album/inner, and a target that already has an entry of that
        // name. The latter also covers the folder that the files are in now.
        for (const QString& name : names)
            if (target == name || target.startsWith(name + '/') ||
                QFile::exists(target + '/' + name.section('/', -1)))
                return;
        if (pastes) {
            // Pasting goes to the folder that is shown, so the target is opened between the cut or
            // copy and the paste.
            cuts ? view.CutSelectedFilesToClipboard() : view.CopySelectedFilesToClipboard();
            view.SetFolder(target);
            ASSERT_TRUE(view.PasteFilesFromClipboard());
        } else {
            ASSERT_TRUE(cuts ? view.MoveSelectedFilesToFolder(target)
                             : view.CopySelectedFilesToFolder(target));
        }
        for (const QString& name : names) {
            const QString moved = target + '/' + name.section('/', -1);
            if (cuts)
                Moved(name, moved);
            else
                for (const QString& file : fFiles.keys())
                    if (file == name || file.startsWith(name + '/'))
                        fFiles[moved + file.mid(name.size())] = fFiles[file];
        }
    }

    void Delete() {
        const QStringList names = view.SelectedFilenames();
        Tell("delete " + Local(names.join(' ')));
        // Deletes single files only, and only while the model has at least 12, so that the walk
        // does not run out of files.
        if (names.size() != 1 || QFileInfo(names[0]).isDir() || fFiles.size() < 12)
            return;
        // Must exist before the call, which does not return until the message box is answered.
        const hand::TInDialog<QMessageBox> user(
            [](QMessageBox& box) { box.button(QMessageBox::Yes)->click(); });
        EXPECT_TRUE(view.DeleteSelectedFilesFromFolder());
        EXPECT_EQ(user.Count, 1);
        // Taken out of the model rather than added to fMayChange: if the file were still there, it
        // would count as a difference. Unsaved work in the viewer is not cleared, so it has to
        // outlive its file.
        fFiles.remove(names[0]);
        fGridWork.remove(names[0]);
    }

    void Browse() {
        const int idx = AnyEntry();
        if (Below(2) == 0 && view.GetImageType(idx) == pxftFolder) {
            Tell("open " + Local(view.ImageFileName(idx)));
            view.SetFolder(view.ImageFileName(idx));
        } else if (view.Folder().size() > fRoot.size() + 1) {
            Tell("go up");
            view.OpenParentFolder();
        } else {
            Tell("sort");
            // The 1 is added so that pxsbImageSize itself can be drawn too.
            view.Sort(TPXPixolanMViewSortBy(Below(pxsbImageSize + 1)), Below(2) == 0);
        }
    }

    // Writes behind the back of grid and viewer. The file may change, but fWork stays as it is:
    // the viewer must not drop unsaved work because its file is now another.
    void Meddle() {
        const QString file = fFiles.keys()[Below(int(fFiles.size()))];
        Tell("another program writes " + Local(file));
        if (!file.endsWith("png") && !file.endsWith("jpg") && !file.endsWith("gif"))
            return;
        Shell(fRoot, QStringLiteral("convert -size %1x50 xc:'rgb(%2,90,40)' '%3'")
                         .arg(20 + Below(90))
                         .arg(Below(256))
                         .arg(file));
        fMayChange << file;
    }

    // Turns a picture in the grid, which saves it at once.
    void TurnInGrid() {
        const int idx = view.SelectedImage();
        const QString name = view.ImageFileName(idx);
        Tell("turn in the grid " + Local(name));
        TPixolanMViewRotateRight command(&view, true);
        if (!command.BindTo(&view) || !command.CanAutoSaveChanges(&view) || name.contains("damaged") ||
            view.GetImageType(idx) != pxftSupportedImage)
            return;
        // Only an unmodified viewer that shows this file has to follow the turn. Unsaved work must
        // stay, which ExpectNothingLost checks.
        const bool follows = Opened() == name && !viewer.Modified();
        TPXBitmap before;
        EXPECT_TRUE(before.Read(name));
        // The command may refuse a file that has finer colours or has been replaced.
        const bool mayRefuse = view.IsEdited(idx);
        bool refuses = false;
        command.OnAutoSaveError = [&](TPixolanMView&, const QString&, const QString& text) {
            // A refusal is accepted only for an entry with unsaved changes in the grid. For any
            // other it fails the test, with the text of the error.
            EXPECT_TRUE(mayRefuse) << qPrintable(text);
            refuses = true;
        };
        command.Execute();
        if (refuses)
            return;
        fMayChange << name;
        TPXBitmap turned;
        EXPECT_TRUE(turned.Read(name));
        // A quarter turn swaps the sides: 120x80 in the file becomes 80x120.
        EXPECT_TRUE(turned.IsSize(before.Height(), before.Width()));
        if (follows) {
            EXPECT_TRUE(WaitUntil([&] { return viewer.PXBitmap()->Width() == before.Height(); }));
        }
    }

    void Step() {
        // With few entries, or in a folder that is not a real one, most steps have little to act
        // on, so the walk moves on.
        if (view.ImageCount() < 3 || !view.HasRealFolder())
            return Browse();
        // The cases are weights: of 19 draws, 4 select, 3 edit and 2 move or copy. The default
        // takes the single number left, 18.
        switch (Below(19)) {
        case 0:
        case 1:
        case 2:
        case 3:
            return Select();
        case 4:
        case 5:
        case 6:
            return Edit();
        case 7:
            if (fWork.isNull())
                return Edit();
            Tell("save " + Local(Opened()));
            return Save();
        case 8:
            return Rename();
        case 9:
        case 10:
            return Bring();
        case 11:
            return Delete();
        case 12:
            return Browse();
        case 13:
            return Meddle();
        case 14:
            return TurnInGrid();
        case 15:
            return SaveAs();
        case 16:
            return SelectByKey();
        case 17:
            return EditInGrid();
        default:
            Tell("wait");
            return LetTimePass();
        }
    }

    QString fRoot;
    // Must stay above fIsAsync, whose initial value is drawn from it.
    std::mt19937 random;
    bool fIsAsync;
    TPixolanView viewer;
    // Declared after the viewer, so it is destroyed first and its attached viewer exists as long
    // as it does.
    TPixolanFolderMView view;
    // fStory has an entry for each step of the whole walk, while fMayChange holds only the files
    // that the present step may write.
    QStringList fStory, fMayChange;
    QMap<QString, QByteArray> fFiles;
    QImage fWork; // unsaved work in the viewer
    QString fWorkName;
    // Set by the handler if the viewer is to keep its picture, and reset by the steps that select.
    bool fIsCancelled = false;
    QMap<QString, QImage> fGridWork; // unsaved work in the grid
    QString fGridFolder;
};

}

class FolderWalk : public TCommandTest {};

TEST_F(FolderWalk, LosesNothing) {
    const QByteArray data = qgetenv("XDG_DATA_HOME");
    qputenv("XDG_DATA_HOME", QFile::encodeName(folder.filePath("share"))); // for the wastebasket
    // A single number is both first and last, so 7 walks once and tells its steps. Without the
    // variable, the seeds 1 to 4 are walked in silence.
    const QStringList range = qEnvironmentVariable("PIXOLAN_FOLDER_WALK", "1-4").split('-');
    const unsigned first = range.first().toUInt(), last = range.last().toUInt();
    for (unsigned seed = first; seed <= last && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        const QTemporaryDir own;
        MakeFolder(own.path());
        // The browser is a temporary that ends with this statement, so grid and viewer are gone
        // before the folder is deleted.
        TBrowser(own.path(), seed).Run(60, first == last);
    }
    // If the variable was not set before, it is now empty, which programs that follow the XDG
    // rules treat as not set.
    qputenv("XDG_DATA_HOME", data);
}
