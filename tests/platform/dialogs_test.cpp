/*
 * Plays the user in front of modal dialogs and checks what the calls give back. Such a call
 * returns when its dialog closes, so a test first starts a timer, which fires in the dialog's own
 * event loop, finds the dialog with activeModalWidget, fills it in and closes it. A single shot is
 * enough for one window, while a repeating timer serves where a question may follow. The tests of
 * filters, names and window positions run no dialog and compare results directly.
 */
#include "platform/desktop/dialogs.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QFileDialog>
#include <QFontDatabase>
#include <QFontDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMessageBox>
#include <QPainter>
#include <QPointer>
#include <QPushButton>
#include <QShortcut>
#include <QStringListModel>
#include <QStyledItemDelegate>
#include <QTemporaryDir>
#include <QTimer>

#include "platform/controls/application.h"
#include "platform/desktop/dialog_filter.h"
#include "platform/desktop/file_window.h"
#include "platform/desktop/windows.h"
#include "platform/errors.h"
#include "support/printing.h"

namespace pixolan {

// Pairs of a description and its patterns, counted from 1. The first entry repeats extensions that
// have entries of their own but lacks .jpeg, and .ps is the beginning of .psd, which the tests
// below rely on.
const QString Filter = "All (*.jpg;*.psd;*.ps;*.png)|*.jpg;*.psd;*.ps;*.png|JPEG (*.jpg)|*.jpg;*.jpeg|"
                       "Photo (*.psd)|*.psd|Script (*.ps)|*.ps|PNG (*.png)|*.PNG|Any|*.*";

TEST(DialogFilter, FindsWholeExtensions) {
    // First is the first entry with the extension, Own prefers the entry made for it: .jpg gives 1
    // and 2. Case doesn't matter. .p is the beginning of several extensions but equals none, and
    // *.* doesn't count as a match, so the answer is 1.
    struct {
        const char* Extension;
        int First, Own;
    } cases[] = {{".jpg", 1, 2}, {".jpeg", 2, 2}, {".psd", 1, 3},
                 {".ps", 1, 4},  {".PNG", 1, 5},  {".p", 1, 1}};
    for (const auto& c : cases) {
        EXPECT_EQ(FindFilterIndexOfExt(Filter, c.Extension, false), c.First) << c.Extension;
        EXPECT_EQ(FindFilterIndexOfExt(Filter, c.Extension, true), c.Own) << c.Extension;
    }
    // The indices go one beyond the six entries at both ends. An entry with several patterns gives
    // the first, so 1 gives .jpg, and *.PNG comes out in small letters.
    const char* const extensions[] = {"", ".jpg", ".jpg", ".psd", ".ps", ".png", "", ""};
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(GetFilterExtension(Filter, i), extensions[i]) << i;
    // The patterns, not the description, decide what stands in brackets. *.* becomes *, as Qt
    // would take it to need a dot in the name.
    EXPECT_EQ(ToNameFilters(Filter).mid(4), QStringList({"PNG (*.PNG)", "Any (*)"}));
}

TEST(DialogFilter, OnlyWhatItNamesIsAnExtension) {
    // An extension of the filter is kept, also in capitals; otherwise the dot belongs to the name,
    // which then gets .png. A final dot isn't doubled, and .png alone is a name without extension.
    // The added entry names *.v2, yet a.v2 is completed as well.
    const std::pair<const char*, const char*> cases[] = {
        {"a.png", "a.png"},      {"A.JPEG", "A.JPEG"},         {"v1.2 draft", "v1.2 draft.png"},
        {"a", "a.png"},          {"Mr.Smith", "Mr.Smith.png"}, {"/St. Ives/beach", "/St. Ives/beach.png"},
        {"photo.", "photo.png"}, {".png", ".png.png"},         {"a.jpgs", "a.jpgs.png"},
        {"a.v2", "a.v2.png"}};
    for (const auto& [name, complete] : cases)
        EXPECT_EQ(CompleteFileName(name, ".png", Filter + "|DICOM|*.dcm;*.v2"), complete);
    EXPECT_EQ(CompleteFileName("notes.", "", Filter), "notes.");
    // A single surrogate isn't valid text. It has to pass through unchanged, as otherwise the name
    // would mean another file.
    const QString notUtf8 = QStringLiteral("caf") + QChar(0xdce9) + QStringLiteral(".png");
    EXPECT_EQ(CompleteFileName(notUtf8, ".png", Filter), notUtf8);
}

TEST(InputDialog, ShowsItsWholeTitle) {
    const QString title = "Specify Password for PDF File";
    QTimer::singleShot(0, qApp, [&] {
        auto* dialog = dynamic_cast<QDialog*>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        // The title isn't part of the layout, so the contents alone wouldn't make the dialog wide
        // enough.
        EXPECT_GT(dialog->width(), dialog->fontMetrics().horizontalAdvance(title));
        dialog->findChild<QLineEdit*>()->setText("secret");
        dialog->accept();
    });
    EXPECT_EQ(ExecutePasswordDialog(title, "Password:"), "secret");
}

TEST(SaveDialog, AsksAboutTheNameWithItsExtension) {
    QTemporaryDir folder;
    QFile existing(folder.filePath("a.png"));
    ASSERT_TRUE(existing.open(QIODevice::WriteOnly));
    int questions = 0;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, &user, [&] {
        QWidget* window = QApplication::activeModalWidget();
        if (auto* box = qobject_cast<QMessageBox*>(window)) {
            ++questions;
            EXPECT_TRUE(box->text().contains("a.png"));
            return box->button(QMessageBox::No)->click();
        }
        if (auto* dialog = qobject_cast<QFileDialog*>(window)) {
            // The first name becomes a.png, which exists. The second is free and so brings no
            // further question.
            dialog->findChild<QLineEdit*>()->setText(questions == 0 ? "a" : "b \"c\" d");
            dialog->findChild<QPushButton*>()->click();
        }
    });
    user.start(50);
    EXPECT_EQ(ExecuteSaveDialog({.Filter = Filter, .FilterIndex = 5, .Folder = folder.path()}),
              folder.filePath(QStringLiteral(u"b \u201Dc\u201D d.png")));
    EXPECT_EQ(questions, 1);
}

