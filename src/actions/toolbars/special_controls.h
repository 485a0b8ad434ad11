// What the controls of a toolbar that are no plain commands show and do, by their IDs.
#pragma once

#include <QPointer>

#include "actions/pxxActions.h"
#include "actions/toolbars/painted_box.h"

class QMenu;

namespace pixolan {

// A drop-down button for a view. As a command it keeps itself up to date; its tag says which it is.
class TViewDropDown : public TBasePixolanViewAction {
public:
    explicit TViewDropDown(QObject* owner) : TBasePixolanViewAction(owner) {}
    void UpdateTarget(QObject* target) override;
    void ExecuteTarget(QObject*) override {
        if (const std::function<void()> click = Click) // which may free the button
            click();
    }

    std::function<void()> Click; // beside the arrow

private:
    bool MeetsNeeds(TPixolanView&) const override { return true; }
    bool CanRun(TPixolanView& view) override;
    bool IsOn(TPixolanView& view) override;
};

// What a toolbar works on. Either may be missing, or go while a dialog is open.
struct TServed {
    explicit TServed(QWidget* control);

    QPointer<TPixolanView> View;
    QPointer<QWidget> Editor; // of a view, the one that is open
};

TBoxFace FaceOfBox(int id, const TServed& served);
// For a drop-down button, the click beside its arrow. The ID to report afterwards; 0 for none.
int ClickSpecialControl(int id, QWidget& control, const TServed& served);
// For the boxes, the list of shapes and the alignment button.
void RefreshSpecialControl(int id, QAction& action, QWidget& control, const TServed& served);
// The histories and the alignments. False for any other ID.
bool FillSpecialMenu(int id, QMenu& menu, const TServed& served);
int AlignmentIcon(const TServed& served);

}
