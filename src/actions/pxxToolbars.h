// Toolbars that fill themselves. A program adds one to its window and attaches the control:
//
//   auto* toolbar = new TPixolanViewToolbar(&window);
//   toolbar->SetAttachedPixolanView(&view);
//   window.addToolBar(toolbar);
//
// Contents by subject, with their source files in toolbars/:
//   properties, events, when to rebuild   toolbar.cpp           which buttons, in order   ../menus/catalogue.cpp
//   making the buttons                    toolbar_builder.cpp   boxes and drop-downs      special_controls.cpp
//   the windows that hover                hover_toolbars.cpp    how boxes look            painted_box.cpp
#pragma once

#include <map>
#include <memory>
#include <optional>

#include <QFrame>
#include <QPointer>
#include <QToolBar>

#include "actions/menus/layout_table.h"
#include "foundation/definitions/records.h"
#include "platform/controls/timer.h"
#include "platform/events.h"
#include "processing/convert/button_images.h"
#include "viewer/view_types.h"

namespace pixolan {

class TPXLayer;

// The `toolbarID` that the events receive.
inline constexpr int ViewToolbarID = 10000; // + TPXViewMode
inline constexpr int RichEditToolbarID = 13000;
// The IDs of the program's own buttons begin here.
inline constexpr int FirstCustomButtonID = 30000;
// As the hue of a toolbar, this stands for the hue in the settings.
inline constexpr int SettingsHue = -1000;

TPixolanViewToolbarParams& ToolbarParamsOf(TPXViewMode mode);

// Returns FormattedTextKind for text with formats, and the layer's kind for any other layer.
inline constexpr int FormattedTextKind = 104;
int GetEffectiveLayerKind(const TPXLayer& layer);

// The buttons are created again when anything that they depend on changes. While one of them is at work or
// has its menu open, this is postponed.
class TCustomPixolanToolbar : public QToolBar,
                              public TEventSource,
                              public IPXLanguageUpdatable,
                              public IPXAutomaticToolbar {
public:
    ~TCustomPixolanToolbar() override;

    // Returns the attached control, else the first suitable one among the parent's children, then in its
    // window.
    virtual QWidget* GetAttachedControl() const = 0;

    bool WideToolbar() const { return fWideToolbar; } // single buttons in place of drop-down groups
    void SetWideToolbar(bool wide) { Change(fWideToolbar, wide); }
    // Whether buttons have shortcuts such as Ctrl+V. If a menu of the program has the same key, that does
    // nothing.
    bool KeyboardShortcuts() const { return fKeyboardShortcuts; }
    void SetKeyboardShortcuts(bool on) { Change(fKeyboardShortcuts, on); }
    int ImageHue() const { return fImageHue; } // see TPXImageListOptions::Tint
    void SetImageHue(int hue) { Change(fImageHue, hue); }
    double Scaling() const { return fScaling; } // in addition to that of the screen
    void SetScaling(double scaling) { Change(fScaling, scaling); }
    // Icons of the program that replace those of the library; not owned.
    const TPXImageList* Images() const { return fImages; }
    void SetImages(const TPXImageList* images) { Change(fImages, images); }
    bool LockUpdate() const { return fLockUpdate; }
    void SetLockUpdate(bool lock);

    // Creates the buttons again, at once if possible.
    void UpdateButtons();
    // Schedules an update. Only a full update always creates the buttons again.
    void UpdateToolbar(bool fullUpdate) override;
    void UpdateSize();
    QSize sizeHint() const override;
    void UpdateLanguage() override;
    bool IsToolbarVisible() const override { return isVisible(); }

    // `index` includes separators. Returns null if it is out of range.
    QWidget* GetButton(int index) const;
    // Returns the ID of one of `actions()`, or 0 for a separator.
    static int ButtonID(const QAction& action);
    // The result of GetEffectiveLayerKind for the selected layer when the buttons were created; -1 without a
    // view.
    int CurrentStateID() const { return fCurrentStateID; }

    // After each of these events, the corresponding one of the settings is called.
    TPXAddButtonEvent OnAddButton;
    TPXAddButtonImageEvent OnAddButtonImage;
    TPXAddCustomButtonEvent OnAddCustomButton;
    TPXActionEvent OnActionExecute;
    TPXActionEvent OnActionUpdate;

protected:
    TCustomPixolanToolbar(QWidget* parent, bool wide);

    // Everything that the buttons depend on, except the properties above and the language.
    struct TPlan {
        QPointer<QWidget> Control = {};
        int ToolbarID = 0;
        int Hue = 0;
        std::vector<TLayout> Layouts = {}; // from right to left
        bool Histories = false;
        bool Boxes = false;
        bool Dark = false;
        double PixelRatio = 1;

        friend bool operator==(const TPlan&, const TPlan&) = default;
    };
    virtual TPlan Plan() const = 0;
    void Attach(QWidget* control);
    QWidget* Attached() const { return fControl; }
    QWidget* FindControl(bool (*suits)(const QWidget&)) const;
    TFacts WidthFact() const { return {fWideToolbar ? ifWide : ifNarrow}; }
    template <typename T>
    void Change(T& member, T value) {
        if (std::exchange(member, value) != value && !fLockUpdate)
            UpdateButtons();
    }

    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    friend class TToolbarBuilder;
    friend class TPXHoverToolbar;

    TPlan WholePlan() const;
    void ListenTo(QWidget* control);
    void RefreshState();
    void RefreshControls();
    bool IsBusy() const;
    [[nodiscard]] TControlScope Busy();
    // Both return whether a handler has handled the event.
    bool DoButtonExecute(QObject& sender, int id);
    bool DoButtonUpdate(QObject& sender, int id);
    bool AskHandlers(TPXActionEvent own, TPXActionEvent TPXGlobalSettings::*shared, QObject& sender, int id);
    QIcon Icon(int imageID);

    QPointer<QWidget> fControl;
    std::unique_ptr<QObject> fListener; // receives the signals of the control that the buttons work on
    bool fWideToolbar;
    bool fKeyboardShortcuts = true;
    int fImageHue = SettingsHue;
    double fScaling = 1;
    const TPXImageList* fImages = nullptr;
    bool fLockUpdate = false;

    TPlan fBuilt;
    int fCurrentStateID = -1;
    std::map<int, QMenu*> fPopupMenus; // by the ID of their button, which they outlive
    TTimer fUpdateTimer;
    bool fFullUpdatePending = true;
    int fBusy = 0;
};

class TPixolanViewToolbar : public TCustomPixolanToolbar {
public:
    explicit TPixolanViewToolbar(QWidget* parent = nullptr) : TCustomPixolanToolbar(parent, false) {}

