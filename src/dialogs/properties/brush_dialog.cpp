/*
 * Edits the settings of the view's active brush, clone or retouch tool in a dialog with a preview
 * of the brush tip. The constructor builds the controls, fills them from the tool and only then
 * connects them, so that loading doesn't redraw the preview for each field. While the dialog is
 * open, changes go to the controls and the preview; after confirmation, ShowProperties stores them
 * in the active tool or in all three. Load disables controls that don't apply, and storing relies
 * on that state to skip their settings. One slider serves a different setting for each kind of
 * tool, described by a TBrushStrength.
 */
#include <map>

#include <QCheckBox>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QSlider>
#include <QSpinBox>

#include "dialogs/forms/list_items.h"
#include "dialogs/properties/control_grid.h"
#include "dialogs/pxopensavedlg.h"
#include "dialogs/pxxBrushProps.h"
#include "dialogs/pxxColorButton.h"
#include "foundation/text/texts.h"
#include "io/pixolanio.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/fill_tool.h"

namespace pixolan {

// One of the settings that the slider can control.
struct TBrushStrength {
    // The label text of the slider. Minimum and Maximum are its range in steps, not in units of
    // the setting.
    TMsgLanguageWords Name;
    int Minimum;
    int Maximum;
    // Both use steps of the slider. They are empty if the tool has nothing to set.
    std::function<int(TPixolanView&, TPXCursorToolInteraction&)> Get = {};
    std::function<void(TPixolanView&, TPXCursorToolInteraction&, int)> Set = {};
};

namespace {

// In the order of the list.
constexpr TPXCursorShape Shapes[] = {pxcsCircle, pxcsRectangle, pxcsRoundRect};

// `setting` returns the variable. `steps` is the number of slider steps per unit.
template <typename Finder>
TBrushStrength Strength(TMsgLanguageWords name, int minimum, int maximum, Finder setting, double steps = 1) {
    // Builds both directions from one finder, so reading and writing can't refer to different
    // variables. With 100 steps per unit, a value of 0.25 puts the slider at 25, and position 40
    // stores 0.4.
    return {name, minimum, maximum,
            [=](TPixolanView& view, TPXCursorToolInteraction& tool) {
                return RoundCoordinate(setting(view, tool) * steps);
            },
            [=](TPixolanView& view, TPXCursorToolInteraction& tool, int position) {
                // This must stay a reference, as a copy would take the new value and leave the
                // setting as it was.
                auto& value = setting(view, tool);
                // The division is done in double and then converted to the type of the variable,
                // so the same code serves whole numbers and fractions.
                value = std::remove_reference_t<decltype(value)>(position / steps);
            }};
}

// The finder ignores the tool it is given and goes to the retouch tool of the view. Storing to
// several tools therefore just writes the same variable again.
template <typename T>
auto Retouching(T TPXRetouchToolInteraction::*setting) {
    return [setting](TPixolanView& view, auto&) -> T& { return view.RetouchTool().*setting; };
}

// Unlike the other strengths, this one works on the tool that is passed in, so each tool gets its
// own value. There must be only one such object, because Store recognizes the shared opacity by
// its address.
const TBrushStrength& Opacity() {
    static const TBrushStrength opacity =
        Strength(PXMsg_Opacity, 0, 255, [](auto&, auto& tool) -> int& { return tool.Transparency; });
    return opacity;
}

// Both erasers have settings from 0 to 1 that the slider shows as 0 to 100. The tolerance is part
// of the view's chroma key options and not of the brush, so a change there reaches whatever else
// reads those options.
const TBrushStrength& StrengthOf(TPXBrushFill fill) {
    static const TBrushStrength eraser = Strength(
        PXMsg_EraserOpacity, 0, 100,
        [](auto& view, auto&) -> double& { return view.BrushTool().EraserOpacity; }, 100);
    static const TBrushStrength tolerance = Strength(
        PXMsg_Tolerance, 0, 100, [](auto& view, auto&) -> double& { return view.ChromaKeyOptions.Tolerance; },
        100);
    return fill == pxbfEraser ? eraser : fill == pxbfSmartEraser ? tolerance : Opacity();
}

const TBrushStrength& StrengthOf(TPXRetouchMode mode) {
    using R = TPXRetouchToolInteraction;
    // The map is static so that the returned references outlive the call. Swirl uses ten steps per
    // unit: its range of 1 to 20 means 0.1 to 2, and position 15 stores 1.5.
    static const std::map<TPXRetouchMode, TBrushStrength> strengths = {
        {pxrmSmudge, Strength(PXMsg_SmudgePressure, 0, 100, Retouching(&R::SmudgePressure))},
        {pxrmBlur, Strength(PXMsg_BlurRadius, 1, 20, Retouching(&R::BlurRadius))},
        {pxrmAutoSharpen, Strength(PXMsg_Intensity, 0, 100, Retouching(&R::AutoSharpenIntensity))},
        {pxrmSharpen, Strength(PXMsg_Intensity, 1, 100, Retouching(&R::SharpenIntensity))},
        {pxrmSmooth, Strength(PXMsg_SmoothRadius, 1, 30, Retouching(&R::SmoothRadius))},
        {pxrmPixelize, Strength(PXMsg_BlockSize, 1, 30, Retouching(&R::PixelizeBlockSize))},
        {pxrmBrightness, Strength(PXMsg_Brightness, -255, 255, Retouching(&R::BrightnessAdjustment))},
        {pxrmSaturation, Strength(PXMsg_Saturation, -100, 100, Retouching(&R::SaturationAmount))},
        {pxrmSwirl, Strength(PXMsg_Rotation, 1, 20, Retouching(&R::SwirlTwists), 10)}};
    // Modes without an entry, such as pxrmWarp, get this strength without functions. Load then
    // disables the slider, and Store writes nothing for it.
    static const TBrushStrength none{PXMsg_Opacity, 0, 255};
    const auto found = strengths.find(mode);
    return found != strengths.end() ? found->second : none;
}

// The clone tool is neither of these two types and so gets the opacity.
const TBrushStrength& StrengthOf(const TPXCursorToolInteraction& tool) {
    if (const auto* brush = dynamic_cast<const TPXBrushToolInteraction*>(&tool))
        return StrengthOf(brush->BrushFill());
    if (const auto* retouch = dynamic_cast<const TPXRetouchToolInteraction*>(&tool))
        return StrengthOf(retouch->RetouchMode());
    return Opacity();
}

// The retouch tool is tested first, and the brush tool is the answer if neither of the other modes
// is on. The dialog can thus open even when no such tool is in use.
TPXCursorToolInteraction& ActiveTool(TPixolanView& view) {
    if (view.MouseInteractGeneral().Has(miRetouchTool))
        return view.RetouchTool();
    if (view.MouseInteractGeneral().Has(miCloneTool))
        return view.CloneTool();
    return view.BrushTool();
}

// The result is false for a null brush, so callers may use the pointer without another test once
// this returns true.
bool HasFill(const TPXBrushToolInteraction* brush, TSet<TPXBrushFill> fills) {
    return brush && fills.Has(brush->BrushFill());
}

// Choosing a gradient turns a solid brush into a gradient, and choosing none turns it back.
TPXBrushFill FillWith(const QComboBox& gradients, TPXBrushFill fill) {
    // A disabled list means that the fill has no gradient to choose, so a spray or an image stays
    // as it is.
    return !gradients.isEnabled() ? fill : gradients.currentIndex() > gpgNone ? pxbfGradient : pxbfSolid;
}

}

TPXBrushProps::TPXBrushProps(TPixolanView& view)
    : TPXDialogForm(&view), fPixolanView(&view), fTool(ActiveTool(view)),
      fBrush(dynamic_cast<TPXBrushToolInteraction*>(&fTool)), fStrength(StrengthOf(fTool)) {
    CreateControls();
    Load();
    ConnectControls();
    ControlChange(nullptr);
    UseFont(view.IO().PreviewFontEnabled, view.IO().PreviewFont);
}

void TPXBrushProps::CreateControls() {
    fCaptions.Caption(this, PXMsg_BrushProperties);
    TControlGrid grid(fCaptions, 3);
    lblBrushProps = grid.Heading(PXMsg_BrushProperties);
    grid.Row({lblBrushShape = grid.Label(PXMsg_Shape), {cmbBrushShape = new QComboBox, 2}});
    grid.Row({lblBrushColor = grid.Label(PXMsg_Color), btnBrushColor = grid.Color(PXMsg_SelectColor, clRed)});
    cmbGradient = grid.DrawnList(GradientNames(), PXMsg_Gradient);
    cmbGradient->setMinimumWidth(140);
    btnBrushColor2 = grid.Color(PXMsg_ClickToSetTheGradientColor, clYellow);
    grid.Row({lblGradient = grid.Label(PXMsg_Gradient), {SideBySide({cmbGradient, btnBrushColor2}), 2}});
    // The colors are read from the buttons at the time of drawing. A new color therefore shows
    // only after a repaint, which the handler in ConnectControls asks for.
    cmbGradient->OnDrawItem = [this](TCanvas& canvas, const TRect& rect, int index, bool enabled) {
        DrawGradientComboItem(canvas, rect, enabled, cmbGradient->itemText(index),
                              btnBrushColor2->SelectedColor(), btnBrushColor->SelectedColor(),
                              TPXGDIPlusGradient(index));
    };
    grid.Row(
        {lblBrushWidth = grid.Label(PXMsg_Width), updBrushWidth = grid.Number(1, 1000, 1, PXMsg_BrushSize)});
    grid.Row({lblBrushHeight = grid.Label(PXMsg_Height),
              updBrushHeight = grid.Number(1, 1000, 1, PXMsg_BrushSize),
              chkLink = fCaptions.NewCheckBox(PXMsg_Lock, PXMsg_LockAspectRatio)});
    lblOtherProps = grid.Heading(PXMsg_Other);
    grid.Row(
        {lblRotation = grid.Label(PXMsg_Rotation), updRotate = grid.Number(-360, 360, 0, PXMsg_Rotation)});
    updRotate->setSingleStep(15);
    grid.Row({lblFeathering = grid.Label(PXMsg_Feathering),
              updFeathering = grid.Number(0, 1000, 0, PXMsg_Feathering)});
    // Label and range are fixed here for the life of the dialog, which is why fStrength must be
    // known before the controls are created.
    grid.Row({lblTrackbar = grid.Label(fStrength.Name),
              {Trackbar = grid.Track(fStrength.Minimum, fStrength.Maximum, fStrength.Maximum), 2}});
    Trackbar->setPageStep(25);
    Trackbar->setTickInterval(25);
    Trackbar->setTickPosition(QSlider::TicksBothSides);
    QWidget* settings = grid.Page();
    settings->layout()->setContentsMargins({});

    pxvPreview = new TPixolanView;
    pxvPreview->SetScrollBars(ssNone);
    pxvPreview->SetBorder(false);
    pxvPreview->MouseWheelParams.Action = pxvPreview->MouseWheelParamsAlt.Action = pxmwNone;
    pxvPreview->SetBackground(clSilver);
    pxvPreview->SetAutoShrink(true);
    pxvPreview->setFocusPolicy(Qt::NoFocus);
    pxvPreview->setMinimumSize(140, 140);
    // The image's own size must not influence the layout; the preview takes the space that is
    // left, but at least the minimum above.
    pxvPreview->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    grpPreview = fCaptions.NewGroup(PXMsg_Preview);
    (new QVBoxLayout(grpPreview))->addWidget(pxvPreview);
    btnLoadBrush = fCaptions.NewButton({PXMsg_LoadBrush, "..."}, PXMsg_LoadAnImageFromFile);

    auto* form = new QGridLayout(this);
    form->setHorizontalSpacing(14);
    form->addWidget(settings, 0, 0, 2, 1);
    form->addWidget(grpPreview, 0, 1);
    form->addWidget(btnLoadBrush, 1, 1);
    form->addWidget(NewButtons(), 2, 0, 1, 2);
    form->setRowStretch(0, 1);
    form->setColumnStretch(1, 1);
}

// From the tool to the form

void TPXBrushProps::Load() {
    const bool paintsImage = HasFill(fBrush, {pxbfImage});
    // The entries must keep the order of Shapes, as the list index is used to look up the shape
    // there.
    std::vector<TPXWording> shapes{PXMsg_Circle, PXMsg_Rectangle};
    if (HasFill(fBrush, {pxbfSolid, pxbfGradient, pxbfSpray, pxbfTexturedSpray}))
        shapes.push_back(PXMsg_RoundRect);
    else if (fTool.BrushShape() == pxcsRoundRect)
        fTool.SetBrushShape(pxcsRectangle);
    fCaptions.Items(cmbBrushShape, shapes);
    const TPXCursorShape shape = fTool.BrushShape();
    // The default shape means a rectangle for an image brush and a circle for all others.
    const bool isRectangle = shape == pxcsRectangle || (shape == pxcsDefault && paintsImage);
    cmbBrushShape->setCurrentIndex(shape == pxcsRoundRect ? 2 : isRectangle ? 1 : 0);
    const auto* retouch = dynamic_cast<TPXRetouchToolInteraction*>(&fTool);
    EnableControls(!retouch || retouch->RetouchMode() != pxrmWarp, {lblBrushShape, cmbBrushShape});

    LoadColors();

    // The lock starts out on when both sizes are equal, for example 20 by 20, and off for 20 by
    // 30.
    chkLink->setChecked(fTool.BrushWidth() == fTool.BrushHeight());
    ShowNumber(*updBrushWidth, fTool.BrushWidth());
    ShowNumber(*updBrushHeight, fTool.BrushHeight());
    // A brush whose image fixes its size gets disabled size fields, and Store then leaves the
    // sizes alone.
    EnableControls(!paintsImage || !fBrush->BrushImageSizeLocked,
                   {lblBrushWidth, updBrushWidth, lblBrushHeight, updBrushHeight, chkLink});
    btnLoadBrush->setVisible(paintsImage);
    if (paintsImage)
        fBrushImage.Assign(fBrush->BrushImage());

    EnableControls(fBrush, {lblRotation, updRotate});
    if (fBrush)
        ShowNumber(*updRotate, RoundCoordinate(fBrush->BrushRotate()));
    // Feathering is loaded for every tool, while rotation exists only for the brush.
    ShowNumber(*updFeathering, fTool.Feathering());
    EnableControls(bool(fStrength.Get), {lblTrackbar, Trackbar});
    if (fStrength.Get)
        Trackbar->setValue(fStrength.Get(*fPixolanView, fTool));
    // This is read back from the slider, because rounding and the slider's range may have changed
    // the value. A tolerance of 0.123 stands at 12, and Store keeps 0.123 unless the slider is
    // moved away from 12.
    fLoadedStrength = Trackbar->value();
}

void TPXBrushProps::LoadColors() {
    // A true result also means that fBrush isn't null, which the use of its color below depends
    // on.
    const bool hasColor = HasFill(
        fBrush, {pxbfSolid, pxbfGradient, pxbfSpray, pxbfTextured, pxbfCenteredTexture, pxbfTexturedSpray});
    EnableControls(hasColor, {lblBrushColor, btnBrushColor});
    EnableControls(HasFill(fBrush, {pxbfSolid, pxbfGradient}), {lblGradient, cmbGradient});
    if (hasColor)
        btnBrushColor->SetSelectedColor(fBrush->BrushColor);
    // A gradient between two equal colors looks solid and isn't loaded, so the list and the second
    // button keep the state that CreateControls gave them.
    if (HasFill(fBrush, {pxbfGradient}) && fBrush->BrushColor != fBrush->BrushColor2) {
        btnBrushColor2->SetSelectedColor(fBrush->BrushColor2);
        cmbGradient->setCurrentIndex(fBrush->BrushGradient);
    }
}

// While it is open

void TPXBrushProps::ConnectControls() {
    // The control is passed on as the sender, because ControlChange has to know which of the two
    // sizes was edited.
    const auto watch = [this](auto* control, auto signal) {
        connect(control, signal, this, [this, control] { ControlChange(control); });
    };
    for (QSpinBox* field : {updBrushWidth, updBrushHeight, updRotate, updFeathering})
        watch(field, &QSpinBox::valueChanged);
    watch(cmbBrushShape, &QComboBox::currentIndexChanged);
    watch(cmbGradient, &QComboBox::currentIndexChanged);
    watch(chkLink, &QCheckBox::toggled);
    watch(Trackbar, &QSlider::valueChanged);
    btnBrushColor->OnChange = btnBrushColor2->OnChange = [this](TPXColorButton& sender) {
        // The entries of the gradient list are painted with both colors, so they have to be
        // repainted along with the preview.
        cmbGradient->update();
        ControlChange(&sender);
    };
    connect(btnLoadBrush, &QPushButton::clicked, this, &TPXBrushProps::LoadBrushImage);
}

// Brings dependent controls into line with a change and redraws the brush tip. The constructor
// passes null to do this once for the loaded values, in which case neither size is copied to the
// other.
void TPXBrushProps::ControlChange(const QWidget* sender) {
    if (chkLink->isChecked() && (sender == chkLink || sender == updBrushWidth || sender == updBrushHeight)) {
        // The lock makes both sizes equal. An edited height of 40 sets the width to 40, while
        // ticking the box copies the width to the height.
        QSpinBox* leader = sender == updBrushHeight ? updBrushHeight : updBrushWidth;
        QSpinBox* follower = sender == updBrushHeight ? updBrushWidth : updBrushHeight;
        // Without the blocker, the change of the other field would call this method again and draw
        // the preview twice.
        const QSignalBlocker quiet(follower);
        ShowNumber(*follower, leader->value());
    }
    // The second color matters only with a gradient. StoreBrush looks at this state to decide
    // whether to write it.
    btnBrushColor2->setEnabled(cmbGradient->isEnabled() && cmbGradient->currentIndex() > gpgNone);
    Trackbar->setToolTip(lblTrackbar->text() + u' ' + QString::number(Trackbar->value()));
    // The tools are destroyed with their view. The slider doesn't change the brush tip.
    if (!fPixolanView || sender == Trackbar)
        return;
    // The tip is drawn from the values of the controls, which are passed as parameters, so the
    // settings needn't be stored first.
    pxvPreview->Assign(
        *fTool.GetBrushPreview({.Width = updBrushWidth->value(),
                                .Height = updBrushHeight->value(),
                                .Fill = FillWith(*cmbGradient, fPixolanView->BrushTool().BrushFill()),
                                .Shape = Shapes[cmbBrushShape->currentIndex()],
                                .Color1 = btnBrushColor->SelectedColor(),
                                .Color2 = btnBrushColor2->SelectedColor(),
                                .Gradient = TPXGDIPlusGradient(cmbGradient->currentIndex()),
                                .Rotate = double(updRotate->value()),
                                .Image = &fBrushImage,
                                .Feathering = updFeathering->value()}));
}

void TPXBrushProps::LoadBrushImage() {
    TOpenPixolanDialog dialog;
    dialog.ModernDialog = PXGlobalSettings().UseWindowsOpenSaveDialogs();
    dialog.Title = LookupMsgWord(PXMsg_LoadAnImageFromFile);
    dialog.ShowFormats = pxsfImagesOnly;
    dialog.ShowAllFrames = false;
    if (!dialog.Execute())
        return;
    // The file is read into a separate bitmap, so the image chosen before stays in use if reading
    // fails or gives an empty image.
    TPXBitmap image;
    if (!image.Read(dialog.FileName()) || image.IsEmpty())
        return ShowErrorMessage(this, NotLoadedText(dialog.FileName()));
    // Only the form's image changes here. The brush gets it in StoreBrush, so cancelling leaves
    // the brush with its own.
    fBrushImage.Swap(image);
    ControlChange(btnLoadBrush);
}

// From the form to the tools

void TPXBrushProps::Store(TPXCursorToolInteraction& tool) const {
    tool.SetBrushShape(Shapes[cmbBrushShape->currentIndex()]);
    // The width field stands for both sizes, as Load enables or disables them together.
    if (updBrushWidth->isEnabled()) {
        tool.SetBrushWidth(updBrushWidth->value());
        tool.SetBrushHeight(updBrushHeight->value());
    }
    tool.SetFeathering(updFeathering->value());
    // All tools share the opacity. Other settings are written only if the slider was moved, as their values
    // may lie between two steps.
    if (fStrength.Set && (&fStrength == &Opacity() || Trackbar->value() != fLoadedStrength))
        fStrength.Set(*fPixolanView, tool, Trackbar->value());
    // fBrush is null if the dialog was opened for another tool. In that case the brush still
    // receives shape, size and feathering when all tools are stored, but keeps its colors, fill,
    // image and rotation.
    if (&tool == fBrush)
        StoreBrush(*fBrush);
    tool.UpdateBrushCursor();
}

void TPXBrushProps::StoreBrush(TPXBrushToolInteraction& brush) const {
    // The color isn't assigned directly, because the call is also given the fill color as a
    // target. An unchanged color skips the call, so a different fill color isn't overwritten.
    if (btnBrushColor->isEnabled() && btnBrushColor->SelectedColor() != brush.BrushColor)
        ApplySelectedColor(*fPixolanView, btnBrushColor->SelectedColor(), {pxccBrushColor, pxccFillColor});
    if (btnBrushColor2->isEnabled())
        brush.BrushColor2 = btnBrushColor2->SelectedColor();
    if (cmbGradient->isEnabled()) {
        brush.BrushGradient = TPXGDIPlusGradient(cmbGradient->currentIndex());
        // With a solid fill, choosing a gradient gives pxbfGradient; with a gradient fill,
        // choosing none gives pxbfSolid.
        brush.SetBrushFill(FillWith(*cmbGradient, brush.BrushFill()));
    }
    if (brush.BrushFill() == pxbfImage)
        brush.BrushImage().Assign(fBrushImage);
    // The field shows whole degrees. A rotation of 22.4 appears as 22 and keeps its fraction
    // unless the user enters another number.
    if (RoundCoordinate(brush.BrushRotate()) != updRotate->value())
        brush.SetBrushRotate(updRotate->value());
}

bool TPXBrushProps::ShowProperties(TPixolanView& view, bool applyAll) {
    TPXBrushProps form(view);
    const bool confirmed = form.ShowModal(&view, pxfBrushProperties);
    // The view may be destroyed while the dialog is open. This test has to come before any use of
    // `view` or its tools, and the exception tells the callers that they can't go on with the view
    // either.
    if (!form.fPixolanView)
        throw EControlDestroyed();
    if (!confirmed)
        return false;
    TPXCursorToolInteraction* const tools[] = {&view.RetouchTool(), &view.CloneTool(), &view.BrushTool()};
    // Without applyAll only the tool that was active on opening is stored, even if the view's mode
    // has changed since.
    for (TPXCursorToolInteraction* tool : tools)
        if (applyAll || tool == &form.fTool)
            form.Store(*tool);
    view.Invalidate();
    return true;
}

// The toolbars are updated only after a confirmed change. If the view is destroyed meanwhile, the
// exception leaves this method before anything else is done.
bool TPixolanView::BrushShowPropertiesDialog(bool applyAll) {
    if (!TPXBrushProps::ShowProperties(*this, applyAll))
        return false;
    PXGlobalSettings().UpdateToolbars(false);
    return true;
}

}
