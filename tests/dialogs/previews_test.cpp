// Tests that the effect editor applies what it shows, and only on OK.
#include <vector>

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QSpinBox>
#include <QStackedWidget>
#include <QTemporaryDir>

#include "dialogs/hand.h"
#include "dialogs/previews.h"
#include "dialogs/pxxColorCurve.h"
#include "support/scene.h"
#include "support/view_driver.h"
#include "viewer/tools/rotate_tool.h"

namespace pixolan {

namespace {

// Each test opens the modal form through Edit, works its controls from a callback while the form
// runs, and afterwards compares the view's bitmap, its undo state or the stored parameters. Tests
// that need another size than 200 x 150 assign their own picture first.
class EffectEditor : public TDrivenView {
protected:
    EffectEditor() { view.Assign(Scene(200, 150)); }

    // Returns what DoPreviews returns. The hand has to exist before that call, which blocks until
    // the form is closed. If `work` neither accepts nor rejects the form, the result is false, as
    // after Cancel.
    bool Edit(TPreviewEffects effects, const std::function<void(TfPreviews&)>& work) {
        const hand::TInDialog<TfPreviews> user(work);
        return proc.DoPreviews(effects);
    }

    // Picks the control by type and by its place among the children of the current tab, so the tab
    // must be active before the call. Subclasses of Control count too, and an index past the last
    // match throws std::out_of_range instead of handing out a null reference.
    template <typename Control>
    static Control& Find(TfPreviews& form, int index = 0) {
        std::vector<Control*> found;
        for (QWidget* child : form.PageControl1->currentWidget()->findChildren<QWidget*>())
            if (auto* control = dynamic_cast<Control*>(child))
                found.push_back(control);
        return *found.at(size_t(index));
    }

    // Converts a pixel of the left picture into a position in its window, so that clicks and drags
    // hit the same pixel at whatever zoom the form has chosen.
    static QPoint OnSource(TfPreviews& form, int x, int y) {
        return {form.qznOrig->XBmp2Scr(x), form.qznOrig->YBmp2Scr(y)};
    }

    // Moves one control of the active tab off its starting value, so that the effect does
    // something visible. Tabs whose first number field wouldn't do that have a case of their own.
    static void MoveAControl(TfPreviews& form) {
        switch (form.ActiveTab()) {
        case peColorCurve:
            return void(Find<TPXColorCurve>(form).AddCurvePoint({100, 180}));
        case peUserFilt:
            return Find<QSpinBox>(form, 9).setValue(2);
        case peResize:
            return Find<QSpinBox>(form).setValue(300);
        case pePixelize: // gives blocks of whole pixels in the reduced copy, too
            return Find<QDoubleSpinBox>(form).setValue(100);
        case peFFT:
            return Find<QCheckBox>(form).click();
        case peOtherColor:
            return Find<QComboBox>(form).setCurrentIndex(pxceNegative);
        case peTransparency:
            return hand::Click(*form.qznOrig, OnSource(form, 500, 250));
        default:
            auto& field = Find<QDoubleSpinBox>(form);
            // Three tenths of the way up the range is neither end nor middle: a field from -100 to
            // 100 goes to -40, whereas the middle would be the neutral 0.
            field.setValue(field.minimum() + (field.maximum() - field.minimum()) * 0.3);
        }
    }

    // Returns the mean difference of both pictures when they are reduced to a small size.
    static double Unlikeness(const TPXBitmap& a, const TPXBitmap& b) {
        // Works on copies, since both steps below change the bitmap. With both reduced to 64 x 40,
        // a reduced preview can be compared with a full picture. The result is the mean over 7680
        // bytes on a scale of 0 to 255; a difference of 6 in every third byte, for example, gives
        // 2.
        TPXBitmap small[] = {TPXBitmap(a), TPXBitmap(b)};
        for (TPXBitmap& picture : small) {
            picture.RemoveAlphaChannel(true, clFuchsia);
            picture.Resample(64, 40, rfTriangle);
        }
        double sum = 0;
        for (int y = 0; y < 40; ++y)
            for (int i = 0; i < 64 * 3; ++i)
                sum += std::abs(small[0].Scanline(y)[i] - small[1].Scanline(y)[i]);
        return sum / (64 * 40 * 3);
    }

