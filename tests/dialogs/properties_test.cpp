/*
 * Drives the layer properties editor and the brush properties dialog through their real controls,
 * then compares the resulting layers, tools and undo lists with expected values. Layer tests
 * either open the modal dialog or attach the same kind of editor as a panel beside the view. For a
 * modal dialog, a TInDialog object has to exist before the call that opens it, because its
 * callback does the user's work while that call is still waiting. In the panel there is no OK
 * button, so tests call ApplyChanges or wait until the edit has reached the layer. Properties are
 * compared as text lines, and whole layers as saved bytes.
 */
#include <gtest/gtest.h>

#include <QAccessible>
#include <QCheckBox>
#include <QFileDialog>
#include <QFontDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QRegularExpression>
#include <QScreen>
#include <QSlider>
#include <QSpinBox>
#include <QTabWidget>
#include <QTemporaryFile>

#include "dialogs/forms/list_items.h"
#include "dialogs/hand.h"
#include "dialogs/pxxBrushProps.h"
#include "dialogs/pxxColorButton.h"
#include "dialogs/pxxLayerProps.h"
#include "dialogs/pxxLayerPropsForm.h"
#include "layers/kinds/angle_layer.h"
#include "layers/kinds/line_layer.h"
#include "layers/kinds/polyline_layer.h"
#include "layers/kinds/shape_layer.h"
#include "layers/kinds/text_layer.h"
#include "layers/pxxRichEdit.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/view_driver.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/brushes/clone_tool.h"
#include "viewer/brushes/retouch_tool.h"
#include "viewer/pixolanview.h"
#include "viewer/tools/fill_tool.h"

namespace pixolan {

using namespace hand;

namespace {

using TFrame = TPXLayerPropsFrame;

// HeadingAndTabsFollowTheLayer adds one layer for each entry above the background and addresses
// them by number, so the order matters there: shape becomes layer 2, line layer 3, text layer 5
// and angle layer 6.
constexpr TPXLayerKind Kinds[] = {pxlkImage, pxlkShape, pxlkLine, pxlkPolyline, pxlkText, pxlkAngle};

QStringList PropertiesOf(TPXLayer& layer) {
    QStringList lines;
    layer.GetProperties(lines);
    return lines;
}

// Returns the lines that have been added to the layer's properties.
std::string NewLines(TPXLayer& layer, const QStringList& before) {
    QStringList lines = PropertiesOf(layer);
    // A line counts as old only if the whole of it, name and value, was there before. A changed
    // value therefore shows up as a new line, while a line that has disappeared isn't reported.
    lines.removeIf([&](const QString& line) { return before.contains(line); });
    return lines.join(u' ').remove("PXLP_").toStdString();
}

// Returns the layer's record with its pixels, but without the date.
QByteArray RecordOf(TPXLayer& layer) {
    // The date is cleared in the layer itself, not in a copy. Otherwise two records of an
    // unchanged layer could differ just because of when it was last touched.
    layer.SetModifiedDate({});
    TMemoryStream stream;
    layer.SaveToStream(stream, false, ioPNG, 0);
    // Saving leaves the position behind the written bytes, so it has to go back to the start
    // before the record can be read.
    stream.SetPosition(0);
    return stream.ReadBytes(stream.Size());
}

// The fixture starts with a white background as layer 0, so the first layer that a test adds has
// index 1.
class LayerProperties : public testing::Test {
protected:
    LayerProperties() {
        View.resize(300, 300);
        View.Assign(TPXBitmap(300, 300, clWhite));
    }

    // Adds a layer with values that no control can hold exactly.
    TPXLayer& AddOdd(TPXLayerKind kind) {
        // The picture is handed over for image layers only. It is a local variable, so it just has
        // to live until LayersAddEx returns.
        TPXBitmap picture(40, 30, clRed);
        TPXLayer& layer = View.GetLayer(
            View.LayersAddEx({.Kind = kind, .SrcBitmap = kind == pxlkImage ? &picture : nullptr}));
        if (kind == pxlkPolyline)
            layer.SetProperties("PXLP_PolylinePoints", "0,1000,333,0,777,811,1000,103");
        // Fractions of pixels and degrees reveal an editor that writes back the rounded number of
        // a spin box which nobody has touched.
        layer.SetBounds(20.25, 30.5, 101.75, 77.25);
        layer.SetRotate(12.4);
        // In floating point, 0.29 * 100 comes out slightly below 29, so a conversion that cuts off
        // the fraction would show 28 percent. OneBoxChangesOneProperty expects 29.
        layer.SetOpacity(0.29);
        layer.SetBorderColor(clGreen);
        layer.SetBorderWidth(150);
        layer.SoftShadow.Enabled = true;
        layer.SoftShadow.SetOffsetX(5);
        layer.SoftShadow.SetOffsetY(10);
        layer.SetUserData("mine");
        View.Update();
        return layer;
    }

    // Opens the dialog for the last layer, calls `work`, and confirms or cancels the dialog at once.
    bool Edit(const std::function<void(TFrame&)>& work, bool confirm = true) {
        // The button is clicked as soon as `work` returns, so changes that the editor would store
        // a little later are still pending at that moment. The click has to store them or drop
        // them.
        const TInDialog<TPXLayerPropertiesDlg> user([&](TPXLayerPropertiesDlg& dialog) {
            work(dialog.PXLayerProps->Frame());
            (confirm ? dialog.btnOK : dialog.btnCancel)->click();
        });
        // The result is true after OK and false after Cancel. The index is that of the topmost
        // layer, so a test has to add the layer it wants to edit last.
        return View.LayersShowPropertiesDialog(View.LayersCount() - 1);
    }

    // Shows the editor as a panel that works on the view's selected layer. Tests that set
    // LiveUpdate or replace the palette do so on Editor directly.
    TFrame& Embed() {
        Editor.SetAttachedPixolanView(&View);
        Editor.show();
        return Editor.Frame();
    }

