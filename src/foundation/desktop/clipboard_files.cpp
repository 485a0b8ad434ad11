#include "foundation/desktop/clipboard_files.h"

#include <QClipboard>
#include <QMimeData>
#include <QUrl>

#include "foundation/desktop/file_names.h"
#include "platform/desktop/gui_application.h"
#include "platform/files/native_names.h"

namespace pixolan {

namespace {

// The list of addresses doesn't say whether the files are copied or moved. Each family of desktops adds this
// in its own way.
const QString GnomeFiles =
    QStringLiteral("x-special/gnome-copied-files"); // "cut" or "copy", then the addresses
const QString KdeIsCut = QStringLiteral("application/x-kde-cutselection"); // "1" or "0"

bool PutFiles(const QStringList& files, bool cut) {
    if (files.isEmpty())
        return false;
    QList<QUrl> urls;
    QByteArray gnome = cut ? "cut" : "copy";
    for (const QString& name : files) {
        urls << UrlOfFile(name);
        gnome += '\n' + urls.back().toEncoded();
    }
    auto data = std::make_unique<QMimeData>();
    data->setUrls(urls);
    data->setData(GnomeFiles, gnome);
    data->setData(KdeIsCut, cut ? "1" : "0");
    SystemClipboard()->setMimeData(data.release());
    return true;
}

QStringList LocalFiles(const QList<QUrl>& urls) {
    QStringList files;
    for (const QUrl& url : urls)
        // Some file managers end the last address with a zero byte.
        if (url.isLocalFile())
            files << FileOfUrl(url).remove(QChar(0));
    return files;
}

}

bool CopyFilesToClipboard(const QStringList& files) {
    return PutFiles(files, false);
}

bool CutFilesToClipboard(const QStringList& files) {
    return PutFiles(files, true);
}

std::optional<TPXPastedFiles> PasteFilesFromClipboard() {
    const QMimeData* data = SystemClipboard()->mimeData();
    if (!data)
        return std::nullopt;
    const QList<QByteArray> lines = data->data(GnomeFiles).split('\n');
    TPXPastedFiles pasted{LocalFilesOf(*data), lines.front() == "cut" || data->data(KdeIsCut) == "1"};
    if (pasted.Files.isEmpty()) {
        QList<QUrl> urls;
        for (const QByteArray& line : lines.mid(1))
            urls << QUrl::fromEncoded(line.trimmed());
        pasted.Files = LocalFiles(urls);
    }
    if (pasted.Files.isEmpty())
        return std::nullopt;
    return pasted;
}

void ForgetMovedFiles(const TPXPastedFiles& pasted) {
    QStringList left = pasted.Files;
    left.removeIf([](const QString& file) { return !GetFileSizeAndDates(file); });
    if (left.size() == pasted.Files.size() || PasteFilesFromClipboard() != pasted)
        return;
    if (!CutFilesToClipboard(left))
        SystemClipboard()->clear();
}

QStringList LocalFilesOf(const QMimeData& data) {
    return LocalFiles(data.urls());
}

bool ClipboardHasFiles() {
    return PasteFilesFromClipboard().has_value();
}

QStringList GetClipboardFormatList() {
    const QMimeData* data = SystemClipboard()->mimeData();
    return data ? data->formats() : QStringList();
}

bool HasClipboardFormat(const QString& name) {
    return GetClipboardFormatList().contains(name, Qt::CaseInsensitive);
}

}
