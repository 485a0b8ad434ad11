// A layer looks the same in the window, at every zoom, as in the merged picture.
#include <QCoreApplication>
#include <QFile>
#include <QFontDatabase>

#include "foundation/pxsettings.h"
#include "layers/model/layer_look.h"
#include "look_samples.h"
#include "processing/pixolanproc.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// Both are multiples of 20, the coarsest factor by which the merged picture is reduced (2 * 10 for
// text at 50 %). Reduced divides as integers, so with other sizes it would drop the pixels left
// over at the right and at the bottom.
constexpr int Width = 200, Height = 160;

// Each entry is a list of properties separated by "|". "Kind=" isn't passed on as a property: it
// must come first, chooses the kind of layer to add and is cut off before the rest is set. Entries
// without it get a bitmap layer.
const char* const Looks[] = {
    "",
    "BorderColor=clBlue|BorderWidth=8",
    "SoftShadowEnabled=1|SoftShadowOffsetX=12|SoftShadowOffsetY=8|SoftShadowRadius=4",
    "InnerGlowEnabled=1|InnerGlowOffsetX=6|InnerGlowRadius=5",
    "AlphaEdgeFeathering=12",
    "Opacity=0.5|Transparency=200",
    "Operation=4",
    "Kind=shape|FillColor=clYellow|FillColor2=clRed|FillGradient=2|BorderColor=clBlack|BorderWidth=6",
    "Kind=text|Text=Some words that have to wrap inside of their frame|FontSize=11|FillColor=clWhite|"
    "BorderColor=clGreen|BorderWidth=5"};
constexpr double Sizes[] = {0.5, 1, 4}; // relative to the bitmap
// Each zoom must be a whole multiple or a whole fraction of 100. At 75, for example, both factors
// given to Reduced would be 1, so a window of 150 x 120 would be compared with a picture of 200 x
// 160.
constexpr int Zooms[] = {50, 100, 300};
constexpr int Angles[] = {0, 5, 90};
constexpr TPXPixelFormat Formats[] = {px24RGB, px8g,   px32RGB, px1g,     px48RGB,
                                      px8p,    pxCMYK, px16g,   pxCIELab, px32f};

