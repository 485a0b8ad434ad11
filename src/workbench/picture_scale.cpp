/*
 * Relates the pixels of a picture to the real size of what it shows. The scale is kept as pixels
 * per inch for the picture as it was loaded, and PerInch() converts it to the present state by way
 * of the turns that the bitmap records. TakePicture() finds a scale, Ask() sets one from a line of
 * known length, Follow() passes it to the view as factors of the file's resolution, and Store()
 * writes it out. Ask() also remembers the picture in fScaled, from which later ones can inherit.
 */
#include "workbench/picture_scale.h"

#include <cmath>

#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>

#include "dialogs/forms/dialog_form.h"
#include "dialogs/forms/number_field.h"
#include "foundation/desktop/file_names.h"
#include "foundation/geometry/measuring.h"
#include "foundation/text/numbers.h"
#include "io/pixolanio.h"
#include "layers/kinds/line_layer.h"
#include "viewer/layers/layers_file.h"
#include "viewer/pixolanview.h"
#include "viewer/rulers/ruler_params.h"

namespace pixolan {

namespace {

class TScaleForm : public TPXDialogForm {
public:
    TScaleForm(QWidget& window, const QString& measured) : TPXDialogForm(&window) {
        // The minimum is above zero because Ask() divides by the length.
        constexpr double Least = 1e-6, Usual = 100;
        constexpr TPXUnits Offered[] = {pxuNanometers, pxuMicrons, pxuMillimeters, pxuCentimeters, pxuMeters,
                                        pxuKM,         pxuInches,  pxuFeet,        pxuYards,       pxuMiles};
        const TPXGlobalSettings& settings = PXGlobalSettings();
        setWindowTitle(LookupMsgWord(PXMsg_SetScale).remove('&').remove("..."));
        Length.setMinimum(Least);
        Length.setValue(Usual);
        Length.selectAll();
        for (const TPXUnits unit : Offered)
            Units.addItem(settings.MeasureUnits(unit), int(unit));
        // findData() gives -1 if the default unit isn't among those offered; microns are chosen
        // then.
        const int usual = Units.findData(int(settings.DefaultMeasureUnit()));
        Units.setCurrentIndex(usual >= 0 ? usual : Units.findData(int(pxuMicrons)));
        auto* rows = new QFormLayout(this);
        auto* length = new QHBoxLayout;
        length->addWidget(&Length, 1);
        length->addWidget(&Units);
        rows->addRow(fCaptions.NewLabel(PXMsg_MeasuredLine), new QLabel(measured));
        rows->addRow(fCaptions.NewLabel(PXMsg_ItsTrueLength), length);
        rows->addRow(NewButtons());
    }

