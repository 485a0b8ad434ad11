// Tests everything that files contain besides their pixels.
#include <QImageReader>
#include <QtEndian>

#include <gtest/gtest.h>

#include "bitmap/color_profile/icc.h"
#include "bitmap/metadata/meta_lists.h"
#include "bitmap/metadata/xmp_properties.h"
#include "bitmap/pxxBitmaps.h"
#include "codecs/jpeg/jpeg.h"
#include "codecs/metadata_blocks.h"
#include "codecs/png/png.h"
#include "codecs/png/png_metadata.h"
#include "codecs/simple/pcx.h"
#include "codecs/system/heif_table.h"
#include "foundation/pxsettings.h"
#include "foundation/tasks/progress.h"
#include "params/io_params.h"
#include "params/tiff/tiff_bytes.h"
#include "platform/engines/color_management.h"
#include "platform/files/streams.h"
#include "support/printing.h"
#include "support/processor_time.h"
#include "support/test_data.h"

using namespace pixolan;
using namespace Qt::StringLiterals;

namespace {

using TReader = void (*)(TStream&, TPXBitmap*, TIOParams&, TProgressRec&);

bool ReadParams(TReader read, TStream& stream, TIOParams& params) {
    TSilentProgress progress;
    read(stream, nullptr, params, progress);
    return !progress.HasFailed;
}

void ReadPicture(TStream& stream, TPXBitmap& bitmap, TIOParams& params) {
    TSilentProgress progress;
    JpegReadStream(stream, &bitmap, params, progress);
    EXPECT_FALSE(progress.HasFailed);
}

QByteArray FileBytes(const QString& name) {
    return TFileStream(TestData(name), fmOpenRead).ReadBytes(INT64_MAX);
}

// The length counts the data alone, without the type and the checksum. The last four bytes take
// the place of the checksum but aren't computed, so the tests need a reader that takes such chunks
// all the same.
QByteArray Chunk(const char* type, const QByteArray& data) {
    const auto length = qToBigEndian(uint32_t(data.size()));
    return QByteArray(reinterpret_cast<const char*>(&length), 4) + type + data + "sum?";
}

}

TEST(Metadata, ComesWithPNG) {
    // The picture lies behind other data, as in a stream with several pictures.
    TMemoryStream stream("something else" + FileBytes("metadata/texts.png"));
    stream.SetPosition(14);
    TIOParams params;
    ASSERT_TRUE(ReadParams(PngReadStream, stream, params));
    EXPECT_EQ(params.DpiX(), 300);
    EXPECT_EQ(params.PNG_TextKeys, QStringList({"Comment", "Title", "Author", "XML:com.adobe.xmp"}));
    EXPECT_EQ(params.PNG_TextValues.mid(0, 3), QStringList({"hello", "grüße", "Łukasz"}));
    EXPECT_EQ(params.PNG_Chunks, QStringList({"Comment=hello", "Title=grüße", "Author=Łukasz"}));
    EXPECT_TRUE(params.XMP_Info().startsWith("<x:xmpmeta"));
    EXPECT_EQ(params.EXIF_Orientation(), 6);
}

