// Ready-made commands for formatted text; those for clipboard, undo and selection serve plain editors too.
//
//   the base, documents, clipboard, searching    commands/text_commands.cpp
//   formats, zoom, spelling                      commands/text_format_commands.cpp
#pragma once

#include "actions/commands/editor.h"
#include "actions/commands/target_action.h"

namespace pixolan {

enum TPXEditorNeed : uint8_t {
    enRichText,  // a TPXRichEdit, or a QTextEdit that takes formats
    enOwnEditor, // a TPXRichEdit
    enWritable,
    enSelection
};
using TTextCommand = TCommand<TEditor, TPXEditorNeed>;

// Finds a TPXRichEdit or a QTextEdit by itself, and can be bound to any editor. Bound to a viewer, it works
// on the text that is being edited there.
class TBasePXRichEditAction : public TTargetAction<QWidget, TPXEditorNeed, TEditor> {
public:
    explicit TBasePXRichEditAction(QObject* owner = nullptr) : TTargetAction(NoRow, owner) {}
    QWidget* RichEdit() const { return Bound(); }
    void SetRichEdit(QWidget* editor) { BindTo(editor); }
    // Both treat a control of the wrong kind as no target.
    void UpdateTarget(QObject* target) override;
    void ExecuteTarget(QObject* target) override;

protected:
    TBasePXRichEditAction(const TRow& row, QObject* owner) : TTargetAction(row, owner) {}
    bool IsTargetKind(const QObject& object) const override;
    bool CanBindTo(const QWidget& control) const override;
    QWidget* BoundTarget() const override;
    bool MeetsNeeds(TEditor editor) const override;

private:
    bool Suits(TEditor editor) const;
};

// ---- Documents, clipboard, searching ----------------------------------------------------------------------

class TPXRichEditPromptToOpen : public TBasePXRichEditAction {
    PX_ACTION_ROW(TPXRichEditPromptToOpen, TBasePXRichEditAction);

    bool Run(TEditor editor) override;

public:
    QString DialogTitle;
    bool AllowImport = true;
};

class TPXRichEditSave : public TBasePXRichEditAction {
    PX_ACTION_ROW(TPXRichEditSave, TBasePXRichEditAction);

    bool CanRun(TEditor editor) override;
    bool Run(TEditor editor) override;

public:
    bool EnableOnlyWhenChanged = true;
    QString DialogTitle;
    bool AllowExport = true;
};

class TPXRichEditPromptToSave : public TBasePXRichEditAction {
    PX_ACTION_ROW(TPXRichEditPromptToSave, TBasePXRichEditAction);

    bool Run(TEditor editor) override;

public:
    QString DialogTitle;
    bool AllowExport = true;
};

class TPXRichEditPromptToPrint : public TBasePXRichEditAction {
    PX_ACTION_ROW(TPXRichEditPromptToPrint, TBasePXRichEditAction);

    bool Run(TEditor editor) override;

public:
    QString PrintTitle;
};

PX_ACTION(TPXRichEditNewDocument, TBasePXRichEditAction);
PX_ACTION(TPXRichEditCut, TBasePXRichEditAction);
PX_ACTION(TPXRichEditCopy, TBasePXRichEditAction);
PX_ACTION(TPXRichEditPaste, TBasePXRichEditAction);
PX_ACTION(TPXRichEditPasteSpecial, TBasePXRichEditAction);
PX_ACTION(TPXRichEditDelete, TBasePXRichEditAction);
PX_ACTION(TPXRichEditUndo, TBasePXRichEditAction);
PX_ACTION(TPXRichEditRedo, TBasePXRichEditAction);
PX_ACTION(TPXRichEditSelectAll, TBasePXRichEditAction);
PX_ACTION(TPXRichEditFindDialog, TBasePXRichEditAction);
PX_ACTION(TPXRichEditFindNext, TBasePXRichEditAction);
PX_ACTION(TPXRichEditReplaceDialog, TBasePXRichEditAction);
PX_ACTION(TPXRichEditInsertLink, TBasePXRichEditAction);
PX_ACTION(TPXRichEditInsertImage, TBasePXRichEditAction);
PX_ACTION(TPXRichEditInsertObjectDialog, TBasePXRichEditAction);
PX_ACTION(TPXRichEditObjectPropertiesDialog, TBasePXRichEditAction);

// ---- Formats, zoom, spelling ------------------------------------------------------------------------------

class TPXRichEditBaseStyle : public TBasePXRichEditAction {
protected:
    TPXRichEditBaseStyle(const TRow& row, QObject* owner) : TBasePXRichEditAction(row, owner) {}
    bool IsOn(TEditor editor) override;
    bool Run(TEditor editor) override;
};

PX_ACTION(TPXRichEditBold, TPXRichEditBaseStyle);
PX_ACTION(TPXRichEditItalic, TPXRichEditBaseStyle);
PX_ACTION(TPXRichEditUnderline, TPXRichEditBaseStyle);

class TPXRichEditBaseAlign : public TBasePXRichEditAction {
protected:
    TPXRichEditBaseAlign(const TRow& row, QObject* owner) : TBasePXRichEditAction(row, owner) {}
    bool IsOn(TEditor editor) override;
    bool Run(TEditor editor) override;
};

PX_ACTION(TPXRichEditAlignLeft, TPXRichEditBaseAlign);
PX_ACTION(TPXRichEditAlignRight, TPXRichEditBaseAlign);
PX_ACTION(TPXRichEditAlignCenter, TPXRichEditBaseAlign);
PX_ACTION(TPXRichEditAlignJustify, TPXRichEditBaseAlign);

PX_ACTION(TPXRichEditSelectFont, TBasePXRichEditAction);
PX_ACTION(TPXRichEditSelectFontColor, TBasePXRichEditAction);
PX_ACTION(TPXRichEditFontSize, TBasePXRichEditAction);
PX_ACTION(TPXRichEditBullets, TBasePXRichEditAction);
PX_ACTION(TPXRichEditNumbering, TBasePXRichEditAction);
PX_ACTION(TPXRichEditRemoveFormatting, TBasePXRichEditAction);
PX_ACTION(TPXRichEditZoomIn, TBasePXRichEditAction);
PX_ACTION(TPXRichEditZoomOut, TBasePXRichEditAction);
PX_ACTION(TPXRichEditZoomFullSize, TBasePXRichEditAction);
PX_ACTION(TPXRichEditSpellChecking, TBasePXRichEditAction);

}
