#include <algorithm>

#include <QApplication>
#include <QLayout>
#include <QMenu>
#include <QMouseEvent>
#include <QTextEdit>
#include <QToolButton>

#include "actions/commands/action.h"
#include "actions/menus/button_icons.h"
#include "actions/menus/catalogue.h"
#include "actions/pxxToolbars.h"
#include "actions/toolbars/special_controls.h"
#include "actions/toolbars/toolbar_builder.h"
#include "foundation/tasks/occupancy.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr int IconSize = 24;
constexpr TPixolanViewButtons GroupsByLayerKind{ivbLayersSize, ivbLayersFont, ivbLayersFontStyle,
                                                ivbLayersFontAlignment, ivbLayersProps};

template <typename Control>
bool Is(const QWidget& widget) {
    return dynamic_cast<const Control*>(&widget) != nullptr;
}

// Skips dialogs, as they have controls of their own.
QWidget* FindChild(const QWidget& parent, bool (*suits)(const QWidget&), bool deep) {
    for (QWidget* child : parent.findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
        if (child->isWindow())
            continue;
        if (QWidget* found = suits(*child) ? child : deep ? FindChild(*child, suits, true) : nullptr)
            return found;
    }
    return nullptr;
}

}

TPixolanViewToolbarParams& ToolbarParamsOf(TPXViewMode mode) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    switch (mode) {
    case pxvEditing:
        return settings.ImageEditingToolbar();
    case pxvLayerEditing:
        return settings.LayerEditingToolbar();
    case pxvSelection:
        return settings.ImageSelectionToolbar();
    case pxvLayerSelection:
        return settings.LayerSelectionToolbar();
    case pxvPdfViewing:
        return settings.PdfViewingToolbar();
    case pxvPdfEditing:
        return settings.PdfEditingToolbar();
    default:
        return settings.ImageViewingToolbar();
    }
}

int GetEffectiveLayerKind(const TPXLayer& layer) {
    const auto* text = dynamic_cast<const TPXTextLayer*>(&layer);
    return text && text->IsFormatted() ? FormattedTextKind : int(layer.Kind());
}

TCustomPixolanToolbar::TCustomPixolanToolbar(QWidget* parent, bool wide)
    : QToolBar(parent), fWideToolbar(wide) {
    fUpdateTimer.OnTimer = [this] { RefreshState(); };
    // Qt's picture on the button that unfolds the toolbar can't be seen on a dark desktop.
    if (auto* unfold = findChild<QToolButton*>("qt_toolbar_ext_button"))
        unfold->setArrowType(isRightToLeft() ? Qt::LeftArrow : Qt::RightArrow);
    UpdateSize();
    PXGlobalSettings().RegisterToolbar(*this);
}

TCustomPixolanToolbar::~TCustomPixolanToolbar() {
    PXGlobalSettings().UnregisterToolbar(*this);
}

// The control

void TCustomPixolanToolbar::Attach(QWidget* control) {
    fControl = control;
    // Updates at once, or the buttons would still work on the previous control.
    if (actions().isEmpty() || fLockUpdate)
        UpdateToolbar(true);
    else
        UpdateButtons();
}

QWidget* TCustomPixolanToolbar::FindControl(bool (*suits)(const QWidget&)) const {
    if (!parentWidget())
        return nullptr;
    QWidget* found = FindChild(*parentWidget(), suits, false);
    if (!found)
        found = FindChild(*parentWidget(), suits, true);
    return found ? found : FindChild(*parentWidget()->window(), suits, true);
}

// Updating

void TCustomPixolanToolbar::SetLockUpdate(bool lock) {
    fLockUpdate = lock;
    if (!lock)
        UpdateButtons();
}

void TCustomPixolanToolbar::UpdateLanguage() {
    if (!fLockUpdate)
        UpdateButtons();
}

void TCustomPixolanToolbar::UpdateSize() {
    const int size = std::clamp(qRound(fScaling * IconSize), 1, 1024);
    setIconSize({size, size});
}

// A running timer is not restarted, or a view that plays a film would postpone it forever.
void TCustomPixolanToolbar::UpdateToolbar(bool fullUpdate) {
    fFullUpdatePending = fFullUpdatePending || fullUpdate;
    if (fUpdateTimer.Enabled() || !isVisible())
        return;
    fUpdateTimer.SetInterval(std::max(PXGlobalSettings().ProcessingDelayInterval(), 1));
    fUpdateTimer.SetEnabled(true);
}

TCustomPixolanToolbar::TPlan TCustomPixolanToolbar::WholePlan() const {
    TPlan plan = Plan();
    auto* view = dynamic_cast<TPixolanView*>(plan.Control.data());
    if (fImageHue > SettingsHue)
        plan.Hue = fImageHue;
    plan.Histories = view && view->Proc().AutoUndo();
    plan.Boxes = PXGlobalSettings().ToolbarsAllowExtraControls();
    plan.Dark = HasDarkBackground(*this);
    plan.PixelRatio = devicePixelRatioF();
    return plan;
}

