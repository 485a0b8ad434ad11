// Tests layers and colour modes of Photoshop documents. Merged pictures are compared with another program in
// pictures_test.cpp.
#include "codecs/psd/psd.h"

#include <algorithm>
#include <cmath>

#include <QTemporaryDir>
#include <QtEndian>

#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/psd/psd_format.h"
#include "foundation/colors/blending.h"
#include "foundation/colors/color_spaces.h"
#include "foundation/tasks/progress.h"
#include "layers/pxxLayers.h"
#include "params/io_params.h"
#include "platform/files/streams.h"
#include "support/printing.h"
#include "support/shell.h"
#include "support/test_data.h"

using namespace pixolan;

namespace {

// Sends bitmaps and layers through PsdWriteStream into memory, reads them back with PsdReadStream
// and compares pixels, transparency and the properties of layers. The fixture holds the merged
// picture, the layers, the parameters and the progress that Read and WriteAndRead share, so a
// parameter set by a test stays in force for its later reads. Where the habits of other programs
// matter, the input is a prepared file, one drawn by ImageMagick, or written bytes in which a few
// fields are changed. Such changes depend on the position of the fields in the format.
class Psd : public testing::Test {
protected:
    // Rewinds the stream first, so that one which has just been written can be passed as it is.
    // The assertion leaves only this helper. A test goes on after a failed read and then finds the
    // layers cleared or incomplete.
    void Read(TStream& stream, bool loadLayers) {
        fLayers.clear();
        stream.SetPosition(0);
        PsdReadStream(stream, &fMerged, fParams, fProgress, &fLayers, loadLayers);
        ASSERT_FALSE(fProgress.HasFailed);
    }
    // Layers are loaded only if some were written. With an empty list the test is about the merged
    // picture alone.
    void WriteAndRead(TPXBitmap& merged, const std::vector<TPXLayer*>& layers) {
        TMemoryStream stream;
        PsdWriteStream(stream, merged, fParams, fProgress, layers);
        Read(stream, !layers.empty());
    }
    // Gives each layer a line such as "Half 8,2 7x3", so that one comparison covers order, names,
    // positions and sizes. A mask is listed as "mask" whatever its name is.
    QStringList Stack() const {
        QStringList lines;
        for (const auto& layer : fLayers)
            lines << QString("%1 %2,%3 %4x%5")
                         .arg(layer->IsMask() ? "mask" : layer->Name())
                         .arg(layer->PosX())
                         .arg(layer->PosY())
                         .arg(layer->Width())
                         .arg(layer->Height());
        return lines;
    }

    TPXBitmap fMerged;
    TPsdLayers fLayers;
    TIOParams fParams;
    TSilentProgress fProgress;
};

// Copies the samples of the first row without any padding behind them. The division drops an
// unfinished last byte, so a picture of 1 bit per pixel needs a width that is a multiple of 8: 256
// pixels give 32 bytes.
QByteArray RowOf(TPXBitmap& bitmap) {
    return {bitmap.Row<char>(0), bitmap.Width() * bitmap.BitCount() / 8};
}

}

TEST_F(Psd, MasksStayWithTheirLayers) {
    TFileStream file(TestData("psd/layers.psb"), fmOpenRead);
    Read(file, true);
    EXPECT_EQ(Stack(), (QStringList{"Ground 0,0 13x7", "Masked -2,1 8x5", "mask -2,1 8x5", "Hidden 0,0 2x2",
                                    "Half 8,2 7x3"}));
    // The name of a layer brings that layer into the list even though the call below doesn't ask
    // for layers.
    fParams.PSD_SelectLayer = "Half";
    Read(file, false);
    EXPECT_EQ(Stack(), QStringList{"Half 8,2 7x3"});
}

TEST_F(Psd, EveryColorModeKeepsItsSamples) {
    // Without this the reader may convert the picture, as the next test shows, where each format
    // comes back as px24RGB.
    fParams.NativePixelFormat = true;
    for (TPXPixelFormat format : {px1g, px8p, px8g, px16g, px24RGB, px48RGB, pxCMYK, pxCIELab}) {
        SCOPED_TRACE(format);
        TPXBitmap bitmap(256, 1, format);
        // The row has 256 * bits / 8 = 32 * bits bytes. Since 7 is odd, 256 bytes in a row take
        // every value once, so the picture with a palette uses all of its entries.
        for (int i = 0; i < 32 * bitmap.BitCount(); ++i)
            bitmap.Scanline(0)[i] = uint8_t(i * 7);
        // The number of the format, odd or even, chooses between the large and the ordinary form
        // of the document.
        fParams.PSD_LargeDocumentFormat = format % 2;
        WriteAndRead(bitmap, {});
        EXPECT_EQ(fMerged.PixelFormat(), format);
        EXPECT_EQ(RowOf(fMerged), RowOf(bitmap));
        EXPECT_FALSE(fMerged.HasAlphaChannel()) << "no entry of a full palette is transparent";
    }
}

