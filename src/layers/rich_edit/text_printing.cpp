/*
 * Lays the text out in units of 1/96 inch for the paper less its margins, then draws it page by
 * page through a painter scaled to the printer's resolution.
 */
#include "layers/rich_edit/text_printing.h"

#include <cmath>

#include <QTextDocument>

#include "platform/desktop/printer.h"

namespace pixolan {

void PrintTextPages(QTextDocument& text, const QString& title,
                    const std::function<void(QPainter&, const QRectF&)>& draw) {
    constexpr int margin = 48; // pixels, within what the printer can print
    TPrinter& printer = Printer();
    const double scale = printer.Resolution() / 96.0;
    const QSizeF page(std::floor(printer.PageWidth() / scale) - 2 * margin,
                      std::floor(printer.PageHeight() / scale) - 2 * margin);
    text.setPageSize(page.expandedTo({margin, margin}));
    printer.SetTitle(title);
    TPrintJob job(printer);
    for (int number = 0; number < text.pageCount(); ++number) {
        if (number > 0)
            printer.NewPage();
        // Pages lie below one another in the layout. With a height of 900, number 2 covers 1800 to
        // 2700, and the shift by 48 - 1800 puts its top at the margin.
        const QRectF area({0, number * page.height()}, page);
        TPainting painter(printer.Canvas());
        painter->scale(scale, scale);
        painter->translate(margin, margin - area.top());
        painter->setClipRect(area);
        draw(*painter, area.adjusted(0, 1, 0, -1)); // not the lines that merely touch the page
    }
    job.Finish();
}

}
