// The folder, and how it and the picture follow each other.
#include <QApplication>
#include <QDir>
#include <QDockWidget>
#include <QLabel>
#include <QMenu>
#include <QProgressDialog>
#include <QStatusBar>
#include <QThread>
#include <QToolBar>
#include <QToolButton>

#include "actions/menus/button_icons.h"
#include "actions/pxxActions.h"
#include "actions/pxxActionsFolder.h"
#include "actions/pxxActionsMulti.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/desktop/file_names.h"
#include "io/archives/archive_paths.h"
#include "io/picture/picture_facts.h"
#include "platform/desktop/message_box.h"
#include "viewer/services/picture_files.h"
#include "workbench/editor_window.h"

namespace pixolan {

// Drawings of buttons, by cmake/button_images.cmake.
constexpr int OpenIcon = 2017, SortIcon = 2086, RefreshIcon = 2094, ParentFolderIcon = 2095;

void TEditorWindow::AddFolder() {
    auto* toolbar = new QToolBar;
    const auto add = [&](QAction* action, int icon) {
        action->setIcon(ButtonIcon(ImageIndexOf(icon), *toolbar, toolbar->iconSize().width(), 0));
        toolbar->addAction(action);
    };
    auto* choose = new QAction("Choose Folder...", this);
    connect(choose, &QAction::triggered, [this] {
        if (QString folder = fFolder.Folder(); BrowseForFolder({}, folder))
            fFolder.SetFolder(folder);
    });
    add(choose, OpenIcon);
    add(new TPXFolderMViewOpenParentFolder(this), ParentFolderIcon);
    add(new TPXFolderMViewRefreshFileList(this), RefreshIcon);
    // The folder's own menu has them, too, but a full folder leaves no room to click beside its pictures.
    auto* orders = new QMenu(this);
    for (TPXAction* order : std::initializer_list<TPXAction*>{
             new TPixolanMViewSortByFilename(this), new TPixolanMViewSortByCreateDate(this),
             new TPixolanMViewSortByEditDate(this), new TPixolanMViewSortByFileType(this),
             new TPixolanMViewSortByFileSize(this), new TPixolanMViewSortByImageSize(this)}) {
        order->BindTo(&fFolder);
        orders->addAction(order);
    }
    auto* sort = new QAction("Sort", this);
    sort->setMenu(orders);
    add(sort, SortIcon);
    qobject_cast<QToolButton*>(toolbar->widgetForAction(sort))->setPopupMode(QToolButton::InstantPopup);
    auto* deleteFiles = new TPXFolderMViewDeleteSelectedFilesFromFolder(this);
    deleteFiles->setShortcuts({Qt::Key_Delete, deleteFiles->shortcut()});
    // Ctrl+C and Ctrl+V are for the picture, also right after a click here: files have their menu.
    for (TPXAction* command :
         std::initializer_list<TPXAction*>{deleteFiles, new TPixolanMViewSelectAll(this)}) {
        command->BindTo(&fFolder);
        command->RequiresFocus = true; // elsewhere the key means a part of the picture or a text
        fFolder.addAction(command);
    }
    auto* rename = new TPXFolderMViewRenameSelectedFile(this);
    rename->BindTo(&fFolder);
    rename->setShortcut(Qt::Key_F2);
    rename->setShortcutContext(Qt::WidgetShortcut);
    fFolder.addAction(rename);
    fView.addAction(rename);
    auto* enter = new QAction(&fFolder);
    enter->setShortcuts({Qt::Key_Return, Qt::Key_Enter});
    enter->setShortcutContext(Qt::WidgetShortcut);
    connect(enter, &QAction::triggered, [this] {
        if (fFolder.GetImageType(fFolder.SelectedImage()) == pxftFolder)
            fFolder.SetFolder(fFolder.SelectedFilename());
        else if (!fFailedFile.isEmpty())
            TryAgain();
        else
            fView.setFocus();
    });
    fFolder.addAction(enter);
    auto* next = new QAction(&fFolder);
    next->setShortcut(Qt::Key_Space); // as in the picture
    next->setShortcutContext(Qt::WidgetShortcut);
    connect(next, &QAction::triggered, [this] { ChooseNeighbour(1); });
    fFolder.addAction(next);
    QDockWidget* dock = AddDock("Folder", Qt::LeftDockWidgetArea, toolbar, fFolder);
    resizeDocks({dock}, {PanelWidth(width())}, Qt::Horizontal);
    auto* name = new QLabel;
    name->setTextFormat(Qt::PlainText);
    toolbar->addWidget(name);
    name->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    name->setMinimumWidth(1);
    fFolder.SetBorder(false);
    const int side = qRound(110 * devicePixelRatioF()); // in the screen's own pixels
    fFolder.SetModernStyling(true, side, side);
    fFolder.SetFileTypes(pxfAllImagesAndVideos);
    fFolder.SetAutoRefresh(true);
    fFolder.SetStoreType(pxtFastThumb);
    fFolder.AutoAdjustStyle = fFolder.SelectedImageAlwaysVisible = fFolder.AllowDrag = true;
    fFolder.PopupMenus = {pxmvDefault, pxmvSelection};
    fFolder.OnFolderChanged = [=, this, &notice = AddNotice(fFolder)](TPixolanFolderMView& folder) {
        fGap = 0;
        const QDir place(folder.Folder());
        const bool isClosed = folder.HasRealFolder() && place.exists() && !place.isReadable();
        Say(notice, isClosed ? "You may not look into this folder." : QString());
        name->setText(' ' + QDir(folder.Folder()).dirName());
        name->setToolTip("<p>" + folder.Folder().toHtmlEscaped());
        // Where the dialogs for files begin. A card that is the current folder can't be ejected.
        if (!folder.Folder().startsWith("/media/") && !folder.Folder().startsWith("/run/media/"))
            QDir::setCurrent(folder.Folder());
    };
    FollowFolder();
}

void TEditorWindow::FollowFolder() {
    // After the click, which a question would interrupt. Who selects several files means to do something to
    // them, and so does who opens a menu.
    fFolder.OnMouseDown = [this](TMouseButton button, auto&&...) {
        fIsForMenu = button == mbRight;
        if (button == mbLeft && !fFailedFile.isEmpty())
            TryAgain();
    };
    fFolder.OnImageSelect = [this](TPXCustomMView&, int idx) {
        if (fFolder.MultiSelectedImagesCount() <= 1)
            OpenSoon(fFolder.ImageFileName(idx));
    };
    // A link doesn't change with the file that it leads to.
    fView.OnIONotify = [this](auto&&, TPXIOWorkType event) {
        if (event == pxftBeforeSave)
            fSaving.emplace(fView, "Saving the picture");
        if (event != pxftAfterSave)
            return;
        fSaving.reset();
        QMetaObject::invokeMethod(
            &fFolder, [this] { fFolder.RefreshFileList(); }, Qt::QueuedConnection);
    };
    fFolder.OnFileMoved = [this](TPixolanFolderMView&, const QString& oldName, const QString& newName) {
        const bool goesOn = FollowFile(oldName, newName);
        // A hand may slip with a file over a folder.
        const QString folder = ExtractFilePath(newName);
        if (folder.isEmpty() || folder == ExtractFilePath(oldName))
            return;
        const QString news = ExtractFileName(newName) + " has been moved to " + folder;
        statusBar()->showMessage(news);
        if (goesOn)
            fNewsForNext = news;
    };
    // The folder's menu has turned the file, say. What has been worked on stays.
    fFolder.OnImageLoaded = [this](TPXCustomMView&, int idx) {
        const QString file = fFolder.ImageFileName(idx);
        if (file == FileName() && HasChanged(fView.IO().PictureSource.Holder) && !fView.Modified() &&
            !fView.Proc().CanUndo() && !fView.Proc().CanRedo())
            QMetaObject::invokeMethod(
                this, [=, this] { Open(file, fView.IO().Params().ImageIndex()); }, Qt::QueuedConnection);
    };
}

// The library's command is about one picture. Whoever has selected several means all of them.
bool TEditorWindow::TurnSelected(TPixolanMViewTurnAction& turn) {
    const QStringList files = fFolder.SelectedFilenames();
    if (files.size() < 2)
        return false;
    QStringList failures;
    const TPXAutoSaveErrorEvent collect = [&](TPixolanMView&, const QString& file, const QString& reason) {
        failures += ExtractFileName(file) + ": " + reason;
    };
    const TTemporarily collecting(turn.OnAutoSaveError, collect); // not a message for each
    const QString marked = fFolder.SelectedFilename();
    QProgressDialog progress("Turning the pictures", "Cancel", 0, int(files.size()), this);
    progress.setWindowModality(Qt::WindowModal);
    int turned = 0;
    {
        // Or a large one that the window shows would be opened again between them.
        const TTemporarily notYet(fFolder.OnImageLoaded, {});
        for (; turned < files.size() && !progress.wasCanceled(); progress.setValue(++turned)) {
            const TFileStamp before = StampOf(files[turned]);
            fFolder.SetSelectedImage(fFolder.FilenameToIndex(files[turned]));
            turn.Execute();
            if (progress.wasCanceled() && !HasChanged(before))
                break; // in the middle of this one
        }
    }
    if (!progress.wasCanceled())
        fFolder.SetSelectedImage(fFolder.FilenameToIndex(marked)); // the folder scrolls back to it
    std::vector<int> selected; // whoever has called it off can go on with the others
    for (const QString& file : progress.wasCanceled() ? files.mid(turned) : files)
        selected.push_back(fFolder.FilenameToIndex(file));
    fFolder.SetMultiSelectedImagesList(selected);
    if (files.contains(FileName()) && HasChanged(fView.IO().PictureSource.Holder))
        Open(FileName(), fView.IO().Params().ImageIndex());
    if (!failures.isEmpty())
        ShowMessageBox(this, QMessageBox::Warning, "Workbench",
                       "Not all pictures could be turned.\n\n" + failures.join('\n'), QMessageBox::Ok);
    return true;
}

// Folders lie between them.
int TEditorWindow::PictureAfter(int entry, int step) {
    do
        entry += step;
    while (fFolder.GetImageType(entry) == pxftFolder);
    return entry < fFolder.ImageCount() ? std::max(entry, -1) : -1;
}

int TEditorWindow::PictureFor(const TPXAction& seek) {
    if (dynamic_cast<const TPixolanViewSeekFirst*>(&seek))
        return PictureAfter(-1, 1);
    if (dynamic_cast<const TPixolanViewSeekLast*>(&seek))
        return PictureAfter(fFolder.ImageCount(), -1);
    return Neighbour(dynamic_cast<const TPixolanViewSeekNext*>(&seek) ? 1 : -1);
}

// A click beside the pictures leaves none marked.
int TEditorWindow::Neighbour(int step) {
    const int marked = fFolder.SelectedImage(), entry = marked < 0 ? ShownEntry() : marked;
    const int gap = std::min(fGap, fFolder.ImageCount()); // others may have gone with it
    return PictureAfter(entry >= 0 ? entry : step > 0 ? gap - 1 : gap, step);
}

// As a click does.
void TEditorWindow::Choose(int entry) {
    fFolder.SetSelectedImage(entry);
    CallHandler(fFolder.OnImageSelect, fFolder, entry);
}

void TEditorWindow::ChooseNeighbour(int step) {
    if (const int entry = Neighbour(step); entry >= 0)
        Choose(entry);
}

// Through the frames or pages of a file, and on to the next one. An animation that moves has shown them
// already.
void TEditorWindow::Browse(int step) {
    const int frame = fView.IO().Params().ImageIndex() + step;
    if (fView.Playing() || frame < 0 || frame >= fView.IO().Params().ImageCount())
        ChooseNeighbour(step);
    else if (step > 0)
        Run<TPixolanViewSeekNext>();
    else
        Run<TPixolanViewSeekPrior>();
}

// Who has called off the question for a password may choose the file once more, which is selected already.
void TEditorWindow::TryAgain() {
    if (fFailedFile == fFolder.SelectedFilename())
        OpenSoon(fFailedFile);
}

// Whoever goes to and fro while the program is busy chooses a file several times, and is asked once whether
// to save the one before.
void TEditorWindow::OpenSoon(const QString& fileName) {
    fChosenFile = fileName;
    const auto open = [this] {
        if (const QString file = std::exchange(fChosenFile, {}); !file.isEmpty() && !fIsForMenu)
            OpenSelected(file);
    };
    QMetaObject::invokeMethod(this, open, Qt::QueuedConnection);
}

void TEditorWindow::OpenSelected(const QString& fileName) {
    if (fileName != fFolder.SelectedFilename())
        return; // the user has gone on
    // There is no picture to show. One that isn't saved stays until another one takes its place.
    if (fFolder.GetImageType(fFolder.SelectedImage()) == pxftFolder) {
        if (!fView.Modified()) {
            statusBar()->showMessage(std::exchange(fNewsForNext, {}));
            ShowNothing();
        }
        return;
    }
    // A picture that isn't left is marked again.
    if ((fileName != FileName() || ShownEntry() < 0) && !Open(fileName) && fView.Modified())
        fFolder.SetSelectedImage(ShownEntry());
    fMarkedFile = FileName();
}

// Who sorts photographs needn't be asked about each that is in its file, and goes on to the next. So does who
// removes one that can't be opened.
bool TEditorWindow::FollowFile(const QString& oldName, const QString& newName) {
    const bool isShown = oldName == fFailedFile || NameAfterMove(FileName(), oldName, {}) != FileName(),
               isSaved = !fView.Modified();
    FollowMovedFile(fView, oldName, newName);
    if (newName.isEmpty() && oldName == fMarkedFile)
        fMarkedFile.clear(); // it is marked again when it is saved anew
    if (!isShown)
        return false;
    if (isSaved)
        fView.SetModified(false);
    if (ExtractFilePath(oldName) != fFolder.Folder()) // the user has gone on to another folder
        return false;
    const auto goOn = [this] {
        if (fView.Modified()) // a neighbour that is marked now couldn't be chosen
            fFolder.SetSelectedImage(ShownEntry());
        else if (fFolder.SelectedImage() < 0)
            ShowNothing();
        else if (ShownEntry() < 0)
            CallHandler(fFolder.OnImageSelect, fFolder, fFolder.SelectedImage());
    };
    QMetaObject::invokeMethod(this, goOn, Qt::QueuedConnection);
    return isSaved;
}

// When the menu has gone and its command is done, the folder marks what the window shows again. Nobody has
// asked for another picture.
void TEditorWindow::FollowMenu() {
    const bool isAtWork = QThread::currentThread()->loopLevel() > 1 || QApplication::activePopupWidget() ||
                          QGuiApplication::mouseButtons() != Qt::NoButton;
    if (isAtWork || !std::exchange(fIsForMenu, false) || fFolder.MultiSelectedImagesCount() > 1)
        return;
    if (fView.Modified() || ShownEntry() >= 0)
        fFolder.SetSelectedImage(ShownEntry());
    else
        QMetaObject::invokeMethod(
            this, [this] { OpenSelected(fFolder.SelectedFilename()); }, Qt::QueuedConnection);
}

int TEditorWindow::ShownEntry() {
    const bool isThere =
        IsFileOfPicture(fView.IO(), FileName()) && !HasChanged(fView.IO().PictureSource.Holder);
    return isThere ? fFolder.FilenameToIndex(FileName()) : -1;
}

// Also when it has a new name: whoever clicks on the old file then wants to go back to it.
void TEditorWindow::MarkShownFile() {
    FollowMenu();
    if (fIsForMenu) // it is still at work
        return;
    const QString file = FileName();
    if (!file.isEmpty() && file == fFolder.SelectedFilename())
        fGap = fFolder.SelectedImage();
    else if (!file.isEmpty() && file == fMarkedFile && !CheckFileExists(GetArchiveFileOfPath(file, true)) &&
             fFolder.FilenameToIndex(file) < 0) {
        // Another program has moved or deleted it. Its neighbour, which is marked now, nobody has chosen.
        fMarkedFile.clear();
        fFolder.SetSelectedImage(-1);
    }
    const int shown = file == fMarkedFile ? -1 : ShownEntry();
    if (shown < 0)
        return;
    fMarkedFile = file;
    if (!fFolder.IsSelected(shown))
        fFolder.SetSelectedImage(shown);
}

}