TEST_F(Psd, TranslucentColorsComeBackFromEveryColorMode) {
    for (TPXPixelFormat format : {px8g, px16g, px24RGB, px48RGB, pxCMYK, pxCIELab}) {
        SCOPED_TRACE(format);
        TPXBitmap bitmap(64, 1, format);
        // The values stay between 90 and 189. For i = 20 it is 90 + 140 % 100 = 130.
        for (int i = 0; i < 8 * bitmap.BitCount(); ++i)
            bitmap.Scanline(0)[i] = uint8_t(90 + i * 7 % 100);
        bitmap.AlphaChannel()->Fill(100);
        bitmap.AlphaChannel()->SetFull(false);
        WriteAndRead(bitmap, {});
        // The source is converted only after it was written, so the writer has seen the original
        // format and both rows can now be compared as RGB.
        bitmap.SetPixelFormat(px24RGB);
        ASSERT_EQ(fMerged.PixelFormat(), px24RGB);
        // The match must be exact. Colours that were only mixed with white in 8 bits couldn't meet
        // this: at alpha 100 a step of 1 in the colour is about 0.4 in the mixture, so
        // neighbouring values would fall together.
        EXPECT_EQ(RowOf(fMerged), RowOf(bitmap));
        EXPECT_EQ(fMerged.Alpha(9, 0), 100);
    }
}

// Some programs mix the colours of soft edges with white, others don't.
TEST_F(Psd, SoftEdgesHaveTheColorOfTheFigure) {
    // Declared before the stream, so the file is closed before the folder is removed.
    const QTemporaryDir folder;
    Shell(folder.path(),
          "convert -size 40x40 xc:none -fill 'rgb(69,114,75)' -draw 'circle 20,20 20,4' a.psd");
    TFileStream file(folder.filePath("a.psd"), fmOpenRead);
    Read(file, false);
    int soft = 0;
    // Pixels with an alpha up to 20 are left out because their colour is too coarse. At alpha 20
    // one step of a mixture with white stands for 255 / 20, or nearly 13 steps of the colour, far
    // more than the tolerance.
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 40; ++x)
            if (const int alpha = fMerged.Alpha(x, y); alpha > 20) {
                soft += alpha < 255;
                // A mixture that is taken for the plain colour would show here: at alpha 128, 114
                // mixed with white is about 184.
                EXPECT_NEAR(fMerged.Pixels(x, y).g, 114, 3) << x << ' ' << y;
            }
    // Makes sure that the edge was really tested and not just the opaque inside of the circle.
    EXPECT_GT(soft, 20);
}

// The merged picture may show a shadow of the layer, or the layer may be half transparent as a whole.
TEST_F(Psd, AMergedPictureHasItsOwnTransparencyBesideAnOnlyLayer) {
    TPXBitmap merged(8, 8, clRed);
    merged.AlphaChannel()->Fill(128);
    merged.AlphaChannel()->SetFull(false);
    TPXImageLayer layer(nullptr, std::make_unique<TPXBitmap>(4, 4, clRed));
    layer.SetOpacity(0.5);
    TMemoryStream stream;
    PsdWriteStream(stream, merged, fParams, fProgress, {&layer});
    Read(stream, false);
    // The first point lies on the layer of 4 x 4 pixels, the second beside it. Transparency taken
    // from the layer would differ between them.
    for (const int at : {1, 6}) {
        EXPECT_EQ(fMerged.Alpha(at, at), 128);
        // TRGB has blue first, so this is red.
        EXPECT_EQ(fMerged.Pixels(at, at), (TRGB{0, 0, 255}));
    }
}

