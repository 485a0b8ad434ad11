#pragma once

#include <QFile>

// All its bytes; none where it can't be read.
inline QByteArray ReadFile(const QString& name) {
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}
