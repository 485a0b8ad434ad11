#include "workbench/editor_folder.h"
#include "foundation/pxwords.h"
#include "platform/text/text.h"

#include <QApplication>
#include <QDir>
#include <QMenu>
#include <QProgressDialog>
#include <QStatusBar>
#include <QThread>
#include <QToolButton>
#include <QVBoxLayout>

#include "actions/pxxActions.h"
#include "actions/pxxActionsFolder.h"
#include "actions/pxxActionsMulti.h"
#include "actions/pxxMenus.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/desktop/file_names.h"
#include "foundation/text/texts.h"
#include "io/archives/archive_paths.h"
#include "io/picture/picture_facts.h"
#include "layers/model/layer_look.h"
#include "platform/controls/reading_order.h"
#include "platform/desktop/file_window.h"
#include "platform/desktop/message_box.h"
#include "viewer/services/picture_files.h"
#include "workbench/editor_window.h"

namespace pixolan {

TNotice::TNotice(QWidget& control) {
    setTextFormat(Qt::PlainText);
    setAlignment(Qt::AlignCenter);
    setWordWrap(true);
    setMargin(12);
    setAutoFillBackground(true);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    hide();
    auto* place = new QVBoxLayout(&control);
    place->setSizeConstraint(QLayout::SetNoConstraint);
    place->addWidget(this, 0, Qt::AlignCenter);
}

void TNotice::Say(const QString& text) {
    setText(text);
    setVisible(!text.isEmpty());
    parentWidget()->setAccessibleDescription(text);
}

TEditorFolder::TEditorFolder(TEditorWindow& window)
    : fWindow(window), fView(window.View()), fToolbar(*new TButtonBar), fNotice(*new TNotice(fView)),
      fFolderNotice(*new TNotice(*this)) {
    SetBorder(false);
    const int side = qRound(110 * devicePixelRatioF()); // in physical pixels
    SetModernStyling(true, side, side);
    SetFileTypes(pxfAllImagesAndVideos);
    SetAutoRefresh(true);
    SetStoreType(pxtFastThumb);
    AutoAdjustStyle = SelectedImageAlwaysVisible = AllowDrag = true;
    SetAllowDrop(true);
    SetTextTruncSide(pxshStart); // names of photographs differ at their ends
    PopupMenus = {pxmvDefault, pxmvSelection};
    AddButtons();
    AddKeys();
    FollowFiles();
}

// ---- Buttons and keys -------------------------------------------------------------------------------------

void TEditorFolder::AddButtons() {
    // Drawings of buttons, by cmake/button_images.cmake.
    constexpr int openIcon = 2017, sortIcon = 2086, refreshIcon = 2094, parentFolderIcon = 2095;
    auto* choose = new QAction(LookupMsgWord(PXMsg_ChooseFolder), this);
    connect(choose, &QAction::triggered, [this] {
        if (QString folder = Folder(); BrowseForFolder({}, folder))
            SetFolder(folder);
    });
    fToolbar.Add(*choose, openIcon);
    for (const auto& [command, icon] :
         {std::pair<TPXAction*, int>(new TPXFolderMViewOpenParentFolder(this), parentFolderIcon),
          {new TPXFolderMViewRefreshFileList(this), refreshIcon}}) {
        command->BindTo(this);
        fToolbar.Add(*command, icon);
    }
    // The folder's own menu also has these commands, but a full folder has no room for a click beside its
    // pictures.
    auto* menu = new QMenu(&fToolbar);
    BuildMViewPopupMenu(*menu, *this, {imbSorting}, FolderMViewMenuID);
    QAction& sort = *menu->actions().front();
    fToolbar.Add(sort, sortIcon);
    qobject_cast<QToolButton*>(fToolbar.widgetForAction(&sort))->setPopupMode(QToolButton::InstantPopup);

    auto* name = new QLabel;
    name->setTextFormat(Qt::PlainText);
    fToolbar.addWidget(name);
    name->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    name->setMinimumWidth(1);
    OnFolderChanged = [=, this](TPixolanFolderMView&) {
        fGap = 0;
        const QDir place(Folder());
        name->setText(' ' + place.dirName());
        name->setToolTip("<p>" + Folder().toHtmlEscaped());
        if (IsDirectoryPath(Folder()))
            SetFolderForDialogs(Folder());
    };
}

void TEditorFolder::AddKeys() {
    auto* deleteFiles = new TPXFolderMViewDeleteSelectedFilesFromFolder(this);
    deleteFiles->setShortcuts({Qt::Key_Delete, deleteFiles->shortcut()});
    // Ctrl+C and Ctrl+V apply to the picture, even after a click here. Files have a menu for that.
    for (TPXAction* command :
         std::initializer_list<TPXAction*>{deleteFiles, new TPixolanMViewSelectAll(this)}) {
        command->BindTo(this);
        command->RequiresFocus = true; // elsewhere the key means a part of the picture or a text
        addAction(command);
    }
    const auto add = [this](QAction* action, const QList<QKeySequence>& keys) {
        action->setShortcuts(keys);
        action->setShortcutContext(Qt::WidgetShortcut);
        addAction(action);
        return action;
    };
    auto* rename = new TPXFolderMViewRenameSelectedFile(this);
    rename->BindTo(this);
    // In the picture, the key edits the selected text.
    rename->OnUpdate = [this](TPXAction& command, bool& handled) {
        TPXLayer* layer = fView.CurrentLayer();
        if ((handled = !hasFocus() && layer && layer->SupportsFeature(pxlfTextEditing)))
            command.setEnabled(false);
    };
    fView.addAction(add(rename, {Qt::Key_F2}));
    connect(add(new QAction(this), {Qt::Key_Return, Qt::Key_Enter}), &QAction::triggered, [this] {
        if (GetImageType(SelectedImage()) == pxftFolder)
            SetFolder(SelectedFilename());
        else if (!FailedFile().isEmpty())
            OpenSoon();
        else
            fView.setFocus();
    });
    // Space goes to the next picture, as it does in the view.
    connect(add(new QAction(this), {Qt::Key_Space}), &QAction::triggered, [this] { ChooseNeighbour(1); });
}

// ---- What is shown ----------------------------------------------------------------------------------------

bool TEditorFolder::ShowsPicture() {
    return fView.LayersCount() > 1 || !IsEmptyBackground(fView.GetLayer(0)) || fView.IsPdfViewerEnabled();
}

QString TEditorFolder::ShownFile() const {
    return fView.IO().Params().Filename;
}

QString TEditorFolder::ChosenFile() const {
    return FailedFile().isEmpty() ? ShownFile() : FailedFile();
}

int TEditorFolder::ShownEntry() {
    const bool isThere =
        IsFileOfPicture(fView.IO(), ShownFile()) && !HasChanged(fView.IO().PictureSource.Holder);
    return isThere ? FilenameToIndex(ShownFile()) : -1;
}

QString TEditorFolder::ShownName() {
    const QString name = ExtractFileName(ChosenFile());
    return !name.isEmpty() ? name : ShowsPicture() ? LookupMsgWord(PXMsg_Untitled) : QDir(Folder()).dirName();
}

void TEditorFolder::SetFailure(const QString& file, const TFileStamp& holder, const QString& reason) {
    fFailed = file;
    fFailedHolder = holder;
    fNotice.Say(reason);
}

QString TEditorFolder::WhatToDo() {
    if (ImageCount() == 0)
        return LookupMsgWord(PXMsg_OpenAPictureOrDropOneHere);
    if (GetImageType(SelectedImage()) == pxftFolder)
        return FormatText(LookupMsgWord(PXMsg_HowToLookIntoX), ExtractFileName(SelectedFilename()));
    return LookupMsgWord(PXMsg_ChooseAPictureOrDropOneHere);
}

// Marks the file of the picture, even if it has a new name. A click on the old file then opens it again.
void TEditorFolder::FollowPicture() {
    fFolderNotice.Say(FolderFault());
    if (ShowsPicture())
        SetFailure({}, {}, {});
    else if (FailedFile().isEmpty())
        fNotice.Say(WhatToDo());
    const bool isAtWork = QThread::currentThread()->loopLevel() > 1 || QApplication::activePopupWidget() ||
                          QGuiApplication::mouseButtons() != Qt::NoButton;
    if (fIsForMenu && isAtWork)
        return;
    // A right click for a menu isn't meant to open another picture. A folder may be marked while no file is
    // chosen.
    const bool isFolderAlone = ChosenFile().isEmpty() && GetImageType(SelectedImage()) == pxftFolder;
    if (std::exchange(fIsForMenu, false) && MultiSelectedImagesCount() <= 1 && !isFolderAlone)
        SetSelectedImage(FilenameToIndex(ChosenFile())); // even if another program has written it again
    if (!isAtWork) // a dialog may be showing the picture, or asking for the password of its archive
        FollowContent();
    const QString file = ShownFile();
    if (!file.isEmpty() && file == SelectedFilename())
        fGap = SelectedImage();
    else if (!file.isEmpty() && file == fMarkedFile && ExtractFilePath(file) == Folder() &&
             FilenameToIndex(file) < 0) {
        // Another program has moved or deleted the file. Its neighbour is marked now, but the user hasn't
        // chosen it.
        fMarkedFile.clear();
        SetSelectedImage(-1);
    }
    if (file == fMarkedFile)
        return;
    const int shown = ShownEntry();
    if (shown < 0) {
        // The picture was saved as a copy in another folder, for example. A click on the old file opens it
        // again, and the next picture is the one behind it.
        if (ShowsPicture() && !fMarkedFile.isEmpty() && SelectedFilename() == fMarkedFile) {
            fGap = SelectedImage() + 1;
            fMarkedFile.clear();
            SetSelectedImage(-1);
        }
        return;
    }
    fMarkedFile = file;
    if (!IsSelected(shown))
        SetSelectedImage(shown);
}

// Opens a file again when the folder's menu has rotated it or another program has changed it. The folder
// notices this when the file is complete. A picture stays if it has been edited, or is no longer in the file.
void TEditorFolder::FollowContent() {
    const bool hasFailed = !FailedFile().isEmpty();
    const TFileStamp& holder = hasFailed ? fFailedHolder : fView.IO().PictureSource.Holder;
    if (!HasChanged(holder)) {
        fFollowed = {}; // an older version of the file may come back, for example from a backup
        return;
    }
    const TFileStamp file = StampOf(holder.Name); // the archive, for a picture in one
    const int entry = file == fFollowed ? -1 : FilenameToIndex(ChosenFile());
    if (entry < 0 || !HasNoticed(entry, file))
        return;
    fFollowed = file; // only once, even if it can't be read
    if (hasFailed)    // it may be a download that was chosen before it was complete
        return fWindow.Soon([this, failed = FailedFile()] {
            if (FailedFile() != failed) // another one has been opened
                return;
            if (MultiSelectedImagesCount() <= 1) // if the file was gone for a while, its neighbour is marked
                SetSelectedImage(FilenameToIndex(failed));
            OpenFile(failed);
        });
    const bool isEdited = fView.Modified() || fView.Proc().CanUndo() || fView.Proc().CanRedo();
    fWindow.Soon([=, this] {
        if (isEdited || !fWindow.OpenAgain())
            CountPages();
    });
}

// Finds out which other pages the user can go to. If the shown page is no longer in the file, it counts as
// the one after the last.
void TEditorFolder::CountPages() try {
    TIOParams &shown = fView.IO().Params(), file;
    // A document or an archive could ask for a password.
    if (shown.FileType == ioPDF || IsInArchive() || !file.Read(ShownFile(), shown.FileType))
        return;
    const int pages = file.ImageCount();
    if (shown.ImageIndex() > pages) {
        shown.SetImageIndex(pages);
        fView.IO().PictureSource.ImageIndex = pages;
    }
    shown.SetImageCount(std::max(pages, shown.ImageIndex() + 1));
} catch (const EPlatformError&) {
    // The file can't be read at the moment.
}

// ---- What comes next --------------------------------------------------------------------------------------

// Skips folders.
int TEditorFolder::PictureAfter(int entry, int step) {
    do
        entry += step;
    while (GetImageType(entry) == pxftFolder);
    return entry < ImageCount() ? std::max(entry, -1) : -1;
}

int TEditorFolder::PictureFor(const TPXAction& seek) {
    if (dynamic_cast<const TPixolanViewSeekFirst*>(&seek))
        return PictureAfter(-1, 1);
    if (dynamic_cast<const TPixolanViewSeekLast*>(&seek))
        return PictureAfter(ImageCount(), -1);
    return Neighbour(dynamic_cast<const TPixolanViewSeekNext*>(&seek) ? 1 : -1);
}

// There may be no marked file, for example after a click beside the pictures.
int TEditorFolder::Neighbour(int step) {
    const int marked = SelectedImage(), entry = marked < 0 ? ShownEntry() : marked;
    const int gap = std::min(fGap, ImageCount()); // other files may be gone, too
    return PictureAfter(entry >= 0 ? entry : step > 0 ? gap - 1 : gap, step);
}

void TEditorFolder::Choose(int entry) {
    fIsClicked = false;
    SetSelectedImage(entry);
    CallHandler(OnImageSelect, *this, entry);
}

void TEditorFolder::ChooseNeighbour(int step) {
    if (const int entry = Neighbour(step); entry >= 0)
        Choose(entry);
}

// Opens the marked file after the click, as a question would interrupt that. If the user marks several files
// one after the other while the program is busy, the question whether to save the picture appears only once.
// Several files that are marked together aren't opened, and neither is one with an open menu.
void TEditorFolder::OpenSoon() {
    fIsChosen = true;
    fWindow.Soon([this] {
        if (std::exchange(fIsChosen, false) && !fIsForMenu && SelectedImage() >= 0 &&
            MultiSelectedImagesCount() <= 1)
            OpenSelected();
    });
}

void TEditorFolder::OpenSelected() {
    // There is no picture to show. An unsaved picture stays until another one replaces it.
    if (SelectedImage() < 0 || GetImageType(SelectedImage()) == pxftFolder) {
        if (!fView.Modified())
            fWindow.ShowNothing();
        return;
    }
    OpenFile(SelectedFilename());
}

void TEditorFolder::OpenFile(const QString& file) {
    // If the user stays with the picture, its file is marked again.
    if ((file != ShownFile() || ShownEntry() < 0) && !fWindow.Open(file) && fView.Modified())
        SetSelectedImage(ShownEntry());
    // The password of the archive is known now, so all its thumbnails can be made.
    if (IsInArchive() && file == ShownFile() && GetImageType(SelectedImage()) == pxftFile)
        RefreshFileList();
    fMarkedFile = ShownFile();
    if (fIsClicked && fView.IsPdfViewerEnabled()) // the next keys turn its pages
        fView.setFocus();
}

// ---- What is done to files --------------------------------------------------------------------------------

void TEditorFolder::FollowFiles() {
    OnMouseDown = [this](TMouseButton button, auto&&...) {
        fIsForMenu = button == mbRight;
        fIsClicked = button == mbLeft;
        // The user may enter a password now, or has clicked twice and goes on to read.
        if (fIsClicked && (!FailedFile().isEmpty() || fView.IsPdfViewerEnabled()))
            OpenSoon();
    };
    OnKeyDown = [this](uint16_t& key, TShiftState shift) {
        fIsClicked = false;
        const int step = StepInRow(key, *this) + (key == VK_DOWN) - (key == VK_UP);
        // No file is marked after a copy was saved in another folder, for example. The arrows then go on from
        // the original, and not from the first file.
        if (step == 0 || SelectedImage() >= 0 || fGap == 0 || !shift.IsEmpty())
            return;
        key = 0;
        ChooseNeighbour(step);
    };
    OnImageSelect = [this](auto&&...) { OpenSoon(); };
    OnFileMoved = [this](TPixolanFolderMView&, const QString& oldName, const QString& newName) {
        FollowFile(oldName, newName);
    };
}

// Called after a command of the folder has moved, renamed or deleted a file. If the window shows that file,
// it goes on to the next picture. A picture that was saved in the file still counts as saved.
void TEditorFolder::FollowFile(const QString& oldName, const QString& newName) {
    // The file may have been dropped on a folder by accident, so the status bar tells where it is.
    const QString folder = ExtractFilePath(newName);
    const bool isAway = !folder.isEmpty() && folder != ExtractFilePath(oldName);
    fMovedFiles = isAway ? fMovedFiles + 1 : 0;
    fNews = !isAway ? QString()
            : fMovedFiles == 1
                ? FormatText(LookupMsgWord(PXMsg_XHasBeenMovedToX), ExtractFileName(newName), folder)
                : FormatText(LookupMsgWord(PXMsg_XFilesHaveBeenMovedToX), fMovedFiles, folder);
    fWindow.statusBar()->showMessage(fNews);
    fWindow.Soon([this] { fMovedFiles = 0; });

    const QString chosen = ChosenFile();
    // A picture stays when the whole folder that it is in is moved or renamed, but not when that is deleted.
    const bool isGone = newName.isEmpty() ? NameAfterMove(chosen, oldName, {}) != chosen : oldName == chosen,
               isSaved = !fView.Modified();
    FollowMovedFile(fView, oldName, newName);
    if (newName.isEmpty() && oldName == fMarkedFile)
        fMarkedFile.clear(); // it is marked again when it is saved again
    if (!isGone)
        return;
    fIsForMenu = false; // the command was for the shown file, so the next one may be opened
    if (isSaved)
        fView.SetModified(false);
    if (ExtractFilePath(oldName) != Folder()) // the user has gone on to another folder
        return;
    fWindow.Soon([=, this] {
        if (fView.Modified()) // its marked neighbour couldn't be chosen otherwise
            SetSelectedImage(ShownEntry());
        else if (ShownEntry() < 0)
            OpenSelected();
        if (fWindow.statusBar()->currentMessage().isEmpty()) // the next picture has reported no problem
            fWindow.statusBar()->showMessage(fNews);
    });
}

bool TEditorFolder::TurnSelected(TPixolanMViewTurnAction& turn) {
    const QStringList files = SelectedFilenames();
    if (files.size() < 2)
        return false;
    QStringList failures;
    const TPXAutoSaveErrorEvent collect = [&](TPixolanMView&, const QString& file, const QString& reason) {
        failures += ExtractFileName(file) + ": " + reason;
    };
    const TTemporarily collecting(turn.OnAutoSaveError, collect); // instead of a message for each file
    const QString marked = SelectedFilename();
    QProgressDialog progress(LookupMsgWord(PXMsg_TurningThePictures), LookupMsgWord(PXMsg_Cancel), 0,
                             int(files.size()), &fWindow);
    progress.setWindowModality(Qt::WindowModal);
    int turned = 0;
    for (; turned < files.size() && !progress.wasCanceled(); progress.setValue(++turned)) {
        const TFileStamp before = StampOf(files[turned]);
        SetSelectedImage(FilenameToIndex(files[turned]));
        turn.Execute();
        if (progress.wasCanceled() && !HasChanged(before))
            break; // cancelled in the middle of this file
    }
    if (!progress.wasCanceled())
        SetSelectedImage(FilenameToIndex(marked)); // the folder scrolls back to it
    std::vector<int> selected;                     // after cancelling, only the remaining ones
    for (const QString& file : progress.wasCanceled() ? files.mid(turned) : files)
        selected.push_back(FilenameToIndex(file));
    SetMultiSelectedImagesList(selected);
    if (files.contains(ShownFile()) && HasChanged(fView.IO().PictureSource.Holder))
        fWindow.OpenAgain();
    if (!failures.isEmpty())
        ShowMessageBox(&fWindow, QMessageBox::Warning, "Workbench",
                       LookupMsgWord(PXMsg_NotAllPicturesCouldBeTurned) + "\n\n" + JoinFirstLines(failures),
                       QMessageBox::Ok);
    return true;
}

}
