/*
 * Checks the building blocks of the program's forms: fields for numbers, the base class of the
 * dialogs and the samples drawn in lists. Text goes into the fields key by key, so each character
 * passes the field's validation as it would for a user. Modal forms are examined from a TInDialog
 * function while they are open, and drawings are judged by single pixels.
 */
#include <memory>

#include <gtest/gtest.h>

#include <QAccessible>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QScreen>
#include <QScrollArea>
#include <QSlider>
#include <QSpinBox>
#include <QVBoxLayout>

#include "dialogs/forms/dialog_form.h"
#include "dialogs/forms/list_items.h"
#include "dialogs/forms/number_field.h"
#include "dialogs/hand.h"
#include "platform/graphics/bitmap.h"

namespace pixolan {

using namespace hand;

TEST(NumberField, TakesPointAndCommaAndKeepsWhatItDoesNotShow) {
    TPXNumberField field;
    field.setLocale(QLocale::German);
    // With two different separators the last one is the decimal sign, so "1.234,5" gives 1234.5.
    // In "1.23,5" the point can't group thousands, as two digits follow it; it stays the decimal
    // sign and the comma is dropped. Letters are dropped too, and digits of other scripts count.
    for (const auto& [typed, value] : {std::pair("1.5", 1.5),
                                       {"2,25", 2.25},
                                       {"1.234", 1.234},
                                       {"1x2", 12},
                                       {"2٫7", 2.7},
                                       {"٤۵", 45},
                                       {"1.5.2", 1.52},
                                       {"1.234,5", 1234.5},
                                       {"-1,234.5", 1234.5},
                                       {"1.23,5", 1.235}}) {
        field.selectAll();
        Type(field, typed);
        field.interpretText();
        EXPECT_EQ(field.value(), value) << typed;
    }
    // The field shows three decimals. Reading back a text that nobody edited must not round the
    // value to 1.389.
    field.SetValueQuietly(1.3888889);
    EXPECT_EQ(field.text(), "1,389");
    field.interpretText();
    EXPECT_EQ(field.value(), 1.3888889);

    field.setLocale(QLocale(QLocale::Arabic, QLocale::Egypt));
    // Values outside the range would be clamped, so -2.5 needs a negative minimum.
    field.setRange(-9999, 99999);
    for (const auto& [value, text] : {std::pair(-2.5, "-٢٫٥"), {1200, "١٢٠٠"}, {0, "٠"}, {0.05, "٠٫٠٥"}}) {
        field.setValue(value);
        EXPECT_EQ(field.text(), text);
        Type(field, "1"); // every text that the field shows can be edited
        field.interpretText();
        EXPECT_NE(field.value(), value) << text;
    }
}

TEST(NumberField, RoundsWhereNumbersAreWhole) {
    const std::unique_ptr<QSpinBox> field(NewSpinBox(-9999, 99999));
    for (const QLocale::Language language : {QLocale::English, QLocale::German, QLocale::Arabic}) {
        field->setLocale(language);
        // A separator before exactly three digits groups thousands here, so "1.234" is 1234,
        // whereas the field for fractions reads 1.234. Other fractions are rounded: 640,5 to 641
        // and -2,7 to -3. The language must make no difference.
        for (const auto& [typed, value] : {std::pair("640,5", 641),
                                           {"640.4", 640},
                                           {"-2,7", -3},
                                           {"4٫7", 5},
                                           {"1,234", 1234},
                                           {"1.234", 1234},
                                           {"12", 12}}) {
            field->selectAll();
            Type(*field, typed);
            field->interpretText();
            EXPECT_EQ(field->value(), value) << typed;
        }
    }
}

TEST(DialogForm, StoresItsPlaceOnlyOnceItWasMoved) {
    TPXSizeRect stored;
    // The order matters: the first round must leave the position at -1, and the second then stores
    // 40, 50.
    for (const bool moved : {false, true}) {
        TPXDialogForm form;
        form.resize(100, 100);
        form.KeepBoundsIn(stored);
        const TInDialog<> user([&](QDialog& dialog) {
            dialog.grab();
            dialog.resize(300, 200);
            if (moved)
                dialog.move(40, 50);
        });
        form.exec();
        EXPECT_EQ(stored, (moved ? TPXSizeRect{40, 50, 300, 200} : TPXSizeRect{-1, -1, 300, 200}));
    }
    TPXDialogForm form;
    form.KeepBoundsIn(stored);
    // The form was never shown, so KeepBoundsIn() itself must apply the stored place.
    EXPECT_EQ(form.geometry(), QRect(40, 50, 300, 200));
}

TEST(DialogForm, ScrollsToWhatASmallMonitorHasNoRoomFor) {
    TPXDialogForm form;
    auto* rows = new QVBoxLayout(&form);
    auto* tall = new QLabel;
    // Taller than a usual monitor, which pushes the field below it out of sight.
    tall->setMinimumHeight(5000);
    rows->addWidget(tall);
    auto* last = new QLineEdit;
    rows->addWidget(last);
    const TInDialog<> user([&](QDialog& dialog) {
        EXPECT_TRUE(dialog.screen()->availableGeometry().contains(dialog.geometry()));
        EXPECT_TRUE(last->visibleRegion().isEmpty());
        // The test made no scroll area; ShowModal() has to put one around the form's content.
        dialog.findChild<QScrollArea*>()->ensureWidgetVisible(last);
        EXPECT_FALSE(last->visibleRegion().isEmpty());
    });
    form.ShowModal(nullptr, pxfLayerProperties);
    EXPECT_EQ(user.Count, 1);
}

TEST(DialogForm, ScreenReadersHearANameForEachField) {
    TPXDialogForm form;
    form.setWindowTitle("Effects");
    auto* rows = new QFormLayout(&form);
    auto* pages = new QListWidget;
    rows->addRow(pages);
    auto* label = new QLabel("Quality:");
    auto* line = new QWidget;
    auto* number = new QSpinBox(line);
    auto* slider = new QSlider(line);
    // The buddy gives the number field its name. The slider has no label of its own and must
    // borrow the one of its row, while the list without a label gets the window's title.
    label->setBuddy(number);
    rows->addRow(label, line);
    form.show();
    const auto nameOf = [](QWidget* field) {
        return QAccessible::queryAccessibleInterface(field)->text(QAccessible::Name);
    };
    EXPECT_EQ(nameOf(pages), "Effects");
    EXPECT_EQ(nameOf(number), "Quality:");
    EXPECT_EQ(nameOf(slider), "Quality:");
}

TEST(ListItems, SamplesStayInTheirSquare) {
    TBitmap item(200, 20, pf24bit);
    TCanvas& canvas = item.Canvas();
    DrawGradientComboItem(canvas, {0, 0, 200, 20}, true, {}, clBlue, clRed, gpgHorizontal);
    // The sample covers the pixels from 3 to 16, red on the left and blue on the right. Its
    // neighbours at 2 and 17 must stay white.
    EXPECT_GT(ToQColor(canvas.Pixels(3, 3)).red(), 200);
    EXPECT_GT(ToQColor(canvas.Pixels(16, 16)).blue(), 200);
    EXPECT_LT(ToQColor(canvas.Pixels(16, 16)).green(), 5);
    EXPECT_EQ(canvas.Pixels(2, 3), clWhite);
    EXPECT_EQ(canvas.Pixels(17, 16), clWhite);

    DrawLineEndComboItem(canvas, {0, 0, 200, 20}, true, true, false, clBlack, clBlack, pxesArrow);
    EXPECT_EQ(canvas.Pixels(180, 12), clBlack) << "the arrow's head";
    // This pixel lay inside the gradient's square, so white shows that the old sample was painted
    // over.
    EXPECT_EQ(canvas.Pixels(10, 13), clWhite) << "the item was filled anew";

    DrawShapeComboItem(canvas, {0, 0, 200, 20}, true, false, clBlue, pxsRoundRect);
    EXPECT_GT(ToQColor(canvas.Pixels(4, 4)).blue(), 128) << "it must not be a circle";
}

}
