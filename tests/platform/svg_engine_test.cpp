/*
 * Draws small SVG documents through the engine and checks single pixels, sizes and areas, since
 * their places can be worked out by hand. Document wraps the markup in a page of 200 by 100
 * pixels, and Drawn renders that page at its own size. Other tests give the engine drawings that
 * are endless, too large or linked to outside data, and check that it refuses, shrinks or ignores
 * them. Several of these then draw something plain, because a failure must not spoil the next
 * drawing.
 */
#include "platform/engines/svg_engine.h"

#include <atomic>
#include <thread>
#include <vector>

#include <QBuffer>
#include <QColor>
#include <QElapsedTimer>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include "support/test_server.h"

namespace pixolan {
namespace {

// None is fully transparent, while qRgb gives an opaque colour. SVG's "green" is (0, 128, 0); the
// full green is called "lime".
constexpr QRgb None = 0, Red = qRgb(255, 0, 0), Green = qRgb(0, 128, 0);

// The view box is half as large as the page, so one unit of the content is two pixels in each
// direction.
QByteArray Document(const QByteArray& content, const QByteArray& prolog = {}) {
    return prolog +
           R"(<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="200"
                   height="100" viewBox="0 0 100 50">)" +
           content + "</svg>";
}

// Takes hours to draw.
QByteArray Turbulences() {
    return Document("<filter id='f'><feTurbulence numOctaves='1000'/></filter>" +
                    QByteArray("<rect width='100' height='50' filter='url(#f)'/>").repeated(10000));
}

QImage Drawn(const QByteArray& document) {
    return Engine<ISvgEngine>().Open(document)->Draw({200, 100}, {0, 0, 200, 100});
}

TEST(SvgEngine, AnElementIsDrawnAloneInItsPlaceAndLook) {
    const auto drawing = Engine<ISvgEngine>().Open(Document(R"(
        <rect width='100' height='50' fill='red'/>
        <g transform='translate(10 10)' opacity='0.5'><rect id='a' width='20' height='20' fill='lime'/></g>)"));
    EXPECT_EQ(drawing->Size(), QSizeF(200, 100));
    // The group moves the square to (10, 10), and two pixels per unit give 20 for its corner and
    // 40 for its side.
    EXPECT_EQ(drawing->PaintedArea("a"), QRectF(20, 20, 40, 40));
    // At 400 by 200 a unit is four pixels, so the square covers 40 to 119 both ways. The area
    // asked for starts at 30, which puts the square's first column at 10 and leaves out ten empty
    // rows, so 90 of 100 remain.
    const QImage part =
        drawing->Draw({400, 200}, {30, 30, 100, 100}, "a").convertToFormat(QImage::Format_ARGB32);
    EXPECT_EQ(part.size(), QSize(100, 90));
    EXPECT_EQ(part.offset(), QPoint(0, 10)) << "without the empty rows above it";
    // The red rectangle lies here too, but it isn't part of the element asked for.
    EXPECT_EQ(part.pixel(9, 0), None);
    EXPECT_EQ(part.pixel(10, 0), qRgba(0, 255, 0, 128)) << "with the fading of its group";
    EXPECT_EQ(part.pixel(90, 80), None);
    // The area starts at column 200, beyond the square's end at 120. An empty result still has one
    // row.
    EXPECT_EQ(drawing->Draw({400, 200}, {200, 100, 50, 40}, "a").size(), QSize(50, 1)) << "nothing of it";
}

TEST(SvgEngine, ADocumentGetsNothingThatItLinksTo) {
    QImage picture(10, 10, QImage::Format_RGB32);
    picture.fill(Red);
    QBuffer bytes;
    ASSERT_TRUE(bytes.open(QIODevice::WriteOnly) && picture.save(&bytes, "PNG"));
    const QTemporaryDir folder;
    const QByteArray file = folder.filePath("picture.png").toUtf8();
    ASSERT_TRUE(picture.save(file));
    TServer server({{"/picture.png", "HTTP/1.1 200 OK\r\nContent-Type: image/png\r\nContent-Length: " +
                                         QByteArray::number(bytes.size()) + "\r\n\r\n" + bytes.data()}});
    // The embedded picture shows that the markup works, so a transparent pixel in the other cases
    // means that the link wasn't followed.
    const struct {
        QByteArray Link;
        QRgb Color;
    } cases[] = {
        {"data:image/png;base64," + bytes.data().toBase64(), Red},
        {"file://" + file, None},
        {file, None},
        {server.Url("/picture.png").toUtf8(), None},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Drawn(Document("<image width='100' height='50' preserveAspectRatio='none' xlink:href='" +
                                 c.Link + "'/>"))
                      .pixel(100, 50),
                  c.Color)
            << c.Link.left(50).toStdString();
    // The server must not even be asked; fetching the picture and then dropping it would fail
    // here.
    EXPECT_EQ(server.LastRequest(), "");
}

// Each of these drawings would take years to paint, or use up any memory.
TEST(SvgEngine, ADrawingWithoutEndIsRefusedAndTheNextOneDrawn) {
    QByteArray uses = "<rect id='u0' width='1' height='1'/>", entities = "<!DOCTYPE svg [<!ENTITY e0 'x'>";
    // Each level holds the one before it ten times, so u10 stands for 10^10 rectangles and e10 for
    // as many letters, from a few kilobytes of text.
    for (int i = 1; i <= 10; ++i) {
        const QByteArray last = QByteArray::number(i - 1), next = QByteArray::number(i);
        uses += "<g id='u" + next + "'>" + ("<use xlink:href='#u" + last + "'/>").repeated(10) + "</g>";
        entities += "<!ENTITY e" + next + " '" + ("&e" + last + ";").repeated(10) + "'>";
    }
    for (const QByteArray& document :
         {Document(uses), Document("<text>&e10;</text>", entities + "]>"), Turbulences()}) {
        QElapsedTimer time;
        time.start();
        EXPECT_THROW(Drawn(document), EPlatformError) << document.left(200).toStdString();
        // A refusal has to come within 100 seconds.
        EXPECT_LT(time.elapsed(), 100'000);
    }
    EXPECT_EQ(Drawn(Document("<rect width='100' height='50' fill='green'/>")).pixel(9, 9), Green);
    // To find the area, no filter has to be drawn.
    EXPECT_EQ(Engine<ISvgEngine>().Open(Turbulences())->PaintedArea(), QRectF(0, 0, 200, 100));
    const QByteArray tiles = "<filter id='f'><feFlood x='9' y='9' width='9' height='9'/><feTile/></filter>"
                             "<rect width='100' height='50' filter='url(#f)'/>";
    EXPECT_EQ(Engine<ISvgEngine>().Open(Document(tiles))->PaintedArea(), QRectF(0, 0, 200, 100));
}

// At full size, the groups would take two gigabytes.
#ifndef __SANITIZE_ADDRESS__ // drawing would take longer than is allowed
TEST(SvgEngine, ADrawingThatTakesTooMuchMemoryIsDrawnSmallerAndEnlarged) {
    // A group that needs its own layer of 8002 by 4001 pixels takes 128 MB at four bytes each, and
    // the groups are nested, so their layers are needed together.
    constexpr int Groups = 14;
    const QByteArray drawing =
        "<rect width='100' height='50' fill='green'/>" +
        QByteArray("<g opacity='0.99'><rect width='100' height='49' fill='green'/>").repeated(Groups) +
        "<rect x='50' width='50' height='50' fill='red'/>" + QByteArray("</g>").repeated(Groups);
    const QImage part = Engine<ISvgEngine>().Open(Document(drawing))->Draw({8002, 4001}, {1, 2, 8001, 3999});
    ASSERT_EQ(part.size(), QSize(8001, 3999));
    // The part starts at column 1 of the drawing, hence x - 1. The red half begins at column 4001,
    // the middle of 8002.
    const auto redAt = [&](int x) { return qRed(part.pixel(x - 1, 9)); };
    EXPECT_LT(redAt(3997), 5);
    // Fourteen groups of opacity 0.99 leave 0.99^14, about 0.87, of the red, which is some 221 of
    // 255.
    EXPECT_GT(redAt(4004), 200);
    EXPECT_GT(redAt(4000), 20) << "the edge isn't as sharp as at full size";
    // The part starts at row 2, so its row 3998 is row 4000, the last of 4001.
    EXPECT_GT(qAlpha(part.pixel(9, 3998)), 250) << "the page is opaque down to its last row";
}
#endif

// An arrow on a large page is drawn with the area up to the page's corner, and the caller keeps only the
// arrow.
TEST(SvgEngine, PicturesThatTheCallerDoesNotKeepTakeNoMemory) {
    const auto drawing = Engine<ISvgEngine>().Open(Document("<rect width='50' height='50' fill='green'/>"));
    constexpr int Side = 6002, Pictures = 9; // together 1.3 GB
    for (int i = 0; i < Pictures; ++i) {
        // The green half ends at column 6002 of the drawing. The part starts at 3001, so the edge
        // lies between its columns 3000 and 3001. An edge this sharp shows that the picture was
        // drawn at full size, and each picture is released before the next is drawn.
        const QImage picture = drawing->Draw({2 * Side, Side}, {Side / 2, 0, Side, Side});
        ASSERT_EQ(picture.pixel(Side / 2 - 1, 9), Green) << i;
        ASSERT_EQ(picture.pixel(Side / 2, 9), None) << "drawn smaller and enlarged: " << i;
    }
}

TEST(SvgEngine, TextsAreDrawnAfterOneThatIsTooLarge) {
    const QByteArray text = "<text y='30' font-size='40'>Hill</text>";
    Drawn(Document(text));
    try {
        // A font size of 40 scaled by 100 makes letters of 4000 units, or 8000 pixels. Either
        // outcome is accepted here; what counts is the small text after it.
        Drawn(Document("<g transform='scale(100)'>" + text + "</g>"));
    } catch (const EPlatformError&) { // a new process doesn't raise
    }
    EXPECT_NO_THROW(Drawn(Document(text)));
}

// The threads share a few processes, one of which is kept busy.
TEST(SvgEngine, ThreadsGetTheirOwnDrawingsAndDontWaitForOneWithoutEnd) {
    const auto draw = [](const QByteArray& document) {
        return Engine<ISvgEngine>().Draw(document, {200, 100}, {200, 100});
    };
    std::vector<std::jthread> threads;
    std::atomic<int> wrong = 0, drawn = 0, drawnMeanwhile = 0;
    threads.emplace_back([&] {
        EXPECT_THROW(draw(Turbulences()), EPlatformError);
        // This runs once the endless drawing has been refused, so it records how many of the
        // others were finished by then.
        drawnMeanwhile = drawn.load();
    });
    constexpr int Threads = 8, Drawings = 20;
    for (int i = 0; i < Threads; ++i)
        threads.emplace_back([&, i] {
            for (int j = 0; j < Drawings; ++j, ++drawn) {
                // Each of the 160 drawings has its own colour, so a picture handed to the wrong
                // thread is noticed.
                const QRgb color = qRgb(20 * i, 10 * j, 99);
                wrong += draw(Document("<rect width='100' height='50' fill='" +
                                       QColor(color).name().toLatin1() + "'/>"))
                             .pixel(5, 5) != color;
            }
        });
    // Destroying a jthread joins it, so the counters are final when they are read below.
    threads.clear();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(drawnMeanwhile, Threads * Drawings);
}

}
}