// Testing every combination would take 9720 cases. Instead, the 9 looks, 3 zooms and 4 variants
// make 108 cases, and the running number picks size, angle, flip and format, each with its own
// rhythm. The message of a failure names the whole combination.
TEST(LayerLook, IsTheSameInTheWindowAndInTheMergedPicture) {
    int number = 0;
    for (const QString look : Looks)
        for (const int zoom : Zooms)
            for (int variant = 0; variant < 4; ++variant, ++number) {
                // With number 17, for example: size 8 % 3 = 2 gives 4, angle 21 % 3 = 0 gives 0,
                // 17 / 3 = 5 is odd and so flipped, variant 1 is masked, and format 7 is px16g.
                // Adding a look, zoom or variant in the middle changes the combinations of all
                // later cases.
                const double size = Sizes[(number / 2) % 3];
                const int angle = Angles[(number / 4 + number) % 3];
                const bool isFlipped = number / 3 % 2, isMasked = variant % 2;
                const TPXPixelFormat format = Formats[number % std::size(Formats)];

                TPixolanView view;
                view.SetBorder(false);
                view.SetCenter(false);
                view.SetZoomFilter(zoom < 100 ? rfWICFant : rfFastLinear);
                view.LayersFastDrawing = pxfNormal;
                // The window shows exactly the whole picture at this zoom, for example 600 x 480
                // at 300 %, so that both pictures cover the same area.
                view.resize(Width * zoom / 100, Height * zoom / 100);
                view.PXBitmap()->Assign(*Ramp(Width, Height, px24RGB));
                view.show();
                QCoreApplication::processEvents();
                int index;
                if (look.contains("Kind=shape"))
                    index = view.LayersAdd(pxlkShape, 50, 40, 90, 70);
                else if (look.contains("Kind=text"))
                    index = view.LayersAdd(pxlkText, 50, 40, 90, 70);
                else {
                    // The layer stays 90 x 70 while its bitmap has 180 x 140, 90 x 70 or 22 x 17
                    // pixels, so that the look has to be reduced, copied or enlarged.
                    const auto picture = Ramp(int(90 / size), int(70 / size), format);
                    // The transparent corner shows whether alpha survives in each pixel format,
                    // and makes a wrong turn or flip visible.
                    picture->AlphaFillRect(0, 0, picture->Width() / 4, picture->Height() / 4, 0);
                    index = view.LayersAdd(*picture, 50, 40, 90, 70);
                }
                TPXLayer& layer = view.GetLayer(index);
                // The first section is what precedes "Kind=", or the entire look if there is no
                // such word. The second is what follows it, without the name of the kind:
                // "Kind=shape|FillColor=clYellow" becomes "FillColor=clYellow".
                Change(layer, look.section("Kind=", 0, 0) + look.section("Kind=", 1).section('|', 1) +
                                  QString("|Rotate=%1|Flip=%2").arg(angle).arg(isFlipped ? 0 : 2));
                if (isMasked) {
                    // The opening covers 60 to 130 by 50 to 110 and the layer 50 to 140 by 40 to
                    // 110, so an unturned layer has 10 pixels outside of it at the left, top and
                    // right.
                    TPXBitmap opening(70, 60, clWhite);
                    Change(view.GetLayer(view.LayersAdd(opening, 60, 50)), "IsMask=1|Visible=0");
                }
                view.SetZoom(zoom);
                view.Update();
                QCoreApplication::processEvents();
                // The window, the merged stack and the flat picture all start out white, so
                // differences can't come from the background.
                TPXBitmap window(view.width(), view.height(), clWhite);
                view.PaintToEx(window, nullptr, true, false);
                // Both pictures are reduced to the pixel size of the coarser one.
                const auto merged = view.MergedStack(clWhite);
                // The merged bitmap has a position of its own. Drawing it there into a picture of
                // full size gives both pictures the same origin.
                TPXBitmap flat(Width, Height, clWhite);
                merged->Bitmap()->DrawToTPXBitmap(flat, merged->PosX(), merged->PosY());
                // Small letters consist of edges only, so just the places of the words are compared.
                const int coarse = look.contains("Kind=text") && zoom != 100 ? 10 : 1;
                // Integer division leaves 0 for the side that is already the coarser one, and max
                // turns this into 1. At 50 %, the window keeps its 100 x 80 pixels and the merged
                // picture is halved.
                const int different = CountDifferent(*Reduced(window, std::max(zoom / 100, 1) * coarse),
                                                     *Reduced(flat, std::max(100 / zoom, 1) * coarse));
                EXPECT_LE(different, zoom == 100 ? 0 : 24) // corners may differ
                    << look.toStdString() << " x" << size << " at " << zoom << " %, turned " << angle
                    << (isFlipped ? ", mirrored" : "") << (isMasked ? ", masked" : "") << ", format "
                    << int(format);
            }
}

