// Questions and messages to the user.
#pragma once

#include <optional>

#include "actions/commands/action.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "platform/desktop/dialogs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Shows a message box after the command has returned.
void TellFailure(const QString& text);
// The reason may be unknown.
void TellNotLoaded(const QString& reason = {});
void TellNotSaved(const QString& fileName, const QString& reason = {});

// These functions return nothing if the user cancels. Like `TPXAction::Guarded`, they raise if the command or
// its target has been destroyed.
std::optional<QString> AskText(TPXAction& action, QObject& target, TMsgLanguageWords title,
                               TMsgLanguageWords prompt, const QString& text);
// Also returns nothing if the answer is not a number above 0.
std::optional<int> AskSize(TPXAction& action, QObject& target, TMsgLanguageWords title, int size);
std::optional<TColor> AskColor(TPXAction& action, QObject& target, TColor color);

struct TChosenFile {
    QString Name; // empty when the user cancels
    int Frame = 0;
};
// Unlike the dialog of the view's IO component, this leaves its parameters unchanged: they tell which page of
// its file the picture is, and so which page Save replaces.
TChosenFile AskFile(TPXAction& action, TPixolanView& view, const TPixolanIO::TFileDialogOptions& options);

// Returns a place below the command's button, if it has one.
TDialogPlace DialogPlaceOf(const TPXAction& action);

}
