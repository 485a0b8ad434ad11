// A handler of a grid may do anything. These tests combine every event with every deed, in every operation
// that fires the event. Normally, a fifth of the combinations is tested, and with PIXOLAN_ALL_HANDLERS=1 all
// of them.
#include <QMouseEvent>
#include <QScrollBar>

#include "io/pxmio.h"
#include "multiview/grid_fixture.h"
#include "platform/controls/application.h"
#include "platform/events.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

using TDeed = std::function<void()>;

// Works through owned alone, since a handler can destroy the grid at nearly every step. After a
// call that may fire an event, owned can be null.
class GridHandlers : public TShownGrid<TPixolanMView> {
protected:
    // Shared by the grids of all combinations, so a handler set on it stays until the next one
    // replaces it.
    TPixolanView viewer;
    QStringList files;

    GridHandlers() {
        for (int i = 0; i < 5; ++i)
            files << Save(QString("%1.png").arg(i), 40 * i + 20);
        TPXMultiBitmap(50, 40, 3).SaveToFile(folder.filePath("pages.tif"));
        // The view reference of the base class is bound to this first grid and dangles from here
        // on. Tests of this class therefore can't use view, Click, Key or ColorShown.
        owned.reset();
    }

    // Creates a new grid for each combination.
    void Begin() {
        // The new grid is constructed before the assignment deletes the previous one, whose
        // handlers are still set at that time.
        owned = std::make_unique<TPixolanMView>();
        owned->SetThumbWidth(60);
        owned->SetThumbHeight(60);
        owned->resize(260, 190);
        owned->SetEnableMultiSelect(true);
        for (const QString& file : files)
            owned->SetImageFileName(owned->AppendImage(), file);
        owned->SetAttachedPixolanView(&viewer);
        owned->show();
        QCoreApplication::processEvents();
    }

    // Unlike Click, checks before each of the two events whether the grid still exists, because a
    // handler fired by the press may have destroyed it.
    void Press(int idx) {
        const QPoint place = owned->ImageRect(idx).ToQt().center();
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            if (!owned)
                return;
            QMouseEvent event(type, place, owned->mapToGlobal(place), Qt::LeftButton,
                              type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton,
                              Qt::NoModifier);
            QApplication::sendEvent(owned.get(), &event);
        }
    }
};

}

