/*
 * Asks the file system about files, converts dates to and from the numbers that files store, and
 * splits and matches names. Existence, kind, size and dates all come from one status call in
 * StatusOf, while the read-only test asks for access rights instead. Dates pass through TClockTime
 * on their way to and from day counts, so the rules for negative days and rounding are in one
 * place. The name and mask functions work on the text alone and don't touch the disk.
 */
#include "foundation/desktop/file_names.h"

#include <cmath>
#include <limits>
#include <map>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QtEndian>

#include "foundation/storage/resources.h"
#include "platform/files/disk_answers.h"
#include "platform/files/native_names.h"

namespace pixolan {

// Without flags statx follows links, so a dangling link counts as missing. The file system is
// asked only if DiskAnswers agrees. STATX_BTIME is merely a request: stx_mask must be checked
// before stx_btime is used.
static std::optional<struct statx> StatusOf(const QString& fileName) {
    struct statx file;
    const bool isThere = DiskAnswers(fileName) && statx(AT_FDCWD, NativeName(fileName), 0,
                                                        STATX_BASIC_STATS | STATX_BTIME, &file) == 0;
    return isThere ? std::optional(file) : std::nullopt;
}

bool CheckFileExists(const QString& fileName) {
    const auto file = StatusOf(fileName);
    // Anything but a folder passes, including pipes and devices.
    return file && !S_ISDIR(file->stx_mode);
}

bool IsDirectoryPath(const QString& path) {
    const auto file = StatusOf(path);
    return file && S_ISDIR(file->stx_mode);
}

bool IsFileReadOnly(const QString& fileName) {
    const QByteArray name = NativeName(fileName);
    // The first test keeps a missing file from being reported as read-only, since the second fails
    // for it too.
    return access(name, F_OK) == 0 && access(name, W_OK) != 0;
}

int64_t GetFileSizeByName(const QString& fileName) {
    return GetFileSizeAndDates(fileName).value_or(TPXFileFacts()).Size;
}

std::optional<TPXFileFacts> GetFileSizeAndDates(const QString& fileName) {
    const auto status = StatusOf(fileName);
    if (!status)
        return std::nullopt;
    const struct statx& file = *status;
    // The same file is often asked about many times, and the time zone takes longer to find than the file.
    thread_local std::map<int64_t, QDateTime> known;
    // The check runs before up to three dates are added, so the map never exceeds 23 entries. Each
    // thread has its own map and needs no lock.
    if (constexpr size_t most = 20; known.size() > most)
        known.clear();
    auto time = [](const statx_timestamp& stamp) {
        const int64_t milliseconds = stamp.tv_sec * 1000 + stamp.tv_nsec / 1000000;
        // An empty date is inserted first, and the slow conversion runs only if the key is new.
        // Files usually share dates among their three stamps, which then cost one conversion.
        const auto [found, isNew] = known.try_emplace(milliseconds);
        if (isNew)
            found->second = QDateTime::fromMSecsSinceEpoch(milliseconds);
        return found->second;
    };
    // For a folder the file system reports the size of its list of names.
    return TPXFileFacts{.Size = S_ISDIR(file.stx_mode) ? 0 : int64_t(file.stx_size),
                        .Created = time(file.stx_mask & STATX_BTIME ? file.stx_btime : file.stx_mtime),
                        .Modified = time(file.stx_mtime),
                        .Accessed = time(file.stx_atime),
                        .IsFolder = S_ISDIR(file.stx_mode),
                        .IsOrdinary = S_ISDIR(file.stx_mode) || S_ISREG(file.stx_mode)};
}

static const QDate FirstDay(1899, 12, 30);
static constexpr double MillisecondsPerDay = 24.0 * 60 * 60 * 1000;

double ClockTimeToDays(const TClockTime& time) {
    if (!time.Date.isValid() || !time.Time.isValid())
        return 0;
    // The first day is 0, so 1900-01-01 at 18:00 gives 2 + 0.75 = 2.75.
    double days = double(FirstDay.daysTo(time.Date));
    double fraction = time.Time.msecsSinceStartOfDay() / MillisecondsPerDay;
    // The fraction counts forward even before the first day: -1.25 is six in the morning.
    return days < 0 ? days - fraction : days + fraction;
}

TClockTime DaysToClockTime(double days) {
    constexpr double Year9999 = 2958465;
    // The comparison is negated so that NaN ends here too. The limit also keeps the conversion to
    // int64_t below in range.
    if (days == 0 || !(std::abs(days) <= Year9999))
        return {};
    // The conversion cuts towards zero, which undoes ClockTimeToDays: -1.25 gives day -1,
    // 1899-12-29, and the remaining 0.25 gives 06:00.
    const QDate date = FirstDay.addDays(int64_t(days));
    // Rounding can reach a full day: 0.999999999 gives 86400000 milliseconds, which QTime can't
    // hold. The result is then midnight of the following day, also for negative numbers, as their
    // fraction counts forward too.
    const int milliseconds = int(std::nearbyint(std::abs(days - std::trunc(days)) * MillisecondsPerDay));
    if (milliseconds < int(MillisecondsPerDay))
        return {date, QTime::fromMSecsSinceStartOfDay(milliseconds)};
    return {date.addDays(1), QTime(0, 0)};
}

double DateTimeToDays(const QDateTime& time) {
    // The day counts hold local clock time, so the conversion must come before date and time are
    // separated.
    const QDateTime local = time.toLocalTime();
    return time.isValid() ? ClockTimeToDays({local.date(), local.time()}) : 0;
}

QDateTime DaysToDateTime(double days) {
    const TClockTime time = DaysToClockTime(days);
    return time.Date.isValid() ? QDateTime(time.Date, time.Time) : QDateTime();
}

static constexpr int64_t StepsPerMillisecond = 10000;
static constexpr int64_t MillisecondsFrom1601To1970 = 11644473600000;

QDateTime FileTimeToDateTime(uint64_t fileTime) {
    // Larger values would turn negative in the cast to int64_t.
    if (fileTime == 0 || fileTime > uint64_t(std::numeric_limits<int64_t>::max()))
        return {};
    // The division drops steps below a millisecond. 116444736000000000 becomes 11644473600000
    // milliseconds and, after the subtraction, 0, the start of 1970.
    return QDateTime::fromMSecsSinceEpoch(int64_t(fileTime) / StepsPerMillisecond -
                                          MillisecondsFrom1601To1970);
}

uint64_t DateTimeToFileTimeUTC(const QDateTime& time) {
    int64_t milliseconds = time.isValid() ? time.toMSecsSinceEpoch() + MillisecondsFrom1601To1970 : 0;
    // Dates up to the start of 1601 have no positive step count and give 0, just as an invalid
    // date does.
    return milliseconds > 0 ? uint64_t(milliseconds) * StepsPerMillisecond : 0;
}

QString GetFileVersionString(const QString& fileName) {
    // The numbers follow a length, its kind and the text "VS_VERSION_INFO".
    constexpr size_t FixedInfo = 40, FixedInfoSize = 52;
    constexpr uint32_t Signature = 0xFEEF04BD;
    TPXResourceExtractor resources(fileName);
    TPXResourceExtractor::TBuffer version = resources.GetBuffer(pxtrVersion, 0);
    // The size must be checked first: it covers the signature and all four numbers read below.
    if (version.size() < FixedInfo + FixedInfoSize ||
        qFromLittleEndian<uint32_t>(&version[FixedInfo]) != Signature)
        return {};
    auto number = [&](size_t offset) {
        return QString::number(qFromLittleEndian<uint16_t>(&version[FixedInfo + offset]));
    };
    return number(10) + '.' + number(8) + '.' + number(14) + '.' + number(12);
}

QString ExtractFilePath(const QString& fileName) {
    // Without a "/" lastIndexOf returns -1, so the path is empty and ExtractFileName returns the
    // whole name. The two parts joined always give the original.
    return fileName.left(fileName.lastIndexOf('/') + 1);
}

QString ExtractFileName(const QString& fileName) {
    return fileName.mid(fileName.lastIndexOf('/') + 1);
}

QString GetFileExtLower(const QString& fileName, bool includeDot) {
    QString name = ExtractFileName(fileName);
    // Searching only the last part keeps a dot in a folder name, as in "/a.b/c", from starting an
    // extension. Unlike in ExtractFileNameNoExt, a leading dot counts here: ".jpg" has the
    // extension ".jpg".
    qsizetype dot = name.lastIndexOf('.');
    return dot < 0 ? QString() : name.mid(includeDot ? dot : dot + 1).toLower();
}

bool FileHasExt(const QString& fileName, const QString& extension) {
    // `extension` needs its dot. An empty one matches names without an extension.
    return GetFileExtLower(fileName, true) == extension.toLower();
}

QString ExtractFileNameNoExt(const QString& fileName) {
    QString name = ExtractFileName(fileName);
    qsizetype dot = name.lastIndexOf('.');
    return dot > 0 ? name.left(dot) : name;
}

QString AddTrailingPathDelimiter(const QString& folder) {
    return folder.isEmpty() || folder.endsWith('/') ? folder : folder + '/';
}

QString FirstMaskExtension(const QString& mask) {
    qsizetype dot = mask.indexOf('.');
    return dot < 0 ? QString() : mask.mid(dot).section(';', 0, 0);
}

bool ExtMatchesMask(const QString& extension, const QString& mask) {
    if (mask == "*.*" || mask == "*.*;")
        return true;
    QString wanted = extension.startsWith('.') ? extension : '.' + extension;
    // The added ";" marks the end of an extension, so ".jp" doesn't match "*.jpg". The size test
    // rejects an empty extension, which has become a lone dot by now.
    return wanted.size() > 1 && (mask + ';').contains(wanted + ';', Qt::CaseInsensitive);
}

bool FileNameMatchesExtMask(const QString& fileName, const QString& mask) {
    return ExtMatchesMask(GetFileExtLower(fileName, true), mask);
}

TPXFolderFilter DecodeFolderFileTypes(TPXFolderFileTypes fileTypes, const QString& mask) {
    TPXFolderFilter filter;
    filter.AllowUnknown = fileTypes == pxfAllFiles || fileTypes == pxfCustom;
    filter.IncludeVideos = fileTypes != pxfAllImages;
    if (fileTypes == pxfCustom) {
        // "*.jpg;*.png" becomes "jpg,png". "*.*" shrinks to "*", which is cleared because an empty
        // list stands for all extensions.
        filter.Extensions = QString(mask).replace(';', ',').remove("*.");
        if (filter.Extensions == "*")
            filter.Extensions.clear();
    }
    return filter;
}

}
