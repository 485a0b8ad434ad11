// A document must look the same in every kind of file, as other programs read it.
#include "io/pixolanio.h"
#include "layers/look_samples.h"
#include "pdf/judges.h"
#include "viewer/pixolanview.h"

using namespace pixolan;
using namespace pixolan::judges;

namespace {

// The paper gets the same numbers as the picture and no margin, so a file that is read back has
// one pixel for each pixel of the merged view and the two can be compared without scaling.
constexpr int Width = 200, Height = 160;

// Each entry starts with its kind, because KindOf reads the name up to the next bar and the test
// drops that first field before it sets the rest. The order of the entries counts too. It decides
// what is done to each look in its second run: the first one gets Flip=0, the second is masked,
// the third gets Rotate=90, and then it begins again. An entry put in between shifts this for all
// that follow.
const char* const Looks[] = {
    "Kind=image|BorderColor=clBlue|BorderWidth=8",
    "Kind=image",
    "Kind=image|SoftShadowEnabled=1|SoftShadowOffsetX=12|SoftShadowOffsetY=8|SoftShadowRadius=4",
    "Kind=image|InnerGlowEnabled=1|InnerGlowOffsetX=6|InnerGlowRadius=5",
    "Kind=image|InnerGlowEnabled=1|InnerGlowRadius=20",
    "Kind=image|SoftShadowEnabled=1|SoftShadowOffsetX=12|SoftShadowRadius=20",
    "Kind=image|AlphaEdgeFeathering=12",
    "Kind=image|Opacity=0.5|Transparency=200",
    "Kind=image|Operation=4",
    "Kind=image|Operation=10",
    "Kind=image|Cropped=1|PosX=150",
    "Kind=shape|FillColor=clYellow|BorderColor=clBlack|BorderWidth=6|FillOpacity=0.5",
    "Kind=shape|FillColor=clYellow|FillColor2=clRed|FillGradient=2|BorderColor=clBlack|BorderWidth=6",
    "Kind=shape|FillColor=clYellow|BorderWidth=2|SoftShadowEnabled=1|SoftShadowOffsetX=12|SoftShadowRadius=4",
    "Kind=shape|FillColor=clYellow|Operation=9|Opacity=0.7",
    "Kind=line|LineWidth=6|LineStyle=1|LineColor=clBlue",
    "Kind=line|LineWidth=14|LineColor=clBlue|LineStartShape=7|LineEndShape=7",
    "Kind=line|LineWidth=8|LineStyle=1|LineStartShape=9|LineEndShape=9|LineShapeSize=38|Cropped=1",
    "Kind=line|LineWidth=3|LabelText=Label 123456|LabelPosition=3|FontSize=24|Flip=1",
    "Kind=line|LineWidth=3|LabelText=Longer than its line|LabelPosition=3|FontSize=20",
    "Kind=angle|BorderWidth=3",
    "Kind=polyline|LineStyle=1|BorderWidth=4|PolylinePoints=0,0,1000,0,500,1000|PolylineClosed=1",
    "Kind=shape|Shape=10|AutoCurving=50|FillColor=clYellow|BorderWidth=2|AspectRatioLocked=1|Width=50",
    "Kind=polyline|AutoCurving=50|FillColor=clYellow|BorderWidth=2|PolylinePoints=0,0,1000,0,500,1000|"
    "PolylineClosed=1|AspectRatioLocked=1|Width=50",
    "Kind=text|Text=Some words that have to wrap inside of their frame|FontSize=11|FillColor=clWhite|"
    "BorderColor=clGreen|BorderWidth=5",
    "Kind=text|Text=Words|FontSize=24|FillColor=clYellow|BorderColor=clGreen|BorderWidth=4|BorderShape=2|"
    "Height=30",
    "Kind=text|Text=Turned words that leave their box, so that many are cut off|FontSize=19|Rotate=30",
    "Kind=text|Text=Shadow|FontSize=20|SoftShadowEnabled=1|SoftShadowOffsetX=9|SoftShadowRadius=3",
    "Kind=text|Text=Wide|FontSize=20|TextBorderWidth=2|TextBorderColor=clRed",
    "Kind=text|Text=Pale|FontSize=30|TextFillTransparency1=80",
    "Kind=text|Text=אבג=====|FontSize=17",
    "Kind=text|EnableFormatting=1|RichText={\\rtf1 {\\fonttbl{\\f0 Arial;}}\\f0\\fs34 "
    "\\u1488?\\u1489?(3)===}",
    "Kind=text|EnableFormatting=1|RichText={\\rtf1 {\\fonttbl{\\f0 "
    "Arial;}}{\\colortbl;\\red255\\green0\\blue0;}\\f0\\fs28 "
    "Plain \\b\\cf1 bold\\b0\\cf0  and \\fs40 large}",
    "Kind=text|EnableFormatting=1|RichText={\\rtf1 {\\pict\\pngblip\\picwgoal900\\pichgoal450 "
    "89504e470d0a1a0a0000000d494844520000003c0000001e080300000047468d7d00000009504c5445ff00000000ff00ff00"
    "870d1e08000000264944415438cb6360c00b18f1028651cda39a4735535b33135e40c0ec51cda39a473553593300d7640547"
    "4619ea370000000049454e44ae426082"
    "}}"};

// The position of the name is cast to the layer kind, so the names must stand in the order of the
// enumeration's values. "Kind=shape|FillColor=clYellow" gives "shape" and thus 1. A name that
// isn't in the list gives 6, one past the last, without an error.
TPXLayerKind KindOf(const QString& look) {
    const char* const names[] = {"image", "shape", "line", "polyline", "text", "angle"};
    const QString name = look.section("Kind=", 1).section('|', 0, 0);
    return TPXLayerKind(std::find(std::begin(names), std::end(names), name) - names);
}

// Everything is put on white, as in the merged picture it is compared with. A PSD file holds the
// finished picture before its layers, so the first image is deleted and the flattened result comes
// from the layers alone.
QImage AsRead(const QString& file) {
    return file.endsWith(".svg") ? QImage::fromData(Output("rsvg-convert", {"-b", "white", file}))
           : file.endsWith(".pdf")
               ? PictureOf(file)
               : QImage::fromData(Output("convert", {file, "-background", "white", "-delete", "0", "-layers",
                                                     "flatten", "png:-"}));
}

TEST(Looks, AreTheSameInEveryKindOfFile) {
    QTemporaryDir folder;
    int number = 0;
    for (const QString look : Looks)
        for (const bool isPlain : {true, false}) {
            // The counter moves on only in the second run of a look, so the plain run doesn't
            // disturb the sequence of changes.
            const int change = isPlain ? 0 : ++number % 3 + 1;
            const QString turned = change == 1 ? "|Rotate=90" : change == 2 ? "|Flip=0" : "";
            TPixolanView view;
            view.PXBitmap()->Assign(*Ramp(Width, Height, px24RGB));
            const TPXLayerKind kind = KindOf(look);
            const int share = change == 3 ? 1 : 2; // a picture that isn't resized is read from its own pixels
            // The picture has more pixels than are shown, like a photograph.
            const int finer = look.contains("Radius=20") ? 16 : 1;
            // A plain image layer gets 45 by 35 pixels for a place of 90 by 70 and must be
            // enlarged, while a masked one gets 90 by 70. Both looks with a radius of 20 get
            // sixteen times as many on each side.
            const auto ramp = Ramp(90 * finer / share, 70 * finer / share, px24RGB);
            const int index = kind == pxlkImage ? view.LayersAdd(*ramp, 50, 40, 90, 70)
                                                : view.LayersAdd(kind, 50, 40, 90, 70);
            Change(view.GetLayer(index), look.section('|', 1) + turned);
            if (change == 3) {
                // The mask reaches from 60, 50 to 130, 110 and the layer's box from 50, 40 to 140,
                // 110. So ten pixels are cut off at the left, the top and the right, and none at
                // the bottom.
                TPXBitmap opening(70, 60, clWhite);
                Change(view.GetLayer(view.LayersAdd(opening, 60, 50)), "IsMask=1|Visible=0");
            }
            const auto merged = view.MergedStack(clWhite);
            ASSERT_TRUE(merged->Bitmap()->IsSize(Width, Height));

            TIOParams& params = view.IO().Params();
            params.PDF_PaperWidth = Width;
            params.PDF_PaperHeight = Height;
            params.PDF_PageMargin = 0;
            // Both compressions keep every pixel, so a difference can't come from them.
            params.PDF_Compression = ioPDF_LZW;
            params.SVG_ImageCompression = ioPNG;
            for (const char* name : {"document.svg", "document.pdf", "document.psd"}) {
                SCOPED_TRACE(testing::Message() << (look + turned).toStdString()
                                                << (change == 3 ? ", masked" : "") << " in " << name);
                view.IO().SaveToFile(folder.filePath(name), 0);
                ASSERT_FALSE(view.IO().Aborting());
                TPXBitmap shown;
                shown.Assign(AsRead(folder.filePath(name)));
                ASSERT_TRUE(shown.IsSize(Width, Height));
                // Programs draw edges differently. A missing shadow would change 500 pixels.
                EXPECT_LE(CountDifferent(shown, *merged->Bitmap(), 16), 200);
            }
            // Only the inner glow with this radius is meant, not the shadow. Its picture is 720
            // pixels wide in the plain run and 1440 in the masked one. The blanks around the
            // number keep it from being found inside a longer one in the list.
            if (look.contains("GlowRadius=20")) {
                EXPECT_TRUE(Output("pdfimages", {"-list", folder.filePath("document.pdf")})
                                .contains(' ' + QByteArray::number(ramp->Width()) + ' '))
                    << "the photograph keeps its pixels";
            }
        }
}

}
