// A document whose first page takes endless time to draw.
#pragma once

#include <QFile>

#include "support/test_data.h"

namespace pixolan {

// Milliseconds that distinguish code that waits for such a page from code that doesn't. The process that
// reads the page gives up after a minute of processor time, as the file is large. So waiting takes longer
// than this on every machine, while code that doesn't wait finishes earlier even on the slowest one.
constexpr int cHeldUp = 30'000;

inline QString PutEndlessDocument(const QString& fileName) {
    QFile sample(TestData("pdf/bad/masks_doubling.pdf")), document(fileName);
    if (sample.open(QIODevice::ReadOnly) && document.open(QIODevice::WriteOnly)) {
        const QByteArray bytes = sample.readAll(), comment = '%' + QByteArray(6'000'000, ' ') + '\n';
        document.write(QByteArray(bytes).insert(bytes.lastIndexOf("startxref"), comment));
    }
    return fileName;
}

}