void TCustomPixolanToolbar::UpdateButtons() {
    if (IsBusy())
        return UpdateToolbar(true);
    fFullUpdatePending = false;
    fBuilt = WholePlan();
    auto* view = dynamic_cast<TPixolanView*>(fBuilt.Control.data());
    fCurrentStateID = view ? GetEffectiveLayerKind(view->FirstSelectedLayer()) : -1;
    UpdateSize();
    ListenTo(fBuilt.Control);
    const QPointer<QObject> alive(this);
    try {
        const TControlScope building = Busy();
        TToolbarBuilder(*this).Rebuild();
        // Commands are updated before the buttons are painted for the first time.
        TPXAction::UpdateAll();
    } catch (const EControlDestroyed&) {
        // A handler has freed the toolbar.
    }
    if (alive)
        RefreshControls();
}

// The library's controls report their changes to the toolbars through the settings, but not their
// destruction.
void TCustomPixolanToolbar::ListenTo(QWidget* control) {
    fListener = std::make_unique<QObject>();
    if (control)
        connect(control, &QObject::destroyed, fListener.get(), [this] { UpdateToolbar(true); });
    if (const auto* editor = qobject_cast<QTextEdit*>(control))
        connect(editor, &QTextEdit::currentCharFormatChanged, fListener.get(),
                [this] { UpdateToolbar(false); });
}

// A vertical toolbar has room for the widest box of any kind of layer. Otherwise the picture beside it would
// jump whenever another layer is selected.
QSize TCustomPixolanToolbar::sizeHint() const {
    QSize size = QToolBar::sizeHint();
    if (orientation() == Qt::Horizontal || !fBuilt.Boxes)
        return size;
    int widest = 0;
    for (TLayout any : fBuilt.Layouts) {
        any.Facts = any.Facts + LayerKindFacts;
        for (const TEntry& entry : any.Entries)
            if (any.Applies(entry) && any.Wants(entry))
                widest = std::max(widest, qRound(entry.Width * fScaling));
    }
    const QMargins around = layout()->contentsMargins();
    size.setWidth(std::max(size.width(), widest + around.left() + around.right()));
    return size;
}

void TCustomPixolanToolbar::RefreshState() {
    fUpdateTimer.SetEnabled(false);
    if (fLockUpdate)
        return;
    if (fFullUpdatePending || WholePlan() != fBuilt)
        UpdateButtons();
    else
        RefreshControls();
}

// Commands are left out, as they update themselves.
void TCustomPixolanToolbar::RefreshControls() {
    const TControlScope busy = Busy();
    const QList<QAction*> all = actions();
    // A handler may free any of the actions, or the toolbar with everything that it has placed.
    for (const QPointer<QAction>& action : QList<QPointer<QAction>>(all.begin(), all.end())) {
        if (!action)
            continue;
        const TPlacedAs kind = PlacedAs(*action);
        const int id = action->data().toInt();
        if (kind == TPlacedAs::Custom && id >= FirstCustomButtonID) {
            DoButtonUpdate(*action, id);
        } else if (kind == TPlacedAs::Standard && id != 0) {
            const TServed served(GetAttachedControl());
            RefreshSpecialControl(id, *action, *widgetForAction(action), served);
            if (id == idAlignment)
                action->setIcon(Icon(AlignmentIcon(served)));
        }
    }
}

bool TCustomPixolanToolbar::IsBusy() const {
    // While the view is loading, for example while it asks for a password, it is unknown what it will show.
    auto* view = dynamic_cast<TPixolanView*>(GetAttachedControl());
    if (fBusy > 0 || (view && !IsFree(&view->IO())))
        return true;
    // Lists and menus that drop down run their own event loop inside their button.
    for (const QWidget* widget = QApplication::activePopupWidget(); widget; widget = widget->parentWidget())
        if (widget == this)
            return true;
    const QList<QAction*> all = findChildren<QAction*>();
    return std::any_of(all.begin(), all.end(), [](const QAction* action) {
        const auto* command = dynamic_cast<const TPXAction*>(action);
        return command && command->IsRunning();
    });
}

TControlScope TCustomPixolanToolbar::Busy() {
    ++fBusy;
    return {*this, [this] { --fBusy; }};
}

bool TCustomPixolanToolbar::event(QEvent* event) {
    const QEvent::Type type = event->type();
    const bool result = QToolBar::event(event);
    // Polishing comes before the window is laid out for the first time.
    if (type == QEvent::Polish || type == QEvent::Show)
        RefreshState();
    else if (type == QEvent::Hide)
        fUpdateTimer.SetEnabled(false);
    else if (type == QEvent::ParentChange || type == QEvent::PaletteChange || type == QEvent::StyleChange)
        UpdateToolbar(false);
    return result;
}

// Buttons and their events

// A tool button accesses itself after its click, although the toolbar may have been freed while the command's
// dialog was open. The click is therefore sent later, after the release.
bool TCustomPixolanToolbar::eventFilter(QObject* watched, QEvent* event) {
    auto* button =
        event->type() == QEvent::MouseButtonRelease ? qobject_cast<QToolButton*>(watched) : nullptr;
    if (button && button->isDown() && static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton) {
        button->setDown(false);
        QMetaObject::invokeMethod(button, &QAbstractButton::click, Qt::QueuedConnection);
    }
    return QToolBar::eventFilter(watched, event);
}

