/*
 * Lets the user choose an acquisition device from a list of source strings. The list items keep
 * the full string, which is also the result, while the painter parses it again for each drawing to
 * show an icon, the device name and the API. The form and its painter share one icon list, which
 * is filled when the form is first shown. OK stays disabled until a source is selected.
 */
#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QStyledItemDelegate>
#include <QVBoxLayout>

#include "acquisition/front/acquire_types.h"
#include "acquisition/pxxAcquireForm.h"
#include "foundation/desktop/dialogs.h"
#include "foundation/pxwords.h"

namespace pixolan {

static constexpr int FirstIcon = 4000;
static constexpr int IconCount = 4;
static constexpr int IconSize = 18;

// A string that cannot be parsed gives a default source, so that painting a row does not throw.
static TPXAcquireSource Parse(const QString& source) {
    try {
        return StrToAcquireSource(source);
    } catch (const EPXException&) {
        return {};
    }
}

void DrawAcquireSourceItem(QPainter& painter, const QStyleOptionViewItem& item, const QString& source,
                           const TPXImageList& icons) {
    const TPXAcquireSource parsed = Parse(source);
    QStyleOptionViewItem shown = item;
    shown.text = parsed.Name;
    shown.features |= QStyleOptionViewItem::HasDisplay;
    // The icons are optional: before they are loaded, or if they are not wanted, only the name is
    // drawn.
    if (parsed.Api != pxaNone && icons.size() >= IconCount) {
        // The icons follow the order of the device types, starting with the scanner. A type that
        // comes before the scanner gets the first icon.
        const QImage& icon = icons[size_t(std::max(parsed.DeviceType - pxadScanner, 0))];
        shown.icon = QPixmap::fromImage(icon);
        shown.decorationSize = icon.size();
        shown.features |= QStyleOptionViewItem::HasDecoration;
    }
    // An item without a widget is drawn in the style of the application.
    const QStyle* style = item.widget ? item.widget->style() : QApplication::style();
    style->drawControl(QStyle::CE_ItemViewItem, &shown, &painter, item.widget);
}

namespace {

class TSourcePainter : public QStyledItemDelegate {
public:
    TSourcePainter(const TPXImageList& icons, QObject* parent) : QStyledItemDelegate(parent), fIcons(icons) {}

    void paint(QPainter* painter, const QStyleOptionViewItem& item, const QModelIndex& index) const override {
        // A device is listed once for each API that serves it, so the API is shown, too.
        static constexpr const char* Ways[] = {"TWAIN", "WIA", "DCIM", ""};
        const QString source = index.data().toString();
        QStyleOptionViewItem name = item;
        // The row is drawn as two items side by side, and each would otherwise get a focus frame
        // of its own.
        name.state &= ~QStyle::State_HasFocus;
        QStyleOptionViewItem way = name;
        way.text = Ways[Parse(source).Api];
        way.features |= QStyleOptionViewItem::HasDisplay;
        way.displayAlignment = Qt::AlignRight | Qt::AlignVCenter;
        way.palette.setBrush(QPalette::Text, way.palette.placeholderText());
        // The API takes the width of its text plus 12 pixels, and the name gets the rest. If the
        // row ends at 300 and the text is 40 wide, the API starts at 248 and the name ends at 247.
        way.rect.setLeft(item.rect.right() - item.fontMetrics.horizontalAdvance(way.text) - 12);
        name.rect.setRight(way.rect.left() - 1);
        DrawAcquireSourceItem(*painter, name, source, fIcons);
        item.widget->style()->drawControl(QStyle::CE_ItemViewItem, &way, painter, item.widget);
    }
    QSize sizeHint(const QStyleOptionViewItem& item, const QModelIndex&) const override {
        // A width of 1 keeps long names from making the list scroll sideways. The height fits the
        // icon or the font, whichever is larger: a font of 15 gives 20, one of 24 gives 26.
        return {1, std::max(IconSize, item.fontMetrics.height()) + 2};
    }

private:
    // A reference, because the form fills its list only after the painter has been created.
    const TPXImageList& fIcons;
};

}

TPXAcquireForm::TPXAcquireForm() : lblCaption(new QLabel), lbxSources(new QListWidget) {
    // Closing this dialog must not end the application, even if no other window is open.
    setAttribute(Qt::WA_QuitOnClose, false);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    btnOK = buttons->button(QDialogButtonBox::Ok);
    btnCancel = buttons->button(QDialogButtonBox::Cancel);
    btnOK->setEnabled(false);
    // Button icons are left out on scaled displays.
    const bool hasGlyphs = PXGlobalSettings().UseButtonGlyphsInDialogs() && GetControlDPIScale(this) <= 1;
    btnOK->setIcon(hasGlyphs ? style()->standardIcon(QStyle::SP_DialogOkButton) : QIcon());
    btnCancel->setIcon(hasGlyphs ? style()->standardIcon(QStyle::SP_DialogCancelButton) : QIcon());
    lbxSources->setItemDelegate(new TSourcePainter(imlDevices, this));

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(lblCaption);
    layout->addWidget(lbxSources);
    layout->addWidget(buttons);
    resize(314, 266);

    connect(lbxSources, &QListWidget::itemSelectionChanged, btnOK,
            [this] { btnOK->setEnabled(!SelectedSource().isEmpty()); });
    // A double click goes through the same check as the OK button.
    connect(lbxSources, &QListWidget::itemDoubleClicked, this, &TPXAcquireForm::accept);
    connect(buttons, &QDialogButtonBox::accepted, this, &TPXAcquireForm::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &TPXAcquireForm::reject);
    UpdateLanguage();
}

void TPXAcquireForm::UpdateLanguage() {
    setWindowTitle(LookupMsgWord(PXMsg_SelectAcquireDevice));
    lblCaption->setText(LookupMsgWord(PXMsg_SelectAnAcquisitionDevice));
    btnOK->setText(LookupMsgWord(PXMsg_OK));
    btnCancel->setText(LookupMsgWord(PXMsg_Cancel));
}

void TPXAcquireForm::SetSources(const QStringList& sources) {
    lbxSources->clear();
    lbxSources->addItems(sources);
}

QString TPXAcquireForm::SelectedSource() const {
    const QList<QListWidgetItem*> selected = lbxSources->selectedItems();
    return selected.isEmpty() ? QString() : selected.first()->text();
}

void TPXAcquireForm::SetSelectedSource(const QString& source) {
    lbxSources->clearSelection();
    // If the source is not in the list, `value(0)` is null, and no row becomes current.
    lbxSources->setCurrentItem(lbxSources->findItems(source, Qt::MatchExactly).value(0));
}

// Double click and Enter can get here without the OK button, so an empty selection is refused here
// as well.
void TPXAcquireForm::accept() {
    if (!SelectedSource().isEmpty())
        QDialog::accept();
}

void TPXAcquireForm::showEvent(QShowEvent* event) {
    // `exchange` comes first, so the flag is set at the first showing even if no icons are loaded.
    // `DeviceGlyphHue` must therefore be set before that; a later change has no effect on the
    // icons.
    if (!std::exchange(fHaveActivated, true) && DeviceGlyphHue != NoGlyphs && GetControlDPIScale(this) <= 1)
        imlDevices = LoadImageListFromResources(
            FirstIcon, FirstIcon + IconCount - 1,
            {.NamePrefix = "PXACQ_", .BaseSize = IconSize, .Tint = DeviceGlyphHue});
    QDialog::showEvent(event);
}

}
