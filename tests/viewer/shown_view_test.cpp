// Whatever the user does, in any order, a view at rest must show the same as if it was painted completely.
//
//   PIXOLAN_WALK=100-999   walks with all these seeds
//   PIXOLAN_PICTURES=/tmp  keeps both pictures there when they differ
#include <random>

#include "foundation/pxsettings.h"
#include "layers/records/layer_record.h"
#include "platform/files/streams.h"
#include "platform/graphics/canvas.h"
#include "processing/pixolanproc.h"
#include "support/tool_driver.h"
#include "viewer/rulers/ruler_params.h"

using namespace pixolan;

namespace {

// Walks a view through random steps drawn from a seed, and compares what its window shows with a
// complete painting of the same state. Walk first prepares a document and some settings, then
// repeats: do a step, perhaps let the view paint or handle events, and in two of three rounds
// compare. The comparison waits until the view rests, takes a picture, paints again without layer
// caches and takes a second one. Now and then the document and the recorded settings also go to a
// new view, which must draw the same. The steps write themselves into the story, which is printed
// once a check has failed.
class ShownView : public TDrivenTool, public ::testing::WithParamInterface<unsigned> {
protected:
    // The loop ends as soon as a check has failed, so the last lines of the story belong to the
    // step that brought the difference out. Its cause may lie further back, as one round in three
    // isn't compared.
    void Walk(int steps) {
        SetUpView();
        for (int i = 0; i < steps && !HasFailure(); ++i) {
            Step();
            LookOrWait();
            if (Below(3) > 0)
                ExpectAllIsShown();
        }
        if (HasFailure())
            ADD_FAILURE() << "The steps:\n  " << qPrintable(story.join("\n  "));
    }

private:
    // Gives 0 to limit - 1. A limit of 0 or less counts as 1 and gives 0, so there is no division
    // by zero, but a number is still drawn.
    int Below(int limit) { return int(random() % unsigned(std::max(limit, 1))); }
    bool OneIn(int chances) { return Below(chances) == 0; }
    template <typename T>
    T Any(std::initializer_list<T> values) {
        // An initializer_list has no operator[], so the value is taken through its data pointer. A
        // value listed twice is twice as likely.
        return std::data(values)[Below(int(values.size()))];
    }
    // Braces are evaluated from left to right, so the number for X is always drawn before the one
    // for Y.
    TPoint AnyPoint() { return {Below(view.ClientWidth()), Below(view.ClientHeight())}; }

    template <typename... Values>
    void Tell(const char* step, Values... values) {
        // The fold appends the values one after the other: Tell("zoom at", 5, 7, 200) writes "zoom
        // at 5 7 200".
        QString line = step;
        ((line += QStringLiteral(" %1").arg(values)), ...);
        story << line;
    }

    void SetUpView() {
        view.LayersClear(true);
        view.Assign(*AnyPicture(20 + Below(500), 20 + Below(400)));
        for (int i = Below(6); i > 0; --i)
            AddLayer();
        view.RulerParams().SetCursorGripKind(gkNone); // an update hides the grip until the mouse moves
        // With delays this short, WaitUntil soon sees the delayed drawing done.
        view.SetDelayTimer(1);
        view.DelayZoomTime = 1;
        view.LongestPainting = GetParam() % 3 == 0 ? 0 : -1; // after each layer, or never
        view.SetSelectionOptions(view.SelectionOptions() - TPXSelectionOptions{pxsoAnimated});
        for (int i = 0; i < 8; ++i)
            ChangeSetting();
        view.SetMouseInteractLayers({mlMoveLayers, mlResizeLayers, mlRotateLayers});
    }