// The shadow stays even if the layer itself has no soft edge.
TEST_F(Psd, AMergedPictureKeepsTheShadowBesideAnOnlyLayer) {
    TPXBitmap merged(8, 8, clBlack);
    merged.AlphaChannel()->Fill(128);
    merged.AlphaChannel()->SetFull(false);
    // Together with the alpha of 255 set below, this makes the picture an opaque red square in the
    // corner, with a black shadow of alpha 128 around it.
    TPXBitmap(4, 4, clRed).CopyRectTo(merged, 0, 0, 0, 0, 4, 4);
    for (int y = 0; y < 4; ++y)
        std::fill_n(merged.AlphaChannel()->Scanline(y), 4, uint8_t(255));
    TPXImageLayer layer(nullptr, std::make_unique<TPXBitmap>(4, 4, clRed));
    layer.Bitmap()->AlphaChannel()->SetFull(false);
    TMemoryStream stream;
    PsdWriteStream(stream, merged, fParams, fProgress, {&layer});
    Read(stream, false);
    EXPECT_EQ(fMerged.Alpha(1, 1), 255);
    EXPECT_EQ(fMerged.Pixels(1, 1), (TRGB{0, 0, 255}));
    EXPECT_EQ(fMerged.Alpha(6, 6), 128);
    EXPECT_EQ(fMerged.Pixels(6, 6), (TRGB{0, 0, 0}));
}

// The document has one layer beside a merged picture that shows something else.
TEST_F(Psd, AnOpaqueMergedPictureIsNotCutToWhatElseIsInTheDocument) {
    // Returns the bytes of a document with a translucent blue layer in the corner. The writer
    // needs the layer only during the call, so it may end with this function.
    const auto document = [&](TPXBitmap& merged) {
        TPXImageLayer layer(nullptr, std::make_unique<TPXBitmap>(4, 4, clBlue));
        layer.Bitmap()->AlphaChannel()->Fill(100);
        layer.Bitmap()->AlphaChannel()->SetFull(false);
        TMemoryStream stream;
        PsdWriteStream(stream, merged, fParams, fProgress, {&layer});
        return stream.Bytes();
    };
    TPXBitmap merged(8, 8, clRed);
    const QByteArray plain = document(merged);
    merged.AlphaChannel()->Fill(50);
    merged.AlphaChannel()->SetFull(false);
    // The second document is written after the merged picture got its alpha, so it has one more
    // channel. Changing the number of layers below leaves that channel in the file but no longer
    // declares it to be transparency.
    QByteArray damaged = plain, withSelection = document(merged);
    // The rectangle of the layer as four big-endian numbers: top 0, left 0, bottom 4, right 4. The
    // number of layers stands in the two bytes before it.
    const QByteArray bounds = QByteArray::fromHex("00000000000000000000000400000004");
    // indexOf returns -1 for bytes that aren't there, and the changes below would then hit
    // unrelated places.
    ASSERT_GT(damaged.indexOf(bounds), 0);
    damaged[damaged.indexOf(bounds) + 10] = 1; // 65,540 pixels high
    // A positive number of layers means that the merged picture is opaque.
    withSelection.replace(withSelection.indexOf(bounds) - 2, 2, QByteArray::fromHex("0001"));
    for (const QByteArray& bytes : {plain, damaged, withSelection}) {
        TMemoryStream stream(bytes);
        Read(stream, false);
        EXPECT_FALSE(fMerged.HasAlphaChannel());
        // Only red is compared. Mixing with white raises green and blue but leaves a red of 255 as
        // it is, while the blue layer would give 0.
        EXPECT_EQ(fMerged.Pixels(1, 1).r, 255);
        EXPECT_EQ(fMerged.Width(), 8);
    }
}

// The layer may extend beyond the page, and other programs may not have mixed its colours with white.
TEST_F(Psd, TranslucentColorsOfAnOnlyLayerComeBack) {
    // At the second corner the layer covers columns 0 to 5 and rows 3 to 7 of the page, so the
    // point (1, 5) that is checked lies on it in both cases.
    for (const TPoint corner : {TPoint{0, 0}, TPoint{-2, 3}}) {
        SCOPED_TRACE(corner.X);
        TPXBitmap merged(8, 8, clWhite);
        merged.AlphaChannel()->Fill(0);
        merged.AlphaChannel()->SetFull(false);
        TPXImageLayer layer(nullptr, std::make_unique<TPXBitmap>(8, 8, TColor(0x8090a0)));
        layer.Bitmap()->AlphaChannel()->Fill(100);
        layer.Bitmap()->AlphaChannel()->SetFull(false);
        layer.SetPosX(corner.X);
        layer.SetPosY(corner.Y);
        // The copy has to bring the alpha along as well: the merged picture starts with alpha 0,
        // and 100 is expected at the end.
        layer.Bitmap()->CopyRectTo(merged, 0, 0, corner.X, corner.Y, 8, 8, true);
        TMemoryStream stream;
        PsdWriteStream(stream, merged, fParams, fProgress, {&layer});
        Read(stream, false);
        EXPECT_EQ(fMerged.Alpha(1, 5), 100);
        EXPECT_EQ(fMerged.Pixels(1, 5), merged.Pixels(1, 5));
    }
}

