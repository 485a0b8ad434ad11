// An image editor made of the library's parts: a folder at the left, the picture in the middle, its layers at
// the right.
//
//   toolbars, panels, menus, status bar    editor_window.cpp
//   what the view shows, mouse and keys    editor_view.cpp
//   what commands do here                  editor_commands.cpp
//   opening, saving, scanning, printing    editor_files.cpp
//   the folder and the picture             editor_folder.h
//   the look of the next figure            chosen_looks.h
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

class QSessionManager;
class QToolBar;

namespace pixolan {

class TPXAction;
struct TInstead;

// The settings that an editor of photographs wants. Before the first component is made.
void SetEditorDefaults();

class TEditorWindow : public QMainWindow {
public:
    TEditorWindow();
    ~TEditorWindow() override;

    TPixolanView& View() { return fView; }
    TEditorFolder& Folder() { return fFolder; }

    // Lists a folder, or opens a file and lists the folder around it.
    void GoTo(const QString& path, int frame = 0);
    // Asks about unsaved changes first. False when the user wants to stay, or when there is no picture in the
    // file: then the window says why, in the place of the picture.
    bool Open(const QString& fileName, int frame = 0, bool asLayers = false);
    // Brings back what the user had arranged when he last closed the window: its size, toolbars and panels,
    // and the order of the files.
    void KeepArrangementIn(const QString& fileName);
    bool OpenAgain(); // the file that is shown
    void ShowNothing();
    // After what goes on now, but before the next key.
    void Soon(std::function<void()> work) {
        QMetaObject::invokeMethod(this, std::move(work), Qt::QueuedConnection);
    }

protected:
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // ---- The window: editor_window.cpp
    // Whoever opens a photograph wants to see it. What the eye doesn't need before that waits until the view
    // has been painted.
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
    void SaveArrangement();
    void AddStatusBar();
    void GoToFrame(int frame);
    void LetGoOfFrames();
    void ShowState();
    void ShowStateOfTools(bool hasLayers);

    // ---- The view: editor_view.cpp
    int Unit(); // of lengths: a line that wide is well seen on the picture
    void FitBrushes();
    void SetUpView();
    void SetUpMouse();
    void TurnPage(int step);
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
    // As if the user had chosen it in a menu.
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
    bool LacksPixels();      // for the tool that is on
    bool MeansPicture(const TPXAction& command);
    void SelectPicture(); // and none of what lies upon it
    void LeaveFigure();   // for a picture
    bool MayPasteLayers();
    bool HasCopiedSelection();
    void PasteWords();
    void PasteFile();

    // ---- Files: editor_files.cpp
    void AskAndOpen();
    void AcceptDroppedFiles();
    void ShowFailure(const QString& fileName, QString reason);
    void ChoosePdfPages();
    void KeepDepth(const QString& fileName, int frame);
    void MakeRoomForColors();
    void MakeRoomForStroke(TPixolanProc& proc);
    void LeaveFrame(int& nextFrame);
    void Save();
    void ScanToFile();
    void PrintList(TPixolanMIO& images, const QString& title, bool asThumbnails);
    void PrintFolder();
    void PrintPages(bool asThumbnails);
    // Its work on the picture or a file. So a dropped file, a key or a logout comes through meanwhile.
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
    // Texts, notes and pasted pictures.
    static constexpr TPXMouseInteract MovingOnPages{miPdfSelectObject, miPdfSelectAnnotation};
    static constexpr TPXMouseInteract SelectingOnPages{miPdfSelectText, miPdfSelectRgn};

    TPixolanView& fView = *new TPixolanView;
    TEditorFolder& fFolder = *new TEditorFolder(*this);
    TPixolanLayerMView& fLayers = *new TPixolanLayerMView;
    TPXRichEdit& fNotes = *new TPXRichEdit;
    QLabel& fUse = *new QLabel; // what the tool waits for that is on
    QLabel& fFacts = *new QLabel;
    QSlider& fFrames = *new QSlider(Qt::Horizontal); // the pages of a document, the frames of a film
    QAction& fCropTool = *new QAction(LookupMsgWord(PXMsg_CropTool), this);
    TPixolanViewMouseCreateTextLayers& fTextTool = *new TPixolanViewMouseCreateTextLayers(this);
    QAction& fFullScreen = *new QAction(LookupMsgWord(PXMsg_FullScreen), this);
    QAction& fQuit = *new QAction(LookupMsgWord(PXMsg_Quit), this);
    QAction& fCopyAll =
        *new QAction(LookupMsgWord(PXMsg_CopyAllLayers), this); // "Copy" takes the current one
    std::vector<std::function<void()>> fAfterwards;
    bool fHasPainted = false; // the view, for the first time
    QMenu fTools;             // never shown: for the hints, and for the buttons
    // Of these, by the drop-down buttons that stand for them.
    std::map<int, TPXAction*> fButtonTools;
    std::optional<std::pair<TPXMouseInteract, TPXMouseInteractLayers>> fShownModes;
    QList<QPointer<QWidget>> fHidden; // while the picture has the whole screen
    TPXFileDragDrop fDrops;
    bool fIsOpening = false; // the view still has the picture before
    bool fHadDocument = false;
    std::optional<TFileCancel> fSaving;
    // Long work on the picture, until the program waits for events again.
    std::optional<TFileCancel> fWork;
    bool fShowsWork = false;  // at this moment, when other events come through
    int fLastStep = 0;        // that could be undone
    int fStepBeforeNote = 0;  // the picture's last one when the note was changed
    bool fCopiedNote = false; // which is in the clipboard
    TPXRectangle fCopied;     // what was selected when it was copied, as long as it is in the clipboard
    TPoint fPress;            // where the mouse went down in the picture
    bool fMayWrite = false;   // and whether that hasn't ended a text
    bool fCopies = false;     // or copies the layer that it meets
    TChosenLooks fLooks;      // of figures and texts
    int fBrushSize = 0;       // that the user hasn't chosen
    std::optional<QSettings> fArrangement;
    bool fMayLeave = false; // the user has answered all questions at the logout that goes on
};

}
