// An image editor made of the library's parts: a folder at the left, the picture in the middle, its layers at
// the right.
//
//   toolbars, docks, menus, status bar     editor_window.cpp
//   what the view shows, mouse and keys    editor_view.cpp
//   what commands do here                  editor_commands.cpp
//   the folder and the picture             editor_folder.cpp
//   opening, saving, scanning, printing    editor_files.cpp
//   the look of the next figure            chosen_looks.cpp
//   captions and shapes on a slant         turned_captions.cpp, turned_shapes.cpp
#pragma once

#include <functional>
#include <map>
#include <optional>

#include <QLabel>
#include <QMainWindow>
#include <QMenu>
#include <QSlider>

#include "actions/pxxActionsLayers.h"
#include "dialogs/files/file_cancel.h"
#include "layers/pxxRichEdit.h"
#include "multiview/layer_mview.h"
#include "multiview/pxxFolderMView.h"
#include "viewer/input/file_drag_drop.h"
#include "viewer/pixolanview.h"
#include "workbench/chosen_looks.h"

class QSessionManager;
class QToolBar;

namespace pixolan {

class TPixolanMViewTurnAction;
class TPXAction;
struct TInstead;

// The settings that an editor of photographs wants. Before the first component is made.
void SetEditorDefaults();

class TEditorWindow : public QMainWindow {
public:
    TEditorWindow();
    ~TEditorWindow() override;

    TPixolanView& View() { return fView; }
    TPixolanFolderMView& Folder() { return fFolder; }

    // Lists a folder, or opens a file and lists the folder around it.
    void GoTo(const QString& path, int frame = 0);
    // Asks about unsaved changes first. False when the user wants to stay, or when there is no picture in the
    // file: then the window says why, in the place of the picture.
    bool Open(const QString& fileName, int frame = 0, bool asLayers = false);

protected:
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // Whoever opens a photograph wants to see it. What the eye doesn't need before that waits until the view
    // has been painted.
    void Afterwards(std::function<void()> work);
    void ShowTheRest();

    // The window
    void AddToolbars();
    QDockWidget* AddDock(const QString& title, Qt::DockWidgetArea area, QToolBar* toolbar, QWidget& control);
    // A small window leaves more room to the picture.
    static int PanelWidth(int window) { return std::clamp(window / 4, 170, 250); }
    void AddLayerList();
    void AddNotes();
    void AddMenus();
    void CompleteFileMenu(QMenu& menu);
    void CompleteEditMenu(QMenu& menu);
    void CompleteImageMenu(QMenu& menu);
    void CompleteViewMenu(QMenu& menu);
    void ShowKeys(const QMenu& menu);
    void ShowOnlyPicture(bool on);
    void AddStatusBar();
    void GoToFrame(int frame);
    void LetGoOfFrames();
    QString WhatToDo();
    void ShowState();
    void ShowStateOfTools(bool hasLayers);
    // In the place of what can't be shown, as long as there is something to say.
    static QLabel& AddNotice(QWidget& control);
    static void Say(QLabel& notice, const QString& text);

    // The view
    int Unit(); // of lengths: a line that wide is well seen on the picture
    void FitBrushes();
    void SetUpView();
    void SetUpMouse();
    void SetUpWheel(bool forDocument);
    void LookCloser();
    void RestMouse();
    void LeaveTool();
    bool IsMouseAtRest();
    bool IsAtWork();
    void AddKeys();
    void SetUpKeys();
    bool TakeKey(int key);

