/*
 * Runs Qt's dialogs modally and turns their final state into plain results. The file dialogs share
 * a class that sets up filters, folder and name, and that leaves a network share when it is
 * destroyed. The input dialogs differ in their fields only and meet in Ask. The font and colour
 * dialogs remember what they showed at first and compare the choice with it, because the caller's
 * value may hold more than the dialog can show.
 */
#include "platform/desktop/dialogs.h"

#include <QApplication>
#include <QColorDialog>
#include <QComboBox>
#include <QFontDatabase>
#include <QFontDialog>
#include <QFontInfo>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QThread>

#include "platform/desktop/dialog_filter.h"
#include "platform/desktop/file_window.h"
#include "platform/desktop/message_box.h"
#include "platform/desktop/windows.h"
#include "platform/text/questions.h"
#include "platform/text/text.h"

namespace pixolan {

namespace {

// Lives for one call of an Execute function. ToNameFilters drops incomplete entries, and fFilters
// keeps the result so that the selected text can be turned back into an index.
class TFileDialog : public TFileWindow {
public:
    TFileDialog(const TFileDialogOptions& options, FileMode mode, AcceptMode acceptMode)
        : TFileWindow(QApplication::activeWindow()), fFilters(ToNameFilters(options.Filter)) {
        setWindowTitle(options.Title);
        setAcceptMode(acceptMode);
        setFileMode(mode);
        if (!fFilters.isEmpty()) {
            setNameFilters(fFilters);
            // FilterIndex counts from 1. An index outside the list selects the first entry.
            selectNameFilter(fFilters.value(options.FilterIndex - 1, fFilters.front()));
        }
        const QFileInfo file(options.FileName);
        // The folder must be set first, as selectFile gets the bare name. ShowFolder may choose
        // another folder if the file's own can't be shown.
        ShowFolder(*this, options.FileName.isEmpty() ? options.Folder : file.path());
        if (!options.FileName.isEmpty())
            selectFile(file.fileName());
    }
    // Runs while the QFileDialog part still exists, as LeaveShare reads its folder and may change
    // it.
    ~TFileDialog() override { LeaveShare(*this); }

    // Restores a name without extension when the user chooses another type, as Qt replaces whatever follows
    // the last dot by the new extension.
    void KeepNamesWithDots(const QString& knownTypes) {
        auto* name = findChild<QLineEdit*>("fileNameEdit");
        auto* types = findChild<QComboBox*>("fileTypeCombo");
        if (!name || !types)
            return; // the desktop's own dialog
        // A combo box emits currentIndexChanged before activated, so this stores the name before
        // Qt changes it. The handler below was connected after Qt's own and so has the last word.
        connect(types, &QComboBox::currentIndexChanged, this, [=, this] { fNameBefore = name->text(); });
        connect(types, &QComboBox::activated, this, [=, this] {
            // "Mr.Smith" is put back when no known type has the extension ".Smith". For
            // "photo.png" with a known "*.png", Qt's new extension stays.
            if (!fNameBefore.isEmpty() && ExtensionInFilter(fNameBefore, knownTypes).isEmpty())
                name->setText(fNameBefore);
            // Choosing the same type again emits activated alone; an old name must not come back
            // then.
            fNameBefore.clear();
        });
    }

