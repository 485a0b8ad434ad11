/*
 * Places, paints and handles buttons that float over the picture. Layout yields one set of
 * measurements per call, which hit testing, hints and painting share, so a change there moves all
 * three. A press goes through FindButtonAt, which drops buttons that ButtonState reports as hidden
 * or disabled, to DoButtonClick, where handlers come before the built-in seeking or zooming.
 * Paging keys reach DoButtonClick directly. Mouse moves keep the hovered button, which decides
 * about the hint and, with OnlyOnHover, about which side is painted.
 */
#include "viewer/tools/overlay_buttons.h"

#include <algorithm>

#include "bitmap/pxgdiplus.h"
#include "bitmap/shapes/shapes.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxsettings.h"
#include "foundation/pxwords.h"
#include "io/pixolanio.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/tool_support.h"

namespace pixolan {

namespace {

// The button's value is added to this, so that the hint of each button has an operation number of
// its own.
constexpr int FirstHintOperation = 900;

}

// Places

TPXButtonInteraction::TLayout TPXButtonInteraction::Layout() const {
    const double scale = PXGlobalSettings().AutoScale() == pxdsEnabled ? GetControlDPIScale(&fParent) : 1;
    // At least 1, as the next step divides by it.
    const int size = std::max(Size, 1);
    // The share of the variable half of the offset that fits. It is full once the smaller side of
    // the view is 20 times the size: with size 25, a side of 500 gives 1 and a side of 250 gives
    // 0.5.
    const double room = std::min(1.0, std::min(fParent.Width(), fParent.Height()) * 5.0 / size / 100);
    // One half is fixed and the other shrinks. An offset of 40 becomes 30 when the room is 0.5.
    // Subtracting the half, instead of halving twice, keeps odd offsets whole.
    const int offset = Offset / 2 + RoundCoordinate(room * (Offset - Offset / 2));
    const TPixolanView::TEdges edges = fParent.CalcEdges(false, false);
    return {RoundCoordinate(scale * size),
            RoundCoordinate(scale * offset),
            {edges.Left, edges.Top, fParent.Width() - edges.Right, fParent.Height() - edges.Bottom}};
}

// Zooming in and zooming out share one corner.
std::optional<TPXVButton> TPXButtonInteraction::ShownZoomToggle() {
    if (!Buttons.Has(pxbtZoomIn))
        return Buttons.Has(pxbtZoomOut) ? std::optional(pxbtZoomOut) : std::nullopt;
    if (!Buttons.Has(pxbtZoomOut))
        return pxbtZoomIn;
    const double zoom = fParent.Zoom(), ideal = fParent.GetIdealZoom();
    // Away from the ideal zoom the button leads towards it, and at the ideal zoom it leads towards
    // 100 %. With an ideal of 40, a zoom of 25 or 40 offers zooming in, and 100 offers zooming
    // out. Rounding lets a zoom that differs by a fraction count as ideal.
    return zoom < (RoundCoordinate(zoom) == RoundCoordinate(ideal) ? 100 : ideal) ? pxbtZoomIn : pxbtZoomOut;
}

TPXVButton TPXButtonInteraction::LeftButton() const {
    return fParent.isRightToLeft() ? pxbtNext : pxbtPrevious;
}

TPXVButton TPXButtonInteraction::RightButton() const {
    return fParent.isRightToLeft() ? pxbtPrevious : pxbtNext;
}

// Looks only at places, not at whether the button is enabled. A disabled button therefore still
// covers what lies behind it: a point in its corner doesn't fall through to the page button.
std::optional<TPXVButton> TPXButtonInteraction::ButtonAt(TPoint point) {
    const auto [size, offset, inner] = Layout();
    // The sensitive strip goes half a button beyond the drawn one: 40 + 25 + 12 = 77 pixels with
    // the default values at a scale of 1.
    const int reach = offset + size + size / 2;
    const int band = (inner.Height() - 2 * size) / 2 + inner.Top;
    const bool atMiddle = MaxHeightButtons || (point.Y > band && point.Y < band + 2 * size);
    if (Buttons.Has(LeftButton()) && point.X < inner.Left + reach && atMiddle)
        return LeftButton();
    if (point.X <= inner.Right - (fParent.Width() - fParent.ClientWidth()) - reach)
        return {};
    // The corners are tested before the page button, which would otherwise take the whole right
    // strip when MaxHeightButtons is set.
    if (Buttons.Has(pxbtMultiZoom) && point.Y < inner.Top + reach)
        return pxbtMultiZoom;
    if (const auto toggle = ShownZoomToggle();
        toggle && point.Y > inner.Bottom - (fParent.Height() - fParent.ClientHeight()) - reach)
        return toggle;
    return Buttons.Has(RightButton()) && atMiddle ? std::optional(RightButton()) : std::nullopt;
}

std::optional<TPXVButton> TPXButtonInteraction::FindButtonAt(int x, int y) {
    const std::optional<TPXVButton> button = ButtonAt({x, y});
    return button && ButtonState(*button) == TButtonState::Enabled ? button : std::nullopt;
}

// On the first and the last page of a document one of the buttons would do nothing. It is hidden there, as
// the grey of a disabled button would stand out on white paper.
static bool LeadsToPage(TPixolanView& view, TPXVButton button) {
    // Zoom buttons pass both tests. Of three pages, the last has index 2, so next is refused
    // there; a single page refuses both directions.
    const TIOParams& pages = view.IO().Params();
    return (button != pxbtPrevious || pages.ImageIndex() > 0) &&
           (button != pxbtNext || pages.ImageIndex() < pages.ImageCount() - 1);
}

TButtonState TPXButtonInteraction::ButtonState(TPXVButton button) {
    // The handlers start from this default and run in turn, so the second sees and may overrule
    // what the first has set. They run at every hit test and every paint of a button, hence also
    // while the mouse moves.
    bool enabled = !fParent.IsPdfViewerEnabled() || LeadsToPage(fParent, button), visible = enabled;
    fParent.Fire(fParent.OnButtonState, fParent, button, visible, enabled);
    fParent.Fire(OnButtonStateEx, fParent, button, visible, enabled);
    return !visible ? TButtonState::Hidden : enabled ? TButtonState::Enabled : TButtonState::Disabled;
}

// Clicks

void TPXButtonInteraction::DoButtonClick(TPXVButton button, TMouseButton mouseButton, TShiftState shift) {
    if (fParent.IsSpaceBarScrolling())
        return;
    const auto handles = [&](const TPXVButtonClickEvent& handler) {
        // An assigned handler counts as having handled the click unless it sets this to false.
        // Without a handler it stays false and the built-in action follows.
        bool handled = bool(handler);
        fParent.Fire(handler, fParent, button, mouseButton, shift, handled);
        return handled;
    };
    if (handles(fParent.OnButtonClick) || (!fParent.IsPdfViewerEnabled() && handles(OnButtonClickEx)))
        return;
    // Only the multi-zoom button has a built-in action for other mouse buttons.
    if (mouseButton != mbLeft && button != pxbtMultiZoom)
        return;
    switch (button) {
    case pxbtPrevious:
        fParent.IO().Seek(shift.Has(ssShift) ? pxioSeekFirst : pxioSeekPrior);
        break;
    case pxbtNext:
        fParent.IO().Seek(shift.Has(ssShift) ? pxioSeekLast : pxioSeekNext);
        break;
    case pxbtMultiZoom:
        // Ctrl toggles with any mouse button: a zoom other than 100 becomes 100, and 100 becomes
        // the ideal zoom.
        if (shift.Has(ssCtrl))
            fParent.SetZoom(fParent.Zoom() != 100 ? 100 : fParent.GetIdealZoom());
        else if (mouseButton == mbLeft)
            fParent.ZoomIn();
        else if (mouseButton == mbRight)
            fParent.ZoomOut();
        break;
    case pxbtZoomIn:
        fParent.ZoomIn(true);
        break;
    case pxbtZoomOut:
        fParent.ZoomOut(true);
        break;
    }
}

bool TPXButtonInteraction::MouseDownExclusive(TMouseButton mouseButton, TShiftState shift, int x, int y) {
    const std::optional<TPXVButton> button =
        fParent.IsSpaceBarScrolling() ? std::nullopt : FindButtonAt(x, y);
    // Stored before the click is carried out, so that its handlers can already ask ButtonClicked.
    // A miss clears it.
    fButtonClicked = button.has_value();
    if (!button)
        return false;
    fParent.SetInteractionHint({}, {});
    DoButtonClick(*button, mouseButton, shift);
    return true;
}

bool TPXButtonInteraction::MouseUpExclusive(TMouseButton, TShiftState, int, int) {
    // Claims the release only if its press has hit a button, and forgets the press.
    return std::exchange(fButtonClicked, false);
}

void TPXButtonInteraction::VirtualKey(uint32_t key, uint32_t, bool keyDown, bool& handled) {
    const bool toTheEnd = key == VK_HOME || key == VK_END;
    if (!keyDown || !fParent.KeyInteract().Has(vkiScrollView) ||
        !(toTheEnd || key == VK_PRIOR || key == VK_NEXT))
        return;
    if (fParent.AttachedPdfViewer() && fParent.KeyInteract().Has(vkiPdfViewer))
        return; // a document scrolls to the end of a page before it turns that
    // The key is taken even if its button isn't among Buttons; then nothing else happens. Home and
    // End are passed on as a click with Shift, which seeks the first or last page.
    handled = true;
    const TPXVButton button = key == VK_PRIOR || key == VK_HOME ? pxbtPrevious : pxbtNext;
    if (Buttons.Has(button))
        Outlive(fParent,
                [&] { DoButtonClick(button, mbLeft, toTheEnd ? TShiftState{ssShift} : TShiftState{}); });
}

bool TPXButtonInteraction::PopupMenuExclusive(TPoint mousePos) {
    // The right mouse button zooms out here, so the place is claimed.
    return FindButtonAt(mousePos.X, mousePos.Y) == pxbtMultiZoom;
}

// Hovering

bool TPXButtonInteraction::MouseMoveExclusive(TShiftState, int x, int y, bool captured) {
    if (captured || fParent.IsSpaceBarScrolling() || fParent.IsEditingSelection())
        return false;
    const std::optional<TPXVButton> button = FindButtonAt(x, y);
    if (button) {
        SetTempCursor(crDefault);
        // A press removes the hint, so the next move over the same button has to show it again.
        if (button != fHoverButton || fParent.InteractionHint().isEmpty())
            ShowHint(*button);
        fHoverButton = button;
    } else if (fHoverButton) {
        // Cursors and hints that aren't the buttons' own are left alone.
        RestoreCursor();
        MouseLeave();
    }
    return false;
}

void TPXButtonInteraction::ShowHint(TPXVButton button) {
    const auto [size, offset, inner] = Layout();
    // Starts with the place for the right page button, centred above it. The branches below change
    // what differs; the zoom toggle keeps X and only moves down.
    TPixolanView::THintPlace place{.X = inner.Right - offset - size / 2,
                                   .Y = (inner.Height() - 2 * size) / 2 + inner.Top - 50,
                                   .Alignment = pxhCenter};
    if (button == LeftButton())
        place.X = inner.Left + offset + size / 2;
    else if (button == pxbtMultiZoom)
        place = {.X = inner.Right - offset / 2, .Y = inner.Top + 25, .Alignment = pxhRight};
    else if (button != RightButton())
        place.Y = inner.Bottom - offset - 2 * size - 25;
    // Indexed by the button's value, so the order must follow that of TPXVButton.
    static constexpr TMsgLanguageWords Words[] = {
        PXMsg_Previous, PXMsg_Next, PXMsg_LeftClickToZoomInRightClickToZoomOutCtrlClickToToggleAutoFit,
        PXMsg_ZoomIn, PXMsg_ZoomOut};
    place.MinText = LookupMsgWord(Words[button]);
    fParent.SetInteractionHintEx(FirstHintOperation + button, place.MinText, place);
    Refresh();
}

void TPXButtonInteraction::MouseLeave() {
    // The hovered button is forgotten in any case. With OnlyOnHover the view is refreshed even if
    // no button was hovered.
    if (!std::exchange(fHoverButton, std::nullopt) && !OnlyOnHover)
        return;
    fParent.SetInteractionHint({}, {});
    Refresh();
}

// Drawing

void TPXButtonInteraction::PaintRect(const TRect&) {
    const TLayout layout = Layout();
    // Paints nothing where the buttons would crowd each other: with size 25 and offset 40, below a
    // width of 170 or a height of 50.
    if (fParent.ClientWidth() < 2 * layout.Size + 3 * layout.Offset ||
        fParent.ClientHeight() < 2 * layout.Size || fParent.IsSpaceBarScrolling())
        return;
    TPXCanvas canvas(fParent.Canvas());
    for (const auto button : {std::optional(pxbtMultiZoom), ShownZoomToggle(), {pxbtPrevious}, {pxbtNext}}) {
        // Hovering reveals a whole side: over the multi-zoom button, the zoom toggle and the right
        // page button appear too.
        const bool onHoveredSide = fHoverButton && (fHoverButton == LeftButton()) == (button == LeftButton());
        if (button && Buttons.Has(*button) && (!OnlyOnHover || onHoveredSide))
            PaintButton(canvas, *button, layout);
    }
}

void TPXButtonInteraction::PaintButton(TPXCanvas& canvas, TPXVButton button, const TLayout& layout) {
    const TButtonState state = ButtonState(button);
    if (state == TButtonState::Hidden)
        return;
    const auto colored = [&](TColor color) {
        // A part without colour stays so when the button is disabled, instead of turning grey.
        return state == TButtonState::Disabled && color != clNone ? TColor(cl3DDkShadow) : color;
    };
    const auto draw = [&](TPXShape shape, int x, int y, int width, int height) {
        canvas.AdvancedDrawShape(x, y, width, height,
                                 {.Shape = shape,
                                  .Border = {.Color = colored(BorderColor),
                                             .Width = BorderWidth,
                                             .Opacity = BorderTransparency / 255.0},
                                  .Fill = {.Color = colored(FillColor), .Opacity = FillTransparency / 255.0}},
                                 false);
    };
    const auto& [size, offset, inner] = layout;
    // Size 25 gives a height of 40 and arrows of 19.
    const int tall = RoundCoordinate(size / 0.625), arrow = RoundCoordinate(size * 0.75);
    const int right = inner.Right - offset, bottom = inner.Bottom - offset;
    const int middle = (inner.Height() - tall) / 2 + inner.Top;
    switch (button) {
    case pxbtPrevious:
    case pxbtNext:
        button == LeftButton() ? draw(pxsChevronLeft, inner.Left + offset, middle, size, tall)
                               : draw(pxsChevronRight, right - size, middle, size, tall);
        break;
    case pxbtMultiZoom:
        draw(pxsZoomIn, right - size, inner.Top + offset,
             RoundCoordinate(tall * GetShapeAspectRatio(pxsZoomIn)), tall);
        break;
    case pxbtZoomIn:
        // The two arrows lie on the diagonal of a square with side `tall` and point away from each
        // other. For zooming out they swap places and so point at each other.
        draw(pxsSimpleArrowNE, right + arrow - tall - 1, bottom - tall + 1, arrow, arrow);
        draw(pxsSimpleArrowSW, right - tall + 1, bottom + arrow - tall - 1, arrow, arrow);
        break;
    case pxbtZoomOut:
        draw(pxsSimpleArrowSW, right + arrow - tall, bottom - tall, arrow, arrow);
        draw(pxsSimpleArrowNE, right - tall, bottom + arrow - tall, arrow, arrow);
        break;
    }
}

}
