// The controls of a toolbar that are not plain commands: what they show and do, by their IDs.
#pragma once

#include <QPointer>

#include "actions/pxxActions.h"
#include "actions/toolbars/painted_box.h"

class QMenu;

namespace pixolan {

// A drop-down button for a view. As a command it updates itself; its tag is the ID of the button.
class TViewDropDown : public TBasePixolanViewAction {
public:
    explicit TViewDropDown(QObject* owner) : TBasePixolanViewAction(owner) {}
    void UpdateTarget(QObject* target) override;
    void ExecuteTarget(QObject*) override {
        if (const std::function<void()> click = Click) // a copy, as the call may free the button
            click();
    }

    std::function<void()> Click; // for a click beside the arrow

private:
    bool MeetsNeeds(TPixolanView&) const override { return true; }
    bool CanRun(TPixolanView& view) override;
    bool IsOn(TPixolanView& view) override;
};

// What a toolbar works on. Either member may be null, or be destroyed while a dialog is open.
struct TServed {
    explicit TServed(QWidget* control);

    QPointer<TPixolanView> View;
    QPointer<QWidget> Editor; // for a view, its open text editor
};

TBoxFace FaceOfBox(int id, const TServed& served);
// Handles a click; on a drop-down button, one beside its arrow. Returns the ID to report afterwards, or 0 for
// none.
int ClickSpecialControl(int id, QWidget& control, const TServed& served);
// Updates a box, the list of shapes or the alignment button.
void RefreshSpecialControl(int id, QAction& action, QWidget& control, const TServed& served);
// Fills the menus of undo, redo and alignment. Returns false for any other ID.
bool FillSpecialMenu(int id, QMenu& menu, const TServed& served);
int AlignmentIcon(const TServed& served);

}
