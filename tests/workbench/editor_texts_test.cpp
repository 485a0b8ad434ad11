// Texts, captions and labels that the user writes on a picture.
#include <algorithm>

#include <QClipboard>
#include <QComboBox>
#include <QDockWidget>
#include <QMimeData>
#include <QSpinBox>
#include <QTextEdit>
#include <QToolBar>

#include "actions/pxxActions.h"
#include "actions/pxxActionsLayers.h"
#include "dialogs/hand.h"
#include "dialogs/pxxLayerProps.h"
#include "dialogs/pxxLayerPropsForm.h"
#include "foundation/geometry/geometry.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/model/layer_look.h"
#include "layers/pxxRichEdit.h"
#include "layers/rich_text/formatted_text.h"
#include "layers/rich_text/rich_text.h"
#include "viewer/layers/layer_turning.h"
#include "viewer/layers/word_room.h"
#include "viewer/services/picture_files.h"
#include "workbench/open_editor.h"

using namespace pixolan;

// Works on an open picture as a user would: clicks, drags, keys and commands make text layers, and
// the checks then read the layers back from the view. Layer 0 is the picture or the empty ground,
// so the first text has index 1. Typing goes to view.LayersTextEditor(), which belongs to the text
// being edited, and Escape, FinishEditing or a click elsewhere ends it. Where a test changes a
// layer directly, it calls DoLayerNotify with the kind of change, and that is the moment at which
// the box is adapted to its words. NoteIn looks for the first rich editor below a widget and gives
// null when there is none. The default for formatting and the keys in hand.held outlast a single
// step, so they are set back after use.
static TPXRichEdit* NoteIn(const QWidget& window) {
    for (QWidget* child : window.findChildren<QWidget*>())
        if (auto* note = dynamic_cast<TPXRichEdit*>(child))
            return note;
    return nullptr;
}

TEST_F(EditorWindow, AClickBeginsATextAndTheNextOneEndsIt) {
    TPixolanViewMouseCreateTextLayers tool;
    tool.SetPixolanView(&view);
    tool.Execute();
    // The click is given in coordinates of the view, but a layer has its position in those of the
    // picture. PointAt gives the place to compare with, and 8 pixels are allowed around it.
    const TPoint place{300, 200}, pointed = PointAt(place);
    hand.Click(place);
    // This stops the test on failure, because the next lines fetch layer 1 and type into its
    // editor.
    ASSERT_EQ(view.TextEditingLayer(), 1);
    EXPECT_NEAR(view.GetLayer(1).PosX(), pointed.X, 8);
    EXPECT_NEAR(view.GetLayer(1).PosY(), pointed.Y, 8);
    hand.Key(Qt::Key_A, "A", view.LayersTextEditor());
    hand.Drag({{500, 400}, {507, 405}}); // a hand moves a little as it clicks
    EXPECT_EQ(view.TextEditingLayer(), -1);
    // The picture and one text: the press that moved by 7 and 5 pixels ended the first text and
    // did not draw a box for a second one, although the tool for new texts is still on.
    EXPECT_EQ(view.LayersCount(), 2);

    // A click on a text edits that text.
    hand.Click({305, 205});
    Rest();
    EXPECT_EQ(view.TextEditingLayer(), 1);
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.LayersCount(), 2);

    // When all its words are deleted, the text is removed. One undo brings it back with its words.
    hand.Click({305, 205});
    Rest();
    // One Backspace is enough, since "A" is the whole text. The removal happens at the Escape that
    // follows, not while the user may still go on typing.
    hand.Key(Qt::Key_Backspace, {}, view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.LayersCount(), 1);
    view.Proc().Undo();
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(1)).Text(), "A");

    // A new text without words is removed without a trace.
    const int steps = view.Proc().UndoCount();
    // This place is well below the text near 300, 200. A click on that one would edit it instead
    // of beginning a new text.
    hand.Click({300, 600});
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.LayersCount(), 2);
    // The count of steps must not grow either, or the next undo would seem to do nothing.
    EXPECT_EQ(view.Proc().UndoCount(), steps);

    // Escape ends editing and keeps the words. After that, commands such as turning apply to the picture.
    hand.Click({300, 600});
    hand.Key(Qt::Key_B, "B", view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    EXPECT_EQ(view.TextEditingLayer(), -1);
    EXPECT_EQ(view.LayersCount(), 3);
    // Making the layer and typing into it count as one step. One undo leads from 3 layers back to
    // 2, and one redo brings back the layer together with its "B".
    view.Proc().Undo();
    EXPECT_EQ(view.LayersCount(), 2) << "not only its words go";
    view.Proc().Redo();
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(2)).Text(), "B");
    hand.Click({305, 605});
    Rest();
    EXPECT_EQ(view.TextEditingLayer(), 2);
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    TPixolanViewRotateLeft turn;
    turn.SetPixolanView(&view);
    EXPECT_TRUE(turn.Execute());
    // The picture is 3000 wide and 2000 high, so a quarter turn makes its old height the new
    // width. This shows that the command reached the picture and not the text edited before.
    EXPECT_EQ(view.GetLayer(0).Width(), 2000);
    // Commands may also apply to a pasted picture that is selected together with the text.
    TPXBitmap black(100, 100, clBlack);
    const int pasted = view.LayersAdd(black);
    // Both layers are selected and the text is made the current one, so the command has to find
    // the layer in the selection that it can work on.
    view.SetLayersSelectedList({1, pasted});
    view.SetLayersCurrent(1);
    TPixolanViewNegative negative;
    negative.SetPixolanView(&view);
    EXPECT_TRUE(negative.Execute());
    // The current layer has moved from the text to the pasted picture. Its black, 0 in each
    // channel, becomes 255 there, which the next check sees.
    EXPECT_EQ(view.LayersCurrent(), pasted);
    EXPECT_EQ(Shown(), (TRGB{255, 255, 255}));
    // The user can't paint on a text that undo has selected again.
    view.SetMouseInteractGeneral({miBrushTool});
    // Makes the text current while the brush is on, which is the state that undo can lead to. The
    // view is expected to go to layer 0 by itself.
    view.SetLayersCurrentEx(1, false, /*deselectOthers=*/true, true);
    Rest();
    EXPECT_EQ(view.LayersCurrent(), 0);
    view.SetLayersCurrent(pasted);
    hand.Key(Qt::Key_Escape);
    EXPECT_FALSE(view.MouseInteractGeneral().Has(miBrushTool)) << "it would paint below the pasted picture";
    EXPECT_EQ(view.LayersCurrent(), 0);
}

TEST_F(EditorWindow, NamesAreWrittenCloseToOneAnother) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    // The clicks are at 100, 200 and 300 on the same height. If the box around a short name
    // reached 100 pixels to the right, the next click would edit that name, and the index would
    // stay behind person.
    for (const int person : {1, 2, 3}) {
        hand.Click({100 * person, 300});
        Rest();
        ASSERT_EQ(view.TextEditingLayer(), person);
        hand.Key(Qt::Key_A, "A", view.LayersTextEditor());
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    }
}

TEST_F(EditorWindow, AClickedTextIsAsWideAsTheUserWants) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Click({300, 300});
    // The key code is the same for each letter. What arrives in the text is the string that goes
    // with it.
    for (const QChar letter : QString("Bernadette A"))
        hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(1));
    const TRect box = text.LayerRect();

    view.SetZoom(400);
    // The zoom is set first because XBmp2Scr depends on it. The line then scrolls the left edge of
    // the box to the middle of the view: with that edge at 900 and a view 800 wide, it scrolls by
    // 900 - 400 = 500, and the edge is seen at 400.
    view.SetViewXY(view.ViewX() + view.XBmp2Scr(box.Left) - view.ClientWidth() / 2, view.ViewY());
    // Makes sure that the case really occurs: the box must end to the right of the view, or the
    // check of Size to Fit would prove nothing.
    ASSERT_GT(view.XBmp2Scr(box.Right), view.ClientWidth());
    TPXLayerSizeToFit fit;
    fit.BindTo(&view);
    ASSERT_TRUE(fit.Execute());
    EXPECT_EQ(text.ShownLines().Text, "Bernadette A") << "it goes on outside the view";
    // The width for the dialog is counted from the box as it was before the fit, so the fit is
    // taken back.
    view.Proc().Undo();

    const int narrower = box.Width() - 20;
    // This has to exist before the dialog is opened, because it fills in the width and accepts
    // while the call below is still showing the dialog.
    const hand::TInDialog<TPXLayerPropertiesDlg> user([&](TPXLayerPropertiesDlg& dialog) {
        dialog.PXLayerProps->Frame().updWidth->setValue(narrower);
        dialog.accept();
    });
    ASSERT_TRUE(view.LayersShowPropertiesDialog(1));
    // The wish of the user counts: the box stays 20 narrower than typing had made it and does not
    // grow back to hold the words on one line.
    EXPECT_EQ(view.GetLayer(1).Width(), narrower);
}

