#include "viewer/input/file_drag_drop.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QDialog>
#include <QDropEvent>
#include <QMimeData>
#include <QTemporaryDir>
#include <QUrl>

#include "io/pixolanio.h"
#include "platform/controls/application.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/printing.h"
#include "support/test_data.h"
#include "support/test_server.h"
#include "viewer/pixolanview.h"

namespace pixolan {

namespace {

// Returns the action that the source is told, or Qt::IgnoreAction if the control refuses the data.
Qt::DropAction Drop(QWidget& control, const QMimeData& data, Qt::KeyboardModifiers keys = {},
                    Qt::DropActions offered = Qt::CopyAction | Qt::MoveAction) {
    if (!control.acceptDrops())
        return Qt::IgnoreAction;
    QDragEnterEvent enter({5, 7}, offered, &data, Qt::LeftButton, keys);
    QCoreApplication::sendEvent(&control, &enter);
    if (!enter.isAccepted())
        return Qt::IgnoreAction;
    QDropEvent drop({5, 7}, offered, &data, Qt::LeftButton, keys);
    QCoreApplication::sendEvent(&control, &drop);
    return drop.isAccepted() ? drop.dropAction() : Qt::IgnoreAction;
}

}

TEST(FileDragDrop, KeysAndHandlersChooseTheEffect) {
    QWidget control;
    TPXFileDragDrop dragDrop;
    QStringList dropped;
    dragDrop.OnFileDrop = [&](int x, int y, const QStringList& files, TPXDropEffect&) {
        EXPECT_EQ(QPoint(x, y), QPoint(5, 7));
        dropped = files;
    };
    dragDrop.SetEnableDropping(true);
    EXPECT_FALSE(dragDrop.EnableDropping()) << "no control yet";
    dragDrop.SetDropControl(&control);
    dragDrop.SetEnableDropping(true);

    QMimeData files, text;
    files.setUrls({QUrl("file:///a%20b/100%25.png"), QUrl("file:///c.png")});
    text.setText("http://host/picture.png");
    EXPECT_EQ(Drop(control, files), Qt::CopyAction);
    EXPECT_EQ(dropped, QStringList({"/a b/100%.png", "/c.png"}));
    EXPECT_EQ(Drop(control, files, Qt::ShiftModifier), Qt::MoveAction);
    EXPECT_EQ(Drop(control, files, Qt::ShiftModifier, Qt::CopyAction), Qt::IgnoreAction);
    // Some file managers offer no other action than this one.
    dropped.clear();
    EXPECT_EQ(Drop(control, files, {}, Qt::MoveAction), Qt::MoveAction);
    EXPECT_EQ(dropped.size(), 2);
    EXPECT_EQ(Drop(control, text), Qt::IgnoreAction);
    dragDrop.AllowURLs = true;
    EXPECT_EQ(Drop(control, text), Qt::CopyAction);
    EXPECT_EQ(dropped, QStringList("http://host/picture.png"));
    dragDrop.DropActions = {};
    EXPECT_EQ(Drop(control, files), Qt::IgnoreAction);
    EXPECT_EQ(dropped.size(), 2) << "without actions it still learns of them";
    dragDrop.OnGetDragDropEffect = [](int, int, TShiftState, TPXDropEffect& effect) { effect = pxdeLink; };
    EXPECT_EQ(Drop(control, files, {}, Qt::LinkAction | Qt::CopyAction), Qt::LinkAction);
    {
        QDialog question;
        question.setModal(true);
        question.show();
        EXPECT_EQ(Drop(control, files, {}, Qt::LinkAction | Qt::CopyAction), Qt::IgnoreAction);
    }
    EXPECT_EQ(Drop(control, files, {}, Qt::LinkAction | Qt::CopyAction), Qt::LinkAction);
    dragDrop.SetEnableDropping(false);
    EXPECT_EQ(Drop(control, files), Qt::IgnoreAction);
}

TEST(FileDragDrop, HandlerMayRaiseOrDestroyTheSender) {
    QStringList shown;
    SetExceptionViewer([&](const QString& text) { shown << text; });
    QWidget control;
    auto dragDrop = std::make_unique<TPXFileDragDrop>();
    dragDrop->SetDropControl(&control);
    dragDrop->SetEnableDropping(true);
    QMimeData files;
    files.setUrls({QUrl("file:///a.png")});
    dragDrop->OnFileDrop = [](int, int, const QStringList&, TPXDropEffect&) {
        throw EPXException("Damaged");
    };
    EXPECT_EQ(Drop(control, files, Qt::ShiftModifier), Qt::IgnoreAction)
        << "the source must not delete the file";
    dragDrop->OnFileDrop = [&](int, int, const QStringList&, TPXDropEffect&) { dragDrop.reset(); };
    EXPECT_EQ(Drop(control, files), Qt::CopyAction);
    EXPECT_FALSE(dragDrop);
    QCoreApplication::processEvents();
    EXPECT_EQ(shown, QStringList("Damaged"));
    SetExceptionViewer({});
}

TEST(FileDragDrop, ViewShowsTheFirstFileAndNeverMovesIt) {
    TPixolanView view;
    view.resize(300, 200);
    view.show();
    view.SetAllowDrop(true);
    QMimeData files;
    files.setUrls({QUrl::fromLocalFile(TestData("viewer/pixels_300.png"))});
    view.OnDropFile = [](TPixolanView&, const QString&, bool& allow) { allow = false; };
    EXPECT_EQ(Drop(view, files), Qt::IgnoreAction);
    EXPECT_TRUE(view.IsEmpty());
    view.OnDropFile = {};
    EXPECT_EQ(Drop(view, files, Qt::ShiftModifier), Qt::CopyAction);
    EXPECT_EQ(view.PXBitmap()->Width(), 36);
    view.SetAllowDrop(false);
    EXPECT_EQ(Drop(view, files), Qt::IgnoreAction);
}

// The server sends its data slowly.
TEST(FileDragDrop, ViewGoesOnWhileAnAddressIsFetched) {
    const QByteArray picture =
        TFileStream(TestData("viewer/pixels_300.png"), fmOpenRead).ReadBytes(INT64_MAX);
    TServer server{{"/a.png", "HTTP/1.1 200 OK\r\nContent-Type: image/png\r\nContent-Length: " +
                                  QByteArray::number(picture.size()) + "\r\n\r\n" + picture}};
    server.MillisecondsPerKilobyte = 300;
    TPixolanView view;
    view.resize(300, 200);
    view.show();
    view.SetAllowDrop(true);
    QMimeData address;
    address.setText(server.Url("/a.png"));
    EXPECT_EQ(Drop(view, address), Qt::CopyAction);
    EXPECT_FALSE(view.IO().AsyncMode);
    EXPECT_TRUE(view.IsEmpty()) << "it is still on its way";
    while (view.IO().ThreadsCount() > 0)
        QCoreApplication::processEvents();
    QCoreApplication::processEvents();
    EXPECT_EQ(view.PXBitmap()->Width(), 36);
}

TEST(FileDragDrop, ViewTellsWhyItShowsNoPicture) {
    QStringList shown;
    SetExceptionViewer([&](const QString& text) { shown << text.section('\n', 0, 0); });
    TPixolanView view;
    view.resize(300, 200);
    view.Assign(TPXBitmap(400, 300, clRed));
    view.show();
    view.SetAllowDrop(true);
    QTemporaryDir folder;
    TFileStream(folder.filePath("damaged.zip"), fmCreate).WriteBytes("junk");
    QMimeData damaged, sound;
    damaged.setUrls({QUrl::fromLocalFile(folder.filePath("damaged.zip"))});
    sound.setUrls({QUrl::fromLocalFile(TestData("viewer/pixels_300.png"))});
    EXPECT_EQ(Drop(view, damaged), Qt::IgnoreAction);
    view.SetOnProgress([&](void*, int percent) {
        if (percent < 100) {
            EXPECT_EQ(Drop(view, sound), Qt::IgnoreAction);
        }
    });
    view.Proc().Blur(3);
    QCoreApplication::processEvents();
    EXPECT_EQ(shown, QStringList({"The image could not be loaded.",
                                  "Another operation is still working on this image"}));
    EXPECT_EQ(view.PXBitmap()->Width(), 400);
    SetExceptionViewer({});
}

}
