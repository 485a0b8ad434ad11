/*
 * Shows a toolbar in a small window of its own beside the control it serves, and keeps it there.
 * While the window is shown, a timer calls Arrange, which fits the window to its buttons, asks the
 * derived class for a place, moves there if that place has changed, and then lets the program's
 * handler move the window again. The classes for views and for formatted text differ in what they
 * take as the reference and in whom they notify. ShowFor manages the one window that a view owns:
 * it is created on first use, found again by its object name and switched between modes.
 */
#include <algorithm>

#include <QDialog>
#include <QScreen>
#include <QTabWidget>

#include "actions/pxxToolbars.h"
#include "layers/pxxRichEdit.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

constexpr int Frame = 1;       // pixels around the toolbar
constexpr int Gap = 4;         // between the window and its reference
constexpr int Overhang = 2;    // to the left of its place, unless it is centred
constexpr int LineHeight = 30; // of the last line of selected text, estimated
// Set as the object name by ShowFor and searched for by TPixolanView::Toolbar, so that another
// frame inside the view isn't taken for this window.
constexpr char OwnToolbarName[] = "AutoToolbar";

bool FollowsSelection(TPXToolbarPosition position) {
    return position == pxpAboveSelection || position == pxpBelowSelection;
}

QRect OnScreen(const QWidget& control) {
    return {control.mapToGlobal(QPoint()), control.size()};
}

// Coordinates of a view are in device pixels.
QRect OnScreen(const TPixolanView& view, const TRect& box) {
    // At a ratio of 2, a box of 300 by 100 device pixels becomes 150 by 50 in the units that Qt
    // uses for windows.
    const double ratio = view.devicePixelRatioF();
    return {view.ClientToScreen({box.Left, box.Top}).ToQt() / ratio,
            QSize(box.Width(), box.Height()) / ratio};
}

QRect ReferenceOf(TPixolanView& view, TPXViewMode mode, TPXToolbarPosition position) {
    if (FollowsSelection(position) && mode == pxvSelection && view.Selected())
        return OnScreen(view, view.SelectionScreenBox());
    if (FollowsSelection(position) && mode == pxvLayerSelection && view.FirstSelectedLayer().Selectable())
        return OnScreen(view, view.FirstSelectedLayer().ClientAreaBox());
    // Also the reference when a position beside the selection is set but nothing is selected, so
    // there is a place in any case.
    return OnScreen(view);
}

QRect WorkAreaOf(const QWidget& control) {
    return control.window()->screen()->availableGeometry();
}

// A toolbar beside an editor on a tab page would hide the tabs or the fields below.
bool StandsOnTab(const QWidget& editor) {
    // QTabWidget keeps its pages in an inner stacked widget, so the whole chain of parents is
    // searched and not just the nearest one.
    const QWidget* parent = editor.parentWidget();
    while (parent && !qobject_cast<const QTabWidget*>(parent))
        parent = parent->parentWidget();
    return parent != nullptr;
}

}

// Of all kinds of windows, only a tool tip appears exactly where it is placed and never takes the focus.
TPXHoverToolbar::TPXHoverToolbar(QWidget* owner, TCustomPixolanToolbar* toolbar)
    : QFrame(owner, Qt::ToolTip), fToolbar(toolbar) {
    setAttribute(Qt::WA_ShowWithoutActivating);
    // Qt otherwise shows tool tips only in an active window, which this one never becomes.
    setAttribute(Qt::WA_AlwaysShowToolTips);
    setFrameStyle(QFrame::StyledPanel | QFrame::Plain);
    // Locked before the first property is set, as Change would create the buttons at once. The
    // derived constructors set their own options and then decide about the lock.
    toolbar->SetLockUpdate(true);
    toolbar->SetKeyboardShortcuts(false);
    toolbar->setParent(this);
    toolbar->move(Frame, Frame);
    fTimer.OnTimer = [this] { Reposition(); };
}

void TPXHoverToolbar::setVisible(bool visible) {
    const bool appears = visible && !isVisible();
    fTimer.SetInterval(std::max(PXGlobalSettings().ProcessingDelayInterval(), 1));
    // Runs only while the window is shown; Reposition would do nothing in a hidden one.
    fTimer.SetEnabled(visible);
    // Takes its place before it is visible, or it would jump.
    if (appears) {
        // The handler that Arrange calls at its end may destroy this window, so no member is
        // touched after a step until the pointer has been checked.
        const QPointer<QObject> alive(this);
        fToolbar->RefreshState();
        if (!alive)
            return;
        Arrange();
        if (!alive)
            return;
    }
    QFrame::setVisible(visible);
}

