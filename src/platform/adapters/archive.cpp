// Archives through libarchive. The library only ends the program when its functions are called in a wrong
// order, never because of the data.
#include <array>
#include <clocale>

#include <QTimeZone>

#include <archive.h>
#include <archive_entry.h>

#include "platform/engines/archive_engine.h"
#include "platform/files/streams.h"
#include "platform/text/charsets.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// The library converts names to the thread's character set, and loses those that don't fit.
class TUtf8Scope {
public:
    // The locale is made once and kept, and uselocale changes just the calling thread, so readers
    // on other threads aren't disturbed. It returns the locale it replaces, which the destructor
    // puts back.
    TUtf8Scope() {
        static const locale_t Utf8 = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        fBefore = uselocale(Utf8);
    }
    ~TUtf8Scope() { uselocale(fBefore); }

private:
    locale_t fBefore;
};

QDateTime TimeOf(bool isSet, time_t seconds) {
    // UTC, as the local time would cost more than all other work for a member.
    return isSet ? QDateTime::fromSecsSinceEpoch(seconds, QTimeZone::utc()) : QDateTime();
}

// Older programs store names in ZIP archives with the characters of DOS.
QString NameOf(QByteArrayView stored, int format) {
    // Names that are valid UTF-8 are left to AnsiToText, plain ASCII included. A name with the
    // lone byte 0x81 isn't valid, so in a ZIP archive it's decoded as CP850 and gives "ü".
    if (format == ARCHIVE_FORMAT_ZIP && !stored.isValidUtf8())
        if (const std::optional<QString> name = DecodeText(stored.toByteArray(), "CP850"))
            return *name;
    return AnsiToText(stored);
}

// The constructor opens the archive, Next steps to a member and Read gives the bytes of that
// member. Errors of the archive end up as text in fFailure, while an exception from reading the
// stream is kept in fReadError until the library has returned. The stream is borrowed and must
// outlive the reader.
class TReader : public IArchiveReader {
public:
    TReader(TStream& stream, const QString& password);
    ~TReader() override { archive_read_free(fArchive); }

    std::optional<TArchiveMember> Next() override;
    int64_t Read(void* buffer, int64_t count) override;
    QString Failure() const override { return fFailure; }

private:
    static la_ssize_t ReadBlock(archive*, void* self, const void** block) noexcept;
    static la_int64_t Seek(archive*, void* self, la_int64_t offset, int origin) noexcept;
    void Fail();

    TStream& fStream;
    archive* fArchive = archive_read_new();
    std::array<char, 16384> fBlock;
    // Once this has text, Next gives no more members and Read doesn't call the library again.
    QString fFailure;
    std::exception_ptr fReadError;
};

TReader::TReader(TStream& stream, const QString& password) : fStream(stream) {
    if (!fArchive)
        throw std::bad_alloc();
    const TUtf8Scope utf8;
    // Some formats of the library are left out, as it would start other programs for them, or read files of
    // this machine that the archive only names.
    for (auto support :
         {archive_read_support_filter_bzip2, archive_read_support_filter_gzip, archive_read_support_filter_xz,
          archive_read_support_format_7zip, archive_read_support_format_cab,
          archive_read_support_format_iso9660, archive_read_support_format_lha,
          archive_read_support_format_rar, archive_read_support_format_rar5, archive_read_support_format_tar,
          archive_read_support_format_zip, archive_read_support_format_raw})
        support(fArchive);
    if (!password.isEmpty())
        archive_read_add_passphrase(fArchive, password.toUtf8().constData());
    archive_read_set_read_callback(fArchive, ReadBlock);
    archive_read_set_seek_callback(fArchive, Seek);
    // The library keeps this address for its callbacks, so a reader must not be moved or copied.
    archive_read_set_callback_data(fArchive, this);
    // Reading starts at the first byte, wherever the stream stood. A failure doesn't throw here
    // but waits in fFailure, so the caller learns of it from Next and Failure.
    if (Seek(fArchive, this, 0, SEEK_SET) != 0 || archive_read_open1(fArchive) != ARCHIVE_OK)
        Fail();
}

la_ssize_t TReader::ReadBlock(archive*, void* self, const void** block) noexcept try {
    TReader& reader = *static_cast<TReader*>(self);
    *block = reader.fBlock.data();
    return reader.fStream.Read(reader.fBlock.data(), int64_t(reader.fBlock.size()));
} catch (...) {
    static_cast<TReader*>(self)->fReadError = std::current_exception();
    return ARCHIVE_FATAL;
}

