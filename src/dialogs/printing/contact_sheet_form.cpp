// The form that saves the images of a list as contact sheets.
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

#include "dialogs/printing/list_forms.h"
#include "dialogs/pxxColorButton.h"
#include "foundation/desktop/file_names.h"
#include "foundation/text/texts.h"
#include "io/pxmio.h"
#include "platform/desktop/message_box.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// The preview comes from TPXPrintForm and the list of pictures from TPXImageSelector; this
// constructor puts both into one splitter. The controls must exist before LoadParameters fills
// them.
TfpxPrnForm4::TfpxPrnForm4(TPixolanMIO& io, QWidget* over)
    : TPXPrintForm(io.PrintPreviewParams(), over, PreviewDelay), TPXImageSelector(io) {
    auto* rows = new QVBoxLayout(this);
    rows->addLayout(NewFileRow());
    auto* groups = new QHBoxLayout;
    groups->addWidget(NewSizeGroup());
    groups->addWidget(NewStyleGroup());
    groups->addWidget(NewHeadingGroup(), 1);
    rows->addLayout(NewPanel(groups));
    rows->addWidget(NewSelectorBeside(qznPreview, fCaptions, [this] { DelayedPrintPreview(); }), 1);
    resize(856, 581);
}

// ---- Controls ----

QLayout* TfpxPrnForm4::NewFileRow() {
    edtBaseFilename = new QLineEdit;
    // The name comes only from the file dialog, which also sets fCoding, so both belong together.
    // Setting the text is what enables Save.
    edtBaseFilename->setReadOnly(true);
    edtBaseFilename->setFocusPolicy(Qt::ClickFocus);
    btnSelectFilename = fCaptions.NewButton({PXMsg_Specify, "..."});
    btnSave = NewMainButton(PXMsg_Save);
    btnSave->setEnabled(false);
    connect(edtBaseFilename, &QLineEdit::textChanged, this,
            [this](const QString& name) { btnSave->setEnabled(!name.isEmpty()); });
    connect(btnSelectFilename, &QPushButton::clicked, this, &TfpxPrnForm4::SelectFileName);

    auto* row = new QHBoxLayout;
    row->addWidget(NewFieldLabel(PXMsg_BaseFilename));
    row->addWidget(edtBaseFilename, 1);
    row->addWidget(btnSelectFilename);
    row->addSpacing(48);
    row->addWidget(btnSave);
    row->addWidget(NewCancelButton());
    return row;
}

QWidget* TfpxPrnForm4::NewSizeGroup() {
    edtWidth = fCaptions.Hint(Watched(NewSpinBox(100, 10000)), PXMsg_Width);
    edtHeight = fCaptions.Hint(Watched(NewSpinBox(100, 10000)), PXMsg_Height);
    for (QSpinBox* side : {edtWidth, edtHeight}) {
        side->setSingleStep(100);
        // QSpinBox edits through an inner QLineEdit. With it read-only, the sides change in steps
        // of 100: a loaded 1050 goes to 1150, up to the limit of 10000.
        side->findChild<QLineEdit*>()->setReadOnly(true);
    }
    edtMargins = Watched(NewSpinBox(0, 100));
    edtSpacing = Watched(NewSpinBox(0, 100));
    auto* by = new QLabel("x");
    by->setAlignment(Qt::AlignCenter);
    return NewGrid(
        TPXWording([] { return LookupMsgWord(PXMsg_Size) + " (" + LookupMsgWord(PXMsg_Pixels) + ')'; }),
        {{fCaptions.NewLabel(TPXWording::InEnglish("Image Size:", {PXMsg_Size, ":"})), edtWidth, by,
          edtHeight},
         {NewFieldLabel(PXMsg_Margins), edtMargins, NewFieldLabel(PXMsg_Spacing), edtSpacing}});
}

TPXColorButton* TfpxPrnForm4::NewColorButton(TMsgLanguageWords hint) {
    auto* button = fCaptions.Hint(new TPXColorButton, hint);
    button->OnChange = [this](TPXColorButton&) { DelayedPrintPreview(); };
    return button;
}

