#include "foundation/desktop/passwords.h"

#include <QCoreApplication>

#include "foundation/desktop/file_names.h"
#include "foundation/pxwords.h"
#include "foundation/tasks/questions.h"
#include "platform/desktop/dialogs.h"
#include "platform/events.h"
#include "platform/text/text.h"

namespace pixolan {

static QString AskUser(const QString& fileName, TIOFileType fileType, bool wasWrong) {
    const QString kind = fileType == ioPDF ? QStringLiteral("PDF") : QStringLiteral("ZIP");
    QStringList prompt;
    if (wasWrong)
        prompt += LookupMsgWord(PXMsg_PasswordIsWrong);
    if (!fileName.isEmpty())
        prompt += ExtractFileName(fileName);
    prompt += LookupMsgWord(PXMsg_SpecifyPassword) + QStringLiteral(": ");
    return ExecutePasswordDialog(FormatText(LookupMsgWord(PXMsg_SpecifyPasswordFor_File), kind),
                                 prompt.join(u'\n'))
        .value_or(QString());
}

std::optional<QString> AskForPassword(void* sender, const QString& fileName, TIOFileType fileType,
                                      bool wasWrong) {
    if (fileType != ioPDF && fileType != ioPlugInArchive)
        return std::nullopt;
    auto given = [](const QString& password) {
        return password.isEmpty() ? std::nullopt : std::optional(password);
    };
    // Captures copies, because the caller may be gone before the answer comes.
    const auto request = [=]() -> std::optional<QString> {
        for (const TPXPasswordEvent& ask : TPXGlobalSettings::HandlersOf(&TPXGlobalSettings::OnPassword)) {
            QString password;
            bool handled = false;
            CallHandler(ask, sender, fileName, fileType, password, handled);
            if (handled)
                return given(password);
        }
        if (!PXGlobalSettings().AutoPromptForPassword() || !CanShowDialogs())
            return std::nullopt;
        return given(AskUser(fileName, fileType, wasWrong));
    };
    // A service has no user who could answer, and its main thread may never handle the question.
    const QCoreApplication* const program = QCoreApplication::instance();
    const bool hasHandler = !TPXGlobalSettings::HandlersOf(&TPXGlobalSettings::OnPassword).empty(),
               hasWindows = program && program->inherits("QApplication"),
               hasUser = PXGlobalSettings().AutoPromptForPassword() && hasWindows;
    if (!hasHandler && !hasUser)
        return std::nullopt;
    // Handlers may show a dialog too, so they also run where questions are shown, usually on the GUI thread.
    // A thread that the program itself has started runs them directly.
    const auto& ask = QuestionsOfThisThread();
    return ask ? ask(request) : request();
}

}
