// Archives (ZIP, 7z, RAR, TAR, CAB, ISO, LZH) and compressed files, read from the first member to the last.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include <QDateTime>

#include "platform/engines/engine.h"

namespace pixolan {

class TStream;

struct TArchiveMember {
    enum TKind : uint8_t { File, Folder, Other }; // other: links and devices

    QString Path;      // as it is stored; empty for the content of a file that is only compressed
    int64_t Size = -1; // as declared in the archive; -1 when it isn't
    QDateTime Created; // the modification time if the archive stores no other
    QDateTime Modified;
    TKind Kind = File;
    bool IsEncrypted = false;
    bool CanDecrypt = false;
};

// A reader can't be used any more after a failure.
class IArchiveReader {
public:
    virtual ~IArchiveReader() = default;

    // Returns nothing after the last member, and after a failure.
    virtual std::optional<TArchiveMember> Next() = 0;
    // Reads from the current member; returns 0 at its end, and -1 after a failure. Only at the end is it
    // known whether the checksum is right.
    virtual int64_t Read(void* buffer, int64_t count) = 0;
    // Returns the reason of the failure; empty when there was none.
    virtual QString Failure() const = 0;
};

class IArchiveEngine : public IEngine {
public:
    static constexpr TEngineName EngineName{"archive", "libarchive-dev"};

    // The archive is the whole stream, which must outlive the reader.
    virtual std::unique_ptr<IArchiveReader> Open(TStream& stream, const QString& password) = 0;
};

}
