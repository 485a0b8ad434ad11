// What commands ask the user, and tell him.
#pragma once

#include <optional>

#include "actions/commands/action.h"
#include "foundation/pxwords.h"
#include "platform/desktop/dialogs.h"

namespace pixolan {

// In a box of its own, when the command has returned.
void TellFailure(const QString& text);
void TellNotLoaded();
void TellNotSaved(const QString& fileName);

// Nothing when the user cancels. Like `TPXAction::Guarded` they raise when command or target are gone.
std::optional<QString> AskText(TPXAction& action, QObject& target, TMsgLanguageWords title,
                               TMsgLanguageWords prompt, const QString& text);
// Also nothing for an answer that is no number above 0.
std::optional<int> AskSize(TPXAction& action, QObject& target, TMsgLanguageWords title, int size);
std::optional<TColor> AskColor(TPXAction& action, QObject& target, TColor color);

// Below the command's button, if it has one.
TDialogPlace DialogPlaceOf(const TPXAction& action);

}
