// Converts the Rich Text Format to and from plain values.
#pragma once

#include <QByteArray>

#include "layers/rich_text/text_content.h"

namespace pixolan {

bool IsRTF(QByteArrayView bytes);
// Returns the bytes of RTF that was stored as text. Characters outside ASCII count as letters, not as bytes
// of a code page.
QByteArray RTFBytes(const QString& rtf);

// Accepts any bytes and reads what it understands. Text has the style `plain` until the file names its fonts.
// Files and addresses that the text refers to are never opened. Reading ends when the text has more than
// `mostLetters`. Each paragraph and each cell counts as many letters, as its layout takes as long.
TPXTextContent ReadRTF(QByteArrayView bytes, const TPXCharStyle& plain, int64_t mostLetters = INT64_MAX);
// Returns only ASCII characters.
QByteArray WriteRTF(const TPXTextContent& content);

}
