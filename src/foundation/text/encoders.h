// Bytes as text for streams, PostScript and PDF.
#pragma once

#include <span>

#include <QByteArray>

#include "platform/files/streams.h"

namespace pixolan {

// From the source's position to its end, in lines of `lineLength` characters that end in CR LF.
void Base64EncodeStream(TStream& source, TStream& destination, int lineLength);
// Blanks and line ends are skipped, and so is everything up to "base64," in the first 60 bytes of the source
// (data: addresses). Padding may be missing. Raises EStreamError at a character that doesn't belong there.
void Base64DecodeStream(TStream& source, TStream& destination);

// With the closing "~>" and line ends after some 75 characters.
QByteArray Ascii85Encode(std::span<const uint8_t> bytes);
// Run lengths as the filters of PostScript and PDF read them, with their end mark.
QByteArray PackBitsEncode(std::span<const uint8_t> bytes);

}
