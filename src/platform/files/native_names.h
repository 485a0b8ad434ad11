// Names of files as the system has them: bytes, mostly UTF-8.
//
// A byte that is no part of a UTF-8 character stands in a QString as a lone surrogate, U+DC80 to U+DCFF, so
// that every name comes back as it was. Qt's own file classes lose such bytes: use these for names that come
// from users and folders.
#pragma once

#include <QByteArray>
#include <QStringList>

class QUrl;

namespace pixolan {

QByteArray NativeName(const QString& name);
QString NameFromNative(QByteArrayView bytes);

// The name from the root on. Links are not followed.
QString AbsoluteName(const QString& name);

// "file:///caf%E9.jpg"
QUrl UrlOfFile(const QString& name);
// Empty for an address of another kind.
QString FileOfUrl(const QUrl& url);

// The names in a folder, in no order, without "." and "..". None when it can't be read.
QStringList ListFolder(const QString& folder);

}
