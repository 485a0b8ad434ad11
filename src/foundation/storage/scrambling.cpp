#include "foundation/storage/scrambling.h"

#include <array>
#include <numeric>

#include "foundation/definitions/errors.h"
#include "foundation/text/encoders.h"

namespace pixolan {

class TRC4 {
public:
    explicit TRC4(const QByteArray& key) {
        std::iota(fState.begin(), fState.end(), uint8_t(0));
        uint8_t j = 0;
        for (int i = 0; i < 256; ++i) {
            j = uint8_t(j + fState[size_t(i)] + uint8_t(key[i % key.size()]));
            std::swap(fState[size_t(i)], fState[j]);
        }
    }

    void Apply(QByteArray& bytes) {
        for (char& byte : bytes) {
            fJ = uint8_t(fJ + fState[++fI]);
            std::swap(fState[fI], fState[fJ]);
            byte = char(byte ^ fState[uint8_t(fState[fI] + fState[fJ])]);
        }
    }

private:
    std::array<uint8_t, 256> fState;
    uint8_t fI = 0;
    uint8_t fJ = 0;
};

void ScrambleStream(TStream& source, TStream& destination, const QByteArray& password,
                    TPXHashAlgorithm algorithm) {
    constexpr int KeyBytes = 16;
    TRC4 cipher(QCryptographicHash::hash(password, algorithm).left(KeyBytes));
    source.SetPosition(0);
    for (QByteArray block; !(block = source.ReadBytes(1 << 20)).isEmpty();) {
        cipher.Apply(block);
        destination.WriteBytes(block);
    }
}

QByteArray EncryptString(const QString& text, const QByteArray& password, TPXHashAlgorithm algorithm) {
    TMemoryStream plain(text.toUtf8()), scrambled, base64;
    ScrambleStream(plain, scrambled, password, algorithm);
    scrambled.SetPosition(0);
    Base64EncodeStream(scrambled, base64, 76);
    return base64.Bytes();
}

QString DecryptString(const QByteArray& textBase64, const QByteArray& password, TPXHashAlgorithm algorithm) {
    TMemoryStream base64(textBase64), scrambled, plain;
    try {
        Base64DecodeStream(base64, scrambled);
    } catch (const EStreamError&) {
        throw EPXException("Error encountered while decrypting");
    }
    ScrambleStream(scrambled, plain, password, algorithm);
    return QString::fromUtf8(plain.Bytes());
}

}
