// A font like those of coloured emoji: its letters are pictures without outlines.
#pragma once

#include <QBuffer>
#include <QDataStream>
#include <QFontDatabase>
#include <QImage>
#include <QRawFont>

namespace pixolan {

// Installs the font "Picture Letters" while the object lives. Its only letter, U+E000, is a red square as
// high as the font.
class TPictureFont {
public:
    TPictureFont() : fId(QFontDatabase::addApplicationFontFromData(File())) {}
    ~TPictureFont() { QFontDatabase::removeApplicationFont(fId); }
    TPictureFont(const TPictureFont&) = delete;
    TPictureFont& operator=(const TPictureFont&) = delete;

    static constexpr QChar Letter = QChar(0xE000);

private:
    // Characters() and Places() must use the same index, and it has to exist in the source font,
    // whose glyph count and widths are kept.
    static constexpr quint16 Glyph = 36;
    static constexpr quint8 Side = 64; // pixels

    // The type of each argument sets how many bytes it takes, highest byte first, so the callers'
    // casts are part of the format: quint16(3) becomes 00 03.
    template <typename... TNumbers>
    static QByteArray Bytes(TNumbers... numbers) {
        QByteArray bytes;
        QDataStream stream(&bytes, QIODevice::WriteOnly);
        (stream << ... << numbers);
        return bytes;
    }
    static quint32 Size(const QByteArray& bytes) { return quint32(bytes.size()); }

    static QByteArray Characters() {
        const QByteArray group = Bytes(quint32(Letter.unicode()), quint32(Letter.unicode()), quint32(Glyph));
        return Bytes(quint16(0), quint16(1), quint16(3), quint16(10), quint32(12)) +
               Bytes(quint16(12), quint16(0), 16 + Size(group), quint32(0), quint32(1)) + group;
    }
    static QByteArray Picture() {
        QImage square(Side, Side, QImage::Format_ARGB32);
        square.fill(Qt::red);
        QBuffer png;
        square.save(&png, "PNG");
        return Bytes(Side, Side, qint8(0), qint8(Side), Side, Size(png.data())) + png.data();
    }
    static QByteArray Places(quint32 pictureSize) {
        const QByteArray line = Bytes(qint8(Side), qint8(0), Side) + QByteArray(9, '\0');
        // Offset 4 skips the version that File() puts before the picture. The last two numbers are
        // the picture's start and end, counted from there.
        const QByteArray table = Bytes(Glyph, Glyph, quint32(8)) +
                                 Bytes(quint16(1), quint16(17), quint32(4), quint32(0), pictureSize);
        // The table begins at 56, after 8 bytes of header and 48 for the only size, of which the
        // two lines take 24.
        return Bytes(quint16(3), quint16(0), quint32(1)) +
               Bytes(quint32(56), Size(table), quint32(1), quint32(0)) + line + line +
               Bytes(Glyph, Glyph, Side, Side, quint8(32), quint8(1)) + table;
    }

    // All tables except those for the pictures come from a font that is always installed.
    static QByteArray File() {
        const QRawFont source(
            QStringLiteral("/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf"), Side);
        const auto wide = [](QByteArrayView name) {
            QByteArray text;
            for (const char letter : name)
                text.append('\0').append(letter);
            return text;
        };
        const QByteArray picture = Picture();
        // The directory needs its tags in ascending order, capitals first. The indices 3 (cmap)
        // and 8 (name) below depend on this order.
        QList<std::pair<QByteArray, QByteArray>> tables = {{"CBDT", Bytes(quint16(3), quint16(0)) + picture},
                                                           {"CBLC", Places(Size(picture))}};
        for (const char* tag : {"OS/2", "cmap", "head", "hhea", "hmtx", "maxp", "name", "post"})
            tables.append({tag, source.fontTable(tag)});
        tables[3].second = Characters();
        // Both names have 15 letters, so the offsets and lengths inside the table stay right.
        tables[8].second.replace(wide("Liberation Mono"), wide("Picture Letters"));

        QByteArray directory =
            Bytes(quint32(0x10000), quint16(tables.size()), quint16(0), quint16(0), quint16(0));
        QByteArray content;
        // With 12 bytes of header and 16 for each of the ten tables, the first table starts at
        // 172.
        const quint32 start = Size(directory) + 16 * quint32(tables.size());
        for (const auto& [tag, table] : tables) {
            directory += tag + Bytes(quint32(0), start + Size(content), Size(table));
            // Fills up to a multiple of four: 30 bytes get -30 & 3 = 2 more. The directory keeps
            // the length without them.
            content += table + QByteArray(-table.size() & 3, '\0');
        }
        return directory + content;
    }

    int fId;
};

}
