#include "layers/rich_edit/spoken_text.h"

#include <QAccessibleWidget>
#include <QTextDocument>

#include "layers/pxxRichEdit.h"
#include "layers/rich_edit/text_area.h"

namespace pixolan {

// Describes an editor with the data of the text field inside it. Screen readers don't find that field, as it
// is part of a scene and the editor has the focus.
class TSpokenText final : public QAccessibleWidget {
public:
    explicit TSpokenText(TPXRichEdit& editor)
        : QAccessibleWidget(&editor, QAccessible::EditableText), fEditor(editor),
          fText(editor.fArea->toPlainText()) {
        QObject::connect(editor.fArea, &QTextEdit::cursorPositionChanged, &fLife, [this] {
            QAccessibleTextCursorEvent moved(&fEditor, fEditor.fArea->textCursor().position());
            QAccessible::updateAccessibility(&moved);
        });
        QObject::connect(&editor.Document(), &QTextDocument::contentsChange, &fLife,
                         [this](int position, int removed, int added) { Tell(position, removed, added); });
    }

    // Hides the scene from screen readers.
    int childCount() const override { return 0; }
    QAccessibleInterface* child(int) const override { return nullptr; }

    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.multiLine = state.selectableText = true;
        state.readOnly = fEditor.ReadOnly();
        state.editable = !state.readOnly;
        return state;
    }
    QString text(QAccessible::Text kind) const override {
        return kind == QAccessible::Value && fEditor.fArea ? fEditor.fArea->toPlainText()
                                                           : QAccessibleWidget::text(kind);
    }
    void* interface_cast(QAccessible::InterfaceType type) override {
        const bool isOfText =
            type == QAccessible::TextInterface || type == QAccessible::EditableTextInterface;
        if (!isOfText)
            return QAccessibleWidget::interface_cast(type);
        QAccessibleInterface* field =
            fEditor.fArea ? QAccessible::queryAccessibleInterface(fEditor.fArea) : nullptr;
        return field ? field->interface_cast(type) : nullptr;
    }

private:
    // The numbers may include the end of the last paragraph, which isn't part of the text.
    void Tell(int position, int removed, int added) {
        const QString before = std::exchange(fText, fEditor.fArea->toPlainText());
        const QString gone = before.mid(position, removed), come = fText.mid(position, added);
        if (gone == come)
            return;
        QAccessibleTextUpdateEvent changed(&fEditor, position, gone, come);
        QAccessible::updateAccessibility(&changed);
    }

    TPXRichEdit& fEditor;
    QString fText; // as it was last reported
    QObject fLife;
};

static QAccessibleInterface* NewSpokenText(const QString&, QObject* object) {
    auto* editor = dynamic_cast<TPXRichEdit*>(object);
    return editor ? new TSpokenText(*editor) : nullptr;
}

void StartSpeakingOfTexts() {
    QAccessible::installFactory(NewSpokenText);
}

void StopSpeakingOfTexts() {
    QAccessible::removeFactory(NewSpokenText);
}

}
