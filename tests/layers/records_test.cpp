// Writes layers to streams and reads them.
#include "bitmap/color_profile/icc.h"
#include "foundation/storage/zlib_streams.h"
#include "layer_samples.h"
#include "layers/records/layer_record.h"
#include "viewer/pixolanview.h"

using namespace pixolan;

namespace {

// The message expected for a damaged record.
const QString Corrupt = "File stream is corrupt";

// The order of the last two arguments differs from SaveToStream: here the version comes before the
// format. Swapping them would still compile, as both take plain numbers.
QByteArray RecordOf(TPXLayer& layer, int version = 0, TIOFileType format = -1) {
    TMemoryStream stream;
    layer.SaveToStream(stream, false, format, version);
    return stream.Bytes();
}

// Returns the message of the error, or an empty string if the record was read.
QString Load(TPXLayer& layer, const QByteArray& record) {
    TMemoryStream stream(record);
    return ErrorOf([&] { layer.LoadFromStream(stream); });
}

// Writes the values one after another in the size of their types, so the type of a literal
// matters: 90.0 takes eight bytes, an int four and a bool one.
QByteArray Bytes(auto... values) {
    TMemoryStream stream;
    (stream.WriteValue(values), ...);
    return stream.Bytes();
}

// The records follow each other in one stream. A reader that takes a byte too many or too few thus
// spoils the next layer, and the last check shows that nothing is left over.
TEST(LayerRecords, BringEveryKindBack) {
    TMemoryStream stream;
    std::vector<std::unique_ptr<TPXLayer>> layers;
    for (TPXLayerKind kind : AllLayerKinds) {
        TPXLayer& layer = *layers.emplace_back(UnusualLayer(kind));
        // The zero byte in the middle shows that user data is stored with its length and not cut
        // at a zero.
        layer.SetUserData({"a\0b", 3});
        layer.SetScaleLocking({pxslFont});
        layer.SaveToStream(stream, false, ioPNG, 5000);
    }
    stream.SetPosition(0);
    for (const auto& layer : layers) {
        // Only looks at the header: LoadFromStream below begins at the same place and reads the
        // whole record.
        const TPXLayerHeader header = ReadLayerHeader(stream, true);
        EXPECT_EQ(header.Guid, layer->Guid());
        const auto read = CreateLayer(TPXLayerKind(header.Kind), nullptr);
        read->LoadFromStream(stream);
        EXPECT_EQ(PropertiesOf(*read), PropertiesOf(*layer));
        EXPECT_EQ(read->UserData(), layer->UserData());
        EXPECT_EQ(read->ScaleLocking(), layer->ScaleLocking());
        // The stored date may be off by a millisecond.
        EXPECT_LT(std::abs(read->ModifiedDate().msecsTo(layer->ModifiedDate())), 2);
        EXPECT_FALSE(read->Modified());
        EXPECT_TRUE(Rendering(*read)->Equals(*Rendering(*layer))) << int(layer->Kind());
    }
    EXPECT_EQ(stream.Position(), stream.Size());
}

// The box of such a path has room for the whole pixels in which it begins and ends.
TEST(LayerRecords, KeepThePlaceOfAPathFromADrawing) {
    for (const char* outline : {"M20 80C60 0 120 90 180 20L99 70", "M20 5h.5v30h-.5z"})
        for (int width = 0; width < 6; ++width) {
            // A path without a fill attribute is filled with black in SVG, so there is ink even
            // for a line width of 0.
            TPXPolylineLayer path(nullptr), read(nullptr);
            path.SetAsSVG(QString("<path d='%1' stroke='red' stroke-width='%2'/>").arg(outline).arg(width));
            EXPECT_EQ(Load(read, RecordOf(path)), "");
            EXPECT_EQ(read.LayerRect(), path.LayerRect()) << outline << width;
            EXPECT_TRUE(Rendering(read)->Equals(*Rendering(path))) << outline << width;
            EXPECT_GT(Ink(*Rendering(read)), 0) << outline << width;
        }
}

// The sizes are the sums of the format's fields, for empty texts and the font "Arial".
TEST(LayerRecords, HaveTheFieldsOfTheirVersion) {
    // Base is the number of bytes that the kinds have in common; the other sizes are what each
    // kind adds.
    struct TSizes {
        int Version, Base, Shape, Line, Polyline, Text, Angle;
    };
    const TSizes versions[] = {{9010, 210, 5, 125, 6, 66, 119},  {10000, 236, 5, 125, 6, 82, 119},
                               {10100, 240, 5, 125, 6, 82, 119}, {10500, 259, 5, 123, 6, 80, 127},
                               {12200, 267, 5, 124, 7, 80, 127}, {13600, 267, 9, 124, 12, 84, 127}};
    for (const TSizes& sizes : versions) {
        // Indexed by the value of the layer kind, so the order must be that of TPXLayerKind, with
        // the picture layer first.
        const int own[] = {31, sizes.Shape, sizes.Line, sizes.Polyline, sizes.Text, sizes.Angle};
        for (TPXLayerKind kind : AllLayerKinds) {
            const QByteArray record = RecordOf(*CreateLayer(kind, nullptr), sizes.Version);
            // A record begins with its size, version and kind, four bytes each. A shape in version
            // 13600 has 267 + 9 = 276 bytes.
            EXPECT_EQ(record.left(12), Bytes(sizes.Base + own[kind], sizes.Version, int(kind)))
                << record.size();
            EXPECT_EQ(Load(*CreateLayer(kind, nullptr), record), "");
        }
    }

    TPXShapeLayer shape(nullptr), read(nullptr);
    // The first three groups of the GUID are stored with the lowest byte first, the rest as
    // written. Shape 112 and gradient 12 don't survive the old version: they come back as a
    // rectangle and a vertical gradient.
    Change(shape, "Guid={00112233-4455-6677-8899-AABBCCDDEEFF}|Shape=112|FillGradient=12");
    const QByteArray old = RecordOf(shape, 9010);
    EXPECT_EQ(old.mid(12, 16).toHex(), "33221100554477668899aabbccddeeff");
    Load(read, old);
    EXPECT_EQ(read.Shape(), pxsRectangle);
    EXPECT_EQ(read.FillGradient(), gpgVertical);
}

TEST(LayerRecords, AnOldLineRunsThroughItsBox) {
    // Changes the record to an old version without points, margins, curve, glow and flip, but with nine bytes
    // that have lost their meaning.
    QByteArray record = RecordOf(*CreateLayer(pxlkLine, nullptr), 9010).chopped(48);
    // The changes of length go from the end to the front, so that the offsets of the later ones
    // still hold.
    record.replace(record.size() - 27, 8, QByteArray(9, 'x')).remove(186, 24).remove(121, 1);
    // The size can be written only now that the record has its final length. The box gets a width
    // of 40 and a height of 200.
    record.replace(0, 8, Bytes(int(record.size()), 8500)).replace(28, 8, Bytes(40, 200));
    // The place is 10, 20 and the angle 90. The line runs down the middle of the box, so its X is
    // 10 + 40 / 2 = 30 and its length the height of 200.
    record.replace(59, 8, Bytes(10, 20)).replace(97, 8, Bytes(90.0));
    TPixolanView view;
    TPXLineLayer line(&view);
    ASSERT_EQ(Load(line, record), "");
    EXPECT_EQ(line.LinePoint1().X, 30);
    EXPECT_NEAR(line.LineLength(), 200, 1);
    EXPECT_EQ(line.Rotate(), 90);
}

TEST(LayerRecords, StorePicturesAsAsked) {
    // Each case holds the type asked for, the alpha and the type expected in the record. With
    // 10008 an opaque picture becomes a JPEG, while a translucent one becomes a PNG, because JPEG
    // has no transparency.
    const std::tuple<TIOFileType, int, TIOFileType> cases[] = {{-2, 100, -2},        {ioTIFF, 100, -1},
                                                               {10008, 255, ioJPEG}, {10008, 100, ioPNG},
                                                               {9999, 100, -1},      {ioPXN, 100, -1}};
    for (const auto& [asked, alpha, stored] : cases) {
        TPXImageLayer layer(nullptr, std::make_unique<TPXBitmap>(16, 8, clGray, alpha)), read(nullptr);
        const QByteArray record = RecordOf(layer, 0, asked);
        // The 267 common bytes and 26 of the picture layer come first, then a flag of one byte and
        // the type of four. The type thus begins at 267 + 27, where it is overwritten below.
        EXPECT_EQ(record.mid(267 + 26, 5), Bytes(true, stored)) << asked;
        ASSERT_EQ(Load(read, record), "");
        EXPECT_EQ(read.Bitmap()->Pixels(15, 7).ToColor(), clGray);
        EXPECT_EQ(read.Bitmap()->Alpha(15, 7), alpha);
        // A record must not make the reader open other types of file.
        for (TIOFileType type : {0, ioPXN, ioPS, ioSVG})
            EXPECT_EQ(Load(read, QByteArray(record).replace(267 + 27, 4, Bytes(type))), Corrupt);
    }
}

TEST(LayerRecords, HoldAColorProfileWhereOldReadersPassOverIt) {
    // The offset of the picture's data: common fields, fields of the picture layer, flag with
    // type, and the four bytes of the data's size.
    constexpr int Picture = 267 + 26 + 5 + 4;
    TPXImageLayer layer(nullptr, std::make_unique<TPXBitmap>(16, 8, clGray, 100));
    layer.Bitmap()->ColorProfile().Assign_AdobeRGB1998();
    // With a colour profile both requests are stored as type -1, also the one for -2.
    for (const TIOFileType asked : {-1, -2}) {
        TPXImageLayer read(nullptr);
        const QByteArray record = RecordOf(layer, 0, asked);
        ASSERT_EQ(Load(read, record), "");
        EXPECT_EQ(read.Bitmap()->ColorProfile().Raw(), layer.Bitmap()->ColorProfile().Raw());
        EXPECT_TRUE(read.Bitmap()->Equals(*layer.Bitmap()));

        // Old readers expand the pixels, and then skip as many bytes as the record states.
        const int size = int(record.size()) - Picture;
        EXPECT_EQ(record.mid(Picture - 9, 9), Bytes(true, -1, size));
        TMemoryStream stored(record.mid(Picture));
        // Does what an old reader does: it expands the pixels from the start of the data and
        // ignores what follows them.
        TInflatingStream pixels(stored, size);
        TPXBitmap known;
        EXPECT_TRUE(known.LoadRawFromStream(pixels));
        EXPECT_TRUE(known.Equals(*layer.Bitmap()));
    }
}

// The size of a record has 32 bits, which is too few for the pixels of a large picture.
TEST(LayerRecords, DontCountThePixelsInMemory) {
    TMemoryStream stream;
    std::array<int, 2> sizes{};
    for (const int side : {1, 2}) {
        // Remembers where this record begins, so that its header can be read back after writing.
        // The position must then return to the end, or the second record would overwrite the
        // first.
        const int64_t start = stream.Position();
        TPXImageLayer(nullptr, std::make_unique<TPXBitmap>(side * 100, side, px24RGB, clRed, 100))
            .SaveToStream(stream, false, -2, MemoryLayerVersion);
        stream.SetPosition(start);
        sizes[size_t(side - 1)] = ReadLayerHeader(stream, true).Size;
        stream.SetPosition(stream.Size());
    }
    // The second picture has four times the pixels, yet both records state the same size.
    EXPECT_EQ(sizes[0], sizes[1]);
    stream.SetPosition(0);
    for (const int side : {1, 2}) {
        TPXImageLayer read(nullptr);
        // The second layer is found only if the first took its pixels from the stream, although
        // the size doesn't count them.
        read.LoadFromStream(stream);
        EXPECT_TRUE(read.Bitmap()->Equals(TPXBitmap(side * 100, side, px24RGB, clRed, 100)));
    }
    EXPECT_EQ(stream.Position(), stream.Size());
}

TEST(LayerRecords, KeepTheAlphaOfAGreyPicture) {
    TPXImageLayer layer(nullptr, std::make_unique<TPXBitmap>(16, 8, clGray, 100)), read(nullptr);
    // The picture loses its colours before it is stored; its alpha must not get lost with them.
    layer.Bitmap()->SetPixelFormat(px8g);
    ASSERT_EQ(Load(read, RecordOf(layer, 0, ioPNG)), "");
    EXPECT_EQ(read.Bitmap()->Alpha(15, 7), 100);
}

TEST(LayerRecords, APointThatIsNoNumberIsZero) {
    TPXPolylineLayer line(nullptr);
    line.SetPoints(std::array{10, 10, 77, 30}, false, pxpbBitmap);
    // The coordinate is replaced through its bytes in the record. 77 was chosen as X of the second
    // point, and it alone becomes 0; Y stays 30.
    ASSERT_EQ(Load(line, RecordOf(line).replace(Bytes(77.0), Bytes(std::nan("")))), "");
    EXPECT_EQ(line.GetPoints(1, pxpbBitmap), TDPoint(0, 30));
}

TEST(LayerRecords, ADamagedOneLeavesTheLayerAlone) {
    for (TPXLayerKind kind : AllLayerKinds) {
        const QByteArray record = RecordOf(*UnusualLayer(kind));
        const auto layer = CreateLayer(kind, nullptr);
        const QStringList before = PropertiesOf(*layer);
        // Tries the record cut off at every length, and then whole but with a stated size that is
        // too small.
        for (int size = 0; size < record.size(); ++size) {
            ASSERT_EQ(Load(*layer, record.left(size)), Corrupt);
            ASSERT_EQ(Load(*layer, Bytes(size) + record.mid(4)), Corrupt) << size;
        }
        // The version stands in bytes 4 to 7. Working on a copy leaves the record intact for the
        // next damage.
        const auto withVersion = [&](int version) {
            return Load(*layer, QByteArray(record).replace(4, 4, Bytes(version)));
        };
        // One above the newest version asks for an update. Numbers far above it, or below the
        // oldest that can be read, count as damage.
        EXPECT_EQ(withVersion(13601), "Unsupported QZN file version. Update software to newer version");
        EXPECT_EQ(withVersion(100000), Corrupt);
        EXPECT_EQ(withVersion(6399), Corrupt);
        // Offset 28 holds the width. Such a size must be refused before anything in the layer is
        // changed, as the comparison below shows.
        EXPECT_EQ(Load(*layer, QByteArray(record).replace(28, 4, Bytes(2'000'000'000))), Corrupt);
        EXPECT_EQ(PropertiesOf(*layer), before);

        // damages the opacity and the blend mode
        EXPECT_EQ(Load(*layer, QByteArray(record).replace(43, 8, Bytes(std::nan(""))).replace(85, 1, "\x2D")),
                  "");
        EXPECT_EQ(layer->Opacity(), 0);
        EXPECT_EQ(layer->Operation(), pxlNormal);
    }
}

// A long text on one line is very wide. Other layers of that size are refused before a file holds them.
TEST(LayerRecords, AreReadableOrRefused) {
    for (TPXLayerKind kind : AllLayerKinds) {
        const auto layer = UnusualLayer(kind), read = CreateLayer(kind, nullptr);
        // With a locked ratio the height would grow along with the width.
        layer->SetAspectRatioLocked(false);
        layer->SetWidthD(3'000'000);
        // The version for memory has no limit for the width, since undo must be able to restore
        // whatever a layer can be.
        EXPECT_EQ(Load(*read, RecordOf(*layer, MemoryLayerVersion, ioPNG)), "") << int(kind);
        EXPECT_EQ(read->WidthD(), layer->WidthD()) << "undo loses layer " << int(kind);
        QByteArray record;
        // For a file, writing itself fails, so that no record arises that couldn't be read again.
        // The limit of 1048576 pixels doesn't hold for texts.
        const QString refusal = ErrorOf([&] { record = RecordOf(*layer, 0, ioPNG); });
        if (kind != pxlkText) {
            EXPECT_TRUE(refusal.contains("no room for a layer of more than 1048576 pixels")) << int(kind);
            continue;
        }
        ASSERT_EQ(refusal, "");
        EXPECT_EQ(Load(*read, record), "");
        EXPECT_EQ(read->Width(), 3'000'000);
    }
}

TEST(LayerRecords, ReadTheOldLayout) {
    const QByteArray picture = TPXBitmap(4, 3, clBlue).SaveRawToBuffer();
    // The fields have no header and no names; the order and the types of these values are the
    // format. The name is preceded by its length of 4 and has one byte per letter.
    QByteArray record = Bytes(true, false, 128, 0.5, 7, -9, true, false) + QByteArray(11, 'x') +
                        Bytes(pxlMul, 8, 6, int16_t(0), 4) + "Caf\xE9" +
                        Bytes(1, 'u', false, true, false, 3, 0.25, 0.75, 30.0, 5, true);
    // The place of the picture, counted from the start of the stream: behind this number of eight
    // bytes and the two filling bytes "--".
    record += Bytes(int64_t(record.size() + 8 + 2));
    TMemoryStream stream(record + "--" + Bytes(int(picture.size())) + picture);
    TPixolanView view;
    TPXImageLayer layer(&view);
    layer.LoadFromStreamLegacy(stream, 9, -2);
    // After fetching the picture from further on, the reader returns to the end of the fields,
    // where the next layer would begin.
    EXPECT_EQ(stream.Position(), record.size());
    // The box comes from the fields, 8 by 6 pixels, while the picture itself has only 4 by 3.
    EXPECT_EQ(layer.LayerRect(), Bounds(7, -9, 8, 6));
    EXPECT_EQ(
        std::tuple(layer.Name(), layer.UserData(), layer.Operation(), layer.Rotate(), layer.GroupIndex()),
        std::tuple("Café", "u", pxlMul, 30, 5));
    EXPECT_EQ(layer.Bitmap()->Pixels(3, 2).ToColor(), clBlue);
}

TEST(LayerRecords, RecogniseALayersFile) {
    for (int version : {0, 1}) {
        TMemoryStream stream("PIXOLANLAYERS" + Bytes(version, 0, 0));
        // The name alone isn't enough, the version must be above 0. Looking must not move the
        // stream, as whoever loads it begins at the start.
        EXPECT_EQ(IsLayersStream(stream), version > 0);
        EXPECT_EQ(stream.Position(), 0);
    }
}

}
