// An image editor made of the library's parts: a folder at the left, the picture in the middle, its layers at
// the right.
//
//   toolbars, panels, menus, status bar    editor_window.cpp
//   what the view shows, mouse and keys    editor_view.cpp
//   what commands do here                  editor_commands.cpp
//   opening, saving, scanning, printing    editor_files.cpp
//   the folder and the picture             editor_folder.h
//   the look of the next figure            chosen_looks.h
//   the scale of a picture                 picture_scale.h
//   captions and shapes on a slant         turned_captions.h, turned_shapes.h
#pragma once

#include <functional>
#include <map>
#include <optional>

#include <QLabel>
#include <QMainWindow>
#include <QMenu>
#include <QSettings>
#include <QSlider>

#include "actions/pxxActionsLayers.h"
#include "dialogs/files/file_cancel.h"
#include "foundation/pxwords.h"
#include "layers/pxxRichEdit.h"
#include "multiview/layer_mview.h"
#include "viewer/input/file_drag_drop.h"
#include "viewer/pixolanview.h"
#include "workbench/chosen_looks.h"
#include "workbench/editor_folder.h"
#include "workbench/figure_label.h"
#include "workbench/picture_scale.h"

class QSessionManager;
class QToolBar;

namespace pixolan {

class TPXAction;
struct TInstead;

// Changes the settings to those of a photo editor. To be called before the first component is created.
void SetEditorDefaults();

class TEditorWindow : public QMainWindow {
public:
    TEditorWindow();
    ~TEditorWindow() override;

    TPixolanView& View() { return fView; }
    TEditorFolder& Folder() { return fFolder; }

    // Lists a folder, or opens a file and lists the folder around it.
    void GoTo(const QString& path, int frame = 0);
    // Asks about unsaved changes first. Returns false if the user wants to stay, or if there is no picture in
    // the file; the window then shows the reason instead of a picture.
    bool Open(const QString& fileName, int frame = 0, bool asLayers = false);
    // Restores size, toolbars, panels and the order of files from this file, and saves them there when the
    // window is closed.
    void KeepArrangementIn(const QString& fileName);
    bool OpenAgain(); // the file that is shown
    void ShowNothing();
    // Calls `work` after the current event, but before the next key.
    void Soon(std::function<void()> work) {
        QMetaObject::invokeMethod(this, std::move(work), Qt::QueuedConnection);
    }

protected:
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // ---- The window: editor_window.cpp
    //
    // Calls `work` after the view has been painted for the first time, as a photograph should appear quickly.
    void Afterwards(std::function<void()> work);
    void ShowTheRest();
    void AddToolbars();
    QDockWidget* AddDock(TMsgLanguageWords title, Qt::DockWidgetArea area, QToolBar* toolbar,
                         QWidget& control);
    void AddLayerList();
    void AddNotes();
    void AddMenus();
    void CompleteFileMenu(QMenu& menu);
    void CompleteEditMenu(QMenu& menu);
    void CompleteImageMenu(QMenu& menu);
    void CompleteViewMenu(QMenu& menu);
    void ShowKeys(const QMenu& menu);
    void ShowOnlyPicture(bool on);
    QByteArray Place() const;
    void MeasureIn(TPXUnits unit);
    void SaveArrangement();
    void AddStatusBar();
    void GoToChosenFrame();
    void LetGoOfFrames();
    void ShowState();
    void ShowStateOfTools(bool hasLayers);

    // ---- The view: editor_view.cpp
    int Unit(); // the width of a line that is clearly visible on the picture
    void FitBrushes();
    void SetUpView();
    void SetUpMouse();
    void SetScale();
    void ShowMeasure(TPXLayer& ruler);
    void SetUpWheel(bool forDocument);
    void LookCloser();
    void RestMouse();
    void LeaveTool();
    bool IsMouseAtRest();
    bool IsAtWork();
    void AddKeys();
    void SetUpKeys();
    void Browse(int step);
    bool TakeKey(int key);

    // ---- Commands: editor_commands.cpp
    //
    // Runs a command as if the user had chosen it in a menu.
    template <typename Command>
    bool Run() {
        Command command;
        command.SetPixolanView(&fView);
        return command.Execute();
    }
    void SteerCommands();
    std::optional<TInstead> InsteadOf(const TPXAction& command);
    void FollowCommand(QObject& command);
    void ShowWork(void* worker, int percent);
    bool SeeksInFolder(const TPXAction& command);
    void NameSeek(TPXAction& seek);
    TPXAction* ToolOf(const TPXAction& button);
    void TellUseOfTool();
    void EditLayers();
    void SaveWhileWriting();
    bool IsFigureSelected(); // or a text
    bool LacksPixels();      // the current tool needs them, but a figure is selected
    bool MeansPicture(const TPXAction& command);
    void SelectPicture(); // and no layer above it
    void LeaveFigure();   // and selects a picture instead
    bool MayPasteLayers();
    bool HasCopiedSelection();
    void PasteWords();
    void PasteFile();
    void PasteAsNewPicture();

