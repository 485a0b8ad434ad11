// Tests that a record does the same as the operation that it stands for, and that a chain can undo it.
#include "effects/effect_table.h"
#include "platform/files/streams.h"
#include "processing/pixolanproc.h"
#include "support/scene.h"
#include "support/view_driver.h"

namespace pixolan {

namespace {

using E = TPXImageEffect;
using P = TPixolanProc;

// Adds the same amount to the three channels, so the effects that ran can be read from a single
// pixel: 2 and then 8 turn black into 10.
E Brighter(int by) {
    E effect(peContrast);
    effect.Contrast_Brightness = by;
    return effect;
}

// Returns an effect that raises when it is applied.
E Unreadable() {
    E effect(peColorCurve);
    // The text holds pairs of input and output, as in "0,255,255,0" for a negative. The input 300
    // lies beyond 255, which is noticed when the effect is applied and not when it is added to a
    // list.
    effect.ColorCurve_Points = "0,0,300,255";
    return effect;
}

}

TEST(Effects, EqualTheirOperationsCalledDirectly) {
    // Set changes a few parameters of a new effect, and Direct makes the calls that must give the
    // same pixels. Numbers in Direct that Set doesn't mention are therefore the defaults of the
    // effect, and changing a default breaks its row here.
    const struct {
        TPreviewEffect Operation;
        void (*Set)(E&);
        void (*Direct)(P&);
    } cases[] = {
        {peContrast, [](E& e) { e.Contrast_Contrast = 30, e.Contrast_Brightness = -9; },
         [](P& p) { p.Contrast(30, true), p.IntensityRGBAll(-9, -9, -9); }},
        {peHSV, [](E& e) { e.HSV_Hue = 40, e.HSV_Saturation = -9, e.HSV_Value = 5; },
         [](P& p) { p.HSVvar(40, -9, 5); }},
        {peHSL, [](E& e) { e.HSL_Hue = 40, e.HSL_Saturation = -9, e.HSL_Luminosity = 5; },
         [](P& p) { p.HSLvar(40, -9, 5); }},
        {peRGB, [](E& e) { e.RGB_Red = 40, e.RGB_Blue = -9; }, [](P& p) { p.IntensityRGBAll(40, 0, -9); }},
        {peEqualize, [](E& e) { e.Equalize_Low = 55, e.Equalize_High = 215; },
         [](P& p) {
             // The upper limit counts within the range above the lower one: 255 * (215 - 55) /
             // (255 - 55) = 204.
             p.HistEqualize({55, 55, 55}, {204, 204, 204});
         }},
        {peEqualize, [](E& e) { e.Equalize_Method = pxemAutomatic; }, [](P& p) { p.HistAutoEqualize(); }},
        {peEqualize, [](E& e) { e.Equalize_Method = pxemThreshold, e.Equalize_Low = 90; },
         [](P& p) {
             p.Threshold({90, 90, 90}, {255, 255, 255}, {}, {255, 255, 255});
         }},
        {peGamma, [](E& e) { e.Gamma_Value = 2, e.Gamma_Green = false; },
         [](P& p) {
             p.GammaCorrect(2, {pxcRed, pxcBlue});
         }},
        {peAutoEnhance, [](E&) {}, [](P& p) { p.AutoImageEnhance1(60, 20, 25, 2); }},
        {peAutoEnhance, [](E& e) { e.AutoEnhance_Method = pxenToneMapping; },
         [](P& p) { p.AutoImageEnhance3(0.35, 80); }},
        {peColorCurve, [](E& e) { e.ColorCurve_Points = "0,255,255,0"; }, [](P& p) { p.Negative(); }},
        {peLevels, [](E& e) { e.Levels_Shadow = 20, e.Levels_MidTone = 99, e.Levels_OutHighlight = 200; },
         [](P& p) { p.AdjustLevels(20, 99, 255, 0, 200); }},
        {peOtherColor, [](E& e) { e.OtherColor_Method = pxceSepia; }, [](P& p) { p.ConvertToSepia(20); }},
        {peUserFilt, [](E& e) { e.UserFilt_Values.Values[0][2] = -1; },
         [](P& p) {
             // Set touches just one corner of the matrix, so the 1 in the middle is the default,
             // which passes the picture through.
             p.ApplyFilter({{{{0, 0, -1}, {0, 1, 0}, {0, 0, 0}}}, 1});
         }},
        {peBumpMap, [](E& e) { e.BumpMap_Left = 25; },
         [](P& p) {
             // Positions and sizes of the effect are percentages: 25 of the width 120 is 30, and
             // the default 50 gives 60 across and 40 of the height 80.
             p.BumpMapping(30, 40, 60, 40, 50, {255, 255, 255});
         }},
        {peLens, [](E& e) { e.Lens_Top = 25; }, [](P& p) { p.Lens(60, 20, 60, 40, 2); }},
        {peMorph, [](E& e) { e.Morph_Method = pxmoOpening; }, [](P& p) { p.Opening(2); }},
        {pePixelize, [](E&) {}, [](P& p) { p.Pixelize(20, false); }},
        {peOtherEffects, [](E& e) { e.Wave_Phase = 90; }, [](P& p) { p.Wave(10, 40, 90, false); }},
        {peOtherEffects, [](E& e) { e.OtherEffects_Method = pxoeCartoon; },
         [](P& p) { p.Cartoonify(clBlack, true, 4, 10, 4, 4, 30); }},
        {peRotate, [](E& e) { e.Rotate_Angle = 90, e.Rotate_FlipVertical = true; },
         [](P& p) { p.Flip(fdVertical), p.Rotate(270); }},
        {peResize, [](E& e) { e.Resize_Width = 45, e.Resize_Height = -1; },
         [](P& p) { p.Resample(45, 30, rfWICCubicHQ); }},
        {peCrop, [](E& e) { e.Crop_Left = 5, e.Crop_Bottom = 10; }, [](P& p) { p.Crop(5, 0, 119, 69); }},
        {peCrop, [](E& e) { e.Crop_Left = e.Crop_Right = 999; }, [](P& p) { p.Crop(119, 0, 119, 79); }},
        {peSharpen, [](E&) {}, [](P& p) { p.Sharpen(10, 4); }},
        {peSmoothing, [](E&) {}, [](P& p) { p.Blur(3); }},
        {peSmoothing, [](E& e) { e.Smoothing_Method = pxsmNearestNeighbor; },
         [](P& p) { p.SymmetricNearestNeighbour(3); }},
        {peSoftShadow, [](E& e) { e.SoftShadow_Position = pxspTopRight; },
         [](P& p) { p.AddSoftShadow(8, 10, -10); }},
        {peTransparency, [](E& e) { e.Transparency_Method = pxtmFloodFill, e.Transparency_Feathering = 3; },
         [](P& p) { p.CastAlpha(0, 0, 0, 30), p.FeatherAlphaEdges(3); }},
        {peTransparency, [](E& e) { e.Transparency_Method = pxtmChromaKey, e.Transparency_Color = 0x1E2896; },
         [](P& p) {
             // A TColor has blue in its high byte, and TRGB lists blue first: 0x1E, 0x28 and 0x96
             // are 30, 40 and 150.
             p.RemoveChromaKey(TRGB{30, 40, 150}, 0.3, 30, 0, 0, false);
         }},
    };
    // The table is worked out for this size. A width of 45 with the height -1 keeps the
    // proportions, 80 * 45 / 120 = 30. Cropping 10 from the bottom ends at row 69, as the last row
    // is 79, and cropping 999 from both sides still leaves column 119.
    const TPXBitmap original = Scene(120, 80);
    for (const auto& [operation, set, direct] : cases) {
        E effect(operation);
        set(effect);
        SCOPED_TRACE(effect.Description(true).toStdString());
        TPXBitmap got(original), wanted(original);
        EXPECT_TRUE(ApplyImageEffect(got, effect));
        P proc(wanted);
        direct(proc);
        EXPECT_TRUE(got.Equals(wanted));
        // Two operations that both did nothing would be equal too, so the picture must have
        // changed.
        EXPECT_FALSE(got.Equals(original));
    }
}

// Otherwise the grey background of a green object would become pink.
TEST(Effects, MoreContrastLeavesGreyWithoutColour) {
    TPXBitmap picture(20, 10, clLime);
    // Ten grey pixels among 200 leave the averages near 252 for green and 10 for red and blue.
    // Contrast around the average of each channel would lower green and raise the others.
    for (int x = 0; x < 10; ++x)
        picture.Row<TRGB>(5)[x] = {200, 200, 200};
    E effect(peContrast);
    effect.Contrast_Contrast = 5;
    ASSERT_TRUE(ApplyImageEffect(picture, effect));
    const TRGB grey = picture.Row<TRGB>(5)[0];
    // Shows that the contrast did act, as an unchanged grey would pass the next check.
    EXPECT_GT(grey.g, 200);
    EXPECT_EQ(grey, (TRGB{grey.g, grey.g, grey.g}));
}

TEST(Effects, SlidersAtRestChangeNothing) {
    const TPXBitmap original = Scene(60, 40);
    for (const TPreviewEffect operation : {peContrast, peHSV, peHSL, peRGB, peEqualize, peGamma, peLevels}) {
        TPXBitmap picture(original);
        // The result isn't checked here; what counts is that the pixels stay the same.
        ApplyImageEffect(picture, E(operation));
        EXPECT_TRUE(picture.Equals(original)) << int(operation);
    }
}

TEST(Effects, AZoneTakesAPatternOutOfThePictureAndOutOfItsReducedCopy) {
    E effect(peFFT);
    // The zone is left, top, width and height in waves per pixel of the full picture. It spans
    // 0.04 to 0.09 across and -0.05 to 0.05 down, which takes in 1 / 16 = 0.0625.
    effect.FFT_Zones = {{0.04, -0.05, 0.05, 0.1}}; // a wave of 16 pixels
    for (const int side : {256, 128}) {
        TPXBitmap picture(side, side, px24RGB);
        for (int y = 0; y < side; ++y)
            for (int x = 0; x < side; ++x) {
                // Sixteen waves cross either size, so one is 16 pixels wide at 256 and 8 at 128.
                // The values run from 10 to 230 and don't wrap.
                const auto gray =
                    uint8_t((y < side / 2 ? 60 : 180) + 50 * std::sin(2 * M_PI * x * 16 / side));
                picture.SetPixels(x, y, {.b = 90, .g = gray, .r = uint8_t(gray / 2)});
            }
        // The last argument is the full size. Without it the wave in the copy of 128 would count
        // as 0.125 per pixel and miss the zone.
        ApplyImageEffectWithin(picture, {0, 0, side, side}, nullptr, effect, {}, {256, 256});
        // For 256 these are columns 132 and 140, after 8.25 and 8.75 waves, where the sine is 1
        // and -1. If any of the wave were left, it would show most there.
        const int crest = side / 2 + side / 64, trough = crest + side / 32;
        for (const int x : {crest, trough}) {
            // This row is in the middle of the upper half, away from the step between 60 and 180.
            // Without the wave, green is 60 and red half of that.
            const TRGB color = picture.Pixels(x, side / 4);
            EXPECT_NEAR(color.r, 30, 2) << side;
            EXPECT_NEAR(color.g, 60, 2) << side;
            EXPECT_EQ(color.b, 90) << side;
        }
    }
}

TEST(Effects, ARangeOfAListIsOneStepToUndo) {
    QObject owner;
    TPXBitmap picture(4, 4, clBlack);
    P proc(&owner);
    proc.SetAttachedPXBitmap(&picture);
    TPXImageEffectsList list;
    // With powers of two on a black picture, the sum tells which effects were applied.
    for (const int by : {1, 2, 4, 8, 16})
        list.Add(Brighter(by));
    list.Items(2).Enabled = false;
    EXPECT_THROW(list.Items(5), EPXException);

    // Both ends of the range count: 2 and 8 are applied and the disabled 4 is passed over, which
    // gives 10.
    const QString applied = proc.ApplyPreviews(picture, list, 1, 3);
    EXPECT_EQ(applied, "Contrast (Contrast: 0; Brightness: 2), Contrast (Contrast: 0; Brightness: 8)");
    EXPECT_EQ(proc.UndoCaptions(0), applied);
    EXPECT_EQ(picture.Pixels(0, 0).r, 10);
    // One step takes back both effects, so the picture is black again and not at 2.
    proc.Undo();
    EXPECT_EQ(picture.Pixels(0, 0).r, 0);
    // An end of -1 means up to the last effect: 8 + 16 = 24.
    proc.ApplyPreviews(picture, list, 3, -1);
    EXPECT_EQ(picture.Pixels(0, 0).r, 24);
    // If an effect can't be applied, those before it are undone as well.
    list.Items(4) = Unreadable();
    EXPECT_THROW(proc.ApplyPreviews(picture, list, 3, -1), EPXException);
    EXPECT_EQ(proc.ProgressTask(), pxtUnknown);
    // The 8 had been added before the last effect failed, so 32 here would mean that a part of the
    // range was left behind.
    EXPECT_EQ(picture.Pixels(0, 0).r, 24);
    EXPECT_EQ(proc.ApplyPreviews(picture, E()), "");
    // An effect without a description still makes a step, which gets this general caption.
    EXPECT_EQ(proc.UndoCaptions(0), "Image Effects");
}

using EffectsChain = TDrivenView;

TEST_F(EffectsChain, StartsFromTheOriginalWheneverItsListChanges) {
    const TPXBitmap original = Scene(120, 80);
    view.Assign(original);
    TPXBitmap& picture = *view.PXBitmap();
    picture.SetEffectsChain_Enabled(true);
    TPXImageEffectsList& chain = picture.EffectsChain();
    // Turns the picture white, so its content can't be recovered from the result. The later checks
    // pass only if the chain starts again from a kept original.
    chain.Add(Brighter(255));
    chain.Add(E(peSoftShadow));
    view.Update();
    EXPECT_TRUE(picture.HasAlphaChannel() && picture.Width() > 120);

    chain.Delete(1);
    chain.Items(0).Contrast_Brightness = 10;
    chain.Update();
    // Adding 10 to the former result would give 255 here.
    EXPECT_EQ(qRed(Shown().pixel(50, 40)), original.Pixels(50, 40).r + 10);
    chain.Clear();
    chain.Update();
    EXPECT_TRUE(picture.Equals(original));
    // The shadow had brought the alpha channel and a larger size; both must go with it.
    EXPECT_FALSE(picture.HasAlphaChannel());
}

TEST_F(EffectsChain, GoesOnWhenTheEffectThatFailedIsGone) {
    TPXBitmap& picture = *view.PXBitmap();
    const int before = picture.Pixels(50, 200).r;
    picture.SetEffectsChain_Enabled(true);
    TPXImageEffectsList& chain = picture.EffectsChain();
    chain.Add(Brighter(-50));
    chain.Add(Unreadable());
    EXPECT_THROW(chain.Update(), EPXException);
    chain.Delete(1);
    chain.Update();
    EXPECT_EQ(chain.Count(), 1);
    // The darkening ran once before the failure and once after it. A difference of 100 would mean
    // that the failed run had left its result as the new start.
    EXPECT_EQ(picture.Pixels(50, 200).r, before - 50);
}

TEST_F(EffectsChain, StaysWhenSomethingElseIsUndoneOrGivenUp) {
    // Makes the grouping below, which is done by code, a step that Undo can take back.
    view.SetLayerOptions(view.LayerOptions() + TPXLayerOptions{loAutoUndoChangesByCode});
    view.LayersAdd(pxsEllipse, 10, 10, 30, 30);
    view.SetLayersCurrent(0);
    TPXBitmap& picture = *view.PXBitmap();
    picture.SetEffectsChain_Enabled(true);
    picture.EffectsChain().Add(Brighter(-50));
    view.Update();
    view.LayersGroup(false);
    view.Proc().Undo();
    EXPECT_EQ(picture.EffectsChain().Count(), 1);
    view.SetMouseInteractLayers({mlCreateShapeLayers});
    Press({50, 50});
    Move({150, 120});
    // Gives up the new layer in the middle of drawing it, which must not take the effect with it.
    Key(Qt::Key_Escape);
    EXPECT_EQ(picture.EffectsChain().Count(), 1);
    view.LayersNewLayerDialog(pxlkShape, false); // the dialog isn't confirmed
    EXPECT_EQ(picture.EffectsChain().Count(), 1);
}

TEST_F(EffectsChain, LeavesWhatOthersDoToThePicture) {
    TPXBitmap& picture = *view.PXBitmap();
    picture.SetEffectsChain_Enabled(true);
    picture.EffectsChain().Add(Brighter(-55));
    view.SetMouseInteractGeneral({miBrushTool});
    // The effect has to be applied before the stroke, so that the brush paints on its result.
    view.Update();
    Drag({{20, 20}, {80, 20}});
    const TPXBitmap painted(picture);
    // Makes sure that there is a stroke; without one, the comparisons below would prove nothing.
    ASSERT_NE(painted.Pixels(50, 20), painted.Pixels(50, 200));
    // Zooming makes the view draw anew, and running the chain again at that point would wipe out
    // the stroke.
    view.SetZoom(200);
    EXPECT_TRUE(picture.Equals(painted));

    // The stroke is part of the original now.
    picture.EffectsChain().Add(Brighter(-50));
    view.Update();
    // White became 255 - 55 = 200 before the stroke, and 200 - 50 = 150 now. If the first effect
    // were applied again, this would be 95.
    EXPECT_EQ(picture.Pixels(50, 200).r, 150);
    picture.EffectsChain().Clear();
    view.Update();
    EXPECT_TRUE(picture.Equals(painted));
    EXPECT_TRUE(picture.EffectsChain_Enabled());

    // Changes the bitmap directly, without a notice.
    picture.EffectsChain().Add(Brighter(-50));
    view.Update();
    picture.Assign(TPXBitmap(30, 20, RGB(100, 100, 100)));
    view.Update();
    picture.EffectsChain().Add(Brighter(10));
    view.Update();
    EXPECT_TRUE(picture.IsSize(30, 20));
    // The new picture has 100, and only the 10 is added. With the -50 from before the assignment
    // it would be 60.
    EXPECT_EQ(picture.Pixels(5, 5).r, 110);
    picture.Canvas().FillRect({0, 0, 30, 20});
    picture.EffectsChain().Clear();
    view.Update();
    // The canvas filled the picture with white after the chain had run. Clearing the chain must
    // keep that and not bring back the 100.
    EXPECT_EQ(picture.Pixels(5, 5).r, 255);
}

namespace {

// Returns an effect in which no parameter has its default value.
E FullOfChanges() {
    E effect(peLens);
    effect.Enabled = false;
    effect.DialogTop = 40;
    for (const TEffectRow& row : EffectTable())
        for (const TEffectParameter& parameter : row.Parameters)
            if (parameter.Get) {
                const double usual = parameter.Get(effect);
                // A switch is reversed, and a number goes to its maximum, or to its minimum if the
                // maximum is the default. The results stay within their ranges, because storing
                // refuses values outside them.
                parameter.Set(effect, parameter.Kind == TParameterKind::Switch   ? 1 - usual
                                      : parameter.Kind == TParameterKind::Color  ? 0x123456
                                      : parameter.Kind == TParameterKind::ByHand ? 77
                                      : usual == parameter.Maximum               ? parameter.Minimum
                                                                                 : parameter.Maximum);
            }
    // The loop passes over parameters without a Get, so the text, the matrix and the zones are
    // changed directly.
    effect.ColorCurve_Points = "0,255,255,0";
    effect.UserFilt_Values.Values[2][1] = -7;
    effect.FFT_Zones = {{0.25, -0.5, 0.125, 0.1}, {0, 0, 0.1, 0.1}};
    return effect;
}

// Serves both a single effect and a list, as both have SaveToStream. An exception for a value out
// of range goes through to the caller.
template <typename T>
QByteArray Stored(const T& effects) {
    TMemoryStream stream;
    effects.SaveToStream(stream);
    return stream.Bytes();
}

template <typename T>
bool Loads(T& effects, const QByteArray& bytes) {
    TMemoryStream stream(bytes);
    try {
        effects.LoadFromStream(stream);
        // False stands for EPlatformError and what derives from it. Any other exception gets
        // through and fails the test, so damaged data can't cause just any error unnoticed.
        return true;
    } catch (const EPlatformError&) {
        return false;
    }
}

}

TEST(StoredEffects, ComeBackWithAllParameters) {
    const E effect = FullOfChanges(), usual;
    for (const TEffectRow& row : EffectTable())
        for (const TEffectParameter& parameter : row.Parameters) {
            E changed = usual;
            // Copies one parameter at a time into an effect with defaults. If the two remain
            // equal, either Copy did nothing or FullOfChanges left that parameter at its default.
            parameter.Copy(effect, changed);
            EXPECT_NE(changed, usual) << int(row.Operation) << ' ' << int(parameter.Word);
        }
    TPXImageEffectsList list, read;
    list.Add(effect);
    list.Add(Brighter(20));
    // The list isn't empty before loading, so the count of 2 shows that loading replaces its
    // content and doesn't append.
    read.Add(E(peHSV));
    ASSERT_TRUE(Loads(read, Stored(list)));
    ASSERT_EQ(read.Count(), 2);
    EXPECT_EQ(read.Items(0), effect);
    EXPECT_EQ(read.Items(1), Brighter(20));

    E endless(peSmoothing);
    endless.Smoothing_BlurRadius = 1e9;
    // A radius out of range is refused on saving, before it could become a file that can't be
    // read.
    EXPECT_THROW(Stored(endless), EPXException);
}

TEST(StoredEffects, DamagedAndForeignOnesLeaveTheList) {
    TPXImageEffectsList list, read;
    list.Add(FullOfChanges());
    const QByteArray whole = Stored(list);
    read.Add(Brighter(9));
    // A list and a single effect are stored differently, and neither may be taken for the other.
    EXPECT_FALSE(Loads(read, Stored(list.Items(0))));
    EXPECT_FALSE(Loads(list.Items(0), whole));
    for (qsizetype at = 0; at < whole.size(); ++at) {
        // Cuts the data at every length, from nothing to one byte short of the whole.
        ASSERT_FALSE(Loads(read, whole.left(at))) << at;
        // Flips the lowest bit, the highest bit and then all bits of the byte, for small, large
        // and complete changes of a value.
        for (const char damage : {'\x01', '\x80', '\xFF'}) {
            QByteArray damaged = whole;
            damaged[at] = char(damaged[at] ^ damage);
            if (!Loads(read, damaged)) {
                ASSERT_EQ(read.Items(0), Brighter(9)) << at;
            } else if (read.Count() > 0) {
                // An effect that could be read can be stored again, as no value is outside its range.
                EXPECT_NO_THROW(Stored(read)) << at;
            }
            // Damaged data that could still be read has replaced the content, so the known effect
            // is put back for the next attempt.
            read.Clear();
            read.Add(Brighter(9));
        }
    }
}

}