    // Not owned; view and toolbar may be destroyed in any order. The buttons work on this view wherever the
    // focus is.
    TPixolanView* AttachedPixolanView() const;
    void SetAttachedPixolanView(TPixolanView* view);
    QWidget* GetAttachedControl() const override;

    TPixolanViewButtons Buttons() const { return fButtons; } // empty: those of the settings for the mode
    void SetButtons(TPixolanViewButtons buttons) { Change(fButtons, buttons); }
    TPXViewMode ButtonMode() const { return fButtonMode; }
    void SetButtonMode(TPXViewMode mode);
    TPixolanViewButtons CurrentPixolanViewButtons() const;
    // Whether only the buttons for the kind of the selected layer are shown.
    bool AutoHideButtons() const { return fAutoHideButtons; }
    void SetAutoHideButtons(bool hide) { Change(fAutoHideButtons, hide); }

protected:
    TPlan Plan() const override;

private:
    TPixolanViewButtons fButtons;
    TPXViewMode fButtonMode = pxvEditing;
    bool fAutoHideButtons = true;
};

class TPXRichEditToolbar : public TCustomPixolanToolbar {
public:
    explicit TPXRichEditToolbar(QWidget* parent = nullptr) : TCustomPixolanToolbar(parent, true) {}

    // A TPXRichEdit, a QTextEdit, or a view whose text layers are edited in place. Any other control counts
    // as null.
    QWidget* AttachedRichEdit() const { return Attached(); }
    void SetAttachedRichEdit(QWidget* editor);
    QWidget* GetAttachedControl() const override;

