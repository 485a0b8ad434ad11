// Extracts members of an archive into a folder. Their names can't be trusted.
#include <filesystem>
#include <numeric>

#include <QRegularExpression>
#include <QSet>

#include "foundation/desktop/file_names.h"
#include "io/pxxSevenZip.h"
#include "platform/files/files.h"
#include "platform/files/free_file_name.h"
#include "platform/files/native_names.h"
#include "platform/files/nested_folders.h"
#include "platform/files/sync_together.h"

namespace pixolan {

// Splits a path into its folders and the name. Archives made under Windows may have backslashes and drives.
static QStringList PartsOf(const QString& path) {
    // The drive or leading slash has to be looked for in the whole path, because splitting drops
    // empty parts: "/a/b.txt" would otherwise pass as a and b.txt.
    static const QRegularExpression Delimiter(R"([/\\])"), Absolute(R"(^([A-Za-z]:)?[/\\])");
    QStringList parts = path.split(Delimiter, Qt::SkipEmptyParts);
    parts.removeAll(".");
    // The test for an empty list also keeps `last()` and `size() - 1` valid for the code that uses
    // the parts.
    if (parts.isEmpty() || parts.contains("..") || path.contains(Absolute))
        throw EPX7zException("A member of the archive would be written outside the folder: " + path);
    return parts;
}

// Creates the folders of the path, but follows no link.
static QString PrepareTarget(const QString& folder, const QStringList& parts) {
    std::error_code error;
    std::filesystem::create_directories(NativeName(folder).toStdString(), error);
    // `passed` counts the folders that could be entered. For a/b/c.txt, 2 leads to the path of the
    // file, while 1 leads to a/b, the folder where it stopped. The link check looks at whichever
    // it is.
    const qsizetype passed = MakeNestedFolders(folder, parts.first(parts.size() - 1));
    const QString path = AddTrailingPathDelimiter(folder) + parts.first(passed + 1).join('/');
    if (std::filesystem::is_symlink(NativeName(path).toStdString(), error))
        throw EPX7zException("A member of the archive would be written through a link: " + path);
    if (passed < parts.size() - 1)
        throw EFileError("Cannot create", path);
    return path;
}

// Without their folders, several members may have the same name. They must not replace each other. A new name
// must not replace an existing file either: "notes.txt" is followed by "notes (2).txt".
static QString DistinctName(const QString& name, const QString& folder, const QSet<QString>& taken) {
    QString distinct = name;
    // The member's own name is compared with `taken` only. Numbered names are looked up in the
    // folder too: if "notes (2).txt" exists there, "notes (3).txt" is tried next.
    for (int number = 2; taken.contains(distinct) ||
                         (number > 2 && CheckFileExists(AddTrailingPathDelimiter(folder) + distinct));
         ++number)
        distinct = NumberedFileName(name, number);
    return distinct;
}

bool T7zInArchive::ExtractToFolder(std::optional<std::vector<uint32_t>> indexes, const QString& folder,
                                   bool fullPath, bool prompt,
                                   const std::function<bool(int percent)>& onProgress) {
    std::vector<uint32_t> wanted = indexes.value_or(std::vector<uint32_t>(fItems.size()));
    if (!indexes)
        std::iota(wanted.begin(), wanted.end(), 0);
    std::ranges::sort(wanted);
    // After sorting, the last index is the greatest, so one comparison covers them all. An empty
    // list raises, but an empty archive without a list passes.
    if (folder.isEmpty() || (indexes && wanted.empty()) ||
        (!wanted.empty() && wanted.back() >= fItems.size()))
        throw EPX7zException("There is nothing to extract, or no folder for it");
    std::erase_if(wanted, [&](uint32_t index) { return fItems[index].Kind != TArchiveMember::File; });

    double total = 1, done = 0;
    std::vector<QStringList> names;
    QSet<QString> taken;
    // All names are checked before the first file is written, so one bad path leaves the folder
    // untouched.
    for (uint32_t index : wanted) {
        names.push_back(PartsOf(fItems[index].Path));
        if (!fullPath) {
            const QString name = DistinctName(names.back().last(), folder, taken);
            taken += name;
            names.back() = {name};
        }
        total += double(std::max<int64_t>(fItems[index].Size, 0));
    }
    bool goesOn = true;
    TSyncTogether newFiles;
    for (size_t i = 0; i < wanted.size(); ++i) {
        TFileReplacement file(PrepareTarget(folder, names[i]));
        // With 300 bytes done, a total of 1001 and a position of 200, 49 percent is reported. The
        // limit of 1.0 matters when a listed size was too small.
        const auto write = [&](int64_t position, QByteArrayView piece) {
            file.Stream().SetPosition(position);
            file.Stream().WriteBuffer(piece.data(), piece.size());
            return goesOn =
                       !onProgress || onProgress(int(std::min((done + double(position)) / total, 1.0) * 100));
        };
        ExtractItem(int(wanted[i]), write, prompt);
        // Leaves before Commit, so a member that was stopped halfway isn't committed as a finished
        // file.
        if (!goesOn)
            break;
        done += double(file.Stream().Size());
        file.Commit();
    }
    if (!wanted.empty())
        newFiles.Finish(folder);
    if (!goesOn)
        return false;
    // Checked last, so that whatever could be read is in the folder by then.
    if (!indexes && !fIsComplete)
        throw EPX7zException("The archive is damaged");
    return true;
}

}