TEST_F(Psd, HasItsLargestSideFromItsForm) {
    // An ordinary document has at most 30,000 pixels on a side, so this is one too many. A single
    // row keeps the picture small.
    TPXBitmap wide(30'001, 1, px8g);
    TMemoryStream stream;
    for (const bool isLarge : {false, true}) {
        fParams.PSD_LargeDocumentFormat = isLarge;
        PsdWriteStream(stream, wide, fParams, fProgress, {});
        EXPECT_EQ(fProgress.HasFailed, !isLarge);
        // Clears the failure expected from the ordinary form, so that it can't be taken for one of
        // the large form.
        fProgress.HasFailed = false;
    }
}

TEST_F(Psd, LayersFadeAndDisappearWithTheirGroups) {
    TPXBitmap merged(1, 1, clWhite);
    std::vector<std::unique_ptr<TPXImageLayer>> layers;
    std::vector<TPXLayer*> stack;
    // The length of a terminated name stands where a group has its kind: 3 for its end, 2 for its start.
    for (const QString name : {"Ground", "éé", "Within", "é", "Above"}) {
        layers.push_back(std::make_unique<TPXImageLayer>(nullptr, std::make_unique<TPXBitmap>(merged)));
        layers.back()->SetName(name);
        stack.push_back(layers.back().get());
    }
    for (const bool isVisible : {true, false}) {
        stack[2]->SetOpacity(0.8);
        stack[3]->SetOpacity(0.5);
        stack[3]->SetVisible(isVisible);
        TMemoryStream file;
        PsdWriteStream(file, merged, fParams, fProgress, stack);
        TMemoryStream grouped;
        // Both keys have four letters, so no length or offset in the file changes. The stack runs
        // from bottom to top, which puts the end of the group below "Within" and its start above.
        grouped.WriteBytes(QByteArray(file.Bytes()).replace("8BIMluni", "8BIMlsct"));
        Read(grouped, true);
        ASSERT_EQ(fLayers.size(), 5);
        // The opacity of the layer is multiplied by that of its group: 0.8 * 0.5 = 0.4.
        EXPECT_NEAR(fLayers[2]->Opacity(), 0.4, 0.01);
        EXPECT_EQ(fLayers[2]->Visible(), isVisible);
        for (const int outside : {0, 4})
            EXPECT_TRUE(fLayers[outside]->Visible() && fLayers[outside]->Opacity() == 1);
        // A layer chosen by name comes without the influence of its group: it keeps its own
        // opacity of 0.8 and is visible even if the group is hidden.
        fParams.PSD_SelectLayer = "Within";
        Read(grouped, true);
        EXPECT_TRUE(fLayers[0]->Visible());
        EXPECT_NEAR(fLayers[0]->Opacity(), 0.8, 0.01);
        // The parameters are shared with the reads that follow, which need the whole stack again.
        fParams.PSD_SelectLayer.clear();

        // The top layer is seen only on the group, which has no pixels of its own.
        QByteArray clipped = grouped.Bytes();
        const qsizetype top = clipped.lastIndexOf("8BIMnorm"),
                        group = clipped.lastIndexOf("8BIMnorm", top - 1);
        // Behind the signature and the blend key, 8 bytes together, come one byte for the opacity
        // and one for clipping. A 1 there clips the layer to what lies below it.
        clipped[top + 9] = 1;
        // Searches backwards from the blend key of the group for its bottom and right, both 1, and
        // sets them to 0. This leaves it an empty rectangle.
        clipped.replace(clipped.lastIndexOf(QByteArray::fromHex("0000000100000001"), group), 8,
                        QByteArray(8, '\0'));
        TMemoryStream withClipped(clipped);
        Read(withClipped, true);
        // One entry fewer than before comes back, and the last one has the opacity and the
        // visibility of the group.
        ASSERT_EQ(fLayers.size(), 4);
        EXPECT_EQ(fLayers[3]->Visible(), isVisible);
        EXPECT_NEAR(fLayers[3]->Opacity(), 0.5, 0.01);
    }
}

// GIMP reports an error if a nameless layer has no text that is terminated with a zero.
TEST_F(Psd, NamesOfLayersAreTerminated) {
    TPXBitmap merged(1, 1, clWhite);
    TPXImageLayer ground(nullptr, std::make_unique<TPXBitmap>(merged));
    TMemoryStream stream;
    PsdWriteStream(stream, merged, fParams, fProgress, {&ground});
    // The length of 8 counts 4 bytes for the number of characters, 2 for the terminating zero and
    // 2 that fill up to a multiple of four. The size is given because the text contains zeros.
    EXPECT_TRUE(stream.Bytes().contains(QByteArray("8BIMluni\0\0\0\x8\0\0\0\1\0\0", 18)));
}

TEST_F(Psd, LayersAreWrittenFromCopies) {
    TPXBitmap merged(8, 8, px48RGB, clWhite);
    TPXImageLayer ground(nullptr, std::make_unique<TPXBitmap>(merged));
    TPXImageLayer small(nullptr, std::make_unique<TPXBitmap>(6, 4, px8g, 40));
    TPXImageLayer mask(nullptr, std::make_unique<TPXBitmap>(2, 1, px8g, 90));
    TPXImageLayer turned(nullptr, std::make_unique<TPXBitmap>(6, 2, clRed));
    small.SetName("Größe");
    // Shows the bitmap of 6 x 4 pixels at half its size, so the writer has to scale it.
    small.SetBounds(-1, 2, 3, 2);
    small.SetOpacity(0.5);
    small.SetOperation(pxlScreen);
    small.SetCropped(true);
    mask.SetIsMask(true);
    turned.SetRotate(90);
    turned.SetVisible(false);

    WriteAndRead(merged, {&ground, &small, &mask, &turned});
    // The turned layer keeps its centre. From 6 x 2 at the origin, with its centre at (3, 1), it
    // becomes 2 x 6 at (2, -2).
    ASSERT_EQ(Stack(), (QStringList{" 0,0 8x8", "Größe -1,2 3x2", "mask 0,0 2x1", " 2,-2 2x6"}));
    // The opacity is stored in one byte, and 0.5 * 255 = 127.5 loses its fraction.
    EXPECT_EQ(fLayers[1]->Opacity(), 127 / 255.0);
    EXPECT_EQ(fLayers[1]->Operation(), pxlScreen);
    EXPECT_EQ(fLayers[1]->Bitmap()->Pixels(2, 1).g, 40);
    // The letter Z has the code 90, the grey of the mask.
    EXPECT_EQ(RowOf(*fLayers[2]->Bitmap()), "ZZ");
    EXPECT_TRUE(fLayers[1]->Cropped() && !fLayers[3]->Cropped() && !fLayers[3]->Visible());
    // Scaling and conversion must not reach the layer in memory.
    EXPECT_TRUE(small.Bitmap()->IsSize(6, 4, px8g) && !small.Bitmap()->HasAlphaChannel());
}

// The formulas are what the keys mean in other programs, for values from 0 to 1. A blend mode that isn't
// among them has no key.
TEST_F(Psd, BlendKeysShowTheSameEverywhere) {
    // In each formula s is the layer and d what lies below it.
    const std::pair<const char*, double (*)(double, double)> rules[] = {
        {"mul ", [](double s, double d) { return s * d; }},
        {"scrn", [](double s, double d) { return s + d - s * d; }},
        {"over", [](double s, double d) { return d < 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); }},
        {"hLit", [](double s, double d) { return s < 0.5 ? 2 * s * d : 1 - 2 * (1 - s) * (1 - d); }},
        {"sLit",
         [](double s, double d) {
             // Both halves give d at s = 0.5, so the curve has no jump there.
             return s < 0.5 ? 2 * s * d + d * d * (1 - 2 * s) : 2 * d * (1 - s) + std::sqrt(d) * (2 * s - 1);
         }},
        {"lLit", [](double s, double d) { return d + 2 * s - 1; }},
        {"lddg", [](double s, double d) { return s + d; }},
        {"lbrn", [](double s, double d) { return s + d - 1; }},
        {"div ", [](double s, double d) { return d / (1 - s); }},
        {"idiv", [](double s, double d) { return 1 - (1 - d) / s; }},
        {"diff", [](double s, double d) { return std::abs(s - d); }},
        {"smud", [](double s, double d) { return s + d - 2 * s * d; }},
        {"dark", [](double s, double d) { return std::min(s, d); }},
        {"lite", [](double s, double d) { return std::max(s, d); }}};
    // These keys have no formula here, so only their translation is checked.
    const QByteArrayList wholePixels{"hue ", "sat ", "colr", "lum ", "norm"};
    for (int mode = pxlNormal; mode <= pxlStereoRedGreen; ++mode) {
        const QByteArray key = OperationToPsdBlendKey(TPXRenderOperation(mode));
        const auto rule = std::ranges::find_if(rules, [&](const auto& r) { return key == r.first; });
        ASSERT_TRUE(rule != std::end(rules) || wholePixels.contains(key)) << key.constData();
        // "norm" also stands for modes without a key of their own, so it can't lead back to each
        // of them.
        EXPECT_TRUE(key == "norm" || PsdBlendKeyToOperation(key) == mode) << key.constData();
        // The values run from 5 to 250 in steps of 49. They avoid 0 and 255, where two of the
        // formulas would divide by zero.
        for (int s = 5; rule != std::end(rules) && s < 255; s += 49)
            for (int d = 5; d < 255; d += 49) {
                TRGB blended = CreateTRGB(uint8_t(d), uint8_t(d), uint8_t(d));
                BlendPixel(CreateTRGB(uint8_t(s), uint8_t(s), uint8_t(s)), blended, TPXRenderOperation(mode),
                           0);
                // Results outside the range are cut off: "lbrn" with 54 and 103 gives 54 + 103 -
                // 255 = -98 and so 0. "div " with the same values gives 255 * 103 / 201, about
                // 131.
                EXPECT_NEAR(blended.g, 255 * std::clamp(rule->second(s / 255.0, d / 255.0), 0.0, 1.0), 3)
                    << key.constData() << ' ' << s << ' ' << d;
            }
    }
}