    // Makes a patterned picture, one in three with an alpha channel and one in four in another
    // pixel format. The alpha is filled in before the format changes.
    std::unique_ptr<TPXBitmap> AnyPicture(int width, int height) {
        std::unique_ptr<TPXBitmap> picture = Pattern(width, height);
        if (OneIn(3)) {
            TPXBitmap& alpha = *picture->AlphaChannel();
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x)
                    alpha.Scanline(y)[x] = uint8_t(std::min(std::abs(x - width / 2) * 3 + y % 50, 255));
            alpha.SetFull(false);
        }
        if (OneIn(4))
            picture->SetPixelFormat(Any({px8g, px8p, px48RGB, px1g, px16g, px32RGB}));
        return picture;
    }

    // Adds a picture layer or one of five drawn kinds, then changes up to four of its properties.
    // The box may begin up to 60 pixels left of or above the origin, so that layers cut by the
    // edge occur too.
    void AddLayer() {
        const TRect box = Bounds(Below(300) - 60, Below(250) - 60, 5 + Below(200), 5 + Below(150));
        int layer = 0;
        if (OneIn(2)) {
            layer = view.LayersAdd(*AnyPicture(box.Width(), box.Height()), box.Left, box.Top);
            // Gives the layer a size that is drawn independently of its picture's, so the picture
            // usually has to be stretched.
            if (OneIn(3))
                view.GetLayer(layer).SetBounds(box.Left, box.Top, 20 + Below(200), 20 + Below(200));
        } else {
            layer = view.LayersAdd(Any({pxlkText, pxlkShape, pxlkLine, pxlkPolyline, pxlkAngle}), box);
        }
        Tell("add layer", layer, "of kind", view.GetLayer(layer).Kind());
        for (int i = Below(5); i > 0; --i)
            ChangeLayer(layer);
    }

    // Picks a property text, fills in its number and hands it to the view by name. The markers
    // stand for ranges: %1 is 0 to 89, %2 is 1 to 255 and %3 is 0 to 11. Width and Height use %2
    // and so never become 0. Layer 0 is never made a mask; it gets Rotate=90 in that place.
    void ChangeLayer(int layer) {
        const QString property = Any({"Rotate=%1",
                                      "Transparency=%2",
                                      "Opacity=0.%1",
                                      "Operation=%3",
                                      "SoftShadowEnabled=1",
                                      "SoftShadowRadius=%3",
                                      "SoftShadowOffsetX=%3",
                                      "InnerGlowEnabled=1",
                                      "InnerGlowRadius=%3",
                                      "AlphaEdgeFeathering=%3",
                                      "BorderWidth=%3",
                                      "BorderColor=clRed",
                                      "Flip=1",
                                      "Cropped=1",
                                      "DrawOuter=1",
                                      "GroupIndex=2",
                                      "PosX=%1",
                                      "PosY=%1",
                                      "Width=%2",
                                      "Height=%2",
                                      "Visible=0",
                                      "Visible=1",
                                      "FillColor=clLime",
                                      "FillColor2=clNavy",
                                      "FillOpacity=0.%1",
                                      "Shape=%1",
                                      "Text=Some words",
                                      "FontSize=%3",
                                      "AntiAlias=0",
                                      "ImageUseResampleFilter=1",
                                      "ImageResampleFilter=%3",
                                      layer > 0 ? "IsMask=1" : "Rotate=90",
                                      "LineWidth=%3"});
        // QString::arg would put its first value into the lowest marker present, so a text with
        // only %3 would get the number meant for %1. Replacing by name keeps the ranges apart.
        // Three numbers are drawn whichever marker the text has.
        const QString line = QString(property)
                                 .replace("%1", QString::number(Below(90)))
                                 .replace("%2", QString::number(1 + Below(255)))
                                 .replace("%3", QString::number(Below(12)));
        Tell("layer", layer, line);
        view.LayersSetProperties(layer, {"PXLP_" + line});
    }

    // Changes a setting, and keeps it for the new view that is compared.
    void Set(const char* what, int value, std::function<void(TPixolanView&)> set) {
        Tell(what, value);
        set(view);
        // The name is the key, so a later choice replaces the earlier one and a new view gets just
        // the last value. The setter is called again long after this method has returned, so it
        // must hold its values by copy and work on the view it is given.
        settings[what] = std::move(set);
    }