    // Taken from the view once. Tests go on using both after assigning another picture to the
    // view, so Assign has to refill the same bitmap object.
    TPixolanProc& proc = view.Proc();
    TPXBitmap& picture = *view.PXBitmap();
};

}

// Goes through the whole effect table: the picture after OK must look like the last preview,
// although that was calculated from a smaller copy. The width of 1280 is needed to make the form
// reduce it, which the check for less than 1000 confirms.
TEST_F(EffectEditor, EveryTabAppliesWhatItsReducedPreviewShows) {
    const TPXBitmap original = Scene(1280, 400);
    view.Assign(original);
    // Stops the test as soon as the table grows or shrinks, so that a new effect gets a look at
    // whether MoveAControl suits it.
    ASSERT_EQ(EffectTable().size(), 24u);
    for (const TEffectRow& row : EffectTable()) {
        SCOPED_TRACE(LookupMsgWord(row.Word).toStdString());
        TPXBitmap preview;
        ASSERT_TRUE(Edit({row.Operation}, [&](TfPreviews& form) {
            // The form's size is remembered from one opening to the next and decides how much room
            // the preview has, so each pass sets it.
            form.resize(619, 462);
            MoveAControl(form);
            // Brings the preview up to date with the moved control before it is copied. The copy
            // must be made here, because the form's bitmaps can't be read after Edit.
            form.ShowResult();
            preview.Assign(*form.qznPrev->PXBitmap());
            form.accept();
        }));
        EXPECT_EQ(proc.IPDialogParams().Operation, row.Operation);
        // Differs from the description of an untouched effect only if the moved control has
        // reached the stored parameters.
        EXPECT_NE(proc.IPDialogParams().Description(true), TPXImageEffect(row.Operation).Description(true));
        EXPECT_LT(preview.Width(), 1000);
        EXPECT_FALSE(picture.Equals(original));
        EXPECT_LT(Unlikeness(preview, picture), 2);
        proc.Undo();
        // An assertion, because the next effect would otherwise start from a changed picture and
        // its comparison would mean nothing.
        ASSERT_TRUE(picture.Equals(original));
    }
}

// OK on an untouched page counts as confirmed, so Edit returns true, but it must neither mark the
// picture as modified nor leave an undo step.
TEST_F(EffectEditor, ConfirmingWhatNobodyHasTouchedIsNoChange) {
    view.Update();
    view.SetModified(false);
    for (const TPreviewEffect page : {peRotate, peResize, peCrop, peContrast, peHSV, peHSL, peRGB}) {
        EXPECT_TRUE(Edit({page}, [](TfPreviews& form) { form.accept(); }));
        EXPECT_FALSE(view.Modified()) << page;
        EXPECT_FALSE(proc.CanUndo()) << page;
    }
    // The second and third check boxes of the rotation tab change the picture while the angle is
    // still untouched, so deciding that nothing was changed by the angle alone would lose them.
    for (const int flip : {1, 2}) {
        const TPXBitmap before(picture);
        Edit({peRotate}, [=](TfPreviews& form) {
            Find<QCheckBox>(form, flip).click();
            form.accept();
        });
        EXPECT_FALSE(picture.Equals(before)) << flip;
    }
}

// Effects that aren't offered keep their rows in the list and are merely hidden. Keys such as Home
// and End could therefore land on a hidden row, which must not become the current one.
TEST_F(EffectEditor, KeysInItsListChooseOnlyWhatIsOffered) {
    Edit({peHSV, peLens}, [](TfPreviews& form) {
        for (const Qt::Key key : {Qt::Key_End, Qt::Key_Home, Qt::Key_Down, Qt::Key_Up}) {
            THand(*form.lstEffects).Key(key);
            EXPECT_FALSE(form.lstEffects->isRowHidden(form.lstEffects->currentRow())) << key;
        }
        form.reject();
    });
}

TEST_F(EffectEditor, AResizedPictureIsAsLargeAsWasTyped) {
    // With the ratio kept, 300 x 200 at a width of 100 gives a height of 66.67, rounded to 67.
    // Without it, the typed 50 stands.
    for (const auto& [keepsRatio, size] : {std::pair(true, TSize{100, 67}), {false, {100, 50}}}) {
        view.Assign(TPXBitmap(300, 200, clRed));
        Edit({peResize}, [&](TfPreviews& form) {
            Find<QCheckBox>(form).setChecked(keepsRatio);
            auto &width = Find<QSpinBox>(form), &height = Find<QSpinBox>(form, 1);
            auto& percent = Find<QDoubleSpinBox>(form);
            std::vector<QWidget*> reached;
            // Collects the first five fields that the Tab key reaches from the width. The focus
            // chain is a ring, so with fewer fields the width would turn up again and the
            // comparison fail, rather than the loop run on.
            for (QWidget* next = &width; reached.size() < 5; next = next->nextInFocusChain())
                if (next->isVisible() && next->focusPolicy() & Qt::TabFocus && !next->focusProxy())
                    reached.push_back(next);
            EXPECT_EQ(reached, (std::vector<QWidget*>{&width, &height, &percent, &Find<QComboBox>(form),
                                                      &Find<QCheckBox>(form)}));
            width.setValue(size.Width);
            if (!keepsRatio)
                height.setValue(size.Height);
            // Repeating a value must not recalculate the others from rounded numbers: 67 rows at
            // 3:2 would make the width 100.5, and a rounded 33.33 percent of 300 is 99.99.
            emit height.valueChanged(height.value()); // as Enter does in that field
            emit percent.valueChanged(percent.value());
            form.accept();
        });
        EXPECT_EQ(TSize(picture.Width(), picture.Height()), size) << keepsRatio;
    }
}

// Fine sharpening is lost in a reduced copy, so at first the preview looks like the unsharpened
// picture. At actual size it must equal, bit for bit, what ApplyTo makes of the full picture.
TEST_F(EffectEditor, SharpeningTooFineForTheReducedCopyShowsAtActualSize) {
    const TPXBitmap original = Scene(2600, 400);
    view.Assign(original);
    Edit({peSharpen}, [&](TfPreviews& form) {
        // A reference to the pane's own bitmap, so it shows the new content after each ShowResult.
        const TPXBitmap& preview = *form.qznPrev->PXBitmap();
        form.ShowResult();
        EXPECT_LT(Unlikeness(preview, original), 2);
        form.chkActualSize->click();
        form.ShowResult();
        TPXBitmap sharpened(original);
        form.ApplyTo(sharpened, {0, 0, 2600, 400}, nullptr);
        EXPECT_TRUE(preview.Equals(sharpened));
        EXPECT_EQ(form.qznPrev->Zoom(), 100);
    });
}

// Colour effects work on the selection, while rotating and cropping take the whole picture, which
// the left pane shows accordingly.
TEST_F(EffectEditor, KeepsToTheSelectionUnlessTheSizeChanges) {
    const TPXBitmap original(picture);
    view.SelectEllipse(100, 60, 80, 40);
    TPXBitmap preview;
    Edit({}, [&](TfPreviews& form) {
        form.SetActiveTab(peRotate);
        EXPECT_TRUE(form.qznOrig->PXBitmap()->IsSize(200, 150));
        form.SetActiveTab(peRGB);
        // Takes red down to 0 wherever the effect applies, whatever the pixel held before.
        Find<QDoubleSpinBox>(form).setValue(-255);
        form.ShowResult();
        preview.Assign(*form.qznPrev->PXBitmap());
        form.accept();
    });
    EXPECT_EQ(picture.Pixels(100, 60).r, 0);
    // The ellipse around (100, 60) is 80 wide and 40 high, so its box begins at (60, 40). This
    // pixel lies in the corner of the box but outside the ellipse, and shows that the shape
    // counts, not the box.
    EXPECT_EQ(picture.Pixels(62, 42), original.Pixels(62, 42));
    const TRect box = proc.SelectedRect();
    // Right and Bottom of the selected box lie just past it, while the bitmap's constructor takes
    // the last column and row to copy, hence the 1 less.
    EXPECT_TRUE(preview.Equals(TPXBitmap(picture, {box.Left, box.Top, box.Right - 1, box.Bottom - 1})));

    Edit({peCrop}, [&](TfPreviews& form) {
        // Draws a frame of 120 x 100 from its lower right corner to its upper left.
        hand::Drag(*form.qznOrig, OnSource(form, 150, 120), OnSource(form, 30, 20));
        // Begins inside the frame and so moves it. The frame reaches from 30 to 150 and the
        // picture ends at 200, so of the 100 pixels asked for it goes 50, keeps its size and
        // leaves nothing to crop on the right.
        hand::Drag(*form.qznOrig, OnSource(form, 90, 70), OnSource(form, 190, 70)); // as far as it goes
        form.accept();
    });
    EXPECT_NEAR(picture.Width(), 120, 2);
    EXPECT_NEAR(picture.Height(), 100, 2);
    EXPECT_EQ(proc.IPDialogParams().Crop_Right, 0);
}

// Layers are seen on the tabs that size or cut them together with the photograph, and not where
// the photograph is worked on alone. Returning to peResize at the end checks that they come back
// after a tab that showed only the selection.
TEST_F(EffectEditor, WhatLiesOnAPictureIsSeenWhereBothAreSizedOrCut) {
    view.LayersAdd(pxsRectangle, TRect{100, 60, 140, 90}, clRed, 1, clRed);
    view.SetLayersCurrent(0);
    view.SelectEllipse(100, 60, 80, 40);
    Edit({}, [&](TfPreviews& form) {
        const TPXBitmap& source = *form.qznOrig->PXBitmap();
        // The middle of the red rectangle. `source` refers to the pane's bitmap, so each call
        // reads what the current tab shows.
        const auto isSeen = [&] { return source.Pixels(120, 75) == TRGB{.r = 255}; };
        for (const auto& [tab, whole, withLayers] : {std::tuple(peResize, true, true),
                                                     {peRotate, true, false},
                                                     {peCrop, true, true},
                                                     {peRGB, false, false},
                                                     {peResize, true, true}}) {
            form.SetActiveTab(tab);
            EXPECT_EQ(source.IsSize(200, 150), whole) << int(tab);
            // Looks for the rectangle only in a whole picture; the selection's box is 80 x 40, and
            // (120, 75) would lie outside it.
            EXPECT_EQ(whole && isSeen(), withLayers) << int(tab);
        }
    });
}

// Compares merged pictures, because they also show the place and size of a layer, which the
// photograph's bitmap alone would not reveal.
TEST_F(EffectEditor, UndoingBringsBackTheShapeOfALayerToo) {
    TPXBitmap tile(40, 30, clTeal);
    view.LayersAdd(tile, 10, 10);
    // Gives the tile bounds that differ from its bitmap of 40 x 30, so that there is a shape which
    // undoing could fail to restore.
    view.GetLayer(1).SetBounds(10, 10, 120, 90);
    const auto looksLike = [&](const TPXBitmap& picture) {
        TPXBitmap merged;
        view.LayersSaveMergedTo(merged, false);
        return merged.Equals(picture);
    };
    TPXBitmap before, changed;
    view.LayersSaveMergedTo(before, false);
    for (const int layer : {0, 1})
        for (const TPreviewEffect effect : {peRotate, peCrop, peResize}) {
            if (layer == 1 && effect == peResize)
                continue; // the layer keeps its own size
            view.SetLayersCurrent(layer);
            EXPECT_TRUE(Edit({effect}, [](TfPreviews& form) {
                MoveAControl(form);
                form.accept();
            }));
            EXPECT_FALSE(looksLike(before));
            view.LayersSaveMergedTo(changed, false);
            // Layers on a photograph are resized with it.
            EXPECT_TRUE(effect != peResize || changed.IsSize(picture.Width(), picture.Height()));
            proc.Undo(true);
            EXPECT_TRUE(looksLike(before)) << layer << ' ' << int(effect);
            proc.Redo(true);
            EXPECT_TRUE(looksLike(changed)) << layer << ' ' << int(effect);
            // Leaves the state of `before` for the next pass; Redo has just brought the change
            // back.
            proc.Undo(true);
        }
}

// A quarter turn makes the picture 150 wide, while the figure reaches to 190. If the figure
// widened the result, a strip would appear beside the photograph.
TEST_F(EffectEditor, APhotographThatIsTurnedUnderAFigureGetsNoStrip) {
    view.LayersAdd(pxsRectangle, TRect{160, 10, 190, 40}, clRed, 1, clRed);
    view.SetLayersCurrent(0);
    EXPECT_TRUE(Edit({peRotate}, [](TfPreviews& form) {
        Find<QDoubleSpinBox>(form).setValue(90);
        form.accept();
    }));
    TPXBitmap merged;
    view.LayersSaveMergedTo(merged, false);
    EXPECT_TRUE(merged.IsSize(150, 200)) << merged.Width() << " x " << merged.Height();
}

// A fax has more dots across than down: 400 x 200 pixels at 200 x 100 dpi are 2 x 2 inches. Any
// turn that isn't a plain quarter must first make the pixels square, or the square gets distorted.
TEST_F(EffectEditor, ASquareOnAFaxStaysOneAtEverySlant) {
    const auto isSquare = [](const TPXBitmap& turned) {
        // Allows for rounding at the edges. The lower limit rules out a result that kept the 200
        // rows; even the largest upright square inside one of 400 turned by 45 degrees has 283 to
        // a side.
        return std::abs(turned.Width() - turned.Height()) < 3 && turned.Width() > 250;
    };
    // The ways to turn a picture: directly, with cropping, through the form and with the mouse
    // tool. Each must end at 200 x 200 dpi and in a single undo step.
    const std::function<void()> roads[] = {[&] { proc.Rotate(30); },
                                           [&] { proc.RotateAndCrop(30, pxrFast, 1, pxcaAngledPhoto); },
                                           [&] { proc.RotateAndCrop(90, pxrFast, 1, pxcaAngledPhoto); },
                                           [&] {
                                               EXPECT_TRUE(Edit({peRotate}, [&](TfPreviews& form) {
                                                   Find<QDoubleSpinBox>(form).setValue(30);
                                                   form.ShowResult();
                                                   EXPECT_TRUE(isSquare(*form.qznPrev->PXBitmap()));
                                                   EXPECT_EQ(form.qznPrev->PixelHeight(), 1);
                                                   form.accept();
                                               }));
                                           },
                                           [&] {
                                               view.SetMouseInteractGeneral({miRotateTool});
                                               // Two angles in one use of the tool still have to
                                               // make one undo step.
                                               for (const int angle : {10, 30})
                                                   view.RotateTool().SetRotation(angle);
                                               view.SetMouseInteractGeneral({});
                                           },
                                           [&] {
                                               // Nothing here sets these two back, and as the last
                                               // road it leaves no other to run with them.
                                               view.RotateTool().AutoCrop = true;
                                               view.RotateTool().CropAlgorithm = pxcaSkewedDocument;
                                               view.SetMouseInteractGeneral({miRotateTool});
                                               view.RotateTool().SetRotation(45);
                                               view.SetMouseInteractGeneral({});
                                           }};
    for (const auto& turn : roads) {
        SCOPED_TRACE(&turn - roads);
        view.Assign(TPXBitmap(400, 200, clRed));
        view.SetDPI(200, 100);
        // The check further down that nothing is left to undo must count the steps of this turn
        // alone.
        proc.ClearAllUndo();
        proc.Rotate(90);
        EXPECT_TRUE(picture.IsSize(200, 400));
        // A quarter turn needs no resampling. It swaps the resolutions to 100 x 200 dpi, and a
        // pixel is then half as high as it is wide.
        EXPECT_EQ(view.PixelHeight(), 0.5);
        Edit({peRotate}, [](TfPreviews& form) {
            // Each angle is calculated from the picture and not from the previous preview: 30
            // degrees gives square pixels, 90 swaps the resolutions again, and 0 brings back 0.5.
            for (const auto& [angle, height] : {std::pair(0, 0.5), {30, 1.0}, {90, 2.0}, {0, 0.5}}) {
                Find<QDoubleSpinBox>(form).setValue(angle);
                form.ShowResult();
                EXPECT_EQ(form.qznPrev->PixelHeight(), height) << angle;
            }
            form.reject();
        });
        proc.Undo();
        turn();
        // The second pass checks the result of Redo, which must bring back the resolution as well
        // as the pixels.
        for (int i = 0; i < 2; ++i) {
            EXPECT_TRUE(isSquare(picture)) << picture.Width() << " x " << picture.Height();
            EXPECT_EQ(view.DpiX(), 200);
            EXPECT_EQ(view.DpiY(), 200);
            proc.Undo();
            EXPECT_TRUE(picture.IsSize(400, 200));
            EXPECT_EQ(view.DpiY(), 100);
            EXPECT_FALSE(proc.CanUndo());
            proc.Redo();
        }
    }
}

// Halving the rows turns a slant of 5 degrees into one of about 2.5 in pixels. On paper it is
// still 5 because of the resolution of 200 x 100 dpi, so the detection has to take that into
// account.
TEST_F(EffectEditor, ACrookedFaxIsStraightenedByTheAngleThatIsFound) {
    TPXBitmap page(900, 700, clWhite);
    for (int y = 90; y < 620; y += 30)
        page.FillRect(80, y, 800, y + 9, clBlack);
    page.Rotate(-5, pxrBilinear, clWhite);
    page.Resample(page.Width(), page.Height() / 2, rfTriangle);
    view.Assign(page);
    view.SetDPI(200, 100);
    const double angle = proc.SkewDetection();
    EXPECT_NEAR(angle, 5, 0.3);
    EXPECT_NEAR(proc.SkewDetectionFine(angle, 0.1, 2, true), 5, 0.2);
    proc.Rotate(angle, pxrBilinear, clWhite);
    EXPECT_NEAR(proc.SkewDetection(), 0, 0.3);
}

// Changing the size keeps the pixel format unless the result can't be expressed in it: black and
// white turns grey for soft edges, and grey turns coloured for a coloured background.
TEST_F(EffectEditor, APictureKeepsItsFormatWhereOnlyItsSizeChanges) {
    const TPXBitmap original(picture);
    const auto formatAfter = [&](TPreviewEffect effect, TPXPixelFormat format) {
        view.Assign(original);
        picture.SetPixelFormat(format);
        // Copied after the format has been set, so that the comparison below sees the effect and
        // not the conversion.
        const TPXBitmap before(picture);
        EXPECT_TRUE(Edit({effect}, [](TfPreviews& form) {
            MoveAControl(form);
            form.accept();
        }));
        EXPECT_FALSE(picture.Equals(before)) << int(effect);
        return int(picture.PixelFormat());
    };
    for (const TPreviewEffect effect : {peCrop, peResize, peRotate})
        for (const TPXPixelFormat format : {px8g, px32f, pxCMYK, px48RGB, px32RGB})
            EXPECT_EQ(formatAfter(effect, format), format) << int(effect);
    EXPECT_EQ(formatAfter(peCrop, px1g), px1g);
    EXPECT_EQ(formatAfter(peRotate, px1g), px8g) << "soft edges";
    // Stays set for the rest of the test, so the cases that expect grey to stay grey have to come
    // earlier.
    proc.IPDialogParams().Rotate_Background = clRed;
    EXPECT_EQ(formatAfter(peRotate, px8g), px24RGB) << "coloured corners";
    EXPECT_EQ(formatAfter(peRGB, px48RGB), px24RGB);
}

// Neither pass confirms the form, yet the second one opens at the size that the first one left.
// The typed 99 must not reach the stored 7.
TEST_F(EffectEditor, CancelKeepsOnlyTheBoundsAndResetGoesBack) {
    const TPXBitmap original(picture);
    proc.IPDialogParams().Operation = peRGB;
    proc.IPDialogParams().RGB_Red = 7;
    // The hard reset has to come first, as that pass expects the size of a form that was never
    // resized. It resets to the effect's neutral 0, the other kind to the 7 with which the form
    // opened.
    for (const bool hard : {true, false}) {
        proc.SetPreviewsParams(hard ? TPRPreviewsParams{prppShowResetButton, prppHardReset}
                                    : TPRPreviewsParams{prppShowResetButton});
        EXPECT_FALSE(Edit({peAll}, [&](TfPreviews& form) {
            EXPECT_EQ(form.size(), hard ? QSize(619, 462) : QSize(700, 500));
            form.resize(700, 500);
            Find<QDoubleSpinBox>(form).setValue(99);
            form.btnReset->click();
            EXPECT_EQ(Find<QDoubleSpinBox>(form).value(), hard ? 0 : 7);
        }));
    }
    EXPECT_EQ(proc.IPDialogParams().RGB_Red, 7);

    TPXImageEffect chosen;
    const hand::TInDialog<TfPreviews> user([](TfPreviews& form) { form.accept(); });
    // This overload hands the choice to the caller and leaves the picture alone, even on OK.
    EXPECT_TRUE(proc.DoPreviews({pePixelize}, chosen));
    EXPECT_EQ(chosen.Operation, pePixelize);
    EXPECT_EQ(chosen.DialogWidth, 700);
    EXPECT_TRUE(picture.Equals(original));
    EXPECT_FALSE(proc.CanUndo());
}

// Uses the caption for undoing as a fingerprint of the settings: equal captions mean that the file
// brought back what was saved.
TEST_F(EffectEditor, FiltersAndCurvesComeBackFromTheirFiles) {
    QTemporaryDir folder;
    proc.SetFiltersInitialDir(folder.path());
    // Opening for writing creates the file, and the temporary closes it at once with nothing in
    // it.
    QFile(folder.filePath("empty")).open(QIODevice::WriteOnly);
    for (const auto& tab : {std::pair{peUserFilt, "mine.flt"}, {peColorCurve, "mine.acv"}})
        Edit({tab.first}, [&](TfPreviews& form) {
            const hand::TInDialog<QMessageBox> complaints([](QMessageBox&) {});
            const auto press = [&](int button, const QString& name) {
                // Has to exist before the click, which returns only when the file dialog is
                // closed. It takes a plain QDialog because accept() is protected in QFileDialog.
                const hand::TInDialog<QFileDialog> user([&](QDialog& dialog) {
                    dialog.findChild<QLineEdit*>("fileNameEdit")->setText(name);
                    dialog.accept();
                });
                Find<QPushButton>(form, button).click();
            };
            constexpr int Load = 0, Save = 1;
            MoveAControl(form);
            const QString chosen = form.UndoCaption();
            // Saved without an extension and loaded with one, so saving has to add it.
            press(Save, "mine");
            // Without this, loading could do nothing and the caption would still match.
            form.btnReset->click();
            EXPECT_NE(form.UndoCaption(), chosen);
            press(Load, tab.second);
            EXPECT_EQ(form.UndoCaption(), chosen);
            press(Load, "empty");
            EXPECT_EQ(form.UndoCaption(), chosen);
            // Exactly one complaint, about the empty file; saving and loading the good one gave
            // none.
            EXPECT_EQ(complaints.Count, 1);
        });
}

// An exception from the progress handler ends the effect halfway and travels out through the form
// to the caller. The picture must be untouched and no undo step may remain.
TEST_F(EffectEditor, AnEffectThatIsCalledOffLeavesThePictureAsItWas) {
    proc.SetAutoUndo(true);
    const auto before = std::make_unique<TPXBitmap>(*view.PXBitmap());
    view.SetOnProgress([](void*, int percent) {
        if (percent >= 50)
            throw EPXException("Cancelled");
    });
    EXPECT_THROW(Edit({peSmoothing},
                      [](TfPreviews& form) {
                          MoveAControl(form);
                          form.btnOK->click();
                      }),
                 EPXException);
    EXPECT_TRUE(view.PXBitmap()->Equals(*before));
    EXPECT_FALSE(proc.CanUndo());
}

// The user can go on working while a progress window is open.
TEST_F(EffectEditor, KeepsThePictureAndTheSelectionThatItAppliesTo) {
    // Counts the reports during which the handler tried to interfere; were it 0 at the end, the
    // test would have proved nothing.
    int refused = 0;
    view.SelectEllipse(100, 75, 160, 120);
    const auto before = std::make_unique<TPXBitmap>(*view.PXBitmap());
    view.SetOnProgress([&](void*, int percent) {
        if (percent == 100)
            return;
        // Takes away the selection in the middle of the work. The effect must still keep to the
        // ellipse with which it began, which the pixel at (22, 12) outside it shows.
        view.Deselect();
        EXPECT_THROW(view.Assign(TPXBitmap(20, 10, clRed)), EPXException);
        EXPECT_THROW(proc.DoPreviews({}), EPXException);
        ++refused;
    });
    EXPECT_TRUE(Edit({peSmoothing}, [](TfPreviews& form) {
        MoveAControl(form);
        form.btnOK->click();
    }));
    EXPECT_GT(refused, 0);
    EXPECT_EQ(view.PXBitmap()->Width(), 200);
    EXPECT_EQ(view.PXBitmap()->Pixels(22, 12), before->Pixels(22, 12));
    EXPECT_FALSE(view.PXBitmap()->Equals(*before));
}

// The view goes while its form is open. The form must still manage a preview and OK, and the call
// returns false since there is no picture left to change.
TEST_F(EffectEditor, OutlivesItsView) {
    EXPECT_FALSE(Edit({}, [&](TfPreviews& form) {
        // From here on `proc` and `picture` may not be used, as they refer into the view.
        owned.reset();
        form.ShowResult();
        form.accept();
    }));
}

}