// A small file can contain texts and profiles that are huge when decompressed. They and damaged ones don't
// affect the others.
TEST(Metadata, HasALimitInPNG) {
    // qCompress puts the length of the data in 4 bytes ahead of the zlib stream, and PNG doesn't
    // have them. The chunk starts with the name "it", its zero and the 0 for the compression
    // method. `damage` changes the last byte, which belongs to zlib's checksum, so the error shows
    // after all data is unpacked.
    const auto packed = [](const char* type, const QByteArray& data, int damage = 0) {
        QByteArray bytes = qCompress(data, 1).mid(4);
        bytes.back() = char(bytes.back() + damage);
        return Chunk(type, QByteArray("it\0\0", 4) + bytes);
    };
    const QByteArray bomb(65 << 20, ' '), sound = packed("zTXt", "sound"),
                                          damaged = packed("zTXt", QByteArray(20'000, ' '), 1),
                                          profile = packed("iCCP", AdobeRGBProfile());
    const struct {
        const char* Name;
        QByteArray Chunks;
        bool HasText;
        bool HasProfile;
        bool IsWhole;
    } cases[] = {
        {"a damaged text", damaged + sound + profile, true, true, true},
        {"a huge text", packed("zTXt", bomb) + profile, false, true, false},
        {"a huge profile", packed("iCCP", bomb) + sound, true, false, true},
    };
    // A text that is too large makes the result false, but the profile behind it is still read. A
    // profile that is too large and a damaged text are left out without that.
    for (const auto& [name, chunks, hasText, hasProfile, isWhole] : cases) {
        QByteArray file = FileBytes("metadata/texts.png");
        // The signature takes 8 bytes and the IHDR chunk 4 + 4 + 13 + 4 = 25, so the new chunks
        // come right behind it and ahead of the file's own texts.
        constexpr int EndOfHeader = 33;
        file.insert(EndOfHeader, chunks);
        TMemoryStream stream(file);
        TIOParams params;
        EXPECT_EQ(ReadPngMetadata(stream, params), isWhole) << name;
        EXPECT_EQ(params.PNG_Chunks.contains("it=sound"), hasText) << name;
        EXPECT_TRUE(params.PNG_Chunks.contains("Comment=hello")) << name;
        EXPECT_EQ(params.InputICCProfile_Assigned(), hasProfile) << name;
    }
}

// Thumbnails take a while to decode, and a file may have thousands of them.
TEST(Metadata, HasOneExifBlockInPNG) {
    const auto exif = [](const char* camera) {
        TIOParams params;
        params.EXIF_Make = camera;
        return BuildExifBlock(params, false);
    };
    // A block can also be written as hex digits in a text with this heading. The 9 stands where
    // the length belongs but isn't that of the block, so a reader that relied on it would lose the
    // camera.
    const auto text = [](const QByteArray& block) {
        return Chunk("tEXt", QByteArray("Raw profile type exif\0\nexif\n 9\n", 31) + block.toHex());
    };
    constexpr int EndOfHeader = 33;
    for (const QByteArray& chunks : {Chunk("eXIf", exif("first")) + Chunk("eXIf", exif("second")),
                                     text(exif("first")) + text(exif("second"))}) {
        QByteArray file = FileBytes("png/gray1.png");
        file.insert(EndOfHeader, chunks);
        TMemoryStream stream(file);
        TIOParams params;
        ReadPngMetadata(stream, params);
        EXPECT_EQ(params.EXIF_Make, "first");
    }
}

// Browsers use the colours that a cICP chunk names, then the profile, then the sRGB chunk, then the numbers,
// and ignore damaged ones.
TEST(Metadata, TellsTheColorsOfPNG) {
    // gAMA states the exponent times 100000: 100000 is 1, thus linear, and 45455 is 1 / 2.2. The
    // first two bytes of cICP, which are octal here, name the primaries and the curve.
    const QByteArray linear = Chunk("gAMA", TiffBytes(uint32_t(100000), false)),
                     usual = Chunk("gAMA", TiffBytes(uint32_t(45455), false)),
                     sRGB = Chunk("sRGB", QByteArray(1, 0)),
                     linearP3 = Chunk("cICP", QByteArray("\14\10\0\1", 4)),
                     unknownCurve = Chunk("cICP", QByteArray("\11\20\0\1", 4));
    const auto profile = [](const QByteArray& bytes) {
        return Chunk("iCCP", QByteArray("it\0\0", 4) + qCompress(bytes).mid(4));
    };
    const struct {
        const char* Name;
        QByteArray Chunks;
        bool IsGray;
        int Shown; // the level that is shown for 128; in a linear picture, 128 is half of all light
    } cases[] = {
        {"nothing", {}, false, 128},
        {"linear", linear, false, 188},
        {"linear greys", linear, true, 188},
        {"usual", usual, false, 128},
        {"sRGB and linear", sRGB + linear, false, 128},
        {"a profile and linear", profile(SRGBProfile()) + linear, false, 128},
        {"names and a profile", linearP3 + profile(SRGBProfile()), false, 188},
        {"names of an HDR picture, and linear", unknownCurve + linear, false, 188},
        {"a damaged profile and linear", profile("damaged") + linear, false, 188},
        {"a profile of greys", profile(GrayProfile(1)), true, 188},
        {"greys with a profile of colours", profile(AdobeRGBProfile()) + linear, true, 188},
        {"no light", Chunk("gAMA", QByteArray(4, '\0')) + Chunk("cHRM", QByteArray(32, '\0')), false, 128},
        {"no colours", linear + Chunk("cHRM", QByteArray(32, '\0')), false, 128}};
    // The level 128 is 128 / 255 = 0.502. Taken as linear light, the sRGB curve makes it 1.055 *
    // 0.502^(1 / 2.4) - 0.055 = 0.737, and 0.737 * 255 is 188. So 188 shows that a linear
    // description counted, and 128 that the levels were taken as they are.
    for (const auto& [name, chunks, isGray, shown] : cases) {
        SCOPED_TRACE(name);
        TPXBitmap bitmap(8, 8, RGB(128, 128, 128)), read;
        TIOParams params, readParams;
        // One sample per pixel has the picture written in greys, for which a profile of colours
        // must not count.
        params.SamplesPerPixel = isGray ? 1 : 3;
        TMemoryStream stream;
        TSilentProgress progress;
        PngWriteStream(stream, bitmap, params, progress);
        constexpr int EndOfHeader = 33;
        TMemoryStream changed(QByteArray(stream.Bytes()).insert(EndOfHeader, chunks));
        PXGlobalSettings().SetEnableCMS(true);
        PngReadStream(changed, &read, readParams, progress);
        PXGlobalSettings().SetEnableCMS(false);
        EXPECT_FALSE(progress.HasFailed);
        EXPECT_NEAR(read.Pixels(3, 3).g, shown, 1);
        EXPECT_EQ(readParams.SamplesPerPixel, isGray ? 1 : 3);
    }
}

TEST(Metadata, ComesWithJPEG) {
    TMemoryStream stream(FileBytes("metadata/exif_per_centimetre.jpg"));
    TIOParams params;
    ASSERT_TRUE(ReadParams(JpegReadStream, stream, params));
    EXPECT_EQ(params.DpiX(), 508);
    EXPECT_EQ(params.EXIF_Make, "Acme");
    EXPECT_EQ(params.EXIF_Orientation(), 6);
}

TEST(Metadata, ShapesOfPixelsAreNoResolution) {
    // The start marker, the marker and length of the JFIF segment, its name and its version take 2
    // + 2 + 2 + 5 + 2 = 13 bytes, and then comes the unit. X and Y have two bytes each, of which
    // 15 and 17 are the low ones, so the cases can have values up to 255.
    constexpr int Unit = 13, X = 15, Y = 17, DotsPerInch = 1, DotsPerCentimetre = 2;
    // Unit 0 makes the numbers a ratio: 4 to 3 becomes 300 and 225, with 300 for the larger one.
    // Numbers like 72 or 204 are taken as dots per inch even then. 118 per centimetre are 299.72
    // per inch, cut to 299. A zero takes the value of the other direction.
    struct {
        int Unit, X, Y, DpiX, DpiY;
    } const cases[] = {{0, 4, 3, 300, 225},           {0, 1, 2, 150, 300},
                       {0, 72, 72, 72, 72},           {0, 204, 196, 204, 196},
                       {DotsPerInch, 50, 25, 50, 25}, {DotsPerCentimetre, 118, 59, 299, 149},
                       {DotsPerInch, 72, 0, 72, 72},  {DotsPerCentimetre, 118, 0, 299, 299}};
    for (const auto& [unit, x, y, dpiX, dpiY] : cases) {
        QByteArray file = FileBytes("jpeg/gray.jpg");
        for (const auto& [place, value] : {std::pair(Unit, unit), std::pair(X, x), std::pair(Y, y)})
            file[place] = char(value);
        TMemoryStream stream(file);
        TIOParams params;
        ASSERT_TRUE(ReadParams(JpegReadStream, stream, params));
        EXPECT_EQ(params.DpiX(), dpiX) << x;
        EXPECT_EQ(params.DpiY(), dpiY) << x;
    }
}

TEST(Metadata, ThePixelsOfAnOldScreenAreNoResolution) {
    constexpr int X = 12, Y = 14;
    const int byDefault = PXGlobalSettings().DefaultDpiX();
    // 640 x 480 and 320 x 200 are sizes of screens that stand where the resolution belongs, so the
    // default counts instead. 600 x 300 is no such size and is kept, though its numbers differ,
    // too.
    const std::pair<TSize, TSize> cases[] = {{{204, 98}, {204, 98}},
                                             {{600, 300}, {600, 300}},
                                             {{640, 480}, {byDefault, byDefault}},
                                             {{320, 200}, {byDefault, byDefault}}};
    for (const auto& [stored, told] : cases) {
        QByteArray file = FileBytes("pcx/two_bits.pcx");
        qToLittleEndian(uint16_t(stored.Width), file.data() + X);
        qToLittleEndian(uint16_t(stored.Height), file.data() + Y);
        TMemoryStream stream(file);
        TIOParams params;
        const auto read = [](TStream& from, TPXBitmap* bitmap, TIOParams& into, TProgressRec& progress) {
            PcxReadStream(from, bitmap, into, progress, from.Size());
        };
        ASSERT_TRUE(ReadParams(read, stream, params));
        EXPECT_EQ((TSize{params.DpiX(), params.DpiY()}), told) << stored.Width;
    }
}

TEST(Metadata, TurnsAJPEGUpright) {
    QImageReader reader(TestData("metadata/thumbnail.jpg"));
    reader.setAutoTransform(true);
    const QImage expected = reader.read();
    TFileStream stream(reader.fileName(), fmOpenRead);
    TIOParams params;
    params.JPEG_EnableAdjustOrientation = true;
    TPXBitmap bitmap;
    ReadPicture(stream, bitmap, params);
    ASSERT_EQ(QSize(bitmap.Width(), bitmap.Height()), expected.size());
    // Once the pixels are turned, the orientation must be 1, or whoever goes by it would turn the
    // picture again.
    EXPECT_EQ(params.EXIF_Orientation(), 1);
    // The picture is 30 wide and 40 high. A difference of 2 is allowed, as two decoders may round
    // differently.
    for (TPoint corner : {TPoint{0, 0}, TPoint{29, 0}, TPoint{0, 39}, TPoint{29, 39}})
        EXPECT_NEAR(bitmap.Pixels(corner.X, corner.Y).g, qGreen(expected.pixel(corner.X, corner.Y)), 2);
    params.SetJPEG_GetExifThumbnail(true);
    stream.SetPosition(0);
    ReadPicture(stream, bitmap, params);
    EXPECT_LT(bitmap.Width(), bitmap.Height()) << "the thumbnail, too";
    EXPECT_EQ(params.EXIF_Orientation(), 1);
}

TEST(Metadata, ShowsAJPEGQuickly) {
    struct {
        const char* File;
        bool WantsThumbnail;
        TIOJPEGScale Scale;
        TSize Size;
    } cases[] = {
        // The thumbnail has the orientation of the picture.
        {"metadata/thumbnail.jpg", true, ioJPEG_FULLSIZE, {8, 6}},
        {"jpeg/ycc420.jpg", true, ioJPEG_FULLSIZE, {53, 41}}, // has no thumbnail
        {"jpeg/ycc420.jpg", false, ioJPEG_EIGHTH, {7, 6}},
    };
    for (const auto& c : cases) {
        TFileStream stream(TestData(c.File), fmOpenRead);
        TIOParams params;
        params.SetJPEG_GetExifThumbnail(c.WantsThumbnail);
        params.JPEG_Scale = c.Scale;
        TPXBitmap bitmap;
        ReadPicture(stream, bitmap, params);
        // An eighth is rounded up: 53 / 8 = 6.6 gives 7, and 41 / 8 = 5.1 gives 6.
        EXPECT_EQ((TSize{bitmap.Width(), bitmap.Height()}), c.Size) << c.File;
        // Whatever the reader does to be quick, the caller's wishes must be the same afterwards,
        // as params can serve for another reading.
        EXPECT_EQ(params.JPEG_Scale, c.Scale) << c.File;
        EXPECT_EQ(params.LoadToWidth, 0) << c.File;
        EXPECT_GE(params.OriginalWidth, 40) << c.File;
    }
}

TEST(Metadata, JoinsTheProfileOfAJPEG) {
    // A part has a name of 12 bytes, its number counted from 1, and the number of parts. The
    // length of a JPEG segment includes its own 2 bytes, hence the + 2.
    auto part = [](int number, int count, const QByteArray& data) {
        const QByteArray segment = QByteArray("ICC_PROFILE\0", 12) + char(number) + char(count) + data;
        const auto length = qToBigEndian(uint16_t(segment.size() + 2));
        return "\xFF\xE2" + QByteArray(reinterpret_cast<const char*>(&length), 2) + segment;
    };
    QByteArray file = FileBytes("jpeg/gray.jpg");
    // Position 2 is right behind the start marker. The parts come as 2, 0, 1, 3 and once more 1.
    // They are joined by number, 0 is passed over, and the later part 1 doesn't replace the first.
    file.insert(2, part(2, 3, "second") + part(0, 3, "no number") + part(1, 3, "first") +
                       part(3, 3, "third") + part(1, 1, ""));
    TMemoryStream stream(file);
    TIOParams params;
    ReadParams(JpegReadStream, stream, params);
    EXPECT_EQ(params.InputICCProfile().Raw(), "firstsecondthird");
}

TEST(Metadata, TellsWhereAJPEGEnds) {
    const QByteArray file = FileBytes("jpeg/progressive.jpg");
    // Two bytes ahead and a second picture behind show that the length counts from the picture's
    // start and stops at its own end marker.
    TMemoryStream stream("ab" + file + file);
    EXPECT_EQ(FindJpegStart(stream), 2);
    stream.SetPosition(2);
    EXPECT_EQ(GetJpegStreamLength(stream), file.size());
    EXPECT_EQ(stream.Position(), 2);

    // Without the 2 bytes of the end marker, the length reaches to the end of the stream.
    TMemoryStream withoutEnd(file.chopped(2));
    EXPECT_EQ(GetJpegStreamLength(withoutEnd), file.size() - 2);
}

// An XMP packet may write the same text in many forms, and has texts of other programs beside it.
TEST(Metadata, APropertyOfAnXMPPacketChangesAlone) {
    // Before and After stand between `start` and `end`, inside the Description tag that is still
    // open. A case that begins with a space adds attributes, one that begins with > closes the tag
    // and adds elements. Empty Texts remove the property.
    struct TCase {
        const char *Before, *After, *Property = "dc:title";
        QStringList Texts = {"new & 'true'"};
    };
    // The prefix is r where rdf is usual, so names must be found by their namespace. The title in
    // the comment and the zero at the end must stay.
    const QByteArray
        start = "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\r\n"
                "<x:xmpmeta xmlns:x='adobe:ns:meta/'> <r:RDF "
                "xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description r:about=\"\"",
        end = "</r:Description><!--dc:title=\"\" --></r:RDF></x:xmpmeta>\n   <?xpacket end='w'?>\0"_ba;
    for (const TCase& each : std::initializer_list<TCase>{
             {" dc:title = 'old' dc:format='a'>", " dc:title = 'new &amp; &#39;true&#39;' dc:format='a'>"},
             {"><dc:title\n>old</dc:title >Z\xC3\xA9",
              "><dc:title\n>new &amp; &#39;true&#39;</dc:title>Z\xC3\xA9"},
             {"><dc:title><r:Alt> <r:li xml:lang='de'>alt</r:li><r:li xml:lang='x-default'>old</r:li> "
              "</r:Alt></dc:title>",
              "><dc:title><r:Alt><r:li xml:lang=\"x-default\">new &amp; &#39;true&#39;</r:li></r:Alt>"
              "</dc:title>"},
             {"><dc:creator><r:Seq><r:li>A</r:li>\n<r:li>B</r:li></r:Seq></dc:creator>",
              "><dc:creator><r:Seq><r:li>Ada</r:li><r:li>Bob</r:li><r:li>Eva</r:li></r:Seq></dc:creator>",
              "dc:creator",
              {"Ada", "Bob", "Eva"}},
             // A text with qualifiers contains further lists.
             {"><dc:title><r:value><r:Alt><r:li>old</r:li></r:Alt></r:value><dc:type><r:Bag><r:li>a</r:li>"
              "</r:Bag></dc:type></dc:title>",
              "><dc:title>new &amp; &#39;true&#39;</dc:title>"},
             {" xmlns:t='http://purl.org/dc/elements/1.1/'><t:title>a<![CDATA[</t:title>]]></t:title>",
              " xmlns:t='http://purl.org/dc/elements/1.1/'><t:title>new &amp; &#39;true&#39;</t:title>"},
             {" xmlns:xap='http://ns.adobe.com/xap/1.0/' xap:Rating='2'>",
              " xmlns:xap='http://ns.adobe.com/xap/1.0/' xap:Rating='5'>",
              "xmp:Rating",
              {"5"}},
             // The parts from which the picture was composed have titles of their own.
             {"><xmp:Parts><r:Bag><r:li><r:Description><dc:title>part</dc:title></r:Description></r:li></"
              "r:Bag>"
              "</xmp:Parts><!-- <dc:title>no</dc:title> --><dc:title>old</dc:title>",
              "><xmp:Parts><r:Bag><r:li><r:Description><dc:title>part</dc:title></r:Description></r:li></"
              "r:Bag>"
              "</xmp:Parts><!-- <dc:title>no</dc:title> -->",
              "dc:title",
              {}},
             {" dc:title='old' dc:format='a'>", " dc:format='a'>", "dc:title", {}},
             // Properties may be empty, or have qualifiers that belong to the old text.
             {"><dc:title/><dc:format>a</dc:format>",
              "><dc:title>new &amp; &#39;true&#39;</dc:title><dc:format>a</dc:format>"},
             {"><dc:title></dc:title>", "><dc:title>new &amp; &#39;true&#39;</dc:title>"},
             {"><dc:title><r:Alt/></dc:title>",
              "><dc:title><r:Alt><r:li xml:lang=\"x-default\">new &amp; &#39;true&#39;</r:li></r:Alt>"
              "</dc:title>"},
             {"><t:title r:value='a > b' xml:lang='de' xmlns:t='http://purl.org/dc/elements/1.1/' />",
              "><t:title xmlns:t='http://purl.org/dc/elements/1.1/' >new &amp; &#39;true&#39;</t:title>"},
             {"><dc:title/>", ">", "dc:title", {}},
             {"><dc:subject/>",
              "><dc:subject><rdf:Bag xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"><rdf:li>a"
              "</rdf:li><rdf:li>b</rdf:li></rdf:Bag></dc:subject>",
              "dc:subject",
              {"a", "b"}},
             {"><dc:title/>", "><dc:title>two lines</dc:title>", "dc:title", {"two\vlines"}},
             {" dc:format=\" dc:title='a'\" dc:title=''>",
              " dc:format=\" dc:title='a'\" dc:title='new &amp; &#39;true&#39;'>"},
             // Some programs write characters that XML doesn't allow.
             {" dc:format='a\x01 & b&#xB;'><dc:title>c\x0C &e; d</dc:title>",
              " dc:format='a\x01 & b&#xB;'><dc:title>new &amp; &#39;true&#39;</dc:title>"},
             {"><dc:format></dc:title>", "><dc:format></dc:title>"}, // damaged
             {"><dc:title>a<q:b/></dc:title><dc:format>b</dc:format>",
              "><dc:title>a<q:b/></dc:title><dc:format>b</dc:format>"},
         }) {
        QByteArray packet = start + each.Before + end;
        SetXmpProperty(packet, each.Property, each.Texts);
        // This compares every byte, so a change to any other part of the packet fails. A damaged
        // packet must come back as it was.
        EXPECT_EQ(packet, start + each.After + end);
    }
}

// If the time grew with the square of the packet's length, the program would freeze for minutes.
TEST(Metadata, AHostileXMPPacketCostsNoTime) {
    const QByteArray start = "<x:xmpmeta xmlns:x='adobe:ns:meta/'><r:RDF "
                             "xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><r:Description>",
                     end = "</r:Description></r:RDF></x:xmpmeta>";
    const TProcessorTime taken;
    // The 150,000 opening tags stand in a comment, so they must not be taken for nested lists.
    QByteArray packet =
        start + "<dc:title><!--" + QByteArray("<r:li>").repeated(150'000) + "--></dc:title>" + end;
    SetXmpProperty(packet, "dc:title", {"new"});
    EXPECT_EQ(packet, start + "<dc:title>new</dc:title>" + end);
    // Trying each of the 300,000 spaces as a start and running to their end from there would take
    // 45 billion steps.
    packet = start + "<dc:title" + QByteArray(300'000, ' ') + "a='b'/>" + end;
    SetXmpProperty(packet, "dc:title", {"new"});
    EXPECT_TRUE(packet.endsWith(" >new</dc:title>" + end));
    packet = start + "<dc:title";
    for (int i = 0; i < 100'000; ++i)
        packet += " a" + QByteArray::number(i) + "='b'";
    SetXmpProperty(packet += "/>" + end, "dc:title", {"new"});
    // A query must not read the whole packet again.
    packet = start + "<dc:format>" + QByteArray(5'000'000, 'x') +
             "</dc:format><dc:rights>old</dc:rights><dc:title>old</dc:title>" + end;
    // Reading the 5 MB again for each of the 100 edits and 100 queries would go through 1 GB. The
    // rights come ahead of the title and grow, so a remembered place of the title must move along.
    for (int i = 0; i < 100; ++i) {
        SetXmpProperty(packet, "dc:rights", {QString(i, 'r')});
        EXPECT_EQ(XmpProperty(packet, "dc:title"), "old");
    }
    EXPECT_TRUE(
        packet.endsWith("<dc:rights>" + QByteArray(99, 'r') + "</dc:rights><dc:title>old</dc:title>" + end));
    // None of these tags is closed, so there is nothing whole to take out, and the packet must
    // come back as it was.
    packet = start + QByteArray("<Container:Directory>").repeated(100'000) + end;
    EXPECT_EQ(XmpOfPictureAlone(packet), packet);
    EXPECT_LT(taken.Seconds(), 5);
}

// The size counts its own 4 bytes and the 4 of the type, hence the + 8.
static QByteArray Box(const char* type, const QByteArray& content) {
    return TiffBytes(uint32_t(content.size() + 8), false) + type + content;
}

TEST(Metadata, AHEIFTableOfManyPropertiesIsTurnedSoon) {
    constexpr uint16_t Items = 20'000, LinksOfEach = 9, Properties = 20'000;
    const auto number = [](int value) { return TiffBytes(uint16_t(value), false); };
    const QByteArray version(4, 0), withLongLinks("\0\0\0\1", 4);
    QByteArray links, items;
    for (int item = 1; item <= Items; ++item) {
        items += Box("infe", "\2\0\0\0"_ba + number(item) + "\0\0hvc1\0"_ba);
        // Each item is linked to property 1, the size, and to 8 of the `free` boxes, whose numbers
        // run from 2 to 20,001. These need links of two bytes, as a short link has 7 bits for the
        // number.
        links += number(item) + char(LinksOfEach) + number(1);
        for (int i = 1; i < LinksOfEach; ++i)
            links += number(2 + (item + i) % Properties);
    }
    const QByteArray properties =
        Box("ipco", Box("ispe", QByteArray(12, 1)) + Box("free", {}).repeated(Properties)) +
        Box("ipma", withLongLinks + TiffBytes(uint32_t(Items), false) + links);
    const QByteArray file = Box(
        "meta", version + Box("pitm", version + number(1)) + Box("iloc", version + "\x44\0"_ba + number(0)) +
                    Box("iinf", version + number(Items) + items) + Box("iprp", properties));
    const TProcessorTime taken;
    const QByteArray turned = TurnHeif(file, {.Quarters = 1});
    // The items share a new `irot` box of 8 + 1 bytes, and each gets a link of 2 bytes to it,
    // which makes 40,009. Going through 20,001 properties for each of the 180,000 links would take
    // 3.6 billion steps.
    EXPECT_EQ(turned.size(), file.size() + 2 * Items + 9) << "a link for each, and one property";
    EXPECT_LT(taken.Seconds(), 3);
}

// Some encoders write the turn first, and then the size of the turned picture.
TEST(Metadata, AHEIFPictureWhoseSizeFollowsItsTurnGetsThatOfItsPixels) {
    const QByteArray none(4, 0), one = "\0\1"_ba;
    const auto size = [&](int width, int height) {
        return Box("ispe", none + TiffBytes(uint32_t(width), false) + TiffBytes(uint32_t(height), false));
    };
    // One item has two links. 0x81 is property 1, the turn, marked as essential by the highest
    // bit, and 2 is the size.
    const QByteArray turnThenSize = none + "\0\0\0\1"_ba + one + "\2\x81\2"_ba;
    const QByteArray file =
        Box("meta",
            none + Box("pitm", none + one) + Box("iloc", none + "\x44\0\0\0"_ba) +
                Box("iinf", none + one + Box("infe", "\2\0\0\0"_ba + one + "\0\0hvc1\0"_ba)) +
                Box("iprp", Box("ipco", Box("irot", "\3"_ba) + size(30, 40)) + Box("ipma", turnThenSize)));
    // The stored turn is 3 quarters and 30 x 40 is the size after it, so the pixels have 40 x 30.
    // One more quarter makes 4, which is no turn, and the box goes. Two more make 5, thus 1, and
    // it stays. Either way the size must become that of the pixels.
    for (const int quarters : {1, 2}) {
        const QByteArray turned = TurnHeif(file, {.Quarters = uint8_t(quarters)});
        EXPECT_TRUE(turned.contains(size(40, 30)));
        EXPECT_FALSE(turned.contains(size(30, 40)));
        EXPECT_EQ(turned.contains("irot"), quarters == 2);
    }
}

// The old texts are overwritten, but the pixels must stay even if the table names their place.
TEST(Metadata, ADamagedHEIFTableCostsNoPicture) {
    const QByteArray photograph = FileBytes("heif/gain_map.heic"), pixels = photograph.right(100),
                     whole = WithHeifMetadata(photograph, "MM old", {});
    const qsizetype iloc = whole.indexOf("iloc") - 4;
    // A box starts with its size, so this is the place of the last 4 bytes of the table: the
    // length of its last item, which is the text just added.
    const qsizetype length = iloc + qFromBigEndian<int32_t>(whole.constData() + iloc) - 4;
    // One length reaches far beyond the file. The other goes from the item's start, 4 bytes ahead
    // of the text, to the end of the file and so includes the pixels. Overwriting the old text by
    // that length would destroy them.
    for (const int wrong : {0x7FFFFFFF, int(whole.size()) - int(whole.indexOf("MM old")) + 4}) {
        QByteArray damaged = whole;
        qToBigEndian(wrong, damaged.data() + length);
        const QByteArray changed = WithHeifMetadata(damaged, "MM new", {});
        EXPECT_TRUE(changed.endsWith(pixels));
        EXPECT_TRUE(changed.contains("MM new"));
    }
    EXPECT_FALSE(WithHeifMetadata(whole, "MM new", {}).contains("MM old"));
}

// Programs that list the contents of a file would show a turn that has no effect.
TEST(Metadata, AHEIFPhotographThatIsTurnedThereAndBackKeepsNoTurn) {
    const QByteArray photograph = FileBytes("heif/gain_map.heic");
    TPXTurns right, left;
    right.Turn(1);
    left.Turn(-1);
    const QByteArray turned = TurnHeif(photograph, right);
    EXPECT_TRUE(turned.contains("irot"));
    const QByteArray back = TurnHeif(turned, left);
    EXPECT_FALSE(back.contains("irot"));
    // Turning once more gives the same bytes as the first time, so the way back leaves nothing
    // behind that would add up.
    EXPECT_EQ(TurnHeif(back, right), turned);
}

TEST(Metadata, AHEIFTableWithoutOffsetsHasRoomForNewData) {
    QByteArray file = FileBytes("heif/gain_map.heic");
    char* const table = file.data() + file.indexOf("iloc") + 8;
    // The table states how many bytes an offset and a length have, and how many a base offset has.
    ASSERT_EQ(QByteArray(table, 2), "\x44\x40");
    // 0x44 and 0x40 give 4 bytes each to the offset, the length and the base offset. 0x04 and 0x80
    // give them 0, 4 and 8.
    std::ranges::copy("\x04\x80"_ba, table);
    constexpr int itemSize = 20, base = 6, offset = 12, length = 16;
    for (int i = 0; i < table[3]; ++i) {
        char* const item = table + 4 + i * itemSize;
        // The 4 bytes of the offset move from 12 to 6, ahead of the base offset. Both are then
        // read as one base of 8 bytes, and the item keeps its 20 bytes. Its place stays the same
        // if the offset was 0, as that becomes the upper half.
        std::rotate(item + base, item + offset, item + length);
    }
    const QByteArray changed = WithHeifMetadata(file, "MM old", {});
    EXPECT_TRUE(changed.contains("MM old"));
    EXPECT_FALSE(WithHeifMetadata(changed, "MM new", {}).contains("MM old")) << "it stands elsewhere";
}

TEST(Metadata, AHEIFPictureThatNamesItsFileMovesAsOthersDo) {
    QByteArray file = FileBytes("heif/gain_map.heic");
    // The type, the version, the sizes and the item count take 4 + 4 + 2 + 2 = 12 bytes. The first
    // item's number and construction method take 2 each, so 17 is the low byte of the field at 16.
    const qsizetype number = file.indexOf("iloc") + 17; // the number of the file that contains the first item
    TPXTurns right;
    right.Turn(1);
    QByteArray turned = TurnHeif(file, right);
    file[number] = turned[number] = 1;
    EXPECT_EQ(TurnHeif(file, right), turned);
}
