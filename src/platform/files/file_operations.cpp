/*
 * Copies, moves, renames and deletes files and folders, with one TFileWork for each request.
 * ForEach turns every name into an absolute path and runs the work in Try, which notes an error
 * and lets the next name follow, whereas TStopped passes through Try and ends the loop. Transfer
 * settles a name collision, tries a plain rename for a move, and else copies; for folders it calls
 * itself through TransferContent. Events are processed during the work if progress is shown, so
 * the parent and the dialog may vanish at those points and are held by QPointer.
 */
#include "platform/files/file_operations.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QLabel>
#include <QPointer>
#include <QProgressDialog>

#include "platform/desktop/message_box.h"
#include "platform/files/attributes.h"
#include "platform/files/files.h"
#include "platform/files/free_file_name.h"
#include "platform/files/native_names.h"
#include "platform/files/wastebasket.h"
#include "platform/text/questions.h"
#include "platform/text/text.h"
#include <QScopeGuard>

namespace pixolan {

namespace {

namespace fs = std::filesystem;

struct TStopped {};

QString NameOf(const fs::path& path) {
    return NameFromNative(path.c_str());
}

void Check(const std::error_code& error, const char* action, const fs::path& path) {
    if (error)
        throw EFileError(action, NameOf(path), error.value());
}

// Returns the absolute path, without a delimiter at its end, which would mean the target of a link in place
// of the link.
fs::path ToPath(const QString& name) {
    std::string text = NativeName(name).toStdString();
    // "/a/b/" becomes "/a/b". "/" keeps its slash and is refused below, since it has no file name,
    // like an empty name, "." and "..".
    while (text.size() > 1 && text.back() == '/')
        text.pop_back();
    const fs::path path = text.empty() ? fs::path() : fs::absolute(text);
    if (!path.has_filename() || path.filename() == "." || path.filename() == "..")
        throw EFileError("Cannot use", name, EINVAL);
    return path;
}

// Also true for a dangling link.
bool Exists(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

bool IsFolder(const fs::path& path) {
    std::error_code error;
    return fs::is_directory(fs::symlink_status(path, error));
}

bool IsSame(const fs::path& a, const fs::path& b) {
    std::error_code error;
    // Follows links, so a link and its target are the same. False when either can't be read.
    return fs::equivalent(a, b, error);
}

fs::path FreeName(const fs::path& path, bool isFolder) {
    return NativeName(FreeFileName(NameOf(path), isFolder)).toStdString();
}

std::error_code Rename(const fs::path& from, const fs::path& to, bool replace) {
    std::error_code error;
    if (!replace) {
        // The kernel refuses with EEXIST if the name is taken, so no file can slip in between a
        // check and the rename.
        if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
            return {};
        // Some file systems can't check for a file and rename in one step.
        if (errno != EINVAL)
            return {errno, std::generic_category()};
        if (Exists(to))
            return {EEXIST, std::generic_category()};
    }
    fs::rename(from, to, error);
    return error;
}

// Whether both are names of one directory entry, as on file systems that don't distinguish "A" from "a".
bool IsSameEntry(const fs::path& a, const fs::path& b) {
    // lstat looks at links themselves. Two hard links of one file share the inode too but are
    // separate entries, so a file must have a link count of 1; folders pass without this test, as
    // their count is often higher.
    struct stat first, second;
    return lstat(a.c_str(), &first) == 0 && lstat(b.c_str(), &second) == 0 && first.st_dev == second.st_dev &&
           first.st_ino == second.st_ino && (S_ISDIR(first.st_mode) || first.st_nlink == 1);
}

// Whether `path` is `folder` or lies somewhere in it.
bool IsInside(const fs::path& path, const fs::path& folder) {
    // Resolves links first, then goes up: "/a/b/c", "/a/b", "/a". Each step is compared by
    // identity, not by text, so another spelling of the folder is found too. Raises if the path
    // doesn't exist.
    for (fs::path parent = fs::canonical(path); parent.has_relative_path(); parent = parent.parent_path())
        if (IsSame(parent, folder))
            return true;
    return false;
}

class TFileWork {
public:
    TFileWork(QWidget* parent, TFileOperationOptions options) : fParent(parent), fOptions(options) {
        if (!options.Has(pxfoShowProgress))
            return;
        fProgress = new QProgressDialog(parent);
        fProgress->setWindowModality(Qt::WindowModal);
        fProgress->setRange(0, 0);
        fProgress->reset(); // else the dialog would open by itself, and cover a question
        fWorking.start();
        fProgress->findChild<QLabel*>()->setTextFormat(Qt::PlainText); // for names that look like HTML
    }
    ~TFileWork() { delete fProgress; }
    TFileWork(const TFileWork&) = delete;
    TFileWork& operator=(const TFileWork&) = delete;

    template <typename F>
    bool ForEach(const QStringList& names, F work) {
        try {
            for (const QString& name : names)
                Try([&] {
                    const fs::path path = ToPath(name);
                    ShowProgress(path);
                    work(path);
                });
        } catch (const TStopped&) {
            fComplete = false;
        }
        // Gone before the message appears. The pointer is null afterwards, so the destructor
        // deletes nothing twice.
        delete fProgress;
        fErrors.removeDuplicates(); // a full disk gives the same error for all files
        if (!fErrors.isEmpty() && fOptions.Has(pxfoShowErrors))
            ShowMessageBox(fParent, QMessageBox::Warning, {}, fErrors.mid(0, 10).join(QLatin1Char('\n')));
        return fComplete && fErrors.isEmpty() && !names.isEmpty();
    }
    // Also true when the user has answered No for a file.
    bool WasStopped() const { return !fComplete; }

    void TransferInto(const fs::path& folder, const fs::path& from, bool move) {
        if (!fs::is_directory(folder))
            throw EFileError("Cannot write to", NameOf(folder), ENOTDIR);
        // Copying "/a" into "/a/b" would otherwise put the folder into its own content.
        if (IsFolder(from) && IsInside(folder, from))
            throw EFileError("Cannot put \"%s\" into itself", NameOf(from), EINVAL);
        Transfer(from, folder / from.filename(), move);
    }

private:
    // Notes errors, so that the work goes on with the next file.
    template <typename F>
    void Try(F step) {
        // Calls nest: an error deep in a folder is noted at the innermost level, and its
        // neighbours are still processed.
        try {
            step();
        } catch (const EPlatformError& error) {
            fErrors << error.Text();
        } catch (const fs::filesystem_error& error) {
            fErrors << NameFromNative(error.what());
        }
    }

    void ShowProgress(const fs::path& path) {
        if (!fProgress)
            return;
        fProgress->setLabelText(NameOf(path.filename()));
        KeepAlive();
    }

    // Processes events. Until the dialog is open, keys and clicks are held back from the rest of the program.
    void KeepAlive() {
        if (!fProgress)
            return;
        constexpr int64_t Patience = 4000; // milliseconds
        if (!fProgress->isVisible() && fWorking.elapsed() > Patience)
            fProgress->show();
        QCoreApplication::processEvents(fProgress->isVisible() ? QEventLoop::AllEvents
                                                               : QEventLoop::ExcludeUserInputEvents);
        // The events may have destroyed the dialog together with its parent, which counts as a
        // stop.
        if (!fProgress || fProgress->wasCanceled())
            throw TStopped();
    }

    bool MayReplace(const fs::path& path) {
        if (!fOptions.Has(pxfoConfirm))
            return true;
        const auto answer = ShowMessageBox(
            fParent, QMessageBox::Question, {}, FormatText(QuestionText(quReplaceFile), NameOf(path)),
            QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel, QMessageBox::No);
        // The time spent on the answer doesn't count as work, or the dialog could open right after
        // it.
        fWorking.start();
        if (answer == QMessageBox::Cancel)
            throw TStopped();
        return answer == QMessageBox::Yes;
    }

    void Transfer(const fs::path& from, fs::path to, bool move) {
        const fs::file_status source = fs::symlink_status(from);
        const bool isFolder = fs::is_directory(source);
        bool join = false, replace = false;
        if (Exists(to)) {
            const bool same = IsSame(from, to);
            // A copy onto its own source gets a free name here, but a move onto itself falls
            // through to the error. Merging is refused for "/x/b/b" moved into "/x", as the target
            // "/x/b" holds the source.
            if (fOptions.Has(pxfoRenameOnCollision) && !(same && move))
                to = FreeName(to, isFolder);
            else if (same)
                throw EFileError("Cannot replace \"%s\" with itself", NameOf(from), EEXIST);
            else if (isFolder && IsFolder(to) && IsInside(from, to))
                throw EFileError("Cannot merge \"%s\" with a folder that contains it", NameOf(from), EINVAL);
            else if (isFolder && IsFolder(to))
                join = true;
            else if (isFolder || IsFolder(to))
                throw EFileError("Cannot replace", NameOf(to), EEXIST);
            else if (MayReplace(to))
                replace = true;
            else {
                // Not an error, so nothing is noted, yet the whole operation returns false.
                fComplete = false;
                return;
            }
        }
        // A joined folder is moved item by item, as Rename would fail on its existing target.
        if (move && !join) {
            const std::error_code error = Rename(from, to, replace);
            // Only a move to another file system goes on, by copying. Success returns here too, as
            // Check raises only for an error.
            if (error != std::errc::cross_device_link)
                return Check(error, "Cannot move", from);
        }
        if (isFolder) {
            TransferContent(from, to, join, move);
            // Keeps the old folder if something has stayed in it.
            if (move && fs::is_empty(from))
                fs::remove(from);
            return;
        }
        CopyItem(from, source, to, replace);
        if (move)
            fs::remove(from);
    }

    void TransferContent(const fs::path& from, const fs::path& to, bool join, bool move) {
        // Listed in full first, since moving takes entries out of the folder during the loop.
        const std::vector<fs::path> content(fs::directory_iterator(from), fs::directory_iterator{});
        // The new folder is private until its content is complete, and then gets the permissions of the old
        // one.
        if (!join && mkdir(to.c_str(), 0700) != 0)
            throw EFileError("Cannot create", NameOf(to));
        // Reads the permissions now and sets them however the loop ends, also by TStopped. A
        // joined folder keeps its own.
        const QScopeGuard open([&, status = fs::status(from)] {
            if (!join)
                CopyPermissions(status, to);
        });
        for (const fs::path& path : content) {
            ShowProgress(path);
            Try([&] { Transfer(path, to / path.filename(), move); });
        }
    }

    static void CopyPermissions(const fs::file_status& from, const fs::path& to) {
        // Not every file system has permissions.
        std::error_code ignored;
        // The mask drops the set-user-ID, set-group-ID and sticky bits: 04755 becomes 0755.
        fs::permissions(to, from.permissions() & fs::perms::all, ignored);
    }

    // The copy gets its name when it is complete.
    void CopyItem(const fs::path& from, const fs::file_status& status, const fs::path& to, bool replace) {
        const QString folder = NameOf(to.parent_path());
        // A link can't be created over an existing entry, so it is made under a temporary name and
        // renamed.
        if (fs::is_symlink(status)) {
            const fs::path link =
                to.parent_path() / NativeName(RandomFileName(UnfinishedFilePrefix, ".tmp")).toStdString();
            fs::copy_symlink(from, link);
            if (const std::error_code error = Rename(link, to, replace)) {
                fs::remove(link);
                Check(error, "Cannot write", to);
            }
            return;
        }
        TFileStream source(NameOf(from), fmOpenRead);
        // In the folder of the target, so that the final rename stays on one file system.
        TFileReplacement copy(folder + '/' + RandomFileName(UnfinishedFilePrefix, ".tmp"));
        TFileStream& stream = copy.Stream();
        fchmod(stream.Handle(), 0600);
        // Blocks of 4 MiB, with events in between, so that a stop takes effect within a large
        // file.
        for (QByteArray block; !(block = source.ReadBytes(4 << 20)).isEmpty(); KeepAlive())
            stream.WriteBytes(block);
        // An empty block ends the loop whether or not the source was read to its end, so the sizes
        // decide.
        if (stream.Size() != source.Size())
            throw EFileError("Cannot read all of", NameOf(from), EIO);
        CopyAttributes(NativeName(NameOf(from)), stream.Handle());
        // The data must be on the disk before the rename, or a crash could leave the name with an
        // incomplete file.
        stream.Sync();
        const fs::path written = NativeName(copy.Name()).toStdString();
        // After the last write, which would change the time again.
        fs::last_write_time(written, fs::last_write_time(from));
        CopyPermissions(status, written);
        Check(Rename(written, to, replace), "Cannot write", to);
    }

    QPointer<QWidget> fParent;
    TFileOperationOptions fOptions;
    QPointer<QProgressDialog> fProgress; // destroyed with the parent
    QElapsedTimer fWorking;              // since the last question
    QStringList fErrors;
    bool fComplete = true;
};

bool TransferFiles(QWidget* parent, const QStringList& files, const QString& folder,
                   TFileOperationOptions options, bool move) {
    TFileWork work(parent, options);
    return work.ForEach(files, [&](const fs::path& path) {
        work.TransferInto(NativeName(folder).toStdString(), path, move);
    });
}

}

bool ShellCopyFiles(QWidget* parent, const QStringList& files, const QString& folder,
                    TFileOperationOptions options) {
    return TransferFiles(parent, files, folder, options, false);
}

bool ShellMoveFiles(QWidget* parent, const QStringList& files, const QString& folder,
                    TFileOperationOptions options) {
    return TransferFiles(parent, files, folder, options, true);
}

// Returns what a question calls the files. Folders are named with all that they hold, as that is deleted too.
static QString NameOfAll(const QStringList& files) {
    if (files.size() == 1)
        return '"' + files.front() + '"';
    // A link to a folder counts as a file, as only the link is deleted. With 2 folders among 3
    // names the mixed text is chosen.
    const auto folders = std::ranges::count_if(
        files, [](const QString& name) { return IsFolder(NativeName(name).constData()); });
    const TQuestion kind = folders == 0              ? quManyFiles
                           : folders == files.size() ? quManyFolders
                                                     : quManyFilesAndFolders;
    return FormatText(QuestionText(kind), files.size());
}

static bool MayDelete(QWidget* parent, const QStringList& files, bool allowUndo, const QString& reason = {}) {
    const QString question =
        FormatText(QuestionText(allowUndo ? quMoveToWastebasket : quDeleteForGood), NameOfAll(files));
    return ShowMessageBox(parent, QMessageBox::Question, {}, reason + question,
                          QMessageBox::Yes | QMessageBox::No,
                          allowUndo ? QMessageBox::Yes : QMessageBox::No) == QMessageBox::Yes;
}

bool ShellDeleteFiles(QWidget* parent, const QStringList& files, bool allowUndo,
                      TFileOperationOptions options) {
    const bool mayAsk = options.Has(pxfoConfirm);
    if (files.isEmpty() || (mayAsk && !MayDelete(parent, files, allowUndo)))
        return false;
    const QPointer<QWidget> window(parent);
    QStringList refused; // files that only the wastebasket refuses
    QString reason;
    TFileWork work(parent, options);
    const bool isDone = work.ForEach(files, [&](const fs::path& path) {
        // remove_all reports no error for a missing file, so it is checked here.
        if (!Exists(path))
            throw EFileError("Cannot delete", NameOf(path), ENOENT);
        if (!allowUndo) {
            fs::remove_all(path);
            return;
        }
        try {
            MoveToWastebasket(path);
        } catch (const EFileError& error) {
            // If the folder can't be written, deleting for good would fail too, so the error is
            // noted in place of a second question.
            if (!mayAsk || access(path.parent_path().c_str(), W_OK) != 0)
                throw;
            refused += NameOf(path);
            reason = error.Text() + "\n\n";
        }
    });
    if (refused.isEmpty() || work.WasStopped())
        return isDone && refused.isEmpty();
    // The second run has allowUndo false, so the wastebasket isn't tried again, and no
    // pxfoConfirm, as the user has just agreed. isDone comes last, so that an error of another
    // file doesn't prevent the deletion.
    return MayDelete(window, refused, false, reason) &&
           ShellDeleteFiles(window, refused, false, options - TFileOperationOptions{pxfoConfirm}) && isDone;
}

bool ShellRenameFile(QWidget* parent, const QString& oldName, const QString& newName,
                     TFileOperationOptions options) {
    if (oldName.isEmpty() || newName.isEmpty())
        return false;
    return TFileWork(parent, options).ForEach({oldName}, [&](const fs::path& from) {
        if (newName.contains(QLatin1Char('/')))
            throw EFileError("Cannot use \"%s\" as a name", newName, EINVAL);
        // The empty part adds a slash: "/a/" and "b.jpg" give "/a/b.jpg". ToPath then refuses a
        // new name of "..".
        fs::path to = ToPath(NameOf(from.parent_path() / "") + newName);
        // Where case doesn't matter, "A.jpg" exists already when "a.jpg" is renamed to it. It is
        // the same entry, so the rename is allowed, and must be done with replace, as the name is
        // taken.
        const bool isSameEntry = IsSameEntry(from, to);
        if (Exists(to) && !isSameEntry) {
            if (!options.Has(pxfoRenameOnCollision))
                throw EPlatformError(
                    FormatText(ErrorText("A file already exists of the name, \"%s\""), newName));
            to = FreeName(to, IsFolder(from));
        }
        Check(Rename(from, to, isSameEntry), "Cannot rename", from);
    });
}

}
