// Tests tools, and the order in which they receive events.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "viewer/pixolanview.h"

using namespace pixolan;
using ::testing::ElementsAre;

namespace {

std::vector<std::string> heard;

template <char Name>
class TTool : public TPXUserInteraction {
public:
    TTool(TPixolanView& view, bool takesMouse) : TPXUserInteraction(view), fTakesMouse(takesMouse) {
        SetEnabled(true);
        fCancelOnModeChange = Name == 'a';
    }
    bool MouseDownExclusive(TMouseButton, TShiftState, int, int) override {
        return Note("takes", fTakesMouse);
    }
    void MouseDown(TMouseButton, TShiftState, int, int) override { Note("down", false); }
    bool Enact() override { return Note("enacts", Name == 'b'); }
    void Cancel() override { Note("cancels", false); }
    void Reset() override { Note("resets", false); }

private:
    bool Note(const char* what, bool result) {
        heard.push_back(std::string(1, Name) + " " + what);
        return result;
    }
    bool fTakesMouse;
};

}

TEST(Tools, AreAskedInOrderUntilOneTakesTheEvent) {
    heard.clear();
    TPixolanView view;
    TPXUserInteractionList& tools = view.InteractionList();
    TPXUserInteraction& a = tools.Add(std::make_unique<TTool<'a'>>(view, true));
    tools.Add(std::make_unique<TTool<'b'>>(view, true));
    const auto take = [] { return std::exchange(heard, {}); };

    EXPECT_TRUE(tools.MouseDownExclusive(mbLeft, {}, 1, 1));
    tools.MouseDown(mbLeft, {}, 1, 1);
    EXPECT_THAT(take(), ElementsAre("a takes", "a down", "b down"));
    EXPECT_TRUE(tools.EnactCurrentTool());
    EXPECT_THAT(take(), ElementsAre("a enacts", "b enacts"));

    bool handled = false;
    tools.VirtualKey(VK_RETURN, 0, false, handled);
    EXPECT_FALSE(handled);
    tools.VirtualKey(VK_ESCAPE, 0, true, handled);
    EXPECT_TRUE(handled);
    EXPECT_THAT(take(), ElementsAre("a cancels"));

    view.SetMouseInteractGeneral({miScroll});
    EXPECT_THAT(take(), ElementsAre("a cancels")) << "only tools that want it are cancelled by another mode";
    for (const TPXImageChange change : {pxicReplaced, pxicPixels, pxicUndone}) {
        view.UpdateChanged(change);
        EXPECT_THAT(take(), ElementsAre("a resets", "b resets")) << int(change);
    }
    a.SetEnabled(false);
    EXPECT_TRUE(tools.MouseDownExclusive(mbLeft, {}, 1, 1));
    EXPECT_THAT(take(), ElementsAre("b takes"));
    EXPECT_EQ(tools.FindInteraction(typeid(TPXUserInteraction)), nullptr) << "base classes don't match";
    EXPECT_EQ(tools.FindInteraction(typeid(TTool<'a'>)), &a);
}

TEST(Cursors, SizesAndAngles) {
    TPixolanView view;
    std::vector<int> shown;
    view.OnSetCursor = [&](TPixolanView&, TCursor& cursor) { shown.push_back(cursor); };
    for (double angle : {350., 10., -45., 45., 90., 180., 250., 700.})
        view.SetTempCursor_Sizing(angle);
    EXPECT_THAT(shown, ElementsAre(1787, 1787, 1786, 1788, 1789, 1787, 1789, 1787));
    view.SetZoneCursorSize(20030);
    EXPECT_EQ(view.ZoneCursorSize(), 20030);
    view.SetZoneCursorSize(40);
    EXPECT_EQ(view.ZoneCursorSize(), 40);
}