    void ChangeSetting() {
        // Drawn before the case is known, so cases that don't use it also take this number from
        // the sequence.
        const bool on = OneIn(2);
        switch (Below(18)) {
        case 0: {
            const auto style = TPXBackgroundStyle(Below(pxbsMetal + 1));
            return Set("background style", style, [=](auto& v) { v.SetBackgroundStyle(style); });
        }
        case 1: {
            // Listed twice, pxfDelayed comes in two of three choices.
            const auto fast = Any({pxfNormal, pxfDelayed, pxfDelayed});
            return Set("fast drawing", fast, [=](auto& v) { v.LayersFastDrawing = fast; });
        }
        case 2: {
            const auto filter = Any({rfNone, rfFastLinear, rfLanczos3, rfLinear});
            // Applied to the walked view alone: it isn't in the recorded setter, so a fresh view
            // keeps its own value.
            view.DelayZoomFilter = on;
            return Set("zoom filter", filter, [=](auto& v) { v.SetZoomFilter(filter); });
        }
        case 3: {
            // The numbers 0 to 3 are the four combinations of two bits: no ruler, either one, or
            // both.
            const auto rulers = TRulerDirs::FromBits(uint8_t(Below(4)));
            return Set("rulers", rulers.ToBits(), [=](auto& v) { v.SetShowRulers(rulers); });
        }
        case 4: {
            const auto bars = Any({ssNone, ssBoth, ssHorizontal});
            return Set("scroll bars", bars, [=](auto& v) { v.SetScrollBars(bars); });
        }
        case 5:
            return Set("centre", on, [=](auto& v) { v.SetCenter(on); });
        case 6: {
            const auto mode = TPXSoftCropMode(Below(4));
            return Set("soft crop", mode, [=](auto& v) { v.SetSoftCrop(mode); });
        }
        case 7:
            return Set("layers cropped", on, [=](auto& v) { v.SetLayersCropped(on); });
        case 8: {
            const auto kind = TPXGridKind(Below(pxdgAuto + 1));
            return Set("grid", kind, [=](auto& v) { v.SetDisplayGridKind(kind); });
        }
        case 9:
            return Set("alpha", on, [=](auto& v) { v.SetEnableAlphaChannel(on); });
        case 10:
            return Set("outer background", on,
                       [=](auto& v) { v.SetBackgroundOuter(on ? clYellow : clNone); });
        case 11: {
            const int margin = Below(9);
            return Set("margin", margin, [=](auto& v) { v.SetOuterMargin(margin); });
        }
        case 12: {
            const int count = Any({-1, 0, 2});
            return Set("caching", count, [=](auto& v) { v.SetLayersCaching(count); });
        }
        case 13:
            return Set("editing mode", on, [=](auto& v) { v.SetLayerEditingMode(on); });
        case 14:
            return Set("auto fit", on, [=](auto& v) { v.SetAutoFit(on), v.Update(); });
        case 15:
            return Set("edge smoothing", on, [=](auto& v) {
                const TPXLayerOptions smoothing{loEdgeSmoothing};
                // Adds or removes this one option and leaves the others as they are.
                v.SetLayerOptions(on ? v.LayerOptions() + smoothing : v.LayerOptions() - smoothing);
            });
        case 16: {
            const TColor color = Any<TColor>({clWhite, clBtnFace, clBlack});
            return Set("background", color, [=](auto& v) { v.SetBackground(color); });
        }
        default:
            // SetHandler knows 0 to 4, so 5 and 6 leave the view without any of these handlers.
            const int which = Below(7);
            return Set("handler", which, [=](auto& v) { SetHandler(v, which); });
        }
    }

