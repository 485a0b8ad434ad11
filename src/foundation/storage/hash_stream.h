// Digests of everything that is written to a stream.
#pragma once

#include <optional>

#include <QCryptographicHash>
#include <QString>

#include "platform/files/streams.h"

namespace pixolan {

using TPXHashAlgorithm = QCryptographicHash::Algorithm;

// Computes the digest of the bytes that are written to it. A buffered stream also keeps the bytes, so that
// they can be read, sought, changed and saved before the digest is taken; the others raise EPXException at
// such calls.
class TPXHashStream : public TStream {
public:
    explicit TPXHashStream(TPXHashAlgorithm algorithm, bool buffered = false);

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Position() const override;
    void SetPosition(int64_t position) override;
    int64_t Size() const override;

    // Returns lower-case hexadecimal digits. Can be called at any time.
    QByteArray GetHash() const;

    void SaveToFile(const QString& fileName);
    void SaveToStream(TStream& stream);
    // These replace everything that was written before with the whole source.
    void LoadFromFile(const QString& fileName);
    void LoadFromStream(TStream& stream);

private:
    TMemoryStream& Buffer(const char* action);

    TPXHashAlgorithm fAlgorithm;
    QCryptographicHash fHash;
    int64_t fHashedSize = 0;
    std::optional<TMemoryStream> fBuffer;
};

// Returns the digest of the text's UTF-16 units, low byte first.
QString HashString(const QString& text, TPXHashAlgorithm algorithm);

}