// Files get all pixels of a photograph that is shown smaller. Figures have the same pixels as on the screen.
TEST(LayerLook, HasSoftEdgesOfTheSameWidthAtEveryScale) {
    TPixolanView view;
    TPXBitmap red(90, 70, clRed);
    TPXLayer& layer = view.GetLayer(view.LayersAdd(red, 10, 10));
    layer.SetAlphaEdgeFeathering(20);
    // Takes 90 samples from the middle row at any scale, each at the centre of an unscaled column,
    // so that results can be compared by index. At scale 14 the first are pixels 7 and 21; at 0.5
    // the first two samples share pixel 0.
    const auto alphas = [&](double scale) {
        const TPlacedBitmap look = LookOf(layer, nullptr, {scale, scale}, {});
        const uint8_t* row = look.Alpha()->Scanline(int(35 * scale));
        std::vector<int> result;
        for (double x = 0.5; x < 90; ++x)
            result.push_back(row[int(x * scale)]);
        return result;
    };
    // The feathering is now wider than the layer itself, and the middle must still not vanish.
    layer.SetAlphaEdgeFeathering(300); // as after a document with soft edges was enlarged
    EXPECT_GT(alphas(1)[45], 20);
    // The usual width has to be back before `plain` is taken, as all scales are compared with it.
    // The middle is 35 pixels or more from every edge, beyond the 20 feathered ones, and so must
    // be nearly opaque.
    layer.SetAlphaEdgeFeathering(20);
    const std::vector<int> plain = alphas(1);
    EXPECT_GT(plain[45], 250);
    for (const double scale : {0.5, 3.0, 7.0, 14.0}) {
        const std::vector<int> scaled = alphas(scale);
        for (size_t x = 0; x < plain.size(); ++x)
            EXPECT_NEAR(scaled[x], plain[x], 12) << x << " at " << scale;
    }
}

// Returns the largest difference of a channel between pixels at the same place. Unlike
// CountDifferent, it doesn't look at neighbours, so a shift by one pixel counts in full. `other`
// must be at least as large as `picture`, and both must have rows of TRGB.
int LargestDifference(const TPXBitmap& picture, const TPXBitmap& other) {
    int largest = 0;
    for (int y = 0; y < picture.Height(); ++y)
        for (int x = 0; x < picture.Width(); ++x)
            for (uint8_t TRGB::*channel : {&TRGB::r, &TRGB::g, &TRGB::b})
                largest = std::max(
                    largest, std::abs(picture.Row<TRGB>(y)[x].*channel - other.Row<TRGB>(y)[x].*channel));
    return largest;
}

