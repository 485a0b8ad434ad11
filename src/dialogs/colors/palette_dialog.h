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

    // Borrowed until `Execute` has returned.
    void SetPalette(std::span<const TRGB> palette) { fPalette = palette; }
    int NumCol() const { return int(fPalette.size()); }
    // On the screen. The dialog stays in the middle when it would pass the screen's right or bottom.
    void SetCustomPos(TPoint position);
    // False when the user cancels. Without a palette it raises EPXException.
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
    int fMouseCol = -1; // the entry that was under the mouse last
};

// `color` changes only when the user chooses one.
bool ExecutePaletteDialog(TColor& color, std::span<const TRGB> palette, const TDialogPlace& place = {});

}