TEST_F(EditorWindow, AnAlignedNameStaysInItsPlaceWhenWordsAreAdded) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Click({300, 300});
    hand.Key(Qt::Key_A, "Anna", view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(1));
    // The second value is the share of the width at which the text is anchored: the middle for
    // centred words, the right edge for those at the right.
    for (const auto& [alignment, share] : {std::pair{pxjCenter, 0.5}, {pxjRight, 1.0}}) {
        text.SetAlignment(alignment);
        const TRect before = text.LayerRect();
        text.ActivateEditor();
        hand.Key(Qt::Key_A, " B", view.LayersTextEditor());
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        const TRect after = text.LayerRect();
        EXPECT_GT(after.Width(), before.Width());
        // The anchor must not move. A centred box from 100 to 200 that becomes 140 wide has to
        // begin at 80, so that its middle stays at 150; one aligned to the right has to begin at
        // 60 and still end at 200.
        EXPECT_NEAR(after.Left + share * after.Width(), before.Left + share * before.Width(), 1);
    }
    // The user changes the alignment while typing.
    text.SetEnableFormatting(true);
    text.ActivateEditor();
    // Formatting was switched on before the editor was opened, so a rich editor is expected here.
    // A cast to a reference throws if it is another kind.
    auto& editor = dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor());
    hand.Key(Qt::Key_A, " C", &editor);
    const double left = text.PosXD();
    // Everything is selected so that the alignment reaches the whole text. Afterwards the caret
    // has to go to the end, because typing " D" over a selection would replace the words.
    editor.SelectAll();
    editor.Paragraph().SetAlignment(paLeftJustify);
    editor.SetSelStart(editor.GetTextLengthEx());
    hand.Key(Qt::Key_A, " D", &editor);
    // The text was aligned to the right until now. From the change on, its left edge is the
    // anchor, although the editor has been open the whole time.
    EXPECT_NEAR(text.PosXD(), left, 1);
}

// Arabic words begin at the right by themselves.
TEST_F(EditorWindow, ATextStandsWhereItsPropertiesAndItsToolbarSay) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    for (const auto& [word, start] : {std::pair("Anna", pxjLeft), {"سلام", pxjRight}}) {
        hand.Drag({{100, 300}, {600, 400}});
        const int index = view.TextEditingLayer();
        auto& text = static_cast<TPXTextLayer&>(view.GetLayer(index));
        // The editor is closed before formatting is switched on and opened again afterwards, so
        // that the word is typed into an editor for formatted text. The layer has to survive this
        // while still empty, since text refers to it for the rest of the round.
        view.LayersCancelEditor(false);
        text.SetEnableFormatting(true);
        text.ActivateEditor();
        hand.Key(Qt::Key_A, word, view.LayersTextEditor());
        view.LayersCancelEditor(true);
        // Compares the middle of the visible letters with thirds of the box. In a box 600 wide,
        // left means a middle below 200 and right one above 400. For centred words both
        // comparisons have to be false, so the two checks cover the three sides.
        const auto expectAt = [&](TPXAlignment side) {
            const TRect box = text.LayerRect(), words = SeenRect(text);
            const double middle = (words.Left + words.Right) / 2.0 - box.Left;
            EXPECT_EQ(middle < box.Width() / 3.0, side == pxjLeft) << word << side;
            EXPECT_EQ(middle > box.Width() / 1.5, side == pxjRight) << word << side;
        };
        TPXAlignment shown = start;
        const auto choose = [&](TPXAlignment side) {
            const hand::TInDialog<TPXLayerPropertiesDlg> user([&](TPXLayerPropertiesDlg& dialog) {
                QComboBox& list = *dialog.PXLayerProps->Frame().cmbAlignment;
                // The entries of the list stand in the order of TPXAlignment, so a value serves as
                // an index. The dialog must open with the side chosen last, whether that was done
                // in the dialog or in the editor.
                EXPECT_EQ(list.currentIndex(), shown) << word;
                list.setCurrentIndex(side);
                dialog.accept();
            });
            EXPECT_TRUE(view.LayersShowPropertiesDialog(index));
            expectAt(side);
        };
        const auto chooseInToolbar = [&](TPXAlignment side) {
            text.ActivateEditor();
            auto& editor = dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor());
            // The cast relies on both enumerations having the same numbers for left, right and
            // centre. If one of them is put into another order, the wrong side is set here.
            editor.Paragraph().SetAlignment(TPXParaAlignment(side));
            view.LayersCancelEditor(true);
            expectAt(shown = side);
        };
        expectAt(start);
        // For "Anna" the first choice repeats the side it already has. For the Arabic word it
        // overrules the side at which that script begins by itself.
        for (const TPXAlignment side : {pxjLeft, pxjCenter, pxjLeft, pxjRight, pxjCenter}) {
            choose(side);
            shown = side;
        }
        for (const TPXAlignment side : {pxjLeft, pxjRight, pxjCenter})
            chooseInToolbar(side);
        choose(pxjLeft);
        chooseInToolbar(pxjRight);
        // Left was chosen in the dialog and then right in the editor. Without formatting, the
        // later choice has to hold.
        text.SetTextProperties(pxtaRemoveFormatting, 0);
        expectAt(pxjRight);
        text.ActivateEditor();
        const auto& editor = dynamic_cast<QTextEdit&>(*view.LayersTextEditor());
        // An editor that is opened again has to agree with the layer: its caret stands in the
        // right half.
        EXPECT_GT(editor.cursorRect().x(), editor.width() / 2) << word;
        view.LayersCancelEditor(false);
    }
}

TEST_F(EditorWindow, AWordBeginsWhereOneClicksAlsoNearTheEdge) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    for (const TPoint pixel : {TPoint{1000, 300}, {1900, 600}, {2600, 900}, {2850, 1850}}) {
        SCOPED_TRACE(pixel.X);
        hand.Click({view.XBmp2Scr(pixel.X), view.YBmp2Scr(pixel.Y)});
        ASSERT_GT(view.TextEditingLayer(), 0);
        // The layer is fetched while it is being edited, because after Escape TextEditingLayer no
        // longer tells its index.
        TPXLayer& text = view.GetLayer(view.TextEditingLayer());
        hand.Key(Qt::Key_A, "A", view.LayersTextEditor());
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        const TRect words = SeenRect(text), picture = view.GetLayer(0).LayerRect();
        EXPECT_NEAR(words.Left, pixel.X, 20);
        // Near the lower edge the words have to move up to stay in the picture, which is 2000
        // high: a click at 1850 is expected to give words at about 1820, while 300, 600 and 900
        // are kept.
        EXPECT_NEAR(words.Top, std::min(pixel.Y, 2000 - 180), 60);
        // The intersection equals the words themselves exactly when no part of them lies outside
        // the picture.
        EXPECT_EQ(Intersection(words, picture), words);
        EXPECT_LE(text.LayerRect().Right, picture.Right) << "its handles can be reached";
    }
}

// A name is then in the middle of a portrait when it is centred.
TEST_F(EditorWindow, ABoxThatIsDraggedAcrossThePictureIsAsWideAsThat) {
    ASSERT_TRUE(TPXBitmap(1000, 2000, clBlue).Write(folder.filePath("portrait.png")));
    ASSERT_TRUE(window.Open(folder.filePath("portrait.png")));
    for (const int right : {950, 1100}) {
        view.SetMouseInteractLayers({mlCreateTextLayers});
        // The drag begins 100 pixels left of the picture, and in the second round it also ends 100
        // pixels beyond its width of 1000.
        hand.Drag({{view.XBmp2Scr(-100), view.YBmp2Scr(1500)}, {view.XBmp2Scr(right), view.YBmp2Scr(1700)}});
        ASSERT_GT(view.TextEditingLayer(), 0);
        hand.Key(Qt::Key_A, "A", view.LayersTextEditor());
        const TRect box = view.GetLayer(view.TextEditingLayer()).LayerRect();
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        EXPECT_EQ(box.Left, 0);
        // The box is cut to the picture: 950 stays, 1100 becomes 1000. The 3 pixels leave room for
        // rounding between the view and the picture.
        EXPECT_NEAR(box.Right, std::min(right, 1000), 3);
    }
}

