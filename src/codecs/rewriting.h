// Changing a file or a stream, which keeps its old bytes until all of the new ones are there.
#pragma once

#include <functional>

#include <QString>

#include "platform/files/streams.h"

namespace pixolan {

// Makes the new content from the old, in an empty stream. When it returns false or raises, nothing changes.
using TRewrite = std::function<bool(TStream& source, TStream& target)>;

// Each answers whether the content was replaced: not on a full disk, for one. Only a file that can't be
// opened raises. With a new name there are two files afterwards, and the old one is as it was.
bool RewriteFile(const QString& fileName, const TRewrite& rewrite, const QString& newName = {});
// From the stream's position on; it ends, and stands, behind the new content afterwards.
bool RewriteStream(TStream& stream, const TRewrite& rewrite);

}
