// What file managers and photo managers store about a file besides its content.
#pragma once

#include <QByteArray>

namespace pixolan {

// Copies tags, stars, comments and access lists from a file to an open one, as far as its file system can
// hold them.
void CopyAttributes(const QByteArray& from, int to);

}