    // Gives 0 when the selected filter isn't in the list, for which GetFilterExtension returns an
    // empty text.
    int FilterIndex() const { return int(fFilters.indexOf(selectedNameFilter())) + 1; }

private:
    QStringList fFilters;
    QString fNameBefore;
};

void Place(QDialog& dialog, const TDialogPlace& place) {
    if (!place)
        return;
    // A dialog that was never shown doesn't have its final size yet, and the move needs it to keep
    // the dialog within the monitor.
    dialog.adjustSize();
    MoveWindowWithinMonitor(dialog, *place);
}

}

QStringList ExecuteOpenFilesDialog(const TFileDialogOptions& options) {
    TFileDialog dialog(options, QFileDialog::ExistingFiles, QFileDialog::AcceptOpen);
    return ExecuteModal(dialog) ? dialog.selectedFiles() : QStringList();
}

QString ExecuteOpenDialog(const TFileDialogOptions& options) {
    TFileDialog dialog(options, QFileDialog::ExistingFile, QFileDialog::AcceptOpen);
    return ExecuteModal(dialog) ? dialog.selectedFiles().value(0) : QString();
}

void KeepQuotationMarks(QLineEdit& name) {
    const auto change = [&name](QString text) {
        if (!text.contains(u'"'))
            return;
        const int cursor = name.cursorPosition();
        // This emits textChanged again, but the nested call finds no straight mark and returns.
        // One character replaces one, so the old cursor position still fits.
        name.setText(text.replace(u'"', u'\u201D'));
        name.setCursorPosition(cursor);
    };
    QObject::connect(&name, &QLineEdit::textChanged, &name, change);
    // The signal doesn't report a name that was there before connecting.
    change(name.text());
}

QString ExecuteSaveDialog(const TFileDialogOptions& options) {
    TFileDialog dialog(options, QFileDialog::AnyFile, QFileDialog::AcceptSave);
    if (auto* name = dialog.findChild<QLineEdit*>("fileNameEdit")) // else it is the desktop's own dialog
        KeepQuotationMarks(*name);
    // Qt would ask about the name without the extension.
    dialog.setOption(QFileDialog::DontConfirmOverwrite);
    // The added bar keeps the last mask of the filter apart from the first of the other types.
    const QString knownTypes = options.Filter + QLatin1Char('|') + options.OtherTypes;
    dialog.KeepNamesWithDots(knownTypes);
    const TParentGuard guard(dialog); // also during the question below
    // Answering No to the question opens the same dialog again, with its state kept. The loop ends
    // without a name when the user cancels or the parent is gone.
    while (!guard.IsParentGone() && ExecuteModal(dialog)) {
        // The name is completed before the check, so that the question is about the file that will
        // be written: "photo" with a PNG entry is looked up as "photo.png".
        const QString name =
            CompleteFileName(dialog.selectedFiles().value(0),
                             GetFilterExtension(options.Filter, dialog.FilterIndex()), knownTypes);
        if (!options.OverwritePrompt || !QFileInfo::exists(name) ||
            ShowMessageBox(&dialog, QMessageBox::Question, options.Title,
                           FormatText(QuestionText(quReplaceFile), name),
                           QMessageBox::Yes | QMessageBox::No) == QMessageBox::Yes)
            return name;
    }
    return {};
}

QString ExecuteFolderDialog(const QString& title, const QString& folder, bool allowNewFolder) {
    TFileDialog dialog({.Title = title, .Folder = folder}, QFileDialog::Directory, QFileDialog::AcceptOpen);
    dialog.setOption(QFileDialog::ShowDirsOnly);
    // ReadOnly stops Qt's dialog from creating folders, but also from renaming and deleting.
    dialog.setOption(QFileDialog::ReadOnly, !allowNewFolder);
    return ExecuteModal(dialog) ? dialog.selectedFiles().value(0) : QString();
}

// Needs a dialog whose field is already set up. An empty text that the user confirms is a value,
// unlike a cancelled dialog.
static std::optional<QString> Ask(QInputDialog& dialog, const QString& title, const QString& prompt) {
    dialog.setWindowTitle(title);
    dialog.setLabelText(prompt);
    if (auto* label = dialog.findChild<QLabel*>())
        label->setTextFormat(Qt::PlainText); // see message_box.h
    // The width of the fields alone would cut off the title, which is often bold and shares its line with
    // buttons.
    QFont font = dialog.font();
    font.setBold(true);
    const QFontMetrics letters(font);
    // For a title 200 pixels wide and letters 20 high, the width is at least 200 + 8 * 20 = 360.
    // The 0 leaves the height as the layout wants it.
    dialog.resize(dialog.sizeHint().expandedTo({letters.horizontalAdvance(title) + 8 * letters.height(), 0}));
    return ExecuteModal(dialog) ? std::optional(dialog.textValue()) : std::nullopt;
}

std::optional<QString> ExecuteInputDialog(const QString& title, const QString& prompt, const QString& text,
                                          QWidget* parent) {
    QInputDialog dialog(parent ? parent : QApplication::activeWindow());
    dialog.setTextValue(text);
    return Ask(dialog, title, prompt);
}

std::optional<QString> ExecutePasswordDialog(const QString& title, const QString& prompt) {
    QInputDialog dialog(QApplication::activeWindow());
    dialog.setTextEchoMode(QLineEdit::Password);
    return Ask(dialog, title, prompt);
}

bool CanShowDialogs() {
    // The cast gives null without an application object and for one without widgets, so qApp is
    // used only when it exists.
    return qobject_cast<QApplication*>(QCoreApplication::instance()) &&
           QThread::currentThread() == qApp->thread();
}

std::optional<int> ExecuteChoiceDialog(const QString& title, const QString& prompt,
                                       const QStringList& items) {
    QInputDialog dialog(QApplication::activeWindow());
    dialog.setComboBoxItems(items);
    const std::optional<QString> answer = Ask(dialog, title, prompt);
    // Looks the answer up by its text: of two equal items, the first one's index is returned.
    return answer ? std::optional(int(items.indexOf(*answer))) : std::nullopt;
}

// Sets the name of the family's nearest style, as families have different names for the upright style.
// Without a name, the dialog selects the first style of the list, which may be slanted and narrow.
static QFont WithNearestStyle(QFont font) {
    const QString family = font.family();
    // Slant outweighs width, and width outweighs weight, as weights differ by less than 1000. For
    // an upright font of weight 400, an upright bold style of weight 700 scores 300, a condensed
    // one of weight 400 scores 5000, and an italic one 10000.
    const auto distance = [&](const QString& name) {
        const QFont style = QFontDatabase::font(family, name, 12);
        return (style.italic() != font.italic() ? 10'000 : 0) + std::abs(style.weight() - font.weight()) +
               (name.contains("Condensed") || name.contains("Narrow") ? 5'000 : 0);
    };
    const QStringList styles = QFontDatabase::styles(family);
    // A family without styles leaves the font as it was.
    if (const auto nearest = std::ranges::min_element(styles, {}, distance); nearest != styles.end())
        font.setStyleName(*nearest);
    return font;
}

bool ExecuteFontDialog(TFont& font, const TDialogPlace& place) {
    // For a family that isn't installed, the list shows its substitute.
    QFont initial(QFontInfo(ToQFont(font)).family(), std::max(std::abs(font.Size()), 1));
    initial.setBold(font.Style().Has(fsBold));
    initial.setItalic(font.Style().Has(fsItalic));
    initial.setUnderline(font.Style().Has(fsUnderline));
    initial.setStrikeOut(font.Style().Has(fsStrikeOut));
    QFontDialog dialog(WithNearestStyle(initial), QApplication::activeWindow());
    // Taken from the dialog and not from `initial`, as the dialog may settle on a slightly
    // different font. Differences from this one count as the user's changes.
    const QFont shown = dialog.currentFont();
    QFont last = shown;
    QObject::connect(&dialog, &QFontDialog::currentFontChanged, &dialog, [&](const QFont& current) {
        // Keeps the style when the user chooses another family.
        const bool isOther = current.family() != last.family();
        // `last` must be updated before setCurrentFont below, which can emit this signal again.
        // The nested call then sees the same family and returns.
        const QFont before = std::exchange(last, current);
        if (!isOther)
            return;
        QFont next = current;
        next.setWeight(before.weight());
        next.setItalic(before.italic());
        dialog.setCurrentFont(WithNearestStyle(next));
    });
    Place(dialog, place);
    if (!ExecuteModal(dialog))
        return false;
    const QFont chosen = dialog.selectedFont();
    // Leaves alone what the user hasn't changed: not every height is a whole number of points, and the list
    // has no slanted style for a family that is slanted by calculation.
    TFontStyles styles = font.Style();
    // Each style is changed only if the dialog's state of it changed. A font that is italic but
    // was shown upright stays italic if the user only adds bold.
    for (const auto& [has, had, style] : {std::tuple(chosen.bold(), shown.bold(), fsBold),
                                          {chosen.italic(), shown.italic(), fsItalic},
                                          {chosen.underline(), shown.underline(), fsUnderline},
                                          {chosen.strikeOut(), shown.strikeOut(), fsStrikeOut}})
        if (has != had)
            has ? styles.Include(style) : styles.Exclude(style);
    if (chosen.family() != shown.family())
        font.SetName(chosen.family());
    if (chosen.pointSize() != shown.pointSize())
        font.SetSize(chosen.pointSize());
    font.SetStyle(styles);
    return true;
}

bool ExecuteColorDialog(TColor& color, std::vector<TColor>& customColors, const TDialogPlace& place) {
    // Colours beyond the number of the dialog's places are neither shown nor changed.
    const int count = std::min(QColorDialog::customCount(), int(customColors.size()));
    for (int i = 0; i < count; ++i)
        QColorDialog::setCustomColor(i, ToQColor(customColors[i]));
    // The choice is compared as RGB, since a system colour has lost its identity once the dialog
    // shows it.
    const QRgb shown = ToQColor(color).rgb();
    QColorDialog dialog(shown, QApplication::activeWindow());
    Place(dialog, place);
    const bool accepted = ExecuteModal(dialog);
    // Qt keeps custom colours for the whole program and not per dialog, so they are read back
    // whatever the user decided.
    for (int i = 0; i < count; ++i)
        customColors[i] = FromQRgb(QColorDialog::customColor(i).rgb());
    // Keeps a system colour unless the user has chosen another one. For clNone, every choice counts, even the
    // colour that was shown.
    const QRgb chosen = dialog.selectedColor().rgb();
    if (accepted && (chosen != shown || color == clNone))
        color = FromQRgb(chosen);
    return accepted;
}

}
