#include "dialogs/files/file_dialog_parts.h"

#include <algorithm>

#include <QComboBox>
#include <QDialogButtonBox>
#include <QEvent>
#include <QFileDialog>
#include <QFileInfo>
#include <QFileSystemModel>
#include <QGridLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QTimer>
#include <QTreeView>

#include "foundation/desktop/folder_walk.h"
#include "io/formats/unnamed_pictures.h"

namespace pixolan {

namespace {

// Gives the column of file names the width that the others leave, and at least enough to tell the files
// apart.
class TNameColumn : public QObject {
public:
    TNameColumn(QHeaderView& columns, int least) : QObject(&columns), fColumns(columns), fLeast(least) {
        columns.installEventFilter(this);
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::Resize) {
            const int others = fColumns.length() - fColumns.sectionSize(0);
            fColumns.resizeSection(0, std::max(fLeast, fColumns.width() - others));
        }
        return false;
    }

private:
    QHeaderView& fColumns;
    int fLeast;
};

}

void AddSidePanel(QFileDialog& dialog, QWidget* panel) {
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    auto& grid = dynamic_cast<QGridLayout&>(*dialog.layout());
    grid.addWidget(panel, 0, grid.columnCount(), grid.rowCount(), 1);

    // Qt's default widths cut off sizes and dates.
    QHeaderView& columns = *dialog.findChild<QTreeView*>("treeView")->header();
    columns.setStretchLastSection(false);
    columns.setSectionResizeMode(QHeaderView::Interactive);
    const int digit = columns.fontMetrics().horizontalAdvance(QLatin1Char('0'));
    for (const auto& [column, digits] : {std::pair(1, 11), {2, 12}, {3, 21}})
        columns.resizeSection(column, digits * digit);
    new TNameColumn(columns, 15 * digit);
}

// Qt filters the list by masks, so masks are added for the pictures that were found in the folder.
static void ListUnnamedPictures(QFileSystemModel& list) {
    constexpr int most = 100; // each mask is compared with each name
    const QStringList before = list.nameFilters();
    QStringList masks = before;
    masks.removeIf([](const QString& mask) { return !mask.startsWith(u'*'); }); // those of another folder
    if (masks.contains(QStringLiteral("*.dcm"), Qt::CaseInsensitive)) {
        TUnnamedPictures pictures;
        const QString folder = AddTrailingPathDelimiter(list.rootPath());
        for (const QString& name : TPXDirContent::PopulateStrings(folder + "*.*", {pxdiFiles}, true))
            pictures.Has(name);
        masks += pictures.Masks().size() <= most ? pictures.Masks().values() : QStringList("?*");
    }
    if (masks != before)
        list.setNameFilters(masks);
}

void ShowUnnamedPictures(QFileDialog& dialog) {
    auto& list = *dialog.findChild<QFileSystemModel*>();
    const auto show = [&] {
        if (dialog.acceptMode() == QFileDialog::AcceptOpen)
            ListUnnamedPictures(list);
    };
    // Later, as the dialog is still at work on its list.
    QObject::connect(&list, &QFileSystemModel::rootPathChanged, &dialog, show, Qt::QueuedConnection);
    QObject::connect(dialog.findChild<QComboBox*>("fileTypeCombo"), &QComboBox::activated, &dialog, show,
                     Qt::QueuedConnection);
}

// Qt disables the button for a typed file that the chosen type hides, although Enter opens it.
static void EnableButtonForTypedFile(QFileDialog& dialog) {
    const QStringList names = dialog.selectedFiles();
    QPushButton* open = dialog.findChild<QDialogButtonBox*>("buttonBox")->button(QDialogButtonBox::Open);
    if (open && !names.isEmpty() &&
        std::ranges::all_of(names, [](const QString& name) { return QFileInfo(name).isFile(); }))
        open->setEnabled(true);
}

void WatchSelection(QFileDialog& dialog, std::function<void()> changed) {
    auto* timer = new QTimer(&dialog);
    timer->setSingleShot(true);
    timer->callOnTimeout(&dialog, [&dialog, changed] {
        if (!dialog.isVisible())
            return;
        EnableButtonForTypedFile(dialog);
        changed();
    });
    const auto restart = [timer] { timer->start(0); };
    QObject::connect(&dialog, &QFileDialog::currentChanged, timer, restart);
    QObject::connect(&dialog, &QFileDialog::directoryEntered, timer, restart);
    QObject::connect(dialog.findChild<QLineEdit*>("fileNameEdit"), &QLineEdit::textChanged, timer, restart);
}

}
