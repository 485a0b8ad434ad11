// The effect editor's tabs for effects with a position or a size: lens, light, crop and resize.
#include <QFormLayout>
#include <QLabel>

#include "dialogs/effects/effect_page.h"
#include "dialogs/forms/number_field.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/geometry/rectangles.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// A white line within a black one is visible on any picture.
void DrawOutline(TCanvas& canvas, TRect rect, bool round) {
    canvas.Pen() = {};
    // Without a fill, the picture stays visible inside the outline.
    canvas.Brush().SetStyle(bsClear);
    for (const TColor color : {clBlack, clWhite}) {
        canvas.Pen().SetColor(color);
        round ? canvas.Ellipse(rect) : canvas.Rectangle(rect);
        // The white line goes one pixel inside the black one: after (10, 10, 50, 50) comes (11,
        // 11, 49, 49).
        rect = {rect.Left + 1, rect.Top + 1, rect.Right - 1, rect.Bottom - 1};
    }
}

// An ellipse that follows the mouse. The row's first four parameters are its middle and its size in percent.
class TSpotPage : public TEffectPage {
public:
    using TEffectPage::TEffectPage;

    bool TakesMouse() const override { return true; }
    // A press also ends up here through the base class, so a click alone moves the middle. In a
    // picture 640 pixels wide, x = 160 becomes 25 percent. Points outside the picture are held at
    // its border.
    void Drag(TPoint to) override {
        Edit([&](TPXImageEffect& effect) {
            Row.Parameters[0].Set(effect, std::clamp(100.0 * to.X / Source().Width(), 0.0, 100.0));
            Row.Parameters[1].Set(effect, std::clamp(100.0 * to.Y / Source().Height(), 0.0, 100.0));
        });
    }
    void DrawMarks(TCanvas& canvas) override {
        // Axis 0 pairs parameters 0 and 2, axis 1 pairs 1 and 3. With the middle at 25 percent, a
        // size of 20 percent and a width of 640, the edges are at 15 and 35 percent, or pixels 96
        // and 224.
        const auto edge = [&](size_t axis, double side) {
            const double percent =
                Row.Parameters[axis].Get(Effect()) + side * Row.Parameters[axis + 2].Get(Effect());
            return RoundCoordinate(percent / 100 * (axis == 0 ? Source().Width() : Source().Height()));
        };
        DrawOutline(
            canvas,
            fOwner.SourceView().RectBmp2Scr({edge(0, -0.5), edge(1, -0.5), edge(0, 0.5), edge(1, 0.5)}),
            true);
    }
};

// A drag moves the edges near its start, or the whole frame if it starts inside. Any other drag draws a new
// frame.
class TCropPage : public TEffectPage {
public:
    using TEffectPage::TEffectPage;

    bool TakesMouse() const override { return true; }

    // Decides which edges the coming drag moves and leaves the effect alone, so a click changes
    // nothing.
    void Press(TPoint at) override {
        fFrom = at;
        fFrame = CroppedRect(Effect(), SourceSize());
        // Five screen pixels, converted to pixels of the source: at a zoom of 50 percent and a
        // device ratio of 1 that makes 10.
        const int reach = RoundCoordinate(5 * devicePixelRatioF() * 100 / fOwner.SourceView().Zoom());
        const auto near = [reach](int a, int b) { return std::abs(a - b) <= reach; };
        // The frame is widened by the reach, so a press slightly outside an edge still takes hold
        // of it.
        const bool inside = Inflated(fFrame, reach).Contains(at);
        // In a frame so narrow that both sides are near, left and top win, so opposite edges don't
        // move together and a corner moves two adjacent ones.
        const bool left = inside && near(at.X, fFrame.Left), top = inside && near(at.Y, fFrame.Top);
        fMoves = {left, top, inside && !left && near(at.X, fFrame.Right),
                  inside && !top && near(at.Y, fFrame.Bottom)};
        if (fMoves != TEdges{})
            return;
        // A frame as large as the picture has no room to move, so a drag inside it draws a new one
        // instead.
        if (inside && TSize{fFrame.Width(), fFrame.Height()} != SourceSize()) {
            fMoves = AllEdges;
        } else {
            // The new frame starts empty at the pointer, and its right and bottom edges follow the
            // mouse.
            fFrame = {at.X, at.Y, at.X, at.Y};
            fMoves = {false, false, true, true};
        }
    }

