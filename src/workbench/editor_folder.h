// The folder beside the picture. It alone knows which file is shown, marked, chosen, failed or gone.
#pragma once

#include <QLabel>

#include "multiview/pxxFolderMView.h"
#include "workbench/button_bar.h"

namespace pixolan {

class TEditorWindow;
class TPixolanMViewTurnAction;
class TPixolanView;
class TPXAction;

// In the middle of a control, as long as there is something to say.
class TNotice : public QLabel {
public:
    explicit TNotice(QWidget& control);
    void Say(const QString& text);
};

// The picture and its file in the list follow each other: what is marked is opened, and what has been opened
// elsewhere is marked.
class TEditorFolder : public TPixolanFolderMView {
public:
    explicit TEditorFolder(TEditorWindow& window);
    TButtonBar& Toolbar() { return fToolbar; }

    bool ShowsPicture(); // or a document, or layers alone
    QString ShownFile() const;
    int ShownEntry(); // of the picture's own file, or -1
    QString ShownName();
    // Of the last file that was opened, when it has no picture. The window says why, in the place of that.
    const QString& FailedFile() const { return fFailedFile; }
    void SetFailure(const QString& fileName, const QString& reason);
    // Whenever the program has worked off its events.
    void FollowPicture();

    int PictureAfter(int entry, int step); // or before it; -1 where the folder ends
    int PictureFor(const TPXAction& seek);
    void Choose(int entry); // as a click does
    void ChooseNeighbour(int step);

    // The library's command turns one picture, and this all that are selected.
    bool TurnSelected(TPixolanMViewTurnAction& turn);

private:
    void AddButtons();
    void AddKeys();
    void FollowContent();
    void FollowFiles();
    void FollowFile(const QString& oldName, const QString& newName);
    void OpenSoon();
    void OpenSelected();
    int Neighbour(int step);
    QString WhatToDo();

    TEditorWindow& fWindow;
    TPixolanView& fView;
    TButtonBar& fToolbar;
    TNotice& fNotice; // in the place of the picture
    QString fFailedFile;
    QString fMarkedFile;
    TFileStamp fOpenedAgain; // by itself, when it was written anew
    int fGap = 0;            // its place, also when another program has taken it away
    bool fIsChosen = false;  // what is marked: it is opened next
    bool fIsForMenu = false; // the last press was a right click
};

}