    // Commands
    // As if the user had chosen it in a menu.
    template <typename Command>
    bool Run() {
        Command command;
        command.SetPixolanView(&fView);
        return command.Execute();
    }
    void SteerCommands();
    void ShowWork(void* worker, int percent);
    // Its work on the picture or a file. So a dropped file, a key or a logout comes through meanwhile.
    bool CanBeCalledOff() const { return fSaving || fShowsWork; }
    std::optional<TInstead> InsteadOf(const TPXAction& command);
    bool IsFigureSelected(); // or a text
    bool LacksPixels();      // for the tool that is on
    bool MeansPicture(const TPXAction& command);
    void SelectPicture(); // and none of what lies upon it
    void LeaveFigure();   // for a picture
    bool SeeksInFolder(const TPXAction& command);
    void NameSeek(TPXAction& seek);
    TPXAction* ToolOf(const TPXAction& button);
    static void ShowTool(TPXAction& button, const TPXAction& tool);
    void FollowCommand(QObject& command);
    void EditLayers();
    void TellUseOfTool();
    bool PastesAsLayer();
    bool MayPasteLayers();
    bool HasCopiedSelection();
    void PasteWords();
    void SaveWhileWriting();
    void PasteFile();

    // The folder
    void AddFolder();
    void FollowFolder();
    void OpenSoon(const QString& fileName);
    void OpenSelected(const QString& fileName);
    void TryAgain();
    bool TurnSelected(TPixolanMViewTurnAction& turn);
    int PictureAfter(int entry, int step); // or before it; -1 where the folder ends
    int PictureFor(const TPXAction& seek);
    int Neighbour(int step);
    void Choose(int entry);
    void ChooseNeighbour(int step);
    void Browse(int step);
    bool FollowFile(const QString& oldName, const QString& newName); // whether the next one is opened
    void FollowMenu();
    int ShownEntry(); // of the picture's own file, or -1
    void MarkShownFile();

    // Files
    QString FileName() const;
    void ShowFailure(const QString& fileName, QString reason);
    void ShowNothing();
    void AskAndOpen();
    void ChoosePdfPages();
    void AcceptDroppedFiles();
    bool BringUpToDate(); // the selected files
    void Save();
    void SaveAs();
    void KeepDepth(const QString& fileName, int frame);
    void MakeRoomForColors();
    void MakeRoomForStroke(TPixolanProc& proc);
    void LeaveFrame(int& nextFrame);
    void ScanToFile();
    void PrintContactSheets(TPixolanMIO& images, const QString& title);
    bool IsSavedForPrinting();
    void PrintFolder();
    void PrintPages();
    bool MayDiscard(const QString& what, const std::function<bool()>& modified,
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
    TPixolanFolderMView& fFolder = *new TPixolanFolderMView;
    TPixolanLayerMView& fLayers = *new TPixolanLayerMView;
    TPXRichEdit& fNotes = *new TPXRichEdit;
    QLabel& fNotice = AddNotice(fView);
    QLabel& fUse = *new QLabel; // what the tool waits for that is on
    QLabel& fFacts = *new QLabel;
    QSlider& fFrames = *new QSlider(Qt::Horizontal); // the pages of a document, the frames of a film
    QAction& fCropTool = *new QAction("Crop Tool", this);
    TPixolanViewMouseCreateTextLayers& fTextTool = *new TPixolanViewMouseCreateTextLayers(this);
    QAction& fFullScreen = *new QAction("Full &Screen", this);
    QAction& fQuit = *new QAction("&Quit", this);
    QAction& fCopyAll = *new QAction("Copy &All Layers", this); // "Copy" takes the current one
    std::vector<std::function<void()>> fAfterwards;
    bool fHasPainted = false; // the view, for the first time
    QMenu fTools;             // never shown: for the hints, and for the buttons
    // Of these, by the drop-down buttons that stand for them.
    std::map<int, TPXAction*> fButtonTools;
    std::optional<std::pair<TPXMouseInteract, TPXMouseInteractLayers>> fShownModes;
    QList<QPointer<QWidget>> fHidden; // while the picture has the whole screen
    TPXFileDragDrop fDrops;
    QString fFailedFile;     // that the notice is about
    QString fMarkedFile;     // in the folder
    int fGap = 0;            // its place there, also when another program has taken it away
    QString fChosenFile;     // that is opened next
    QString fNewsForNext;    // told when the next file is opened
    bool fIsForMenu = false; // the last press in the folder was a right click
    bool fIsOpening = false; // the view still has the picture before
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
    bool fMayLeave = false;   // the user has answered all questions at the logout that goes on
};

}
