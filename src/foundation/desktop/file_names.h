// Files, their dates, and the parts of their names. "/" is the only delimiter.
#pragma once

#include <cstdint>
#include <optional>

#include <QDateTime>
#include <QString>

#include "foundation/definitions/enumerations.h"

namespace pixolan {

// Files

// Returns false for a folder.
bool CheckFileExists(const QString& fileName);
bool IsDirectoryPath(const QString& path);
// Returns false when there is no such file.
bool IsFileReadOnly(const QString& fileName);
// Returns 0 when there is no such file.
int64_t GetFileSizeByName(const QString& fileName);

struct TPXFileFacts {
    int64_t Size = 0;
    QDateTime Created; // local time; the modification time if the file system stores no other
    QDateTime Modified;
    QDateTime Accessed;
    bool IsFolder = false;
    bool IsOrdinary = false; // no pipe, socket or device
};
// Follows links. Returns nothing when there is no such file.
std::optional<TPXFileFacts> GetFileSizeAndDates(const QString& fileName);

// These convert dates as files and streams of the library store them: days since 1899-12-30, local time. 0
// means no date.
double DateTimeToDays(const QDateTime& time);
QDateTime DaysToDateTime(double days);
// A date and a time of day without a time zone, stored in the same way.
struct TClockTime {
    QDate Date;
    QTime Time;
};
double ClockTimeToDays(const TClockTime& time);
TClockTime DaysToClockTime(double days);
// These convert 100-nanosecond steps since 1601, UTC, as several file formats store them. 0 means no date.
QDateTime FileTimeToDateTime(uint64_t fileTime);
uint64_t DateTimeToFileTimeUTC(const QDateTime& time);

// Returns a text such as "1.2.3.4" from the version resource of a program made for another system, or an
// empty text when there is none.
QString GetFileVersionString(const QString& fileName);

// Names

// Returns an empty text when the name has no extension.
QString GetFileExtLower(const QString& fileName, bool includeDot);
bool FileHasExt(const QString& fileName, const QString& extension);
// ExtractFilePath returns everything up to and including the last "/", ExtractFileName the rest.
QString ExtractFilePath(const QString& fileName);
QString ExtractFileName(const QString& fileName);
// A dot at the beginning starts no extension: ".jpg" stays as it is.
QString ExtractFileNameNoExt(const QString& fileName);
// An empty folder stays empty.
QString AddTrailingPathDelimiter(const QString& folder);

// Masks such as "*.jpg;*.png", without regard to case

// Returns ".jpg" for "*.jpg;*.png".
QString FirstMaskExtension(const QString& mask);
// The extension may come with or without its dot. "*.*" matches everything.
bool ExtMatchesMask(const QString& extension, const QString& mask);
bool FileNameMatchesExtMask(const QString& fileName, const QString& mask);

struct TPXFolderFilter {
    bool AllowUnknown = false;
    QString Extensions; // "jpg,png"; empty for all
    bool IncludeVideos = false;
};
TPXFolderFilter DecodeFolderFileTypes(TPXFolderFileTypes fileTypes, const QString& mask);

}
