// A common interface to the text controls, which have no common base.
#pragma once

#include <QString>

#include "layers/pxxRichEdit.h"

class QTextEdit;

namespace pixolan {

// A TPXRichEdit, QTextEdit, QPlainTextEdit or QLineEdit, which is not owned.
class TEditor {
public:
    TEditor(QWidget& control) : fControl(&control) {}
    static bool IsEditor(const QObject& object);

    QWidget& Control() const { return *fControl; }
    TPXRichEdit* Own() const { return dynamic_cast<TPXRichEdit*>(fControl); }
    // Returns the control if it is a QTextEdit that accepts formats.
    QTextEdit* Foreign() const;
    bool IsRich() const { return Own() || Foreign(); }

    bool ReadOnly() const;
    bool HasSelection() const;
    bool CanPaste() const;
    bool CanUndo() const;
    bool CanRedo() const;
    void Cut() const;
    void Copy() const;
    void Paste() const;
    void Delete() const;
    void Undo() const;
    void Redo() const;
    void SelectAll() const;

    // The methods below are only for rich editors.
    void Clear() const;
    void PastePlain() const;
    void Print(const QString& title) const; // on the current printer
    bool HasStyle(TFontStyle style) const;
    void SetStyle(TFontStyle style, bool on) const;
    void StepFontSize(int points) const; // never below 1
    TPXParaAlignment Alignment() const;
    void SetAlignment(TPXParaAlignment alignment) const;
    bool HasBullets() const;
    void SetBullets(bool on) const;
    int Zoom() const; // percent
    void SetZoom(int percent) const;

private:
    QWidget* fControl;
};

}