TEST_F(Psd, ReadsOnBehindWhatOtherProgramsKeepInIt) {
    TPXBitmap bitmap(2, 2, px24RGB, clRed);
    TIOParams params, read;
    TProgressRec progress;
    TMemoryStream file;
    params.SetDpi(123);
    PsdWriteStream(file, bitmap, params, progress, {});
    // The header has 26 bytes and is followed by the 4-byte length of the colour data, which is 0
    // for RGB. The length of the resources comes next, then the first of them.
    constexpr int LengthAt = 30, FirstResource = 34;
    // A resource with another signature, an empty name and no data. Its number 0x03ED is that of
    // the resolution, so a reader that ignores the signature would look for the resolution here.
    const QByteArray foreign("PHUT\x03\xED\0\0\0\0\0\0", 12);
    QByteArray bytes = QByteArray(file.Bytes()).insert(FirstResource, foreign);
    // The section has grown by 12 bytes. With the old length its end would be sought too early.
    qToBigEndian(uint32_t(qFromBigEndian<uint32_t>(bytes.constData() + LengthAt) + foreign.size()),
                 bytes.data() + LengthAt);
    TMemoryStream changed(bytes);
    PsdReadStream(changed, nullptr, read, progress, nullptr, false);
    EXPECT_EQ(read.DpiX(), 123);
}

TEST_F(Psd, KeepsOnlyAProfileThatDescribesItsPixels) {
    const auto keeps = [](TPXPixelFormat format, bool isApplied) {
        // The file is read into separate parameters, so a profile found there can only come from
        // the file.
        TIOParams params, read;
        TProgressRec progress;
        TPXBitmap bitmap(2, 2, px24RGB, clRed);
        params.InputICCProfile().Assign_AdobeRGB1998();
        if (isApplied)
            params.InputICCProfile().ConvertBitmap(bitmap, px24RGB, params.OutputICCProfile());
        bitmap.SetPixelFormat(format);
        TMemoryStream file;
        PsdWriteStream(file, bitmap, params, progress, {});
        file.SetPosition(0);
        PsdReadStream(file, nullptr, read, progress, nullptr, false);
        return read.InputICCProfile_Assigned();
    };
    EXPECT_TRUE(keeps(px24RGB, false));
    // The pixels have already been converted to the output profile, so the input profile no longer
    // describes them.
    EXPECT_FALSE(keeps(px24RGB, true));
    // A profile for RGB can't describe inks.
    EXPECT_FALSE(keeps(pxCMYK, false));
}