QWidget* TfpxPrnForm4::NewStyleGroup() {
    btnBGColor = NewColorButton(PXMsg_Background);
    cmbThumbnailStyle = Watched(NewStyleList(fCaptions));
    edtColumns = Watched(NewSpinBox(1, MostCells));
    edtRows = Watched(NewSpinBox(1, MostCells));
    return NewGrid(PXMsg_Style,
                   {{NewFieldLabel(PXMsg_Color), btnBGColor, NewFieldLabel(PXMsg_Style), cmbThumbnailStyle},
                    {NewFieldLabel(PXMsg_Columns), edtColumns, NewFieldLabel(PXMsg_Rows), edtRows}});
}

QWidget* TfpxPrnForm4::NewHeadingGroup() {
    edtHeading = fCaptions.Hint(new QLineEdit, PXMsg_Heading);
    chkHeadingAppend = fCaptions.NewCheckBox(PXMsg_AddPageNumber);
    // Checked before the signal is connected, so this doesn't ask for a preview.
    chkHeadingAppend->setChecked(true);
    connect(chkHeadingAppend, &QCheckBox::toggled, this, &TfpxPrnForm4::DelayedPrintPreview);
    edtHeadingSize = fCaptions.Hint(Watched(NewSpinBox(1, 72)), PXMsg_SpecifyTheFontSize);
    btnHeadingColor = NewColorButton(PXMsg_FontColor);
    const std::vector<QWidget*> looks = {
        fCaptions.NewLabel(TPXWording::InEnglish("Heading Size:", {PXMsg_Size, ":"})), edtHeadingSize,
        NewFieldLabel(PXMsg_Color), btnHeadingColor};
    // The lambda outlives this method as a slot, so it holds copies of the pointers in looks. The
    // controls for the heading's looks and page number are enabled only while there is a heading.
    const auto followHeading = [=, this] {
        for (QWidget* control : looks)
            control->setEnabled(!edtHeading->text().isEmpty());
        chkHeadingAppend->setEnabled(!edtHeading->text().isEmpty());
        DelayedPrintPreview();
    };
    connect(edtHeading, &QLineEdit::textChanged, this, followHeading);
    // Called once by hand, because the empty field has sent no signal and the controls must start
    // disabled.
    followHeading();
    // The two null cells leave room for edtHeading, which the next statement places across columns
    // 0 and 1. The cast there relies on NewGrid giving its group a QGridLayout.
    QWidget* group = NewGrid(PXMsg_Heading, {{nullptr, nullptr, chkHeadingAppend}, looks});
    static_cast<QGridLayout*>(group->layout())->addWidget(edtHeading, 0, 0, 1, 2);
    return group;
}

// ---- Values ----

void TfpxPrnForm4::LoadParameters() {
    edtColumns->setValue(fParams.ThumbnailColumns);
    edtRows->setValue(fParams.ThumbnailRows);
    // The list has four entries in the order of the styles, with ptCellBorder as the last; a
    // greater stored style is shown as that one.
    cmbThumbnailStyle->setCurrentIndex(std::min(fParams.ThumbnailStyle, ptCellBorder));
    edtWidth->setValue(fParams.ContactSheetWidth);
    edtHeight->setValue(fParams.ContactSheetHeight);
    edtMargins->setValue(fParams.ContactSheetMargins);
    edtSpacing->setValue(fParams.ContactSheetSpacing);
    edtHeadingSize->setValue(fParams.HeadingSize);
    btnHeadingColor->SetSelectedColor(fParams.HeadingColor);
    FillSelector(fParams, false);
}

void TfpxPrnForm4::SaveParameters() {
    // Only the choice between selected and not selected is kept. Specified numbers are stored as
    // false and come back as All.
    fParams.PrintSelected = cmbPrintSelector->currentIndex() == Selected;
    fParams.ThumbnailColumns = edtColumns->value();
    fParams.ThumbnailRows = edtRows->value();
    fParams.ThumbnailStyle = TIOPrintPreviewThumbnailStyle(cmbThumbnailStyle->currentIndex());
    fParams.ContactSheetWidth = edtWidth->value();
    fParams.ContactSheetHeight = edtHeight->value();
    fParams.ContactSheetMargins = edtMargins->value();
    fParams.ContactSheetSpacing = edtSpacing->value();
    fParams.HeadingSize = edtHeadingSize->value();
    fParams.HeadingColor = btnHeadingColor->SelectedColor();
}

