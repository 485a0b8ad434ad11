/*
 * Triggers the rich-text commands on the library's own TPXRichEdit and on Qt's text widgets, then
 * reads the outcome from the editor, the clipboard or the state of the command. The fixture fills
 * one own and one foreign editor with the same words, and For<Command>(editor) yields the command
 * that works on that editor. Most tests depend on the order of their steps, since a command acts
 * on the selection or the mode that the step before it left behind.
 */
#include <QClipboard>
#include <QPlainTextEdit>
#include <QTextEdit>

#include "actions/command_fixture.h"
#include "actions/pxxActionsRichEdit.h"
#include "support/printed_pages.h"

namespace pixolan {

namespace {

class TextCommands : public TCommandTest {
protected:
    TextCommands() {
        own.SetText("some words");
        foreign.setPlainText("some words");
    }

    TPXRichEdit own;
    QTextEdit foreign;
};

}

TEST_F(TextCommands, TheClipboardServesEveryKindOfEditor) {
    QLineEdit line("some words");
    QPlainTextEdit plain("some words");
    for (QWidget* edit : std::vector<QWidget*>{&own, &foreign, &line, &plain}) {
        SCOPED_TRACE(edit->metaObject()->className());
        // Empties the clipboard before copying, so an empty result means that the editor had
        // nothing to copy, not that an older text was read. It also leaves the whole text
        // selected.
        const auto text = [&] {
            QApplication::clipboard()->setText({});
            For<TPXRichEditSelectAll>(*edit).trigger();
            For<TPXRichEditCopy>(*edit).trigger();
            return QApplication::clipboard()->text();
        };
        // Nothing is selected yet, so there is nothing to cut.
        EXPECT_FALSE(For<TPXRichEditCut>(*edit).Enabled());
        EXPECT_EQ(For<TPXRichEditBold>(*edit).Enabled(), edit == &own || edit == &foreign);
        EXPECT_EQ(text(), "some words");
        // Deletes the selection that text() left, which is the whole text. The later paste
        // replaces such a selection in the same way, so no old word remains beside the new one.
        For<TPXRichEditDelete>(*edit).trigger();
        EXPECT_EQ(text(), "");
        For<TPXRichEditUndo>(*edit).trigger();
        EXPECT_EQ(text(), "some words");
        QApplication::clipboard()->setText("другие");
        For<TPXRichEditPaste>(*edit).trigger();
        EXPECT_EQ(text(), "другие");
    }
}

TEST_F(TextCommands, FormatsAreSwitchedAndShownUnlessTheTextIsReadOnly) {
    for (QWidget* edit : std::vector<QWidget*>{&own, &foreign}) {
        For<TPXRichEditSelectAll>(*edit).trigger();
        std::vector<TPXAction*> switches{&For<TPXRichEditBold>(*edit), &For<TPXRichEditItalic>(*edit),
                                         &For<TPXRichEditUnderline>(*edit), &For<TPXRichEditBullets>(*edit)};
        if (edit == &own)
            switches.push_back(&For<TPXRichEditNumbering>(*edit));
        // The text starts without formats, so the first trigger switches one on and the second
        // takes it off.
        for (TPXAction* command : switches)
            for (const bool on : {true, false}) {
                command->trigger();
                EXPECT_EQ(IsChecked(*command), on) << qPrintable(command->Caption());
            }
        switches.push_back(&For<TPXRichEditAlignCenter>(*edit));
        switches.back()->trigger();
        EXPECT_TRUE(IsChecked(*switches.back()) && !For<TPXRichEditAlignLeft>(*edit).Checked());
        For<TPXRichEditZoomIn>(*edit).trigger();
        EXPECT_EQ(TEditor(*edit).Zoom(), 150);

        edit == &own ? own.SetReadOnly(true) : foreign.setReadOnly(true);
        switches.push_back(&For<TPXRichEditRemoveFormatting>(*edit));
        for (TPXAction* command : switches)
            EXPECT_FALSE(IsEnabled(*command)) << qPrintable(command->Caption());
    }
    // A read-only editor would leave the alignment command disabled.
    own.SetReadOnly(false);
    own.SetBiDiMode(bdRightToLeft);
    // In right-to-left text the two sides are exchanged, so the command for the left ends with the
    // one for the right checked.
    For<TPXRichEditAlignLeft>(own).trigger();
    EXPECT_TRUE(For<TPXRichEditAlignRight>(own).Checked());
}

TEST_F(TextCommands, ACancelledPromptInsertsNoLink) {
    auto& link = For<TPXRichEditInsertLink>(own);
    Answer(link, "https://example.org");
    const QString text = own.RTFText();
    EXPECT_TRUE(text.contains("example.org"));
    // No answer stands for a cancelled prompt. Comparing the whole RTF also reveals a change of
    // format.
    Answer(link, std::nullopt);
    EXPECT_EQ(own.RTFText(), text);
    EXPECT_FALSE(For<TPXRichEditInsertLink>(foreign).isVisible());
}

TEST_F(TextCommands, AFailedSaveIsTold) {
    auto& save = For<TPXRichEditSave>(own);
    own.SetModified(true);
    own.SetFilename(Path("missing/letter.rtf"));
    save.Execute();
    EXPECT_EQ(Complaints(), QStringList{"Unable to save to " + own.Filename()});
    own.SetFilename(Path("letter.rtf"));
    save.trigger();
    EXPECT_TRUE(Bytes("letter.rtf").contains("some words"));
    // The successful save leaves nothing modified, so there is nothing more to save.
    EXPECT_FALSE(save.Enabled());
}

TEST_F(TextCommands, QtsEditorIsPrintedOnAsManyPagesAsItNeeds) {
    const TPrintedPages printed;
    // The hundred line breaks push the last word off the first page. Form feeds part the pages in
    // the printed text.
    foreign.setPlainText("top" + QString(100, u'\n') + "last");
    TEditor(foreign).Print("letter");
    const QStringList pages = printed.Text().split(u'\f', Qt::SkipEmptyParts);
    ASSERT_GT(pages.size(), 1);
    EXPECT_EQ(pages.first().trimmed(), "top");
    EXPECT_EQ(pages.last().trimmed(), "last");
}

}
