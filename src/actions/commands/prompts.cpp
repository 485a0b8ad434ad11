/*
 * Reports failures, and asks the user for a text, a size, a color or a file on behalf of a
 * command. The questions run their dialogs through the command's Guarded, and a cancelled dialog
 * comes back as an empty result. AskSize builds on AskText, and the Tell functions all end in
 * TellFailure.
 */
#include "actions/commands/prompts.h"

#include "foundation/desktop/dialogs.h"
#include "foundation/pxxDefs.h"
#include "foundation/text/texts.h"
#include "platform/controls/application.h"
#include "platform/desktop/windows.h"
#include "platform/text/text.h"

namespace pixolan {

void TellFailure(const QString& text) {
    // ReportCaughtException takes no argument, so the text must be in flight as an exception when
    // it is called. The exception ends here and the caller goes on normally.
    try {
        throw EPXException(text);
    } catch (const EPXException&) {
        ReportCaughtException();
    }
}

void TellNotLoaded(const QString& reason) {
    TellFailure(NotLoadedText(reason));
}

void TellNotSaved(const QString& fileName, const QString& reason) {
    const QString text = FormatText(LookupMsgWord(PXMsg_UnableToSaveToX), fileName);
    TellFailure(reason.isEmpty() ? text : text + "\n\n" + reason);
}

std::optional<QString> AskText(TPXAction& action, QObject& target, TMsgLanguageWords title,
                               TMsgLanguageWords prompt, const QString& text) {
    return action.Guarded(
        target, [&] { return ExecuteInputDialog(LookupMsgWord(title), LookupMsgWord(prompt) + u':', text); });
}

std::optional<int> AskSize(TPXAction& action, QObject& target, TMsgLanguageWords title, int size) {
    // Cancelling gives an empty string, which toInt turns into 0, as it does with "abc". So both
    // end as nothing, like "-5", while "12" gives 12.
    const int answer =
        AskText(action, target, title, title, QString::number(size)).value_or(QString()).toInt();
    return answer > 0 ? std::optional(answer) : std::nullopt;
}

std::optional<TColor> AskColor(TPXAction& action, QObject& target, TColor color) {
    const bool confirmed =
        action.Guarded(target, [&] { return ExecuteColorDialogBelow(color, action.ActionComponent()); });
    return confirmed ? std::optional(color) : std::nullopt;
}

TChosenFile AskFile(TPXAction& action, TPixolanView& view, const TPixolanIO::TFileDialogOptions& options) {
    TPixolanIO io;
    io.AutoAdjustDPI = view.IO().AutoAdjustDPI;
    io.FilteredAdjustDPI = view.IO().FilteredAdjustDPI;
    io.Params().Filename = view.IO().Params().Filename; // the dialog begins in its folder
    const QString name = action.Guarded(view, [&] { return io.ExecuteOpenDialog(options); });
    // A negative image index becomes frame 0.
    return {name, std::max(io.Params().ImageIndex(), 0)};
}

TDialogPlace DialogPlaceOf(const TPXAction& action) {
    const QWidget* button = action.ActionComponent();
    return button ? TDialogPlace(GetPointBelowControl(*button)) : std::nullopt;
}

}