    void Drag(TPoint to) override {
        const TSize size = SourceSize();
        // Measured from the press and applied to the frame of that moment, so that limits met on
        // the way don't add up.
        int dx = to.X - fFrom.X, dy = to.Y - fFrom.Y;
        // The shift is limited before it reaches the edges, which preserves the size of the frame.
        // With Left = 100, Right = 300 and a width of 640, dx stays between -100 and 340.
        if (fMoves == AllEdges) {
            dx = ClampInt(dx, -fFrame.Left, size.Width - fFrame.Right);
            dy = ClampInt(dy, -fFrame.Top, size.Height - fFrame.Bottom);
        }
        // A false entry counts as 0 and leaves its edge in place.
        const int x1 = ClampInt(fFrame.Left + fMoves[0] * dx, 0, size.Width);
        const int y1 = ClampInt(fFrame.Top + fMoves[1] * dy, 0, size.Height);
        const int x2 = ClampInt(fFrame.Right + fMoves[2] * dx, 0, size.Width);
        const int y2 = ClampInt(fFrame.Bottom + fMoves[3] * dy, 0, size.Height);
        // An empty frame is not passed on; the effect retains the last one that had an area.
        if (x1 == x2 || y1 == y2)
            return;
        Edit([&](TPXImageEffect& effect) {
            // An edge may be dragged past the opposite one. If the left edge goes from 100 to 350
            // while the right one is at 300, the frame runs from 300 to 350.
            effect.Crop_Left = std::min(x1, x2);
            effect.Crop_Top = std::min(y1, y2);
            // The effect stores the width cut off at the right, not a position: with a width of
            // 640 and an edge at 350 it is 290.
            effect.Crop_Right = size.Width - std::max(x1, x2);
            effect.Crop_Bottom = size.Height - std::max(y1, y2);
        });
    }

    void DrawMarks(TCanvas& canvas) override {
        DrawOutline(canvas, fOwner.SourceView().RectBmp2Scr(CroppedRect(Effect(), SourceSize())), false);
    }

private:
    using TEdges = std::array<bool, 4>; // left, top, right, bottom
    // Marks a drag of the whole frame.
    static constexpr TEdges AllEdges{true, true, true, true};

    TPoint fFrom;
    TRect fFrame; // when the mouse was pressed
    TEdges fMoves{};
};

// Shows the new size as width, height and scale. The effect stores just a width and a height,
// either of which may be -1 to follow the other; ResizedSize turns the pair into the lengths that
// Fill displays.
class TResizePage : public TEffectPage {
public:
    TResizePage(IEffectPageOwner& owner, const TEffectRow& row) : TEffectPage(owner, row) {
        constexpr int LongestSide = 99999;
        QSpinBox *width = NewSpinBox(1, LongestSide), *height = NewSpinBox(1, LongestSide);
        auto* percent = new TPXNumberField;
        percent->setRange(0.01, 10000);
        percent->setSingleStep(5);
        auto* fields = new QFormLayout;
        fields->addRow(owner.Captions().NewLabel({PXMsg_Width, ":"}), width);
        fields->addRow(owner.Captions().NewLabel({PXMsg_Height, ":"}), height);
        fields->addRow(owner.Captions().NewLabel({PXMsg_Scale, " (%):"}), percent);
        fColumns->insertLayout(0, fields, 2);

        // Returns the length of the side that the user hasn't typed: -1 if it follows the other side, else
        // the displayed value.
        const auto other = [this](const QSpinBox* side) {
            // With the aspect ratio kept, typing a width of 800 stores (800, -1). Without it, the
            // displayed height is stored along with the 800.
            return Effect().Resize_MaintainAspectRatio ? -1 : side->value();
        };
        // Enter reports a value once more, even if the field has only followed the other side.
        connect(width, &QSpinBox::valueChanged, this, [=, this](int value) {
            // A value that the effect yields already is no change. Storing it would turn the side
            // that follows into the one that leads.
            if (value != ResizedSize(Effect(), SourceSize()).Width)
                SetSize({value, other(height)});
        });
        connect(height, &QSpinBox::valueChanged, this, [=, this](int value) {
            if (value != ResizedSize(Effect(), SourceSize()).Height)
                SetSize({other(width), value});
        });
        connect(percent, &QDoubleSpinBox::valueChanged, this, [=, this](double value) {
            // The height follows the width here, whatever the aspect ratio setting. For a source
            // 1000 pixels wide, 12.5 percent stores (125, -1).
            if (value != fShownScale)
                SetSize({ClampInt(RoundCoordinate(Source().Width() * value / 100), 1, LongestSide), -1});
        });
        OnFill([=, this] {
            const TSize size = ResizedSize(Effect(), SourceSize());
            if (width->value() != size.Width)
                width->setValue(size.Width);
            if (height->value() != size.Height)
                height->setValue(size.Height);
            // The scale is left alone as long as it leads to the current width. At a width of
            // 1000, a typed 33.33 gives 333 pixels; computing it back would replace the text with
            // 33.3.
            if (std::max(RoundCoordinate(Source().Width() * percent->value() / 100), 1) != size.Width)
                percent->setValue(100.0 * size.Width / Source().Width());
            // Read back from the field, which rounds to its decimals, so that the handler compares
            // equal numbers.
            fShownScale = percent->value();
        });
    }

private:
    void SetSize(TSize size) {
        Edit([=](TPXImageEffect& effect) {
            effect.Resize_Width = size.Width;
            effect.Resize_Height = size.Height;
        });
    }

    // The scale as Fill last left it, by which the handler tells a typed value from a repeated
    // one.
    double fShownScale = 0; // in percent
};

}

TEffectPage* NewGeometryPage(IEffectPageOwner& owner, const TEffectRow& row) {
    switch (row.Operation) {
    // TSpotPage needs rows whose first four parameters are the middle and the size.
    case peBumpMap:
    case peLens:
        return new TSpotPage(owner, row);
    case peCrop:
        return new TCropPage(owner, row);
    case peResize:
        return new TResizePage(owner, row);
    default:
        return nullptr;
    }
}

}
