// The folder beside the picture. It keeps track of which file is shown, marked, chosen, failed or gone.
#pragma once

#include <QLabel>

#include "multiview/pxxFolderMView.h"
#include "workbench/button_bar.h"

namespace pixolan {

class TEditorWindow;
class TPixolanMViewTurnAction;
class TPixolanView;
class TPXAction;

// A text in the middle of a control, hidden while it is empty.
class TNotice : public QLabel {
public:
    explicit TNotice(QWidget& control);
    void Say(const QString& text);
};

// Keeps the picture and the list of files in step: a file that is marked is opened, and one that was opened
// elsewhere is marked.
class TEditorFolder : public TPixolanFolderMView {
public:
    explicit TEditorFolder(TEditorWindow& window);
    TButtonBar& Toolbar() { return fToolbar; }

    bool ShowsPicture(); // or a document, or layers alone
    QString ShownFile() const;
    int ShownEntry(); // of the picture's own file, or -1
    QString ShownName();
    // The last file that was opened, if it has no picture. The window shows the reason instead.
    const QString& FailedFile() const { return fFailed; }
    QString ChosenFile() const; // the failed one, or else the shown one
    // `holder` is the file, or the archive that it is in, as it was before it was opened.
    void SetFailure(const QString& file, const TFileStamp& holder, const QString& reason);
    // Called whenever the program has handled all events.
    void FollowPicture();

    int PictureAfter(int entry, int step); // or before it, for a negative `step`; -1 at the end of the folder
    int PictureFor(const TPXAction& seek);
    void Choose(int entry); // as a click does
    void ChooseNeighbour(int step);

    // Rotates all selected pictures. The library's command rotates only one.
    bool TurnSelected(TPixolanMViewTurnAction& turn);

private:
    void AddButtons();
    void AddKeys();
    void FollowContent();
    void CountPages();
    void FollowFiles();
    void FollowFile(const QString& oldName, const QString& newName);
    void OpenSoon();
    void OpenSelected();
    void OpenFile(const QString& file);
    int Neighbour(int step);
    QString WhatToDo();

    TEditorWindow& fWindow;
    TPixolanView& fView;
    TButtonBar& fToolbar;
    TNotice& fNotice;       // shown instead of the picture
    TNotice& fFolderNotice; // shown instead of the files
    QString fFailed;
    TFileStamp fFailedHolder;
    QString fMarkedFile;
    QString fNews;           // where the last command has moved files to
    int fMovedFiles = 0;     // by the current command
    TFileStamp fFollowed;    // the file as it was when another program had changed it last
    int fGap = 0;            // the place of the shown file, even if another program has removed it
    bool fIsChosen = false;  // the marked file will be opened next
    bool fIsForMenu = false; // the last press was a right click
    bool fIsClicked = false; // the mouse has been used last, and not a key
};

}
