// The form that prints the images of a list.
#include <QComboBox>
#include <QLabel>
#include <QVBoxLayout>

#include "dialogs/printing/list_forms.h"
#include "io/printing/print_sheet.h"
#include "io/pxmio.h"
#include "multiview/pxmview.h"
#include "platform/desktop/printer.h"
#include "platform/text/text.h"
#include "viewer/pixolanview.h"

namespace pixolan {

TfpxPrnForm3::TfpxPrnForm3(TPixolanMIO& io, QWidget* over)
    : TPXPageForm(io.PrintPreviewParams(), over, PreviewDelay, true), TPXImageSelector(io) {
    edtThumbnailColumns = fCaptions.Hint(Watched(NewSpinBox(1, MostCells)), PXMsg_Columns);
    edtThumbnailRows = fCaptions.Hint(Watched(NewSpinBox(1, MostCells)), PXMsg_Rows);
    cmbThumbnailStyle = Watched(NewStyleList(fCaptions));
    edtThumbnailSpacing = NewLengthField(PXMsg_Spacing);
    // These four controls share the second row of the size group with the fields for one image and
    // for a poster. UpdateSizeControls shows one of the three sets at a time.
    fThumbnailControls = {NewFieldLabel(PXMsg_ImageCount), edtThumbnailColumns, new QLabel("x"),
                          edtThumbnailRows};
    QWidget* grpThumbnailsOther = NewGrid(PXMsg_Other, {{NewFieldLabel(PXMsg_Style), cmbThumbnailStyle},
                                                        {NewFieldLabel(PXMsg_Spacing), edtThumbnailSpacing}});
    auto* rows = new QVBoxLayout(this);
    rows->addLayout(NewTopPanel(fThumbnailControls, grpThumbnailsOther));
    rows->addWidget(NewSelectorBeside(qznPreview, fCaptions, [this] { DelayedPrintPreview(); }), 1);
    // The group is added only now, because NewTopPanel gives each control of the list a cell in
    // the size group. From here on the list only tells UpdateSizeControls what to show or hide.
    fThumbnailControls.push_back(grpThumbnailsOther);
    resize(856, 581);
}

bool TfpxPrnForm3::PrintsThumbnails() const {
    return cmbPrintSize->currentIndex() == ThumbnailsEntry;
}

void TfpxPrnForm3::UpdateSizeControls() {
    // For the thumbnails entry the base class hides both the size fields and the poster fields,
    // which frees their row for the columns and rows.
    TPXPageForm::UpdateSizeControls();
    grpOther->hide(); // first, or the form would grow to hold both groups
    for (QWidget* control : fThumbnailControls)
        control->setVisible(PrintsThumbnails());
    grpOther->setVisible(!PrintsThumbnails());
}

void TfpxPrnForm3::LoadParameters() {
    TPXPageForm::LoadParameters();
    // The base class has just set the list to a size for single images, so this is a real change
    // of index. Its signal swaps the controls through UpdateSizeControls.
    if (fParams.PrintThumbnails)
        cmbPrintSize->setCurrentIndex(ThumbnailsEntry);
    edtThumbnailColumns->setValue(fParams.ThumbnailColumns);
    edtThumbnailRows->setValue(fParams.ThumbnailRows);
    // A stored style beyond the last entry falls back to ptCellBorder.
    cmbThumbnailStyle->setCurrentIndex(std::min(fParams.ThumbnailStyle, ptCellBorder));
    SetInches(*edtThumbnailSpacing, fParams.ThumbnailSpacing);
    // The opener sets PrintAnnotations after construction, so it can be passed on here but not in
    // the constructor.
    FillSelector(fParams, PrintAnnotations);
}

void TfpxPrnForm3::SaveParameters() {
    TPXPageForm::SaveParameters();
    // The base class leaves the stored size alone while thumbnails are chosen. This flag alone
    // records that choice, and the last size for single images survives.
    fParams.PrintThumbnails = PrintsThumbnails();
    fParams.PrintSelected = cmbPrintSelector->currentIndex() == Selected;
    fParams.ThumbnailColumns = edtThumbnailColumns->value();
    fParams.ThumbnailRows = edtThumbnailRows->value();
    fParams.ThumbnailStyle = TIOPrintPreviewThumbnailStyle(cmbThumbnailStyle->currentIndex());
    fParams.ThumbnailSpacing = Inches(*edtThumbnailSpacing);
}

TPXContactSheet TfpxPrnForm3::Sheet() {
    TPXContactSheet sheet = NewSheet(cmbThumbnailStyle->currentIndex());
    sheet.Columns = edtThumbnailColumns->value();
    sheet.Rows = edtThumbnailRows->value();
    // One field serves both directions. Like the margins, the spacing goes to the sheet in inches,
    // whatever unit the field shows.
    sheet.HorizSpace = sheet.VertSpace = Inches(*edtThumbnailSpacing);
    sheet.Margins = Layout().Margins;
    return sheet;
}

TPXPrintForm::TPreviewPage TfpxPrnForm3::DrawPreview(TBitmap& page, TSize maximum) {
    if (PrintsThumbnails()) {
        const int count = mio.PreviewPrintImages(page, maximum, nullptr, Sheet(), PageIndex());
        return {count, PageOf(count)};
    }
    const int shown = PixolanMView1->SelectedImage();
    // Without a picture to show there are no pages, and the caption names only the printer.
    if (!IsPicture(shown))
        return {0, PrinterPart()};
    const int count =
        mio.PreviewPrintImage(shown, page, maximum, nullptr, Layout(), PrintAnnotations, PageIndex());
    // Unless the size is a poster, the caption counts one page per chosen image, so 12 images give
    // 12 pages. For a poster it gives the pages of the shown image and the number of images
    // separately.
    const int images = int(ChosenImages().size());
    // The number of pages that the other posters need is unknown, as it depends on pictures that haven't been
    // loaded.
    if (Layout().Size == pxsMultiplePages)
        return {count, PageOf(count) + " - " + LookupMsgWord(PXMsg_ImageCount) + ": " +
                           QString::number(images) + PrinterPart()};
    return {count, " (" + FormatText(LookupMsgWord(PXMsg_X_Pages), images) + ')' + PrinterPart()};
}

// Skips files that can't be read, without an empty page. Returns false if the user has stopped the job.
bool TfpxPrnForm3::PrintOneByOne() {
    TPXPrintSheet::On(Printer().Canvas()).RequireRoomFor(Layout());
    // The choice is read once, so that the progress and the loop refer to the same list
    // throughout.
    const std::vector<int> images = ChosenImages();
    return mio.RunOperation(pxtPrinting, [&] {
        // The job starts with the first image that can be read, so a list without any leaves no
        // empty document.
        std::optional<TPrintJob> job;
        for (size_t k = 0; k < images.size(); ++k) {
            // At 100 the progress window would close and forget a click on Cancel.
            const auto goesOn = [&](int percent) {
                // Each image gets an equal share. With 4 images, the third (k = 2) at 50 percent
                // gives (200 + 50) / 4 = 62. The last one at 100 would give 100 and is held at 99.
                return mio.DoProgress(std::min(int((k * 100 + size_t(percent)) / images.size()), 99));
            };
            if (!goesOn(0))
                return;
            if (!mio.AccessImageBitmap(images[k], true))
                continue;
            // Gives the bitmap back at the end of each round, also after a cancel or an exception.
            // It is set up only once the access has succeeded.
            const TControlScope giveBack = mio.AtEnd([&] { mio.ReleaseImageBitmap(images[k], false); });
            // If the first file is unreadable and the next two are fine, the second starts the job
            // and the third asks for a new page, which makes two pages.
            job ? Printer().NewPage() : void(job.emplace(Printer()));
            if (!mio.PrintImage(images[k], nullptr, Layout(), PrintAnnotations, {}, false, goesOn))
                return;
        }
        // A cancel has already returned above, so a missing job means here that no image could be
        // read.
        if (!job)
            throw EPXException(FormatPXError(pxerBitmapUnavailable));
        job->Finish();
    });
}

bool TfpxPrnForm3::Print() {
    // Checked for both kinds of print, before a job or an operation starts.
    if (ChosenImages().empty())
        throw EPXException(FormatPXError(pxerBitmapUnavailable));
    if (!PrintsThumbnails())
        return PrintOneByOne();
    return RunJob([this] { mio.PrintImages(nullptr, Sheet()); });
}

}