// If a figure is much larger than the window, only its visible part is drawn.
TEST(LayerLook, OfAPartIsThatOfTheWhole) {
    TPixolanView view;
    view.PXBitmap()->Assign(*Ramp(Width, Height, px24RGB));
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loEdgeSmoothing});
    const std::pair<TPXLayerKind, const char*> figures[] = {
        {pxlkShape, "Shape=1|FillColor=clYellow|FillColor2=clRed|FillGradient=3|BorderWidth=6"},
        {pxlkShape, "Shape=14|FillColor=clLime|BorderWidth=3|AutoCurving=20|Rotate=12"},
        {pxlkLine, "LineWidth=7|LineStyle=2|LineEndShape=3|LineShapeSize=24|LabelText=Some words|"
                   "LabelPosition=1|LineCurve=2.5"},
        {pxlkPolyline, "PolylinePoints=0,0,1000,200,500,1000,300,100|BorderWidth=9|AutoCurving=30"},
        {pxlkAngle, "AnglePoints=1000,0,0,250,500,1000|LabelText=%s deg|BorderWidth=3"},
        {pxlkText, "Text=Some words that have to wrap|FontSize=21|AutoSize=0|FillColor=clWhite|Rotate=25"},
        {pxlkText, "EnableFormatting=1|RichText={\\rtf1 some {\\b bold} words that go on and on}|AutoSize=0|"
                   "FillColor=clWhite|TextOffsetX=0.2"}};
    const char* const effects[] = {
        "", "SoftShadowEnabled=1|SoftShadowOffsetX=-30|SoftShadowOffsetY=18|SoftShadowRadius=8",
        "InnerGlowEnabled=1|InnerGlowOffsetX=6|InnerGlowRadius=5", "AlphaEdgeFeathering=30"};
    // The mask is added before the loops and stays, while the figures come and go above it.
    TPXLayer& mask = view.GetLayer(view.LayersAdd(pxsEllipse, TRect{20, 10, 170, 140}, clWhite, 1, clWhite));
    Change(mask, "IsMask=1|Visible=0");
    int number = 0;
    for (const auto& [kind, figure] : figures)
        for (const char* const effect : effects)
            for (const TDRect seen : {TDRect(-40, -30, 50, 60), TDRect(110, 70, 240, 190)}) {
                // The number is raised here, before flip and mask are derived from it. As there
                // are two seen parts, the first always gets scale 2 and the second scale 1.
                const int scale = ++number % 2 + 1;
                const int flip = number % 3;
                TPXLayer& layer = view.GetLayer(view.LayersAdd(kind, 0, 0, Width, Height));
                Change(layer, QString("%1|%2|Flip=%3").arg(figure, effect).arg(flip));
                // lookOf refers to this variable instead of copying it. The whole must therefore
                // be drawn before Seen is set, or both looks would be partial.
                TLookOptions how{.ForScreen = true};
                const auto lookOf = [&] {
                    return LookOf(layer, number % 5 > 2 ? &mask : nullptr, {double(scale), double(scale)},
                                  how);
                };
                // Paints a look into a window that shows just the seen part. Own.Left and Own.Top
                // are subtracted so that the layer's own corner lands at the same place however
                // far the bitmap extends: with seen.Left = -40 at scale 2, it lies at x = 80. The
                // look keeps its size, so nothing is resampled.
                const auto painted = [&](const TPlacedBitmap& look) {
                    auto window = std::make_unique<TPXBitmap>(int(seen.Width() * scale),
                                                              int(seen.Height() * scale), clWhite);
                    look.PaintTo(*window,
                                 {-look.Own.Left - int(seen.Left * scale),
                                  -look.Own.Top - int(seen.Top * scale), look->Width(), look->Height()},
                                 {});
                    return window;
                };
                const TPlacedBitmap whole = lookOf();
                how.Seen = seen;
                const TPlacedBitmap part = lookOf();
                // Just the figures without an effect have to save pixels. The seen parts cover at
                // most 90 x 90 of the layer's 200 x 160, about a quarter, which leaves room for a
                // margin below the limit of a half.
                EXPECT_TRUE(*effect || part.PixelCount() < whole.PixelCount() / 2);
                EXPECT_LE(LargestDifference(*painted(part), *painted(whole)), 4)
                    << figure << ", " << effect << " from " << seen.Left << " at " << scale << ", flip "
                    << flip << (number % 5 > 2 ? ", masked" : "");
                // The layer goes only after the message has been written, and `layer` must not be
                // used from here on.
                view.LayersRemove(layer.LayerIndex());
            }
}

// If memory is short, only the visible part of a large look is kept. That part must be painted as before.
TEST(LayerLook, IsPaintedAlikeFromThePartThatWasSeen) {
    // In turn: the picture's own size, the same with its left and top cut off, reduced, enlarged
    // beyond the screen, mostly past the right edge, and entirely outside.
    const TPXRectangle places[] = {{10, 20, 300, 200},   {-170, -90, 300, 200}, {15, 25, 100, 67},
                                   {-60, -30, 700, 500}, {190, 20, 80, 60},     {500, 20, 100, 67}};
    for (const TPXRectangle& place : places)
        for (const TResampleFilter filter : {rfNone, rfFastLinear, rfLanczos3, rfWICFant})
            for (const bool isTranslucent : {false, true}) {
                // Each case needs a fresh picture, because the look takes it over and KeepShown
                // may reduce it.
                auto picture = Ramp(300, 200, px24RGB);
                if (isTranslucent)
                    picture->AlphaFillRect(30, 20, 170, 90, 100);
                TPlacedBitmap look(std::move(picture), Bounds(0, 0, 300, 200));
                // Refers to `look`, so the same call paints from the full pixels before KeepShown
                // and from the kept ones after it. The hash makes the comparison exact, without
                // any tolerance.
                const auto painted = [&](const TRect* part) {
                    TPXBitmap screen(Width, Height, clGreen);
                    look.PaintTo(screen, place,
                                 {.Filter = filter, .RenderOperation = pxlAverage, .UpdRect = part});
                    return screen.GetHash(QCryptographicHash::Md5, 0, true);
                };
                const TRect part{20, 30, 120, 110};
                // Both are painted before KeepShown, the part first and the full screen last.
                const auto ofPart = painted(&part), whole = painted(nullptr);
                look.KeepShown();
                EXPECT_LE(look.PixelCount(), 2 * Width * Height);
                const TPXBitmap screen(Width, Height, clGreen);
                EXPECT_TRUE(look.CanPaintTo(screen, place, filter));
                // No case uses a size of 250 x 160, so the kept pixels can't serve it and the look
                // has to say so.
                EXPECT_FALSE(look.CanPaintTo(screen, {0, 0, 250, 160}, filter));
                EXPECT_EQ(painted(&part), ofPart) << place.x << ", filter " << int(filter);
                EXPECT_EQ(painted(nullptr), whole) << place.x << ", filter " << int(filter);
            }
}

