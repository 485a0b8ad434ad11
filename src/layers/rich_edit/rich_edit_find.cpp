// Find and replace.
#include <QScreen>
#include <QTextDocument>

#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/find_dialogs.h"
#include "layers/rich_edit/text_ranges.h"
#include "platform/graphics/text_layout.h"

namespace pixolan {

namespace {

TPXSearchTypes OptionsOf(const TFindDialog& dialog) {
    // The options are bit numbers, so each answer of the dialog, 0 or 1, is shifted to its place.
    // The dialog asks for the direction down, the option means backward, hence the negation.
    return TPXSearchTypes::FromBits(dialog.WholeWord() << stWholeWord | dialog.MatchCase() << stMatchCase |
                                    !dialog.Down() << stBackward);
}

// Composes letters and marks, as documents do. An ordinary blank also finds a non-breaking one.
QString Searched(QString text) {
    // Applied to the words sought and, in ReplaceFromDialog, to the selected text as well, so that
    // both are compared in the same form.
    return WithComposedLetters(text.replace(QChar::Nbsp, u' '));
}

// Returns the first match that begins at `position` or later; with stBackward, the last one that ends there
// or earlier.
QTextCursor Find(const QTextDocument& document, const QString& words, int position, TPXSearchTypes options) {
    const QString text = Searched(words);
    QTextDocument::FindFlags flags;
    flags.setFlag(QTextDocument::FindWholeWords, options.Has(stWholeWord));
    flags.setFlag(QTextDocument::FindCaseSensitively, options.Has(stMatchCase));
    flags.setFlag(QTextDocument::FindBackward, options.Has(stBackward));
    QTextCursor found = document.find(text, position, flags);
    // A backward search may return a match that reaches beyond the position. It is rejected, and
    // the search goes on from its start, further up.
    while (options.Has(stBackward) && !found.isNull() && found.selectionEnd() > position)
        found = document.find(text, found.selectionStart(), flags);
    return found;
}

}

int TPXRichEdit::FindText(const QString& searchStr, int startPos, int length, TPXSearchTypes options) {
    // A position outside the text is moved to its nearest end instead of failing.
    startPos = std::clamp(startPos, 0, GetTextLengthEx());
    const QTextCursor found = Find(Document(), searchStr, startPos, options);
    // The whole match has to lie within `length` characters of the start, in either direction.
    // From 10 with length 5, a match at 12 to 15 is accepted, one at 13 to 16 isn't, and neither
    // is one at 4 to 7 when searching backward. The wider type keeps abs from overflowing for the
    // smallest int.
    if (found.isNull() || std::max(startPos - found.selectionStart(), found.selectionEnd() - startPos) >
                              std::abs(int64_t(length)))
        return -1;
    if (options.Has(stSetSelection))
        SetSelection(found.selectionStart(), found.selectionEnd(), true);
    return found.selectionStart();
}

// The dialogs

TFindDialog& TPXRichEdit::FindDialog(const QString& searchStr) {
    // Remembered before the dialog is created: a new one takes over the words of the other dialog,
    // an existing one keeps its own.
    const bool isNew = !fFindDialog;
    if (isNew)
        fFindDialog = new TFindDialog(this);
    ShowDialog(*fFindDialog, isNew ? fReplaceDialog : nullptr, searchStr);
    return *fFindDialog;
}

TReplaceDialog& TPXRichEdit::ReplaceDialog(const QString& searchStr, const QString& replaceStr) {
    const bool isNew = !fReplaceDialog;
    if (isNew)
        fReplaceDialog = new TReplaceDialog(this);
    // ReplaceFromDialog gets true for replacing all matches and false for the current one.
    fReplaceDialog->OnReplace = [this](bool all) { ReplaceFromDialog(*fReplaceDialog, all); };
    if (!replaceStr.isEmpty())
        fReplaceDialog->SetReplaceText(replaceStr);
    ShowDialog(*fReplaceDialog, isNew ? fFindDialog : nullptr, searchStr);
    return *fReplaceDialog;
}

void TPXRichEdit::ShowDialog(TFindDialog& dialog, const TFindDialog* other, const QString& searchStr) {
    // OnFind is still empty when a dialog is shown for the first time. Connecting at every call
    // would run the closing handler several times.
    if (!dialog.OnFind) {
        dialog.OnFind = [this, &dialog] {
            if (!SearchFromDialog(dialog, true, true))
                QApplication::beep();
        };
        connect(&dialog, &QDialog::finished, this, [this, &dialog] {
            UpdateColors();
            DoCloseFindDialog(dialog);
        });
    }
    // Given words win over those of the other dialog. With neither, the dialog keeps what was
    // typed into it last.
    if (!searchStr.isEmpty() || other)
        dialog.SetFindText(searchStr.isEmpty() ? other->FindText() : searchStr);
    dialog.Execute();
    UpdateColors();
}

bool TPXRichEdit::SearchFromDialog(TFindDialog& dialog, bool moveDialog, bool report) {
    // An empty field doesn't replace the last search, so FindNext can still repeat that one.
    if (!dialog.FindText().isEmpty())
        fLastFind = &dialog;
    // Starts behind the selection when going down and before it when going up, so the current
    // match isn't found again. The text length as limit excludes no match.
    const bool found = FindText(dialog.FindText(), dialog.Down() ? GetSelection().cpMax : SelStart(),
                                GetTextLengthEx(), OptionsOf(dialog) + TPXSearchTypes{stSetSelection}) >= 0;
    if (found && moveDialog)
        PositionFindDialog(dialog);
    if (!found && report)
        DoTextNotFound(dialog);
    return found;
}

bool TPXRichEdit::CanFindNext() const {
    return fLastFind && !fLastFind->FindText().isEmpty();
}

bool TPXRichEdit::FindNext() {
    // Without an earlier search, nothing is reported as not found; there is just the beep.
    const bool found = CanFindNext() && SearchFromDialog(*fLastFind, false, true);
    if (!found)
        QApplication::beep();
    return found;
}

void TPXRichEdit::ReplaceFromDialog(TReplaceDialog& dialog, bool all) {
    const QString text = dialog.FindText(), replacement = WithComposedLetters(dialog.ReplaceText());
    // True if the selection is a match already, compared as the search would do it. Whole words
    // aren't checked here.
    const bool isSelected =
        !text.isEmpty() &&
        Searched(SelText()).compare(Searched(text),
                                    dialog.MatchCase() ? Qt::CaseSensitive : Qt::CaseInsensitive) == 0;
    // Leaves the cursor where the search continues, so that the new text isn't searched.
    const auto replace = [&](QTextCursor& match) {
        const int start = match.selectionStart();
        // Replacing two characters by five gives 3, which has to fit under fMaxLength. Zero or
        // less means no limit, and a replacement that doesn't lengthen the text is allowed even if
        // the text is already too long.
        const int growth = int(replacement.size()) - (match.selectionEnd() - start);
        const bool may = UserMayChange(match) &&
                         (fMaxLength <= 0 || growth <= 0 || GetTextLengthEx() + growth <= fMaxLength);
        // The new text takes the character style found at the start of the match.
        if (may)
            match.insertText(replacement, ToFormat(CharStyleOf(FormatAt(Document(), start))));
        // A match that may not be changed is passed over in the same way; otherwise the loop below
        // would find it forever.
        match.setPosition(dialog.Down() ? match.selectionEnd() : start);
        return may;
    };
    if (!all) {
        // The first click merely selects a match if none is selected yet; the next one replaces it
        // and goes on to the following match.
        if (isSelected)
            Edit(unUnknown, replace);
        SearchFromDialog(dialog, true, true);
        return;
    }
    if (!text.isEmpty())
        fLastFind = &dialog;
    bool replaced = false;
    Edit(unUnknown, [&](QTextCursor& cursor) {
        // A match that Find has just selected is replaced, too.
        int position = dialog.Down() != isSelected ? cursor.selectionEnd() : cursor.selectionStart();
        // With nothing to search for, Find returns a null cursor at once and the loop doesn't run.
        // Otherwise it ends at the end of the text, or at its start when going up, without
        // wrapping around.
        for (QTextCursor match; !(match = Find(Document(), text, position, OptionsOf(dialog))).isNull();) {
            replaced |= replace(match);
            cursor.setPosition(position = match.position());
        }
    });
    // If there were matches but none could be changed, this also counts as not found.
    replaced ? PositionFindDialog(dialog) : DoTextNotFound(dialog);
}

// Moves the dialog if it covers the selection.
void TPXRichEdit::PositionFindDialog(TFindDialog& dialog) const {
    constexpr int gap = 20;
    const QPoint start = mapToGlobal(GetCharPos(SelStart()).ToQt());
    // The end is lowered by the gap, as the position of a character is the top of its line.
    const QPoint end = mapToGlobal(GetCharPos(GetSelection().cpMax).ToQt()) + QPoint(0, gap);
    const QRect frame = dialog.frameGeometry(), desktop = screen()->geometry();
    if (!dialog.isVisible() || !(frame.contains(start) || frame.contains(end)))
        return;
    // Above the selection is preferred. With the selection at 500, a height of 200 and the screen
    // starting at 0, the dialog moves to 280 and ends 20 above the text. At 150 it would begin at
    // -70, so it goes below, to 190. If neither fits, it stays where it is.
    if (start.y() - gap - frame.height() > desktop.top())
        dialog.move(frame.left(), start.y() - gap - frame.height());
    else if (start.y() + frame.height() < desktop.bottom())
        dialog.move(frame.left(), start.y() + 2 * gap);
}

}
