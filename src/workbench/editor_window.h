// A small image editor made of the library's parts: a folder at the left, the picture in the middle, its
// layers at the right, notes below.
//
//   toolbars, docks, menus, status bar    editor_window.cpp
//   opening, saving, scanning, printing   editor_files.cpp
//   captions on a slant                   turned_captions.cpp
#pragma once

#include <functional>

#include <QMainWindow>

#include "layers/pxxRichEdit.h"
#include "multiview/pxxFolderMView.h"
#include "viewer/input/file_drag_drop.h"
#include "viewer/pixolanview.h"

class QMenu;
class QSessionManager;
class QToolBar;

namespace pixolan {

// The settings that an editor of photographs wants. Before the first component is made.
void SetEditorDefaults();
void KeepUndoSteps(TPixolanView& view);
// In place of all layers and undo steps.
bool ShowFile(TPixolanView& view, const QString& fileName, int frame = 0);

class TEditorWindow : public QMainWindow {
public:
    // `center` holds the view, or is the view, and becomes the window's.
    TEditorWindow(TPixolanView& view, QWidget& center);

    TPXRichEdit& Notes() { return fNotes; }
    TPixolanFolderMView& Folder() { return fFolder; }
    // Lists the folder, or that of the file.
    void Browse(const QString& path);
    // Asks about unsaved changes first.
    bool Open(const QString& fileName, int frame = 0);

protected:
    void closeEvent(QCloseEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void AddToolbars();
    QDockWidget* AddDock(const QString& title, Qt::DockWidgetArea area, QToolBar* toolbar, QWidget& control);
    void AddFolder();
    void AddLayerList();
    void AddNotes();
    void AddMenus();
    void SteerCommands();
    void CompleteFileMenu(QMenu& menu);
    void AddStatusBar();

    QString FileName() const;
    int ShownEntry(); // of the picture's own file in the folder, or -1
    void MarkShownFile();
    void AskAndOpen();
    void ChoosePdfPages();
    void AcceptDroppedFiles();
    bool BringUpToDate(); // the selected file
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

    TPixolanView& fView;
    TPixolanFolderMView& fFolder = *new TPixolanFolderMView;
    TPXRichEdit& fNotes = *new TPXRichEdit;
    TPXFileDragDrop fDrops;
    QString fMarkedFile;    // in the folder
    int fLastStep = 0;      // that could be undone
    TPXRectangle fCopied;   // what was selected when it was copied, as long as it is in the clipboard
    bool fMayLeave = false; // the user has answered all questions at the logout that goes on
    QAction& fCropTool = *new QAction("Crop Tool", this);
};

}
