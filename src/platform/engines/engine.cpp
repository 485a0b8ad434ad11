#include "platform/engines/engine.h"

#include <algorithm>

#include <QCoreApplication>
#include <QDir>
#include <QFile>
#include <QFileInfo>

#include <dlfcn.h>

#include "platform/files/native_names.h"

namespace pixolan {

namespace {

// Returns the folder of the file that contains this code. The dynamic loader would name it as LD_LIBRARY_PATH
// does, which may be relative to a folder that the program has left.
QString LibraryFolder() {
    const auto own = quintptr(&LibraryFolder);
    QFile parts("/proc/self/maps");
    if (!parts.open(QIODevice::ReadOnly))
        return {};
    // Each line is "first-end access offset device number file".
    for (const QByteArray& part : parts.readAll().split('\n')) {
        const QByteArrayList range = part.left(part.indexOf(' ')).split('-');
        if (range.size() == 2 && own >= range[0].toULongLong(nullptr, 16) &&
            own < range[1].toULongLong(nullptr, 16))
            return QFileInfo(QFile::decodeName(part.mid(part.indexOf('/')))).path();
    }
    return {};
}

QStringList EngineFolders(const QString& wanted) {
    QStringList folders;
    if (QDir::isAbsolutePath(wanted))
        folders += wanted;
    for (const QString& home : {QCoreApplication::applicationDirPath(), LibraryFolder()})
        if (QDir::isAbsolutePath(home))
            folders += home + QStringLiteral("/pixolan-engines");
    return folders;
}

}

IEngine& TEngineLoader::Load(const QString& folder) {
    if (IEngine* engine = fEngine)
        return *engine;

    std::lock_guard lock(fLock);
    const QString file = QStringLiteral("pixolan-%1.so").arg(QLatin1String(fName.File));
    QString reason = QStringLiteral("Pixolan was built without it");
    for (const QString& place : EngineFolders(folder)) {
        const QString path = place + '/' + file;
        if (fEngine || !QFileInfo::exists(path))
            continue;
        // The object is never closed, as outside libraries leave threads and exit handlers behind.
        void* object = dlopen(QFile::encodeName(path).constData(), RTLD_NOW | RTLD_LOCAL);
        if (void* entry = object ? dlsym(object, "PixolanEngine") : nullptr)
            fEngine = reinterpret_cast<IEngine* (*)()>(entry)();
        else
            reason = QFile::decodeName(dlerror());
    }
    if (!fEngine)
        throw EEngineMissing(QStringLiteral("The engine %1, which needs the package %2, cannot be loaded: %3")
                                 .arg(file, QLatin1String(fName.Package), reason));
    return *fEngine;
}

IEngine* TEngineLoader::TryLoad(const QString& folder) {
    try {
        return &Load(folder);
    } catch (const EEngineMissing&) {
        return nullptr;
    }
}

static QByteArrayList LibraryFolders() {
    return qgetenv("LD_LIBRARY_PATH").replace(';', ':').split(':');
}

static bool IsRelative(const QByteArray& folder) {
    return !folder.startsWith('/') && !folder.startsWith('$'); // $ORIGIN
}

// An empty name stands for the current folder, as it does for the dynamic loader.
QByteArray LibrarySearchPath() {
    QByteArrayList folders = LibraryFolders();
    for (QByteArray& folder : folders)
        if (IsRelative(folder))
            folder = NativeName(AbsoluteName("./" + NameFromNative(folder)));
    return folders.join(':');
}

// An empty name counts for nothing here, as "$LD_LIBRARY_PATH:/opt/lib" often leaves one by mistake.
void LeaveStartFolder() {
    const auto isNeeded = [](const QByteArray& folder) { return !folder.isEmpty() && IsRelative(folder); };
    if (std::ranges::none_of(LibraryFolders(), isNeeded))
        QDir::setCurrent(QDir::homePath());
}

}
