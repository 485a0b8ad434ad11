// Files, their dates, and the parts of their names. "/" is the only delimiter.
#pragma once

#include <cstdint>
#include <optional>

#include <QDateTime>
#include <QString>

#include "foundation/definitions/enumerations.h"

namespace pixolan {

// Files

// True for a file, false for a folder.
bool CheckFileExists(const QString& fileName);
bool IsDirectoryPath(const QString& path);
// False also when there is no such file.
bool IsFileReadOnly(const QString& fileName);
// 0 when there is no such file.
int64_t GetFileSizeByName(const QString& fileName);

struct TPXFileFacts {
    int64_t Size = 0;
    QDateTime Created; // local time; the modification time where the file system keeps no other
    QDateTime Modified;
    QDateTime Accessed;
    bool IsFolder = false;
    bool IsOrdinary = false; // no pipe, socket or device
};
// Of a link, those of what it points to.
std::optional<TPXFileFacts> GetFileSizeAndDates(const QString& fileName);

// Dates as files and streams of the library hold them: days since 1899-12-30, local time. 0 stands for none.
double DateTimeToDays(const QDateTime& time);
QDateTime DaysToDateTime(double days);
// The same for what calendar and clock showed, in whatever time zone.
struct TClockTime {
    QDate Date;
    QTime Time;
};
double ClockTimeToDays(const TClockTime& time);
TClockTime DaysToClockTime(double days);
// 100-nanosecond steps since 1601, UTC, as several file formats store them. 0 stands for none.
QDateTime FileTimeToDateTime(uint64_t fileTime);
uint64_t DateTimeToFileTimeUTC(const QDateTime& time);

// "1.2.3.4" from the version resource of a program made for another system; empty when there is none.
QString GetFileVersionString(const QString& fileName);

// Names

// With the dot or without; empty when the name has none.
QString GetFileExtLower(const QString& fileName, bool includeDot);
bool FileHasExt(const QString& fileName, const QString& extension);
// Up to and including the last "/", and what follows it.
QString ExtractFilePath(const QString& fileName);
QString ExtractFileName(const QString& fileName);
// ".jpg" stays as it is: all of it is the name.
QString ExtractFileNameNoExt(const QString& fileName);
// An empty folder stays empty.
QString AddTrailingPathDelimiter(const QString& folder);

// Masks such as "*.jpg;*.png", without regard to case

// ".jpg" of "*.jpg;*.png".
QString FirstMaskExtension(const QString& mask);
// The extension may come with its dot or without. "*.*" takes everything.
bool ExtMatchesMask(const QString& extension, const QString& mask);
bool FileNameMatchesExtMask(const QString& fileName, const QString& mask);

struct TPXFolderFilter {
    bool AllowUnknown = false;
    QString Extensions; // "jpg,png"; empty for all
    bool IncludeVideos = false;
};
TPXFolderFilter DecodeFolderFileTypes(TPXFolderFileTypes fileTypes, const QString& mask);

}