// A height in pixels is rarely a whole number of points, and a positive height is that of the line.
TEST(FontDialog, ChangesOnlyWhatTheUserEdits) {
    for (const int height : {-11, -14, -30, 14}) {
        TFont font;
        font.SetHeight(height);
        QTimer::singleShot(0, qApp, [] {
            auto* dialog = qobject_cast<QFontDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            QFont underlined = dialog->currentFont();
            EXPECT_GT(underlined.pointSize(), 7);
            underlined.setUnderline(true);
            dialog->setCurrentFont(underlined);
            dialog->accept();
        });
        // At 96 dots per inch 11 pixels are 8.25 points. Taking a rounded 8 points back would
        // change the height, so just the underline may be taken over.
        TFont expected = font;
        expected.SetStyle({fsUnderline});
        EXPECT_TRUE(ExecuteFontDialog(font));
        EXPECT_EQ(font, expected) << height << " became " << font.Height();
    }
}

// The upright style of these fonts is called "Book", and isn't the first one.
TEST(FontDialog, KeepsTheStyleWithAnotherSizeAndAnotherFamily) {
    const QStringList families = {"DejaVu Serif", "Liberation Sans", "DejaVu Sans"};
    for (const QString& family : families)
        ASSERT_TRUE(QFontDatabase::families().contains(family));
    for (const TFontStyles style : {TFontStyles{}, TFontStyles{fsBold}, TFontStyles{fsItalic}})
        for (const QString& family : families)
            for (const QString& other : families) {
                TFont font;
                font.SetName(family);
                font.SetStyle(style);
                QTimer::singleShot(0, qApp, [&] {
                    auto* dialog = qobject_cast<QFontDialog*>(QApplication::activeModalWidget());
                    ASSERT_TRUE(dialog);
                    const auto lists =
                        dialog->findChildren<QListView*>(Qt::FindDirectChildrenOnly); // not those that pop up
                    ASSERT_EQ(lists.size(), 3);                                       // family, style, size
                    QAbstractItemModel& names = *lists[0]->model();
                    // Another family brings another list of styles, and this is where the chosen
                    // style could get lost.
                    lists[0]->setCurrentIndex(
                        names.match(names.index(0, 0), Qt::DisplayRole, other, 1, Qt::MatchExactly).value(0));
                    lists[2]->setCurrentIndex(lists[2]->model()->index(9, 0));
                    dialog->accept();
                });
                ASSERT_TRUE(ExecuteFontDialog(font, {}));
                EXPECT_EQ(font.Name(), other);
                EXPECT_EQ(font.Style().ToBits(), style.ToBits())
                    << family.toStdString() << " to " << other.toStdString();
            }
}