TEST_F(EditorWindow, ACentredTextInABoxBeyondTheEdgeStaysWhereItIsCorrected) {
    // The boxes reach from -400 to 1200 and from 1800 to 3400, over the left and the right edge of
    // a picture 3000 wide. Their middles, 400 and 2600, are inside, and there the words have to
    // stay. A box that was pushed into the picture would take its centred words along.
    for (const int left : {-400, 1800}) {
        const int index = view.LayersAdd(pxlkText, left, 500, left + 1600, 700);
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(index));
        text.SetBounds(left, 500, 1600, 200);
        text.SetAlignment(pxjCenter);
        text.SetText("Pier");
        text.ActivateEditor();
        hand.Key(Qt::Key_A, "a", view.LayersTextEditor());
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        const TRect words = SeenRect(text);
        EXPECT_NEAR((words.Left + words.Right) / 2, left + 800, 5);
    }
}

TEST_F(EditorWindow, ADrawingWithoutAPictureGetsTextsByAClick) {
    view.ResetState();
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Click({300, 200});
    // Layer 0 is there without a picture too, so the first text still has index 1.
    ASSERT_EQ(view.TextEditingLayer(), 1);
    for (const QChar letter : QString("Bernadette"))
        hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(1)).ShownLines().Text, "Bernadette");
}

TEST_F(EditorWindow, ACaptionAtTheEdgeGoesOnInWholeWordsAndInSight) {
    const TRect picture = view.GetLayer(0).LayerRect();
    const auto type = [&](const QString& words) {
        for (const QChar letter : words)
            hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
    };
    const auto expectWhole = [&](TPXTextLayer& text, const QString& lines) {
        // Carriage returns are taken out, so the expected lines can be written with line feeds
        // alone.
        EXPECT_EQ(text.ShownLines().Text.remove(u'\r'), lines);
        EXPECT_EQ(Intersection(text.LayerRect(), picture), text.LayerRect()) << "with its handles";
    };
    const auto write = [&](TPoint pixel) {
        view.SetMouseInteractLayers({mlCreateTextLayers});
        hand.Click({view.XBmp2Scr(pixel.X), view.YBmp2Scr(pixel.Y)});
        ASSERT_GT(view.TextEditingLayer(), 0);
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.TextEditingLayer()));
        type("Pier");
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        expectWhole(text, "Pier");
        const TRect first = text.LayerRect();

        text.ActivateEditor();
        type(" seven of Copenhagen");
        // The line has to break before a whole word. The same break is expected wherever the
        // caption began, also at 300, 300, far from the right edge.
        expectWhole(text, "Pier seven of\nCopenhagen");
        // Return with Shift adds a line to the text. The key has to be released again at once,
        // because hand.held goes along with the keys and clicks that follow.
        hand.held = Qt::ShiftModifier;
        hand.Key(Qt::Key_Return, "\r", view.LayersTextEditor());
        hand.held = {};
        expectWhole(text, "Pier seven of\nCopenhagen\n");
        const TRect written = text.LayerRect();
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        // The box already has its final size during typing, so ending it must not make the caption
        // jump.
        EXPECT_EQ(text.LayerRect(), written);
        view.Proc().Undo();
        // One undo takes back the whole second round of typing, the added words and the empty
        // line, and restores the box of "Pier" alone.
        EXPECT_EQ(view.GetLayer(1).LayerRect(), first);
    };
    for (const bool formatted : {true, false}) {
        // A new text takes this default over when it is made, so it has to be set before write.
        // The setting is global; the loop ends with false.
        PXGlobalSettings().SetDefaultLayerEnableFormatting(formatted);
        for (const TPoint pixel : {TPoint{300, 300}, {1900, 600}, {2700, 900}, {2850, 1950}, {300, 1950}}) {
            SCOPED_TRACE(testing::Message() << formatted << ": " << pixel.X << ", " << pixel.Y);
            write(pixel);
            auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
            const int letters = SeenRect(text).Height();
            // A plain text takes its letters from the font of the layer, a formatted one from its
            // RTF. The latter therefore gets new RTF below, where fs400 means 200 points, since
            // RTF counts in half points.
            text.Font()->SetHeight(text.Font()->Height() * 2);
            if (formatted)
                text.SetRichText(R"({\rtf1\fs400 Pier})");
            view.DoLayerNotify(1, pxlEditedProps);
            expectWhole(text, "Pier");
            EXPECT_GT(SeenRect(text).Height(), letters * 3 / 2);
            // The layer is removed so that the next place finds its text at index 1 again.
            view.LayersRemove(1);
        }
    }
}

TEST_F(EditorWindow, ATextThatIsMadeNarrowerOrLowerKeepsItsLastLines) {
    const int index = view.LayersAdd(pxlkText, 100, 100, 900, 200);
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(index));
    text.SetEnableFormatting(true);
    text.SetRichText(R"({\rtf1\fs120 one two three four five six seven eight nine ten})");
    for (const TSize box : {TSize{400, 200}, TSize{600, 20}}) {
        text.SetBounds(100, 100, box.Width, box.Height);
        // The width is the choice of the user and is kept, at 400 and then at 600. The height
        // gives way: ten words of 60 points in a box only 20 high have to make it higher than 200,
        // or the last lines would be cut off.
        view.DoLayerNotify(index, pxlResized);
        EXPECT_EQ(text.Width(), box.Width);
        EXPECT_GE(text.Height(), text.SizeOfText(/*lengthenOnly=*/true).Height);
        EXPECT_GT(text.Height(), 200);
    }
}

TEST_F(EditorWindow, ATitleStaysOneLineWithLargerLettersWhileThePictureHasRoom) {
    for (const bool formatted : {true, false})
        for (const std::vector<double>& turns : {std::vector<double>{0}, {90}, {200}, {90, 0}}) {
            SCOPED_TRACE(testing::Message() << formatted << " by " << turns.front() << ", " << turns.back());
            PXGlobalSettings().SetDefaultLayerEnableFormatting(formatted);
            view.SetMouseInteractLayers({mlCreateTextLayers});
            hand.Click({view.XBmp2Scr(300), view.YBmp2Scr(300)});
            ASSERT_EQ(view.TextEditingLayer(), 1);
            for (const QChar letter : QString("Summer in Rome"))
                hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
            view.FinishEditing();
            auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
            // Measures an upright copy, because the visible box of a slanted line mixes its length
            // with its height. The layer in the view is not touched.
            const auto lineHeight = [&text] {
                TPXTextLayer upright(text.Owner());
                upright.Assign(text);
                upright.SetRotate(0);
                return SeenRect(upright).Height();
            };
            const int before = lineHeight();
            for (const double degrees : turns) {
                text.SetRotate(degrees);
                view.DoLayerNotify(1, pxlRotated);
            }
            // The height of a font can be negative, as in other tests here, so sizes are compared
            // without their sign.
            const int letters = std::abs(text.Font()->Height());
            for (const int factor : {2, 4}) {
                text.ActivateEditor();
                // The cast gives null for a plain text. Its letters are enlarged after editing
                // instead, by the key in the loop below, which in turn does nothing for a
                // formatted one.
                if (auto* editor = dynamic_cast<TPXRichEdit*>(view.LayersTextEditor())) {
                    editor->SelectAll();
                    editor->SelAttributes().SetSize(editor->SelAttributes().Size() * 2);
                }
                view.FinishEditing();
                hand.held = Qt::ControlModifier;
                while (!formatted && std::abs(text.Font()->Height()) < letters * factor)
                    hand.Key(Qt::Key_Period);
                hand.held = {};
                const int now = lineHeight();
                EXPECT_GE(now, before * factor * 9 / 10);
                EXPECT_EQ(now > before * factor * 3 / 2, factor == 4) << "it has two lines";
                EXPECT_EQ(Intersection(DrawnRect(text), view.GetLayer(0).LayerRect()), DrawnRect(text));
            }
            view.LayersRemove(1);
        }
}

// Letters don't become wider in quite the same proportion as they become higher.
TEST_F(EditorWindow, ATitleThatJustFitsOneLineDoesSoAtEachSize) {
    PXGlobalSettings().SetDefaultLayerEnableFormatting(true);
    ASSERT_TRUE(TPXBitmap(640, 480, clRed).Write(folder.filePath("small.png")));
    window.GoTo(folder.filePath("small.png"));
    // The number of narrow letters at the end changes the width of the title in small steps, so
    // that some titles come very close to the width that one line can have.
    for (const int narrow : {3, 4, 5, 16}) {
        const QString title = (narrow < 16 ? "Our summer in Rom" : "Café del Sol y") + QString(narrow, 'i');
        SCOPED_TRACE(title.toStdString());
        view.SetMouseInteractLayers({mlCreateTextLayers});
        hand.Click({view.XBmp2Scr(20), view.YBmp2Scr(100)});
        ASSERT_EQ(view.TextEditingLayer(), 1);
        for (const QChar letter : title)
            hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
        view.FinishEditing();
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
        const double line = 1.5 * text.LetterHeight();
        // A title that already has two lines at first has nothing to prove, so the loop below is
        // skipped for it.
        const bool isOneLine = SeenRect(text).Height() < line;
        const double before = text.LetterHeight();
        for (int step = 0; isOneLine && step < 12; ++step) {
            hand.held = Qt::ControlModifier;
            hand.Key(Qt::Key_Period);
            hand.held = {};
            // The limit of one and a half lines grows with the letters. From a height of 20 to 24
            // it goes from 30 to 36, while a second line would need about 48.
            EXPECT_LT(SeenRect(text).Height(), line * text.LetterHeight() / before) << text.LetterHeight();
        }
        view.LayersRemove(1);
    }
    // The setting is global and would otherwise reach the tests that run after this one.
    PXGlobalSettings().SetDefaultLayerEnableFormatting(false);
}

