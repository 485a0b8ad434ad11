// A view with a picture in which every pixel differs from its neighbours, and which records the notices of
// its tools.
#pragma once

#include <algorithm>

#include "processing/pixolanproc.h"
#include "support/view_driver.h"

namespace pixolan {

// Builds on the driven view by giving it a patterned picture and undo in memory, and by collecting
// the events of its tools, so that a test can act with the hand and then compare hashes or ask
// whether an event came.
class TDrivenTool : public TDrivenView {
protected:
    std::vector<TPXUserInteractionEvent> events;

    TDrivenTool() {
        view.Assign(*Pattern(400, 300));
        view.Proc().SetUndoLocation(pxMemory);
        view.Proc().SetUndoLimit(10);
        view.OnUserInteraction = [this](TPixolanView&, TPXUserInteractionEvent event, int) {
            events.push_back(event);
        };
        view.Repaint();
    }

    static std::unique_ptr<TPXBitmap> Pattern(int width, int height) {
        auto picture = std::make_unique<TPXBitmap>(width, height, px24RGB);
        // The values wrap at 256, but x and y each have a component of their own, so a step of one
        // pixel always changes the colour.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                picture->Row<TRGB>(y)[x] = {uint8_t(x * 7 + y * 13), uint8_t(y), uint8_t(x)};
        return picture;
    }
    TPXBitmap& Picture() { return *view.PXBitmap(); }
    QByteArray Hash() { return Picture().GetHash(QCryptographicHash::Md5, 0, true); }
    bool Heard(TPXUserInteractionEvent event) const { return std::ranges::count(events, event) > 0; }
};

}