TEST(ColorDialog, ChangesOnlyWhatTheUserEdits) {
    // clWindowText names a system colour. Accepting the dialog unchanged must not turn this name
    // into the value it has at present. clNone is no colour to show and becomes white.
    const std::pair<TColor, TColor> cases[] = {
        {clWindowText, clWindowText}, {clRed, clRed}, {clNone, clWhite}};
    for (const auto& [color, expected] : cases) {
        TColor chosen = color;
        std::vector<TColor> custom;
        QTimer::singleShot(0, qApp, [] {
            auto* dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget());
            ASSERT_TRUE(dialog);
            dialog->accept();
        });
        EXPECT_TRUE(ExecuteColorDialog(chosen, custom, {}));
        EXPECT_EQ(chosen, expected);
    }
}

// The dialogs are objects on the stack.
TEST(Dialogs, CloseWithTheWindowBelowThem) {
    QTemporaryDir folder;
    QFile existing(folder.filePath("a.png"));
    ASSERT_TRUE(existing.open(QIODevice::WriteOnly));
    TFont font;
    TColor color = clRed;
    std::vector<TColor> custom;
    const std::pair<const char*, std::function<bool()>> dialogs[] = {
        {"open", [] { return !ExecuteOpenDialog({}).isEmpty(); }},
        {"folder", [] { return !ExecuteFolderDialog("Folder", "/", false).isEmpty(); }},
        {"font", [&] { return ExecuteFontDialog(font, {}); }},
        {"colour", [&] { return ExecuteColorDialog(color, custom, {}); }},
        {"text", [] { return ExecuteInputDialog("Text", "Text", "a").has_value(); }},
        {"question of the save dialog",
         [&] {
             return !ExecuteSaveDialog({.Filter = Filter, .FilterIndex = 5, .Folder = folder.path()})
                         .isEmpty();
         }},
    };
    for (const auto& [name, execute] : dialogs) {
        SCOPED_TRACE(name);
        const QPointer<QWidget> window = new QWidget;
        window->show();
        window->activateWindow();
        QCoreApplication::processEvents();
        ASSERT_EQ(QApplication::activeWindow(), window);
        QTimer user;
        // For five of the entries the first tick deletes the window. The save dialog first gets
        // the name of a file that exists, so there the window goes while the question is open.
        // steps keeps its value between ticks.
        user.callOnTimeout([&, steps = 0]() mutable {
            auto* save = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
            if (save && save->acceptMode() == QFileDialog::AcceptSave && steps++ == 0) {
                save->findChild<QLineEdit*>()->setText("a");
                save->findChild<QPushButton*>()->click(); // returns when the question is closed
            } else if (QApplication::activeModalWidget()) {
                // Deleting a widget also deletes its children, which mustn't happen to an object
                // on the stack: the dialog has to be released first.
                delete window;
            }
        });
        user.start(50);
        EXPECT_FALSE(execute());
        EXPECT_FALSE(window);
    }
}

// If the text were taken for HTML, the file name in it would make the box open that file.
TEST(MessageBoxes, ShowForeignWordsAsTheyStand) {
    SetExceptionViewer({});
    const QString text = "Cannot open \"holiday <img src=file:%2Fdev%2Fzero>.jpg\"";
    QStringList shown;
    const auto read = [&] {
        auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        ASSERT_TRUE(box);
        for (const QLabel* label : box->findChildren<QLabel*>())
            if (!label->text().isEmpty()) {
                EXPECT_EQ(label->textFormat(), Qt::PlainText);
                shown << label->text();
            }
        box->reject();
    };
    try {
        throw EPlatformError(text);
    } catch (...) {
        ReportCaughtException();
    }
    // The report has already returned while the box is still open, so the timer can be started
    // afterwards.
    QTimer::singleShot(0, read);
    QCoreApplication::processEvents();
    EXPECT_EQ(shown, QStringList{text});
}

