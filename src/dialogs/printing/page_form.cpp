/*
 * Builds the controls that describe how a picture lies on paper, and translates between them, the
 * stored parameters and the layout used for previews and printing. Length fields show centimeters
 * or inches, while everything outside them is in inches: SetInches converts on the way in, Inches
 * on the way out. The constructor only creates the controls; a derived form then arranges them,
 * with NewTopPanel if it is a large one. LoadParameters fills the fields, Layout reads them, and
 * SaveParameters stores what Layout returns. Execute gets the printer ready and leaves the job to
 * the derived Print.
 */
#include "dialogs/printing/page_form.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

#include "bitmap/pxxBitmaps.h"
#include "foundation/desktop/system.h"
#include "platform/desktop/printer.h"

namespace pixolan {

namespace {

// In the unit of the field, so the longest length in inches depends on the unit.
constexpr double LongestLength = 9999;
constexpr int MostPosterPages = 999; // in one direction

// Centimeters can be fixed or be the current choice of the user. All other settings count as
// inches.
bool UsesCentimeters() {
    const TPXDialogsMeasureUnit unit = PXGlobalSettings().DialogMeasureUnit();
    return unit == pxduCm || unit == pxduSelectableDefCm;
}

}

// A field with 10 cm thus stands for 10 / 2.54 = 3.94 inches, and in inches the value passes
// unchanged.
double TPXPageForm::MeasureFactor() {
    return UsesCentimeters() ? 2.54 : 1;
}

QString TPXPageForm::UnitName() {
    return UsesCentimeters() ? PXGlobalSettings().MeasureUnits(pxuCentimeters) : LookupMsgWord(PXMsg_Inches);
}

void TPXPageForm::SetInches(TPXNumberField& field, double inches) {
    field.SetValueQuietly(inches * MeasureFactor());
}

QString TPXPageForm::PrinterPart() {
    const QString name = GetCurrentPrinterName();
    return name.isEmpty() ? name : " - " + name;
}

TPXPageForm::TPXPageForm(TIOPrintPreviewParams& params, QWidget* over, int delay, bool withThumbnails)
    : TPXPrintForm(params, over, delay) {
    btnPrint = NewMainButton(PXMsg_Print);
    NewCancelButton();
    btnSetup = fCaptions.NewButton({PXMsg_PrintSetup, "..."});
    connect(btnSetup, &QPushButton::clicked, this, [this] {
        Printer().SetTitle(fTaskName);
        Printer().ExecuteSetupDialog(this);
        // The setup can change the printer or its paper, so the preview is drawn again.
        PrintPreview();
    });
    connect(this, &QDialog::rejected, [] { Printer().GiveUpChosenJob(); });

    // The index in this list is cast to TIOPrintPreviewSize and to TPXSize, and is stored. A new
    // entry in the middle would change the meaning of stored values, and the thumbnails must stay
    // last to match ThumbnailsEntry.
    std::vector<TPXWording> sizes = {PXMsg_Normal,   PXMsg_FitToPage,     PXMsg_StretchToPage,
                                     PXMsg_FillPage, PXMsg_SpecifiedSize, PXMsg_MultiplePages};
    if (withThumbnails)
        sizes.push_back(PXMsg_Thumbnails);
    cmbPrintSize = Watched(fCaptions.NewList(sizes, PXMsg_LocationSize));
    // Another size can need fewer pages than the one being shown, so the preview goes back to the
    // start before the fields are swapped.
    connect(cmbPrintSize, &QComboBox::currentIndexChanged, this, [this] {
        RestartPages();
        UpdateSizeControls();
    });
    cmbPosition = Watched(
        fCaptions.NewList({PXMsg_TopLeft, PXMsg_TopCenter, PXMsg_TopRight, PXMsg_CenterLeft, PXMsg_Center,
                           PXMsg_CenterRight, PXMsg_BottomLeft, PXMsg_BottomCenter, PXMsg_BottomRight}));

    // The wording holds a function instead of a text, so the unit is looked up again when the
    // captions are updated.
    const auto withUnit = [](TMsgLanguageWords word) {
        return TPXWording([word] { return LookupMsgWord(word) + " (" + UnitName() + ')'; });
    };
    edtWidth = NewLengthField(withUnit(PXMsg_Width));
    edtHeight = NewLengthField(withUnit(PXMsg_Height));
    // These proposals remain if no size is stored, as LoadParameters skips values that aren't
    // positive.
    edtWidth->SetValueQuietly(6);
    edtHeight->SetValueQuietly(4);
    edtPagesWide = fCaptions.Hint(Watched(NewSpinBox(1, MostPosterPages, 6)), PXMsg_PagesAcross);
    edtPagesHigh = fCaptions.Hint(Watched(NewSpinBox(1, MostPosterPages, 4)), PXMsg_PagesDown);
    edtMarginLeft = NewLengthField(PXMsg_LeftMargin);
    edtMarginRight = NewLengthField(PXMsg_RightMargin);
    edtMarginTop = NewLengthField(PXMsg_TopMargin);
    edtMarginBott = NewLengthField(PXMsg_BottomMargin);
    // Gamma isn't a length. It uses the same kind of field, but its value must never pass through
    // SetInches or Inches.
    edtGamma = NewLengthField(PXMsg_GammaCorrection);
    edtGamma->setMinimum(0);
    edtGamma->setSingleStep(0.1);
}

bool TPXPageForm::Execute() {
    Printer().SetTitle(fTaskName);
    // A printer that still needs its setup gets it now. If the user cancels that, nothing is
    // printed.
    if (Printer().NeedsSetup()) {
        // The form closes if its opener is destroyed during the setup.
        if (!Printer().ExecuteSetupDialog(this) || !isVisible())
            return false;
        PrintPreview();
    }
    const TPXBusyCursor busy;
    return Print();
}

// Adds the edges that the printer can't reach, or that its own setup keeps free.
void TPXPageForm::AddEdges(TPXBitmap& page) {
    const TPrinter& printer = Printer();
    const TRect paper = printer.Paper();
    // The paper is measured from the corner of the printable area, so its left and top are zero or
    // negative. If 2000 printer units are drawn 500 pixels wide, the scale is 0.25: a left edge at
    // -100 adds 25 pixels, and a right edge at 2080 adds 20. The same scale serves for the height.
    const double scale = double(page.Width()) / printer.PageWidth();
    page.ResizeBorders(RoundCoordinate(-paper.Left * scale), RoundCoordinate(-paper.Top * scale),
                       RoundCoordinate((paper.Right - printer.PageWidth()) * scale),
                       RoundCoordinate((paper.Bottom - printer.PageHeight()) * scale), ColorToRGB(clWhite));
}

// ---- Layout ----

TPXNumberField* TPXPageForm::NewLengthField(const TPXWording& hint) {
    auto* field = new TPXNumberField;
    field->setMaximum(LongestLength);
    return fCaptions.Hint(Watched(field), hint);
}

QWidget* TPXPageForm::NewMarginsGroup() {
    return NewGrid(TPXWording([] { return LookupMsgWord(PXMsg_Margins) + " (" + UnitName() + ')'; }),
                   {{NewFieldLabel(PXMsg_Left), edtMarginLeft, NewFieldLabel(PXMsg_Right), edtMarginRight},
                    {NewFieldLabel(PXMsg_Top), edtMarginTop, NewFieldLabel(PXMsg_Bottom), edtMarginBott}});
}

QLayout* TPXPageForm::NewTopPanel(const std::vector<QWidget*>& counts, QWidget* otherGroup) {
    // The unit is read only once here, which is enough because the large forms have no list to
    // change it.
    const char* dimensions = UsesCentimeters() ? "Size (cm):" : "Size (inch):";
    fSizeControls = {fCaptions.NewLabel(TPXWording::InEnglish(dimensions, "")), edtWidth, new QLabel("x"),
                     edtHeight};
    fPosterControls = {NewFieldLabel(PXMsg_PageCount), edtPagesWide, new QLabel("x"), edtPagesHigh};
    QWidget* grpSize =
        NewGrid(PXMsg_Size,
                {{fCaptions.NewLabel(TPXWording::InEnglish("Print Size:", {PXMsg_Size, ":"})), cmbPrintSize},
                 fSizeControls});
    // Both sets go into the second row, over the size fields that are there already. This works
    // only because UpdateSizeControls never shows two sets together.
    for (const std::vector<QWidget*>& row : {fPosterControls, counts})
        for (size_t column = 0; column < row.size(); ++column)
            static_cast<QGridLayout*>(grpSize->layout())->addWidget(row[column], 1, int(column));
    grpOther = NewGrid(PXMsg_Other, {{NewFieldLabel(PXMsg_Position), cmbPosition},
                                     {NewFieldLabel(PXMsg_GammaCorrection), edtGamma}});

    auto* buttons = new QGridLayout;
    buttons->addWidget(btnPrint, 0, 0, Qt::AlignBottom);
    buttons->addWidget(btnCancel, 0, 1, Qt::AlignBottom);
    buttons->addWidget(btnSetup, 1, 0, 1, 2, Qt::AlignTop);
    auto* panel = new QHBoxLayout;
    panel->addLayout(buttons);
    // A form without thumbnails passes no other group, and the null entry is skipped.
    for (QWidget* group : {grpSize, NewMarginsGroup(), grpOther, otherGroup})
        if (group)
            panel->addWidget(group);
    panel->addStretch();
    return NewPanel(panel);
}

void TPXPageForm::UpdateSizeControls() {
    const int size = cmbPrintSize->currentIndex();
    // For the fitted sizes the fields stay visible but disabled, so the form keeps its shape. They
    // are hidden only for posters and thumbnails, whose own fields take the place.
    for (QWidget* control : fSizeControls) {
        control->setEnabled(size == psSpecifiedSize);
        control->setVisible(size < psMultiplePages);
    }
    for (QWidget* control : fPosterControls)
        control->setVisible(size == psMultiplePages);
}

// ---- Values ----

void TPXPageForm::LoadParameters() {
    SetInches(*edtMarginLeft, fParams.MarginLeft);
    SetInches(*edtMarginRight, fParams.MarginRight);
    SetInches(*edtMarginTop, fParams.MarginTop);
    SetInches(*edtMarginBott, fParams.MarginBottom);
    // A stored position or size outside the known range becomes the center or "fit to page".
    cmbPosition->setCurrentIndex(fParams.Position <= ppBottomRight ? fParams.Position : ppCenter);
    cmbPrintSize->setCurrentIndex(fParams.Size <= psMultiplePages ? fParams.Size : psFitToPage);
    // The stored width and height have two meanings: page counts for a poster, otherwise inches. A
    // width of 3 sets 3 pages across for a poster and leaves the length field alone, while -1
    // changes neither.
    for (const auto& [value, length, pages] : {std::tuple(fParams.Width, edtWidth, edtPagesWide),
                                               std::tuple(fParams.Height, edtHeight, edtPagesHigh)}) {
        if (value > 0 && fParams.Size == psMultiplePages)
            pages->setValue(TruncCoordinate(value));
        else if (value > 0)
            SetInches(*length, value);
    }
    edtGamma->SetValueQuietly(fParams.Gamma);
    // Called explicitly, since the list sends no signal if its index was already the stored one.
    UpdateSizeControls();
}

void TPXPageForm::SaveParameters() {
    const TPXPrintLayout layout = Layout();
    fParams.MarginLeft = layout.Margins.Left;
    fParams.MarginRight = layout.Margins.Right;
    fParams.MarginTop = layout.Margins.Top;
    fParams.MarginBottom = layout.Margins.Bottom;
    fParams.Position = TIOPrintPreviewPosition(cmbPosition->currentIndex());
    fParams.Gamma = layout.GammaCorrection;
    // Thumbnails aren't a value of TIOPrintPreviewSize, so the last size, width and height stay
    // stored for the next time.
    if (cmbPrintSize->currentIndex() == ThumbnailsEntry)
        return;
    fParams.Size = TIOPrintPreviewSize(cmbPrintSize->currentIndex());
    const bool hasSize = fParams.Size == psSpecifiedSize || fParams.Size == psMultiplePages;
    // The other sizes store -1, which LoadParameters takes as "no size given".
    fParams.Width = hasSize ? layout.SpecWidth : -1;
    fParams.Height = hasSize ? layout.SpecHeight : -1;
}

// The list of sizes has the order of TPXSize, and positions are listed row by row.
TPXPrintLayout TPXPageForm::Layout() const {
    // In inches. Keeps a field at zero from producing a picture without any extent.
    constexpr double Shortest = 0.001;
    const int size = cmbPrintSize->currentIndex();
    const int position = cmbPosition->currentIndex() < 0 ? int(ppCenter) : cmbPosition->currentIndex();
    const bool isPoster = size == psMultiplePages;
    // Position 5, center right, gives row 5 / 3 = 1 and column 5 % 3 = 2. Thumbnails, or no choice
    // at all, become pxsFitToPage; a sheet of thumbnails uses only the margins of this layout.
    return {{Inches(*edtMarginLeft), Inches(*edtMarginTop), Inches(*edtMarginRight), Inches(*edtMarginBott)},
            TPXVerticalPos(position / 3),
            TPXHorizontalPos(position % 3),
            size >= 0 && size < ThumbnailsEntry ? TPXSize(size) : pxsFitToPage,
            isPoster ? edtPagesWide->value() : std::max(Inches(*edtWidth), Shortest),
            isPoster ? edtPagesHigh->value() : std::max(Inches(*edtHeight), Shortest),
            edtGamma->value()};
}

}
