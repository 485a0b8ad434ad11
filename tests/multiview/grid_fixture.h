// Provides a thumbnail view in a window, with a folder of numbered pictures.
#pragma once

#include <QApplication>
#include <QDateTime>
#include <QFile>
#include <QKeyEvent>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "multiview/pxmview.h"
#include "support/numbered_pictures.h"
#include "support/waiting.h"

namespace pixolan {

template <typename TView>
class TShownGrid : public ::testing::Test {
protected:
    QTemporaryDir folder;
    std::unique_ptr<TView> owned = std::make_unique<TView>();
    TView& view = *owned;

    // The window shows three rows of four cells, each of 60 x 60 pixels.
    TShownGrid() {
        view.SetBorder(false);
        view.SetScrollBars(ssNone);
        view.SetThumbWidth(60);
        view.SetThumbHeight(60);
        view.resize(260, 190);
        view.show();
        QCoreApplication::processEvents();
    }

    // Dates the files from yesterday, each a second later than the one before. If a file was replaced within
    // a tick of the system's clock, the new one couldn't be told from the old one.
    QString Save(const QString& name, int number, int width = 120, int height = 90) {
        const QString path = folder.filePath(name);
        EXPECT_TRUE(NumberedPicture(number, width, height).SaveToFile(path));
        QFile file(path);
        fSaved = fSaved.addSecs(1);
        EXPECT_TRUE(file.open(QIODevice::ReadWrite) &&
                    file.setFileTime(fSaved, QFileDevice::FileModificationTime));
        return path;
    }

    void Click(int idx, Qt::KeyboardModifiers held = {}, Qt::MouseButton button = Qt::LeftButton) {
        const QPoint place = view.ImageRect(idx).ToQt().center();
        for (QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, place, view.mapToGlobal(place), button,
                              type == QEvent::MouseButtonPress ? button : Qt::NoButton, held);
            QApplication::sendEvent(&view, &event);
        }
    }

    void Key(Qt::Key key, Qt::KeyboardModifiers held = {}) {
        QKeyEvent event(QEvent::KeyPress, key, held);
        QApplication::sendEvent(&view, &event);
    }

    // Returns the colour in the middle of a cell, after all visible thumbnails have been loaded.
    QColor ColorShown(int idx) {
        view.ScrollIntoView(idx);
        EXPECT_TRUE(WaitUntil([&] { return !view.IsLoading(); }));
        return view.grab().toImage().pixelColor(view.ImageRect(idx).ToQt().center() - QPoint(0, 6));
    }
    int NumberShown(int idx) { return ColorShown(idx).green(); }

private:
    QDateTime fSaved = QDateTime::currentDateTime().addDays(-1);
};

}
