// Ready-made commands for the layers of a viewer.
//
// Commands by subject, with their source files in commands/:
//   adding, merging, arranging, aligning    layer_stack_commands.cpp
//   opening and saving                      file_commands.cpp
//   mouse modes                             layer_mouse_commands.cpp
//   the selected layer                      layer_commands.cpp
//   properties by name                      layer_property_commands.cpp
//   font and alignment of its text          layer_text_commands.cpp
#pragma once

#include "actions/pxxActions.h"

namespace pixolan {

// ---- Adding, merging, arranging, aligning -----------------------------------------------------------------

// The new layer is inserted above the current one.
class TPixolanViewLayersAdd : public TBasePixolanViewAction {
public:
    explicit TPixolanViewLayersAdd(QObject* owner = nullptr) : TPixolanViewLayersAdd(Row, owner) {}
    TPXLayerKind LayerKind() const { return fLayerKind; }
    void SetLayerKind(TPXLayerKind kind); // ignored by the commands that are named after a kind
    bool UseNewLayerDialog = false;
    TPXShape Shape = pxsRectangle;
    // Shown in the language of the settings if it is among the words.
    QString DefaultText = QStringLiteral("Double-click to edit text");

protected:
    TPixolanViewLayersAdd(const TRow& row, QObject* owner)
        : TBasePixolanViewAction(row, owner), fLayerKind(TPXLayerKind(row.value)) {}
    bool Run(TPixolanView& view) override;

private:
    static const TRow Row;
    TControlScope SetLayerDefaults();
    void AddByDialog(TPixolanView& view);
    int Insert(TPixolanView& view, const QString& fileName);

    TPXLayerKind fLayerKind;
};

PX_ACTION(TPixolanViewImageLayersAdd, TPixolanViewLayersAdd);
PX_ACTION(TPixolanViewShapeLayersAdd, TPixolanViewLayersAdd);
PX_ACTION(TPixolanViewLineLayersAdd, TPixolanViewLayersAdd);
PX_ACTION(TPixolanViewPolylineLayersAdd, TPixolanViewLayersAdd);
PX_ACTION(TPixolanViewAngleLayersAdd, TPixolanViewLayersAdd);
PX_ACTION(TPixolanViewTextLayersAdd, TPixolanViewLayersAdd);

PX_ACTION(TPixolanViewLayersMerge, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersMergeToBackground, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersMergeAll, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersRemoveCurrent, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersMoveSendToBack, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersMoveSendBackward, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersMoveBringForward, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersMoveBringToFront, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersSelectAll, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersGroup, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersUngroup, TBasePixolanViewAction);

class TPixolanViewLayersCropBackground : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPixolanViewLayersCropBackground, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    int FillAlpha = 255;
    bool AllowReduce = true;
    bool AllowEnlarge = true;
};

class TPixolanViewLayersAlign : public TBasePixolanViewAction {
protected:
    TPixolanViewLayersAlign(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
};

PX_ACTION(TPixolanViewLayersAlignLeftEdges, TPixolanViewLayersAlign);
PX_ACTION(TPixolanViewLayersAlignRightEdges, TPixolanViewLayersAlign);
PX_ACTION(TPixolanViewLayersAlignTopEdges, TPixolanViewLayersAlign);
PX_ACTION(TPixolanViewLayersAlignBottomEdges, TPixolanViewLayersAlign);
PX_ACTION(TPixolanViewLayersAlignHorizontalCenters, TPixolanViewLayersAlign);
PX_ACTION(TPixolanViewLayersAlignVerticalCenters, TPixolanViewLayersAlign);
PX_ACTION(TPixolanViewLayersMatchWidth, TPixolanViewLayersAlign);
PX_ACTION(TPixolanViewLayersMatchHeight, TPixolanViewLayersAlign);

// ---- Opening and saving -----------------------------------------------------------------------------------

class TPixolanViewLayersPromptToOpen : public TPixolanViewFileAction {
    PX_ACTION_ROW(TPixolanViewLayersPromptToOpen, TPixolanViewFileAction);