TPXContactSheet TfpxPrnForm4::Sheet() {
    // NewSheet supplies the chosen pictures, the borders and the text setting; the rest is read
    // from the controls here. Preview and saving both call this method, so they agree.
    TPXContactSheet sheet = NewSheet(cmbThumbnailStyle->currentIndex());
    const double margin = edtMargins->value();
    sheet.Columns = edtColumns->value();
    sheet.Rows = edtRows->value();
    sheet.HorizSpace = sheet.VertSpace = edtSpacing->value();
    sheet.Margins = {margin, margin, margin, margin};
    sheet.BackgroundColor = btnBGColor->SelectedColor();
    sheet.Heading = {edtHeading->text(), edtHeadingSize->value(), btnHeadingColor->SelectedColor()};
    // Only a heading with text gets the marks for the page number: "Holiday" becomes "Holiday
    // ###", while an empty one stays empty.
    if (!sheet.Heading.Text.isEmpty() && chkHeadingAppend->isChecked())
        sheet.Heading.Text += " ###";
    return sheet;
}

// ---- Preview and saving ----

void TfpxPrnForm4::SelectFileName() {
    TPixolanIO::TFileDialogOptions options;
    options.InitialFileName = edtBaseFilename->text();
    options.Title = LookupMsgWord(PXMsg_SaveContactSheets);
    options.OverwritePrompt = false; // asked when the names of all sheets are known
    // Restores the chosen options, as each sheet in the preview begins with new parameters.
    TIOParams& params = qznPreview->IO().Params();
    params.AssignCompressionInfo(fCoding, true);
    const QString name = qznPreview->IO().ExecuteSaveDialog(options);
    // After a cancelled dialog, the former name and fCoding remain in use.
    if (name.isEmpty())
        return;
    fCoding.AssignCompressionInfo(params, true);
    edtBaseFilename->setText(name);
}

TPXPrintForm::TPreviewPage TfpxPrnForm4::DrawPreview(TBitmap& page, TSize) {
    TPXBitmap sheet;
    // The sheet is drawn in its own SheetSize, the same that saving uses, and not in the TSize
    // that the caller offers.
    const int count = mio.PrintImagesToBitmap(&sheet, SheetSize(), Sheet(), PageIndex());
    sheet.CopyToTBitmap(page);
    return {count, PageOf(count)};
}

bool TfpxPrnForm4::MayReplace(int sheetCount) {
    QStringList existing;
    // Pages count from 0 here: three sheets check the names for 0, 1 and 2.
    for (int page = 0; page < sheetCount; ++page)
        if (const QString name = ContactSheetFileName(edtBaseFilename->text(), page); CheckFileExists(name))
            existing += ExtractFileName(name);
    if (existing.isEmpty())
        return true;
    // No is the default button, so pressing Enter too quickly replaces nothing.
    return ShowMessageBox(this, QMessageBox::Warning, DialogCaption(),
                          LookupMsgWord(PXMsg_ReplaceTheExistingFiles) + "\n\n" + JoinFirstLines(existing),
                          QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
}

bool TfpxPrnForm4::Execute() {
    // Taken once, so that the check of the names and the writing use the same pictures and layout.
    const TPXContactSheet sheet = Sheet();
    if (sheet.Images->empty())
        throw EPXException(FormatPXError(pxerBitmapUnavailable));
    // The order matters: MayReplace can open a message box, and the form may be closed while it
    // waits, so isVisible is asked last.
    if (edtBaseFilename->text().isEmpty() || !MayReplace(sheet.PagesFor(int(sheet.Images->size()))) ||
        !isVisible())
        return false;
    const TPXBusyCursor busy;
    // The result is false if the job was aborted or has ended the component.
    return RunJob([&] { mio.PrintImagesToFile(edtBaseFilename->text(), fCoding, SheetSize(), sheet, -1); });
}

}