    TPXRichEditButtons Buttons() const { return fButtons; } // empty: those of the settings
    void SetButtons(TPXRichEditButtons buttons) { Change(fButtons, buttons); }

protected:
    TPlan Plan() const override;

private:
    TPXRichEditButtons fButtons{irbRichEditFont,    irbRichEditFontStyle, irbRichEditAlignment,
                                irbRichEditBullets, irbRichEditClipboard, irbRichEditUndo,
                                irbFindAndReplace,  irbObjects,           irbRichEditSpellChecking};
};

// ---- Toolbars that hover beside their control -------------------------------------------------------------

// A window without a frame that never takes the focus, and follows its control while it is shown.
class TPXHoverToolbar : public QFrame {
public:
    bool LockUpdate() const { return fToolbar->LockUpdate(); }
    void SetLockUpdate(bool lock) { fToolbar->SetLockUpdate(lock); }
    // Adapts the size to the buttons, and moves to the place given by the settings.
    void Reposition();
    void setVisible(bool visible) override;

protected:
    // Takes ownership of the toolbar, and locks its updates.
    TPXHoverToolbar(QWidget* owner, TCustomPixolanToolbar* toolbar);

    // Returns the position on the screen.
    virtual QPoint Place(QWidget& control) = 0;
    virtual void Repositioned() = 0;
    // Returns a position beside `reference`, even if that is outside the screen.
    QPoint Beside(const QRect& reference, TPXToolbarPosition position, TAlignment alignment) const;
    int LowestTop(const QRect& workArea) const;

    TCustomPixolanToolbar* const fToolbar;

private:
    void Arrange();

    TTimer fTimer;
    QRect fPlace; // given by the settings
};

class TPixolanViewHoverToolbar : public TPXHoverToolbar {
public:
    explicit TPixolanViewHoverToolbar(QWidget* owner, bool startLocked = false);

    TPixolanViewToolbar& Toolbar() const { return static_cast<TPixolanViewToolbar&>(*fToolbar); }
    TPixolanView* AttachedPixolanView() const { return Toolbar().AttachedPixolanView(); }
    void SetAttachedPixolanView(TPixolanView* view) { Toolbar().SetAttachedPixolanView(view); }
    TPXViewMode ButtonMode() const { return Toolbar().ButtonMode(); }
    void SetButtonMode(TPXViewMode mode) { Toolbar().SetButtonMode(mode); }
    TPixolanViewButtons CurrentPixolanViewButtons() const { return Toolbar().CurrentPixolanViewButtons(); }
    int CurrentStateID() const { return Toolbar().CurrentStateID(); }

    // Shows the view's own toolbar for a mode, or hides it if there is none.
    static void ShowFor(TPixolanView& view, std::optional<TPXViewMode> mode);

protected:
    QPoint Place(QWidget& control) override;
    void Repositioned() override;
};

class TPXRichEditHoverToolbar : public TPXHoverToolbar {
public:
    explicit TPXRichEditHoverToolbar(QWidget* owner, bool startLocked = false);

    TPXRichEditToolbar& Toolbar() const { return static_cast<TPXRichEditToolbar&>(*fToolbar); }
    QWidget* AttachedRichEdit() const { return Toolbar().AttachedRichEdit(); }
    void SetAttachedRichEdit(QWidget* editor) { Toolbar().SetAttachedRichEdit(editor); }

protected:
    QPoint Place(QWidget& control) override;
    void Repositioned() override;
};

}