using TChanges = std::vector<std::pair<const char*, std::function<void()>>>;

std::unique_ptr<TPXBitmap> Painted(TPixolanView& view) {
    auto window = std::make_unique<TPXBitmap>(view.width(), view.height(), clWhite);
    view.PaintToEx(*window, nullptr, true, false);
    return window;
}

// Expects each change to be visible, as if the layers had no cache.
void ExpectToFollow(TPixolanView& view, const TChanges& changes) {
    auto before = Painted(view);
    // The changes build on each other: each starts from the state that the one before left behind.
    for (const auto& [name, change] : changes) {
        change();
        // This is painted with the caches still in use, so an outdated look would show up here. It
        // has to come before the cache methods are cleared.
        const auto kept = Painted(view);
        const auto methods = PXGlobalSettings().LayerCacheMethods();
        PXGlobalSettings().SetLayerCacheMethods({});
        const auto drawn = Painted(view);
        // The setting is global, so it is restored before anything else is painted or checked.
        PXGlobalSettings().SetLayerCacheMethods(methods);
        EXPECT_EQ(CountDifferent(*kept, *drawn), 0) << name;
        // A change that can't be seen would pass the check above even with an outdated cache.
        EXPECT_GT(CountDifferent(*drawn, *before), 0) << name << ": nothing to see";
        // Painting again with the caches on gives the layers a current look to hold, which the
        // next change must then make invalid.
        before = Painted(view);
    }
}

// Shows a picture in a view whose layers keep their painted looks.
void ShowAndKeepLooks(TPixolanView& view) {
    view.LayersFastDrawing = pxfNormal;
    view.SetLayersCaching(-1);
    view.resize(Width, Height);
    view.PXBitmap()->Assign(*Ramp(Width, Height, px24RGB));
    view.show();
    QCoreApplication::processEvents();
}

// The cached look of a layer must follow every change of the layer, of its mask and of the layers' order.
TEST(LayerLook, IsNeverAnOldOne) {
    TPixolanView view;
    ShowAndKeepLooks(view);
    // "mask back" depends on this: Undo has to bring back the layer that "mask removed" took away.
    view.Proc().SetAutoUndo(true);
    TPXBitmap red(60, 50, clRed), opening(70, 60, clWhite);
    TPXLayer& picture = view.GetLayer(view.LayersAdd(red, 40, 30));
    TPXLayer& mask = view.GetLayer(view.LayersAdd(opening, 50, 35));
    view.LayersSetProperties(2, {"PXLP_IsMask=1", "PXLP_Visible=0"});
    view.LayersSetProperties(1, {"PXLP_SoftShadowEnabled=1", "PXLP_SoftShadowOffsetX=6"});
    view.LayersAdd(pxsEllipse, TRect{90, 70, 150, 120}, clBlack, 3, clYellow);

    // The order matters, as the indexes shift. Once the mask has moved from 2 to 3, the ellipse is
    // layer 2 and the mask is removed as layer 3. From the removal on, only indexes are used,
    // since `mask` may no longer refer to a living layer.
    ExpectToFollow(view, {{"resized", [&] { picture.SetBounds(40, 30, 100, 80); }},
                          {"moved", [&] { picture.SetBounds(80, 40, 100, 80); }},
                          {"mask moved", [&] { mask.SetBounds(70, 45, 0, 0); }},
                          {"mask resized", [&] { mask.SetBounds(70, 45, 55, 30); }},
                          {"mask turned", [&] { view.LayersSetProperties(2, {"PXLP_Rotate=30"}); }},
                          {"mask given to another", [&] { view.LayersArrange(2, 3, false); }},
                          {"figure resized", [&] { view.GetLayer(2).SetBounds(80, 60, 90, 40); }},
                          {"mask removed", [&] { view.LayersRemoveEx(3, true, false, false, true); }},
                          {"mask back", [&] { view.Proc().Undo(); }},
                          {"at the bottom", [&] { view.LayersArrange(1, 0, false); }}});
}

