// Tests the buttons that float over the picture.
#include "viewer/tools/overlay_buttons.h"

#include "support/view_driver.h"

using namespace pixolan;

using OverlayButtons = TDrivenView;

TEST_F(OverlayButtons, ZoomAndStepUnlessTheOwnerDisablesThem) {
    view.Assign(TPXBitmap(800, 600, clWhite));
    view.SetShowButtons({pxbtPrevious, pxbtNext, pxbtMultiZoom, pxbtZoomIn, pxbtZoomOut});
    view.SetMouseInteractGeneral({miSelect});
    std::vector<std::pair<TPXVButton, bool>> steps;
    // Only the previous and next buttons, which come first in the enumeration, are marked as
    // handled. The zoom buttons stay unhandled, so the view zooms by itself.
    view.ButtonParams().OnButtonClickEx = [&](TPixolanView&, TPXVButton button, TMouseButton,
                                              TShiftState shift, bool& handled) {
        handled = button <= pxbtNext;
        if (handled)
            steps.emplace_back(button, shift.Has(ssShift));
    };
    Move({350, 250});
    EXPECT_EQ(view.InteractionHint(), "Zoom Out");
    Click({350, 250});
    EXPECT_NEAR(view.Zoom(), 50, 0.5);
    Click({350, 250});
    EXPECT_EQ(view.Zoom(), 100);
    Click({350, 50}, Qt::RightButton);
    EXPECT_LT(view.Zoom(), 100);

    // Three ways lead to the same handler: a click, a key and a call. The End key arrives as the
    // next button with Shift, which tells a jump to the end from a single step.
    Click({40, 20});
    Key(Qt::Key_End);
    view.Seek(pxioSeekNext, false);
    EXPECT_EQ(steps, (decltype(steps){{pxbtPrevious, false}, {pxbtNext, true}, {pxbtNext, false}}));

    view.setLayoutDirection(Qt::RightToLeft); // pages follow each other as words do
    steps.clear();
    Click({40, 20});
    Click({350, 150});
    EXPECT_EQ(steps, (decltype(steps){{pxbtNext, false}, {pxbtPrevious, false}}));
    view.setLayoutDirection(Qt::LeftToRight);

    // A disabled button lets the press through: a drag that starts where the previous button was
    // clicked selects a part of the picture, as miSelect is set.
    view.OnButtonState = [](TPixolanView&, TPXVButton button, bool&, bool& enabled) {
        enabled = button != pxbtPrevious;
    };
    EXPECT_FALSE(view.CanSeek(pxioSeekPrior, false));
    Drag({{40, 20}, {200, 150}});
    EXPECT_TRUE(view.Selected()) << "the press has reached the view";

    view.ButtonParams().Size = 0;
    view.Invalidate();
    view.Repaint();
}
