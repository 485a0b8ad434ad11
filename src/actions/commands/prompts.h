// What commands ask the user, and tell him.
#pragma once

#include <optional>

#include "actions/commands/action.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "platform/desktop/dialogs.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// In a box of its own, when the command has returned.
void TellFailure(const QString& text);
// With the reason, where it is known.
void TellNotLoaded(const QString& reason = {});
void TellNotSaved(const QString& fileName, const QString& reason = {});

// Nothing when the user cancels. Like `TPXAction::Guarded` they raise when command or target are gone.
std::optional<QString> AskText(TPXAction& action, QObject& target, TMsgLanguageWords title,
                               TMsgLanguageWords prompt, const QString& text);
// Also nothing for an answer that is no number above 0.
std::optional<int> AskSize(TPXAction& action, QObject& target, TMsgLanguageWords title, int size);
std::optional<TColor> AskColor(TPXAction& action, QObject& target, TColor color);

struct TChosenFile {
    QString Name; // empty when the user cancels
    int Frame = 0;
};
// Unlike the dialog of the view's IO component it leaves the parameters alone: they say which page of its
// file the picture is, and so which one Save replaces.
TChosenFile AskFile(TPXAction& action, TPixolanView& view, const TPixolanIO::TFileDialogOptions& options);

// Below the command's button, if it has one.
TDialogPlace DialogPlaceOf(const TPXAction& action);

}