    // Members are destroyed in reverse order, so the editor goes first, while the view that it is
    // attached to still exists. Keep this order.
    TPixolanView View;
    TPXLayerProps Editor;
};

}

TEST_F(LayerProperties, OneBoxChangesOneProperty) {
    for (const TPXLayerKind kind : Kinds) {
        TPXLayer& layer = AddOdd(kind);
        const QStringList before = PropertiesOf(layer);
        // The exact values are kept because the property lines alone might hide a small shift. The
        // left edge of 20.25, for example, must not become the 20 that a spin box of whole numbers
        // can show.
        const double left = layer.PosXD(), width = layer.WidthD();
        EXPECT_TRUE(Edit([](TFrame& f) {
            EXPECT_EQ(f.trkOpacity->value(), 29);
            EXPECT_EQ(f.updBorderWidth->value(), 150);
            f.chkLayerLocked->click();
        }));
        EXPECT_EQ(NewLines(layer, before), "Locked=True") << int(kind);
        EXPECT_EQ(TDPoint(layer.PosXD(), layer.WidthD()), TDPoint(left, width)) << int(kind);
    }
}

// Cancel has two jobs here: to take back what has already been stored in the layer, and to drop
// what is still waiting in the controls. The edits are chosen so that both happen in one session.
TEST_F(LayerProperties, CancelRestoresTheLayerExactlyAndDropsTheUndoStep) {
    View.Proc().SetAutoUndo(true);
    for (const TPXLayerKind kind : Kinds) {
        SCOPED_TRACE(int(kind));
        TPXLayer& layer = AddOdd(kind);
        const QByteArray record = RecordOf(layer);
        // The outline is compared on its own as well, so that the geometry in use has to come back
        // exactly, not just the saved values.
        const TPXDPointArray outline = layer.Outline().Points;
        const auto editTen = [&](TFrame& f) {
            f.edtName->setText("other");
            f.updPosX->setValue(77);
            f.updWidth->setValue(33);
            f.updRotate->setValue(40);
            f.chkIsMask->click();
            f.chkMaskInverted->click();
            f.chkOuterGlow->click();
            f.chkFeather->click();
            f.chkFontBold->click();
            f.chkAngleFontItalics->click();
            f.memText->setPlainText("new");
            f.chkAspectRatio->click(); // takes effect at once, and stores the other changes as well
            EXPECT_EQ(layer.Name(), "other");
            // This comes after the click that stores everything, so at Cancel the opacity is the
            // change that has not reached the layer.
            f.trkOpacity->setValue(80); // isn't stored yet
        };
        EXPECT_FALSE(Edit(editTen, false));
        EXPECT_TRUE(RecordOf(layer) == record);
        EXPECT_EQ(layer.Outline().Points, outline);
        // Automatic undo is on, so the edit may save a step while the dialog is open, but none may
        // remain. The count must be 0 for each kind, as the layers of earlier rounds stay in the
        // view.
        EXPECT_EQ(View.Proc().UndoCount(), 0);
    }
}

TEST_F(LayerProperties, CancelLeavesAFullUndoListAndASavedPictureAsTheyWere) {
    TPixolanProc& proc = View.Proc();
    AddOdd(pxlkShape);
    proc.SetAutoUndo(true);
    // With room for a single step, saving another one pushes "earlier" out. A dialog that saves a
    // step and merely removes it on Cancel would leave the list empty.
    proc.SetUndoLimit(1);
    proc.SaveUndo("earlier", pxuLayer);
    proc.SaveRedo("later", pxuLayer);
    View.SetModified(false);
    // Holds the number of undo steps, whether the newest is still "earlier", the number of redo
    // steps and the modified flag. The untouched state is (1, true, 1, false).
    const auto state = [&] {
        return std::tuple(proc.UndoCount(), proc.UndoCaptions(0) == "earlier", proc.RedoCount(),
                          View.Modified());
    };
    const auto work = [](TFrame& f) { f.chkAspectRatio->click(); };
    Edit(work, false);
    EXPECT_EQ(state(), std::tuple(1, true, 1, false));
    {
        // The callback does nothing, and the dialog then ends as cancelled. The new text layer
        // must go without a trace in either list.
        const TInDialog<> cancels([](QDialog&) {});
        View.LayersNewLayerDialog(pxlkText, false, -1);
    }
    EXPECT_EQ(state(), std::tuple(1, true, 1, false));
    EXPECT_TRUE(Edit([](TFrame&) {}));
    EXPECT_EQ(state(), std::tuple(1, true, 1, false)) << "OK without an edit";
    // A confirmed edit is the counterpart: its step takes the only place, so the count stays 1 but
    // the caption is no longer "earlier", the redo list is empty and the picture is modified.
    Edit(work);
    EXPECT_EQ(state(), std::tuple(1, false, 0, true));
}

// One click and a move leave a polyline half drawn when the properties of the shape are opened and
// cancelled. A single undo must still remove the polyline, which leaves the background and the
// shape, and must also reach the state that was marked as unmodified.
TEST_F(LayerProperties, CancelInTheMiddleOfAPolylineLeavesTheWayBackToWhatIsSaved) {
    AddOdd(pxlkShape);
    View.SetLayerOptions(View.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByUser});
    View.Proc().SetAutoUndo(true);
    View.SetModified(false);
    View.SetMouseInteractLayers({mlClickCreatePolylineLayers});
    THand mouse(View);
    mouse.Click({50, 50});
    mouse.Move({90, 70});
    {
        const TInDialog<> cancels([](QDialog&) {});
        TPXLayerPropertiesDlg::ShowProperties(View, 1);
    }
    View.Proc().Undo();
    EXPECT_EQ(View.LayersCount(), 2);
    EXPECT_FALSE(View.Modified());
}

