// Texts, lists and fonts as the library's own file formats store them, and copying with progress.
#pragma once

#include <QStringList>

#include "foundation/definitions/records.h"
#include "platform/files/streams.h"
#include "platform/graphics/graphics.h"

namespace pixolan {

// Each of these forms begins with a 32-bit count. Reading raises EPXException "Read Error" when the count is
// negative or larger than what is left of the stream, and EStreamError when the stream ends early.

// A count of bytes, then byte text.
void StreamWriteAnsiString(TStream& stream, const QByteArray& text);
QByteArray StreamReadAnsiString(TStream& stream);
// A count of UTF-16 units, then those units.
void StreamWriteString(TStream& stream, const QString& text);
QString StreamReadString(TStream& stream);
// A count of lines, then each line as byte text.
void StreamWriteStringList(TStream& stream, const QStringList& lines);
QStringList StreamReadStringList(TStream& stream);
// Name, character set, colour, height and style.
void StreamWriteFont(TStream& stream, const TFont& font);
void StreamReadFont(TStream& stream, TFont& font);

// Writes byte text and a line end (CR LF).
void StreamWriteAnsiTextLine(TStream& stream, const QByteArray& text);
// Returns the position of the first occurrence of `text` between the stream's position and `limit`, and
// leaves the stream behind it. Returns -1 when there is none.
int64_t StreamFindAnsi(TStream& stream, const QByteArray& text, int64_t limit);

// For long runs of reads or writes whose success is checked once at the end: `failed` becomes true when bytes
// are missing and is never reset.
void StreamReadChecked(TStream& stream, bool& failed, void* buffer, int64_t count);
void StreamWriteChecked(TStream& stream, bool& failed, const void* buffer, int64_t count);

// Copies `count` bytes from the source's position. -1 copies up to its end, 0 the whole source from its
// beginning. Returns how many bytes were copied: fewer when less is left. Progress is reported from 10 MiB
// on.
int64_t CopyStreamWithProgress(TStream& destination, TStream& source, int64_t count, void* sender = nullptr,
                               const TPXProgressEvent& onProgress = {});

}
