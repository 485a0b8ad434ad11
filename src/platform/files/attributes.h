// What file managers and photo managers say of a file beside its content.
#pragma once

#include <QByteArray>

namespace pixolan {

// Tags, stars, comments and access lists, from a file to an open one. File systems that can't hold them go
// without.
void CopyAttributes(const QByteArray& from, int to);

}
