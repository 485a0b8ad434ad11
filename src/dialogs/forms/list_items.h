// Items of lists that show a sample beside their text, and the lists that draw them.
//
// Each routine first fills the item with the canvas's brush, and writes in the canvas's font.
#pragma once

#include <functional>

#include <QComboBox>

#include "dialogs/forms/captions.h"
#include "platform/events.h"
#include "platform/graphics/canvas.h"
#include "processing/convert/button_images.h"

class QAbstractItemView;

namespace pixolan {

void DrawShapeComboItem(TCanvas& canvas, const TRect& rect, bool enabled, bool showText, TColor color,
                        TPXShape shape);
void DrawGradientComboItem(TCanvas& canvas, const TRect& rect, bool enabled, const QString& text,
                           TColor toColor, TColor fromColor, TPXGDIPlusGradient direction);
// `atStart` puts the shape at the right end of the sample line.
void DrawLineEndComboItem(TCanvas& canvas, const TRect& rect, bool enabled, bool atStart, bool showText,
                          TColor brushColor, TColor penColor, TPXLineEndShape endShape);
// If there are no `images`, or the index is out of range, only the text is drawn.
void DrawImageListComboItem(TCanvas& canvas, const TRect& rect, bool enabled, int imageIndex,
                            const TPXImageList* images, const QString& text);

// Names in the order of the enumerations.
std::vector<TPXWording> GradientNames();
std::vector<TPXWording> LineEndNames();
std::vector<TPXWording> ShapeNames();

// The canvas uses the list's own units, not the pixels of the screen.
using TPXDrawItemEvent = std::function<void(TCanvas& canvas, const TRect& rect, int index, bool enabled)>;

// Lets `draw` paint the items. A width of 0 stands for the width of the list.
void SetOwnerDraw(QAbstractItemView& list, TSize itemSize, TPXDrawItemEvent draw);

// A drop-down list whose owner paints the items, including the selected one while the list is closed.
class TPXOwnerDrawComboBox : public QComboBox, public TEventSource {
public:
    explicit TPXOwnerDrawComboBox(int itemHeight = 22, QWidget* parent = nullptr);

    int ItemHeight() const { return fItemHeight; }
    void SetItemHeight(int height);

    TPXDrawItemEvent OnDrawItem;

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    int fItemHeight = 0;
};

// Makes the items of an owner-drawn list high enough for its font. With a count above 0 they become "1",
// "2"...
void InitComboBoxItems(QComboBox& box, int count);
// Appends empty items.
void EnsureComboBoxItemCount(QComboBox& box, int count);

}
