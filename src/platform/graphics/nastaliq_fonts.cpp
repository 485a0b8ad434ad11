#include "platform/graphics/nastaliq_fonts.h"

#include <utility>
#include <vector>

#include <QFontDatabase>
#include <QGuiApplication>
#include <QRawFont>
#include <QThread>
#include <QtEndian>

namespace pixolan {

namespace {

// A table of an OpenType font. What lies outside reads as 0.
class TFontTable {
public:
    explicit TFontTable(QByteArray bytes) : fBytes(std::move(bytes)) {}

    const QByteArray& Bytes() const { return fBytes; }
    int Short(int64_t at) const { return Has(at, 2) ? qFromBigEndian<quint16>(fBytes.constData() + at) : 0; }
    int64_t Long(int64_t at) const {
        return Has(at, 4) ? qFromBigEndian<quint32>(fBytes.constData() + at) : 0;
    }
    void SetShort(int64_t at, quint16 value) {
        if (Has(at, 2))
            qToBigEndian(value, fBytes.data() + at);
    }

private:
    bool Has(int64_t at, int length) const { return at >= 0 && at + length <= fBytes.size(); }

    QByteArray fBytes;
};

// Takes the points of the outlines out of one table of joints. A joint in format 2 is one in format 1 with
// the number of a point behind it. Returns whether there were any.
bool MendJoints(TFontTable& positions, int64_t table) {
    bool isMended = false;
    const int joints = 2 * positions.Short(table + 4); // each letter has one at either side
    for (int i = 0; i < joints; ++i)
        if (const int joint = positions.Short(table + 6 + 2 * i);
            joint > 0 && positions.Short(table + joint) == 2) {
            positions.SetShort(table + joint, 1);
            isMended = true;
        }
    return isMended;
}

bool MendJoints(TFontTable& positions) {
    constexpr int Joints = 3, Far = 9; // kinds of lookups; the second leads to a table of any kind
    bool isMended = false;
    const int64_t lookups = positions.Short(8);
    for (int i = 0; i < positions.Short(lookups); ++i) {
        const int64_t lookup = lookups + positions.Short(lookups + 2 + 2 * i);
        for (int j = 0; j < positions.Short(lookup + 4); ++j) {
            int64_t table = lookup + positions.Short(lookup + 6 + 2 * j);
            int kind = positions.Short(lookup);
            if (kind == Far) {
                kind = positions.Short(table + 2);
                table += positions.Long(table + 4);
            }
            if (kind == Joints)
                isMended |= MendJoints(positions, table);
        }
    }
    return isMended;
}

// Returns a font file with the tables of `font`.
QByteArray FileOf(const QRawFont& font, const QByteArray& positions) {
    constexpr int HeaderSize = 12, EntrySize = 16;
    constexpr quint32 TrueType = 0x00010000;
    QByteArray directory, tables;
    std::vector<std::pair<const char*, QByteArray>> parts;
    for (const char* const tag : {"GDEF", "GPOS", "GSUB", "OS/2", "cmap", "cvt ", "fpgm", "gasp", "glyf",
                                  "head", "hhea", "hmtx", "loca", "maxp", "name", "post", "prep"})
        if (QByteArray bytes = tag == QByteArrayView("GPOS") ? positions : font.fontTable(tag);
            !bytes.isEmpty())
            parts.emplace_back(tag, std::move(bytes));
    const auto append = [](QByteArray& bytes, auto number) {
        const auto bigEndian = qToBigEndian(number);
        bytes.append(reinterpret_cast<const char*>(&bigEndian), sizeof bigEndian);
    };
    append(directory, TrueType);
    append(directory, quint16(parts.size()));
    append(directory, quint16(0)); // three numbers that help to search the directory
    append(directory, quint16(0));
    append(directory, quint16(0));
    const qsizetype start = HeaderSize + EntrySize * qsizetype(parts.size());
    for (const auto& [tag, bytes] : parts) {
        directory.append(tag, 4);
        append(directory, quint32(0)); // the checksum, which nobody checks
        append(directory, quint32(start + tables.size()));
        append(directory, quint32(bytes.size()));
        tables += bytes;
        tables.append((4 - tables.size() % 4) % 4, '\0');
    }
    return directory + tables;
}

}

void MendNastaliqFonts() {
    const auto* program = qobject_cast<QGuiApplication*>(QCoreApplication::instance());
    if (!program || program->thread() != QThread::currentThread())
        return;
    static bool isDone = false; // set first, as texts are laid out anew when fonts change
    if (std::exchange(isDone, true))
        return;
    for (const QString& family : QFontDatabase::families().filter("Nasta"))
        for (const QString& style : QFontDatabase::styles(family)) {
            const QRawFont font = QRawFont::fromFont(QFontDatabase::font(family, style, 12));
            TFontTable positions(font.fontTable("GPOS"));
            if (!font.fontTable("glyf").isEmpty() && MendJoints(positions))
                QFontDatabase::addApplicationFontFromData(FileOf(font, positions.Bytes()));
        }
}

}
