// Returns what Poppler and qpdf find in a file.
#pragma once

#include <QFile>
#include <QImage>
#include <QProcess>
#include <QRegularExpression>
#include <QTemporaryDir>

#include "bitmap/pxxBitmaps.h"
#include "platform/graphics/bitmap.h"
#include "support/test_data.h"

namespace pixolan::judges {

inline QByteArray Output(const QString& program, const QStringList& arguments) {
    QProcess process;
    process.start(program, arguments);
    process.waitForFinished(-1);
    return process.readAllStandardOutput();
}

inline bool IsSound(const QString& file) {
    return Output("qpdf", {"--check", file}).contains("No syntax or stream encoding errors");
}

// Returns the texts of the pages, separated by "|". Other white space becomes a single blank.
inline QString TextOf(const QString& file) {
    QStringList pages = QString(Output("pdftotext", {"-raw", file, "-"})).split('\f');
    pages.removeLast();
    for (QString& page : pages)
        page = page.simplified();
    return pages.join('|');
}

inline QImage PictureOf(const QString& file, int page = 0, int dpi = 72) {
    const QString number = QString::number(page + 1);
    return QImage::fromData(
        Output("pdftoppm", {"-cropbox", "-r", QString::number(dpi), "-f", number, "-l", number, file}));
}

// Returns the box in points of the page as it is shown.
inline QRectF BoxOfWord(const QString& file, const QString& word) {
    const QRegularExpression pattern(R"x(xMin="(.*)" yMin="(.*)" xMax="(.*)" yMax="(.*)">)x" + word + '<');
    const QRegularExpressionMatch match =
        pattern.match(Output("pdftotext", {"-cropbox", "-bbox", file, "-"}));
    const auto number = [&](int group) { return match.captured(group).toDouble(); };
    return {QPointF(number(1), number(2)), QPointF(number(3), number(4))};
}

inline QImage ImageOf(const TPXBitmap& bitmap) {
    TBitmap copy;
    bitmap.AssignTo(copy);
    return copy.AsImage().convertToFormat(QImage::Format_RGB32).copy();
}

inline QString Sample() {
    return TestData("pdf/sample.pdf");
}

}