void TPXHoverToolbar::Reposition() {
    if (isVisible())
        Arrange();
}

// A position chosen by a handler is kept until the calculated place changes.
void TPXHoverToolbar::Arrange() {
    // Without a control there is neither a screen to measure nor anything to stand beside, so size
    // and place stay as they are.
    if (!fToolbar->Attached())
        return;
    const QSize frame(2 * Frame, 2 * Frame);
    fToolbar->resize(fToolbar->sizeHint().boundedTo(WorkAreaOf(*fToolbar->Attached()).size() - frame));
    // Must come before Place, which calculates with the width and height of this window.
    resize(fToolbar->size() + frame);
    // A button that makes a text larger would otherwise move away from the mouse with each click.
    if (isVisible() && underMouse())
        return;
    // The size is part of the comparison, so a change of the buttons moves the window back to the
    // calculated place even if a handler had chosen another.
    const QRect place(Place(*fToolbar->Attached()), size());
    if (std::exchange(fPlace, place) != place)
        setGeometry(place);
    // Reached at each tick of the timer, whether or not the window has moved.
    Repositioned();
}

QPoint TPXHoverToolbar::Beside(const QRect& reference, TPXToolbarPosition position,
                               TAlignment alignment) const {
    // These edges are exclusive, unlike QRect::right() and bottom(). For a reference at x 100 that
    // is 400 wide and a window 202 wide, x becomes 98 on the left, 500 - 202 - 2 = 296 on the
    // right, and 100 + (400 - 200) / 2 = 200 in the centre.
    const int right = reference.x() + reference.width(), bottom = reference.y() + reference.height();
    const int x = alignment == taRightJustify ? right - width() - Overhang
                  : alignment == taCenter     ? reference.x() + (reference.width() - fToolbar->width()) / 2
                                              : reference.x() - Overhang;
    // Top and bottom lie over the edge of the reference, while the others keep the gap outside it.
    // For a reference from y 50 to 350 and a height of 42, below gives 354, and above, the
    // default, gives 50 - 42 - 4 = 4.
    switch (position) {
    case pxpTop:
        return {x, reference.y() - 2 * Frame};
    case pxpBottom:
        return {x, bottom - height()};
    case pxpBelow:
    case pxpBelowSelection:
        return {x, bottom + Gap};
    default:
        return {x, reference.y() - height() - Gap};
    }
}

int TPXHoverToolbar::LowestTop(const QRect& workArea) const {
    return workArea.y() + workArea.height() + 2 * Frame - fToolbar->height();
}

// For a view

TPixolanViewHoverToolbar::TPixolanViewHoverToolbar(QWidget* owner, bool startLocked)
    : TPXHoverToolbar(owner, new TPixolanViewToolbar) {
    Toolbar().SetWideToolbar(PXGlobalSettings().ImageEditingToolbar().WideToolbar());
    // If it stays locked, the caller must unlock it after choosing the mode, as ShowFor does.
    SetLockUpdate(startLocked);
}

QPoint TPixolanViewHoverToolbar::Place(QWidget& control) {
    const TPixolanViewToolbarParams& params = ToolbarParamsOf(ButtonMode());
    const QRect area = WorkAreaOf(control);
    const QRect reference = ReferenceOf(static_cast<TPixolanView&>(control), ButtonMode(), params.Position);
    const QPoint place = Beside(reference, params.Position, params.Alignment);
    return {std::max(std::min(place.x(), area.x() + area.width() - width() - Overhang), area.x()),
            std::min(std::max(place.y(), area.y()), LowestTop(area))};
}

void TPixolanViewHoverToolbar::Repositioned() {
    // The event belongs to the owner of the window, which need not be the attached view. With any
    // other owner there is no event.
    auto* view = dynamic_cast<TPixolanView*>(parentWidget());
    if (view)
        CallHandler(view->OnHoverToolbar, *view, *this, pxhtPosition);
}

TPixolanViewHoverToolbar* TPixolanView::Toolbar() {
    // Searches for a QFrame because findChild needs a class with its own Q_OBJECT, which the hover
    // toolbars don't have; the cast then checks the type.
    return dynamic_cast<TPixolanViewHoverToolbar*>(
        findChild<QFrame*>(OwnToolbarName, Qt::FindDirectChildrenOnly));
}