    bool Run(TPixolanView& view) override;

public:
    QString DialogTitle;
    bool LockToQZN = false; // only layers files are offered
};

class TPixolanViewLayersSave : public TPixolanViewFileAction {
    PX_ACTION_ROW(TPixolanViewLayersSave, TPixolanViewFileAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    bool EnableOnlyWhenChanged = true;
    bool AutoSaveMerged = true; // if the format can't hold layers and the user agrees
};

class TPixolanViewLayersPromptToSave : public TPixolanViewFileAction {
    PX_ACTION_ROW(TPixolanViewLayersPromptToSave, TPixolanViewFileAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    QString DialogTitle;
    bool LockToQZN = false;
    bool AutoSaveMerged = true;
    // Proposes the type of the picture's own file, even if layers have been added since. Otherwise a picture
    // with layers is proposed a layers file.
    bool OffersOwnType = false;
};

// ---- Mouse modes ------------------------------------------------------------------------------------------

// The constructors of these commands take `AllowEditing` after the owner.
class TPixolanViewMouseInteractLayers : public TBasePixolanViewAction {
public:
    bool Exclusive = false; // switching on ends all other modes
    bool AllowEditing;      // also allows moving the layers, or their points

protected:
    TPixolanViewMouseInteractLayers(const TRow& row, QObject* owner, bool allowEditing = false);
    bool IsOn(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
    virtual void SwitchedOn(TPixolanView&) {}

private:
    TPXMouseInteractLayerItem Item() const { return TPXMouseInteractLayerItem(fRow.value); }

    TPXMouseInteractLayers fExtraInteracts;
};

class TPixolanViewMouseEditLayers : public TPixolanViewMouseInteractLayers {
    PX_ACTION_ROW(TPixolanViewMouseEditLayers, TPixolanViewMouseInteractLayers);

public:
    bool AllowPointEditing() const { return AllowEditing; }
    void SetAllowPointEditing(bool allow) { AllowEditing = allow; }
};

class TPixolanViewMouseCreateImageLayers : public TPixolanViewMouseInteractLayers {
    PX_ACTION_ROW(TPixolanViewMouseCreateImageLayers, TPixolanViewMouseInteractLayers);

    void SwitchedOn(TPixolanView& view) override;

public:
    bool PromptForImage = true;
};

PX_ACTION(TPixolanViewMouseCreateShapeLayers, TPixolanViewMouseInteractLayers);
class TPixolanViewMouseCreateTextLayers : public TPixolanViewMouseInteractLayers {
    PX_ACTION_ROW(TPixolanViewMouseCreateTextLayers, TPixolanViewMouseInteractLayers);

    void SwitchedOn(TPixolanView& view) override;
};

PX_ACTION(TPixolanViewMouseClickCreateLineLayers, TPixolanViewMouseInteractLayers);
PX_ACTION(TPixolanViewMouseClickCreatePolylineLayers, TPixolanViewMouseInteractLayers);
PX_ACTION(TPixolanViewMouseClickCreateAngleLayers, TPixolanViewMouseInteractLayers);

// ---- The selected layer -----------------------------------------------------------------------------------

PX_ACTION(TPXImageLayerExecuteOpenDialog, TBasePixolanViewAction);
PX_ACTION(TPXLayerRename, TBasePixolanViewAction);
PX_ACTION(TPXLineLayerShowLabel, TBasePixolanViewAction);
PX_ACTION(TPXLayerBorderWidth, TBasePixolanViewAction);
PX_ACTION(TPXLayerFill, TBasePixolanViewAction);
PX_ACTION(TPixolanViewLayersShowPropertiesDialog, TBasePixolanViewAction);

class TPXLayerEditText : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPXLayerEditText, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    // If false, the text is edited in place. Formatted text always is.
    bool UseDialogForLineLayers = true;
    bool UseDialogForTextLayers = false;
};

class TPXLayerBaseRotate : public TBasePixolanViewAction {
public:
    int RotateDegrees = 45;

protected:
    TPXLayerBaseRotate(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
};

PX_ACTION(TPXLayerRotateLeft, TPXLayerBaseRotate);
PX_ACTION(TPXLayerRotateRight, TPXLayerBaseRotate);

class TPXLayerConvertToImageLayer : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPXLayerConvertToImageLayer, TBasePixolanViewAction);

    bool CanRun(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;

public:
    double QualityFactor = 2;
    bool CropAlpha = true;
    bool ConvertImages = true;
};

class TPXLayerBorder : public TBasePixolanViewAction {
    PX_ACTION_ROW(TPXLayerBorder, TBasePixolanViewAction);

