#include <QCloseEvent>
#include <QDir>
#include <QFileInfo>
#include <QProgressDialog>
#include <QSessionManager>
#include <QStatusBar>
#include <QToolBar>

#include "acquisition/pxxAcquire.h"
#include "actions/pxxActionsLayers.h"
#include "codecs/failure_reasons.h"
#include "dialogs/files/file_cancel.h"
#include "foundation/definitions/temporarily.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/rectangles.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/questions.h"
#include "io/archives/archive_paths.h"
#include "io/formats/detection.h"
#include "io/formats/file_formats.h"
#include "io/picture/deep_colors.h"
#include "io/pxmio.h"
#include "layers/model/layer_look.h"
#include "pdf/pdf_viewer.h"
#include "platform/desktop/message_box.h"
#include "platform/files/disk_answers.h"
#include "platform/text/text.h"
#include "processing/pixolanproc.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/tools/fill_tool.h"
#include "viewer/tools/rotate_tool.h"
#include "workbench/editor_window.h"

namespace pixolan {

static void ForgetChanges(TPixolanView& view) {
    view.Update(); // only then are changes of layers counted
    view.Proc().ClearAllUndo();
    view.Proc().ClearAllRedo();
    view.SetModified(false);
}

// The window crops all layers to the background. If a file has layers beyond that, the background is
// enlarged.
static void CoverWithBackground(TPixolanView& view) {
    if (!view.LayersCropped() || view.LayersCount() < 2 || IsEmptyBackground(view.GetLayer(0)))
        return;
    const TControlScope lock = view.LockedUpdate();
    view.SetLayersCropped(false);
    if (RectangleToRect(view.LayersRect(false, false)) != view.GetLayer(0).LayerRect()) {
        view.LayersCropBackground(false, 0, /*allowReduce=*/false, /*allowEnlarge=*/true);
        ForgetChanges(view);
    }
    view.SetLayersCropped(true);
}

// Replaces all layers and undo steps.
static bool ShowFile(TPixolanView& view, const QString& fileName, int frame, bool asLayers) {
    TPXPdfViewer& pdf = view.PdfViewer();
    if (FileHasExt(fileName, ".pdf") && PDFiumAvailable())
        pdf.SetEnabled(true);
    const bool opened = OpenPicture(view, {fileName, frame, asLayers});
    CoverWithBackground(view);
    pdf.SetEnabled(pdf.DocValid());
    return opened;
}

void TEditorWindow::GoTo(const QString& path, int frame) {
    const QFileInfo place(path);
    // A path inside an archive doesn't exist as a file.
    const bool isPath = place.exists() || IsArchivePath(path, false, true);
    const QString name = isPath ? place.absoluteFilePath() : path;
    const std::optional<TArchivePath> archive = SplitArchivePath(name, true);
    if (place.isDir() || (archive && archive->InnerPath.isEmpty())) {
        const TQuestionsUntilCancelled questions;
        fFolder.SetFolder(name);
        // Many archives hold a single folder with all pictures.
        while (archive && fFolder.ImageCount() == 1 && fFolder.GetImageType(0) == pxftFolder)
            fFolder.SetFolder(fFolder.ImageFileName(0));
        // The first picture would ask for the same password again.
        const int first = archive && !questions.WereCancelled() ? fFolder.PictureAfter(-1, 1) : -1;
        if (first < 0)
            return fFolder.setFocus();
        fFolder.Choose(first);
        return fView.setFocus(); // in the folder, Page Down would skip pictures
    }
    if (!Open(name, frame) && name != fFolder.FailedFile())
        return; // the user stays with the picture
    Afterwards([=, this, folder = place.absolutePath()] {
        const TQuestionsUntilCancelled silence(/*mayAsk=*/false); // `Open` has asked
        fFolder.SetFolder(folder);
        fFolder.SetSelectedImage(fFolder.FilenameToIndex(name));
    });
    fView.setFocus();
}

void TEditorWindow::AskAndOpen() {
    TPixolanIO chooser;
    const QString folder = ExtractFilePath(GetArchiveFileOfPath(fFolder.Folder(), true));
    const QString fileName = chooser.ExecuteOpenDialog({.InitialDir = folder});
    if (!fileName.isEmpty())
        GoTo(fileName, chooser.Params().ImageIndex());
}

// Pictures that are saved as PDF fill their page.
void TEditorWindow::ChoosePdfPages() {
    fView.IO().Params().SetPDF_PaperSize(pxpAuto);
}

// Converts an X-ray to colours, so that the user can mark something in it.
void TEditorWindow::MakeRoomForColors() {
    const bool wasKept = fView.IO().NativePixelFormat();
    fView.IO().SetNativePixelFormat(false); // pasted pictures don't need it
    if (!wasKept || fView.PXBitmap()->PixelFormat() != px16g)
        return;
    fView.PXBitmap()->SetPixelFormat(px48RGB);
    fView.SetModified(false);
}

// Converts a grey picture when the user begins to paint on it in a colour. A scanned letter in black and
// white that isn't painted on keeps its sharp letters. At this point the undo step exists, but no pixel has
// been changed.
void TEditorWindow::MakeRoomForStroke(TPixolanProc& proc) {
    const int step = proc.GetUndoInfo(0).Id, operation = proc.GetUndoInfo(0).Operation;
    if (step <= fLastStep) // the step is being redone
        return;
    fLastStep = step;
    const bool isFill = operation == pxopCastColor;
    if (!isFill && operation != pxopPaintBrush)
        return;
    const TColor color = isFill ? fView.FillTool().ColorFillValue : fView.BrushTool().BrushColor;
    const TPXPixelFormat format = fView.PXBitmap()->PixelFormat();
    const bool isGrey = format == px1g || format == px8g || format == px16g;
    if (color == clBlack || color == clWhite || !isGrey)
        return;
    proc.PrepareChangeWithoutUndo(); // the step of a stroke contains only the part that it changes
    fView.PXBitmap()->SetPixelFormat(format == px16g ? px48RGB : px24RGB);
}

bool TEditorWindow::Open(const QString& fileName, int frame, bool asLayers) {
    const bool opened = Load(fileName, frame, asLayers);
    if (opened && frame == 0)
        Animate();
    return opened;
}

bool TEditorWindow::Load(const QString& fileName, int frame, bool asLayers) {
    const bool exists = CheckFileExists(GetArchiveFileOfPath(fileName, true));
    if (fileName.isEmpty() || ((exists || fileName != fFolder.ShownFile()) && !MayDiscardPicture()))
        return false;
    fFolder.SetFailure({}, {}, {});
    statusBar()->clearMessage();
    const TQuestionsUntilCancelled questions; // an archive is opened twice
    if (exists)
        fView.IO().SetNativePixelFormat(HasDeepColors(fileName, frame));
    const bool isOther = fileName != fFolder.ShownFile();
    const TFileStamp holder = exists ? StampOf(GetArchiveFileOfPath(fileName, true)) : TFileStamp();
    const TFailureReasons reasons;
    const TTemporarily opening(fIsOpening, true);
    bool loaded = false, isCalledOff = false;
    if (exists) {
        const TFileCancel cancel(fView);
        loaded = ShowFile(fView, fileName, frame, asLayers);
        isCalledOff = !loaded && cancel.WasUsed();
    }
    MakeRoomForColors(); // a view that isn't shown yet doesn't report whether it has loaded
    if (!loaded)
        ShowFailure(fileName, holder,
                    isCalledOff             ? LookupMsgWord(PXMsg_YouHaveCalledItOff)
                    : exists                ? fView.IO().FailureText()
                    : DiskAnswers(fileName) ? LookupMsgWord(PXMsg_ThereIsNoSuchFile)
                                            : qt_error_string(ETIMEDOUT));      // "Connection timed out"
    else if (fView.IO().PictureSource.Warnings > 0 && !reasons.Texts.isEmpty()) // a part of the file was read
        statusBar()->showMessage(QString(reasons.Texts.last()).replace(fileName, ExtractFileName(fileName)));
    fLooks.ForgetLayers();
    if (isOther)
        LeaveTool();
    TellUseOfTool(); // the status bar may still show what was measured in the previous picture
    const bool isDocument = fView.IsPdfViewerEnabled();
    SetUpWheel(isDocument);
    // Beside selected text, the toolbar for selections would offer to delete the page.
    constexpr TPXViewModes selection{pxvSelection};
    fView.SetAutoToolbars(isDocument ? fView.AutoToolbars() - selection : fView.AutoToolbars() + selection);
    ChoosePdfPages();
    // Drawings have 96 pixels per inch.
    if (fView.IO().Params().FileType == ioSVG)
        fView.IO().Params().SetDpi(96);
    fScale.TakePicture();
    MeasureIn(PXGlobalSettings().DefaultMeasureUnit()); // the rulers have pixels if the last one had no scale
    fView.SetPlaying(false);
    fLoadedSize = PictureSize();
    if (isOther)
        fChosenFrame.reset();
    else if (fChosenFrame) // the slider has moved on meanwhile
        Soon([this] { GoToChosenFrame(); });
    return loaded;
}

// An animation plays until the user chooses a tool.
void TEditorWindow::Animate() {
    if (fView.IO().Params().FileType != ioGIF || fView.IO().Params().ImageCount() < 2)
        return;
    RestMouse();
    fView.SetPlaying(true);
}

QSize TEditorWindow::PictureSize() {
    if (TPXPdfViewer& pdf = fView.PdfViewer(); fView.IsPdfViewerEnabled())
        return pdf.Document().PageSize(pdf.PageIndex()).toSize();
    return {fView.GetLayer(0).Width(), fView.GetLayer(0).Height()};
}

bool TEditorWindow::OpenAgain() {
    const bool wasPlaying = fView.Playing();
    // An animation may already show frames of the new file.
    const QSize before = wasPlaying ? fLoadedSize : PictureSize();
    const double zoom = fView.Zoom();
    const TPoint place(fView.ViewX(), fView.ViewY());
    const int page = fView.IO().Params().ImageIndex();
    TPXPdfViewer& pdf = fView.PdfViewer();
    const TPXPdfPageRotation rotation = pdf.ViewRotation();
    if (!Load(fFolder.ShownFile(), page))
        return false;
    if (fView.IsPdfViewerEnabled()) {
        pdf.SetViewRotation(rotation);
        pdf.SetPageIndex(page); // the last one, if the document is shorter now
    }
    // A part of a chart can be watched closely while another program draws the chart again and again.
    if (PictureSize() == before) {
        fView.SetZoom(zoom);
        fView.SetViewXY(place.X, place.Y);
    }
    if (wasPlaying)
        Animate();
    return true;
}

// The window only ever shows the file that is marked in the folder, so it becomes empty. But if the shown
// file has become damaged meanwhile, its picture stays, as it may be all that is left.
void TEditorWindow::ShowFailure(const QString& fileName, const TFileStamp& holder, QString reason) {
    reason.remove(fileName + ": ");
    reason = reason.left(1).toUpper() + reason.mid(1);
    const QString text = FormatText(LookupMsgWord(PXMsg_XCantBeOpened), ExtractFileName(fileName));
    if (fileName == fFolder.ShownFile())
        return statusBar()->showMessage(text + ' ' + reason);
    ShowNothing();
    fFolder.SetFailure(fileName, holder, text + "\n\n" + reason);
}

void TEditorWindow::ShowNothing() {
    fFolder.SetFailure({}, {}, {});
    statusBar()->clearMessage();
    fView.PdfViewer().SetEnabled(false);
    fView.ClearAll();
    fScale.TakePicture();
    ForgetChanges(fView);
}

// The file is opened after the drop, as the program that it comes from waits for the end of the drop.
void TEditorWindow::AcceptDroppedFiles() {
    fDrops.DropActions = {pxdaCopy};
    fDrops.SetDropControl(this);
    fDrops.SetEnableDropping(true);
    fDrops.OnFileDrop = [this](int, int, const QStringList& files, TPXDropEffect&) {
        Soon([this, file = files.front()] { GoTo(file); });
    };
}

// A picture from the clipboard has no file yet, so it needs a name first.
void TEditorWindow::Save() {
    if (fView.Modified() && !Run<TPixolanViewLayersSave>())
        Run<TPixolanViewLayersPromptToSave>();
}

// A document keeps the changes to its pages; any other frame is read again.
void TEditorWindow::LeaveFrame(int& nextFrame) {
    const int frame = fView.IO().Params().ImageIndex();
    if (fView.IsPdfViewerEnabled() || nextFrame == frame)
        return;
    const QString fileName = fFolder.ShownFile();
    // If the frame has been saved under another name, there is no next frame to go to.
    if (!MayDiscardPicture() || fFolder.ShownFile() != fileName) {
        nextFrame = fView.IO().Params().ImageIndex();
        return;
    }
    fView.LayersClear(false);
    ForgetChanges(fView);
    fView.IO().SetNativePixelFormat(HasDeepColors(fileName, nextFrame));
}

// Saves the pages with the options that the user has chosen with the name. Returns the reason if that fails,
// otherwise an empty text.
static QString SavePages(TPixolanMIO& pages, const QString& fileName, const TIOParams& chosen) {
    if (const TIOFileType type = GetFileTypeByFileName(fileName); type != ioTIFF && type != ioPDF)
        return LookupMsgWord(PXMsg_PagesAreSavedAsTiffOrPdf);
    for (int i = 0; i < pages.ParamsCount(); ++i) {
        TIOParams& page = *pages.Params(i);
        page.TIFF_Compression = chosen.TIFF_Compression;
        static_cast<TIOPDFPaper&>(page) = chosen;
        static_cast<TIOPDFGroup&>(page) = chosen;
    }
    const TFailureReasons reasons;
    try {
        pages.SaveToFile(fileName);
    } catch (const std::exception& error) {
        return QString::fromUtf8(error.what());
    }
    return pages.Aborting() ? FormatText(LookupMsgWord(PXMsg_XCouldNotBeSaved), ExtractFileName(fileName)) +
                                  ' ' + reasons.Texts.join(' ')
                            : QString();
}

// Asks for the name first. Otherwise cancelling that dialog would lose a whole stack of scanned pages.
void TEditorWindow::ScanToFile() {
    TPixolanIO chooser;
    chooser.Params().TIFF_Compression = ioTIFF_LZW;
    chooser.Params().SetPDF_PaperSize(pxpAuto); // as large as what was scanned
    const auto ask = [&](const QString& title) {
        return chooser.ExecuteSaveDialog(
            {.Title = title, .Filter = "TIFF|*.tif;*.tiff|PDF|*.pdf", .DefaultFileType = ioTIFF});
    };
    const QString fileName = ask(LookupMsgWord(PXMsg_ScanToFile).remove('&').remove("..."));
    if (fileName.isEmpty())
        return;
    TPixolanMIO pages;
    pages.NativePixelFormat = true; // scans with 16 bits keep them
    pages.AcquireParams().SetSourceByStr(AcquireSourceToStr(fView.IO().SelectedAcquireSource()));
    pages.OnAfterAcquireBitmap = [&](void*, int idx) {
        statusBar()->showMessage(FormatText(LookupMsgWord(PXMsg_PageXHasBeenScanned), idx + 1));
    };
    const bool isComplete = pages.Acquire();
    if (pages.ParamsCount() == 0)
        return statusBar()->showMessage(LookupMsgWord(PXMsg_NothingWasScanned));
    QString obstacle;
    if (!isComplete)
        obstacle = FormatText(LookupMsgWord(PXMsg_TheScanHasBrokenOffAfterXPages), pages.ParamsCount());
    // The pages exist nowhere else. So the user is asked for another name until they are saved or discarded.
    for (QString name = fileName;;) {
        if (obstacle.isEmpty())
            obstacle = SavePages(pages, name, chooser.Params());
        if (obstacle.isEmpty())
            return GoTo(name);
        const auto answer =
            ShowMessageBox(this, QMessageBox::Warning, "Workbench",
                           obstacle + "\n\n" + LookupMsgWord(PXMsg_SaveTheScannedPagesToAnotherFile),
                           QMessageBox::Save | QMessageBox::Discard, QMessageBox::Save);
        if (answer == QMessageBox::Discard)
            return;
        name = ask(LookupMsgWord(PXMsg_SaveScannedPages));
        if (!name.isEmpty())
            obstacle.clear();
    }
}

void TEditorWindow::PrintList(TPixolanMIO& images, const QString& title, bool asThumbnails) {
    QProgressDialog progress(LookupMsgWord(PXMsg_PreparingThePages), LookupMsgWord(PXMsg_Cancel), 0, 100,
                             this);                   // also shows the progress of the preview
    progress.setWindowModality(Qt::ApplicationModal); // the printing dialog is open, too
    progress.setMinimumDuration(1000);
    progress.reset(); // otherwise it would appear by itself
    images.OnProgress = [&](void*, int percent) {
        progress.setValue(percent);
        if (progress.wasCanceled()) {
            progress.reset();
            images.SetAborting(true);
        }
    };
    images.DoPrintPreviewDialog(title, false, {}, asThumbnails);
    images.OnProgress = {};
}

void TEditorWindow::PrintFolder() {
    if (fFolder.ShownEntry() >= 0 && fView.Modified() && !OpenAgain()) // what is printed comes from the files
        return;
    // The shown picture is always selected, so a single one doesn't count.
    fFolder.MIO().PrintPreviewParams().PrintSelected = fFolder.MultiSelectedImagesCount() > 1;
    // Without ".pdf", the desktop would take the last part of a name such as "2026.12.31" for an extension.
    PrintList(fFolder.MIO(), QDir(fFolder.Folder()).dirName() + ".pdf", /*asThumbnails=*/true);
}

// The pages are loaded one by one during printing, by a grid that isn't shown. A changed page comes from the
// view. Only documents may have several changed pages, which have to be saved first.
void TEditorWindow::PrintPages(bool asThumbnails) {
    if (fView.IsPdfViewerEnabled() && fView.Modified() && !OpenAgain())
        return;
    TPixolanMView pages;
    const int shown = fView.IO().Params().ImageIndex();
    const auto changed = fView.Modified()
                             ? fView.IO().PreparePrintBitmap({.Layers = true, .KeepsPixels = true})
                             : std::nullopt;
    if (fView.Modified() && !changed) // the user has cancelled
        return;
    for (int page = 0; page < fView.IO().Params().ImageCount(); ++page) {
        pages.AppendImage();
        if (changed && page == shown) {
            pages.MIO().Params(page)->Assign(fView.IO().Params());
            pages.SetPXBitmapEx(page, *changed->Bitmap);
        } else {
            pages.SetImageFileName(page, fFolder.ShownFile() + "::" + QString::number(page));
        }
        pages.SetImageBottomText(page, QString::number(page + 1));
    }
    pages.SetSelectedImage(0);
    PrintList(pages.MIO(), ExtractFileName(fFolder.ShownFile()), asThumbnails);
}

void TEditorWindow::closeEvent(QCloseEvent* event) {
    event->setAccepted(fMayLeave || (MayDiscardPicture() && MayDiscardNotes()));
    if (event->isAccepted())
        SaveArrangement();
}

// Asks now, as windows are closed later, when the logout can't be cancelled any more.
void TEditorWindow::AskBeforeLogout(QSessionManager& session) {
    if (!session.allowsInteraction())
        return;
    fMayLeave = MayDiscardPicture() && MayDiscardNotes();
    if (!fMayLeave)
        session.cancel();
}

// Keys that were pressed while the program was busy come before all queued calls, but are meant for the
// picture that was chosen before them. So that picture is opened first. There are two exceptions: an arrow
// key chooses another picture anyway, and with unsaved changes, a waiting key would answer the question
// whether to save them.
bool TEditorWindow::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    // A shortcut that was pressed just before the progress appeared is ignored.
    if (type == QEvent::Shortcut && CanBeCalledOff() && qobject_cast<QAction*>(watched))
        return true;
    // The shortcuts of a toolbar still work when it is hidden.
    if (type == QEvent::ActionAdded && watched->parent() == this && qobject_cast<QToolBar*>(watched))
        addAction(static_cast<QActionEvent*>(event)->action());
    if (type == QEvent::WindowBlocked && watched == this)
        LetGoOfFrames();
    if (type == QEvent::Paint && watched == &fView && !fHasPainted)
        QMetaObject::invokeMethod(this, &TEditorWindow::ShowTheRest, Qt::QueuedConnection);
    if (type == QEvent::ShortcutOverride || type == QEvent::KeyPress || type == QEvent::MouseButtonPress ||
        type == QEvent::Drop) {
        fMayLeave = false; // the user continues, so another program has cancelled the logout
        const auto* press = dynamic_cast<QKeyEvent*>(event);
        const bool choosesOn = press && press->key() >= Qt::Key_Home && press->key() <= Qt::Key_PageDown;
        if (!choosesOn && !fView.Modified())
            QCoreApplication::sendPostedEvents(this, QEvent::MetaCall);
    }
    return QMainWindow::eventFilter(watched, event);
}

