// Files that replace others safely, and temporary files.
#pragma once

#include <memory>

#include <QString>
#include <sys/types.h>

#include "platform/files/streams.h"

namespace pixolan {

enum class TWriteProtection : uint8_t { Obey, Ignore };

// The new version of a file, written beside the old one. Whoever writes a file for the user does it so:
//
//   TFileReplacement file(fileName);
//   if (WritePicture(file.Stream()))
//       file.Commit();
//
// Until `Commit` the old file stays as it was and can be read; without `Commit` (an exception, a cancel) it
// stays for good. Permissions and owner are kept, and a symbolic link goes on pointing to the file that it
// names. In a folder where the user may change the file but put no other in its place, the finished bytes are
// written into the old file.
class TFileReplacement {
public:
    // Raises EFileError when the folder or the existing file can't be written.
    explicit TFileReplacement(const QString& fileName, TWriteProtection protection = TWriteProtection::Obey);
    ~TFileReplacement();
    TFileReplacement(const TFileReplacement&) = delete;
    TFileReplacement& operator=(const TFileReplacement&) = delete;

    // Its errors name the file that is replaced.
    TFileStream& Stream() { return *fStream; }
    // For whoever opens the new file by name. It has none before somebody asks, where the file system can do
    // that: a program that is killed then leaves nothing behind.
    const QString& Name();
    // Puts the new file in the old one's place, once. Raises EFileError when that fails; the old file is then
    // whole.
    void Commit();

private:
    bool CreateIn(const QString& folder, mode_t permissions);
    void WriteIntoOldFile();

    QString fTarget;
    QString fFolder; // of the new file
    QString fName;
    bool fKeepsOldFile = false; // and only gives it new bytes
    std::unique_ptr<TFileStream> fStream;
};

// A new file that only its owner can read, under a name that nobody can guess. It is deleted when the object
// goes.
class TTemporaryFile : public TFileStream {
public:
    // `folder` empty: the system's folder for temporary files.
    explicit TTemporaryFile(const QString& folder = {}, const QString& prefix = QStringLiteral("pixolan"),
                            const QString& extension = QStringLiteral(".tmp"));
    ~TTemporaryFile() override;

    // Removes the name at once. The bytes live until the object goes, and vanish also when the program is
    // killed.
    void Unlink();

private:
    bool fHasName = true;
};

// A program may have 1,024 files open. Who keeps one for each document of a long list keeps none with a
// handle above this, and does without.
inline constexpr int MostKeptHandle = 500;

// Of files that are still being written beside their target: hidden, and with the tilde that tells watchers
// of folders to pass them over.
inline constexpr char UnfinishedFilePrefix[] = ".~pixolan";

// `prefix`, a hyphen, eight random upper-case hexadecimal digits and `extension`.
QString RandomFileName(const QString& prefix, const QString& extension);

}
