/*
 * Prints a single picture from a large or a small form, which share a base class for the preview
 * and the job. Preview and print both use the prepared picture and the current Layout(), so they
 * follow the same settings. If the component maintains the aspect ratio, a change of the width
 * adjusts the height, and the reverse. The large form has its controls along the top. The small
 * one has them beside the preview and also lets the user change the unit of measurement, which
 * converts the lengths in place.
 */
#include "dialogs/printing/picture_forms.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

#include "dialogs/files/file_cancel.h"
#include "io/pixolanio.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/overlay_buttons.h"

namespace pixolan {

TPXPictureForm::TPXPictureForm(TPixolanIO& io, const TPXPrintPicture& picture, QWidget* over)
    : TPXPageForm(io.PrintPreviewParams(), over, 0, false), IO(io), fPicture(picture) {
    // Without this option the width and the height stay independent, and the picture can be
    // distorted.
    if (!io.PrintingMaintainAR)
        return;
    const QSizeF inches = io.Params().InchesOf(picture.Size);
    // Taken from the size in inches. A picture of 6 x 4 has 1.5, so a width of 9 sets the height
    // to 6, and a height of 3 sets the width to 4.5. As a ratio it holds for centimeters too.
    const double aspect = inches.width() / inches.height();
    // The other field is set quietly, as its own handler would otherwise write back into the field
    // that the user is editing.
    connect(edtWidth, &TPXNumberField::valueChanged, this,
            [=, this](double width) { edtHeight->SetValueQuietly(width / aspect); });
    connect(edtHeight, &TPXNumberField::valueChanged, this,
            [=, this](double height) { edtWidth->SetValueQuietly(height * aspect); });
}

// If no size is stored, the fields propose the picture's own.
void TPXPictureForm::LoadParameters() {
    // This must come before the base class, which overwrites the fields only where a positive size
    // is stored. In the reverse order a stored size would be lost. For a poster the stored values
    // go to the page counts, so the picture's size remains here.
    const QSizeF inches = IO.Params().InchesOf(fPicture.Size);
    SetInches(*edtWidth, inches.width());
    SetInches(*edtHeight, inches.height());
    TPXPageForm::LoadParameters();
}

TPXPrintForm::TPreviewPage TPXPictureForm::DrawPreview(TBitmap& page, TSize maximum) {
    const int count = IO.PreviewPrintImageEx(fPicture, page, maximum, nullptr, Layout(), {}, PageIndex());
    // The page number appears only if there is more than one page.
    return {count, (count > 1 ? PageOf(count) : QString()) + PrinterPart()};
}

// A poster can have many pages, so the user can cancel between them. Returns false then.
bool TPXPictureForm::Print() {
    TFileCancel cancel(this, LookupMsgWord(PXMsg_PreparingThePages));
    const auto goesOn = [&](int percent) {
        return cancel.GoesOn(percent) && isVisible(); // the opener may be gone, too
    };
    // A result of zero or less counts as not printed, which keeps the form's job from being
    // reported as done.
    return IO.PrintImageEx(fPicture, nullptr, {}, Layout(), {}, true, -1, false, goesOn) > 0;
}

// ---- The large form ----

TfpxPrnForm1::TfpxPrnForm1(TPixolanIO& io, const TPXPrintPicture& picture, QWidget* over)
    : TPXPictureForm(io, picture, over) {
    auto* rows = new QVBoxLayout(this);
    rows->addLayout(NewTopPanel());
    rows->addWidget(qznPreview, 1);
    qznPreview->setFocus();
    resize(864, 661);
}

TPXPrintForm::TStoredSize TfpxPrnForm1::StoredSize() {
    return {fParams.MaxiDlgWidth, fParams.MaxiDlgHeight, fParams.MaxiDlgMaximized, true};
}

// ---- The small form ----

TfpxPrnForm2::TfpxPrnForm2(TPixolanIO& io, const TPXPrintPicture& picture, QWidget* over)
    : TPXPictureForm(io, picture, over) {
    const TPXDialogsMeasureUnit unit = PXGlobalSettings().DialogMeasureUnit();
    cmbMeasurement = fCaptions.NewList({PXMsg_Inches, PXMsg_ShortCentimeters});
    // Centimeters have the factor 2.54 and so select entry 1. The list is set before its signal is
    // connected, or opening the form could already change the global unit.
    cmbMeasurement->setCurrentIndex(MeasureFactor() != 1);
    connect(cmbMeasurement, &QComboBox::currentIndexChanged, this,
            [this](int index) { ChangeUnit(index == 0 ? pxduSelectableDefInches : pxduSelectableDefCm); });
    QLabel* lblMeasurement = NewFieldLabel(PXMsg_MeasureUnits);
    // The user may change the unit only if the global setting is one of the two selectable ones.
    // Otherwise the list just shows the fixed unit.
    for (QWidget* control : std::initializer_list<QWidget*>{lblMeasurement, cmbMeasurement})
        control->setEnabled(unit == pxduSelectableDefInches || unit == pxduSelectableDefCm);
    qznPreview->SetBackground(PXGlobalSettings().PreviewImageBackgroundColor());
    qznPreview->ButtonParams().Size = 20;

    auto* settings = new QVBoxLayout;
    settings->addWidget(NewSizeGroup());
    settings->addWidget(NewMarginsGroup());
    settings->addWidget(NewGrid(
        PXMsg_Other, {{NewFieldLabel(PXMsg_GammaCorrection), edtGamma}, {lblMeasurement, cmbMeasurement}}));
    settings->addStretch();
    auto* columns = new QHBoxLayout;
    columns->addLayout(settings);
    columns->addWidget(NewGrid(PXMsg_Preview, {{qznPreview}}), 1);
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(btnSetup);
    buttons->addStretch();
    buttons->addWidget(btnPrint);
    buttons->addWidget(btnCancel);
    auto* rows = new QVBoxLayout(this);
    rows->addLayout(columns, 1);
    rows->addLayout(buttons);
    qznPreview->setMinimumWidth(295);
    resize(608, 420);
}

QWidget* TfpxPrnForm2::NewSizeGroup() {
    const std::vector<QWidget*> width = {NewFieldLabel(PXMsg_Width), edtWidth,
                                         fCaptions.NewLabel(TPXWording(UnitName))};
    const std::vector<QWidget*> height = {NewFieldLabel(PXMsg_Height), edtHeight,
                                          fCaptions.NewLabel(TPXWording(UnitName))};
    // The unit labels belong to the size controls, so they disappear together with the lengths
    // when page counts are shown.
    fSizeControls = width;
    fSizeControls.insert(fSizeControls.end(), height.begin(), height.end());
    fPosterControls = {NewFieldLabel(PXMsg_PagesAcross), edtPagesWide, NewFieldLabel(PXMsg_PagesDown),
                       edtPagesHigh};
    QWidget* group =
        NewGrid(PXMsg_LocationSize,
                {{NewFieldLabel(PXMsg_Position), cmbPosition},
                 {fCaptions.NewLabel(TPXWording::InEnglish("Print Size:", {PXMsg_Size, ":"})), cmbPrintSize},
                 width,
                 height});
    // Puts the page counts over the width and height rows: i = 0 and 1 go to row 2, i = 2 and 3 to
    // row 3, each with the label in column 0 and the field in column 1.
    for (int i = 0; i < 4; ++i)
        static_cast<QGridLayout*>(group->layout())->addWidget(fPosterControls[size_t(i)], 2 + i / 2, i % 2);
    return group;
}

// The chosen unit is also used by all later dialogs.
void TfpxPrnForm2::ChangeUnit(TPXDialogsMeasureUnit unit) {
    // Must be read before the setting changes, as the fields still hold values in the old unit.
    const double before = MeasureFactor();
    PXGlobalSettings().SetDialogMeasureUnit(unit);
    // From centimeters to inches, 10.16 is divided by the old 2.54 and multiplied by the new 1,
    // which gives 4. Gamma has no unit and is left out.
    for (TPXNumberField* field :
         {edtMarginLeft, edtMarginRight, edtMarginTop, edtMarginBott, edtWidth, edtHeight})
        SetInches(*field, field->value() / before);
    // Comes after the new setting, so that the captions containing the unit are written with its
    // new name.
    UpdateLanguage();
}

}
