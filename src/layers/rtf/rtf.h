// The Rich Text Format, to and from plain values.
#pragma once

#include <QByteArray>

#include "layers/rich_text/text_content.h"

namespace pixolan {

bool IsRTF(QByteArrayView bytes);
// RTF that was kept as text: what isn't ASCII in it are letters, not bytes of a code page.
QByteArray RTFBytes(const QString& rtf);

// Takes what it understands from any bytes. Text has the style `plain` until the file names its fonts.
// Nothing that the file only refers to is fetched.
TPXTextContent ReadRTF(QByteArrayView bytes, const TPXCharStyle& plain);
// ASCII only.
QByteArray WriteRTF(const TPXTextContent& content);

}
