#include "dialogs/files/file_dialog_parts.h"

#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QTimer>

namespace pixolan {

void AddSidePanel(QFileDialog& dialog, QWidget* panel) {
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    auto& grid = dynamic_cast<QGridLayout&>(*dialog.layout());
    grid.addWidget(panel, 0, grid.columnCount(), grid.rowCount(), 1);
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