TEST_F(EditorWindow, TheKeyForLargerLettersChangesNothingWhenNoTitleIsSelected) {
    hand.held = Qt::ControlModifier;
    hand.Key(Qt::Key_Period);
    // Not even a step without effect may be recorded, or undo would be offered for nothing.
    EXPECT_FALSE(view.Proc().CanUndo());
}

TEST_F(EditorWindow, TheWheelLeavesTheTextThatIsWrittenInTheScaleOfThePicture) {
    PXGlobalSettings().SetDefaultLayerEnableFormatting(true);
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Click({view.XBmp2Scr(900), view.YBmp2Scr(900)});
    // The default matters just for the click that makes the text. It is set back at once, before a
    // failing cast could leave the test.
    PXGlobalSettings().SetDefaultLayerEnableFormatting(false);
    auto& editor = dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor());
    hand.Key(Qt::Key_A, "Anna", &editor);
    const int zoom = editor.Zoom();
    const QPointF middle = editor.rect().center();
    // Sends one notch of the wheel, 120 in the units of Qt, with Ctrl held and straight to the
    // editor. Its own zoom has to follow the picture, or the letters would be shown in another
    // size than they will have there.
    QWheelEvent event(middle, editor.mapToGlobal(middle), {}, {0, 120}, Qt::NoButton, Qt::ControlModifier,
                      Qt::NoScrollPhase, false);
    QApplication::sendEvent(&editor, &event);
    EXPECT_EQ(editor.Zoom(), zoom);
}

TEST_F(EditorWindow, LargerLettersLeaveTheWordsOfACaptionWhole) {
    const TRect picture = view.GetLayer(0).LayerRect();
    const auto enlargeInEditor = [&](TPXTextLayer& text, double factor) {
        text.ActivateEditor();
        auto& editor = dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor());
        editor.SelectAll();
        // The sizes are whole numbers, so the product is cut off. The tolerance in the check of
        // the line has to cover that as well.
        editor.SelAttributes().SetSize(int(editor.SelAttributes().Size() * factor));
        view.FinishEditing();
    };
    const auto enlargeInProperties = [&](TPXTextLayer& text, double factor) {
        text.Font()->SetHeight(int(text.Font()->Height() * factor));
        view.DoLayerNotify(1, pxlEditedProps);
    };
    for (const bool formatted : {true, false}) {
        PXGlobalSettings().SetDefaultLayerEnableFormatting(formatted);
        // Two lambdas have different types, so one of them is wrapped in a std::function to give
        // the conditional a common type.
        const std::function<void(TPXTextLayer&, double)> enlarge =
            formatted ? std::function(enlargeInEditor) : enlargeInProperties;
        for (const TPoint pixel : {TPoint{300, 300}, {2700, 900}, {2850, 1950}})
            for (const double degrees : {0, 90}) {
                SCOPED_TRACE(testing::Message() << formatted << ": " << pixel.X << ", by " << degrees);
                view.SetMouseInteractLayers({mlCreateTextLayers});
                hand.Click({view.XBmp2Scr(pixel.X), view.YBmp2Scr(pixel.Y)});
                ASSERT_EQ(view.TextEditingLayer(), 1);
                for (const QChar letter : QString("Copenhagen"))
                    hand.Key(Qt::Key_A, QString(letter), view.LayersTextEditor());
                hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
                auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(1));
                text.SetRotate(degrees);
                view.DoLayerNotify(1, pxlRotated);
                const auto line = [&] {
                    // A line turned by 90 degrees runs from top to bottom, so its length is the
                    // height of what is seen.
                    return degrees == 0 ? SeenRect(text).Width() : SeenRect(text).Height();
                };
                const int before = line();
                // The factors apply one after the other: 2, then 2.4, then 1.2 times the first
                // size. The line therefore ends longer than it began, which is checked after the
                // loop.
                for (const double factor : {2.0, 1.2, 0.5}) {
                    const int last = line();
                    enlarge(text, factor);
                    // A tolerance of 5 percent. A word broken into two lines would miss it
                    // clearly, as the visible line would then be much shorter than the factor
                    // asks.
                    EXPECT_NEAR(line(), last * factor, last * factor / 20);
                    EXPECT_TRUE(degrees != 0 || Intersection(text.LayerRect(), picture) == text.LayerRect());
                }
                EXPECT_GT(line(), before);
                view.LayersRemove(1);
            }
    }
}

// Manuals number their steps.
TEST_F(EditorWindow, ANumberInACircleLeavesItRoundAndTheNextOneIsLikeIt) {
    const auto write = [&](const QString& number) -> TPXTextLayer& {
        // The picture is made current and the tool is chosen anew for each number, since the drag
        // begins at the same place where the earlier numbers lie.
        view.SetLayersCurrentEx(0, true, true, true);
        view.SetMouseInteractLayers({mlCreateTextLayers});
        hand.Drag({{300, 200}, {350, 250}});
        hand.Key(Qt::Key_1, number, view.LayersTextEditor());
        hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
        Rest();
        return dynamic_cast<TPXTextLayer&>(*view.CurrentLayer());
    };
    TPXTextLayer& first = write("1");
    const int side = first.Width();
    first.SetFillColor(clYellow);
    first.SetBorderColor(clRed);
    first.SetBorderWidth(3);
    first.SetBorderShape(pxsEllipse);
    first.SetAlignment(pxjCenter);
    first.SetLayout(pxlCenter);
    // The whole look is set before this one call, so the size is worked out from the finished
    // circle and not from a state in between.
    view.DoLayerNotify(1, pxlEditedProps);
    EXPECT_EQ(first.Width(), first.Height());
    // The circle may be a little larger than the dragged box, so that the number fits in its
    // round: a side of 100 has to stay below 125.
    EXPECT_LT(first.Width(), side * 5 / 4);
    Rest();

    for (const char* number : {"2", "10", "Start", "Copenhageners"}) {
        TPXTextLayer& next = write(number);
        // Nothing was set on the new layer, so alignment and layout must come from the number
        // written before it.
        EXPECT_EQ(next.Alignment(), pxjCenter);
        EXPECT_EQ(next.Layout(), pxlCenter);
        EXPECT_EQ(next.Width(), next.Height()) << number;
        EXPECT_LT(next.Width(), side + next.LongestWord());
        // A side of 90 is too small for these texts within their border, even for "2". The box has
        // to grow by the same amount in both directions to remain a circle.
        next.SetBounds(300, 300, 90, 90);
        view.DoLayerNotify(next.LayerIndex(), pxlResized);
        EXPECT_EQ(next.Width(), next.Height()) << number;
        EXPECT_GT(next.Width(), 90);
        EXPECT_EQ(next.ShownLines().Text, number);
    }
    first.Font()->SetHeight(-20);
    for (const auto& [text, height] : {std::pair(QString("words ").repeated(50), 400), {"1", 20}}) {
        first.SetText(text);
        first.SetBounds(300, 300, 400, height);
        view.DoLayerNotify(1, pxlResized);
        // Neither case is a circle that has to grow: the first box is 400 by 400 and has room for
        // fifty short words, the second is 400 by 20 and was made flat on purpose. So the width is
        // kept.
        EXPECT_EQ(first.Width(), 400) << "a text that has room, and a flat ellipse";
    }
    first.SetText("a line with a few words");
    first.SetBounds(300, 300, 400, 60);
    view.DoLayerNotify(1, pxlResized);
    EXPECT_EQ(first.Height(), 60) << "a flat ellipse that has room";
    first.SetText("1");
    first.SizeToText();
    // Makes the tightest circle, as high as the box around the text is wide. The second digit then
    // no longer fits, and here the end of typing has to enlarge it, without a call to
    // DoLayerNotify by the test.
    first.SetHeight(first.Width());
    view.LayersActivateTextEditor(1);
    hand.Key(Qt::Key_0, "0", view.LayersTextEditor());
    hand.Key(Qt::Key_Escape, {}, view.LayersTextEditor());
    Rest();
    EXPECT_EQ(first.Text(), "10");
    EXPECT_EQ(first.Width(), first.Height()) << "a circle that is as wide as a box around its text";
    first.SetText(QString("words ").repeated(50));
    for (const TPXShape shape : {pxsEllipse, pxsStar5, pxsTriangle, pxsHeart}) {
        first.SetBorderShape(shape);
        first.SetBounds(300, 300, 50, 50);
        view.DoLayerNotify(1, pxlResized);
        EXPECT_EQ(first.Width(), first.Height()) << shape;
        // The shapes differ in how much room they leave for words, so no exact size is expected,
        // just equal sides and an upper limit that keeps the growth reasonable.
        EXPECT_LT(first.Width(), 400) << shape;
    }
    view.SetModified(false);
}

