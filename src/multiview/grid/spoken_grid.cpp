/*
 * Lets assistive software read and operate a thumbnail view through Qt's accessibility interfaces.
 * A factory makes the object for a grid, which creates and registers an object for an entry when
 * it is first asked for and remembers its id by cell. The entries' objects own neither grid nor
 * cell; they look up their index on each call and turn invalid once it is gone. Changes of the
 * view arrive through a callback, are gathered into one queued call, and leave as events about
 * names and focus.
 */
#include "multiview/grid/spoken_grid.h"

#include <map>

#include <QAccessibleWidget>
#include <QPointer>

#include "multiview/grid/cell.h"
#include "multiview/pxmview.h"

namespace pixolan {

// One entry, identified by its cell, which moves with the entry.
class TSpokenCell final : public QAccessibleInterface, public QAccessibleActionInterface {
public:
    TSpokenCell(TPXCustomMView& grid, const std::weak_ptr<TPXCell>& cell) : fGrid(&grid), fCell(cell) {}

    // Looked up each time, because sorting or removing entries changes indexes. It is negative
    // once the grid is gone, and the other methods rely on that check before they use the grid.
    int Index() const { return fGrid ? fGrid->IndexOf(fCell) : -1; }
    // Returns true once after each change of the name.
    bool HasNewName() { return std::exchange(fName, text(QAccessible::Name)) != fName; }

    bool isValid() const override { return Index() >= 0; }
    // An entry is no QObject, so events about it are built from the interface itself, as in
    // TellNow().
    QObject* object() const override { return nullptr; }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(fGrid); }
    QAccessibleInterface* child(int) const override { return nullptr; }
    QAccessibleInterface* childAt(int, int) const override { return nullptr; }
    int childCount() const override { return 0; }
    int indexOfChild(const QAccessibleInterface*) const override { return -1; }
    QAccessible::Role role() const override { return QAccessible::ListItem; }
    void setText(QAccessible::Text, const QString&) override {}

    // Joins the captions that the cell shows, leaving out empty ones: "", "" and "scan9" give just
    // "scan9". GetDefaultText() also fires OnGetText, so its handler runs for spoken names too.
    QString text(QAccessible::Text kind) const override {
        if (kind != QAccessible::Name || !isValid())
            return {};
        QStringList captions;
        for (const TPXTextPos position : {pxtpTop, pxtpInfo, pxtpBottom})
            captions << fGrid->GetDefaultText(Index(), position).simplified();
        captions.removeAll({});
        return captions.join(QStringLiteral(", "));
    }

    // Qt expects screen coordinates here, hence the way from the grid's own coordinates through
    // the widget's.
    QRect rect() const override {
        if (!isValid())
            return {};
        const QRect cell = fGrid->ToWidget(fGrid->ImageRect(Index()).ToQt());
        return {fGrid->mapToGlobal(cell.topLeft()), cell.size()};
    }

    QAccessible::State state() const override {
        QAccessible::State state;
        const int idx = Index();
        state.invalid = idx < 0;
        if (state.invalid)
            return state;
        state.selectable = state.focusable = true;
        state.multiSelectable = fGrid->EnableMultiSelect();
        state.selected = fGrid->IsSelected(idx);
        // The keyboard focus belongs to the grid; its key image counts as focused only while the
        // grid has it. focusChild() and TellNow() follow the same rule.
        state.focused = fGrid->hasFocus() && idx == fGrid->KeyImage();
        state.offscreen = !rect().intersects({fGrid->mapToGlobal(QPoint()), fGrid->size()});
        return state;
    }

    void* interface_cast(QAccessible::InterfaceType type) override {
        // The cast must come before the conversion to void*, because the second base class lies at
        // another address than the object's start.
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this)
                                                    : nullptr;
    }
    QStringList actionNames() const override { return {pressAction()}; }
    // Works like a plain click without modifier keys, so this entry becomes the only selected one,
    // but it also scrolls the entry into view.
    void doAction(const QString& name) override {
        if (name == pressAction() && isValid())
            fGrid->SelectByUser(Index(), {}, true);
    }
    QStringList keyBindingsForAction(const QString&) const override { return {}; }

private:
    const QPointer<TPXCustomMView> fGrid;
    const std::weak_ptr<TPXCell> fCell;
    // Empty at first, so the first check of a cell with captions reports a new name.
    QString fName;
};

