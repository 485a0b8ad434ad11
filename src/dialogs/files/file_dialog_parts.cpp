#include "dialogs/files/file_dialog_parts.h"

#include <QFileDialog>
#include <QGridLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QTimer>
#include <QTreeView>

namespace pixolan {

void AddSidePanel(QFileDialog& dialog, QWidget* panel) {
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    auto& grid = dynamic_cast<QGridLayout&>(*dialog.layout());
    grid.addWidget(panel, 0, grid.columnCount(), grid.rowCount(), 1);

    // Qt's own widths cut sizes and dates short. The name gets what they leave.
    QHeaderView& columns = *dialog.findChild<QTreeView*>("treeView")->header();
    columns.setStretchLastSection(false);
    columns.setSectionResizeMode(QHeaderView::Interactive);
    columns.setSectionResizeMode(0, QHeaderView::Stretch);
    const int digit = columns.fontMetrics().horizontalAdvance(QLatin1Char('0'));
    for (const auto& [column, digits] : {std::pair(1, 11), {2, 12}, {3, 21}})
        columns.resizeSection(column, digits * digit);
}

void WatchSelection(QFileDialog& dialog, std::function<void()> changed) {
    auto* timer = new QTimer(&dialog);
    timer->setSingleShot(true);
    timer->callOnTimeout(&dialog, [&dialog, changed] {
        if (dialog.isVisible())
            changed();
    });
    const auto restart = [timer] { timer->start(0); };
    QObject::connect(&dialog, &QFileDialog::currentChanged, timer, restart);
    QObject::connect(&dialog, &QFileDialog::directoryEntered, timer, restart);
    QObject::connect(dialog.findChild<QLineEdit*>("fileNameEdit"), &QLineEdit::textChanged, timer, restart);
}

}