TEST_F(GridHandlers, MayDoAnything) {
    SetExceptionViewer([](const QString&) {});
    bool mayDestroy = true;
    // Turns a pointer to an event member into a function that hooks a deed to that event. The
    // generic lambda drops the arguments, so one helper fits events of different signatures.
    const auto listen = [](auto event) {
        return
            [event](TPixolanMView& grid, const TDeed& deed) { grid.*event = [deed](auto&&...) { deed(); }; };
    };
    // The viewer's event has to stay last. Its handler outlives the grid and would otherwise run
    // old deeds in the combinations of later events.
    const std::pair<const char*, std::function<void(TPixolanMView&, const TDeed&)>> events[] = {
        {"OnImageLoaded", listen(&TPixolanMView::OnImageLoaded)},
        {"OnAllDisplayed", listen(&TPixolanMView::OnAllDisplayed)},
        {"OnProgress", listen(&TPixolanMView::OnProgress)},
        {"OnImageSelect", listen(&TPixolanMView::OnImageSelect)},
        {"OnViewChange", listen(&TPixolanMView::OnViewChange)},
        {"OnGetText", listen(&TPixolanMView::OnGetText)},
        {"OnImageLoaded of the viewer",
         [&](TPixolanMView&, const TDeed& deed) { viewer.OnImageLoaded = [deed](auto&&...) { deed(); }; }},
    };
    // Only the first deed empties owned, and at most one deed runs per combination, so the others
    // can use the grid unchecked.
    const std::pair<const char*, std::function<void()>> deeds[] = {
        {"destroy", [&] { mayDestroy ? owned.reset() : void(); }},
        {"clear", [&] { owned->Clear(); }},
        {"delete the first", [&] { owned->DeleteImage(0); }},
        {"load", [&] { owned->MIO().LoadFromFile(folder.filePath("pages.tif")); }},
        {"select", [&] { owned->SetSelectedImage(1); }},
        {"let events run", [&] { QCoreApplication::processEvents(); }},
        {"raise", [] { throw std::runtime_error("Handler"); }},
    };
    const std::pair<const char*, std::function<void()>> operations[] = {
        {"show the thumbnails", [&] { WaitUntil([&] { return !owned || !owned->IsLoading(); }); }},
        {"click", [&] { Press(2); }},
        {"key",
         [&] {
             QKeyEvent event(QEvent::KeyPress, Qt::Key_Right, Qt::NoModifier);
             QApplication::sendEvent(owned.get(), &event);
         }},
        {"load pages", [&] { owned->MIO().LoadFromFile(folder.filePath("pages.tif")); }},
        {"load on demand", [&] { owned->LoadFromFileOnDemand(folder.filePath("pages.tif")); }},
        {"save", [&] { owned->MIO().SaveToFile(folder.filePath("saved.tif")); }},
        {"process",
         [&] {
             owned->SetSelectedImage(1);
             owned->Proc().Blur(2);
         }},
        {"sort", [&] { owned->Sort(pxsbFilename, false); }},
        {"add and delete",
         [&] {
             owned->AppendImage(TPXBitmap(9, 9, clRed));
             if (owned)
                 owned->DeleteImage(1);
         }},
        {"zoom", [&] { owned->SetZoom(150); }},
        {"click on a scroll bar",
         [&] {
             // Returns after the first visible bar, because the action may destroy the grid and,
             // with it, the remaining bars in the list.
             for (QScrollBar* bar : owned->findChildren<QScrollBar*>(Qt::FindDirectChildrenOnly))
                 if (bar->isVisible())
                     return bar->triggerAction(QAbstractSlider::SliderSingleStepAdd);
         }},
        {"paint",
         [&] {
             owned->Update();
             owned->Repaint();
         }},
    };
    // Only the presence of the variable counts, so a value of 0 also selects all combinations.
    const bool wantsAll = qEnvironmentVariableIsSet("PIXOLAN_ALL_HANDLERS");
    int met = 0, turn = 0;
    bool isDone = false; // the last grid uses this until the end of the test
    for (const auto& [event, hear] : events)
        for (const auto& [operation, run] : operations)
            for (const auto& [name, deed] : deeds) {
                // There are 7 * 12 * 7 = 588 combinations, of which 117 are normally run. As 5 and
                // 7 share no factor, the deeds take turns: turn 5 selects, turn 10 deletes the
                // first, turn 15 destroys.
                if (++turn % 5 != 0 && !wantsAll)
                    continue;
                SCOPED_TRACE(std::string(event) + " in " + operation + ": " + name);
                Begin();
                // Qt still uses a widget after asking it to paint, so such a handler can't destroy it.
                mayDestroy = std::string(event) != "OnGetText";
                // Reset only after Begin, so that handlers left from the previous combination stay
                // idle while the grids are exchanged.
                isDone = false;
                // The flag is set before the deed runs, so events fired by the deed itself don't
                // start it again.
                hear(*owned, [&, &deed = deed] {
                    if (!std::exchange(isDone, true))
                        deed();
                });
                try {
                    run();
                    QCoreApplication::processEvents();
                } catch (const EControlDestroyed&) {
                } catch (const std::exception&) {
                }
                // Counts the combinations whose event really fired, so it must come before the
                // flag is forced to true, which silences the handler for the checks below.
                met += isDone;
                isDone = true;
                if (!owned)
                    continue;
                // A remaining grid must still work.
                owned->Clear();
                owned->AppendImage(TPXBitmap(9, 9, clRed));
                EXPECT_EQ(owned->ImageWidth(0), 9);
                owned->Repaint();
            }
    // Without this, the test would also pass if the handlers were never called.
    EXPECT_GT(met, 20);
    // Handles events still queued while the variables used by the last handlers exist.
    QCoreApplication::processEvents();
}