TEST_F(LayerProperties, ControlsWriteTheirOwnPropertiesAndWhatFollowsFromThem) {
    // The expected lines have to be present, but other changes aren't noticed. Shadow and glow
    // write the same SoftShadow properties, so the glow's radius of 7 replaces the shadow's and
    // its offset is 0. With the ratio locked, a width of 50 on the 120 by 60 layer gives a height
    // of 60 * 50 / 120 = 25.
    const struct {
        TPXLayerKind Kind;
        std::function<void(TFrame&)> Work;
        QStringList Expected;
    } cases[] = {
        {pxlkShape,
         [](TFrame& f) { f.chkSoftShadow->click(); },
         {"SoftShadowEnabled=True", "SoftShadowRadius=3", "SoftShadowOffsetY=10", "SoftShadowIntensity=50",
          "SoftShadowColor=clBlack"}},
        {pxlkShape,
         [](TFrame& f) { f.chkSoftShadow->click(), f.chkOuterGlow->click(), f.updOuterGlow->setValue(7); },
         {"SoftShadowEnabled=True", "SoftShadowRadius=7", "SoftShadowOffsetX=0", "SoftShadowIntensity=100"}},
        {pxlkShape,
         [](TFrame& f) { f.cmbGradient->setCurrentIndex(3), f.btnFillColor2->SetSelectedColor(clLime); },
         {"FillColor2=clLime", "FillGradient=3"}},
        {pxlkShape,
         [](TFrame& f) { f.cmbGradient->setCurrentIndex(3), f.cmbGradient->setCurrentIndex(0); },
         {"FillColor2=clNone"}},
        {pxlkShape, [](TFrame& f) { f.lbxShape->setCurrentRow(5); }, {"Shape=5"}},
        {pxlkShape, [](TFrame& f) { f.chkIsMask->click(); }, {"IsMask=True", "Visible=False"}},
        {pxlkShape,
         [](TFrame& f) { f.chkAspectRatio->setChecked(true), f.updWidth->setValue(50); },
         {"Width=50", "Height=25"}},
        {pxlkLine, [](TFrame& f) { f.trkLineCurve->setValue(5); }, {"LineCurve=2"}},
        {pxlkLine, [](TFrame& f) { f.trkLineCurve->setValue(5), f.chkLineCurve->click(); }, {"LineCurve=0"}},
        {pxlkLine,
         [](TFrame& f) { f.cmbLabelPosition->setCurrentIndex(0), f.memText->clear(), Type(*f.memText, "a"); },
         {"LabelPosition=1", "LabelText=a"}},
        {pxlkPolyline, [](TFrame& f) { f.chkPolylineClosed->setChecked(true); }, {"PolylineClosed=True"}},
        {pxlkText,
         [](TFrame& f) { f.memText->setPlainText("a\nb"), f.updFontSize->setValue(31); },
         {"Text=a/**/b", "FontSize=31"}},
        {pxlkText,
         [](TFrame& f) {
             // The frame's parent is the editor that owns the switch for the advanced controls,
             // which this case needs for the property text.
             static_cast<TPXLayerProps*>(f.parentWidget())->SetShowAdvanced(true);
             f.memProps->SetText(f.memProps->Text() + "\r\nPXLP_Tag=4");
             // The name is typed after the property text has been changed, and both edits have to
             // survive the update button.
             f.edtName->setText("kept");
             f.btnUpdateProps->click();
         },
         {"Tag=4", "Name=kept"}},
    };
    for (const auto& [kind, work, expected] : cases) {
        // Each case gets a fresh layer on top of the earlier ones, and Edit picks the topmost, so
        // cases can't influence each other's layer.
        TPXLayer& layer = View.GetLayer(View.LayersAddEx({kind, 10, 10, 120, 60}));
        Edit(work);
        for (const QString& line : expected)
            EXPECT_TRUE(PropertiesOf(layer).contains("PXLP_" + line)) << qPrintable(line);
    }
}

// Each number of a size that is typed digit by digit may be applied to the layer. The outcome must
// depend on the last number only, so the proportions can't be taken from an intermediate size: at
// a width of 1, the 120 by 60 layer is half a pixel high, and rounding that would spoil the height
// of 75 that belongs to 150.
TEST_F(LayerProperties, ASizeTypedSlowlyIsTheSameAsTypedAtOnce) {
    for (const TPXLayerKind kind : Kinds)
        for (const int rotation : {0, 77, 200}) {
            SCOPED_TRACE("kind " + std::to_string(kind) + ", turned by " + std::to_string(rotation));
            QStringList atOnce;
            for (const std::vector<int>& steps : {std::vector{150}, {1, 15, 150}, {400, 4, 40, 150}}) {
                TPXBitmap picture(120, 60, clRed);
                TPXLayer& layer = View.GetLayer(View.LayersAddEx({.Kind = kind, .SrcBitmap = &picture}));
                layer.SetBounds(10, 10, 120, 60);
                // Turned lines get a label, so that the text is part of the comparison too. A
                // layer that isn't a line gives a null pointer here and is skipped.
                if (auto* line = dynamic_cast<TPXLineLayer*>(&layer); line && rotation != 0)
                    line->SetLabelText("label");
                layer.SetRotate(rotation);
                layer.SetAspectRatioLocked(true);
                // Measured on the layer instead of assuming 120 / 60, because a kind may settle on
                // a size of its own after SetBounds.
                const double proportions = layer.WidthD() / layer.HeightD();
                Edit([&](TFrame& f) {
                    for (const int width : steps) {
                        f.updWidth->setValue(width);
                        // Applies each width separately. Without this call the spin box could pass
                        // on the last value alone, and nothing would be tested.
                        static_cast<TPXLayerProps*>(f.parentWidget())->ApplyChanges();
                    }
                });
                EXPECT_EQ(layer.Width(), 150);
                if (rotation == 0) {
                    // The height may be off by one pixel for rounding. For turned layers the
                    // height isn't checked here, only that all ways of typing agree.
                    EXPECT_NEAR(layer.Height(), 150 / proportions, 1);
                }
                QStringList properties = PropertiesOf(layer);
                // Every round makes a new layer, so its identifier and dates differ even when
                // everything else is equal.
                properties.removeIf([](const QString& line) {
                    return line.contains("GUID", Qt::CaseInsensitive) || line.contains("Date");
                });
                // The first round types 150 at once and becomes the reference for the two slower
                // ones.
                if (atOnce.isEmpty())
                    atOnce = properties;
                EXPECT_EQ(properties, atOnce) << NewLines(layer, atOnce);
            }
        }
}

TEST_F(LayerProperties, ALayerThatIsMovedWhileItsSizeIsTypedStaysThere) {
    TPXLayer& layer = View.GetLayer(View.LayersAddEx({.Kind = pxlkPolyline}));
    // Without live updates, a change reaches the layer just when ApplyChanges is called, which
    // fixes the order of the edits and the move between them.
    Editor.LiveUpdate = false;
    TFrame& f = Embed();
    f.updWidth->setValue(15);
    Editor.ApplyChanges();
    // The layer is moved by code between two widths that belong to one typing session. An editor
    // that computes the second width from the bounds it remembers must not bring the old position
    // back with them.
    layer.SetPosX(170);
    f.updWidth->setValue(150);
    Editor.ApplyChanges();
    EXPECT_EQ(layer.PosX(), 170);
    EXPECT_EQ(layer.Width(), 150);
}

