// The commands of a folder view that change files.
#include <filesystem>

#include <QApplication>
#include <QEventLoop>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenuBar>

#include "foundation/desktop/clipboard_files.h"
#include "foundation/desktop/file_names.h"
#include "foundation/pxwords.h"
#include "io/archives/archive_paths.h"
#include "io/formats/file_formats.h"
#include "io/pixolanio.h"
#include "multiview/grid/cell.h"
#include "multiview/pxxFolderMView.h"
#include "platform/desktop/dialogs.h"
#include "platform/desktop/message_box.h"
#include "platform/files/file_operations.h"
#include "platform/files/native_names.h"
#include "viewer/pixolanview.h"
#include "viewer/services/picture_files.h"

namespace pixolan {

namespace {

constexpr TFileOperationOptions Talking{pxfoConfirm, pxfoShowProgress, pxfoShowErrors};

// Return and leaving the editor confirm the text, Escape cancels it.
class TNameEditor : public QLineEdit {
public:
    using QLineEdit::QLineEdit;

    // Follows the entry that is being named, which may move in the view below, or disappear when another
    // folder is opened.
    void MoveWith(std::function<std::optional<QPoint>()> named) {
        fNamed = std::move(named);
        fDistance = pos() - fNamed().value_or(QPoint());
        parentWidget()->installEventFilter(this);
    }

    // Returns the confirmed text. Destroys the editor, unless its parent has done so meanwhile.
    static std::optional<QString> Run(QPointer<TNameEditor> editor) {
        QEventLoop loop;
        editor->fLoop = &loop;
        connect(editor, &QObject::destroyed, &loop, &QEventLoop::quit);
        editor->show();
        editor->setFocus();
        // After Escape in a menu, the focus returns here from the menu bar.
        connect(qApp, &QApplication::focusChanged, editor, [&](QWidget*, QWidget* now) {
            if (now != editor && !qobject_cast<QMenuBar*>(now))
                editor->End(Confirmed);
        });
        const bool confirmed = loop.exec() == Confirmed;
        if (!editor)
            return std::nullopt;
        const QString text = editor->text();
        LeaveKeyboardToParent(*editor);
        delete editor;
        return confirmed ? std::optional(text) : std::nullopt;
    }

protected:
    // Keys that the editor doesn't use must not move the selection below it.
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
            End(Confirmed);
        else if (event->key() == Qt::Key_Escape)
            End(Cancelled);
        else
            QLineEdit::keyPressEvent(event);
        event->accept();
    }
    void hideEvent(QHideEvent*) override { End(Cancelled); }
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::Paint)
            return false;
        if (const std::optional<QPoint> place = fNamed())
            move(*place + fDistance);
        else
            End(Confirmed);
        return false;
    }

private:
    enum { Cancelled, Confirmed };

    void End(int result) {
        if (QEventLoop* loop = std::exchange(fLoop, nullptr))
            loop->exit(result);
    }

    QPointer<QEventLoop> fLoop;
    std::function<std::optional<QPoint>()> fNamed;
    QPoint fDistance;
};

std::optional<QString> AskName(QWidget& parent, TMsgLanguageWords title, TMsgLanguageWords label,
                               const QString& name) {
    return ExecuteInputDialog(LookupMsgWord(title), LookupMsgWord(label) + ':', name, &parent);
}

}

bool TPixolanFolderMView::Refreshed(const std::function<bool()>& command) {
    const QPointer<QObject> alive(this);
    const bool succeeded = command();
    if (alive)
        RefreshFileList();
    return succeeded;
}

// Returns nothing for volumes, which aren't files.
QStringList TPixolanFolderMView::FilesToWorkOn() {
    ViewerAtRest();
    return HasRealFolder() ? SelectedFilenames() : QStringList();
}

// Changes to the picture, here and in the viewer, are kept under the new name. This also applies to the
// pictures in a renamed folder.
void TPixolanFolderMView::FileMoved(const QString& oldName, const QString& newName) {
    if (TPixolanView* viewer = AttachedPixolanView())
        FollowMovedFile(*viewer, oldName, newName);
    for (int idx = 0; idx < ImageCount(); ++idx) {
        const QString name = NameAfterMove(ImageFileName(idx), oldName, newName);
        if (name == ImageFileName(idx))
            continue;
        PXMBitmap().SetImageFileName(idx, name);
        for (QString* each :
             {&PXMBitmap().KnownParams(idx)->Filename, &CellAt(idx)->ReadFrom.Name, &CellAt(idx)->File.Name})
            *each = NameAfterMove(*each, oldName, newName);
        // A read that has begun would return the old name.
        if (CellAt(idx)->Params == TPXCell::TParams::Unread)
            InvalidateThumbnail(idx);
    }
    Fire(OnFileMoved, *this, oldName, newName);
}