TEST_F(EditorWindow, AWordIsWholeInABoxThatWasNarrowerThanItsBorders) {
    auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 300, 300, 40, 40)));
    text.Font()->SetHeight(-30);
    text.SetText("Starting");
    text.SetBorderColor(clRed);
    // Borders of 30 on both sides take 60 pixels before a single letter has room, so the box has
    // to grow until the word stands on one line.
    text.SetBorderWidth(30);
    view.DoLayerNotify(text.LayerIndex(), pxlEditedProps);
    EXPECT_EQ(text.ShownLines().Text, "Starting");
    // The margins are shares of the box. With 0.3 on both sides, 0.4 of the width is left, so a
    // box made 100 wider gives the word just 40 more.
    text.SetHorzMargin(0.3);
    text.SetVertMargin(0.3);
    view.DoLayerNotify(text.LayerIndex(), pxlEditedProps);
    EXPECT_EQ(text.ShownLines().Text, "Starting");
    text.SetEnableFormatting(true);
    text.SetHorzMargin(0.2);
    text.SetVertMargin(0.2);
    text.SetText("");
    text.SetBounds(300, 300, 400, 40);
    text.ActivateEditor();
    for (const QChar letter : QString("Wide margins"))
        hand.Key(Qt::Key_A, letter, view.LayersTextEditor());
    view.FinishEditing();
    // The words are measured by an object of their own, which lays them out for the width that
    // FormattedTextRoom asks about.
    TPXRichText words;
    words.SetRTFText(text.RichText());
    const TPXTextRoom room = text.FormattedTextRoom([&](int width) { return words.TextSize(width); });
    // The text has to end above the lower margin, whose height is room.Space.Y. One pixel is
    // allowed for rounding.
    EXPECT_LE(room.Text.Bottom, text.Height() - room.Space.Y + 1) << "the second line is in its margin";
    view.SetModified(false);
}

TEST_F(EditorWindow, ARotatedTextThatGrowsKeepsItsWordsWhole) {
    for (const TPXShape shape : {pxsRectangle, pxsEllipse})
        for (const double degrees : {30, 90, 135}) {
            SCOPED_TRACE(testing::Message() << int(shape) << " by " << degrees);
            // This layer is not added to the view and has no index there, so the test calls
            // MakeRoomForWords itself and not by way of DoLayerNotify.
            TPXTextLayer text(&view);
            text.SetEnableFormatting(true);
            text.SetRichText(R"({\rtf1\fs60 Starting in Copenhagen})");
            text.SetBorderShape(shape);
            text.SetBorderColor(clRed);
            text.SetHorzMargin(0.1);
            text.SetBounds(300, 300, 60, 40);
            text.SetRotate(degrees);
            MakeRoomForWords(text);
            TPXRichText word;
            word.SetRTFText(R"({\rtf1\fs60 Copenhagen})");
            // The box is wide enough when the longest word, measured alone in the same size, fits
            // the width at which lines break. The callback may return an empty size, since nothing
            // but that width is used here.
            EXPECT_GE(text.FormattedTextRoom([](int) { return TSize(); }).WrapWidth, word.TextSize(0).Width);
            const TRect box = text.LayerRect();
            // A second call must not change anything. Otherwise the box would creep larger with
            // each edit of the text.
            MakeRoomForWords(text);
            EXPECT_EQ(text.LayerRect(), box) << "it has room already";
            text.SetHorzMargin(0.6); // no box is large enough
            // Margins of 0.6 on both sides ask for 1.2 times the width, whatever the width is, so
            // growing does not help. The search has to come to an end, and with a box of a
            // bearable size.
            MakeRoomForWords(text);
            EXPECT_LT(text.Width(), 3000);

            text.SetEnableFormatting(false);
            text.SetHorzMargin(0.1);
            text.Font()->SetHeight(-40);
            text.SetBounds(300, 300, 60, 40);
            MakeRoomForWords(text);
            EXPECT_TRUE(text.ShownLines().Text.contains("Copenhagen"));
            EXPECT_FALSE(text.ShownLines().IsCut);
            const TRect plain = text.LayerRect();
            // box is from the formatted text, before its margins were made too large. The plain
            // text has the same words, so it must not need much more width.
            EXPECT_LT(plain.Width(), box.Width() * 3 / 2);
            MakeRoomForWords(text);
            EXPECT_EQ(text.LayerRect(), plain);
        }
}

TEST_F(EditorWindow, ARotatedFrameIsFittedToItsTextWhichStaysInItsPlace) {
    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText, 1000, 800, 900, 200)));
    text.SetText("Turn me");
    text.SetBorderColor(clRed);
    text.SetRotate(90);
    view.DoLayerNotify(text.LayerIndex(), pxlRotated);
    const TDPoint middle = MiddleOfBox(text);
    TPXLayerSizeToFit fit;
    fit.BindTo(&view);
    // The second fit finds a frame that already suits the text. It shows that repeating the
    // command does not shift the text a little further each time.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(fit.Execute());
        // Width is measured along the line of the text, also when the frame is turned by 90
        // degrees, so it can be compared with the size of the upright text.
        EXPECT_EQ(text.Width(), text.SizeOfText().Width);
        EXPECT_NEAR(MiddleOfBox(text).X, middle.X, 1);
        EXPECT_NEAR(MiddleOfBox(text).Y, middle.Y, 1);
    }
}

// The end of typing gives the layer the font of the last letters.
TEST_F(EditorWindow, TheSizeOfAFormattedCircleFollowsItsLettersAndNotTheFontOfTheLayer) {
    TPXTextLayer text(&view);
    text.SetEnableFormatting(true);
    text.SetRichText(
        R"({\rtf1\fs60 Starting a long caption of the harbour in Copenhagen with words and more})");
    text.SetBorderShape(pxsEllipse);
    text.SetBorderColor(clRed);
    text.SetBounds(300, 300, 100, 100);
    text.Font()->SetHeight(-19);
    MakeRoomForWords(text);
    const TRect box = text.LayerRect();
    // The font of the layer more than doubles, from 19 to 40, but the formatted letters keep the
    // 30 points that their RTF gives them. So the circle has to stay as it is.
    text.Font()->SetHeight(-40);
    MakeRoomForWords(text);
    EXPECT_EQ(text.LayerRect(), box);
}

TEST_F(EditorWindow, WordsThatWereCopiedArePastedAsATextThatCanBeMoved) {
    for (const auto& [type, data] : {std::pair("text/plain", "Words"), {"text/rtf", "{\\rtf1 Words}"}}) {
        view.Select(100, 100, 200, 200);
        auto* copied = new QMimeData;
        copied->setData(type, data);
        // The clipboard takes over the object, so the test must not delete it.
        QGuiApplication::clipboard()->setMimeData(copied);
        TPixolanViewPasteFromClipboard command;
        command.SetPixolanView(&view);
        command.Execute();
        // The pasted text becomes the last layer and is open for typing at once.
        ASSERT_EQ(view.TextEditingLayer(), view.LayersCount() - 1) << type;
        EXPECT_FALSE(view.Selected());
        // Moving layers has to be switched on by the paste, so that the user can drag the text to
        // its place without looking for a tool.
        EXPECT_TRUE(view.MouseInteractLayers().Has(mlMoveLayers));
        view.FinishEditing();
    }
}