la_int64_t TReader::Seek(archive*, void* self, la_int64_t offset, int origin) noexcept try {
    TStream& stream = static_cast<TReader*>(self)->fStream;
    const int64_t base = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? stream.Position() : stream.Size();
    // Both bounds are tested without adding to the offset, which could overflow. With a size of
    // 1000 and SEEK_END, base is 1000: an offset of -100 leads to 900, while 1 and -1001 are
    // refused.
    if (offset < -base || offset > stream.Size() - base)
        return ARCHIVE_FATAL;
    stream.SetPosition(base + offset);
    return base + offset;
} catch (...) {
    return ARCHIVE_FATAL;
}

void TReader::Fail() {
    const char* text = archive_error_string(fArchive);
    // The library has no text if it wasn't the one that failed, as when the first Seek fails.
    // Without the fallback fFailure would stay empty, which counts as success.
    fFailure = text && *text ? AnsiToText(text).trimmed() : QStringLiteral("The archive is damaged");
}

std::optional<TArchiveMember> TReader::Next() {
    // The constructor can have set both fReadError and fFailure, so this test comes first, to
    // report the cause and not its consequence.
    if (fReadError)
        std::rethrow_exception(fReadError);
    if (!fFailure.isEmpty())
        return std::nullopt;
    const TUtf8Scope utf8;
    archive_entry* entry = nullptr;
    const int status = archive_read_next_header(fArchive, &entry);
    if (fReadError)
        std::rethrow_exception(fReadError);
    if (status == ARCHIVE_EOF)
        return std::nullopt;
    if (status != ARCHIVE_OK && status != ARCHIVE_WARN) {
        Fail();
        return std::nullopt;
    }
    const int format = archive_format(fArchive) & ARCHIVE_FORMAT_BASE_MASK;
    // The format "raw" accepts any bytes, so it only counts for a compressed file.
    if (format == ARCHIVE_FORMAT_RAW && archive_filter_count(fArchive) < 2) {
        // The library counts the plain data as a filter too, so a gzip file has two and an
        // uncompressed one has one.
        fFailure = QStringLiteral("The file isn't an archive that can be read");
        return std::nullopt;
    }
    TArchiveMember member;
    if (const char* path = archive_entry_pathname(entry); path && format != ARCHIVE_FORMAT_RAW)
        member.Path = NameOf(path, format);
    if (archive_entry_size_is_set(entry))
        member.Size = archive_entry_size(entry);
    member.Modified = TimeOf(archive_entry_mtime_is_set(entry), archive_entry_mtime(entry));
    member.Created = archive_entry_birthtime_is_set(entry) ? TimeOf(true, archive_entry_birthtime(entry))
                                                           : member.Modified;
    const mode_t type = archive_entry_filetype(entry);
    // A hard link is a regular file by type but stands for the data of another member, so it
    // counts as Other, like symbolic links.
    member.Kind = type == AE_IFDIR                                     ? TArchiveMember::Folder
                  : type == AE_IFREG && !archive_entry_hardlink(entry) ? TArchiveMember::File
                                                                       : TArchiveMember::Other;
    member.IsEncrypted = archive_entry_is_encrypted(entry);
    member.CanDecrypt = format == ARCHIVE_FORMAT_ZIP;
    return member;
}

int64_t TReader::Read(void* buffer, int64_t count) {
    const la_ssize_t done = fFailure.isEmpty() ? archive_read_data(fArchive, buffer, size_t(count)) : -1;
    if (fReadError)
        std::rethrow_exception(fReadError);
    if (done < 0 && fFailure.isEmpty())
        Fail();
    // The library has several negative codes, such as ARCHIVE_RETRY and ARCHIVE_FATAL. Callers see
    // -1 for them, and 0 at the end of the member.
    return std::max<int64_t>(done, -1);
}

class TLibArchiveEngine : public IArchiveEngine {
public:
    QString Version() const override { return QString(archive_version_string()).section(' ', -1); }
    std::unique_ptr<IArchiveReader> Open(TStream& stream, const QString& password) override {
        return std::make_unique<TReader>(stream, password);
    }
};

}

}

PIXOLAN_ENGINE(pixolan::TLibArchiveEngine)
