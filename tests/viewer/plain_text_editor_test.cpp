/*
 * Sends key events to a TPXEdit and compares what its handlers hear with what is typed, and checks
 * that the edit grows to fit its text but keeps its height afterwards. The last test opens the
 * editor of a text layer in a TPixolanView and closes it behind a dialog, to see where the
 * keyboard goes.
 */
#include "viewer/layers/plain_text_editor.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>

#include <gtest/gtest.h>

#include "layers/kinds/text_layer.h"
#include "support/waiting.h"
#include "viewer/pixolanview.h"

namespace pixolan {
namespace {

void Press(QWidget& widget, int key, const QString& text) {
    QKeyEvent press(QEvent::KeyPress, key, Qt::NoModifier, text);
    QApplication::sendEvent(&widget, &press);
    QKeyEvent release(QEvent::KeyRelease, key, Qt::NoModifier, text);
    QApplication::sendEvent(&widget, &release);
}

TEST(PlainTextEditor, TabIsHeardButNeverTyped) {
    TPXEdit edit;
    std::vector<int> heard;
    edit.OnKeyUp = [&](uint16_t& key, TShiftState) { heard.push_back(key); };
    edit.OnKeyDown = [](uint16_t& key, TShiftState) {
        // Setting the key to 0 swallows it: x is not typed, though its release is still heard.
        if (key == 'X')
            key = 0;
    };
    Press(edit, Qt::Key_A, "a");
    Press(edit, Qt::Key_Tab, "\t");
    Press(edit, Qt::Key_X, "x");
    Press(edit, Qt::Key_Home, {});
    Press(edit, Qt::Key_B, "b");
    // Home moves the caret to the front, so b lands before a.
    EXPECT_EQ(edit.toPlainText(), "ba");
    EXPECT_EQ(heard, (std::vector<int>{'A', VK_TAB, 'X', VK_HOME, 'B'}));
}

TEST(PlainTextEditor, GrowsWithItsTextAndNeverShrinks) {
    TPXEdit edit;
    edit.resize(200, 30);
    edit.setPlainText("1\n2\n3\n4\n5\n6");
    edit.EnlargeToFitText();
    // Six lines of text and 8 pixels for the borders.
    EXPECT_EQ(edit.height(), 6 * QFontMetrics(edit.font()).height() + 8);
    const int height = edit.height();
    edit.setPlainText("1");
    edit.EnlargeToFitText();
    EXPECT_EQ(edit.height(), height);
}

TEST(PlainTextEditor, LeavesTheKeyboardToItsViewAlsoBehindADialog) {
    QWidget window, dialog;
    TPixolanView view(&window);
    QLineEdit next(&window);
    view.resize(300, 200);
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
    for (const bool isFormatted : {false, true}) {
        text.SetEnableFormatting(isFormatted);
        window.show();
        window.activateWindow();
        view.LayersActivateTextEditor(1);
        ASSERT_TRUE(WaitUntil([&] { return view.LayersTextEditor()->hasFocus(); }));
        dialog.show();
        dialog.activateWindow();
        ASSERT_TRUE(WaitUntil([&] { return !view.LayersTextEditor()->hasFocus(); }));
        view.LayersCancelEditor(true);
        // The dialog is the active window, so the window is asked which of its own widgets will
        // get the keyboard. It must be the view and not the line edit after it.
        EXPECT_EQ(window.focusWidget(), &view) << isFormatted;
        dialog.hide();
    }
}

}

}
