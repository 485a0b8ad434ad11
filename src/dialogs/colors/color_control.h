// The base of the small controls for colours and tones.
#pragma once

#include <QEvent>

#include "foundation/pxxDefs.h"
#include "foundation/pxxThemes.h"
#include "platform/controls/control.h"

namespace pixolan {

class TPXColorControl : public TCustomControl {
public:
    QSize sizeHint() const override { return fUsualSize; }

protected:
    TPXColorControl(QWidget* parent, QSize usualSize) : TCustomControl(parent), fUsualSize(usualSize) {
        resize(usualSize);
    }

    // Converts widths set by the owner, which are at 96 dots per inch, to pixels of the screen, in which the
    // control draws.
    int Scaled(int pixels) const { return RoundCoordinate(pixels * devicePixelRatioF()); }
    TColor Themed(TColor color, int role = tcrSystemColor) const {
        return GetThemedColor(palette(), role, color);
    }

    // Draws a frame that inverts what lies below it.
    void DrawMarker(const TRect& rect) {
        TCanvas& canvas = Canvas();
        canvas.Pen() = {};
        canvas.Pen().SetMode(pmNot);
        canvas.Brush().SetStyle(bsClear);
        canvas.Rectangle(rect);
        canvas.Pen().SetMode(pmCopy);
    }

    // Called when the size, the theme or the enabled state has changed.
    virtual void LookChanged() { Invalidate(); }
    void Resized() override { LookChanged(); }
    void changeEvent(QEvent* event) override {
        TCustomControl::changeEvent(event);
        if (event->type() == QEvent::EnabledChange || event->type() == QEvent::PaletteChange)
            LookChanged();
    }

private:
    QSize fUsualSize;
};

}