    // Clears the five handlers first, so at most one of them is active afterwards. It is static
    // and takes the view as a parameter, because the same choice is applied to a fresh view later.
    static void SetHandler(TPixolanView& view, int which) {
        view.OnBeforeDrawLayer = {};
        view.OnDrawLayer = {};
        view.OnDrawBackBuffer = {};
        view.OnDrawCanvas = {};
        view.OnDrawBackground = {};
        // Inverts the pixels along the edge of the box; the clear brush leaves the inside alone.
        // The canvas is lent by the view, so the brush is made solid again and the pen reset for
        // whoever draws next.
        const auto frame = [](TCanvas& canvas, const TRect& box) {
            canvas.Brush().SetStyle(bsClear);
            canvas.Pen() = {};
            canvas.Pen().SetMode(pmNot); // drawing twice would remove the frame again
            canvas.Rectangle(box);
            canvas.Brush().SetStyle(bsSolid);
            canvas.Pen() = {};
        };
        if (which == 0)
            view.OnBeforeDrawLayer = [](TPixolanView&, TPXBitmap& picture, int) {
                picture.Canvas().FillRect({2, 2, 9, 9});
            };
        if (which == 1)
            view.OnDrawLayer = [=](TPixolanView&, TPXBitmap& dest, int, const TRect& box) {
                frame(dest.Canvas(), box);
            };
        if (which == 2)
            view.OnDrawBackBuffer = [=](TPixolanView& drawn) {
                frame(drawn.BackBuffer().Canvas(), {20, 20, 90, 90});
            };
        if (which == 3)
            view.OnDrawCanvas = [=](TPixolanView&, TCanvas& canvas, const TRect&) {
                frame(canvas, {30, 20, 90, 99});
            };
        if (which == 4)
            view.OnDrawBackground = [](TPixolanView&, TCanvas& canvas, const TRect& area, bool& handled) {
                canvas.Brush().SetColor(clTeal);
                canvas.FillRect(area);
                handled = true;
            };
        view.Update();
    }

    // Presses the mouse at a random point or in the middle of some layer, moves it up to five
    // times and releases it. What the drag does depends on the mouse modes set at that time, which
    // is why Step reuses it for brushes and for drawing layers.
    void DragAnything() {
        TPoint mouse = AnyPoint();
        if (OneIn(2) && view.LayersCount() > 1) {
            const TRect box = view.GetLayer(Below(view.LayersCount())).ClientAreaBox();
            mouse = {(box.Left + box.Right) / 2, (box.Top + box.Bottom) / 2};
        }
        Tell("drag", mouse.X, mouse.Y);
        // The mouse arrives before it is pressed, as a real one would.
        Move(mouse);
        Press(mouse);
        for (int i = Below(6); i > 0; --i) {
            // Each move goes -30 to 29 pixels in both directions, so from x = 100 a drawn 45 leads
            // to 115. Nothing keeps the mouse inside the window.
            mouse = {mouse.X + Below(60) - 30, mouse.Y + Below(60) - 30};
            story.last() += QStringLiteral(" to %1 %2").arg(mouse.X).arg(mouse.Y);
            Move(mouse);
            LookOrWait();
            const auto state = view.InteractionState();
            const bool isChanging = view.IsLayerTransforming() || state == pxisCreatingLayer ||
                                    state == pxisCreatingLineLayer || state == pxisEditingLineLayer;
            // ExpectAllIsShown waits until fast drawing is over, so in the middle of a drag it is
            // called only while the mode is pxfNormal.
            if (view.LayersFastDrawing == pxfNormal && isChanging && OneIn(3))
                ExpectAllIsShown(" in a drag");
        }
        Release(mouse);
    }

    // Half of the calls paint at once, one in eight handles waiting events, and the other three in
    // eight do nothing. Then the next change meets a view that hasn't yet shown the last one.
    void LookOrWait() {
        if (OneIn(2))
            view.Repaint();
        else if (OneIn(4))
            QCoreApplication::processEvents();
    }

