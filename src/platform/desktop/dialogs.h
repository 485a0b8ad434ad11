// The system's dialogs for files, folders, colours and fonts. They return when the user has decided.
#pragma once

#include <optional>
#include <vector>

#include <QStringList>

#include "platform/geometry.h"
#include "platform/graphics/graphics.h"

class QLineEdit;

namespace pixolan {

struct TFileDialogOptions {
    QString Title;
    QString Filter;      // see dialog_filter.h
    int FilterIndex = 1; // the entry that is selected at first
    QString Folder;
    QString FileName; // with its folder, which takes precedence over `Folder`

    // For saving
    QString OtherTypes; // masks of types that the filter doesn't offer, but whose extensions are recognised
    bool OverwritePrompt = true;
};

// The result is empty when the user cancels.
QString ExecuteOpenDialog(const TFileDialogOptions& options);
QStringList ExecuteOpenFilesDialog(const TFileDialogOptions& options);
// Adds the extension of the selected entry to a name without one. Unless `OverwritePrompt` is off, the user
// has agreed to replace a file that exists.
QString ExecuteSaveDialog(const TFileDialogOptions& options);
// Replaces quotation marks in the name field of a save dialog by typographic ones, as QFileDialog takes a
// text between quotation marks for a list of names.
void KeepQuotationMarks(QLineEdit& name);
QString ExecuteFolderDialog(const QString& title, const QString& folder, bool allowNewFolder);

// Whether the program has windows and the caller runs in their thread. The dialogs below need both.
bool CanShowDialogs();

// Asks for one line of text, which starts as `text`. Returns nothing when the user cancels or the parent is
// destroyed meanwhile. By default the active window is the parent.
std::optional<QString> ExecuteInputDialog(const QString& title, const QString& prompt, const QString& text,
                                          QWidget* parent = nullptr);
std::optional<QString> ExecutePasswordDialog(const QString& title, const QString& prompt);

// Returns the index of the item that the user has chosen.
std::optional<int> ExecuteChoiceDialog(const QString& title, const QString& prompt, const QStringList& items);

// Where a dialog opens on the screen; the system chooses the place when there is no value.
using TDialogPlace = std::optional<TPoint>;

// Returns false and leaves the font alone when the user cancels.
bool ExecuteFontDialog(TFont& font, const TDialogPlace& place = {});
// `customColors` are the colours that the user has stored in the dialog. They change even when the user
// cancels.
bool ExecuteColorDialog(TColor& color, std::vector<TColor>& customColors, const TDialogPlace& place);

}
