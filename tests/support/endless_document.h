// A document whose first page never comes to an end.
#pragma once

#include <QFile>

#include "support/test_data.h"

namespace pixolan {

// Milliseconds. The process that reads such a page gives up after a minute of the processor's time, as the
// file is large. So whoever has to wait for that waits longer than this on every machine, and whoever doesn't
// has finished on the slowest one.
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