// This also holds where Qt itself asks the question.
TEST(FileDialogs, AskAboutANameAsItStands) {
    QTemporaryDir folder;
    const QString name = "holiday <img src=file:x>.jpg";
    QFile existing(folder.filePath(name));
    ASSERT_TRUE(existing.open(QIODevice::WriteOnly));
    QFileDialog dialog(nullptr, {}, folder.path());
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    dialog.setAcceptMode(QFileDialog::AcceptSave);
    dialog.selectFile(name);
    int questions = 0;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, &user, [&] {
        if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            ++questions;
            EXPECT_TRUE(box->text().contains(name));
            EXPECT_EQ(box->textFormat(), Qt::PlainText);
            box->reject();
            dialog.reject();
        } else if (dialog.isVisible()) {
            // accept is protected in QFileDialog and is therefore called by name. It is queued
            // because it waits for the question: this handler must have returned before, so that a
            // later tick can answer.
            QMetaObject::invokeMethod(&dialog, "accept", Qt::QueuedConnection);
        }
    });
    user.start(50);
    EXPECT_FALSE(ExecuteModal(dialog));
    EXPECT_EQ(questions, 1);
}

TEST(FileDialogs, ShowNamesInTheirOrderInAnArabicWindow) {
    TFileWindow dialog;
    dialog.setLayoutDirection(Qt::RightToLeft);
    auto& files = *dialog.findChild<QListView*>("listView");
    const QStringListModel names({"2027.jpg"});
    const auto painted = [&](const QAbstractItemDelegate& delegate, Qt::LayoutDirection direction) {
        QImage item(200, 30, QImage::Format_RGB32);
        item.fill(Qt::white);
        QPainter painter(&item);
        QStyleOptionViewItem option;
        // initFrom also sets the rectangle and the direction, so those of the test must come after
        // it.
        option.initFrom(&files);
        option.widget = &files;
        option.rect = item.rect();
        option.direction = direction;
        option.displayAlignment = Qt::AlignRight | Qt::AlignAbsolute;
        delegate.paint(&painter, option, names.index(0));
        return item;
    };
    // Laid out from right to left, 2027.jpg would show as jpg.2027. The window's delegate must
    // paint what a plain one paints from left to right.
    EXPECT_EQ(painted(*files.itemDelegate(), Qt::RightToLeft),
              painted(QStyledItemDelegate(), Qt::LeftToRight));
}

TEST(FileDialogs, DeleteNothing) {
    QTemporaryDir folder;
    ASSERT_TRUE(QDir(folder.path()).mkdir("photos"));
    QFileDialog dialog(nullptr, {}, folder.path());
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    dialog.selectFile("photos");
    int questions = 0, keys = 0;
    QTimer user;
    QObject::connect(&user, &QTimer::timeout, &user, [&] {
        if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            ++questions;
            return box->reject();
        }
        if (!dialog.isVisible())
            return;
        // The shortcuts were triggered at an earlier tick, so a question has had time to appear
        // before the dialog is closed.
        if (keys > 0)
            return dialog.reject();
        for (QShortcut* key : dialog.findChild<QListView*>("listView")->findChildren<QShortcut*>()) {
            ++keys;
            if (key->isEnabled())
                QMetaObject::invokeMethod(key, &QShortcut::activated, Qt::QueuedConnection);
        }
    });
    user.start(200);
    EXPECT_FALSE(ExecuteModal(dialog));
    // Without this check a list that has no shortcuts would pass unnoticed. Qt asks before it
    // deletes, so no question means that no deletion was begun.
    EXPECT_GT(keys, 0);
    EXPECT_EQ(questions, 0);
}

TEST(Windows, StayOnTheMonitor) {
    QWidget window;
    window.resize(100, 50);
    const TRect area = GetMonitorArea();
    // The window leaves 201 of the 301 pixels free, so it begins at 50 + 100.5, rounded up to 151.
    CenterWindowInRect(window, {50, 0, 351, 50});
    EXPECT_EQ(window.pos(), QPoint(151, 0));
    MoveWindowWithinMonitor(window, {area.Right - 10, 20});
    EXPECT_EQ(window.pos(), QPoint(area.Right - 100, 20));
    // A window wider than the monitor is cut to the width of the area instead of being centred
    // beyond both edges.
    window.resize(100000, 50);
    CenterFormOnMonitor(window);
    EXPECT_EQ(window.width(), area.Width());
    EXPECT_EQ(window.x(), area.Left);
}

}
