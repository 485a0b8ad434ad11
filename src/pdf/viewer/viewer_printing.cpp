// The pages on paper, rendered at the printer's resolution.
#include <numeric>

#include "pdf/document/page_space.h"
#include "pdf/pdf_viewer.h"
#include "platform/desktop/printer.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Prints the page at its own size in the middle of the paper, as the margins that the printer can't reach are
// mostly white. A page that is larger than the paper is reduced to fit between them.
void PrintPage(TPrinter& printer, const TPdfDocument& document, int page, bool autoOrient, bool annotations) {
    constexpr double Rounding = 2; // tolerance for paper sizes, in points
    const double dotsPerPoint = printer.Resolution() / 72.0;
    QRectF room = ToQRect(ToDRect(printer.Paper().ToQt()));
    const QSizeF paper = room.size();
    QSizeF size = document.PageSize(page) * dotsPerPoint;
    const bool turned = autoOrient && (size.width() - size.height()) * (paper.width() - paper.height()) < 0;
    if (turned)
        size.transpose();
    const QSizeF over = (size - paper) / dotsPerPoint;
    if (over.width() > Rounding || over.height() > Rounding) {
        room = QRectF(0, 0, printer.PageWidth(), printer.PageHeight());
        size.scale(room.size(), Qt::KeepAspectRatio);
    }
    const QSize dots = size.toSize().expandedTo({1, 1});
    const int left = RoundCoordinate(room.center().x() - dots.width() / 2.0),
              top = RoundCoordinate(room.center().y() - dots.height() / 2.0);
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
