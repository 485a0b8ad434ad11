// Lists the contents of toolbars and menus, and provides a view with something to work on.
#pragma once

#include <gtest/gtest.h>

#include <QBoxLayout>
#include <QMenu>
#include <QPainter>
#include <QPdfWriter>
#include <QTemporaryDir>

#include "actions/pxxToolbars.h"
#include "io/pixolanio.h"
#include "pdf/pdf_viewer.h"
#include "processing/pixolanproc.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"

namespace pixolan {

// Returns the IDs, with "|" for a separator.
inline std::string IDs(const QWidget& holder) {
    QStringList ids;
    for (const QAction* action : holder.actions())
        ids.append(action->isSeparator() ? "|" : QString::number(TCustomPixolanToolbar::ButtonID(*action)));
    return ids.join(' ').toStdString();
}

inline QAction& ActionOf(const QWidget& holder, int id) {
    // Takes the first action with this ID. If there is none, the exception lists the IDs that are
    // there, which ends the test with a useful message instead of a null pointer.
    for (QAction* action : holder.actions())
        if (TCustomPixolanToolbar::ButtonID(*action) == id)
            return *action;
    throw std::runtime_error("no " + std::to_string(id) + " in " + IDs(holder));
}

inline QMenu& Opened(QMenu& menu) {
    // Gives the menu the signal that Qt sends before showing one, so entries made or updated at
    // that moment are there without a menu on the screen.
    emit menu.aboutToShow();
    return menu;
}

class TViewInWindow : public ::testing::Test {
protected:
    TPXGlobalSettings settings; // has events of its own
    QWidget window;
    // The order of these members matters: `rows` needs `window`, and AddView(), which already runs
    // while `view` is initialized, needs `rows`.
    QVBoxLayout& rows = *new QVBoxLayout(&window);
    TPixolanView& view = AddView();

    TViewInWindow() {
        // The delay is a shared setting, so the destructor sets 100 again for later tests.
        settings.SetProcessingDelayInterval(1);
        window.setGeometry(100, 100, 600, 500);
        window.show();
        window.activateWindow();
    }
    ~TViewInWindow() override { settings.SetProcessingDelayInterval(100); }

    TPixolanView& AddView() {
        auto& added = *new TPixolanView;
        rows.addWidget(&added, 1);
        added.Assign(TPXBitmap(300, 200, clTeal));
        added.Proc().SetAutoUndo(true);
        added.Proc().SetUndoLimit(100);
        added.SetLayerOptions(added.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
        return added;
    }
    void ShowDocument() {
        const QString fileName = fFolder.filePath("page.pdf");
        {
            // The painter is a temporary and ends with its statement, then the block ends the
            // writer. Only after that is the file complete and can be loaded.
            QPdfWriter writer(fileName);
            QPainter(&writer).drawText(100, 100, "Page");
        }
        view.PdfViewer().SetEnabled(true);
        ASSERT_TRUE(view.IO().LoadFromFile(fileName, true));
    }

private:
    QTemporaryDir fFolder;
};

}
