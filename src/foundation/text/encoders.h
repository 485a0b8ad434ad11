// Bytes as text for streams, PostScript and PDF.
#pragma once

#include <span>

#include <QByteArray>

#include "platform/files/streams.h"

namespace pixolan {

// Encodes from the source's position to its end, in lines of `lineLength` characters that end in CR LF.
void Base64EncodeStream(TStream& source, TStream& destination, int lineLength);
// Skips blanks and line ends, and everything up to "base64," in the first 60 bytes of the source (data:
// addresses). Padding may be missing. Raises EStreamError at any other character.
void Base64DecodeStream(TStream& source, TStream& destination);

// The text ends in "~>" and has line ends after some 75 characters.
QByteArray Ascii85Encode(std::span<const uint8_t> bytes);
// Encodes run lengths as the filters of PostScript and PDF read them, with their end mark.
QByteArray PackBitsEncode(std::span<const uint8_t> bytes);

}
