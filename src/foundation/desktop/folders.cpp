/*
 * Turns folder tokens into paths, finds names to show for files and the computer, and opens files
 * through the desktop. The functions for particular folders go through ResolveFolderToken and add
 * the trailing "/". ShellExecuteFile sends printing and properties to the functions in OwnVerbs
 * and everything else to the desktop's URL handler, and reports failure as an exception.
 */
#include "foundation/desktop/folders.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QCoreApplication>
#include <QDesktopServices>
#include <QMimeDatabase>
#include <QStandardPaths>
#include <QUrl>

#include "foundation/definitions/errors.h"
#include "foundation/desktop/file_names.h"
#include "foundation/desktop/own_verbs.h"
#include "platform/files/native_names.h"
#include <QSysInfo>

namespace pixolan {

QString ResolveFolderToken(const QString& folder) {
    const struct {
        const char* Token;
        QStandardPaths::StandardLocation Location;
    } places[] = {{"PXF_DESKTOP_FOLDER", QStandardPaths::DesktopLocation},
                  {"PXF_MYDOCUMENTS_FOLDER", QStandardPaths::DocumentsLocation},
                  {"PXF_MYPICTURES_FOLDER", QStandardPaths::PicturesLocation},
                  {"PXF_MYVIDEOS_FOLDER", QStandardPaths::MoviesLocation}};
    // Tokens are compared in upper case, so their case doesn't matter. A text that is no token
    // comes back unchanged, which lets callers pass ordinary paths too.
    const QString token = folder.toUpper();
    for (const auto& place : places)
        if (token == QLatin1String(place.Token))
            return QStandardPaths::writableLocation(place.Location);
    if (token == QLatin1String("PXF_DRIVES_FOLDER") || token == QLatin1String("PXF_ROOT_DIRECTORY"))
        return QStringLiteral("/");
    if (token == QLatin1String("PXF_APPEXE_FOLDER"))
        return QCoreApplication::applicationDirPath();
    return folder;
}

QString GetMyDocumentsFolderPath() {
    return AddTrailingPathDelimiter(ResolveFolderToken(QStringLiteral("PXF_MYDOCUMENTS_FOLDER")));
}

QString GetMyPicturesFolderPath() {
    return AddTrailingPathDelimiter(ResolveFolderToken(QStringLiteral("PXF_MYPICTURES_FOLDER")));
}

QString GetDesktopFolderPath() {
    return AddTrailingPathDelimiter(ResolveFolderToken(QStringLiteral("PXF_DESKTOP_FOLDER")));
}

QString GetShellFileTypeName(const QString& fileName, bool useDefault) {
    // MatchExtension looks at the name alone, so the content isn't read and the file needn't
    // exist.
    const QMimeType type = QMimeDatabase().mimeTypeForFile(fileName, QMimeDatabase::MatchExtension);
    // The default type means that the extension is unknown; "a.xyz1" then gives "XYZ1 File" or an
    // empty text.
    if (!type.isDefault())
        return type.comment();
    return useDefault ? QStringLiteral("%1 File").arg(GetFileExtLower(fileName, false).toUpper()) : QString();
}

QString GetShellDisplayName(const QString& fileName) {
    const QString path = AbsoluteName(fileName);
    // The root has no last part, so it is returned whole. Bytes that aren't UTF-8 turn into
    // replacement characters, which makes the result fit for display but not for opening the file.
    return path == "/" ? path : QString::fromUtf8(NativeName(ExtractFileName(path)));
}

QString GetThisPCDisplayName() {
    const QString name = QSysInfo::machineHostName();
    return name.isEmpty() ? QStringLiteral("This PC") : name;
}

TOwnVerbs& OwnVerbs() {
    // Created at the first call and shared from then on; the reference lets a program put its own
    // functions into it.
    static TOwnVerbs verbs;
    return verbs;
}

void ShellExecuteFile(const QString& fileName, TShellExecuteVerb verb) {
    const std::optional<TPXFileFacts> file = GetFileSizeAndDates(fileName);
    const QString name = AbsoluteName(fileName);
    const bool isOwn = verb == sevPrint || verb == sevProperties;
    // A copy is called, so the function may replace its own entry in OwnVerbs while it runs.
    if (const auto own = verb == sevPrint ? OwnVerbs().Print : OwnVerbs().ShowProperties;
        isOwn && own && file)
        return own(name);
    // Printing and properties have no substitute on the desktop: without an own function they end
    // in the exception, as does any verb for a missing file. Exploring "/home/me/a.jpg" opens
    // "/home/me/", while a folder is opened itself.
    if (isOwn || !file ||
        !QDesktopServices::openUrl(
            UrlOfFile(verb == sevExplore && !file->IsFolder ? ExtractFilePath(name) : name)))
        throw EPXException(QStringLiteral("Shell execute error: \"%1\"").arg(fileName));
}

void TouchFileAccessTime(const QString& fileName) {
    // The first entry sets the access time to now, the second leaves the modification time alone,
    // so a TFileStamp still matches. The status change time does move, so VersionOf gives a
    // different value afterwards. The result is ignored: a failure goes unreported.
    const timespec times[] = {{0, UTIME_NOW}, {0, UTIME_OMIT}};
    utimensat(AT_FDCWD, NativeName(fileName).constData(), times, 0);
}

}
