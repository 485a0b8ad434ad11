// A memory card for tests: a folder that is listed as a device.
#pragma once

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QImage>
#include <QTemporaryDir>

#include "platform/portable/portable_devices.h"
#include "support/read_file.h"

namespace pixolan {

inline void PutFile(const QString& fileName, const QByteArray& bytes) {
    QDir().mkpath(QFileInfo(fileName).path());
    QFile file(fileName);
    if (file.open(QIODevice::WriteOnly))
        file.write(bytes);
}

// The width distinguishes the pictures.
inline void PutPicture(const QString& fileName, int width) {
    PutFile(fileName, {});
    QImage picture(width, 8, QImage::Format_RGB32);
    picture.fill(Qt::red);
    picture.save(fileName);
}

// Returns the sorted paths of all files, relative to the folder and including hidden ones.
inline QStringList FilesBelow(const QString& folder) {
    QStringList names;
    for (QDirIterator files(folder, QDir::Files | QDir::Hidden, QDirIterator::Subdirectories);
         files.hasNext();)
        names << QDir(folder).relativeFilePath(files.next());
    names.sort();
    return names;
}

struct TTestCard {
    QTemporaryDir Card;
    QTemporaryDir Home;
    TAddedDevice Device{Card.path(), "Test Card"};
};

}