TEST_F(LayerProperties, AHandlerMovesWhatIsTurnedAndCancelBringsItBack) {
    TPXLayer& layer = AddOdd(pxlkText);
    const QByteArray record = RecordOf(layer);
    View.OnLayerNotify = [](TPixolanView& view, int index, TPXLayerEvent event) {
        if (event == pxlRotating)
            view.GetLayer(index).SetPosX(77);
    };
    // Cancel has to come first: it returns the layer to `record`, from which the confirmed round
    // then starts.
    for (const bool confirm : {false, true}) {
        Edit(
            [&](TFrame& f) {
                f.updRotate->setValue(40);
                // The rotation is applied by the running event loop, and the handler answers by
                // moving the layer. A failed ASSERT leaves this callback only, so Edit still
                // closes the dialog.
                ASSERT_TRUE(WaitUntil([&] { return layer.PosX() == 77; }));
                // The control must show the handler's position. If it kept the old one, a later
                // store could move the layer back.
                EXPECT_EQ(f.updPosX->value(), 77);
            },
            confirm);
        // The record must be the same exactly when the dialog was cancelled, and different when it
        // was confirmed.
        EXPECT_EQ(RecordOf(layer) == record, !confirm);
    }
}

TEST_F(LayerProperties, APolylineKeepsItsSizeWhenItIsTurnedAndComesBack) {
    View.LayersAdd(std::vector<TPoint>{{100, 100}, {180, 130}}, false, clNavy, 3, clNone);
    auto& line = static_cast<TPXPolylineLayer&>(View.GetLayer(1));
    const TPXDPointArray before = line.GetPoints(pxpbBitmap);
    Edit([](TFrame& f) { f.updRotate->setValue(90); });
    // The line turns about its centre (140, 115). Its first point lies at (-40, -15) from there
    // and goes to (-15, 40), which is (125, 155). The box changes from 80 by 30 to 30 by 80, but
    // the length stays.
    EXPECT_EQ(line.GetPoints(pxpbBitmap), (TPXDPointArray{{125, 155}, {155, 75}}));
    Edit([](TFrame& f) {
        EXPECT_EQ(f.updRotate->value(), 90);
        // The dialog is opened a second time, so the way back starts from the stored angle and not
        // from anything the first dialog remembered. The points must match exactly.
        f.updRotate->setValue(0);
    });
    EXPECT_EQ(line.GetPoints(pxpbBitmap), before);
}

TEST_F(LayerProperties, AHandlerMayEndWhatIsTurned) {
    auto view = std::make_unique<TPixolanView>();
    auto editor = std::make_unique<TPXLayerProps>();
    // The handler removes the layer, the editor or the view while ApplyChanges is still running.
    // The view comes last because the loop recreates a missing editor but not a missing view.
    const std::function<void()> ends[] = {[&] { view->LayersRemove(1); }, [&] { editor.reset(); },
                                          [&] { view.reset(); }};
    for (const auto& end : ends) {
        if (!editor)
            editor = std::make_unique<TPXLayerProps>();
        view->Assign(TPXBitmap(300, 300, clWhite));
        view->LayersAddEx({.Kind = pxlkText});
        // The handler refers to `end`, which belongs to this round of the loop. Each round
        // replaces the handler before it triggers the next rotation.
        view->OnLayerNotify = [&](auto&&, auto&&, TPXLayerEvent event) {
            if (event == pxlRotating)
                end();
        };
        editor->SetAttachedPixolanView(view.get());
        editor->show();
        editor->Frame().updRotate->setValue(40);
        // ApplyChanges returns normally when the layer or the editor has gone, and throws
        // EControlDestroyed when the view has gone. Each branch checks that it was reached for the
        // right reason.
        try {
            editor->ApplyChanges();
            EXPECT_TRUE(view);
        } catch (const EControlDestroyed&) {
            EXPECT_FALSE(view);
        }
    }
    // The last editor has outlived its view, so it must not hold on to the layer that went with
    // it.
    EXPECT_EQ(editor->EditingLayer(), nullptr);
}

TEST_F(LayerProperties, EachControlHasANameAndTabLeavesIt) {
    TPXLayer& text = AddOdd(pxlkText);
    // Formatting is switched on because the test needs the rich text editor, which is asserted to
    // be visible below.
    text.SetProperties({"PXLP_EnableFormatting=1"});
    Edit(
        [](TFrame& f) {
            QStringList nameless;
            // Checks what a keyboard user can reach in this window. Controls that pass their focus
            // on to another are left out, and so are children with a window of their own, such as
            // popup lists.
            for (QWidget* control : f.findChildren<QWidget*>())
                if (control->focusPolicy() != Qt::NoFocus && !control->focusProxy() &&
                    control->window() == f.window() &&
                    QAccessible::queryAccessibleInterface(control)->text(QAccessible::Name).isEmpty())
                    nameless << control->metaObject()->className();
            // An entry that shows just a picture needs a text as well, or a screen reader has
            // nothing to say. The list's tooltip identifies it in the failure message.
            for (const QComboBox* list : f.findChildren<QComboBox*>())
                for (int i = 0; i < list->count(); ++i)
                    if (list->itemText(i).isEmpty())
                        nameless << list->toolTip();
            EXPECT_EQ(nameless, QStringList());

            f.pgcLayers->setCurrentWidget(f.tabText);
            Activate(*f.window());
            ASSERT_TRUE(f.RichEditor && f.RichEditor->isVisible());
            f.RichEditor->setFocus();
            const QString before = f.RichEditor->Text();
            // Tab has to move the focus on instead of being typed into the text, or the keyboard
            // user would be caught in the editor.
            Key(*f.RichEditor, QEvent::KeyPress, Qt::Key_Tab);
            EXPECT_EQ(f.RichEditor->Text(), before);
            EXPECT_FALSE(f.RichEditor->hasFocus());

            // Ctrl+Tab goes to a control inside the page, which has to let it through to the tabs.
            QKeyEvent toNextPage(QEvent::KeyPress, Qt::Key_Tab, Qt::ControlModifier);
            QApplication::sendEvent(f.btnFontColor, &toNextPage);
            EXPECT_NE(f.pgcLayers->currentWidget(), f.tabText);
        },
        false);
}

