#pragma once

#include <QFile>

// Returns all bytes of the file, or none if it can't be read.
inline QByteArray ReadFile(const QString& name) {
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}