    // Does one of 25 equally likely cases; actions with several labels come more often, such as
    // dragging with three. The layer is drawn first, whether or not the case needs it.
    void Step() {
        const int layer = Below(view.LayersCount());
        switch (Below(25)) {
        case 0:
        case 1: {
            // The product favours small zooms and rarely gives whole numbers: 4 and 9 give 5 * 10
            // * 0.73 = 36.5. The range is 0.73 to 1168.
            const double zoom = (Below(40) + 1) * (Below(40) + 1) * 0.73;
            Tell("zoom", zoom);
            return view.SetZoom(zoom);
        }
        case 2: {
            const int zoom = 20 + Below(200);
            Tell("zoom in one direction", zoom);
            // Only X changes, so both directions can now have different zooms, which
            // ExpectAFreshViewShowsTheSame has to copy separately.
            return view.SetZoomX(zoom);
        }
        case 3:
        case 4:
            view.SetViewXY(Below(600), Below(500));
            // Told after the call, so the story holds the position the view really took, not the
            // one asked for.
            return Tell("scroll to", view.ViewX(), view.ViewY());
        case 5:
            view.resize(150 + Below(400), 120 + Below(300));
            return Tell("window", view.Width(), view.Height());
        case 6:
        case 7:
        case 8:
            return DragAnything();
        case 9:
            return ChangeSetting();
        case 10:
            return AddLayer();
        case 11:
            // Layer 0 is never removed; it is changed instead.
            if (layer == 0)
                return ChangeLayer(layer);
            Tell("remove layer", layer);
            return view.LayersRemove(layer);
        case 12:
        case 13:
            return ChangeLayer(layer);
        case 14:
            Tell("make current", layer);
            return void(view.SetLayersCurrentEx(layer, true, OneIn(2), true));
        case 15: {
            const TPoint mouse = AnyPoint();
            const int zoom = 10 + Below(600);
            Tell("zoom at", mouse.X, mouse.Y, zoom);
            return view.ZoomAt(mouse.X, mouse.Y, zoom, OneIn(2));
        }
        case 16: {
            const TRect part = Bounds(Below(400), Below(300), 1 + Below(100), 1 + Below(100));
            Tell("paint again", part.Left, part.Top, part.Right, part.Bottom);
            return view.UpdateRect(part, OneIn(2));
        }
        case 17:
            // Layers are arranged only when there is no valid bitmap to turn negative.
            if (view.IsPXBitmapValid()) {
                Tell("negative");
                return void(view.Proc().Negative());
            }
            Tell("arrange", layer);
            return view.LayersArrange(layer, Below(view.LayersCount()), OneIn(2));
        case 18: {
            const TRect box = Bounds(Below(200) - 20, Below(200) - 20, 1 + Below(200), 1 + Below(200));
            Tell("select", box.Left, box.Top, box.Right, box.Bottom);
            if (view.IsPXBitmapValid())
                view.SelectShape(box, Any({pxsRectangle, pxsEllipse, pxsStar5}), Below(90), 0,
                                 Any({pxspReplace, pxspAdd, pxspSubtract}));
            return;
        }
        case 19: {
            const TPXSelectionOptions marks = TPXSelectionOptions{pxsoFilled, pxsoMarkOuter};
            const auto option = Any({pxsoFilled, pxsoMarkOuter, pxsoCutBorders});
            Tell("mark the selection", option);
            // Both marks are taken out before the new option is added, so this step never leaves
            // pxsoFilled and pxsoMarkOuter on together.
            view.SetSelectionOptions(view.SelectionOptions() - marks + TPXSelectionOptions{option});
            return;
        }
        case 20:
            Tell("undo");
            view.Proc().Undo();
            return;
        case 21:
            Tell("redo");
            view.Proc().Redo();
            return;
        case 22: {
            Tell("brush");
            // The tool is meant for one drag. The former mode is put back so that later drags act
            // on layers as SetUpView arranged.
            const auto before = view.MouseInteractGeneral();
            view.SetMouseInteractGeneral(
                {Any({miBrushTool, miRetouchTool, miSelect, miSelectLasso, miScroll, miZoom})});
            if (view.IsPXBitmapValid())
                DragAnything();
            view.SetMouseInteractGeneral(before);
            return;
        }
        case 23: {
            Tell("draw");
            const auto before = view.MouseInteractLayers();
            view.SetMouseInteractLayers({Any({mlCreateShapeLayers, mlCreateLineLayers, mlCreateAngleLayers,
                                              mlDrawCreatePolylineLayers, mlEditLayerPoints})});
            DragAnything();
            return view.SetMouseInteractLayers(before);
        }
        case 24: {
            const TPoint mouse = AnyPoint();
            Tell("smooth zoom", mouse.X, mouse.Y);
            bool isDone = false;
            // The handler refers to a local variable, so it must be removed before this case ends.
            // EXPECT_TRUE goes on after a failure, so the removal happens then too.
            view.OnFinishSmoothTask = [&](TPixolanView&, TPXSmoothTask) { isDone = true; };
            view.SmoothZoomValue = 2;
            // The factor lies between 0.5 and 2.48, so the zoom goes in or out.
            view.SetZoomSmooth(view.ZoomX() * (0.5 + Below(100) / 50.0), mouse.X, mouse.Y);
            EXPECT_TRUE(WaitUntil([&] { return isDone; }));
            view.OnFinishSmoothTask = {};
            return;
        }
        }
    }