TEST_F(LayerProperties, SamplesOfLinesShowOnADarkTheme) {
    View.LayersAddEx({.Kind = pxlkLine});
    const TFrame& f = Embed();
    // The palette is set on the editor after it is shown, so the samples have to follow a change
    // of theme and not just the colours they started with.
    Editor.setPalette(QPalette(QColor(45, 45, 48)));
    for (QComboBox* list :
         std::initializer_list<QComboBox*>{f.cmbStartShape, f.cmbEndShape, f.cmbLineStyle}) {
        // A fixed size puts the sample in a known place: column 20, in the middle rows 12 to 17 of
        // 30. The background has a grey value of about 45, so a value above 150 can only come from
        // a light line.
        list->resize(200, 30);
        const QImage shown = list->grab().toImage();
        int lightest = 0;
        for (int y = 12; y < 18; ++y)
            lightest = std::max(lightest, qGray(shown.pixel(20, y)));
        EXPECT_GT(lightest, 150);
    }
}

TEST_F(LayerProperties, ANameConfirmedWithReturnIsStored) {
    const TPXLayer& layer = AddOdd(pxlkShape);
    const TInDialog<TPXLayerPropertiesDlg> user([](TPXLayerPropertiesDlg& dialog) {
        TFrame& f = dialog.PXLayerProps->Frame();
        // Return presses the button that has the focus. When another control gets the focus, it presses OK
        // again.
        Activate(dialog);
        // Gives the focus to Cancel first, so that it is the button Return would press, and then
        // moves on to the name. Return must now confirm and not cancel.
        dialog.btnCancel->setFocus();
        f.edtName->setFocus();
        Type(*f.edtName, "Sky");
        Key(*f.edtName, QEvent::KeyPress, Qt::Key_Return);
    });
    EXPECT_TRUE(View.LayersShowPropertiesDialog(1));
    EXPECT_EQ(layer.Name(), "Sky");
}

// Tested in the dialog, and in an editor beside the view
TEST_F(LayerProperties, WhatIsWrittenHereStaysWhenTheTextWasBeingTyped) {
    TPXLayer& layer = AddOdd(pxlkText);
    const int index = View.LayersCount() - 1;
    // Leaves the text editor in the view open with unsaved typing, which is the state that the
    // properties then have to deal with.
    const auto typeInPlace = [&] {
        View.LayersActivateTextEditor(index);
        Type(*View.LayersTextEditor(), "moon");
    };
    typeInPlace();
    EXPECT_TRUE(Edit([](TFrame& f) {
        EXPECT_TRUE(f.memText->toPlainText().contains("moon"));
        f.memText->setPlainText("The moon sleeps");
    }));
    // Closing the editor in the view afterwards must not write its older text over the one from
    // the dialog.
    View.LayersCancelEditor(true);
    EXPECT_EQ(static_cast<TPXTextLayer&>(layer).Text(), "The moon sleeps");

    TFrame& f = Embed();
    typeInPlace();
    f.memText->setPlainText("The sun shines");
    Editor.ApplyChanges();
    View.LayersCancelEditor(true);
    EXPECT_EQ(static_cast<TPXTextLayer&>(layer).Text(), "The sun shines");
}

TEST_F(LayerProperties, AnEditGoesToTheLayerThatItWasMadeFor) {
    TPXLayer& other = AddOdd(pxlkText);
    const TPXLayer& edited = AddOdd(pxlkShape);
    const QStringList before = PropertiesOf(other);
    TFrame& f = Embed();
    // The name is typed but not applied. Selecting layer 1 has to store it in layer 2, for which
    // it was typed, before the panel loads the other layer.
    Type(*f.edtName, "Sky");
    View.SetLayersCurrentEx(1, true, true, true);
    ASSERT_TRUE(WaitUntil([&] { return f.lblSelectedLayer->text().contains("Layer 1"); }));
    EXPECT_EQ(edited.Name(), "Sky");
    EXPECT_EQ(NewLines(other, before), "Selected=True");

    // This name is meant for layer 1, which is removed before it is stored. The shape then moves
    // down to index 1, so an editor that remembers just the index would rename the wrong layer.
    Type(*f.edtName, "lost");
    View.LayersRemove(1);
    Editor.Update();
    EXPECT_EQ(edited.Name(), "Sky");
}

TEST_F(LayerProperties, OwnEditsAreReportedOnceAndStayCancellable) {
    auto& angle = static_cast<TPXAngleLayer&>(AddOdd(pxlkAngle));
    const double sweep = angle.SweepAngle();
    TFrame& f = Embed();
    int changes = 0, loads = 0;
    View.OnImageChange = [&](TPixolanView&) { ++changes; };
    // Counts how often the editor loads the layer anew. Its own edits must not cause that, as
    // reloading would also replace the values that Cancel returns to.
    Editor.OnUpdate = [&](auto&, auto&) { ++loads; };
    for (const int degrees : {30, 140}) {
        f.updSweepAngle->setValue(degrees);
        ASSERT_TRUE(WaitUntil([&] { return std::abs(angle.SweepAngle() - degrees) < 0.01; }));
    }
    // Another sweep angle changes the bounds of the layer, and the width shown has to follow even
    // though no reload is reported.
    EXPECT_EQ(f.updWidth->value(), angle.Width());
    EXPECT_EQ(changes, 2);
    EXPECT_EQ(loads, 0);
    Editor.CancelChanges();
    EXPECT_EQ(angle.SweepAngle(), sweep);
}

