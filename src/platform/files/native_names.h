// Names of files as the system has them: bytes, mostly UTF-8.
//
// A byte that is no part of a UTF-8 character becomes a lone surrogate in a QString, U+DC80 to U+DCFF, so
// that every name can be converted back unchanged. Qt's own file classes lose such bytes, so these functions
// must be used for names that come from users and folders.
#pragma once

#include <QByteArray>
#include <QStringList>

class QUrl;

namespace pixolan {

QByteArray NativeName(const QString& name);
QString NameFromNative(QByteArrayView bytes);

// Returns the absolute name. Links are not followed.
QString AbsoluteName(const QString& name);

// "file:///caf%E9.jpg"
QUrl UrlOfFile(const QString& name);
// Returns an empty name for an address of another kind.
QString FileOfUrl(const QUrl& url);

// Returns the names in a folder, in no order, without "." and "..". The list is empty when the folder can't
// be read.
QStringList ListFolder(const QString& folder);

}
