// Identifiers and names of devices and objects. Adapters use these functions too, so nothing here keeps
// state.
#include <QMimeDatabase>
#include <QUrl>

#include "platform/portable/portable_devices.h"

namespace pixolan {

// A "#" within a part becomes "%23", so the joining "#" stays unambiguous: "drive" and "A#1" give
// "drive#A%231" after the prefix.
QString MakeDeviceId(const QStringList& parts) {
    QStringList encoded;
    for (const QString& part : parts)
        encoded << QString::fromLatin1(QUrl::toPercentEncoding(part, "&"));
    return DeviceIdPrefix.toString() + encoded.join(u'#');
}

static void CheckName(const QString& name) {
    if (name.isEmpty() || name == u"." || name == u".." || name.contains(u'/') || name.contains(QChar(0)))
        throw EDeviceError(EINVAL);
}

QString ChildObjectId(const QString& folderId, const QString& name) {
    CheckName(name);
    return folderId.endsWith(u'/') ? folderId + name : folderId + u'/' + name;
}

QStringList SplitObjectId(const QString& id) {
    if (!id.startsWith(u'/'))
        throw EDeviceError(ENOENT);
    // Splitting the empty rest of "/" would yield one empty name, which CheckName refuses.
    const QStringList names = id.size() == 1 ? QStringList() : id.mid(1).split(u'/');
    // The extra one is for the object itself: 64 folders and a file in the deepest make 65 names.
    if (names.size() > MaxDeviceFolderDepth + 1)
        throw EDeviceError(ELOOP);
    for (const QString& name : names)
        CheckName(name);
    return names;
}

QString ParentPathOf(const QString& id) {
    // Keeps at least the leading slash: "/DCIM" gives "/", and "/DCIM/A" gives "/DCIM".
    return id.left(std::max<qsizetype>(id.lastIndexOf(u'/'), 1));
}

QString MimeTypeOfName(const QString& name) {
    const QList<QMimeType> types = QMimeDatabase().mimeTypesForFileName(name);
    return types.isEmpty() ? QStringLiteral("application/octet-stream") : types.first().name();
}

}