bool TEditorWindow::MayDiscard(const QString& question, const std::function<bool()>& modified,
                               const std::function<void()>& save) {
    if (!modified())
        return true;
    const auto answer = ShowMessageBox(this, QMessageBox::Question, "Workbench", question,
                                       QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel);
    if (answer == QMessageBox::Save)
        save();
    return answer == QMessageBox::Discard || !modified();
}

bool TEditorWindow::MayDiscardPicture() {
    if (CanBeCalledOff())
        return false;
    fView.RotateTool().MakeWay(); // the question would interrupt a drag
    if (fView.TextEditingLayer() >= 0)
        fView.FinishEditing(); // a text that is still empty is nothing to save
    // When all layers have been deleted, there is nothing left to save.
    const auto isChanged = [this] { return fView.Modified() && fFolder.ShowsPicture(); };
    const QString question =
        fFolder.ShownFile().isEmpty()
            ? LookupMsgWord(PXMsg_SaveTheChangesToThePicture)
            : FormatText(LookupMsgWord(PXMsg_SaveTheChangesToX), ExtractFileName(fFolder.ShownFile()));
    return MayDiscard(question, isChanged, [this] {
        if (fView.IsPdfViewerEnabled())
            Run<TPixolanViewSave>();
        else
            Save();
    });
}

bool TEditorWindow::MayDiscardNotes() {
    return MayDiscard(
        LookupMsgWord(PXMsg_SaveTheChangesToTheNotes), [this] { return fNotes.Modified(); },
        [this] { fNotes.PromptToSave(); });
}

}
