#include "layers/rich_text/word_processor.h"

#include <csignal>
#include <unistd.h>

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QThread>
#include <QUrl>

#include "foundation/desktop/file_names.h"
#include "layers/rtf/rtf.h"
#include "platform/engines/pdf_engine.h"
#include "platform/errors.h"
#include "platform/files/files.h"

namespace pixolan {

namespace {

constexpr int LongestRunMs = 60'000;

// Without these settings, LibreOffice would load linked pictures from their servers.
constexpr char ProfileSettings[] = R"(<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
<item oor:path="/org.openoffice.Office.Common/Security/Scripting">
<prop oor:name="BlockUntrustedRefererLinks" oor:op="fuse"><value>true</value></prop>
<prop oor:name="DisableMacrosExecution" oor:op="fuse"><value>true</value></prop>
</item>
</oor:items>
)";

QString Program() {
    return QStandardPaths::findExecutable(QStringLiteral("soffice"));
}

QByteArray ReadWhole(const QString& fileName) {
    TFileStream file(fileName, fmOpenRead);
    return file.ReadBytes(file.Size());
}

void Run(const QStringList& arguments) {
    QProcess process;
    process.setStandardOutputFile(QProcess::nullDevice());
    process.setStandardErrorFile(QProcess::nullDevice());
    // The program is a script. In a process group of its own, its children can be ended, too.
    process.setChildProcessModifier([] { setpgid(0, 0); });
    process.start(Program(), arguments);
    const bool paints =
        QCoreApplication::instance() && QCoreApplication::instance()->thread() == QThread::currentThread();
    const QDeadlineTimer deadline(LongestRunMs);
    while (process.state() != QProcess::NotRunning && !process.waitForFinished(30)) {
        if (deadline.hasExpired() && process.processId() > 0)
            kill(-pid_t(process.processId()), SIGKILL);
        if (paints)
            QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents);
    }
}

// The reader is always named. Otherwise LibreOffice may take a web page for a document and load its style
// sheets.
struct TFormat {
    QString Extension;
    QString Reader;
};

// Uses a private folder with its own profile, as one of two runs with the same profile would lose its result.
// The exit code is always 0, so only the resulting file shows that the conversion has succeeded. Raises if
// there is none.
QByteArray Convert(const QByteArray& document, const TFormat& from, const QString& to) {
    const QTemporaryDir folder(QDir::temp().filePath(QStringLiteral("~import-XXXXXX")));
    if (!folder.isValid() || !QDir(folder.path()).mkpath(QStringLiteral("profile/user")))
        throw EFileError("Cannot create", folder.path());
    TFileStream(folder.filePath("profile/user/registrymodifications.xcu"), fmCreate)
        .WriteBytes(ProfileSettings);
    const QString source = folder.filePath("document." + from.Extension);
    TFileStream(source, fmCreate).WriteBytes(document);
    Run({"-env:UserInstallation=" +
             QUrl::fromLocalFile(folder.filePath("profile")).toString(QUrl::FullyEncoded),
         "--headless", "--infilter=" + from.Reader, "--convert-to", to, "--outdir", folder.filePath("result"),
         source});
    return ReadWhole(folder.filePath("result/document." + to));
}

// Returns RTF with a paragraph for each line. LibreOffice would put every line into a box of its own.
QByteArray TextOfPDF(const QByteArray& document) {
    const std::unique_ptr<IPdfDisplay> pages = Engine<IPdfDisplayEngine>().Open(document, {});
    const TPXCharStyle style{.Name = QStringLiteral("Arial"), .Size = 11 * TwipsPerPoint};
    TPXTextContent content{.EndsParagraph = true};
    for (int page = 0; page < pages->PageCount(); ++page)
        for (const QString& line : pages->Text(page, {}).Text.remove(u'\r').split(u'\n'))
            content.Blocks.push_back({.MarkStyle = style, .Runs = {{style, line, nullptr}}});
    return WriteRTF(content);
}

}

bool IsWordProcessorAvailable() {
    return !Program().isEmpty();
}

std::optional<QByteArray> ImportWordDocument(const QString& fileName) try {
    const QByteArray document = ReadWhole(fileName);
    if (IsRTF(document)) // many programs write it under the name of a Word file
        return document;
    if (GetFileExtLower(fileName, false) == u"pdf")
        return TextOfPDF(document);
    const bool isArchive = document.startsWith("PK");
    if (!IsWordProcessorAvailable() || !(isArchive || document.startsWith("\xD0\xCF\x11\xE0")))
        return std::nullopt;
    return Convert(document, isArchive ? TFormat{"docx", "MS Word 2007 XML"} : TFormat{"doc", "MS Word 97"},
                   "rtf");
} catch (const EPlatformError&) {
    return std::nullopt;
}

bool ExportWordDocument(const QByteArray& rtf, const QString& fileName) try {
    if (!IsWordProcessorAvailable())
        return false;
    const QString extension = GetFileExtLower(fileName, false);
    TFileReplacement file(fileName);
    file.Stream().WriteBytes(Convert(rtf, {"rtf", "Rich Text Format"},
                                     extension == u"pdf" || extension == u"doc" ? extension : "docx"));
    file.Commit();
    return true;
} catch (const EPlatformError&) {
    return false;
}

}