QWidget* TCustomPixolanToolbar::GetButton(int index) const {
    return widgetForAction(actions().value(index));
}

int TCustomPixolanToolbar::ButtonID(const QAction& action) {
    const auto* command = dynamic_cast<const TPXAction*>(&action);
    return command ? command->Tag : action.data().toInt();
}

QIcon TCustomPixolanToolbar::Icon(int imageID) {
    const int index = ImageIndexOf(imageID);
    if (!fImages)
        return ButtonIcon(index, *this, iconSize().width(), fBuilt.Hue, OnAddButtonImage, this);
    const auto own = size_t(IndexInWindow(index, *this));
    return own < fImages->size() ? QIcon(QPixmap::fromImage((*fImages)[own])) : QIcon();
}

bool TCustomPixolanToolbar::AskHandlers(TPXActionEvent own, TPXActionEvent TPXGlobalSettings::*shared,
                                        QObject& sender, int id) {
    const TControlScope busy = Busy();
    const QPointer<QObject> alive(this);
    bool handled = false;
    if (own)
        own(&sender, id, handled);
    if (alive)
        TellAllSettings(shared, &sender, id, handled);
    return handled || !alive;
}

bool TCustomPixolanToolbar::DoButtonExecute(QObject& sender, int id) {
    return AskHandlers(OnActionExecute, &TPXGlobalSettings::OnToolbarButtonExecute, sender, id);
}

bool TCustomPixolanToolbar::DoButtonUpdate(QObject& sender, int id) {
    return AskHandlers(OnActionUpdate, &TPXGlobalSettings::OnToolbarButtonUpdate, sender, id);
}

// For a view

TPixolanView* TPixolanViewToolbar::AttachedPixolanView() const {
    return dynamic_cast<TPixolanView*>(Attached());
}

void TPixolanViewToolbar::SetAttachedPixolanView(TPixolanView* view) {
    Attach(view);
}

QWidget* TPixolanViewToolbar::GetAttachedControl() const {
    return Attached() ? Attached() : FindControl(Is<TPixolanView>);
}

void TPixolanViewToolbar::SetButtonMode(TPXViewMode mode) {
    if (std::exchange(fButtonMode, mode) != mode)
        UpdateToolbar(false);
}

TPixolanViewButtons TPixolanViewToolbar::CurrentPixolanViewButtons() const {
    return fButtons.IsEmpty() ? ToolbarParamsOf(fButtonMode).Buttons() : fButtons;
}

TCustomPixolanToolbar::TPlan TPixolanViewToolbar::Plan() const {
    auto* view = dynamic_cast<TPixolanView*>(GetAttachedControl());
    TLayout layout = LayoutForView(ViewToolbarEntries(), view, CurrentPixolanViewButtons());
    layout.Facts = layout.Facts + WidthFact();
    // If the layer's kind makes no difference, a change of the kind must not change the plan.
    if (!fAutoHideButtons || !layout.Groups.Meets(GroupsByLayerKind))
        layout.Facts = layout.Facts + LayerKindFacts;
    return {view, ViewToolbarID + fButtonMode, ToolbarParamsOf(fButtonMode).ImageHue(), {layout}};
}

// For formatted text

void TPXRichEditToolbar::SetAttachedRichEdit(QWidget* editor) {
    const bool suits =
        editor && (Is<TPXRichEdit>(*editor) || Is<QTextEdit>(*editor) || Is<TPixolanView>(*editor));
    Attach(suits ? editor : nullptr);
}

QWidget* TPXRichEditToolbar::GetAttachedControl() const {
    // Ignores the editor inside a view, which comes and goes.
    const auto standsAlone = [](const QWidget& widget) {
        return Is<TPXRichEdit>(widget) && !Is<TPixolanView>(*widget.parentWidget());
    };
    QWidget* control = Attached() ? Attached() : FindControl(standsAlone);
    return control ? control : FindControl(Is<TPixolanView>);
}

TCustomPixolanToolbar::TPlan TPXRichEditToolbar::Plan() const {
    const TPXRichEditToolbarParams& params = PXGlobalSettings().RichEditorToolbar();
    TPlan plan{GetAttachedControl(), RichEditToolbarID, params.ImageHue()};
    // By default this toolbar has no buttons for a view, but a handler may add some.
    if (auto* view = dynamic_cast<TPixolanView*>(plan.Control.data())) {
        plan.Layouts.push_back(LayoutForView(ViewToolbarEntries(), view, {}));
        plan.Layouts.back().Facts = plan.Layouts.back().Facts + WidthFact() + LayerKindFacts;
    }
    plan.Layouts.push_back({EditorToolbarEntries(), fButtons.IsEmpty() ? params.Buttons() : fButtons,
                            WidthFact() + TFacts{ifRich}});
    return plan;
}

}
