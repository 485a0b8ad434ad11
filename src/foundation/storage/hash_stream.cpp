/*
 * Computes digests in one of two ways, chosen at construction. Without a buffer, Write feeds the
 * bytes straight into a running hash and just their number is kept. With one, the bytes collect in
 * a memory stream and are hashed when the digest is asked for. Operations that need the stored
 * bytes go through one accessor, which raises if there are none.
 */
#include "foundation/storage/hash_stream.h"

#include <algorithm>

#include "foundation/definitions/errors.h"
#include "platform/files/files.h"

namespace pixolan {

TPXHashStream::TPXHashStream(TPXHashAlgorithm algorithm, bool buffered)
    : fAlgorithm(algorithm), fHash(algorithm) {
    if (buffered)
        fBuffer.emplace();
}

TMemoryStream& TPXHashStream::Buffer(const char* action) {
    if (!fBuffer)
        throw EPXException(QString(action) + " error - Hash stream not buffered. Create a buffered stream!");
    return *fBuffer;
}

int64_t TPXHashStream::Read(void* buffer, int64_t count) {
    return Buffer("Read").Read(buffer, count);
}

int64_t TPXHashStream::Write(const void* buffer, int64_t count) {
    if (fBuffer)
        return fBuffer->Write(buffer, count);
    fHash.addData(QByteArrayView(static_cast<const char*>(buffer), std::max<int64_t>(count, 0)));
    fHashedSize += count;
    return count;
}

int64_t TPXHashStream::Position() const {
    return fBuffer ? fBuffer->Position() : fHashedSize;
}

void TPXHashStream::SetPosition(int64_t position) {
    Buffer("Seek").SetPosition(position);
}

int64_t TPXHashStream::Size() const {
    return fBuffer ? fBuffer->Size() : fHashedSize;
}

QByteArray TPXHashStream::GetHash() const {
    // The buffer is hashed from its beginning whatever the current position is, and again at each
    // call, since its bytes may have changed. Taking the running result doesn't end that hash, so
    // writing can go on.
    return (fBuffer ? QCryptographicHash::hash(fBuffer->Bytes(), fAlgorithm) : fHash.result()).toHex();
}

void TPXHashStream::SaveToFile(const QString& fileName) {
    // Called just for its check: an unbuffered stream raises before the replacement file is begun.
    Buffer("Save");
    TFileReplacement file(fileName);
    SaveToStream(file.Stream());
    file.Commit();
}

void TPXHashStream::SaveToStream(TStream& stream) {
    stream.WriteBytes(Buffer("Save").Bytes());
}

void TPXHashStream::LoadFromFile(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    LoadFromStream(file);
}

void TPXHashStream::LoadFromStream(TStream& stream) {
    // Fetched first, so that an unbuffered stream raises before anything is read from the source.
    TMemoryStream& buffer = Buffer("Load");
    buffer.Clear();
    buffer.CopyFrom(stream);
}

QString HashString(const QString& text, TPXHashAlgorithm algorithm) {
    // Two bytes per unit are hashed, so "A" enters as 41 00 and its digest differs from that of
    // UTF-8 text.
    QByteArrayView units(reinterpret_cast<const char*>(text.utf16()), text.size() * 2);
    return QCryptographicHash::hash(units.toByteArray(), algorithm).toHex();
}

}