// If a new file replaces the file of the viewer's picture, it contains another picture. The viewer must not
// overwrite it without asking.
bool TPixolanFolderMView::KeepingFilesApart(const std::function<bool()>& bring) {
    const auto fileOfViewer = [this] {
        TPixolanIO* io = ViewerAtRest();
        return io ? StampOf(io->Params().Filename) : TFileStamp();
    };
    const QPointer<QObject> alive(this);
    const TFileStamp before = fileOfViewer();
    const bool succeeded = bring();
    if (!alive)
        return succeeded;
    if (const TFileStamp now = fileOfViewer();
        now.Modified.isValid() && now.Name == before.Name && now != before)
        AttachedPixolanView()->IO().PictureSource.OtherFile = now.Name;
    return succeeded;
}

// ---- Copying, moving, deleting ----

bool TPixolanFolderMView::BringFiles(const QStringList& files, const QString& folder, bool move) {
    const QString target = NormalizeFolder(folder);
    ViewerAtRest();
    if (files.isEmpty() || target.isEmpty() || IsArchivePath(target, false, true))
        return false;
    const bool areThere =
        std::ranges::all_of(files, [&](const QString& file) { return ExtractFilePath(file) == target; });
    if (move && areThere)
        return true;
    // Copies in the folder of their originals get a number.
    const TFileOperationOptions options =
        areThere ? Talking + TFileOperationOptions{pxfoRenameOnCollision} : Talking;
    const QPointer<QObject> alive(this);
    const auto bring = [&] {
        const bool succeeded = (move ? ShellMoveFiles : ShellCopyFiles)(this, files, target, options);
        const auto exists = [](const QString& name) { return GetFileSizeAndDates(name).has_value(); };
        for (const QString& file : move ? files : QStringList())
            if (const QString moved = target + ExtractFileName(file); alive && !exists(file) && exists(moved))
                FileMoved(file, moved);
        return succeeded;
    };
    return Refreshed([&] { return KeepingFilesApart(bring); });
}

bool TPixolanFolderMView::MoveSelectedFilesToFolder(const QString& destFolder) {
    return BringFiles(FilesToWorkOn(), destFolder, true);
}

bool TPixolanFolderMView::CopySelectedFilesToFolder(const QString& destFolder) {
    return BringFiles(FilesToWorkOn(), destFolder, false);
}

bool TPixolanFolderMView::DeleteSelectedFilesFromFolder() {
    const QStringList files = FilesToWorkOn();
    const QPointer<QObject> alive(this);
    return !files.isEmpty() && Refreshed([&] {
        const bool succeeded = ShellDeleteFiles(this, files, true, Talking);
        for (const QString& file : files) {
            if (!alive || GetFileSizeAndDates(file))
                continue;
            // Unsaved changes to its picture are deleted, too.
            if (const int idx = FilenameToIndex(file); idx >= 0 && IsEdited(idx))
                PXMBitmap().DropPixels(idx);
            Fire(OnFileMoved, *this, file, QString());
        }
        return succeeded;
    });
}

// ---- Clipboard and dragging ----

void TPixolanFolderMView::CopySelectedFilesToClipboard() {
    if (!CopyFilesToClipboard(FilesToWorkOn()))
        throw EPXException("No files are selected");
}

void TPixolanFolderMView::CutSelectedFilesToClipboard() {
    if (!CutFilesToClipboard(FilesToWorkOn()))
        throw EPXException("No files are selected");
}

bool TPixolanFolderMView::CanPasteFilesFromClipboard() const {
    return HasRealFolder() && ClipboardHasFiles();
}

bool TPixolanFolderMView::PasteFilesFromClipboard() {
    const std::optional<TPXPastedFiles> pasted = pixolan::PasteFilesFromClipboard();
    if (!pasted)
        return false;
    const bool succeeded = BringFiles(pasted->Files, fFolder, pasted->IsCut);
    if (pasted->IsCut)
        ForgetMovedFiles(*pasted);
    return succeeded;
}

// Returns the subfolder under the mouse, or the current folder. Returns nothing if the files are already
// there, so that they are left alone.
static QString DropFolder(TPixolanFolderMView& view, TPoint place, const QStringList& files) {
    const QString name = view.ImageFileName(view.ImageAtPos(place.X, place.Y));
    const QString folder = IsDirectoryPath(name) ? TPixolanFolderMView::NormalizeFolder(name) : view.Folder();
    return files.contains(name) || ExtractFilePath(files.value(0)) == folder ? QString() : folder;
}