// Its children are the entries, followed by the widgets on the grid.
class TSpokenGrid final : public QAccessibleWidget {
public:
    explicit TSpokenGrid(TPXCustomMView& grid) : QAccessibleWidget(&grid, QAccessible::List), fGrid(grid) {
        fChanges = grid.RegisterBitmapChangeEvent([this](TPXView&, TPXChangeType change) {
            // Clearing the registration when the view is being destroyed keeps the destructor from
            // calling into the grid.
            if (change == pxctDestroying)
                fChanges = nullptr;
            else
                Tell();
        });
    }
    ~TSpokenGrid() override {
        if (fChanges)
            fGrid.RemoveBitmapChangeEvent(fChanges);
        // Qt keeps registered interfaces until they are deleted by id, so those made by child()
        // must be released here.
        for (const auto& [cell, id] : fCells)
            QAccessible::deleteAccessibleInterface(id);
    }

    int childCount() const override { return fGrid.ImageCount() + QAccessibleWidget::childCount(); }
    QAccessibleInterface* child(int index) const override {
        // Indexes past the entries belong to widgets: with 5 entries, index 6 is widget 1.
        // indexOfChild() must mirror this.
        if (index < 0 || index >= fGrid.ImageCount())
            return QAccessibleWidget::child(index - fGrid.ImageCount());
        const std::weak_ptr<TPXCell> cell = fGrid.CellAt(index);
        // A new map element starts with id 0, which marks a cell that isn't registered yet. Later
        // calls return the same object for the same cell, even after it has moved.
        QAccessible::Id& id = fCells[cell];
        if (id == 0)
            id = QAccessible::registerAccessibleInterface(new TSpokenCell(fGrid, cell));
        return QAccessible::accessibleInterface(id);
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        const TPoint place = fGrid.ToClient(fGrid.mapFromGlobal(QPoint(x, y)));
        const int idx = fGrid.ImageAtPos(place.X, place.Y);
        return idx >= 0 ? child(idx) : QAccessibleWidget::childAt(x, y);
    }
    int indexOfChild(const QAccessibleInterface* child) const override {
        if (const auto* cell = dynamic_cast<const TSpokenCell*>(child))
            return cell->Index();
        const int widget = QAccessibleWidget::indexOfChild(child);
        return widget < 0 ? -1 : fGrid.ImageCount() + widget;
    }
    QAccessibleInterface* focusChild() const override {
        const int idx = fGrid.hasFocus() ? fGrid.KeyImage() : -1;
        return idx >= 0 ? child(idx) : QAccessibleWidget::focusChild();
    }
    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.multiSelectable = fGrid.EnableMultiSelect();
        return state;
    }

private:
    // Delayed, as the grid is still changing.
    void Tell() {
        // The flag is set while a call is queued, so a burst of changes leads to a single one.
        if (!std::exchange(fIsTelling, true))
            QMetaObject::invokeMethod(
                &fGrid,
                [&grid = fGrid] {
                    // This object may be replaced or deleted before the call runs, so the grid is
                    // captured and asked for its current interface. As the call's context, the
                    // grid also cancels it when destroyed.
                    if (auto* self = dynamic_cast<TSpokenGrid*>(QAccessible::queryAccessibleInterface(&grid)))
                        self->TellNow();
                },
                Qt::QueuedConnection);
    }
    void TellNow() {
        // Reset first, so that a change made while names are being fetched queues another call.
        fIsTelling = false;
        // Lost cells go first, interface before id, so that the loop below doesn't ask them for
        // names.
        std::erase_if(fCells, [](const auto& each) {
            if (each.first.expired())
                QAccessible::deleteAccessibleInterface(each.second);
            return each.first.expired();
        });
        // Covers only entries that child() has already handed out; nobody has been told a name for
        // the others.
        for (const auto& [cell, id] : fCells)
            if (auto* spoken = static_cast<TSpokenCell*>(QAccessible::accessibleInterface(id));
                spoken->HasNewName()) {
                QAccessibleEvent renamed(spoken, QAccessible::NameChanged);
                QAccessible::updateAccessibility(&renamed);
            }
        if (const int idx = fGrid.hasFocus() ? fGrid.KeyImage() : -1; idx >= 0) {
            QAccessibleEvent moved(child(idx), QAccessible::Focus);
            QAccessible::updateAccessibility(&moved);
        }
    }

    TPXCustomMView& fGrid;
    void* fChanges;
    bool fIsTelling = false;
    // Ordering by owner stays the same after a cell expires, so the map remains consistent until
    // TellNow() removes it.
    mutable std::map<std::weak_ptr<TPXCell>, QAccessible::Id, std::owner_less<>> fCells;
};

// Returns null for other objects, which lets Qt try its other factories.
static QAccessibleInterface* NewSpokenGrid(const QString&, QObject* object) {
    auto* grid = dynamic_cast<TPXCustomMView*>(object);
    return grid ? new TSpokenGrid(*grid) : nullptr;
}

void StartSpeakingOfGrids() {
    QAccessible::installFactory(NewSpokenGrid);
}

void StopSpeakingOfGrids() {
    QAccessible::removeFactory(NewSpokenGrid);
}

}
