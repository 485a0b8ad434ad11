// While layers are dragged, the window must look the same as if it was painted completely.
#include "bitmap/canvas/drawing_styles.h"
#include "foundation/pxsettings.h"
#include "layers/kinds/text_layer.h"
#include "platform/graphics/bitmap.h"
#include "support/tool_driver.h"

using namespace pixolan;

namespace {

class DraggedLayers : public TDrivenTool {
protected:
    void SetUp() override {
        TPXBitmap picture(300, 240, clWhite);
        for (int y = 0; y < picture.Height(); ++y)
            for (int x = 0; x < picture.Width(); ++x)
                picture.Row<TRGB>(y)[x] = {uint8_t(x * 7), uint8_t(y * 3), uint8_t(x ^ y)};
        view.Assign(picture);
        TPXBitmap opening(60, 50, clWhite);
        const std::pair<int, const char*> looks[] = {
            {view.LayersAdd(pxlkText, 20, 20, 90, 60), "SoftShadowEnabled=1|SoftShadowOffsetX=9"},
            {view.LayersAdd(picture, 60, 50, 100, 80), "Rotate=17|SoftShadowEnabled=1|Opacity=0.7"},
            {view.LayersAdd(pxlkShape, 90, 30, 80, 80), "GroupIndex=3|Operation=4|InnerGlowEnabled=1"},
            {view.LayersAdd(opening, 100, 40), "IsMask=1|Visible=0"},
            {view.LayersAdd(pxlkShape, 150, 120, 70, 60), "GroupIndex=3|AlphaEdgeFeathering=6|Cropped=1"}};
        for (const auto& [layer, look] : looks)
            for (const QString& line : QString(look).split('|'))
                view.LayersSetProperties(layer, {"PXLP_" + line});
        // With fast drawing, a layer whose look is cached would look better than one that has to be drawn.
        view.LayersFastDrawing = pxfNormal;
        view.SetMouseInteractGeneral({});
        view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    }

    void ExpectAllIsShown(const std::string& when) {
        view.Repaint();
        const TPXBitmap shown(view.BackBuffer());
        TPXBitmap anew(shown.Width(), shown.Height(), clWhite);
        const auto methods = PXGlobalSettings().LayerCacheMethods();
        PXGlobalSettings().SetLayerCacheMethods({});
        view.PaintToEx(anew, nullptr, true, true);
        PXGlobalSettings().SetLayerCacheMethods(methods);
        int different = 0;
        for (int y = 0; y < anew.Height(); ++y)
            for (int x = 0; x < anew.Width(); ++x)
                different += shown.Row<TRGB>(y)[x] != anew.Row<TRGB>(y)[x];
        EXPECT_EQ(different, 0) << when;
        // Painting everything has emptied the caches of the layers. They are filled again for the next
        // change.
        view.Update();
        view.Repaint();
    }
};

TEST_F(DraggedLayers, LookAsIfAllWerePaintedAnew) {
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"moved", [] {}},
        {"scrolled", [&] { view.SetViewXY(view.ViewX() + 9, view.ViewY() + 5); }},
        {"another layer changed", [&] { view.GetLayer(2).SetTransparency(120), view.Update(); }},
        {"a shadow changed without a word", [&] { view.GetLayer(1).SoftShadow.Radius = 8, view.Update(); }},
        {"letters faded without a word",
         [&] { view.GetLayer(1).TextStyling().FillTransparency1 ^= 60, view.Update(); }},
        {"a picture in another contrast",
         [&] {
             view.GetLayer(2).Bitmap()->SetContrast(50 - view.GetLayer(2).Bitmap()->Contrast()),
                 view.Update();
         }},
        {"a picture through a colour map",
         [&] {
             TPXBitmap& picture = *view.GetLayer(2).Bitmap();
             picture.AssignColorMap(picture.ColorMap().empty() ? TPXArrayOfTRGB{{90, 0, 0}, {0, 200, 255}}
                                                               : TPXArrayOfTRGB());
             view.Update();
         }},
        {"a picture written to", [&] { view.GetLayer(2).Bitmap()->Row<TRGB>(40)[40] = {}, view.Update(); }},
        {"on paper", [&] { view.SetBackgroundStyle(pxbsPaper); }},
        {"over its soft shadow", [&] { view.SetBackgroundStyle(pxbsSoftShadow); }},
        {"zoomed", [&] { view.SetZoom(view.ZoomX() * 1.5); }}};
    for (const int zoom : {100, 60})
        for (int layer = 1; layer < view.LayersCount(); ++layer) {
            view.SetZoom(zoom);
            view.Repaint();
            const TRect box = view.GetLayer(layer).ClientAreaBox();
            TPoint mouse{box.Left + box.Width() / 3, box.Top + box.Height() / 2};
            Press(mouse);
            for (const auto& [name, change] : changes) {
                for (int step = 0; step < 2; ++step) {
                    mouse = {mouse.X + 6, mouse.Y + 2};
                    Move(mouse);
                    view.Repaint();
                }
                ExpectAllIsShown(name);
                change();
                ExpectAllIsShown(name);
            }
            Release(mouse);
            ExpectAllIsShown("released");
        }
}

}