TEST_F(LayerProperties, EditsInAPanelAreStepsOfTheHistory) {
    AddOdd(pxlkShape);
    View.Proc().SetAutoUndo(true);
    View.Proc().SetUndoLimit(10);
    TFrame& f = Embed();
    const auto setOpacity = [&](int percent) {
        f.trkOpacity->setValue(percent);
        Editor.ApplyChanges();
    };
    // The layer is looked up on each call, so the test doesn't depend on the layer object
    // surviving an undo.
    const auto look = [&] {
        const TPXLayer& layer = View.GetLayer(1);
        return std::pair(int(std::lround(layer.Opacity() * 100)), layer.PosX());
    };
    setOpacity(80);
    setOpacity(60);
    View.Proc().SaveUndo("moved", pxuLayer);
    View.GetLayer(1).SetPosX(99);
    setOpacity(40);
    EXPECT_EQ(look(), std::pair(40, 99));
    // The opacities 80 and 60 follow each other directly and share a step, so undo goes from 60
    // straight to the original 29. The step saved by code in between separates 40 from them: (40,
    // 99) returns to (60, 99), then (60, 20), then (29, 20).
    for (const auto& before : {std::pair(60, 99), {60, 20}, {29, 20}}) {
        View.Proc().Undo();
        EXPECT_EQ(look(), before);
    }
    EXPECT_FALSE(View.Proc().CanUndo());
    Editor.Update();
    // An edit after undo starts a new branch of the history, so the undone steps can't be redone
    // any more.
    setOpacity(50);
    EXPECT_FALSE(View.Proc().CanRedo());
}

TEST_F(LayerProperties, HeadingAndTabsFollowTheLayer) {
    for (const TPXLayerKind kind : Kinds)
        AddOdd(kind);
    TFrame& f = Embed();
    const auto shown = [&] {
        // The text up to the first " (" is the name of the layer, and the details after it aren't
        // compared.
        QStringList texts{f.lblSelectedLayer->toolTip().section(" (", 0, 0)};
        for (int i = 0; i < f.pgcLayers->count(); ++i)
            if (f.pgcLayers->isTabVisible(i))
                texts << f.pgcLayers->tabText(i);
        return texts.join(u',').toStdString();
    };
    // There are seven layers with the background, so index 7 is just past the end, and -1 stands
    // for the selected layer, here the last one added. A line has a text page because of its
    // label.
    const std::pair<int, const char*> cases[] = {
        {0, "Background Layer,General,Style"},     {2, "Layer 2,General,Style,Shape"},
        {3, "Layer 3,General,Style,Line,Text"},    {5, "Layer 5,General,Style,Text"},
        {7, "Specified layer is invalid,General"}, {-1, "Layer 6,General,Style,Angle"}};
    for (const auto& [index, expected] : cases) {
        Editor.SetLayerIndex(index);
        EXPECT_EQ(shown(), expected);
    }
    View.LayersDeselectAll();
    Editor.Update();
    EXPECT_EQ(shown(), "No selected layer,General");
    EXPECT_FALSE(f.edtName->isEnabled());
    {
        // The view is destroyed at the end of this block while the editor is attached to it. The
        // editor has to notice that by itself and show its empty state.
        TPixolanView shortLived;
        Editor.SetAttachedPixolanView(&shortLived);
    }
    EXPECT_EQ(shown(), "No attached viewer,General");
}

TEST_F(LayerProperties, FormattedTextKeepsItsFormats) {
    auto& text = static_cast<TPXTextLayer&>(AddOdd(pxlkText));
    text.SetEnableFormatting(true);
    text.SetRichText(R"({\rtf1 a {\b bold} word})");
    // Read back from the layer, as the text it returns may be written differently from the one
    // that was set.
    const QString rtf = text.RichText();
    // An edit that has nothing to do with the text must not pass it through the rich text editor
    // and store a rewritten version.
    Edit([](TFrame& f) { f.chkReadOnly->click(); });
    EXPECT_EQ(text.RichText(), rtf);
    Edit([](TFrame& f) { f.RichEditor->SetSelStart(0), f.RichEditor->SetSelText("just "); });
    EXPECT_EQ(text.Text().trimmed(), "just a bold word");
    EXPECT_TRUE(text.RichText().contains("\\b"));
    Edit([](TFrame& f) {
        f.btnRemoveFormatting->click();
        // isHidden is used because the text page may not be in front, and then isVisible would be
        // false even for a control that is meant to be shown.
        EXPECT_FALSE(f.memText->isHidden());
    });
    EXPECT_FALSE(text.EnableFormatting());
}

TEST_F(LayerProperties, TheLinesOfAFormattedTextFollowItsAlignment) {
    auto& text = static_cast<TPXTextLayer&>(AddOdd(pxlkText));
    text.SetEnableFormatting(true);
    text.SetText("Sheep\r\ncome out and play");
    text.SetAlignment(pxjCenter);
    const auto alignments = [&] {
        std::string all;
        // Collects the letter of each paragraph alignment in order: \qc\qc gives "cc". The word
        // boundary keeps longer control words out.
        const QRegularExpression word(R"(\\q([lrcj])\b)");
        for (auto found = word.globalMatch(text.RichText()); found.hasNext();)
            all += found.next().captured(1).toStdString();
        return all;
    };
    const auto type = [](TFrame& f) { f.RichEditor->SetSelText("x"); };
    View.LayersActivateTextEditor(1);
    static_cast<TPXRichEdit*>(View.LayersTextEditor())->SetSelText("x");
    View.LayersCancelEditor(true);
    EXPECT_EQ(alignments(), "cc") << "typed in the view";
    // The text is set again to remove the typed letter, so the dialog starts from the same two
    // lines as the editor in the view did.
    text.SetText("Sheep\r\ncome out and play");
    Edit(type);
    EXPECT_EQ(alignments(), "cc") << "typed in the dialog";

    text.SetRichText(R"({\rtf1 Sheep\par come out\par\qr and play})");
    // The first two lines have no alignment of their own and follow the layer, while the third was
    // set to the right and keeps that. Going from left to centre and back shows that the lines
    // which follow aren't mistaken for the user's own after a first change.
    for (const auto& [alignment, expected] :
         {std::pair(pxjLeft, "llr"), {pxjCenter, "ccr"}, {pxjLeft, "llr"}}) {
        Edit([&](TFrame& f) {
            f.cmbAlignment->setCurrentIndex(alignment);
            f.chkAspectRatio->click(); // takes effect at once, and stores the other changes as well
            // Types after the alignment has already been stored, so the text is stored a second
            // time in the same session.
            type(f);
        });
        EXPECT_EQ(alignments(), expected) << "the third is the user's own";
    }
}

