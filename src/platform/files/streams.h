// Byte streams with 64-bit positions: files, memory, and whatever else derives from TStream.
#pragma once

#include <cstdint>
#include <type_traits>

#include <QByteArray>
#include <QString>

#include "platform/errors.h"

namespace pixolan {

enum TSeekOrigin : uint8_t { soBeginning, soCurrent, soEnd };

// There are two ways to read and write. `Read` and `Write` may process fewer bytes than asked, and return how
// many. All other methods raise EStreamError when a byte is missing.
class TStream {
public:
    TStream() = default;
    TStream(const TStream&) = delete;
    TStream& operator=(const TStream&) = delete;
    virtual ~TStream() = default;

    // Returns the number of bytes read, which is less than `count` only at the end. Raises EFileError when a
    // device fails. Code that tolerates damaged data must let this error through, as the picture on the
    // device may be intact.
    virtual int64_t Read(void* buffer, int64_t count) = 0;
    // Returns the number of bytes written, which is less than `count` when there was no room, or the device
    // has failed.
    virtual int64_t Write(const void* buffer, int64_t count) = 0;

    // A position may lie behind the end; the gap is filled with zeros when something is written there.
    virtual int64_t Position() const = 0;
    virtual void SetPosition(int64_t position) = 0;
    virtual int64_t Size() const = 0;

    // Cuts the stream or extends it by zeros. Raises when the stream has a fixed size or there is not enough
    // space.
    virtual void SetSize(int64_t size);

    // Returns the new position. Raises when it lies before the beginning.
    virtual int64_t Seek(int64_t offset, TSeekOrigin origin);

    void ReadBuffer(void* buffer, int64_t count);
    void WriteBuffer(const void* buffer, int64_t count);

    // Plain numbers and records as they lie in memory (little-endian): `uint16_t width =
    // s.ReadValue<uint16_t>();`
    template <typename T>
    requires std::is_trivially_copyable_v<T> T ReadValue() {
        T value;
        ReadBuffer(&value, sizeof value);
        return value;
    }
    template <typename T>
    requires(std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>) void WriteValue(const T& value) {
        WriteBuffer(&value, sizeof value);
    }
    // Returns false and leaves `value` alone when the stream ends before the value does.
    template <typename T>
    requires std::is_trivially_copyable_v<T>
    [[nodiscard]] bool TryReadValue(T& value) {
        T read;
        if (Read(&read, sizeof read) != int64_t(sizeof read))
            return false;
        value = read;
        return true;
    }

    // Reads up to `count` bytes, fewer at the end. Memory only grows with what is really read, so `count` may
    // be a length that a file claims.
    QByteArray ReadBytes(int64_t count);
    void WriteBytes(const QByteArray& bytes) { WriteBuffer(bytes.constData(), bytes.size()); }

    // Copies exactly `count` bytes from the source's position on (0 copies nothing).
    void CopyFrom(TStream& source, int64_t count);
    // Copies the whole source from its beginning, and returns its size.
    int64_t CopyFrom(TStream& source);
};

// Keeps its bytes in a QByteArray, so that they can be passed in and out without a copy.
class TMemoryStream : public TStream {
public:
    TMemoryStream() = default;
    explicit TMemoryStream(const QByteArray& bytes) : fBytes(bytes) {}

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Position() const override { return fPosition; }
    void SetPosition(int64_t position) override;
    int64_t Size() const override { return fBytes.size(); }
    // Raises std::bad_alloc for more memory than the machine has available.
    void SetSize(int64_t size) override;

    const QByteArray& Bytes() const { return fBytes; }
    // Valid until the next call that changes the stream.
    uint8_t* Memory() { return reinterpret_cast<uint8_t*>(fBytes.data()); }
    const uint8_t* Memory() const { return reinterpret_cast<const uint8_t*>(fBytes.constData()); }
    void Clear();

private:
    void Resize(int64_t size);

    QByteArray fBytes;
    int64_t fPosition = 0;
};

enum TFileMode : uint8_t {
    fmOpenRead,
    fmOpenReadWrite,
    fmCreate,    // empties an existing file; TFileReplacement keeps it until the new one is complete
    fmCreateNew, // refuses a name that exists, also a dangling link; only the owner can read the file
};

// A regular file, unbuffered. The constructor raises EFileError; folders, pipes and terminals are refused.
class TFileStream : public TStream {
public:
    struct TOpenFile {
        int Handle;
        QString Name;
    };

    TFileStream(const QString& fileName, TFileMode mode);
    // Takes over a file that is open already.
    explicit TFileStream(const TOpenFile& file) : fFileName(file.Name), fHandle(file.Handle) {}
    ~TFileStream() override;

    int64_t Read(void* buffer, int64_t count) override;
    int64_t Write(const void* buffer, int64_t count) override;
    int64_t Position() const override { return fPosition; }
    void SetPosition(int64_t position) override;
    int64_t Size() const override;
    // Reserves the space on the disk, so that later writes find it.
    void SetSize(int64_t size) override;

    // Returns when the bytes have reached the disk. Raises when that fails.
    void Sync();

    const QString& FileName() const { return fFileName; }
    int Handle() const { return fHandle; }

private:
    QString fFileName;
    int fHandle = -1;
    int64_t fPosition = 0;
};

}
