// Tests that a colour looks on every picture as the user has chosen it, whatever profile the picture has.
#include <QTemporaryDir>

#include "bitmap/color_profile/color_matching.h"
#include "bitmap/color_profile/icc.h"
#include "io/pixolanio.h"
#include "params/io_params.h"
#include "processing/pixolanproc.h"
#include "support/view_driver.h"
#include "viewer/brushes/brush_tool.h"
#include "viewer/tools/fill_tool.h"

using namespace pixolan;

namespace {

constexpr TColor Steel = RGB(70, 130, 180); // (93, 129, 177) in Adobe RGB

class ChosenColors : public TDrivenView {
protected:
    // Each test starts on a grey picture of 400 x 300 with the Adobe RGB profile, written to a
    // file and loaded again, so the view gets the profile along with the file.
    ChosenColors() {
        TPXBitmap photo(400, 300, RGB(120, 120, 120));
        photo.ColorProfile().Assign_AdobeRGB1998();
        const QString file = folder.filePath("photo.png");
        EXPECT_TRUE(photo.Write(file) && view.IO().LoadFromFile(file, true));
    }

    const QTemporaryDir folder;

    // Red is 70 here but 93 in Adobe RGB, so numbers shown without conversion miss by 23, far
    // beyond the tolerance of 2.
    static void ExpectSteel(QRgb color, const char* what) {
        EXPECT_NEAR(qRed(color), 70, 2) << what;
        EXPECT_NEAR(qGreen(color), 130, 2) << what;
        EXPECT_NEAR(qBlue(color), 180, 2) << what;
    }
    // InSRGB converts by the picture's own profile first, so pictures in different profiles can be
    // held against the same three numbers.
    static void ExpectSteel(const TPXBitmap& picture, TPoint at, const char* what) {
        ExpectSteel(ToQColor(InSRGB(picture)->Pixels(at.X, at.Y).ToColor()).rgb(), what);
    }
};

}

TEST_F(ChosenColors, OfLayersAreTheSameInTheWindowAndInEveryFile) {
    view.LayersAdd(pxsRectangle, TRect{20, 20, 80, 80}, Steel, 3, Steel);
    view.LayersAdd(TPoint{100, 50}, TPoint{180, 50}, Steel, 20);
    TPXBitmap tile(60, 60, clWhite);
    const int framed = view.LayersAdd(tile, 200, 20);
    view.GetLayer(framed).SetBorderColor(Steel);
    view.GetLayer(framed).SetBorderWidth(10);
    const int glowing = view.LayersAdd(tile, 300, 20);
    view.GetLayer(glowing).SoftShadow.Enabled = true;
    // The components go in the order blue, green, red, so this is Steel again.
    view.GetLayer(glowing).SoftShadow.ShadowColor = {180, 130, 70};
    view.GetLayer(glowing).SoftShadow.Intensity = 100;
    // The tile fills rows 20 to 79. Moved down by 40, its shadow reaches row 119, so the point
    // (330, 100) lies in the shadow alone.
    view.GetLayer(glowing).SoftShadow.SetOffsetY(40);
    view.GetLayer(glowing).SoftShadow.Radius = 1;
    view.Update();
    const std::pair<const char*, TPoint> places[] = {
        {"fill", {50, 50}}, {"line", {140, 50}}, {"border", {204, 50}}, {"shadow", {330, 100}}};

    const QImage shown = Shown();
    TPXBitmap merged;
    ASSERT_TRUE(view.LayersSaveMergedTo(merged, false));
    for (const auto& [what, at] : places) {
        ExpectSteel(shown.pixel(at.ToQt()), what);
        ExpectSteel(merged, at, what);
    }
    for (const char* name : {"layers.qzn", "layers.psd", "layers.svg"}) {
        SCOPED_TRACE(name);
        const QString file = folder.filePath(name);
        view.IO().SaveToFile(file, 0);
        TPXBitmap picture;
        ASSERT_TRUE(picture.Read(file));
        // A file may come back in another size. At a width of 800 the scale is 2, and (50, 50) is
        // looked up at (100, 100).
        const double scale = picture.Width() / 400.0;
        for (const auto& [what, at] : places)
            ExpectSteel(picture, {int(at.X * scale), int(at.Y * scale)}, what);
    }
    view.LayersConvertToImageLayers(pxliAll, 1, false, false);
    ExpectSteel(Shown().pixel(50, 50), "figure that has become a picture");
    view.LayersMergeAll(true);
    ExpectSteel(Shown().pixel(50, 50), "merged in the view");
}

TEST_F(ChosenColors, AreWhatToolsPaintAndPick) {
    view.BrushTool().BrushColor = view.FillTool().ColorFillValue = Steel;
    view.BrushTool().SetBrushSize(20);
    for (const TPXBrushFill fill : {pxbfSolid, pxbfTextured}) {
        view.BrushTool().SetBrushFill(fill);
        view.BrushTool().AlphaTextureMin = view.BrushTool().AlphaTextureMax = 255;
        view.SetMouseInteractGeneral({miBrushTool});
        Drag({{50, 50}, {90, 50}});
        ExpectSteel(Shown().pixel(70, 50), "brush");
        ExpectSteel(*view.PXBitmap(), {70, 50}, "brush");
        // Without this the textured stroke would run over the solid one, and Steel would be found
        // even if it painted nothing.
        view.Proc().Undo();
    }
    view.SetMouseInteractGeneral({miColorFill});
    Click({200, 200});
    ExpectSteel(Shown().pixel(200, 200), "flood fill");
    view.SetMouseInteractGeneral({miColorPicker});
    // The brush still holds Steel from the start of the test, so it is set to black to prove that
    // the picker changes it.
    view.BrushTool().BrushColor = clBlack;
    Click({200, 200});
    ExpectSteel(ToQColor(view.BrushTool().BrushColor).rgb(), "picked");

    view.SetBackground(Steel);
    // The ten new rows are 300 to 309, so row 305 can only show the background colour.
    view.Proc().ImageResizeBorders(0, 0, 0, 10);
    ExpectSteel(*view.PXBitmap(), {200, 305}, "wider canvas");
    view.PXBitmap()->AlphaFillRect(0, 0, 99, 99, 0);
    view.Update();
    ExpectSteel(Shown().pixel(20, 20), "background behind a transparent part");
}
