/*
 * Shows modal dialogs for device faults, the choice of a device and the choice of pictures. Both
 * choices fill the same list dialog, adjust its list widget and then run it, getting back the
 * selected rows. For pictures, a timer replaces blank icons by thumbnails while the dialog is
 * open.
 */
#include "platform/scanners/device_chooser.h"

#include <QDialogButtonBox>
#include <QListWidget>
#include <QPushButton>
#include <QScreen>
#include <QTimer>
#include <QVBoxLayout>

#include "platform/scanners/scan_dialog.h"

#include "platform/desktop/gui_application.h"
#include "platform/desktop/message_box.h"
#include "platform/desktop/windows.h"

namespace pixolan {

namespace {

class TListDialog : public QDialog {
public:
    TListDialog(const QString& title, const QStringList& names, const QWidget* owner) {
        setWindowTitle(title);
        // Otherwise closing this dialog could end the program when no other window is open.
        setAttribute(Qt::WA_QuitOnClose, false);
        List->addItems(names);
        auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(List);
        layout->addWidget(buttons);
        QPushButton* ok = buttons->button(QDialogButtonBox::Ok);
        // OK follows the selection. It starts disabled, and a row preselected later enables it
        // through the signal connected below.
        ok->setEnabled(false);
        connect(List, &QListWidget::itemSelectionChanged, ok,
                [this, ok] { ok->setEnabled(!List->selectedItems().isEmpty()); });
        connect(List, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        KeepAbove(*this, owner);
    }

    // Returns the rows in ascending order, whatever the order of the clicks.
    std::vector<int> Choose() {
        std::vector<int> chosen;
        if (ExecuteModal(*this))
            for (int row = 0; row < List->count(); ++row)
                if (List->item(row)->isSelected())
                    chosen.push_back(row);
        return chosen;
    }

    // Created before the constructor's body uses it; the layout then hands it to the dialog, which
    // deletes it.
    QListWidget* const List = new QListWidget;
};

}

void ShowDeviceFault(const QString& title, const QString& text, const QWidget* owner) {
    TMessageBox box(QMessageBox::Critical, title, text);
    box.setAttribute(Qt::WA_QuitOnClose, false);
    KeepAbove(box, owner);
    ExecuteModal(box);
}

int ChooseDevice(const QStringList& names, int preselected, const QWidget* owner) {
    CheckWidgets("The choice of a device");
    TListDialog dialog("Select Source", names, owner);
    // Fits the longest name and both frame edges, up to half the screen: a hint of 300 with a
    // frame of 1 gives 302.
    dialog.List->setMinimumWidth(std::min(dialog.List->sizeHintForColumn(0) + 2 * dialog.List->frameWidth(),
                                          dialog.screen()->availableSize().width() / 2));
    dialog.List->setCurrentRow(preselected);
    const std::vector<int> chosen = dialog.Choose();
    return chosen.empty() ? -1 : chosen.front();
}

std::vector<int> ChoosePictures(const QString& title, const QStringList& names,
                                const std::function<QImage(int, int)>& thumbnail, const QWidget* owner) {
    constexpr int Size = 120;
    TListDialog dialog(title, names, owner);
    QListWidget& list = *dialog.List;
    list.setViewMode(QListView::IconMode);
    list.setMovement(QListView::Static);
    list.setResizeMode(QListView::Adjust);
    list.setSelectionMode(QListView::ExtendedSelection);
    list.setIconSize({Size, Size});
    const QFontMetrics letters = list.fontMetrics();
    // Leaves room for two lines of text below the icon: with letters 16 high, a cell is 120 + 4 +
    // 32 = 156 high.
    list.setGridSize(
        {std::max(Size, letters.horizontalAdvance("DSC_00000.JPG")) + 24, Size + 4 + 2 * letters.height()});
    list.setUniformItemSizes(true);
    QPixmap blank(Size, Size * 3 / 4);
    blank.fill(list.palette().color(QPalette::Midlight));
    for (int row = 0; row < list.count(); ++row)
        list.item(row)->setIcon(blank);
    dialog.resize(760, 520);

    std::vector<bool> isAsked(size_t(names.size()));
    QTimer loader;
    // Each tick loads at most one picture and returns to the event loop, so scrolling and clicking
    // work between two thumbnails. Visibility is tested afresh each time, so after scrolling the
    // rows now in sight come first.
    loader.callOnTimeout([&] {
        for (int row = 0; row < list.count(); ++row) {
            if (isAsked[size_t(row)] ||
                !list.visualItemRect(list.item(row)).intersects(list.viewport()->rect()))
                continue;
            // Marked before the call, so a picture without a thumbnail keeps its blank icon and
            // isn't asked for again.
            isAsked[size_t(row)] = true;
            if (const QImage picture = thumbnail(row, Size); !picture.isNull())
                list.item(row)->setIcon(QPixmap::fromImage(picture));
            return;
        }
    });
    // The ticks arrive only while the modal dialog runs. The timer is declared after everything it
    // refers to and so is destroyed first.
    loader.start(20);
    return dialog.Choose();
}

}
