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

// Shows the active tool: the retouch tool, the clone tool, or else the brush. Tools change only after OK,
// except that a shape with which the tool can't paint is replaced at once.
class TPXBrushProps : public TPXDialogForm {
public:
    // Returns true for OK. `applyAll` also gives the other two tools the settings that they share with the
    // active one.
    static bool ShowProperties(TPixolanView& view, bool applyAll);

    QLabel *lblBrushProps, *lblBrushShape, *lblBrushColor, *lblGradient, *lblBrushWidth, *lblBrushHeight,
        *lblOtherProps, *lblRotation, *lblFeathering, *lblTrackbar;
    QComboBox* cmbBrushShape;
    TPXColorButton *btnBrushColor, *btnBrushColor2;
    TPXOwnerDrawComboBox* cmbGradient;
    // A number and its arrows are one control with two names.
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
    TPXBrushToolInteraction* const fBrush; // the tool if that is the brush, else null
    const TBrushStrength& fStrength;       // what the slider edits
    int fLoadedStrength = 0;
    TPXBitmap fBrushImage;
};

}
