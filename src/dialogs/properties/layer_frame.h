// The controls of the layer properties editor: a heading and seven tabs.
#pragma once

#include <QPlainTextEdit>

#include "dialogs/forms/captions.h"
#include "platform/graphics/canvas.h"

class QLineEdit;
class QListWidget;
class QSlider;
class QSpinBox;
class QVBoxLayout;

namespace pixolan {

class TPXColorButton;
class TPXLayer;
class TPXOwnerDrawComboBox;
class TPXRichEdit;

// How the lists draw their samples.
struct TListLook {
    bool ShowText = true;
    TColor ShapeColor = TColor(0x3539E5);
    TColor GradientColor1 = TColor(0x3539E5);
    TColor GradientColor2 = TColor(0xFF7642);
};

// Plain text in several lines, which end in CR LF.
class TPXMemo : public QPlainTextEdit {
public:
    TPXMemo();

    QString Text() const;
    void SetText(const QString& text); // keeps the caret if the text is the same
    bool WantReturns = true;           // false: Return is left to the form

    QSize sizeHint() const override { return {185, 60}; }

protected:
    void keyPressEvent(QKeyEvent* event) override;
};

// The layouts keep the frame large enough for all its controls. A number and its arrows are one control with
// two names.
class TPXBaseLayerPropsFrame : public QWidget {
public:
    explicit TPXBaseLayerPropsFrame(QWidget* parent = nullptr);

    void UpdateLanguage();
    void SetListLook(const TListLook& look);
    // Called for the first layer with formatted text. The editor replaces the memo while such a layer is
    // shown.
    void CreateRichEditor();
    // Enables and shows controls according to the layer and to the boxes that are ticked.
    void UpdateControlStates(TPXLayer& layer);

    QLabel* lblSelectedLayer;
    QTabWidget* pgcLayers;
    QWidget *tabGeneral, *tabStyle, *tabShape, *tabLine, *tabText, *tabAngle, *tabAdvanced;

    // General
    QLabel *lblName, *lblPosition, *lblPosX, *lblPosY, *lblWidth, *lblHeight, *lblRotate;
    QLineEdit* edtName;
    QCheckBox *chkLayerVisible, *chkLayerCropped, *chkIsMask, *chkMaskInverted, *chkPolylineClosed,
        *chkLayerLocked, *chkAspectRatio;
    QPushButton *btnResetAR, *btnRestoreSize;
    QSpinBox *updRotate, *updPosX, *updPosY, *updWidth, *updHeight;
    QSpinBox *&edtRotate = updRotate, *&edtPosX = updPosX, *&edtPosY = updPosY, *&edtWidth = updWidth,
             *&edtHeight = updHeight;

    // Style
    QLabel *lblBorderWidth, *lblFillOpacity, *lblGradient, *lblOpacity, *lblOperation, *lblEffects,
        *lblInnerGlowColor, *lblOuterGlowColor, *lblSSIntensity;
    QCheckBox *chkBorder, *chkFill, *chkInnerGlow, *chkOuterGlow, *chkSoftShadow, *chkFeather;
    TPXColorButton *btnBorderColor, *btnFillColor, *btnFillColor2, *btnInnerGlowColor, *btnOuterGlowColor;
    QSlider *trkFillOpacity, *trkOpacity;
    TPXOwnerDrawComboBox* cmbGradient;
    QComboBox* cmbOperation;
    QSpinBox *updBorderWidth, *updInnerGlow, *updOuterGlow, *updSoftShadow, *updSSIntensity, *updEdgeFeather;
    QSpinBox *&edtBorderWidth = updBorderWidth, *&edtInnerGlow = updInnerGlow, *&edtOuterGlow = updOuterGlow,
             *&edtSoftShadow = updSoftShadow, *&edtSSIntensity = updSSIntensity,
             *&edtEdgeFeather = updEdgeFeather;

    // Shape
    QLabel *lblShape, *lblModifier, *lblAutoCurving;
    QListWidget* lbxShape;
    QSlider* trkAutoCurving;
    QSpinBox *updModifier, *&edtModifier = updModifier;

    // Line
    QLabel *lblLineLabel, *lblLabelPosition, *lnkEditText, *lblLineShapes, *lblStartShape, *lblEndShape,
        *lblShapeSize, *lblLineOther, *lblLineStyle;
    QComboBox* cmbLabelPosition;
    TPXOwnerDrawComboBox *cmbStartShape, *cmbEndShape, *cmbLineStyle;
    QCheckBox *chkRulerMode, *chkLineCurve;
    QSlider* trkLineCurve;
    QSpinBox *updShapeSize, *&edtShapeSize = updShapeSize;

    // Text
    QLabel *lblText, *lblFontSize, *lblFontColor, *lblTextBorder, *lblAlignment, *lblTextLayout,
        *lblTextShape;
    TPXMemo* memText;
    TPXRichEdit* RichEditor = nullptr;
    TPXColorButton *btnFontColor, *btnTextBorder;
    QCheckBox *chkFontBold, *chkFontItalics, *chkReadOnly, *chkAutoSize, *chkWordWrap;
    QPushButton *btnSetFont, *btnRemoveFormatting;
    QComboBox *cmbAlignment, *cmbTextLayout;
    TPXOwnerDrawComboBox* cmbTextShape;
    QSpinBox *updFontSize, *updTextBorder, *&edtFontSize = updFontSize, *&edtTextBorder = updTextBorder;

    // Angle
    QLabel *lblStartAngle, *lblSweepAngle, *lblAngleFontSize, *lblAngleFontColor;
    TPXColorButton* btnAngleFontColor;
    QCheckBox *chkAngleFontBold, *chkAngleFontItalics;
    QPushButton *btnSetAngleFont, *btnInvertAngle;
    QSpinBox *updStartAngle, *updSweepAngle, *updAngleFontSize;
    QSpinBox *&edtStartAngle = updStartAngle, *&edtSweepAngle = updSweepAngle,
             *&edtAngleFontSize = updAngleFontSize;

    // Advanced
    TPXMemo* memProps;
    QPushButton* btnUpdateProps;

private:
    QWidget* NewGeneralTab();
    QWidget* NewStyleTab();
    QWidget* NewShapeTab();
    QWidget* NewLineTab();
    QWidget* NewTextTab();
    QWidget* NewAngleTab();
    QWidget* NewAdvancedTab();
    void DrawShape(TCanvas& canvas, const TRect& rect, int index, bool enabled) const;

    void UpdateGeneralStates(TPXLayer& layer);
    void UpdateStyleStates(TPXLayer& layer);
    void UpdateShapeStates(TPXLayer& layer);
    void UpdateTextStates(TPXLayer& layer);

    TPXCaptions fCaptions;
    TListLook fLook;
    QVBoxLayout* fTextPlace;
};

class TPXLayerPropsFrame : public TPXBaseLayerPropsFrame {
public:
    using TPXBaseLayerPropsFrame::TPXBaseLayerPropsFrame;
};

}