TEST_F(LayerProperties, AnotherSizeFromTheFontDialogKeepsAFamilyThatIsNotInstalled) {
    TFont& font = *AddOdd(pxlkText).Font();
    font.SetName("Elsewhere Gothic");
    Edit([](TFrame& f) {
        const TInDialog<QFontDialog> chooser([](QFontDialog& dialog) {
            // The dialog can only offer an installed font in place of the missing family. Only the
            // size is changed, so the substitute's name must not be taken over.
            QFont larger = dialog.currentFont();
            larger.setPointSize(36);
            dialog.setCurrentFont(larger);
            dialog.accept();
        });
        f.btnSetFont->click();
    });
    EXPECT_EQ(font.Size(), 36);
    EXPECT_EQ(font.Name(), "Elsewhere Gothic");
}

TEST_F(LayerProperties, ANewLayerThatIsCancelledIsGone) {
    View.Proc().SetAutoUndo(true);
    View.Assign(TPXBitmap(90, 60, clWhite));
    // One object serves each dialog of this test and counts them: two in the loop and two after it
    // make the 4 that is checked below.
    const TInDialog<> user([](QDialog& dialog) { EXPECT_EQ(dialog.windowTitle(), "New Shape Layer"); });
    for (const int dpiY : {200, 100}) { // a fax keeps its shape
        View.SetDPI(200, dpiY);
        EXPECT_FALSE(View.LayersNewLayerDialog(pxlkShape, false, -1));
        EXPECT_EQ(View.LayersCount(), 1);
        // At 200 by 100 dots per inch the pixels aren't square. A picture that was stretched for
        // the new layer has to be back at 90 by 60 after Cancel.
        EXPECT_TRUE(View.GetLayer(0).Bitmap()->IsSize(90, 60));
        EXPECT_EQ(View.Proc().UndoCount(), 0);
    }
    // Without undo for layers, the newest undo step belongs to something else.
    View.SetLayerOptions(View.LayerOptions() - TPXLayerOptions{loAutoUndoChangesByUser});
    View.Proc().Negative();
    EXPECT_FALSE(View.LayersNewLayerDialog(pxlkShape, false, -1));
    EXPECT_EQ(View.LayersCount(), 1);
    // The step left is the one from Negative. A Cancel that simply undid the newest step would
    // have taken back the user's own work.
    EXPECT_EQ(View.Proc().UndoCount(), 1);
    View.SetLayerOptions(View.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    View.SetDPI(200, 100);
    View.LayersInsert(1, pxlkText, -1, -1, 20, 20); // gives the fax square pixels
    EXPECT_FALSE(View.LayersNewLayerDialog(pxlkShape, false, -1));
    EXPECT_EQ(View.LayersCount(), 2);
    EXPECT_EQ(user.Count, 4);
    // The handler refuses the layer by throwing. The exception has to reach the caller, and the
    // layer that was being added must not stay behind.
    View.OnNewLayer = [](auto&&...) { throw EPXException("Refused"); };
    EXPECT_THROW(View.LayersNewLayerDialog(pxlkShape, false, -1), EPXException);
    EXPECT_EQ(View.LayersCount(), 2);
}

TEST_F(LayerProperties, ANewLayerThatIsCancelledGoesWhateverAHandlerHasDoneMeanwhile) {
    View.Proc().SetAutoUndo(true);
    View.Proc().SetUndoLimit(10);
    View.SetLayerOptions(View.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    View.Assign(TPXBitmap(90, 60, clWhite));
    // The identifier finds this ellipse again after the handler has inserted a layer below it and
    // changed its index.
    const QUuid own = View.GetLayer(View.LayersAdd(pxsEllipse, 10, 10, 30, 30)).Guid();
    View.Update();
    View.SetModified(false);
    // The handler interferes in two ways: for an image it adds an undo step of its own, and for a
    // shape it inserts a text layer at index 1, which shifts the layers above it.
    View.OnNewLayer = [&](TPixolanView&, int, TPXLayerKind kind) {
        if (kind == pxlkImage)
            View.Proc().Negative();
        else if (kind == pxlkShape)
            View.LayersInsert(1, pxlkText, 5, 5, 50, 50);
    };
    const TInDialog<> cancels([](QDialog&) {});
    const int steps = View.Proc().UndoCount();
    View.LayersNewLayerDialog(pxlkImage, false, -1);
    EXPECT_EQ(View.LayersCount(), 2);
    // The handler's step came on top of the one for the new layer, and Cancel has to remove both.
    EXPECT_EQ(View.Proc().UndoCount(), steps);
    EXPECT_FALSE(View.Modified());
    for (const bool userHasUndo : {true, false}) {
        SCOPED_TRACE(userHasUndo);
        const TPXLayerOptions user{loAutoUndoChangesByUser};
        View.SetLayerOptions(userHasUndo ? View.LayerOptions() + user : View.LayerOptions() - user);
        View.LayersNewLayerDialog(pxlkShape, false, -1);
        ASSERT_EQ(View.LayersCount(), 3);
        // The background, the handler's text and the ellipse are left. Removing by a remembered
        // index could have taken the ellipse instead of the cancelled shape.
        EXPECT_EQ(View.GetLayer(2).Guid(), own);
        EXPECT_TRUE(View.Modified());
        // The handler's text is a change of its own, so one undo removes it. That also returns to
        // the unmodified start, from which the second round begins.
        View.Proc().Undo();
        EXPECT_EQ(View.LayersCount(), 2);
        EXPECT_FALSE(View.Modified());
    }
}

namespace {

class BrushProperties : public testing::Test {
protected:
    bool Edit(const std::function<void(TPXBrushProps&)>& work, bool applyAll = false, bool confirm = true) {
        const TInDialog<TPXBrushProps> user([&](TPXBrushProps& dialog) {
            work(dialog);
            // Without confirmation the callback simply returns, and the dialog then ends as
            // cancelled.
            if (confirm)
                dialog.accept();
        });
        return View.BrushShowPropertiesDialog(applyAll);
    }

    // The references below are bound to tools of this view, so it has to be declared before them.
    TPixolanView View;
    TPXBrushToolInteraction& Brush = View.BrushTool();
    TPXRetouchToolInteraction& Retouch = View.RetouchTool();
};

}

TEST_F(BrushProperties, OKWritesWhatThePreviewShows) {
    const auto work = [](TPXBrushProps& d) {
        d.updBrushWidth->setValue(80);
        d.cmbGradient->setCurrentIndex(gpgHorizontal);
        d.Trackbar->setValue(100);
        EXPECT_EQ(d.pxvPreview->PXBitmap()->Height(), 80);
        // Column 72 of 80 is close to the right end of the horizontal gradient, where the second
        // colour prevails. Yellow has full red, hence a value above 200.
        EXPECT_GT(d.pxvPreview->PXBitmap()->Pixels(72, 40).r, 200) << "the second colour is yellow";
    };
    EXPECT_FALSE(Edit(work, true, false));
    EXPECT_EQ(Brush.BrushSize(), 10);
    EXPECT_TRUE(Edit(work));
    EXPECT_EQ(Brush.BrushSize(), 80);
    EXPECT_EQ(Brush.BrushFill(), pxbfGradient);
    EXPECT_EQ(Brush.BrushColor2, clYellow);
    // Without `applyAll` the settings stay with the brush, and the retouch tool keeps its own
    // value.
    EXPECT_EQ(Retouch.Transparency, 255);

    // Changes the gradient only. The size of 80 and the strength of 100 that now reach the other
    // tools are those that the brush kept from the previous dialog.
    Edit([](TPXBrushProps& d) { d.cmbGradient->setCurrentIndex(gpgNone); }, true);
    EXPECT_EQ(Brush.BrushFill(), pxbfSolid);
    EXPECT_EQ(Retouch.Transparency, 100);
    EXPECT_EQ(View.CloneTool().BrushSize(), 80);
}

TEST_F(BrushProperties, TheFillHasTheColorThatIsChosenForTheBrush) {
    // The fill tool has no dialog in this test; its colour has to follow from confirming the
    // brush's.
    Edit([](TPXBrushProps& d) { d.btnBrushColor->SetSelectedColor(clGreen); });
    EXPECT_EQ(Brush.BrushColor, clGreen);
    EXPECT_EQ(View.FillTool().ColorFillValue, clGreen);
}

TEST_F(BrushProperties, OpenInTheMiddleOfTheMonitor) {
    Edit([](TPXBrushProps& d) {
        // The available area leaves out taskbars and the like. A distance of up to 20 allows for
        // the window frame and rounding.
        const QPoint off = d.geometry().center() - d.screen()->availableGeometry().center();
        EXPECT_LE(off.manhattanLength(), 20);
        EXPECT_TRUE(d.testAttribute(Qt::WA_Moved)) << "or the window manager would choose the place";
    });
}

TEST_F(BrushProperties, TheSliderIsTheToolsStrength) {
    // The maximum is checked as well, because the same slider has another scale for each tool or
    // mode: 100 for the erasers, 30 for the block size and 20 for the twists, which are set in
    // tenths, so 15 means 1.5.
    const auto slideTo = [&](int position, int maximum) {
        Edit([&](TPXBrushProps& d) {
            EXPECT_EQ(d.Trackbar->maximum(), maximum);
            d.Trackbar->setValue(position);
        });
    };
    Brush.SetBrushFill(pxbfEraser);
    slideTo(40, 100);
    EXPECT_EQ(Brush.EraserOpacity, 0.4);
    Brush.SetBrushFill(pxbfSmartEraser);
    slideTo(35, 100);
    EXPECT_EQ(View.ChromaKeyOptions.Tolerance, 0.35);

    // From here on the dialog works on the retouch tool, because that is what the mouse is set to.
    View.SetMouseInteractGeneral({miRetouchTool});
    Retouch.SetRetouchMode(pxrmPixelize);
    slideTo(17, 30);
    EXPECT_EQ(Retouch.PixelizeBlockSize, 17);
    Retouch.SetRetouchMode(pxrmSwirl);
    slideTo(15, 20);
    EXPECT_EQ(Retouch.SwirlTwists, 1.5);
    Retouch.SetRetouchMode(pxrmBlur);
    // A radius between two whole numbers must survive a dialog that is confirmed without touching
    // the slider.
    Retouch.BlurRadius = 2.5;
    Edit([](TPXBrushProps&) {});
    EXPECT_EQ(Retouch.BlurRadius, 2.5);
    Retouch.SetRetouchMode(pxrmWave);
    slideTo(3, 255);
    // In this mode the slider's 3 must not end up in the transparency, which keeps its 255.
    EXPECT_EQ(Retouch.Transparency, 255);
}

TEST_F(BrushProperties, TheBrushKeepsItsImage) {
    Brush.SetBrushFill(pxbfImage);
    Brush.BrushImage().Assign(TPXBitmap(12, 9, clRed));
    Brush.SetBrushShape(pxcsRoundRect);
    // The file has the ending of a picture but not its content, so it gets past the file dialog
    // and fails when it is read.
    QTemporaryFile damaged(QDir::tempPath() + "/XXXXXX.png");
    ASSERT_TRUE(damaged.open());
    damaged.write("no picture");
    // The dialog opens the file by name, so the bytes have to be written out first.
    damaged.flush();
    Edit([&](TPXBrushProps& d) {
        // With an image as its fill, the brush offers two shapes only. The rounded rectangle set
        // above isn't kept, and the brush ends with a plain rectangle.
        EXPECT_EQ(d.cmbBrushShape->count(), 2);
        const TInDialog<QFileDialog> chooser([&](QFileDialog& dialog) {
            dialog.findChild<QLineEdit*>("fileNameEdit")->setText(damaged.fileName());
            // QFileDialog makes accept protected, but it is public in QDialog, so the call goes
            // through the base class and still runs the override.
            static_cast<QDialog&>(dialog).accept();
        });
        // Has to exist before the click, as the error message opens while the click is being
        // handled. Exactly one message is expected.
        const TInDialog<QMessageBox> reader([](QMessageBox&) {});
        d.btnLoadBrush->click();
        EXPECT_EQ(reader.Count, 1);
    });
    EXPECT_EQ(Brush.BrushImage().Width(), 12);
    EXPECT_EQ(Brush.BrushShape(), pxcsRectangle);

    // Now the dialog edits the clone tool and applies its settings to all tools, which must not
    // cost the brush its image.
    View.SetMouseInteractGeneral({miCloneTool});
    Edit([](TPXBrushProps&) {}, true);
    EXPECT_EQ(Brush.BrushImage().Width(), 12);
}

}