    // A painting may pause after a layer when LongestPainting is 0, so it is repeated until the
    // view reports no pause. Both pictures get the same format, without alpha, so that they can be
    // compared directly.
    QImage Window() {
        do
            view.Repaint();
        while (view.IsPaintingPaused());
        return view.grab().toImage().convertToFormat(QImage::Format_RGB32);
    }

    // Reports how many pixels differ and the smallest rectangle around them: differences at 3,4
    // and 10,6 give 3,4 8x3. If the sizes differ, no pixel is read and the message says 0 pixels.
    void ExpectSame(const QImage& shown, const QImage& anew, const char* what) {
        if (shown == anew)
            return;
        QRect different;
        int count = 0;
        for (int y = 0; y < anew.height(); ++y)
            for (int x = 0; x < anew.width(); ++x)
                if (shown.size() == anew.size() && shown.pixel(x, y) != anew.pixel(x, y)) {
                    different |= QRect(x, y, 1, 1);
                    ++count;
                }
        ADD_FAILURE() << count << " pixels of " << anew.width() << 'x' << anew.height() << " differ in "
                      << different.x() << ',' << different.y() << ' ' << different.width() << 'x'
                      << different.height() << what;
        // Seed 12 writes 12s.png for what was shown and 12a.png for the new painting. A second
        // difference with the same seed overwrites them.
        if (const QString folder = qEnvironmentVariable("PIXOLAN_PICTURES"); !folder.isEmpty()) {
            shown.save(QStringLiteral("%1/%2s.png").arg(folder).arg(GetParam()));
            anew.save(QStringLiteral("%1/%2a.png").arg(folder).arg(GetParam()));
        }
    }

    // Lets the view paint into a bitmap instead of taking its window. The final copy gives the
    // image its own pixels, as both bitmaps go when the method ends.
    static QImage Drawn(TPixolanView& view) {
        TPXBitmap drawn(view.ClientWidth(), view.ClientHeight(), clWhite);
        view.PaintToEx(drawn, nullptr, true, false);
        TBitmap result;
        drawn.AssignTo(result);
        return result.AsImage().convertToFormat(QImage::Format_RGB32).copy();
    }