TEST_F(EditorWindow, TheClipboardServesTheTextThatIsBeingWritten) {
    // Takes an rvalue, so that a command can be made in the call itself. It lives until the
    // command has been carried out.
    const auto run = [&](TBasePixolanViewAction&& command) {
        command.SetPixolanView(&view);
        command.Execute();
    };
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Drag({{100, 100}, {300, 200}});
    QGuiApplication::clipboard()->setText("Words");
    run(TPixolanViewPasteFromClipboard());
    // Reads the layer while the editor may still be open, so these checks also need the layer to
    // follow the typing at once.
    const auto text = [&] { return static_cast<TPXTextLayer&>(view.GetLayer(1)).Text(); };
    run(TPixolanViewCutToClipboard());
    EXPECT_EQ(text(), "Words") << "nothing is marked";
    const auto mark = [&] { dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).selectAll(); };
    mark();
    run(TPixolanViewCutToClipboard());
    EXPECT_EQ(text(), "");
    run(TPixolanViewPasteFromClipboard());
    mark();
    run(TPixolanViewCopyToClipboard());
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "Words");

    // Words copied from a page may come in several forms together: plain, as HTML with a size of
    // its own, and as an image. In a text the words have to win over the image, and the letters
    // have to keep the size at the caret, not the 3 pixels of the page.
    auto* page = new QMimeData;
    page->setText(" of a page");
    page->setHtml("<span style='font-size: 3px'> of a page</span>");
    page->setImageData(QImage(50, 50, QImage::Format_RGB32));
    QGuiApplication::clipboard()->setMimeData(page);
    const auto press = [&] {
        QKeyEvent event(QEvent::KeyPress, Qt::Key_V, Qt::ControlModifier);
        // The receiver is looked up at each press, because the focus may have gone to another
        // editor since the last one.
        QApplication::sendEvent(QApplication::focusWidget(), &event);
    };
    view.FinishEditing();
    static_cast<TPXTextLayer&>(view.GetLayer(1)).SetEnableFormatting(true);
    view.LayersActivateTextEditor(1);
    auto& words = dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor());
    words.SetSelStart(words.GetTextLengthEx());
    const int size = words.SelAttributes().Size();
    press();
    EXPECT_EQ(text(), "Words of a page");
    EXPECT_EQ(words.SelAttributes().Size(), size);

    // Now the clipboard holds a picture without words. It becomes a layer of its own, the third
    // with the picture and the text, and the editing ends.
    TPXBitmap(50, 50, clBlue).CopyToClipboard(true, true, 96, 96);
    press();
    EXPECT_EQ(view.TextEditingLayer(), -1) << "it would hide the picture";
    ASSERT_EQ(view.LayersCount(), 3);
    EXPECT_EQ(text(), "Words of a page");
}

TEST_F(EditorWindow, WhoSavesInTheMiddleOfATextGoesOnWithIt) {
    // The picture gets a file first, so that the saving below has a place to write to and need not
    // ask for a name.
    ASSERT_TRUE(SavePicture(view, folder.filePath("layers.qzn")));
    for (const QString words : {"Words", ""}) {
        const int text = view.LayersAdd(pxlkText, 100, 100, 300, 200);
        static_cast<TPXTextLayer&>(view.GetLayer(text)).SetEnableFormatting(true);
        view.LayersActivateTextEditor(text);
        // The editor is fetched anew at each use, since saving may close it and open another. A
        // kept pointer could then lead to a deleted object.
        const auto editor = [&] { return dynamic_cast<TPXRichEdit*>(view.LayersTextEditor()); };
        ASSERT_TRUE(editor());
        editor()->SetSelText(words);
        // Marks the letters from 2 up to 4, counted from 0, which are "rd" in "Words". After the
        // saving the same letters have to be marked.
        editor()->SetSelection(2, 4, false);
        TPixolanViewLayersSave save;
        save.SetPixolanView(&view);
        save.Execute();
        EXPECT_FALSE(view.Modified());
        // An empty text is removed by the saving, so there is nothing to go on with. In that case
        // the next check must not ask for the editor, which is why it looks at words first.
        EXPECT_EQ(view.TextEditingLayer(), words.isEmpty() ? -1 : text);
        EXPECT_TRUE(words.isEmpty() || editor()->SelText() == "rd");
    }
    const int line = view.LayersAdd(TPoint{300, 300}, TPoint{900, 700}, clRed, 5);
    auto& label = static_cast<TPXLineLayer&>(view.GetLayer(line));
    label.SetLabelPosition(pxlpAtEnd);
    label.SetLabelText("Wods");
    view.LayersActivateTextEditor(line);
    // Two steps to the left put the caret between "Wo" and "ds". The "r" typed after the saving
    // gives "Words" just when the caret has been kept there.
    hand.Key(Qt::Key_Left, {}, view.LayersTextEditor());
    hand.Key(Qt::Key_Left, {}, view.LayersTextEditor());
    TPixolanViewLayersSave save;
    save.SetPixolanView(&view);
    save.Execute();
    ASSERT_EQ(view.TextEditingLayer(), line);
    hand.Key(Qt::Key_R, "r", view.LayersTextEditor());
    EXPECT_EQ(label.LabelText(), "Words");

    // The docks are shown before the focus is set, because a hidden widget doesn't get the keys.
    for (QDockWidget* dock : window.findChildren<QDockWidget*>()) {
        dock->show();
        if (TPXRichEdit* note = NoteIn(*dock))
            note->setFocus();
    }
    const QWidget* const note = QApplication::focusWidget();
    ASSERT_NE(note, view.LayersTextEditor());
    save.Execute();
    EXPECT_FALSE(view.Modified());
    EXPECT_EQ(QApplication::focusWidget(), note) << "its words would come upon the picture";
}

TEST_F(EditorWindow, APictureWithoutAFileGetsItsNameAlsoInTheMiddleOfAText) {
    view.ResetState();
    view.Assign(TPXBitmap(300, 200, clWhite));
    const int text = view.LayersAdd(pxlkText, 10, 10, 100, 50);
    view.LayersActivateTextEditor(text);
    hand.Key(Qt::Key_A, "a", view.LayersTextEditor());
    Rest();
    // The handler does nothing, so no name is chosen. Count shows that the question came once, and
    // the last check that the text is still open after it.
    const hand::TInDialog<QDialog> question([](QDialog&) {});
    // The button is found by its shortcut and not by its place or caption. The result is used
    // without a check, so the first toolbar of the window has to contain it.
    const QList<QAction*> buttons = window.findChild<QToolBar*>()->actions();
    (*std::ranges::find(buttons, QKeySequence("Ctrl+S"), &QAction::shortcut))->trigger();
    EXPECT_EQ(question.Count, 1);
    EXPECT_EQ(view.TextEditingLayer(), text);
}

TEST_F(EditorWindow, ATextIsFinishedWhenAListGetsTheKeys) {
    const auto isLayers = [](QWidget* widget) {
        return dynamic_cast<TPixolanLayerMView*>(widget) != nullptr;
    };
    const QList<QWidget*> widgets = window.findChildren<QWidget*>();
    const auto layers = std::find_if(widgets.begin(), widgets.end(), isLayers);
    ASSERT_NE(layers, widgets.end());
    for (QWidget* list : {static_cast<QWidget*>(&window.Folder()), *layers}) {
        const int layer = view.LayersAdd(pxlkText);
        view.LayersActivateTextEditor(layer);
        QWidget* const editor = QApplication::focusWidget();
        ASSERT_EQ(editor, view.LayersTextEditor());
        hand.Key(Qt::Key_A, "a", editor);
        // The focus is moved with the reason that a click of the mouse gives, and the click itself
        // follows. The text has to be finished with its "a" kept, whichever of the two lists takes
        // the keys.
        list->setFocus(Qt::MouseFocusReason);
        THand(*list).Click({list->width() / 2, list->height() - 5}); // below the last entry
        EXPECT_EQ(view.TextEditingLayer(), -1) << "its letters would be lost";
        EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(layer)).Text(), "a");
    }
}

TEST_F(EditorWindow, CommandsOfTheMenuServeTheNoteThatIsBeingWritten) {
    const auto run = [&](TBasePixolanViewAction&& command) {
        command.SetPixolanView(&view);
        return command.Execute();
    };
    view.LayersAdd(pxlkText);
    for (QDockWidget* dock : window.findChildren<QDockWidget*>())
        dock->show();
    TPXRichEdit& note = *NoteIn(window);
    note.setFocus();
    ASSERT_EQ(QApplication::focusWidget(), &note);
    note.SetSelText("Words");
    EXPECT_FALSE(run(TPixolanViewCutToClipboard())) << "nothing is marked";
    note.SelectAll();
    run(TPixolanViewCutToClipboard());
    EXPECT_EQ(note.Text(), "");
    run(TPixolanViewPasteFromClipboard());
    EXPECT_EQ(note.Text(), "Words");
    run(TPixolanViewUndo());
    EXPECT_EQ(note.Text(), "");
    run(TPixolanViewRedo());
    EXPECT_EQ(note.Text(), "Words");
    // The commands so far worked on the note alone: there are still the picture and one text, no
    // pasted layer.
    EXPECT_EQ(view.LayersCount(), 2);

    run(TPixolanViewRotateRight());
    const auto press = [&](int key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::ControlModifier);
        QApplication::sendEvent(&note, &event);
    };
    EXPECT_EQ(QApplication::focusWidget(), &note) << "or words would be commands";
    // The note and the picture share one order of undoing. The paste into the note came first and
    // the turning second, so the first press takes back the turning, the second the paste. Redo
    // goes through them the other way round: first the words, then the turning.
    press(Qt::Key_Z);
    EXPECT_EQ(view.PXBitmap()->Width(), 3000) << "that was done last";
    EXPECT_EQ(note.Text(), "Words");
    press(Qt::Key_Z);
    EXPECT_EQ(note.Text(), "");
    press(Qt::Key_Y);
    EXPECT_EQ(note.Text(), "Words");
    press(Qt::Key_Y);
    EXPECT_EQ(view.PXBitmap()->Width(), 2000);
    press(Qt::Key_Z);
    EXPECT_EQ(view.PXBitmap()->Width(), 3000);
}