// Returns a font with a name that no machine has.
QByteArray UnknownFont() {
    QFile file("/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf");
    EXPECT_TRUE(file.open(QIODevice::ReadOnly));
    // Both names have 15 letters. Replacing one with the other moves nothing in the file, so the
    // offsets and lengths in the font's tables stay valid.
    const QByteArray known = "Liberation Mono", unknown = "Newly Come Mono";
    // Font files also store names as UTF-16 with the high byte first, so a zero byte goes before
    // each letter.
    const auto wide = [](const QByteArray& name) {
        QByteArray text;
        for (const char letter : name)
            text.append('\0').append(letter);
        return text;
    };
    return file.readAll().replace(known, unknown).replace(wide(known), wide(unknown));
}

// A layer isn't notified when these properties change, or the settings and fonts that all layers use.
TEST(LayerLook, FollowsWhatChangesWithoutAWord) {
    TPixolanView view;
    ShowAndKeepLooks(view);
    TPXLayer& heart = view.GetLayer(view.LayersAdd(pxsHeart, TRect{10, 10, 90, 80}, clBlack, 3, clYellow));
    TPXLayer& text = view.GetLayer(view.LayersAdd(pxlkText, 10, 90, 180, 60));
    // The font is named before it exists, so the letters are drawn with a substitute until the
    // last change adds it.
    view.LayersSetProperties(2, {"PXLP_Text=Words", "PXLP_FontSize=30", "PXLP_FontName=Newly Come Mono"});
    // Without a border, the change of BorderColor below would have nothing to show.
    text.TextStyling().SetBorderWidth(2);

    const int quality = PXGlobalSettings().LayerCurveQuality();
    int font = -1;
    // "transparency on" is visible only because "transparency off" comes right before it.
    ExpectToFollow(
        view, {{"rough edges", [&] { heart.SetAntiAlias(false); }},
               {"outlined letters", [&] { text.TextStyling().BorderColor = clRed; }},
               {"coarse curves", [&] { PXGlobalSettings().SetLayerCurveQuality(60); }},
               {"transparency off", [&] { view.SetEnableAlphaChannel(false); }},
               {"transparency on", [&] { view.SetEnableAlphaChannel(true); }},
               {"a new font", [&] { font = QFontDatabase::addApplicationFontFromData(UnknownFont()); }}});
    PXGlobalSettings().SetLayerCurveQuality(quality);
    // The font must be unknown again, or adding it a second time below would change nothing.
    QFontDatabase::removeApplicationFont(font);

    // Formatted text caches its layout as well.
    view.LayersClear(false);
    view.LayersAdd(pxlkText, 10, 10, 180, 60);
    // The name in the font table must match that of UnknownFont, and \f0 selects it for the word.
    view.LayersSetProperties(1, {"PXLP_EnableFormatting=1",
                                 "PXLP_RichText={\\rtf1{\\fonttbl{\\f0 Newly Come Mono;}}\\f0\\fs40 Rich}"});
    ExpectToFollow(view, {{"a new font in formatted text",
                           [&] { font = QFontDatabase::addApplicationFontFromData(UnknownFont()); }}});
    QFontDatabase::removeApplicationFont(font);
}

}
