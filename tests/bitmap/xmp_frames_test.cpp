#include <gtest/gtest.h>

#include "bitmap/metadata/xmp_frames.h"
#include "support/printing.h"

namespace pixolan {

namespace {

// Photo managers write either elements or attributes, and measure to the middle or to the corner of a face.
const QString Forms[] = {
    "<reg:Regions r:parseType='Resource'><reg:RegionList><r:Bag>\n <r:li r:parseType='Resource'><reg:Area "
    "r:parseType='Resource'><a:h>%4</a:h><a:w>%3</a:w><a:x>%1</a:x><a:y>%2</a:y></reg:Area><reg:Name>Ann "
    "&amp; x='1'</reg:Name></r:li>\n</r:Bag></reg:RegionList><reg:AppliedToDimensions "
    "r:parseType='Resource'><d:h>%6</d:h><d:unit>pixel</d:unit><d:w>%5</d:w></reg:AppliedToDimensions>"
    "</reg:Regions>",
    "<reg:Regions><r:Description><reg:AppliedToDimensions d:w='%5' d:h='%6' d:unit='pixel'/><reg:RegionList>"
    "<r:Bag><r:li><r:Description reg:Name='Ann x=\"2\" &gt;'><reg:Area a:x='%1' a:y='%2' a:w='%3' a:h='%4'/>"
    "</r:Description></r:li></r:Bag></reg:RegionList></r:Description></reg:Regions>",
    "<MP:RegionInfo><MP:Regions><r:Bag><r:li MP:Rectangle='%7, %8, %3, %4' MP:Name='Ann'/></r:Bag>"
    "</MP:Regions></MP:RegionInfo>"};

QByteArray PacketWith(QString frames, const char* numbers) {
    const QStringList values = QString(numbers).split(' ');
    for (qsizetype i = 0; i < values.size(); ++i)
        frames.replace('%' + QString::number(i + 1), values[i]);
    return "<x:xmpmeta xmlns:x='adobe:ns:meta/'><r:RDF "
           "xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description r:about='' "
           "xmlns:reg='http://www.metadataworkinggroup.com/schemas/regions/' "
           "xmlns:a='http://ns.adobe.com/xmp/sType/Area#' "
           "xmlns:d='http://ns.adobe.com/xap/1.0/sType/Dimensions#' "
           "xmlns:MP='http://ns.microsoft.com/photo/1.2/'>" +
           frames.toLatin1() + "</r:Description></r:RDF></x:xmpmeta>";
}

}

TEST(XmpFrames, StayOnTheirFaces) {
    constexpr TSize Before{200, 100};
    // The numbers are the middle, the size, the size of the picture and the corner.
    constexpr const char* Numbers = "0.30 .4 0.2 0.40 200 100 0.20 .2";
    struct TCase {
        QTransform Way;
        TSize Now;
        const char* After; // null if the face is cut off
    };
    for (const TCase& each : std::initializer_list<TCase>{
             {{}, Before, Numbers},
             {{-1, 0, 0, 1, 200, 0}, Before, "0.7 .4 0.2 0.40 200 100 0.6 .2"},
             {{0, 1, -1, 0, 100, 0}, {100, 200}, "0.6 0.3 0.4 0.2 100 200 0.4 .2"},
             {QTransform::fromTranslate(-50, 0), {100, 100}, "0.15 .4 0.3 0.40 100 100 0 .2"},
             {QTransform::fromTranslate(-90, 0), {110, 100}, nullptr},
             {QTransform::fromScale(0.5, 0.5), {100, 50}, "0.30 .4 0.2 0.40 100 50 0.20 .2"},
         })
        for (const QString& form : Forms) {
            const QByteArray packet = PacketWith(form, Numbers);
            TXmpFrames frames;
            QByteArray moved = packet;
            frames.Move(moved, {{{}, Before}}, {{each.Way, each.Now}}, 1);
            if (each.After)
                EXPECT_EQ(moved.toStdString(), PacketWith(form, each.After).toStdString());
            else
                EXPECT_FALSE(moved.contains("Ann")) << moved.toStdString();
            frames.Move(moved, {{each.Way, each.Now}}, {{{}, Before}}, 1);
            EXPECT_EQ(moved.toStdString(), packet.toStdString()) << "the way back";
        }
}

// An empty border that is added where the face was doesn't bring its frame back, even if it is as wide as the
// part that was cut off. The same is true if the file describes the frame for the upright picture.
TEST(XmpFrames, AFaceThatWasCutOffComesBackOnlyWithItsPixels) {
    constexpr TSize Whole{200, 100}, Cut{110, 100};
    const QByteArray stored = PacketWith(Forms[1], "0.3 0.4 0.2 0.4 200 100 0.2 0.2");
    for (const char* numbers : {"0.3 0.4 0.2 0.4 200 100 0.2 0.2", "0.6 0.3 0.4 0.2 100 200 0.4 0.2"})
        for (const int border : {90, 100}) {
            TXmpFrames frames;
            QByteArray moved = PacketWith(Forms[1], numbers);
            TPXTurns picture;
            std::vector<TPXPath> steps{picture.PathTo(Whole)};
            picture.PutOnCanvas({-90, 0}, Cut);
            steps.push_back(picture.PathTo(Cut));
            const TSize bordered{Cut.Width + border, 100};
            picture.PutOnCanvas({border, 0}, bordered);
            steps.push_back(picture.PathTo(bordered));
            frames.Move(moved, steps[0], steps[2], 6); // the frames need not be moved at each step
            EXPECT_FALSE(moved.contains("Ann")) << moved.toStdString();
            frames.Move(moved, steps[2], steps[1], 6);
            EXPECT_FALSE(moved.contains("Ann")) << moved.toStdString();
            frames.Move(moved, steps[1], steps[0], 6);
            EXPECT_EQ(moved, stored);
        }
}

// Three turns of 30 degrees equal one of 90. The room that is added around the picture is no part of the
// face.
TEST(XmpFrames, ManySmallTurnsAreALargeOne) {
    TXmpFrames frames;
    QByteArray moved = PacketWith(Forms[1], "0.5 0.5 0.1 0.4 200 100 0.45 0.3");
    TPXTurns picture;
    TPXPath before = picture.PathTo({200, 100});
    for (const char* after :
         {"0.5 0.5 0.1 0.2 200 200 0 0", "0.5 0.5 0.2 0.1 200 200 0 0", "0.5 0.5 0.2 0.1 200 200 0 0"}) {
        picture.Place =
            picture.Place *
            QTransform::fromTranslate(-before.back().Size.Width / 2.0, -before.back().Size.Height / 2.0) *
            QTransform().rotate(30) * QTransform::fromTranslate(100, 100);
        const TPXPath now = picture.PathTo({200, 200});
        frames.Move(moved, before, now, 1);
        EXPECT_EQ(moved.toStdString(), PacketWith(Forms[1], after).toStdString());
        before = now;
    }
}

// A small compressed text in a PNG file can hold millions of frames, and each turn would take a minute.
TEST(XmpFrames, StayWhereTheyAreInAnEndlessList) {
    const QByteArray frame = "<r:li MP:Rectangle='0,0,.1,.1'/>",
                     one = PacketWith(Forms[2], "0 0 .1 .1 1 1 0 0");
    for (const int count : {10, 30'000}) {
        const QByteArray packet = QByteArray(one).replace("<r:li ", frame.repeated(count) + "<r:li ");
        QByteArray moved = packet;
        TXmpFrames().Move(moved, {{{}, {200, 100}}}, {{{-1, 0, 0, 1, 200, 0}, {200, 100}}}, 1);
        EXPECT_EQ(moved == packet, count > 10);
    }
}

// Some programs measure from the picture as it is stored, others from the picture as it is shown.
TEST(XmpFrames, CountFromThePictureWhoseShapeTheyTell) {
    constexpr TSize Stored{200, 100}, Upright{100, 200};
    const QTransform way = TXmpFrames::WayOfOrientation(6, Stored);
    const QByteArray upright = PacketWith(Forms[1], "0.6 0.3 0.4 0.2 100 200 0.4 0.2");
    for (const char* numbers : {"0.3 0.4 0.2 0.4 200 100 0.2 0.2", "0.6 0.3 0.4 0.2 100 200 0.4 0.2"}) {
        QByteArray packet = PacketWith(Forms[1], numbers);
        TXmpFrames().Move(packet, {{{}, Stored}}, {{way, Upright}}, 6);
        EXPECT_EQ(packet, upright);
    }
}

}
