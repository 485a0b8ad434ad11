// Replaces the content of a file or a stream, which keeps its old bytes until all of the new ones are there.
#pragma once

#include <functional>

#include <QString>

#include "platform/files/streams.h"

namespace pixolan {

// Makes the new content from the old one, in an empty stream. When it returns false or raises, nothing
// changes.
using TRewrite = std::function<bool(TStream& source, TStream& target)>;

// Both functions return whether the content was replaced, thus false when the disk is full, for example. Only
// a file that can't be opened raises an exception. With `newName`, the result is a second file, and the old
// one stays as it was.
bool RewriteFile(const QString& fileName, const TRewrite& rewrite, const QString& newName = {});
// Rewrites the stream from its position on. Afterwards the stream ends with the new content, and is
// positioned there.
bool RewriteStream(TStream& stream, const TRewrite& rewrite);

}
