// Lets the user pick a colour of a palette.
#pragma once

#include <span>

#include <QDialog>

#include "foundation/pxxDefs.h"
#include "platform/desktop/dialogs.h"

namespace pixolan {

class TPixolanPaletteDialog : public QDialog {
public:
    explicit TPixolanPaletteDialog(QWidget* owner = nullptr);

    // The palette is not copied, and must remain valid until `Execute` has returned.
    void SetPalette(std::span<const TRGB> palette) { fPalette = palette; }
    int NumCol() const { return int(fPalette.size()); }
    // Sets a position on the screen. The dialog stays centred if it would extend beyond the right or bottom
    // edge.
    void SetCustomPos(TPoint position);
    // Returns false if the user cancels. Raises EPXException if there is no palette.
    bool Execute();
    // clNone until a colour is chosen.
    TColor SelCol() const { return fSelCol; }

protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    std::span<const TRGB> fPalette;
    TColor fSelCol = clNone;
    int fMouseCol = -1; // the entry that was last under the mouse
};

// `color` changes only when the user chooses one.
bool ExecutePaletteDialog(TColor& color, std::span<const TRGB> palette, const TDialogPlace& place = {});

}