// One window serves all modes and lives as long as the view, so that none is freed while a dialog that it has
// opened is shown.
void TPixolanViewHoverToolbar::ShowFor(TPixolanView& view, std::optional<TPXViewMode> mode) {
    // Guarded, as the handlers called below may destroy the window; it is checked again after each
    // of them.
    QPointer<TPixolanViewHoverToolbar> window = view.Toolbar();
    if (!mode) {
        if (window && window->isVisible())
            view.Fire(view.OnHoverToolbar, view, *window, pxhtHide);
        if (window)
            window->hide();
        return;
    }
    if (!window) {
        // Starts locked, so that the buttons aren't created before view and mode are known. The
        // lock also makes the block below run for a new window.
        window = new TPixolanViewHoverToolbar(&view, true);
        window->setObjectName(OwnToolbarName);
        window->SetAttachedPixolanView(&view);
    } else if (window->isVisible() && window->ButtonMode() == *mode) {
        return;
    }
    // A visible window that changes its mode must be hidden first, as setVisible refreshes and
    // places only a window that appears.
    window->hide();
    view.Fire(std::function([&] {
        // A window that is shown again for the same mode skips this and keeps its width setting.
        if (window->LockUpdate() || window->ButtonMode() != *mode) {
            window->SetLockUpdate(true);
            window->SetButtonMode(*mode);
            window->Toolbar().SetWideToolbar(PXGlobalSettings().ImageEditingToolbar().WideToolbar());
            window->SetLockUpdate(false);
        }
        if (window)
            window->show();
    }));
    // Comes after pxhtPosition, which setVisible has already caused while placing the window.
    if (window)
        view.Fire(view.OnHoverToolbar, view, *window, pxhtShow);
}

// For formatted text

TPXRichEditHoverToolbar::TPXRichEditHoverToolbar(QWidget* owner, bool startLocked)
    : TPXHoverToolbar(owner, new TPXRichEditToolbar) {
    // Replaces the default set of the class by the empty one, which stands for the buttons in the
    // settings.
    Toolbar().SetButtons({});
    Toolbar().SetWideToolbar(PXGlobalSettings().RichEditorToolbar().WideToolbar());
    SetLockUpdate(startLocked);
}

QPoint TPXRichEditHoverToolbar::Place(QWidget& control) {
    const TPXRichEditToolbarParams& params = PXGlobalSettings().RichEditorToolbar();
    QRect reference = OnScreen(control);
    if (const auto* editor = dynamic_cast<TPXRichEdit*>(&control);
        editor && FollowsSelection(params.Position)) {
        // If the selection ends on a later line and further left, the width is negative. Beside
        // still works, as x plus width is then the end of the selection.
        const QPoint first = editor->GetCharPos(editor->SelStart()).ToQt();
        const QPoint span = editor->GetCharPos(editor->SelStart() + editor->SelLength()).ToQt() - first;
        reference = {reference.topLeft() + first, QSize(span.x(), span.y() + LineHeight)};
    }
    const bool isOnTab = StandsOnTab(control);
    // Beside the whole dialog, the window covers neither the tabs nor the fields.
    if (isOnTab && qobject_cast<QDialog*>(control.window()))
        reference = control.window()->frameGeometry();
    const bool overLayer = dynamic_cast<TPixolanView*>(control.parentWidget()) != nullptr;
    const QRect area = WorkAreaOf(control);
    // Both bottoms are inclusive, so the comparison is exact. With a reference ending at 900, a
    // height of 42 and an area ending at 1040, 946 fits and the window goes below.
    const bool hasRoomBelow = reference.bottom() + Gap + height() <= area.bottom();
    const TPXToolbarPosition position = !isOnTab ? params.Position : hasRoomBelow ? pxpBelow : pxpAbove;
    QPoint place = Beside(reference, position, overLayer ? taCenter : params.Alignment);
    // Beside may return a place above the screen: for a reference at y 20 and a height of 42 it
    // gives -26, which becomes 0 if the area begins there.
    if (position != pxpBelow && position != pxpBelowSelection)
        place.setY(std::max(place.y(), area.y()));
    else if (place.y() + height() > area.y() + area.height())
        place.setY(LowestTop(area));
    return place;
}

void TPXRichEditHoverToolbar::Repositioned() {
    // A QTextEdit has no such event, so nothing is called if it is the owner.
    auto* editor = dynamic_cast<TPXRichEdit*>(parentWidget());
    if (editor)
        CallHandler(editor->OnHoverToolbar, *editor, this, pxhtPosition);
}

}
