// What the controls of a toolbar that are no plain commands show and do, by their IDs.
#pragma once

#include <QPointer>

#include "actions/toolbars/painted_box.h"

class QMenu;

namespace pixolan {

class TPixolanView;

// What a toolbar works on. Either may be missing, or go while a dialog is open.
struct TServed {
    explicit TServed(QWidget* control);

    QPointer<TPixolanView> View;
    QPointer<QWidget> Editor; // of a view, the one that is open
};

TBoxFace FaceOfBox(int id, const TServed& served);
// For a drop-down button, the click beside its arrow. The ID to report afterwards; 0 for none.
int ClickSpecialControl(int id, QWidget& control, const TServed& served);
// Enabled, down, the chosen shape.
void RefreshSpecialControl(int id, QAction& action, QWidget& control, const TServed& served);
// The histories and the alignments. False for any other ID.
bool FillSpecialMenu(int id, QMenu& menu, const TServed& served);
int AlignmentIcon(const TServed& served);

}