// Files that are dropped on a subfolder of this view are moved, as in file managers, or copied with the Ctrl
// key.
void TPixolanFolderMView::DragSelection() {
    const QStringList files = FilesToWorkOn();
    if (!AllowDrag || files.isEmpty())
        return;
    const TControlScope drops = AtEnd([this, allow = AllowDrop()] { SetAllowDrop(allow); });
    SetAllowDrop(true);
    const auto chooseEffect = [&](int x, int y, TShiftState shift, TPXDropEffect& effect) {
        effect = DropFolder(*this, {x, y}, files).isEmpty() ? pxdeNone
                 : shift.Has(ssCtrl)                        ? pxdeCopy
                                                            : pxdeMove;
    };
    const TControlScope effects = Temporarily(fDragDrop.OnGetDragDropEffect, chooseEffect);
    Refreshed([&] {
        return fDragDrop.InitiateDragging(files, {pxdaCopy, pxdaMove}, ThumbWidth()) != pxdCanceled;
    });
}

// A move is reported to the source as a copy: otherwise the source would delete files that have already been
// moved.
void TPixolanFolderMView::TakeDropped(TPoint place, const QStringList& files, TPXDropEffect& effect) {
    const bool succeeded = BringFiles(files, DropFolder(*this, place, files), effect == pxdeMove);
    effect = succeeded ? pxdeCopy : pxdeNone;
}

// ---- Naming ----

std::optional<QString> TPixolanFolderMView::AskNameInPlace(int idx, const QString& name) {
    ScrollIntoView(idx);
    TRect line = ImageRect(idx);
    line.Top = line.Bottom;
    for (const auto& [position, kind] :
         {std::pair(pxtpBottom, DefaultBottomText()), std::pair(pxtpInfo, DefaultInfoText()),
          std::pair(pxtpTop, DefaultTopText())})
        if (kind == pxdtFilename && !TextRect(idx, position).IsEmpty())
            line = TextRect(idx, position);
    auto* editor = new TNameEditor(name, this);
    editor->setAccessibleName(LookupMsgWord(PXMsg_Name));
    QRect place = ToWidget(line.ToQt());
    const int height = editor->sizeHint().height();
    place.setRect(place.left(),
                  std::clamp(place.center().y() - height / 2, 0, std::max(this->height() - height, 0)),
                  place.width(), height);
    editor->setGeometry(place);
    editor->MoveWith([this, file = ImageFileName(idx)]() -> std::optional<QPoint> {
        const TRect cell = ImageRect(FilenameToIndex(file));
        return cell.IsEmpty() ? std::nullopt : std::optional(ToWidget(cell.ToQt()).bottomLeft());
    });
    editor->setSelection(
        0, int((IsDirectoryPath(ImageFileName(idx)) ? name : ExtractFileNameNoExt(name)).size()));
    return TNameEditor::Run(editor);
}

bool TPixolanFolderMView::RenameFile(bool inplaceEditing) {
    const QString path = SelectedFilename(), name = ExtractFileName(path);
    if (path.isEmpty() || !HasRealFolder())
        return false;
    const QPointer<QObject> alive(this);
    const std::optional<QString> newName = inplaceEditing && isVisible()
                                               ? AskNameInPlace(SelectedImage(), name)
                                               : AskName(*this, PXMsg_RenameFile, PXMsg_SpecifyNewName, name);
    // The file may have been deleted meanwhile, or the user may have opened another folder.
    return alive && newName && GetFileSizeAndDates(path) && Rename(path, NameForFile(path, *newName));
}

bool TPixolanFolderMView::RenameFile(int idx, const QString& newName) {
    return HasRealFolder() && Rename(ImageFileName(idx), newName);
}

bool TPixolanFolderMView::Rename(const QString& path, const QString& newName) {
    const QString newPath = ExtractFilePath(path) + newName;
    if (path.isEmpty() || newName.isEmpty() || newPath == path)
        return false;
    ViewerAtRest();
    if (!ShellRenameFile(this, path, newName, {pxfoShowErrors}))
        return false;
    FileMoved(path, newPath);
    RefreshFileList();
    ScrollIntoView(FilenameToIndex(newPath));
    return true;
}

bool TPixolanFolderMView::CreateNewFolder(const QString& folderName, bool promptForName) {
    if (!HasRealFolder())
        return false;
    const QString parent = NormalizeFolder(fFolder);
    const QPointer<QObject> alive(this);
    const QString name =
        promptForName ? AskName(*this, PXMsg_CreateFolder, PXMsg_NameOfNewFolder, folderName).value_or("")
                      : folderName;
    if (!alive || name.isEmpty())
        return false;
    std::error_code error;
    if (name.contains('/') ||
        !std::filesystem::create_directory(NativeName(parent + name).toStdString(), error)) {
        const int reason = name.contains('/') ? EINVAL : error ? error.value() : EEXIST;
        ShowMessageBox(this, QMessageBox::Critical, LookupMsgWord(PXMsg_CreateFolder),
                       EFileError("Cannot create", parent + name, reason).Text());
        return false;
    }
    RefreshFileList();
    SelectFile(parent + name);
    return true;
}

}
