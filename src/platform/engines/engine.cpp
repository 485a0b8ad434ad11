#include "platform/engines/engine.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>

#include <dlfcn.h>
#include <link.h>

namespace pixolan {

namespace {

// Returns the folder of this library; empty when it is linked into the program.
QString LibraryFolder() {
    Dl_info symbol;
    link_map* object = nullptr;
    if (!dladdr1(reinterpret_cast<void*>(&LibraryFolder), &symbol, reinterpret_cast<void**>(&object),
                 RTLD_DL_LINKMAP) ||
        object->l_name[0] != '/')
        return {};
    return QFileInfo(QFile::decodeName(object->l_name)).path();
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

}
