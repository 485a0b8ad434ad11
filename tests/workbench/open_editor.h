// An open editor, beside a folder with a red and a green picture.
#pragma once

#include <QAbstractEventDispatcher>
#include <QTemporaryDir>
#include <QTimer>
#include <QWheelEvent>

#include "support/view_driver.h"
#include "workbench/editor_window.h"

namespace pixolan {

class EditorWindow : public ::testing::Test {
protected:
    const QTemporaryDir folder;
    TEditorWindow window;
    TPixolanView& view = window.View();
    THand hand{view};

    void SetUp() override {
        window.setWindowState({});
        window.resize(1400, 1000);
        window.show();
        Put("1.png", clRed);
        Put("2.png", clLime);
        window.GoTo(folder.filePath("1.png"));
        view.setFocus();
        Rest();
        // A slow load has shown its progress in a window. Without a screen, the focus doesn't return from
        // there by itself.
        window.activateWindow();
        Rest();
    }
    void Put(const QString& name, TColor color) {
        ASSERT_TRUE(TPXBitmap(3000, 2000, color).Write(folder.filePath(name)));
    }
    // Returns when the program waits for events.
    static void Rest() {
        QEventLoop loop;
        QTimer::singleShot(10, &loop, [&] {
            QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::aboutToBlock,
                             &loop, &QEventLoop::quit, Qt::QueuedConnection);
        });
        loop.exec();
    }
    // Waits until this is true and the program waits for events.
    static bool RestUntil(const std::function<bool()>& isTrue) {
        return WaitUntil([&] {
            Rest();
            return isTrue();
        });
    }
    bool BecomesShown(TRGB color) {
        return RestUntil([&] { return Shown() == color; });
    }
    QWidget* OpenMenuInFolder(const QString& name) {
        TPixolanFolderMView& files = window.Folder();
        const TRect cell = files.ImageRect(files.FilenameToIndex(folder.filePath(name)));
        THand(files).Click({(cell.Left + cell.Right) / 2, (cell.Top + cell.Bottom) / 2}, Qt::RightButton);
        Rest();
        return QApplication::activePopupWidget();
    }
    TRGB Shown() { return view.PXBitmap()->Pixels(0, 0); }
    QString Notice() {
        for (const QLabel* label : view.findChildren<QLabel*>())
            if (label->isVisible())
                return label->text();
        return {};
    }
    TPoint PointAt(TPoint client) { return {view.XScr2Bmp(client.X), view.YScr2Bmp(client.Y)}; }
    void TurnWheel(TPoint at, int notches) {
        QWheelEvent event(QPointF(at.X, at.Y), view.mapToGlobal(QPointF(at.X, at.Y)), {}, {0, 120 * notches},
                          Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
        QApplication::sendEvent(&view, &event);
    }
};

}
