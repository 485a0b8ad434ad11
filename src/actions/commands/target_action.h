// A command is a line in a header and a row in a table; it has a class body only where it has properties.
#pragma once

#include <array>
#include <optional>

#include <QKeySequence>

#include "actions/commands/action.h"
#include "foundation/pxwords.h"
#include "platform/set.h"
#include "viewer/pxview.h"

// In the body of a command's class. What the base's constructor takes besides is passed on.
#define PX_ACTION_ROW(Name, Base)                                                                            \
public:                                                                                                      \
    template <typename... Options>                                                                           \
    explicit Name(QObject* owner = nullptr, Options... options) : Base(Row, owner, options...) {}            \
                                                                                                             \
private:                                                                                                     \
    static const TRow Row

#define PX_ACTION(Name, Base)                                                                                \
    class Name : public Base {                                                                               \
        PX_ACTION_ROW(Name, Base);                                                                           \
    }

namespace pixolan {

// A text that is left out in every language but English.
struct TEnglishOnly {
    const char* Text;
};

// Up to three words and fixed texts in a row.
class TPhrase {
public:
    constexpr TPhrase() = default;
    constexpr TPhrase(TMsgLanguageWords word) : fPieces{{word}} {}
    template <typename... Pieces>
    constexpr TPhrase(TMsgLanguageWords word, Pieces... more) : fPieces{{word, more...}} {}

    bool IsEmpty() const { return FirstWord() == PXMsg_Count; }
    TMsgLanguageWords FirstWord() const { return fPieces[0].Word; }
    QString Text() const; // in the current language

private:
    struct TPiece {
        constexpr TPiece() : TPiece(PXMsg_Count) {}
        constexpr TPiece(TMsgLanguageWords word) : Word(word), Text(nullptr), EnglishOnly(false) {}
        constexpr TPiece(const char* text) : Word(PXMsg_Count), Text(text), EnglishOnly(false) {}
        constexpr TPiece(TEnglishOnly text) : Word(PXMsg_Count), Text(text.Text), EnglishOnly(true) {}

        TMsgLanguageWords Word;
        const char* Text;
        bool EnglishOnly;
    };
    std::array<TPiece, 3> fPieces{};
};

// When the check mark follows the target, and what it does at other times.
enum class TCheckRule : uint8_t {
    OffWithControl, // unchecked while the control is disabled
    OffWithCommand, // unchecked while the command is
    KeptWithControl,
    KeptWithCommand,
    Always
};

// The row of a command. `Subject` is how the target is handed to it, `Need` what its family can ask for.
template <typename Subject, typename Need>
struct TCommand {
    int image = -1;
    TPXActionType type = pxaButton;
    const char* shortcut = nullptr;
    TSet<Need, uint8_t> needs{};
    TPhrase caption{};
    TPhrase hint{};                 // none: the caption's word
    int value = 0;                  // what tells apart the commands that share a behaviour
    const char* property = nullptr; // of a layer, for the commands that write one
    bool (*visible)(Subject) = nullptr;
    bool (*enabled)(Subject) = nullptr; // asked when the needs are met
    bool (*checked)(Subject) = nullptr;
    TCheckRule checkRule = TCheckRule::OffWithControl;
    bool autoUndo = false;                 // its changes of layers count as the user's
    std::optional<TPXLayerEvent> notify{}; // what the viewer tells about its layers afterwards
    bool silent = false;                   // no OnActionExecute
    void (*execute)(Subject) = nullptr;
    // In place of `execute`, for a command that may come to nothing: false, and nobody is told.
    bool (*attempt)(TPXAction&, Subject) = nullptr;
};

[[noreturn]] void RefuseActionTarget();
// A view that another module has made may be unknown here: its actions know it.
bool TakesOwnViewForUnknownTarget();

// Runs a row on a control.
template <typename Control, typename Need, typename Subject = Control&>
class TTargetAction : public TPXAction {
public:
    using TRow = TCommand<Subject, Need>;

    bool BaseEnabled(QObject* target) const {
        Control* control = TargetView(target);
        return control && control->isEnabled() && MeetsNeeds(*control);
    }

    void UpdateTarget(QObject* target) override {
        Control* control = TargetView(target);
        const bool usable = control && control->isEnabled();
        const bool enabled = usable && MeetsNeeds(*control) && CanRun(*control);
        if (fRow.visible)
            setVisible(control && fRow.visible(*control));
        setEnabled(enabled);
        if (!isCheckable())
            return;
        using enum TCheckRule;
        const TCheckRule rule = fRow.checkRule;
        const bool follows = rule == Always                                      ? control != nullptr
                             : rule == OffWithControl || rule == KeptWithControl ? usable
                                                                                 : enabled;
        if (follows || (rule != KeptWithControl && rule != KeptWithCommand))
            setChecked(follows && IsOn(*control));
    }

    void ExecuteTarget(QObject* target) override {
        Control* control = TargetView(target);
        if (control && Guarded(*control, [&] { return Run(*control); }))
            DoActionExecute(*control);
    }

    void UpdateLanguage() override {
        if (!fRow.caption.IsEmpty())
            Label(fRow.caption, fRow.hint);
    }

protected:
    TTargetAction(const TRow& row, QObject* owner) : TPXAction(owner, row.type), fRow(row) {
        ImageIndex = row.image;
        if (row.checked)
            setCheckable(true);
        if (row.shortcut)
            setShortcut(QKeySequence(QLatin1String(row.shortcut)));
        TTargetAction::UpdateLanguage();
    }
    // For a program's own commands.
    static constexpr TRow NoRow{};

    virtual bool MeetsNeeds(Subject subject) const = 0;
    // What a class with properties overrides in place of the row's functions.
    virtual bool CanRun(Subject subject) { return !fRow.enabled || fRow.enabled(subject); }
    virtual bool IsOn(Subject subject) { return fRow.checked && fRow.checked(subject); }
    virtual bool Run(Subject subject) {
        if (fRow.attempt)
            return fRow.attempt(*this, subject);
        if (fRow.execute)
            fRow.execute(subject);
        return true;
    }

    bool IsTargetKind(const QObject& object) const override { return dynamic_cast<const Control*>(&object); }
    Control* TargetView(QObject* target) const {
        auto* control = dynamic_cast<Control*>(target);
        if (!target || control)
            return control;
        if (!TakesOwnViewForUnknownTarget())
            RefuseActionTarget();
        return dynamic_cast<Control*>(BoundTarget());
    }
    void DoActionExecute(Control& control) {
        if constexpr (std::is_base_of_v<TPXView, Control>) {
            if (control.isEnabled() && !fRow.silent)
                CallHandler(control.OnActionExecute, control, *this, ImageIndex);
        }
    }
    void Label(const TPhrase& caption, const TPhrase& hint) {
        SetCaption(caption.Text());
        SetHint(hint.IsEmpty() ? LookupMsgWord(caption.FirstWord()) : hint.Text());
    }

    const TRow& fRow;
};

}