    // ---- Files: editor_files.cpp
    void AskAndOpen();
    void AcceptDroppedFiles();
    bool Load(const QString& fileName, int frame, bool asLayers = false);
    void Animate();
    QSize PictureSize();
    void ShowFailure(const QString& fileName, const TFileStamp& holder, QString reason);
    void ChoosePdfPages();
    void MakeRoomForColors();
    void MakeRoomForStroke(TPixolanProc& proc);
    void LeaveFrame(int& nextFrame);
    void Save();
    void ScanToFile();
    void PrintList(TPixolanMIO& images, const QString& title, bool asThumbnails);
    void PrintFolder();
    void PrintPages(bool asThumbnails);
    // Whether there is work on the picture or a file that the user can cancel. Dropped files, keys or a
    // logout may arrive during this.
    bool CanBeCalledOff() const { return fSaving || fShowsWork; }
    bool MayDiscard(const QString& question, const std::function<bool()>& modified,
                    const std::function<void()>& save);
    bool MayDiscardPicture();
    bool MayDiscardNotes();
    void AskBeforeLogout(QSessionManager& session);

    // Commands, by their numbers in the library's catalogue (actions/menus/catalogue.cpp).
    static constexpr int ZoomInID = 1009, ZoomOutID = 1010, FullSizeID = 1011, RotateLeftID = 1020,
                         RotateRightID = 1021;

    static constexpr TPXMouseInteract LookingTools{miZoom, miScroll};
    // For moving texts, notes and pasted pictures.
    static constexpr TPXMouseInteract MovingOnPages{miPdfSelectObject, miPdfSelectAnnotation};
    static constexpr TPXMouseInteract SelectingOnPages{miPdfSelectText, miPdfSelectRgn};

    TPixolanView& fView = *new TPixolanView;
    TEditorFolder& fFolder = *new TEditorFolder(*this);
    TPixolanLayerMView& fLayers = *new TPixolanLayerMView;
    TPXRichEdit& fNotes = *new TPXRichEdit;
    TFigureLabel& fUse = *new TFigureLabel; // how to use the current tool, or what was measured
    QLabel& fFacts = *new QLabel;
    QSlider& fFrames = *new QSlider(Qt::Horizontal); // the pages of a document, the frames of a film
    std::optional<int> fChosenFrame;                 // by the slider, until it is shown
    QAction& fCropTool = *new QAction(LookupMsgWord(PXMsg_CropTool), this);
    TPixolanViewMouseCreateTextLayers& fTextTool = *new TPixolanViewMouseCreateTextLayers(this);
    QAction& fFullScreen = *new QAction(LookupMsgWord(PXMsg_FullScreen), this);
    QAction& fQuit = *new QAction(LookupMsgWord(PXMsg_Quit), this);
    QAction& fCopyAll =
        *new QAction(LookupMsgWord(PXMsg_CopyAllLayers), this); // "Copy" copies the current one
    QAction& fPasteNew = *new QAction(LookupMsgWord(PXMsg_PasteAsNewPicture), this);
    std::vector<std::function<void()>> fAfterwards;
    bool fHasPainted = false; // the view, at least once
    QMenu fTools;             // never shown; has the hints, and the tools of buttons
    // The tools from this menu for which the drop-down buttons stand.
    std::map<int, TPXAction*> fButtonTools;
    std::optional<std::pair<TPXMouseInteract, TPXMouseInteractLayers>> fShownModes;
    QList<QPointer<QWidget>> fHidden; // in full-screen mode
    QByteArray fPlaceBefore;          // the window's place and size before the last full-screen mode
    TPXFileDragDrop fDrops;
    bool fIsOpening = false; // the view still shows the previous picture
    QSize fLoadedSize;       // of the picture in the file
    bool fHadDocument = false;
    std::optional<TFileCancel> fSaving;
    // The progress of long work on the picture, until the program waits for events again.
    std::optional<TFileCancel> fWork;
    bool fShowsWork = false;  // while it handles other events
    int fLastStep = 0;        // the latest undo step
    int fStepBeforeNote = 0;  // the picture's last undo step when the notes were changed
    bool fCopiedNote = false; // the clipboard contains text from the notes
    TPXRectangle fCopied;     // the selection that is in the clipboard
    TPoint fPress;            // where the mouse was pressed in the picture
    bool fMayWrite = false;   // the press hasn't ended the editing of a text
    bool fCopies = false;     // the press copies a layer
    TChosenLooks fLooks;      // of figures and texts
    TPictureScale fScale{fView};
    bool fAwaitsLine = false; // the user has been asked to measure a line of known length
    int fBrushSize = 0;       // the size that was set automatically
    std::optional<QSettings> fArrangement;
    bool fMayLeave = false; // the user has answered all questions about the current logout
};

}
