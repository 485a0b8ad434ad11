// The modal dialog for the brush of a view's painting tools.
#pragma once

#include "bitmap/pxxBitmaps.h"
#include "dialogs/forms/dialog_form.h"

class QSlider;
class QSpinBox;

namespace pixolan {

class TPixolanView;
class TPXBrushToolInteraction;
class TPXColorButton;
class TPXCursorToolInteraction;
class TPXOwnerDrawComboBox;
struct TBrushStrength;

// Shows the tool that is active: the retouch tool, the clone tool, or else the brush. No tool changes before
// OK, except that one gives up a shape that it can't paint with.
class TPXBrushProps : public TPXDialogForm {
public:
    // True for OK. With `applyAll` the other two tools get what they have in common with the active one.
    static bool ShowProperties(TPixolanView& view, bool applyAll);

    QLabel *lblBrushProps, *lblBrushShape, *lblBrushColor, *lblGradient, *lblBrushWidth, *lblBrushHeight,
        *lblOtherProps, *lblRotation, *lblFeathering, *lblTrackbar;
    QComboBox* cmbBrushShape;
    TPXColorButton *btnBrushColor, *btnBrushColor2;
    TPXOwnerDrawComboBox* cmbGradient;
    // A number and its arrows are one control, which has both names.
    QSpinBox *updBrushWidth, *updBrushHeight, *updRotate, *updFeathering;
    QSpinBox *&edtBrushWidth = updBrushWidth, *&edtBrushHeight = updBrushHeight, *&edtRotate = updRotate,
             *&edtFeathering = updFeathering;
    QCheckBox* chkLink;
    QPushButton* btnLoadBrush;
    QSlider* Trackbar;
    QGroupBox* grpPreview;
    TPixolanView* pxvPreview;

private:
    explicit TPXBrushProps(TPixolanView& view);

    void CreateControls();
    void Load();
    void LoadColors();
    void ConnectControls();
    void ControlChange(const QWidget* sender);
    void LoadBrushImage();
    void Store(TPXCursorToolInteraction& tool) const;
    void StoreBrush(TPXBrushToolInteraction& brush) const;

    const QPointer<TPixolanView> fPixolanView;
    TPXCursorToolInteraction& fTool;
    TPXBrushToolInteraction* const fBrush; // the same tool when it is the brush, else null
    const TBrushStrength& fStrength;       // what the slider edits
    int fLoadedStrength = 0;
    TPXBitmap fBrushImage;
};

}
