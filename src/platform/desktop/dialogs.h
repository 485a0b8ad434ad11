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
    QString FileName; // with its folder, which goes before `Folder`

    // For saving
    QString OtherTypes; // masks of types that the filter doesn't offer, but whose extensions count as such
    bool OverwritePrompt = true;
};

// By itself a dialog for files begins where the last one was. Empty unless the program has gone to another
// folder since this was asked last.
QString NewCurrentFolder();

// Empty when the user cancels.
QString ExecuteOpenDialog(const TFileDialogOptions& options);
QStringList ExecuteOpenFilesDialog(const TFileDialogOptions& options);
// A name without extension gets that of the selected entry. Unless `OverwritePrompt` is off, the user has
// agreed to replace a file that exists.
QString ExecuteSaveDialog(const TFileDialogOptions& options);
// For the field of a dialog that saves. QFileDialog takes what stands between quotation marks for a list of
// names, so that typographic ones come in their place.
void KeepQuotationMarks(QLineEdit& name);
QString ExecuteFolderDialog(const QString& title, const QString& folder, bool allowNewFolder);

// The program has windows, and this is their thread. The dialogs below need both.
bool CanShowDialogs();

// One line of text, which starts as `text`. Nothing when the user cancels or the parent goes meanwhile;
// without one the active window is it.
std::optional<QString> ExecuteInputDialog(const QString& title, const QString& prompt, const QString& text,
                                          QWidget* parent = nullptr);
std::optional<QString> ExecutePasswordDialog(const QString& title, const QString& prompt);

// The index of the item that the user has chosen.
std::optional<int> ExecuteChoiceDialog(const QString& title, const QString& prompt, const QStringList& items);

// Where a dialog opens, on the screen; nothing: where the system puts it.
using TDialogPlace = std::optional<TPoint>;

// False when the user cancels; the font is then left alone.
bool ExecuteFontDialog(TFont& font, const TDialogPlace& place = {});
// `customColors` are those that the user keeps at hand, also changed when he cancels.
bool ExecuteColorDialog(TColor& color, std::vector<TColor>& customColors, const TDialogPlace& place);

}
