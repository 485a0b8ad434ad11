// Files that replace others safely, and temporary files.
#pragma once

#include <memory>

#include <QString>
#include <sys/types.h>

#include "platform/files/streams.h"

namespace pixolan {

enum class TWriteProtection : uint8_t { Obey, Ignore };

// The new version of a file, written beside the old one. All files of the user must be written in this way:
//
//   TFileReplacement file(fileName);
//   if (WritePicture(file.Stream()))
//       file.Commit();
//
// Until `Commit` the old file stays as it was and can be read; without `Commit` (an exception, a cancel) it
// stays for good. Permissions and owner are kept, and a symbolic link goes on pointing to the file that it
// names. In a folder where the user may change the file but not replace it, the finished bytes are written
// into the old file.
class TFileReplacement {
public:
    // Raises EFileError when the folder or the existing file can't be written.
    explicit TFileReplacement(const QString& fileName, TWriteProtection protection = TWriteProtection::Obey);
    ~TFileReplacement();
    TFileReplacement(const TFileReplacement&) = delete;
    TFileReplacement& operator=(const TFileReplacement&) = delete;

    // Errors of the stream name the file that is replaced.
    TFileStream& Stream() { return *fStream; }
    // Returns the name of the new file, for code that must open it by name. If the file system can do that,
    // the file has no name before the first call, so that a program that is killed leaves nothing behind.
    const QString& Name();
    // Replaces the old file by the new one, once. Raises EFileError when that fails; the old file is then
    // intact.
    void Commit();

private:
    bool CreateIn(const QString& folder, mode_t permissions);
    void WriteIntoOldFile();

    QString fTarget;
    QString fFolder; // of the new file
    QString fName;
    bool fKeepsOldFile = false; // and only writes new bytes into it
    std::unique_ptr<TFileStream> fStream;
};

// Returns the folder that the environment names, or /tmp if that is gone.
QString SystemTemporaryFolder();

// A new file that only its owner can read, under a name that nobody can guess. It is deleted with the object.
class TTemporaryFile : public TFileStream {
public:
    // An empty `folder` stands for SystemTemporaryFolder().
    explicit TTemporaryFile(const QString& folder = {}, const QString& prefix = QStringLiteral("pixolan"),
                            const QString& extension = QStringLiteral(".tmp"));
    ~TTemporaryFile() override;

    // Removes the name at once. The bytes live as long as the object, and vanish even when the program is
    // killed.
    void Unlink();

private:
    bool fHasName = true;
};

// A program may have 1,024 files open. Code that keeps a file open for each document of a long list must
// close those with a handle above this.
inline constexpr int MostKeptHandle = 500;

// The prefix of files that are still being written beside their target. It hides them, and its tilde tells
// programs that watch folders to ignore them.
inline constexpr char UnfinishedFilePrefix[] = ".~pixolan";

// Returns `prefix`, a hyphen, eight random upper-case hexadecimal digits and `extension`.
QString RandomFileName(const QString& prefix, const QString& extension);

}