TEST_F(EditorWindow, TheFirstWordMakesTheLabelOfALine) {
    view.SetMouseInteractLayers({mlClickCreateLineLayers});
    hand.Drag({{300, 200}, {500, 300}});
    const auto line = [&]() -> TPXLineLayer& { return static_cast<TPXLineLayer&>(*view.CurrentLayer()); };
    const auto begin = [&](TPXLineLabelPos position) -> QTextEdit& {
        line().SetLabelPosition(position);
        view.Update();
        // Clears the mark that the changes above may have left, so that later checks of Modified
        // tell about the label alone.
        view.SetModified(false);
        TPXLineLayerShowLabel label;
        label.SetPixolanView(&view);
        label.Execute();
        return dynamic_cast<QTextEdit&>(*view.LayersTextEditor());
    };
    const int steps = view.Proc().UndoCount();
    const auto press = [](QWidget& text, int key, Qt::KeyboardModifiers modifiers) {
        QKeyEvent event(QEvent::KeyPress, key, modifiers);
        QApplication::sendEvent(&text, &event);
    };
    // Four ways to leave a label without having typed: a click beside it, Escape, the keys for
    // undo and the command for undo. None of them may leave a label, a modified picture or a step
    // to undo.
    const std::function<void(QWidget&)> ways[] = {
        [&](QWidget&) {
            hand.Click({100, 100});
        },
        [&](QWidget& text) { press(text, Qt::Key_Escape, {}); },
        [&](QWidget& text) { press(text, Qt::Key_Z, Qt::ControlModifier); },
        [&](QWidget&) {
            TPixolanViewUndo button;
            button.SetPixolanView(&view);
            button.Execute();
        },
    };
    for (const auto& leave : ways) {
        leave(begin(pxlpAtEnd));
        EXPECT_LT(view.TextEditingLayer(), 0);
        EXPECT_EQ(view.LayersCount(), 2);
        EXPECT_EQ(line().LabelText(), "");
        EXPECT_FALSE(view.Modified());
        EXPECT_EQ(view.Proc().UndoCount(), steps);
    }
    // With pxlpHide the line does not show a label at first. The first word has to make it
    // visible, as the check of LabelRect demands.
    for (const TPXLineLabelPos position : {pxlpAtStart, pxlpHide}) {
        QTextEdit& text = begin(position);
        const QPoint place = text.geometry().center();
        text.insertPlainText("W");
        // The editor must not jump away from under the user at the first letter. The distance is
        // the sum of the movements across and down.
        EXPECT_LT((text.geometry().center() - place).manhattanLength(), 20);
        view.FinishEditing();
        EXPECT_EQ(line().LabelText(), "W");
        EXPECT_GT(line().LabelRect().Width(), 0);
        EXPECT_TRUE(view.Modified());
        view.Proc().Undo();
        EXPECT_EQ(line().LabelRect(), TRect());
        EXPECT_EQ(view.Proc().UndoCount(), steps);
    }
    QTextEdit& text = begin(pxlpAtEnd);
    text.insertPlainText("Words");
    // The first press takes back the words, the second one the label that was begun. The editor
    // has to be there still after the first press, since text refers to it.
    press(text, Qt::Key_Z, Qt::ControlModifier);
    press(text, Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(line().LabelText(), "");
    view.Proc().Redo();
    EXPECT_EQ(line().LabelText(), "Words");
}

TEST_F(EditorWindow, NobodyIsAskedWhetherToSaveAnEmptyText) {
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Drag({{100, 100}, {300, 200}});
    ASSERT_EQ(view.TextEditingLayer(), 1);
    // A space and a line break count as no words, so this text is removed just like an empty one.
    dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).insertPlainText(" \n");
    view.FinishEditing();
    EXPECT_EQ(view.LayersCount(), 1);
    hand.Drag({{100, 100}, {300, 200}});
    ASSERT_EQ(view.TextEditingLayer(), 1);
    // Has to be set before closing the window. The timer fires in the event loop of a question,
    // should one appear, and closes it; without this the test would hang there instead of failing.
    QTimer::singleShot(0, &window, [] {
        if (QWidget* question = QApplication::activeModalWidget())
            question->close();
    });
    EXPECT_TRUE(window.close());
}

TEST_F(EditorWindow, UndoTakesBackATextThatWasPastedOrBegun) {
    const auto press = [&](int key) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::ControlModifier);
        QApplication::sendEvent(QApplication::focusWidget(), &event);
    };
    view.SetMouseInteractLayers({mlCreateTextLayers});
    hand.Drag({{100, 100}, {300, 200}});
    ASSERT_EQ(view.LayersCount(), 2);
    press(Qt::Key_Z);
    EXPECT_EQ(view.LayersCount(), 1);
    EXPECT_FALSE(view.Proc().CanRedo()) << "an empty text would stay without being seen";

    hand.Drag({{100, 100}, {300, 200}});
    dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).insertPlainText("Words");
    // The first press takes back the words in the editor, the second the text itself. A single
    // redo then has to bring back both.
    press(Qt::Key_Z);
    press(Qt::Key_Z);
    EXPECT_EQ(view.LayersCount(), 1);
    TPixolanViewRedo redo;
    redo.SetPixolanView(&view);
    redo.Execute();
    ASSERT_EQ(view.LayersCount(), 2);
    EXPECT_EQ(static_cast<TPXTextLayer&>(view.GetLayer(1)).Text(), "Words");
    view.LayersRemove(1);

    QGuiApplication::clipboard()->setText("Words");
    TPixolanViewPasteFromClipboard paste;
    paste.SetPixolanView(&view);
    paste.Execute();
    ASSERT_EQ(view.LayersCount(), 2);
    press(Qt::Key_Z);
    EXPECT_EQ(view.LayersCount(), 1);
    // Unlike the empty text above, a pasted one has words from the start, so redo has something to
    // bring back.
    EXPECT_TRUE(view.Proc().CanRedo());
}

TEST_F(EditorWindow, ATextKeepsItsPlaceAndLinesWhenItIsTurned) {
    const auto expectWhole = [&](TPXTextLayer& text) {
        view.SetLayersCurrentEx(text.LayerIndex(), true, true, true);
        const TDPoint middle = MiddleOfCaption(text);
        const double before = text.Rotate();
        // The turns are added to the present angle. A text at 20 degrees goes to 35, 110, back to
        // 20, then upright to 0 and to 20 again, so small errors of place would add up and be
        // seen.
        for (const double degrees : {15.0, 75.0, -90.0, -before, before}) {
            text.SetRotate(text.Rotate() + degrees);
            view.DoLayerNotify(text.LayerIndex(), pxlRotated);
            EXPECT_EQ(text.ShownLines().Text, "Room temperature") << text.Rotate();
            EXPECT_NEAR(MiddleOfCaption(text).X, middle.X, 2) << text.Rotate();
            EXPECT_NEAR(MiddleOfCaption(text).Y, middle.Y, 2) << text.Rotate();
        }
    };
    for (const TFlipDir flip : {fdNone, fdHorizontal, fdVertical}) {
        SCOPED_TRACE(int(flip));
        auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
        text.SetText("Room temperature");
        text.SetBounds(1000, 800, 1500, 300);
        text.SetFlip(flip);
        expectWhole(text);
    }
    view.SetModified(false);

    QFile drawing(folder.filePath("chart.svg"));
    ASSERT_TRUE(drawing.open(QIODevice::WriteOnly));
    drawing.write(R"svg(<svg xmlns="http://www.w3.org/2000/svg" width="800" height="600" font-size="24">
        <text transform="translate(180 420) rotate(-90)">Room temperature</text>
        <text transform="translate(380 320) rotate(20)">Room temperature</text>
        <text x="300" y="90">Room temperature</text></svg>)svg");
    drawing.close();
    ASSERT_TRUE(window.Open(drawing.fileName(), 0, true));
    // The ground and the three texts of the drawing, which are turned by -90, 20 and 0 degrees.
    ASSERT_EQ(view.LayersCount(), 4);
    for (int i : {1, 2, 3}) {
        auto& text = dynamic_cast<TPXTextLayer&>(view.GetLayer(i));
        expectWhole(text);
        // Twice the font size of 24 in the drawing. The longer line still must not be broken, in
        // whichever direction it runs.
        text.Font()->SetHeight(-48);
        view.DoLayerNotify(i, pxlEditedProps);
        EXPECT_EQ(text.ShownLines().Text, "Room temperature") << text.Rotate();
    }
}

