// Scrambling as older versions of the library used it for stored data. It is no protection: the cipher is
// RC4, the key an unsalted digest of the password, and a wrong password isn't noticed but gives wrong bytes.
// Don't use it for anything new.
#pragma once

#include "foundation/storage/hash_stream.h"

namespace pixolan {

// Processes the whole source from its beginning. The same routine scrambles and restores.
void ScrambleStream(TStream& source, TStream& destination, const QByteArray& password,
                    TPXHashAlgorithm algorithm);

// Returns the text as scrambled UTF-8 in Base64 lines of 76 characters.
QByteArray EncryptString(const QString& text, const QByteArray& password, TPXHashAlgorithm algorithm);
// Raises EPXException "Error encountered while decrypting" for anything that isn't Base64.
QString DecryptString(const QByteArray& textBase64, const QByteArray& password, TPXHashAlgorithm algorithm);

}
