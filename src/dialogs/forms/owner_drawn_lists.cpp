/*
 * Lets a callback paint the items of lists and combo boxes. The delegate handles the open list and
 * TPXOwnerDrawComboBox::paintEvent the closed box; both go through PaintItem, which gives the
 * callback a canvas on a temporary bitmap and copies the result to the widget. Item height drives
 * the layout: SetItemHeight installs a new delegate, and the size hints are derived from the same
 * number.
 */
#include <QAbstractItemView>
#include <QStylePainter>
#include <QStyledItemDelegate>

#include "dialogs/forms/list_items.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

namespace {

struct TItemLook {
    QColor Background;
    QColor Text;
    bool Enabled;
};

void PaintItem(QPainter& painter, const QRect& place, const TItemLook& look, const TPXDrawItemEvent& draw,
               int index) {
    if (place.isEmpty() || !draw)
        return;
    const double ratio = painter.device()->devicePixelRatioF();
    // The bitmap has the device's resolution while the callback draws in logical units: at a ratio
    // of 1.5, an item of 100 by 22 gets 150 by 33 pixels.
    TBitmap item(qRound(place.width() * ratio), qRound(place.height() * ratio), pf24bit);
    TCanvas& canvas = item.Canvas();
    canvas.SetTransform(QTransform::fromScale(ratio, ratio));
    // QFontInfo gives a pixel size even for a font that was set in points, where QFont itself
    // returns -1.
    const QFontInfo font(painter.font());
    canvas.Font().SetName(font.family());
    canvas.Font().SetHeight(-font.pixelSize());
    canvas.Font().SetColor(FromQRgb(look.Text.rgb()));
    canvas.Brush().SetColor(FromQRgb(look.Background.rgb()));
    draw(canvas, {0, 0, place.width(), place.height()}, index, look.Enabled);
    painter.drawImage(place, item.AsImage());
}

class TDrawingDelegate : public QStyledItemDelegate {
public:
    TDrawingDelegate(QObject* parent, TSize itemSize, TPXDrawItemEvent draw)
        : QStyledItemDelegate(parent), fItemSize(itemSize), fDraw(std::move(draw)) {}

    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        const bool selected = option.state & QStyle::State_Selected;
        // PaintItem takes the font from the painter.
        painter->setFont(option.font);
        PaintItem(*painter, option.rect,
                  {option.palette.color(selected ? QPalette::Highlight : QPalette::Base),
                   option.palette.color(selected ? QPalette::HighlightedText : QPalette::Text),
                   bool(option.state & QStyle::State_Enabled)},
                  fDraw, index.row());
    }

    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        // Reserves room for a sample beside the text: a text width of 50 and a height of 22 give
        // 94.
        const int withText = QStyledItemDelegate::sizeHint(option, index).width() + 2 * fItemSize.Height;
        return {fItemSize.Width > 0 ? fItemSize.Width : withText, fItemSize.Height};
    }

private:
    TSize fItemSize;
    TPXDrawItemEvent fDraw;
};

}

void SetOwnerDraw(QAbstractItemView& list, TSize itemSize, TPXDrawItemEvent draw) {
    // Qt doesn't delete a replaced delegate. The cast finds one from an earlier call, so that
    // repeated calls don't pile them up, and leaves any other kind alone.
    auto* before = dynamic_cast<TDrawingDelegate*>(list.itemDelegate());
    list.setItemDelegate(new TDrawingDelegate(&list, itemSize, std::move(draw)));
    delete before;
}

TPXOwnerDrawComboBox::TPXOwnerDrawComboBox(int itemHeight, QWidget* parent) : QComboBox(parent) {
    // Makes the list drop down in every style: one that covers the box would be as high as the screen.
    setStyleSheet(QStringLiteral("QComboBox { combobox-popup: 0; }"));
    SetItemHeight(itemHeight);
}

void TPXOwnerDrawComboBox::SetItemHeight(int height) {
    fItemHeight = height;
    // Reads OnDrawItem at the time of painting, so the owner can set or replace it after
    // construction.
    SetOwnerDraw(*view(), {0, height}, [this](TCanvas& canvas, const TRect& rect, int index, bool enabled) {
        Fire(OnDrawItem, canvas, rect, index, enabled);
    });
    updateGeometry();
}

QSize TPXOwnerDrawComboBox::sizeHint() const {
    return minimumSizeHint() + QSize(fItemHeight, 0);
}

QSize TPXOwnerDrawComboBox::minimumSizeHint() const {
    // An item height of 22 gives a minimum width of 88, and a height of at least 26.
    return {4 * fItemHeight, std::max(QComboBox::minimumSizeHint().height(), fItemHeight + 4)};
}

void TPXOwnerDrawComboBox::paintEvent(QPaintEvent*) {
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    if (currentIndex() < 0)
        return;
    QRect field = style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    // QRect's bottom is inclusive: a box 26 high leaves rows 2 to 23, exactly the 22 of the item.
    field.setTop(2);
    field.setBottom(height() - 3);
    PaintItem(painter, field, {palette().color(QPalette::Base), palette().color(QPalette::Text), isEnabled()},
              OnDrawItem, currentIndex());
}

void InitComboBoxItems(QComboBox& box, int count) {
    // Only raises the height, so a larger one set earlier survives.
    if (auto* drawn = dynamic_cast<TPXOwnerDrawComboBox*>(&box))
        drawn->SetItemHeight(
            std::max(drawn->ItemHeight(), box.fontMetrics().height() + 2 * PXGlobalSettings().BorderY()));
    // Without a count, the existing items stay.
    if (count <= 0)
        return;
    box.clear();
    for (int i = 1; i <= count; ++i)
        box.addItem(QString::number(i));
}

// Never removes items, so a box that already has more keeps them.
void EnsureComboBoxItemCount(QComboBox& box, int count) {
    while (box.count() < count)
        box.addItem(QString());
}

}