    // Shows the same document in a new view, and compares both.
    void ExpectAFreshViewShowsTheSame() {
        TPixolanView fresh;
        fresh.SetDelayTimer(1);
        fresh.DelayZoomTime = 1;
        fresh.SetBorder(false);
        fresh.resize(view.size());
        fresh.SetScrollBars(view.ScrollBars());
        fresh.SetCenter(false);
        fresh.show();
        TMemoryStream stream;
        view.LayersSaveToStream(stream, -2, false, false, false, false, {}, MemoryLayerVersion);
        // Writing has left the position at the end, and reading must begin at the start.
        stream.SetPosition(0);
        ASSERT_TRUE(fresh.LayersLoadFromStream(stream, false));
        // The setters run in the order of their names, not in the order of the walk. Zoom and
        // position follow, so whatever a setting does to them is overridden.
        for (auto& [name, set] : settings)
            set(fresh);
        if (view.ZoomX() == view.ZoomY())
            fresh.SetZoom(view.ZoomX());
        else
            fresh.SetZoomX(view.ZoomX()), fresh.SetZoomY(view.ZoomY());
        fresh.SetLayersCurrentEx(view.LayersCurrent(), false, false, true);
        // The step aside by one pixel makes the next call a real scroll, even if the view already
        // was at the right place.
        fresh.SetViewXY(view.ViewX() + 1, view.ViewY());
        fresh.SetViewXY(view.ViewX(), view.ViewY());
        EXPECT_TRUE(WaitUntil([&] { return fresh.IsSelStable() && !fresh.LayersFastDrawingActive(); }));
        EXPECT_EQ(fresh.ViewX(), view.ViewX());
        EXPECT_EQ(fresh.ViewY(), view.ViewY());
        ExpectSame(Drawn(view), Drawn(fresh), " from a fresh view");
    }

    // Takes the picture as the walk left it, then one painted from nothing, and compares them. An
    // empty text means that the view is at rest between steps; a drag passes its own text.
    void ExpectAllIsShown(const char* when = "") {
        view.Repaint();
        EXPECT_TRUE(WaitUntil([&] { return view.IsSelStable() && !view.LayersFastDrawingActive(); }));
        const QImage shown = Window();
        const auto methods = PXGlobalSettings().LayerCacheMethods();
        // Without cache methods and with unlimited painting time, the second picture can't reuse
        // what may be stale. The cache methods are global to all views, so they are put back
        // before anything is compared.
        PXGlobalSettings().SetLayerCacheMethods({});
        const int longest = std::exchange(view.LongestPainting, -1);
        view.Update();
        const QImage anew = Window();
        view.LongestPainting = longest;
        PXGlobalSettings().SetLayerCacheMethods(methods);
        // Otherwise the walk goes on with what the complete painting has left behind.
        if (OneIn(3))
            view.Update();
        ExpectSame(shown, anew, when);
        // Never in a drag, when the half-finished action exists in the walked view alone.
        if (!*when && OneIn(4))
            ExpectAFreshViewShowsTheSame();
    }

    // The choices of the walk come from here, so a seed repeats its walk. One more draw anywhere
    // changes what follows in all seeds.
    std::mt19937 random{GetParam()};
    QStringList story;
    std::map<std::string, std::function<void(TPixolanView&)>> settings;
};

TEST_P(ShownView, IsWhatAFreshDrawingShows) {
    Walk(40);
}

// Reads "100-999" as both ends included. A single number is first and last at once and gives one
// seed.
std::vector<unsigned> Seeds() {
    const QStringList range = qEnvironmentVariable("PIXOLAN_WALK", "1-8").split('-');
    std::vector<unsigned> seeds;
    for (unsigned seed = range.first().toUInt(); seed <= range.last().toUInt(); ++seed)
        seeds.push_back(seed);
    return seeds;
}

// The test names end in the index, not the seed: with 100-999, the test ending in /0 has seed 100.
INSTANTIATE_TEST_SUITE_P(Seeds, ShownView, ::testing::ValuesIn(Seeds()));

}