    bool Run(TPixolanView& view) override;

public:
    int BorderWidth = 2;
};

class TPXLineLayerBaseCurve : public TBasePixolanViewAction {
public:
    double AdjustAmount = 0.2; // a step of 1 / Curve

protected:
    TPXLineLayerBaseCurve(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    bool Run(TPixolanView& view) override;
};

PX_ACTION(TPXLineLayerIncreaseCurve, TPXLineLayerBaseCurve);
PX_ACTION(TPXLineLayerDecreaseCurve, TPXLineLayerBaseCurve);

// ---- Properties by name -----------------------------------------------------------------------------------

// Writes one property of all selected layers.
class TPXLayersSetPropertiesAction : public TBasePixolanViewAction {
protected:
    TPXLayersSetPropertiesAction(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    bool Run(TPixolanView& view) override;
    virtual QString LayerProp() const { return QLatin1String(fRow.property); }
    // By default the opposite of the check mark. If it is empty, the command does nothing.
    virtual std::optional<QString> NewValue(TPixolanView& view);
};

PX_ACTION(TPXLayerSizeToFit, TPXLayersSetPropertiesAction);
PX_ACTION(TPXImageLayerRestoreSize, TPXLayersSetPropertiesAction);
PX_ACTION(TPXPolylineLayerPolylineClosed, TPXLayersSetPropertiesAction);

class TPXAngleLayerInvertAngle : public TPXLayersSetPropertiesAction {
public:
    explicit TPXAngleLayerInvertAngle(QObject* owner = nullptr);
    void UpdateLanguage() override;

private:
    static const TRow Row;
};

class TPXLayerRestoreAspectRatio : public TPXLayersSetPropertiesAction {
    PX_ACTION_ROW(TPXLayerRestoreAspectRatio, TPXLayersSetPropertiesAction);

    QString LayerProp() const override;

public:
    bool PreferredOnly = true;
};

class TPXLayerBaseFlip : public TPXLayersSetPropertiesAction {
protected:
    TPXLayerBaseFlip(const TRow& row, QObject* owner) : TPXLayersSetPropertiesAction(row, owner) {}
    bool CanRun(TPixolanView& view) override;
    bool IsOn(TPixolanView& view) override;
    std::optional<QString> NewValue(TPixolanView& view) override;
};

PX_ACTION(TPXLayerFlipHorz, TPXLayerBaseFlip);
PX_ACTION(TPXLayerFlipVert, TPXLayerBaseFlip);

class TPXLineLayerBaseShape : public TPXLayersSetPropertiesAction {
public:
    int Shape = -1; // a TPXLineEndShape to switch on and off; -1 steps through all shapes

protected:
    TPXLineLayerBaseShape(const TRow& row, QObject* owner) : TPXLayersSetPropertiesAction(row, owner) {}
    bool CanRun(TPixolanView& view) override;
    bool IsOn(TPixolanView& view) override;
    std::optional<QString> NewValue(TPixolanView& view) override;

private:
    std::optional<int> CurrentShape(TPixolanView& view) const;
};

PX_ACTION(TPXLineLayerStartShape, TPXLineLayerBaseShape);
PX_ACTION(TPXLineLayerEndShape, TPXLineLayerBaseShape);

class TPXAngleLayerBaseStep : public TPXLayersSetPropertiesAction {
public:
    int Step = 5; // degrees

protected:
    TPXAngleLayerBaseStep(const TRow& row, QObject* owner) : TPXLayersSetPropertiesAction(row, owner) {}
    std::optional<QString> NewValue(TPixolanView&) override { return QString::number(Step); }
};

PX_ACTION(TPXAngleLayerIncreaseAngle, TPXAngleLayerBaseStep);
PX_ACTION(TPXAngleLayerDecreaseAngle, TPXAngleLayerBaseStep);

// ---- Font and alignment of its text -----------------------------------------------------------------------

// Changes text layers and the labels of lines, or the selected text if formatted text is being edited in
// place.
class TPXLayersSetTextPropertiesAction : public TBasePixolanViewAction {
protected:
    TPXLayersSetTextPropertiesAction(const TRow& row, QObject* owner) : TBasePixolanViewAction(row, owner) {}
    bool CanRun(TPixolanView& view) override;
    bool IsOn(TPixolanView& view) override;
    bool Run(TPixolanView& view) override;
};

PX_ACTION(TPXLayerFontSelect, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerFontColorSelect, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerFontSize, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerFontBold, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerFontItalic, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerFontUnderline, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerTextAlignLeft, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerTextAlignRight, TPXLayersSetTextPropertiesAction);
PX_ACTION(TPXLayerTextAlignCenter, TPXLayersSetTextPropertiesAction);

}
