// Lets the program's printer write into a PDF file, which Poppler's tools read.
#pragma once

#include <QDir>
#include <QImage>
#include <QProcess>
#include <QTemporaryDir>

#include "platform/desktop/printer.h"

class TPrintedPages {
public:
    // Uses Letter paper, upright, at 100 dots per inch.
    TPrintedPages() {
        pixolan::TPrinter& printer = pixolan::Printer();
        printer.SetOutputFile(FileName());
        printer.SetOrientation(pixolan::poPortrait);
        printer.SetPaper(QPageSize(QPageSize::Letter));
        printer.SetResolution(100);
    }
    ~TPrintedPages() { pixolan::Printer().SetOutputFile({}); }

    QString FileName() const { return fFolder.filePath("printed.pdf"); }

    // Returns the printable areas, with a pixel for each dot.
    QList<QImage> Pages() const {
        const QTemporaryDir pictures;
        QProcess::execute("pdftoppm", {"-r", "100", FileName(), pictures.filePath("page")});
        const int width = pixolan::Printer().PageWidth(), height = pixolan::Printer().PageHeight();
        QList<QImage> pages;
        for (const QString& name : QDir(pictures.path()).entryList(QDir::Files, QDir::Name)) {
            const QImage paper(pictures.filePath(name));
            pages += paper.copy((paper.width() - width) / 2, (paper.height() - height) / 2, width, height);
        }
        return pages;
    }

    // Returns the first picture with all pixels that the file has.
    QImage Picture() const {
        const QTemporaryDir pictures;
        QProcess::execute("pdfimages", {"-png", FileName(), pictures.filePath("picture")});
        return QImage(pictures.filePath("picture-000.png"));
    }

    // Returns the text, in which a form feed ends each page.
    QString Text() const {
        QProcess reader;
        reader.start("pdftotext", {FileName(), "-"});
        reader.waitForFinished(-1);
        return reader.readAllStandardOutput();
    }

private:
    QTemporaryDir fFolder;
};

// Returns the smallest rectangle around the pixels that nearly have this colour.
inline QRect BoxOfColor(const QImage& image, QColor color) {
    QRect box;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x) {
            const QRgb pixel = image.pixel(x, y);
            if (qAbs(qRed(pixel) - color.red()) + qAbs(qGreen(pixel) - color.green()) +
                    qAbs(qBlue(pixel) - color.blue()) <
                60)
                box |= QRect(x, y, 1, 1);
        }
    return box;
}