TEST_F(EditorWindow, ATurnedTextThatGetsMoreWordsStaysWhereItBegins) {
    struct {
        TPXAlignment Alignment;
        double Growth; // movement of its middle, along the line
    } const alignments[] = {{pxjLeft, 0.5}, {pxjCenter, 0}, {pxjRight, -0.5}};
    for (const auto& [alignment, growth] : alignments)
        for (const double degrees : {65, 90, 180, -30}) {
            SCOPED_TRACE(testing::Message() << int(alignment) << " by " << degrees);
            auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
            text.SetText("Turn me");
            text.SetAlignment(alignment);
            text.SetBounds(1000, 900, 1200, 150);
            text.SetRotate(degrees);
            view.DoLayerNotify(text.LayerIndex(), pxlRotated);
            const TDPoint before = MiddleOfCaption(text);
            const int length = text.ShownLines().Size.Width;
            text.ActivateEditor();
            dynamic_cast<QTextEdit&>(*view.LayersTextEditor()).insertPlainText(", please");
            view.FinishEditing();
            // The movement of the middle is turned back by the angle of the text. After that X is
            // the movement along the line and Y the one across it, and the same expectation serves
            // for each angle.
            const TDPoint now = MiddleOfCaption(text),
                          way = RotateDPointXY({now.X - before.X, now.Y - before.Y}, {}, -degrees);
            // Makes sure that the line has become clearly longer. Without growth the two checks
            // below would hold even if the text were anchored at the wrong side.
            EXPECT_GT(text.ShownLines().Size.Width, length * 3 / 2);
            // A text aligned to the left that grows from 200 to 300 has its middle 50 further
            // along the line, one aligned to the right 50 further back, and a centred one stays.
            EXPECT_NEAR(way.X, growth * (text.ShownLines().Size.Width - length), 6);
            EXPECT_NEAR(way.Y, 0, 6);
            view.LayersRemove(text.LayerIndex());
        }
}

TEST_F(EditorWindow, ATextStaysInItsPlaceHoweverItsSizeChanges) {
    const auto enlarge = [](TPXRichEdit& editor) {
        editor.SelectAll();
        editor.SelAttributes().SetSize(editor.SelAttributes().Size() * 3 / 2);
    };
    const std::pair<const char*, std::function<void(TPXTextLayer&)>> ways[] = {
        {"words",
         [&](TPXTextLayer& text) {
             text.ActivateEditor();
             for (const QChar letter : QString(" Tower"))
                 hand.Key(Qt::Key_A, letter, view.LayersTextEditor());
             view.FinishEditing();
         }},
        {"larger letters from the toolbar",
         [&](TPXTextLayer& text) {
             // A plain text has one size for all its letters, so it is changed on the layer and no
             // editor is opened. A formatted one needs its letters selected in the editor.
             if (!text.IsFormatted()) {
                 text.SetTextProperties(pxtaSetFontSize, text.Font()->Size() * 3 / 2);
                 view.DoLayerNotify(text.LayerIndex(), pxlEdited);
                 EXPECT_FALSE(text.ShownLines().IsCut);
                 return;
             }
             text.ActivateEditor();
             enlarge(dynamic_cast<TPXRichEdit&>(*view.LayersTextEditor()));
             view.FinishEditing();
         }},
        {"larger letters in the dialog",
         [&](TPXTextLayer& text) {
             const hand::TInDialog<TPXLayerPropertiesDlg> user([&](TPXLayerPropertiesDlg& dialog) {
                 TPXBaseLayerPropsFrame& fields = dialog.PXLayerProps->Frame();
                 // The dialog has two places for the size: formatted letters are changed in its
                 // rich editor, plain ones by the number in the field.
                 if (text.IsFormatted())
                     enlarge(*fields.RichEditor);
                 else
                     fields.updFontSize->setValue(fields.updFontSize->value() * 3 / 2);
                 dialog.accept();
             });
             ASSERT_TRUE(view.LayersShowPropertiesDialog(text.LayerIndex()));
         }},
        {"Size to Fit",
         [&](TPXTextLayer&) {
             TPXLayerSizeToFit fit;
             fit.BindTo(&view);
             ASSERT_TRUE(fit.Execute());
         }},
    };
    // A formatted text has its alignment in the RTF, a plain one in the layer. The test gives
    // both, so that they agree.
    struct {
        TPXAlignment Alignment;
        const char* RTF;
        double Growth; // movement of the middle of the letters, along the line
    } const alignments[] = {{pxjLeft, "\\ql", 0.5}, {pxjCenter, "\\qc", 0}, {pxjRight, "\\qr", -0.5}};
    const auto uprightWords = [&](TPXTextLayer& text) {
        TPXTextLayer upright(&view);
        upright.Assign(text);
        upright.SetRotate(0);
        return SeenRect(upright);
    };
    // Two kinds of text, three alignments, four angles and four ways make 96 cases. The trace
    // names the one that fails.
    for (const bool formatted : {false, true})
        for (const auto& [alignment, rtf, growth] : alignments)
            for (const double degrees : {0, 30, 90, 180})
                for (const auto& [name, change] : ways) {
                    SCOPED_TRACE(testing::Message() << name << (formatted ? ", formatted, " : ", ")
                                                    << int(alignment) << " by " << degrees);
                    auto& text = static_cast<TPXTextLayer&>(view.GetLayer(view.LayersAdd(pxlkText)));
                    text.Font()->SetHeight(-80);
                    text.SetAlignment(alignment);
                    text.SetEnableFormatting(formatted);
                    if (formatted)
                        text.SetRichText(QString(R"({\rtf1\pard%1\fs120 Harbour})").arg(rtf));
                    else
                        text.SetText("Harbour");
                    text.SetBounds(1000, 900, 700, 150);
                    // Size to Fit gets no layer from the test and works on the selected one, so
                    // the new text has to be selected.
                    view.SetLayersCurrentEx(text.LayerIndex(), true, true, true);
                    text.SetRotate(degrees);
                    view.DoLayerNotify(text.LayerIndex(), pxlRotated);
                    const TDPoint before = MiddleOfCaption(text);
                    const TRect words = uprightWords(text);
                    change(text);
                    const TDPoint now = MiddleOfCaption(text),
                                  way = RotateDPointXY({now.X - before.X, now.Y - before.Y}, {}, -degrees);
                    const TRect larger = uprightWords(text);
                    EXPECT_NEAR(way.X, growth * (larger.Width() - words.Width()), 12);
                    // The upper edge of the letters is what stays. If they grow from 60 to 90 in
                    // height, their middle goes down by 15.
                    EXPECT_NEAR(way.Y, (larger.Height() - words.Height()) / 2.0, 12);
                    view.LayersRemove(text.LayerIndex());
                }
}

TEST_F(EditorWindow, AFramedTextThatIsCopiedOnASlantKeepsItsFrame) {
    TPXLayer& text = view.GetLayer(view.LayersAdd(pxlkText));
    text.SetBounds(1000, 800, 900, 300);
    text.SetFillColor(clYellow);
    const auto turnTo = [&](TPXLayer& layer, double degrees) {
        layer.SetRotate(degrees);
        view.DoLayerNotify(layer.LayerIndex(), pxlRotated);
    };
    turnTo(text, 30);
    TPixolanViewMouseEditLayers edit;
    edit.BindTo(&view);
    ASSERT_TRUE(edit.Execute());
    // The box begins at 1000, 800 and is 900 by 300, so its middle is at 1450, 950. Turning leaves
    // the middle in its place, which makes it a sure point to take hold of the slanted text.
    const TPoint middle{view.XBmp2Scr(1450), view.YBmp2Scr(950)};
    // With Ctrl held, the drag leaves the text where it is and moves a copy, hence the three
    // layers afterwards.
    hand.held = Qt::ControlModifier;
    hand.Drag({middle, {middle.X + 90, middle.Y}});
    ASSERT_EQ(view.LayersCount(), 3);
    TPXLayer& copy = view.GetLayer(2);
    // The copy is turned upright before it is measured. Its width has to be that of the original,
    // and its height at least as much, not shrunk to the words or changed by the slant.
    turnTo(copy, 0);
    EXPECT_EQ(copy.Width(), 900);
    EXPECT_GE(copy.Height(), 300);
}
