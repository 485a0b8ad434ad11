// The pages on paper, rendered at the printer's resolution.
#include <numeric>

#include "pdf/document/page_space.h"
#include "pdf/pdf_viewer.h"
#include "platform/desktop/printer.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// At its own size, unless the paper is too small for that; in the middle.
void PrintPage(TPrinter& printer, const TPdfDocument& document, int page, bool autoOrient, bool annotations) {
    const QSizeF paper(printer.PageWidth(), printer.PageHeight());
    QSizeF size = document.PageSize(page) * printer.Resolution() / 72;
    const bool turned = autoOrient && (size.width() - size.height()) * (paper.width() - paper.height()) < 0;
    if (turned)
        size.transpose();
    if (size.width() > paper.width() || size.height() > paper.height())
        size.scale(paper, Qt::KeepAspectRatio);
    const QSize dots = size.toSize().expandedTo({1, 1});
    const int left = (printer.PageWidth() - dots.width()) / 2,
              top = (printer.PageHeight() - dots.height()) / 2;
    document.RenderInBands(
        page, {{dots.width(), dots.height()}, turned ? pxpr270Clockwise : pxprNormal, clWhite, {annotations}},
        [&](const QImage& band, int y) {
            printer.Canvas().DrawImage(Bounds(left, top + y, band.width(), band.height()), band,
                                       {0, 0, band.width(), band.height()});
        });
}

}

bool TPXPdfViewer::Print(bool showPrintDialog, const QString& taskName, bool autoOrient) {
    TPrinter& printer = Printer();
    printer.SetTitle(taskName);
    std::optional<std::vector<int>> pages = std::vector<int>(size_t(PageCount()));
    std::iota(pages->begin(), pages->end(), 0);
    const QPointer<TPixolanView> alive(&fParent);
    if (showPrintDialog && DocValid())
        pages = printer.ExecutePrintDialog(&fParent, PageCount(), fPageIndex);
    if (!alive || !pages || pages->empty())
        return false;
    fParent.LayersCancelEditor(true);
    const std::unique_ptr<TPdfDocument> withNotes = HasNotes() ? CopyWithNotes() : nullptr;
    TPrintJob job(printer);
    for (bool first = true; const int page : *pages) {
        if (!std::exchange(first, false))
            printer.NewPage();
        PrintPage(printer, withNotes ? *withNotes : *fDocument, page, autoOrient,
                  fSettings.Options.Has(pxpoAnnotations));
        DoUserInteraction(pxiPdfPrintPage, page);
    }
    job.Finish();
    DoUserInteraction(pxiPdfPrintEnd, int(pages->size()));
    return true;
}

}