    // Created without a parent. The layouts hand both to the form, which deletes them.
    TPXNumberField& Length = *new TPXNumberField;
    QComboBox& Units = *new QComboBox;
};

QString TextOfLength(double length, TPXUnits unit) {
    const TPXGlobalSettings& settings = PXGlobalSettings();
    return FormatFloatPlaces(length, settings.MeasureDecimalPlaces(), true) + ' ' +
           settings.MeasureUnits(unit);
}

}

const TPXTurns& TPictureScale::Turns() const {
    return fView.GetLayer(0).Bitmap()->Turns();
}

void TPictureScale::TakePicture() {
    const TPXBitmap& picture = *fView.GetLayer(0).Bitmap();
    const TIOParams& params = fView.IO().Params();
    fPicture = {params.Filename, {picture.Width(), picture.Height()}, fView.ExactDpi()};
    fOrigin.clear();
    if (params.FileType == ioPXN)
        fPicture.PerInch = ScaleInDescription(params.QZN_Description);
    // Two pictures without a file may be from different cameras.
    if (!fPicture.PerInch && !fScaled.File.isEmpty() &&
        ExtractFilePath(fScaled.File) == ExtractFilePath(fPicture.File) && fScaled.Size == fPicture.Size &&
        fScaled.Dpi == fPicture.Dpi) {
        // If the scale was set on a.tif, b.tif takes it over and Origin() returns "a.tif". When
        // a.tif itself is opened again, Origin() stays empty.
        fPicture.PerInch = fScaled.PerInch;
        if (fScaled.File != fPicture.File)
            fOrigin = ExtractFileName(fScaled.File);
    }
    // The remembered line has coordinates in the previous picture.
    ForgetLine();
    Follow();
}

// Growth belongs to the axes as they are now, so the swap comes first: 200 by 100 per inch, after
// a quarter turn and an enlargement to double size, becomes 100 by 200 and then 200 by 400.
std::optional<TDPoint> TPictureScale::PerInch() const {
    if (!fPicture.PerInch)
        return {};
    TDPoint perInch = *fPicture.PerInch;
    if (Turns().Quarters % 2 != 0)
        std::swap(perInch.X, perInch.Y);
    return TDPoint(perInch.X * Turns().Growth.X, perInch.Y * Turns().Growth.Y);
}

// Without a scale, the resolution of the file takes its place, which makes both factors 1 and so
// removes the scale of an earlier picture.
void TPictureScale::Follow() {
    const TDPoint dpi = fView.ExactDpi(), perInch = PerInch().value_or(dpi);
    constexpr double Rounding = 1e-9;
    const auto differs = [](double a, double b) { return std::abs(a / b - 1) > Rounding; };
    if (differs(perInch.X, dpi.X * fView.ScaleX()) || differs(perInch.Y, dpi.Y * fView.ScaleY())) {
        fView.SetScaleX(perInch.X / dpi.X);
        fView.SetScaleY(perInch.Y / dpi.Y);
    }
}

void TPictureScale::Store() {
    QString& description = fView.IO().Params().QZN_Description;
    if (!description.isEmpty() && !ScaleInDescription(description))
        return; // it belongs to another program
    // The saved pixels already include the turns, so the present scale is written, not that of the
    // loaded picture. Without a scale, an old one is cleared.
    const std::optional<TDPoint> perInch = PerInch();
    description = perInch ? DescribeScale(*perInch) : QString();
}

void TPictureScale::TakeMeasure(TPXLayer& ruler) {
    const auto* line = dynamic_cast<const TPXLineLayer*>(&ruler);
    if (!line)
        return;
    const TPXLinePoints ends = line->GetPoints(pxpbBitmap);
    fLine.emplace(ends[0], ends[1]);
    // Line() drops the measured line once the turns differ, as its ends no longer fit the bitmap.
    fTurnsOfLine = Turns();
}

std::optional<TPictureScale::TLine> TPictureScale::Line() const {
    std::optional<TLine> line;
    if (const auto* drawn = dynamic_cast<const TPXLineLayer*>(fView.CurrentLayer()))
        line.emplace(drawn->GetPoints(0, pxpbBitmap), drawn->GetPoints(1, pxpbBitmap));
    else if (fTurnsOfLine == Turns())
        line = fLine;
    // A line without length would make the factor in Ask() zero.
    return line && line->first != line->second ? line : std::nullopt;
}

QString TPictureScale::Ask(QWidget& window) {
    const std::optional<TLine> line = Line();
    if (!line)
        return {};
    const QString measured =
        TextOfLength(MeasureDistance(line->first, line->second, pxuPixels, 0, 0), pxuPixels);
    TScaleForm form(window, measured);
    if (form.exec() != QDialog::Accepted)
        return {};
    const auto unit = TPXUnits(form.Units.currentData().toInt());
    // The resolution of the file at least gives the shape of the pixels.
    const TDPoint dpi = fView.ExactDpi();
    // A line of 300 pixels at 100 per inch is 3 inches long by the file. If its true length is 1
    // inch, the factor is 3 and the scale 300 pixels per inch.
    const double inches = form.Length.value() / MeasureUnitsPerInch(unit, 0),
                 factor = MeasureDistance(line->first, line->second, pxuInches, dpi.X, dpi.Y) / inches;
    fView.SetScale(dpi.X * factor, 1, dpi.Y * factor, 1, pxuInches);
    // Undoes PerInch() in reverse order: first the growth, then the quarter turn.
    TDPoint perInch(dpi.X * factor / Turns().Growth.X, dpi.Y * factor / Turns().Growth.Y);
    if (Turns().Quarters % 2 != 0)
        std::swap(perInch.X, perInch.Y);
    fPicture.PerInch = perInch;
    // The picture may have been saved under another name. If the new file is in another folder, the scale
    // stays with the pictures beside the original, which the user sees next.
    const QString& file = fView.IO().Params().Filename;
    if (fPicture.File.isEmpty() || ExtractFilePath(fPicture.File) == ExtractFilePath(file))
        fPicture.File = file;
    fScaled = fPicture;
    fOrigin.clear();
    if (fView.IO().Params().FileType == ioPXN) // its labels now show other lengths
        fView.SetModified(true);
    PXGlobalSettings().SetDefaultMeasureUnit(unit);
    fView.RulerParams().SetUnits(unit);
    return measured + " = " + TextOfLength(form.Length.value(), unit);
}

}
