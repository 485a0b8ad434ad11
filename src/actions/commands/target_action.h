// A command is a line in a header and a row in a table. Only commands with properties have a class body.
#pragma once

#include <array>
#include <optional>

#include <QKeySequence>

#include "actions/commands/action.h"
#include "foundation/pxwords.h"
#include "platform/set.h"
#include "viewer/pxview.h"

// Goes into the body of a command's class. Additional arguments are passed to the base's constructor.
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

// A text that appears only in English.
struct TEnglishOnly {
    const char* Text;
};

// A sequence of up to three translated words and fixed texts.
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

// When the check mark follows the target, and whether it is cleared or kept at other times.
enum class TCheckRule : uint8_t {
    OffWithControl, // unchecked while the control is disabled
    OffWithCommand, // unchecked while the command is disabled
    KeptWithControl,
    KeptWithCommand,
    Always
};

// The row of a command. `Subject` is the type in which the command receives its target, `Need` the type of
// its requirements.
template <typename Subject, typename Need>
struct TCommand {
    int image = -1;
    TPXActionType type = pxaButton;
    const char* shortcut = nullptr;
    TSet<Need, uint8_t> needs{};
    TPhrase caption{};
    TPhrase hint{};                 // none: the caption's word
    int value = 0;                  // distinguishes commands that share their code
    const char* property = nullptr; // of a layer, for the commands that write one
    bool (*visible)(Subject) = nullptr;
    bool (*enabled)(Subject) = nullptr; // called only if the needs are met
    bool (*checked)(Subject) = nullptr;
    TCheckRule checkRule = TCheckRule::OffWithControl;
    bool autoUndo = false;                 // changes of layers count as changes by the user
    std::optional<TPXLayerEvent> notify{}; // the event for the layers that follows the command
    bool silent = false;                   // doesn't call OnActionExecute
    void (*execute)(Subject) = nullptr;
    // Used instead of `execute` by commands that may end without a change. They then return false, and no
    // event follows.
    bool (*attempt)(TPXAction&, Subject) = nullptr;
};

[[noreturn]] void RefuseActionTarget();
// Whether a target of unknown type is replaced by the bound view, since another module may have created it.
bool TakesOwnViewForUnknownTarget();

// Runs the command of a row on a control.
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
    // For commands that a program defines itself.
    static constexpr TRow NoRow{};

    virtual bool MeetsNeeds(Subject subject) const = 0;
    // Classes with properties override these methods instead of setting the functions in the row.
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
